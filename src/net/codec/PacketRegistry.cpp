#include "net/codec/PacketRegistry.h"

#include <fmt/format.h>

#include <atomic>
#include <mutex>
#include <vector>

#include "base/Forever.h"

namespace Velmora::Core::Packets {

using Serialization::PacketFormatException;

namespace {

// Open addressing in a table that only grows. Readers probe without a lock; a table that has become too small
// stays alive for those who still read it.
class ClassTable {
  public:
    // `size` is a power of two.
    explicit ClassTable(std::size_t size) : _slots(size) {}

    const PacketClass* Find(std::uint32_t id) const {
        for (std::size_t i = Home(id);; i = Next(i)) {
            const PacketClass* type = _slots[i].load(std::memory_order_acquire);
            if (!type || type->Id == id) return type;
        }
    }

    void Add(const PacketClass& type) {
        std::size_t i = Home(type.Id);
        while (_slots[i].load(std::memory_order_relaxed)) i = Next(i);
        _slots[i].store(&type, std::memory_order_release);
        ++_count;
    }

    bool HasRoom() const { return 2 * _count < _slots.size(); }

    std::unique_ptr<ClassTable> Enlarged() const {
        auto larger = std::make_unique<ClassTable>(2 * _slots.size());
        for (const auto& slot : _slots)
            if (const PacketClass* type = slot) larger->Add(*type);
        return larger;
    }

  private:
    std::size_t Home(std::uint32_t id) const { return (id * 0x9E3779B1u >> 8) & (_slots.size() - 1); }
    std::size_t Next(std::size_t slot) const { return (slot + 1) & (_slots.size() - 1); }

    std::vector<std::atomic<const PacketClass*>> _slots;
    std::size_t _count = 0;
};

struct Registry {
    std::mutex Gate;  // for changes
    std::vector<std::unique_ptr<ClassTable>> Tables;
    std::atomic<ClassTable*> Current;

    Registry() { Publish(std::make_unique<ClassTable>(4096)); }
    void Publish(std::unique_ptr<ClassTable> table) {
        Current.store(table.get(), std::memory_order_release);
        Tables.push_back(std::move(table));
    }
};

Registry& TheRegistry() {
    static Registry& registry = Forever<Registry>();
    return registry;
}

// Counts as registered, so that nobody adds it: a raw message stands for classes that have no entry.
constexpr PacketClass RawClass = {HashName("RawPacket"), "RawPacket", "RawPacket", nullptr, false, true};

thread_local int nesting = 0;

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
    std::scoped_lock lock(registry.Gate);
    ClassTable* table = registry.Current;
    if (const PacketClass* holder = table->Find(type.Id)) {
        if (holder == &type) return;
        throw InvalidOperationException(
            fmt::format("packet id clash {} vs {}", type.Name, holder->SimpleName));
    }
    if (!table->HasRoom()) {
        registry.Publish(table->Enlarged());
        table = registry.Current;
    }
    table->Add(type);
    type.IsRegistered = true;
}

const PacketClass* PacketRegistry::Find(std::uint32_t id) {
    return TheRegistry().Current.load(std::memory_order_acquire)->Find(id);
}

std::shared_ptr<Packet> PacketRegistry::Create(std::uint32_t id) {
    const PacketClass* type = Find(id);
    return type && !type->IsLocal ? type->Create() : std::make_shared<RawPacket>(id);
}

void PacketRegistry::Serialize(const Packet& message, PacketWriter& writer) {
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
    const NestingGuard guard;
    PacketReader reader(body);
    auto message = Create(reader.U32());
    message->Read(reader);
    // A RawPacket has taken everything.
    if (reader.Remaining() > 0)
        throw PacketFormatException(
            fmt::format("{} left {} unread bytes", message->ToString(), reader.Remaining()));
    return message;
}

NestingGuard::NestingGuard() {
    if (nesting == MaxDepth)
        throw PacketFormatException(fmt::format("objects nested deeper than {}", MaxDepth));
    ++nesting;
}

NestingGuard::~NestingGuard() { --nesting; }

}  // namespace Velmora::Core::Packets
