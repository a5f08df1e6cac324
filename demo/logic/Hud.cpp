#include "Hud.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using UI::UiKit;

Hud::Hud(const Ref<PlayerCar>& car, const Ref<OtherCars>& others, const Ref<Camera>& camera)
    : _car(car), _others(others), _camera(camera), _screen(UiKit::Canvas("Hud", 10)) {
    const auto panel = UiKit::Panel(_screen, UiKit::Card, 28);
    UiKit::Place(panel->Box(), {1, 0}, {330, 190}, {-36, 36});
    // The digits of this font have different widths. Because the text is aligned to the left, its first
    // digits stand still while the last one changes.
    _speed = UiKit::Label(panel->Box(), "0", 110, {}, TextAlign::MiddleLeft, UI::FontStyle::Bold);
    UiKit::Place(_speed->Box(), {0.5f, 1}, {220, 120}, {0, -8});
    _gear = UiKit::Label(panel->Box(), "", 30, UiKit::Accent, TextAlign::MiddleLeft);
    UiKit::Place(_gear->Box(), {0.5f, 0}, {220, 50}, {0, 16});
    _keys = UiKit::Label(_screen, "", 28, UiKit::Text, TextAlign::LowerLeft);
    UiKit::Place(_keys->Box(), {0, 0}, {1200, 90}, {40, 36});
    _keys->Edge = Graphic::Outline{};
}

void Hud::OnDestroyed() {
    if (_screen) Destroy(_screen->Object()->Parent());
}

static std::string GearText(int gear) {
    if (gear == 0) return "neutral";
    return gear < 0 ? "reverse" : fmt::format("gear {}", gear);
}

// Updates the speed three times per second, and only if it has clearly changed. Otherwise the last digit
// would flicker.
void Hud::ShowSpeed() {
    constexpr double interval = 0.3;      // seconds
    constexpr float leastChange = 0.75f;  // km/h; a car that stands shows 0, even if it trembles a little
    const float speed = _car->Speed() * 3.6f;
    if (Time::Unscaled() < _nextSpeedAt || std::abs(speed - _shownSpeed) < leastChange) return;
    _nextSpeedAt = Time::Unscaled() + interval;
    _shownSpeed = std::round(speed);
    _speed->Text = fmt::format("{:.0f}", _shownSpeed);
}

void Hud::LateUpdate() {
    ShowSpeed();
    _gear->Text = "km/h   " + GearText(_car->Gear());
    _keys->Text = _car->IsOnAutopilot() ? "The autopilot drives. Press a key to drive yourself."
                                        : "Arrows or WASD: drive    Shift: boost    Space: drift    "
                                          "E: door    H: horn    V: voice    Esc: end";
    ShowNames();
    // Remove the names of cars that have left. The same id may already belong to a new car without a model.
    std::erase_if(_names, [this](const auto& name) {
        const auto car = _others->All().find(name.first);
        const bool isGone = car == _others->All().end() || !car->second.Model;
        if (isGone) Destroy(name.second->Object());
        return isGone;
    });
}

// Returns which part of the canvas a name covers, together with the distance below it.
static Rect AreaOf(const Label& name) {
    constexpr float height = 60;
    const float width = name.TextWidth();
    const Vec2 centre = name.Box()->Position;
    return {centre.X - width / 2, centre.Y - height / 2, width, height};
}

// Returns whether there are less than `margin` units between two areas.
static bool AreClose(const Rect& a, const Rect& b, float margin) {
    return a.X < b.X + b.Width + margin && b.X < a.X + a.Width + margin && a.Y < b.Y + b.Height + margin &&
           b.Y < a.Y + a.Height + margin;
}

// Shows the names of all cars in view, but not those that would cover the name of a nearer car.
void Hud::ShowNames() {
    std::multimap<float, Ref<Label>> byDistance;
    for (const auto& [id, car] : _others->All()) {
        if (!car.Model) continue;
        Ref<Label>& name = _names[id];
        const auto distance = PlaceName(car, name);
        // A visible name counts as nearer. Otherwise the names of two cars side by side would take turns.
        if (distance)
            byDistance.emplace(name->IsEnabled() ? 0.8f * *distance : *distance, name);
        else
            name->SetEnabled(false);
    }
    std::vector<Rect> covered;
    for (const auto& [distance, name] : byDistance) {
        const Rect area = AreaOf(*name);
        // A hidden name needs a little more space to return, so that it does not flicker.
        const float margin = name->IsEnabled() ? 0 : 12;
        const bool hasSpace =
            std::ranges::none_of(covered, [&](const Rect& nearer) { return AreClose(area, nearer, margin); });
        name->SetEnabled(hasSpace);
        if (hasSpace) covered.push_back(area);
    }
}

std::optional<float> Hud::PlaceName(const OtherCars::Car& car, Ref<Label>& label) {
    if (!label) {
        label = UiKit::Label(_screen, "", 30, UiKit::Text, TextAlign::LowerCentre, UI::FontStyle::Bold);
        label->Box()->Size = {500, 50};
        label->Edge = Graphic::Outline{};
        label->Style.LineSpacing = 0.7f;
        label->Style.Wraps = false;
        label->Style.HasMarkup = false;  // other players choose their names
        label->Box()->AnchorMin = label->Box()->AnchorMax = {};
    }

    // Project a point 2 m above the car. After the projection, W is its distance in front of the camera.
    const Vec3 eye = _camera->Object()->Position();
    const Vec3 above = car.Model->PointToWorld({0, 2, 0}) - eye;
    const Vec4 projected =
        _camera->Projection() * (_camera->WorldToView(eye) * Vec4{above.X, above.Y, above.Z, 1});
    if (projected.W <= 1 || projected.W > _camera->Far) return {};
    // The distance has a line of its own. On the same line, it would move the centred name whenever its width
    // changes.
    label->Text = OtherCars::Label(car, _car->Position(), '\n');

    // Convert the result, from -1 to 1 in both directions, to pixels, then to units of the canvas.
    const auto [width, height] = Screen::Size();
    const Vec2 pixel{(projected.X / projected.W + 1) / 2 * static_cast<float>(width),
                     (projected.Y / projected.W + 1) / 2 * static_cast<float>(height)};
    const UiPlacement canvas = _screen->Placement();
    label->Box()->Position = canvas.ToUnits(pixel) - Vec2{canvas.Box.X, canvas.Box.Y};
    return projected.W;
}

}  // namespace Velmora::Main
