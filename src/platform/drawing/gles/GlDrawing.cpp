#include "platform/drawing/gles/GlDrawing.h"

#include <GLES2/gl2ext.h>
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

constexpr std::string_view canvasShader = R"(
order 3000
fixed _Src 5
fixed _Dst 10
texture _MainTex
pixel
vec4 Pixel() { return Texel() * Tint; }
)";

constexpr std::string_view copyShader = R"(
texture _MainTex
pixel
vec4 Pixel() { return Texel(); }
)";

Vec4 With(const Colour& c) { return {c.R, c.G, c.B, c.A}; }

// Programs that stand in for a graphics chip. Each further sample and texel costs them as much as the first.
bool IsSoftware(std::string_view renderer) {
    constexpr std::string_view names[] = {"llvmpipe", "softpipe", "SwiftShader", "Software Rasterizer"};
    return std::ranges::any_of(names,
                               [&](std::string_view name) { return renderer.find(name) != renderer.npos; });
}

// Such programs take and free memory with each frame, most of it for changes of the look. Given back to the
// system each time, it costs more than the drawing.
void KeepFreedMemory() {
#ifdef __GLIBC__
    constexpr int kept = 256 << 20, oneBlock = 32 << 20;
    mallopt(M_TRIM_THRESHOLD, kept);
    mallopt(M_MMAP_THRESHOLD, oneBlock);
#endif
}

// A square from edge to edge.
Asset<Mesh> FullSquare() {
    const auto mesh = Make<Mesh>("full");
    mesh->SetPositions(std::vector<Vec3>{{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}});
    mesh->SetUv0(std::vector<Vec2>{{0, 0}, {0, 1}, {1, 1}, {1, 0}});
    mesh->SetTriangles(std::vector<std::uint32_t>{0, 1, 2, 0, 2, 3});
    return mesh;
}

}  // namespace

GlDrawing::GlDrawing()
    : _plainCanvas(Make<Material>(Make<Shader>("canvas", canvasShader))),
      _copy(Make<Material>(Make<Shader>("copy", copyShader))),
      _full(FullSquare()) {
    const auto text = [](GLenum what) { return reinterpret_cast<const char*>(glGetString(what)); };
    const std::string_view extensions = text(GL_EXTENSIONS);
    const auto has = [&](std::string_view name) { return extensions.find(name) != extensions.npos; };
    Device::GraphicsName = text(GL_RENDERER);
    Device::HasAstc = has("GL_KHR_texture_compression_astc_ldr");
    Device::HasHalfFloatTargets = has("GL_EXT_color_buffer_float") || has("GL_EXT_color_buffer_half_float");
    glGetIntegerv(GL_MAX_SAMPLES, &Device::MaxSamples);
    Device::MaxAnisotropy = 1;
    if (has("GL_EXT_texture_filter_anisotropic"))
        glGetIntegerv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &Device::MaxAnisotropy);
    if (IsSoftware(Device::GraphicsName)) {
        Device::MaxSamples = 0, Device::MaxAnisotropy = 1;
        KeepFreedMemory();
    }

    GLint alignment = 16;
    glGetIntegerv(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT, &alignment);
    _rowsApart = std::max<std::size_t>(1, static_cast<std::size_t>(alignment) / sizeof(Vec4));

    for (GLuint* buffer : {&_frameBuffer, &_places, &_unmoved, &_canvasVertices, &_canvasIndices})
        glGenBuffers(1, buffer);
    std::vector<Vec4> still(GlPrograms::PlaceRows);
    std::ranges::copy(std::bit_cast<std::array<Vec4, 4>>(Mat4()), still.begin());
    glBindBuffer(GL_UNIFORM_BUFFER, _unmoved);
    glBufferData(GL_UNIFORM_BUFFER, static_cast<GLsizeiptr>(still.size() * sizeof(Vec4)), still.data(),
                 GL_STATIC_DRAW);
    glGenFramebuffers(1, &_shadowFrame);
    glFrontFace(GL_CW);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    // What a mesh lacks reads as white or zero.
    for (GLuint field = 0; field < VertexFields; ++field) glVertexAttrib4f(field, 0, 0, 0, 0);
    glVertexAttrib4f(static_cast<GLuint>(VertexField::Colour), 1, 1, 1, 1);
    ShapeCanvas();
    for (const Asset<Material>& material : {_plainCanvas, _copy}) _programs.Find(*material, 0);
    _targets.DrawTo({});
    SendFrame();
    glBindBufferBase(GL_UNIFORM_BUFFER, GlPrograms::FrameBlock, _frameBuffer);
}

GlDrawing::~GlDrawing() {
    for (const GLuint buffer : {_frameBuffer, _places, _unmoved, _canvasVertices, _canvasIndices})
        glDeleteBuffers(1, &buffer);
    glDeleteVertexArrays(1, &_canvasArray);
    glDeleteFramebuffers(1, &_shadowFrame);
    glDeleteTextures(1, &_shadowMap);
}

// ---- Where it draws to

Drawing::Target GlDrawing::CurrentTarget() {
    const GlTargets::Surface& now = _targets.Current();
    return {_targets.IsScreen(), now.Size, now.Format, std::max(1, now.Samples)};
}

Colour GlDrawing::ReadPixel(int x, int y) {
    _targets.Finish();
    std::array<float, 4> pixel{};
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

// ---- Meshes

void GlDrawing::SendFrame() {
    glBindBuffer(GL_UNIFORM_BUFFER, _frameBuffer);
    glBufferData(GL_UNIFORM_BUFFER, sizeof _frame, &_frame, GL_STREAM_DRAW);
}

// Once for each sky.
void GlDrawing::DrawSky() {
    if (!SceneEnvironment::Sky) return _textures.Bind(GlPrograms::SkyUnit, GL_TEXTURE_2D, Texture2D::Black());
    if (std::exchange(_skyLook, SceneEnvironment::Sky.Id()) != SceneEnvironment::Sky.Id()) {
        _sky = Make<RenderTexture>(1, 32);
        _sky->Wrap = WrapMode::Clamp;
        _targets.DrawTo(_sky);
        DrawFull({}, *SceneEnvironment::Sky, 0);
    }
    _textures.Bind(GlPrograms::SkyUnit, GL_TEXTURE_2D, _sky);
}

void GlDrawing::Begin(const Camera& camera, const Asset<RenderTexture>& target,
                      std::span<const MeshDraw> casters) {
    _targets.Finish();
    DrawSky();
    const Ref<SceneObject> eye = camera.Object();
    _frame = {};
    _frame.Eye = With(eye->Position());
    _frame.CameraForward = With(eye->Forward());
    _frame.CameraRight = With(eye->Right());
    _frame.CameraUp = With(eye->Up());
    _frame.Ambient = With(SceneEnvironment::Ambient);
    if (const Ref<Sun>& sun = Sun::OfScene; sun && sun->IsOn()) {
        _frame.SunColour = With(Vec3{sun->Tint.R, sun->Tint.G, sun->Tint.B} * sun->Intensity);
        _frame.ToSun = With(-sun->Object()->Forward());
    }
    _frame.FogColour = With(SceneEnvironment::FogColour);
    _frame.FogRange = {SceneEnvironment::FogStart, SceneEnvironment::FogEnd,
                       SceneEnvironment::HasFog ? 1.0f : 0.0f, 0};
    DrawShadows(camera, casters);

    _targets.DrawTo(target, camera.AllowsMultisampling ? std::min(Quality::Samples, Device::MaxSamples) : 0);
    _isScreenFilled |= !target;
    glEnable(GL_DEPTH_TEST);
    Clear(camera.ClearColour);
    _frame.ViewProjection = camera.Projection() * camera.WorldToView();
    SendFrame();
}

void GlDrawing::Set(const GlState& state) {
    if (_state == state) return;
    _state = state;
    state.Apply();
}

// Nothing but mesh and place differs.
bool GlDrawing::Batch::LooksLike(const Batch& other) const {
    return Draw->Material == other.Draw->Material && Draw->Pass == other.Draw->Pass && !Draw->Block &&
           !other.Draw->Block && Draw->ReceivesShadow == other.Draw->ReceivesShadow &&
           IsMirrored == other.IsMirrored;
}

// Equal meshes that follow one another are drawn at once. All places go to the device together, first.
void GlDrawing::DrawMeshes(std::span<const MeshDraw> draws) {
    _batches.clear(), _rows.clear();
    for (const MeshDraw& draw : draws) {
        if (draw.Places.empty()) continue;
        const Batch* last = _batches.empty() ? nullptr : &_batches.back();
        Batch batch{.Draw = &draw, .IsMirrored = draw.Places[0].Determinant() < 0};
        const bool looksSame = last && batch.LooksLike(*last);
        batch.Program = looksSame ? last->Program : _programs.Find(*draw.Material, draw.Pass);
        if (!batch.Program) continue;
        if (!looksSame || draw.Shape != last->Draw->Shape || draw.SubMesh != last->Draw->SubMesh)
            _batches.push_back(batch);
        AddPlaces(draw);
    }
    if (_batches.empty()) return;
    _rows.resize(_rows.size() + GlPrograms::PlaceRows);  // the device may look at a whole block
    glBindBuffer(GL_UNIFORM_BUFFER, _places);
    glBufferData(GL_UNIFORM_BUFFER, static_cast<GLsizeiptr>(_rows.size() * sizeof(Vec4)), _rows.data(),
                 GL_STREAM_DRAW);
    const Batch* last = nullptr;
    for (const Batch& batch : _batches) {
        if (!last || !batch.LooksLike(*last)) Use(batch);
        last = &batch;
        DrawBatch(batch);
    }
}

// To the last batch, or to more like it.
void GlDrawing::AddPlaces(const MeshDraw& draw) {
    const std::vector<Property>& own = _batches.back().Program->Instances;
    const std::size_t rowsEach = 4 + own.size(), most = GlPrograms::PlaceRows / rowsEach;
    for (std::size_t i = 0; i < draw.Places.size(); ++i) {
        if (_batches.back().Count == most) {
            _batches.push_back(_batches.back());
            _batches.back().Count = 0;
        }
        Batch& batch = _batches.back();
        if (batch.Count++ == 0) {
            _rows.resize((_rows.size() + _rowsApart - 1) / _rowsApart * _rowsApart);
            batch.FirstRow = _rows.size();
        }
        const auto columns = std::bit_cast<std::array<Vec4, 4>>(draw.Places[i]);
        _rows.insert(_rows.end(), columns.begin(), columns.end());
        for (const Property property : own) {
            const PropertyValue value = GlPrograms::ValueOf(*draw.Material, draw.Block, property);
            _rows.push_back(i < value.Numbers.size() ? value.Numbers[i] : value.Vector());
        }
    }
}

void GlDrawing::Use(const Batch& batch) {
    const MeshDraw& draw = *batch.Draw;
    _programs.Use(*batch.Program, *draw.Material, draw.Block);
    glUniform1f(batch.Program->ReceivesShadow, draw.ReceivesShadow ? 1 : 0);
    GlState state = GlPrograms::StateOf(*batch.Program, *draw.Material, draw.Block);
    state.IsMirrored = batch.IsMirrored;
    Set(state);
}

void GlDrawing::DrawBatch(const Batch& batch) {
    const GlMeshes::Range range = _meshes.Bind(*batch.Draw->Shape, batch.Draw->SubMesh);
    if (range.Count == 0) return;
    constexpr GLsizeiptr block = GlPrograms::PlaceRows * sizeof(Vec4);
    glBindBufferRange(GL_UNIFORM_BUFFER, GlPrograms::PlaceBlock, _places,
                      static_cast<GLintptr>(batch.FirstRow * sizeof(Vec4)), block);
    glDrawElementsInstanced(GL_TRIANGLES, range.Count, range.Type, range.Start,
                            static_cast<GLsizei>(batch.Count));
}

// ---- Pictures

void GlDrawing::DrawFull(const Asset<Texture>& picture, const Material& material, int pass) {
    GlProgram* program = _programs.Find(material, pass);
    if (!program) return;
    _frame = {};
    SendFrame();
    _programs.Use(*program, material, nullptr, picture);
    const GlMeshes::Range range = _meshes.Bind(*_full, 0);
    Set({.Cull = 0});
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_SCISSOR_TEST);
    glBindBufferBase(GL_UNIFORM_BUFFER, GlPrograms::PlaceBlock, _unmoved);
    glDrawElements(GL_TRIANGLES, range.Count, range.Type, range.Start);
}

void GlDrawing::Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
                     const Asset<Material>& material, int pass) {
    _targets.DrawTo(target);
    _isScreenFilled |= !target;
    const bool hasPass = material && material->GetShader() && pass < material->GetShader()->Passes;
    DrawFull(source, hasPass ? *material : *_copy, hasPass ? pass : 0);
}

// Devices compile at the first draw, and anew for each kind of target.
void GlDrawing::Prepare(const Asset<Material>& packaged) {
    const auto material = Make<Material>(*packaged);
    std::vector<std::string> keywords = material->GetShader()->Keywords();
    keywords.emplace_back();  // none of them
    const Mat4 place;
    _frame = {};
    for (const TextureFormat format : {TextureFormat::Rgba8, TextureFormat::HalfRgba}) {
        if (format == TextureFormat::HalfRgba && !Device::HasHalfFloatTargets) continue;
        _targets.DrawTo(Make<RenderTexture>(1, 1, format));
        glEnable(GL_DEPTH_TEST);
        SendFrame();
        for (const std::string& keyword : keywords) {
            if (!keyword.empty()) material->SetKeyword(keyword, true);
            for (int pass = 0; pass < material->GetShader()->Passes; ++pass) {
                const MeshDraw draw{
                    .Shape = &*_full, .Material = &*material, .Pass = pass, .Places = {&place, 1}};
                DrawMeshes({&draw, 1});
            }
            if (!keyword.empty()) material->SetKeyword(keyword, false);
        }
    }
    _targets.DrawTo({});
}

void GlDrawing::ShapeCanvas() {
    glGenVertexArrays(1, &_canvasArray);
    _meshes.Bind(_canvasArray);
    glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _canvasIndices);
    const auto field = [](VertexField which, int count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(static_cast<GLuint>(which));
        glVertexAttribPointer(static_cast<GLuint>(which), count, type, type != GL_FLOAT, sizeof(CanvasVertex),
                              reinterpret_cast<const void*>(offset));
    };
    field(VertexField::Position, 2, GL_FLOAT, offsetof(CanvasVertex, At));
    field(VertexField::Colour, 4, GL_UNSIGNED_BYTE, offsetof(CanvasVertex, Tint));
    field(VertexField::Uv0, 2, GL_FLOAT, offsetof(CanvasVertex, Uv));
}

void GlDrawing::DrawCanvas(const CanvasPicture& picture) {
    _targets.Finish();
    const auto [w, h] = _targets.Current().Size;
    _frame = {};
    _frame.ViewProjection = Mat4::Orthographic(0, static_cast<float>(w), 0, static_cast<float>(h), -1, 1);
    SendFrame();
    _meshes.Bind(_canvasArray);
    glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(picture.Vertices.size_bytes()),
                 picture.Vertices.data(), GL_STREAM_DRAW);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(picture.Indices.size_bytes()),
                 picture.Indices.data(), GL_STREAM_DRAW);
    glBindBufferBase(GL_UNIFORM_BUFFER, GlPrograms::PlaceBlock, _unmoved);
    glDisable(GL_DEPTH_TEST);
    glEnable(GL_SCISSOR_TEST);
    for (const CanvasDraw& draw : picture.Draws) {
        const Material& material = draw.Material ? *draw.Material : *_plainCanvas;
        GlProgram* program = _programs.Find(material, 0);
        if (!program) continue;
        _programs.Use(*program, material, nullptr, draw.Texture);
        GlState state = GlPrograms::StateOf(*program, material, nullptr);
        state.Covers = true, state.Cull = 0;
        Set(state);
        const auto edge = [](float at) { return static_cast<GLint>(std::lround(at)); };
        const Rect& clip = draw.Clip;
        glScissor(edge(clip.X), edge(clip.Y), std::max(0, edge(clip.X + clip.Width) - edge(clip.X)),
                  std::max(0, edge(clip.Y + clip.Height) - edge(clip.Y)));
        glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(draw.IndexCount), GL_UNSIGNED_INT,
                       reinterpret_cast<const void*>(draw.FirstIndex * sizeof(std::uint32_t)));
    }
    glDisable(GL_SCISSOR_TEST);
}

// ---- The screen

void GlDrawing::Clear(const Colour& colour) {
    glDisable(GL_SCISSOR_TEST);
    Set({});  // all channels and depth
    glClearColor(colour.R, colour.G, colour.B, colour.A);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
}

void GlDrawing::BeginScreen() {
    _targets.DrawTo({});
    if (!std::exchange(_isScreenFilled, true)) Clear(Colour::Black());
}

void GlDrawing::EndFrame() {
    _targets.DrawTo({});
    _isScreenFilled = false;
    if (const std::string path = Screen::TakeCapture(); !path.empty()) try {
            Files::Replace(path, EncodePng(Screenshot()));
        } catch (const std::exception& error) {
            Log::Error(std::string("screen capture: ") + error.what());
        }
    _textures.Sweep();
    _meshes.Sweep();
    _targets.Sweep();
    _targets.DrawTo({});
}

Bitmap GlDrawing::Screenshot() {
    _targets.DrawTo({});
    const PixelSize size = _targets.Current().Size;
    Bitmap picture{size.Width, size.Height, {}};
    picture.Pixels.resize(static_cast<std::size_t>(picture.Width) * static_cast<std::size_t>(picture.Height));
    glReadPixels(0, 0, picture.Width, picture.Height, GL_RGBA, GL_UNSIGNED_BYTE, picture.Pixels.data());
    for (Colour32& pixel : picture.Pixels) pixel.A = 255;  // nothing shines through a screen
    return picture;
}

void GlDrawing::Present(PixelSize window) {
    _targets.DrawTo({});
    _targets.Finish();
    const PixelSize size = _targets.Current().Size;
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    glBlitFramebuffer(0, 0, size.Width, size.Height, 0, 0, window.Width, window.Height, GL_COLOR_BUFFER_BIT,
                      GL_LINEAR);
}

}  // namespace Velmora::Platform
