// The values that shaders read. They belong to a material, to a single draw, or to all draws together.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/assets/Texture.h"
#include "platform/core/Math.h"

namespace Velmora::Platform {

// The name of a value, converted to a number. The conversion takes a look-up, so code that runs often should
// keep the Property in a static constant.
class Property {
  public:
    Property(std::string_view name);
    Property(const char* name) : Property(std::string_view(name)) {}

    const std::string& Name() const;
    bool operator==(const Property&) const = default;

  private:
    int _number;
};

// A value, read from PropertyValues, and valid until these change. If it is not set, it is zero, the identity
// matrix, or no texture.
struct PropertyValue {
    static const Asset<Platform::Texture> NoTexture;

    std::span<const Vec4> Numbers;
    const Asset<Platform::Texture>& Texture = NoTexture;
    bool IsSet = false;

    Vec4 Vector() const { return Numbers.empty() ? Vec4{} : Numbers[0]; }
    float Float() const { return Vector().X; }
    Platform::Colour Colour() const;
    Mat4 Matrix() const;
};

class PropertyValues {
  public:
    void Set(Property property, float value) { Set(property, Vec4{value, 0, 0, 0}); }
    void Set(Property property, const Vec4& value) { Set(property, std::span(&value, 1)); }
    void Set(Property property, const Colour& value) {
        Set(property, Vec4{value.R, value.G, value.B, value.A});
    }
    void Set(Property property, const Mat4& value);
    void Set(Property property, std::span<const Vec4> values);  // one value for each mesh of a draw
    void Set(Property property, const Asset<Texture>& texture);
    void Clear();

    bool Has(Property property) const { return Find(property) != nullptr; }
    PropertyValue Get(Property property) const {
        const Entry* entry = Find(property);
        if (!entry) return {};
        return {{_numbers.data() + entry->First, entry->Count}, entry->Texture, true};
    }

  private:
    struct Entry {
        Property Name;
        std::size_t First = 0, Count = 0;  // the range in _numbers
        Asset<Platform::Texture> Texture;
    };
    const Entry* Find(Property property) const {
        for (const Entry& entry : _entries)
            if (entry.Name == property) return &entry;
        return nullptr;
    }
    Entry& FindOrAdd(Property property);

    std::vector<Entry> _entries;
    std::vector<Vec4> _numbers;
};

// Values that override those of the material for one MeshRenderer or one draw. They are copied, so you can
// change a block and use it again for the next draw.
using PropertyBlock = PropertyValues;

}  // namespace Velmora::Platform
