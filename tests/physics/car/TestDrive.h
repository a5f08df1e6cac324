// A stand-in car that tests drive, with a hash of all its states.
#pragma once

#include <cstdint>
#include <vector>

#include "physics/car/CarMoves.h"
#include "physics/runtime/layout/SimCar.h"
#include "standins/files/CarImages.h"

namespace Velmora::Exact {

inline const Demo::CarImages& Images() {
    static const Demo::CarImages images = Demo::MakeCarImages();
    return images;
}

// Hashes all states that are added to it.
class StateHash {
  public:
    // Adds the emulated memory at an address. The size must be a multiple of 4.
    void Add(X86::Cpu& machine, std::uint32_t address, std::uint32_t size) {
        for (std::uint32_t i = 0; i < size; i += 4)
            _hash = (_hash ^ machine.R32(address + i)) * 0x100000001B3;
    }
    std::uint64_t Value() const { return _hash; }

  private:
    std::uint64_t _hash = 0xCBF29CE484222325;
};

struct Inputs {
    float Steer = 0, Throttle = 0, Brake = 0;
};

class TestDrive {
    using SimCar = X86::SimCar;

  public:
    explicit TestDrive(bool ramp = false) : Car(Images().World, Images().Pages, Ground(ramp)), Moves(Car) {
        Car.Apply(Demo::MakeCarSpec());
        Moves.Sp = Moves.SpMax = 10'000;
    }

    // Drives for a number of ticks, and adds the state after each one to Hash.
    void Run(int ticks, const Inputs& inputs) {
        for (int i = 0; i < ticks; ++i) {
            Car.SetSteer(inputs.Steer);
            Car.SetThrottle(inputs.Throttle);
            Car.SetBrake(inputs.Brake);
            Car.Tick();
            Moves.Update();
            Hash.Add(Car.Machine(), Car.Car, 21824);
            for (const auto wheel : Car.Wheels) Hash.Add(Car.Machine(), wheel, 648);
        }
    }

    // Puts four walls around the car, at the given distance from it.
    void Enclose(float distance) {
        const float x = Car.Position(0);
        const float y = Car.Position(1);
        const float low = Car.Position(2) - 5;
        const float high = low + 10;
        const float corners[][2] = {{x - distance, y - distance},
                                    {x + distance, y - distance},
                                    {x + distance, y + distance},
                                    {x - distance, y + distance}};
        std::vector<float> v;
        for (std::size_t i = 0; i < 4; ++i) {
            const auto& b = corners[i];
            const auto& a = corners[(i + 1) % 4];  // This order makes the walls face the car.
            v.insert(v.end(), {a[0], a[1], low, b[0], b[1], low, b[0], b[1], high});
            v.insert(v.end(), {a[0], a[1], low, b[0], b[1], high, a[0], a[1], high});
        }
        Grid.Add("walls", v, std::vector<bool>(v.size() / 9, false));
        Grid.Activate("walls");
    }

    template <class T> T Get(X86::Field<SimCar, T> field) {
        return Car.Machine().Get(X86::Ptr<SimCar>(Car.Car)->*field);
    }
    template <class Owner, class T>
    void Set(X86::Field<Owner, T> field, const std::type_identity_t<T>& value) {
        Car.Machine().Put(X86::Ptr<SimCar>(Car.Car)->*field, value);
    }
    int Gear() { return Get(SimCar::Gear); }
    // The car's speed in the direction in which it points.
    float ForwardSpeed() {
        float pose[12];
        Car.Pose(Car.Car, pose);
        const X86::Vec3 velocity =
            Car.Machine().Get(X86::Ptr<SimCar>(Car.Car)->*X86::SimBody::LinearVelocity);
        return static_cast<float>(-(pose[1] * velocity.x + pose[5] * velocity.y + pose[9] * velocity.z));
    }

    FieldGrid Grid;  // declared before Car, which uses it
    CarPhysics Car;
    CarMoves Moves;
    StateHash Hash;

  private:
    IFieldTriangles& Ground(bool ramp) {
        Demo::AddGround(Grid, ramp);
        return Grid;
    }
};

}  // namespace Velmora::Exact
