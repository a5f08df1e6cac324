// Tests how the files of car models and city tiles are read and turned into meshes.
#include <gtest/gtest.h>

#include "base/Errors.h"
#include "base/Files.h"
#include "formats/KqModel.h"
#include "formats/KqfTile.h"
#include "formats/MeshBuild.h"
#include "formats/ZvtTile.h"
#include "standins/files/StreamWriter.h"
#include "standins/files/TempFolder.h"

namespace Velmora::World {
namespace {

using Platform::Vec2;
using Platform::Vec3;
using Testing::StreamWriter;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

static_assert(ObjectStream::ClassId("abc") == 0x024A0126);
static_assert(ObjectStream::ClassId("TrafficData") == 0x19540439);
static_assert(ObjectStream::ClassId("") == 0);
static_assert(ObjectStream::ClassId("รถ") == ObjectStream::ClassId("??"));

// Writes a car model with two triangles: a body, and a door that turns. `keyTypeOfX` is the type of the keys
// for the door's x axis.
ByteBuffer Car(u32 keyTypeOfX = 1) {
    StreamWriter w;
    w.Object("ReCarData", 1)(u8{0});
    w(u8{1}, u8{1}).Zeros(2 + 9 * 4)(1.0f, 2.0f, 3.0f).Zeros(3 * 4 + 96)(u8{1});
    w.Object("PRSTontroller", 2).Zeros(32)(u8{0}, u8{1}).Inline(7)(u32{4}, u32{5}).Zeros(20);
    w(keyTypeOfX, u32{2})(0, 0.0f)(500, 2.0f);     // the keys for x
    w(u32{0}, u32{1})(250, 8.0f).Zeros(8);         // the key for y
    w(u32{3}, u32{0});                             // no keys for z
    w(u8{1}).Inline(8)(u32{0}, u32{1}).Zeros(40);  // a scale track, which the model does not use
    w.Zeros(24)(u8{0xFF});
    w(u8{4}, u8{1})(2.0f, 0.0f, 0.0f, 10.0f)(0.0f, 3.0f, 0.0f, 20.0f)(0.0f, 4.0f, 1.0f, 30.0f)(u8{0xFF});
    w(u16{2});
    const auto submesh = [&w](int material, int slot, int count, int firstVertex, int firstIndex) {
        w(static_cast<u16>(material | slot << 8), u16{0}, u16{3}, static_cast<u16>(count), u16{0},
          static_cast<u16>(firstVertex))
            .Zeros(14)(static_cast<u16>(firstIndex));
    };
    submesh(5, 0, 3, 0, 0);
    submesh(6, 1, 60, 3, 3);  // has more indices than the file
    w(-1.0f, -1.0f, -1.0f, 1.0f, 1.0f, 1.0f);
    w(u16{6});
    for (int i = 0; i < 6; ++i) w(static_cast<float>(i), 10.0f, static_cast<float>(i % 2));
    w(u16{0}, u16{0});
    w(u16{6});
    for (int i = 0; i < 6; ++i) w(0.25f, 0.25f);
    w(u16{6}, u16{0}, u16{1}, u16{2}, u16{0}, u16{1}, u16{2});
    return w.Bytes;
}

TEST(KqModel, ReadsPartsMountsAndSubmeshes) {
    const KqModel model = KqModel::Load(Car());
    ASSERT_EQ(model.Parts.size(), 1u);
    const KqModel::Part& door = model.Parts[0];
    EXPECT_EQ(door.Slot, 1);
    EXPECT_EQ(door.Pivot, (Vec3{1, 2, 3}));
    EXPECT_EQ(door.T, (std::vector<float>{0, 0.25f, 0.5f}));
    EXPECT_EQ(door.Euler[1], (Vec3{1, 8, 0}));
    EXPECT_EQ(door.At(0.375f), (Vec3{1.5f, 8, 0}));
    EXPECT_EQ(door.At(9), (Vec3{2, 8, 0}));
    EXPECT_EQ(model.Mounts, (decltype(model.Mounts){{4, {10, 20, 30}}}));
    EXPECT_EQ(model.MountScales[0], (Vec3{2, 5, 1}));
    EXPECT_EQ(model.Submeshes[1].Material, 6);
    EXPECT_EQ(model.Indices, (std::vector<int>{0, 1, 2, 3, 4, 5}));
}

TEST(KqModel, NamesTheFaultOfAnUnknownOrDamagedFile) {
    const auto errorOf = [](const ByteBuffer& bytes) -> std::string {
        try {
            KqModel::Load(bytes);
        } catch (const Exception& error) {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(errorOf(StreamWriter()(u16{0x1234}).Bytes), "object tag 0x1234 at 0");
    EXPECT_EQ(errorOf(StreamWriter().Object("abc", 1).Bytes), "class 0x024a0126 at 8");
    EXPECT_EQ(errorOf(StreamWriter()(u16{0x47BB}, u16{1}).Bytes), "no model object");
    EXPECT_EQ(errorOf(Car(5)), "key type 5");

    // All sub-meshes have the same triangles, so that their meshes would be much larger than the file.
    constexpr u16 submeshes = 1000, indices = 30'000;
    StreamWriter repeated;
    repeated.Object("ReCarData", 1)(u8{0}, u8{0xFF}, u8{0xFF}, submeshes);
    for (int i = 0; i < submeshes; ++i) repeated.Zeros(6)(indices).Zeros(20);
    repeated.Zeros(24 + 4 * 2)(indices).Zeros(2 * indices);
    EXPECT_EQ(errorOf(repeated.Bytes), "more triangles than can be");

    const ByteBuffer car = Car();
    for (std::size_t length = 0; length < car.size(); ++length)
        EXPECT_THROW(KqModel::Load(std::span(car).first(length)), EndOfDataException) << length;
}

TEST(MeshBuild, ConvertsModelsToEngineSpace) {
    Platform::MainThread::Claim();
    const KqModel model = KqModel::Load(Car());
    const auto whole = MeshBuild::FromModel(model);
    EXPECT_EQ(whole->Positions()[1], (Vec3{1, 1, 10}));
    EXPECT_EQ(whole->Uv0()[0], (Vec3{0.25f, 0.75f, 0}));
    EXPECT_EQ(whole->SubMeshes().size(), 2u);
    EXPECT_EQ(whole->SubMeshes()[1].IndexCount, 3);
    EXPECT_EQ(whole->Normals().size(), 6u);
    const auto body = MeshBuild::FromModel(model, false, -1);
    const auto door = MeshBuild::FromModel(model, true, 0);
    EXPECT_EQ(body->SubMeshes()[1].IndexCount, 0);
    EXPECT_EQ(door->SubMeshes()[0].IndexCount, 0);
    EXPECT_EQ(door->Positions()[1], (Vec3{0, -2, 8}));
}

TEST(KqfTile, ReadsSurfacesAndComputesTheNamesOfTiles) {
    Platform::MainThread::Claim();
    StreamWriter w;
    w('K', 'Q', 'F', '1', 2);
    w.ShortText("ถนน").ShortText("")(u8{0}, 1).Zeros(28)(2, 0, 0);  // without a triangle, so it is skipped
    w.ShortText("wall").ShortText("light")(u8{1}, 3);
    for (int i = 0; i < 3; ++i) w(static_cast<float>(i), 5.0f, 1.0f)(0.5f, 0.5f)(3.0f, 0.0f);
    w(4, 0, 1, 2, 7);
    const auto tile = KqfTile::Load(w.Bytes);
    ASSERT_TRUE(tile);
    ASSERT_EQ(tile->Groups.size(), 1u);
    EXPECT_EQ(tile->Groups[0].Light, "light");
    EXPECT_EQ(tile->Groups[0].Indices.size(), 4u);
    const auto mesh = MeshBuild::FromTileGroup(tile->Groups[0]);
    // The file contains the coordinates of the light map first.
    EXPECT_EQ(mesh->Uv0()[0], (Vec3{3, 1, 0}));
    EXPECT_EQ(mesh->Uv1()[0], (Vec2{0.5f, 0.5f}));

    EXPECT_FALSE(KqfTile::Load(ByteBuffer(100)));
    EXPECT_FALSE(KqfTile::Load({}));
    EXPECT_THROW(KqfTile::Load(std::span(w.Bytes).first(w.Bytes.size() - 1)), EndOfDataException);
    const ByteBuffer huge =
        StreamWriter()('K', 'Q', 'F', '1', 1).ShortText("").ShortText("")(u8{0}, 0x7FFFFFFF).Bytes;
    EXPECT_THROW(KqfTile::Load(huge), EndOfDataException);

    EXPECT_EQ(KqfTile::TileOf(-0.5f, 511.9f), std::pair(999, 1000));
    EXPECT_EQ(KqfTile::TileOf(512, 0), std::pair(1001, 1000));
    EXPECT_EQ(KqfTile::Name("kr", 1000, 12345), "kr_1000_12345");
}

TEST(ZvtTile, MakesMeshesOnlyUntilItsBufferIsReleased) {
    Platform::MainThread::Claim();
    const Testing::TempFolder folder;
    StreamWriter w;
    w('Z', 'V', 'T', '1', 1).ShortText("road").ShortText("")(u8{0}, 3, 3).Zeros(24 + 3 * 28)(0, 1, 2);
    Files::Replace(folder / "tile.zvt", w.Bytes);
    auto tile = ZvtTile::Read(folder / "tile.zvt");
    ASSERT_TRUE(tile);
    EXPECT_EQ(tile->MakeMesh(tile->Groups[0])->Triangles(), (std::vector<u32>{0, 1, 2}));
    tile->Release();
    EXPECT_THROW(tile->MakeMesh(tile->Groups[0]), InvalidOperationException);
}

}  // namespace
}  // namespace Velmora::World
