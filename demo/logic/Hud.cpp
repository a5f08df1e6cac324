#include "Hud.h"

#include <fmt/format.h>

namespace Velmora::Main {

using namespace Platform;
using UI::UiKit;

Hud::Hud(const Ref<PlayerCar>& car, const Ref<OtherCars>& others, const Ref<Camera>& camera)
    : _car(car), _others(others), _camera(camera), _screen(UiKit::Canvas("Hud", 10)) {
    const auto panel = UiKit::Panel(_screen, UiKit::Card, 28);
    UiKit::Place(panel->Box(), {1, 0}, {330, 190}, {-36, 36});
    _speed = UiKit::Label(panel->Box(), "", 110, {}, TextAlign::MiddleCentre, UI::FontStyle::Bold);
    UiKit::Place(_speed->Box(), {0.5f, 1}, {300, 120}, {0, -8});
    _gear = UiKit::Label(panel->Box(), "", 30, UiKit::Accent, TextAlign::MiddleCentre);
    UiKit::Place(_gear->Box(), {0.5f, 0}, {300, 50}, {0, 16});
    _pilot = UiKit::Label(_screen, "", 28, UiKit::Text, TextAlign::LowerLeft);
    UiKit::Place(_pilot->Box(), {0, 0}, {1200, 90}, {40, 36});
    _pilot->Edge = Graphic::Outline{};
}

void Hud::OnDestroyed() {
    if (_screen) Destroy(_screen->Object()->Parent());
}

void Hud::LateUpdate() {
    const int gear = _car->Gear();
    _speed->Text = fmt::format("{:.0f}", _car->Speed() * 3.6f);
    _gear->Text = "km/h   " + (gear == 0 ? "neutral" : gear < 0 ? "reverse" : fmt::format("gear {}", gear));
    _pilot->Text = _car->IsOnAutopilot() ? "The autopilot drives. Press a key to drive yourself."
                                         : "Arrows or WASD: drive    Shift: boost    Space: drift    "
                                           "E: door    H: horn    V: voice    Esc: end";
    for (const auto& [id, car] : _others->All())
        if (car.Model) NameCar(id, car);
    std::erase_if(_names, [this](const auto& name) {
        const auto car = _others->All().find(name.first);
        const bool isGone = car == _others->All().end() || !car->second.Model;
        if (isGone) Destroy(name.second->Object());
        return isGone;
    });
}

// Over the car, as long as the camera sees it.
void Hud::NameCar(std::uint64_t id, const OtherCars::Car& car) {
    auto& label = _names[id];
    if (!label) {
        label = UiKit::Label(_screen, "", 30, UiKit::Text, TextAlign::MiddleCentre, UI::FontStyle::Bold);
        label->Box()->Size = {500, 50};
        label->Edge = Graphic::Outline{};
        label->Style.HasMarkup = false;
        label->Box()->AnchorMin = label->Box()->AnchorMax = {};
    }
    label->SetEnabled(false);
    const Vec3 at = car.Model->PointToWorld({0, 2, 0});
    const Vec4 seen = _camera->Projection() * (_camera->WorldToView() * Vec4{at.X, at.Y, at.Z, 1});
    if (seen.W <= 1 || seen.W > _camera->Far) return;
    label->SetEnabled(true);
    label->Text = OtherCars::Label(car, _car->Place());
    const UiPlacement place = _screen->Placement();
    const auto [width, height] = Screen::Size();
    label->Box()->Position = place.ToUnits({(seen.X / seen.W + 1) / 2 * static_cast<float>(width),
                                            (seen.Y / seen.W + 1) / 2 * static_cast<float>(height)}) -
                             Vec2{place.Box.X, place.Box.Y};
}

}  // namespace Velmora::Main
