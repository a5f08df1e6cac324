/*
 * Splits a shader text into declarations and code, and finds the values of a material's
 * properties. The constructor walks the lines before the code and hands each declaration to
 * ReadLine, which records defaults and the properties open to materials. Material::Get takes the
 * material's own value first, then the shader's default.
 */
#include "platform/Material.h"

#include <algorithm>
#include <sstream>

#include "base/Text.h"

namespace Velmora::Platform {

// ---- Shaders

// Lines before "code" declare: "order 3000", "passes 7", "fixed _Src 5" for a value that materials cannot
// change, and a kind with a name and its value, as in "float _Cull 2" or "texture _MainTex". "//" opens a
// comment.
Shader::Shader(std::string name, std::string_view text) : Name(std::move(name)) {
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        // The "//" that is found may belong to a later line. The smaller position still ends this
        // one, and npos, the largest value, stands for the end of the text.
        const std::string_view line = Trim(text.substr(0, std::min(end, text.find("//"))));
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
        if (line == "code") {
            _code = text;
            return;
        }
        if (!line.empty()) ReadLine(line);
    }
    throw InvalidDataException("shader " + Name + " has no code");
}

void Shader::ReadLine(std::string_view line) {
    std::istringstream words{std::string(line)};
    std::string kind, name;
    words >> kind;
    if (kind == "order" || kind == "passes") {
        // Without a number, as in "order x", the stream has failed, so reading the name below
        // fails too and the line is rejected.
        words >> (kind == "order" ? Order : Passes);
        if (words) return;
    }
    words >> name;
    static constexpr std::string_view kinds[] = {"fixed",   "float", "vector", "matrix",
                                                 "texture", "array", "cube"};
    if (!words || std::ranges::find(kinds, kind) == std::end(kinds))
        throw InvalidDataException("shader " + Name + ": " + std::string(line));
    float numbers[4]{};
    int count = 0;
    while (count < 4 && words >> numbers[count]) ++count;
    // "float _Cull 2" sets (2, 0, 0, 0), while "texture _MainTex" has no number and sets no
    // default.
    if (count > 0) _defaults.Set(Property(name), Vec4{numbers[0], numbers[1], numbers[2], numbers[3]});
    // A fixed value has a default but is not listed here, so Has returns false for it.
    if (kind != "fixed") _properties.push_back({Property(name), kind});
}

bool Shader::Has(Property property) const {
    return std::ranges::find(_properties, property, &Declared::Name) != _properties.end();
}

Asset<Shader> Shader::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    return Make<Shader>(name, std::string_view(reinterpret_cast<const char*>(file.data()), file.size()));
}

// ---- Materials

Asset<Material> Material::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    // Each call parses the file into a new shader, so materials from the same file do not share
    // one.
    return Make<Material>(Shader::FromPackage(name, file));
}

PropertyValue Material::Get(Property property) const {
    if (_values.Has(property)) return _values.Get(property);
    return _shader ? _shader->Default(property) : PropertyValue{};
}

Property Material::MainTextureName() {
    static const Property name = "_MainTex";
    return name;
}

Property Material::MainColourName() {
    static const Property name = "_Color";
    return name;
}

void Material::SetKeyword(std::string_view keyword, bool on) {
    // Without this check, switching a keyword on twice would list it twice.
    if (on == HasKeyword(keyword)) return;
    if (on)
        _keywords.emplace_back(keyword);
    else
        std::erase(_keywords, keyword);
}

bool Material::HasKeyword(std::string_view keyword) const {
    return std::ranges::find(_keywords, keyword) != _keywords.end();
}

PropertyValues& Material::Global() {
    static PropertyValues values = [] {
        PropertyValues first;
        first.Set("_KqEnvLightmap", Colour::White());
        first.Set("_KqEnvWeather", Colour::White());
        return first;
    }();
    return values;
}

}  // namespace Velmora::Platform
