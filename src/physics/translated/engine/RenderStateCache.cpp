/*
 * Applies state objects to the render device only when they would change something. Each setter
 * gives SetCached its field in the cache, a comparison for that kind of state and the function
 * that applies it. SetCached decides in order: the same object, an object with equal effect, or a
 * new one that is stored and applied. The two Forget functions clear a field, which makes
 * SetCached skip both comparisons the next time.
 */
#include "physics/translated/engine/RenderStateCache.h"

namespace Velmora::Exact::X86 {

namespace {

// Applies a state object unless it is the current one or same(current) is true.
template <class State, class Same, class Apply>
u32 SetCached(Cpu& cpu, Ptr<Ptr<State>> field, Ptr<State> state, Same same, Apply apply) {
    const Ptr<State> current = cpu.Get(field);
    // Compares addresses only, so an object that was modified after it was applied is not applied
    // again. The low byte of the result is 0: a current object at 0x1234 gives 0x1200.
    if (current && current == state) return current.Address & ~0xFFu;
    // The field keeps pointing to the older, equal object, and the new one is not stored.
    if (current && same(current)) return 0;
    // Only the address is stored, and no reference is counted here. A later call reads the old
    // object through same(current), so it must still exist then, or the field must have been
    // cleared.
    cpu.Put(field, state);
    apply();
    // The upper bytes are whatever apply left in eax. Callers may use only the low byte.
    return (cpu.eax & ~0xFFu) | 1;
}

}  // namespace

u32 SetBlending(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<BlendState> state) {
    return SetCached(
        cpu, cache->*RenderStateCache::Blending, state,
        [&](Ptr<BlendState> current) { return SameBlending(cpu, current, state); },
        [&] { ApplyState<0>(cpu, state); });
}
ROUTINE(00DC82D9, Thiscall, SetBlending)

u32 SetState12(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state) {
    // The slot passed to ApplyState does not follow the offset in the cache: offsets 12, 16, 28
    // and 32 go with slots 4, 3, 2 and 1.
    return SetCached(
        cpu, cache->*RenderStateCache::State12, state,
        [&](Ptr<StateBlock> current) {
            return cpu.Get(current->*StateBlock::Value) == cpu.Get(state->*StateBlock::Value);
        },
        [&] { ApplyState<4>(cpu, state); });
}
ROUTINE(00DC8334, Thiscall, SetState12)

u32 SetState16(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state) {
    return SetCached(
        cpu, cache->*RenderStateCache::State16, state,
        [&](Ptr<StateBlock> current) { return SameState16(cpu, current, state); },
        [&] { ApplyState<3>(cpu, state); });
}
ROUTINE(00DC8395, Thiscall, SetState16)

u32 SetLighting(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<LightingState> state) {
    return SetCached(
        cpu, cache->*RenderStateCache::Lighting, state,
        [&](Ptr<LightingState> current) { return SameLighting(cpu, current, state); },
        [&] { ApplyLighting(cpu, state); });
}
ROUTINE(00DC83F0, Thiscall, SetLighting)

u32 SetState28(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state) {
    return SetCached(
        cpu, cache->*RenderStateCache::State28, state,
        [&](Ptr<StateBlock> current) {
            // Only the first byte of Value counts, so objects that differ just in its other bytes
            // are equal.
            return cpu.Get((current->*StateBlock::Value).As<u8>()) ==
                   cpu.Get((state->*StateBlock::Value).As<u8>());
        },
        [&] { ApplyState<2>(cpu, state); });
}
ROUTINE(00DC84A6, Thiscall, SetState28)

u32 SetState32(Cpu& cpu, Ptr<RenderStateCache> cache, Ptr<StateBlock> state) {
    return SetCached(
        cpu, cache->*RenderStateCache::State32, state,
        [&](Ptr<StateBlock> current) {
            const auto a = current->*StateBlock::Value;
            const auto b = state->*StateBlock::Value;
            // Compares Value and the single byte that directly follows it.
            return cpu.Get(a) == cpu.Get(b) && cpu.Get((a + 1).As<u8>()) == cpu.Get((b + 1).As<u8>());
        },
        [&] { ApplyState<1>(cpu, state); });
}
ROUTINE(00DC850B, Thiscall, SetState32)

void ForgetBlending(Cpu& cpu, Ptr<RenderStateCache> cache) {
    cpu.Put(cache->*RenderStateCache::Blending, {});
}
ROUTINE(00DC8324, Thiscall, ForgetBlending)

void ForgetMaterial(Cpu& cpu, Ptr<RenderStateCache> cache) {
    cpu.Put(cache->*RenderStateCache::Material, {});
}
ROUTINE(00DC8496, Thiscall, ForgetMaterial)

}  // namespace Velmora::Exact::X86
