// Draws with OpenGL ES 3, the interface that phones have, in a context that somebody has made current.
#pragma once

#include <GLES3/gl3.h>

#include <map>
#include <tuple>

#include "platform/drawing/Drawing.h"
#include "platform/drawing/gles/GlMeshes.h"
#include "platform/drawing/gles/GlPrograms.h"
#include "platform/drawing/gles/GlTextures.h"

namespace Velmora::Platform {

class GlDrawing : public Drawing {
  public:
    GlDrawing();  // learns what the device can do, too
    ~GlDrawing() override;

    void Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
              const Asset<Material>& look, int pass) override;
    Target Now() override;
    Colour Pixel(int x, int y) override;

    void Begin(const Camera& camera, const Asset<RenderTexture>& target,
               std::span<const MeshDraw> casters) override;
    void DrawMeshes(std::span<const MeshDraw> draws) override;
    void DrawCanvas(const CanvasPicture& picture) override;
    void BeginScreen() override;
    void EndFrame() override;

    // The whole screen as it was last drawn.
    Picture Screenshot();
    // Shows it in the window of the current context, which may have another size.
    void Present(PixelSize window);

  private:
    // Something to draw to. The one with several samples a pixel is copied to a plain one before anybody
    // reads it.
    struct Surface {
        GLuint Frame = 0;
        PixelSize Size;
        TextureFormat Format = TextureFormat::Rgba8;
        int Samples = 0;
    };

    Surface SurfaceOf(const Asset<RenderTexture>& target);
    Surface SampledLike(const Surface& plain, int samples);
    GLuint DepthFor(PixelSize size, int samples);
    void DrawTo(const Surface& surface);
    void DrawToTarget(const Asset<RenderTexture>& target);
    void Resolve();
    void Sweep();
    void DrawShadows(const Camera& camera, std::span<const MeshDraw> casters);
    void SendFrame();
    // What covers the target leaves it opaque, also where it is blended.
    void SetState(const Material& look, const PropertyBlock* block, bool isMirrored, bool covers = false);
    const GlProgram* UseLook(const MeshDraw& draw);
    void DrawOne(const MeshDraw& draw, const GlProgram& program);
    void DrawFull(const Asset<Texture>& picture, const Material& look, int pass);

    GlTextures _textures;
    GlMeshes _meshes;
    GlPrograms _programs{_textures};

    Surface _now, _plain;  // the second one while the first has several samples
    bool _isScreen = true;
    bool _isScreenFilled = false;  // in this frame
    Asset<RenderTexture> _screen;
    std::map<std::uint64_t, std::pair<Ref<RenderTexture>, GLuint>> _frames;  // framebuffers of textures
    // By size and samples, for the framebuffers that are new in this frame.
    std::map<std::tuple<int, int, int>, GLuint> _depths;
    struct Sampled {
        GLuint Frame = 0, Colours = 0;
        bool WasUsed = false;  // in this frame
    };
    std::map<std::tuple<int, int, int, TextureFormat>, Sampled> _sampled;

    GlFrame _frame{};
    GLuint _frameBuffer = 0, _instanceBuffer = 0;
    GLuint _canvasArray = 0, _canvasVertices = 0, _canvasIndices = 0;
    GLuint _shadowMap = 0, _shadowFrame = 0;
    PixelSize _shadowSize;                // and cascades
    const GlProgram* _program = nullptr;  // of the last draw
    std::vector<Mat4> _places;            // of meshes that are drawn at once
    std::vector<Vec4> _instances;
    Asset<Material> _plainCanvas, _copy;
    Asset<Mesh> _full;
};

}  // namespace Velmora::Platform
