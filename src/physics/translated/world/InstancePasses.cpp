// The instances of shared models: references to a model, and the two passes that draw what a tick collected.
#include "physics/translated/lib/Handles.h"
#include "physics/translated/world/ObjectRegistry.h"
#include "physics/translated/world/RegistryCalls.h"

namespace Velmora::Exact::X86 {

using namespace Registry;

struct InstanceRenderer {
    struct RenderState {
        static constexpr Field<RenderState, u8> Blending{12};
        static constexpr Field<RenderState, u32> SourceBlend{16};
        static constexpr Field<RenderState, u32> TargetBlend{20};
        static constexpr Field<RenderState, u8> AlphaTest{24};
        static constexpr Field<RenderState, u8> AlphaReference{32};
    };
    struct Material {
        static constexpr Field<Material, F32> Fade{344};
    };
    struct Switch {
        static constexpr Field<Switch, u8> On{16};
    };
    static constexpr Field<InstanceRenderer, Ptr<RenderState>> State{340};
    static constexpr Field<InstanceRenderer, Ptr<Material>> MaterialBlock{356};
    static constexpr Field<InstanceRenderer, Ptr<Switch>> OffWhileFaded{364};  // may be null

    enum Slot : u32 { Prepare = 19, Draw = 20 };  // Draw: (matrix)
};

namespace {

constexpr u32 PrepareMaterial = 0xD8754F, ForgetTextures = 0xDC8496, ForgetState = 0xDC8324;
constexpr Ptr<void> StateCache{0x1191570};
constexpr u32 SourceAlpha = 5, InverseSourceAlpha = 6;

// Calls f for the entry of each model.
template <class F> void ForEachEntry(Cpu& cpu, Ptr<ObjectRegistry> registry, F f) {
    if (!cpu.Get(registry->*ObjectRegistry::InstancingOn) ||
        !cpu.Get(registry->*ObjectRegistry::InstanceCount))
        return;
    const auto map = registry->*ObjectRegistry::Instances;
    for (auto node = cpu.Get(map->*InstanceMap::First); node; node = cpu.Get(node->*InstanceNode::Next))
        f(node->*InstanceNode::Entry);
}

// Draws the instances that stand fully or those that fade, and says whether there were any. All that fade are
// drawn with the fade of the first.
template <class Begin>
bool DrawInstances(Cpu& cpu, Ptr<InstanceEntry> entry, bool faded, u32 argument, Begin begin) {
    const From here{faded ? 0xE6A6B5u : 0xE6A4D6u};
    const auto renderer = cpu.Get(entry->*InstanceEntry::Renderer);
    CallSlot(cpu, here, renderer, InstanceRenderer::Prepare);
    const auto matrices = cpu.Get(entry->*InstanceEntry::Matrices);
    const auto fades = cpu.Get(entry->*InstanceEntry::Fades).Begin;
    bool begun = false;
    for (u32 i = 0; i < matrices.Count(); ++i) {
        const F32 fade = cpu.Get(fades + i);
        if ((fade != 1) != faded) continue;
        if (!begun) {
            begun = true;
            begin(fade);
            Call(cpu, PrepareMaterial, cpu.Get(renderer->*InstanceRenderer::MaterialBlock), argument);
            Call(cpu, ForgetTextures, StateCache);
            Call(cpu, ForgetState, StateCache);
            CallSlot(cpu, here, renderer, InstanceRenderer::Prepare);
        }
        CallSlot(cpu, here, renderer, InstanceRenderer::Draw, matrices.Begin + i);
    }
    return begun;
}

void SetOpaque(Cpu& cpu, Ptr<InstanceRenderer> renderer) {
    const auto state = cpu.Get(renderer->*InstanceRenderer::State);
    cpu.Put(cpu.Get(renderer->*InstanceRenderer::MaterialBlock)->*InstanceRenderer::Material::Fade, F32(1));
    cpu.Put(state->*InstanceRenderer::RenderState::Blending, 0);
    cpu.Put(state->*InstanceRenderer::RenderState::AlphaTest, 1);
    cpu.Put(state->*InstanceRenderer::RenderState::AlphaReference, 127);
}

void SetFaded(Cpu& cpu, Ptr<InstanceRenderer> renderer, F32 fade) {
    const auto state = cpu.Get(renderer->*InstanceRenderer::State);
    cpu.Put(cpu.Get(renderer->*InstanceRenderer::MaterialBlock)->*InstanceRenderer::Material::Fade, fade);
    cpu.Put(state->*InstanceRenderer::RenderState::Blending, 1);
    cpu.Put(state->*InstanceRenderer::RenderState::SourceBlend, SourceAlpha);
    cpu.Put(state->*InstanceRenderer::RenderState::TargetBlend, InverseSourceAlpha);
    cpu.Put(state->*InstanceRenderer::RenderState::AlphaTest, 1);
    cpu.Put(state->*InstanceRenderer::RenderState::AlphaReference, 0);
}

void DrawOpaqueInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 argument) {
    ForEachEntry(cpu, registry, [&](Ptr<InstanceEntry> entry) {
        const auto renderer = cpu.Get(entry->*InstanceEntry::Renderer);
        DrawInstances(cpu, entry, false, argument, [&](F32) { SetOpaque(cpu, renderer); });
    });
}

void DrawFadedInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u32 argument) {
    ForEachEntry(cpu, registry, [&](Ptr<InstanceEntry> entry) {
        const auto renderer = cpu.Get(entry->*InstanceEntry::Renderer);
        const auto off = cpu.Get(renderer->*InstanceRenderer::OffWhileFaded);
        u8 saved = 0;
        const bool drawn = DrawInstances(cpu, entry, true, argument, [&](F32 fade) {
            if (off) {
                saved = cpu.Get(off->*InstanceRenderer::Switch::On);
                cpu.Put(off->*InstanceRenderer::Switch::On, 0);
            }
            SetFaded(cpu, renderer, fade);
        });
        if (!drawn) return;
        if (off) cpu.Put(off->*InstanceRenderer::Switch::On, saved);
        SetOpaque(cpu, renderer);
    });
}

Ptr<InstanceEntry> ConstructEntry(Cpu& cpu, Ptr<InstanceEntry> entry) {
    cpu.Put(entry->*InstanceEntry::Renderer, Ptr<InstanceRenderer>());
    cpu.Put(entry->*InstanceEntry::Matrices, {});
    cpu.Put(entry->*InstanceEntry::Fades, {});
    return entry;
}

Ptr<InstanceEntry> CopyEntry(Cpu& cpu, Ptr<InstanceEntry> entry, Ptr<InstanceEntry> from) {
    const auto renderer = cpu.Get(from->*InstanceEntry::Renderer);
    cpu.Put(entry->*InstanceEntry::Renderer, renderer);
    AddReference(cpu, renderer.As<RefCounted>());
    cpu.Put(entry->*InstanceEntry::Uses, cpu.Get(from->*InstanceEntry::Uses));
    Call(cpu, CopyMatrices, entry->*InstanceEntry::Matrices, from->*InstanceEntry::Matrices);
    Call(cpu, CopyFades, entry->*InstanceEntry::Fades, from->*InstanceEntry::Fades);
    return entry;
}

// A key of the map with its value.
struct InstancePair {
    static constexpr u32 Size = 36;
    static constexpr Field<InstancePair, u16> Model{0};
    static constexpr Field<InstancePair, InstanceEntry> Entry{4};
};

void AddModel(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model, Ptr<InstanceRenderer> renderer) {
    const auto map = registry->*ObjectRegistry::Instances;
    Frame frame(cpu, From{0xE6A9BB});
    const Ptr<InstanceEntry> entry(frame.Local<u32>(InstanceEntry::Size / 4).Address);
    const Ptr<InstancePair> pair(frame.Local<u32>(InstancePair::Size / 4).Address);
    const auto inserted = frame.Local<u64>();
    ConstructEntry(cpu, entry);
    cpu.Put(entry->*InstanceEntry::Renderer, renderer);
    AddReference(cpu, renderer.As<RefCounted>());
    cpu.Put(entry->*InstanceEntry::Uses, 1);
    cpu.Put(pair->*InstancePair::Model, model);
    CopyEntry(cpu, pair->*InstancePair::Entry, entry);
    Call(cpu, MakeRoomInMap, map, cpu.Get(map->*InstanceMap::Count) + 1);
    Call(cpu, InsertInMap, map, inserted, pair);
    frame.Leave();
}

// Takes a reference to a model, or drops one when the renderer is null; the last one removes the entry.
void ReferToModel(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model, Ptr<InstanceRenderer> renderer) {
    const auto node = FindInstances(cpu, registry, model);
    if (!node) {
        if (renderer) AddModel(cpu, registry, model, renderer);
        return;
    }
    const auto uses = (node->*InstanceNode::Entry)->*InstanceEntry::Uses;
    cpu.Put(uses, renderer ? cpu.Get(uses) + 1 : cpu.Get(uses) - 1);
    if (!renderer && cpu.Get(uses) == 0) Call(cpu, EraseFromMap, registry->*ObjectRegistry::Instances, node);
}

Ptr<Ptr<InstanceRenderer>> LookUpModel(Cpu& cpu, Ptr<ObjectRegistry> registry, Ptr<Ptr<InstanceRenderer>> out,
                                       u16 model) {
    const auto node = FindInstances(cpu, registry, model);
    const auto renderer =
        node ? cpu.Get((node->*InstanceNode::Entry)->*InstanceEntry::Renderer) : Ptr<InstanceRenderer>();
    AddReference(cpu, renderer.As<RefCounted>());
    cpu.Put(out, renderer);
    return out;
}

}  // namespace

Ptr<InstanceNode> FindInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model) {
    Frame frame(cpu, From{0xE6BBD8});
    const auto key = frame.Local<u16>();
    const auto found = frame.Local<Ptr<InstanceNode>>();
    cpu.Put(key, model);
    Call(cpu, FindInMap, registry->*ObjectRegistry::Instances, found, key);
    const auto node = cpu.Get(found);
    frame.Leave();
    return node;
}

ROUTINE(00E6A4D6, Thiscall, DrawOpaqueInstances)
ROUTINE(00E6A6B5, Thiscall, DrawFadedInstances)
ROUTINE(00E6A9BB, Thiscall, ReferToModel)
ROUTINE(00E6AB7A, Thiscall, LookUpModel)
ROUTINE(00E6ACFF, Thiscall, ConstructEntry)
ROUTINE(00E6ADE9, Thiscall, CopyEntry)

}  // namespace Velmora::Exact::X86
