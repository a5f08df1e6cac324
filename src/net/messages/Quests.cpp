/*
 * Writes quests, objectives, destination lists and rewards field by field, in the order of the
 * protocol. A QrReward can contain a whole QuestInfo, which contains its objectives, and a
 * QOjtParamDest contains a DestinationItem. DestinationItem alone uses a field list that also
 * reads.
 */
#include "net/messages/Quests.h"

namespace Velmora::Protocol::GameServer {

void QuestInfo::Cond(PacketWriter& writer, const std::vector<Condition>& conditions) {
    FieldWriter c(writer);
    c(static_cast<std::uint32_t>(conditions.size()));
    for (const Condition& condition : conditions) {
        c(condition.Kind, condition.Value);
        if (condition.Kind == 8) c(condition.Second);
    }
}

void QuestInfo::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(QuestId, Name, Type, Flag, Text1, Text2, Text3, UserLevel, CarLevel);
    Cond(writer, Conditions1);
    Cond(writer, Conditions2);
    c(static_cast<std::uint32_t>(Objectives.size()));
    for (const Object& objective : Objectives) c.Object(objective, "QuestInfo.Objectives");
    c(Stage, L50, L5C, F68, F6A);
}

void QOjtParamBase::Write(PacketWriter& writer) const {
    // The cast selects the shared header fields, which come first in each kind of objective.
    FieldWriter{writer}(static_cast<const ObjectiveHeader&>(*this));
}

void QOjtParamNpc::Write(PacketWriter& writer) const {
    FieldWriter{writer}(static_cast<const ObjectiveHeader&>(*this), NpcId, NpcName);
}

void QOjtParamMile::Write(PacketWriter& writer) const {
    FieldWriter{writer}(static_cast<const ObjectiveHeader&>(*this), Distance);
}

void QOjtParamDest::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(static_cast<const ObjectiveHeader&>(*this));
    c.Object(Dest, "QOjtParamDest.Dest");
    c(F18);
}

template <class C> void DestinationItem::Each(C& c) {
    c(DestId, CX, CY, CZ, NX, NY, NZ, Name, F2C, F2E);
    // The count is sent as one byte, which is why Shape is limited to 255 corners. When reading,
    // this first value is replaced by the received one.
    auto corners = static_cast<std::uint8_t>(Shape.size());
    c(corners);
    // Shape must have its final size before the loop, which then fills the corners in place.
    if constexpr (C::Reading) Shape.assign(corners, {});
    for (auto& corner : Shape) c(corner);
    c(F38, L3C, F48);
}
PACKET_CODE(DestinationItem)

DestinationItem DestinationItem::Square(std::uint32_t id, std::u16string name, float x, float y, float z,
                                        float half) {
    DestinationItem item;
    item.DestId = id;
    item.Name = std::move(name);
    item.CX = x;
    item.CY = y;
    item.CZ = z;
    // The corners run around the square, all at height z. With x = 10, y = 20 and half = 5 they
    // are (5, 15), (15, 15), (15, 25) and (5, 25).
    item.Shape = {
        {x - half, y - half, z}, {x + half, y - half, z}, {x + half, y + half, z}, {x - half, y + half, z}};
    return item;
}

void DestinationList::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(static_cast<std::uint16_t>(Items.size()), F0E);
    // All ids come first, in 16 bits each, and then the items in the same order, each with its
    // full 32-bit id.
    for (const DestinationItem& item : Items) c(static_cast<std::uint16_t>(item.DestId));
    for (const DestinationItem& item : Items) Wire::Obj(writer, item);
}

void QrReward::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    // The cast is needed because the conditional expression has type int, which would be sent
    // wider than one byte. The last value tells the receiver whether a quest follows.
    c(QuestId, static_cast<std::uint8_t>(Next ? 1 : Result), Next != nullptr);
    if (Next) Wire::Obj(writer, *Next);
    c(0u);
}

}  // namespace Velmora::Protocol::GameServer
