// Materials and their shaders. A shader is a file of the package; it names its properties, and materials take
// values for these alone.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/assets/Properties.h"

namespace Velmora::Platform {

class Shader : public AssetThing {
  public:
    // Throws an InvalidDataException for a text that is none.
    Shader(std::string name, std::string_view text);
    static Asset<Shader> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    int Order = 1000;  // of drawing, unless the material says otherwise
    int Passes = 1;

    bool Has(Property property) const;
    PropertyValue Default(Property property) const { return _defaults.Get(property); }

    // For what draws. Fixed values are constants of the shader, instance values may differ for each mesh of a
    // draw, global ones are the same for all materials.
    enum class Kind { Fixed, Float, Vector, Matrix, Texture, Array, Cube, Instance, Global };
    struct Declared {
        Property Name;
        Kind As;
        int Numbers;  // that its first value has
    };
    const std::vector<Declared>& Declarations() const { return _declared; }
    const std::vector<std::string>& Keywords() const { return _keywords; }  // that its code asks for
    const std::string& VertexCode() const { return _vertexCode; }
    const std::string& PixelCode() const { return _pixelCode; }

  private:
    void FreeData() override { _vertexCode.clear(), _pixelCode.clear(); }
    void ReadLine(std::string_view line);

    std::vector<Declared> _declared;
    std::vector<std::string> _keywords;
    PropertyValues _defaults;
    std::string _vertexCode, _pixelCode;
};

// Copied, it keeps the shader and gets values of its own: Make<Material>(*base).
class Material : public AssetThing {
  public:
    explicit Material(const Asset<Shader>& shader)
        : Name(shader->Name), Order(shader->Order), _shader(shader) {}
    static Asset<Material> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    int Order;                 // draws run by rising numbers: 1000 solid, 2000 cut out, 3000 blended
    bool IsInstanced = false;  // asks for equal meshes to be drawn together
    Vec2 MainOffset;           // of the main texture

    const Asset<Shader>& GetShader() const { return _shader; }

    // True for what the shader names; setting anything else does nothing.
    bool Has(Property property) const { return _shader && _shader->Has(property); }
    template <class T> void Set(Property property, const T& value) {
        if (Has(property)) _values.Set(property, value);
    }
    PropertyValue Get(Property property) const;
    const PropertyValues& OwnValues() const { return _values; }  // without the shader's

    void SetMainTexture(const Asset<Texture>& texture) { Set(MainTextureName(), texture); }
    Asset<Texture> MainTexture() const { return Get(MainTextureName()).Texture; }
    void SetMainColour(const Colour& colour) { Set(MainColourName(), colour); }
    Colour MainColour() const { return Get(MainColourName()).Colour(); }

    void SetKeyword(std::string_view keyword, bool on);
    bool HasKeyword(std::string_view keyword) const;
    const std::vector<std::string>& Keywords() const { return _keywords; }
    // The same for materials with the same keywords; 0 without any.
    int KeywordSet() const { return _keywordSet; }

    // Values for all draws.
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
