// What draws. Everything else of this layer only gathers what is to be seen in a frame and hands it over
// here. This class itself draws nothing, which is what tests and servers want; the real one is put in its
// place at the start.
#pragma once

#include <memory>
#include <span>

#include "platform/drawing/Camera.h"

namespace Velmora::Platform {

// One part of a mesh, once or at many places. The pointers are good for the call alone.
struct MeshDraw {
    Mesh* Shape;
    std::size_t SubMesh;
    const Platform::Material* Material;
    int Pass;
    std::span<const Mat4> Places;
    const PropertyBlock* Block;  // or none
    bool ReceivesShadow;
};

struct CanvasVertex {
    Vec2 At;  // in pixels, origin bottom-left
    Colour32 Tint;
    Vec2 Uv;
};

// Triangles of one texture and material, cut off outside of a rectangle.
struct CanvasDraw {
    Asset<Platform::Texture> Texture;
    Asset<Platform::Material> Material;  // none for the plain one
    Rect Clip;
    std::size_t FirstIndex, IndexCount;
};

struct CanvasPicture {
    std::span<const CanvasVertex> Vertices;
    std::span<const std::uint32_t> Indices;
    std::span<const CanvasDraw> Draws;
};

class Drawing {
  public:
    static Drawing& Current();
    static void Set(std::unique_ptr<Drawing> drawing);
    // In place of one that has lost all that it had taken: brings back what others have dropped since.
    static void Replace(std::unique_ptr<Drawing> drawing);
    // While it rests, frames pass undrawn. What it has taken of textures and meshes stays with it.
    static void SetResting(bool isResting);
    virtual ~Drawing() = default;

    // ---- For post-effects and diagnostics

    // Over the whole target; none is the screen. A material gets the source as its main texture; a pass that
    // it lacks copies.
    virtual void Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
                      const Asset<Material>& material = {}, int pass = 0);

    struct Target {
        bool IsScreen = true;
        PixelSize Size;
        TextureFormat Format = TextureFormat::Rgba8;
        int Samples = 1;
    };
    // What is being drawn to, and one pixel of it.
    virtual Target CurrentTarget();
    virtual Colour ReadPixel(int x, int y);

    // The next of the packaged materials gets ready, so that its first draw takes no longer than others.
    // Whoever has time, as the loading screen, calls it once a frame.
    void PrepareNext();
    virtual void Prepare(const Asset<Material>& material);

    // ---- For the frame

    // Clears the target, which is the camera's own or one for its post-effects, and sees through the camera
    // from then on. The casters throw the shadows.
    virtual void Begin(const Camera& camera, const Asset<RenderTexture>& target,
                       std::span<const MeshDraw> casters);
    virtual void DrawMeshes(std::span<const MeshDraw> draws);
    // Over what is there, without depth.
    virtual void DrawCanvas(const CanvasPicture& picture);
    // From now on to the screen, which is black where no camera has drawn to it in this frame.
    virtual void BeginScreen();
    virtual void EndFrame();

  private:
    std::size_t _prepared = 0;
};

}  // namespace Velmora::Platform
