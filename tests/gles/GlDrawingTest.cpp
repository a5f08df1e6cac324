// Pictures drawn with OpenGL ES, pixel by pixel.
#include "platform/drawing/gles/GlDrawing.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <link.h>

#include <cmath>

#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Graphic.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/drawing/MeshRenderer.h"
#include "platform/drawing/Quality.h"
#include "platform/drawing/SceneEnvironment.h"
#include "platform/drawing/gles/GlContext.h"
#include "standins/phone/HeapUse.h"
#include "standins/showcase/Shapes.h"
#include "standins/showcase/Showcase.h"
#include "tests/support/CaughtLog.h"

// Counts the programs that are built.
static int Linked = 0;
extern "C" void GL_APIENTRY glLinkProgram(GLuint program) {
    static const auto link = reinterpret_cast<void (*)(GLuint)>(dlsym(RTLD_NEXT, "glLinkProgram"));
    ++Linked;
    link(program);
}

namespace Velmora::Platform {

void PrintTo(const Colour& c, std::ostream* out) { *out << c.R << ' ' << c.G << ' ' << c.B << ' ' << c.A; }

namespace {

constexpr int edge = 32;

struct GlDrawingTest : testing::Test {
    GlDrawingTest() {
        if (!Context) {
            Context = std::make_unique<GlContext>().release();
            KeepDriver();
        }
        MainThread::Claim();
        Screen::SetDisplay({edge, edge});
        auto drawing = std::make_unique<GlDrawing>();
        Gl = drawing.get();
        Drawing::Set(std::move(drawing));
        Eye = SceneObject::Create("eye")->Add<Camera>();
        Eye->IsOrthographic = true;
        Eye->OrthographicHalfHeight = 1;
        Eye->Object()->SetLocalPosition({0, 0, -5});
    }
    ~GlDrawingTest() override {
        EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
        EXPECT_EQ(Errors.Lines(), std::vector<std::string>{});
        Destroy(Eye->Object());
        Frame::Run(0);
        Drawing::Set(std::make_unique<Drawing>());
    }

    // In memory when its context goes: of what is gone, the leak sanitizer cannot tell the name.
    static void KeepDriver() {
        std::vector<std::string> drivers;
        const auto add = [](dl_phdr_info* library, std::size_t, void* list) {
            const std::string name = library->dlpi_name;
            if (name.ends_with("_dri.so")) static_cast<std::vector<std::string>*>(list)->push_back(name);
            return 0;
        };
        dl_iterate_phdr(add, &drivers);
        for (const std::string& driver : drivers) dlopen(driver.c_str(), RTLD_LAZY | RTLD_NODELETE);
    }

    static Asset<Material> Look(std::string_view name) {
        return Make<Material>(*Resources::Load<Material>(name));
    }
    static Asset<Texture2D> Plain(const Colour& colour) {
        return Demo::Paint("plain", 2, [&](float, float) { return colour; });
    }
    // Over the whole picture.
    void Cover(const Asset<Material>& look, const PropertyBlock& block = {},
               const std::vector<Mat4>& places = {Mat4()}) {
        if (Eye->AfterBlended.empty()) Eye->AfterBlended.push_back(std::make_shared<CommandBuffer>());
        Eye->AfterBlended[0]->Draw(Square, 0, look, 0, places, block);
    }
    Colour At(int x, int y) {
        Frame::Run(0.1);
        return Gl->ReadPixel(x, y);
    }
    static void ExpectNear(const Colour& a, const Colour& b) {
        EXPECT_TRUE(std::abs(a.R - b.R) + std::abs(a.G - b.G) + std::abs(a.B - b.B) < 0.02f)
            << testing::PrintToString(a) << " is not " << testing::PrintToString(b);
    }

    static inline GlContext* Context = nullptr;  // for all tests, and never undone
    Testing::CaughtLog Errors;
    GlDrawing* Gl;
    Ref<Camera> Eye;
    Asset<Mesh> Square = Demo::Surface("square", 1, 1, [](float u, float v) {
        return Vec3{2 * u - 1, 2 * v - 1, 0};
    });
};

// Afterwards no first draw waits for a compiler.
TEST_F(GlDrawingTest, PreparesEveryPackagedMaterial) {
    std::vector<std::string> names = Resources::NamesBelow("Materials");
    names.insert(names.end(), {"Velmora/FxMesh", "LogoSweep"});
    EXPECT_EQ(names.size(), 19u);
    Gl->Prepare(Look("LogoSweep"));
    for (std::size_t i = 0; i < names.size(); ++i) Gl->PrepareNext();
    const int linked = Linked;
    EXPECT_GE(linked, 19);
    for (const std::string& name : names) {
        const auto look = Look(name);
        for (int pass = 0; pass < look->GetShader()->Passes; ++pass) Gl->Copy(nullptr, nullptr, look, pass);
        if (name.find("Field") != name.npos) look->SetKeyword("_KQ_ARRAY", true);
        Gl->Copy(nullptr, nullptr, look, 0);
    }
    Frame::Run(0.1);
    EXPECT_EQ(Linked, linked);
}

TEST_F(GlDrawingTest, BlendsAndMasksAsTheMaterialSays) {
    Eye->ClearColour = {0.5f, 0.25f, 0, 1};
    const auto look = Make<Material>(Resources::Load<Shader>("Velmora/FxMesh"));
    look->SetMainTexture(Plain({0.5f, 0.5f, 0.5f, 0.5f}));
    struct Case {
        int Source, Destination, Operation, Mask;
        Colour Result;
    };
    const Case cases[] = {
        {5, 10, 0, 15, {0.5f, 0.375f, 0.25f}}, {5, 1, 0, 15, {0.75f, 0.5f, 0.25f}},
        {1, 0, 0, 8, {0.5f, 0.25f, 0}},        {2, 0, 0, 15, {0.25f, 0.125f, 0}},
        {1, 1, 1, 15, {0, 0.25f, 0.5f}},       {1, 1, 2, 15, {0, 0, 0}},
        {1, 1, 4, 15, {0.5f, 0.5f, 0.5f}},     {1, 0, 0, 4 | 2, {0.5f, 0.5f, 0.5f}},
    };
    for (const Case& one : cases) {
        look->Set("_Src", one.Source);
        look->Set("_Dst", one.Destination);
        look->Set("_Op", one.Operation);
        look->Set("_Mask", one.Mask);
        Eye->AfterBlended.clear();
        Cover(look);
        ExpectNear(At(3, 3), one.Result);
    }
}

TEST_F(GlDrawingTest, DrawsFrontFacesAlsoWhenMirrored) {
    const auto look = Look("Materials/FxAlpha");
    look->SetMainTexture(Plain(Colour::White()));
    const auto mirrored = Mat4::Placement({}, {}, {-1, 1, 1}),
               turned = Mat4::Placement({}, {0, 1, 0, 0}, Vec3::One());
    Cover(look, {}, {mirrored});
    ExpectNear(At(3, 3), Colour::White());
    Eye->AfterBlended[0]->Clear();
    Cover(look, {}, {turned});
    ExpectNear(At(3, 3), Colour::Black());
    look->Set("_Cull", 0);
    ExpectNear(At(3, 3), Colour::White());
}

TEST_F(GlDrawingTest, GivesEachMeshOfADrawItsOwnValues) {
    const auto look = Look("Materials/FxPc");
    look->Set("_Src", 1);
    look->Set("_Dst", 0);
    look->SetMainTexture(Demo::Paint("halves", 64, [](float u, float v) {
        return Colour{u < 0.5f ? 1.0f : 0.0f, v < 0.5f ? 1.0f : 0.0f, 1, 1};
    }));
    const auto quarter = [](float x, float y) { return Mat4::Placement({x, y, 0}, {}, {0.5f, 0.5f, 1}); };
    PropertyBlock block;
    block.Set("_TF", std::vector<Vec4>{{1, 1, 1, 1}, {0.5f, 0.5f, 0.5f, 1}, {1, 1, 0, 1}});
    block.Set("_UvV", std::vector<Vec4>{{0, 1, 0, 0}, {0, 1, 0, 0}, {0, -1, 1, 0}});
    Cover(look, block, {quarter(-0.5f, -0.5f), quarter(0.5f, -0.5f), quarter(0.5f, 0.5f)});
    ExpectNear(At(2, 2), {1, 1, 1});
    ExpectNear(Gl->ReadPixel(13, 13), {0, 0, 1});
    ExpectNear(Gl->ReadPixel(18, 2), {0.5f, 0.5f, 0.5f});
    ExpectNear(Gl->ReadPixel(18, 18), {1, 0, 0});  // upside down
    ExpectNear(Gl->ReadPixel(2, 30), {0, 0, 0});
}

TEST_F(GlDrawingTest, DrawsEqualMeshesTogetherWhereTheyStand) {
    const auto root = SceneObject::Create("root");
    const auto look = Look("Materials/Field");
    look->SetMainTexture(Plain({0, 1, 0, 1}));
    look->IsInstanced = true;
    for (const float x : {-0.5f, 0.5f}) {
        const auto object = SceneObject::Create("half", root);
        object->SetLocalPosition({x, -x, 0});
        object->SetLocalScale({0.5f, 0.5f, 1});
        object->Add<MeshRenderer>(Square, look);
    }
    ExpectNear(At(2, 30), {0, 1, 0});
    ExpectNear(Gl->ReadPixel(30, 2), {0, 1, 0});
    ExpectNear(Gl->ReadPixel(2, 2), {0, 0, 0});
    Destroy(root);
}

TEST_F(GlDrawingTest, ShowsAllAgainAfterTheContextWasLost) {
    const auto make = [] {
        const auto picture = Plain({1, 0, 0, 1});
        picture->DropPixels();
        return picture;
    };
    const auto look = Look("Materials/FxAlpha"), other = Look("Materials/FxAlpha");
    const auto picture = make();
    picture->Recreate = make;
    look->SetMainTexture(picture);
    other->SetMainTexture(Plain({0, 1, 0, 1}));
    Cover(look);
    Cover(other, {}, {Mat4::Placement({0.75f, 0, 0}, Quat(), {0.25f, 1, 1})});
    ExpectNear(At(3, 3), {1, 0, 0});
    Drawing::Set(std::make_unique<Drawing>());
    delete std::exchange(Context, nullptr);
    Context = std::make_unique<GlContext>().release();
    auto drawing = std::make_unique<GlDrawing>();
    Gl = drawing.get();
    Drawing::Replace(std::move(drawing));
    ExpectNear(At(3, 3), {1, 0, 0});
    ExpectNear(Gl->ReadPixel(28, 3), {0, 1, 0});
}

// A phone holds a city in little memory.
TEST_F(GlDrawingTest, LeavesNoCopyOfWhatWasDroppedOrDestroyed) {
    const auto makeField = [] {
        return Demo::Surface("field", 200, 200, [](float u, float v) { return Vec3{u, v, 0}; });
    };
    const auto look = Look("Materials/FxAlpha");
    look->SetMainTexture(Plain(Colour::White()));
    Cover(look);
    const auto draw = [&](const Asset<Mesh>& mesh) {
        Eye->AfterBlended[0]->Draw(mesh, 0, look, 0, Mat4());
        Frame::Run(0.1);
    };
    draw(makeField());  // what draws keeps some room to work in
    const auto& held = Testing::HeapUse::Held;
    const std::int64_t before = held, little = 0x100000;
    const auto drawn = Make<Texture2D>(1024, 1024), unused = Make<Texture2D>(1024, 1024);
    const auto field = makeField(), unusedField = makeField();
    EXPECT_GT(held - before, 8 * little);
    drawn->Upload();
    drawn->DropPixels();
    field->DropData();
    look->SetMainTexture(drawn);
    draw(field);
    Destroy(unused);
    Destroy(unusedField);
    EXPECT_LT(held - before, little);
}

TEST_F(GlDrawingTest, ShowsTexturesAsTheyChange) {
    const auto look = Look("Materials/FxAlpha");
    const auto picture = Make<Texture2D>(1, 1);
    look->SetMainTexture(picture);
    Cover(look);
    picture->Pixels()[0] = {255, 0, 0, 255};
    picture->Upload();
    picture->DropPixels();
    ExpectNear(At(3, 3), {1, 0, 0});
    look->SetMainTexture(Plain(Colour::White()));
    Drawing::SetResting(true);
    Frame::Run(0.1);
    Drawing::SetResting(false);
    ExpectNear(Gl->ReadPixel(3, 3), {1, 0, 0});  // undrawn
    look->SetMainTexture(picture);
    ExpectNear(At(3, 3), {1, 0, 0});
    picture->Resize({.Width = 2, .Height = 2});
    picture->Filter = FilterMode::Point;
    picture->Pixels()[3] = {0, 255, 0, 255};
    picture->Upload();
    ExpectNear(At(30, 30), {0, 1, 0});

    // A block of one colour: 16 bits each of red, green, blue and alpha at its end.
    if (!Device::HasAstc) return;
    const auto packed =
        Make<Texture2D>(Texture::Shape{.Width = 4, .Height = 4, .Format = TextureFormat::Astc4x4});
    packed->SetBytes(
        ByteBuffer{0xFC, 0xFD, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0, 0x80, 0xFF, 0xFF, 0xFF, 0xFF});
    packed->UploadAsIs();
    look->SetMainTexture(packed);
    ExpectNear(At(3, 3), {0, 0.5f, 1});
}

TEST_F(GlDrawingTest, ShowsWhatHasOneLevelSharpAtAnyQuality) {
    Device::MaxAnisotropy = 16;
    Quality::Filtering = Quality::Anisotropy::Forced;
    Quality::MinAnisotropy = 16;
    const auto stripes = Make<Texture2D>(edge, edge);
    for (std::size_t i = 0; i < edge * edge; i += 2) stripes->Pixels()[i] = {255, 255, 255, 255};
    stripes->Upload();
    const auto look = Look("Materials/FxAlpha");
    look->SetMainTexture(stripes);
    Cover(look);
    ExpectNear(At(16, 16), Colour::White());
    Quality::Filtering = Quality::Anisotropy::PerTexture;
    Quality::MinAnisotropy = 1;
}

TEST_F(GlDrawingTest, LightsSurfacesInTheSunAndInShadow) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    sun->Tint = {0.5f, 0.5f, 0.5f};
    Sun::OfScene = sun;
    SceneEnvironment::Ambient = {0.25f, 0, 0};
    const auto look = Look("Materials/Standard");
    const auto wall = SceneObject::Create("wall", root)->Add<MeshRenderer>(Square, look);
    ExpectNear(At(16, 16), {0.75f, 0.5f, 0.5f});

    // Something small before it, seen past by turning the sun.
    const auto ball = SceneObject::Create("ball", root)->Add<MeshRenderer>(Square, look);
    ball->Object()->SetLocalPosition({0, 0, -2});
    ball->Object()->SetLocalScale({0.3f, 0.3f, 0.3f});
    ball->Object()->Layer = 3;
    Eye->LayerMask = ~(1u << 3);
    sun->Shadows = ShadowKind::Hard;
    ExpectNear(At(16, 16), {0.25f, 0, 0});
    ExpectNear(Gl->ReadPixel(3, 3), {0.75f, 0.5f, 0.5f});
    wall->ReceivesShadow = false;
    ExpectNear(At(16, 16), {0.75f, 0.5f, 0.5f});

    SceneEnvironment::HasFog = true;
    SceneEnvironment::FogColour = {0, 0, 1};
    SceneEnvironment::FogStart = 0, SceneEnvironment::FogEnd = 10;
    ExpectNear(At(16, 16), {0.375f, 0.25f, 0.75f});
    SceneEnvironment::HasFog = false;
    SceneEnvironment::Ambient = Colour::Black();
    Destroy(root);
}

TEST_F(GlDrawingTest, MirrorsTheSkyInWhatIsGlossy) {
    SceneEnvironment::Sky =
        Make<Material>(Make<Shader>("green", "pixel\nvec4 Pixel() { return vec4(0, 1, 0, 1); }"));
    SceneEnvironment::Ambient = Colour::White();
    const auto look = Look("Materials/Standard");
    look->SetMainColour(Colour::Black());
    look->Set("_Glossiness", 1);
    const auto flat = Mat4::Placement({}, Quat::AngleAxis(80, Vec3::Right()), {1, 8, 1});
    Cover(look, {}, {flat});
    const Colour seen = At(16, 16);
    EXPECT_GT(seen.G, 0.4f);
    EXPECT_EQ(seen.R, 0);
    SceneEnvironment::Sky = {}, SceneEnvironment::Ambient = Colour::Black();
}

TEST_F(GlDrawingTest, PassesPicturesThroughBloom) {
    const auto look = Look("Materials/Bloom");
    const auto source = Make<RenderTexture>(edge, edge),
               target = Make<RenderTexture>(edge, edge, TextureFormat::HalfRgba);
    Eye->Target = source;
    Eye->ClearColour = {0.5f, 0.25f, 1};
    Frame::Run(0.1);
    look->Set("_Exposure", 2);
    look->Set("_High", 0.75f);
    look->Set("_HighMul", 0.5f);
    look->Set("_VeryHigh", 0.5f);
    look->Set("_VeryHighMul", 1);
    for (const char* level : {"_B2", "_B3", "_B4", "_B5", "_B6", "_B7", "_B8"}) look->Set(level, source);
    const Colour results[] = {{0.5f, 0.25f, 1}, {0.5f, 0.25f, 1},      {0.5f, 0.25f, 1}, {0.5f, 0.25f, 1},
                              {0.5f, 0, 0.75f}, {1.25f, 0.625f, 2.5f}, {1, 0.5f, 2},     {0.5f, 0.25f, 1}};
    for (int pass = 0; pass < 8; ++pass) {
        Gl->Copy(source, target, look, pass);
        EXPECT_EQ(Gl->CurrentTarget().Format, TextureFormat::HalfRgba);
        SCOPED_TRACE(pass);
        ExpectNear(Gl->ReadPixel(9, 9), results[pass]);
    }
}

TEST_F(GlDrawingTest, ShowsThePictureWithoutAnEffectThatFails) {
    struct Broken : PostEffect {
        void Apply(const Asset<RenderTexture>&, const Asset<RenderTexture>&) override {
            throw InvalidOperationException("broken");
        }
    };
    Eye->ClearColour = {0.5f, 0.25f, 1};
    Eye->Object()->Add<Broken>();
    ExpectNear(At(9, 9), {0.5f, 0.25f, 1});
    EXPECT_EQ(Errors.Take(), std::vector<std::string>{"post-effect: broken"});
}

// As after a phone has taken the graphics context away.
TEST_F(GlDrawingTest, DrawsOnInANewContext) {
    const auto look = Look("Materials/FxAlpha");
    look->SetMainTexture(Plain({0, 1, 0, 1}));
    Cover(look);
    ExpectNear(At(3, 3), {0, 1, 0});
    delete std::exchange(Context, nullptr);
    Context = std::make_unique<GlContext>().release();
    Drawing::Set(std::make_unique<Drawing>());
    glGetError();  // the old one gives back what the new context doesn't know
    auto drawing = std::make_unique<GlDrawing>();
    Gl = drawing.get();
    Drawing::Set(std::move(drawing));
    ExpectNear(At(3, 3), {0, 1, 0});
}

TEST_F(GlDrawingTest, DrawsCanvasesInPixels) {
    const std::vector<CanvasVertex> vertices{{{4, 8}, {255, 0, 0, 255}, {}},
                                             {{4, 16}, {255, 0, 0, 255}, {}},
                                             {{12, 16}, {255, 0, 0, 255}, {}},
                                             {{12, 8}, {255, 0, 0, 255}, {}}};
    const std::vector<std::uint32_t> indices{0, 1, 2, 0, 2, 3};
    const std::vector<CanvasDraw> draws{{{}, {}, {0, 0, 10, 32}, 0, 6}};
    Gl->BeginScreen();
    Gl->DrawCanvas({vertices, indices, draws});
    ExpectNear(Gl->ReadPixel(4, 8), {1, 0, 0});
    ExpectNear(Gl->ReadPixel(9, 15), {1, 0, 0});
    for (const auto& [x, y] : {std::pair{3, 8}, {4, 7}, {10, 8}, {4, 16}})
        ExpectNear(Gl->ReadPixel(x, y), {0, 0, 0});
}

// The same picture as when somebody looked at it. A new one is left beside the test when it differs.
// The lower left quarter of the screen shows what a camera has drawn: a canvas with a red upper left corner.
TEST_F(GlDrawingTest, DrawsCanvasesUprightAndWithinTheirWindows) {
    const auto splash = SceneObject::Create("splash")->Add<Canvas>(),
               screen = SceneObject::Create("screen")->Add<Canvas>();
    for (const auto& canvas : {splash, screen}) canvas->Reference = {2, 2};
    Eye->Target = Make<RenderTexture>(edge, edge);
    splash->SeenBy = Eye;
    const auto corner = splash->NewChild("corner"), quarter = screen->NewChild("quarter"),
               wide = quarter->NewChild("wide");
    corner->AnchorMin = corner->AnchorMax = corner->Pivot = {0, 1};
    quarter->AnchorMin = quarter->AnchorMax = quarter->Pivot = {0, 0};
    quarter->Size = corner->Size = {1, 1};
    quarter->ClipsChildren = true;
    wide->Size = {2, 2};
    corner->Object()->Add<Image>()->Tint = {1, 0, 0, 1};
    wide->Object()->Add<Image>()->Tint = {0, 1, 0, 1};
    quarter->NewChild("view")->Size = {1, 1};
    quarter->Object()->Child("view")->Add<Image>()->Shown = {.Texture = Eye->Target};
    ExpectNear(At(edge / 8, edge * 3 / 8), {1, 0, 0, 1});
    ExpectNear(At(edge / 8, edge / 8), {0, 0, 0, 1});
    ExpectNear(At(edge * 5 / 8, edge / 8), {0, 0, 0, 1});  // cut off
    Destroy(splash->Object()), Destroy(screen->Object());
}

TEST_F(GlDrawingTest, DrawsTheShowcase) {
    Destroy(Eye->Object());
    Screen::SetDisplay({320, 180});
    Device::MaxSamples = 4;
    Demo::BuildShowcase();
    for (int i = 0; i < 2; ++i) Frame::Run(0.1);
    const Bitmap drawn = Gl->Screenshot();
    Scenes::Load(Scenes::Add([] {}));
    Eye = SceneObject::Create("eye")->Add<Camera>();
    Eye->Object()->SurviveLoads();
    Frame::Run(0);

    const std::string path = Files::Join(App::ResourceFolder, "../tests/gles/Showcase.png");
    const auto known = Files::Exists(path) ? DecodePng(Files::ReadAll(path)) : std::nullopt;
    double difference = 255;
    if (known && known->Pixels.size() == drawn.Pixels.size()) {
        difference = 0;
        for (std::size_t i = 0; i < drawn.Pixels.size(); ++i) {
            const Colour32 &a = drawn.Pixels[i], &b = known->Pixels[i];
            difference += std::abs(a.R - b.R) + std::abs(a.G - b.G) + std::abs(a.B - b.B);
        }
        difference /= 3.0 * static_cast<double>(drawn.Pixels.size());
    }
    EXPECT_LT(difference, 1.5);
    if (difference >= 1.5) Files::Replace("Showcase.new.png", EncodePng(drawn));
}

}  // namespace
}  // namespace Velmora::Platform
