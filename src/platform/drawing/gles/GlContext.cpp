/*
 * Opens an EGL display, picks an OpenGL ES 3 configuration and makes a context current that has no
 * surface at all, so drawing needs framebuffer objects. The destructor takes these steps back in
 * reverse order.
 */
#include "platform/drawing/gles/GlContext.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>

#include "base/Errors.h"

namespace Velmora::Platform {

GlContext::GlContext() : _display(eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, nullptr, nullptr)) {
    if (_display == EGL_NO_DISPLAY) _display = eglGetDisplay(EGL_DEFAULT_DISPLAY);
    // EGL_SURFACE_TYPE would otherwise default to windows and rule out configurations that cannot
    // serve one.
    const EGLint wanted[] = {EGL_RENDERABLE_TYPE, EGL_OPENGL_ES3_BIT, EGL_SURFACE_TYPE, EGL_DONT_CARE,
                             EGL_NONE};
    const EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
    EGLConfig config = nullptr;
    EGLint count = 0;
    if (!eglInitialize(_display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_ES_API) ||
        !eglChooseConfig(_display, wanted, &config, 1, &count) || count == 0)
        throw NotSupportedException("no OpenGL ES 3 here");
    _context = eglCreateContext(_display, config, EGL_NO_CONTEXT, version);
    if (_context == EGL_NO_CONTEXT || !eglMakeCurrent(_display, EGL_NO_SURFACE, EGL_NO_SURFACE, _context))
        throw NotSupportedException("no OpenGL ES 3 without a window here");
}

GlContext::~GlContext() {
    // EGL only marks a context for deletion while it is current, so it is released first.
    eglMakeCurrent(_display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(_display, _context);
    eglTerminate(_display);
}

}  // namespace Velmora::Platform
