#include "platform/drawing/gles/GlTargets.h"

#include <fmt/format.h>

#include <array>
#include <utility>

#include "base/Log.h"

namespace Velmora::Platform {

namespace {

// Of the bound framebuffer. One that is not drawn to in silence would leave the screen black.
bool IsWhole(PixelSize size, TextureFormat format, int samples) {
    const GLenum status = glCheckFramebufferStatus(GL_FRAMEBUFFER);
    if (status == GL_FRAMEBUFFER_COMPLETE) return true;
    Log::Warning(fmt::format("this device can't draw to {} x {} pixels{}, {} samples: {:#x}", size.Width,
                             size.Height, format == TextureFormat::HalfRgba ? " of half floats" : "", samples,
                             status));
    return false;
}

}  // namespace

GlTargets::~GlTargets() {
    _hasDepth = false;
    for (const auto& [id, frame] : _frames) glDeleteFramebuffers(1, &frame.second);
    _frames.clear();
    for (int i = 0; i < 2; ++i) Sweep();
}

GLuint GlTargets::DepthFor(PixelSize size, int samples) {
    GLuint& buffer = _depths[{size.Width, size.Height, samples}];
    if (buffer) return buffer;
    glGenRenderbuffers(1, &buffer);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, GL_DEPTH_COMPONENT24, size.Width, size.Height);
    return buffer;
}

GlTargets::Surface GlTargets::SurfaceOf(const Asset<RenderTexture>& target) {
    if (!target &&
        (!_screen || _screen->Width() != Screen::Size().Width || _screen->Height() != Screen::Size().Height))
        _screen = Make<RenderTexture>(Screen::Size().Width, Screen::Size().Height);
    RenderTexture& texture = target ? *target : *_screen;
    const PixelSize size{texture.Width(), texture.Height()};
    const TextureFormat format = texture.GetShape().Format;
    auto& [who, frame] = _frames[texture.Id()];
    if (!frame) {
        who = &texture;
        glGenFramebuffers(1, &frame);
        glBindFramebuffer(GL_FRAMEBUFFER, frame);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, _textures.Name(texture),
                               0);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, DepthFor(size, 0));
        IsWhole(size, format, 0);
    }
    return {frame, size, format};
}

GlTargets::Surface GlTargets::SampledLike(const Surface& plain, int samples) {
    auto& [frame, colour, wasUsed, isWhole] =
        _sampled[{plain.Size.Width, plain.Size.Height, samples, plain.Format}];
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
        isWhole = IsWhole(plain.Size, plain.Format, samples);
    }
    return isWhole ? Surface{frame, plain.Size, plain.Format, samples} : plain;
}

void GlTargets::Bind(const Surface& surface) {
    _now = surface;
    glBindFramebuffer(GL_FRAMEBUFFER, surface.Frame);
    glViewport(0, 0, surface.Size.Width, surface.Size.Height);
}

void GlTargets::DrawTo(const Asset<RenderTexture>& target, int samples) {
    Finish();
    _isScreen = !target;
    _plain = SurfaceOf(target);
    Bind(samples ? SampledLike(_plain, samples) : _plain);
    _hasDepth = true;
}

// What nobody reads again, a phone need not write back to memory.
void GlTargets::Finish() {
    static constexpr std::array<GLenum, 2> done{GL_DEPTH_ATTACHMENT, GL_COLOR_ATTACHMENT0};
    if (!std::exchange(_hasDepth, false)) return;
    if (!_now.Samples) return glInvalidateFramebuffer(GL_FRAMEBUFFER, 1, done.data());
    glBindFramebuffer(GL_READ_FRAMEBUFFER, _now.Frame);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, _plain.Frame);
    const auto [w, h] = _now.Size;
    glBlitFramebuffer(0, 0, w, h, 0, 0, w, h, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glInvalidateFramebuffer(GL_READ_FRAMEBUFFER, 2, done.data());
    Bind(_plain);
}

void GlTargets::Sweep() {
    Finish();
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

}  // namespace Velmora::Platform
