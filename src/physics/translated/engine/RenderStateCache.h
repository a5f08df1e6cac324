// Remembers the current state object of each kind, so that a new object that would change nothing is not
// applied. If it is not known what a kind of state objects does, its name has the offset in the cache, such
// as State12.
#pragma once

#include "physics/translated/engine/RenderStates.h"

namespace Velmora::Exact::X86 {

struct RenderStateCache {
    static constexpr Field<RenderStateCache, Ptr<BlendState>> Blending{8};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State12{12};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State16{16};
    static constexpr Field<RenderStateCache, Ptr<LightingState>> Lighting{20};
    static constexpr Field<RenderStateCache, Ptr<MaterialState>> Material{24};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State28{28};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State32{32};
};

inline constexpr Ptr<RenderStateCache> TheStateCache{0x1191570};

// Applies a blending state, unless it has the same effect as the current one. The low byte of the result is 1
// if it was applied; the following functions return the same.
u32 SetBlending(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<BlendState> state);

// Applies a state object of an unknown kind, which the cache stores at offset 12.
u32 SetState12(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
// Applies a state object of an unknown kind, which the cache stores at offset 16.
u32 SetState16(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
// Applies a lighting state, unless SameLighting finds it equal to the current one.
u32 SetLighting(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<LightingState> state);
// Applies a state object of an unknown kind, which the cache stores at offset 28.
u32 SetState28(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
// Applies a state object of an unknown kind, which the cache stores at offset 32.
u32 SetState32(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);

// Forgets the current blending state, so that the next one is always applied.
void ForgetBlending(Cpu& cpu, Ptr<RenderStateCache> cache);
// Forgets the current material, so that the next one is always applied.
void ForgetMaterial(Cpu& cpu, Ptr<RenderStateCache> cache);

}  // namespace Velmora::Exact::X86
