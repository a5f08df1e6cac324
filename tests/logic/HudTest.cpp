#include "demo/logic/Hud.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "data/GameData.h"
#include "net/catalogue/field/field.h"
#include "net/messages/CarStates.h"
#include "standins/files/GameFiles.h"
#include "standins/files/TempFolder.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Main {
namespace {

using namespace Platform;
using namespace Protocol::GameServer;
using World::GameData;

// A player can leave and return within the same frame. Until the server sends the new position, the car has
// no model.
TEST(Hud, ShowsNoNameForACarThatHasNoModelYet) {
    const Testing::TempFolder data;
    for (const auto& [path, bytes] : Demo::MadeUpGame(Demo::MakeCarImages())) {
        Files::CreateFolders(Files::Parent(data / path));
        Files::Replace(data / path, bytes);
    }
    GameData::SetRoot(data.Path);
    GameClient client;
    const auto field = SceneObject::Create("field");
    const auto car = field->Add<PlayerCar>(
        client, std::make_shared<World::FieldTriangles>(),
        std::make_shared<const World::RoadNetwork>(GameData::Bytes("field/kr/traffic.0m")),
        Demo::MakeCarSpec(), PlayerCar::Files::Read());
    const auto others = field->Add<OtherCars>(/*ownCarId*/ 1);
    field->Add<Hud>(car, others, field->Add<Camera>());
    const auto isNamed = [] {
        const auto labels = SceneObject::Find("Hud")->GetAll<Label>();
        return std::ranges::any_of(labels, [](const auto& label) { return label->Text == " 20 m"; });
    };

    GopCarStatus state;
    state.ObjectId = 7;
    state.Y = 20;
    others->HandleMessage("game", state);
    EXPECT_TRUE(Testing::RunUntil(isNamed, 0));
    GopDelObject removed;
    removed.ObjectId = 7;
    others->HandleMessage("game", removed);
    GopNewObject added;
    added.V0 = 7;
    others->HandleMessage("game", added);
    Frame::Run(0);
    EXPECT_FALSE(isNamed());
    Destroy(field);
    Frame::Run(0);
}

}  // namespace
}  // namespace Velmora::Main
