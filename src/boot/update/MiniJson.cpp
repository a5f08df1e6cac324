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

    Value All() {
        Value value = ReadValue();
        Ws();
        if (!IsAtEnd()) Fail("text after the value at {}");
        return value;
    }

  private:
    static constexpr int DeepestNesting = 64;

    [[noreturn]] void Fail(std::string_view what) const { Fail(what, _at); }
    [[noreturn]] static void Fail(std::string_view what, std::size_t at) {
        throw InvalidDataException(fmt::format(fmt::runtime(what), at));
    }

    bool IsAtEnd() const { return _at >= _text.size(); }
    bool Is(char16_t c) const { return !IsAtEnd() && _text[_at] == c; }
    bool Skip(char16_t c) {
        if (!Is(c)) return false;
        ++_at;
        return true;
    }
    void Ws() {
        while (Is(' ') || Is('\t') || Is('\r') || Is('\n')) ++_at;
    }
    bool Word(std::u16string_view word) {
        if (!std::u16string_view(_text).substr(_at).starts_with(word)) return false;
        _at += word.size();
        return true;
    }

    Value ReadValue() {
        Ws();
        if (IsAtEnd()) throw InvalidDataException("end of text");
        if (Is('"')) return {String()};
        if (Is('[') || Is('{')) {
            if (++_depth > DeepestNesting) Fail("nesting at {}");
            Value value = Skip('[') ? Value{ReadArray()} : Value{ReadObject()};
            --_depth;
            return value;
        }
        if (Word(u"true")) return {true};
        if (Word(u"false")) return {false};
        if (Word(u"null")) return {nullptr};
        return {Number()};
    }

    Array ReadArray() {
        Array array;
        Ws();
        if (Skip(']')) return array;
        do {
            array.push_back(ReadValue());
            Ws();
        } while (Skip(','));
        if (!Skip(']')) Fail("] at {}");
        return array;
    }

    Object ReadObject() {
        Object object;
        ++_at;
        Ws();
        if (Skip('}')) return object;
        do {
            Ws();
            if (!Is('"')) Fail("key at {}");
            std::string key = String();
            Ws();
            if (!Skip(':')) Fail(": at {}");
            object.insert_or_assign(std::move(key), ReadValue());
            Ws();
        } while (Skip(','));
        if (!Skip('}')) Fail("}} at {}");
        return object;
    }

    double Number() {
        const std::size_t start = _at;
        std::string digits;
        while (!IsAtEnd() && std::u16string_view(u"0123456789-+.eE").find(_text[_at]) != std::u16string::npos)
            digits += static_cast<char>(_text[_at++]);
        const auto number = ToNumberOrInfinity(digits);
        if (!number) Fail("value at {}", start);
        return *number;
    }

    std::string String() {
        std::u16string text;
        ++_at;
        while (!IsAtEnd() && !Is('"')) {
            char16_t c = _text[_at++];
            if (c == '\\') {
                if (IsAtEnd()) break;
                c = Escaped(_text[_at++]);
            }
            text += c;
        }
        if (!Skip('"')) throw InvalidDataException("open string");
        return ToUtf8(text);
    }

    char16_t Escaped(char16_t c) {
        switch (c) {
            case 'b': return '\b';
            case 'f': return '\f';
            case 'n': return '\n';
            case 'r': return '\r';
            case 't': return '\t';
            case 'u': return Coded();
            default: return c;
        }
    }

    char16_t Coded() {
        if (_text.size() - _at < 4) Fail("\\u at {}");
        const std::string digits = ToUtf8(std::u16string_view(_text).substr(_at, 4));
        const std::string_view trimmed = Trim(digits);
        std::uint16_t code = 0;
        const char* end = trimmed.data() + trimmed.size();
        const auto [stop, error] = std::from_chars(trimmed.data(), end, code, 16);
        if (error != std::errc() || stop != end) Fail("no hexadecimal number at {}");
        _at += 4;
        return code;
    }

    const std::u16string _text;
    std::size_t _at = 0;
    int _depth = 0;
};

MiniJson::Value MiniJson::Parse(std::string_view text) { return Reader(text).All(); }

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

std::int64_t MiniJson::Num(const Value* object, std::string_view key) {
    const Value* member = Get(object, key);
    const double* number = member ? member->As<double>() : nullptr;
    return number ? Whole(*number) : 0;
}

std::int64_t MiniJson::Whole(double number) {
    constexpr double beyond = 9223372036854775808.0;
    if (number >= beyond) return std::numeric_limits<std::int64_t>::max();
    if (number < -beyond) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(number);
}

}  // namespace Velmora::Boot
