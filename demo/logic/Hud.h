// What the player reads while driving: speed and gear, the names of players nearby, and a line that explains
// the keys.
#pragma once

#include <map>
#include <optional>

#include "OtherCars.h"
#include "PlayerCar.h"
#include "platform/drawing/Camera.h"
#include "ui/UiKit.h"

namespace Velmora::Main {

class Hud final : public Platform::Component {
  public:
    Hud(const Platform::Ref<PlayerCar>& car, const Platform::Ref<OtherCars>& others,
        const Platform::Ref<Platform::Camera>& camera);

    // Makes LateUpdate run after that of Field, which moves the camera.
    static constexpr int LateOrder = 100;
    void LateUpdate() override;
    void OnDestroyed() override;

  private:
    void ShowSpeed();
    void ShowNames();
    // Moves the name of a driver to its place above his car. Returns the distance of the car from the camera
    // in metres, or nothing if it is not in view.
    std::optional<float> PlaceName(const OtherCars::Car& car, Platform::Ref<Platform::Label>& label);

    const Platform::Ref<PlayerCar> _car;
    const Platform::Ref<OtherCars> _others;
    const Platform::Ref<Platform::Camera> _camera;
    Platform::Ref<Platform::UiRect> _screen;
    Platform::Ref<Platform::Label> _speed, _gear, _keys;
    float _shownSpeed = 0;    // km/h, a whole number
    double _nextSpeedAt = 0;  // Time::Unscaled() before which the shown speed does not change
    std::map<std::uint64_t, Platform::Ref<Platform::Label>> _names;  // by the ids in OtherCars::All
};

}  // namespace Velmora::Main
