// Tests the scene objects of the older effects: their meshes and materials, and how they move.
#include "scenes/EffectPlayer.h"

#include <gtest/gtest.h>

#include "base/Files.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectScene.h"
#include "standins/files/SceneWriter.h"
#include "standins/files/TempFolder.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace Testing;

// A unit square that stands upright in the file's coordinates, where the third number is the
// height. Loading swaps the last two numbers, so {1, 0, 1} becomes {1, 1, 0}.
const std::vector<Vec3> corners{{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}};
// Belongs to the corners by index. If the texture does not move, the mesh gets 1 minus the second
// number: {0, 1} becomes {0, 0}.
const std::vector<Vec2> square{{0, 1}, {1, 1}, {1, 0}, {0, 0}};

// Each test writes a scene to a file, loads it, spawns it below World and steps time with
// Frame::Run. A player's first frame shows time 0 however long that frame is, so the tests run one
// frame before they count time.
struct EffectPlayerTest : testing::Test {
    EffectPlayerTest() {
        MainThread::Claim();
        // Scene() passes LoadFile a bare name, so the root must be the folder it writes to.
        GameData::SetRoot(Folder.Path);
        World = SceneObject::Create("world");
        Eye = SceneObject::Create("eye", World)->Add<Camera>();
        Eye->Object()->SetPosition({0, 0, -10});
        Camera::SetMain(Eye);
    }
    ~EffectPlayerTest() override {
        Destroy(World);
        Frame::Run(0);
    }

    std::shared_ptr<EffectScene> Scene(const SceneNode& root) {
        // Static, so that names stay unique across tests and also within one test that loads
        // several scenes into the same folder.
        static int number = 0;
        const std::string name = "played" + std::to_string(++number) + ".0m";
        Files::Replace(Folder / name, root.Written().Bytes);
        return EffectScene::LoadFile(name);
    }
    static Ref<MeshRenderer> Shown(const Ref<EffectPlayer>& player) {
        // Takes the first renderer only. at() throws if the player has none, which fails the test
        // instead of reading past the end.
        return player->Object()->GetAll<MeshRenderer>().at(0);
    }

    // Must stay the first member: members are destroyed in reverse order, so the folder outlives
    // the references below.
    TempFolder Folder;
    Ref<SceneObject> World;
    Ref<Camera> Eye;
};

TEST_F(EffectPlayerTest, MovesObjectsAndEndsOrRepeatsTheScene) {
    // In 400 ms the root moves by 4 to the side and 8 up, which is 1 and 2 per frame of 0.1 s.
    const auto scene = Scene({.Properties = {PoseTracks(Track(1, {{0, {0, 0, 0}}, {400, {4, 0, 8}}}, 16))}});
    const auto playsOnce = scene->Spawn(World, {1, 2, 3}, 2, false);
    const auto repeats = scene->Spawn(World, {}, 1, true);
    EXPECT_EQ(playsOnce->Object()->LocalPosition(), (Vec3{1, 3, 2}));
    const auto root = repeats->Parts[0].T;
    Frame::Run(0.1);
    for (const float x : {1, 2, 3}) {
        Frame::Run(0.1);
        EXPECT_NEAR(root->LocalPosition().X, x, 1e-4f);
        EXPECT_NEAR(root->LocalPosition().Y, 2 * x, 1e-4f);
    }
    EXPECT_TRUE(playsOnce);
    // This reaches 450 ms, past the end at 400. The repeating player starts again at exactly 0 and
    // does not carry the 50 ms over.
    Frame::Run(0.15);
    EXPECT_FALSE(playsOnce);
    EXPECT_EQ(root->LocalPosition(), Vec3());
    EXPECT_EQ(repeats->TimeMs(), 0);
}

TEST_F(EffectPlayerTest, SharesAMeshBetweenPlayersUnlessItsTextureMoves) {
    const StreamWriter zero = Floats({{0, {0}}}), one = Floats({{0, {1}}}),
                       moving = Floats({{0, {0}}, {1000, {1}}});
    const auto scene =
        Scene({.Children = {{.Class = "ReTriList",
                             .Properties = {BackFace(3), Blend(2, 2), TextureProperty("none")},
                             .Body = Triangles(corners, square, {0, 1, 2, 0, 2, 9, 3}, 0x80FF0000)},
                            {.Class = "ReTriList",
                             .Properties = {TextureProperty("none", {moving, zero, one, one, zero})},
                             .Body = Triangles(corners, square, {0, 1, 2})}}});
    const auto first = scene->Spawn(World, {}, 1, true);
    const auto second = scene->Spawn(World, {}, 1, true);
    const auto shape = [](const auto& player, std::size_t i) {
        // The type of player depends on the lambda's auto parameter, so without the word template
        // the < would be read as "less than".
        return player->Object()->template GetAll<MeshRenderer>().at(i)->Shape;
    };
    const Ref<Mesh> shared = shape(first, 0);
    const Ref<Mesh> own = shape(first, 1);
    EXPECT_EQ(shape(first, 0), shape(second, 0));
    EXPECT_NE(shape(first, 1), shape(second, 1));
    EXPECT_EQ(shared->Positions()[2], (Vec3{1, 1, 0}));
    EXPECT_EQ(shared->Uv0()[0], (Vec3{0, 0, 0}));
    // The second triangle names a vertex that does not exist.
    EXPECT_EQ(shared->Triangles(), (std::vector<std::uint32_t>{0, 2, 1}));
    // The file's colour 0x80FF0000 has alpha in its highest byte, then red, green and blue.
    EXPECT_EQ(shared->Colours()[0], (Colour{1, 0, 0, 128 / 255.0f}));
    EXPECT_EQ(EffectScene::MeshTextures(shape(first, 0)), (std::vector<std::string>{"none"}));

    // The material has the blend factors of the file, writes all channels, and hides the back of the mesh.
    const auto material = Shown(first)->MainMaterial();
    for (const auto& [name, value] : {std::pair("_Src", 1), {"_Dst", 1}, {"_Mask", 15}, {"_Cull", 2}})
        EXPECT_EQ(material->Get(name).Float(), value) << name;

    Frame::Run(0.1);
    Frame::Run(0.25);
    // At 250 ms the moving track is at 0.25, which is taken from the first coordinate: 1 becomes
    // 0.75. This rewrites the vertices, so such a mesh cannot be shared.
    EXPECT_EQ(own->Uv0()[1], (Vec3{0.75f, 1, 0}));
    Destroy(first->Object());
    Frame::Run(0.1);
    EXPECT_TRUE(shared);
    EXPECT_FALSE(own);
}

TEST_F(EffectPlayerTest, AnimatesVisibilityTransparencyAndScale) {
    const auto scene =
        Scene({.Children = {{.Class = "ReTriList",
                             .Properties = {Visible({{1000, false}, {2000, true}}),
                                            TextureProperty("", {}, Floats({{0, {0}}, {4000, {2}}})),
                                            PoseTracks({}, {}, Track(1, {{0, {2, 3, 4}}}, 16))},
                             .Body = Triangles(corners, square, {0, 1, 2}),
                             .X = {-1, 0, 0}}}});
    const auto player = scene->Spawn(World, {}, 1, true);
    const auto part = Shown(player);
    // Gives -1 if the part has no property block, to tell "no tint" from a tint with alpha 0.
    const auto alpha = [&] { return part->Block ? part->Block->Get("_TintColor").Colour().A : -1; };
    Frame::Run(0.1);
    // Before the first key, at 1000 ms, its value already holds, so the part starts hidden.
    EXPECT_FALSE(part->Object()->IsActive());
    EXPECT_EQ(part->Object()->LocalScale(), (Vec3{-2, 4, 3}));  // the axes of the node mirror it
    EXPECT_EQ(alpha(), 0);
    Frame::Run(1);
    // The track is at 0.5 after 1000 of 4000 ms. The tint holds half of the opacity, so 0.25. It
    // is updated even while the part is hidden.
    EXPECT_FLOAT_EQ(alpha(), 0.25f);
    Frame::Run(1);
    EXPECT_TRUE(part->Object()->IsActive());
    EXPECT_EQ(alpha(), -1);  // an opaque part needs no tint
    player->Fade = 0.5f;
    Frame::Run(0.1);
    // At 2100 ms the track is at 1.05, which is limited to 1 before the fade: 1 * 0.5 / 2 = 0.25.
    EXPECT_FLOAT_EQ(alpha(), 0.25f);
}

TEST_F(EffectPlayerTest, TurnsBillboardsToTheCamera) {
    Eye->Object()->SetPosition({10, 10, 0});
    Eye->Object()->SetRotation(Quat::LookRotation({0, 0, 1}));
    const auto facing = [&](std::uint32_t mode) {
        const auto player =
            Scene({.Class = "ReBillboard", .Body = StreamWriter()(mode)})->Spawn(World, {}, 1, true);
        Frame::Run(0.1);
        return player->Parts[0].T->Forward();
    };
    const float half = std::sqrt(0.5f);
    // Modes 0, 1 and 4 face against the camera's view direction, wherever it stands. Mode 2 turns
    // to its position but stays upright, and mode 5 also tilts up to it.
    const std::pair<std::uint32_t, Vec3> cases[] = {
        {0, {0, 0, -1}}, {1, {0, 0, -1}}, {2, {1, 0, 0}}, {4, {0, 0, -1}}, {5, {half, half, 0}}};
    for (const auto& [mode, direction] : cases) EXPECT_LT(Length(facing(mode) - direction), 1e-5f) << mode;
    Eye->Object()->SetPosition({0, 10, 0});
    // The camera is exactly above. A billboard that only turns about its upward axis cannot face it.
    EXPECT_EQ(facing(3), (Vec3{0, 0, 1}));
    EXPECT_LT(Length(facing(5) - Vec3{0, 1, 0}), 1e-5f);
    // A billboard that turns to the position of the camera, but is exactly there.
    Eye->Object()->SetPosition({0, 0, 0});
    // There is no direction to the camera here, so the billboard faces against the view direction
    // instead.
    EXPECT_LT(Length(facing(5) - Vec3{0, 0, -1}), 1e-5f);
}

TEST_F(EffectPlayerTest, PlaysCopiesOnTheirOwn) {
    const SceneNode falling{.Class = "ReTriList",
                            .Properties = {PoseTracks(Track(1, {{0, {0, 0, 0}}, {400, {0, 0, -4}}}, 16)),
                                           Floats({{0, {0}}, {400, {1}}})},
                            .Body = Triangles(corners, square, {0, 1, 2})};
    const auto original = Scene(falling)->Spawn(World, {}, 1, true);
    // Copied before the first frame, so the copy also starts at time 0. It must move its own
    // parts, since the original is destroyed while the copy plays.
    const auto copy = original->Object()->Copy(World)->Get<EffectPlayer>();
    Frame::Run(0.1);
    Destroy(original->Object());
    Frame::Run(0.1);
    const auto shown = Shown(copy);
    EXPECT_NEAR(shown->Object()->LocalPosition().Y, -1, 1e-4f);
    // Stops the test here if there is no block, because the next line dereferences it.
    ASSERT_TRUE(shown->Block);
    // After 100 of 400 ms the opacity is 0.25, and the tint holds half of it.
    EXPECT_NEAR(shown->Block->Get("_TintColor").Colour().A, 0.125f, 1e-4f);
}

}  // namespace
}  // namespace Velmora::World
