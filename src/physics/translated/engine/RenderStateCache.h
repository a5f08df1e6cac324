// The current state object of each kind; a new one that would change nothing is not applied. Kinds without a
// known name are called by their place in the cache.
#pragma once

#include "physics/translated/engine/RenderStates.h"

namespace Velmora::Exact::X86 {

struct RenderStateCache {
    static constexpr Field<RenderStateCache, Ptr<BlendState>> Blending{8};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State12{12};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State16{16};
    static constexpr Field<RenderStateCache, Ptr<LightingState>> Lighting{20};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State24{24};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State28{28};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State32{32};
};

inline constexpr Ptr<RenderStateCache> TheStateCache{0x1191570};

u32 SetBlending(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<BlendState> state);
u32 SetState12(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
u32 SetState16(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
u32 SetLighting(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<LightingState> state);
u32 SetState28(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
u32 SetState32(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);

// The next state of that kind is applied whatever it is.
void ForgetBlending(Cpu& cpu, Ptr<RenderStateCache> cache);
void ForgetState24(Cpu& cpu, Ptr<RenderStateCache> cache);

}  // namespace Velmora::Exact::X86
