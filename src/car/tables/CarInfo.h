// Information about a car model (carinfo/FOLDER.xml in the game data), and the paints that cars can have
// (paint_ids.txt). Any thread may use it.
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
    // The initial values are a light grey paint, for cars that have no default paint.
    struct Paint {
        int Id = 0, Type = 0;
        Platform::Colour Color{0.6f, 0.6f, 0.62f, 1};
        float Gloss = 0.7f;  // from 0 to 1
        std::string Name = "none";
    };

    // `folder` is the car's folder below "cars/". The result is empty if the car has no info file.
    static const CarInfo& Of(const std::string& folder);
    static std::optional<Paint> PaintById(int id);  // Returns nothing for an unknown id.

    // The texts of the XML elements by their tags, such as "passengerdoor". Elements that have attributes or
    // contain other elements are missing. If a tag occurs several times, its first element counts.
    std::map<std::string, std::string, std::less<>> Values;
    std::vector<int> DefaultPaints;  // paint ids

    // Returns the first word of a value as a number, or `fallback` if that is impossible.
    float F(std::string_view tag, float fallback) const;
    // Returns all numbers in a value.
    std::vector<float> Floats(std::string_view tag) const;
    // Returns the first of the default paints, or Paint() if there is none or its id is unknown.
    Paint DefaultPaint() const;
};

}  // namespace Velmora::World
