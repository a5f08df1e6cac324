/*
 * Enlarges the buffer, and writes the fields that need more than a plain copy.
 */
#include "net/codec/PacketWriter.h"

#include <string>

#include "net/codec/Utf16.h"

namespace Velmora::Core::Serialization {

void PacketWriter::Enlarge(std::size_t more) {
    // Doubling keeps many small writes cheap, and the second value covers a single large one: a
    // full buffer of 256 bytes that needs 300 more grows to 556.
    _capacity = std::max(2 * _capacity, _length + more);
    auto larger = std::make_unique_for_overwrite<std::uint8_t[]>(_capacity);
    std::copy_n(_buffer.get(), _length, larger.get());
    // Frees the old buffer, so spans from earlier calls of Grow or Written are invalid from here
    // on.
    _buffer = std::move(larger);
}

void PacketWriter::WString(std::u16string_view text) {
    U32(static_cast<std::uint32_t>(text.size()));
    if (text.empty()) return;
    const auto units = Grow(static_cast<std::int32_t>(2 * text.size()));
    std::memcpy(units.data(), text.data(), units.size());
    if (!HasSurrogates({reinterpret_cast<const std::uint8_t*>(text.data()), units.size()})) return;
    // Repairs a copy, because the caller's text is read-only. The length written above stays
    // correct.
    std::u16string repaired(text);
    ReplaceLoneSurrogates(repaired);
    std::memcpy(units.data(), repaired.data(), units.size());
}

void PacketWriter::Fixed(std::span<const std::uint8_t> value, std::int32_t size) {
    const auto block = Grow(size);
    const std::size_t kept = std::min(value.size(), block.size());
    std::ranges::copy(value.first(kept), block.begin());
    std::ranges::fill(block.subspan(kept), std::uint8_t{0});
}

}  // namespace Velmora::Core::Serialization
