// What the player reads while he drives: speed and gear, who is near, and which keys there are.
#pragma once

#include <map>

#include "OtherCars.h"
#include "PlayerCar.h"
#include "platform/drawing/Camera.h"
#include "ui/UiKit.h"

namespace Velmora::Main {

class Hud final : public Platform::Component {
  public:
    Hud(const Platform::Ref<PlayerCar>& car, const Platform::Ref<OtherCars>& others,
        const Platform::Ref<Platform::Camera>& camera);

    static constexpr int LateOrder = 100;  // after the camera
    void LateUpdate() override;
    void OnDestroyed() override;

  private:
    void NameCar(std::uint64_t id, const OtherCars::Car& car);

    const Platform::Ref<PlayerCar> _car;
    const Platform::Ref<OtherCars> _others;
    const Platform::Ref<Platform::Camera> _camera;
    Platform::Ref<Platform::UiRect> _screen;
    Platform::Ref<Platform::Label> _speed, _gear, _pilot;
    std::map<std::uint64_t, Platform::Ref<Platform::Label>> _names;
};

}  // namespace Velmora::Main
