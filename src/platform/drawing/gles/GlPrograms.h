// Shaders of the layer as OpenGL programs, and the values that they take.
#pragma once

#include <GLES3/gl3.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/drawing/gles/GlTextures.h"

namespace Velmora::Platform {

// What all programs know of the frame; laid out as in their common part.
struct GlFrame {
    Mat4 ViewProjection;
    Vec4 Eye, CameraForward, CameraRight, CameraUp;
    Vec4 Ambient, SunColour, ToSun;
    Vec4 FogColour, FogRange;  // start, end, on
    Mat4 ToShadow[4];
    Vec4 ShadowEnds;  // how far each cascade reaches
    Vec4 ShadowLook;  // strength, cascades, softness in texels
};

inline Vec4 With(const Vec3& v) { return {v.X, v.Y, v.Z, 0}; }

struct GlProgram {
    struct Slot {
        Property Name;
        Shader::Kind As;
        GLint Place;
        int Unit;  // of a texture
    };

    GLuint Name = 0;  // 0 when it cannot be compiled
    std::vector<Slot> Slots;
    std::vector<Property> Instances;  // their values come as attributes
    GLint MainOffset = -1, ReceivesShadow = -1;
};

class GlPrograms {
  public:
    static constexpr int ShadowUnit = 15;

    explicit GlPrograms(GlTextures& textures) : _textures(textures) {}
    ~GlPrograms();

    // Uses the material's program with its values; those of the block go before them, and the picture before
    // the main texture. None when it cannot be compiled, which is logged once.
    const GlProgram* Use(const Material& look, int pass, const PropertyBlock* block,
                         const Asset<Texture>& picture = {});
    static PropertyValue ValueOf(const Material& look, const PropertyBlock* block, Property property);

  private:
    static GlProgram Build(const Shader& shader, int pass, const std::vector<std::string>& keywords);

    GlTextures& _textures;
    std::unordered_map<std::string, GlProgram> _programs;
    std::string _key;  // kept for its memory
};

}  // namespace Velmora::Platform
