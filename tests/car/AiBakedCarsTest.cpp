// Tests of baked traffic cars, with small files that are written here.
#include "car/traffic/AiBakedCars.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <thread>

#include "base/Compression.h"
#include "car/traffic/AibFile.h"
#include "platform/assets/Texture.h"
#include "platform/device/Device.h"
#include "platform/drawing/MeshRenderer.h"
#include "standins/files/StreamWriter.h"
#include "standins/phone/DiskFaults.h"
#include "tests/car/CarData.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/SceneText.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::StreamWriter;
using u8 = std::uint8_t;

using AiBakedCarsTest = Testing::CarTest;

// Writes triangles behind each other, with a vertex for each corner. `T` is the type of the indices.
template <class T> void AddMesh(StreamWriter& data, int triangles, float height) {
    for (int i = 0; i < 3 * triangles; ++i) {
        // Vertex i has x = i and z = 2 * i, which gives the bounds in the header: the 6 vertices
        // of the far body reach from 0 to 5 in x and from 0 to 10 in z.
        const auto x = static_cast<float>(i);
        data(x, height, 2 * x)(0.0f, 1.0f, 0.5f)(u8{255}, u8{102}, u8{0}, u8{51})(0.25f, 0.125f * x);
    }
    // The indices directly follow the vertices of their own mesh. Their width must agree with the
    // flag that File writes for that mesh.
    for (int i = 0; i < 3 * triangles; ++i) data(static_cast<T>(i));
}

// Returns the bytes of an ".aib" file. Its near windows have indices, but no vertices.
ByteBuffer File(int atlasEdge = 2, int wheels = 2, int atlasLevels = 2, int partLayers = 2) {
    StreamWriter data;
    AddMesh<std::uint16_t>(data, 1, 5);  // the near body
    data.Zeros(12);                      // the near windows
    AddMesh<std::uint32_t>(data, 2, 6);  // the far body
    AddMesh<std::uint16_t>(data, 3, 7);  // the far windows
    // The pixels come in the order of the header: 4 and 1 for the two levels of the atlas, then
    // two layers of 3 x 1, so 11 in all. The arguments of File change the header alone, so other
    // values make it disagree with this data.
    for (int i = 0; i < 2 * 2 + 1 + 3 * 2; ++i) data(u8{10}, u8{20}, u8{30}, static_cast<u8>(i));  // textures

    StreamWriter w;
    w('A', 'I', 'B', '1')(-1, -1, -1)(0.25f, wheels);
    for (int i = 0; i < wheels; ++i) w(1.0f, 2.0f, static_cast<float>(i), 0.5f + static_cast<float>(i));
    w(u8{1});
    // Each mesh has its number of vertices, its number of indices, a flag that is 1 for indices of
    // 16 bits, and six floats for its bounds.
    w(3, 3, u8{1})(0.0f, 5.0f, 0.0f, 2.0f, 5.5f, 4.0f);
    w(0, 6, u8{1}).Zeros(24);
    w(6, 6, u8{0})(0.0f, 6.0f, 0.0f, 5.0f, 6.5f, 10.0f);
    w(9, 9, u8{1})(0.0f, 7.0f, 0.0f, 8.0f, 7.5f, 16.0f);
    w(atlasEdge, atlasEdge, 1, atlasLevels)(3, 1, partLayers, 1);
    // This is the size before compression, not the number of bytes that follow.
    w(static_cast<int>(data.Bytes.size()));
    const ByteBuffer packed = Gzip(data.Bytes);  // The file contains it without its header and trailer.
    // The header that is cut off has 10 bytes, and the trailer with the checksum and the length
    // has 8. A raw deflate stream remains.
    w.Bytes.insert(w.Bytes.end(), packed.begin() + 10, packed.end() - 8);
    return w.Bytes;
}

std::string DescriptionOf(const AiBakedCars::Row& row, const AiBakedCars::Model& model) {
    std::string text = fmt::format("lift {}, far {}", model.Lift, model.HasFar);
    for (const Colour& c : {row.P1, row.P2, row.P3})
        text += fmt::format(", paint {} {} {} {}", c.R, c.G, c.B, c.A);
    text += fmt::format(", gloss {}\n", row.Gloss);
    for (std::size_t i = 0; i < model.Pivots.size(); ++i) {
        const Vec3& pivot = model.Pivots[i];
        text += fmt::format("wheel at {} {} {}, bottom {}\n", pivot.X, pivot.Y, pivot.Z, model.Bottoms.at(i));
    }
    for (const char* name : {"_AtlasArr", "_PartArr"}) {
        const auto array = model.Body->Get(name).Texture;
        text += fmt::format("{}: filter {}, anisotropy {}", name, static_cast<int>(array->Filter),
                            array->Anisotropy);
        for (int layer = 0; layer < array->GetShape().Layers; ++layer)
            for (int level = 0; level < array->GetShape().Levels; ++level)
                text += fmt::format("; layer {}, level {}: {}", layer, level,
                                    fmt::join(array->Level(layer, level), " "));
        text += '\n';
    }
    // Describe works on scene objects, so the four meshes are put into a car that exists just for
    // this text.
    const auto car = SceneObject::Create("baked car");
    // The first entry spells out its type, so that the entries in plain braces can become the same
    // kind of tuple.
    for (const auto& [name, mesh, material] : {std::tuple("near body", model.NearBody, model.Body),
                                               {"near windows", model.NearGlass, model.Glass},
                                               {"far body", model.FarBody, model.Body},
                                               {"far windows", model.FarGlass, model.Glass}})
        SceneObject::Create(name, car)->Add<MeshRenderer>(mesh, material);
    text += "\n" + Testing::Describe(car, 10);
    Destroy(car);
    return text;
}

std::string_view TextOf(const ByteBuffer& bytes) {
    // The view does not own the bytes. Passing a temporary, as in TextOf(File()), works because it
    // lives until the end of the whole call.
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

TEST_F(AiBakedCarsTest, MakesOneModelForAllCarsWithTheSameFile) {
    // Six rows count as baked: 70, 71, 72, 74, 75 and 76. Row 69 has a paint of three numbers, "x"
    // is not a number, and row 73 has too few columns. Reading the list does not check the model
    // files, so rows with a damaged or missing one count as well.
    Put("ai/baked/index.txt",
        "# id\n"
        "69\ta\t0,0,0\tb\tc\td\te\tf\tvan\n"
        "70\ta\t200,255,0,51\t50,0,255,0\t100,51,0,255\tb\tc\td\tvan\r\n"
        "71\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tvan\n"
        "72\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\thuge\n"
        "x\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tvan\n"
        "75\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tlevels\n"
        "76\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tplain\n"
        "73\tshort\n"
        "74\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tmissing\n");
    Put("ai/baked/van.aib", TextOf(File()));
    Put("ai/baked/huge.aib", TextOf(File(16384)));  // claims a large atlas, but has only a few pixels
    Put("ai/baked/levels.aib", TextOf(File(2, 2, 3)));
    Put("ai/baked/plain.aib", TextOf(File(2, 2, 2, 0)));  // has no images of parts
    // Ready is asked again until it agrees, because Make throws for a row that was not asked about
    // before.
    const auto make = [](const AiBakedCars::Row* row) {
        while (!AiBakedCars::Ready(*row)) std::this_thread::yield();
        return AiBakedCars::Make(*row);
    };
    const auto* row = AiBakedCars::RowOf(70);
    ASSERT_TRUE(row);
    EXPECT_EQ(Logged.Count("not a paint: \"0,0,0\""), 1);
    EXPECT_EQ(Logged.Count("ai cars: 6 ids baked"), 1);
    EXPECT_FALSE(AiBakedCars::RowOf(69));
    EXPECT_FALSE(AiBakedCars::RowOf(0));
    EXPECT_THROW(AiBakedCars::Make(*row), ArgumentException);  // before any call of Ready
    EXPECT_FALSE(AiBakedCars::RowOf(73));
    Demo::DiskFaults::FailReads(1 << 30);
    EXPECT_FALSE(make(row));
    EXPECT_FALSE(AiBakedCars::Make(*row));  // even without another call of Ready
    Demo::DiskFaults::FailReads(0);
    // A failed read is not a final answer: Built stays false, and the next round of Ready and Make
    // loads the file. A file that does not exist is final, as row 74 shows at the end.
    EXPECT_FALSE(AiBakedCars::Built(*row));
    const auto van = make(row);
    ASSERT_TRUE(van) << Logged.Last();
    EXPECT_TRUE(
        Testing::IsAsRecorded("car/BakedCar.txt", DescriptionOf(*row, *van), Testing::SceneTolerance));
    const auto atlas = van->Body->Get("_AtlasArr").Texture;
    EXPECT_EQ(van->Glass->Get("_AtlasArr").Texture, atlas);
    EXPECT_TRUE(van->Body->IsInstanced);

    // The phone takes away the graphics memory.
    const std::string before = DescriptionOf(*row, *van);
    // These two calls stand for the moment when the renderer has its copy and main memory is given
    // up. Restore then has to bring back the same content, which the equal descriptions prove.
    atlas->OnPixelsCopied();
    van->FarBody->OnDataCopied();
    EXPECT_TRUE(van->FarBody->Positions().empty());
    atlas->Restore();
    van->FarBody->Restore();
    EXPECT_EQ(DescriptionOf(*row, *van), before);

    // Row 71 names the same file as row 70, so its model exists before anyone asks for it. The
    // paints belong to the row and not to the model, which is why both can share one.
    EXPECT_TRUE(AiBakedCars::Built(*AiBakedCars::RowOf(71)));
    EXPECT_TRUE(AiBakedCars::Ready(*AiBakedCars::RowOf(71)));
    EXPECT_EQ(make(AiBakedCars::RowOf(71)), van);
    EXPECT_FALSE(make(AiBakedCars::RowOf(72)));
    EXPECT_EQ(Logged.Last(), "ai cars: huge: 1 pictures of 16384 x 16384");
    // A picture of 2 x 2 can be halved once, to 1 x 1, so it has two levels at most and a third is
    // refused.
    EXPECT_FALSE(make(AiBakedCars::RowOf(75)));
    EXPECT_EQ(Logged.Last(), "ai cars: levels: 3 levels for 2 x 2");
    // With no layers of parts, the material still gets a texture, but an empty one with the
    // default shape.
    const auto noParts = make(AiBakedCars::RowOf(76))->Body->Get("_PartArr").Texture;
    EXPECT_EQ(noParts->GetShape(), Texture::Shape());
    EXPECT_EQ(noParts->Filter, FilterMode::Point);
    EXPECT_FALSE(make(AiBakedCars::RowOf(74)));
    EXPECT_TRUE(AiBakedCars::Built(*AiBakedCars::RowOf(74)));

    const auto shadow = AiBakedCars::ShadowMaterial(Texture2D::White());
    // There is one shadow material for all callers. The texture of the first call stays, and the
    // second one is ignored.
    EXPECT_EQ(AiBakedCars::ShadowMaterial(Texture2D::Black()), shadow);
    EXPECT_EQ(shadow->MainTexture(), Asset<Texture>(Texture2D::White()));
    EXPECT_EQ(shadow->Order, 2460);
}

TEST_F(AiBakedCarsTest, HasNoBakedCarsIfTheDeviceCannotDrawThem) {
    // Device::HasInstancing is shared by the whole process, and the list was read by the test
    // above. A process of its own keeps the two tests apart.
    Testing::InFreshProcess([this] {
        Put("ai/baked/index.txt", "70\ta\t0,0,0,0\t0,0,0,0\t0,0,0,0\tb\tc\td\tvan\n");
        Device::HasInstancing = false;
        EXPECT_FALSE(AiBakedCars::RowOf(70));
        EXPECT_EQ(Logged.Last(), "ai cars: built at run time");
    });
}

TEST_F(AiBakedCarsTest, RejectsDamagedFiles) {
    // The return type is stated so that the message becomes a string of its own, which outlives
    // the caught exception.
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
    EXPECT_EQ(errorOf(File(2, 4)), "");
    EXPECT_EQ(errorOf(File(2, 5)), "a car with 5 wheels");
    file[3] = '2';
    EXPECT_EQ(errorOf(file), "not an AIB1 file");
    file[3] = '1';
    // The 189 bytes are 24 up to the number of wheels, 2 * 16 for the wheels, 1 for the flag and 4
    // * 33 for the meshes. The shapes of the two textures add 8 * 4. A file with another number of
    // wheels has its data size elsewhere.
    constexpr std::size_t dataSizeOffset = 189 + 32;
    StoreLittle(&file[dataSizeOffset], 0x7FFFFFFF);  // more than the compressed data can contain
    EXPECT_EQ(errorOf(file), "short file");
}

}  // namespace
}  // namespace Velmora::World
