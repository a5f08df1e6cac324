// The base of every message and embedded record of the game-server protocol.
//
// A class names itself and its fields once; that one list reads and writes them:
//
//     // GopCarStatus.h
//     struct GopCarStatus : PacketOf<GopCarStatus> {
//         PACKET(GopCarStatus)
//         std::uint64_t ObjectId = 0;
//         std::uint32_t Time = 0;
//         Rest State;
//     };
//
//     // GopCarStatus.cpp
//     template <class C> void GopCarStatus::Each(C& c) { c(ObjectId, Time, State); }
//     PACKET_CODE(GopCarStatus)
//
// Field types stand in Fields.h. A condition on an earlier field works in both directions: if (Mode == 1)
// c(Time). The class must stand in its library's table of classes (PacketRegistry.h), else it arrives as a
// RawPacket.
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

// The class id that stands for a name on the wire.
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

// What the registry knows of a class; there is one record for each, whose address stands for the class.
struct PacketClass {
    std::uint32_t Id;
    std::string_view Name;        // the registered name
    std::string_view SimpleName;  // the C++ class
    std::shared_ptr<Packet> (*Create)();
    bool IsLocal = false;  // from a wire it arrives raw, whatever a peer says
    mutable std::atomic<bool> IsRegistered = false;
};

class Packet {
  public:
    virtual ~Packet() = default;

    virtual const PacketClass& Class() const = 0;
    // Registers the class when nobody has.
    std::uint32_t Id() const;

    // The registered name, where a class has nothing better to say.
    virtual std::string ToString() const;
    // The fields, without the class id.
    virtual void Write(PacketWriter& writer) const = 0;
    virtual void Read(PacketReader& reader) = 0;
};

template <class T> inline constexpr bool IsLocalClass = requires { T::IsLocal; };

template <class T>
inline constexpr PacketClass ClassOf = {
    T::ClassId, T::RegisteredName, T::SimpleName,
    [] { return std::static_pointer_cast<Packet>(std::make_shared<T>()); }, IsLocalClass<T>};

// A class that reads and writes itself by hand.
template <class T> class NamedPacket : public Packet {
  public:
    const PacketClass& Class() const override { return ClassOf<T>; }
};

// A class that stays inside the client: nobody sends it, and no peer can make one appear.
template <class T> class LocalPacket : public NamedPacket<T> {
  public:
    static constexpr bool IsLocal = true;
    void Write(PacketWriter&) const override {}
    void Read(PacketReader&) override {}
};

// A class that has one list of fields, Each.
template <class T> class PacketOf : public NamedPacket<T> {
  public:
    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;
};

// Names a class; the second form for a registered name or an id of its own.
#define PACKET_NAME(type) PACKET_NAME_AS(type, #type, ::Velmora::Core::Packets::HashName(RegisteredName))
#define PACKET_NAME_AS(type, name, id)                       \
    static constexpr std::string_view SimpleName = #type;    \
    static constexpr std::string_view RegisteredName = name; \
    static constexpr std::uint32_t ClassId = id;

#define PACKET(type)  \
    PACKET_NAME(type) \
    template <class C> void Each(C& c);

// A body of a class that nobody knows, or one that failed to decode.
class RawPacket : public Packet {
  public:
    explicit RawPacket(std::uint32_t id) : RawId(id) {}

    const PacketClass& Class() const override;
    std::string ToString() const override;
    void Write(PacketWriter& writer) const override { writer.Bytes(Body); }
    void Read(PacketReader& reader) override { Body = reader.Bytes(reader.Remaining()); }

    std::uint32_t RawId;
    ByteBuffer Body;
};

}  // namespace Velmora::Core::Packets
