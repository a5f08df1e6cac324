#include "world/city/ArrayBatch.h"

#include <algorithm>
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
constexpr std::size_t layerAt = 20;  // behind position and first texture coordinates

struct Picture {
    std::optional<ByteBuffer> File;
    std::optional<Texture::Shape> Shape;
};

void Append(ArrayBatch::Merged& merged, const ZvtTile& tile, const ZvtTile::Group& group,
            const ByteBuffer& file, int& vertexBase, int& indexBase) {
    auto layer = std::ranges::find(merged.Names, group.Texture);
    if (layer == merged.Names.end()) {
        merged.Names.push_back(group.Texture);
        merged.Slices.push_back(file);
        layer = merged.Names.end() - 1;
    }
    const auto number = static_cast<float>(layer - merged.Names.begin());
    std::uint8_t* vertex = merged.Vertices.data() + static_cast<std::size_t>(vertexBase) * vertexSize;
    const std::uint8_t* from = tile.Data.data() + group.VertexAt;
    for (int i = 0; i < group.Vertices; ++i, vertex += vertexSize, from += ZvtTile::VertexSize) {
        std::memcpy(vertex, from, layerAt);
        StoreLittle(vertex + layerAt, number);
        std::memcpy(vertex + layerAt + sizeof number, from + layerAt, ZvtTile::VertexSize - layerAt);
    }
    for (int i = 0; i < group.Indices; ++i) {
        const std::uint8_t* stored =
            &tile.Data[group.IndexAt + static_cast<std::size_t>(i * group.IndexSize)];
        const std::uint32_t index =
            (group.IndexSize == 2 ? LoadLittle<std::uint16_t>(stored) : LoadLittle<std::uint32_t>(stored)) +
            static_cast<std::uint32_t>(vertexBase);
        const auto at = static_cast<std::size_t>(indexBase + i);
        if (merged.U16())
            StoreLittle(&merged.Indices[at * 2], static_cast<std::uint16_t>(index));
        else
            StoreLittle(&merged.Indices[at * 4], index);
    }
    vertexBase += group.Vertices;
    indexBase += group.Indices;
}

}  // namespace

// The file switches batching off by being there, whatever it contains. It usually is not, so a disk that does
// not answer counts as "no".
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

ArrayBatch::Plan ArrayBatch::Make(const ZvtTile& tile, const TextureFile& kqtBytes,
                                  const std::function<bool(std::size_t)>& skip) {
    std::map<std::string, Picture> pictures;
    const auto pictureOf = [&](const std::string& texture) -> const Picture& {
        const auto [at, isNew] = pictures.try_emplace(texture);
        if (isNew) try {
                at->second.File = kqtBytes(texture);
                if (at->second.File) at->second.Shape = Kqt::Head(*at->second.File);
            } catch (const std::exception&) {
                // A picture that cannot be read is drawn on its own.
            }
        return at->second;
    };

    using Key = std::tuple<std::string, bool, int, int, TextureFormat, int>;
    std::vector<std::pair<Key, std::vector<std::size_t>>> buckets;
    for (std::size_t i = 0; i < tile.Groups.size(); ++i) {
        const ZvtTile::Group& group = tile.Groups[i];
        if (group.Texture.empty() || (skip && skip(i))) continue;
        const auto& shape = pictureOf(group.Texture).Shape;
        if (!shape) continue;
        const bool isCut = group.Alpha || group.Texture.ends_with('@');
        const Key key(isCut ? "" : group.Light, isCut, shape->Width, shape->Height, shape->Format,
                      shape->Levels);
        auto bucket = std::ranges::find(buckets, key, [](const auto& entry) { return entry.first; });
        if (bucket == buckets.end()) bucket = buckets.insert(bucket, {key, {}});
        bucket->second.push_back(i);
    }

    Plan plan;
    for (const auto& [key, members] : buckets) {
        if (members.size() < 2) continue;
        Merged& merged = plan.Groups.emplace_back();
        merged.Light = std::get<0>(key);
        merged.Cut = std::get<1>(key);
        merged.Picture = *pictureOf(tile.Groups[members[0]].Texture).Shape;
        merged.Bounds = tile.Groups[members[0]].Bounds;
        for (const std::size_t i : members) {
            const ZvtTile::Group& group = tile.Groups[i];
            merged.VertexCount += group.Vertices;
            merged.IndexCount += group.Indices;
            merged.Bounds = Joined(merged.Bounds, group.Bounds);
        }
        merged.Vertices.resize(static_cast<std::size_t>(merged.VertexCount) * vertexSize);
        merged.Indices.resize(static_cast<std::size_t>(merged.IndexCount) * (merged.U16() ? 2 : 4));
        int vertexBase = 0, indexBase = 0;
        for (const std::size_t i : members) {
            Append(merged, tile, tile.Groups[i], *pictureOf(tile.Groups[i].Texture).File, vertexBase,
                   indexBase);
            plan.MergedGroups.insert(i);
        }
    }
    return plan;
}

Asset<Mesh> ArrayBatch::MakeMesh(Merged& m) {
    const auto mesh = Platform::Make<Mesh>("merged " + std::to_string(m.Names.size()));
    mesh->SetVertexLayout(m.VertexCount, layout);
    mesh->WriteVertices(0, std::exchange(m.Vertices, {}));
    mesh->SetIndexLayout(m.IndexCount, m.U16() ? 2 : 4);
    mesh->WriteIndices(0, std::exchange(m.Indices, {}));
    const SubMesh all{.IndexCount = m.IndexCount, .VertexCount = m.VertexCount, .Box = m.Bounds};
    mesh->SetSubMeshes({&all, 1});
    mesh->Box = m.Bounds;
    return mesh;
}

Asset<TextureArray> ArrayBatch::MakeArray(Merged& m) {
    Texture::Shape shape = m.Picture;
    shape.Layers = static_cast<int>(m.Slices.size());
    const auto array = Platform::Make<TextureArray>(shape);
    array->Name = m.Names[0] + " +" + std::to_string(m.Names.size() - 1);
    array->Wrap = WrapMode::Repeat;
    array->Filter = FilterMode::Trilinear;
    array->Anisotropy = 4;
    const auto slices = std::exchange(m.Slices, {});
    for (int layer = 0; layer < shape.Layers; ++layer) {
        auto levels = std::span(slices[static_cast<std::size_t>(layer)]).subspan(Kqt::HeadSize);
        for (int level = 0; level < shape.Levels; ++level) {
            array->SetLevel(layer, level, levels);
            levels = levels.subspan(shape.BytesOfLevel(level));
        }
    }
    array->UploadAsIs();
    array->DropPixels();
    return array;
}

}  // namespace Velmora::World
