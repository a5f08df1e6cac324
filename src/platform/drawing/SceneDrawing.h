// Finds out in each frame what the cameras see, sorts it, and passes it to the renderer. Only for use within
// this library.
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

    void DrawCameras();  // draws the scene as each camera sees it

    // All mesh renderers that are on. A renderer that was turned off leaves a nullptr, which the next
    // DrawCameras removes.
    std::vector<MeshRenderer*> Renderers;
    bool HasGaps = false;          // whether there is a nullptr in Renderers
    std::vector<Camera*> Cameras;  // all cameras that are on
    Ref<Camera> Main;
    // Replaces all solid materials in shadow maps, so that the renderer can join more draw calls.
    const Asset<Material> SolidCaster =
        Make<Material>(Make<Shader>("solid caster", "pixel\nvec4 Pixel() { return vec4(0.0); }\n"));
    // Draws the canvases that belong to a camera. UiPainter sets this function.
    std::function<void(const Camera&)> DrawCanvases;

  private:
    // Draw calls with lower keys come first.
    struct SortKey {
        std::uint64_t First, Second;
        std::size_t Index;  // the index of the draw call in _found
        auto operator<=>(const SortKey&) const = default;
    };
    static SortKey SortKeyOf(const MeshDraw& draw, float distance, std::size_t index);

    void RemoveGaps();  // removes each nullptr from Renderers
    void DrawCamera(Camera& camera);
    // Fills _sorted with the draw calls for everything that the camera sees. Returns the height of the lowest
    // point of all these meshes on which shadows can fall.
    float FindVisibleMeshes(const Camera& camera);
    // Fills _shadowCasters with the draw calls for everything that may cast a shadow into the camera's view,
    // above the height `lowestReceiver`.
    void FindShadowCasters(const Camera& camera, float lowestReceiver);
    // Adds the draw calls of a mesh renderer to _found, and their keys to _keys. Successive sub-meshes with
    // the same material share a draw call.
    void AddDraws(const MeshRenderer& renderer, float distance, bool isForShadows);
    // Returns the material with which meshes of this material are drawn into shadow maps, or nullptr if they
    // cast no shadow.
    const Material* CasterFor(const Material& material) const;
    // Fills `sorted` with the draw calls in _found, in the order in which they are drawn.
    void SortDraws(std::vector<MeshDraw>& sorted);
    void DrawCommands(const CommandBuffer& buffer);
    // Returns a temporary texture with the size of the camera's image, for its post-effects.
    static Asset<RenderTexture> NewEffectTexture(const Camera& camera);
    void ApplyEffects(const Camera& camera, Asset<RenderTexture> source);

    // These lists are filled anew whenever they are needed. They are members so that they keep their memory.
    std::vector<Ref<Camera>> _cameras;
    std::vector<Ref<PostEffect>> _effects;
    std::vector<MeshDraw> _found, _sorted, _shadowCasters;
    std::vector<SortKey> _keys;
};

}  // namespace Velmora::Platform
