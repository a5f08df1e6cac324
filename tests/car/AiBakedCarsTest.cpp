// Tests of baked traffic cars, with small files that are written here.
#include "car/traffic/AiBakedCars.h"

#include <thread>

#include "base/Compression.h"
#include "car/traffic/AibFile.h"
#include "platform/assets/Texture.h"
#include "standins/files/StreamWriter.h"
#include "standins/phone/DiskFaults.h"
#include "tests/car/CarData.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::StreamWriter;
using u8 = std::uint8_t;

using AiBakedCarsTest = Testing::CarTest;

// Returns the bytes of an ".aib" file. It has wheels, a near body with one triangle, a near windows mesh with
// indices but without vertices, and an atlas with two mip levels.
ByteBuffer File(int atlasEdge = 2, int wheels = 2) {
    StreamWriter data;
    for (const float x : {0.0f, 1.0f, 2.0f})
        data(x, 5.0f, 0.0f)(0.0f, 1.0f, 0.0f)(u8{255}, u8{0}, u8{0}, u8{255})(0.5f, 0.5f);
    data(std::uint16_t{0}, std::uint16_t{1}, std::uint16_t{2}).Zeros(12);
    for (int i = 0; i < 5; ++i) data(u8{10}, u8{20}, u8{30}, static_cast<u8>(i));

    StreamWriter w;
    w('A', 'I', 'B', '1').Zeros(12)(0.25f, wheels);
    for (int i = 0; i < wheels; ++i) w(1.0f, 2.0f, static_cast<float>(i), 0.1f);
    w(u8{1});
    w(3, 3, u8{1})(0.0f, 5.0f, 0.0f, 2.0f, 5.0f, 0.0f);
    w(0, 6, u8{1}).Zeros(24).Zeros(2 * 33);
    w(atlasEdge, atlasEdge, 1, 2)(0, 0, 0, 0);
    w(static_cast<int>(data.Bytes.size()));
    const ByteBuffer packed = Gzip(data.Bytes);  // The file contains it without its header and trailer.
    w.Bytes.insert(w.Bytes.end(), packed.begin() + 10, packed.end() - 8);
    return w.Bytes;
}

std::string_view TextOf(const ByteBuffer& bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

TEST_F(AiBakedCarsTest, MakesOneModelForAllCarsWithTheSameFile) {
    Put("ai/baked/index.txt",
        "# id\n"
        "69\ta\t0,0,0\tb\tc\td\te\tf\tvan\n"
        "70\ta\t200,255,0,0\t0,0,255,0\t0,0,0,255\tb\tc\td\tvan\r\n"
        "71\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tvan\n"
        "72\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\thuge\n"
        "x\n"
        "73\tshort\n"
        "74\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tmissing\n");
    Put("ai/baked/van.aib", TextOf(File()));
    Put("ai/baked/huge.aib", TextOf(File(16384)));  // claims a large atlas, but has only a few pixels
    const auto make = [](const AiBakedCars::Row* row) {
        while (!AiBakedCars::Ready(*row)) std::this_thread::yield();
        return AiBakedCars::Make(*row);
    };
    const auto* row = AiBakedCars::RowOf(70);
    ASSERT_TRUE(row);
    EXPECT_EQ(row->P1, (Colour{1, 0, 0, 1}));
    EXPECT_EQ(row->Gloss, 200.0f / 255);
    EXPECT_FALSE(AiBakedCars::RowOf(73));
    Demo::DiskFaults::FailReads(1 << 30);
    EXPECT_FALSE(make(row));
    EXPECT_FALSE(AiBakedCars::Make(*row));  // even without another call of Ready
    Demo::DiskFaults::FailReads(0);
    EXPECT_FALSE(AiBakedCars::Built(*row));
    const auto van = make(row);
    ASSERT_TRUE(van) << Logged.Last();
    EXPECT_EQ(van->Pivots, (std::vector<Vec3>{{1, 2, 0}, {1, 2, 1}}));
    EXPECT_TRUE(van->HasFar);
    EXPECT_FALSE(van->NearGlass);
    EXPECT_EQ(van->NearBody->VertexCount(), 3);
    EXPECT_EQ(van->NearBody->Box, BoundsOf({0, 5, 0}, {2, 5, 0}));
    const auto atlas = van->Body->Get("_AtlasArr").Texture;
    EXPECT_EQ(atlas->GetShape().Levels, 2);
    EXPECT_EQ(atlas->Level(0, 1)[3], 4);
    EXPECT_EQ(van->Glass->Get("_AtlasArr").Texture, atlas);
    EXPECT_EQ(van->Glass->Get("_SunDir").Vector(), van->Body->Get("_SunDir").Vector());

    EXPECT_TRUE(AiBakedCars::Built(*AiBakedCars::RowOf(71)));
    EXPECT_EQ(make(AiBakedCars::RowOf(71)), van);
    EXPECT_FALSE(make(AiBakedCars::RowOf(72)));
    EXPECT_EQ(Logged.Last(), "ai cars: huge: 1 pictures of 16384 x 16384");
    EXPECT_FALSE(make(AiBakedCars::RowOf(74)));
    EXPECT_TRUE(AiBakedCars::Built(*AiBakedCars::RowOf(74)));

    const auto shadow = AiBakedCars::ShadowMaterial(Texture2D::White());
    EXPECT_EQ(AiBakedCars::ShadowMaterial(Texture2D::Black()), shadow);
    EXPECT_EQ(shadow->MainTexture(), Asset<Texture>(Texture2D::White()));
}

TEST_F(AiBakedCarsTest, RejectsDamagedFiles) {
    const auto errorOf = [](const ByteBuffer& bytes) -> std::string {
        try {
            AibFile::Parse(bytes);
        } catch (const Exception& error) {
            return error.what();
        }
        return "";
    };
    ByteBuffer file = File();
    EXPECT_EQ(errorOf(file), "");
    EXPECT_EQ(errorOf(ByteBuffer(file.begin(), file.end() - 9)), "short file");
    EXPECT_EQ(errorOf(File(2, 5)), "a car with 5 wheels");
    file[3] = '2';
    EXPECT_EQ(errorOf(file), "not an AIB1 file");
    file[3] = '1';
    constexpr std::size_t dataSizeOffset = 189 + 32;
    StoreLittle(&file[dataSizeOffset], 0x7FFFFFFF);  // more than the compressed data can contain
    EXPECT_EQ(errorOf(file), "short file");
}

}  // namespace
}  // namespace Velmora::World
