#include "platform/drawing/gles/GlDrawing.h"

#include <GLES2/gl2ext.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "base/Files.h"
#include "base/Log.h"
#include "platform/device/Device.h"
#include "platform/drawing/Look.h"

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
    glGetIntegerv(GL_MAX_SAMPLES, &Device::MostSamples);
    Device::MostAnisotropy = 1;
    if (has("GL_EXT_texture_filter_anisotropic"))
        glGetIntegerv(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, &Device::MostAnisotropy);
    if (IsSoftware(Device::GraphicsName)) Device::MostSamples = 0, Device::MostAnisotropy = 1;

    for (GLuint* buffer : {&_frameBuffer, &_instanceBuffer, &_canvasVertices, &_canvasIndices})
        glGenBuffers(1, buffer);
    glBindBufferBase(GL_UNIFORM_BUFFER, 0, _frameBuffer);
    glGenVertexArrays(1, &_canvasArray);
    glGenFramebuffers(1, &_shadowFrame);
    glFrontFace(GL_CW);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    // What a mesh lacks reads as white or zero.
    for (GLuint attribute = 0; attribute < PlaceAttribute; ++attribute)
        glVertexAttrib4f(attribute, 0, 0, 0, 0);
    glVertexAttrib4f(static_cast<GLuint>(VertexField::Colour), 1, 1, 1, 1);
    DrawToTarget({});
}

GlDrawing::~GlDrawing() {
    for (const GLuint buffer : {_frameBuffer, _instanceBuffer, _canvasVertices, _canvasIndices})
        glDeleteBuffers(1, &buffer);
    glDeleteVertexArrays(1, &_canvasArray);
    glDeleteFramebuffers(1, &_shadowFrame);
    glDeleteTextures(1, &_shadowMap);
    for (const auto& [id, frame] : _frames) glDeleteFramebuffers(1, &frame.second);
    for (int i = 0; i < 2; ++i) Sweep();
}

// ---- Where it draws to

GLuint GlDrawing::DepthFor(PixelSize size, int samples) {
    GLuint& buffer = _depths[{size.Width, size.Height, samples}];
    if (buffer) return buffer;
    glGenRenderbuffers(1, &buffer);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, GL_DEPTH_COMPONENT24, size.Width, size.Height);
    return buffer;
}

GlDrawing::Surface GlDrawing::SurfaceOf(const Asset<RenderTexture>& target) {
    if (!target &&
        (!_screen || _screen->Width() != Screen::Size().Width || _screen->Height() != Screen::Size().Height))
        _screen = Make<RenderTexture>(Screen::Size().Width, Screen::Size().Height);
    RenderTexture& texture = target ? *target : *_screen;
    const PixelSize size{texture.Width(), texture.Height()};
    auto& [who, frame] = _frames[texture.Id()];
    if (!frame) {
        who = &texture;
        glGenFramebuffers(1, &frame);
        glBindFramebuffer(GL_FRAMEBUFFER, frame);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, _textures.Name(texture),
                               0);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, DepthFor(size, 0));
    }
    return {frame, size, texture.Form().Format};
}

GlDrawing::Surface GlDrawing::SampledLike(const Surface& plain, int samples) {
    auto& [frame, colour, wasUsed] = _sampled[{plain.Size.Width, plain.Size.Height, samples, plain.Format}];
    wasUsed = true;
    if (!frame) {
        glGenFramebuffers(1, &frame);
        glGenRenderbuffers(1, &colour);
        glBindRenderbuffer(GL_RENDERBUFFER, colour);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples,
                                         plain.Format == TextureFormat::HalfRgba ? GL_RGBA16F : GL_RGBA8,
                                         plain.Size.Width, plain.Size.Height);
        const GLuint depth = DepthFor(plain.Size, samples);
        glBindFramebuffer(GL_FRAMEBUFFER, frame);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, colour);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depth);
    }
    return {frame, plain.Size, plain.Format, samples};
}

void GlDrawing::DrawTo(const Surface& surface) {
    _now = surface;
    glBindFramebuffer(GL_FRAMEBUFFER, surface.Frame);
    glViewport(0, 0, surface.Size.Width, surface.Size.Height);
}

void GlDrawing::Resolve() {
    if (!_now.Samples) return;
    glBindFramebuffer(GL_READ_FRAMEBUFFER, _now.Frame);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, _plain.Frame);
    const auto [w, h] = _now.Size;
    glBlitFramebuffer(0, 0, w, h, 0, 0, w, h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    DrawTo(_plain);
}

Drawing::Target GlDrawing::Now() { return {_isScreen, _now.Size, _now.Format, std::max(1, _now.Samples)}; }

Colour GlDrawing::Pixel(int x, int y) {
    Resolve();
    std::array<float, 4> pixel{};
    if (_now.Format == TextureFormat::HalfRgba) {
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

void GlDrawing::Begin(const Camera& camera, const Asset<RenderTexture>& target,
                      std::span<const MeshDraw> casters) {
    Resolve();
    const Ref<SceneObject> eye = camera.Object();
    _frame = {};
    _frame.Eye = With(eye->Position());
    _frame.CameraForward = With(eye->Forward());
    _frame.CameraRight = With(eye->Right());
    _frame.CameraUp = With(eye->Up());
    _frame.Ambient = With(SceneLook::Ambient);
    if (const Ref<Sun>& sun = Sun::OfScene; sun && sun->IsOn()) {
        _frame.SunColour = With(Vec3{sun->Tint.R, sun->Tint.G, sun->Tint.B} * sun->Intensity);
        _frame.ToSun = With(-sun->Object()->Forward());
    }
    _frame.FogColour = With(SceneLook::FogColour);
    _frame.FogRange = {SceneLook::FogStart, SceneLook::FogEnd, SceneLook::HasFog ? 1.0f : 0.0f, 0};
    DrawShadows(camera, casters);

    _isScreen = !target;
    _isScreenFilled |= _isScreen;
    _plain = SurfaceOf(target);
    const int samples = camera.MaySample ? std::min(Quality::Samples, Device::MostSamples) : 0;
    DrawTo(samples ? SampledLike(_plain, samples) : _plain);
    glDisable(GL_SCISSOR_TEST);
    glEnable(GL_DEPTH_TEST);
    glDepthMask(GL_TRUE);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    const Colour& colour = camera.ClearColour;
    glClearColor(colour.R, colour.G, colour.B, colour.A);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    _frame.ViewProjection = camera.Projection() * camera.ToView();
    SendFrame();
}

void GlDrawing::SetState(const Material& look, const PropertyBlock* block, bool isMirrored, bool covers) {
    static const Property source = "_Src", destination = "_Dst", operation = "_Op", cull = "_Cull",
                          mask = "_Mask", depthWrite = "_ZW";
    const auto value = [&](Property property, int otherwise) {
        const PropertyValue found = GlPrograms::ValueOf(look, block, property);
        return found.Numbers.empty() ? otherwise : static_cast<int>(found.Float());
    };
    static constexpr GLenum factors[] = {GL_ZERO,
                                         GL_ONE,
                                         GL_DST_COLOR,
                                         GL_SRC_COLOR,
                                         GL_ONE_MINUS_DST_COLOR,
                                         GL_SRC_ALPHA,
                                         GL_ONE_MINUS_SRC_COLOR,
                                         GL_DST_ALPHA,
                                         GL_ONE_MINUS_DST_ALPHA,
                                         GL_SRC_ALPHA_SATURATE,
                                         GL_ONE_MINUS_SRC_ALPHA};
    static constexpr GLenum operations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN,
                                            GL_MAX};
    const int from = std::clamp(value(source, 1), 0, 10), to = std::clamp(value(destination, 0), 0, 10);
    const int how = std::clamp(value(operation, 0), 0, 4);
    const bool isBlended = from != 1 || to != 0 || how != 0;
    if (isBlended) {
        glEnable(GL_BLEND);
        glBlendFuncSeparate(factors[from], factors[to], covers ? GL_ONE : factors[from], factors[to]);
        glBlendEquation(operations[how]);
    } else {
        glDisable(GL_BLEND);
    }
    glDepthMask(value(depthWrite, !isBlended) ? GL_TRUE : GL_FALSE);
    const int channels = value(mask, 15);
    glColorMask(!!(channels & 8), !!(channels & 4), !!(channels & 2), !!(channels & 1));
    const int faces = value(cull, 2);
    if (faces == 0) return glDisable(GL_CULL_FACE);
    glEnable(GL_CULL_FACE);
    glCullFace((faces == 1) != isMirrored ? GL_FRONT : GL_BACK);
}

static bool IsMirrored(const MeshDraw& draw) { return draw.Places[0].Determinant() < 0; }

// Nothing but mesh and place differs.
static bool LooksSame(const MeshDraw& a, const MeshDraw& b) {
    return a.Look == b.Look && a.Pass == b.Pass && !a.Block && !b.Block &&
           a.ReceivesShadow == b.ReceivesShadow && IsMirrored(a) == IsMirrored(b);
}

// Equal meshes that follow one another are drawn at once where their material allows it.
void GlDrawing::DrawMeshes(std::span<const MeshDraw> draws) {
    const MeshDraw* last = nullptr;
    for (std::size_t i = 0, next; i < draws.size(); i = next) {
        MeshDraw draw = draws[i];
        if (draw.Places.empty()) {
            next = i + 1;
            continue;
        }
        const auto joins = [&](const MeshDraw& other) {
            return draw.Look->IsInstanced && draw.Places.size() == 1 && other.Shape == draw.Shape &&
                   other.SubMesh == draw.SubMesh && other.Places.size() == 1 && LooksSame(draw, other);
        };
        for (next = i + 1; next < draws.size() && joins(draws[next]);) ++next;
        if (next > i + 1) {
            _places.clear();
            for (const MeshDraw& one : draws.subspan(i, next - i)) _places.push_back(one.Places[0]);
            draw.Places = _places;
        }
        if (!last || !LooksSame(*last, draw)) _program = UseLook(draw);
        last = &draws[i];
        if (_program) DrawOne(draw, *_program);
    }
}

const GlProgram* GlDrawing::UseLook(const MeshDraw& draw) {
    const GlProgram* program = _programs.Use(*draw.Look, draw.Pass, draw.Block);
    if (!program) return nullptr;
    SetState(*draw.Look, draw.Block, IsMirrored(draw));
    glUniform1f(program->ReceivesShadow, draw.ReceivesShadow ? 1 : 0);
    return program;
}

void GlDrawing::DrawOne(const MeshDraw& draw, const GlProgram& program) {
    const GlMeshes::Range range = _meshes.Bind(*draw.Shape, draw.SubMesh);
    if (range.Count == 0) return;

    // For each mesh the placement and its own values, together.
    const std::size_t count = draw.Places.size(), own = program.Instances.size();
    const auto stride = static_cast<GLsizei>((4 + own) * sizeof(Vec4));
    _instances.clear();
    for (std::size_t i = 0; i < count; ++i) {
        const auto columns = std::bit_cast<std::array<Vec4, 4>>(draw.Places[i]);
        _instances.insert(_instances.end(), columns.begin(), columns.end());
        for (const Property property : program.Instances) {
            const PropertyValue value = GlPrograms::ValueOf(*draw.Look, draw.Block, property);
            _instances.push_back(i < value.Numbers.size() ? value.Numbers[i] : value.Vector());
        }
    }
    if (count == 1) {
        for (GLuint i = 0; i < 4 + own; ++i) glVertexAttrib4fv(PlaceAttribute + i, &_instances[i].X);
        return glDrawElements(GL_TRIANGLES, range.Count, range.Type, range.Start);
    }
    glBindBuffer(GL_ARRAY_BUFFER, _instanceBuffer);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(_instances.size() * sizeof(Vec4)),
                 _instances.data(), GL_STREAM_DRAW);
    for (GLuint i = 0; i < 4 + own; ++i) {
        glEnableVertexAttribArray(PlaceAttribute + i);
        glVertexAttribPointer(PlaceAttribute + i, 4, GL_FLOAT, GL_FALSE, stride,
                              reinterpret_cast<const void*>(i * sizeof(Vec4)));
        glVertexAttribDivisor(PlaceAttribute + i, 1);
    }
    glDrawElementsInstanced(GL_TRIANGLES, range.Count, range.Type, range.Start, static_cast<GLsizei>(count));
    for (GLuint i = 0; i < 4 + own; ++i) glDisableVertexAttribArray(PlaceAttribute + i);
}

// ---- Pictures

void GlDrawing::DrawFull(const Asset<Texture>& picture, const Material& look, int pass) {
    _frame = {};
    SendFrame();
    if (!_programs.Use(look, pass, nullptr, picture)) return;
    const GlMeshes::Range range = _meshes.Bind(*_full, 0);
    glDisable(GL_BLEND);
    glDisable(GL_CULL_FACE);
    glDisable(GL_DEPTH_TEST);
    glDisable(GL_SCISSOR_TEST);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    const Mat4 place;
    for (GLuint i = 0; i < 4; ++i) glVertexAttrib4fv(PlaceAttribute + i, &place.M[4 * i]);
    glDrawElements(GL_TRIANGLES, range.Count, range.Type, range.Start);
}

void GlDrawing::Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
                     const Asset<Material>& look, int pass) {
    DrawToTarget(target);
    _isScreenFilled |= _isScreen;
    const bool hasPass = look && look->ShaderOf() && pass < look->ShaderOf()->Passes;
    DrawFull(source, hasPass ? *look : *_copy, hasPass ? pass : 0);
}

void GlDrawing::DrawCanvas(const CanvasPicture& picture) {
    Resolve();
    const auto [w, h] = _now.Size;
    _frame = {};
    _frame.ViewProjection = Mat4::Flat(0, static_cast<float>(w), 0, static_cast<float>(h), -1, 1);
    SendFrame();
    glBindVertexArray(_canvasArray);
    glBindBuffer(GL_ARRAY_BUFFER, _canvasVertices);
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(picture.Vertices.size_bytes()),
                 picture.Vertices.data(), GL_STREAM_DRAW);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, _canvasIndices);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(picture.Indices.size_bytes()),
                 picture.Indices.data(), GL_STREAM_DRAW);
    const auto field = [](VertexField which, int count, GLenum type, std::size_t offset) {
        glEnableVertexAttribArray(static_cast<GLuint>(which));
        glVertexAttribPointer(static_cast<GLuint>(which), count, type, type != GL_FLOAT, sizeof(CanvasVertex),
                              reinterpret_cast<const void*>(offset));
    };
    field(VertexField::Position, 2, GL_FLOAT, offsetof(CanvasVertex, At));
    field(VertexField::Colour, 4, GL_UNSIGNED_BYTE, offsetof(CanvasVertex, Tint));
    field(VertexField::Uv0, 2, GL_FLOAT, offsetof(CanvasVertex, Uv));

    glEnable(GL_SCISSOR_TEST);
    for (const CanvasDraw& draw : picture.Draws) {
        const Material& look = draw.Look ? *draw.Look : *_plainCanvas;
        if (!_programs.Use(look, 0, nullptr, draw.Picture)) continue;
        glBindVertexArray(_canvasArray);
        SetState(look, nullptr, false, true);
        glDisable(GL_CULL_FACE);
        glDisable(GL_DEPTH_TEST);
        const Mat4 place;
        for (GLuint i = 0; i < 4; ++i) glVertexAttrib4fv(PlaceAttribute + i, &place.M[4 * i]);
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

void GlDrawing::DrawToTarget(const Asset<RenderTexture>& target) {
    Resolve();
    _isScreen = !target;
    DrawTo(SurfaceOf(target));
}

void GlDrawing::BeginScreen() {
    DrawToTarget({});
    if (std::exchange(_isScreenFilled, true)) return;
    glDisable(GL_SCISSOR_TEST);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
}

void GlDrawing::EndFrame() {
    DrawToTarget({});
    _isScreenFilled = false;
    if (const std::string path = Screen::TakeCapture(); !path.empty()) try {
            Files::Replace(path, EncodePng(Screenshot()));
        } catch (const std::exception& error) {
            Log::Error(std::string("screen capture: ") + error.what());
        }
    Sweep();
    DrawToTarget({});
}

// Frees what is no longer used; windows that are pulled larger would leave a trail of buffers.
void GlDrawing::Sweep() {
    _textures.Sweep();
    _meshes.Sweep();
    std::erase_if(_frames, [](const auto& one) {
        if (one.second.first) return false;
        glDeleteFramebuffers(1, &one.second.second);
        return true;
    });
    for (auto one = _sampled.begin(); one != _sampled.end();) {
        if (std::exchange(one->second.WasUsed, false)) {
            ++one;
            continue;
        }
        glDeleteFramebuffers(1, &one->second.Frame);
        glDeleteRenderbuffers(1, &one->second.Colours);
        one = _sampled.erase(one);
    }
    // Framebuffers keep what is attached to them, but for the one that is bound.
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    for (const auto& [size, buffer] : _depths) glDeleteRenderbuffers(1, &buffer);
    _depths.clear();
}

Picture GlDrawing::Screenshot() {
    DrawToTarget({});
    Picture picture{_now.Size.Width, _now.Size.Height, {}};
    picture.Pixels.resize(static_cast<std::size_t>(picture.Width) * static_cast<std::size_t>(picture.Height));
    glReadPixels(0, 0, picture.Width, picture.Height, GL_RGBA, GL_UNSIGNED_BYTE, picture.Pixels.data());
    for (Colour32& pixel : picture.Pixels) pixel.A = 255;  // nothing shines through a screen
    return picture;
}

void GlDrawing::Present(PixelSize window) {
    DrawToTarget({});
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    glBlitFramebuffer(0, 0, _now.Size.Width, _now.Size.Height, 0, 0, window.Width, window.Height,
                      GL_COLOR_BUFFER_BIT, GL_LINEAR);
}

}  // namespace Velmora::Platform
