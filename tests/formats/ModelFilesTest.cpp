// Tests how the files of car models and city tiles are read and turned into meshes.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <deque>
#include <limits>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Numbers.h"
#include "formats/KqModel.h"
#include "formats/KqfTile.h"
#include "formats/MeshBuild.h"
#include "formats/ZvtTile.h"
#include "standins/files/StreamWriter.h"
#include "standins/files/TempFolder.h"
#include "tests/support/Recorded.h"
#include "tests/support/SceneText.h"

namespace Velmora::World {
namespace {

using Platform::Vec2;
using Platform::Vec3;
using Testing::StreamWriter;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

// Writes car models and city tiles byte by byte, loads them and checks the parsed data, the meshes
// built from it and the errors for damaged input. Larger results are turned into text by the
// TextOf functions and compared with recorded files, so a change in the wording of these functions
// also changes the expected files. Bytes that a reader should skip are filled with a conspicuous
// value instead of zeros. The checks that come first run at compile time and fix the numbers by
// which classes are identified in a file.
static_assert(ObjectStream::ClassId("abc") == 0x024A0126);
// The low half is the sum of the characters, and the high half the sum of the running totals. For
// "abc" that is 97 + 98 + 99 = 294 = 0x0126 and 97 + 195 + 294 = 586 = 0x024A.
static_assert(ObjectStream::ClassId("TrafficData") == 0x19540439);
static_assert(ObjectStream::ClassId("") == 0);
// A character outside ASCII counts as one question mark, however many bytes it takes in UTF-8.
static_assert(ObjectStream::ClassId("รถ") == ObjectStream::ClassId("??"));

// ---- Descriptions for the recorded results

std::string TextOf(const Vec3& v) {
    return fmt::format("{} {} {}", ShortFixed(v.X, 3), ShortFixed(v.Y, 3), ShortFixed(v.Z, 3));
}
std::string TextOf(const Vec2& v) { return fmt::format("{} {}", ShortFixed(v.X, 3), ShortFixed(v.Y, 3)); }

// Lists the values of all vertices. Returns an empty text if there are none.
template <class T> std::string ListOf(const char* field, const std::vector<T>& values) {
    if (values.empty()) return "";
    std::string text = fmt::format("  {}:", field);
    for (const T& value : values) text += " (" + TextOf(value) + ")";
    return text + "\n";
}

std::string TextOf(const KqModel& model) {
    std::string text = "bounds from " + TextOf(model.BoundsMin) + " to " + TextOf(model.BoundsMax) + "\n";
    for (const KqModel::Part& part : model.Parts) {
        text += fmt::format("part: slot {}, index {}, pivot {}\n", part.Slot, part.Index, TextOf(part.Pivot));
        // Times and angles are parallel lists. With at(), a list of angles that is too short
        // throws instead of being read past its end.
        for (std::size_t i = 0; i < part.T.size(); ++i)
            text += fmt::format("  after {} s: angles {}\n", part.T[i], TextOf(part.Euler.at(i)));
    }
    for (std::size_t i = 0; i < model.Mounts.size(); ++i)
        text += fmt::format("mount: kind {}, at {}, scale {}\n", model.Mounts[i].first,
                            TextOf(model.Mounts[i].second), TextOf(model.MountScales.at(i)));
    for (const KqModel::Submesh& s : model.Submeshes)
        text +=
            fmt::format("submesh: material {}, slot {}, part {}, {} vertices from {}, {} indices from {}\n",
                        s.Material, s.Slot, s.Part, s.VertexCount, s.FirstVertex, s.IndexCount, s.FirstIndex);
    text += ListOf("positions", model.Positions) + ListOf("normals", model.Normals) + ListOf("uv", model.Uvs);
    return text + fmt::format("  colours: {:x}\n  indices: {}\n", fmt::join(model.Colors, " "),
                              fmt::join(model.Indices, " "));
}

std::string TextOf(const Platform::Mesh& mesh) {
    return fmt::format("mesh \"{}\", from {} to {}\n", mesh.Name, TextOf(mesh.Box.Min()),
                       TextOf(mesh.Box.Max())) +
           Testing::DescribeVertices(mesh);
}

// ---- Car models

// Appends bytes that the reader must skip. They are not zero, so that the result changes if it reads them.
StreamWriter& Unused(StreamWriter& w, std::size_t count) {
    // Zeros makes room first, and then just the new bytes at the end are overwritten.
    w.Zeros(count);
    std::fill(w.Bytes.end() - static_cast<std::ptrdiff_t>(count), w.Bytes.end(), u8{0xEE});
    return w;
}

// Appends a controller that moves, rotates and scales something. `rotation` is the record with its keys.
StreamWriter& AddController(StreamWriter& w, const StreamWriter& rotation) {
    Unused(w.Object("PRSTontroller", 2), 32);
    Unused(w(u8{1}).Inline(6)(u32{5}, u32{9}), 16);  // the position, with keys for each axis
    // One key of type 1 per axis: a time and a value, 8 bytes.
    for (int axis = 0; axis < 3; ++axis) Unused(w(u32{1}, u32{1}), 8);
    w(u8{1}).Append(rotation);
    // Key type 0 of a vector takes 40 bytes, so this record holds one complete key that is
    // skipped.
    Unused(w(u8{1}).Inline(8)(u32{0}, u32{1}), 40);  // the scale
    return Unused(w, 24);
}

// Returns the angles of a door, with keys for each axis. `keyTypeOfX` is the type of the keys for the x axis.
StreamWriter Angles(u32 keyTypeOfX) {
    StreamWriter w;
    Unused(w.Inline(7)(u32{4}, u32{5}), 20);
    // Two keys for x, each a time and an angle: 0 at time 0, and 2 at time 400.
    w(keyTypeOfX, u32{2})(0, 0.0f)(400, 2.0f);
    // Keys of type 0 take 16 bytes, so 8 unused bytes follow each time and angle. The times 250
    // and 500 differ from those of x, so the axes have to be merged.
    Unused(Unused(w(u32{0}, u32{2})(250, 8.0f), 8)(500, 4.0f), 8);
    return w(u32{3}, u32{0});  // no keys for the z axis
}

// Writes a car model with two triangles: a body, and a door that turns.
ByteBuffer Car(u32 keyTypeOfX = 1) {
    StreamWriter w;
    Unused(w.Object("ReCarData", 1), 1);
    // Only the pivot in the middle is read. Its x differs for each part, so a mix-up shows in the
    // recorded text.
    const auto part = [&w](float x) -> StreamWriter& {
        return Unused(Unused(w, 2 + 9 * 4)(x, 2.0f, 3.0f), 3 * 4 + 96);
    };
    // Parts come in groups, each with a kind and a count, until the byte 0xFF ends the list. The
    // mounts below follow the same scheme.
    w(u8{1}, u8{2});  // two doors
    AddController(part(1)(u8{1}), Angles(keyTypeOfX));
    part(4)(u8{1}, u16{0x47BB}, u16{2});  // refers to the first door's controller, which is ignored
    w(u8{2}, u8{0});                      // no roof
    w(u8{4}, u8{2});
    StreamWriter rotation;  // Its keys are not angles, so they are ignored.
    Unused(rotation.Inline(7)(u32{3}, u32{1}), 20);
    AddController(part(5)(u8{1}), rotation);
    // The 0 says that this part has no controller; the 0xFF ends the list of parts.
    part(6)(u8{0}, u8{0xFF});

    // The last number of each row gives the place 10, 20, 30. The columns (3, 4, 0), (0, 5, 12)
    // and (0, 0, 7) have the lengths 5, 13 and 7, while the rows do not, so exchanging the two
    // changes the scale.
    w(u8{4}, u8{1})(3.0f, 0.0f, 0.0f, 10.0f)(4.0f, 5.0f, 0.0f, 20.0f)(0.0f, 12.0f, 7.0f, 30.0f);
    w(u8{0}, u8{2})(1.0f, 0.0f, 0.0f, 40.0f)(0.0f, 2.0f, 0.0f, 50.0f)(0.0f, 0.0f, 3.0f, 60.0f);
    // Here the axes are also swapped: the column lengths are 4, 5 and 6, although the diagonal is
    // zero.
    w(0.0f, 0.0f, 6.0f, 70.0f)(4.0f, 0.0f, 0.0f, 80.0f)(0.0f, 5.0f, 0.0f, 90.0f)(u8{0xFF});

    w(u16{2});
    const auto submesh = [&w](int material, int slot, int partNumber, int count, int firstVertex,
                              int firstIndex) {
        // Material and slot share one number: material 6 in slot 1 is written as 0x0106. The high
        // byte of the part number is filled with 0xFF, so the reader must use the low byte alone.
        w(static_cast<u16>(material | slot << 8), static_cast<u16>(partNumber | 0xFF00), u16{3},
          static_cast<u16>(count));
        Unused(Unused(w, 2)(static_cast<u16>(firstVertex)), 14)(static_cast<u16>(firstIndex));
    };
    submesh(5, 0, 7, 3, 3, 0);
    submesh(6, 1, 0, 60, 0, 3);  // has more indices than the file
    w(-1.0f, -2.0f, -3.0f, 4.0f, 5.0f, 6.0f);
    w(u16{6});
    for (int i = 0; i < 6; ++i) w(static_cast<float>(i), 10.0f, static_cast<float>(i % 2));
    w(u16{6});
    for (int i = 0; i < 6; ++i) w(0.25f, 0.5f, static_cast<float>(i));
    // Fewer colours than the six vertices, so the mesh builder cannot count on one for each.
    w(u16{2}, 0x11223344, 0x55667788);
    w(u16{6});
    for (int i = 0; i < 6; ++i) w(static_cast<float>(i), 0.25f);
    w(u16{6}, u16{0}, u16{1}, u16{2}, u16{0}, u16{1}, u16{2});
    return w.Bytes;
}

TEST(KqModel, IsReadAndTurnedIntoMeshes) {
    Platform::MainThread::Claim();
    KqModel model = KqModel::Load(Car());
    std::string text = TextOf(model) + "\n";
    // Samples before the first key, between keys and after the last one.
    for (const float time : {-1.0f, 0.125f, 0.45f, 9.0f})
        text += fmt::format("door 0 after {} s: angles {}\n", time, TextOf(model.Parts[0].At(time)));
    text += "door 1, which has no keys: angles " + TextOf(model.Parts[1].At(1)) + "\n";
    text += "\nthe whole car: " + TextOf(*MeshBuild::FromModel(model));
    text += "\nwithout doors: " + TextOf(*MeshBuild::FromModel(model, false, -1));
    text += "\nonly door 0: " + TextOf(*MeshBuild::FromModel(model, true, 0));
    // Done last, because it changes the model that the texts above describe.
    model.Normals.clear();
    model.Submeshes.clear();
    text += "\nwithout normals and submeshes: " + TextOf(*MeshBuild::FromModel(model, true, 0));
    EXPECT_TRUE(Testing::IsAsRecorded("formats/CarModel.txt", text, 0.001));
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
    // The position of a bad tag is that of the tag itself. For a class it is 8, behind the tag,
    // the object number and the class number, which take 2 + 2 + 4 bytes.
    EXPECT_EQ(errorOf(StreamWriter()(u16{0x1234}).Bytes), "object tag 0x1234 at 0");
    EXPECT_EQ(errorOf(StreamWriter().Object("abc", 1).Bytes), "class 0x024a0126 at 8");
    EXPECT_EQ(errorOf(StreamWriter()(u16{0x47BB}, u16{1}).Bytes), "no model object");
    // A complete controller: 32 bytes, three flags that leave out position, rotation and scale,
    // and 24 bytes. It is read without complaint but is not a model.
    EXPECT_EQ(errorOf(StreamWriter().Object("PRSTontroller", 1).Zeros(32 + 3 + 24).Bytes), "no model object");
    EXPECT_EQ(errorOf(Car(5)), "key type 5");
    // Returns the error of a car in whose file one number has another value.
    const auto errorWith = [errorOf](auto number, auto other) {
        ByteBuffer car = Car();
        const ByteBuffer bytes = StreamWriter()(number).Bytes;
        // Overwrites the first place where the bytes occur. The number must therefore be in the
        // file, and the other value must have the same width, or neighbouring bytes change too.
        StoreLittle(&*std::ranges::search(car, bytes).begin(), other);
        return errorOf(car);
    };
    constexpr u32 controller = ObjectStream::ClassId("PRSTontroller");
    EXPECT_EQ(errorWith(controller, u32{0x24A0126}), "part controller 0x024a0126");
    EXPECT_EQ(errorWith(u16{0x27AA}, u16{0x1234}), "track tag 0x1234");
    // The type of the keys is 5, and their number 9. Together they occur only once in the file.
    EXPECT_EQ(errorWith(u64{5} | u64{9} << 32, u64{4} | u64{9} << 32), "key type 4 row 1");

    // All sub-meshes have the same triangles, so that their meshes would be much larger than the file.
    constexpr u16 submeshes = 1000, indices = 30'000;
    StreamWriter repeated;
    repeated.Object("ReCarData", 1)(u8{0}, u8{0xFF}, u8{0xFF}, submeshes);
    // A sub-mesh takes 28 bytes, with the number of indices at offset 6.
    for (int i = 0; i < submeshes; ++i) repeated.Zeros(6)(indices).Zeros(20);
    // The bounds take 24 bytes. Four empty lists follow, for positions, normals, colours and
    // texture coordinates, each with a count of 2 bytes.
    repeated.Zeros(24 + 4 * 2)(indices).Zeros(2 * indices);
    EXPECT_EQ(errorOf(repeated.Bytes), "more triangles than can be");

    const ByteBuffer car = Car();
    // Cuts the file at each possible length. Every byte is needed, so no shortened file may yield
    // a model or another kind of error.
    for (std::size_t length = 0; length < car.size(); ++length)
        EXPECT_THROW(KqModel::Load(std::span(car).first(length)), EndOfDataException) << length;
}

TEST(KqModel, ReadsTheNextObjectAfterAController) {
    StreamWriter w;
    AddController(w, Angles(1)).Append({Car()});
    ObjectStream in(w.Bytes);
    // False means that the object was read but is not a model. The stream must then stand exactly
    // at the next object, or the second call would find a wrong tag.
    EXPECT_FALSE(KqModel::ReadObject(in));
    EXPECT_TRUE(KqModel::ReadObject(in));
}

TEST(ObjectStream, KnowsTheSizesOfKeysAndLimitsNesting) {
    std::string sizes;
    for (int row = 0; row < 3; ++row)
        for (u32 type = 0; type < 8; ++type)
            sizes += ObjectStream::HasKeyType(row, type)
                         ? fmt::format("{} ", ObjectStream::KeySize(row, type))
                         : "- ";
    // The rows are single numbers, vectors and rotations. Type 1, for example, takes 8, 16 and 20
    // bytes.
    EXPECT_EQ(sizes,
              "16 8 20 8 - - 24 - "
              "40 16 28 16 - -1 - - "  // -1 means that there are keys for each axis
              "20 20 32 20 -1 - - - ");
    EXPECT_EQ(ObjectStream::ClassId("a€ถé"), ObjectStream::ClassId("a???"));

    ObjectStream stream({});
    // A deque adds elements without moving those already there, so the guards need not be movable.
    std::deque<ObjectStream::NestingGuard> guards;
    for (int i = 0; i < 256; ++i) guards.emplace_back(stream);
    // The 257th level is refused. The failed guard must not stay counted: otherwise removing one
    // guard would not make room for the next.
    EXPECT_THROW(guards.emplace_back(stream), InvalidDataException);
    guards.pop_back();
    EXPECT_NO_THROW(guards.emplace_back(stream));
}

// ---- City tiles

TEST(KqfTile, ReadsSurfacesAndTurnsThemIntoMeshes) {
    Platform::MainThread::Claim();
    StreamWriter w;
    w('K', 'Q', 'F', '1', 4);
    // A vertex takes 28 bytes: three floats for the position and two for each pair of texture
    // coordinates. Two indices are too few for a triangle.
    w.ShortText("ถนน").ShortText("")(u8{0}, 1).Zeros(28)(2, 0, 0);  // without a triangle, so it is skipped
    // Adds a surface with a triangle and an index too many. Its first texture coordinates end at `uv0`, the
    // second ones at `uv1`.
    const auto addSurface = [&w](const char* texture, const char* light, u8 alpha, float uv0, float uv1) {
        w.ShortText(texture).ShortText(light)(alpha, 3);
        for (int i = 0; i < 3; ++i) {
            const float part = 0.5f * static_cast<float>(i);
            w(static_cast<float>(i), 5.0f, static_cast<float>(i % 2))(part * uv0, 0.25f)(part * uv1, 0.75f);
        }
        // Four indices, of which the first three form the triangle. The fourth, 7, would point
        // past the three vertices if it were used.
        w(4, 0, 1, 2, 7);
    };
    // In the first two surfaces, the coordinates for the light map come before those for the texture.
    addSurface("wall", "light", 1, 1, 1.2f);
    addSurface("fence", "light", 1, 1, -0.2f);
    // Without a light map the first coordinates belong to the texture, here up to 3. In the two
    // surfaces above, the second set leaves the range from 0 to 1, once above and once below,
    // which marks it as the one for the texture.
    addSurface("road", "", 0, 3, 1);
    const auto tile = KqfTile::Load(w.Bytes);
    ASSERT_TRUE(tile);
    std::string text;
    for (const KqfTile::Group& group : tile->Groups) {
        text += fmt::format("texture {}, light map {}, alpha {}\n", group.Texture, group.Light, group.Alpha);
        text += ListOf("positions", group.Positions) + ListOf("uv", group.Uv) + ListOf("uv2", group.Uv2);
        text += fmt::format("  indices: {}\n", fmt::join(group.Indices, " "));
        text += TextOf(*MeshBuild::FromTileGroup(group)) + "\n";
    }
    EXPECT_TRUE(Testing::IsAsRecorded("formats/CityTile.txt", text, 0.001));

    // Data without the right start gives no tile, whereas a tile that breaks off throws.
    EXPECT_FALSE(KqfTile::Load(ByteBuffer(100)));
    EXPECT_FALSE(KqfTile::Load({}));
    EXPECT_THROW(KqfTile::Load(std::span(w.Bytes).first(w.Bytes.size() - 1)), EndOfDataException);
    const auto tileWith = [](int vertices) {
        return StreamWriter()('K', 'Q', 'F', '1', 1).ShortText("").ShortText("")(u8{0}, vertices);
    };
    // Exactly enough data: 50 vertices of 28 bytes and an index count of zero.
    EXPECT_NO_THROW(KqfTile::Load(tileWith(50).Zeros(50 * 28 + 4).Bytes));
    // The vertices would take about 60 gigabytes, more than 32 bits can express, so the size has
    // to be checked without overflow.
    EXPECT_THROW(KqfTile::Load(tileWith(0x7FFFFFFF).Bytes), EndOfDataException);
    EXPECT_THROW(KqfTile::Load(tileWith(-1).Bytes), InvalidDataException);
}

TEST(KqfTile, ComputesTheNamesAndIndicesOfTiles) {
    // Tiles are 512 wide and numbered from 1000 at the origin. Rounding goes down: -0.5 belongs to
    // tile 999, and 511.9 still to 1000.
    EXPECT_EQ(KqfTile::TileOf(-0.5f, 511.9f), std::pair(999, 1000));
    EXPECT_EQ(KqfTile::TileOf(512, 0), std::pair(1001, 1000));
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // Infinite values are limited to a million tiles on either side of 1000.
    EXPECT_EQ(KqfTile::TileOf(infinity, -infinity), std::pair(1'001'000, -999'000));
    EXPECT_EQ(KqfTile::Name("kr", 1000, 12345), "kr_1000_12345");
    // Numbers are padded to four digits, but longer ones are kept whole.
    EXPECT_EQ(KqfTile::Name("kr", 1003, 998), "kr_1003_0998");
}

struct ZvtTileTest : testing::Test {
    ZvtTileTest() { Platform::MainThread::Claim(); }

    // Writes a file whose groups have one triangle each, with indices of these sizes. Files of version 1 have
    // no index size.
    static StreamWriter Tile(char version, const std::vector<int>& indexSizes) {
        StreamWriter w;
        w('Z', 'V', 'T', version, static_cast<int>(indexSizes.size()));
        for (std::size_t group = 0; group < indexSizes.size(); ++group) {
            const auto n = static_cast<float>(group);
            w.ShortText("road" + std::to_string(group)).ShortText("light")(static_cast<u8>(group), 3, 3);
            if (version == '2') w(static_cast<u8>(indexSizes[group]));
            // The bounds depend on the group, so that those of a combined mesh must be made up
            // from several groups.
            w(3 - n, 1.0f, 2.0f, 4.0f, 5.0f, 6 + n);
            for (int i = 0; i < 3; ++i)
                w(static_cast<float>(i), n, 1.0f)(0.25f * static_cast<float>(i), 0.5f)(0.75f, 1 + n);
            for (int i = 0; i < 3; ++i) {
                // Each group starts its triangle at another corner: 0 1 2, then 1 2 0, then 2 0 1.
                const int corner = (i + static_cast<int>(group)) % 3;
                indexSizes[group] == 2 ? w(static_cast<u16>(corner)) : w(corner);
            }
        }
        return w;
    }
    std::optional<ZvtTile> Read(std::span<const u8> file) const {
        Files::Replace(_folder / "tile.zvt", file);
        return ZvtTile::Read(_folder / "tile.zvt");
    }

  private:
    Testing::TempFolder _folder;
};

TEST_F(ZvtTileTest, MakesMeshesOfOneOrSeveralSurfaces) {
    const auto tile = Read(Tile('2', {2, 4, 2}).Bytes);
    ASSERT_TRUE(tile);
    std::string text;
    for (const ZvtTile::Group& group : tile->Groups) {
        text += fmt::format("texture {}, light map {}, alpha {}, index size {}\n", group.Texture, group.Light,
                            group.Alpha, group.IndexSize);
        text += TextOf(*tile->MakeMesh(group)) + "\n";
    }
    ZvtTile::MeshAsset collider;
    // The function chooses the groups of the collider, here the first and the third.
    text +=
        TextOf(*tile->MakeTileMesh([](const auto& group) { return group.IndexSize == 2; }, collider)) + "\n";
    text += TextOf(*collider);
    EXPECT_TRUE(Testing::IsAsRecorded("formats/CityTileMeshes.txt", text, 0.001));
    EXPECT_EQ(collider->IndexBytes(), 2);
    // No group is chosen, so the collider left from the call above must be replaced by null.
    tile->MakeTileMesh([](const auto&) { return false; }, collider);
    EXPECT_FALSE(collider);
}

TEST_F(ZvtTileTest, UsesLongIndicesForManyVertices) {
    constexpr int half = 32768;
    StreamWriter w;
    w('Z', 'V', 'T', '2', 2);
    // Behind the header of each group come 24 bytes of bounds, the vertices and three short
    // indices.
    for (int i = 0; i < 2; ++i)
        w.ShortText("").ShortText("")(u8{0}, half, 3, u8{2}).Zeros(24 + 28 * half)(u16{0}, u16{1}, u16{2});
    ZvtTile::MeshAsset collider;
    const auto mesh = Read(w.Bytes)->MakeTileMesh([](const auto&) { return false; }, collider);
    // Each group fits short indices, but together they have 65536 vertices. The indices of the
    // second group are moved up by 32768, the number of vertices before it.
    EXPECT_EQ(mesh->IndexBytes(), 4);
    EXPECT_EQ(mesh->Triangles(1), (std::vector<u32>{half, half + 1, half + 2}));
}

TEST_F(ZvtTileTest, MakesMeshesOnlyUntilItsBufferIsReleased) {
    auto tile = Read(Tile('1', {4}).Bytes);
    ASSERT_TRUE(tile);
    EXPECT_EQ(tile->MakeMesh(tile->Groups[0])->Triangles(), (std::vector<u32>{0, 1, 2}));
    tile->Release();
    // The description of the group is still there after Release, but the vertices are read from
    // the buffer when a mesh is made.
    EXPECT_THROW(tile->MakeMesh(tile->Groups[0]), InvalidOperationException);
}

TEST_F(ZvtTileTest, NamesTheGroupThatIsDamaged) {
    const auto errorOf = [this](std::span<const u8> file) -> std::string {
        try {
            // An empty result means that the file is not a tile of a known version. Damage behind
            // a valid header is thrown instead.
            return Read(file) ? "" : "no tile";
        } catch (const InvalidDataException& error) {
            const std::string_view text = error.what();
            return std::string(text.substr(text.find(": ") + 2));  // without the path
        }
    };
    const ByteBuffer file = Tile('2', {2, 4}).Bytes;
    EXPECT_EQ(errorOf(file), "");
    EXPECT_EQ(errorOf(std::span(file).first(file.size() - 1)), "group 1 past the end");
    EXPECT_EQ(errorOf(Tile('2', {2, 3}).Bytes), "group 1 index size 3");
    EXPECT_EQ(errorOf(Tile('3', {2}).Bytes), "no tile");
    // The header takes 8 bytes, so 7 do not count as a damaged tile but as none.
    EXPECT_EQ(errorOf(std::span(file).first(7)), "no tile");
}

}  // namespace
}  // namespace Velmora::World
