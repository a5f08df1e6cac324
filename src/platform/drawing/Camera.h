// Cameras, and what happens to their pictures.
#pragma once

#include <array>
#include <limits>
#include <memory>
#include <vector>

#include "base/Event.h"
#include "platform/device/Screen.h"
#include "platform/drawing/CommandBuffer.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

class Camera final : public Component {
  public:
    // The one that the player looks through, while it is on.
    static Ref<Camera> Main();
    static void SetMain(const Ref<Camera>& camera);

    float FieldOfView = 60;       // vertical, in degrees
    bool IsOrthographic = false;  // without perspective; then it sees twice this height
    float OrthographicHalfHeight = 5;
    float Near = 0.3f, Far = 1000;
    Colour ClearColour = Colour::Black();
    unsigned LayerMask = std::numeric_limits<unsigned>::max();  // bit n: sees objects of layer n
    int Depth = 0;                                              // cameras draw by rising numbers
    Asset<RenderTexture> Target;                                // none is the screen
    bool IsHdr = false;
    bool AllowsMultisampling = true;  // as often as the quality says

    // Run each frame after the blended draws of the scene.
    std::vector<std::shared_ptr<CommandBuffer>> AfterBlended;

    PixelSize TargetSize() const;
    Mat4 WorldToView() const;
    Mat4 Projection() const;
    // Left, right, bottom, top, near, far.
    std::array<Plane, 6> FrustumPlanes() const;

    // Before any camera looks for what it sees, and after it has drawn.
    static Event<Camera&>& PreCull();
    static Event<Camera&>& PostRender();

    void OnEnabled() override;
    void OnDisabled() override;
};

// On the object of a camera: makes the picture that is shown from the one that was drawn.
class PostEffect : public Component {
  public:
    // Must fill the target, with the functions of Drawing.h. No target is the screen.
    virtual void Apply(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target) = 0;
};

}  // namespace Velmora::Platform
