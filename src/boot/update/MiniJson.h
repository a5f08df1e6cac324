// The start check's reader of JSON texts. Strict enough to say where a text is wrong, and without a schema.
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
        // None when it is of another kind.
        template <class T> const T* As() const { return std::get_if<T>(&Data); }
    };

    // Throws an InvalidDataException with the position, counted in UTF-16 units.
    static Value Parse(std::string_view text);

    // The member; none when there is no object, or no such member.
    static const Value* Get(const Value* object, std::string_view key);
    static std::optional<std::string> Str(const Value* object, std::string_view key);
    // Without its fraction, or 0.
    static std::int64_t Num(const Value* object, std::string_view key);
    static std::int64_t Whole(double number);

  private:
    class Reader;
};

}  // namespace Velmora::Boot
