/*
 * Creates framebuffers when they are first needed and leads drawing through them. DrawTo picks the
 * surface of a texture or of the screen's image, with a multisampled one in front of it on
 * request, and Resolve copies the multisampled pixels back. Present then copies the screen's image
 * to the window. DrawTo and FreeUnused first resolve what is still being drawn, because they
 * replace or delete what Resolve needs. FreeUnused also marks the end of a frame for the
 * multisampled and the depth buffers, and leaves the window's framebuffer bound, so DrawTo must
 * come before further drawing.
 */
#include "platform/drawing/gles/GlTargets.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "base/Log.h"

namespace Velmora::Platform {

namespace {

// The depth comes first, so that a count of 1 discards just the depth, and a count of 2 the
// colours as well.
constexpr std::array<GLenum, 2> depthAndColours{GL_DEPTH_ATTACHMENT, GL_COLOR_ATTACHMENT0};

// Whether the device can draw to the framebuffer that is bound. If not, logs why, because the player would
// only see a black screen.
bool IsComplete(PixelSize size, TextureFormat format, int samples) {
    const GLenum status = glCheckFramebufferStatus(GL_FRAMEBUFFER);
    if (status == GL_FRAMEBUFFER_COMPLETE) return true;
    Log::Warning(fmt::format("this device can't draw to {} x {} pixels{}, {} samples: {:#x}", size.Width,
                             size.Height, format == TextureFormat::HalfRgba ? " of half floats" : "", samples,
                             status));
    return false;
}

// Returns the OpenGL object that is bound. `binding` says of which kind, such as GL_RENDERBUFFER_BINDING.
GLuint Bound(GLenum binding) {
    GLint name = 0;
    glGetIntegerv(binding, &name);
    return static_cast<GLuint>(name);
}

}  // namespace

// Takes whatever is bound at this moment for the window's buffers, so this must run before other
// code binds a framebuffer or renderbuffer of its own.
GlTargets::GlTargets(GlTextures& textures)
    : _textures(textures),
      _windowFramebuffer(Bound(GL_FRAMEBUFFER_BINDING)),
      _windowRenderbuffer(Bound(GL_RENDERBUFFER_BINDING)) {}

GlTargets::~GlTargets() {
    // Keeps the Resolve in FreeUnused from copying between framebuffers that are deleted here.
    _isDrawing = false;
    for (const auto& [id, entry] : _framebuffers) glDeleteFramebuffers(1, &entry.second);
    _framebuffers.clear();
    // The first call only marks the multisampled framebuffers as unused, and the second one frees them.
    for (int i = 0; i < 2; ++i) FreeUnused();
}

// A new entry of the map starts as 0, which means that the buffer does not exist yet. Creating one
// changes the bound renderbuffer. Targets can share a buffer because its content is not kept after
// Resolve.
GLuint GlTargets::DepthBufferFor(PixelSize size, int samples) {
    GLuint& buffer = _depthBuffers[{size.Width, size.Height, samples}];
    if (buffer) return buffer;
    glGenRenderbuffers(1, &buffer);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, GL_DEPTH_COMPONENT24, size.Width, size.Height);
    return buffer;
}

GlTargets::Surface GlTargets::SurfaceOf(const Asset<RenderTexture>& target) {
    // A new screen size needs a new texture. The framebuffer of the former one stays in the map
    // until FreeUnused finds that its texture is gone.
    if (!target &&
        (!_screen || _screen->Width() != Screen::Size().Width || _screen->Height() != Screen::Size().Height))
        _screen = Make<RenderTexture>(Screen::Size().Width, Screen::Size().Height);
    RenderTexture& texture = target ? *target : *_screen;
    const PixelSize size{texture.Width(), texture.Height()};
    const TextureFormat format = texture.GetShape().Format;
    auto& [owner, framebuffer] = _framebuffers[texture.Id()];
    if (!framebuffer) {
        owner = &texture;
        glGenFramebuffers(1, &framebuffer);
        glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, _textures.NameOf(texture),
                               0);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER,
                                  DepthBufferFor(size, 0));
        // The result is not used, since there is no simpler surface to fall back to. The check
        // runs once, when the framebuffer is created, so the log is not flooded.
        IsComplete(size, format, 0);
    }
    return {framebuffer, size, format};
}

GlTargets::Surface GlTargets::MultisampledLike(const Surface& plain, int samples) {
    auto& [framebuffers, colour, wasUsed, isComplete] =
        _multisampled[{plain.Size.Width, plain.Size.Height, samples, plain.Format}];
    // Set even if the device can't draw to these buffers. The entry then stays as long as it is
    // asked for, and the failed attempt is not repeated in each pass.
    wasUsed = true;
    if (!colour) {
        glGenFramebuffers(2, framebuffers.data());
        glGenRenderbuffers(1, &colour);
        glBindRenderbuffer(GL_RENDERBUFFER, colour);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples,
                                         plain.Format == TextureFormat::HalfRgba ? GL_RGBA16F : GL_RGBA8,
                                         plain.Size.Width, plain.Size.Height);
        // This binds another renderbuffer, so the storage for the colours has to be allocated
        // before it.
        const GLuint depth = DepthBufferFor(plain.Size, samples);
        for (const GLuint framebuffer : framebuffers) {
            glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, colour);
            glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depth);
        }
        // Checks the framebuffer that was bound last. The other one has the same attachments, so
        // the result holds for both.
        isComplete = IsComplete(plain.Size, plain.Format, samples);
    }
    // The names are references into the map, so the swap is remembered: with A and B stored, the
    // first pass gets B, the second A, and the third B again.
    std::swap(framebuffers[0], framebuffers[1]);
    return isComplete ? Surface{framebuffers[0], plain.Size, plain.Format, samples} : plain;
}

void GlTargets::Bind(const Surface& surface) {
    _current = surface;
    glBindFramebuffer(GL_FRAMEBUFFER, surface.Framebuffer);
    glViewport(0, 0, surface.Size.Width, surface.Size.Height);
}

void GlTargets::BindWindow() {
    glBindFramebuffer(GL_FRAMEBUFFER, _windowFramebuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, _windowRenderbuffer);
}

void GlTargets::DrawTo(const Asset<RenderTexture>& target, int samples) {
    // Has to come first, because it still needs _current and _resolved of the previous target.
    Resolve();
    _isScreen = !target;
    _resolved = SurfaceOf(target);
    // If multisampling is not supported, this binds the plain surface with 0 samples, and Resolve
    // then has nothing to copy.
    Bind(samples ? MultisampledLike(_resolved, samples) : _resolved);
    _isDrawing = true;
}

// This includes the depth, so a pass that tests depth has to clear it afterwards.
void GlTargets::DiscardImage() { glInvalidateFramebuffer(GL_FRAMEBUFFER, 2, depthAndColours.data()); }

// The depth and the multisampled pixels are not needed any more. glInvalidateFramebuffer saves a phone the
// time to write them to memory.
void GlTargets::Resolve() {
    // A second call does nothing until DrawTo is called again.
    if (!std::exchange(_isDrawing, false)) return;
    if (!_current.Samples) return glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, depthAndColours.data());
    glBindFramebuffer(GL_READ_FRAMEBUFFER, _current.Framebuffer);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, _resolved.Framebuffer);
    const auto [w, h] = _current.Size;
    // OpenGL ES demands equal rectangles and matching formats for multisampled pixels, which
    // MultisampledLike ensures. The pixels may be discarded only after this copy.
    glBlitFramebuffer(0, 0, w, h, 0, 0, w, h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glInvalidateFramebuffer(GL_READ_FRAMEBUFFER, 2, depthAndColours.data());
    Bind(_resolved);
}

void GlTargets::Present(PixelSize window) {
    // Makes the screen the current surface even if a texture was drawn to last.
    DrawTo({});
    Resolve();
    const auto [w, h] = _current.Size;
    BindWindow();
    // BindWindow has bound the window for reading as well as drawing, so the source must be set
    // after it.
    glBindFramebuffer(GL_READ_FRAMEBUFFER, _current.Framebuffer);
    glBlitFramebuffer(0, 0, w, h, 0, 0, window.Width, window.Height, GL_COLOR_BUFFER_BIT, GL_LINEAR);
}

void GlTargets::FreeUnused() {
    Resolve();
    std::erase_if(_framebuffers, [](const auto& entry) {
        const auto& [texture, framebuffer] = entry.second;
        if (texture) return false;
        glDeleteFramebuffers(1, &framebuffer);
        return true;
    });
    for (auto entry = _multisampled.begin(); entry != _multisampled.end();) {
        Multisampled& buffers = entry->second;
        // Clears the mark for the next frame. Buffers used in frame 1 survive the call at its end,
        // and are deleted by the call after frame 2 if that did not use them.
        if (std::exchange(buffers.WasUsed, false)) {
            ++entry;
            continue;
        }
        glDeleteFramebuffers(2, buffers.Framebuffers.data());
        glDeleteRenderbuffers(1, &buffers.Colours);
        entry = _multisampled.erase(entry);
    }
    // Deleting a depth buffer takes it away from the framebuffer that is bound, while all others keep it. So
    // bind the window's first.
    BindWindow();
    // OpenGL keeps the memory of these buffers while a framebuffer still has them attached, so
    // existing targets go on working. Targets created later get new depth buffers.
    for (const auto& [size, buffer] : _depthBuffers) glDeleteRenderbuffers(1, &buffer);
    _depthBuffers.clear();
}

}  // namespace Velmora::Platform
