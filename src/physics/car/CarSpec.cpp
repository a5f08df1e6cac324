/*
 * Converts the parameters of a car to and from bytes, and fills the torque curve and the gear
 * ratios from a few numbers. At compile time, Join pairs the fields with the PC program's
 * parameter tables. ToBytes and FromBytes both walk through the resulting tables in ForEachStored,
 * so that they agree on the order of the bytes. SetTorque reads IdleRpm and MaxRpm, and SetRatios
 * reads MinGear and MaxGear, so set those fields first.
 */
#include "physics/car/CarSpec.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ByteReader.h"
#include "base/Errors.h"
#include "base/Numbers.h"
#include "physics/runtime/layout/CarParamBlock.h"

namespace Velmora::Exact {

namespace {

constexpr std::int32_t Version = 1;

template <class T> struct NamedField {
    const char* Name;
    T CarSpec::*Value;
};
#define FIELD(name) \
    { #name, &CarSpec::name }

// The names are in the same order as the entries of X86::CarInts and X86::CarFloats, with which Join combines
// them.
constexpr NamedField<std::int32_t> IntFields[] = {
    FIELD(IdleRpm), FIELD(BaseRpm),   FIELD(RedRpm),      FIELD(MaxRpm),   FIELD(MinGear),
    FIELD(MaxGear), FIELD(UpRpmRate), FIELD(DownRpmRate), FIELD(Traction),
};
constexpr NamedField<float> FloatFields[] = {
    FIELD(Drag),          FIELD(LagTime),     FIELD(DriveRatio), FIELD(TractionRadius), FIELD(TireMu),
    FIELD(TireMu2),       FIELD(TireOveract), FIELD(TireMuBase), FIELD(SteerMaxAngle),  FIELD(SteerStiff),
    FIELD(SteerPower),    FIELD(C7C),         FIELD(C88),        FIELD(BrakeMu),        FIELD(CA0),
    FIELD(CAC),           FIELD(SuStable),    FIELD(SuHeight),   FIELD(BoostPower),     FIELD(BoostOver),
    FIELD(BoostDuration),
};
#undef FIELD

// Pairs the rows by index alone. The shared N makes the compiler reject lists of different
// lengths, but not a different order: two swapped names of the same type would exchange their Id
// and CarEntry.
template <class T, std::size_t N>
constexpr auto Join(const X86::CarParameter (&parameters)[N], const NamedField<T> (&fields)[N]) {
    std::array<SpecParameter<T>, N> rows{};
    for (std::size_t i = 0; i < N; ++i)
        rows[i] = {fields[i].Name, parameters[i].Id, parameters[i].CarEntry, fields[i].Value};
    return rows;
}
constexpr auto IntTable = Join(X86::CarInts, IntFields);
constexpr auto FloatTable = Join(X86::CarFloats, FloatFields);

// Calls f for each value in the order of the bytes, except for SpMax, which is missing in older specs.
template <class Spec, class F> void ForEachStored(Spec& spec, F f) {
    f(spec.Mass);
    // The order of IntFields and FloatFields is thus also part of the byte format. With 9
    // integers, 21 floats, 200 torques and 32 ratios, this function visits 266 values of 4 bytes.
    for (const auto& parameter : IntTable) f(spec.*parameter.Value);
    for (const auto& parameter : FloatTable) f(spec.*parameter.Value);
    for (auto& torque : spec.Torque) f(torque);
    for (auto& ratio : spec.Ratios) f(ratio);
    f(spec.BoostNeedSp);
    f(spec.BoostSpentSp);
    f(spec.SpMaxBonus);
}

}  // namespace

std::span<const SpecParameter<std::int32_t>> CarSpec::Ints() { return IntTable; }
std::span<const SpecParameter<float>> CarSpec::Floats() { return FloatTable; }

ByteBuffer CarSpec::ToBytes() const {
    ByteBuffer bytes;
    auto write = [&bytes](auto value) {
        // The address for the value is taken after the resize, because growing can move the
        // buffer.
        bytes.resize(bytes.size() + sizeof value);
        StoreLittle(&bytes[bytes.size() - sizeof value], value);
    };
    write(Version);
    ForEachStored(*this, write);
    // SpMax must stay last, since FromBytes tells only from the bytes left over whether it is
    // there.
    write(SpMax);
    return bytes;
}

CarSpec CarSpec::FromBytes(std::span<const std::uint8_t> data) {
    ByteReader reader(data);
    if (reader.I32() != Version) throw InvalidDataException("car spec version");
    CarSpec spec;
    ForEachStored(spec, [&reader]<class T>(T& value) { value = reader.Read<T>(); });
    // A spec of 1068 bytes (the version and 266 values) ends here and keeps an SpMax of 0. One of
    // 1072 bytes has it.
    if (reader.Remaining() >= sizeof spec.SpMax) spec.SpMax = reader.I32();
    return spec;
}

void CarSpec::SetTorque(float torque) {
    // Entry i stands for 100 * i rpm. With 500 and 7978 rpm, the curve goes from entry 5 to 79,
    // and a torque of 100 gives about 98.1 at entry 5 and 70 at entry 79. If MaxRpm is below 100,
    // each entry is outside the range, so there is no division by a `high` of 0.
    const std::int32_t low = std::max(1, IdleRpm / 100);
    const std::int32_t high = MaxRpm / 100;
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(Torque.size()); ++i) {
        const double t = torque;
        Torque[static_cast<std::size_t>(i)] =
            i < low || i > high ? 0 : static_cast<float>(t * 0.7f + t * 0.3f * (high - i) / high);
    }
}

void CarSpec::SetRatios(std::span<const float> forward) {
    // Calculated in 64 bits, because the difference of two extreme gear numbers could overflow 32
    // bits.
    const std::int64_t gears = std::int64_t{MaxGear} - MinGear + 1;
    if (gears > static_cast<std::int64_t>(Ratios.size()))
        throw IndexException(fmt::format("gears {} to {}", MinGear, MaxGear));
    Ratios.fill(0);
    // Without forward ratios, only neutral can be set up, as gear 0 needs no ratio.
    if (gears > 0 && forward.empty() && (MinGear < 0 || MaxGear > 0)) throw IndexException("no gear ratios");
    for (std::int64_t k = 0; k < gears; ++k) {
        // For gears -1 to 7 and the ratios 3 and 2, entry 0 becomes -3, entry 1 (neutral) stays 0,
        // entry 2 becomes 3, and entries 3 to 8 become 2.
        const std::int64_t gear = MinGear + k;
        auto& ratio = Ratios[static_cast<std::size_t>(k)];
        if (gear < 0) ratio = -forward[0];
        if (gear > 0) ratio = forward[std::min(static_cast<std::size_t>(gear) - 1, forward.size() - 1)];
    }
}

std::string CarSpec::ToString() const {
    return fmt::format(
        "mass {} rpm {}/{}/{} gears {} x{} torque[20] {} tire {} steer {} brake {} boost {}/{}/{} "
        "sp {}/{} +{} max {}",
        Mass, BaseRpm, RedRpm, MaxRpm, MaxGear, DriveRatio, ShortFixed(Torque[20], 3), ShortFixed(TireMu, 3),
        ShortFixed(SteerPower, 3), ShortFixed(BrakeMu, 4), BoostPower, BoostOver, BoostDuration, BoostNeedSp,
        BoostSpentSp, SpMaxBonus, SpMax);
}

}  // namespace Velmora::Exact
