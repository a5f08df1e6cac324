// Draws with OpenGL ES 3, the interface that phones have, in a context that somebody has made current.
#pragma once

#include <GLES3/gl3.h>

#include <optional>
#include <vector>

#include "platform/drawing/Drawing.h"
#include "platform/drawing/gles/GlMeshes.h"
#include "platform/drawing/gles/GlPrograms.h"
#include "platform/drawing/gles/GlTargets.h"
#include "platform/drawing/gles/GlTextures.h"

namespace Velmora::Platform {

class GlDrawing : public Drawing {
  public:
    GlDrawing();  // learns what the device can do, too
    ~GlDrawing() override;

    void Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
              const Asset<Material>& material, int pass) override;
    Target CurrentTarget() override;
    Colour ReadPixel(int x, int y) override;

    void Prepare(const Asset<Material>& material) override;

    void Begin(const Camera& camera, const Asset<RenderTexture>& target,
               std::span<const MeshDraw> casters) override;
    void DrawMeshes(std::span<const MeshDraw> draws) override;
    void DrawCanvas(const CanvasPicture& picture) override;
    void BeginScreen() override;
    void EndFrame() override;

    // The whole screen as it was last drawn.
    Bitmap Screenshot();
    // Shows it in the window of the current context, which may have another size.
    void Present(PixelSize window);

  private:
    // Equal meshes of one look.
    struct Batch {
        const MeshDraw* Draw;  // the first of them
        GlProgram* Program;
        bool IsMirrored;
        std::size_t FirstRow, Count;

        bool LooksLike(const Batch& other) const;
    };
    void AddPlaces(const MeshDraw& draw);
    void Use(const Batch& batch);
    void DrawBatch(const Batch& batch);

    void Set(const GlState& state);
    void DrawSky();
    void DrawShadows(const Camera& camera, std::span<const MeshDraw> casters);
    void SendFrame();
    void Clear(const Colour& colour);
    void DrawFull(const Asset<Texture>& picture, const Material& material, int pass);
    void ShapeCanvas();

    GlTextures _textures;
    GlMeshes _meshes;
    GlPrograms _programs{_textures};
    GlTargets _targets{_textures};
    bool _isScreenFilled = false;   // in this frame
    std::optional<GlState> _state;  // none before the first

    GlFrame _frame{};
    GLuint _frameBuffer = 0, _places = 0, _unmoved = 0;  // blocks for programs
    GLuint _canvasArray = 0, _canvasVertices = 0, _canvasIndices = 0;
    GLuint _shadowMap = 0, _shadowFrame = 0;
    PixelSize _shadowSize;  // and cascades

    std::vector<Batch> _batches;
    std::vector<Vec4> _rows;     // of their places
    std::size_t _rowsApart = 1;  // a batch begins at a multiple
    Asset<Material> _plainCanvas, _copy;
    Asset<Mesh> _full;
    Asset<RenderTexture> _sky;  // as reflections show it
    std::uint64_t _skyLook = 0;
};

}  // namespace Velmora::Platform
