// Helpers that create textures in code, such as icons, rounded corners and gradients.
#pragma once

#include <algorithm>
#include <cmath>

#include "platform/assets/Texture.h"

namespace Velmora::UI {

// A white texel. The Image that shows the texture gives it its colour.
inline Platform::Colour32 White(float alpha) {
    return {255, 255, 255, static_cast<std::uint8_t>(std::clamp(alpha, 0.0f, 1.0f) * 255)};
}

// Creates a texture. Calls colourAt(column, row) for the colour of each texel; (0, 0) is the lower left one.
// `levels` is the number of mip levels.
template <class F>
Platform::Asset<Platform::Texture2D> Paint(int width, int height, F colourAt, int levels = 1) {
    const auto texture = Platform::Make<Platform::Texture2D>(
        Platform::Texture::Shape{.Width = width, .Height = height, .Levels = levels});
    texture->Wrap = Platform::WrapMode::Clamp;
    auto texel = texture->Pixels().begin();
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; ++column) *texel++ = colourAt(column, row);
    texture->Upload();
    return texture;
}

// Returns the distance of p from the line segment between a and b.
inline float SegmentDistance(Platform::Vec2 p, Platform::Vec2 a, Platform::Vec2 b) {
    const float x = b.X - a.X;
    const float y = b.Y - a.Y;
    const float along = std::clamp(((p.X - a.X) * x + (p.Y - a.Y) * y) / (x * x + y * y), 0.0f, 1.0f);
    return std::hypot(p.X - a.X - along * x, p.Y - a.Y - along * y);
}

}  // namespace Velmora::UI
