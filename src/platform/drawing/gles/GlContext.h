// An OpenGL ES 3 context without a window, for programs that draw into memory. This class does not exist on
// iPhones.
#pragma once

#include <memory>

namespace Velmora::Platform {

class GlContext {
  public:
    // Makes the new context current on this thread. Throws a NotSupportedException if the system has no
    // OpenGL ES 3 or can use it only with a window.
    GlContext();
    ~GlContext();

  private:
    void* _display;
    void* _context;
};

}  // namespace Velmora::Platform
