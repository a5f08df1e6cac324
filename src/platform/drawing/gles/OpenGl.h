// The functions and constants of OpenGL ES 3 and its extensions, which Apple keeps in other headers.
#pragma once

#ifdef __APPLE__
#define GLES_SILENCE_DEPRECATION  // otherwise, each use of OpenGL would be a warning
#include <OpenGLES/ES3/gl.h>
#include <OpenGLES/ES3/glext.h>
#else
#include <GLES3/gl3.h>
// This header uses types that gl3.h defines.
#include <GLES2/gl2ext.h>
#endif
