// Traffic cars that come ready-made.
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

// Two wheels, a near body of a triangle, indices without vertices, and an atlas of 2 x 2 in two levels.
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
    const ByteBuffer packed = Gzip(data.Bytes);  // without its head and end
    w.Bytes.insert(w.Bytes.end(), packed.begin() + 10, packed.end() - 8);
    return w.Bytes;
}

std::string_view TextOf(const ByteBuffer& bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

TEST_F(AiBakedCarsTest, MakesEachFileOnce) {
    Put("ai/baked/index.txt",
        "# "
        "id\n69\ta\t0,0,0\tb\tc\td\te\tf\tvan\n70\ta\t200,255,0,0\t0,0,255,0\t0,0,0,"
        "255\tb\tc\td\tvan\r\n71\ta\t0,0,0,0\t0,0,0,0\t0,0,0,"
        "0\tb\tc\td\t"
        "van\n72\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tlies\nx\n73\tshort\n"
        "74\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tgone\n");
    Put("ai/baked/van.aib", TextOf(File()));
    Put("ai/baked/lies.aib", TextOf(File(16384)));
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
    EXPECT_FALSE(AiBakedCars::Make(*row));  // without a call of Ready in between
    Demo::DiskFaults::FailReads(0);
    EXPECT_FALSE(AiBakedCars::Built(*row));
    const auto van = make(row);
    ASSERT_TRUE(van) << Said.Last();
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
    EXPECT_EQ(Said.Last(), "ai cars: lies: 1 pictures of 16384 x 16384");
    EXPECT_FALSE(make(AiBakedCars::RowOf(74)));
    EXPECT_TRUE(AiBakedCars::Built(*AiBakedCars::RowOf(74)));

    const auto shadow = AiBakedCars::ShadowMaterial(Texture2D::White());
    EXPECT_EQ(AiBakedCars::ShadowMaterial(Texture2D::Black()), shadow);
    EXPECT_EQ(shadow->MainTexture(), Asset<Texture>(Texture2D::White()));
}

TEST_F(AiBakedCarsTest, RefusesDamagedFiles) {
    const auto refusal = [](const ByteBuffer& bytes) -> std::string {
        try {
            AibFile::Parse(bytes);
        } catch (const Exception& error) {
            return error.what();
        }
        return "";
    };
    ByteBuffer file = File();
    EXPECT_EQ(refusal(file), "");
    EXPECT_EQ(refusal(ByteBuffer(file.begin(), file.end() - 9)), "short file");
    EXPECT_EQ(refusal(File(2, 5)), "a car with 5 wheels");
    file[3] = '2';
    EXPECT_EQ(refusal(file), "not an AIB1 file");
    file[3] = '1';
    StoreLittle(&file[189 + 32], 0x7FFFFFFF);  // more than so few bytes can hold
    EXPECT_EQ(refusal(file), "short file");
}

}  // namespace
}  // namespace Velmora::World
