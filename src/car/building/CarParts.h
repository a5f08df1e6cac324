// Opens and closes the moving pieces of a car: doors, roof, pop-up headlights and wings. Each piece turns
// about its pivot, with the rotations that the model file gives for each time. Main thread only.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>

#include "formats/KqModel.h"
#include "platform/scene/SceneObject.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

// A component of the car's root object. The boot is the last door.
class CarParts final : public Platform::Component {
  public:
    using Model = std::shared_ptr<const KqModel>;

    // The kinds of moving pieces, as numbered in KqModel::Part::Slot.
    enum Slot { Door = 1, Roof = 2, Head = 4, Aero = 5 };

    struct Piece {
        Platform::Ref<Platform::SceneObject> T;  // null for a door that cannot move
        EffectTrack Keys;                        // the rotations of the piece, by time in seconds
        // The inverse of the closed piece's rotation in Keys. It is applied together with each rotation, so
        // that a closed piece is not rotated.
        Platform::Quat Rest;
        // When the opening begins in Keys, and how long opening and closing take. All are in seconds.
        float Start = 0, Open = 1.166f, Close = 0.5f;
        bool On = false;                                // whether the door is open or opening
        Platform::Ref<Platform::RunningCoroutine> Run;  // moves the piece; null when it stands still
    };

    // ---- For CarAssembly, which builds the car

    using Picked = std::map<std::pair<int, int>, const KqModel::Part*>;  // by slot and index
    // Returns the pieces of the models that can move. The result points into the models. Also adds the
    // numbers of all doors to `doorNumbers`, even of those that cannot move.
    static Picked Pick(std::span<const Model> models, std::set<int>& doorNumbers);

    // Adds a door that can be open or closed, but does not move. Add can replace it later.
    void AddFixedDoor(int door) { _doors.try_emplace(door); }
    // Adds a piece that moves. `slot` is a Slot, and `index` the door's number, which only doors need.
    // `object` shows the piece, and `part` has its rotations.
    void Add(int slot, int index, const Platform::Ref<Platform::SceneObject>& object,
             const KqModel::Part& part);
    // Reads the times of the doors from the car's file, if it exists.
    void LoadTimes(const std::string& path);

    int PassengerSet = -1;  // the passenger's door from the car's info file, or -1

    // ---- For the game logic

    // Returns the component of the car object or of an object below it, without inactive objects. If there
    // are several, returns the one with the most pieces; if there are none, returns null.
    static Platform::Ref<CarParts> Of(const Platform::Ref<Platform::SceneObject>& car);

    // Whether this is the player's own car. If `sound` is not given below, only the doors of that car make
    // sounds.
    bool Own = false;

    int Count() const { return static_cast<int>(_doors.size()); }  // the number of doors
    int Boot() const { return Count() - 1; }                       // the number of the last door, or -1
    int PassengerDoor() const;                                     // -1 if there are no doors
    bool HasDoor(int i) const { return _doors.contains(i); }
    bool IsOpen(int i) const;
    // Returns a byte in which bit i is set if door i is open. Door `skip` counts as closed.
    std::uint8_t DoorBits(int skip) const;

    // Opens or closes door i. Returns how many seconds the movement takes, or 0 if nothing moves.
    float SetDoor(int i, bool open, std::optional<bool> sound = {});
    float SetBoot(bool open, std::optional<bool> sound = {}) { return SetDoor(Boot(), open, sound); }
    void CloseAll(std::optional<bool> sound = {});  // closes all doors

    bool HasRoof() const { return !_roof.empty(); }  // whether the roof can open
    bool HasHead() const { return !_head.empty(); }  // whether there are pop-up headlights
    bool HasAero() const { return !_aero.empty(); }  // whether there are movable wings
    bool RoofOpen() const { return _roofOpen; }
    bool HeadOn() const { return _headOn; }  // whether the headlights are up
    bool AeroOn() const { return _aeroOn; }  // whether the wings are up
    void SetRoof(bool open);                 // does nothing while the roof is moving
    void SetHead(bool on) { TurnAll(_head, _headOn, on); }
    void SetAero(bool on) { TurnAll(_aero, _aeroOn, on); }

    void Start() override;  // opens all doors if there is the start word "-dooropen"
    // Lets the copy of a car move its own pieces instead of those of the original.
    void Retarget(const Platform::CopyMap& copies) override;

  private:
    using Pieces = std::deque<Piece>;

    std::size_t PieceCount() const { return _doors.size() + _roof.size() + _head.size() + _aero.size(); }
    template <class F> void ForEachPiece(F use);
    // Changes the state of all pieces of a kind, and moves them.
    void TurnAll(Pieces& pieces, bool& state, bool on);
    // Starts to turn a piece through its keys, from one time in seconds to another, which may be earlier.
    // Returns how many seconds that takes. With `isClosing`, the piece has no rotation at the end.
    float Move(Piece& piece, float from, float to, bool isClosing);
    // The coroutine that Move starts.
    static Platform::Coroutine Motion(Piece& piece, float from, float to, bool isClosing);
    Platform::Coroutine OpenAllDoors();

    std::map<int, Piece> _doors;  // by door number
    Pieces _roof, _head, _aero;
    bool _roofOpen = false, _headOn = false, _aeroOn = false;
};

}  // namespace Velmora::World
