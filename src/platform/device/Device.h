// Facts about the phone or computer that the app runs on. The phone's native app sets those that the app
// cannot find out, before it starts any thread.
#pragma once

#include <string>

namespace Velmora::Platform {

struct Device {
    enum class Kind { Computer, Android, Ios };

    static inline Kind System = Kind::Computer;
    static bool IsPhone() { return System != Kind::Computer; }

    static std::string Model;  // the phone's model; empty on a computer, and if it cannot be read
    static int MemoryMb;

    // The folder with the phone's fonts. On a computer, Fontconfig finds them.
    static inline std::string FontFolder;

    // The graphics chip and its abilities. The renderer sets these.
    static inline std::string GraphicsName;
    static inline bool HasAstc = true;  // supports ASTC textures with blocks of 4 x 4 and of 6 x 6 pixels
    static inline bool HasTextureArrays = true;
    static inline bool HasInstancing = true;
    static inline bool HasHalfFloatTargets = true;
    static inline int MaxSamples = 4, MaxAnisotropy = 16;  // 0 and 1 if the processor has to draw
};

}  // namespace Velmora::Platform
