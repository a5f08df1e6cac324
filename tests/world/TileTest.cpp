// Builds small tiles of a city with everything that a tile can have, and compares their objects, and the
// triangles that cars can collide with, with recorded ones.
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cctype>
#include <chrono>
#include <cmath>
#include <thread>

#include "base/Numbers.h"
#include "formats/Mats.h"
#include "platform/Frame.h"
#include "platform/assets/Bitmap.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/Drawing.h"
#include "platform/drawing/MeshRenderer.h"
#include "standins/files/SceneWriter.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/RunUntil.h"
#include "tests/support/SceneText.h"
#include "tests/world/WorldTest.h"
#include "world/city/Breakables.h"
#include "world/city/CityStreamer.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace Testing;

// ---- The files of the tiles. The first tile has its surfaces in the older format, the second one in the
// newer format.

struct Surface {
    std::string_view Texture, LightMap;
    bool IsCutOut = false;
    bool IsLine = false;  // has no area
};

// Each surface is a triangle. The next one is 10 m farther north.
ByteBuffer Kqf(const std::vector<Surface>& surfaces) {
    StreamWriter w;
    w('K', 'Q', 'F', '1', static_cast<int>(surfaces.size()));
    float north = 0;
    for (const Surface& surface : surfaces) {
        w.ShortText(surface.Texture).ShortText(surface.LightMap)(surface.IsCutOut, 3);
        w(0.0f, north, 5.0f, 0.0f, 0.0f, 0.125f, 0.25f);
        w(8.0f, north, 5.0f, 4.0f, 0.0f, 0.375f, 0.25f);
        if (surface.IsLine)
            w(4.0f, north, 5.0f, 2.0f, 0.0f, 0.25f, 0.25f);
        else
            w(0.0f, north + 4, 6.0f, 0.0f, 2.0f, 0.125f, 0.75f);
        w(3, 0, 1, 2);
        north += 10;
    }
    return w.Bytes;
}

// The same triangles as they are in meshes. Indices have 2 bytes for cut-out surfaces, and 4 bytes for all
// others.
ByteBuffer Zvt(const std::vector<Surface>& surfaces) {
    StreamWriter w;
    w('Z', 'V', 'T', '2', static_cast<int>(surfaces.size()));
    float north = 0;
    for (const Surface& surface : surfaces) {
        w.ShortText(surface.Texture).ShortText(surface.LightMap)(surface.IsCutOut, 3, 3);
        w(static_cast<std::uint8_t>(surface.IsCutOut ? 2 : 4), 512.0f, 5.0f, north, 520.0f, 6.0f, north + 4);
        w(512.0f, 5.0f, north, 0.0f, 1.0f, 0.125f, 0.75f);
        w(520.0f, 5.0f, north, 4.0f, 1.0f, 0.375f, 0.75f);
        w(512.0f, 6.0f, north + 4, 0.0f, -1.0f, 0.125f, 0.25f);
        for (const int corner : {0, 2, 1})
            if (surface.IsCutOut)
                w(static_cast<std::uint16_t>(corner));
            else
                w(corner);
        north += 10;
    }
    return w.Bytes;
}

// A library with one prop: a post with a lamp that can break off. The lamp is turned about the vertical axis.
ByteBuffer PropLibrary() {
    StreamWriter hull;
    hull.Inline(9).Append(AreaText("XRefCol", {}, 4)).Append(AreaText("dimension", {{"mass", "12"}}, 0));
    hull.Append(AreaText("bounce", {{"use", "false"}, {"factor", "0.25"}}, 0));
    hull.Append(AreaText("friction", {{"use", "true"}, {"friction", "0.75"}}, 0));
    hull.Append(AreaText("mesh", {}, 6));
    for (const char* corner : {"0 0 0", "1 0 0", "0 2 0", "0 0 3"})
        hull.Append(AreaText("vertex", {{"pos", corner}}, 0));
    hull.Append(AreaText("face", {{"v0", "0"}, {"v1", "1"}, {"v2", "2"}}, 0));
    hull.Append(AreaText("face", {{"v0", "0"}, {"v1", "2"}, {"v2", "3"}}, 0));
    // The first two triangles are the post, the others the lamp.
    const std::vector<Vec3> corners{{0, 0, 0}, {1, 0, 0}, {0, 0, 4}, {0, 0, 4},
                                    {2, 0, 4}, {0, 0, 5}, {2, 0, 5}};
    const std::vector<Vec2> uv{{0, 0}, {0.5f, 0}, {0, 0.25f}, {0, 0.25f}, {1, 0.25f}, {0, 0.5f}, {1, 0.5f}};
    const StreamWriter lamp =
        XrefPiece(6, 12, hull, {0.6f, -0.8f, 0, 0.25f, 0.8f, 0.6f, 0, 0.5f, 0, 0, 1, 4});
    const StreamWriter body = Triangles(corners, uv, {0, 1, 2, 1, 4, 2, 3, 4, 5, 4, 6, 5}).Append(lamp);
    const SceneNode part{.Name = "part",
                         .Class = "ReXRefObj",
                         .Properties = {TextureProperty("Metal")},
                         .Body = body,
                         .Pos = {0.25f, 0.5f, 1},
                         .Scale = {1.5f, 0.75f, 2}};
    return StreamWriter()(1u).Append(SceneNode{.Name = "Post", .Children = {part}}.Written()).Bytes;
}

// Each road end has a kind, and a level: players of this level or above do not see those of kind 0.
ByteBuffer RoadEndsFile(const std::vector<std::pair<int, int>>& kindsAndLevels) {
    StreamWriter w;
    w(static_cast<int>(kindsAndLevels.size()));
    for (const auto& [kind, level] : kindsAndLevels)
        w(static_cast<std::uint8_t>(kind), static_cast<std::uint16_t>(level), 50.0f, 60.0f, 5.0f, 58.0f,
          66.0f, 6.0f);
    return w.Bytes;
}

ByteBuffer TreeModel() {
    StreamWriter w;
    w.Zeros(8)(6u);
    for (const float y : {0.0f, 1.0f}) {
        w(0.0f, y, 0.0f, 0x00102030u, 0.0f, 0.25f);
        w(1.0f, y, 0.0f, 0x00405060u, 0.5f, 0.25f);
        w(0.0f, y, 4.0f, 0x00708090u, 0.0f, 0.75f);
    }
    w(1u, 1.0f, 2.0f, 3.0f, 0.5f, 1.5f);
    for (const float corner : {0.0f, 0.125f, 0.25f, 0.375f}) w(corner, corner + 0.5f);
    return w(0xFFA0B0C0u).Bytes;
}

// ---- Descriptions

template <class... A> std::string Numbers(const A&... numbers) {
    return (... + (" " + ShortFixed(static_cast<double>(numbers), 3)));
}
std::string Text(const Vec3& v) { return Numbers(v.X, v.Y, v.Z); }

std::string Text(const Breakables::Piece& piece) {
    std::string text = fmt::format("\n{} can break off at{} (in the engine{}), with the axes{} and{} and{}\n",
                                   piece.Name, Text(piece.Origin), Text(piece.EngineAt), Text(piece.AxisX),
                                   Text(piece.AxisY), Text(piece.AxisZ));
    text += fmt::format("  mass {}, bounce {}{}, friction {}{}\n", piece.Mass, piece.Bounce,
                        piece.BounceUse ? "" : " (not used)", piece.Friction,
                        piece.FrictionUse ? "" : " (not used)");
    return text +
           fmt::format("  hull {}, triangles {}, prop at {}\n", piece.Hull, piece.Tris, piece.Placement);
}

std::string Text(FieldTriangles& field) {
    std::string text = "\ncars collide with\n";
    for (int id = 0; id < field.TriangleCount(); ++id) {
        const Exact::FieldTriangle triangle = field.Grid.Triangle(id);
        text += triangle.Ground ? "  ground" : "  wall";
        for (const auto& corner : {triangle.A, triangle.B, triangle.C})
            text += Numbers(corner.X, corner.Y, corner.Z) + ",";
        text += "\n";
    }
    return text;
}

// Replaces numbers with a decimal point, which are durations, by "?".
std::string WithoutTimes(std::string_view line) {
    std::string text;
    const auto isDigit = [&line](std::size_t i) {
        return i < line.size() && std::isdigit(static_cast<unsigned char>(line[i]));
    };
    for (std::size_t i = 0; i < line.size();) {
        std::size_t end = i;
        while (isDigit(end)) ++end;
        if (end > i && end < line.size() && line[end] == '.' && isDigit(end + 1)) {
            for (++end; isDigit(end);) ++end;
            text += '?';
        } else {
            end = std::max(end, i + 1);
            text += line.substr(i, end - i);
        }
        i = end;
    }
    return text;
}

// Describes how textures are sampled.
std::string SamplingOf(const Asset<Texture>& texture) {
    constexpr const char* filters[] = {"no filter", "bilinear", "trilinear"};
    return fmt::format("{} is {}, with an anisotropy of {}\n", texture->Name,
                       filters[static_cast<int>(texture->Filter)], texture->Anisotropy);
}

// ---- The tests

// A renderer that needs more time to copy a texture than the city may use in a frame. So each tile is built
// in several frames, as on real phones.
struct SlowDrawing final : Drawing {
    using Drawing::Prepare;
    void Prepare(const Ref<Texture>&) override { std::this_thread::sleep_for(std::chrono::milliseconds(10)); }
};

class TileTest : public WorldTest {
  protected:
    // Each image has a colour of its own.
    void WritePng(const std::string& name) {
        _shade += 10;
        Write(name + ".png", EncodePng({1, 1, {{_shade, 20, 30, 255}}}));
    }

    // Writes three tiles: one in the older format, with everything that a tile can have, one in the newer
    // format, and one that has only walls and the end of a road.
    void WriteTiles() {
        const std::vector<Surface> surfaces{{"road", "shade"},
                                            {"lane", "shade"},
                                            {"sign", "shade"},
                                            {"fence@", "shade"},
                                            {"leaves", "", true}};
        std::vector<Surface> olderSurfaces = surfaces;
        olderSurfaces.push_back({"edge", "", false, true});
        for (const Surface& surface : surfaces)
            Write("field/tex/" + std::string(surface.Texture) + ".kqt", KqtTexture());
        WritePng("field/tex/shade");
        Write("field/sg/signs.txt", "sg_1000_1000\tsign\tshade\nsg_1001_1000\tsign\tshade\n");

        const std::string first = "field/sg/sg_1000_1000";
        Write(first + ".kqf", Kqf(olderSurfaces));
        StreamWriter walls;  // one for everybody, and one for players below level 20
        walls(2, 1.0f, 2.0f, 3.0f, 4.0f, std::uint16_t{0xFFFF}, 5.0f, 6.0f, 7.0f, 8.0f, std::uint16_t{20});
        Write(first + ".walls", walls.Bytes);
        Write("tree/tree.xml", "<tree name='elm'/><tree name='OAK'/>");
        Write("tree/oak.0m", TreeModel());
        Write(first + ".trees", StreamWriter()(1u, 10.0f, 20.0f, 5.0f, 2.0f, 1u, 0u).Bytes);
        Write("xref/maps.txt", "sg sea\n");
        Write("sea/q9x_xref.0m", PropLibrary());
        StreamWriter props;
        props(1u).ShortText("POST");
        // Turned about two axes, at (30, 40, 5), and larger than in the library.
        for (const float number : {0.6f, -0.8f, 0.0f, 0.48f, 0.36f, -0.8f, 0.64f, 0.48f, 0.6f, 30.0f, 40.0f,
                                   5.0f, 2.0f, 3.0f, 4.0f})
            props(number);
        Write(first + ".props", props.Bytes);
        // Two road ends for everybody, and one each for players below the levels 99 and 100.
        Write(first + ".roadends", RoadEndsFile({{1, 0}, {2, 0}, {0, 99}, {0, 100}}));

        const std::string second = "field/sg/sg_1001_1000";
        Write(second + ".zvt", Zvt(surfaces));
        StreamWriter ground;
        ground('C', '0', '0', '1', 3, 512.0f, 0.0f, 5.0f, 520.0f, 0.0f, 5.0f, 512.0f, 4.0f, 6.0f, 1, 0, 1, 2);
        Write(second + ".col", ground.Bytes);

        Write("field/sg/sg_1002_1000.walls", StreamWriter()(0).Bytes);
        Write("field/sg/sg_1002_1000.roadends", RoadEndsFile({{3, 0}, {4, 0}}));
        WritePng("effect/roadend_finishline");
        WritePng("effect/roadend_corner");
    }

  private:
    std::uint8_t _shade = 0;
};

// Needs a fresh process, because the app reads the lists of areas, signboards and trees only once.
TEST_F(TileTest, HasEverythingThatItsFilesContain) {
    InFreshProcess([this] {
        WriteTiles();
        // These functions read the images, so that the main thread need not.
        const std::vector<std::string> images{"sea/metal",           "tree/treetex",
                                              "effect/roadend_dead", "effect/roadend_dead_glow",
                                              "effect/roadend_dir",  "effect/roadend_level"};
        for (const std::string& image : images) WritePng(image);
        Trees::Prepare("sg", "sg_1000_1000");
        Props::Prepare("sg", "sg_1000_1000");
        RoadEnds::Prepare("sg", "sg_1000_1000");
        for (const std::string& image : images) Files::Delete(_folder / (image + ".png"));

        Camera::SetMain(SceneObject::Create("camera")->Add<Camera>());
        Drawing::Set(std::make_unique<SlowDrawing>());
        const auto city = SceneObject::Create("city")->Add<CityStreamer>();
        city->BuildBudgetMs = 5;
        FieldTriangles field;
        city->TileParsed().Add(
            [&](const std::string& name, const KqfTile* tile) { field.Prepare(name, tile); });
        city->Area = "sg";
        city->Radius = 0;
        city->Target = SceneObject::Create("car");
        const auto load = [&](int tile) {
            city->Target->SetPosition({static_cast<float>(512 * tile), 0, 0});
            Frame::Run(0.02);
            EXPECT_TRUE(RunUntil([&] { return !city->Loading(); }, 0.02));
            // The road ends shine with a period of 1 s, and their textures move with a period of 10 s.
            Frame::Run(10 + 3.25 - std::fmod(Time::Now(), 10));
            std::string text;
            for (const std::string& line : _log.Take()) text += WithoutTimes(line) + "\n";
            constexpr int mostVertices = 10;
            return text + "\n" + Describe(city->Object(), mostVertices);
        };
        const auto materialOf = [&](const char* name) {
            return city->Object()->Child(std::size_t{0})->Child(name)->Get<MeshRenderer>()->MainMaterial();
        };

        std::string text = load(0) + "\n";
        for (const char* texture : {"_MainTex", "_LightMap"})
            text += SamplingOf(materialOf("road")->Get(texture).Texture);
        const Vec2 offset = materialOf("roadend roadend_dead glow")->MainOffset;
        text += fmt::format("the glow of the road end is moved by{}\n", Numbers(offset.X, offset.Y));
        for (const Breakables::Piece& piece : Breakables::All()) text += Text(piece);
        EXPECT_TRUE(IsAsRecorded("world/OlderTile.txt", text, SceneTolerance));
        text = load(1) + "\n";
        text += SamplingOf(materialOf("joined road")->Get("_MainArr").Texture) + Text(field);
        EXPECT_TRUE(IsAsRecorded("world/NewerTile.txt", text, SceneTolerance));
        text = load(2) + "\n";
        text += load(3);
        EXPECT_TRUE(IsAsRecorded("world/TileWithoutSurfaces.txt", text, SceneTolerance));

        // A game logic can also add trees, road ends and props to an object of its own.
        const auto garden = SceneObject::Create("garden");
        Trees::AddTo(garden, "sg", "sg_1000_1000");
        RoadEnds::AddTo(garden, "sg", "sg_1000_1000");
        Props::AddTo(garden, "sg", "sg_1000_1000");
        for (const char* name : {"trees", "roadend roadend_dir base", "props metal"})
            EXPECT_TRUE(garden->Child(name)) << name;
    });
}

TEST(TriangleList, CountsSlopesOfLessThan60DegreesAsGround) {
    TriangleList list;
    for (const float degrees : {0.0f, 59.0f, 61.0f, 90.0f, 180.0f})
        list.Add({0, 0, 0}, {1, 0, 0}, {0, std::cos(Radians(degrees)), std::sin(Radians(degrees))});
    EXPECT_EQ(list.Ground, (std::vector<bool>{true, true, false, false, false}));
}

TEST(Breakables, SkipsPartsWithoutTriangles) {
    MainThread::Claim();
    const auto root = SceneObject::Create("tile");
    EffectScene::Node node;
    node.Verts = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
    node.Idx = {0, 1, 2, 0, 1, 3, -1, 1, 2};  // the last two triangles name vertices that do not exist
    for (const auto& [first, end] : {std::pair(3, 9), {9, 12}, {1, 3}}) {
        EffectScene::XrefPart part;
        part.First = first;
        part.End = end;
        Breakables::Add(root, "post", node, part, {}, Mats::Field());
    }
    EXPECT_EQ(root->ChildCount(), 0u);
    Destroy(root);
}

// Two surfaces with 40,000 vertices each, whose indices have 16 bits. Their textures have two mip levels.
TEST(ArrayBatch, MergesLargeSurfacesAndAllMipLevels) {
    MainThread::Claim();
    std::vector<const std::uint8_t*> files;  // where they are in memory
    const auto textureFile = [&files](const std::string& name) {
        StreamWriter file;
        file('K', 'Q', 'T', '1', std::uint16_t{8}, std::uint16_t{8}, 48, std::uint8_t{2});
        for (int block = 0; block < 5; ++block)
            file.Bytes.insert(file.Bytes.end(), 16, static_cast<std::uint8_t>(name[0] + block));
        files.push_back(file.Bytes.data());
        return std::optional(std::move(file.Bytes));
    };
    constexpr int vertices = 40'000;
    ZvtTile tile;
    for (const char* texture : {"a", "k"})
        tile.Groups.push_back({.Texture = texture,
                               .Vertices = vertices,
                               .Indices = 3,
                               .IndexAt = ZvtTile::VertexSize * vertices,
                               .IndexSize = 2});
    StreamWriter data;
    data.Zeros(ZvtTile::VertexSize * vertices)(std::uint16_t{0}, std::uint16_t{1}, std::uint16_t{39'999});
    tile.Data = data.Bytes;
    auto plan = ArrayBatch::Make(tile, textureFile, {});
    ASSERT_EQ(plan.Groups.size(), 1u);
    for (const std::size_t layer : {0, 1})  // a phone has no memory for copies of them
        EXPECT_EQ(plan.Groups[0].Slices[layer]->data(), files[layer]);
    EXPECT_EQ(ArrayBatch::MakeMesh(plan.Groups[0])->Triangles(),
              (std::vector<std::uint32_t>{0, 1, 39'999, 40'000, 40'001, 79'999}));
    const auto array = ArrayBatch::MakeArray(plan.Groups[0]);
    EXPECT_EQ(array->Level(0, 0).data(), files[0] + 13) << "Copying them takes longer than a frame.";
    for (const auto& [layer, level, byte] :
         {std::tuple(0, 0, 'a'), {0, 1, 'a' + 4}, {1, 0, 'k'}, {1, 1, 'k' + 4}})
        EXPECT_EQ(array->Level(layer, level)[0], byte) << layer << ' ' << level;
}

TEST(ArrayBatch, DoesNotMergeADamagedSurfaceWithOthers) {
    MainThread::Claim();
    struct Triangles {
        std::vector<std::uint16_t> Indices;
        float Size = 1;
    };
    const Triangles whole{{0, 1, 2}};
    // The second triangle has a vertex that does not exist, or is incomplete, or the box is damaged.
    for (const Triangles& damaged : {Triangles{{0, 1, 2, 0, 1, 3}}, {{0, 1, 2, 0}}, {{0, 1, 2}, NAN}}) {
        ZvtTile tile;
        StreamWriter data;
        for (const Triangles& surface : {damaged, whole, whole}) {
            tile.Groups.push_back({.Texture = "road",
                                   .Vertices = 3,
                                   .Indices = static_cast<int>(surface.Indices.size()),
                                   .VertexAt = data.Bytes.size(),
                                   .IndexAt = data.Bytes.size() + 3 * ZvtTile::VertexSize,
                                   .IndexSize = 2,
                                   .Bounds = {{}, Vec3::One() * surface.Size}});
            data.Zeros(3 * ZvtTile::VertexSize);
            for (const std::uint16_t index : surface.Indices) data(index);
        }
        tile.Data = data.Bytes;
        auto plan = ArrayBatch::Make(tile, [](const auto&) { return std::optional(KqtTexture()); }, {});
        ASSERT_EQ(plan.Groups.size(), 1u);
        const auto merged = ArrayBatch::MakeMesh(plan.Groups[0]);
        EXPECT_EQ(merged->Triangles(), (std::vector<std::uint32_t>{0, 1, 2, 3, 4, 5}));
        EXPECT_EQ(merged->Box.Half, Vec3::One());
        EXPECT_EQ(tile.MakeMesh(tile.Groups[0])->Triangles(), (std::vector<std::uint32_t>{0, 1, 2}));
    }
}

TEST(ArrayBatch, StartsAnotherArrayAfter256Textures) {
    constexpr int textures = 300, surfacesWithEach = 2;
    ZvtTile tile;
    for (int i = 0; i < textures * surfacesWithEach; ++i)
        tile.Groups.push_back({.Texture = std::to_string(i % textures), .Vertices = 1});
    tile.Data.resize(ZvtTile::VertexSize);
    const auto plan = ArrayBatch::Make(tile, [](const auto&) { return std::optional(KqtTexture()); }, {});
    ASSERT_EQ(plan.Groups.size(), 2u);
    for (const auto& [merged, layers] : {std::pair(0, 256), {1, textures - 256}}) {
        EXPECT_EQ(std::ssize(plan.Groups[merged].Names), layers);
        EXPECT_EQ(plan.Groups[merged].VertexCount, layers * surfacesWithEach);
    }
}

}  // namespace
}  // namespace Velmora::World
