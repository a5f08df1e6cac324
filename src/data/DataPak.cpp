/*
 * Decides whether packs are used and where they are. The answers are kept from the first call, so
 * Device must be filled before. Store returns nullptr without packs.
 */
#include "data/DataPak.h"

#include "data/Device.h"
#include "data/GameData.h"

namespace Velmora::World {

bool DataPak::On() {
    static const bool on = Device::Current().IsPhone || StartWords::Has("-pak");
    return on;
}

std::string DataPak::Root() {
    static const std::string root =
        StartWords::After("-pakroot").value_or(Files::Join(Device::Current().DataFolder, "paks"));
    return root;
}

PackStore* DataPak::Store() {
    if (!On()) return nullptr;
    static PackStore store(Root());
    return &store;
}

}  // namespace Velmora::World
