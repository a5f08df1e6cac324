// The renderer for OpenGL ES 3, which phones and computers have. Create it while a new OpenGL context is
// current, and use it only with this context. Do not use a context in which the native app has already drawn,
// because the renderer relies on OpenGL's initial settings.
#pragma once

#include <optional>
#include <vector>

#include "platform/drawing/Drawing.h"
#include "platform/drawing/gles/GlMeshes.h"
#include "platform/drawing/gles/GlPrograms.h"
#include "platform/drawing/gles/GlTargets.h"
#include "platform/drawing/gles/GlTextures.h"
#include "platform/drawing/gles/OpenGl.h"

namespace Velmora::Platform {

class GlDrawing : public Drawing {
  public:
    // Needs a current OpenGL context. Writes into the class Device what the graphics chip can do.
    GlDrawing();
    ~GlDrawing() override;

    void Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
              const Asset<Material>& material, int pass) override;
    Target CurrentTarget() override;
    Colour ReadPixel(int x, int y) override;

    void Prepare(const Asset<Material>& material) override;
    void Prepare(const Ref<Texture>& texture) override { _textures.Prepare(*texture); }

    void Begin(const Camera& camera, const Asset<RenderTexture>& target,
               std::span<const MeshDraw> shadowCasters) override;
    void DrawMeshes(std::span<const MeshDraw> draws) override;
    void DrawCanvas(const CanvasGeometry& geometry) override;
    void BeginScreen() override;
    void EndFrame() override;

    // Returns the image of the screen as it was drawn last.
    Bitmap Screenshot();
    // Copies the image of the screen to the window of the current context, and scales it to the window's
    // size.
    void Present(PixelSize window) { _targets.Present(window); }

  private:
    // ---- Meshes. Successive draw calls that differ only in their transforms, and have no property block,
    // are joined into a batch, which OpenGL draws in one call.

    struct Batch {
        const MeshDraw* Draw;  // the first of the joined draw calls
        GlProgram* Program;
        bool IsMirrored;
        std::size_t FirstRow;  // the index in _rows at which the batch's instances begin
        std::size_t Count;     // the number of instances

        // Whether both can be drawn with the same program, uniforms and GlState.
        bool HasSameState(const Batch& other) const;
    };
    void AddInstances(const MeshDraw& draw);  // adds the transforms of the draw call to the last batch
    void ApplyStateOf(const Batch& batch);    // makes the batch's program, uniforms and GlState current
    void DrawBatch(const Batch& batch);
    // Limits the colours or the alpha of the target where the batch covers it, by drawing the batch once
    // more. A target of bytes does this by itself, but one of half floats keeps all values. This cannot wait
    // until the image is complete: negative colours, for example, would swallow the light of everything that
    // is drawn over them.
    enum class Limit { ColoursAboveZero, AlphaBelowOne };
    void LimitTarget(const Batch& batch, Limit limit);

    // ---- Steps of a frame

    void Apply(const GlState& state);                            // does nothing if this is the current state
    void Apply(const GlState& state, const GlProgram& program);  // also limits the program's colours
    void DrawSky();                                              // updates _sky
    void DrawShadows(const Camera& camera, std::span<const MeshDraw> casters);  // in GlShadows.cpp
    void UploadScene();                // copies _scene to graphics memory, where programs read it
    void Clear(const Colour& colour);  // clears the colours and the depth of the target
    // Draws a material over the whole target. Its main texture is replaced by `texture`, if there is one.
    void FillTarget(const Asset<Texture>& texture, const Material& material, int pass);
    void CreateCanvasArray();  // creates the vertex array for DrawCanvas

    GlTextures _textures;
    GlMeshes _meshes;
    GlPrograms _programs{_textures};
    GlTargets _targets{_textures};
    bool _isScreenFilled = false;   // whether anything was drawn to the screen in this frame
    std::optional<GlState> _state;  // the state that was applied last
    bool _isPicture = false;        // whether the camera draws a picture for the user interface

    GlScene _scene{};
    GLuint _sceneBuffer = 0;       // the uniform buffer with the values of _scene
    GLuint _instanceBuffer = 0;    // the uniform buffer with _rows
    GLuint _identityInstance = 0;  // a uniform buffer with one instance that is not moved
    GLuint _canvasArray = 0, _canvasVertices = 0, _canvasIndices = 0;
    GLuint _shadowMap = 0, _shadowFramebuffer = 0;
    int _shadowMapSize = 0, _shadowMapLayers = 0;  // the width in pixels, and the number of cascades

    std::vector<Batch> _batches;
    // The instances of all batches. Each has four rows with the columns of its transform, relative to the
    // camera, and one row for each of its instance values (GlProgram::InstanceProperties).
    std::vector<Vec4> _rows;
    std::size_t _rowAlignment = 1;  // the device needs FirstRow to be a multiple of this
    Asset<Material> _plainCanvas, _copy;
    Asset<Mesh> _square;          // covers the whole target
    Asset<RenderTexture> _sky;    // the sky that glossy surfaces reflect, from below (v = 0) to above (v = 1)
    std::uint64_t _drawnSky = 0;  // the id of the material with which _sky was drawn
};

}  // namespace Velmora::Platform
