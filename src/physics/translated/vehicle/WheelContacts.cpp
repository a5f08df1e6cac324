// Finds the contacts of a wheel with the terrain, and corrects or removes those that would disturb the car's
// motion.
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/SimCar.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/Contacts.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> DivergingNormals{0x10E8668};  // cosine of the angle between two normals
constexpr Ptr<double> NormalTolerance{0x10A2068};
constexpr Ptr<F32> ForeAndAftFactor{0x1081458}, MovePerSpeed{0x1088944}, LongestMove = Constant::One;

void CopyContact(Cpu& cpu, u8 to, u8 from) {
    auto copy = [&](auto array) { cpu.Put(array + to, cpu.Get(array + from)); };
    copy(ContactBuffer::Point);
    copy(ContactBuffer::Normal);
    copy(ContactBuffer::Depth);
    copy(ContactBuffer::Material);
}

void RemoveContact(Cpu& cpu, u8 contact) {
    const u8 last = cpu.Get(ContactBuffer::Count) - 1;
    for (u8 i = contact; i < last; ++i) CopyContact(cpu, i, i + 1);
    cpu.Put(ContactBuffer::Count, last);
}

class WheelContacts {
  public:
    WheelContacts(Cpu& cpu, Ptr<SimWheel> wheel)
        : _cpu(cpu),
          _wheel(wheel),
          _car(cpu.Get(wheel->*SimWheel::Car)),
          _rotation(cpu.Get(wheel->*SimBody::Rotation)) {}

    void Run();

  private:
    void DropDiverging(u8 contact) const;
    void StraightenNormal(u8 contact) const;
    void MoveToCentreHeight(u8 contact, const Vec3& arm) const;

    Cpu& _cpu;
    const Ptr<SimWheel> _wheel;
    const Ptr<SimCar> _car;
    const Mat3 _rotation;
};

// If another contact faces a very different direction, removes one of the two: this one if it pushes the
// wheel away from the car, otherwise the other one.
void WheelContacts::DropDiverging(u8 contact) const {
    const Vec3 normal = _cpu.Get(ContactBuffer::Normal + contact);
    for (u8 other = contact + 1; other < _cpu.Get(ContactBuffer::Count); ++other) {
        if (!(Dot(normal, _cpu.Get(ContactBuffer::Normal + other)) < _cpu.Get(DivergingNormals))) continue;
        const Vec3 fromCar = PositionMinus(_cpu, _wheel, PositionOf(_cpu, _car));
        if (Dot(fromCar, normal) > _cpu.Get(Constant::Zero)) CopyContact(_cpu, contact, other);
        RemoveContact(_cpu, other);
        return;
    }
}

// If a normal points partly forwards or backwards, turns it further in that direction.
void WheelContacts::StraightenNormal(u8 contact) const {
    const Vec3 rear = Column(_rotation, 1);
    const Vec3 normal = _cpu.Get(ContactBuffer::Normal + contact);
    const F32 along = F32(Dot(normal, rear));
    if (!(Abs(along) > _cpu.Get(NormalTolerance))) return;
    _cpu.Put(ContactBuffer::Normal + contact, Normalised(normal + rear * along * _cpu.Get(ForeAndAftFactor)));
}

// Moves a contact with a wall towards the height of the wheel's centre. The faster the car is, the further it
// moves.
void WheelContacts::MoveToCentreHeight(u8 contact, const Vec3& arm) const {
    const Vec3 up = Column(_rotation, 2);
    if (!(Abs(F32(Dot(_cpu.Get(ContactBuffer::Normal + contact), up))) < _cpu.Get(NormalTolerance))) return;
    const double wanted = SpeedOf(_cpu, _car) * _cpu.Get(MovePerSpeed);
    const F32 share = wanted > _cpu.Get(LongestMove) ? F32(1) : F32(wanted);
    const Vec3 height = up * F32(Dot(arm, up));
    const auto point = ContactBuffer::Point + contact;
    _cpu.Put(point, _cpu.Get(point) - height * _cpu.Get(_car->*SimCar::TireOveract) * share);
}

void WheelContacts::Run() {
    FindTerrainContacts(_cpu, _wheel);
    _cpu.Put(_wheel->*SimWheel::OnGround, _cpu.Get(ContactBuffer::Count) != 0);
    for (u8 i = 0; i < _cpu.Get(ContactBuffer::Count);) {
        DropDiverging(i);
        const Vec3 arm = LeverArm(_cpu, _wheel, _cpu.Get(ContactBuffer::Point + i));
        if (_cpu.Get(_wheel->*SimWheel::HalfWidth) < Abs(F32(Dot(Column(_rotation, 0), arm)))) {
            RemoveContact(_cpu, i);
            continue;
        }
        StraightenNormal(i);
        MoveToCentreHeight(i, arm);
        ++i;
    }
}

}  // namespace

static void FindWheelContacts(Cpu& cpu, Ptr<SimWheel> wheel) { WheelContacts(cpu, wheel).Run(); }
ROUTINE(00E730E7, Thiscall, FindWheelContacts)

}  // namespace Velmora::Exact::X86
