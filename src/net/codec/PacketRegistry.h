// The process-wide map between class ids and message classes, and whole message bodies.
#pragma once

#include <memory>
#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Core::Packets {

// Any thread may call any function.
class PacketRegistry {
  public:
    static constexpr std::uint32_t HashName(std::string_view name) { return Packets::HashName(name); }

    // Adds every class of a library's table.
    static void RegisterAssembly(std::span<const PacketClass* const> classes);
    // Throws an InvalidOperationException if another class has the same id.
    static void Register(const PacketClass& type);

    // Registers the class when nobody has.
    static std::uint32_t IdOf(const PacketClass& type) {
        if (!type.IsRegistered.load(std::memory_order_acquire)) [[unlikely]]
            Register(type);
        return type.Id;
    }
    template <class T> static std::uint32_t IdOf() { return IdOf(ClassOf<T>); }
    // The name of the C++ class as long as the class is not registered.
    static std::string_view NameOf(const PacketClass& type) {
        return type.IsRegistered ? type.Name : type.SimpleName;
    }
    template <class T> static std::string_view NameOf() { return NameOf(ClassOf<T>); }
    // Null where no class has the id.
    static const PacketClass* Find(std::uint32_t id);
    // A RawPacket where no class has the id, or one that stays inside the client.
    static std::shared_ptr<Packet> Create(std::uint32_t id);

    // The body of a message: its class id and its fields.
    static ByteBuffer Serialize(const Packet& message);
    static void Serialize(const Packet& message, PacketWriter& writer);
    static std::shared_ptr<Packet> Deserialize(std::span<const std::uint8_t> body);
};

// Objects stand in one another at most so deep; more raises a PacketFormatException.
class NestingGuard {
  public:
    static constexpr int MaxDepth = 64;

    NestingGuard();
    ~NestingGuard();
    NestingGuard(const NestingGuard&) = delete;
    NestingGuard& operator=(const NestingGuard&) = delete;
};

}  // namespace Velmora::Core::Packets
