// Gathers what is to be seen in a frame and hands it to what draws. For the sources of this room.
#pragma once

#include <compare>
#include <functional>
#include <vector>

#include "platform/drawing/Drawing.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::Platform {

class SceneDrawing {
  public:
    static SceneDrawing& Get();

    void DrawCameras();

    // Those that are on, in order of their coming; null where one has gone in this frame.
    std::vector<MeshRenderer*> Renderers;
    bool HasGaps = false;
    std::vector<Camera*> Cameras;
    Ref<Camera> Main;
    // Draws the canvases that a camera sees; the canvas side puts it there.
    std::function<void(const Camera&)> Canvases;

  private:
    // Draws run by rising keys.
    struct Key {
        std::uint64_t First, Second;
        std::size_t Draw;
        auto operator<=>(const Key&) const = default;
    };
    static Key KeyOf(const MeshDraw& draw, float distance, std::size_t number);

    void CloseGaps();
    void DrawCamera(Camera& camera);
    void Gather(const Camera& camera);
    void GatherCasters(const Camera& camera);
    static void Add(std::vector<MeshDraw>& list, const MeshRenderer& renderer);
    void DrawCommands(const CommandBuffer& buffer);
    static Asset<RenderTexture> NewSource(const Camera& camera);
    void ApplyEffects(const Camera& camera, Asset<RenderTexture> source);

    // Kept for their memory.
    std::vector<Ref<Camera>> _cameras;
    std::vector<Ref<PostEffect>> _effects;
    std::vector<MeshDraw> _found, _sorted, _casters;
    std::vector<Key> _keys;
};

}  // namespace Velmora::Platform
