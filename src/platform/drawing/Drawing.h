// The interface of the renderer. The other parts of this library collect what is visible in a frame and pass
// it to the current Drawing.
#pragma once

#include <memory>
#include <span>

#include "platform/drawing/Camera.h"

namespace Velmora::Platform {

// A draw call: draws the sub-meshes from SubMesh to LastSubMesh once for each transform. The pointers are
// only valid during the call to which this is passed.
struct MeshDraw {
    Mesh* Shape;
    std::size_t SubMesh, LastSubMesh;
    const Platform::Material* Material;
    int Pass;                          // of the material's shader, from 0 to Shader::Passes - 1
    std::span<const Mat4> Transforms;  // from the mesh to world space
    const PropertyBlock* Block;        // overrides values of the material; may be nullptr
    bool ReceivesShadow;
};

struct CanvasVertex {
    Vec2 Position;  // in pixels, from the lower left corner of the target
    Colour32 Tint;
    Vec2 Uv;
};

// A draw call for triangles of the user interface that have the same texture and material.
struct CanvasDraw {
    Asset<Platform::Texture> Texture;
    Asset<Platform::Material> Material;  // if it is empty, the texture is drawn with the vertices' tints
    Rect Clip;                           // in pixels; nothing is drawn outside of this rectangle
    std::size_t FirstIndex, IndexCount;  // the range in CanvasGeometry::Indices
};

// The triangles of the user interface, and their draw calls from the lowest to the topmost one.
struct CanvasGeometry {
    std::span<const CanvasVertex> Vertices;
    std::span<const std::uint32_t> Indices;
    std::span<const CanvasDraw> Draws;
};

// The renderer. This base class draws nothing, which is enough for tests and servers. Programs that show
// something set a GlDrawing.
class Drawing {
  public:
    // Returns the renderer that was set. While drawing is suspended (SetResting), returns one that draws
    // nothing.
    static Drawing& Current();
    // Sets the renderer, and destroys the one that was used before.
    static void Set(std::unique_ptr<Drawing> drawing);
    // Sets a new renderer after the graphics context was lost. Meshes and textures that are no longer in main
    // memory are made again with their function `Recreate`, if they have one. If the disk cannot read some of
    // their files, or takes longer than 3 seconds, RestoreLater makes the rest again.
    static void Replace(std::unique_ptr<Drawing> drawing);
    // Makes meshes and textures again that Replace could not restore. Frame::Run calls this in each frame.
    static void RestoreLater();
    // Suspends drawing (true) or continues it (false). In the meantime, frames run without being drawn, and
    // the renderer keeps its copies of textures and meshes.
    static void SetResting(bool isResting);
    virtual ~Drawing() = default;

    // ---- For post-effects and diagnostics

    // Draws `source` over the whole target, or over the screen if `target` is empty. The shader of the
    // material reads `source` as its main texture. Without a material, or if its shader lacks the pass, the
    // image is copied unchanged.
    virtual void Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
                      const Asset<Material>& material = {}, int pass = 0);

    struct Target {
        bool IsScreen = true;
        PixelSize Size;
        TextureFormat Format = TextureFormat::Rgba8;
        int Samples = 1;  // per pixel
    };
    // Describes the texture or screen that is being drawn to.
    virtual Target CurrentTarget();
    // Returns the colour of a pixel of the current target. (0, 0) is the lower left one.
    virtual Colour ReadPixel(int x, int y);

    // Compiles the shader of the next packaged material. Otherwise this would delay the first frame that
    // shows the material. Call this once a frame while the player waits, for example on a loading screen,
    // until all materials are ready; further calls do nothing.
    void PrepareNext();
    virtual void Prepare(const Asset<Material>& material);  // compiles the shader of this material
    // Copies a texture to graphics memory. Otherwise this would delay the first frame that shows it.
    virtual void Prepare(const Ref<Texture>& texture);

    // ---- For drawing a frame

    // Starts the render pass of a camera: draws the shadow maps of `shadowCasters`, and clears the target.
    // Until the next call of Begin, Copy, DrawCanvas or Prepare, meshes are drawn as the camera sees them. If
    // the camera has post-effects, `target` is a temporary texture instead of the camera's own target. An
    // empty target is the screen.
    virtual void Begin(const Camera& camera, const Asset<RenderTexture>& target,
                       std::span<const MeshDraw> shadowCasters);
    virtual void DrawMeshes(std::span<const MeshDraw> draws);  // in the given order
    // Draws over everything that is already there, without a depth test.
    virtual void DrawCanvas(const CanvasGeometry& geometry);
    // Starts drawing to the screen. Makes it black if no camera has drawn to it in this frame.
    virtual void BeginScreen();
    // Ends the frame. Also saves the image of the screen if Screen::Capture was called.
    virtual void EndFrame();

  private:
    std::size_t _preparedCount = 0;  // for PrepareNext
};

}  // namespace Velmora::Platform
