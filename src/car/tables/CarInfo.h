// What the game data says of a car model, and the paints that cars can have. Any thread may ask.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

class CarInfo {
  public:
    // At first, the one of cars without any.
    struct Paint {
        int Id = 0, Type = 0;
        Platform::Colour Color{0.6f, 0.6f, 0.62f, 1};
        float Gloss = 0.7f;
        std::string Name = "none";
    };

    // By the car's folder; empty for an unknown one.
    static const CarInfo& Of(const std::string& folder);
    static std::optional<Paint> PaintById(int id);

    std::map<std::string, std::string, std::less<>> Values;  // by the name of the setting
    std::vector<int> DefaultPaints;

    float F(std::string_view tag, float fallback) const;  // the first number of the value
    std::vector<float> Floats(std::string_view tag) const;
    Paint DefaultPaint() const;
};

}  // namespace Velmora::World
