#include "platform/drawing/gles/GlPrograms.h"

#include <algorithm>
#include <array>

#include "base/Log.h"
#include "platform/drawing/gles/GlMeshes.h"

namespace Velmora::Platform {

namespace {

// What the code of a shader finds ready: the vertex or pixel at hand (World, Normal, Tint, Uv0, Uv1), the
// frame, and below some light and fog.
constexpr const char* commonPart = R"(
precision highp float;
precision highp int;
precision mediump sampler2D;
precision mediump samplerCube;
precision highp sampler2DArray;
precision highp sampler2DArrayShadow;

layout(std140) uniform Frame {
    mat4 ViewProjection;
    vec4 Eye, CameraForward, CameraRight, CameraUp;
    vec4 Ambient, SunColour, ToSun;
    vec4 FogColour, FogRange;
    mat4 ToShadow[4];
    vec4 ShadowEnds, ShadowLook;
};
)";

constexpr const char* vertexPart = R"(
layout(location = 0) in vec3 InPosition;
layout(location = 1) in vec3 InNormal;
layout(location = 2) in vec4 InTint;
layout(location = 3) in vec3 InUv0;
layout(location = 4) in vec2 InUv1;
layout(std140) uniform Places { vec4 Rows[1024]; };
mat4 InPlace;
out vec3 World, Normal, Uv0;
out vec4 Tint;
out vec2 Uv1;

// Normals stay upright on their surface also where a mesh is stretched or mirrored.
vec3 Turned(vec3 normal) {
    vec3 x = InPlace[0].xyz, y = InPlace[1].xyz, z = InPlace[2].xyz;
    mat3 turn = mat3(cross(y, z), cross(z, x), cross(x, y));
    return turn * normal * sign(dot(x, turn[0]));
}
)";

constexpr const char* vertexMain = R"(
void main() {
    int row = gl_InstanceID * RowsEach;
    InPlace = mat4(Rows[row], Rows[row + 1], Rows[row + 2], Rows[row + 3]);
    EachInstance(row + 4);
    World = (InPlace * vec4(InPosition, 1.0)).xyz;
    Normal = Turned(InNormal);
    Tint = InTint;
    Uv0 = InUv0;
    Uv1 = InUv1;
    Vertex();
    gl_Position = ViewProjection * vec4(World, 1.0);
}
)";

constexpr const char* pixelPart = R"(
in vec3 World, Normal, Uv0;
in vec4 Tint;
in vec2 Uv1;
out vec4 Out;
uniform sampler2DArrayShadow ShadowMap;
uniform sampler2D SkyMap;  // from below to above
uniform float ReceivesShadow;

// Zero where the mesh has no normals.
vec3 UnitNormal() { return dot(Normal, Normal) > 0.0 ? normalize(Normal) : vec3(0.0); }

// 1 in the light, less in the shadow.
float Shadow() {
    float away = dot(World - Eye.xyz, CameraForward.xyz);
    int cascades = int(ShadowLook.y), cascade = 0;
    while (cascade < cascades && away > ShadowEnds[cascade]) ++cascade;
    if (cascade >= cascades || ReceivesShadow < 0.5) return 1.0;
    vec3 at = (ToShadow[cascade] * vec4(World, 1.0)).xyz;
    float light = 0.0, step = ShadowLook.z / float(textureSize(ShadowMap, 0).x);
    if (step == 0.0) return mix(1.0, texture(ShadowMap, vec4(at.xy, float(cascade), at.z)), ShadowLook.x);
    for (float x = -1.0; x <= 1.0; x += 1.0)
        for (float y = -1.0; y <= 1.0; y += 1.0)
            light += texture(ShadowMap, vec4(at.xy + step * vec2(x, y), float(cascade), at.z));
    return mix(1.0, light / 9.0, ShadowLook.x);
}

// What a shadow leaves of light that was computed beforehand: all but the sun's share.
vec3 BakedShadow() {
    return mix(Ambient.rgb / max(Ambient.rgb + SunColour.rgb, vec3(0.001)), vec3(1.0), Shadow());
}

vec3 SceneLight() {
    return Ambient.rgb + SunColour.rgb * max(0.0, dot(UnitNormal(), ToSun.xyz)) * Shadow();
}

// What a glossy surface shows of the sun, and of the sky at flat angles.
vec3 Highlight(float gloss) {
    vec3 toEye = normalize(Eye.xyz - World), normal = UnitNormal();
    float sun = 0.4 * pow(max(0.0, dot(normal, normalize(ToSun.xyz + toEye))), mix(8.0, 80.0, gloss));
    float sky = pow(1.0 - abs(dot(toEye, normal)), 3.0);
    vec3 skyColour = texture(SkyMap, vec2(0.5, 0.5 + 0.5 * reflect(-toEye, normal).y)).rgb;
    return gloss * (sun * SunColour.rgb + sky * Ambient.rgb * skyColour);
}

float FogAmount() {
    return FogRange.z * clamp((distance(World, Eye.xyz) - FogRange.x) / max(FogRange.y - FogRange.x, 0.001), 0.0, 1.0);
}

vec4 Fogged(vec4 colour) { return vec4(mix(colour.rgb, FogColour.rgb, FogAmount()), colour.a); }
)";

constexpr const char* texelPart = R"(
uniform vec3 MainOffset;  // and the bias of its levels
vec4 Texel() { return texture(_MainTex, Uv0.xy + MainOffset.xy, MainOffset.z); }
)";

constexpr const char* pixelMain = "\nvoid main() { Out = Pixel(); }\n";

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

std::string Declare(const Shader& shader, const Shader::Declared& one) {
    const std::string& name = one.Name.Name();
    if (one.As != Shader::Kind::Fixed) return std::string("uniform ") + TypeOf(one.As) + ' ' + name + ";\n";
    const Vec4 v = shader.Default(one.Name).Vector();
    const std::string x = std::to_string(v.X);
    if (one.Numbers < 2) return "const float " + name + " = " + x + ";\n";
    return "const vec4 " + name + " = vec4(" + x + ", " + std::to_string(v.Y) + ", " + std::to_string(v.Z) +
           ", " + std::to_string(v.W) + ");\n";
}

std::string SourceOf(const Shader& shader, int pass, const std::vector<std::string>& keywords,
                     bool isVertex) {
    std::string source = "#version 300 es\n#define PASS " + std::to_string(pass) + '\n';
    for (const std::string& keyword : keywords) source += "#define " + keyword + '\n';
    source += commonPart;
    std::string instances;
    int rows = 0;
    bool hasMainTexture = false;
    for (const Shader::Declared& one : shader.Declarations()) {
        const std::string& name = one.Name.Name();
        hasMainTexture |= name == "_MainTex";
        if (one.As != Shader::Kind::Instance) {
            source += Declare(shader, one);
        } else if (isVertex) {
            source += "flat out vec4 " + name + ";\n";
            instances += name + " = Rows[row + " + std::to_string(rows++) + "]; ";
        } else {
            source += "flat in vec4 " + name + ";\n";
        }
    }
    if (isVertex)
        return source + "const int RowsEach = " + std::to_string(4 + rows) + ";\n" + vertexPart +
               "void EachInstance(int row) { " + instances + "}\n" +
               (shader.VertexCode().empty() ? "void Vertex() {}\n" : shader.VertexCode()) + vertexMain;
    return source + pixelPart + (hasMainTexture ? texelPart : "") + shader.PixelCode() + pixelMain;
}

GLuint Compile(GLenum stage, const std::string& source, const std::string& name) {
    const GLuint shader = glCreateShader(stage);
    const char* text = source.c_str();
    glShaderSource(shader, 1, &text, nullptr);
    glCompileShader(shader);
    GLint isGood = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &isGood);
    if (isGood) return shader;
    std::array<char, 2000> report{};
    glGetShaderInfoLog(shader, report.size(), nullptr, report.data());
    Log::Error("shader " + name + ": " + report.data());
    glDeleteShader(shader);
    return 0;
}

GLenum KindOf(Shader::Kind kind) {
    return kind == Shader::Kind::Texture ? GL_TEXTURE_2D
           : kind == Shader::Kind::Array ? GL_TEXTURE_2D_ARRAY
                                         : GL_TEXTURE_CUBE_MAP;
}

Property MainTexture() {
    static const Property name = "_MainTex";
    return name;
}

void Send(const GlProgram::Slot& slot, const PropertyValue& value) {
    if (slot.As == Shader::Kind::Float) return glUniform1f(slot.Place, value.Float());
    if (slot.As == Shader::Kind::Matrix)
        return glUniformMatrix4fv(slot.Place, 1, GL_FALSE, value.Matrix().M.data());
    const Vec4 v = value.Vector();
    glUniform4f(slot.Place, v.X, v.Y, v.Z, v.W);
}

}  // namespace

GlPrograms::~GlPrograms() {
    for (const auto& [source, program] : _built) glDeleteProgram(program.Name);
}

GlProgram& GlPrograms::Build(const Shader& shader, int pass, const std::vector<std::string>& keywords) {
    const std::string vertexSource = SourceOf(shader, pass, keywords, true),
                      pixelSource = SourceOf(shader, pass, keywords, false);
    std::string all = vertexSource + pixelSource;
    for (const Shader::Declared& one : shader.Declarations())
        for (const Vec4& v : shader.Default(one.Name).Numbers)
            all.append(reinterpret_cast<const char*>(&v), sizeof v);
    const auto [known, isNew] = _built.try_emplace(std::move(all));
    GlProgram& program = known->second;
    if (!isNew) return program;
    const GLuint vertex = Compile(GL_VERTEX_SHADER, vertexSource, shader.Name);
    const GLuint pixel = Compile(GL_FRAGMENT_SHADER, pixelSource, shader.Name);
    program.Name = glCreateProgram();
    GLint isGood = 0;
    if (vertex && pixel) {
        glAttachShader(program.Name, vertex);
        glAttachShader(program.Name, pixel);
        glLinkProgram(program.Name);
        glGetProgramiv(program.Name, GL_LINK_STATUS, &isGood);
        if (!isGood) Log::Error("shader " + shader.Name + " cannot be linked");
    }
    glDeleteShader(vertex);
    glDeleteShader(pixel);
    if (!isGood) {
        glDeleteProgram(program.Name);
        program.Name = 0;
        return program;
    }

    glUseProgram(program.Name);
    _used = &program;
    glUniformBlockBinding(program.Name, glGetUniformBlockIndex(program.Name, "Frame"), FrameBlock);
    glUniformBlockBinding(program.Name, glGetUniformBlockIndex(program.Name, "Places"), PlaceBlock);
    glUniform1i(glGetUniformLocation(program.Name, "ShadowMap"), ShadowUnit);
    glUniform1i(glGetUniformLocation(program.Name, "SkyMap"), SkyUnit);
    program.MainOffset = glGetUniformLocation(program.Name, "MainOffset");
    program.ReceivesShadow = glGetUniformLocation(program.Name, "ReceivesShadow");
    if (!GlState::IsOpen(shader))
        program.State = GlState::Of([&](Property property) { return shader.Default(property); });
    int unit = 0;
    for (const Shader::Declared& one : shader.Declarations()) {
        if (one.As == Shader::Kind::Instance) program.Instances.push_back(one.Name);
        const GLint place = glGetUniformLocation(program.Name, one.Name.Name().c_str());
        if (place < 0) continue;
        const bool isPicture =
            one.As == Shader::Kind::Texture || one.As == Shader::Kind::Array || one.As == Shader::Kind::Cube;
        const std::span<const Vec4> numbers = shader.Default(one.Name).Numbers;
        program.Slots.push_back({.Name = one.Name,
                                 .As = one.As,
                                 .Place = place,
                                 .Unit = isPicture ? unit : -1,
                                 .Default = {numbers.begin(), numbers.end()}});
        if (isPicture) glUniform1i(place, unit++);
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
    GlProgram*& program = _programs[{material.GetShader().Id(), pass, material.KeywordSet()}];
    if (!program) program = &Build(*material.GetShader(), pass, material.Keywords());
    return program->Name ? program : nullptr;
}

void GlPrograms::Use(GlProgram& program, const Material& material, const PropertyBlock* block,
                     const Asset<Texture>& picture) {
    if (_used != &program) glUseProgram(program.Name);
    _used = &program;

    for (GlProgram::Slot& slot : program.Slots) {
        const PropertyValue own = slot.As == Shader::Kind::Global  ? Material::Global().Get(slot.Name)
                                  : block && block->Has(slot.Name) ? block->Get(slot.Name)
                                                                   : material.OwnValues().Get(slot.Name);
        if (slot.Unit >= 0) {
            const bool isMain = slot.Name == MainTexture();
            const Asset<Texture>& shown = isMain && picture ? picture : own.Texture;
            _textures.Bind(slot.Unit, KindOf(slot.As), shown);
            if (isMain)
                glUniform3f(program.MainOffset, material.MainOffset.X, material.MainOffset.Y,
                            shown ? shown->MipBias : 0);
        } else if (own.IsSet || !slot.HasDefault) {
            Send(slot, own.IsSet ? own : PropertyValue{slot.Default});
            slot.HasDefault = !own.IsSet;
        }
    }
}

}  // namespace Velmora::Platform
