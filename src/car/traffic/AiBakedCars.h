// Baked traffic cars: models that were prepared ahead of time, so that the renderer can draw many of them at
// once. Each has one mesh for the body and one for the windows, both in a near and a far version. Traffic
// cars without a baked model are built by CarBuilder::BuildAi. Main thread only.
//
//     const AiBakedCars::Row* row = AiBakedCars::RowOf(carId);
//     if (row && AiBakedCars::Ready(*row))  // call this in each frame until it returns true
//         if (auto model = AiBakedCars::Make(*row)) ...
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/assets/Mesh.h"

namespace Velmora::World {

class AiBakedCars {
  public:
    // A car in the index of baked cars. Several cars can share one model file.
    struct Row {
        std::string File;             // the name of the model file, without folder and extension
        Platform::Colour P1, P2, P3;  // the car's paints
        float Gloss = 0;              // the gloss of the first paint, from 0 to 1
    };
    struct Model {
        Platform::Asset<Platform::Mesh> NearBody, NearGlass, FarBody, FarGlass;  // null if the mesh is empty
        Platform::Asset<Platform::Material> Body, Glass;
        // Pivots are the positions of the wheels, in the space of the meshes. Lift, Bottoms (one for each
        // wheel) and HasFar are copied from the file for the game logic. What they measure is unknown.
        float Lift = 0;
        std::vector<Platform::Vec3> Pivots;
        std::vector<float> Bottoms;
        bool HasFar = false;
    };

    // Returns nullptr if there is no baked model for this car, if the device cannot draw baked models, or
    // with the start word "-nobakedai".
    static const Row* RowOf(int carId);
    // Returns whether Make can be called for the row. If its file has not been read yet, starts to read it on
    // a worker thread.
    static bool Ready(const Row& row);
    // Returns whether Make has already dealt with the row's file: the model exists, or the file is missing or
    // damaged.
    static bool Built(const Row& row);
    // Returns the model of the row's file. Call Ready first, until it returns true. If Make is called before
    // that, the file counts as damaged until the app is restarted, or Make throws an ArgumentException if
    // Ready was never called. Returns nullptr if the file is missing or damaged, or if the disk could not
    // read it. In the last case, the next call of Ready reads the file again.
    static std::shared_ptr<const Model> Make(const Row& row);

    // Returns the material for the shadows below all baked cars. It keeps the texture of the first call.
    // Returns null if the app has no such material.
    static Platform::Asset<Platform::Material> ShadowMaterial(
        const Platform::Asset<Platform::Texture>& texture);
};

}  // namespace Velmora::World
