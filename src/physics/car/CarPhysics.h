// One car world: a processor model of its own, filled from memory images of the PC program, in which one car
// drives over the terrain that a source supplies.
//
// Each tick: set Steer, Throttle and Brake; Tick(); then read what is wanted. One thread at a time steps a
// car world; several live side by side.
//
// All places are in the physics frame: metres, z up, x and y as on a map. FieldGrid converts them to the
// game's. A body that is not turned looks along -y and has its left at +x; the car's origin is that of its
// model, so the mounts of the wheels are given as they stand in it. Angles are in radians. `DrivenCar` shows
// all this.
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

// The mount points, radii and half widths of the four wheels.
using WheelPoints = std::array<float, 12>;
using WheelSizes = std::array<float, 4>;

class CarPhysics {
  public:
    using Address = std::uint32_t;  // in the car world's memory

    static constexpr float TickSeconds = 0.01f;

    // The terrain source must outlive the car world.
    CarPhysics(std::span<const std::uint8_t> worldBin, std::span<const std::uint8_t> pagesBin,
               IFieldTriangles& field);
    CarPhysics(const CarPhysics&) = delete;
    CarPhysics& operator=(const CarPhysics&) = delete;

    X86::Cpu& Machine() { return _cpu; }
    Address World = 0;
    Address Car = 0;
    std::array<Address, 4> Wheels{};  // the front ones first; WheelMounts tells the sides

    // The driver's inputs: -1 (right) to 1 (left), and 0 to 1.
    float Steer();
    void SetSteer(float steer);
    float Throttle();
    void SetThrottle(float throttle);
    float Brake();
    void SetBrake(float brake);

    void Tick();

    float Position(int axis);
    // Rotation and translation as three rows of four, of the car, a wheel or a traffic body; the columns are
    // its left, backward, up and place. Of the state before the last tick's movement. Wheels turn with the
    // car alone: they neither steer nor roll.
    void Pose(Address body, std::span<float, 12> m12);
    bool OnGround();
    // Of the front wheels, to the left: 0 as they follow the driver, 1 as he holds them.
    float SteerAngle(int side);

    // Builds the car anew from a spec; wheels that are not given stay as they are. Comes before the first
    // tick: a car without mass is lost for good.
    void Apply(const CarSpec& spec, const std::optional<WheelPoints>& mounts = {},
               const std::optional<WheelSizes>& radius = {}, const std::optional<WheelSizes>& half = {});
    // Changes the parameters of the car as it drives, but neither mass nor wheels.
    void SetParams(const CarSpec& spec);
    CarSpec ReadSpec();
    WheelPoints WheelMounts();
    // A collision hull for the car's body: three floats a vertex, three vertices a triangle.
    void SetHull(std::span<const float> verts, std::span<const std::uint16_t> tris);
    // The entry of the car that holds a parameter.
    static Address DeCarOf(std::uint32_t param);

    // What walls are made of.
    void SetWallMaterial(std::uint32_t word);

    // Other cars near this one, as bodies that the caller moves. Before each tick: SetAiPose for all of them,
    // BeginPairs, then PairAi for those that the car may touch.
    void LoadAiTemplate(std::span<const std::uint8_t> aibodyBin);
    // Gives 0 when no template is loaded. With `lift` the hull stands on its reference point.
    Address AddAiBody(float mass, std::span<const float> verts, std::span<const std::uint16_t> tris,
                      std::span<const float, 3> pos, std::span<const float, 9> rot9,
                      std::span<const float, 3> vel, bool lift);
    void SetAiPose(Address body, std::span<const float, 3> pos, std::span<const float, 9> rot9,
                   std::span<const float, 3> vel);
    void BeginPairs();
    void PairAi(Address body);
    int PairCount();
    bool AiTouched(Address body);
    void ClearAiTouch(Address body);
    void RemoveAiBody(Address body);

    // Calls a routine of the PC program on an object of this car world, on a fresh stack.
    void Invoke(Address routine, Address object, std::span<const std::uint32_t> arguments = {});

  private:
    // Ids of triangles; quick to empty when few are in it.
    class IdSet {
      public:
        bool Add(std::int32_t id);  // false when it was there
        bool Contains(std::int32_t id) const;
        void Clear();

      private:
        std::vector<bool> _near;
        std::unordered_set<std::int32_t> _far;
        std::vector<std::int32_t> _added;
    };

    X86::Ptr<X86::SimCar> SimCarPtr() const;
    X86::Ptr<X86::SimWheel> WheelPtr(std::size_t i) const;

    void InstallTerrain();
    static void RegisterHelpers();
    static void TriangleQuery(X86::Cpu& cpu);
    static void SphereQuery(X86::Cpu& cpu);
    void Append(const FieldBox& box);
    Address RecordOf(std::int32_t id);
    Address RecordAddress(std::int32_t id);
    void WriteRecord(Address record, const FieldTriangle& triangle);

    void BuildMesh(X86::Ptr<X86::SimShape> shape, std::span<const float> verts,
                   std::span<const std::uint16_t> tris);
    void LiftHull(X86::Ptr<X86::SimShape> shape);

    X86::Cpu _cpu;
    IFieldTriangles& _field;
    IdSet _written;  // triangles that have their record
    std::unordered_map<std::int32_t, Address> _farRecords;
    std::uint32_t _frameCount = 0;   // of the field when the records were written
    std::vector<std::int32_t> _ids;  // of one query
    IdSet _listed;                   // in the current list
    ByteBuffer _aiBody, _aiShape;    // empty until loaded
};

}  // namespace Velmora::Exact
