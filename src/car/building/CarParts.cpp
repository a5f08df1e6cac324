/*
 * Turns the doors, roof, headlights and wings of a car by playing the rotation keys of its model
 * files. Pick selects the parts that can move, Add turns each into a Piece, and LoadTimes then
 * corrects the times of the doors. SetDoor and TurnAll record the new state at once and choose a
 * stretch of the keys, which Move hands to the coroutine Motion to play frame by frame. The state
 * therefore tells where a piece is heading, not where it is.
 */
#include "car/building/CarParts.h"

#include <algorithm>
#include <cmath>

#include "audio/GameSound.h"
#include "car/tables/TextTable.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "platform/core/Time.h"

namespace Velmora::World {

using namespace Platform;

// ---- Building

CarParts::Picked CarParts::Pick(std::span<const Model> models, std::set<int>& doorNumbers) {
    Picked picked;
    for (const Model& model : models) {
        if (!model) continue;
        for (const KqModel::Part& part : model->Parts) {
            if (part.Slot != Door && part.Slot != Roof && part.Slot != Head && part.Slot != Aero) continue;
            // The number is noted before the tests below, so that a door without a shape or keys
            // still counts as a door.
            if (part.Slot == Door) doorNumbers.insert(part.Index);
            const bool hasShape =
                std::ranges::any_of(model->Submeshes, [&part](const KqModel::Submesh& submesh) {
                    return submesh.Slot == part.Slot && submesh.Part == part.Index;
                });
            // If several models have the same slot and index, the first model in `models` wins.
            if (hasShape && !part.T.empty()) picked.try_emplace({part.Slot, part.Index}, &part);
        }
    }
    return picked;
}

void CarParts::Add(int slot, int index, const Ref<SceneObject>& object, const KqModel::Part& part) {
    const auto keys = std::make_shared<EffectKeys>();
    keys->T = part.T;
    keys->Euler = true;
    for (const Vec3& angles : part.Euler) keys->V.push_back({angles.X, angles.Y, angles.Z, 0});
    const Piece piece{.T = object, .Keys = keys, .Rest = Inverse(keys->RotAt(0))};
    // Replaces a fixed door of this number, and also resets its times, so LoadTimes must come
    // after Add.
    if (slot == Door) _doors.insert_or_assign(index, piece);
    if (slot == Roof) _roof.push_back(piece);
    if (slot == Head) _head.push_back(piece);
    if (slot == Aero) _aero.push_back(piece);
}

void CarParts::LoadTimes(const std::string& path) {
    constexpr std::string_view pattern = "<doorani door='#' start='#' open='#' close='#'";
    const std::string& text = CachedText(path);
    for (std::size_t position = 0; const auto found = Scan(text, position, pattern);) {
        const auto numbers = ToInts<4>(*found);
        const auto door = numbers ? _doors.find((*numbers)[0]) : _doors.end();
        if (door == _doors.end()) continue;
        // The file gives milliseconds: 1166 becomes 1.166 seconds.
        const auto seconds = [&numbers](std::size_t i) { return static_cast<float>((*numbers)[i]) / 1000; };
        Piece& piece = door->second;
        piece.Start = seconds(1);
        piece.Open = seconds(2);
        piece.Close = seconds(3);
        // Add took Rest from time 0. If the door starts to open later in the keys, its closed
        // rotation is the one at that time. Fixed doors have no keys.
        if (piece.Keys) piece.Rest = Inverse(piece.Keys->RotAt(piece.Start));
    }
}

template <class F> void CarParts::ForEachPiece(F use) {
    for (auto& [number, piece] : _doors) use(piece);
    for (Pieces* pieces : {&_roof, &_head, &_aero})
        for (Piece& piece : *pieces) use(piece);
}

void CarParts::Retarget(const CopyMap& copies) {
    ForEachPiece([&copies](Piece& piece) {
        copies.Redirect(piece.T);
        // The copied Run still refers to the coroutine of the original car. If it stayed, the next
        // Move of the copy would destroy that coroutine.
        piece.Run = {};
    });
}

// ---- State

Ref<CarParts> CarParts::Of(const Ref<SceneObject>& car) {
    Ref<CarParts> best;
    if (!car) return best;
    for (const Ref<CarParts>& parts : car->GetAll<CarParts>(false))
        if (!best || parts->PieceCount() > best->PieceCount()) best = parts;
    return best;
}

bool CarParts::IsOpen(int i) const {
    const auto door = _doors.find(i);
    return door != _doors.end() && door->second.On;
}

int CarParts::PassengerDoor() const {
    // With 3 doors this is door 1, and with 5 doors door 3. Without doors, Boot() is -1, and the
    // minimum passes that on.
    const int usual = Count() < 4 ? 1 : 3;
    return std::min(PassengerSet < 0 ? usual : PassengerSet, Boot());
}

std::uint8_t CarParts::DoorBits(int skip) const {
    int bits = 0;
    // The byte has room for doors 0 to 7. If doors 1 and 3 are open and `skip` is 3, the result is
    // 2.
    for (int i = 0; i < 8; ++i)
        if (i != skip && IsOpen(i)) bits |= 1 << i;
    return static_cast<std::uint8_t>(bits);
}

// ---- Motion

float CarParts::SetDoor(int i, bool open, std::optional<bool> sound) {
    const auto door = _doors.find(i);
    if (door == _doors.end() || door->second.On == open) return 0;
    Piece& piece = door->second;
    // Set before the check of T, so a fixed door also keeps its state and makes its sound.
    piece.On = open;
    if (sound.value_or(Own)) {
        const std::string name = i == Boot() ? "ef_mi_trunk_" : "ef_mi_door_";
        GameSound::Fx(name + (open ? "open" : "close"), Object()->Position(), 1);
    }
    if (!piece.T) return 0;
    const float opened = piece.Start + piece.Open;
    const float closed = opened + piece.Close;
    if (open) return Move(piece, piece.Start, opened, false);
    // If the keys end when the door is open, it closes by playing them backwards.
    const bool hasClosing = piece.Keys->Length() >= closed - 0.01f;
    // With the default times, `opened` is 1.166 and `closed` 1.666. Keys of 1.666 seconds play on
    // to their end in 0.5 seconds, but keys of 1.166 seconds run back to 0 in 1.166 seconds.
    return Move(piece, opened, hasClosing ? closed : piece.Start, true);
}

void CarParts::CloseAll(std::optional<bool> sound) {
    for (const auto& [number, piece] : _doors)
        if (piece.On) SetDoor(number, false, sound);
}

void CarParts::SetRoof(bool open) {
    if (std::ranges::none_of(_roof, [](const Piece& piece) { return static_cast<bool>(piece.Run); }))
        TurnAll(_roof, _roofOpen, open);
}

void CarParts::TurnAll(Pieces& pieces, bool& state, bool on) {
    if (pieces.empty() || state == on) return;
    state = on;
    // The first half second of the keys opens a piece, the next half second closes it.
    for (Piece& piece : pieces) Move(piece, on ? 0 : 0.5f, on ? 0.5f : 1, false);
}

float CarParts::Move(Piece& piece, float from, float to, bool isClosing) {
    // An earlier movement must end first, or two coroutines would turn the same piece.
    Destroy(piece.Run);
    piece.Run = RunCoroutine(Motion(piece, from, to, isClosing));
    return std::abs(to - from);
}

// The coroutine holds a reference to the piece across frames, so pieces must keep their addresses
// while they move. The map and the deques, which only grow at the end, ensure that.
Coroutine CarParts::Motion(Piece& piece, float from, float to, bool isClosing) {
    const auto rotationAt = [&piece](float keyTime) { return piece.Keys->RotAt(keyTime) * piece.Rest; };
    const float duration = std::abs(to - from);
    // T is tested in every frame because the object may be destroyed during the movement. A
    // duration of 0 skips the loop, and with it the division.
    for (float elapsed = 0; elapsed < duration && piece.T; elapsed += Time::Delta()) {
        piece.T->SetLocalRotation(rotationAt(from + (to - from) * (elapsed / duration)));
        co_await NextFrame{};
    }
    // The last frame rarely falls exactly on the end, so the final rotation is set here. A closing
    // door gets no rotation at all, even if its keys end slightly off.
    if (piece.T) piece.T->SetLocalRotation(isClosing ? Quat() : rotationAt(to));
}

void CarParts::Start() {
    if (StartWords::Has("-dooropen")) RunCoroutine(OpenAllDoors());
}

Coroutine CarParts::OpenAllDoors() {
    co_await Seconds(2);
    for (const auto& [number, piece] : _doors) SetDoor(number, true);
}

}  // namespace Velmora::World
