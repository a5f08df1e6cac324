#include "demo/logic/Hud.h"

#include <gtest/gtest.h>

#include "net/catalogue/chat/chat.h"
#include "net/catalogue/field/field.h"
#include "net/messages/CarStates.h"
#include "platform/canvas/TextLayout.h"
#include "tests/support/GameFolder.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Main {
namespace {

using namespace Platform;
using namespace Protocol::GameServer;
using World::GameData;

// The display of a player whose car stands at the origin. The camera is there, too, and looks along y.
class HudTest : public testing::Test {
  protected:
    HudTest() {
        const auto ground = std::make_shared<World::FieldTriangles>();
        Demo::AddGround(ground->Grid, false);
        const auto car = _field->Add<PlayerCar>(
            _client, ground,
            std::make_shared<const World::RoadNetwork>(GameData::Bytes("field/kr/traffic.0m")),
            Demo::MakeCarSpec(), PlayerCar::Files::Read());
        Others = _field->Add<OtherCars>(/*ownCarId*/ 1);
        _field->Add<Hud>(car, Others, _field->Add<Camera>());
    }
    ~HudTest() override {
        Destroy(_field);
        Frame::Run(0);
    }

    // Adds the car of a driver, and waits for its model. If there already is a car with this id, puts it
    // somewhere else. `distance` is in front of the player and `x` to the side, in metres.
    void AddCar(std::uint64_t id, float distance, float x = 0, const std::u16string& name = u"Nok") {
        GopCarStatus state;
        state.ObjectId = id;
        state.Time = _time += 100'000;  // The car is placed immediately, because its last state is old.
        state.X = x;
        state.Y = distance;
        Others->HandleMessage("game", state);
        GopMovChat greeting;
        greeting.V0 = id;
        greeting.F20 = name;
        Others->HandleMessage("game", greeting);
        const auto hasModel = [&] { return static_cast<bool>(Others->All().at(id).Model); };
        ASSERT_TRUE(Testing::RunUntil(hasModel, 0, std::chrono::seconds(10))) << "The car has no model.";
    }

    // Returns the labels that begin with the driver's name.
    static std::vector<Ref<Label>> Names() {
        auto labels = SceneObject::Find("Hud")->GetAll<Label>();
        std::erase_if(labels, [](const auto& label) { return !label->Text.starts_with("Nok"); });
        return labels;
    }
    // Returns those that the player can see, in the order in which they were added.
    static std::vector<std::string> VisibleNames() {
        std::vector<std::string> texts;
        for (const auto& label : Names())
            if (label->IsEnabled()) texts.push_back(label->Text);
        return texts;
    }
    // Returns all texts on the display, for the message of a failed test.
    static std::string Texts() {
        std::vector<std::string> texts;
        for (const auto& label : SceneObject::Find("Hud")->GetAll<Label>()) texts.push_back(label->Text);
        return "The display shows " + testing::PrintToString(texts);
    }

    Ref<OtherCars> Others;

  private:
    std::uint32_t _time = 0;
    const Testing::GameFolder _data;
    GameClient _client;
    const Ref<SceneObject> _field = SceneObject::Create("field");
};

// A player can leave and return within the same frame. Until the server sends the new position, the car has
// no model.
TEST_F(HudTest, ShowsNoNameForACarThatHasNoModelYet) {
    AddCar(7, 20);
    EXPECT_EQ(Names().size(), 1u) << Texts();
    GopDelObject removed;
    removed.ObjectId = 7;
    Others->HandleMessage("game", removed);
    GopNewObject added;
    added.V0 = 7;
    Others->HandleMessage("game", added);
    Frame::Run(0);
    EXPECT_EQ(Names().size(), 0u) << Texts();
}

// The digits of the distance have different widths.
TEST_F(HudTest, ShowsTheNameAtTheSamePlaceAboveTheCarAtAnyDistance) {
    for (const int metres : {8, 9, 10, 11, 12}) AddCar(/*id*/ metres, metres);
    ASSERT_EQ(Names().size(), 5u) << Texts();
    const auto startOf = [](const Ref<Label>& label) {
        const UiPlacement placement = label->Box()->Placement();
        return placement.ToPixels({placement.Box.X + label->Layout(placement.Box).XOf(0), 0}).X;
    };
    for (const auto& label : Names()) EXPECT_NEAR(startOf(label), startOf(Names()[0]), 0.1f) << label->Text;
}

TEST_F(HudTest, KeepsNamesFromCoveringEachOther) {
    using Texts = std::vector<std::string>;
    for (const int metres : {21, 20, 100}) AddCar(/*id*/ metres, metres);
    Frame::Run(0);
    EXPECT_EQ(VisibleNames(), (Texts{"Nok\n20 m", "Nok\n100 m"}));
    AddCar(21, 19);
    Frame::Run(0);
    EXPECT_EQ(VisibleNames(), (Texts{"Nok\n20 m", "Nok\n100 m"})) << "The names must not take turns.";
    AddCar(21, 10);
    Frame::Run(0);
    EXPECT_EQ(VisibleNames(), (Texts{"Nok\n10 m", "Nok\n20 m", "Nok\n100 m"}));
    // Each of these names touches the next one. Only the second is hidden.
    AddCar(20, 30, 0);
    AddCar(21, 31, 2);
    AddCar(100, 32, 4);
    Frame::Run(0);
    EXPECT_EQ(VisibleNames(), (Texts{"Nok\n30 m", "Nok\n32 m"}));
}

TEST_F(HudTest, KeepsNamesWithWideLettersFromCoveringEachOther) {
    std::size_t visible = 0;
    for (float x = 1; x < 12; x += 0.5f) {
        for (const int side : {-1, 1}) AddCar(/*id*/ 10 + side, 20, side * x, u"Nok WWWWWWWWWWWW");
        Frame::Run(0);
        visible = VisibleNames().size();
        if (visible < 2) continue;
        const auto labels = Names();
        const float distance = std::abs(labels[0]->Box()->Position.X - labels[1]->Box()->Position.X);
        EXPECT_GE(distance, labels[0]->TextWidth()) << x << " m aside";
    }
    EXPECT_EQ(visible, 2u) << Texts();
}

}  // namespace
}  // namespace Velmora::Main
