// Materials and their shaders. A shader is a packaged text file that contains its code and declares its
// properties (Material.cpp explains the format). A material has a shader and values for these properties.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/assets/Properties.h"

namespace Velmora::Platform {

class Shader : public AssetThing {
  public:
    // Throws an InvalidDataException if the text is not a shader.
    Shader(std::string name, std::string_view text);
    static Asset<Shader> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    int Order = 1000;  // the initial Material::Order
    int Passes = 1;    // the number of passes; the code can do something else in each of them

    // Whether materials can have a value for the property.
    bool Has(Property property) const;
    PropertyValue Default(Property property) const { return _defaults.Get(property); }

    // ---- For the renderer

    // A Fixed value is a constant of the shader. An Instance value can differ between the meshes of one draw.
    // A Global value is the same for all materials (Material::Global).
    enum class Kind { Fixed, Float, Vector, Matrix, Texture, Array, Cube, Instance, Global };
    struct Declared {
        Property Name;
        Kind As;
        int Numbers;  // the number of components of its default value: 0 to 4
    };
    const std::vector<Declared>& Declarations() const { return _declared; }
    // The keywords that the code tests with #ifdef.
    const std::vector<std::string>& Keywords() const { return _keywords; }
    const std::string& VertexCode() const { return _vertexCode; }
    const std::string& PixelCode() const { return _pixelCode; }
    // Whether the shader sets the GlState, be it with properties of the material or with fixed values.
    bool SetsState() const { return _setsState; }

  private:
    void FreeData() override {
        _vertexCode.clear();
        _pixelCode.clear();
    }
    void ReadLine(std::string_view line);

    std::vector<Declared> _declared;
    std::vector<std::string> _keywords;
    PropertyValues _defaults;
    std::string _vertexCode, _pixelCode;
    bool _setsState = false;
};

// To get a variant of a material, copy it with Make<Material>(*base) and change the values of the copy.
class Material : public AssetThing {
  public:
    explicit Material(const Asset<Shader>& shader)
        : Name(shader->Name), Order(shader->Order), _shader(shader) {}
    static Asset<Material> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    // Lower numbers are drawn first: 1000 for solid, 2000 for cut-out, 3000 for blended materials. If the
    // shader discards pixels, use at least CutoutOrder, because the shadows of solid meshes have no holes.
    int Order;
    static constexpr int CutoutOrder = 2000;
    // Whether equal meshes with this material should be drawn in one call. The renderer ignores this: it
    // always does so if it can.
    bool IsInstanced = false;
    Vec2 MainOffset;  // added to the texture coordinates of the main texture

    const Asset<Shader>& GetShader() const { return _shader; }

    // Whether the material can have a value for the property. Set ignores all other properties.
    bool Has(Property property) const { return _shader && _shader->Has(property); }
    template <class T> void Set(Property property, const T& value) {
        if (Has(property)) _values.Set(property, value);
    }
    PropertyValue Get(Property property) const;  // the material's value, or else the shader's default
    // The values that were set, without the shader's defaults.
    const PropertyValues& OwnValues() const { return _values; }

    void SetMainTexture(const Asset<Texture>& texture) { Set(MainTextureName(), texture); }
    Asset<Texture> MainTexture() const { return Get(MainTextureName()).Texture; }
    void SetMainColour(const Colour& colour) { Set(MainColourName(), colour); }
    Colour MainColour() const { return Get(MainColourName()).Colour(); }

    // Keywords choose variants of the shader's code.
    void SetKeyword(std::string_view keyword, bool on);
    bool HasKeyword(std::string_view keyword) const;
    const std::vector<std::string>& Keywords() const { return _keywords; }
    // A number that identifies this combination of keywords; 0 if there are none.
    int KeywordSet() const { return _keywordSet; }

    // The values that all shaders share.
    static PropertyValues& Global();

  private:
    static Property MainTextureName();
    static Property MainColourName();
    void FreeData() override { _values = PropertyValues(); }

    Asset<Shader> _shader;
    PropertyValues _values;
    std::vector<std::string> _keywords;  // sorted
    int _keywordSet = 0;
};

}  // namespace Velmora::Platform
