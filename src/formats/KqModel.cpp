#include "formats/KqModel.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "base/Errors.h"
#include "formats/ObjectStream.h"

namespace Velmora::World {

using Platform::Vec2;
using Platform::Vec3;

namespace {

constexpr std::uint32_t modelClass = ObjectStream::ClassId("ReCarData");
constexpr std::uint32_t controllerClass = ObjectStream::ClassId("PRSTontroller");

constexpr float shortestInterval = 0.00001f;  // seconds between two keys, to avoid a division by 0

// ---- Rotation keys

float Seconds(const KeyTrack& axis, std::size_t key) { return static_cast<float>(axis.Time(key)) / 1000; }

// Computes the angle about one axis. The time must not decrease from one call of At to the next.
class Axis {
  public:
    explicit Axis(const KeyTrack& keys) : _keys(keys) {}

    float At(float t) {
        const std::size_t count = _keys.Count();
        if (count == 0) return 0;
        if (t <= Seconds(_keys, 0)) return _keys.Value(0);
        while (_next < count && Seconds(_keys, _next) <= t) ++_next;
        if (_next == count) return _keys.Value(count - 1);
        const float from = Seconds(_keys, _next - 1);
        const float to = Seconds(_keys, _next);
        const float start = _keys.Value(_next - 1);
        return start + (_keys.Value(_next) - start) * (t - from) / std::max(to - from, shortestInterval);
    }

  private:
    const KeyTrack& _keys;
    std::size_t _next = 1;  // the first key after the time of the last call
};

// Reads the keys of the angle about one axis. Checks their type itself because other code may depend on the
// exact text of this exception, and the text of ObjectStream::KeySize also names the row.
KeyTrack ReadAxis(ObjectStream& in) {
    const std::uint32_t type = in.U32();
    const std::uint32_t count = in.U32();
    if (!ObjectStream::HasKeyType(0, type)) throw NotSupportedException(fmt::format("key type {}", type));
    return in.ReadKeys(0, type, count);
}

// Reads a rotation that has separate keys for each axis. The part gets a key at each time at which one of the
// axes has a key.
void ReadAngles(ObjectStream& in, KqModel::Part& part) {
    in.SkipCompoundHead(2);
    const std::array<KeyTrack, 3> tracks{ReadAxis(in), ReadAxis(in), ReadAxis(in)};
    for (const KeyTrack& axis : tracks)
        for (std::size_t i = 0; i < axis.Count(); ++i) part.T.push_back(Seconds(axis, i));
    std::ranges::sort(part.T);
    part.T.erase(std::unique(part.T.begin(), part.T.end()), part.T.end());
    Axis x(tracks[0]), y(tracks[1]), z(tracks[2]);
    for (const float t : part.T) part.Euler.push_back({x.At(t), y.At(t), z.At(t)});
}

void ReadPartController(ObjectStream& in, KqModel::Part& part) {
    const auto header = in.ReadHeader();
    if (!header.IsNew) return;
    if (header.ClassId != controllerClass)
        throw NotSupportedException(fmt::format("part controller 0x{:08x}", header.ClassId));
    in.Skip(32);
    if (in.U8()) in.SkipTrack(1);
    if (in.U8() && in.ReadInlineHeader(ObjectStream::UnknownTags::CountAsReferences).IsNew) {
        const std::uint32_t type = in.U32();
        const std::uint32_t count = in.U32();
        if (ObjectStream::KeySize(2, type) == ObjectStream::Compound)
            ReadAngles(in, part);
        else
            in.SkipKeys(2, type, count);
    }
    if (in.U8()) in.SkipTrack(1);
    in.Skip(24);
}

// ---- The model

// Reads groups of records. Each group starts with its number and the number of its records. 0xFF marks the
// end. Calls readRecord(group, index) for each record.
template <class F> void ReadGroups(ObjectStream& in, F readRecord) {
    for (int group; (group = in.U8()) != 0xFF;) {
        const int count = in.U8();
        for (int i = 0; i < count; ++i) readRecord(group, i);
    }
}

template <class T, class F> void ReadArray(ObjectStream& in, std::vector<T>& values, F read) {
    values.resize(in.U16());
    for (T& value : values) value = read();
}

KqModel ReadModel(ObjectStream& in) {
    KqModel model;
    in.Skip(1);
    ReadGroups(in, [&](int slot, int index) {
        KqModel::Part& part = model.Parts.emplace_back();
        part.Slot = slot;
        part.Index = index;
        in.Skip(2 + 9 * 4);
        part.Pivot = in.V3();
        in.Skip(3 * 4 + 96);
        if (in.U8()) ReadPartController(in, part);
    });
    ReadGroups(in, [&](int kind, int) {
        float m[12];  // three rows, each with three numbers of a matrix and one of the position
        for (float& value : m) value = in.F32();
        const auto scale = [&m](int column) {
            return std::sqrt(m[column] * m[column] + m[column + 4] * m[column + 4] +
                             m[column + 8] * m[column + 8]);
        };
        model.Mounts.emplace_back(kind, Vec3{m[3], m[7], m[11]});
        model.MountScales.push_back({scale(0), scale(1), scale(2)});
    });
    ReadArray(in, model.Submeshes, [&] {
        std::uint16_t w[14];
        for (std::uint16_t& word : w) word = in.U16();
        return KqModel::Submesh{w[0] & 0xFF, w[0] >> 8, w[1] & 0xFF, w[2], w[3], w[5], w[13]};
    });
    model.BoundsMin = in.V3();
    model.BoundsMax = in.V3();
    ReadArray(in, model.Positions, [&] { return in.V3(); });
    ReadArray(in, model.Normals, [&] { return in.V3(); });
    ReadArray(in, model.Colors, [&] { return in.U32(); });
    ReadArray(in, model.Uvs, [&] {
        const float u = in.F32();
        return Vec2{u, in.F32()};
    });
    ReadArray(in, model.Indices, [&] { return int{in.U16()}; });
    // All sub-meshes of a damaged file can have the same indices. Without a limit, the meshes of a small file
    // could then fill the memory.
    constexpr std::size_t most = 20'000'000;
    std::size_t indexCount = 0;
    for (const KqModel::Submesh& submesh : model.Submeshes) {
        const auto end =
            std::min(model.Indices.size(), static_cast<std::size_t>(submesh.FirstIndex + submesh.IndexCount));
        for (auto i = static_cast<std::size_t>(submesh.FirstIndex); i < end; ++i) {
            model.Indices[i] += submesh.FirstVertex;  // in the file, they count from this vertex
            ++indexCount;
        }
        if (indexCount > most) throw InvalidDataException("more triangles than can be");
    }
    return model;
}

}  // namespace

Vec3 KqModel::Part::At(float t) const {
    if (T.empty()) return {};
    if (t <= T[0]) return Euler[0];
    const auto next = static_cast<std::size_t>(std::ranges::upper_bound(T, t) - T.begin());
    if (next == T.size()) return Euler.back();
    const Vec3& from = Euler[next - 1];
    const Vec3& to = Euler[next];
    return from + (to - from) * ((t - T[next - 1]) / std::max(T[next] - T[next - 1], shortestInterval));
}

std::optional<KqModel> KqModel::ReadObject(ObjectStream& in) {
    const auto header = in.ReadHeader();
    if (!header.IsNew) return {};
    if (header.ClassId == modelClass) return ReadModel(in);
    if (header.ClassId != controllerClass) in.ThrowUnknownClass(header.ClassId);
    in.Skip(32);
    for (const int row : {1, 2, 1})
        if (in.U8()) in.SkipTrack(row);
    in.Skip(24);
    return {};
}

KqModel KqModel::Load(std::span<const std::uint8_t> bytes) {
    ObjectStream in(bytes);
    if (auto model = ReadObject(in)) return std::move(*model);
    throw InvalidDataException("no model object");
}

}  // namespace Velmora::World
