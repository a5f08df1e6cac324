// A scene for recorded runs of the newer effects, with made-up effect files and textures. The random numbers
// are always the same. Create it in a process of its own (FreshProcess.h).
#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "base/Files.h"
#include "base/Random.h"
#include "data/GameData.h"
#include "formats/effects/FxDefs.h"
#include "platform/Frame.h"
#include "platform/assets/Bitmap.h"
#include "platform/drawing/Camera.h"
#include "standins/files/SceneWriter.h"
#include "standins/files/TempFolder.h"
#include "tests/effects/DrawText.h"

namespace Velmora::Testing {

class Stage {
  public:
    Stage() {
        Platform::MainThread::Claim();
        Random::SetSource(std::mt19937(12));
        World::GameData::SetRoot(Folder.Path);
        Files::CreateFolders(Folder / "effect/relement");
        for (const char* name : {"puff", "sheet", "panel", "driftsmoke", "driftsmokeblack", "bubble_source",
                                 "boostfire", "boostfireflame2"})
            Files::Replace(Folder / fmt::format("effect/{}.png", name),
                           Platform::EncodePng({1, 1, {Platform::Colour32()}}));
        Files::Replace(Folder / "effect/sheet.vol", " 2 ");
        Platform::Camera::SetMain(_camera);
        // The effects round the time down to milliseconds. With half a millisecond more, tiny errors in the
        // sum of the frames' times make no difference.
        Platform::Frame::Run(0.0005);
    }

    // Saves the list of the effects that cars can have.
    void SaveList(std::string_view text) {
        const std::u16string units = ToUtf16(text);
        Files::Replace(Folder / "effect/relement/relementeffect.xml",
                       {reinterpret_cast<const std::uint8_t*>(units.data()), units.size() * 2});
    }
    void Save(const std::string& name, const SceneNode& root) {
        Files::Replace(Folder / ("effect/" + name + ".0m"), root.Written().Bytes);
    }
    // Looks from one point to another.
    void PutCamera(const Platform::Vec3& eye, const Platform::Vec3& target) {
        _camera->Object()->SetPosition(eye);
        _camera->Object()->SetRotation(Platform::Quat::LookRotation(target - eye, Platform::Vec3::Up()));
    }

    // Runs a frame each 50 ms, up to the last of the moments. Before each frame, calls prepare(milliseconds).
    // Returns a description of what the renderer gets at the moments, to which describeMore() can add.
    std::string Play(
        const std::vector<int>& moments, const std::function<void(int)>& prepare,
        const std::function<std::string()>& describeMore = [] { return ""; }) {
        std::string text;
        for (int time = 50; time <= moments.back(); time += 50) {
            prepare(time);
            Platform::Frame::Run(0.05);
            if (std::ranges::find(moments, time) == moments.end()) continue;
            text += fmt::format("---- After {} ms\n\n{}{}\n", time, Describe(*_camera->AfterBlended.at(0)),
                                describeMore());
        }
        return text;
    }

    TempFolder Folder;

  private:
    Platform::Ref<Platform::Camera> _camera =
        Platform::SceneObject::Create("camera")->Add<Platform::Camera>();
};

// ---- Controllers in effect files, which change values of nodes over time

struct ControllerClock {
    World::FxPcSys::FxCycle Cycle;
    float Frequency;
    std::uint32_t Phase, Begin, End;
};
inline StreamWriter Controller(std::string_view className, const ControllerClock& clock) {
    StreamWriter w;
    w.Object(className, 1).Zeros(4)(static_cast<std::uint32_t>(clock.Cycle));
    return w.Zeros(8)(clock.Frequency, clock.Phase, clock.Begin, clock.End);
}

enum KeyType : std::uint32_t { Hermite = 0, Linear = 1, Step = 3, Bezier = 6 };
// A track of numbers. Hermite keys have two slopes after the value, Bezier keys also the lengths of two
// handles.
inline StreamWriter NumberTrack(KeyType type, const std::vector<Key>& keys) {
    return Track(type, keys, type == Hermite ? 16 : type == Bezier ? 24 : 8);
}
inline StreamWriter Number(const ControllerClock& clock, KeyType type, const std::vector<Key>& keys) {
    return Controller("FloatTontroller", clock).Inline(1).Append(NumberTrack(type, keys));
}

}  // namespace Velmora::Testing
