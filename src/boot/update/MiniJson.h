// A small JSON reader for the start check.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace Velmora::Boot {

class MiniJson {
  public:
    struct Value;
    using Array = std::vector<Value>;
    using Object = std::map<std::string, Value, std::less<>>;
    struct Value {
        std::variant<std::nullptr_t, bool, double, std::string, Array, Object> Data;
        // Returns nullptr if the value is of another type.
        template <class T> const T* As() const { return std::get_if<T>(&Data); }
    };

    // Throws an InvalidDataException that says what is wrong and, if possible, at which position, counted in
    // UTF-16 units.
    static Value Parse(std::string_view text);

    // Returns a member of an object, or nullptr if there is none. `object` may be nullptr or a value of
    // another type.
    static const Value* Get(const Value* object, std::string_view key);
    // Returns a member that is a string, or nothing.
    static std::optional<std::string> Str(const Value* object, std::string_view key);
    // Returns a member that is a number, without its fraction, or 0 if there is none.
    static std::int64_t Integer(const Value* object, std::string_view key);
    // Removes the fraction. Numbers outside the range of 64 bits become its lowest or highest value.
    static std::int64_t ToInteger(double number);

  private:
    class Reader;
};

}  // namespace Velmora::Boot
