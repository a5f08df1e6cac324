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

    // A folder with fonts that Fontconfig does not find by itself: those of Android, or packaged ones.
    static inline std::string FontFolder;

    // The graphics chip and its abilities. The renderer sets these, except HasTextureArrays and
    // HasInstancing, which are part of OpenGL ES 3.
    static inline std::string GraphicsName;
    static inline bool HasAstc = true;  // supports ASTC textures
    static inline bool HasTextureArrays = true;
    static inline bool HasInstancing = true;
    static inline bool HasHalfFloatTargets = true;
    // Without a graphics chip, MaxSamples is 0 and MaxAnisotropy 1.
    static inline int MaxSamples = 4, MaxAnisotropy = 16;
};

}  // namespace Velmora::Platform
