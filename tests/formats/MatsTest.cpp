// Tests the materials that the game creates from those that are packaged with the app.
#include "formats/Mats.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "platform/assets/Resources.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Lists the values that decide how an effect is drawn.
std::string BlendingOf(const Mats::MaterialAsset& material) {
    // Values that the material does not set itself are left out, so the expected texts also show
    // which ones were set.
    std::string text;
    for (const char* name : {"_Src", "_Dst", "_Op", "_FogBlack", "_Cull", "_Mask"})
        if (material->OwnValues().Has(name)) text += fmt::format("{} {} ", name, material->Get(name).Float());
    return text;
}

struct MatsTest : testing::Test {
    MatsTest() { MainThread::Claim(); }
    // Brings back the materials that a test has removed, even if that test failed.
    ~MatsTest() override { Resources::Restore(); }
};

TEST_F(MatsTest, ConvertsBlendFactors) {
    const auto convertAll = [] {
        std::string factors;
        for (int factor = 0; factor <= 12; ++factor) factors += fmt::format("{} ", Mats::D3dBlend(factor));
        return factors;
    };
    // The position in the list is the factor: 5 stays 5, 6 becomes 10 and 9 becomes 2.
    EXPECT_EQ(convertAll(), "1 0 1 3 6 5 10 1 0 2 4 9 1 ");
    // Changes only factors 7 and 8, which then stay 7 and 8 instead of becoming 1 and 0. The
    // switch is global, so it is turned off again for later tests.
    Mats::DstAlphaRaw() = true;
    EXPECT_EQ(convertAll(), "1 0 1 3 6 5 10 7 8 2 4 9 1 ");
    Mats::DstAlphaRaw() = false;
}

TEST_F(MatsTest, SharesTheMaterialsOfEqualEffectMeshes) {
    const auto texture = Texture2D::White();
    const auto glow = Mats::FxMesh(5, 2, true, false, texture);
    // The factors pass through the conversion tested above: 5 stays 5, and 2 becomes 1.
    EXPECT_EQ(BlendingOf(glow), "_Src 5 _Dst 1 _Op 0 _FogBlack 1 _Cull 2 _Mask 15 ");
    EXPECT_EQ(glow->MainTexture(), Asset<Texture>(texture));
    EXPECT_TRUE(glow->IsInstanced);
    EXPECT_EQ(glow->Name, "fxshare");
    // Equal arguments give the very same material, so changing it would affect each mesh that
    // shares it.
    EXPECT_EQ(Mats::FxMesh(5, 2, true, false, texture), glow);
    EXPECT_EQ(BlendingOf(Mats::FxMesh(9, 6, false, true, texture)),
              "_Src 2 _Dst 10 _Op 0 _FogBlack 0 _Cull 0 _Mask 14 ");
    EXPECT_NE(Mats::FxMesh(5, 2, true, false, Texture2D::Black()), glow);
}

TEST_F(MatsTest, BlendsParticlesAsTheirFilesSay) {
    EXPECT_EQ(BlendingOf(Mats::Fx(0x80, 5, 6)), "_Src 5 _Dst 10 _Op 0 _FogBlack 0 ");
    std::string operations;
    for (int flags = 0x81; flags <= 0x86; ++flags)
        operations += fmt::format("{} ", Mats::Fx(flags, 9, 2)->Get("_Op").Float());
    // The low digits 1 to 5 select the operations 0 to 4, and 6 falls back to 0.
    EXPECT_EQ(operations, "0 1 2 3 4 0 ");
    EXPECT_EQ(Mats::Fx(0x80, 5, 6)->GetShader()->Name, "Materials/Fx");
    // Without 0x80 the factors are not set one by one. A packaged shader is chosen instead: these
    // two calls differ only in the destination factor, 2 or 6.
    EXPECT_EQ(Mats::Fx(1, 5, 2)->GetShader()->Name, "Materials/FxAdd");
    EXPECT_EQ(Mats::Fx(1, 5, 6)->GetShader()->Name, "Materials/FxAlpha");
}

TEST_F(MatsTest, CopiesThePackagedMaterials) {
    const std::pair<Mats::MaterialAsset, const char*> materials[] = {
        {Mats::Standard(), "Standard"}, {Mats::Glass(), "Glass"},    {Mats::CarPaint(), "CarPaint"},
        {Mats::CarGlass(), "CarGlass"}, {Mats::Field(), "Field"},    {Mats::FieldCutout(), "FieldCutout"},
        {Mats::FxAdd(), "FxAdd"},       {Mats::FxAlpha(), "FxAlpha"}};
    for (const auto& [material, name] : materials)
        EXPECT_EQ(material->GetShader()->Name, std::string("Materials/") + name);
    // Unlike the effect meshes, each call makes a new copy, which the caller can change alone.
    EXPECT_NE(Mats::Standard(), Mats::Standard());
    EXPECT_TRUE(Mats::CarPaint()->IsInstanced);

    const Testing::CaughtLog log;
    Resources::Remove("Materials/Field");
    Resources::Remove("Materials/CarGlass");
    // Field still returns a material and logs a message, whereas CarGlass silently returns null,
    // which callers have to expect.
    EXPECT_TRUE(Mats::Field());
    EXPECT_FALSE(Mats::CarGlass());
    EXPECT_EQ(log.Lines(),
              std::vector<std::string>{"missing material Resources/Materials/Field (run BuildScript.Setup)"});
}

}  // namespace
}  // namespace Velmora::World
