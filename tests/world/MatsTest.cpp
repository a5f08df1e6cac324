// Tests the base materials of the game.
#include <gtest/gtest.h>

#include "formats/Mats.h"
#include "platform/assets/Resources.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Checks that FxMesh returns the same material for equal arguments while Standard makes a new one,
// and that blend factors and flags arrive as shader values.
TEST(Mats, SharesMaterialsOnlyBetweenMeshesOfEffects) {
    MainThread::Claim();
    EXPECT_NE(Mats::Standard(), Mats::Standard());
    EXPECT_TRUE(Mats::CarPaint()->IsInstanced);
    const auto texture = Texture2D::White();
    const auto value = [](const auto& material, const char* name) { return material->Get(name).Float(); };
    const auto mesh = Mats::FxMesh(5, 2, true, false, texture);
    EXPECT_EQ(mesh, Mats::FxMesh(5, 2, true, false, texture));
    EXPECT_EQ(value(mesh, "_Src"), 5);
    // The blend factor 2 is turned into 1 on the way, but 5 is not changed.
    EXPECT_EQ(value(mesh, "_Dst"), 1);
    EXPECT_EQ(value(mesh, "_FogBlack"), 1);
    EXPECT_EQ(value(mesh, "_Cull"), 2);
    EXPECT_EQ(value(Mats::FxMesh(5, 2, true, true, texture), "_Mask"), 14);

    const auto own = Mats::Fx(0x83, 5, 6);
    EXPECT_EQ(own->GetShader()->Name, Resources::Load<Material>("Materials/Fx")->GetShader()->Name);
    EXPECT_EQ(value(own, "_Op"), 2);
    EXPECT_EQ(value(own, "_FogBlack"), 0);
    EXPECT_EQ(Mats::Fx(1, 5, 2)->GetShader()->Name, Mats::FxAdd()->GetShader()->Name);
    EXPECT_EQ(Mats::D3dBlend(7), 1);
    // Changes a shared setting: factor 7 then passes through unchanged. It is turned off again so
    // that other tests are not affected.
    Mats::DstAlphaRaw() = true;
    EXPECT_EQ(Mats::D3dBlend(7), 7);
    Mats::DstAlphaRaw() = false;

    // Takes two resources away to show the difference: Field still gives a material, CarGlass
    // gives null. Restore brings them back.
    Resources::Remove("Materials/Field");
    Resources::Remove("Materials/CarGlass");
    EXPECT_TRUE(Mats::Field());
    EXPECT_FALSE(Mats::CarGlass());
    Resources::Restore();
}

}  // namespace
}  // namespace Velmora::World
