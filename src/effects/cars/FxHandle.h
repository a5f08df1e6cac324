// What the game logic holds of a smoke or a source of bubbles, without knowing which.
#pragma once

namespace Velmora::World::FxPcSys {

struct FxHandle {
    virtual ~FxHandle() = default;
};

}  // namespace Velmora::World::FxPcSys
