// Tests of meshes, textures and materials.
#include <gtest/gtest.h>
#include <png.h>

#include <array>
#include <limits>
#include <set>
#include <thread>

#include "platform/assets/Material.h"
#include "platform/assets/MeshCache.h"
#include "platform/assets/Resources.h"

namespace Velmora::Platform {
namespace {

TEST(AssetTest, ExistsUntilTheLastHandleIsGoneOrDestroyIsCalled) {
    MainThread::Claim();
    // Only the difference matters, as other meshes may exist already.
    const int before = Thing::Count<Mesh>();
    auto mesh = Make<Mesh>("road");
    const Asset<Mesh> other = mesh;
    // A Ref does not keep the mesh alive; from the next assignment on, only `other` does.
    const Ref<Mesh> weak = mesh;
    const auto id = mesh.Id();
    mesh = nullptr;
    EXPECT_TRUE(weak && other);
    // Destroy ends the mesh at once, even though `other` still holds it. Both handles then behave
    // like empty ones.
    Destroy(weak);
    EXPECT_FALSE(weak || other);
    // `mesh` is empty, and a handle to a destroyed thing compares equal to it.
    EXPECT_EQ(other, mesh);
    // Access through such a handle is reported by an exception.
    EXPECT_THROW(other->Clear(), GoneException);
    // Destroying something that is already gone has no effect.
    Destroy(other);
    // Ids keep growing, so an old id cannot suddenly mean a new mesh.
    EXPECT_GT(Make<Mesh>("next").Id(), id);
    EXPECT_EQ(Thing::Count<Mesh>(), before);
}

// ---- Meshes

TEST(MeshTest, SkipsTrianglesWithMissingVertices) {
    const auto mesh = Make<Mesh>();
    const Vec3 corners[] = {{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {5, 0, 0}};
    mesh->SetPositions(corners);
    // Only the first triangle is complete. The second needs vertex 4 of 0 to 3, the third has a
    // corner far out of range, and the last 0 has no partners.
    const std::uint32_t indices[] = {0, 1, 2, 0, 1, 4, 1, 2, 0xFFFFFFFF, 0};
    mesh->SetTriangles(indices);
    EXPECT_EQ(mesh->Triangles(), (std::vector<std::uint32_t>{0, 1, 2}));
    mesh->ComputeNormals();
    // The triangle lies in the plane y = 0. Vertex 3 is in no triangle and keeps a zero normal.
    EXPECT_EQ(mesh->Normals(), (std::vector<Vec3>{{0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 0, 0}}));
    mesh->ComputeBounds();
    // The box is given as its centre and half its size. It includes the unused vertex 3: x runs
    // from 0 to 5, so both numbers are 2.5.
    EXPECT_EQ(mesh->Box, (Bounds{{2.5f, 0, 0.5f}, {2.5f, 0, 0.5f}}));
}

TEST(MeshTest, StaysVisibleIfACoordinateIsNotANumber) {
    const auto mesh = Make<Mesh>();
    // Tries the first, middle and last vertex, since comparisons with NaN are false and the result
    // of a minimum can depend on the order.
    for (std::size_t damaged = 0; damaged < 3; ++damaged) {
        std::vector<Vec3> corners{{1, 2, 3}, {1, 2, 3}, {1, 2, 3}};
        corners[damaged].Y = std::numeric_limits<float>::quiet_NaN();
        mesh->SetPositions(corners);
        mesh->ComputeBounds();
        // The damaged coordinate is left out, and the others still give the y of 2.
        EXPECT_EQ(mesh->Box, (Bounds{{1, 2, 3}, {}})) << damaged;
    }
}

TEST(MeshTest, ChangesOneSubMeshWithoutTheOthers) {
    const auto mesh = Make<Mesh>();
    mesh->SetPositions(std::vector<Vec3>(9));
    using Indices = std::vector<std::uint32_t>;
    // Setting sub-mesh 2 first creates the empty ones 0 and 1 before it.
    mesh->SetTriangles(Indices{6, 7, 8}, 2);
    // Sub-mesh 0 grows from nothing to six indices, and shrinks to three below. Both times, the
    // indices of sub-mesh 2 have to stay intact.
    mesh->SetTriangles(Indices{0, 1, 2, 3, 4, 5}, 0);
    EXPECT_EQ(mesh->Triangles(1), Indices());
    EXPECT_EQ(mesh->Triangles(2), (Indices{6, 7, 8}));
    mesh->SetTriangles(Indices{5, 4, 3}, 0);
    EXPECT_EQ(mesh->Triangles(0), (Indices{5, 4, 3}));
    EXPECT_EQ(mesh->Triangles(2), (Indices{6, 7, 8}));

    // Swaps the first and the last, so the order of the sub-meshes is no longer the order of their
    // indices in memory. Changes must follow the stored ranges, not the position in the list.
    mesh->SetSubMeshes({mesh->SubMeshes()[2], {}, mesh->SubMeshes()[0]});
    mesh->SetTriangles({}, 2);
    mesh->SetTriangles(Indices{0, 1, 2}, 1);
    EXPECT_EQ(mesh->Triangles(0), (Indices{6, 7, 8}));
    EXPECT_EQ(mesh->Triangles(1), (Indices{0, 1, 2}));
    // This range needs the indices 4 to 6, but two sub-meshes of three leave only 0 to 5.
    // SetTriangles refuses to work with it.
    mesh->SetSubMeshes({{.IndexStart = 4, .IndexCount = 3}});
    EXPECT_THROW(mesh->SetTriangles({}), InvalidOperationException);
}

TEST(MeshTest, ReadsInterleavedBuffers) {
    const auto mesh = Make<Mesh>();
    mesh->SetPositions(std::vector<Vec3>(4));  // The layout replaces it.
    const VertexPart layout[] = {
        {VertexField::Position, 3}, {VertexField::Colour, 4, true}, {VertexField::Uv0, 3}};
    mesh->SetVertexLayout(4, layout);
    // Must match the layout above byte for byte: 12 for the position, 4 for the colour and 12 for
    // the texture coordinates, together 28.
    struct Vertex {
        Vec3 Position;
        Colour32 Tint;
        Vec3 Uv;
    };
    const Vertex last{{1, 2, 3}, {255, 0, 51, 255}, {4, 5, 6}};
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(&last);
    // Three vertices of 28 bytes come before it, so the write fills the last vertex exactly. One
    // byte further would pass the end of the buffer, which is an error.
    mesh->WriteVertices(3 * sizeof last, {bytes, sizeof last});
    EXPECT_THROW(mesh->WriteVertices(3 * sizeof last + 1, {bytes, sizeof last}), IndexException);
    EXPECT_EQ(mesh->Positions()[3], last.Position);
    // Bytes are scaled to the range from 0 to 1: 51 / 255 is 0.2.
    EXPECT_EQ(mesh->Colours()[3], (Colour{1, 0, 0.2f, 1}));
    EXPECT_EQ(mesh->Uv0()[3], last.Uv);

    // Six indices of 2 bytes each. The bytes below have the lower half first and give 0, 1, 2 and
    // 0, 1, 3.
    mesh->SetIndexLayout(6, 2);
    mesh->WriteIndices(0, ByteBuffer{0, 0, 1, 0, 2, 0, 0, 0, 1, 0, 3, 0});
    // BaseVertex is added to each index, so the triangles become 1, 2, 3 and 1, 2, 4.
    mesh->SetSubMeshes(std::array{SubMesh{.IndexCount = 6, .BaseVertex = 1}});
    // The second triangle needs vertex 4, which does not exist.
    EXPECT_EQ(mesh->Triangles(), (std::vector<std::uint32_t>{1, 2, 3}));
}

TEST(MeshTest, OffersOnlyFieldsThatEveryVertexHas) {
    const auto mesh = Make<Mesh>();
    mesh->SetPositions(std::vector<Vec3>{{3, 1, 2}, {1, 5, 0}});
    mesh->ComputeBounds();
    // The box takes the minimum and maximum of each axis separately, so neither corner has to be a
    // vertex.
    EXPECT_EQ(mesh->Box, BoundsOf({1, 1, 0}, {3, 5, 2}));
    mesh->SetNormals(std::vector<Vec3>{{1, 2, 3}});  // one is missing
    mesh->SetColours(std::vector<Colour32>(2));
    // Replaces the colours of the other type set just before. They are kept as floats, so values
    // above 1 survive.
    mesh->SetColours(std::vector<Colour>{{4, 3, 2, 1}, {0, 0.5f, 1, 0}});
    mesh->SetUv0(std::vector<Vec2>{{1, 2}, {3, 4}});
    mesh->SetUv1(std::vector<Vec2>{{5, 6}, {7, 8}});
    EXPECT_TRUE(mesh->Normals().empty());
    EXPECT_EQ(mesh->Colours()[0], (Colour{4, 3, 2, 1}));
    // The missing third coordinate is filled with 0.
    EXPECT_EQ(mesh->Uv0()[1], (Vec3{3, 4, 0}));
    EXPECT_EQ(mesh->Uv1()[1], (Vec2{7, 8}));
    std::vector<VertexField> fields;
    // Normals do not appear in the columns, as there is one normal for two vertices.
    for (const Mesh::Column& column : mesh->Columns()) fields.push_back(column.Part.Field);
    EXPECT_EQ(fields,
              (std::vector{VertexField::Position, VertexField::Colour, VertexField::Uv0, VertexField::Uv1}));

    // The renderer only copies the buffers that have changed since its last visit.
    const auto uv0 = static_cast<std::size_t>(VertexField::Uv0),
               uv1 = static_cast<std::size_t>(VertexField::Uv1);
    const int before = mesh->Changes();
    mesh->SetUv0(std::vector<Vec2>(2));
    // Only the field that was set counts as changed.
    EXPECT_GT(mesh->LastChange(uv0), before);
    EXPECT_LE(mesh->LastChange(uv1), before);
    // The sub-mesh fits the three indices, but they were laid out as raw 2-byte ones, and
    // SetTriangles refuses to change those. Clear lifts this, so the same call succeeds below.
    mesh->SetIndexLayout(3, 2);
    mesh->SetSubMeshes({{.IndexCount = 3}});
    EXPECT_THROW(mesh->SetTriangles({}), InvalidOperationException);
    mesh->Clear();
    EXPECT_EQ(mesh->VertexCount(), 0);
    EXPECT_TRUE(mesh->SubMeshes().empty());
    // Clear counts as a change of the fields it removes.
    EXPECT_GT(mesh->LastChange(uv1), before);
    mesh->SetPositions(std::vector<Vec3>(2));
    mesh->SetTriangles({});
    EXPECT_EQ(mesh->Columns().size(), 1u);
}

TEST(MeshTest, BringsDroppedDataBack) {
    const std::vector triangle{0u, 1u, 2u};
    // Serves both for the first mesh and later as Recreate, so the restored data can be compared
    // with the original.
    const auto make = [&triangle] {
        const auto mesh = Make<Mesh>("door");
        mesh->SetPositions(std::vector<Vec3>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
        mesh->SetTriangles(triangle);
        return mesh;
    };
    const auto mesh = make();
    mesh->OnDataCopied();
    EXPECT_EQ(mesh->Triangles(), triangle);  // DropData was not called
    // DropData only gives permission. The data goes when the renderer next reports that it has
    // copied it.
    mesh->DropData();
    mesh->OnDataCopied();
    EXPECT_TRUE(mesh->Triangles().empty());
    const int before = mesh->Changes();
    mesh->Restore();
    EXPECT_EQ(mesh->Changes(), before);  // not possible without Recreate
    // A Recreate that returns nothing is an error, unlike a missing one, which leaves the mesh as
    // it is.
    mesh->Recreate = [] { return Asset<Mesh>(); };
    EXPECT_THROW(mesh->Restore(), InvalidDataException);
    mesh->Recreate = make;
    mesh->Restore();
    EXPECT_EQ(mesh->Triangles(), triangle);
    // The restored data counts as a change, so the renderer copies it again.
    EXPECT_GT(mesh->LastChange(0), before);
}

// The renderer finds its copies of meshes by these ids.
TEST(MeshTest, HasAnIdOfItsOwnEvenIfWorkersCreateMeshesAtTheSameTime) {
    constexpr std::size_t workers = 4, meshes = 20'000;
    // The vector has its full size from the start, and each worker writes to a range of its own,
    // so no lock is needed.
    std::vector<std::uint64_t> ids(workers * meshes);
    std::vector<std::jthread> threads;
    for (std::size_t worker = 0; worker < workers; ++worker)
        threads.emplace_back([&ids, worker] {
            for (std::size_t i = 0; i < meshes; ++i) ids[worker * meshes + i] = Mesh().ContentId();
        });
    // The destructor of a jthread waits for its thread. The ids may only be read after that.
    threads.clear();
    // A set keeps equal ids once, so a single duplicate among the 80,000 makes it smaller.
    EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), ids.size());
}

TEST(MeshTest, SharesTheMemoryOfCachedMeshesUntilOneOfThemIsChanged) {
    MeshCache cache;
    const std::vector<Vec3> square{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}}, dented{{0, 0, 0}, {0, 1, 0}, {9, 9, 9}};
    const std::vector triangle{0u, 1u, 2u};
    const auto get = [&] {
        // The function builds the mesh when the cache has no content to share under this name.
        return cache.Get("door", [&] {
            const auto mesh = Make<Mesh>();
            mesh->SetPositions(square);
            mesh->SetTriangles(triangle);
            mesh->ComputeBounds();
            return mesh;
        });
    };
    auto first = get(), second = get();
    EXPECT_EQ(first->ContentId(), second->ContentId());
    EXPECT_EQ(first->Box, second->Box);
    // The first mesh gets content of its own and with it a new id; the second keeps the shared
    // one.
    first->SetPositions(dented);
    EXPECT_EQ(second->Positions(), square);
    EXPECT_NE(first->ContentId(), second->ContentId());
    // Nobody shares the content any more, yet the cache must not hand out the changed positions
    // under the old name, as the next call shows.
    second->SetPositions(dented);  // now the only mesh with this content
    first = get();
    EXPECT_EQ(first->Positions(), square);
    second = get();
    // Destroying one mesh must not release memory that another still uses.
    Destroy(first);
    EXPECT_EQ(second->Positions(), square);
    // Dropping the data of one mesh does not leave the cache with an empty one: the next mesh from
    // it has its positions.
    second->DropData();
    second->OnDataCopied();
    EXPECT_EQ(get()->Positions(), square);
    // The indices cannot be replaced while the data is dropped.
    EXPECT_THROW(second->SetTriangles(triangle), InvalidOperationException);
    // Observes the content without keeping it alive. It ends with the last mesh, so the cache
    // itself does not hold on to it.
    const auto memory = second->ContentLifetime();
    second = nullptr;
    EXPECT_TRUE(memory.expired());
}

// ---- Textures

TEST(TextureTest, LoadsPngFilesWithTheBottomRowFirst) {
    const Bitmap image{2, 2, {{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}, {13, 14, 15, 16}}};
    const ByteBuffer file = EncodePng(image);
    const auto texture = Make<Texture2D>(1, 1);
    ASSERT_TRUE(texture->LoadPng(file));
    EXPECT_TRUE(std::ranges::equal(texture->Pixels(), image.Pixels));
    // The levels are 2x2 and 1x1.
    EXPECT_EQ(texture->GetShape().Levels, 2);
    EXPECT_EQ(texture->Level(0, 1)[0], 7);  // the mean of 1, 5, 9 and 13

    // A truncated file is damaged, unless only the last checksum and the end chunk are missing.
    for (std::size_t size = 0; size < file.size() - 16; ++size)
        EXPECT_FALSE(texture->LoadPng(std::span(file).first(size))) << size;
    // The failed attempts have left the texture as it was.
    EXPECT_EQ(texture->Width(), 2);
}

// Writes a PNG file of any kind. `rows` are the bytes of the image, beginning with the top row.
ByteBuffer WritePng(int width, int height, int depth, int colour, bool isInterlaced,
                    std::vector<ByteBuffer> rows) {
    png_struct* png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_info* info = png_create_info_struct(png);
    ByteBuffer file;
    // Replaces the output to a file: libpng hands over each piece of data, which is appended to
    // the buffer. The pointer to the buffer comes back through png_get_io_ptr.
    png_set_write_fn(
        png, &file,
        [](png_struct* to, png_byte* bytes, std::size_t count) {
            auto& written = *static_cast<ByteBuffer*>(png_get_io_ptr(to));
            written.insert(written.end(), bytes, bytes + count);
        },
        nullptr);
    png_set_IHDR(png, info, static_cast<png_uint_32>(width), static_cast<png_uint_32>(height), depth, colour,
                 isInterlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, 0, 0);
    // Entry i has the colour (i, i + 1, i + 2), so the test can compute an expected colour from
    // the index. The casts wrap round at 256.
    std::array<png_color, 256> palette{};
    for (std::size_t i = 0; i < palette.size(); ++i)
        palette[i] = {static_cast<png_byte>(i), static_cast<png_byte>(i + 1), static_cast<png_byte>(i + 2)};
    // A palette may not have more entries than the depth can address, for example 4 for 2 bits.
    if (colour == PNG_COLOR_TYPE_PALETTE) png_set_PLTE(png, info, palette.data(), 1 << depth);
    png_write_info(png, info);
    // libpng wants a pointer to each row. From these it also makes the passes of an interlaced
    // file.
    std::vector<png_byte*> starts;
    for (ByteBuffer& row : rows) starts.push_back(row.data());
    png_write_image(png, starts.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return file;
}

TEST(TextureTest, LoadsEveryKindOfPngFile) {
    // Nine pixels do not fill whole bytes at the small depths, so rows end in the middle of a
    // byte.
    constexpr int width = 9, height = 5;
    const struct {
        int Colour, Channels;
        std::vector<int> Depths;
    } kinds[] = {{PNG_COLOR_TYPE_GRAY, 1, {1, 2, 4, 8, 16}},
                 {PNG_COLOR_TYPE_RGB, 3, {8, 16}},
                 {PNG_COLOR_TYPE_PALETTE, 1, {1, 2, 4, 8}},
                 {PNG_COLOR_TYPE_GRAY_ALPHA, 2, {8, 16}},
                 {PNG_COLOR_TYPE_RGB_ALPHA, 4, {8, 16}}};
    for (const auto& [colour, channels, depths] : kinds)
        for (const int depth : depths) {
            // The fixed start makes the bytes the same in each run.
            unsigned seed = 1;
            // Rounds up to whole bytes: nine pixels of 1 bit need (9 + 7) / 8 = 2.
            std::vector<ByteBuffer> rows(
                height, ByteBuffer(static_cast<std::size_t>(width * channels * depth + 7) / 8));
            for (ByteBuffer& row : rows)
                for (std::uint8_t& byte : row)
                    byte = static_cast<std::uint8_t>((seed = seed * 1103515245 + 12345) >> 16);
            // Returns one value of a pixel. Of 16 bits, the lower 8 are left out.
            const auto value = [&](int x, int y, int channel) {
                // Counts bits from the start of the row. For 16 bits, dividing by 8 leads to the
                // first byte of the value, which is the upper one.
                const int bit = (x * channels + channel) * depth;
                const int byte = rows[static_cast<std::size_t>(y)][static_cast<std::size_t>(bit / 8)];
                // Small values are packed from the top of the byte. Pixel 1 at depth 2 begins at
                // bit 2, so the byte is shifted by 8 - 2 - 2 = 4 and the lowest 2 bits are kept.
                return depth >= 8 ? byte : byte >> (8 - depth - bit % 8) & ((1 << depth) - 1);
            };
            std::vector<Colour32> expected;
            // The rows of the file begin at the top, but a decoded image begins at the bottom.
            for (int y = height - 1; y >= 0; --y)
                for (int x = 0; x < width; ++x) {
                    const auto at = [&](int channel) {
                        return static_cast<std::uint8_t>(value(x, y, channel));
                    };
                    // Grey of few bits is stretched to the full range: at depth 2, the value 1
                    // becomes 255 / 3 = 85 and 3 becomes 255.
                    const auto grey =
                        static_cast<std::uint8_t>(depth < 8 ? at(0) * 255 / ((1 << depth) - 1) : at(0));
                    // An index into the palette is not stretched, whatever its depth.
                    const auto index = at(0);
                    expected.push_back(
                        colour == PNG_COLOR_TYPE_PALETTE
                            ? Colour32{index, static_cast<std::uint8_t>(index + 1),
                                       static_cast<std::uint8_t>(index + 2), 255}
                        : channels < 3
                            ? Colour32{grey, grey, grey, channels == 2 ? at(1) : std::uint8_t{255}}
                            : Colour32{at(0), at(1), at(2), channels == 4 ? at(3) : std::uint8_t{255}});
                }
            // Interlacing changes the order in the file but not the picture.
            for (const bool isInterlaced : {false, true}) {
                const auto image = DecodePng(WritePng(width, height, depth, colour, isInterlaced, rows));
                ASSERT_TRUE(image);
                EXPECT_EQ(image->Width, width);
                EXPECT_EQ(image->Height, height);
                EXPECT_TRUE(image->Pixels == expected) << "colour type " << colour << ", " << depth << " bits"
                                                       << (isInterlaced ? ", interlaced" : "");
            }
        }
}

TEST(TextureTest, LoadsPngFilesThatOnlyLibpngCanDecode) {
    png_image image{
        .version = PNG_IMAGE_VERSION, .width = 1, .height = 1, .format = PNG_FORMAT_LINEAR_RGB_ALPHA};
    // Uses only 0 and the maximum, which stay 0 and 255 whatever curve is used to convert linear
    // values.
    const std::uint16_t pixel[] = {0xFFFF, 0, 0xFFFF, 0xFFFF};  // 16 bits for each channel
    ByteBuffer file(1000);
    // Goes in as the room in the buffer and comes back as the number of bytes written.
    png_alloc_size_t size = file.size();
    ASSERT_TRUE(png_image_write_to_memory(&image, file.data(), &size, 0, pixel, 0, nullptr));
    file.resize(size);
    EXPECT_EQ(DecodePng(file)->Pixels, (std::vector<Colour32>{{255, 0, 255, 255}}));
    // The end chunk takes the last 12 bytes and the checksum of the chunk before it 4 more, so
    // this changes a bit in the last bytes of the image data, and the checksums no longer fit.
    file[file.size() - 20] ^= 1;
    EXPECT_FALSE(DecodePng(file));
}

TEST(TextureTest, ComputesItsSizeFromTheFormat) {
    using Shape = Texture::Shape;
    const Shape city{.Width = 256, .Height = 256, .Format = TextureFormat::Astc6x6, .Levels = 9};
    // A block of 16 bytes covers 6x6 pixels, and a started block counts in full: 256 / 6 gives 43
    // in each direction, 128 gives 22. The last three levels, 4, 2 and 1 pixels wide, need one
    // block each.
    EXPECT_EQ(city.BytesPerLayer(), 16u * (43 * 43 + 22 * 22 + 11 * 11 + 6 * 6 + 3 * 3 + 2 * 2 + 3));
    // A format that is not supported has the size 0, and no texture can be made of it.
    EXPECT_EQ((Shape{.Format = TextureFormat(54)}).BytesPerLayer(), 0u);
    EXPECT_THROW(Make<Texture2D>(Shape{.Format = TextureFormat(54)}), NotSupportedException);

    const auto texture = Make<Texture2D>(city);
    EXPECT_THROW(texture->SetBytes(ByteBuffer(100)), ArgumentException);
    texture->SetBytes(ByteBuffer(city.BytesPerLayer(), 1));
    // Level 8 is a single block, so byte 15 is the last one of the whole texture.
    EXPECT_EQ(texture->Level(0, 8)[15], 1);
    // Compressed blocks cannot be seen as pixels.
    EXPECT_THROW(texture->Pixels(), InvalidOperationException);

    // A picture of 4x4 has three levels: 4, 2 and 1 pixels wide.
    const auto layers =
        Make<TextureArray>(Shape{.Width = 4, .Height = 4, .Levels = Texture::AllLevels, .Layers = 3});
    // Level 1 needs 2 * 2 * 4 = 16 bytes. The rest of the 100 is ignored and must not run into
    // level 2 or another layer, while 15 bytes are too few.
    layers->SetLevel(2, 1, ByteBuffer(100, 9));
    EXPECT_EQ(layers->Level(2, 1)[15], 9);
    EXPECT_EQ(layers->Level(2, 2)[0], 0);
    EXPECT_EQ(layers->Level(1, 1)[0], 0);
    EXPECT_THROW(layers->SetLevel(2, 1, ByteBuffer(15)), ArgumentException);
    // Layers and levels both go from 0 to 2, so this tries one step beyond each end.
    for (const auto& [layer, level] : {std::pair(3, 0), {-1, 0}, {0, 3}, {0, -1}})
        EXPECT_THROW(layers->Level(layer, level), IndexException) << layer << ' ' << level;
}

TEST(TextureTest, ComputesTheSmallerLevelsOfPicturesThatAreNotSquare) {
    const Colour32 a{10, 0, 0, 0}, b{21, 0, 0, 0}, c{90, 0, 0, 0};
    const auto texture = Make<Texture2D>(1, 1);
    // The same three pixels once as a row and once as a column.
    for (const auto& [width, height] : {std::pair(3, 1), {1, 3}}) {
        texture->SetImage({width, height, {a, b, c}});
        EXPECT_EQ(texture->Level(0, 1).size(), 4u);
        EXPECT_EQ(texture->Level(0, 1)[0], 16);  // the mean of the first two; the last one is left out
    }
    // The second pixel of level 1 is the mean of the two 90s. Level 2 is computed from level 1:
    // (16 + 90) / 2 = 53.
    texture->SetImage({4, 1, {a, b, c, c}});
    EXPECT_EQ(texture->Level(0, 1)[4], 90);
    EXPECT_EQ(texture->Level(0, 2)[0], 53);
    std::vector<Colour32> rows;
    for (std::uint8_t red = 0; red < 4 * 6; ++red) rows.push_back({red, 0, 0, 0});
    texture->SetImage({4, 6, rows});
    std::vector<int> halfSize;
    // Steps over whole pixels of 4 bytes and so picks out the red values. The first is the mean of
    // 0, 1, 4 and 5.
    for (std::size_t i = 0; i < texture->Level(0, 1).size(); i += 4)
        halfSize.push_back(texture->Level(0, 1)[i]);
    EXPECT_EQ(halfSize, (std::vector{3, 5, 11, 13, 19, 21}));  // 2.5 is rounded to 3, and so on
}

TEST(TextureTest, BringsDroppedPixelsBack) {
    const auto texture = Make<Texture2D>(1, 1);
    // The copy has another width, so the test can see whether it was used.
    texture->Recreate = [] {
        const auto copy = Make<Texture2D>(2, 1);
        copy->Pixels()[1] = {1, 2, 3, 4};
        return copy;
    };
    texture->Restore();
    EXPECT_EQ(texture->Width(), 1);  // Its pixels are still there.
    // As with meshes, the pixels go only when the renderer has copied them.
    texture->DropPixels();
    texture->OnPixelsCopied();
    const int before = texture->UploadCount();
    texture->Restore();
    // The texture takes over the size of the copy, not just its pixels.
    EXPECT_EQ(texture->Width(), 2);
    EXPECT_EQ(texture->Level(0, 0)[4], 1);
    EXPECT_GT(texture->UploadCount(), before);
    // The permission to drop the pixels still holds after Restore, so this removes them again.
    // Otherwise the last Restore would have nothing to do and would not fail.
    texture->OnPixelsCopied();
    texture->Recreate = [] { return Asset<Texture2D>(); };
    EXPECT_THROW(texture->Restore(), InvalidDataException);
}

TEST(TextureTest, LoadsPackagedPictures) {
    Resources::Put("door", std::string_view("no picture"));
    // A resource that is there but is no picture is an error. One that does not exist gives an
    // empty handle, as below.
    EXPECT_THROW(Resources::Load<Texture2D>("door"), InvalidDataException);
    const ByteBuffer file = EncodePng({2, 1, {{1, 2, 3, 4}, {5, 6, 7, 8}}});
    Resources::Put("door", std::string_view(reinterpret_cast<const char*>(file.data()), file.size()));
    const auto texture = Resources::Load<Texture2D>("door");
    EXPECT_EQ(texture->Name, "door");
    EXPECT_EQ(texture->Pixels()[1], (Colour32{5, 6, 7, 8}));
    Resources::Remove("door");
    EXPECT_FALSE(Resources::Load<Texture2D>("door"));
    // Brings back the packaged resources for the tests that follow.
    Resources::Restore();
    EXPECT_EQ(Texture2D::White()->Pixels()[15], (Colour32{255, 255, 255, 255}));
    EXPECT_EQ(Texture2D::Black()->Pixels()[15], (Colour32{0, 0, 0, 255}));
}

TEST(TextureTest, AsksTheRendererToCopyAllRowsThatHaveChanged) {
    const auto texture = Make<Texture2D>(4, 100);
    // Rows 50 to 59 and 20 to 24 are reported as one range from 20 to 60, which includes the
    // unchanged rows between them. End is the row after the last.
    texture->UploadRows(50, 10);
    texture->UploadRows(20, 5);
    EXPECT_EQ(texture->UncopiedRows().First, 20);
    EXPECT_EQ(texture->UncopiedRows().End, 60);
    EXPECT_EQ(texture->UploadCount(), 2);
    // Starts a new range, so the next change is not joined with the old ones.
    texture->OnPixelsCopied();
    texture->UploadRows(70, 1);
    EXPECT_EQ(texture->UncopiedRows().First, 70);
    // Without arguments the whole texture counts as changed.
    texture->Upload();
    EXPECT_EQ(texture->UncopiedRows().End, 100);
}

TEST(TextureTest, LendsTemporaryTexturesForOneFrame) {
    const int before = Thing::Count<RenderTexture>();
    const auto get = [](int width) { return RenderTexture::Temporary(width, 8); };
    auto first = get(8);
    const std::uint64_t id = first.Id();
    // The second texture is released at the end of this statement, as nothing keeps its handle.
    EXPECT_NE(get(8), first);  // the first one is still in use
    // Giving up the handle is enough to let the next request of the same size have this texture
    // again.
    first = nullptr;
    EXPECT_EQ(get(8).Id(), id);
    EXPECT_NE(get(16).Id(), id);
    // A texture that is used in each frame lives on from one to the next.
    for (int frame = 0; frame < 3; ++frame) {
        RenderTexture::EndFrame();
        EXPECT_EQ(get(8).Id(), id);
    }
    const auto kept = get(8);
    RenderTexture::EndFrame();
    // The texture is gone although a handle was still kept, so nobody can hold a temporary one
    // beyond its frame.
    EXPECT_FALSE(kept);
    EXPECT_EQ(Thing::Count<RenderTexture>(), before);  // The others were not used in the second frame.
}

TEST(TextureTest, HasPixelsAgainIfItIsResizedAfterDroppingThem) {
    const auto atlas = Make<Texture2D>(1, 1);
    atlas->DropPixels();
    atlas->OnPixelsCopied();
    EXPECT_THROW(atlas->Pixels(), InvalidOperationException);
    // The new size brings new memory, so the pixels are available without Recreate. From 512 down
    // to 1 there are ten levels.
    atlas->Resize({.Width = 512, .Height = 512, .Levels = Texture::AllLevels});
    EXPECT_EQ(atlas->Pixels().size(), 512u * 512);
    EXPECT_EQ(atlas->GetShape().Levels, 10);
    atlas->Pixels()[0] = {1, 2, 3, 4};
    // Resizing does not keep the old contents: the pixel set just before is zero again.
    atlas->Resize({.Width = 2, .Height = 2});
    EXPECT_EQ(atlas->Pixels()[0], (Colour32{0, 0, 0, 0}));
}

// ---- Materials

const char* const glassFile = R"(// Windows
order 3000
fixed _Src 5
texture _MainTex
float _Gloss 0.5  // of the pane
pixel
void main() {}
)";

TEST(MaterialTest, KeepsOnlyValuesThatItsShaderDeclares) {
    Resources::Put("Materials/Test", glassFile);
    const auto base = Resources::Load<Material>("Materials/Test");
    // Loading the same name twice gives the same material, not two equal ones.
    EXPECT_EQ(base, Resources::Load<Material>("Materials/Test"));
    EXPECT_FALSE(Resources::Load<Material>("Materials/None"));
    EXPECT_EQ(base->Order, 3000);
    // The value from the file is the default, and the comment after it is left out.
    EXPECT_EQ(base->Get("_Gloss").Float(), 0.5f);

    // The copy has values of its own; the checks on `base` below show that it is not affected.
    const auto copy = Make<Material>(*base);
    copy->Set("_Gloss", 1);
    // A value declared as fixed cannot be changed, so it stays at 5. A name that the shader does
    // not declare is dropped without an error.
    copy->Set("_Src", 1);
    copy->Set("_Other", Colour::White());
    copy->SetMainTexture(Texture2D::White());
    copy->SetKeyword("_KQ_ARRAY", true);
    EXPECT_EQ(copy->Get("_Gloss").Float(), 1);
    EXPECT_EQ(copy->Get("_Src").Float(), 5);
    EXPECT_FALSE(copy->Has("_Other"));
    EXPECT_EQ(copy->MainTexture(), Texture2D::White());
    EXPECT_EQ(base->Get("_Gloss").Float(), 0.5f);
    EXPECT_FALSE(base->MainTexture() || base->HasKeyword("_KQ_ARRAY"));
    Resources::Restore();
}

TEST(MaterialTest, ReadsShadersWithAllTheirParts) {
    Resources::Put("Shaders/Fog", "float Fog() { return 1.0; }\n");
    const Shader shader("Road", R"(passes 7
include Shaders/Fog
keyword _WET
vector _Tint 1 0.5 0.25
instance _Place
global _Light
vertex
void Vertex() {}
pixel
vec4 Pixel() { return vec4(1); }
)");
    EXPECT_EQ(shader.Passes, 7);
    // The text has no order line, so this is the default.
    EXPECT_EQ(shader.Order, 1000);
    EXPECT_EQ(shader.Keywords(), std::vector<std::string>{"_WET"});
    // The missing fourth number is 0.
    EXPECT_EQ(shader.Default("_Tint").Vector(), (Vec4{1, 0.5f, 0.25f, 0}));
    EXPECT_TRUE(shader.Has("_Place"));
    EXPECT_FALSE(shader.Has("_Light"));  // only Material::Global can set it
    EXPECT_FALSE(shader.SetsState());
    // A fixed value such as _Cull is what makes a shader set state.
    EXPECT_TRUE(Shader("", "fixed _Cull 2\npixel\n").SetsState());
    EXPECT_EQ(shader.VertexCode(), "void Vertex() {}");
    // The included code comes before the shader's own pixel code, which may then call Fog. The
    // vertex code above does not contain it.
    EXPECT_EQ(shader.PixelCode(), "float Fog() { return 1.0; }\nvec4 Pixel() { return vec4(1); }\n");
    const auto& last = shader.Declarations().back();
    EXPECT_EQ(last.Name.Name(), "_Light");
    EXPECT_EQ(last.As, Shader::Kind::Global);
    // In turn: an empty file, a file without a code part, an unknown word, and a declaration
    // without a name.
    for (const char* damaged : {"", "order 1000\n", "number _Gloss 1\npixel\n", "float\npixel\n"})
        EXPECT_THROW(Shader("", damaged), InvalidDataException) << damaged;
    Resources::Restore();
}

TEST(MaterialTest, CombinationsOfKeywordsHaveTheSameNumberInAnyOrder) {
    const auto shader = Make<Shader>("", "pixel\n");
    const auto a = Make<Material>(shader), b = Make<Material>(shader);
    EXPECT_EQ(a->KeywordSet(), 0);
    a->SetKeyword("_WET", true);
    const int wet = a->KeywordSet();
    a->SetKeyword("_ARRAY", true);
    // The same two keywords in the opposite order.
    b->SetKeyword("_ARRAY", true);
    b->SetKeyword("_WET", true);
    EXPECT_EQ(a->KeywordSet(), b->KeywordSet());
    // The names are sorted, whatever order they were set in.
    EXPECT_EQ(a->Keywords(), (std::vector<std::string>{"_ARRAY", "_WET"}));
    b->SetKeyword("_ARRAY", false);
    // Switching a keyword off leads back to the number that the remaining set had before, so equal
    // sets share one number.
    EXPECT_EQ(b->KeywordSet(), wet);
    EXPECT_NE(wet, a->KeywordSet());
}

TEST(MaterialTest, PropertyBlocksKeepValuesOfAnyLength) {
    PropertyBlock block;
    const std::vector<Vec4> many(500, Vec4{1, 2, 3, 4});
    Mat4 turn;
    // One changed element is enough to tell this matrix from the default one.
    turn.M[4] = 7;
    block.Set("a", 1);
    block.Set("b", many);
    block.Set("c", turn);
    // The value of b shrinks from 500 vectors to one and that of a then grows from one number to
    // 500 vectors. Neither may damage c, which was set after both.
    block.Set("b", Vec4{5, 6, 7, 8});
    block.Set("a", many);
    EXPECT_EQ(block.Get("a").Numbers.size(), 500u);
    EXPECT_EQ(block.Get("b").Vector(), (Vec4{5, 6, 7, 8}));
    EXPECT_EQ(block.Get("c").Matrix(), turn);
    block.Set("c", Colour{0.1f, 0.2f, 0.3f, 0.4f});
    EXPECT_EQ(block.Get("c").Colour(), (Colour{0.1f, 0.2f, 0.3f, 0.4f}));
    // A colour has too few numbers for a matrix, so asking for one gives the default instead of
    // remains of the old value.
    EXPECT_EQ(block.Get("c").Matrix(), Mat4());
    block.Clear();
    EXPECT_FALSE(block.Has("a"));
    for (const char* light : {"_KqEnvLightmap", "_KqEnvWeather"})
        EXPECT_EQ(Material::Global().Get(light).Colour(), Colour::White());
}

}  // namespace
}  // namespace Velmora::Platform
