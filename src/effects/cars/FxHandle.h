// The base of all objects that FxManager returns as opaque handles: smoke, and emitters of bubbles.
#pragma once

namespace Velmora::World::FxPcSys {

struct FxHandle {
    virtual ~FxHandle() = default;
};

}  // namespace Velmora::World::FxPcSys
