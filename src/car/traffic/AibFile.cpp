/*
 * Parses the header of a baked car in the order of its fields, then unpacks the rest of the file
 * into Data. The meshes and textures stay raw bytes there, described by the counts and shapes from
 * the header. All reads share one position, so moving or dropping one shifts everything after it.
 */
#include "car/traffic/AibFile.h"

#include <algorithm>

#include "base/ByteReader.h"
#include "base/Compression.h"
#include "base/Errors.h"

namespace Velmora::World {

using namespace Platform;

namespace {

Vec3 ReadPoint(ByteReader& in) {
    const float x = in.F32();
    const float y = in.F32();
    const float z = in.F32();
    return {x, y, z};
}

Texture::Shape ReadShape(ByteReader& in) {
    Texture::Shape shape;
    shape.Width = in.I32();
    shape.Height = in.I32();
    shape.Layers = in.I32();
    shape.Levels = in.I32();
    return shape;
}

constexpr std::uint64_t maxDeflateRatio = 1032;  // the best that Deflate can do

}  // namespace

AibFile AibFile::Parse(std::span<const std::uint8_t> file) {
    ByteReader in(file);
    for (const char c : {'A', 'I', 'B', '1'})
        if (in.Remaining() == 0 || in.U8() != c) throw InvalidDataException("not an AIB1 file");
    in.Skip(12);
    AibFile car;
    car.Lift = in.F32();
    const int wheels = in.I32();
    // Pivots has a fixed size, so the count must be checked before the loop writes to it.
    if (wheels < 0 || static_cast<std::size_t>(wheels) > car.Pivots.size())
        throw IndexException("a car with " + std::to_string(wheels) + " wheels");
    for (int i = 0; i < wheels; ++i) {
        const Vec3 pivot = ReadPoint(in);
        car.Pivots[static_cast<std::size_t>(i)] = {pivot.X, pivot.Y, pivot.Z, 0};
        car.Bottoms.push_back(in.F32());
    }
    car.HasFar = in.U8() != 0;
    for (MeshHeader& mesh : car.Meshes) {
        mesh.Vertices = in.I32();
        mesh.Indices = in.I32();
        mesh.HasShortIndices = in.U8() != 0;
        // Two statements fix the order of the reads. As arguments of one call, they could run in
        // either order.
        const Vec3 low = ReadPoint(in);
        const Vec3 high = ReadPoint(in);
        mesh.Box = BoundsOf(low, high);
    }
    car.Atlas = ReadShape(in);
    car.Part = ReadShape(in);
    const std::int32_t size = in.I32();
    const auto packed = in.ReadBytes(in.Remaining());
    // 100 packed bytes can give at most 103,200, so a larger claim is refused before any memory is
    // allocated.
    if (size < 0 || static_cast<std::uint64_t>(size) > packed.size() * maxDeflateRatio)
        throw EndOfDataException("short file");
    // A damaged file may claim a size that is far too large. So begin with a small buffer and enlarge it as
    // long as there are data for it.
    for (std::size_t buffer = 8 * packed.size(); car.Data.size() < static_cast<std::size_t>(size);
         buffer *= 4) {
        // With 1,000 packed bytes and a size of 100,000, the buffer grows from 8,000 to 32,000 and
        // then to 100,000. Each round unpacks from the start again.
        car.Data.resize(std::min(buffer, static_cast<std::size_t>(size)));
        if (InflateInto(packed, car.Data) < car.Data.size()) throw EndOfDataException("short file");
    }
    return car;
}

}  // namespace Velmora::World
