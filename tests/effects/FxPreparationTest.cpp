// Effects whose files are loaded before they are shown.
#include <gtest/gtest.h>

#include "effects/cars/PortFire.h"
#include "effects/manager/FxManager.h"
#include "standins/files/FakeCar.h"
#include "tests/effects/Stage.h"
#include "tests/support/FreshProcess.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Testing;
using namespace Platform;

// One triangle in the plane Y = 0. The test tells the effects apart only by the texture given
// here.
SceneNode Panel(const char* texture) {
    return {.Class = "ReFx",
            .Body = EffectBody(100),
            .Children = {{.Class = "ReTriList",
                          .Properties = {TextureProperty(texture)},
                          .Body = Triangles({{}, {1, 0, 0}, {0, 0, 1}}, {{}, {}, {}}, {0, 1, 2})}}};
}

TEST(FxPreparationTest, NeedsNoFilesForPreparedEffects) {
    // Stage sets the data root, the random source and the main camera for the whole process, so
    // the test runs in one of its own.
    InFreshProcess([] {
        Stage stage;
        // Nothing is saved for the file "unused", and no entry is called "missing", so preparing
        // the group has to get past both.
        stage.SaveList(
            R"(<effectItem name="item" fileName="first"><seq fileName="unused"/><seq fileName="second"/></effectItem>
            <effectGroup name="group"><item name="missing"/><item name="item"/></effectGroup>)");
        stage.Save("first", Panel("panel"));
        stage.Save("second", Panel("puff"));
        stage.Save("third", Panel("sheet"));
        // Each get() waits until the preparation is done. Without it, the folder could be deleted
        // while files are still to be read.
        FxManager::Prepare("group").get();
        FxManager::Prepare("third").get();
        Drive::PortFire::Prepare(3).get();
        Files::DeleteTree(stage.Folder / "effect");
        const auto car = std::make_shared<FakeCar>();
        car->Body = SceneObject::Create("car");
        FxManager::F5E26B0("group", car, {2, 4, 1}, {}, {}, false);
        FxManager::F5E28B5File("", "third", car, {2, 4, 1}, {}, {}, false);
        const auto fire = Drive::PortFire::Attach(car);
        const auto flames = fire->Object()->Get<MeshRenderer>();
        // Type 3 changes the sheet from boostfire to boostfireflame2, so the first look is
        // described before the change.
        const std::string first = Describe(*flames->Shape, *flames->MainMaterial());
        fire->SetBoostType(3);
        const std::string drawn =
            first + Describe(*flames->Shape, *flames->MainMaterial()) + stage.Play({50, 150}, [](int) {});
        for (const char* texture : {"panel", "puff", "sheet", "boostfire", "boostfireflame2"})
            EXPECT_NE(drawn.find(fmt::format("effect/{}.png", texture)), drawn.npos) << texture << '\n'
                                                                                     << drawn;
    });
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
