// Names the fields of messages, so that tests can print them, and can see where each field is in the bytes of
// a message.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "net/codec/Packet.h"

namespace Velmora::Testing {

using Core::Packets::Packet;
using Core::Packets::PacketClass;

// Gives each field of a message a byte of its own, its mark. A field with the mark 2A has the value 2A if it
// is 8 bits wide, and 2A2A2A2A if it is 32 bits wide.
class FieldMarks {
  public:
    // Returns the mark of the next field.
    std::uint8_t Add(std::string name);
    // Describes the bytes of a marked message. "F14[4]" are four bytes with the mark of F14. A name that
    // begins with a dot belongs to the same record as the one before. All other bytes are hexadecimal. Each
    // class id begins a line.
    std::string LayoutOf(std::span<const std::uint8_t> message) const;

  private:
    // Smaller bytes occur as counts and flags, and larger ones would make texts invalid.
    static constexpr std::size_t FirstMark = 0x10, LastMark = 0xD7;
    std::vector<std::string> _names;
};

// A message in which each field is marked. Lists have one element.
struct MarkedMessage {
    std::shared_ptr<Packet> Message;
    FieldMarks Marks;
};
MarkedMessage MakeMarked(const PacketClass& type);

// Returns the name of the class, and all fields that are not 0 or empty: "PqLoginAgent F10=1001
// Name='Native'".
std::string Describe(const Packet& message);

}  // namespace Velmora::Testing
