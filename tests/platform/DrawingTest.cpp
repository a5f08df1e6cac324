// Tests which objects cameras see, and in which order the renderer gets them.
#include "platform/drawing/Drawing.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/device/Screen.h"
#include "platform/drawing/MeshRenderer.h"
#include "platform/drawing/Quality.h"
#include "platform/drawing/SceneEnvironment.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Platform {
namespace {

// Shared by the Recorder and the tests. The Recorder is owned by Drawing, so the tests cannot read
// a member of it; they read this text instead. Draw() empties it before its frame, so each
// expected string describes exactly one frame.
std::string events;

// A renderer that notes its calls as text: "CAMERA>TARGET shadow:MESH MESH MESH.SUBMESH*COPIES/PASS; end".
class Recorder : public Drawing {
    // Writes no space before the camera's name, so a second camera follows the semicolon of the
    // first one directly, as in "mirror>texture wall;eye>screen wall; end". An empty target means
    // the screen.
    void Begin(const Camera& camera, const Asset<RenderTexture>& target,
               std::span<const MeshDraw> casters) override {
        events += camera.Object()->Name + (target ? ">texture" : ">screen");
        for (const MeshDraw& draw : casters) events += " shadow:" + draw.Shape->Name;
    }
    // Each call ends with a semicolon, even if the list is empty, so the text also shows how draws
    // are split into calls. Defaults are left out: submesh 1 of "spark" with 500 transforms and
    // pass 2 becomes " spark.1*500/2", but submesh 0 with one transform and pass 0 is just "
    // spark".
    void DrawMeshes(std::span<const MeshDraw> draws) override {
        for (const MeshDraw& draw : draws)
            events += ' ' + draw.Shape->Name + (draw.SubMesh > 0 ? '.' + std::to_string(draw.SubMesh) : "") +
                      (draw.Transforms.size() > 1 ? '*' + std::to_string(draw.Transforms.size()) : "") +
                      (draw.Pass > 0 ? '/' + std::to_string(draw.Pass) : "");
        events += ';';
    }
    void Copy(const Asset<RenderTexture>&, const Asset<RenderTexture>& target, const Asset<Material>&,
              int) override {
        events += target ? " copy>texture" : " copy>screen";
    }
    void EndFrame() override { events += " end"; }
};

struct DrawingTest : testing::Test {
    // Root has been created by its initialiser before this body runs, so Eye can become its child.
    // The Recorder must be set before the first frame, or that frame would leave no text.
    DrawingTest() {
        MainThread::Claim();
        Screen::SetDisplay({1280, 720});
        Drawing::Set(std::make_unique<Recorder>());
        // The two materials differ in their shader's order, 1000 against 3000. The tests rely on
        // this to tell solid meshes, which come first and cast shadows, from blended ones.
        Solid = Make<Material>(Make<Shader>("solid", "order 1000\npixel\n"));
        Blended = Make<Material>(Make<Shader>("blended", "order 3000\npixel\n"));
        Eye = SceneObject::Create("eye", Root)->Add<Camera>();
    }
    ~DrawingTest() override {
        // Everything that a test creates below Root goes away here. The frame runs while the
        // Recorder is still set; only then does a plain Drawing take its place, so that later
        // tests do not write to `events`.
        Destroy(Root);
        Frame::Run(0);
        Drawing::Set(std::make_unique<Drawing>());
    }

    // Shows a flat triangle that reaches 1 unit to each side of `position`. The mesh gets the same
    // name as the object because the Recorder prints mesh names. The bounds are computed after the
    // positions are set, since they derive from them. The material may be null.
    Ref<MeshRenderer> Show(const std::string& name, const Vec3& position, const Asset<Material>& material) {
        const auto mesh = Make<Mesh>(name);
        mesh->SetPositions(std::vector<Vec3>{{-1, -1, 0}, {1, 1, 0}, {1, -1, 0}});
        mesh->SetTriangles(std::vector<std::uint32_t>{0, 1, 2});
        mesh->ComputeBounds();
        const auto object = SceneObject::Create(name, Root);
        object->SetLocalPosition(position);
        return object->Add<MeshRenderer>(mesh, material);
    }
    std::string Draw() {
        events.clear();
        Frame::Run(0.1);
        return events;
    }

    Ref<SceneObject> Root = SceneObject::Create("root");
    Asset<Material> Solid, Blended;
    Ref<Camera> Eye;
};

TEST_F(DrawingTest, DrawsVisibleMeshesSolidOnesFirst) {
    // The objects are added in another order than the expected one, so the order of creation
    // cannot pass the test. Solid meshes go from front to back (3, 9, 200), blended ones from back
    // to front (20, 5).
    Show("mist", {0, 0, 5}, Blended);
    Show("smoke", {0, 0, 20}, Blended);
    const auto far = Show("far", {0, 0, 9}, Solid);
    const auto near = Show("near", {0, 0, 3}, Solid);
    const auto behind = Show("behind", {0, 0, -3}, Solid);
    Show("bare", {0, 0, 3}, {});
    Show("without materials", {0, 0, 3}, {})->Materials.clear();
    const auto parts = Show("parts", {0, 0, 200}, Solid);  // the third one has no material
    // Gives the mesh submeshes 1 and 2 besides 0. The list below has a null material for 0, Solid
    // for 1 and no entry for 2, so only "parts.1" is drawn.
    for (const std::size_t part : {1, 2}) parts->Shape->SetTriangles(std::vector{0u, 1u, 2u}, part);
    parts->Materials = {nullptr, Solid};
    Show("beyond", {0, 0, 2000}, Solid);
    EXPECT_EQ(Draw(), "eye>screen near far parts.1 smoke mist; end");
    Destroy(parts->Object());
    EXPECT_TRUE(near->WasVisible() && !behind->WasVisible());

    // Three reasons to be skipped are tested at once: the mask lacks bit 5, which is the layer of
    // `near`, the mesh of `far` is destroyed while its renderer remains, and `parts` is gone.
    near->Object()->Layer = 5;
    Eye->LayerMask = ~(1u << 5);
    Destroy(far->Shape);
    EXPECT_EQ(Draw(), "eye>screen smoke mist; end");
    near->Object()->Layer = 0;
    // After half a turn the camera looks along negative z, where only `behind` is, at -3. `near`
    // is back on a visible layer, so only its position hides it now.
    Eye->Object()->SetLocalRotation(Quat::AngleAxis(180, Vec3::Up()));
    EXPECT_EQ(Draw(), "eye>screen behind; end");
    near->SetEnabled(false);
    Eye->IsOrthographic = true;
    Eye->Object()->SetLocalRotation({});
    // The triangles reach 1 unit from the axis, so after this move their closest edge is 4.5 units
    // to the side, still inside the view. After the move up by 6.5 it is 5.5 units below the
    // centre, which must be outside.
    Eye->Object()->SetLocalPosition({5.5f, 0, 0});
    EXPECT_EQ(Draw(), "eye>screen smoke mist; end");
    Eye->Object()->SetLocalPosition({0, 6.5f, 0});
    EXPECT_EQ(Draw(), "eye>screen; end");
}

TEST_F(DrawingTest, RunsCommandsThatWereRecordedBeforeCulling) {
    const auto buffer = std::make_shared<CommandBuffer>("effects");
    Eye->AfterBlended.push_back(buffer);
    // This object is behind the camera, so the scene itself draws nothing and the first semicolon
    // closes an empty list. Both "spark" entries therefore come from the command buffer.
    const auto spark = Show("spark", {0, 0, -1}, Solid)->Shape;
    spark->SetTriangles(std::vector<std::uint32_t>{0, 1, 2}, 1);
    const auto gone = Make<Mesh>("gone");
    const int before = Camera::PreCull().Add([&](Camera& camera) {
        EXPECT_EQ(&camera, &*Eye);
        // The handler runs in every frame, so without this the commands of the first frame would
        // be drawn again in the second one.
        buffer->Clear();
        buffer->Draw(spark, 0, Blended, 0, Mat4());
        // This mesh must not appear in either frame: in the first it exists but has no triangles,
        // in the second it is destroyed, while the command still refers to it.
        buffer->Draw(gone, 0, Blended, 0, Mat4());
        buffer->Draw(spark, 1, Blended, 2, std::vector<Mat4>(500), {});
    });
    const int after =
        Camera::PostRender().Add([&](Camera& camera) { events += " after " + camera.Object()->Name; });
    EXPECT_EQ(Draw(), "eye>screen; spark spark.1*500/2; after eye end");
    Destroy(gone);
    EXPECT_EQ(Draw(), "eye>screen; spark spark.1*500/2; after eye end");
    // The handlers belong to static events that outlive the test, and this one refers to the local
    // variables `buffer`, `spark` and `gone`.
    Camera::PreCull().Remove(before);
    Camera::PostRender().Remove(after);
}

struct CopyEffect : PostEffect {
    // Shared by both effects to check the chain: each effect must read what the one before it
    // wrote. The last effect has the screen, a null asset, as its target, which also resets this
    // field for the next frame.
    static inline Asset<RenderTexture> LastTarget;
    void Apply(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target) override {
        ASSERT_TRUE(source);
        EXPECT_EQ(source->GetShape().Format, TextureFormat::HalfRgba);
        const bool isFirst = !LastTarget;  // the last effect draws to the screen
        EXPECT_TRUE(isFirst || source == LastTarget);
        LastTarget = target;
        Drawing::Current().Copy(source, target);
    }
};

TEST_F(DrawingTest, AppliesPostEffectsOneAfterTheOther) {
    Eye->IsHdr = true;
    Eye->Object()->Add<CopyEffect>();
    const auto second = Eye->Object()->Add<CopyEffect>();
    EXPECT_EQ(Draw(), "eye>texture; copy>texture copy>screen end");
    second->SetEnabled(false);
    EXPECT_EQ(Draw(), "eye>texture; copy>screen end");
    // One effect needs a single texture, the one that the camera draws to. The texture that lay
    // between the two effects must be released after these two frames without use.
    Draw();
    EXPECT_EQ(Thing::Count<RenderTexture>(), 1);
}

TEST_F(DrawingTest, DrawsCamerasInOrderOfDepthWithTheirShadows) {
    const auto mirror = SceneObject::Create("mirror", Root)->Add<Camera>();
    // The smaller depth makes the mirror draw before the eye although it was created later.
    mirror->Depth = -50;
    mirror->Target = Make<RenderTexture>(16, 16);
    mirror->LayerMask = 1u << 5;
    Show("behind", {0, 0, -3}, Solid);
    const auto wall = Show("wall", {0, 0, 3}, Solid);
    wall->CastsShadow = false;
    Show("mist", {0, 0, -3}, Blended);  // blended meshes cast no shadows
    wall->Object()->Layer = 5;
    Sun::OfScene = SceneObject::Create("sun", Root)->Add<Sun>();
    EXPECT_EQ(Draw(), "mirror>texture wall;eye>screen wall; end");
    Sun::OfScene->Shadows = ShadowKind::Hard;
    // "behind" casts its shadow for both cameras, although the eye cannot see it and the mirror's
    // mask excludes its layer. Casters must not be culled like visible meshes, because a shadow
    // can fall into the view from outside.
    EXPECT_EQ(Draw(), "mirror>texture shadow:behind wall;eye>screen shadow:behind wall; end");
    Quality::HasShadows = false;
    EXPECT_EQ(Draw(), "mirror>texture wall;eye>screen wall; end");
    Quality::HasShadows = true;
    Camera::SetMain(mirror);
    EXPECT_EQ(Camera::Main(), mirror);
    // Eye is still active, but it does not take over: there is no main camera while the chosen one
    // is inactive.
    mirror->Object()->SetActive(false);
    EXPECT_FALSE(Camera::Main());
}

// When the player returns to the app, the phone may have taken away the graphics memory, and its storage may
// not answer yet.
TEST_F(DrawingTest, RestoresTexturesAsSoonAsTheDiskAnswers) {
    const Testing::TempFolder folder;
    int attempts = 0;
    const auto makeTexture = [&](const std::string& file) {
        Files::Replace(folder / file, "x");
        const auto texture = Make<Texture2D>(1, 1);
        // These two calls leave the texture without pixels in main memory, so `Recreate` is the
        // only way to get them back.
        texture->DropPixels();
        texture->OnPixelsCopied();
        texture->Recreate = [path = folder / file, &attempts] {
            ++attempts;
            // The content is not used. The read makes the attempt depend on the disk, so nothing
            // is returned until the file can be read.
            Files::ReadAll(path);
            return Make<Texture2D>(1, 1);
        };
        return texture;
    };
    const auto hasPixels = [](const Asset<Texture2D>& texture) { return !texture->Level(0, 0).empty(); };
    std::vector<Asset<Texture2D>> damaged;
    for (int i = 0; i < 40; ++i) {
        const std::string file = "damaged" + std::to_string(i);
        damaged.push_back(makeTexture(file));
        // These files stay unreadable for an ordinary user even when the disk answers again, so
        // their textures keep failing. They are created first to stand in the way of `shown`.
        std::filesystem::permissions(folder / file, std::filesystem::perms::none);
    }
    const auto released = makeTexture("released");
    const auto shown = makeTexture("shown");
    Demo::DiskFaults::FailAllButChanges(folder.Path, 1000);
    // The second loss comes before anything has been restored, so textures that are still waiting
    // must not be forgotten.
    for (int losses = 0; losses < 2; ++losses) Drawing::Replace(std::make_unique<Drawing>());
    EXPECT_FALSE(hasPixels(shown));  // the first frame does not wait for the disk
    // Destroyed while it waits to be restored; the later attempts have to cope with that.
    Destroy(released);
    EXPECT_TRUE(Testing::RunUntil([&] { return hasPixels(shown); }, 0.02, std::chrono::seconds(4)));
    attempts = 0;
    for (int frames = 0; frames < 100; ++frames) Frame::Run(0.02);
    // Trying all 40 damaged files in each of the 100 frames would make 4000 attempts. The limit
    // allows fewer than 4 per frame on average.
    EXPECT_LT(attempts, 400);  // the damaged files do not delay every frame
}

// Android reports apps whose main thread is busy for 5 seconds.
TEST_F(DrawingTest, ContinuesBeforeAllTexturesAreRestoredIfTheDiskIsSlow) {
    int restored = 0;
    std::vector<Asset<Texture2D>> textures;
    for (int i = 0; i < 60; ++i) {
        const auto& texture = textures.emplace_back(Make<Texture2D>(1, 1));
        texture->DropPixels();
        texture->OnPixelsCopied();
        texture->Recreate = [&restored] {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            ++restored;
            return Make<Texture2D>(1, 1);
        };
    }
    Drawing::Replace(std::make_unique<Drawing>());
    const int restoredAtOnce = restored;
    // All 60 textures would take 60 * 100 ms = 6 s. Fewer than 45 keeps the wait at about 4.4 s,
    // and the next frame must go on with the rest.
    EXPECT_LT(restoredAtOnce, 45);
    Frame::Run(0.02);
    EXPECT_GT(restored, restoredAtOnce);
}

}  // namespace
}  // namespace Velmora::Platform
