// The tagged objects in which the game keeps its models, effects, animations and roads. A record names its
// class by a number and has a key by which later ones refer back to it; its body has no length, so whoever
// reads must know the layout of every class that can stand there. Works on bytes alone, on any thread.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/ByteReader.h"
#include "platform/core/Math.h"

namespace Velmora::World {

// The keys of one animation: each a time in milliseconds, its value, and what lies between it and its
// neighbours.
struct KeyTrack {
    std::uint32_t Type = 0;
    std::size_t KeySize = 1;
    std::span<const std::uint8_t> Bytes;

    std::size_t Count() const { return Bytes.size() / KeySize; }
    std::int32_t Time(std::size_t key) const { return LoadLittle<std::int32_t>(&Bytes[key * KeySize]); }
    // The floats behind the time.
    float Value(std::size_t key, std::size_t part = 0) const {
        return LoadLittle<float>(&Bytes[key * KeySize + 4 + 4 * part]);
    }
};

class ObjectStream : public ByteReader {
  public:
    enum class Keys { Of16Bits, Of32Bits };

    explicit ObjectStream(std::span<const std::uint8_t> bytes, Keys keys = Keys::Of16Bits)
        : ByteReader(bytes), _keys(keys) {}

    // The id of a class with this UTF-8 name. Each character outside ASCII counts as one "?".
    static constexpr std::uint32_t ClassId(std::string_view name) {
        constexpr std::uint32_t prime = 65521;
        std::uint32_t a = 0, b = 0;
        for (const char c : name) {
            const auto byte = static_cast<unsigned char>(c);
            const bool continuesCharacter = (byte & 0xC0) == 0x80;  // in UTF-8
            if (continuesCharacter) continue;
            a = (a + (byte < 0x80 ? byte : '?')) % prime;
            b = (b + a) % prime;
        }
        return a + (b << 16);
    }

    struct Header {
        bool IsNew;             // its body follows; else it names an earlier object
        std::uint32_t ClassId;  // 0 unless new
        std::uint32_t Key;
    };
    Header ReadHeader();
    // For a class that its reader does not know.
    [[noreturn]] void RefuseClass(std::uint32_t classId) const;

    // Records within bodies, with keys of their own. Tags that are none are refused, but for one kind of
    // track.
    enum class OtherTags { AreRefused, HaveNoBody };
    Header ReadInlineHeader(OtherTags others = OtherTags::AreRefused);

    std::string Str();
    Platform::Vec3 V3();

    // ---- Key tracks. Rows: 0 for floats, 1 for vectors, 2 for rotations

    static constexpr int Compound = -1;
    static bool HasKeyType(int row, std::uint32_t type);
    // The size of a key in bytes, or Compound for a type that consists of three tracks of floats: x, y and z.
    // Throws a NotSupportedException if the row has no keys of this type.
    static int KeySize(int row, std::uint32_t type);
    // From the type on; for a row and type that are not compound.
    KeyTrack ReadKeys(int row, std::uint32_t type, std::uint32_t count);
    // Skips the bytes between the count of a compound track and its three tracks of floats.
    void SkipCompoundHead(int row) { Skip(row == 2 ? 20 : 16); }
    void SkipKeys(int row, std::uint32_t type, std::uint32_t count);
    void SkipTrack(int row);  // from its tag on

    // Bodies within bodies: hold one while reading a body, so that a damaged file cannot nest them without
    // end.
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
    static constexpr std::uint16_t newTag = 0x47AA, backTag = 0x47BB, newInlineTag = 0x27AA,
                                   backInlineTag = 0x27BB;

  private:
    const Keys _keys;
    int _depth = 0;
};

}  // namespace Velmora::World
