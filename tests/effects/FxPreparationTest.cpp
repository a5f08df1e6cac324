// Effects whose files are loaded before they are shown.
#include <gtest/gtest.h>

#include "effects/manager/FxManager.h"
#include "standins/files/FakeCar.h"
#include "tests/effects/Stage.h"
#include "tests/support/FreshProcess.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Testing;
using namespace Platform;

SceneNode Panel(const char* texture) {
    return {.Class = "ReFx",
            .Body = EffectBody(100),
            .Children = {{.Class = "ReTriList",
                          .Properties = {TextureProperty(texture)},
                          .Body = Triangles({{}, {1, 0, 0}, {0, 0, 1}}, {{}, {}, {}}, {0, 1, 2})}}};
}

TEST(FxPreparationTest, NeedsNoFilesForAPreparedGroup) {
    InFreshProcess([] {
        Stage stage;
        stage.SaveList(
            R"(<effectItem name="item" fileName="first"><seq fileName="first"/><seq fileName="second"/></effectItem>
            <effectGroup name="group"><item name="missing"/><item name="item"/></effectGroup>)");
        stage.Save("first", Panel("panel"));
        stage.Save("second", Panel("puff"));
        FxManager::Prepare("group").get();
        Files::DeleteTree(stage.Folder / "effect");
        const auto car = std::make_shared<FakeCar>();
        car->Body = SceneObject::Create("car");
        FxManager::F5E26B0("group", car, {2, 4, 1}, {}, {}, false);
        const std::string drawn = stage.Play({50, 150}, [](int) {});
        EXPECT_NE(drawn.find("effect/panel.png"), drawn.npos) << drawn;
        EXPECT_NE(drawn.find("effect/puff.png"), drawn.npos) << drawn;
    });
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
