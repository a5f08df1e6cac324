// Makes memory images of a made-up PC program with a made-up car, so that the car physics (CarPhysics) can
// drive without the real images. None of their values come from the PC game.
#pragma once

#include "base/Bytes.h"
#include "physics/car/CarSpec.h"
#include "physics/car/FieldGrid.h"

namespace Velmora::Demo {

// The contents of the three files that CarPhysics needs.
struct CarImages {
    ByteBuffer World;   // world.bin: a world with one car and its wheels
    ByteBuffer Pages;   // pages.bin: the constants and vtables that the routines read
    ByteBuffer AiBody;  // aibody.bin: the template for other cars
};

// Where the car is when its memory is saved. Real images have it somewhere in the city, turned and driving.
// For tests of the physics, it stands at the origin of physics space, with its nose at -y.
enum class SavedCar { AtOrigin, InCity };

CarImages MakeCarImages(SavedCar place = SavedCar::AtOrigin);
Exact::CarSpec MakeCarSpec();

// A box of the same size as the car's body, as the arguments of CarPhysics::SetHull and AddAiBody.
struct Hull {
    std::vector<float> Vertices;
    std::vector<std::uint16_t> Triangles;
};
Hull MakeCarHull();

// Adds ground from x = -60 to 160 m and from y = -600 to 40 m. It is flat, unless `hasRamp` raises it by 2 m
// from y = -100 to -140. A car at the origin starts to drive towards -y.
void AddGround(Exact::FieldGrid& grid, bool hasRamp);

}  // namespace Velmora::Demo
