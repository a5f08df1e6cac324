// Builds traffic cars. They have plain colours, and standard parts except for the wheels and rear lights.
#include "car/building/CarBuilder.h"
#include "car/building/CarCatalog.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// A rear light of 0 gives an empty set, not an entry with the value 0; 3 gives the single entry
// "rearlight" = 3.
CarBuilder::PartIds PartsWith(int rearlight) {
    return rearlight == 0 ? CarBuilder::PartIds{} : CarBuilder::PartIds{{"rearlight", rearlight}};
}

}  // namespace

// Returns null for an id that the catalogue lacks. Folder, parts and wheel are worked out exactly
// as in BuildAi, so change both together.
std::unique_ptr<CarBuilder::Prep> CarBuilder::PrepareAi(int carId, int wheel, int rearlight) {
    const CarCatalog::Entry* entry = CarCatalog::ById(carId);
    return entry ? Prepare(entry->Folder, 1, PartsWith(rearlight), wheel) : nullptr;
}

std::optional<CarBuilder::Built> CarBuilder::BuildAi(int carId, const Colour& paint1, const Colour& paint2,
                                                     const Colour& paint3, float gloss, int wheel,
                                                     int rearlight) {
    const CarCatalog::Entry* entry = CarCatalog::ById(carId);
    if (!entry) return {};
    // This paint is made here instead of looked up by id. It carries only the first colour; the
    // other two go to Build separately.
    const CarInfo::Paint paint{0, 0, paint1, gloss, "ai"};
    return Build(entry->Folder, paint1, paint2, 1, paint, PartsWith(rearlight), wheel, paint3);
}

}  // namespace Velmora::World
