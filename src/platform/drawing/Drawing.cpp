#include "platform/drawing/Drawing.h"

#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <iterator>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "platform/assets/Resources.h"
#include "platform/drawing/SceneDrawing.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

static std::unique_ptr<Drawing>& TheDrawing() {
    static auto drawing = std::make_unique<Drawing>();
    return drawing;
}

static bool isSuspended = false;

Drawing& Drawing::Current() {
    static Drawing drawsNothing;
    return isSuspended ? drawsNothing : *TheDrawing();
}
void Drawing::Set(std::unique_ptr<Drawing> drawing) { TheDrawing() = std::move(drawing); }

namespace {

// The meshes and textures that may have lost their data with the graphics context.
struct {
    std::deque<std::function<void()>> Restorers;  // each of these functions restores one of them
    std::int64_t LostAt = 0, NextTryAt = 0;       // in Clock::Milliseconds()
} lost;

// Restores the first one. If the disk cannot read its file right now, moves it to the end and returns false.
bool RestoreNext() {
    const Files::Impatience impatience;  // because frames must continue
    const auto restore = std::move(lost.Restorers.front());
    lost.Restorers.pop_front();
    bool isUnread = false;
    Scene::CallAndLogErrors("graphics", [&] {
        try {
            restore();
        } catch (const IoException&) {
            isUnread = true;
            throw;
        }
    });
    if (isUnread) lost.Restorers.push_back(restore);
    return !isUnread;
}

// Tries to restore each of them once, until the time is up.
void RestoreFor(std::int64_t milliseconds) {
    constexpr std::int64_t shortestPause = 250;
    const std::int64_t start = Clock::Milliseconds();
    bool isAnyRestored = false;
    for (std::size_t i = lost.Restorers.size(); i > 0 && Clock::Milliseconds() < start + milliseconds; --i)
        if (RestoreNext()) isAnyRestored = true;
    // The pauses become longer and longer, because the files may be damaged for good.
    if (!isAnyRestored) lost.NextTryAt = start + std::max(shortestPause, (start - lost.LostAt) / 10);
}

}  // namespace

void Drawing::Replace(std::unique_ptr<Drawing> drawing) {
    Set(std::move(drawing));
    lost = {.LostAt = Clock::Milliseconds()};
    for (const Ref<Texture>& texture : Thing::Existing<Texture>())
        lost.Restorers.push_back([texture] {
            if (!texture || !texture->Recreate) return;
            texture->Restore();
            Current().Prepare(texture);  // or it would stay in main memory until it is shown
        });
    for (const Ref<Mesh>& mesh : Thing::Existing<Mesh>())
        lost.Restorers.push_back([mesh] {
            if (mesh) mesh->Restore();
        });
    RestoreFor(3000);  // Android reports an app whose main thread is busy for 5 seconds
}

void Drawing::RestoreLater() {
    if (!lost.Restorers.empty() && Clock::Milliseconds() >= lost.NextTryAt) RestoreFor(4);
}

void Drawing::SetResting(bool isResting) { isSuspended = isResting; }

void Drawing::PrepareNext() {
    static const std::vector<std::string> names = [] {
        std::vector<std::string> found = Resources::NamesBelow("Materials");
        std::ranges::copy(Resources::NamesBelow("Velmora"), std::back_inserter(found));
        return found;
    }();
    if (_preparedCount == 0) Prepare(SceneDrawing::Get().SolidCaster);
    if (_preparedCount < names.size())
        Scene::CallAndLogErrors("material",
                                [&] { Prepare(Resources::Load<Material>(names[_preparedCount++])); });
}

void Drawing::Prepare(const Asset<Material>&) {}
void Drawing::Prepare(const Ref<Texture>&) {}
void Drawing::Copy(const Asset<RenderTexture>&, const Asset<RenderTexture>&, const Asset<Material>&, int) {}
Drawing::Target Drawing::CurrentTarget() { return {.Size = Screen::Size()}; }
Colour Drawing::ReadPixel(int, int) { return Colour::Clear(); }
void Drawing::Begin(const Camera&, const Asset<RenderTexture>&, std::span<const MeshDraw>) {}
void Drawing::DrawMeshes(std::span<const MeshDraw>) {}
void Drawing::DrawCanvas(const CanvasGeometry&) {}
void Drawing::BeginScreen() {}
void Drawing::EndFrame() {}

}  // namespace Velmora::Platform
