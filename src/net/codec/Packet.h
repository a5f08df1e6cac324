// The base class of every message of the game-server protocol.
//
// A class lists its fields once, in Each. That list is used for both reading and writing:
//
//     // CarStates.h
//     struct GopDelObject : PacketOf<GopDelObject> {
//         PACKET(GopDelObject)
//         std::uint64_t ObjectId = 0;
//         std::uint16_t F = 0;
//     };
//
//     // CarStates.cpp
//     template <class C> void GopDelObject::Each(C& c) { c(ObjectId, F); }
//     PACKET_CODE(GopDelObject)
//
// Fields.h contains the types of fields. A field list may depend on earlier fields, both for reading and for
// writing:
//
//     if (Mode == 1) c(Time);
//
// Add the class to the table in net/messages/Messages.cpp, or, in a game logic, pass its ClassOf to
// PacketRegistry::Register. Otherwise its messages may arrive as a RawPacket.
//
// Most names of message classes begin with Pq for a request of the client, Pr for the reply of the server, or
// Pc for a notice from the server.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/Bytes.h"
#include "net/codec/PacketReader.h"
#include "net/codec/PacketWriter.h"

namespace Velmora::Core::Packets {

using Serialization::PacketReader;
using Serialization::PacketWriter;

// Returns the class id that is sent instead of the class name.
constexpr std::uint32_t HashName(std::u16string_view name) {
    std::uint32_t a = 0, b = 0;
    for (const char16_t unit : name) {
        a = (a + (unit & 0xFF)) % 65521;
        b = (b + a) % 65521;
    }
    const std::uint32_t id = a | b << 16;
    return id == 0 ? 1 : id;
}

constexpr std::uint32_t HashName(std::string_view name) {
    return HashName(std::u16string(name.begin(), name.end()));
}

class Packet;

// The description of a message class. There is exactly one for each class, so two messages are of the same
// class if the addresses of their descriptions are equal.
struct PacketClass {
    std::uint32_t Id;
    std::string_view Name;        // the name in the protocol; normally, its hash is the id
    std::string_view SimpleName;  // the name of the C++ class
    std::shared_ptr<Packet> (*Create)();
    bool IsLocal = false;  // received messages with this id become a RawPacket
    mutable std::atomic<bool> IsRegistered = false;
};

class Packet {
  public:
    virtual ~Packet() = default;

    virtual const PacketClass& Class() const = 0;
    // Returns the class id. Registers the class if necessary.
    std::uint32_t Id() const;

    // Returns a text for the log. Classes without a text of their own return their name.
    virtual std::string ToString() const;
    // Write and Read handle the fields only, not the class id in front of them.
    virtual void Write(PacketWriter& writer) const = 0;
    virtual void Read(PacketReader& reader) = 0;
};

template <class T> inline constexpr bool IsLocalClass = requires { T::IsLocal; };

template <class T>
inline constexpr PacketClass ClassOf = {
    T::ClassId, T::RegisteredName, T::SimpleName,
    [] { return std::static_pointer_cast<Packet>(std::make_shared<T>()); }, IsLocalClass<T>};

// The base of a message class that has its own Write and Read.
template <class T> class NamedPacket : public Packet {
  public:
    const PacketClass& Class() const override { return ClassOf<T>; }
};

// The base of a message class that is only used inside the client. Its messages are never sent. If a server
// or another player sends its class id, the message arrives as a RawPacket.
template <class T> class LocalPacket : public NamedPacket<T> {
  public:
    static constexpr bool IsLocal = true;
    void Write(PacketWriter&) const override {}
    void Read(PacketReader&) override {}
};

// The base of a message class whose fields are listed in Each.
template <class T> class PacketOf : public NamedPacket<T> {
  public:
    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;
};

// PACKET_NAME defines the names and the id of a class without Each. PACKET_NAME_AS does the same for a class
// whose name in the protocol or whose id differs from the usual one.
#define PACKET_NAME(type) PACKET_NAME_AS(type, #type, ::Velmora::Core::Packets::HashName(RegisteredName))
#define PACKET_NAME_AS(type, name, id)                       \
    static constexpr std::string_view SimpleName = #type;    \
    static constexpr std::string_view RegisteredName = name; \
    static constexpr std::uint32_t ClassId = id;

// Defines the names and the id of a class, and declares its Each.
#define PACKET(type)  \
    PACKET_NAME(type) \
    template <class C> void Each(C& c);

// A received message whose class is unknown, or whose body could not be decoded.
class RawPacket : public Packet {
  public:
    explicit RawPacket(std::uint32_t id) : RawId(id) {}

    const PacketClass& Class() const override;
    std::string ToString() const override;
    void Write(PacketWriter& writer) const override { writer.Bytes(Body); }
    void Read(PacketReader& reader) override { Body = reader.Bytes(reader.Remaining()); }

    std::uint32_t RawId;  // the class id that was received; Id() is always that of RawPacket itself
    ByteBuffer Body;      // everything after the class id
};

}  // namespace Velmora::Core::Packets
