#include "app/CarImageFiles.h"

#include <fmt/format.h>

#include "base/Errors.h"
#include "base/Files.h"
#include "physics/car/CarPhysics.h"

namespace Velmora::App {

// Lets a car drive into another one. The physics throw if the images are damaged, or if the addresses in them
// are those of another version of the PC program.
static void TryOut(const Demo::CarImages& images) {
    Exact::FieldGrid ground;
    Demo::AddGround(ground, false);
    Exact::CarPhysics car(images.World, images.Pages, ground);
    car.PutOnRoad({}, 0);
    car.Apply(Demo::MakeCarSpec());
    car.LoadAiTemplate(images.AiBody);
    const Demo::Hull hull = Demo::MakeCarHull();
    const auto other = car.AddAiBody(1000, hull.Vertices, hull.Triangles, std::array{0.0f, -4.0f, 0.0f},
                                     std::array<float, 9>{1, 0, 0, 0, 1, 0, 0, 0, 1}, std::array<float, 3>{},
                                     /*lift*/ false);
    car.SetThrottle(1);
    for (int tick = 0; tick < 300; ++tick) {
        car.BeginPairs();
        car.PairAi(other);
        car.Tick();
    }
}

Demo::CarImages ReadCarImages(const std::string& folder) {
    const auto read = [&folder](const char* name) { return Files::ReadAll(Files::Join(folder, name)); };
    Demo::CarImages images{read("world.bin"), read("pages.bin"), read("aibody.bin")};
    try {
        TryOut(images);
    } catch (const std::exception& error) {
        throw InvalidDataException(
            fmt::format("The physics images in {} are damaged, do not belong together, or are from another "
                        "version of the PC game ({}).",
                        folder, error.what()));
    }
    return images;
}

}  // namespace Velmora::App
