// The phone or computer that the app runs on. Whoever starts the app fills in what is not known by itself,
// before any thread starts.
#pragma once

#include <string>

namespace Velmora::Platform {

struct Device {
    enum class Kind { Computer, Android, Ios };

    static inline Kind System = Kind::Computer;
    static bool IsPhone() { return System != Kind::Computer; }

    static std::string Model;  // of a phone; empty when it cannot be read
    static int MemoryMb;

    static inline std::string FontFolder;  // of the phone, whose fonts nothing else lists

    // What draws, and what it can do.
    static inline std::string GraphicsName;
    static inline bool HasAstc = true;  // in blocks of 4 x 4 and of 6 x 6
    static inline bool HasTextureArrays = true;
    static inline bool HasInstancing = true;
    static inline bool HasHalfFloatTargets = true;
    static inline int MaxSamples = 4, MaxAnisotropy = 16;  // 0 and 1 where no graphics chip draws
};

}  // namespace Velmora::Platform
