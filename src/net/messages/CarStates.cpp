/*
 * Lists the fields of messages about cars and their movement, and converts the Rest of a
 * GopCarStatus to a CarMotion and back. Some layouts depend on values read earlier in the same
 * message.
 */
#include "net/messages/CarStates.h"

#include <fmt/format.h>

#include <cmath>

#include "base/Numbers.h"
#include "net/messages/WorldObjects.h"

namespace Velmora::Protocol::GameServer {

template <class C> void GopCarStatus::Each(C& c) { c(ObjectId, Time, X, Y, Z, Rest); }
PACKET_CODE(GopCarStatus)

std::string GopCarStatus::ToString() const {
    return fmt::format("GopCarStatus({:x}, {},{},{})", ObjectId, ShortFixed(X, 1), ShortFixed(Y, 1),
                       ShortFixed(Z, 1));
}

template <class C> void CarMotion::Each(C& c) { c(Rotation, Velocity, AngularVelocity, Flags, Unused); }

std::optional<CarMotion> CarMotion::Of(const GopCarStatus& state) {
    // Any other length means that there is no CarMotion to decode, and gives nullopt rather than
    // an exception.
    if (state.Rest.size() != Size) return std::nullopt;
    PacketReader reader(state.Rest);
    return Read(reader);
}

Rest CarMotion::ToRest() const {
    PacketWriter writer(Size);
    Write(writer);
    return writer.ToArray();
}

float CarMotion::Yaw() const {
    // Turns (0, -1, 0), where the nose of a car without rotation points, by the quaternion.
    const auto [w, x, y, z] = Rotation;
    // The angle is 0 towards -Y and grows towards +X: w = z = 0.7071 gives atan2(1, 0), a quarter
    // turn. The quaternion's length scales both arguments alike, so it need not be 1.
    return std::atan2(2 * (w * z - x * y), w * w + y * y - x * x - z * z);
}

template <class C> void TeMoveInfo::Body(C& c) {
    c(RoadKey, F18, Mode);
    // When reading, these conditions test values that were just received, so Mode, the lanes and
    // Flags must each be listed before the test that uses them. Other modes, such as 0, end after
    // Mode.
    if (Mode == 1 || Mode == 2) {
        c(Time, Distance, Time1, Distance1, WayId, FromLane, ToLane, NextId);
        if (FromLane != ToLane) c(LaneChange);
        c(Flags);
        if (Flags & 2) c(V44);
    } else if (Mode == 3 || Mode == 4) {
        c(Pos, Dir);
    }
}

template <class C> void TeMoveInfo::Each(C& c) {
    // Body is separate so that WriteBody can write the same fields without this step.
    WorldObjects::ReadOrWriteClassId(c, "TeMoveInfo");
    Body(c);
}
PACKET_CODE(TeMoveInfo)

void TeMoveInfo::Write(PacketWriter& writer) const { FieldWriter{writer}(*this); }

void TeMoveInfo::WriteBody(PacketWriter& writer) const {
    FieldWriter{writer}.WriteFields(*this, &TeMoveInfo::Body<FieldWriter>);
}

void TeMoveInfo::Read(PacketReader& reader) { FieldReader{reader}(*this); }

template <class C> void GopAICarMove::Each(C& c) {
    c(CarId, Move);
    // F20 may be absent when reading, and then keeps its value. Writing always includes it.
    if constexpr (C::Reading)
        if (c.In.Remaining() < 2) return;
    c(F20);
}
PACKET_CODE(GopAICarMove)

template <class C> void GopDelObject::Each(C& c) { c(ObjectId, F); }
PACKET_CODE(GopDelObject)

}  // namespace Velmora::Protocol::GameServer
