// A recorded run of all effects of a car that drives through a bend: effects on all its parts, smoke, bubbles
// and flames.
#include <gtest/gtest.h>

#include "effects/PortPoint.h"
#include "effects/cars/PortFire.h"
#include "effects/manager/FxManager.h"
#include "platform/assets/Resources.h"
#include "standins/files/FakeCar.h"
#include "tests/effects/Stage.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "world/light/GraphicsQuality.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

// An item for each part of a car, and one on the body for each type of rotation. The types of positions and
// scales take turns.
std::string EffectList() {
    // The first word is also the part for the extra items that test rotations.
    const auto parts = Words(
        "body kAttatchWheel0 kAttatchWheel0n kAttatchWheel1 kAttatchWheel1n kAttatchWheel2 kAttatchWheel3 "
        "kAttatchLamp kAttatchPlate kAttatchPort0 kAttatchPort1 kAttatchHeadLight kAttatchRearLight");
    const auto positions =
        Words("none kPosType_X kPosType_Y kPosType_XY kPosType_Z kPosType_XZ kPosType_YZ kPosType_XYZ");
    const auto rotations = Words("none kRotType_X kRotType_Y kRotType_Z kRotType_XYZ");
    const auto scales = Words(
        "none kSclType_X11 kSclType_1Y1 kSclType_XY1 kSclType_11Z kSclType_X1Z kSclType_1YZ kSclType_XYZ "
        "kSclType_XXX kSclType_YYY kSclType_ZZZ");
    std::string items, group;
    // Makes 13 + 5 = 18 items. The lists have different lengths, so the combinations vary: item 13
    // is on the body with kPosType_XZ (13 % 8 = 5), kRotType_Z (13 % 5 = 3) and kSclType_1Y1 (13 %
    // 11 = 2). The five extra items, 13 to 17, go through each rotation once.
    for (std::size_t i = 0; i < parts.size() + rotations.size(); ++i) {
        items += fmt::format(
            "<effectItem name='{}' fileName='panel' attatchType='{}' posType='{}' rotType='{}' sclType='{}' "
            "posOffset='0.1 0.2 0.3'/>\n",
            i, i < parts.size() ? parts[i] : parts[0], positions[i % positions.size()],
            rotations[i % rotations.size()], scales[i % scales.size()]);
        // The group refers to items by name, so this must be the same number as in the item above.
        group += fmt::format("<item name='{}'/>", i);
    }
    // The group named all, which Play starts, brings these two items and the numbered ones
    // together.
    return items + R"(
        <effectItem name='wind' fileName='wind' loop='true'><val s='40' v='0.2 0.4 0.8 0.5'/>
            <val s='60' v='0.6 1 0.1 0.9'/></effectItem>
        <effectItem name='steps' fileName='panel' updatePRS='false' rotType='kRotType_XYZ' sclType='kSclType_XYZ'
            posOffset='1 2 3'>
            <seq fileName='panel'/><seq fileName='fading' next='2'/><seq fileName='fading' loop='true'/></effectItem>
        <effectGroup name='all'><item name='steps'/><item name='wind'/>)" +
           group + "</effectGroup>";
}

// A single flat triangle with sides of 1 along X and 2 along Z, so that swapped axes or a wrong
// scale change the recorded text.
SceneNode Panel(std::string name, std::vector<StreamWriter> properties) {
    return {.Name = std::move(name),
            .Class = "ReTriList",
            .Properties = std::move(properties),
            .Body = Triangles({{0, 0, 0}, {1, 0, 0}, {0, 0, 2}}, {{0, 0}, {1, 0}, {0, 1}}, {0, 1, 2})};
}

enum class BubbleFile { Exists, IsMissing };

// Writes the list and the effect files that its items name: panel, wind and fading. A change of a
// name here needs the same change in EffectList.
void SaveFiles(Stage& stage, BubbleFile bubbleFile) {
    stage.SaveList(EffectList());
    if (bubbleFile == BubbleFile::Exists)
        Files::Replace(stage.Folder / "effect/bubbletest.xml",
                       "<bubble particles='4' durationMax='1500' durationMin='600' scaleMin='0.3' "
                       "scaleMax='0.7' speedLimit='60' windRatio='12' randomRatio='1.7'/>");
    // The keys go from 0.2 at 0 to 1 at 600, so linear interpolation gives 0.6 at 300.
    const StreamWriter fading =
        TextureProperty("puff", {}, Number({FxCycle::Once, 1, 0, 0, 600}, Linear, {{0, {0.2f}}, {600, {1}}}));
    constexpr std::uint32_t destinationAlpha = 7, inverseDestinationAlpha = 8;
    stage.Save("panel", {.Class = "ReFx",
                         .Body = EffectBody(1000),
                         .Children = {Panel("panel", {TextureProperty("panel")})}});
    stage.Save("wind", {.Children = {Panel("regend_wind_obj00_Geom", {}),
                                     Panel("regend_wind_obj12_Geom", {fading})}});
    stage.Save("fading", Panel("fading", {fading, Blend(destinationAlpha, inverseDestinationAlpha)}));
}

// The lamp and the pipes are children of the body, like the wheels, so DriveTo only has to move
// the body and the parts follow.
struct DrivingCar : FakeCar {
    Place Lamp;
    std::array<Place, 2> Pipes;

    DrivingCar() {
        Body = SceneObject::Create("car");
        // Even wheels have a negative X and odd ones a positive X; the first two are at the front
        // end.
        for (std::size_t i = 0; i < 4; ++i)
            Wheels[i] = AddPart({i % 2 ? 0.8f : -0.8f, 0.4f, i < 2 ? 1.3f : -1.2f});
        Lamp = AddPart({0.6f, 0.7f, 2});
        Lamp->SetLocalRotation(Quat::AngleAxis(20, Vec3::Right()));
        // The two pipes differ in distance from the middle and in scale, so effects on the wrong
        // pipe show up in the recording.
        for (std::size_t i = 0; i < 2; ++i) {
            Pipes[i] = AddPart({i ? 0.5f : -0.4f, 0.3f, -2.1f});
            Pipes[i]->SetLocalRotation(Quat::AngleAxis(170, Vec3::Up()));
            Pipes[i]->Add<PortPoint>()->Scale = i ? 0.12f : 0.15f;
        }
    }
    // Three wheels count as rear wheels, but only the first two of them smoke.
    bool IsFront(int i) const override { return i == 0; }
    // Effects on a wheel do not roll if its radius is at most 1 cm.
    float WheelRadius(int i) const override { return i == 1 ? 0.01f : 0.5f; }

    Place AddPart(const Vec3& position) const {
        const auto part = SceneObject::Create("part", Body);
        part->SetLocalPosition(position);
        return part;
    }
    // Depends only on the time and not on earlier calls, so the same moment always gives the same
    // place and speed.
    void DriveTo(float seconds) {
        const float angle = 0.5f * seconds;  // along a circle with a radius of 20
        Body->SetLocalPosition({20 - 20 * std::cos(angle), 0.5f * seconds, 20 * std::sin(angle)});
        // The exact derivative of the position: 0.5 radians per second on a radius of 20 gives 10
        // metres per second, plus 0.5 upwards. Whoever changes the path must change this too.
        MetresPerSecond = {10 * std::sin(angle), 0.5f, 10 * std::cos(angle)};
        Body->SetLocalRotation(Quat::LookRotation(MetresPerSecond, Vec3::Up()));
        // Not derived from the velocity above, but rises by itself: 65 at 3.5 seconds.
        Kmh = 30 + 10 * seconds;
    }
};

// Lets the car drive, and returns what the renderer gets at the moments.
std::string Play(const std::vector<int>& moments, BubbleFile bubbleFile = BubbleFile::Exists) {
    Stage stage;
    SaveFiles(stage, bubbleFile);
    Material::Global().Set("_KqEnvWeather", Colour{0.5f, 0.6f, 0.7f, 1});
    GraphicsQuality::Set(1, false);

    const auto car = std::make_shared<DrivingCar>();
    // Puts the car at its start before any effect is attached to it.
    car->DriveTo(0);
    // The car has two pipes; for an index of 2 or more the effects get null.
    const auto findPipe = [&](int i) { return i < 2 ? car->Pipes[static_cast<std::size_t>(i)] : nullptr; };
    FxManager::F5E26B0(
        "all", car, {2, 5, 1.5f}, findPipe, [&] { return car->Lamp; }, false);
    // Starts an effect by its file, under a name that the list lacks, and without a function that
    // finds the lamp.
    FxManager::F5E28B5File("not in the list", "panel", car, {2, 5, 1.5f}, findPipe, {}, false);
    const auto driftSmoke = FxManager::SmokeOf(car);
    const auto blackSmoke = FxManager::BlackSmokeOf(car, findPipe);
    const auto bubbles = FxManager::BubbleGenOf(car);
    // Two flames on the same car. Only the second gets another boost type, so the recording
    // contains both looks.
    const std::array flames{Drive::PortFire::Attach(car), Drive::PortFire::Attach(car)};
    flames[1]->SetBoostType(3);
    // Includes the start but not the end: flames that are on from 450 until 700 are off at 700.
    const auto isWithin = [](int time, int from, int until) { return time >= from && time < until; };
    const auto prepare = [&](int time) {
        car->DriveTo(static_cast<float>(time) / 1000);
        // The offset is along the axes of the world and does not turn with the car. From 3000 on
        // the camera is nearer, so the last recorded moment shows the effects from close by.
        stage.PutCamera(car->Body->Position() + Vec3{2, 3, time < 3000 ? -14.0f : -6.0f},
                        car->Body->Position());
        // The smoke of drifting is switched off while it fades in, on again while it fades out, and off when
        // it is fully visible.
        FxManager::SetSmoke(driftSmoke, time < 500 || isWithin(time, 900, 2300), 1);
        // False only at exactly 100, so a step of the stage must fall on that time for the switch
        // to happen.
        FxManager::SetSmoke(blackSmoke, time != 100, 5);  // switched off before it has started
        FxManager::SetBubble(bubbles, car, true, car->Lamp);
        for (const auto& fire : flames) fire->On = isWithin(time, 450, 700) || isWithin(time, 1500, 2000);
    };
    // Each flame has a renderer of its own, so its mesh and material are described here and handed
    // to the stage as extra text.
    const auto describeFlames = [&] {
        std::string text;
        for (const auto& fire : flames) {
            const auto renderer = fire->Object()->Get<MeshRenderer>();
            text += Describe(*renderer->Shape, *renderer->MainMaterial());
        }
        return text;
    };
    return stage.Play(moments, prepare, describeFlames);
}

// The moments catch different states. At 650 the drift smoke has been off since 500 and the flames
// burn; at 1550 the smoke is on again and the flames burn a second time; at 3500 both are off and
// the camera is near. Play sets global material values and the graphics quality, so each test runs
// in a process of its own.
TEST(CarRunTest, GivesTheRendererTheRecordedEffects) {
    InFreshProcess([] {
        EXPECT_TRUE(IsAsRecorded("effects/Car.txt", Play({650, 1550, 3500}), DrawTolerance));
    });
}

// The file for bubbles is missing, too, so they have their default size and movement.
TEST(CarRunTest, ShowsOlderLooksIfStartWordsAskForThem) {
    InFreshProcess([] {
        // Comes before Play, so that everything Play creates can already see these start words.
        Resources::Put("config",
                       "-fxmeshtf50 -speedfxold -speedalphaold -portfireold -portfire3old -fxdstalpha");
        EXPECT_TRUE(IsAsRecorded("effects/CarWithOlderLooks.txt", Play({1550}, BubbleFile::IsMissing),
                                 DrawTolerance));
    });
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
