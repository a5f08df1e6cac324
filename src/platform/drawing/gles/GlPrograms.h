// OpenGL programs, which are built from the shaders of materials, and the values that they read.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/drawing/gles/GlState.h"
#include "platform/drawing/gles/GlTextures.h"
#include "platform/drawing/gles/OpenGl.h"

namespace Velmora::Platform {

// Values that all programs share during a render pass. The uniform block "Scene" in GlPrograms.cpp has the
// same layout.
struct GlScene {
    Mat4 ViewProjection;  // from positions relative to Eye to clip space
    Vec4 Eye, CameraForward, CameraRight, CameraUp;
    Vec4 Ambient, SunColour, ToSun;
    Vec4 FogColour;
    Vec4 FogRange;     // X: start, Y: end, Z: 1 if there is fog, else 0
    Mat4 ToShadow[4];  // from positions relative to Eye to the shadow map of each cascade
    // Where each cascade ends: at this distance from the camera, except the last one, which ends at this
    // depth.
    Vec4 ShadowEnds;
    Vec4 ShadowSettings;  // X: strength, Y: number of cascades, Z: width of soft edges in texels
};

inline Vec4 ToVec4(const Vec3& v) { return {v.X, v.Y, v.Z, 0}; }

struct GlProgram {
    // A uniform variable for one of the shader's properties.
    struct Uniform {
        Property Name;
        Shader::Kind Kind;
        GLint Location;
        int Unit;                   // the texture unit, or -1 if the property is not a texture
        std::vector<Vec4> Default;  // the shader's own value
        bool HasDefault = false;    // whether the variable contains the default at the moment
    };

    GLuint Name = 0;  // 0 if the shader cannot be compiled
    std::vector<Uniform> Uniforms;
    std::vector<Property> InstanceProperties;  // properties that each instance of a batch has a value for
    GLint MainOffset = -1, ReceivesShadow = -1, Limits = -1;
    std::optional<GlState> State;  // has no value if each material has a state of its own
};

class GlPrograms {
  public:
    static constexpr int ShadowUnit = 15, SkyUnit = 13;  // texture units that all programs share
    // The binding points of the uniform blocks: one for GlScene, one for the instances of a batch.
    static constexpr GLuint SceneBlock = 0, InstanceBlock = 1;
    // The size of the instance block in Vec4s. Every device supports this size.
    static constexpr std::size_t InstanceRows = 1024;

    explicit GlPrograms(GlTextures& textures) : _textures(textures) {}
    ~GlPrograms();

    // Returns the program for a material, and builds it if necessary. Returns nullptr if the material has no
    // shader, or if the shader cannot be compiled, which is logged once.
    GlProgram* Find(const Material& material, int pass);
    // Makes the program current and sets its uniform variables and textures. Values of the block override
    // those of the material. `mainTexture` overrides the material's main texture, unless it is empty.
    void Use(GlProgram& program, const Material& material, const PropertyBlock* block,
             const Asset<Texture>& mainTexture = {});
    // Returns how to combine the pixels of a mesh with the target (see GlState).
    static GlState StateOf(const GlProgram& program, const Material& material, const PropertyBlock* block);
    // Returns the value of the block, or else that of the material.
    static PropertyValue ValueOf(const Material& material, const PropertyBlock* block, Property property);

  private:
    GlProgram& Build(const Shader& shader, int pass, const std::vector<std::string>& keywords);

    GlTextures& _textures;
    // The program for each combination of a shader's id, a pass and a Material::KeywordSet.
    std::map<std::tuple<std::uint64_t, int, int>, GlProgram*> _programs;
    // All programs that were built. The key consists of the source code and the default values, so that a
    // shader that is loaded again, which has another id then, does not need a new program.
    std::unordered_map<std::string, GlProgram> _built;
    const GlProgram* _current = nullptr;
};

}  // namespace Velmora::Platform
