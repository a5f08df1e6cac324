#include "platform/assets/Material.h"

#include <algorithm>
#include <map>

#include "base/Numbers.h"
#include "base/Text.h"
#include "platform/assets/Resources.h"

namespace Velmora::Platform {

// ---- Shaders

// The text begins with declarations, one in each line:
//     order 3000               the initial Material::Order
//     passes 7                 the number of passes
//     include Shaders/Cars     puts the text of another packaged file in front of the pixel shader
//     keyword _ARRAY           a keyword that the code tests
//     float _Cull 2            a property of the kind Float, and its default value
//     texture _MainTex         a property of the kind Texture, without a default value
// "//" begins a comment. The properties _Src, _Dst, _Op, _Mask, _Cull and _ZW set the GlState.
//
// After the declarations come a line "vertex" with the function `void Vertex()`, which may both be missing,
// and a line "pixel" with the function `vec4 Pixel()`. GlPrograms.cpp shows what these functions can use.
Shader::Shader(std::string name, std::string_view text) : Name(std::move(name)) {
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        const std::string_view line = Trim(text.substr(0, std::min(end, text.find("//"))));
        text.remove_prefix(end == text.npos ? text.size() : end + 1);
        if (line == "pixel") {
            _pixelCode += text;
            return;
        }
        if (line == "vertex") {
            const std::size_t length = std::min(text.find("\npixel\n"), text.size());
            _vertexCode = text.substr(0, length);
            text.remove_prefix(length);
        } else if (!line.empty()) {
            ReadLine(line);
        }
    }
    throw InvalidDataException("shader " + Name + " has no pixels");
}

void Shader::ReadLine(std::string_view line) {
    const std::vector<std::string_view> words = Words(line);
    const std::string_view kind = words[0];
    const std::string name(words.size() > 1 ? words[1] : "");
    if (const auto number = ToNumber<int>(name); number && (kind == "order" || kind == "passes")) {
        (kind == "order" ? Order : Passes) = *number;
        return;
    }
    if (kind == "include") {
        _pixelCode += Resources::Text(name).value_or("");
        return;
    }
    if (kind == "keyword") {
        _keywords.push_back(name);
        return;
    }
    static constexpr std::string_view stateNames[] = {"_Src", "_Dst", "_Op", "_Mask", "_Cull", "_ZW"};
    _setsState |= std::ranges::find(stateNames, name) != std::end(stateNames);
    static constexpr std::string_view kinds[] = {"fixed", "float", "vector",   "matrix", "texture",
                                                 "array", "cube",  "instance", "global"};
    const auto known = std::ranges::find(kinds, kind);
    if (name.empty() || known == std::end(kinds))
        throw InvalidDataException("shader " + Name + ": " + std::string(line));
    Vec4 value;
    float* const numbers[] = {&value.X, &value.Y, &value.Z, &value.W};
    int count = 0;
    for (std::size_t i = 2; i < words.size() && count < 4; ++i) {
        const auto number = ToNumber<float>(words[i]);
        if (!number) break;
        *numbers[count++] = *number;
    }
    if (count > 0) _defaults.Set(Property(name), value);
    _declared.push_back({Property(name), static_cast<Kind>(known - std::begin(kinds)), count});
}

bool Shader::Has(Property property) const {
    const auto declared = std::ranges::find(_declared, property, &Declared::Name);
    return declared != _declared.end() && declared->As != Kind::Fixed && declared->As != Kind::Global;
}

Asset<Shader> Shader::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    return Make<Shader>(name, std::string_view(reinterpret_cast<const char*>(file.data()), file.size()));
}

// ---- Materials

Asset<Material> Material::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    return Make<Material>(Shader::FromPackage(name, file));
}

PropertyValue Material::Get(Property property) const {
    if (const PropertyValue own = _values.Get(property); own.IsSet) return own;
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
    if (on == HasKeyword(keyword)) return;
    if (on)
        _keywords.insert(std::ranges::upper_bound(_keywords, keyword), std::string(keyword));
    else
        std::erase(_keywords, keyword);
    static std::map<std::vector<std::string>, int> sets{{{}, 0}};
    _keywordSet = sets.emplace(_keywords, static_cast<int>(sets.size())).first->second;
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
