// Tests the bytes in which the server sends the parameters of a car.
#include "physics/car/CarSpec.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "base/ByteReader.h"
#include "base/Errors.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact {
namespace {

// The server, the PC program's parameter block and the emulated car each have an order of their own.
TEST(CarSpec, WritesItsFieldsAtTheirOffsets) {
    std::string text = "field          default  in the bytes  in the parameter block  in the car\n";
    // Finds the place of a field by changing only that field and looking for the first byte that
    // differs. The low byte can be the same by chance, as with 0 and 1e6 as floats, so the offset
    // is rounded down to a multiple of 4.
    const auto add = [&]<class T>(const char* name, T CarSpec::*field, const std::string& entries) {
        CarSpec spec;
        const ByteBuffer before = spec.ToBytes();
        const T value = std::exchange(spec.*field, T(1e6));
        const ByteBuffer after = spec.ToBytes();
        const auto offset = std::ranges::mismatch(before, after).in1 - before.begin();
        text += fmt::format("{:13} {:8.6g}  {:12}{}\n", name, static_cast<double>(value), offset / 4 * 4,
                            entries);
    };
    const auto addAll = [&](const auto& parameters) {
        for (const auto& p : parameters)
            add(p.Name, p.Value, fmt::format("  {:22}  {:10}", p.Id, p.CarEntry));
    };
    // These fields are in none of the parameter tables, so their entries stay empty.
    add("Mass", &CarSpec::Mass, "");
    addAll(CarSpec::Ints());
    addAll(CarSpec::Floats());
    add("BoostNeedSp", &CarSpec::BoostNeedSp, "");
    add("BoostSpentSp", &CarSpec::BoostSpentSp, "");
    add("SpMaxBonus", &CarSpec::SpMaxBonus, "");
    add("SpMax", &CarSpec::SpMax, "");
    EXPECT_TRUE(Testing::IsAsRecorded("physics/car/CarSpec.txt", text));
    EXPECT_EQ(CarSpec().ToBytes().size(), 1072u);
    EXPECT_EQ(CarSpec().ToBytes()[0], 1) << "version";
}

TEST(CarSpec, ReadsWhatItWrote) {
    CarSpec spec;
    spec.Mass = 1500;
    spec.SetTorque(200);
    spec.SetRatios(std::array{3.5f, 2.1f, 1.4f});
    spec.SpMax = 7;
    const ByteBuffer bytes = spec.ToBytes();
    EXPECT_EQ(CarSpec::FromBytes(bytes).ToBytes(), bytes);
    // SpMax takes the last 4 of the 1072 bytes, from 1068 on. With 1069 bytes only a part of it is
    // there, which counts as absent and gives 0. With 1067 the field before it is cut, and that is
    // an error.
    EXPECT_EQ(CarSpec::FromBytes(std::span(bytes).first(1069)).SpMax, 0);  // Older specs end before SpMax.
    EXPECT_THROW(CarSpec::FromBytes(std::span(bytes).first(1067)), EndOfDataException);
    ByteBuffer newer = bytes;
    newer[0] = 2;
    EXPECT_THROW(CarSpec::FromBytes(newer), InvalidDataException);
}

TEST(CarSpec, FillsTorqueCurveAndGearRatios) {
    CarSpec spec;
    spec.SetTorque(200);
    EXPECT_EQ(spec.Torque[4], 0);
    // The curve falls in a line from index 5 on: torque * (0.7 + 0.3 * (79 - i) / 79). This gives
    // about 196.2 at 5 and 140 at 79, with 0 outside.
    EXPECT_NEAR(spec.Torque[5], 200 * 0.7 + 200 * 0.3 * 74 / 79, 1e-3);
    EXPECT_NEAR(spec.Torque[79], 140, 1e-3);
    EXPECT_EQ(spec.Torque[80], 0);

    // The nines show which entries SetRatios writes. Entry 0 is the first ratio made negative,
    // entry 1 is 0, and the ratios follow from 2 on. The last one is repeated up to entry 8, and
    // entry 9 becomes 0.
    spec.Ratios.fill(9);
    spec.SetRatios(std::array{3.5f, 2.1f, 1.4f});
    const std::array<float, 10> ratios{-3.5f, 0, 3.5f, 2.1f, 1.4f, 1.4f, 1.4f, 1.4f, 1.4f, 0};
    EXPECT_TRUE(std::equal(ratios.begin(), ratios.end(), spec.Ratios.begin()));
    EXPECT_THROW(spec.SetRatios({}), IndexException);
    spec.SetRatios(std::array{3.5f});
    spec.MaxGear = 40;
    EXPECT_THROW(spec.SetRatios(std::array{1.0f}), IndexException);
    // The refused call has changed nothing, or this would be -1.
    EXPECT_EQ(spec.Ratios[0], -3.5f);
}

}  // namespace
}  // namespace Velmora::Exact
