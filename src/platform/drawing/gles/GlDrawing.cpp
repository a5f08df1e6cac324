/*
 * Turns draw calls into OpenGL ES calls: joins meshes into instanced batches, and draws canvases,
 * full-target effects and the reflected sky. Begin fills _scene, draws the shadows and clears the
 * target. DrawMeshes then relies on the eye position, the depth test and _isPicture that Begin
 * left behind. EndFrame writes a requested capture and frees what is unused. FillTarget and
 * DrawCanvas overwrite _scene and turn the depth test off, so meshes need a new Begin after them.
 * Changes to _scene reach the programs only through UploadScene.
 */
#include "platform/drawing/gles/GlDrawing.h"

#ifdef __GLIBC__
#include <malloc.h>
#endif

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/Files.h"
#include "base/Log.h"
#include "platform/device/Device.h"
#include "platform/drawing/Quality.h"
#include "platform/drawing/SceneEnvironment.h"

namespace Velmora::Platform {

namespace {

// For canvas graphics without a material of their own.
constexpr std::string_view canvasShader = R"(
order 3000
fixed _Src 5
fixed _Dst 10
texture _MainTex
pixel
vec4 Pixel() { return Texel() * Tint; }
)";

// Does not multiply by Tint as canvasShader does, so a copy keeps the values of its source.
constexpr std::string_view copyShader = R"(
texture _MainTex
pixel
vec4 Pixel() { return Texel(); }
)";

Vec4 ToVec4(const Colour& c) { return {c.R, c.G, c.B, c.A}; }

// Whether OpenGL draws on the processor, without a graphics chip.
bool IsSoftware(std::string_view renderer) {
    // These are searched for anywhere in the renderer's name, because drivers add details such as
    // versions to it.
    constexpr std::string_view names[] = {"llvmpipe", "softpipe", "SwiftShader", "Software Rasterizer"};
    return std::ranges::any_of(names,
                               [&](std::string_view name) { return renderer.find(name) != renderer.npos; });
}

// Lets the process keep memory that it has freed. Software renderers allocate and free much memory in each
// frame, mostly when the material changes. Returning it to the system each time would take longer than
// drawing.
void KeepFreedMemory() {
#ifdef __GLIBC__
    constexpr int mostKept = 256 << 20;     // bytes
    constexpr int largestBlock = 32 << 20;  // bytes; larger blocks are still returned immediately
    // Setting these thresholds also stops glibc from adjusting them by itself while the program
    // runs.
    mallopt(M_TRIM_THRESHOLD, mostKept);
    mallopt(M_MMAP_THRESHOLD, largestBlock);
#endif
}

// A square that covers the whole target if it is drawn without a transform.
Asset<Mesh> MakeSquare() {
    const auto mesh = Make<Mesh>("full");
    mesh->SetPositions(std::vector<Vec3>{{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}});
    mesh->SetUv0(std::vector<Vec2>{{0, 0}, {0, 1}, {1, 1}, {1, 0}});
    // Both triangles run clockwise, for example lower left, upper left, upper right. The
    // constructor makes this the front side with glFrontFace(GL_CW).
    mesh->SetTriangles(std::vector<std::uint32_t>{0, 1, 2, 0, 2, 3});
    return mesh;
}

}  // namespace

GlDrawing::GlDrawing()
    : _plainCanvas(Make<Material>(Make<Shader>("canvas", canvasShader))),
      _copy(Make<Material>(Make<Shader>("copy", copyShader))),
      _square(MakeSquare()) {
    const auto text = [](GLenum name) { return reinterpret_cast<const char*>(glGetString(name)); };
    const std::string_view extensions = text(GL_EXTENSIONS);
    const auto has = [&](std::string_view name) { return extensions.find(name) != extensions.npos; };
    Device::GraphicsName = text(GL_RENDERER);
    Device::HasAstc = has("GL_KHR_texture_compression_astc_ldr");
    Device::HasHalfFloatTargets = has("GL_EXT_color_buffer_float") || has("GL_EXT_color_buffer_half_float");
    glGetIntegerv(GL_MAX_SAMPLES, &Device::MaxSamples);
    // The limit may only be queried if the extension exists. Without it, 1 stands for no
    // anisotropic filtering.
    Device::MaxAnisotropy = 1;
    if (has("GL_EXT_texture_filter_anisotropic"))
        glGetIntegerv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &Device::MaxAnisotropy);
    // Must come after the queries above, because it overrides their results. With MaxSamples at 0,
    // Begin asks for 0 samples whatever the quality setting says.
    if (IsSoftware(Device::GraphicsName)) {
        // On the processor, each additional sample of a pixel or texture takes as long as the first.
        Device::MaxSamples = 0;
        Device::MaxAnisotropy = 1;
        KeepFreedMemory();
    }

    // The device gives the alignment in bytes, but _rows is counted in rows of 16 bytes: 256 bytes
    // become 16 rows. An alignment of 4 would give 0, which is raised to 1 because AddInstances
    // divides by this value.
    GLint alignment = 16;
    glGetIntegerv(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT, &alignment);
    _rowAlignment = std::max<std::size_t>(1, static_cast<std::size_t>(alignment) / sizeof(Vec4));

    for (GLuint* buffer :
         {&_sceneBuffer, &_instanceBuffer, &_identityInstance, &_canvasVertices, &_canvasIndices})
        glGenBuffers(1, buffer);
    // Has the size of a whole instance block, although only the first four rows matter for the
    // transform: a uniform block needs a buffer range at least as large as itself.
    std::vector<Vec4> identity(GlPrograms::InstanceRows);
    std::ranges::copy(std::bit_cast<std::array<Vec4, 4>>(Mat4()), identity.begin());
    glBindBuffer(GL_UNIFORM_BUFFER, _identityInstance);
    glBufferData(GL_UNIFORM_BUFFER, static_cast<GLsizeiptr>(identity.size() * sizeof(Vec4)), identity.data(),
                 GL_STATIC_DRAW);
    glGenFramebuffers(1, &_shadowFramebuffer);
    glFrontFace(GL_CW);
    // Rows of pixels follow each other without padding. With OpenGL's initial alignment of 4, a
    // row of 5 one-byte pixels would be taken for 8 bytes.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    // Programs read these values if a mesh lacks a field: white for the colour, zero for all others.
    for (GLuint field = 0; field < VertexFields; ++field) glVertexAttrib4f(field, 0, 0, 0, 0);
    glVertexAttrib4f(static_cast<GLuint>(VertexField::Colour), 1, 1, 1, 1);
    // Needs the canvas buffers generated above, because the vertex array records which buffers it
    // reads.
    CreateCanvasArray();
    for (const Asset<Material>& material : {_plainCanvas, _copy}) _programs.Find(*material, 0);
    _targets.DrawTo({});
    UploadScene();
    // This binding lasts, because UploadScene gives the same buffer object new contents and does
    // not replace the object.
    glBindBufferBase(GL_UNIFORM_BUFFER, GlPrograms::SceneBlock, _sceneBuffer);
}

// Needs the same context to be current as the constructor did. OpenGL ignores the name 0, so a
// shadow map that was never created does no harm here.
GlDrawing::~GlDrawing() {
    for (const GLuint buffer :
         {_sceneBuffer, _instanceBuffer, _identityInstance, _canvasVertices, _canvasIndices})
        glDeleteBuffers(1, &buffer);
    glDeleteVertexArrays(1, &_canvasArray);
    glDeleteFramebuffers(1, &_shadowFramebuffer);
    glDeleteTextures(1, &_shadowMap);
}

// ---- The current target

Drawing::Target GlDrawing::CurrentTarget() {
    const GlTargets::Surface& surface = _targets.Current();
    return {_targets.IsScreen(), surface.Size, surface.Format, std::max(1, surface.Samples)};
}

Colour GlDrawing::ReadPixel(int x, int y) {
    // glReadPixels cannot read from a multisampled framebuffer, so the samples must be merged
    // first.
    _targets.Resolve();
    std::array<float, 4> pixel{};
    // OpenGL ES does not allow floating-point targets to be read as bytes. Other formats are read
    // as bytes and scaled, so that 255 becomes 1 and 51 becomes 0.2.
    if (_targets.Current().Format == TextureFormat::HalfRgba) {
        glReadPixels(x, y, 1, 1, GL_RGBA, GL_FLOAT, pixel.data());
    } else {
        std::array<std::uint8_t, 4> bytes{};
        glReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, bytes.data());
        std::ranges::transform(bytes, pixel.begin(),
                               [](std::uint8_t byte) { return static_cast<float>(byte) / 255; });
    }
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

// ---- The scene

void GlDrawing::UploadScene() {
    // Respecifies the whole buffer instead of changing it in place, so that the driver need not
    // wait for earlier draws that still read the old values.
    glBindBuffer(GL_UNIFORM_BUFFER, _sceneBuffer);
    glBufferData(GL_UNIFORM_BUFFER, sizeof _scene, &_scene, GL_STREAM_DRAW);
}

// Draws the sky that glossy surfaces reflect, unless it was drawn already, and binds it.
void GlDrawing::DrawSky() {
    // Surfaces reflect black without a sky. _drawnSky keeps its value, so if the same material is
    // set again, the image in _sky is used again.
    if (!SceneEnvironment::Sky) return _textures.Bind(GlPrograms::SkyUnit, GL_TEXTURE_2D, Texture2D::Black());
    // Stores the new id and compares the previous one in a single step, so the next call with this
    // material skips the drawing.
    if (std::exchange(_drawnSky, SceneEnvironment::Sky.Id()) != SceneEnvironment::Sky.Id()) {
        // The sky varies only with height, so one column of 32 pixels is enough.
        _sky = Make<RenderTexture>(1, 32);
        _sky->Wrap = WrapMode::Clamp;
        _targets.DrawTo(_sky);
        FillTarget({}, *SceneEnvironment::Sky, 0);
    }
    _textures.Bind(GlPrograms::SkyUnit, GL_TEXTURE_2D, _sky);
}

void GlDrawing::Begin(const Camera& camera, const Asset<RenderTexture>& target,
                      std::span<const MeshDraw> shadowCasters) {
    // Comes before _scene is filled and the target is bound, because a new sky switches the target
    // and empties _scene through FillTarget.
    DrawSky();
    _targets.Resolve();  // before DrawShadows binds its own framebuffer, whose depth must be kept
    const Ref<SceneObject> eye = camera.Object();
    _scene = {};
    _scene.Eye = ToVec4(eye->Position());
    _scene.CameraForward = ToVec4(eye->Forward());
    _scene.CameraRight = ToVec4(eye->Right());
    _scene.CameraUp = ToVec4(eye->Up());
    _scene.Ambient = ToVec4(SceneEnvironment::Ambient);
    // Without a sun that is on, SunColour and ToSun keep the values of an empty scene.
    if (const Ref<Sun>& sun = Sun::OfScene; sun && sun->IsOn()) {
        _scene.SunColour = ToVec4(Vec3{sun->Tint.R, sun->Tint.G, sun->Tint.B} * sun->Intensity);
        // The sun shines along its forward direction, so the way from a surface to the sun is the
        // opposite.
        _scene.ToSun = ToVec4(-sun->Object()->Forward());
    }
    _scene.FogColour = ToVec4(SceneEnvironment::FogColour);
    _scene.FogRange = {SceneEnvironment::FogStart, SceneEnvironment::FogEnd,
                       SceneEnvironment::HasFog ? 1.0f : 0.0f, 0};
    DrawShadows(camera, shadowCasters);

    // The device's limit wins over the quality setting: with 4 wanted and 2 possible, the target
    // gets 2 samples.
    _targets.DrawTo(target, camera.AllowsMultisampling ? std::min(Quality::Samples, Device::MaxSamples) : 0);
    // No target means the screen. Remembering this keeps a later BeginScreen from clearing away
    // the camera's image.
    _isScreenFilled |= !target;
    // The main camera never draws a picture: its effects need the alpha that blending leaves in the image.
    _isPicture = camera.Target && camera.Id() != Camera::Main().Id();
    // An earlier FillTarget or DrawCanvas may have turned this off, and DrawMeshes does not turn
    // it on.
    glEnable(GL_DEPTH_TEST);
    Clear(camera.ClearColour);
    // AddInstances stores transforms relative to the eye, so the view matrix must start from the
    // same point. The upload follows last, when all values of _scene are complete.
    _scene.ViewProjection = camera.Projection() * camera.WorldToView(eye->Position());
    UploadScene();
}

// ---- Meshes

void GlDrawing::Apply(const GlState& state) {
    // _state is empty at first, so the first call always reaches OpenGL. Code that changes these
    // settings without this method must restore them, or the comparison skips a change that is
    // needed.
    if (_state == state) return;
    _state = state;
    state.Apply();
}

// The program must be current already, because glUniform4f writes to the current one. The limits
// are stored in the program, so they are set even if the state has not changed.
void GlDrawing::Apply(const GlState& state, const GlProgram& program) {
    Apply(state);
    const Vec4 limits = state.Limits();
    glUniform4f(program.Limits, limits.X, limits.Y, limits.Z, limits.W);
}

bool GlDrawing::Batch::HasSameState(const Batch& other) const {
    // A draw call with a property block matches no other, not even one with the same block.
    return Draw->Material == other.Draw->Material && Draw->Pass == other.Draw->Pass && !Draw->Block &&
           !other.Draw->Block && Draw->ReceivesShadow == other.Draw->ReceivesShadow &&
           IsMirrored == other.IsMirrored;
}

// First collects the batches with all their instances, and copies these to graphics memory together.
void GlDrawing::DrawMeshes(std::span<const MeshDraw> draws) {
    _batches.clear();
    _rows.clear();
    for (const MeshDraw& draw : draws) {
        // Also protects the access to Transforms[0] below.
        if (draw.Transforms.empty()) continue;
        // Points into _batches, so it must not be used after push_back, which may move the
        // elements.
        const Batch* last = _batches.empty() ? nullptr : &_batches.back();
        // Mirroring, such as a scale of (-1, 1, 1) with the determinant -1, reverses the winding
        // of triangles. The first transform decides for the whole draw call, so a caller must not
        // mix mirrored and other instances.
        Batch batch{.Draw = &draw, .IsMirrored = draw.Transforms[0].Determinant() < 0};
        const bool hasSameState = last && batch.HasSameState(*last);
        batch.Program = hasSameState ? last->Program : _programs.Find(*draw.Material, draw.Pass);
        if (!batch.Program) continue;
        // A different shape or sub-mesh needs a batch of its own, but not a new state: the loop
        // below then skips ApplyStateOf.
        if (!hasSameState || draw.Shape->ContentId() != last->Draw->Shape->ContentId() ||
            draw.SubMesh != last->Draw->SubMesh || draw.LastSubMesh != last->Draw->LastSubMesh)
            _batches.push_back(batch);
        AddInstances(draw);
    }
    if (_batches.empty()) return;
    _rows.resize(_rows.size() + GlPrograms::InstanceRows);  // each batch binds a whole block
    glBindBuffer(GL_UNIFORM_BUFFER, _instanceBuffer);
    glBufferData(GL_UNIFORM_BUFFER, static_cast<GLsizeiptr>(_rows.size() * sizeof(Vec4)), _rows.data(),
                 GL_STREAM_DRAW);
    const Batch* last = nullptr;
    for (const Batch& batch : _batches) {
        if (!last || !batch.HasSameState(*last)) ApplyStateOf(batch);
        last = &batch;
        const bool isHalfFloat = _targets.Current().Format == TextureFormat::HalfRgba;
        // Must happen before the batch is drawn, because its blending reads the target's alpha.
        // The other limit comes afterwards, because the batch itself can make colours negative.
        if (isHalfFloat && _state->ReadsTargetAlpha()) LimitTarget(batch, Limit::AlphaBelowOne);
        DrawBatch(batch);
        if (isHalfFloat && _state->CanBlendBelowZero()) LimitTarget(batch, Limit::ColoursAboveZero);
    }
}

// Adds the instances of a draw call to the last batch. If the batch is full, continues with a copy of it.
void GlDrawing::AddInstances(const MeshDraw& draw) {
    const std::vector<Property>& properties = _batches.back().Program->InstanceProperties;
    // With 2 instance properties, an instance takes 6 rows. Rows at the end of a block that cannot
    // hold a complete instance stay unused.
    const std::size_t rowsPerInstance = 4 + properties.size();
    const std::size_t largestCount = GlPrograms::InstanceRows / rowsPerInstance;
    const Vec3 eye{_scene.Eye.X, _scene.Eye.Y, _scene.Eye.Z};
    for (std::size_t i = 0; i < draw.Transforms.size(); ++i) {
        if (_batches.back().Count == largestCount) {
            // The copy keeps the draw call, program and mirroring, so DrawMeshes sees the same
            // state and only binds other rows.
            _batches.push_back(_batches.back());
            _batches.back().Count = 0;
        }
        Batch& batch = _batches.back();
        if (batch.Count++ == 0) {
            // Rounds up to the next multiple of _rowAlignment: with an alignment of 16, 35 rows
            // become (35 + 15) / 16 * 16 = 48, and the batch begins at row 48.
            _rows.resize((_rows.size() + _rowAlignment - 1) / _rowAlignment * _rowAlignment);
            batch.FirstRow = _rows.size();
        }
        auto columns = std::bit_cast<std::array<Vec4, 4>>(draw.Transforms[i]);
        // Subtracting the eye here keeps the numbers small near the camera. Far from the world's
        // origin, large coordinates would lose digits in the matrix product and meshes would
        // jitter.
        columns[3] = ToVec4(draw.Transforms[i].Translation() - eye);
        _rows.insert(_rows.end(), columns.begin(), columns.end());
        for (const Property property : properties) {
            // Numbers holds values for single instances, counted within this draw call. With 3
            // numbers and 5 transforms, the last two instances get the common vector.
            const PropertyValue value = GlPrograms::ValueOf(*draw.Material, draw.Block, property);
            _rows.push_back(i < value.Numbers.size() ? value.Numbers[i] : value.Vector());
        }
    }
}

void GlDrawing::ApplyStateOf(const Batch& batch) {
    const MeshDraw& draw = *batch.Draw;
    // Comes first, because the uniforms set below go to the current program.
    _programs.Use(*batch.Program, *draw.Material, draw.Block);
    glUniform1f(batch.Program->ReceivesShadow, draw.ReceivesShadow ? 1 : 0);
    GlState state = GlPrograms::StateOf(*batch.Program, *draw.Material, draw.Block);
    state.IsMirrored = batch.IsMirrored;
    state.KeepsTargetOpaque = _isPicture;
    Apply(state, *batch.Program);
}

void GlDrawing::DrawBatch(const Batch& batch) {
    const GlMeshes::Range range =
        _meshes.Bind(*batch.Draw->Shape, batch.Draw->SubMesh, batch.Draw->LastSubMesh);
    // There is nothing to draw if the sub-meshes have no indices.
    if (range.Count == 0) return;
    constexpr GLsizeiptr block = GlPrograms::InstanceRows * sizeof(Vec4);
    // Instance numbers start at 0 in each draw call, so the block is moved to the batch's first
    // row instead. FirstRow 48 gives the offset 768 in bytes.
    glBindBufferRange(GL_UNIFORM_BUFFER, GlPrograms::InstanceBlock, _instanceBuffer,
                      static_cast<GLintptr>(batch.FirstRow * sizeof(Vec4)), block);
    glDrawElementsInstanced(GL_TRIANGLES, range.Count, range.Type, range.Start,
                            static_cast<GLsizei>(batch.Count));
}

void GlDrawing::LimitTarget(const Batch& batch, Limit limit) {
    constexpr int onlyAlpha = 1;
    // A copy, because Apply overwrites *_state.
    const GlState before = *_state;
    GlState state = before;
    // Maximum with 0 turns a colour of -0.2 into 0 and leaves 0.7 alone. Minimum with 1 turns an
    // alpha of 1.4 into 1.
    state.Operation = limit == Limit::ColoursAboveZero ? BlendOperation::Maximum : BlendOperation::Minimum;
    state.Constant = limit == Limit::ColoursAboveZero ? 0.0f : 1.0f;
    // Without this mask, the minimum would also cut off colours brighter than 1, which a
    // half-float target is meant to keep.
    if (limit == Limit::AlphaBelowOne) state.Mask = onlyAlpha;
    state.WritesDepth = false;
    state.KeepsTargetOpaque = false;
    Apply(state, *batch.Program);
    glDepthFunc(GL_LEQUAL);  // the batch itself may have written its depth
    DrawBatch(batch);
    // The depth function was set directly, not through Apply, so it must be put back by hand for
    // the next batch.
    glDepthFunc(GL_LESS);
    // The next batch may skip ApplyStateOf if it has the same state, so it must find that state
    // unchanged.
    Apply(before, *batch.Program);
}

// ---- Whole images

void GlDrawing::FillTarget(const Asset<Texture>& texture, const Material& material, int pass) {
    GlProgram* program = _programs.Find(material, pass);
    // Leaves the target and _scene as they were if there is no program for this pass.
    if (!program) return;
    _scene = {};
    UploadScene();
    _programs.Use(*program, material, nullptr, texture);
    const GlMeshes::Range range = _meshes.Bind(*_square, 0, 0);
    // Uses a fixed state and does not call StateOf, so the material's own settings for blending do
    // not apply here.
    Apply({.Cull = 0}, *program);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_SCISSOR_TEST);
    glBindBufferBase(GL_UNIFORM_BUFFER, GlPrograms::InstanceBlock, _identityInstance);
    // The old image may be dropped because the square covers every pixel. That is only true with
    // the scissor test off.
    _targets.DiscardImage();
    glDrawElements(GL_TRIANGLES, range.Count, range.Type, range.Start);
}

void GlDrawing::Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
                     const Asset<Material>& material, int pass) {
    _targets.DrawTo(target);
    _isScreenFilled |= !target;
    // A missing shader or a pass that it lacks leads to a plain copy: for a shader with 2 passes,
    // pass 2 is already too high.
    const bool hasPass = material && material->GetShader() && pass < material->GetShader()->Passes;
    FillTarget(source, hasPass ? *material : *_copy, hasPass ? pass : 0);
}

// Draws with every combination of pass and keyword, because a device compiles a program when it is first
// used, and again for each format of the target.
void GlDrawing::Prepare(const Asset<Material>& packaged) {
    // Works on a copy, so that switching keywords does not change the packaged material.
    const auto material = Make<Material>(*packaged);
    std::vector<std::string> keywords = material->GetShader()->Keywords();
    keywords.emplace_back();  // stands for no keyword
    const Mat4 transform;
    _scene = {};
    for (const TextureFormat format : {TextureFormat::Rgba8, TextureFormat::HalfRgba}) {
        if (format == TextureFormat::HalfRgba && !Device::HasHalfFloatTargets) continue;
        _targets.DrawTo(Make<RenderTexture>(1, 1, format));
        glEnable(GL_DEPTH_TEST);
        UploadScene();
        // Turns on one keyword at a time. With 2 keywords and 3 passes, this makes (2 + 1) * 3 = 9
        // draws for each format.
        for (const std::string& keyword : keywords) {
            if (!keyword.empty()) material->SetKeyword(keyword, true);
            for (int pass = 0; pass < material->GetShader()->Passes; ++pass) {
                // Goes through DrawMeshes, so that the device meets the program with the same kind
                // of state and buffers as in a real frame.
                const MeshDraw draw{
                    .Shape = &*_square, .Material = &*material, .Pass = pass, .Transforms = {&transform, 1}};
                DrawMeshes({&draw, 1});
            }
            if (!keyword.empty()) material->SetKeyword(keyword, false);
        }
    }
    _targets.DrawTo({});
}

void GlDrawing::CreateCanvasArray() {
    glGenVertexArrays(1, &_canvasArray);
    _meshes.Bind(_canvasArray, _canvasIndices);
    // glVertexAttribPointer records the buffer that is bound at that moment, so this must precede
    // addField.
    glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
    const auto addField = [](VertexField field, int count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(static_cast<GLuint>(field));
        // All types but floats are normalized: a colour byte of 255 reaches the program as 1.
        glVertexAttribPointer(static_cast<GLuint>(field), count, type, type != GL_FLOAT, sizeof(CanvasVertex),
                              reinterpret_cast<const void*>(offset));
    };
    addField(VertexField::Position, 2, GL_FLOAT, offsetof(CanvasVertex, Position));
    addField(VertexField::Colour, 4, GL_UNSIGNED_BYTE, offsetof(CanvasVertex, Tint));
    addField(VertexField::Uv0, 2, GL_FLOAT, offsetof(CanvasVertex, Uv));
}

void GlDrawing::DrawCanvas(const CanvasGeometry& geometry) {
    _targets.Resolve();
    const auto [w, h] = _targets.Current().Size;
    _scene = {};
    // One unit is one pixel, and the origin is the lower left corner of the target.
    _scene.ViewProjection = Mat4::Orthographic(0, static_cast<float>(w), 0, static_cast<float>(h), -1, 1);
    UploadScene();
    // The binding of the index buffer belongs to the vertex array, so this must come before the
    // indices are uploaded. The binding of GL_ARRAY_BUFFER does not, so it is set separately.
    _meshes.Bind(_canvasArray, _canvasIndices);
    glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(geometry.Vertices.size_bytes()),
                 geometry.Vertices.data(), GL_STREAM_DRAW);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(geometry.Indices.size_bytes()),
                 geometry.Indices.data(), GL_STREAM_DRAW);
    glBindBufferBase(GL_UNIFORM_BUFFER, GlPrograms::InstanceBlock, _identityInstance);
    glDisable(GL_DEPTH_TEST);
    glEnable(GL_SCISSOR_TEST);
    for (const CanvasDraw& draw : geometry.Draws) {
        const Material& material = draw.Material ? *draw.Material : *_plainCanvas;
        GlProgram* program = _programs.Find(material, 0);
        if (!program) continue;
        _programs.Use(*program, material, nullptr, draw.Texture);
        GlState state = GlPrograms::StateOf(*program, material, nullptr);
        state.KeepsTargetOpaque = true;
        state.Cull = 0;
        Apply(state, *program);
        // Rounds both edges and not the width, so that neighbouring areas meet without a gap. An
        // area from 0.4 to 10.6 covers pixels 0 to 10, and one that starts at 10.6 begins at pixel
        // 11.
        const auto edge = [](float position) { return static_cast<GLint>(std::lround(position)); };
        const Rect& clip = draw.Clip;
        // glScissor rejects negative sizes, so an inverted area becomes an empty one.
        glScissor(edge(clip.X), edge(clip.Y), std::max(0, edge(clip.X + clip.Width) - edge(clip.X)),
                  std::max(0, edge(clip.Y + clip.Height) - edge(clip.Y)));
        // OpenGL expects an offset in bytes: FirstIndex 6 becomes 24.
        glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(draw.IndexCount), GL_UNSIGNED_INT,
                       reinterpret_cast<const void*>(draw.FirstIndex * sizeof(std::uint32_t)));
    }
    // DrawMeshes does not set the scissor test, so leaving it on would cut off later meshes.
    glDisable(GL_SCISSOR_TEST);
}

// ---- The screen

void GlDrawing::Clear(const Colour& colour) {
    // The scissor test limits glClear as well, and would leave the rest of the old image.
    glDisable(GL_SCISSOR_TEST);
    Apply({});  // glClear only clears what may be written: this state writes all channels and depth
    glClearColor(colour.R, colour.G, colour.B, colour.A);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
}

void GlDrawing::BeginScreen() {
    _targets.DrawTo({});
    // Clears only if nothing has filled the screen in this frame, so a second call just selects
    // the screen.
    if (!std::exchange(_isScreenFilled, true)) Clear(Colour::Black());
}

void GlDrawing::EndFrame() {
    _targets.DrawTo({});
    // Makes the next frame's BeginScreen clear the screen again, unless a camera or a copy fills
    // it first.
    _isScreenFilled = false;
    if (const std::string path = Screen::TakeCapture(); !path.empty()) {
        // A capture that cannot be written is logged, and the frame still ends normally.
        try {
            Files::Replace(path, EncodePng(Screenshot()));
        } catch (const std::exception& error) {
            Log::Error(std::string("screen capture: ") + error.what());
        }
    }
    _textures.FreeUnused();
    _textures.FinishLoads();
    _meshes.FreeUnused();
    _targets.FreeUnused();
    _targets.DrawTo({});
}

Bitmap GlDrawing::Screenshot() {
    _targets.DrawTo({});
    const PixelSize size = _targets.Current().Size;
    Bitmap image{size.Width, size.Height, {}};
    image.Pixels.resize(static_cast<std::size_t>(image.Width) * static_cast<std::size_t>(image.Height));
    // Reads from the bottom row upwards, so Pixels begins with the lower left corner of the
    // screen.
    glReadPixels(0, 0, image.Width, image.Height, GL_RGBA, GL_UNSIGNED_BYTE, image.Pixels.data());
    for (Colour32& pixel : image.Pixels) pixel.A = 255;  // the screen is opaque, whatever the alpha says
    return image;
}

}  // namespace Velmora::Platform
