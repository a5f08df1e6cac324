/*
 * Reads a tile front to back: the mark, the number of groups, then two names, a flag, vertices and
 * indices for each group. No group states its length, so one must be read to its end before the
 * next can start. Load passes indices on unchecked.
 */
#include "formats/KqfTile.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <string_view>

#include "base/ByteReader.h"
#include "base/Errors.h"

namespace Velmora::World {

// Reads the number of the records that follow. Throws if the file is too short for them.
static std::size_t ReadCount(ByteReader& in, std::size_t bytesEach) {
    const std::int32_t count = in.I32();
    if (count < 0) throw InvalidDataException(fmt::format("count {} at {}", count, in.Position() - 4));
    // Dividing avoids a product that could overflow, and the limit stops a damaged count before
    // the caller allocates: with 100 bytes left and 28 each, at most 3 records pass.
    if (static_cast<std::size_t>(count) > in.Remaining() / bytesEach)
        throw EndOfDataException(fmt::format("{} records of {} bytes past the end", count, bytesEach));
    return static_cast<std::size_t>(count);
}

std::optional<KqfTile> KqfTile::Load(std::span<const std::uint8_t> data) {
    constexpr std::string_view magic = "KQF1";
    if (data.size() < magic.size() || !std::ranges::equal(data.first(magic.size()), magic)) return {};
    ByteReader in(data.subspan(magic.size()));
    KqfTile tile;
    for (std::int32_t groups = in.I32(); groups > 0; --groups) {
        Group group;
        group.Texture = in.ShortText();
        group.Light = in.ShortText();
        group.Alpha = in.U8() != 0;
        // 28 bytes are the seven floats read below.
        const std::size_t vertices = ReadCount(in, 28);
        group.Positions.resize(vertices);
        group.Uv.resize(vertices);
        group.Uv2.resize(vertices);
        for (std::size_t i = 0; i < vertices; ++i) {
            const auto v = in.Read<std::array<float, 7>>();
            group.Positions[i] = {v[0], v[1], v[2]};
            group.Uv[i] = {v[3], v[4]};
            group.Uv2[i] = {v[5], v[6]};
        }
        group.Indices.resize(ReadCount(in, 4));
        for (std::int32_t& index : group.Indices) index = in.I32();
        // Dropped only now, because the bytes of a group without triangles must still be consumed.
        if (!group.Positions.empty() && group.Indices.size() >= 3) tile.Groups.push_back(std::move(group));
    }
    return tile;
}

std::string KqfTile::Name(const std::string& area, int tx, int ty) {
    return fmt::format("{}_{:04}_{:04}", area, tx, ty);
}

std::pair<int, int> KqfTile::TileOf(float gameX, float gameY) {
    // The limits make the conversion to int safe for infinite values and NaN.
    const auto tileIndex = [](float value) {
        constexpr float farthest = 1e6f;
        // floor keeps negative positions apart: -1 gives tile 999, 0 gives 1000 and 1300 gives
        // 1002. With this order of arguments, min turns NaN into the upper limit.
        return static_cast<int>(std::max(-farthest, std::min(farthest, std::floor(value / Size)))) + 1000;
    };
    return {tileIndex(gameX), tileIndex(gameY)};
}

}  // namespace Velmora::World
