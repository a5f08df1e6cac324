// Simulates one car with exactly the results of the PC game. Each CarPhysics has an emulated processor of its
// own, whose memory is filled from two memory images of the PC program. The car drives on the terrain of an
// IFieldTriangles.
//
// For each tick of 10 ms: call SetSteer, SetThrottle and SetBrake, then Tick, then read the state of the car.
// Use each CarPhysics from one thread at a time. Different ones can only run on different threads if each
// thread has a FieldGrid of its own. One thread is enough for a race: on a PC, a tick of eight cars takes
// 0.1 ms.
//
// All positions are in physics space: in metres, with z up, and x and y as on a map. FieldGrid converts them
// to game space. A body without rotation points along -y, and its left side is at +x. The car's origin is
// above that of its 3D model, which is on the ground. Angles are in radians. `DrivenCar` in src/car/ shows
// how to use all this.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "physics/car/CarSpec.h"
#include "physics/car/IFieldTriangles.h"
#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {
struct SimBody;
struct SimCar;
struct SimShape;
struct SimWheel;
struct SimWorld;
}  // namespace Velmora::Exact::X86

namespace Velmora::Exact {

// WheelPoints are the positions (x, y, z) of the four wheels on the car, WheelSizes their radii or half
// widths.
using WheelPoints = std::array<float, 12>;
using WheelSizes = std::array<float, 4>;

class CarPhysics {
  public:
    using Address = std::uint32_t;  // an address in the emulated memory

    static constexpr float TickSeconds = 0.01f;

    // CarPhysics.cpp
    //
    // `worldBin` and `pagesBin` are the contents of the memory images world.bin and pages.bin, and are not
    // needed later. `field` must exist as long as this object. The car is anywhere in physics space, because
    // it stands or drives as it did when the images were saved. So call PutOnRoad before the first tick.
    CarPhysics(std::span<const std::uint8_t> worldBin, std::span<const std::uint8_t> pagesBin,
               IFieldTriangles& field);
    CarPhysics(const CarPhysics&) = delete;
    CarPhysics& operator=(const CarPhysics&) = delete;

    X86::Cpu& Machine() { return _cpu; }
    // The emulated objects: a SimWorld, a SimCar and its SimWheels. The first two wheels are in front. Wheels
    // whose x in WheelMounts is positive are on the left.
    Address World = 0;
    Address Car = 0;
    std::array<Address, 4> Wheels{};

    // The driver's inputs. Steer goes from -1 (right) to 1 (left), the others from 0 to 1. Values outside are
    // clamped, and NaN counts as 0.
    float Steer();
    void SetSteer(float steer);
    float Throttle();
    void SetThrottle(float throttle);
    float Brake();
    // If the brake stays pressed, a standing car soon drives backwards. To hold a car at the start of a race,
    // set all inputs to 0. It then only creeps downhill, by 3 cm per second on a slope of 20 %.
    void SetBrake(float brake);

    // The result also depends on the order in which the tiles of a FieldGrid were activated, so the same
    // inputs can lead to another drive. For a ghost, record the car's poses in game space, not the inputs.
    void Tick();
    std::uint64_t TickCount() const { return _tickCount; }  // the number of ticks so far

    // Returns the car's x, y or z for the axis 0, 1 or 2. As in the PC game, this is the position before the
    // movement of the last tick. The same is true for Pose.
    float Position(int axis);
    // Writes the pose of the car or a wheel as three rows of four numbers. The columns are its left, backward
    // and up axes, and its position. Wheels have the rotation of the car: they neither steer nor roll. For a
    // body from AddAiBody, the result is always the pose in its template.
    void Pose(Address body, std::span<float, 12> m12);
    // The poses of a body before and after the movement of the last tick, in the form that Pose writes.
    // If the body has been placed somewhere else since that tick, for example by PutOnRoad, both are its new
    // pose.
    struct Movement {
        std::array<float, 12> Before, After;
    };
    Movement LastMovement(Address body);
    // Places the car 1 m above `road`, a point on the ground in physics space, and lets it fall onto its
    // wheels. Its nose points along -y, turned counter-clockwise by the yaw. To hide the fall, call Tick a
    // hundred times before you show the car.
    //
    // This also puts a car back on the road that lies on its roof or has fallen off the edge of the ground.
    // It sets the driver's inputs to 0, and ends a boost and a drift. But CarMoves::Drifting stays true until
    // you call DriftEnd.
    void PutOnRoad(const FieldPoint& road, float yawRadians);
    bool OnGround();
    // Returns the angle of both front wheels in radians; positive angles turn left. `which` is 0 for the
    // present angle, and any other number for the angle that it is approaching.
    float SteerAngle(int which);

    // Calls a routine of the PC program on an object in emulated memory. The emulated stack is empty at the
    // start.
    void Invoke(Address routine, Address object, std::span<const std::uint32_t> arguments = {});

    // CarParameters.cpp
    //
    // Sets up the car from a spec. The wheels keep their positions, radii and half widths if none are given.
    // Call it at least once before the first tick: a car without mass gets invalid positions and never
    // recovers. Throws if a value is impossible, such as a mass of 0.
    //
    // Do not call Apply or SetParams while CarMoves::Boosting() is true. The end of the boost would give the
    // new car the boost parameters of the old one. If the game cannot wait, it needs a new CarMoves after the
    // change. Call DriftEnd on the old one before, because the new one could not end its drift.
    void Apply(const CarSpec& spec, const std::optional<WheelPoints>& mounts = {},
               const std::optional<WheelSizes>& radius = {}, const std::optional<WheelSizes>& half = {});
    // Changes the parameters while the car drives, except for its mass. Values that only Apply calculates
    // stay as they are: the heights of the wheels, and the rpm at which the car shifts down under throttle.
    // Throws like Apply.
    void SetParams(const CarSpec& spec);
    // Returns the car's present parameters. The fields for skill points have their default values.
    CarSpec ReadSpec();
    WheelPoints WheelMounts();
    // Replaces the collision hull of the car's body. Each vertex has three floats, each triangle three vertex
    // indices. Call Apply afterwards, which calculates the car's inertia from the hull.
    void SetHull(std::span<const float> vertices, std::span<const std::uint16_t> triangles);
    // Returns the offset of a parameter's entry (X86::Param) in the emulated car. `param` is its
    // SpecParameter::Id.
    static Address DeCarOf(std::uint32_t param);

    // CarTerrain.cpp
    //
    // Sets the PC program's flags for the material of walls, 513 at first. Bit 8 means ground, bit 4 a
    // surface with fixed friction.
    void SetWallMaterial(std::uint32_t word);

    // TrafficBodies.cpp
    //
    // Other cars near this one are bodies that the caller moves. Before each tick, call SetAiPose for each of
    // them, BeginPairs once, and PairAi for those that are close enough to touch the car.

    // Loads the contents of aibody.bin, the template for these bodies.
    void LoadAiTemplate(std::span<const std::uint8_t> aibodyBin);
    // Returns the new body, or 0 if no template is loaded. `rotation` has three rows; its columns are the
    // left, backward and up axes. With `lift`, the hull is flattened at the bottom and moved until it stands
    // on `position`.
    //
    // The body stops the car like a wall, and hardly pushes it, however fast the body is. If its
    // SimBody::Kind is set to SimBody::PushingTraffic, it pushes like a car of its mass, but a car that keeps
    // driving against it slowly sinks into it.
    Address AddAiBody(float mass, std::span<const float> vertices, std::span<const std::uint16_t> triangles,
                      std::span<const float, 3> position, std::span<const float, 9> rotation,
                      std::span<const float, 3> velocity, bool lift);
    // Places a body and sets its velocity. The arguments have the same meanings as for AddAiBody.
    void SetAiPose(Address body, std::span<const float, 3> position, std::span<const float, 9> rotation,
                   std::span<const float, 3> velocity);
    // PairAi lets the car collide with a body until the next BeginPairs, which removes all pairs.
    void BeginPairs();
    void PairAi(Address body);
    int PairCount();  // the number of pairs since the last BeginPairs
    // Returns whether the body has touched another one since ClearAiTouch.
    bool AiTouched(Address body);
    void ClearAiTouch(Address body);
    // Removes the body from the world. Its emulated memory is not freed.
    void RemoveAiBody(Address body);

  private:
    // A set of triangle ids that can be cleared quickly if it has few ids.
    class IdSet {
      public:
        bool Add(std::int32_t id);  // Returns false if the set already has the id.
        bool Contains(std::int32_t id) const;
        void Clear();

      private:
        std::vector<bool> _low;                  // by id, for ids below FirstHighId (CarTerrain.cpp)
        std::unordered_set<std::int32_t> _high;  // the other ids, for which _low would be too large
        std::vector<std::int32_t> _added;        // the ids of the set, in the order in which they were added
    };

    X86::Ptr<X86::SimCar> SimCarPtr() const;
    X86::Ptr<X86::SimWheel> WheelPtr(std::size_t i) const;

    // CarTerrain.cpp
    void InstallTerrain();
    static void RegisterHelpers();
    // TriangleQuery and SphereQuery replace routines of the PC program: they find the triangles of the
    // terrain that are near a triangle or a sphere.
    static void TriangleQuery(X86::Cpu& cpu);
    static void SphereQuery(X86::Cpu& cpu);
    // Adds the triangles that may touch the box to the emulated program's list.
    void ListTriangles(const FieldBox& box);
    // Returns the record of a triangle, and writes it first if necessary.
    Address RecordOf(std::int32_t id);
    Address RecordAddress(std::int32_t id);
    void WriteRecord(Address record, const FieldTriangle& triangle);

    // CarParameters.cpp
    void BuildHull(X86::Ptr<X86::SimShape> shape, std::span<const float> vertices,
                   std::span<const std::uint16_t> triangles);
    // TrafficBodies.cpp
    void LiftHull(X86::Ptr<X86::SimShape> shape);

    X86::Cpu _cpu;
    std::uint64_t _tickCount = 0;
    IFieldTriangles& _field;
    // The emulated program reads triangles from records in its memory, which are written when they are first
    // needed.
    IdSet _written;                                          // triangles whose records are up to date
    std::unordered_map<std::int32_t, Address> _highRecords;  // the records of ids from FirstHighId on
    std::uint32_t _frameCount = 0;   // the field's FrameCount for which the records were written
    std::vector<std::int32_t> _ids;  // result of the current query
    IdSet _listed;                   // triangles in the emulated program's current list
    ByteBuffer _aiBody, _aiShape;    // templates for traffic bodies, empty until they are loaded
};

}  // namespace Velmora::Exact
