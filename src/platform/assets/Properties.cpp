/*
 * Gives each property name a number that holds for the whole process, and stores values under
 * these numbers. A PropertyValues searches its entries one by one; an entry marks a range in one
 * shared vector of Vec4, so single vectors, matrices and arrays all end up in the same Set. A new
 * length for a value moves ranges, so a PropertyValue read earlier must not be used after a Set.
 */
#include "platform/assets/Properties.h"

#include <algorithm>
#include <array>
#include <bit>
#include <deque>
#include <map>
#include <mutex>

namespace Velmora::Platform {

namespace {

// All names that were converted to numbers. The number of a name is its index in All.
struct Names {
    std::mutex Mutex;
    // A deque, because adding at its end moves no string: the keys of Numbers point into these
    // strings, and Name returns references to them.
    std::deque<std::string> All;
    std::map<std::string_view, int> Numbers;

    static Names& Get() {
        static Names names;
        return names;
    }
};

}  // namespace

Property::Property(std::string_view name) {
    Names& names = Names::Get();
    std::scoped_lock lock(names.Mutex);
    if (const auto known = names.Numbers.find(name); known != names.Numbers.end()) {
        _number = known->second;
        return;
    }
    _number = static_cast<int>(names.All.size());
    names.Numbers.emplace(names.All.emplace_back(name), _number);
}

const std::string& Property::Name() const {
    Names& names = Names::Get();
    std::scoped_lock lock(names.Mutex);
    return names.All[static_cast<std::size_t>(_number)];
}

const Asset<Texture> PropertyValue::NoTexture;

Colour PropertyValue::Colour() const {
    const Vec4 v = Vector();
    return {v.X, v.Y, v.Z, v.W};
}

Mat4 PropertyValue::Matrix() const {
    if (Numbers.size() != 4) return {};
    return std::bit_cast<Mat4>(std::array{Numbers[0], Numbers[1], Numbers[2], Numbers[3]});
}

PropertyValues::Entry& PropertyValues::FindOrAdd(Property property) {
    if (const Entry* entry = Find(property)) return const_cast<Entry&>(*entry);
    return _entries.emplace_back(Entry{property});
}

void PropertyValues::Set(Property property, std::span<const Vec4> values) {
    Entry& entry = FindOrAdd(property);
    if (entry.Count != values.size()) {
        // The length has changed: removes the old numbers and appends the new ones.
        const auto first = _numbers.begin() + static_cast<std::ptrdiff_t>(entry.First);
        _numbers.erase(first, first + static_cast<std::ptrdiff_t>(entry.Count));
        // Closes the gap. With ranges A 0-1, B 1-5 and C 5-6, setting B to two vectors moves C to
        // 1-2 and puts B at 2-4.
        for (Entry& other : _entries)
            if (other.First > entry.First) other.First -= entry.Count;
        entry.First = _numbers.size();
        entry.Count = values.size();
        _numbers.resize(_numbers.size() + values.size());
    }
    std::ranges::copy(values, _numbers.begin() + static_cast<std::ptrdiff_t>(entry.First));
}

void PropertyValues::Set(Property property, const Mat4& value) {
    const auto columns = std::bit_cast<std::array<Vec4, 4>>(value);
    Set(property, std::span<const Vec4>(columns));
}

void PropertyValues::Set(Property property, const Asset<Texture>& texture) {
    FindOrAdd(property).Texture = texture;
}

void PropertyValues::Clear() {
    _entries.clear();
    _numbers.clear();
}

}  // namespace Velmora::Platform
