/*
 * Paints textures pixel by pixel from a colour function and writes them as PNG files into the
 * effect folder of the game data. A second function measures distances within a texture, for use
 * in such colour functions.
 */
#include "demo/effects/Textures.h"

#include <cmath>

#include "base/Files.h"
#include "data/GameData.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

void SaveTexture(const std::string& name, int edge, const std::function<Colour(float, float)>& colour) {
    const auto texture = Paint(name, edge, colour);
    const auto pixels = texture->Pixels();
    Files::Replace(World::GameData::Path("effect/" + name + ".png"),
                   EncodePng({edge, edge, {pixels.begin(), pixels.end()}}));
}

float Far(float u, float v, int columns, int rows) {
    const auto within = [](float part, int count) {
        const float at = part * static_cast<float>(count);
        // Takes the place within a column from 0..1 to -1..1, with 0 in the middle: for 4 columns,
        // 0.375 becomes 1.5 and then 0.
        return 2 * (at - std::floor(at)) - 1;
    };
    return std::hypot(within(u, columns), within(v, rows));
}

}  // namespace Velmora::Demo
