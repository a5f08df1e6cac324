// Shaders of the layer as OpenGL programs, and the values that they take.
#pragma once

#include <GLES3/gl3.h>

#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/drawing/gles/GlState.h"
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
        int Unit;                   // of a texture, else -1
        std::vector<Vec4> Default;  // the shader's own value
        bool HasDefault = false;    // as it was sent last
    };

    GLuint Name = 0;  // 0 when it cannot be compiled
    std::vector<Slot> Slots;
    std::vector<Property> Instances;  // their values come beside the placement
    GLint MainOffset = -1, ReceivesShadow = -1;
    std::optional<GlState> State;  // none where materials choose it
};

class GlPrograms {
  public:
    static constexpr int ShadowUnit = 15, SkyUnit = 13;
    // Blocks of values: of the frame, and of each mesh of a draw. These are so many rows: the placement, as
    // four columns, then its own values.
    static constexpr GLuint FrameBlock = 0, PlaceBlock = 1;
    static constexpr std::size_t PlaceRows = 1024;  // as many as any device takes

    explicit GlPrograms(GlTextures& textures) : _textures(textures) {}
    ~GlPrograms();

    // The material's program; none when it cannot be compiled, which is logged once.
    GlProgram* Find(const Material& material, int pass);
    // Uses it with the material's values; those of the block go before them, and the picture before the main
    // texture.
    void Use(GlProgram& program, const Material& material, const PropertyBlock* block,
             const Asset<Texture>& picture = {});
    static GlState StateOf(const GlProgram& program, const Material& material, const PropertyBlock* block);
    static PropertyValue ValueOf(const Material& material, const PropertyBlock* block, Property property);

  private:
    GlProgram& Build(const Shader& shader, int pass, const std::vector<std::string>& keywords);

    GlTextures& _textures;
    std::map<std::tuple<std::uint64_t, int, int>, GlProgram*> _programs;  // by shader, pass and keywords
    std::unordered_map<std::string, GlProgram> _built;  // by source and values: a shader may be loaded again
    const GlProgram* _used = nullptr;
};

}  // namespace Velmora::Platform
