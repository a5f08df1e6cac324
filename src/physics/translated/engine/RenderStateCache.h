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
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State24{24};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State28{28};
    static constexpr Field<RenderStateCache, Ptr<StateBlock>> State32{32};
};

inline constexpr Ptr<RenderStateCache> TheStateCache{0x1191570};

// Each function applies a state object if it differs from the current one. The low byte of the result is 1 if
// it was applied.
u32 SetBlending(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<BlendState> state);
u32 SetState12(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
u32 SetState16(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
u32 SetLighting(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<LightingState> state);
u32 SetState28(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);
u32 SetState32(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state);

// Forgets the current state object of a kind, so that the next one is always applied.
void ForgetBlending(Cpu& cpu, Ptr<RenderStateCache> cache);
void ForgetState24(Cpu& cpu, Ptr<RenderStateCache> cache);

}  // namespace Velmora::Exact::X86
