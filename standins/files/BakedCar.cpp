#include "standins/files/BakedCar.h"

#include "base/Compression.h"
#include "data/GameData.h"
#include "standins/files/StreamWriter.h"

namespace Velmora::Demo {

using namespace Platform;
using Testing::StreamWriter;
using World::GameData, World::KqModel;

namespace {

struct BakedMesh {
    StreamWriter Vertices, Indices;
    int VertexCount = 0, IndexCount = 0;

    // The pieces of that material, or all others; half turned or not.
    void Add(const KqModel& model, int material, bool isThat, const Vec3& at = {}, bool isTurned = false) {
        const float side = isTurned ? -1 : 1;
        for (std::size_t i = 0; i < model.Positions.size(); ++i) {
            const Vec3 p = model.Positions[i], n = model.Normals[i];
            const Vec3 place = GameData::ToEngine(Vec3{side * p.X, side * p.Y, p.Z} + at),
                       normal = GameData::ToEngine({side * n.X, side * n.Y, n.Z});
            Vertices(place.X, place.Y, place.Z)(normal.X, normal.Y, normal.Z)(~0u)(model.Uvs[i].X,
                                                                                   1 - model.Uvs[i].Y);
        }
        for (const KqModel::Submesh& piece : model.Submeshes) {
            if ((piece.Material == material) != isThat) continue;
            // The other way round, since the engine's space is mirrored.
            for (int i = piece.IndexCount - 1; i >= 0; --i)
                Indices(VertexCount + piece.FirstVertex +
                        model.Indices[static_cast<std::size_t>(piece.FirstIndex + i)]);
            IndexCount += piece.IndexCount;
        }
        VertexCount += static_cast<int>(model.Positions.size());
    }
};

}  // namespace

ByteBuffer WriteBakedCar(const KqModel& body, const KqModel& wheel, const World::Pixels& atlas) {
    constexpr int window = 1;
    BakedMesh paint, glass;
    paint.Add(body, window, false);
    glass.Add(body, window, true);
    StreamWriter w;
    w('A', 'I', 'B', '1').Zeros(12)(0.0f);
    std::vector<Vec3> wheels;
    for (const auto& [kind, at] : body.Mounts)
        if (kind <= 1) wheels.push_back(at);
    w(static_cast<int>(wheels.size()));
    for (const Vec3& at : wheels) {
        paint.Add(wheel, window, false, at, at.X > 0);
        const Vec3 pivot = GameData::ToEngine(at);
        w(pivot.X, pivot.Y, pivot.Z, 0.0f);
    }
    w(std::uint8_t{1});

    StreamWriter data;
    const Vec3 low = GameData::ToEngine(body.BoundsMin), high = GameData::ToEngine(body.BoundsMax);
    for (const BakedMesh* mesh : {&paint, &glass, &paint, &glass}) {
        w(mesh->VertexCount, mesh->IndexCount, std::uint8_t{0})(low.X, low.Y, low.Z, high.X, high.Y, high.Z);
        data.Append(mesh->Vertices).Append(mesh->Indices);
    }
    w(World::PaintAtlas::Edge, World::PaintAtlas::Edge, 1, 1)(0, 0, 0, 0);
    for (const Colour32& c : atlas) data(c.R, c.G, c.B, c.A);
    w(static_cast<int>(data.Bytes.size()));
    const ByteBuffer packed = Gzip(data.Bytes);  // without its head and end
    w.Bytes.insert(w.Bytes.end(), packed.begin() + 10, packed.end() - 8);
    return w.Bytes;
}

}  // namespace Velmora::Demo
