// Traffic cars that come ready-made: one mesh for the body and one for the windows, near and far, drawn many
// at once. Without them traffic is built as other cars are. For the main thread.
//
//     const AiBakedCars::Row* row = AiBakedCars::RowOf(carId);
//     if (row && AiBakedCars::Ready(*row))   // asked once a frame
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
    // A car, which may share its file with others.
    struct Row {
        std::string File;
        Platform::Colour P1, P2, P3;
        float Gloss = 0;
    };
    struct Model {
        Platform::Asset<Platform::Mesh> NearBody, NearGlass, FarBody, FarGlass;  // none for an empty one
        Platform::Asset<Platform::Material> Body, Glass;
        float Lift = 0;
        std::vector<Platform::Vec3> Pivots;  // of the wheels
        std::vector<float> Bottoms;
        bool HasFar = false;
    };

    static const Row* RowOf(int carId);  // or none
    // Starts to read its file.
    static bool Ready(const Row& row);
    static bool Built(const Row& row);
    // Returns the model of the row's file. Call Ready first, until it returns true. Returns nullptr if the
    // file is missing or damaged, or if the disk could not read it. In the last case, the next call of Ready
    // reads the file again.
    static std::shared_ptr<const Model> Make(const Row& row);

    // One for all cars, with the first texture that was given; none where the package has none.
    static Platform::Asset<Platform::Material> ShadowMaterial(const Platform::Asset<Platform::Texture>& tex);
};

}  // namespace Velmora::World
