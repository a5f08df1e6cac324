#include "world/city/ArrayBatch.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <utility>

#include "base/Errors.h"
#include "base/Log.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "formats/Kqt.h"
#include "platform/device/Device.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr VertexPart layout[] = {{VertexField::Position, 3}, {VertexField::Uv0, 3}, {VertexField::Uv1, 2}};
constexpr std::size_t vertexSize = 32;
constexpr std::size_t layerOffset = 20;  // the layer follows the position and the first texture coordinates
// The number of layers that OpenGL ES guarantees for a texture array. Larger ones are black on some phones.
constexpr std::size_t mostLayers = 256;

struct KqtFile {
    std::shared_ptr<const ByteBuffer> Content;
    std::optional<Texture::Shape> Shape;  // no value if the file is missing or damaged
};

// Returns an index of a surface. It counts from the surface's first vertex.
std::uint32_t IndexAt(const ZvtTile& tile, const ZvtTile::Group& group, int i) {
    const std::uint8_t* stored = &tile.Data[group.IndexAt + static_cast<std::size_t>(i * group.IndexSize)];
    return group.IndexSize == 2 ? LoadLittle<std::uint16_t>(stored) : LoadLittle<std::uint32_t>(stored);
}

// Whether a surface has a valid box and only complete triangles whose vertices exist. Otherwise, it would
// tear or hide the surfaces that are merged with it.
bool IsWhole(const ZvtTile& tile, const ZvtTile::Group& group) {
    const Vec3& half = group.Bounds.Half;
    if (!std::isfinite(half.X + half.Y + half.Z)) return false;
    for (int i = 0; i < group.Indices; ++i)
        if (IndexAt(tile, group, i) >= static_cast<std::uint32_t>(group.Vertices)) return false;
    return group.Indices % 3 == 0;
}

// Adds a surface to a merged mesh, whose buffers are already large enough. `vertexCount` and `indexCount` say
// how much of them is filled.
void Append(ArrayBatch::Merged& merged, const ZvtTile& tile, const ZvtTile::Group& group,
            const std::shared_ptr<const ByteBuffer>& textureFile, int& vertexCount, int& indexCount) {
    auto layer = std::ranges::find(merged.Names, group.Texture);
    if (layer == merged.Names.end()) {
        merged.Names.push_back(group.Texture);
        merged.Slices.push_back(textureFile);
        layer = merged.Names.end() - 1;
    }
    const auto layerNumber = static_cast<float>(layer - merged.Names.begin());
    std::uint8_t* vertex = merged.Vertices.data() + static_cast<std::size_t>(vertexCount) * vertexSize;
    const std::uint8_t* source = tile.Data.data() + group.VertexAt;
    for (int i = 0; i < group.Vertices; ++i) {
        std::memcpy(vertex, source, layerOffset);
        StoreLittle(vertex + layerOffset, layerNumber);
        std::memcpy(vertex + layerOffset + sizeof layerNumber, source + layerOffset,
                    ZvtTile::VertexSize - layerOffset);
        vertex += vertexSize;
        source += ZvtTile::VertexSize;
    }
    for (int i = 0; i < group.Indices; ++i) {
        const std::uint32_t index = IndexAt(tile, group, i) + static_cast<std::uint32_t>(vertexCount);
        const auto position = static_cast<std::size_t>(indexCount + i);
        if (merged.U16())
            StoreLittle(&merged.Indices[position * 2], static_cast<std::uint16_t>(index));
        else
            StoreLittle(&merged.Indices[position * 4], index);
    }
    vertexCount += group.Vertices;
    indexCount += group.Indices;
}

}  // namespace

// Whether there is a file that switches batching off; its content does not matter. If the disk cannot say,
// the result is false, because the file is usually missing.
static bool HasSwitchOffFile() {
    try {
        GameData::Open("config/noarray.txt");
        return true;
    } catch (const IoException&) {
        return false;
    }
}

bool ArrayBatch::Enabled() {
    static const bool isOn = [] {
        const bool on = Kqt::Supported() && Device::HasTextureArrays && !StartWords::Has("-noarray") &&
                        !HasSwitchOffFile();
        Log::Info(std::string("city: texture-array batching ") + (on ? "on" : "off"));
        return on;
    }();
    return isOn;
}

ArrayBatch::Plan ArrayBatch::Make(const ZvtTile& tile, const TextureFile& textureFile,
                                  const std::function<bool(std::size_t)>& skip) {
    std::map<std::string, KqtFile> files;
    const auto fileOf = [&](const std::string& texture) -> const KqtFile& {
        const auto [entry, isNew] = files.try_emplace(texture);
        KqtFile& file = entry->second;
        if (!isNew) return file;
        try {
            auto content = textureFile(texture);
            if (!content) return file;
            file.Content = std::make_shared<const ByteBuffer>(std::move(*content));
            file.Shape = Kqt::ReadHeader(*file.Content);
        } catch (const std::exception&) {
            // Surfaces whose texture cannot be read are not merged.
        }
        return file;
    };

    // Surfaces are merged if these values are equal: the light map (ignored if they are cut out), whether
    // they are cut out, and the width, height, format and number of mip levels of the texture.
    using Key = std::tuple<std::string, bool, int, int, TextureFormat, int>;
    struct Bucket {
        Key SharedValues;
        std::vector<std::size_t> Members;     // indices of the surfaces
        std::set<std::string_view> Textures;  // at most mostLayers; another bucket takes the rest
    };
    std::vector<Bucket> buckets;
    for (std::size_t i = 0; i < tile.Groups.size(); ++i) {
        const ZvtTile::Group& group = tile.Groups[i];
        if (group.Texture.empty() || (skip && skip(i))) continue;
        const auto& shape = fileOf(group.Texture).Shape;
        if (!shape || !IsWhole(tile, group)) continue;
        const bool isCutOut = group.Alpha || group.Texture.ends_with('@');
        const Key key(isCutOut ? "" : group.Light, isCutOut, shape->Width, shape->Height, shape->Format,
                      shape->Levels);
        auto bucket = std::ranges::find_if(buckets, [&](const Bucket& entry) {
            return entry.SharedValues == key &&
                   (entry.Textures.size() < mostLayers || entry.Textures.contains(group.Texture));
        });
        if (bucket == buckets.end()) bucket = buckets.insert(bucket, {key, {}, {}});
        bucket->Members.push_back(i);
        bucket->Textures.insert(group.Texture);
    }

    Plan plan;
    for (const auto& [key, members, textures] : buckets) {
        if (members.size() < 2) continue;
        Merged& merged = plan.Groups.emplace_back();
        merged.Light = std::get<0>(key);
        merged.IsCutOut = std::get<1>(key);
        merged.LayerShape = *fileOf(tile.Groups[members[0]].Texture).Shape;
        merged.Bounds = tile.Groups[members[0]].Bounds;
        for (const std::size_t i : members) {
            const ZvtTile::Group& group = tile.Groups[i];
            merged.VertexCount += group.Vertices;
            merged.IndexCount += group.Indices;
            merged.Bounds = Joined(merged.Bounds, group.Bounds);
        }
        merged.Vertices.resize(static_cast<std::size_t>(merged.VertexCount) * vertexSize);
        merged.Indices.resize(static_cast<std::size_t>(merged.IndexCount) * (merged.U16() ? 2 : 4));
        int vertexCount = 0, indexCount = 0;
        for (const std::size_t i : members) {
            const ZvtTile::Group& group = tile.Groups[i];
            Append(merged, tile, group, fileOf(group.Texture).Content, vertexCount, indexCount);
            plan.MergedGroups.insert(i);
        }
    }
    return plan;
}

Asset<Mesh> ArrayBatch::MakeMesh(Merged& merged) {
    const auto mesh = Platform::Make<Mesh>("merged " + std::to_string(merged.Names.size()));
    mesh->SetVertexLayout(merged.VertexCount, layout);
    mesh->WriteVertices(0, std::exchange(merged.Vertices, {}));
    mesh->SetIndexLayout(merged.IndexCount, merged.U16() ? 2 : 4);
    mesh->WriteIndices(0, std::exchange(merged.Indices, {}));
    const SubMesh all{
        .IndexCount = merged.IndexCount, .VertexCount = merged.VertexCount, .Box = merged.Bounds};
    mesh->SetSubMeshes({&all, 1});
    mesh->Box = merged.Bounds;
    return mesh;
}

Asset<TextureArray> ArrayBatch::MakeArray(Merged& merged) {
    Texture::Shape shape = merged.LayerShape;
    shape.Layers = static_cast<int>(merged.Slices.size());
    const auto array = std::make_shared<TextureArray>(shape, std::exchange(merged.Slices, {}));
    array->Name = merged.Names[0] + " +" + std::to_string(merged.Names.size() - 1);
    array->Wrap = WrapMode::Repeat;
    array->Filter = FilterMode::Trilinear;
    array->Anisotropy = 4;
    array->UploadAsIs();
    return Asset<TextureArray>(array);
}

}  // namespace Velmora::World
