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

    enum class Surface { Windows, AllOthers };

    // Adds the triangles of a model that have this surface. `isTurned` turns the model by 180 degrees about
    // the vertical axis, as the wheels of one side need it.
    void Add(const KqModel& model, Surface surface, const Vec3& offset = {}, bool isTurned = false) {
        const float sign = isTurned ? -1 : 1;
        for (std::size_t i = 0; i < model.Positions.size(); ++i) {
            const Vec3 p = model.Positions[i];
            const Vec3 n = model.Normals[i];
            const Vec3 position = GameData::ToEngine(Vec3{sign * p.X, sign * p.Y, p.Z} + offset);
            const Vec3 normal = GameData::ToEngine({sign * n.X, sign * n.Y, n.Z});
            Vertices(position.X, position.Y, position.Z);
            Vertices(normal.X, normal.Y, normal.Z);
            Vertices(~0u);  // white
            Vertices(model.Uvs[i].X, 1 - model.Uvs[i].Y);
        }
        constexpr int windowMaterial = 1;
        for (const KqModel::Submesh& submesh : model.Submeshes) {
            if ((submesh.Material == windowMaterial) != (surface == Surface::Windows)) continue;
            // The conversion to engine space mirrors the triangles, so their corners need the reverse order.
            for (int i = submesh.IndexCount - 1; i >= 0; --i)
                Indices(VertexCount + submesh.FirstVertex +
                        model.Indices[static_cast<std::size_t>(submesh.FirstIndex + i)]);
            IndexCount += submesh.IndexCount;
        }
        VertexCount += static_cast<int>(model.Positions.size());
    }
};

}  // namespace

ByteBuffer WriteBakedCar(const KqModel& body, const KqModel& wheel, const World::Pixels& atlas) {
    using enum BakedMesh::Surface;
    BakedMesh paint, glass;
    paint.Add(body, AllOthers);
    glass.Add(body, Windows);
    StreamWriter w;
    w('A', 'I', 'B', '1').Zeros(12)(0.0f);
    std::vector<Vec3> wheelPositions;
    for (const auto& [kind, position] : body.Mounts)
        if (kind <= 1) wheelPositions.push_back(position);  // The kinds 0 and 1 are wheels.
    w(static_cast<int>(wheelPositions.size()));
    for (const Vec3& position : wheelPositions) {
        paint.Add(wheel, AllOthers, position, position.X > 0);
        const Vec3 pivot = GameData::ToEngine(position);
        w(pivot.X, pivot.Y, pivot.Z, 0.0f);
    }
    w(std::uint8_t{1});

    StreamWriter data;
    const Vec3 low = GameData::ToEngine(body.BoundsMin);
    const Vec3 high = GameData::ToEngine(body.BoundsMax);
    for (const BakedMesh* mesh : {&paint, &glass, &paint, &glass}) {
        w(mesh->VertexCount, mesh->IndexCount, std::uint8_t{0})(low.X, low.Y, low.Z, high.X, high.Y, high.Z);
        data.Append(mesh->Vertices).Append(mesh->Indices);
    }
    w(World::PaintAtlas::Edge, World::PaintAtlas::Edge, 1, 1)(0, 0, 0, 0);
    for (const Colour32& c : atlas) data(c.R, c.G, c.B, c.A);
    w(static_cast<int>(data.Bytes.size()));
    // The file contains the compressed data without the header and the trailer of Gzip.
    const ByteBuffer packed = Gzip(data.Bytes);
    w.Bytes.insert(w.Bytes.end(), packed.begin() + 10, packed.end() - 8);
    return w.Bytes;
}

}  // namespace Velmora::Demo
