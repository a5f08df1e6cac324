// Finds message classes by their class id, and converts whole messages to bytes and back. There is one
// registry for the process.
#pragma once

#include <memory>
#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Core::Packets {

// Any thread may call these functions.
class PacketRegistry {
  public:
    static constexpr std::uint32_t HashName(std::string_view name) { return Packets::HashName(name); }

    // Registers all classes of a table, such as ConnectionMessages() or CatalogueClasses().
    static void RegisterAssembly(std::span<const PacketClass* const> classes);
    // Registers a class. Throws an InvalidOperationException if another class has the same id.
    static void Register(const PacketClass& type);

    // Returns the id of a class. Registers the class if necessary.
    static std::uint32_t IdOf(const PacketClass& type) {
        if (!type.IsRegistered.load(std::memory_order_acquire)) [[unlikely]]
            Register(type);
        return type.Id;
    }
    template <class T> static std::uint32_t IdOf() { return IdOf(ClassOf<T>); }
    // Returns the name of a class in the protocol, or the name of the C++ class if it is not registered yet.
    static std::string_view NameOf(const PacketClass& type) {
        return type.IsRegistered ? type.Name : type.SimpleName;
    }
    template <class T> static std::string_view NameOf() { return NameOf(ClassOf<T>); }
    // Returns nullptr if no class with this id is registered.
    static const PacketClass* Find(std::uint32_t id);
    // Creates an empty message. Returns a RawPacket if no class has this id, or if its messages must not come
    // from outside (LocalPacket).
    static std::shared_ptr<Packet> Create(std::uint32_t id);

    // Returns the bytes of a message: its class id and its fields.
    static ByteBuffer Serialize(const Packet& message);
    static void Serialize(const Packet& message, PacketWriter& writer);
    // Creates a message from its bytes. Throws a PacketFormatException if its class does not read exactly all
    // of them.
    static std::shared_ptr<Packet> Deserialize(std::span<const std::uint8_t> body);
};

// Limits how deeply messages can be embedded in each other, because a hostile message could overflow the
// stack otherwise. Create one before you read an embedded message, and keep it until the message has been
// read. The constructor throws a PacketFormatException if the limit is exceeded.
class NestingGuard {
  public:
    static constexpr int MaxDepth = 64;

    NestingGuard();
    ~NestingGuard();
    NestingGuard(const NestingGuard&) = delete;
    NestingGuard& operator=(const NestingGuard&) = delete;
};

}  // namespace Velmora::Core::Packets
