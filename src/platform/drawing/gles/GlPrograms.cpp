/*
 * Turns a shader, a pass and a set of keywords into an OpenGL program and supplies it with the
 * values of a material. Find looks up the program and calls Build on a miss. Build has SourceOf
 * join the parts below with the shader's own code, compiles the result and records the uniforms in
 * use. Use then makes the program current and sets its textures and numbers. _current has to match
 * the program that is active in OpenGL, or Use would skip a switch.
 */
#include "platform/drawing/gles/GlPrograms.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/Log.h"
#include "platform/drawing/gles/GlMeshes.h"

namespace Velmora::Platform {

namespace {

// The source code of an OpenGL shader consists of these parts and the code of our own shader
// (Shader::VertexCode and PixelCode). That code can use everything declared here: the vertex or pixel that is
// being drawn (FromEye, Normal, Tint, Uv0, Uv1), the values of GlScene, and functions for light, shadow and
// fog.
//
// FromEye is the position relative to the camera, along the axes of world space. ViewProjection and ToShadow
// expect such positions. World is the position in world space, and ToWorld converts positions of the mesh to
// world space. Use world space only if you need a fixed place: a city may be 65 km away from the origin of
// its map, where positions have steps of 8 mm. Vertex() may move the vertex by changing FromEye or World.
constexpr const char* commonPart = R"(
precision highp float;
precision highp int;
precision mediump sampler2D;
precision mediump samplerCube;
precision highp sampler2DArray;
precision highp sampler2DArrayShadow;

layout(std140) uniform Scene {
    mat4 ViewProjection;
    vec4 Eye, CameraForward, CameraRight, CameraUp;
    vec4 Ambient, SunColour, ToSun;
    vec4 FogColour, FogRange;
    mat4 ToShadow[4];
    vec4 ShadowEnds, ShadowSettings;
};
)";

// The locations are the field numbers that GlMeshes::SetLayout uses, and 1024 must equal
// GlPrograms::InstanceRows. The cofactors equal the inverse transposed matrix times the
// determinant, whose sign is the last factor. Mirroring along x gives the cofactors 1, -1, -1 and
// the sign -1, so the normal (1, 0, 0) becomes (-1, 0, 0) and (0, 1, 0) stays. The length may
// change, which UnitNormal corrects for each pixel.
constexpr const char* vertexPart = R"(
layout(location = 0) in vec3 InPosition;
layout(location = 1) in vec3 InNormal;
layout(location = 2) in vec4 InTint;
layout(location = 3) in vec3 InUv0;
layout(location = 4) in vec2 InUv1;
layout(std140) uniform Instances { vec4 Rows[1024]; };
mat4 ToWorld;  // from the mesh to world space
out vec3 FromEye, Normal, Uv0;
out vec4 Tint;
out vec2 Uv1;
vec3 World;

// Keeps the normal perpendicular to the surface, even if the transform stretches or mirrors the mesh.
vec3 TransformNormal(vec3 normal) {
    vec3 x = ToWorld[0].xyz, y = ToWorld[1].xyz, z = ToWorld[2].xyz;
    mat3 cofactors = mat3(cross(y, z), cross(z, x), cross(x, y));
    return cofactors * normal * sign(dot(x, cofactors[0]));
}
)";

// With two instance values, instance 3 starts at row 3 * 6 = 18: four rows for the matrix, then 22
// and 23 for the values. FromEye is computed before Eye is added, because large world positions
// lose precision. Later, only the change that Vertex() made to World is added, which is exactly
// zero if it left World alone.
constexpr const char* vertexMain = R"(
void main() {
    int row = gl_InstanceID * RowsPerInstance;
    ToWorld = mat4(Rows[row], Rows[row + 1], Rows[row + 2], Rows[row + 3]);  // still relative to Eye
    ReadInstanceValues(row + 4);
    FromEye = (ToWorld * vec4(InPosition, 1.0)).xyz;
    ToWorld[3].xyz += Eye.xyz;
    Normal = TransformNormal(InNormal);
    Tint = InTint;
    Uv0 = InUv0;
    Uv1 = InUv1;
    vec3 unmoved = Eye.xyz + FromEye;
    World = unmoved;
    Vertex();
    FromEye += World - unmoved;
    gl_Position = ViewProjection * vec4(FromEye, 1.0);
}
)";

constexpr const char* pixelPart = R"(
in vec3 FromEye, Normal, Uv0;
in vec4 Tint;
in vec2 Uv1;
#define World (Eye.xyz + FromEye)
out vec4 Out;
uniform sampler2DArrayShadow ShadowMap;
uniform sampler2D SkyMap;  // y = 0 shows the sky straight below the viewer, y = 1 straight above
uniform float ReceivesShadow;

// Zero if the mesh has no normals.
vec3 UnitNormal() { return dot(Normal, Normal) > 0.0 ? normalize(Normal) : vec3(0.0); }

// The part of the sunlight that reaches the pixel: 1 in full light, less in shadow.
float Shadow() {
    int last = int(ShadowSettings.y) - 1;
    if (last < 0 || ReceivesShadow < 0.5) return 1.0;
    // Shadows fade away over the last fifth of their distance. Otherwise, they would appear suddenly while driving.
    float strength = ShadowSettings.x * min(1.0, 5.0 - 5.0 * dot(FromEye, CameraForward.xyz) / ShadowEnds[last]);
    if (strength <= 0.0) return 1.0;
    int cascade = 0;
    while (cascade < last && length(FromEye) > ShadowEnds[cascade]) ++cascade;
    vec3 onMap = (ToShadow[cascade] * vec4(FromEye, 1.0)).xyz;
    float light = 0.0;
    float step = ShadowSettings.z / float(textureSize(ShadowMap, 0).x);
    if (step == 0.0) return mix(1.0, texture(ShadowMap, vec4(onMap.xy, float(cascade), onMap.z)), strength);
    for (float x = -1.0; x <= 1.0; x += 1.0)
        for (float y = -1.0; y <= 1.0; y += 1.0)
            light += texture(ShadowMap, vec4(onMap.xy + step * vec2(x, y), float(cascade), onMap.z));
    return mix(1.0, light / 9.0, strength);
}

// A light map already includes the light of the sun. Multiply its colour by this value to darken it in shadows.
vec3 BakedShadow() {
    return mix(Ambient.rgb / max(Ambient.rgb + SunColour.rgb, vec3(0.001)), vec3(1.0), Shadow());
}

vec3 SceneLight() {
    return Ambient.rgb + SunColour.rgb * max(0.0, dot(UnitNormal(), ToSun.xyz)) * Shadow();
}

// The reflections of the sun and the sky on a glossy surface. The sky is only reflected at flat angles.
vec3 Highlight(float gloss) {
    vec3 toEye = -normalize(FromEye);
    vec3 normal = UnitNormal();
    float sun = 0.4 * pow(max(0.0, dot(normal, normalize(ToSun.xyz + toEye))), mix(8.0, 80.0, gloss));
    float sky = pow(max(0.0, 1.0 - abs(dot(toEye, normal))), 3.0);
    vec3 skyColour = texture(SkyMap, vec2(0.5, 0.5 + 0.5 * reflect(-toEye, normal).y)).rgb;
    return gloss * (sun * SunColour.rgb + sky * Ambient.rgb * skyColour);
}

float FogAmount() {
    return FogRange.z * clamp((length(FromEye) - FogRange.x) / max(FogRange.y - FogRange.x, 0.001), 0.0, 1.0);
}

vec4 Fogged(vec4 colour) { return vec4(mix(colour.rgb, FogColour.rgb, FogAmount()), colour.a); }
)";

// Only added if the shader declares _MainTex, since this code would not compile without it.
constexpr const char* texelPart = R"(
uniform vec3 MainOffset;  // xy: Material::MainOffset, z: Texture::MipBias
vec4 Texel() { return texture(_MainTex, Uv0.xy + MainOffset.xy, MainOffset.z); }
)";

// Uniforms are zero after linking, so Limits must be set before drawing, or each channel is
// clamped to 0.
constexpr const char* pixelMain = R"(
uniform vec4 Limits;  // the allowed range of colours (xy) and of alpha (zw)
void main() {
    vec4 colour = Pixel();
    Out = vec4(clamp(colour.rgb, Limits.x, Limits.y), clamp(colour.a, Limits.z, Limits.w));
}
)";

// The GLSL type of a property.
const char* TypeOf(Shader::Kind kind) {
    switch (kind) {
        case Shader::Kind::Float: return "float";
        case Shader::Kind::Matrix: return "mat4";
        case Shader::Kind::Texture: return "sampler2D";
        case Shader::Kind::Array: return "sampler2DArray";
        case Shader::Kind::Cube: return "samplerCube";
        default: return "vec4";
    }
}

// The line that declares a property in the source code of an OpenGL shader.
std::string DeclarationOf(const Shader& shader, const Shader::Declared& property) {
    const std::string& name = property.Name.Name();
    if (property.As != Shader::Kind::Fixed)
        return std::string("uniform ") + TypeOf(property.As) + ' ' + name + ";\n";
    // A fixed property becomes a constant, so materials cannot change it. The format writes 1 as
    // 1.000000, because GLSL ES does not convert integers to float.
    const Vec4 v = shader.Default(property.Name).Vector();
    // std::to_string would write a decimal comma if the user's language has one.
    if (property.Numbers < 2) return fmt::format("const float {} = {:f};\n", name, v.X);
    return fmt::format("const vec4 {} = vec4({:f}, {:f}, {:f}, {:f});\n", name, v.X, v.Y, v.Z, v.W);
}

// Joins the parts so that names are declared before they are used, with main() last. Both stages
// go through the same declarations, so the outputs of one match the inputs of the other.
std::string SourceOf(const Shader& shader, int pass, const std::vector<std::string>& keywords,
                     bool isVertex) {
    std::string source = "#version 300 es\n#define PASS " + std::to_string(pass) + '\n';
    for (const std::string& keyword : keywords) source += "#define " + keyword + '\n';
    source += commonPart;
    std::string readInstanceValues;
    int rows = 0;
    bool hasMainTexture = false;
    for (const Shader::Declared& property : shader.Declarations()) {
        const std::string& name = property.Name.Name();
        hasMainTexture |= name == "_MainTex";
        if (property.As != Shader::Kind::Instance) {
            source += DeclarationOf(shader, property);
        } else if (isVertex) {
            source += "flat out vec4 " + name + ";\n";
            // Rows are numbered in the order of declaration: the first instance value reads
            // Rows[row + 0], the second Rows[row + 1]. Build lists InstanceProperties in the same
            // order, which the data of a batch must follow.
            readInstanceValues += name + " = Rows[row + " + std::to_string(rows++) + "]; ";
        } else {
            source += "flat in vec4 " + name + ";\n";
        }
    }
    if (isVertex)
        return source + "const int RowsPerInstance = " + std::to_string(4 + rows) + ";\n" + vertexPart +
               "void ReadInstanceValues(int row) { " + readInstanceValues + "}\n" +
               (shader.VertexCode().empty() ? "void Vertex() {}\n" : shader.VertexCode()) + vertexMain;
    return source + pixelPart + (hasMainTexture ? texelPart : "") + shader.PixelCode() + pixelMain;
}

// Returns 0 if the source has errors, which are logged.
GLuint Compile(GLenum stage, const std::string& source, const std::string& name) {
    const GLuint shader = glCreateShader(stage);
    const char* text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    GLint isSuccess = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isSuccess);
    if (isSuccess) return shader;
    std::array<char, 2000> report{};
    glGetShaderInfoLog(shader, report.size(), nullptr, report.data());
    Log::Error("shader " + name + ": " + report.data());
    glDeleteShader(shader);
    return 0;
}

// Only for textures: any other kind would count as a cube map.
GLenum KindOf(Shader::Kind kind) {
    return kind == Shader::Kind::Texture ? GL_TEXTURE_2D
           : kind == Shader::Kind::Array ? GL_TEXTURE_2D_ARRAY
                                         : GL_TEXTURE_CUBE_MAP;
}

Property MainTexture() {
    static const Property name = "_MainTex";
    return name;
}

// The call has to match the type that TypeOf declared, or OpenGL rejects it. Textures do not get
// here, because Use binds them instead.
void SetUniform(const GlProgram::Uniform& uniform, const PropertyValue& value) {
    if (uniform.Kind == Shader::Kind::Float) return glUniform1f(uniform.Location, value.Float());
    if (uniform.Kind == Shader::Kind::Matrix)
        return glUniformMatrix4fv(uniform.Location, 1, GL_FALSE, value.Matrix().M.data());
    const Vec4 v = value.Vector();
    glUniform4f(uniform.Location, v.X, v.Y, v.Z, v.W);
}

}  // namespace

GlPrograms::~GlPrograms() {
    for (const auto& [source, program] : _built) glDeleteProgram(program.Name);
}

// Returns the existing program if sources and defaults are the same. A failed build stays in
// _built with Name 0, so it is not compiled and logged again.
GlProgram& GlPrograms::Build(const Shader& shader, int pass, const std::vector<std::string>& keywords) {
    const std::string vertexSource = SourceOf(shader, pass, keywords, true);
    const std::string pixelSource = SourceOf(shader, pass, keywords, false);
    std::string sourceAndDefaults = vertexSource + pixelSource;
    // GlProgram::Uniform stores the defaults, so shaders with equal code but different defaults
    // cannot share a program.
    for (const Shader::Declared& property : shader.Declarations())
        for (const Vec4& v : shader.Default(property.Name).Numbers)
            sourceAndDefaults.append(reinterpret_cast<const char*>(&v), sizeof v);
    // Elements of an unordered_map keep their address when it grows, so _programs and _current can
    // point to them.
    const auto [entry, isNew] = _built.try_emplace(std::move(sourceAndDefaults));
    GlProgram& program = entry->second;
    if (!isNew) return program;
    const GLuint vertex = Compile(GL_VERTEX_SHADER, vertexSource, shader.Name);
    const GLuint pixel = Compile(GL_FRAGMENT_SHADER, pixelSource, shader.Name);
    program.Name = glCreateProgram();
    GLint isSuccess = 0;
    if (vertex && pixel) {
        glAttachShader(program.Name, vertex);
        glAttachShader(program.Name, pixel);
        glLinkProgram(program.Name);
        glGetProgramiv(program.Name, GL_LINK_STATUS, &isSuccess);
        if (!isSuccess) Log::Error("shader " + shader.Name + " cannot be linked");
    }
    // Attached shaders live on until their program is deleted, and the name 0 is ignored.
    glDeleteShader(vertex);
    glDeleteShader(pixel);
    if (!isSuccess) {
        glDeleteProgram(program.Name);
        program.Name = 0;
        return program;
    }

    // glUniform1i writes to the current program, so this must come before the units are set. A
    // uniform that the linker removed has the location -1, for which OpenGL ignores the call.
    glUseProgram(program.Name);
    _current = &program;
    glUniformBlockBinding(program.Name, glGetUniformBlockIndex(program.Name, "Scene"), SceneBlock);
    glUniformBlockBinding(program.Name, glGetUniformBlockIndex(program.Name, "Instances"), InstanceBlock);
    glUniform1i(glGetUniformLocation(program.Name, "ShadowMap"), ShadowUnit);
    glUniform1i(glGetUniformLocation(program.Name, "SkyMap"), SkyUnit);
    program.MainOffset = glGetUniformLocation(program.Name, "MainOffset");
    program.ReceivesShadow = glGetUniformLocation(program.Name, "ReceivesShadow");
    program.Limits = glGetUniformLocation(program.Name, "Limits");
    if (!GlState::DependsOnMaterial(shader))
        program.State = GlState::Of([&](Property property) { return shader.Default(property); });
    // Textures get units from 0 in the order of declaration, without gaps for unused ones. A
    // fourteenth would get 13, which is SkyUnit.
    int unit = 0;
    for (const Shader::Declared& property : shader.Declarations()) {
        const Shader::Kind kind = property.As;
        // This comes before the check of the location: instance values are not uniforms and have
        // none, but each takes a row, even if the code does not use it.
        if (kind == Shader::Kind::Instance) program.InstanceProperties.push_back(property.Name);
        const GLint location = glGetUniformLocation(program.Name, property.Name.Name().c_str());
        if (location < 0) continue;  // the code does not use the property
        const bool isTexture =
            kind == Shader::Kind::Texture || kind == Shader::Kind::Array || kind == Shader::Kind::Cube;
        const std::span<const Vec4> numbers = shader.Default(property.Name).Numbers;
        // HasDefault starts as false, because the variable is zero until Use sets it.
        program.Uniforms.push_back({.Name = property.Name,
                                    .Kind = kind,
                                    .Location = location,
                                    .Unit = isTexture ? unit : -1,
                                    .Default = {numbers.begin(), numbers.end()}});
        if (isTexture) glUniform1i(location, unit++);
    }
    return program;
}

GlState GlPrograms::StateOf(const GlProgram& program, const Material& material, const PropertyBlock* block) {
    if (program.State) return *program.State;
    return GlState::Of([&](Property property) { return ValueOf(material, block, property); });
}

PropertyValue GlPrograms::ValueOf(const Material& material, const PropertyBlock* block, Property property) {
    if (block)
        if (const PropertyValue own = block->Get(property); own.IsSet) return own;
    return material.Get(property);
}

GlProgram* GlPrograms::Find(const Material& material, int pass) {
    if (!material.GetShader()) return nullptr;
    // A new key starts with a null pointer, which the next line replaces. A shader that was loaded
    // again misses here because of its new id, but Build can still find its program.
    GlProgram*& program = _programs[{material.GetShader().Id(), pass, material.KeywordSet()}];
    if (!program) program = &Build(*material.GetShader(), pass, material.Keywords());
    return program->Name ? program : nullptr;
}

void GlPrograms::Use(GlProgram& program, const Material& material, const PropertyBlock* block,
                     const Asset<Texture>& mainTexture) {
    if (_current != &program) glUseProgram(program.Name);
    _current = &program;

    for (GlProgram::Uniform& uniform : program.Uniforms) {
        // Global values ignore the block. For the others, a value that neither the block nor the
        // material sets must show up as not set, so that the default below applies.
        const PropertyValue own = uniform.Kind == Shader::Kind::Global ? Material::Global().Get(uniform.Name)
                                  : block && block->Has(uniform.Name)
                                      ? block->Get(uniform.Name)
                                      : material.OwnValues().Get(uniform.Name);
        if (uniform.Unit >= 0) {
            const bool isMain = uniform.Name == MainTexture();
            const Asset<Texture>& texture = isMain && mainTexture ? mainTexture : own.Texture;
            // This happens even for an empty texture, as the unit may still hold one from another
            // material.
            _textures.Bind(uniform.Unit, KindOf(uniform.Kind), texture);
            if (isMain)
                glUniform3f(program.MainOffset, material.MainOffset.X, material.MainOffset.Y,
                            texture ? texture->MipBias : 0);
        } else if (own.IsSet || !uniform.HasDefault) {
            // If three materials follow one another and only the first sets a colour, the first
            // uploads it, the second uploads the default and sets HasDefault, and the third needs
            // no call.
            SetUniform(uniform, own.IsSet ? own : PropertyValue{uniform.Default});
            uniform.HasDefault = !own.IsSet;
        }
    }
}

}  // namespace Velmora::Platform
