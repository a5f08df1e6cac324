// Draws the instances that the registry collected in a tick, in two render passes: the opaque ones and the
// fading ones. Also keeps count of the uses of each model.
#include "physics/translated/engine/RenderStateCache.h"
#include "physics/translated/engine/SceneNode.h"
#include "physics/translated/world/ObjectRegistry.h"

namespace Velmora::Exact::X86 {

// The scene node that draws a model.
struct InstanceRenderer : SceneNode {
    static constexpr Field<InstanceRenderer, Ptr<BlendState>> Blend{340};

    // A state object that is switched off while fading instances are drawn, or null. The byte at SwitchOffset
    // is its switch.
    static constexpr Field<InstanceRenderer, Ptr<void>> OffWhileFaded{364};
    static constexpr u32 SwitchOffset = 16;

    enum Slot : u32 {
        Prepare = 19,
        DrawAt = 20,  // (pose) draws the model once
    };
};

namespace {

constexpr u32 SourceAlpha = 5, InverseSourceAlpha = 6;  // the device's numbers for blend factors

// Calls f for the entry of each model, unless instancing is off or no instances were collected.
template <class F> void ForEachModelToDraw(Cpu& cpu, Ptr<ObjectRegistry> registry, F f) {
    if (cpu.Get(registry->*ObjectRegistry::InstancingOn) && cpu.Get(registry->*ObjectRegistry::InstanceCount))
        ForEachEntry(cpu, registry, f);
}

// Draws the opaque or the fading instances of a model, and returns whether there were any. `begin` sets the
// opacity before the first instance is drawn. It gets the opacity of that instance, which all others then
// share.
template <class Begin>
bool DrawInstances(Cpu& cpu, Ptr<InstanceEntry> entry, bool faded, u32 argument, Begin begin) {
    const From here{faded ? 0xE6A6B5u : 0xE6A4D6u};
    const auto renderer = cpu.Get(entry->*InstanceEntry::Renderer);
    const auto matrices = cpu.Get(entry->*InstanceEntry::Matrices);
    CallSlot(cpu, here, renderer, InstanceRenderer::Prepare);
    const auto fades = cpu.Get(entry->*InstanceEntry::Fades).Begin;
    bool begun = false;
    for (u32 i = 0; i < matrices.Count(); ++i) {
        const F32 fade = cpu.Get(fades + i);
        if ((fade != 1) != faded) continue;
        if (!begun) {
            begun = true;
            begin(fade);
            UpdateMaterial(cpu, cpu.Get(renderer->*SceneNode::Material), argument);
            ForgetMaterial(cpu, TheStateCache);
            ForgetBlending(cpu, TheStateCache);
            CallSlot(cpu, here, renderer, InstanceRenderer::Prepare);
        }
        CallSlot(cpu, here, renderer, InstanceRenderer::DrawAt, matrices.Begin + i);
    }
    return begun;
}

void SetWeight(Cpu& cpu, Ptr<InstanceRenderer> renderer, F32 weight) {
    cpu.Put(cpu.Get(renderer->*SceneNode::Material)->*MaterialState::BaseWeight, weight);
}

void SetOpaque(Cpu& cpu, Ptr<InstanceRenderer> renderer) {
    const auto blend = cpu.Get(renderer->*InstanceRenderer::Blend);
    SetWeight(cpu, renderer, F32(1));
    cpu.Put(blend->*BlendState::Blending, 0);
    cpu.Put(blend->*BlendState::AlphaTest, 1);
    cpu.Put(blend->*BlendState::AlphaReference, 127);
}

void SetFaded(Cpu& cpu, Ptr<InstanceRenderer> renderer, F32 fade) {
    const auto blend = cpu.Get(renderer->*InstanceRenderer::Blend);
    SetWeight(cpu, renderer, fade);
    cpu.Put(blend->*BlendState::Blending, 1);
    cpu.Put(blend->*BlendState::SourceFactor, SourceAlpha);
    cpu.Put(blend->*BlendState::DestinationFactor, InverseSourceAlpha);
    cpu.Put(blend->*BlendState::AlphaTest, 1);
    cpu.Put(blend->*BlendState::AlphaReference, 0);
}

void DrawOpaqueInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 argument) {
    ForEachModelToDraw(cpu, registry, [&](Ptr<InstanceEntry> entry) {
        const auto renderer = cpu.Get(entry->*InstanceEntry::Renderer);
        DrawInstances(cpu, entry, false, argument, [&](F32) { SetOpaque(cpu, renderer); });
    });
}

void DrawFadedInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 argument) {
    ForEachModelToDraw(cpu, registry, [&](Ptr<InstanceEntry> entry) {
        const auto renderer = cpu.Get(entry->*InstanceEntry::Renderer);
        // Read the field each time, because the renderer's functions may change it.
        const auto off = renderer->*InstanceRenderer::OffWhileFaded;
        u8 saved = 0;
        const bool drawn = DrawInstances(cpu, entry, true, argument, [&](F32 fade) {
            if (const auto block = cpu.Get(off)) {
                saved = cpu.R8(block.Address + InstanceRenderer::SwitchOffset);
                cpu.W8(block.Address + InstanceRenderer::SwitchOffset, 0);
            }
            SetFaded(cpu, renderer, fade);
        });
        if (!drawn) return;
        if (const auto block = cpu.Get(off)) cpu.W8(block.Address + InstanceRenderer::SwitchOffset, saved);
        SetOpaque(cpu, renderer);
    });
}

Ptr<InstanceEntry> ConstructEntry(Cpu& cpu, Ptr<InstanceEntry> entry) {
    cpu.Put(entry->*InstanceEntry::Renderer, Ptr<InstanceRenderer>());
    cpu.Put(entry->*InstanceEntry::Matrices, {});
    cpu.Put(entry->*InstanceEntry::Fades, {});
    return entry;
}

void AddModel(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model, Ptr<InstanceRenderer> renderer) {
    StackFrame frame(cpu, From{0xE6A9BB});
    const Ptr<InstanceEntry> entry(frame.Local<u32>(InstanceEntry::Size / 4).Address);
    ConstructEntry(cpu, entry);
    cpu.Put(entry->*InstanceEntry::Renderer, renderer);
    AddReference(cpu, renderer.As<RefCounted>());
    cpu.Put(entry->*InstanceEntry::Uses, 1);
    AddInstances(cpu, registry, model, entry);
    DestroyEntry(cpu, entry);
    frame.Leave();
}

// Counts one more use of a model, or one less if `renderer` is null. Removes the model's entry when no use is
// left. Releases the caller's reference to the renderer.
void CountModelUse(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model, Ptr<InstanceRenderer> renderer) {
    if (const auto node = FindInstances(cpu, registry, model)) {
        const auto uses = (node->*InstanceNode::Entry)->*InstanceEntry::Uses;
        cpu.Put(uses, renderer ? cpu.Get(uses) + 1 : cpu.Get(uses) - 1);
        if (!renderer && cpu.Get(uses) == 0) EraseInstances(cpu, registry, node);
    } else if (renderer) {
        AddModel(cpu, registry, model, renderer);
    }
    ReleaseReference(cpu, From{0xE6A9BB}, renderer.As<RefCounted>());
}

// Stores the renderer of a model with a reference added, or null.
Ptr<Ptr<InstanceRenderer>> FindRenderer(Cpu& cpu, Ptr<ObjectRegistry> registry,
                                        Ptr<Ptr<InstanceRenderer>> out, u16 model) {
    const auto node = FindInstances(cpu, registry, model);
    const auto renderer =
        node ? cpu.Get((node->*InstanceNode::Entry)->*InstanceEntry::Renderer) : Ptr<InstanceRenderer>();
    AddReference(cpu, renderer.As<RefCounted>());
    cpu.Put(out, renderer);
    return out;
}

}  // namespace

ROUTINE(00E6A4D6, Thiscall, DrawOpaqueInstances)
ROUTINE(00E6A6B5, Thiscall, DrawFadedInstances)
ROUTINE(00E6A9BB, Thiscall, CountModelUse)
ROUTINE(00E6AB7A, Thiscall, FindRenderer)
ROUTINE(00E6ACFF, Thiscall, ConstructEntry)

}  // namespace Velmora::Exact::X86
