// The functions of MaterialState, which holds the textures of a scene node: construction, settings, and
// animation.
#include "physics/translated/engine/RawFields.h"
#include "physics/translated/engine/RenderStates.h"
#include "physics/translated/lib/PropertyNode.h"
#include "physics/translated/lib/PropertyValues.h"

namespace Velmora::Exact::X86 {

namespace {

// The property names are addresses of 16-bit literals. WithLiteral passes them to the lookups as a
// WideString.
constexpr Ptr<u16> ChildName{0x10912CC}, CountName{0x1091260}, Setting464Name{0x108CDD0}, RateName{0x10E4C44},
    ScaleName{0x10B9630};
// Divides the time in UpdateMaterial, and is also the initial Rate. With that Rate, dividing and
// multiplying cancel out, and the result is about the time itself.
constexpr Ptr<F32> TimeUnit{0x108BE40};
constexpr u8 SettingsFromProperties = 5;  // a value of MaterialState::SettingsKind

}  // namespace

// Always ends in a NotSupportedException: the PC code shifts a 64-bit number left by 24 bits, and the
// emulated processor supports such shifts only from 32 bits on.
static void UpdateMaterialKey(Cpu& cpu, Ptr<MaterialState> material) {
    // Keeps the low 24 bits, so 0x12345678 becomes 0x345678. The routine called below takes the
    // 64-bit number in edx:eax and the shift count in ecx.
    cpu.eax = cpu.Get(material->*MaterialState::KeySource) & 0xFFFFFF;
    cpu.edx = 0;
    cpu.ecx = 24;
    // Pushes the return address by hand, as an x86 call instruction would, because the routine is
    // called directly.
    cpu.W32(cpu.esp -= 4, 0xD95529);
    cpu.F_00D5BD80();
}
ROUTINE(00D954FA, Thiscall, UpdateMaterialKey)

static void UpdateHasAllTextures(Cpu& cpu, Ptr<MaterialState> material) {
    // One empty slot among the five makes the result false. UpdateMaterial relies on this flag
    // instead of checking the textures for null, so it must be recomputed when a texture changes.
    bool all = true;
    for (u32 i = 0; i < 5; ++i) all = all && cpu.Get((material->*MaterialState::Textures) + i);
    cpu.Put(material->*MaterialState::HasAllTextures, all);
}
ROUTINE(00D9547D, Thiscall, UpdateHasAllTextures)

// Reads the values for UpdateMaterial from the material's property tree, if it has one with such values.
static void ReadSettings(Cpu& cpu, Ptr<MaterialState> material) {
    constexpr From from{0xD93691};
    const Ptr<PropertyNode> settings = cpu.Get(material->*MaterialState::Settings);
    // On this and the next early return, the fields keep the values they had, and SettingsRead is
    // not set.
    if (cpu.Get(material->*MaterialState::SettingsKind) != SettingsFromProperties || !settings) return;
    if (!WithLiteral(cpu, From{0xD936DC}, ChildName,
                     [&](Ptr<WideString> name) { return HasChild(cpu, settings, name); }))
        return;

    // The property readers take their defaults by address, so these must lie in emulated memory
    // until the last read is done.
    StackFrame frame(cpu, from);
    const auto found = frame.Local<Ptr<PropertyNode>>();
    const auto defaultCount = frame.Local<u32>().As<u16>();
    const auto one = frame.Local<F32>();
    cpu.Put(defaultCount, 2);
    cpu.Put(one, F32(1));
    // HasChild has already confirmed that this child exists, so the result is used without a null
    // check.
    WithLiteral(cpu, From{0xD93754}, ChildName,
                [&](Ptr<WideString> name) { return FindChild(cpu, settings, found, name); });
    const Ptr<PropertyNode> child = cpu.Get(found);
    const u32 count = WithLiteral(cpu, From{0xD93797}, CountName, [&](Ptr<WideString> name) {
        return PropertyU16(cpu, child, name, defaultCount);
    });
    // Only the low 16 bits are kept: 0x10002 would become 2. A nonzero count switches on the
    // matrix step of UpdateMaterial.
    cpu.Put(material->*MaterialState::UpdateCount, static_cast<u16>(count));
    auto readNumber = [&](Field<MaterialState, F32> field, From caller, Ptr<u16> literal) {
        cpu.Put(material->*field, WithLiteral(cpu, caller, literal, [&](Ptr<WideString> name) {
                    return PropertyFloat(cpu, child, name, one);
                }));
    };
    readNumber(MaterialState::Setting464, From{0xD937DD}, Setting464Name);
    readNumber(MaterialState::Rate, From{0xD93828}, RateName);
    readNumber(MaterialState::Scale, From{0xD93879}, ScaleName);
    cpu.Put(material->*MaterialState::SettingsRead, 1);
    // Gives back the reference that FindChild left in `found`. The child must not be used after
    // this.
    ReleaseReference(cpu, From{0xD938DC}, child);
    frame.Leave();
}
ROUTINE(00D93691, Thiscall, ReadSettings)

static void SetUpMaterial(Cpu& cpu, Ptr<MaterialState> material) {
    UpdateMaterialKey(cpu, material);
    UpdateHasAllTextures(cpu, material);
    ReadSettings(cpu, material);
}
ROUTINE(00D9545C, Thiscall, SetUpMaterial)

Ptr<MaterialState> ConstructMaterialState(Cpu& cpu, Ptr<MaterialState> material) {
    const u32 one = 0x3F800000;  // 1.0 as a float
    ConstructStateBlock(cpu, material);
    // Comes after ConstructStateBlock, so that this vtable stands whatever the base constructor
    // stored.
    cpu.Put(material->*RefCounted::VtablePointer, 0x10E47B4);
    cpu.W16(material.Address + 12, 7);
    SetWords(cpu, material, {16, 20, 56, 64, 68, 72, 76, 80, 348, 360, 372, 440}, 0);
    SetWords(cpu, material, {40, 44, 60}, 1);
    SetWords(cpu, material, {48, 52}, 2);
    // SetWords writes whole words, so these floats are given as the bit pattern of 1.0; an integer
    // 1 would be a tiny fraction.
    SetWords(cpu, material, {344, 352, 356, 364, 464}, one);
    SetBytes(cpu, material, {24, 25, 26, 84, 376, 420, 421, 444}, 0);
    SetBytes(cpu, material, {368, 536}, 1);
    CopyWords(cpu, material, 28, 0x11A9218, 3);
    CopyWords(cpu, material, 380, 0x11A92B8, 1);
    // Must precede SetUpMaterial, as must the other defaults that ReadSettings can replace. Set
    // later, they would wipe out the values read.
    cpu.Put(material->*MaterialState::UpdateCount, 0);
    cpu.Put(material->*MaterialState::Rate, cpu.Get(TimeUnit));
    CopyWords(cpu, material, 472, 0x12A9A28, 16);
    // Four words each fill offsets 388 to 403, 404 to 419 and 424 to 439. The gap at 420 holds two
    // of the bytes cleared above.
    for (const u32 offset : {388, 404, 424}) CopyWords(cpu, material, offset, 0x11A9254, 4);
    SetUpMaterial(cpu, material);
    CopyWords(cpu, material, 380, 0x12AA2D4, 1);
    SetBytes(cpu, material, {384}, 0);
    return material;
}
ROUTINE(00D86F89, Thiscall, ConstructMaterialState)

void UpdateMaterial(Cpu& cpu, Ptr<MaterialState> material, u32 time) {
    constexpr u32 advance = 5;  // slot in the vtables of textures and controllers
    constexpr Field<RefCounted, F32> controlledValue{72};
    // If one texture is missing, none of the five is advanced.
    if (cpu.Get(material->*MaterialState::HasAllTextures))
        for (u32 i = 0; i < 5; ++i)
            CallSlot(cpu, From{0xD87589 + 0x1F * i}, cpu.Get((material->*MaterialState::Textures) + i),
                     advance, time, u32{0});

    const auto own = material->*MaterialState::OwnFactor, weight = material->*MaterialState::Weight;
    if (const Handle controller = cpu.Get(material->*MaterialState::Controller)) {
        // The controller is advanced first, so that the value read next belongs to the current
        // time.
        CallSlot(cpu, From{0xD87640}, controller, advance, time, u32{0});
        F32 controlled(cpu.Get(controller->*controlledValue) * cpu.Get(own));
        // The controlled weight is held between 0 and 1: 1.5 times a factor of 0.8 is 1.2 and
        // becomes 1. The weight without a controller is not limited.
        if (controlled > 1) controlled = F32(1);
        if (controlled < 0) controlled = F32(0);
        cpu.Put(weight, controlled);
    } else {
        cpu.Put(weight, F32(cpu.Get(own) * cpu.Get(material->*MaterialState::BaseWeight)));
    }

    // Only zero or nonzero matters here; the size of the count has no effect.
    if (!cpu.Get(material->*MaterialState::UpdateCount)) return;
    const Ptr<Mat4> matrix = material->*MaterialState::Matrix;
    Mat4 m = cpu.Get(matrix);
    m.m[0][0] = m.m[1][1] = cpu.Get(material->*MaterialState::Scale);
    // Replaces the entry instead of adding to it, so it depends on the time alone and uneven steps
    // cause no drift. After 3 time units at Rate 0.5 it is 1.5. The other entries keep their
    // values.
    m.m[2][1] = F32((time / cpu.Get(TimeUnit)) * cpu.Get(material->*MaterialState::Rate));
    cpu.Put(matrix, m);
}
ROUTINE(00D8754F, Thiscall, UpdateMaterial)

}  // namespace Velmora::Exact::X86
