/*
 * Parses JSON by recursive descent into a tree of variants, and looks up members in that tree.
 * ReadValue chooses by the next character, and arrays and objects call it again for their
 * contents; all of them share one position that only moves forward. The first error throws and
 * abandons the whole parse. The lookups accept nullptr and values of the wrong type, so they can
 * be chained without checks between them.
 */
#include "boot/update/MiniJson.h"

#include <fmt/format.h>

#include <charconv>
#include <limits>

#include "base/Errors.h"
#include "base/Numbers.h"
#include "base/Text.h"

namespace Velmora::Boot {

class MiniJson::Reader {
  public:
    explicit Reader(std::string_view text) : _text(ToUtf16(text)) {}

    Value ReadAll() {
        Value value = ReadValue();
        SkipSpace();
        // Only white space may follow the value: "{} x" fails at position 3.
        if (!IsAtEnd()) Fail("text after the value at {}");
        return value;
    }

  private:
    // Each level of nesting uses stack space for its recursive calls. 64 levels are accepted, and
    // the 65th throws.
    static constexpr int DeepestNesting = 64;

    // Throws an error. `what` contains "{}" in place of the position.
    [[noreturn]] void Fail(std::string_view what) const { Fail(what, _position); }
    // `what` is itself a format string, so a literal brace in it must be doubled, as in "}} at
    // {}".
    [[noreturn]] static void Fail(std::string_view what, std::size_t position) {
        throw InvalidDataException(fmt::format(fmt::runtime(what), position));
    }

    bool IsAtEnd() const { return _position >= _text.size(); }
    bool Is(char16_t c) const { return !IsAtEnd() && _text[_position] == c; }
    // Returns false, and skips nothing, if another character follows.
    bool Skip(char16_t c) {
        if (!Is(c)) return false;
        ++_position;
        return true;
    }
    void SkipSpace() {
        while (Is(' ') || Is('\t') || Is('\r') || Is('\n')) ++_position;
    }
    // Compares only the beginning: of "trueX" it takes "true", and the X then fails in the caller.
    bool SkipWord(std::u16string_view word) {
        if (!std::u16string_view(_text).substr(_position).starts_with(word)) return false;
        _position += word.size();
        return true;
    }

    Value ReadValue() {
        SkipSpace();
        if (IsAtEnd()) throw InvalidDataException("end of text");
        if (Is('"')) return {String()};
        if (Is('[') || Is('{')) {
            if (++_depth > DeepestNesting) Fail("nesting at {}");
            // Skip has consumed the "[" before ReadArray runs, but the "{" is still there, so
            // ReadObject steps over it itself.
            Value value = Skip('[') ? Value{ReadArray()} : Value{ReadObject()};
            --_depth;
            return value;
        }
        if (SkipWord(u"true")) return {true};
        if (SkipWord(u"false")) return {false};
        if (SkipWord(u"null")) return {nullptr};
        // Whatever fits nothing else is tried as a number, so an unknown character is reported by
        // Number.
        return {Number()};
    }

    Array ReadArray() {
        Array array;
        SkipSpace();
        if (Skip(']')) return array;
        do {
            array.push_back(ReadValue());
            SkipSpace();
        } while (Skip(','));
        if (!Skip(']')) Fail("] at {}");
        return array;
    }

    Object ReadObject() {
        Object object;
        ++_position;
        SkipSpace();
        if (Skip('}')) return object;
        // After a comma another key must follow, so {"a":1,} fails with "key at 7".
        do {
            SkipSpace();
            if (!Is('"')) Fail("key at {}");
            std::string key = String();
            SkipSpace();
            if (!Skip(':')) Fail(": at {}");
            // If a key occurs twice, the last value wins: {"a":1,"a":2} gives 2.
            object.insert_or_assign(std::move(key), ReadValue());
            SkipSpace();
        } while (Skip(','));
        if (!Skip('}')) Fail("}} at {}");
        return object;
    }

    // Collects all characters that can occur in a number and leaves the judgement of their order
    // to the conversion. The start is kept because _position has already moved on when an error is
    // reported.
    double Number() {
        const std::size_t start = _position;
        std::string digits;
        while (!IsAtEnd() &&
               std::u16string_view(u"0123456789-+.eE").find(_text[_position]) != std::u16string::npos)
            digits += static_cast<char>(_text[_position++]);
        const auto number = ToNumberOrInfinity(digits);
        if (!number) Fail("value at {}", start);
        return *number;
    }

    std::string String() {
        std::u16string text;
        ++_position;
        while (!IsAtEnd() && !Is('"')) {
            char16_t c = _text[_position++];
            if (c == '\\') {
                if (IsAtEnd()) break;
                // The character after a backslash is consumed here, so an escaped quote does not
                // end the loop.
                c = Escaped(_text[_position++]);
            }
            text += c;
        }
        if (!Skip('"')) throw InvalidDataException("open string");
        // Converting only the complete text keeps the two halves of a surrogate pair together when
        // they come from separate escapes.
        return ToUtf8(text);
    }

    // Returns the character that a backslash and `c` stand for.
    char16_t Escaped(char16_t c) {
        switch (c) {
            case 'b': return '\b';
            case 'f': return '\f';
            case 'n': return '\n';
            case 'r': return '\r';
            case 't': return '\t';
            case 'u': return HexEscape();
            // Covers the quote, the backslash and the slash, but also lets an unknown escape stand
            // for its own character.
            default: return c;
        }
    }

    // Reads the four digits after "\u".
    char16_t HexEscape() {
        if (_text.size() - _position < 4) Fail("\\u at {}");
        const std::string digits = ToUtf8(std::u16string_view(_text).substr(_position, 4));
        const std::string_view trimmed = Trim(digits);
        std::uint16_t code = 0;
        const char* end = trimmed.data() + trimmed.size();
        const auto [stop, error] = std::from_chars(trimmed.data(), end, code, 16);
        // from_chars stops at the first character that is no digit without reporting an error, so
        // "12G4" is caught only by comparing `stop` with the end.
        if (error != std::errc() || stop != end) Fail("no hexadecimal number at {}");
        _position += 4;
        return code;
    }

    const std::u16string _text;
    std::size_t _position = 0;
    int _depth = 0;
};

MiniJson::Value MiniJson::Parse(std::string_view text) { return Reader(text).ReadAll(); }

// The result points into the tree and is valid only as long as the tree is.
const MiniJson::Value* MiniJson::Get(const Value* object, std::string_view key) {
    const Object* members = object ? object->As<Object>() : nullptr;
    if (!members) return nullptr;
    const auto member = members->find(key);
    return member == members->end() ? nullptr : &member->second;
}

std::optional<std::string> MiniJson::Str(const Value* object, std::string_view key) {
    const Value* member = Get(object, key);
    const std::string* text = member ? member->As<std::string>() : nullptr;
    return text ? std::optional(*text) : std::nullopt;
}

std::int64_t MiniJson::Integer(const Value* object, std::string_view key) {
    const Value* member = Get(object, key);
    const double* number = member ? member->As<double>() : nullptr;
    // A missing member, one of another type and a real 0 look the same to the caller.
    return number ? ToInteger(*number) : 0;
}

std::int64_t MiniJson::ToInteger(double number) {
    // The highest 64-bit integer has no exact double, but 2^63 has, hence >= above and < below:
    // -2^63 itself still fits. Casting a number beyond these limits would be undefined. 1.9
    // becomes 1, and -1.9 becomes -1.
    constexpr double limit = 9223372036854775808.0;  // 2^63
    if (number >= limit) return std::numeric_limits<std::int64_t>::max();
    if (number < -limit) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(number);
}

}  // namespace Velmora::Boot
