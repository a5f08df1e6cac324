/*
 * Keeps one table from class ids to class descriptions behind a shared mutex, and uses it to turn
 * messages into bytes and back. A class enters the table through Register, either with a whole
 * list of classes or when its id is first needed, for example by Serialize. Deserialize goes the
 * other way: it reads the id, creates the message, lets it read its fields and then checks for
 * left-over bytes.
 */
#include "net/codec/PacketRegistry.h"

#include <fmt/format.h>

#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "base/Forever.h"

namespace Velmora::Core::Packets {

using Serialization::PacketFormatException;

namespace {

struct Registry {
    std::shared_mutex Mutex;
    std::unordered_map<std::uint32_t, const PacketClass*> Classes;  // by class id
};

Registry& TheRegistry() {
    static Registry& registry = Forever<Registry>();
    return registry;
}

// Marked as registered, so that the registry never adds it: RawPacket stands for all classes that are not in
// the registry.
constexpr PacketClass RawClass = {HashName("RawPacket"), "RawPacket", "RawPacket", nullptr, false, true};

thread_local int nesting = 0;  // how many NestingGuards exist on this thread

}  // namespace

std::uint32_t Packet::Id() const { return PacketRegistry::IdOf(Class()); }

std::string Packet::ToString() const { return std::string(PacketRegistry::NameOf(Class())); }

const PacketClass& RawPacket::Class() const { return RawClass; }

std::string RawPacket::ToString() const { return fmt::format("Raw(0x{:08x}, {} bytes)", RawId, Body.size()); }

void PacketRegistry::RegisterAssembly(std::span<const PacketClass* const> classes) {
    for (const PacketClass* type : classes) Register(*type);
}

void PacketRegistry::Register(const PacketClass& type) {
    Registry& registry = TheRegistry();
    const std::unique_lock lock(registry.Mutex);
    // try_emplace leaves an existing entry alone. Registering the same description again is
    // therefore harmless, while a different one with the same id throws and stays unmarked.
    const auto [entry, isNew] = registry.Classes.try_emplace(type.Id, &type);
    if (!isNew && entry->second != &type)
        throw InvalidOperationException(
            fmt::format("packet id clash {} vs {}", type.Name, entry->second->SimpleName));
    // Set only after the entry exists, because IdOf reads this flag without the lock and skips
    // Register once it is true.
    type.IsRegistered = true;
}

const PacketClass* PacketRegistry::Find(std::uint32_t id) {
    // A list often contains many embedded messages of the same class, which then need only one look-up.
    thread_local const PacketClass* last = nullptr;
    // Needs no lock: entries are never removed or replaced, so the remembered pointer stays valid.
    // A failed search is not remembered, since the class may be registered later.
    if (last && last->Id == id) return last;
    Registry& registry = TheRegistry();
    const std::shared_lock lock(registry.Mutex);
    const auto entry = registry.Classes.find(id);
    if (entry == registry.Classes.end()) return nullptr;
    return last = entry->second;
}

std::shared_ptr<Packet> PacketRegistry::Create(std::uint32_t id) {
    const PacketClass* type = Find(id);
    return type && !type->IsLocal ? type->Create() : std::make_shared<RawPacket>(id);
}

void PacketRegistry::Serialize(const Packet& message, PacketWriter& writer) {
    // RawPacket::Class returns RawClass, so this comparison of addresses is what makes the
    // static_cast below valid.
    const bool isRaw = &message.Class() == &RawClass;
    writer.U32(isRaw ? static_cast<const RawPacket&>(message).RawId : message.Id());
    message.Write(writer);
}

ByteBuffer PacketRegistry::Serialize(const Packet& message) {
    PacketWriter writer(256);
    Serialize(message, writer);
    return writer.ToArray();
}

std::shared_ptr<Packet> PacketRegistry::Deserialize(std::span<const std::uint8_t> body) {
    // The outer message counts as the first level. On a thread without other guards, that leaves
    // 63 levels for embedded messages.
    const NestingGuard guard;
    PacketReader reader(body);
    auto message = Create(reader.U32());
    message->Read(reader);
    // Every class must read the whole body. A RawPacket always does.
    if (reader.Remaining() > 0)
        throw PacketFormatException(
            fmt::format("{} left {} unread bytes", message->ToString(), reader.Remaining()));
    return message;
}

NestingGuard::NestingGuard() {
    // The check comes before the increment because the destructor does not run for a constructor
    // that throws; the counter would stay too high. The 65th guard alive on a thread throws.
    if (nesting == MaxDepth)
        throw PacketFormatException(fmt::format("objects nested deeper than {}", MaxDepth));
    ++nesting;
}

NestingGuard::~NestingGuard() { --nesting; }

}  // namespace Velmora::Core::Packets
