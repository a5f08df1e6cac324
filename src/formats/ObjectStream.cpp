/*
 * Decodes the pieces from which the readers of models, effects and animations are built: headers,
 * texts, vectors and tracks of keys. Each call moves the position past what it read, so calls must
 * follow the order of the file exactly. A table of key sizes decides how many bytes a track takes,
 * for reading as well as for skipping.
 */
#include "formats/ObjectStream.h"

#include <fmt/format.h>

#include "base/Errors.h"
#include "base/Text.h"

namespace Velmora::World {

ObjectStream::Header ObjectStream::ReadHeader() {
    // Remembered before the tag is read, so that the error names the start of the object.
    const std::size_t start = Position();
    const std::uint16_t tag = U16();
    if (tag != newTag && tag != backTag)
        throw InvalidDataException(fmt::format("object tag 0x{:x} at {}", tag, start));
    const bool isNew = tag == newTag;
    const std::uint32_t classId = isNew ? U32() : 0;
    return {isNew, classId, _keys == Keys::Of16Bits ? U16() : U32()};
}

void ObjectStream::ThrowUnknownClass(std::uint32_t classId) const {
    throw NotSupportedException(fmt::format("class 0x{:08x} at {}", classId, Position()));
}

// Takes four bytes in any case that does not throw: the tag and a key of 16 bits, whatever key
// size the stream has. This includes unknown tags that count as references.
ObjectStream::Header ObjectStream::ReadInlineHeader(UnknownTags unknownTags) {
    const std::uint16_t tag = U16();
    if (tag != newInlineTag && tag != backInlineTag && unknownTags == UnknownTags::Throw)
        throw InvalidDataException(fmt::format("track tag 0x{:x}", tag));
    return {tag == newInlineTag, 0, U16()};
}

std::string ObjectStream::Str() {
    const std::uint32_t count = U32();
    // The product needs 64 bits: a damaged count of 0x80000000 would otherwise become a length of
    // 0.
    const auto bytes = ReadBytes(std::uint64_t{count} * 2);
    std::u16string text(count, u'\0');
    if (count) std::memcpy(text.data(), bytes.data(), bytes.size());
    return ToUtf8(text);
}

Platform::Vec3 ObjectStream::V3() {
    const float x = F32();
    const float y = F32();
    return {x, y, F32()};
}

static constexpr int none = 0;

// Returns the size of a key, ObjectStream::Compound, or `none` if there are no such keys.
static int KeySizeOrNone(int row, std::uint32_t type) {
    // Rows are kinds of value and columns are key types. Sizes include the four bytes of the time,
    // so 8 in the first row is a time and one number, and 20 in the last is a time and four
    // numbers. `row` is not checked and must be 0 to 2.
    constexpr int sizes[3][7] = {{16, 8, 20, 8, none, none, 24},
                                 {40, 16, 28, 16, none, ObjectStream::Compound, none},
                                 {20, 20, 32, 20, ObjectStream::Compound, none, none}};
    return type < std::size(sizes[0]) ? sizes[row][type] : none;
}

bool ObjectStream::HasKeyType(int row, std::uint32_t type) { return KeySizeOrNone(row, type) != none; }

int ObjectStream::KeySize(int row, std::uint32_t type) {
    if (!HasKeyType(row, type)) throw NotSupportedException(fmt::format("key type {} row {}", type, row));
    return KeySizeOrNone(row, type);
}

KeyTrack ObjectStream::ReadKeys(int row, std::uint32_t type, std::uint32_t count) {
    const auto size = static_cast<std::size_t>(KeySize(row, type));
    return {type, size, ReadBytes(std::uint64_t{count} * size)};
}

void ObjectStream::SkipKeys(int row, std::uint32_t type, std::uint32_t count) {
    if (KeySize(row, type) != Compound) {
        ReadKeys(row, type, count);
        return;
    }
    SkipCompoundHead(row);
    for (int axis = 0; axis < 3; ++axis) {
        // Read in a statement of its own, since C++ does not fix the order in which arguments are
        // evaluated. The tracks use row 0, which has no compound type, so they cannot nest
        // further.
        const std::uint32_t axisType = U32();
        ReadKeys(0, axisType, U32());
    }
}

void ObjectStream::SkipTrack(int row) {
    // A reference has no content, so nothing follows its header.
    if (!ReadInlineHeader().IsNew) return;
    const std::uint32_t type = U32();
    SkipKeys(row, type, U32());
}

ObjectStream::NestingGuard::NestingGuard(ObjectStream& stream) : _stream(stream) {
    constexpr int deepest = 256;
    // Checked before counting: if the constructor throws, the destructor does not run, and the
    // depth stays correct. 256 guards can exist at once, and the next one throws.
    if (stream._depth == deepest) throw InvalidDataException("objects nested deeper than 256");
    ++stream._depth;
}

}  // namespace Velmora::World
