/*
 * Wraps device textures in reference-counted objects and keeps a ring of log lines. CreateTexture
 * constructs the object and passes the parameters to ReplaceDeviceTexture, which stores them
 * before CreateDeviceTexture reads them back from the object. IsPooling decides whether a device
 * texture comes from TheResourcePool or directly from the graphics device. AddMessage needs
 * nothing from that path: it works on a constructed ring alone, under the ring's own spin lock.
 */
#include "physics/translated/engine/EngineTexture.h"

#include "physics/translated/engine/Buffers.h"
#include "physics/translated/engine/RawFields.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/lib/NumberText.h"

namespace Velmora::Exact::X86 {

namespace {

// This address holds the address of the clock routine, so ReadClock loads it anew for each call.
constexpr Ptr<u32> ClockRoutine{0x11A9730};
constexpr Ptr<u8> Separator{0x107C138};

}  // namespace

static Ptr<MessageRing> ConstructRing(Cpu& cpu, Ptr<MessageRing> ring) {
    // AddMessage assigns to these strings, so each one has to be a constructed string before the
    // first message arrives.
    for (u32 i = 0; i < MessageRing::LineCount; ++i)
        ConstructString(cpu, (ring->*MessageRing::Lines) + i, DefaultStringManager);
    cpu.Put(ring->*MessageRing::SpinLock, 0);
    cpu.Put(ring->*MessageRing::Next, 0);
    return ring;
}
ROUTINE(00DCDA7B, Thiscall, ConstructRing)

static Ptr<TextureResource> ConstructTexture(Cpu& cpu, Ptr<TextureResource> texture) {
    const auto resource = texture->*TextureResource::Resource;
    // As in the PC code, the object has the vtables of its base classes until its stream state and its
    // messages are constructed.
    cpu.Put(texture->*RefCounted::VtablePointer, 0x10E5C68);
    cpu.Put(texture->*RefCounted::RefCount, 0);
    cpu.Put(resource->*DeviceResource::VtablePointer, 0x107EAA0);
    ConstructStreamState(cpu, texture->*TextureResource::Stream);
    ConstructRing(cpu, texture->*TextureResource::Messages);
    cpu.Put(texture->*RefCounted::VtablePointer, 0x10E5C60);
    cpu.Put(resource->*DeviceResource::VtablePointer, 0x10E5C54);
    cpu.Put((texture->*TextureResource::Stream)->*StreamState::VtablePointer, 0x10E5C44);
    // Offsets 104 and 108 are State and Texture. State has to be Empty here because
    // ReplaceDeviceTexture takes HasTexture as the sign that there is an old texture to give up.
    // Parameters stay unset until ReplaceDeviceTexture stores them.
    SetWords(cpu, texture, {104, 108, 140, 144}, 0);
    cpu.Put(texture->*TextureResource::ReturnsToPool, 1);
    ConstructString(cpu, texture->*TextureResource::Name, DefaultStringManager);
    return texture;
}
ROUTINE(00DCC455, Thiscall, ConstructTexture)

static void CreateDeviceTexture(Cpu& cpu, Ptr<TextureResource> texture) {
    // Success is reported only through the Texture field: the caller tests it for null afterwards.
    const auto slot = texture->*TextureResource::Texture;
    const TextureParameters p = cpu.Get(texture->*TextureResource::Parameters);
    if (IsPooling(cpu)) {
        cpu.Put(slot, Ptr<void>(AcquireTexture(cpu, TheResourcePool, 0, p)));
        return;
    }
    // The device writes the new pointer straight into the Texture field, since `slot` is passed as
    // the place for the result.
    const u32 failure = CallDevice<u32>(cpu, From{0xDCC7DD}, GraphicsDevice::CreateTexture, p.Width, p.Height,
                                        p.Levels, p.Usage, p.Format, p.Pool, slot, u32{0});
    // If the call fails but has still stored a pointer, that object is released and the field
    // cleared. Otherwise ReplaceDeviceTexture would take the failure for a success.
    if (const auto made = cpu.Get(slot); failure && made) {
        CallCom(cpu, From{0xDCC7DD}, made, GraphicsObject::Release);
        cpu.Put(slot, {});
    }
}
ROUTINE(00DCC7DD, Thiscall, CreateDeviceTexture)

static void ReleaseDeviceTexture(Cpu& cpu, Ptr<TextureResource> texture) {
    const auto slot = texture->*TextureResource::Texture;
    const auto held = cpu.Get(slot);
    if (!held) return;
    // The pool gets the texture back together with the parameters it was made with. They must
    // therefore still be the old ones, which is why ReplaceDeviceTexture calls this before it
    // stores the new ones.
    if (cpu.Get(texture->*TextureResource::ReturnsToPool) && IsPooling(cpu))
        ReturnTexture(cpu, TheResourcePool, 0, held.Address, cpu.Get(texture->*TextureResource::Parameters));
    else
        CallCom(cpu, From{0xDCC8B8}, held, GraphicsObject::Release);
    // With the field null, a second call returns early and cannot give up the same texture twice.
    cpu.Put(slot, {});
}
ROUTINE(00DCC8B8, Thiscall, ReleaseDeviceTexture)

// Replaces the device texture, if there is one, by a new one with these parameters. As in the PC code, the
// new pool also decides whether the old texture is removed from the device's list.
static void ReplaceDeviceTexture(Cpu& cpu, Ptr<TextureResource> texture, TextureParameters parameters) {
    const auto state = texture->*TextureResource::State;
    const auto resource = texture->*TextureResource::Resource;
    const bool isListed = parameters.Pool == BufferResource::DefaultPool;
    if (cpu.Get(state) == TextureResource::HasTexture) {
        ReleaseDeviceTexture(cpu, texture);
        if (isListed) RemoveResource(cpu, TheRenderDevice, resource);
        // Empty is set before the attempt to create a new texture. If that fails, the early return
        // below leaves a state that matches the null Texture field.
        cpu.Put(state, TextureResource::Empty);
    }
    cpu.Put(texture->*TextureResource::Parameters, parameters);
    CreateDeviceTexture(cpu, texture);
    if (!cpu.Get(texture->*TextureResource::Texture)) return;
    if (isListed) AddResource(cpu, TheRenderDevice, resource);
    cpu.Put(state, TextureResource::HasTexture);
}
ROUTINE(00DCC67C, Thiscall, ReplaceDeviceTexture)

Ptr<Handle> CreateTexture(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 width, u32 height, u32 levels, u32 usage,
                          Ptr<PixelFormat> format, u32 pool) {
    constexpr From from{0xDC8D45};
    const auto texture = New<TextureResource>(cpu, from);
    if (texture) ConstructTexture(cpu, texture);
    // Construction leaves the count at 0. This reference makes it 1 and keeps the object alive
    // while its device texture is made.
    AddReference(cpu, texture);
    ReplaceDeviceTexture(cpu, texture,
                         {width, height, levels, usage, cpu.Get(format->*PixelFormat::Code), pool});
    // The constructor has set this to 1. After the change, ReleaseDeviceTexture releases this
    // object's device texture even while pooling is on.
    cpu.Put(texture->*TextureResource::ReturnsToPool, 0);
    // The handle at `out` needs its own reference: the count goes from 1 to 2, and back to 1 when
    // the local reference is released. The handle is stored even if no device texture could be
    // made; State is then still Empty.
    cpu.Put(out, Handle(texture));
    AddReference(cpu, texture);
    ReleaseReference(cpu, from, texture);
    return out;
}
ROUTINE(00DC8D45, Thiscall, CreateTexture)

u32 ReadClock(Cpu& cpu, From from) { return CallAddress<u32>(cpu, from, cpu.Get(ClockRoutine), Ptr<void>()); }

void AddMessage(Cpu& cpu, Ptr<MessageRing> ring, WideString line) {
    constexpr From from{0xDCDAD0};
    const auto lock = ring->*MessageRing::SpinLock;
    AcquireSpinLock(cpu, from, lock);
    const i32 index = cpu.Get(ring->*MessageRing::Next);
    constexpr i32 lines = MessageRing::LineCount;
    // An index outside 0 to 15 would address memory beyond the lines, so such a message is
    // dropped. The index still advances, and the caller's reference is still released.
    if (index >= 0 && index < lines) {
        StackFrame frame(cpu, from);
        const auto text = frame.Local<WideString>();
        const auto separator = frame.Local<WideString>();
        const auto time = frame.Local<WideString>();
        const auto prefix = frame.Local<WideString>();
        const auto whole = frame.Local<WideString>();
        // The text is stored without adding a reference, so it is missing from the release loop
        // below; the last statement of the function releases it.
        cpu.Put(text, line);
        ConstructFromText8(cpu, separator, Separator);
        // The clock is read while the lock is held, so the lines stand in the ring in the order of
        // their clock readings.
        FormatInteger(cpu, time, ReadClock(cpu, from));
        JoinStrings(cpu, prefix, time, separator);
        JoinStrings(cpu, whole, prefix, text);
        AssignString(cpu, (ring->*MessageRing::Lines) + static_cast<u32>(index), whole);
        for (const auto temporary : {whole, prefix, time, separator})
            ReleaseString(cpu, from, cpu.Get(temporary).Text);
        frame.Leave();
    }
    // Index 15 becomes 16 % 16 = 0, so the oldest line is replaced next. The addition is unsigned
    // because a signed one could overflow. A negative index stays negative until it has counted up
    // to 0, for example from -2 to -1 to 0.
    cpu.Put(ring->*MessageRing::Next, static_cast<i32>(static_cast<u32>(index) + 1) % lines);
    ReleaseSpinLock(cpu, from, lock);
    ReleaseString(cpu, from, line.Text);
}
ROUTINE(00DCDAD0, Thiscall, AddMessage)

}  // namespace Velmora::Exact::X86
