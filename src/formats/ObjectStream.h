// Reads object streams, the format of the game's models, effects, animations and roads. An object starts with
// the id of its class and a key, by which later objects can refer to it. Its length is not in the file, so
// the code that reads a file must know the layout of every class in it. Any thread may use a stream of its
// own.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/ByteReader.h"
#include "platform/core/Math.h"

namespace Velmora::World {

// The keys of an animation as they are in the file. A key consists of a time, a value, and numbers that say
// how the value changes between this key and its neighbours.
struct KeyTrack {
    std::uint32_t Type = 0;   // how a value changes from key to key; FxKeysEval.cpp names the numbers
    std::size_t KeySize = 1;  // the size of a key in bytes
    std::span<const std::uint8_t> Bytes;

    std::size_t Count() const { return Bytes.size() / KeySize; }
    // Returns the time of a key in milliseconds.
    std::int32_t Time(std::size_t key) const { return LoadLittle<std::int32_t>(&Bytes[key * KeySize]); }
    // Returns one of the numbers after the time of a key. The value of the key comes first.
    float Value(std::size_t key, std::size_t part = 0) const {
        return LoadLittle<float>(&Bytes[key * KeySize + 4 + 4 * part]);
    }
};

class ObjectStream : public ByteReader {
  public:
    enum class Keys { Of16Bits, Of32Bits };  // the size of the keys of objects

    explicit ObjectStream(std::span<const std::uint8_t> bytes, Keys keys = Keys::Of16Bits)
        : ByteReader(bytes), _keys(keys) {}

    // Returns the id of the class with this UTF-8 name. Each character outside ASCII counts as one "?".
    static constexpr std::uint32_t ClassId(std::string_view name) {
        constexpr std::uint32_t prime = 65521;
        std::uint32_t a = 0, b = 0;
        for (const char c : name) {
            const auto byte = static_cast<unsigned char>(c);
            const bool continuesCharacter = (byte & 0xC0) == 0x80;  // not the first byte of a character
            if (continuesCharacter) continue;
            a = (a + (byte < 0x80 ? byte : '?')) % prime;
            b = (b + a) % prime;
        }
        return a + (b << 16);
    }

    // ---- Objects, and records inside of them, which have keys of their own

    struct Header {
        bool IsNew;             // the content follows; otherwise this is a reference to an earlier object
        std::uint32_t ClassId;  // 0 for references and for records
        std::uint32_t Key;
    };
    // Reads the start of an object. Throws if there is none at this position.
    Header ReadHeader();
    // Throws the exception for an object whose class the caller does not know.
    [[noreturn]] void ThrowUnknownClass(std::uint32_t classId) const;

    // Reads the start of a record. `unknownTags` says what happens if there is none at this position: the
    // function throws, or returns a header that is not new.
    enum class UnknownTags { Throw, CountAsReferences };
    Header ReadInlineHeader(UnknownTags unknownTags = UnknownTags::Throw);

    // ---- Values

    std::string Str();    // a text with its length in front
    Platform::Vec3 V3();  // a vector in game space

    // ---- Tracks of keys. `row` is the kind of value: 0 numbers, 1 vectors, 2 rotations

    // The "size" of a type without keys of its own. Instead, the track contains three tracks of numbers, for
    // x, y and z.
    static constexpr int Compound = -1;
    // Returns the size of a key in bytes, or Compound. Throws a NotSupportedException if there are no such
    // keys.
    static int KeySize(int row, std::uint32_t type);
    static bool HasKeyType(int row, std::uint32_t type);  // whether keys of this kind and type exist
    // Reads the keys of a track, after the caller has read its type and count. Compound tracks are not
    // allowed.
    KeyTrack ReadKeys(int row, std::uint32_t type, std::uint32_t count);
    // Skips the bytes between the count of a compound track and its three tracks of numbers.
    void SkipCompoundHead(int row) { Skip(row == 2 ? 20 : 16); }
    // Skips the keys of a track, after the caller has read its type and count.
    void SkipKeys(int row, std::uint32_t type, std::uint32_t count);
    // Skips a whole track with its record header, type and count.
    void SkipTrack(int row);

    // Objects can contain objects. Keep a guard while you read the content of one. Its constructor throws if
    // damaged files nest them so deeply that the stack would overflow.
    class NestingGuard {
      public:
        explicit NestingGuard(ObjectStream& stream);
        ~NestingGuard() { --_stream._depth; }
        NestingGuard(const NestingGuard&) = delete;
        NestingGuard& operator=(const NestingGuard&) = delete;

      private:
        ObjectStream& _stream;
    };

  protected:
    // The first two bytes of a new object, of a reference to one, of a new record, and of a reference to one.
    static constexpr std::uint16_t newTag = 0x47AA, backTag = 0x47BB, newInlineTag = 0x27AA,
                                   backInlineTag = 0x27BB;

  private:
    const Keys _keys;
    int _depth = 0;  // the number of guards that exist
};

}  // namespace Velmora::World
