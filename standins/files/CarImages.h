// A made-up car in made-up memory images, with which the car physics drives. None of their values is from the
// PC game.
#pragma once

#include "base/Bytes.h"
#include "physics/car/CarSpec.h"
#include "physics/car/FieldGrid.h"

namespace Velmora::Demo {

struct CarImages {
    ByteBuffer World, Pages;  // one car on its wheels, and what the routines read
    ByteBuffer AiBody;        // the template of other cars
};

CarImages MakeCarImages();
Exact::CarSpec MakeCarSpec();

// A box as large as the car's body, as a hull of vertices and triangles.
struct Hull {
    std::vector<float> Vertices;
    std::vector<std::uint16_t> Triangles;
};
Hull MakeCarHull();

// Ground in cells of 10 m, from x -60 to 160 and y -600 to 40. With a ramp it rises by 2 m between y -100 and
// -140; a car drives off along -y.
void AddGround(Exact::FieldGrid& grid, bool ramp);

}  // namespace Velmora::Demo
