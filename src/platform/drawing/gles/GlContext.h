// A place to draw without a window, in memory.
#pragma once

#include <memory>

namespace Velmora::Platform {

class GlContext {
  public:
    // Current from then on. Throws a NotSupportedException where there is no OpenGL ES 3.
    GlContext();
    ~GlContext();

  private:
    void* _display;
    void* _context;
};

}  // namespace Velmora::Platform
