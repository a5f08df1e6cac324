// Tests the bytes in which the server sends the parameters of a car.
#include "physics/car/CarSpec.h"

#include <gtest/gtest.h>

#include "base/ByteReader.h"
#include "base/Errors.h"

namespace Velmora::Exact {
namespace {

TEST(CarSpec, WritesItsFieldsAtTheirOffsets) {
    const ByteBuffer bytes = CarSpec().ToBytes();
    ASSERT_EQ(bytes.size(), 1072u);
    for (const auto& [offset, value] : {std::pair{0, 1}, {8, 500}, {24, -1}, {40, 1}, {1056, 50}, {1060, 30}})
        EXPECT_EQ(LoadLittle<std::int32_t>(&bytes[static_cast<std::size_t>(offset)]), value) << offset;
    for (const auto& [offset, value] : {std::pair{4, 1300.0f}, {44, 0.4f}, {76, 25.0f}, {124, 3.6f}})
        EXPECT_EQ(LoadLittle<float>(&bytes[static_cast<std::size_t>(offset)]), value) << offset;
}

TEST(CarSpec, ReadsWhatItWrote) {
    CarSpec spec;
    spec.Mass = 1500;
    spec.SetTorque(200);
    spec.SetRatios(std::array{3.5f, 2.1f, 1.4f});
    spec.SpMax = 7;
    const ByteBuffer bytes = spec.ToBytes();
    EXPECT_EQ(CarSpec::FromBytes(bytes).ToBytes(), bytes);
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
    EXPECT_NEAR(spec.Torque[5], 200 * 0.7 + 200 * 0.3 * 74 / 79, 1e-3);
    EXPECT_NEAR(spec.Torque[79], 140, 1e-3);
    EXPECT_EQ(spec.Torque[80], 0);

    spec.SetRatios(std::array{3.5f, 2.1f, 1.4f});
    const std::array<float, 10> ratios{-3.5f, 0, 3.5f, 2.1f, 1.4f, 1.4f, 1.4f, 1.4f, 1.4f, 0};
    EXPECT_TRUE(std::equal(ratios.begin(), ratios.end(), spec.Ratios.begin()));
    spec.MaxGear = 40;
    EXPECT_THROW(spec.SetRatios(std::array{1.0f}), IndexException);
    EXPECT_EQ(spec.Ratios[0], -3.5f);
}

}  // namespace
}  // namespace Velmora::Exact
