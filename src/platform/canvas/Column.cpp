/*
 * Stacks the active children downwards in one pass, which also yields the column's height.
 */
#include "platform/canvas/Column.h"

#include <algorithm>

#include "platform/scene/Scene.h"

namespace Velmora::Platform {

void Column::Arrange() {
    float y = 0;
    for (std::size_t i = 0; i < Object()->ChildCount(); ++i) {
        const Ref<SceneObject> object = Object()->Child(i);
        const Ref<UiRect> child = object->Get<UiRect>();
        if (!child || !object->IsActive()) continue;
        // Must precede the use of Size.Y, which a nested column sets here. The call may also
        // destroy the child.
        Scene::CallAndLogErrors(*child, "Arrange", [&] { child->Arrange(); });
        if (!child) continue;
        child->AnchorMin = {0, 1};
        child->AnchorMax = {1, 1};
        child->Size.X = 0;
        child->Position = {0, -y - (1 - child->Pivot.Y) * child->Size.Y};
        y += child->Size.Y + Spacing;
    }
    // Removes the gap counted after the last child.
    Size.Y = std::max(0.0f, y - Spacing);
}

}  // namespace Velmora::Platform
