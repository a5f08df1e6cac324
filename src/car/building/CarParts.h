// Moves what a car can open: doors, the last of which is the boot, a roof, pop-up lights and wings. Each
// turns about its pivot as the model's own keys say. For the main thread.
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

class CarParts final : public Platform::Component {
  public:
    using Model = std::shared_ptr<const KqModel>;

    enum Slot { Door = 1, Roof = 2, Head = 4, Aero = 5 };  // of a model's parts

    struct Piece {
        Platform::Ref<Platform::SceneObject> T;  // none for a door that does not move
        EffectTrack Keys;
        Platform::Quat Rest;                           // goes before every turn
        float Start = 0, Open = 1.166f, Close = 0.5f;  // seconds
        bool On = false;
        Platform::Ref<Platform::RunningCoroutine> Run;  // while it moves
    };

    // ---- For whoever builds the car

    // The parts that can move, by slot and index, and the numbers of all doors. They live as long as the
    // models.
    using Picked = std::map<std::pair<int, int>, const KqModel::Part*>;
    static Picked Pick(std::span<const Model> models, std::set<int>& doorNumbers);

    void AddStill(int door) { _doors.try_emplace(door); }
    void Add(int slot, int index, const Platform::Ref<Platform::SceneObject>& object,
             const KqModel::Part& part);
    void LoadTimes(const std::string& rel);  // of the doors

    int PassengerSet = -1;  // number of the passenger's door, if the car says so

    // ---- For the game

    // The one with the most pieces on the car or below it, or none.
    static Platform::Ref<CarParts> Of(const Platform::Ref<Platform::SceneObject>& car);

    bool Own = false;  // the player's car, whose doors are heard unless said otherwise

    int Count() const { return static_cast<int>(_doors.size()); }
    int Boot() const { return Count() - 1; }
    int PassengerDoor() const;  // -1 without doors
    bool HasDoor(int i) const { return _doors.contains(i); }
    bool IsOpen(int i) const;
    std::uint8_t DoorBits(int skip) const;  // a bit for each open door

    // Seconds that it takes; 0 when nothing moves.
    float SetDoor(int i, bool open, std::optional<bool> sound = {});
    float SetBoot(bool open, std::optional<bool> sound = {}) { return SetDoor(Boot(), open, sound); }
    void CloseAll(std::optional<bool> sound = {});

    bool HasRoof() const { return !_roof.empty(); }
    bool HasHead() const { return !_head.empty(); }
    bool HasAero() const { return !_aero.empty(); }
    bool RoofOpen() const { return _roofOpen; }
    bool HeadOn() const { return _headOn; }
    bool AeroOn() const { return _aeroOn; }
    void SetRoof(bool open);  // does nothing while it moves
    void SetHead(bool on) { TurnAll(_head, _headOn, on); }
    void SetAero(bool on) { TurnAll(_aero, _aeroOn, on); }

    void Start() override;
    void Retarget(const Platform::CopyMap& copies) override;

  private:
    using Pieces = std::deque<Piece>;

    std::size_t PieceCount() const { return _doors.size() + _roof.size() + _head.size() + _aero.size(); }
    template <class F> void ForEachPiece(F use);
    void TurnAll(Pieces& pieces, bool& state, bool on);
    float Move(Piece& piece, float from, float to, bool isClosing);
    static Platform::Coroutine Motion(Piece& piece, float from, float to, bool isClosing);
    Platform::Coroutine OpenAll();

    std::map<int, Piece> _doors;
    Pieces _roof, _head, _aero;
    bool _roofOpen = false, _headOn = false, _aeroOn = false;
};

}  // namespace Velmora::World
