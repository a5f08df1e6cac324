// Responds to the car's contacts: makes constraint rows of them, and lists them in the car for the game.
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/SimWorld.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/vehicle/CarAccess.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/ContactResponse.h"
#include "physics/translated/world/Contacts.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> WallTorqueScale{0x107A5AC}, BodyTorqueScale{0x107A5AC}, UsualRestitution{0x107A5AC};
constexpr u8 GroundMaterial = 2;

// Identifies what the car has touched, for ContactKeys and ContactOther.
struct Partner {
    u32 FirstTag, SecondTag;
    i32 Identity;
};

// Appends a contact to the car's list. Returns false if the list is full.
bool ListContact(const CarAccess& car, u32 contact, const Partner& partner) {
    const i32 count = car.Get(SimCar::ContactCount);
    const u32 n = static_cast<u32>(count);
    if (n >= SimCar::MaxContacts) return false;
    Cpu& cpu = car.Machine;
    const auto key = car.Car->*SimCar::ContactKeys + n;
    cpu.Put(key->*ContactKey::First, partner.FirstTag);
    cpu.Put(key->*ContactKey::Second, partner.SecondTag);
    cpu.Put(car.Car->*SimCar::ContactPoint + n, cpu.Get(ContactBuffer::Point + contact));
    cpu.Put(car.Car->*SimCar::ContactNormal + n, cpu.Get(ContactBuffer::Normal + contact));
    car.Set(SimCar::ContactSpeed, count, cpu.Get(ContactBuffer::TargetSpeed + contact));
    car.Set(SimCar::ContactOther, count, partner.Identity);
    car.Set(SimCar::ContactCount, count + 1);
    return true;
}

// Makes the constraint row of a contact with terrain. It also pushes the car out of the terrain.
void AddTerrainRow(const CarAccess& car, u8 contact) {
    Cpu& cpu = car.Machine;
    const Vec3 normal = cpu.Get(ContactBuffer::Normal + contact);
    const Vec3 arm = LeverArm(cpu, car.Car, cpu.Get(ContactBuffer::Point + contact));
    const Ptr<SimWorld> world = car.Get(SimBody::World);
    const F32 depth = cpu.Get(ContactBuffer::Depth + contact);
    const F32 most = car.Get(SimBody::CorrectionSpeedMax);
    const F32 inside = depth < cpu.Get(Constant::Zero) ? F32() : depth;
    const double apart = inside * car.Get(SimBody::CorrectionRate) / cpu.Get(world->*SimWorld::Dt);
    const F32 target = apart > most ? most : F32(apart);
    cpu.Put(ContactBuffer::TargetSpeed + contact, target);
    const bool ground = cpu.Get(ContactBuffer::Material + contact) == GroundMaterial;
    AppendRow(cpu, world,
              {.A = {car.Car, normal, Cross(arm, normal), F32(1), ground ? F32(1) : cpu.Get(WallTorqueScale)},
               .Softness = car.Get(SimBody::ContactSoftness),
               .Target = target,
               .Hi = cpu.Get(Constant::NoUpperBound)});
}

// Makes the constraint row of a contact with another body. The two bounce off each other, but if they
// overlap, they are not pushed apart.
void AddBodyRow(const CarAccess& car, Ptr<SimBody> other, u8 contact) {
    Cpu& cpu = car.Machine;
    const PairContact pair(cpu, car.Car, other, contact, cpu.Get(UsualRestitution));
    const double bounce = -(pair.Restitution * pair.Speed);
    cpu.Put(ContactBuffer::TargetSpeed + contact, bounce < cpu.Get(Constant::Zero) ? F32() : F32(bounce));

    const F32 scale = car.Get(SimBody::ForceScale), otherScale = cpu.Get(other->*SimBody::ForceScale);
    const F32 torqueScale = F32(cpu.Get(BodyTorqueScale) * scale);
    ConstraintRow row{.A = {car.Car, pair.Normal, pair.AngularA, scale, torqueScale},
                      .B = {other, -pair.Normal, pair.AngularB, otherScale, otherScale},
                      .Target = bounce > 0 ? F32(bounce) : F32(),
                      .Hi = cpu.Get(Constant::NoUpperBound)};
    if (car.Get(SimBody::RespondsAlone) == 1) row.B = {};
    AppendRow(cpu, car.Get(SimBody::World), row);
}

}  // namespace

static void FindCarContacts(Cpu& cpu, Ptr<SimCar> car) { FindTerrainContacts(cpu, car); }
ROUTINE(00E7CDE4, Thiscall, FindCarContacts)

static void RespondCarToTerrain(Cpu& cpu, Ptr<SimCar> self) {
    const CarAccess car{cpu, self};
    for (u8 i = 0; i < cpu.Get(ContactBuffer::Count); ++i) AddTerrainRow(car, i);
    for (u32 i = 0; i < cpu.Get(ContactBuffer::Count); ++i)
        if (!ListContact(car, i, {cpu.Get(ContactBuffer::Material + i), 0, 0})) break;
}
ROUTINE(00E7CDF5, Thiscall, RespondCarToTerrain)

// Lists the contacts with another body. `isSensor` is not 0 if one of the two bodies is a sensor.
static void RecordBodyContacts(Cpu& cpu, Ptr<SimCar> self, Ptr<SimBody> other, u8 isSensor) {
    const CarAccess car{cpu, self};
    const Partner partner{cpu.Get(other->*SimBody::FirstTag), cpu.Get(other->*SimBody::SecondTag),
                          CallSlot<i32>(cpu, From{0xE7D87A}, other, SimBody::Identify)};
    for (u32 i = 0; i < cpu.Get(ContactBuffer::Count); ++i) {
        const u32 index = static_cast<u32>(car.Get(SimCar::ContactCount));
        if (!ListContact(car, i, partner)) break;
        cpu.Put(self->*SimCar::ContactFlag + index, isSensor);
    }
}
ROUTINE(00E7D87A, Thiscall, RecordBodyContacts)

static void RespondCarToBody(Cpu& cpu, Ptr<SimCar> self, Ptr<SimBody> other, u8 isSensor) {
    RecordBodyContacts(cpu, self, other, isSensor);
    if (isSensor) return;
    for (u8 i = 0; i < cpu.Get(ContactBuffer::Count); ++i) AddBodyRow({cpu, self}, other, i);
}
ROUTINE(00E7D1D7, Thiscall, RespondCarToBody)

}  // namespace Velmora::Exact::X86
