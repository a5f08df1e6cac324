// Tests of the OpenGL ES renderer: draws small images and checks the colour of single pixels.
#include "platform/drawing/gles/GlDrawing.h"

#include <dlfcn.h>
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <future>
#include <locale>
#include <thread>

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
#include "standins/files/TempFolder.h"
#include "standins/phone/HeapUse.h"
#include "standins/showcase/Shapes.h"
#include "standins/showcase/Showcase.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/GraphicsDriver.h"
#include "tests/support/Recorded.h"
#include "tests/support/RecordedImage.h"
#include "tests/support/RunUntil.h"

// These functions replace OpenGL's. They also count how often they are called, or how much memory the last
// texture needed.
static int LinkedPrograms = 0, DrawCalls = 0, IndexCopies = 0;
// Holds the size of the largest mip level of the last texture made with glTexStorage3D, not a sum
// over all textures. A test that compares it must therefore know which texture was created last.
static std::int64_t TextureBytes = 0;
// The test program's own definition comes before the one in the OpenGL library when symbols are
// resolved, so calls to this name arrive here. dlsym with RTLD_NEXT then finds the next
// definition, the driver's, and the static variable keeps it after the first call. Calling
// glLinkProgram by name in here would recurse without end.
extern "C" void GL_APIENTRY glLinkProgram(GLuint program) {
    static const auto link = reinterpret_cast<void (*)(GLuint)>(dlsym(RTLD_NEXT, "glLinkProgram"));
    ++LinkedPrograms;
    link(program);
}
extern "C" void GL_APIENTRY glDrawElementsInstanced(GLenum mode, GLsizei count, GLenum type,
                                                    const void* indices, GLsizei instances) {
    static const auto draw =
        reinterpret_cast<decltype(&glDrawElementsInstanced)>(dlsym(RTLD_NEXT, "glDrawElementsInstanced"));
    ++DrawCalls;
    draw(mode, count, type, indices, instances);
}
extern "C" void GL_APIENTRY glTexStorage3D(GLenum target, GLsizei levels, GLenum format, GLsizei width,
                                           GLsizei height, GLsizei layers) {
    static const auto create =
        reinterpret_cast<decltype(&glTexStorage3D)>(dlsym(RTLD_NEXT, "glTexStorage3D"));
    // Counts four bytes per texel whatever the format is, and leaves out the smaller levels. Two
    // layers of 2 x 1 texels give 4 * 2 * 1 * 2 = 16. The first factor has 64 bits, so the whole
    // product is computed with 64 bits.
    TextureBytes = std::int64_t{4} * width * height * layers;
    create(target, levels, format, width, height, layers);
}
extern "C" void GL_APIENTRY glBufferData(GLenum target, GLsizeiptr size, const void* data, GLenum usage) {
    static const auto copy = reinterpret_cast<decltype(&glBufferData)>(dlsym(RTLD_NEXT, "glBufferData"));
    // The comparison adds 1 for an index buffer and 0 for any other buffer, so copies of vertices
    // do not count.
    IndexCopies += target == GL_ELEMENT_ARRAY_BUFFER;
    copy(target, size, data, usage);
}
// The renderer gives up images with this function. Like phones, and unlike the drivers of computers, it
// destroys them: the colours become purple, and the depth 0.
extern "C" void GL_APIENTRY glInvalidateFramebuffer(GLenum target, GLsizei count, const GLenum* images) {
    // Replaces the driver's function altogether: the call is not passed on. A renderer that still
    // reads an image after giving it up gets purple, or the depth 0, and a test that checks
    // colours fails.
    constexpr GLfloat purple[] = {1, 0, 1, 1}, depth = 0;
    GLint drawnTo = 0, read = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &drawnTo);
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &read);
    // glClearBufferfv writes to the framebuffer that is bound for drawing. If the images of the
    // one for reading are given up, that one has to be bound for drawing while the clears run.
    if (target == GL_READ_FRAMEBUFFER) glBindFramebuffer(GL_DRAW_FRAMEBUFFER, static_cast<GLuint>(read));
    for (const GLenum image : std::span(images, static_cast<std::size_t>(count)))
        image == GL_DEPTH_ATTACHMENT ? glClearBufferfv(GL_DEPTH, 0, &depth)
                                     : glClearBufferfv(GL_COLOR, 0, purple);
    // The caller must not notice that the binding was changed, since the real function leaves it
    // alone.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, static_cast<GLuint>(drawnTo));
}
// Like some drivers, lets all vertex arrays share one index buffer: the last one that was bound.
extern "C" void GL_APIENTRY glBindVertexArray(GLuint array) {
    static const auto bind = reinterpret_cast<void (*)(GLuint)>(dlsym(RTLD_NEXT, "glBindVertexArray"));
    GLint indices = 0;
    glGetIntegerv(GL_ELEMENT_ARRAY_BUFFER_BINDING, &indices);
    bind(array);
    // By the standard, the index buffer belongs to the vertex array, so bind() has just switched
    // to the buffer of the new array. This puts the previous one back. A renderer that binds a
    // vertex array and trusts it to bring its own indices then draws with those of another mesh.
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLuint>(indices));
}
// Like ANGLE, the driver of many Android phones, the next two functions copy multisampled pixels late: if the
// framebuffer from which they come is the next one to be cleared, the copy is cleared, too.
static GLint CopiedFrom = 0, CopiedTo = 0;
extern "C" void GL_APIENTRY glBlitFramebuffer(GLint x0, GLint y0, GLint x1, GLint y1, GLint toX0, GLint toY0,
                                              GLint toX1, GLint toY1, GLbitfield mask, GLenum filter) {
    static const auto copy =
        reinterpret_cast<decltype(&glBlitFramebuffer)>(dlsym(RTLD_NEXT, "glBlitFramebuffer"));
    copy(x0, y0, x1, y1, toX0, toY0, toX1, toY1, mask, filter);
    // Remembers both ends of the copy for glClear below. Blitting does not change the bindings, so
    // they can still be read after the copy.
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &CopiedFrom);
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &CopiedTo);
}
extern "C" void GL_APIENTRY glClear(GLbitfield mask) {
    static const auto clear = reinterpret_cast<decltype(&glClear)>(dlsym(RTLD_NEXT, "glClear"));
    clear(mask);
    GLint drawnTo = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &drawnTo);
    // The exchange sets the remembered source to 0 at each clear, so a source other than 0 counts
    // for the next clear alone. If framebuffer 7 was copied to 9 and 7 is cleared next, 9 is
    // cleared too. If another one is cleared first, the copy in 9 stays.
    if (drawnTo != std::exchange(CopiedFrom, 0)) return;
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, static_cast<GLuint>(CopiedTo));
    clear(mask);
    // Binds the framebuffer that the caller had cleared again, because the caller goes on drawing
    // into it.
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, static_cast<GLuint>(drawnTo));
}

namespace Velmora::Platform {

// googletest finds this function through its argument when it prints a Colour. The messages of
// ExpectNear rely on it: they show four numbers instead of raw bytes.
void PrintTo(const Colour& c, std::ostream* out) { *out << c.R << ' ' << c.G << ' ' << c.B << ' ' << c.A; }

namespace {

// Many tests read fixed pixels such as 3, 16 or 28 and rely on this size. The camera of the
// fixture sees 2 units in each direction, so a pixel covers 2 / 32 = 0.0625 units.
constexpr int screenSize = 32;  // width and height in pixels

// googletest makes a new object of this type for each test: it has its own renderer, camera,
// square and list of errors, while the graphics context lives on. A test records what to draw,
// usually with AddSquare, runs a frame, and reads pixels back through Gl. Settings in static
// members, such as those of Quality and SceneEnvironment, outlive the object, so tests that change
// them have to restore them.
struct GlDrawingTest : testing::Test {
    GlDrawingTest() {
        if (!Context) {
            Context = std::make_unique<GlContext>().release();
            Testing::KeepGraphicsDriver();
        }
        MainThread::Claim();
        Screen::SetDisplay({screenSize, screenSize});
        auto drawing = std::make_unique<GlDrawing>();
        // Ownership moves to Drawing in the next line, and Gl stays behind as a plain pointer for
        // reading pixels. A test that installs another renderer has to set Gl again before it
        // reads.
        Gl = drawing.get();
        Drawing::Set(std::move(drawing));
        Eye = SceneObject::Create("eye")->Add<Camera>();
        Eye->IsOrthographic = true;
        Eye->OrthographicHalfHeight = 1;
        // The camera looks along the positive z axis. With a half height of 1 and a square image,
        // it sees x and y from -1 to 1, which is just what Square covers.
        Eye->Object()->SetLocalPosition({0, 0, -5});
    }
    // Each test also checks that OpenGL reported no error and that nothing was logged. A test that
    // provokes messages must therefore fetch them with Errors.Take() before it ends. The checks
    // come first, while the renderer under test is still installed.
    ~GlDrawingTest() override {
        EXPECT_EQ(glGetError(), GLenum{GL_NO_ERROR});
        EXPECT_EQ(Errors.Lines(), std::vector<std::string>{});
        Destroy(Eye->Object());
        Frame::Run(0);
        Drawing::Set(std::make_unique<Drawing>());
    }

    // Returns a copy, so that properties which a test sets do not change the loaded material that
    // other tests get under the same name.
    static Asset<Material> CopyMaterial(std::string_view name) {
        return Make<Material>(*Resources::Load<Material>(name));
    }
    // All texels are equal, so neither the texture coordinates nor the filter can change the
    // colour that a shader reads.
    static Asset<Texture2D> OneColour(const Colour& colour) {
        return Demo::MakeTexture("plain", 2, [&](float, float) { return colour; });
    }
    // Draws a square with the material in every frame from now on. Without a transform, it covers the whole
    // screen.
    void AddSquare(const Asset<Material>& material, const PropertyBlock& block = {},
                   const std::vector<Mat4>& transforms = {Mat4()}) {
        // All squares of a test go into one command buffer and are drawn in the order in which
        // they were added. To start over, tests either clear the list of buffers, after which a
        // new one is made here, or call Clear() on the buffer itself.
        if (Eye->AfterBlended.empty()) Eye->AfterBlended.push_back(std::make_shared<CommandBuffer>());
        Eye->AfterBlended[0]->Draw(Square, 0, material, 0, transforms, block);
    }
    // Pixel (0, 0) is in the lower left corner. Tests that need several pixels of the same frame
    // call this once and then Gl->ReadPixel, which draws nothing new.
    Colour DrawAndReadPixel(int x, int y) {
        Frame::Run(0.1);
        return Gl->ReadPixel(x, y);
    }
    // Adds up the differences of red, green and blue. A step of an 8-bit channel is 1 / 255, about
    // 0.004, so rounding may be off by five steps in total. The alpha is printed but not compared.
    static void ExpectNear(const Colour& a, const Colour& b) {
        EXPECT_TRUE(std::abs(a.R - b.R) + std::abs(a.G - b.G) + std::abs(a.B - b.B) < 0.02f)
            << testing::PrintToString(a) << " is not " << testing::PrintToString(b);
    }

    static inline GlContext* Context = nullptr;  // shared by all tests, and not destroyed at the end
    Testing::CaughtLog Errors;
    GlDrawing* Gl;
    Ref<Camera> Eye;
    // With one cell in each direction, the surface has four corners and two triangles. The
    // function is static and needs no fixture, so it can also serve as Recreate, which has to
    // build the same mesh again after its data was dropped.
    static Asset<Mesh> MakeSquare() {
        return Demo::MakeSurface("square", 1, 1, [](float u, float v) {
            return Vec3{2 * u - 1, 2 * v - 1, 0};
        });
    }
    // Each test has a mesh of its own and may change its positions, normals or triangles. Members
    // are initialised before the body of the constructor runs, so this mesh exists before the
    // renderer does.
    Asset<Mesh> Square = MakeSquare();
};

TEST_F(GlDrawingTest, CompilesAllPackagedMaterialsBeforeTheyAreDrawn) {
    std::vector<std::string> names = Resources::NamesBelow("Materials");
    names.insert(names.end(), {"Velmora/FxMesh", "LogoSweep"});
    EXPECT_EQ(names.size(), 19u);
    Gl->Prepare(CopyMaterial("LogoSweep"));
    // Calls PrepareNext once for each name, which must be enough to compile everything that the
    // loop further down uses.
    for (std::size_t i = 0; i < names.size(); ++i) Gl->PrepareNext();
    // The counter is never set back, so it includes programs that earlier tests have linked. What
    // matters is that it does not grow any more while the materials are drawn below.
    const int linkedBefore = LinkedPrograms;
    EXPECT_GE(linkedBefore, 19);
    for (const std::string& name : names) {
        const auto material = CopyMaterial(name);
        // Copying with a material uses the program of the given pass, so a program that was not
        // prepared would be linked now, and would be counted.
        for (int pass = 0; pass < material->GetShader()->Passes; ++pass)
            Gl->Copy(nullptr, nullptr, material, pass);
        // The keyword selects another variant of the shader, which has to be compiled in advance
        // as well.
        if (name.find("Field") != name.npos) material->SetKeyword("_KQ_ARRAY", true);
        Gl->Copy(nullptr, nullptr, material, 0);
    }
    Frame::Run(0.1);
    EXPECT_EQ(LinkedPrograms, linkedBefore);
}

TEST_F(GlDrawingTest, CompilesShadersIfTheUsersLanguageHasADecimalComma) {
    // Few machines have such a language, so make one that contains nothing else.
    const Testing::TempFolder folder;
    Files::Replace(folder / "source",
                   "LC_NUMERIC\ndecimal_point \",\"\nthousands_sep \"\"\ngrouping -1\nEND LC_NUMERIC\n");
    const std::string command =
        fmt::format("localedef -c -i {0}/source {0}/comma 2>{0}/warnings", folder.Path);
    // With -c, localedef writes the locale in spite of warnings but may still return a code other
    // than 0. Only a negative result, which means that no command could be started, is an error
    // here. Whether the locale works is checked by setlocale below.
    EXPECT_GE(std::system(command.c_str()), 0);
    // Makes setlocale look for locales in the temporary folder, so nothing has to be installed on
    // the machine.
    setenv("LOCPATH", folder.Path.c_str(), 1);
    ASSERT_TRUE(std::setlocale(LC_NUMERIC, "comma")) << Files::ReadText(folder / "warnings");
    // C functions such as strtod take the decimal point from setlocale, C++ streams from the
    // global std::locale. The test changes both, since a shader's numbers may pass through either.
    // The facet is released from its unique_ptr because the locale owns and deletes it.
    struct Comma : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
    };
    const std::locale before =
        std::locale::global(std::locale(std::locale(), std::make_unique<Comma>().release()));

    for (const std::string& name : Resources::NamesBelow("Materials"))
        Gl->Copy(nullptr, nullptr, CopyMaterial(name), 0);
    // Checks the value, too, and not just that the shader compiles. In such a locale, strtod stops
    // at the point of "0.5" and returns 0, which would make the pixel black instead of grey.
    AddSquare(
        Make<Material>(Make<Shader>("half", "fixed _Half 0.5\npixel\nvec4 Pixel() { return vec4(_Half); }")));
    ExpectNear(DrawAndReadPixel(0, 0), {0.5f, 0.5f, 0.5f, 0.5f});
    // Both locales belong to the whole process, so the tests that follow would otherwise run with
    // a decimal comma.
    std::locale::global(before);
    std::setlocale(LC_NUMERIC, "C");
}

TEST_F(GlDrawingTest, BlendsAndMasksAsTheMaterialSays) {
    Eye->ClearColour = {0.5f, 0.25f, 0, 0.25f};
    const auto material = Make<Material>(Resources::Load<Shader>("Velmora/FxMesh"));
    material->SetMainTexture(OneColour({0.25f, 0.5f, 1, 0.5f}));
    struct Case {
        int Source, Destination, Operation, Mask;
        Colour Result;
    };
    // The background is {0.5, 0.25, 0} with the alpha 0.25, and the texture {0.25, 0.5, 1} with
    // the alpha 0.5. In the first case, red becomes 0.5 * 0.25 + 0.5 * 0.5 = 0.375. In the second,
    // the background stays whole: 0.5 * 0.25 + 0.5 = 0.625. With the mask 8, only red changes,
    // from 0.5 to 0.25, and with 4 | 2 only green and blue do.
    const Case cases[] = {
        {5, 10, 0, 15, {0.375f, 0.375f, 0.5f}},
        {5, 1, 0, 15, {0.625f, 0.5f, 0.5f}},
        {1, 0, 0, 8, {0.25f, 0.25f, 0}},
        {1, 0, 0, 4 | 2, {0.5f, 0.5f, 1}},
        {2, 0, 0, 15, {0.125f, 0.125f, 0}},
        {3, 0, 0, 15, {0.0625f, 0.25f, 1}},
        {4, 0, 0, 15, {0.125f, 0.375f, 1}},
        {6, 0, 0, 15, {0.1875f, 0.25f, 0}},
        {7, 0, 0, 15, {0.0625f, 0.125f, 0.25f}},
        {8, 0, 0, 15, {0.1875f, 0.375f, 0.75f}},
        {9, 0, 0, 15, {0.125f, 0.25f, 0.5f}},
        {1, 1, 1, 15, {0, 0.25f, 1}},
        {1, 1, 2, 15, {0.25f, 0, 0}},
        {1, 1, 3, 15, {0.25f, 0.25f, 0}},
        {1, 1, 4, 15, {0.5f, 0.5f, 1}},
    };
    for (const Case& one : cases) {
        material->Set("_Src", one.Source);
        material->Set("_Dst", one.Destination);
        material->Set("_Op", one.Operation);
        material->Set("_Mask", one.Mask);
        // Drops the square of the previous case, which would otherwise be blended first and change
        // the background.
        Eye->AfterBlended.clear();
        AddSquare(material);
        SCOPED_TRACE(fmt::format("{} {} {} {}", one.Source, one.Destination, one.Operation, one.Mask));
        ExpectNear(DrawAndReadPixel(3, 3), one.Result);
    }
}

// A camera with an effect draws into half floats if it is HDR.
struct CopiesImage : PostEffect {
    // Changes no colour. It is there so that the camera draws into an image of its own, whose
    // format then depends on IsHdr.
    void Apply(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target) override {
        Drawing::Current().Copy(source, target);
    }
};

// The graphics level decides whether the main camera draws into bytes, which limit colours to 0 to 1, or into
// half floats.
TEST_F(GlDrawingTest, DrawsEffectsWithTheSameColoursIntoBytesAndHalfFloats) {
    Eye->Object()->Add<CopiesImage>();
    Eye->ClearColour = {0.5f, 0.25f, 0.75f};
    struct Layer {
        int Source, Destination, Operation;
        Vec4 Tint;
        bool WritesDepth = false;
    };
    // Adds its colour times its opacity to the image: {0.25, 0.375, 0.125}. Where a case expects
    // just this sum, the layers behind the spark must have left black, not a negative colour.
    const Layer spark{5, 1, 0, {0.5f, 0.75f, 0.25f, 0.5f}};
    struct Case {
        const char* Name;
        std::vector<Layer> Layers;  // from far to near
        Colour Result;
    };
    // Half floats must give what bytes give by limiting each step to 0 to 1. Red 1.5 with the
    // opacity 0.5 counts as 1: 0.5 * 1 + 0.5 * 0.5 = 0.75, and not 1. Smoke that takes 1 away from
    // red 0.5 leaves 0, and the spark makes it 0.25. Without the limit, it would be -0.5 + 0.25,
    // which is still black on the screen.
    const Case cases[] = {
        {"negative opacity", {{5, 10, 0, {0, 1, 0, -0.5f}}}, {0.5f, 0.25f, 0.75f}},
        {"opacity above 1", {{5, 10, 0, {0, 0.5f, 0.25f, 1.5f}}}, {0, 0.5f, 0.25f}},
        {"light with an opacity above 1", {{5, 1, 0, {0, 0.5f, 0.25f, 1.5f}}}, {0.5f, 0.75f, 1}},
        {"colour above 1", {{5, 10, 0, {1.5f, 0, 0, 0.5f}}}, {0.75f, 0.125f, 0.375f}},
        {"light in front of smoke that takes light away",
         {{1, 1, 2, {1, 1, 1, 1}}, spark},
         {0.25f, 0.375f, 0.125f}},
        {"the same with smoke that hides things",
         {{1, 1, 2, {1, 1, 1, 1}, true}, spark},
         {0.25f, 0.375f, 0.125f}},
        {"light in front of a difference", {{1, 1, 1, {0, 0, 1, 1}}, spark}, {0.25f, 0.375f, 0.375f}},
        {"glass that reads the alpha of the image behind it",
         {spark, {7, 8, 0, {0.5f, 0.25f, 0, 1}}},
         {0.5f, 0.25f, 0}},
        {"glass that only shows the alpha of the image behind it",
         {spark, {7, 0, 0, {0.5f, 0.25f, 0, 1}}},
         {0.5f, 0.25f, 0}},
        {"paint for the free part of the image", {spark, {9, 1, 0, {1, 1, 1, 1}}}, {0.75f, 0.625f, 0.875f}},
        {"light in front of a lamp that hides itself",
         {{1, 0, 0, {3, 3, 3, 1}}, {1, 4, 0, {0, 0, 0, 1}}, spark},
         {0.25f, 0.375f, 0.125f}},
        {"light in front of an inverted lamp",
         {{1, 0, 0, {3, 3, 3, 1}}, {4, 0, 0, {1, 1, 1, 1}}, spark},
         {0.25f, 0.375f, 0.125f}},
    };
    for (const Case& one : cases)
        for (const bool isHdr : {false, true}) {
            SCOPED_TRACE(std::string(one.Name) + (isHdr ? ", half floats" : ", bytes"));
            Eye->IsHdr = isHdr;
            Eye->AfterBlended.clear();
            float z = 0;
            for (const Layer& layer : one.Layers) {
                // Each layer needs its own copy, because a recorded draw refers to the material
                // and reads its properties when the frame is drawn. With a shared one, all layers
                // would look like the last.
                const auto material = CopyMaterial("Materials/FxPc");
                material->SetMainTexture(OneColour(Colour::White()));
                material->Set("_Src", layer.Source);
                material->Set("_Dst", layer.Destination);
                material->Set("_Op", layer.Operation);
                material->Set("_ZW", layer.WritesDepth);
                PropertyBlock block;
                block.Set("_TF", layer.Tint);
                // z is decreased before it is used, so the layers lie at -0.25, -0.5 and so on,
                // each nearer to the camera at -5 than the one before. A layer that writes depth
                // thus does not hide those that follow.
                AddSquare(material, block, {Mat4::Placement({0, 0, --z / 4}, {}, Vec3::One())});
            }
            ExpectNear(DrawAndReadPixel(3, 3), one.Result);
        }
}

// The reflected sun is brighter than 1, and must only be limited after it was multiplied by the opacity.
TEST_F(GlDrawingTest, ReflectsTheSunOnCarWindowsAtEachGraphicsLevel) {
    Eye->Object()->Add<CopiesImage>();
    Eye->ClearColour = Colour::Black();
    Square->SetNormals(std::vector<Vec3>(4));  // without a direction, it reflects like a very flat surface
    const auto white = Make<Cubemap>(1);
    for (int face = 0; face < 6; ++face) white->Pixels(face)[0] = {255, 255, 255, 255};
    white->Upload();
    for (const auto& [name, light] : {std::pair{"Materials/CarGlass", 0.5f}, {"Materials/AiCarGlass", 0.76f}})
        for (const bool isHdr : {false, true}) {
            SCOPED_TRACE(std::string(name) + (isHdr ? ", half floats" : ", bytes"));
            const auto glass = CopyMaterial(name);
            glass->SetMainTexture(OneColour({0, 0, 0, 0.25f}));
            // Both cube maps are the same white one, with equal faces, so the direction in which
            // the shader looks does not affect the result.
            for (const char* cube : {"_SunCube", "_EnvCube"}) glass->Set(cube, Asset<Texture>(white));
            glass->Set("_SunColor", Colour{1, 1, 1, 2});
            Eye->IsHdr = isHdr;
            Eye->AfterBlended.clear();
            AddSquare(glass);
            // One expected value serves both formats. Bytes cut off what is above 1 when the pixel
            // is written, so a shader that relies on this looks different in half floats, and one
            // that limits too early is too dark in both.
            ExpectNear(DrawAndReadPixel(3, 3), {light, light, light});
        }
}

// A panel of the user interface shows what a second camera sees, such as a mirror, or a car in a menu.
TEST_F(GlDrawingTest, ShowsThePanelBehindAPictureOnlyThroughItsTransparentBackground) {
    // The camera draws into this texture instead of the screen. The screen, which DrawAndReadPixel
    // reads, then shows the two images of the canvas: the green panel, and the texture in front of
    // it.
    Eye->Target = Make<RenderTexture>(screenSize, screenSize);
    const auto canvas = SceneObject::Create("menu")->Add<Canvas>();
    canvas->Reference = {1, 1};
    for (const char* name : {"panel", "picture"}) {
        canvas->NewChild(name)->Size = {1, 1};
        canvas->Object()->Child(name)->Add<Image>();
    }
    canvas->Object()->Child("panel")->Get<Image>()->Tint = {0, 1, 0};
    canvas->Object()->Child("picture")->Get<Image>()->Shown = {.Texture = Eye->Target};
    struct Case {
        const char* Name;
        int Source, Destination, Operation;
        Colour Tint;
        Colour OnBlue, OnNothing;  // what the player sees in front of a blue background, and of none
    };
    // The window mixes half red into the image. On blue, the texture is opaque and hides the
    // panel: {0.5, 0, 0.5}. On nothing, it holds red 0.5 with the opacity 0.5, so the canvas shows
    // 0.5 * 0.5 = 0.25 red and half of the green panel. Light and shadow, too, must leave an
    // opacity in the texture that lets the right part of the panel through.
    const Case cases[] = {
        {"no mesh", 5, 10, 0, {1, 0, 0, 0}, {0, 0, 1}, {0, 1, 0}},
        {"window", 5, 10, 0, {1, 0, 0, 0.5f}, {0.5f, 0, 0.5f}, {0.25f, 0.5f, 0}},
        {"light", 5, 1, 0, {1, 0, 0, 0.5f}, {0.5f, 0, 1}, {0.25f, 0.5f, 0}},
        {"shadow", 0, 3, 0, {0.5f, 0.5f, 0.5f, 0.5f}, {0, 0, 0.5f}, {0, 0.5f, 0}},
        {"smoke that takes light away", 1, 1, 2, {0.5f, 0.5f, 0.5f, 0.5f}, {0, 0, 0.5f}, {0, 0.5f, 0}},
        {"solid mesh", 1, 0, 0, {1, 0, 0, 0.5f}, {1, 0, 0}, {1, 0, 0}},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.Name);
        const auto material = Make<Material>(Resources::Load<Shader>("Velmora/FxMesh"));
        material->SetMainTexture(OneColour(one.Tint));
        material->Set("_Src", one.Source);
        material->Set("_Dst", one.Destination);
        material->Set("_Op", one.Operation);
        Eye->AfterBlended.clear();
        AddSquare(material);
        Eye->ClearColour = {0, 0, 1, 1};
        ExpectNear(DrawAndReadPixel(3, 3), one.OnBlue);
        // The same mesh is drawn again on a transparent background, where the alpha that blending
        // leaves in the texture decides how much of the panel shows.
        Eye->ClearColour = Colour::Clear();
        ExpectNear(DrawAndReadPixel(3, 3), one.OnNothing);
    }
    Destroy(canvas->Object());
}

TEST_F(GlDrawingTest, LetsShadersMoveVerticesInWorldSpaceAndRelativeToTheCamera) {
    // Raises the camera by 1, so that positions in the world and positions relative to the camera
    // differ. Pixel row 3 is then at y = 0.22, which is still on the square.
    Eye->Object()->SetLocalPosition({0, 1, -5});
    // Each of the three ways moves the square to the right by 1 unit. The shader may change either
    // World or FromEye, and the pixel shader must see the moved World.x in both cases.
    for (const std::string move : {"World.x += 1.0;", "FromEye.x += 1.0;",
                                   "World = (ToWorld * vec4(InPosition, 1.0)).xyz + vec3(1.0, 0.0, 0.0);"}) {
        const std::string code =
            "vertex\nvoid Vertex() { " + move + " }\npixel\nvec4 Pixel() { return vec4(World.x); }";
        AddSquare(Make<Material>(Make<Shader>(move, code)));
        ExpectNear(DrawAndReadPixel(3, 3), Colour::Black());
        // The moved square begins in the middle of the screen, so pixel 3 stays black. The centre
        // of pixel 24 is at 2 * 24.5 / 32 - 1 = 0.53, the value of World.x there.
        ExpectNear(Gl->ReadPixel(24, 3), {0.53f, 0.53f, 0.53f, 0.53f});
        Eye->AfterBlended[0]->Clear();
    }
}

TEST_F(GlDrawingTest, CullsOnlyBackFacesEvenIfTheMeshIsMirrored) {
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(OneColour(Colour::White()));
    // A negative scale reverses the order in which a triangle's corners appear on the screen, and
    // by this order OpenGL tells front from back. The renderer has to allow for it, or mirrored
    // meshes would vanish.
    const auto mirrored = Mat4::Placement({}, {}, {-1, 1, 1});
    const auto turned = Mat4::Placement({}, {0, 1, 0, 0}, Vec3::One());  // shows its back
    AddSquare(material, {}, {mirrored});
    ExpectNear(DrawAndReadPixel(3, 3), Colour::White());
    Eye->AfterBlended[0]->Clear();
    AddSquare(material, {}, {turned});
    ExpectNear(DrawAndReadPixel(3, 3), Colour::Black());
    // The square that was already recorded follows the change, because the draw refers to the
    // material and does not copy its properties.
    material->Set("_Cull", 0);
    ExpectNear(DrawAndReadPixel(3, 3), Colour::White());
}

TEST_F(GlDrawingTest, GivesEachInstanceOfADrawCallItsOwnValues) {
    const auto material = CopyMaterial("Materials/FxPc");
    material->Set("_Src", 1);
    material->Set("_Dst", 0);
    // Red marks the left half of the texture and green the lower half, while blue is 1 everywhere.
    // The colour of a pixel thus tells which quarter of the texture it shows.
    material->SetMainTexture(Demo::MakeTexture("halves", 64, [](float u, float v) {
        return Colour{u < 0.5f ? 1.0f : 0.0f, v < 0.5f ? 1.0f : 0.0f, 1, 1};
    }));
    const auto quarter = [](float x, float y) { return Mat4::Placement({x, y, 0}, {}, {0.5f, 0.5f, 1}); };
    PropertyBlock block;
    // The arrays hold one value for each instance, in the order of the transforms: the first is
    // unchanged, the second half as bright, and the third without blue and with its texture upside
    // down.
    block.Set("_TF", std::vector<Vec4>{{1, 1, 1, 1}, {0.5f, 0.5f, 0.5f, 1}, {1, 1, 0, 1}});
    block.Set("_UvV", std::vector<Vec4>{{0, 1, 0, 0}, {0, 1, 0, 0}, {0, -1, 1, 0}});
    // A draw without transforms has no instances and must draw nothing. The next line draws the
    // three quarters that the pixels below belong to.
    AddSquare(material, block, {});
    AddSquare(material, block, {quarter(-0.5f, -0.5f), quarter(0.5f, -0.5f), quarter(0.5f, 0.5f)});
    ExpectNear(DrawAndReadPixel(2, 2), {1, 1, 1});
    ExpectNear(Gl->ReadPixel(13, 13), {0, 0, 1});
    ExpectNear(Gl->ReadPixel(18, 2), {0.5f, 0.5f, 0.5f});
    // The pixel is about 0.16 of the way into the third square in both directions. _UvV turns v
    // into 1 - 0.16 = 0.84, the upper half of the texture, which has no green. The tint removes
    // the blue, so red is left.
    ExpectNear(Gl->ReadPixel(18, 18), {1, 0, 0});  // _UvV turns the texture upside down
    ExpectNear(Gl->ReadPixel(2, 30), {0, 0, 0});
}

TEST_F(GlDrawingTest, DrawsEqualMeshesAtTheirOwnPositions) {
    const auto root = SceneObject::Create("root");
    const auto material = CopyMaterial("Materials/Field");
    material->SetMainTexture(OneColour({0, 1, 0, 1}));
    material->IsInstanced = true;
    // The halves lie in the upper left and the lower right corner. If both were drawn with the
    // same position, one of the two green pixels below would be black.
    for (const float x : {-0.5f, 0.5f}) {
        const auto object = SceneObject::Create("half", root);
        object->SetLocalPosition({x, -x, 0});
        object->SetLocalScale({0.5f, 0.5f, 1});
        object->Add<MeshRenderer>(Square, material);
    }
    ExpectNear(DrawAndReadPixel(2, 30), {0, 1, 0});
    ExpectNear(Gl->ReadPixel(30, 2), {0, 1, 0});
    ExpectNear(Gl->ReadPixel(2, 2), {0, 0, 0});
    Destroy(root);
}

// The parts are three vertical stripes. Those with lower numbers are drawn first, and would cover the others.
TEST_F(GlDrawingTest, DrawsEachPartOfAMeshWithItsOwnMaterial) {
    const auto root = SceneObject::Create("root");
    const auto stripes = Demo::MakeSurface("stripes", 3, 1, [](float u, float v) {
        return Vec3{2 * u - 1, 2 * v - 1, 0};
    });
    // Copies the triangles first, because the loop replaces those of part 0, where all of them are
    // now. Each stripe has two triangles, so part 1, for example, gets the indices 6 to 11.
    const std::vector<std::uint32_t> all = stripes->Triangles();
    ASSERT_EQ(all.size(), 18u);
    const auto shown = SceneObject::Create("stripes", root)->Add<MeshRenderer>(stripes, nullptr);
    shown->Materials.clear();
    const Colour colours[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (std::size_t part = 0; part < 3; ++part) {
        stripes->SetTriangles(std::vector(all.begin() + 6 * static_cast<long>(part),
                                          all.begin() + 6 * static_cast<long>(part + 1)),
                              part);
        shown->Materials.push_back(CopyMaterial("Materials/Field"));
        shown->Materials.back()->SetMainTexture(OneColour(colours[part]));
    }
    Frame::Run(0.1);
    // A stripe is about 10.7 pixels wide, so the pixels 5, 16 and 27 lie near the middle of the
    // three.
    for (const int part : {0, 1, 2}) ExpectNear(Gl->ReadPixel(5 + 11 * part, 9), colours[part]);
    Destroy(root);
}

// Each draw call costs time in the graphics driver, and a car has dozens of parts.
TEST_F(GlDrawingTest, DrawsEqualPartsOfAllCarsInOneCall) {
    const auto root = SceneObject::Create("root");
    const auto car = Make<Mesh>("car");
    car->SetPositions(std::vector<Vec3>{{0, 0, 0}, {0, 1, 0}, {1, 0, 0}});
    // An empty sub-mesh still takes up a place in the list of materials, so it must neither shift
    // the materials of the later parts nor cause a draw call.
    constexpr std::size_t body = 0, lamp = 1, door = 3, wing = 4;  // sub-mesh 2 is empty
    for (const std::size_t part : {body, lamp, door, wing}) car->SetTriangles(std::vector{0u, 1u, 2u}, part);
    car->ComputeBounds();
    const auto paint = CopyMaterial("Materials/CarPaint");
    const auto chrome = CopyMaterial("Materials/Standard");
    for (int i = 0; i < 10; ++i) {
        const auto object = SceneObject::Create("car", root);
        object->SetLocalPosition({0, 0, 0.1f * static_cast<float>(i)});
        // Five of the ten cars have a wing. A null material leaves a part out.
        const bool hasWing = i % 2 == 0;
        // Each car gets its own copy of the mesh, as if it had been loaded separately. The
        // renderer can thus not find equal parts just by comparing pointers to meshes.
        object->Add<MeshRenderer>(Make<Mesh>(*car), paint)->Materials = {paint, chrome, paint, paint,
                                                                         hasWing ? paint : nullptr};
    }
    Frame::Run(0.1);
    // Counts the calls of a single frame. One frame has already run before the first count, so
    // work that is done just once does not show up.
    const auto countDrawCalls = [] {
        DrawCalls = 0;
        Frame::Run(0.1);
        return DrawCalls;
    };
    EXPECT_EQ(countDrawCalls(), 4);  // the bodies, the lamps, the doors with a wing, and those without
    Sun::OfScene = SceneObject::Create("sun", root)->Add<Sun>();
    Sun::OfScene->Shadows = ShadowKind::Hard;
    // Four calls draw the cars as before, and two more draw them into the shadow map: one for the
    // cars with a wing and one for those without.
    EXPECT_EQ(countDrawCalls(), 4 + 2);  // in the shadow map, only the wing matters, not the materials
    Destroy(root);
}

// Returns a texture array in which each level of each layer has a colour of its own. Any thread may call it.
Asset<TextureArray> ColouredLayers() {
    // Red is the number of the layer and green that of the level, both 0 or 1, and blue is always
    // 1. A pixel thus tells where it came from: {0, 1, 1} is the smaller level of layer 0.
    const auto layers =
        std::make_shared<TextureArray>(Texture::Shape{.Width = 2, .Height = 1, .Levels = 2, .Layers = 2});
    for (const int layer : {0, 1})
        for (const int level : {0, 1}) {
            const auto light = [](int value) { return static_cast<std::uint8_t>(value * 255); };
            const std::array<std::uint8_t, 4> texel{light(layer), light(level), 255, 255};
            ByteBuffer texels(texel.begin(), texel.end());
            texels.insert(texels.end(), texel.begin(), texel.end());
            layers->SetLevel(layer, level, texels);
        }
    return Asset<TextureArray>(layers);
}

// _Repeats squeezes the texture, so that the graphics chip chooses a smaller mip level by itself,
// without a change of the quality.
Asset<Material> MaterialWith(const Asset<TextureArray>& layers) {
    auto material = Make<Material>(
        Make<Shader>("layers",
                     "array _Layers\nfloat _Layer 0\nfloat _Repeats 1\n"
                     "pixel\nvec4 Pixel() { return texture(_Layers, vec3(_Repeats * Uv0.xy, _Layer)); }"));
    material->Set("_Layers", Asset<Texture>(layers));
    return material;
}

TEST_F(GlDrawingTest, ShowsTheRightLayerAndMipLevelOfATextureArray) {
    const auto material = MaterialWith(ColouredLayers());
    AddSquare(material);
    // Level 1 can be reached in two ways. Either the quality skips level 0, or the texture, which
    // is 2 texels wide, is repeated 32 times on 32 pixels. That makes 2 texels per pixel, and
    // log2(2) = 1.
    for (const int layer : {0, 1})
        for (const auto& [repeats, skipped, level] : {std::tuple(1, 0, 0), {1, 1, 1}, {screenSize, 0, 1}}) {
            SCOPED_TRACE(testing::Message() << "layer " << layer << ", repeated " << repeats << " times, "
                                            << skipped << " levels skipped");
            material->Set("_Layer", layer);
            material->Set("_Repeats", repeats);
            Quality::SkippedMipLevels = skipped;
            ExpectNear(DrawAndReadPixel(3, 3), {static_cast<float>(layer), static_cast<float>(level), 1});
        }
    // The setting is static, so the following tests would otherwise see their textures without the
    // largest level.
    Quality::SkippedMipLevels = 0;
}

// The largest mip level needs three quarters of a texture's memory, and cheap phones do not show it.
TEST_F(GlDrawingTest, HasOnlyTheMipLevelsInMemoryThatTheQualityNeeds) {
    // Two layers of 2 x 1 texels with 4 bytes each need 16 bytes. Without the largest level, 1 x 1
    // texel per layer is left, which makes 8.
    constexpr int all = 16, withoutLargest = 8;  // bytes of the largest level in graphics memory
    Quality::SkippedMipLevels = 1;
    const auto layers = ColouredLayers();
    layers->DropPixels();
    // The first attempt to read fails, and the later ones succeed: exchange returns the old value,
    // which is false just once. It is atomic because another thread may call Recreate.
    std::atomic<bool> canRead = false;
    layers->Recreate = [&canRead] {
        if (!canRead.exchange(true)) throw IoException("the disk does not answer");
        return ColouredLayers();
    };
    layers->IsRecreateThreadSafe = true;
    AddSquare(MaterialWith(layers));
    const Colour largest{0, 0, 1}, smaller{0, 1, 1};
    ExpectNear(DrawAndReadPixel(3, 3), smaller);
    EXPECT_EQ(TextureBytes, withoutLargest);
    Quality::SkippedMipLevels = 0;
    ExpectNear(DrawAndReadPixel(3, 3), smaller);  // the frame does not wait for the disk
    // Runs until the texture was created again with its largest level. This includes a second
    // attempt, since the first one throws.
    EXPECT_TRUE(Testing::RunUntil([] { return TextureBytes == all; }));
    ExpectNear(DrawAndReadPixel(3, 3), largest);
    // The pixels that were read for the upload must not stay in main memory, or a better quality
    // would bring back what DropPixels has freed.
    EXPECT_TRUE(layers->Level(0, 0).empty());
    EXPECT_EQ(Errors.Take(), std::vector<std::string>{"graphics: the disk does not answer"});
    Quality::SkippedMipLevels = 1;
    ExpectNear(DrawAndReadPixel(3, 3), smaller);
    // With the lower quality, the pixel changes at once, but the memory may be freed a little
    // later.
    EXPECT_TRUE(Testing::RunUntil([] { return TextureBytes == withoutLargest; }));
    ExpectNear(DrawAndReadPixel(3, 3), smaller);
    Quality::SkippedMipLevels = 0;
}

TEST_F(GlDrawingTest, KeepsNewPixelsIfAWorkerIsStillLoadingTheOldOnes) {
    Quality::SkippedMipLevels = 1;
    const auto old = OneColour({1, 0, 0, 1});
    const auto texture = OneColour({1, 0, 0, 1});
    texture->DropPixels();
    std::promise<void> disk;
    // The worker blocks until the test fulfils the promise, so the test decides when the old
    // pixels arrive. The function holds a second reference to `old`, by which the end of the test
    // recognises that the worker is done.
    texture->Recreate = [old, answer = disk.get_future().share()] {
        answer.wait();
        return old;
    };
    texture->IsRecreateThreadSafe = true;
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(texture);
    AddSquare(material);
    ExpectNear(DrawAndReadPixel(3, 3), {1, 0, 0});
    Quality::SkippedMipLevels = 0;
    // Lets the renderer notice the better quality and ask for the pixels again. The answer is held
    // back until set_value below.
    Frame::Run(0.1);
    // Changes the texture while the old pixels are still on their way. DropPixels and the empty
    // Recreate then leave graphics memory as the one place where the green pixels are, so
    // overwriting them there would lose them.
    texture->SetImage({1, 1, {{0, 255, 0, 255}}});
    texture->DropPixels();
    texture->Recreate = {};
    ExpectNear(DrawAndReadPixel(3, 3), {0, 1, 0});
    disk.set_value();
    // The texture has given up its Recreate above, so the other owner of `old` can only be what
    // the worker still holds. When this is gone, the late red pixels have been dealt with, and the
    // last line checks that they did not replace the green ones.
    EXPECT_TRUE(Testing::RunUntil([&old] { return old.HasOneOwner(); }));
    ExpectNear(DrawAndReadPixel(3, 3), {0, 1, 0});
}

TEST_F(GlDrawingTest, ReadsADamagedTextureOnlyOnceWhenTheQualityChanges) {
    Quality::SkippedMipLevels = 1;
    const auto layers = ColouredLayers();
    layers->DropPixels();
    // Atomic, because a worker may increase it while the test reads it.
    std::atomic<int> attempts = 0;
    layers->Recreate = [&attempts]() -> Asset<Texture> {
        ++attempts;
        throw InvalidDataException("damaged");
    };
    layers->IsRecreateThreadSafe = true;
    AddSquare(MaterialWith(layers));
    Frame::Run(0.1);
    Quality::SkippedMipLevels = 0;
    EXPECT_TRUE(Testing::RunUntil([this] { return !Errors.Lines().empty(); }));
    // Waits for at least 70 * 10 ms = 0.7 s of real time and lets the same game time pass. An
    // attempt that is merely postponed would show in this time. A temporary failure, as in the
    // test of the mip levels above, is tried again, but damaged data stay damaged.
    for (int i = 0; i < 70; ++i) {
        Frame::Run(0.01);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(attempts, 1);
    EXPECT_EQ(Errors.Take(), std::vector<std::string>{"graphics: damaged"});
}

TEST_F(GlDrawingTest, ChoosesMipLevelsByFilterAndBias) {
    // The first level is white, the second one black. On the screen, the texture is so small that 40% of the
    // colour should come from the second one.
    constexpr int size = 42;
    // 42 texels on 32 pixels make 1.31 texels per pixel, and log2(1.31) = 0.39, which is the 40%
    // mentioned above.
    const auto texture = Make<Texture2D>(Texture::Shape{.Width = size, .Height = size, .Levels = 2});
    const Texture::Shape& shape = texture->GetShape();
    ByteBuffer pixels(shape.BytesOfLevel(0), 255);
    pixels.resize(shape.BytesOfLevel(0) + shape.BytesOfLevel(1));
    // The resize has filled the second level with zeros. Setting each fourth byte makes it opaque,
    // so it is black and not transparent.
    for (std::size_t i = shape.BytesOfLevel(0) + 3; i < pixels.size(); i += 4) pixels[i] = 255;
    texture->SetBytes(pixels);
    texture->UploadAsIs();
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(texture);
    AddSquare(material);
    struct Case {
        FilterMode Filter;
        float Bias, Brightness;
    };
    // The bias is added to 0.39. Bilinear filtering takes the nearest level: 0.39 becomes 0, which
    // is white, and 0.89 becomes 1, which is black. Trilinear filtering mixes both, 1 - 0.39 =
    // 0.6, and with the bias -0.5 the sum is below 0, so just the first level counts.
    for (const Case& c : {Case{FilterMode::Bilinear, 0, 1}, Case{FilterMode::Bilinear, 0.5f, 0},
                          Case{FilterMode::Trilinear, 0, 0.6f}, Case{FilterMode::Trilinear, -0.5f, 1}}) {
        texture->Filter = c.Filter;
        texture->MipBias = c.Bias;
        EXPECT_NEAR(DrawAndReadPixel(16, 16).R, c.Brightness, 0.1f)
            << (c.Filter == FilterMode::Bilinear ? "bilinear" : "trilinear") << " with bias " << c.Bias;
    }
}

TEST_F(GlDrawingTest, RepeatsOrClampsTextures) {
    const auto halves = Demo::MakeTexture("halves", 2, [](float u, float) {
        return u < 0.5f ? Colour{1, 0, 0, 1} : Colour{0, 1, 0, 1};
    });
    // Without mixing of neighbouring texels, each pixel is either purely red or purely green.
    halves->Filter = FilterMode::Point;
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(halves);
    // Moves u into the range from 1 to 2. Pixel 8 has u = 1.27, which repeats as 0.27, the red
    // half. When clamped, all of these pixels show the last texel, which is green.
    material->MainOffset = {1, 0};
    AddSquare(material);
    ExpectNear(DrawAndReadPixel(8, 3), {1, 0, 0});
    ExpectNear(Gl->ReadPixel(24, 3), {0, 1, 0});
    halves->Wrap = WrapMode::Clamp;
    ExpectNear(DrawAndReadPixel(8, 3), {0, 1, 0});
}

// OpenGL limits how many of them it can draw in one call.
TEST_F(GlDrawingTest, DrawsAnyNumberOfEqualMeshes) {
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(OneColour(Colour::White()));
    std::vector<Mat4> pixels;
    // Square is 2 units wide, so this scale makes it 2 / 32 units wide, exactly one pixel. For x =
    // 0, the centre is at 1 / 32 - 1, the middle of the first pixel.
    constexpr float size = 1.0f / screenSize;
    for (int i = 0; i < screenSize * screenSize; ++i) {
        const auto x = static_cast<float>(i % screenSize);
        const auto y = static_cast<float>(i / screenSize);
        pixels.push_back(
            Mat4::Placement({(2 * x + 1) * size - 1, (2 * y + 1) * size - 1, 0}, {}, {size, size, 1}));
    }
    AddSquare(material, {}, pixels);
    Frame::Run(0.1);
    // Each of the 1024 squares fills a pixel of its own, so one that is lost or drawn twice where
    // draws are split leaves a black pixel.
    for (const Colour32& pixel : Gl->Screenshot().Pixels) ASSERT_EQ(pixel, (Colour32{255, 255, 255, 255}));
}

TEST_F(GlDrawingTest, LogsShadersWithErrorsAndDrawsTheRest) {
    const auto good = CopyMaterial("Materials/FxAlpha");
    good->SetMainTexture(OneColour({0, 1, 0, 1}));
    AddSquare(good);
    AddSquare(Make<Material>(Make<Shader>("broken", "pixel\nvec4 Pixel() { return nothing; }")));
    // Draws two frames but expects one message below, so a broken shader must not be compiled and
    // reported again in each frame.
    for (int frame = 0; frame < 2; ++frame) ExpectNear(DrawAndReadPixel(3, 3), {0, 1, 0});
    const std::vector<std::string> errors = Errors.Take();
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_TRUE(errors[0].starts_with("shader broken: ")) << errors[0];
}

// The mesh of a walking person changes in every frame, but not its triangles.
TEST_F(GlDrawingTest, CopiesTheTrianglesOfAMeshOnlyIfTheyMayHaveChanged) {
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(OneColour(Colour::White()));
    // Keeps all four corners as a copy, since the next line cuts the mesh down to three.
    const std::vector<Vec3> corners = Square->Positions();
    Square->SetPositions(std::span(corners).first(3));  // makes the triangle at the last corner invalid
    AddSquare(material);
    ExpectNear(DrawAndReadPixel(28, 28), Colour::Black());
    Square->SetPositions(corners);
    // The list of triangles was not set again, but with four corners the second triangle is valid
    // once more. The renderer must notice this, although just the positions changed.
    ExpectNear(DrawAndReadPixel(28, 28), Colour::White());
    IndexCopies = 0;
    // Moves all corners to one point, so nothing is visible. Their number is the same, so the
    // indices in graphics memory are still right, and IndexCopies must stay 0.
    Square->SetPositions(std::vector<Vec3>(corners.size()));
    ExpectNear(DrawAndReadPixel(28, 28), Colour::Black());
    EXPECT_EQ(IndexCopies, 0);
}

TEST_F(GlDrawingTest, RestoresTexturesAndMeshesAfterTheGraphicsContextWasLost) {
    // Makes textures whose pixels are no longer in main memory. After the context is lost,
    // Recreate is the one source for them, and it returns a texture whose pixels are dropped as
    // well.
    const auto makeDropped = [] {
        const auto texture = OneColour({1, 0, 0, 1});
        texture->DropPixels();
        return texture;
    };
    const auto material = CopyMaterial("Materials/FxAlpha");
    const auto other = CopyMaterial("Materials/FxAlpha");
    const auto dropped = makeDropped();
    dropped->Recreate = makeDropped;
    const auto hidden = makeDropped();
    hidden->Recreate = makeDropped;
    // This texture gets into graphics memory without being drawn. After the loss, the renderer has
    // to bring it back all the same.
    Gl->Prepare(hidden);
    material->SetMainTexture(dropped);
    // Unlike `dropped`, this texture still has its pixels in main memory and no Recreate, so it
    // must be restored from them.
    other->SetMainTexture(OneColour({0, 1, 0, 1}));
    AddSquare(material);
    // The strip covers x from 0.5 to 1, the pixels 24 to 31, in front of the red square. Pixel 28
    // therefore shows the second texture and pixel 3 the first.
    AddSquare(other, {}, {Mat4::Placement({0.75f, 0, 0}, Quat(), {0.25f, 1, 1})});
    Square->Recreate = MakeSquare;
    Square->DropData();
    ExpectNear(DrawAndReadPixel(3, 3), {1, 0, 0});
    // Takes the renderer away before its context is deleted, then makes a new context and a new
    // renderer. Gl has to be set again, as it still points to the old one.
    Drawing::Set(std::make_unique<Drawing>());
    delete std::exchange(Context, nullptr);
    Context = std::make_unique<GlContext>().release();
    auto drawing = std::make_unique<GlDrawing>();
    Gl = drawing.get();
    Drawing::Replace(std::move(drawing));
    ExpectNear(DrawAndReadPixel(3, 3), {1, 0, 0});
    ExpectNear(Gl->ReadPixel(28, 3), {0, 1, 0});
    EXPECT_TRUE(hidden->Level(0, 0).empty());  // it is in graphics memory again, and only there
    other->SetMainTexture(hidden);
    ExpectNear(DrawAndReadPixel(28, 3), {1, 0, 0});
}

// Phones have little memory, so a city may not be in main memory and in graphics memory at the same time.
TEST_F(GlDrawingTest, FreesTheMainMemoryOfDroppedAndDestroyedAssets) {
    const auto makeField = [] {
        return Demo::MakeSurface("field", 200, 200, [](float u, float v) { return Vec3{u, v, 0}; });
    };
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(OneColour(Colour::White()));
    AddSquare(material);
    // Adds the mesh to those that are already recorded, so the meshes of earlier calls are drawn
    // again in each of these frames.
    const auto draw = [&](const Asset<Mesh>& mesh) {
        Eye->AfterBlended[0]->Draw(mesh, 0, material, 0, Mat4());
        Frame::Run(0.1);
    };
    draw(makeField());  // the renderer keeps some buffers, which should not count below
    // This is a reference to the running count, so `held` changes by itself, while `before` keeps
    // the value of this moment.
    const auto& held = Testing::HeapUse::BytesInUse;
    const std::int64_t before = held;
    const std::int64_t little = 0x100000;
    const auto drawn = Make<Texture2D>(1024, 1024);
    const auto unused = Make<Texture2D>(1024, 1024);
    const auto field = makeField();
    const auto unusedField = makeField();
    // The two textures alone have 1024 * 1024 * 4 bytes each, 8 MiB together, and the meshes come
    // on top. This shows that the count works before the test expects it to fall.
    EXPECT_GT(held - before, 8 * little);
    drawn->Upload();
    drawn->DropPixels();
    field->DropData();
    material->SetMainTexture(drawn);
    draw(field);
    // This texture is dropped after it was drawn, and `drawn` before. The two unused assets are
    // never drawn. Memory must be freed in all of these cases.
    const auto droppedLater = Make<Texture2D>(1024, 1024);
    material->SetMainTexture(droppedLater);
    draw(field);
    droppedLater->DropPixels();
    draw(field);
    Destroy(unused);
    Destroy(unusedField);
    // The limit is 1 MiB, a quarter of one of the textures, so not even one of them may be left.
    EXPECT_LT(held - before, little);
}

TEST_F(GlDrawingTest, ShowsChangesOfTextures) {
    const auto material = CopyMaterial("Materials/FxAlpha");
    const auto texture = Make<Texture2D>(1, 1);
    material->SetMainTexture(texture);
    AddSquare(material);
    texture->Pixels()[0] = {255, 0, 0, 255};
    texture->Upload();
    texture->DropPixels();
    ExpectNear(DrawAndReadPixel(3, 3), {1, 0, 0});
    material->SetMainTexture(OneColour(Colour::White()));
    Drawing::SetResting(true);
    Frame::Run(0.1);
    Drawing::SetResting(false);
    ExpectNear(Gl->ReadPixel(3, 3), {1, 0, 0});  // nothing was drawn while the renderer was suspended
    material->SetMainTexture(texture);
    ExpectNear(DrawAndReadPixel(3, 3), {1, 0, 0});
    // The texture had one texel until now, so its storage in graphics memory no longer fits and
    // must be made anew.
    texture->Resize({.Width = 2, .Height = 2});
    texture->Filter = FilterMode::Point;
    // Pixels are stored by rows from the bottom, so index 3 is the upper right texel of the 2 x 2,
    // the one at pixel (30, 30).
    texture->Pixels()[3] = {0, 255, 0, 255};
    texture->Upload();
    ExpectNear(DrawAndReadPixel(30, 30), {0, 1, 0});
    for (Colour32& pixel : texture->Pixels()) pixel = {0, 0, 255, 255};
    // All pixels are blue in main memory, but just one row, the lowest, is copied to the graphics
    // chip. The upper half of the screen must still show the old green.
    texture->UploadRows(0, 1);
    ExpectNear(DrawAndReadPixel(30, 3), {0, 0, 1});
    ExpectNear(Gl->ReadPixel(30, 30), {0, 1, 0});

    // An ASTC block of a single colour ends with its red, green, blue and alpha, which have 16 bits each.
    if (!Device::HasAstc) return;
    constexpr std::array<std::uint8_t, 16> block = {0xFC, 0xFD, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF,
                                                    0,    0,    0,    0x80, 0xFF, 0xFF, 0xFF, 0xFF};
    for (const TextureFormat format :
         {TextureFormat::Astc4x4, TextureFormat::Astc5x5, TextureFormat::Astc6x6, TextureFormat::Astc8x8,
          TextureFormat::Astc10x10, TextureFormat::Astc12x12}) {
        SCOPED_TRACE(static_cast<int>(format));
        // 60 is a multiple of 4, 5, 6, 10 and 12. With blocks of 8 texels, 7.5 would be needed in
        // each direction, so the size must be rounded up to 8 blocks.
        const auto packed = Make<Texture2D>(Texture::Shape{.Width = 60, .Height = 60, .Format = format});
        ByteBuffer blocks(packed->GetShape().BytesOfLevel(0));
        for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i] = block[i % block.size()];
        packed->SetBytes(blocks);
        packed->UploadAsIs();
        material->SetMainTexture(packed);
        ExpectNear(DrawAndReadPixel(3, 3), {0, 0.5f, 1});
    }
}

TEST_F(GlDrawingTest, KeepsTexturesWithOneMipLevelSharpAtAnyQuality) {
    Device::MaxAnisotropy = 16;
    Quality::Filtering = Quality::Anisotropy::Forced;
    Quality::MinAnisotropy = 16;
    const auto stripes = Make<Texture2D>(screenSize, screenSize);
    // The width is even, so an even index means an even x: each second column is white. Pixel 16
    // lies on a white one, and mixing in a neighbour would make it darker.
    for (std::size_t i = 0; i < screenSize * screenSize; i += 2) stripes->Pixels()[i] = {255, 255, 255, 255};
    stripes->Upload();
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(stripes);
    AddSquare(material);
    ExpectNear(DrawAndReadPixel(16, 16), Colour::White());
    // Sets the filtering back, because it is shared by all tests.
    Quality::Filtering = Quality::Anisotropy::PerTexture;
    Quality::MinAnisotropy = 1;
}

TEST_F(GlDrawingTest, AppliesSunlightShadowsAndFog) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    sun->Tint = {0.5f, 0.5f, 0.5f};
    Sun::OfScene = sun;
    SceneEnvironment::Ambient = {0.25f, 0, 0};
    const auto material = CopyMaterial("Materials/Standard");
    const auto wall = SceneObject::Create("wall", root)->Add<MeshRenderer>(Square, material);
    // The sun shines straight at the wall and adds 0.5 to each colour, and the ambient light adds
    // 0.25 to red, so red is 0.75.
    ExpectNear(DrawAndReadPixel(16, 16), {0.75f, 0.5f, 0.5f});

    // A smaller square between the sun and the wall. The camera sees only its shadow.
    const auto caster = SceneObject::Create("caster", root)->Add<MeshRenderer>(Square, material);
    caster->Object()->SetLocalPosition({0, 0, -2});
    caster->Object()->SetLocalScale({0.3f, 0.3f, 0.3f});
    // The camera leaves out layer 3, but the shadow map does not. Many of the tests below use the
    // same trick to show a shadow without the object that casts it.
    caster->Object()->Layer = 3;
    Eye->LayerMask = ~(1u << 3);
    sun->Shadows = ShadowKind::Hard;
    SceneEnvironment::Sky = CopyMaterial("Materials/Standard");  // the renderer draws a new sky first
    // In the shadow, only the ambient light is left. The small square covers x and y from -0.3 to
    // 0.3, so pixel 16 is in its shadow, and pixel 3, at -0.78, is not.
    ExpectNear(DrawAndReadPixel(16, 16), {0.25f, 0, 0});
    ExpectNear(Gl->ReadPixel(3, 3), {0.75f, 0.5f, 0.5f});
    SceneEnvironment::Sky = {};
    wall->ReceivesShadow = false;
    ExpectNear(DrawAndReadPixel(16, 16), {0.75f, 0.5f, 0.5f});

    SceneEnvironment::HasFog = true;
    SceneEnvironment::FogColour = {0, 0, 1};
    SceneEnvironment::FogStart = 0;
    SceneEnvironment::FogEnd = 10;
    // The wall is 5 units from the camera, half way between the start and the end of the fog. So
    // half of the lit colour is mixed with half of the blue: 0.75 / 2 = 0.375 for red, and 0.5 / 2
    // + 0.5 = 0.75 for blue.
    ExpectNear(DrawAndReadPixel(16, 16), {0.375f, 0.25f, 0.75f});
    const auto smoke = CopyMaterial("Materials/FxAlpha");
    smoke->SetMainTexture(OneColour(Colour::White()));
    wall->Materials = {smoke};
    SCOPED_TRACE("smoke in the fog");
    // The smoke is white without any lighting, and half of it turns into the colour of the fog:
    // {0.5, 0.5, 1}.
    ExpectNear(DrawAndReadPixel(16, 16), {0.5f, 0.5f, 1});
    SceneEnvironment::HasFog = false;
    SceneEnvironment::Ambient = Colour::Black();
    Destroy(root);
}

// Records what the functions that all materials share return at some pixels of a bulge, which the camera sees
// from the front.
TEST_F(GlDrawingTest, LightsSurfacesAsRecorded) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    sun->Tint = {0.5f, 0.75f, 1};
    sun->Intensity = 0.8f;
    sun->ShadowStrength = 0.75f;
    sun->Object()->SetLocalRotation(Quat::AngleAxis(30, Vec3::Up()) * Quat::AngleAxis(20, Vec3::Right()));
    Sun::OfScene = sun;
    SceneEnvironment::Ambient = {0.4f, 0.3f, 0.2f};
    SceneEnvironment::Sky = Make<Material>(
        Make<Shader>("sky", "pixel\nvec4 Pixel() { return vec4(Uv0.y, 1.0 - Uv0.y, 1.0, 1.0); }"));
    SceneEnvironment::HasFog = true;
    SceneEnvironment::FogStart = 1;
    SceneEnvironment::FogEnd = 10;
    Eye->IsOrthographic = false;
    Eye->Object()->SetLocalPosition({0, 0, -2});
    const auto bulge = Demo::MakeSurface("bulge", 16, 16, [](float u, float v) {
        const float x = 2 * u - 1;
        const float y = 2 * v - 1;
        return Vec3{x, y, x * x + y * y};
    });
    const auto shown = SceneObject::Create("bulge", root)->Add<MeshRenderer>(bulge, nullptr);
    const auto roof =
        SceneObject::Create("roof", root)->Add<MeshRenderer>(Square, CopyMaterial("Materials/Standard"));
    roof->Object()->Layer = 3;  // the camera only sees its shadow
    // Puts the roof 8 units from the bulge towards the sun and turns it to face the light. It is
    // large enough to shade the whole bulge as soon as shadows are turned on.
    roof->Object()->SetLocalPosition(sun->Object()->Forward() * -8);
    roof->Object()->SetLocalRotation(sun->Object()->Rotation());
    roof->Object()->SetLocalScale({8, 8, 1});
    Eye->LayerMask = ~(1u << 3);

    std::string text;
    // Shows the bulge with a shader that returns the value of one function as a colour, and
    // appends a line with the colours at four pixels to the text.
    const auto add = [&](const std::string& place, const std::string& function) {
        shown->Materials = {Make<Material>(
            Make<Shader>(function, "pixel\nvec4 Pixel() { return vec4(" + function + ", 1.0); }"))};
        Frame::Run(0.1);
        text += fmt::format("{}, {}:", function, place);
        for (const auto& [x, y] : {std::pair{10, 10}, {14, 17}, {22, 11}, {14, 22}}) {
            const Colour colour = Gl->ReadPixel(x, y);
            text += fmt::format("  {:.2f} {:.2f} {:.2f}", colour.R, colour.G, colour.B);
        }
        text += '\n';
    };
    // Pixels hold values from 0 to 1, so normals, which range from -1 to 1, are halved and
    // shifted. The highlights are multiplied, so that small differences are still visible in two
    // decimals.
    for (const char* function : {"0.5 + 0.5 * UnitNormal()", "SceneLight()", "5.0 * Highlight(0.2)",
                                 "3.0 * Highlight(1.0)", "vec3(FogAmount())"})
        add("in the sun", function);
    sun->Shadows = ShadowKind::Hard;
    for (const char* function : {"vec3(Shadow())", "SceneLight()", "BakedShadow()"})
        add("in the shadow", function);
    // Normals do not simply follow a scale that differs by axis or is negative: they must be
    // turned and flipped so that they stay perpendicular to the surface and point outwards.
    shown->Object()->SetLocalScale({-2, 1, 1});
    add("stretched and mirrored", "0.5 + 0.5 * UnitNormal()");
    // All lines are compared at once with the recorded text. The tolerance of 0.025 leaves room
    // for the two decimals and for small differences between graphics drivers.
    EXPECT_TRUE(Testing::IsAsRecorded("gles/Light.txt", text, 0.025));
    SceneEnvironment::HasFog = false;
    SceneEnvironment::Ambient = Colour::Black();
    SceneEnvironment::Sky = {};
    Destroy(root);
}

// The camera moves by whole pixels, so the image must stay the same, only moved. Otherwise, the edges of
// shadows would flicker during a drive.
TEST_F(GlDrawingTest, KeepsTheEdgesOfShadowsInPlaceWhileTheCameraMoves) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    Sun::OfScene = sun;
    Quality::ShadowResolution = Quality::Resolution::Low;
    const auto material = CopyMaterial("Materials/Standard");
    SceneObject::Create("wall", root)->Add<MeshRenderer>(Square, material)->CastsShadow = false;
    // Covers the upper right quarter of the view.
    const auto caster = SceneObject::Create("caster", root)->Add<MeshRenderer>(Square, material)->Object();
    caster->SetLocalPosition({1, 1, -2});
    caster->Layer = 3;
    Eye->LayerMask = ~(1u << 3);
    Eye->OrthographicHalfHeight = 0.25f;  // a pixel of the shadow map covers about 3 x 3 pixels of the image
    // The view is 2 * 0.25 = 0.5 units high and has 32 pixels.
    constexpr float pixel = 0.5f / screenSize;
    const auto lightAt = [](const Bitmap& image, int x, int y) {
        return image.Pixels[static_cast<std::size_t>(y * screenSize + x)].R;
    };
    int widths[2];  // of the edge, in pixels
    for (const ShadowKind kind : {ShadowKind::Hard, ShadowKind::Soft}) {
        sun->Shadows = kind;
        Eye->Object()->SetLocalPosition({0, 0, -5});
        Frame::Run(0.1);
        const Bitmap before = Gl->Screenshot();
        // The comparison is the index: 0 for hard shadows and 1 for soft ones. Below, the pixels
        // of row 28 that are neither black nor white are counted, since these form the edge.
        int& width = widths[kind == ShadowKind::Soft] = 0;
        for (int x = 0; x < screenSize; ++x)
            width += lightAt(before, x, 28) > 5 && lightAt(before, x, 28) < 250;
        // Moves by 1 to 5 pixels, which is both less and more than the roughly 3 pixels that a
        // pixel of the shadow map covers. An edge that snaps to the map would jump at some of
        // these steps.
        for (int moved = 1; moved < 6; ++moved) {
            SCOPED_TRACE(moved);
            const float distance = static_cast<float>(moved) * pixel;
            Eye->Object()->SetLocalPosition({distance, distance, -5});
            Frame::Run(0.1);
            const Bitmap now = Gl->Screenshot();
            int largest = 0;
            // When the camera moves right and up by some pixels, the image moves left and down:
            // what was at (x, y) is now at (x - moved, y - moved). The loops start at `moved`
            // because pixels further left or lower have left the image.
            for (int y = moved; y < screenSize; ++y)
                for (int x = moved; x < screenSize; ++x)
                    largest = std::max(largest,
                                       std::abs(lightAt(before, x, y) - lightAt(now, x - moved, y - moved)));
            EXPECT_LT(largest, 10);
        }
    }
    EXPECT_GT(widths[1], 2 * widths[0]) << "soft edges are not wider than hard ones";
    Quality::ShadowResolution = Quality::Resolution::Medium;
    Destroy(root);
}

// Solid meshes share a material in shadow maps. All others need their own.
TEST_F(GlDrawingTest, CastsShadowsOnlyWhereTheMaterialIsVisible) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    sun->Shadows = ShadowKind::Hard;
    Sun::OfScene = sun;
    const auto solid = CopyMaterial("Materials/Standard");
    SceneObject::Create("wall", root)->Add<MeshRenderer>(Square, solid);
    // The square is between two solid parts of the same mesh, like the window of a car. These are points,
    // which cast no shadow.
    const auto mesh = Make<Mesh>(*Square);
    for (const std::size_t part : {0, 2}) mesh->SetTriangles(std::vector{0u, 0u, 0u}, part);
    mesh->SetTriangles(Square->Triangles(), 1);
    const auto caster = SceneObject::Create("caster", root)->Add<MeshRenderer>(mesh, nullptr);
    caster->Object()->SetLocalPosition({0, 0, -2});
    caster->Object()->Layer = 3;
    Eye->LayerMask = ~(1u << 3);
    const auto make = [](const char* shader) { return Make<Material>(Make<Shader>("caster", shader)); };
    // Each shader shows another reason why the shared shadow material would be wrong: moved
    // vertices, no written depth, discarded pixels, and glass. Just the first one behaves like a
    // solid mesh.
    const std::pair<Asset<Material>, bool> cases[] = {
        {make("pixel\nvec4 Pixel() { return Tint; }"), true},
        {make("vertex\nvoid Vertex() { World.x += 9.0; }\npixel\nvec4 Pixel() { return Tint; }"), false},
        {make("fixed _ZW 0\npixel\nvec4 Pixel() { return Tint; }"), false},
        {make("order 2000\npixel\nvec4 Pixel() { discard; return Tint; }"), false},
        {CopyMaterial("Materials/Glass"), false}};
    for (const auto& [material, hasShadow] : cases) {
        // The visible part lies between two solid ones, so a renderer that joins the parts or
        // judges the mesh by its first material would draw a shadow for all cases.
        caster->Materials = {solid, material, solid};
        ExpectNear(DrawAndReadPixel(16, 16), hasShadow ? Colour::Black() : Colour::White());
    }
    Destroy(root);
}

// The sun shines along the camera's direction onto a wall that fills the view. A small square, which the
// camera does not see, casts its shadow into the upper right corner.
TEST_F(GlDrawingTest, DrawsShadowsInTheCornersOfTheViewUntilTheyFadeAway) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    sun->Shadows = ShadowKind::Hard;
    Sun::OfScene = sun;
    const auto material = CopyMaterial("Materials/Standard");
    const auto wall = SceneObject::Create("wall", root)->Add<MeshRenderer>(Square, material)->Object();
    const auto caster = SceneObject::Create("caster", root)->Add<MeshRenderer>(Square, material)->Object();
    caster->Layer = 3;
    Eye->LayerMask = ~(1u << 3);
    Eye->IsOrthographic = false;
    Eye->Object()->SetLocalPosition({});
    // Tests wide and tall screens, one and four cascades, and four depths. The light rises by 0.1
    // per unit from a depth of 40 on: 0 at 39, 0.5 at 45 and 0.9 at 49. The corner is further from
    // the camera than the centre, so the fading must follow the depth and not the distance.
    for (const auto& [width, height] : {PixelSize{32, 18}, PixelSize{18, 32}})
        for (const int cascades : {1, 4})
            for (const auto& [depth, light] : {std::pair{3.0f, 0.0f}, {39, 0}, {45, 0.5f}, {49, 0.9f}}) {
                SCOPED_TRACE(testing::Message() << width << " x " << height << " pixels, " << cascades
                                                << " cascades, depth " << depth);
                Screen::SetDisplay({width, height});
                Quality::ShadowCascades = cascades;
                // Computes the upper right corner of the view at this depth: the height follows
                // from the field of view, and the width from the shape of the screen.
                const float top = depth * std::tan(Radians(Eye->FieldOfView / 2));
                const float right = top * static_cast<float>(width) / static_cast<float>(height);
                wall->SetLocalPosition({0, 0, depth});
                wall->SetLocalScale({2 * right, 2 * top, 1});
                // The caster is centred on the corner, one unit in front of the wall. The sun
                // shines straight ahead, so the shadow falls on the same x and y, and the last
                // pixel of the image is inside it.
                caster->SetLocalPosition({right, top, depth - 1});
                caster->SetLocalScale({right / 8, top / 8, 1});
                ExpectNear(DrawAndReadPixel(width - 1, height - 1), {light, light, light});
                ExpectNear(Gl->ReadPixel(width / 2, height / 2), Colour::White());
            }
    Quality::ShadowCascades = 1;
    Destroy(root);
}

TEST_F(GlDrawingTest, NeedsNoMoreMemoryForSeveralShadowMapsThanForOne) {
    const auto root = SceneObject::Create("root");
    Sun::OfScene = SceneObject::Create("sun", root)->Add<Sun>();
    Sun::OfScene->Shadows = ShadowKind::Hard;
    SceneObject::Create("wall", root)->Add<MeshRenderer>(Square, CopyMaterial("Materials/Standard"));
    Quality::ShadowResolution = Quality::Resolution::High;
    for (const int cascades : {1, 4}) {
        Quality::ShadowCascades = cascades;
        Frame::Run(0.1);
        // Four cascades must share the 4096 x 4096 texels of one shadow map. If the second frame
        // creates no texture, TextureBytes keeps the value of the first one, which is right as
        // well.
        EXPECT_EQ(TextureBytes, 4 * 4096 * 4096);
    }
    Quality::ShadowResolution = Quality::Resolution::Medium;
    Quality::ShadowCascades = 1;
    Destroy(root);
}

// The camera looks down at the ground, and the sun is behind the camera.
TEST_F(GlDrawingTest, DrawsTheShadowsOfObjectsFarBehindTheCamera) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    sun->Shadows = ShadowKind::Hard;
    Sun::OfScene = sun;
    const auto material = CopyMaterial("Materials/Standard");
    const auto ground = SceneObject::Create("ground", root)->Add<MeshRenderer>(Square, material);
    // The ground casts no shadow, so it takes no draw call in the shadow map, and the count below
    // depends on the wall alone.
    ground->CastsShadow = false;
    ground->Object()->SetLocalRotation(Quat::AngleAxis(90, Vec3::Right()));
    ground->Object()->SetLocalScale({1000, 1000, 1});
    const auto wall = SceneObject::Create("wall", root)->Add<MeshRenderer>(Square, material)->Object();
    Eye->IsOrthographic = false;
    Eye->Object()->SetLocalPosition({0, 2, 0});
    Eye->Object()->SetLocalRotation(Quat::AngleAxis(30, Vec3::Right()));
    struct Case {
        const char* Name;
        float Elevation;    // of the sun, in degrees
        float Bottom, Top;  // of the wall, in metres above the ground
        float Distance;     // of the wall, in metres behind the camera
        bool IsShadowInView;
    };
    // The middle of the image shows the ground 2 / tan(30°) = 3.5 m ahead. The first tower's
    // shadow is 40 / tan(30°) = 69 m long and ends 9 m ahead of the camera. From 80 m, it ends 11
    // m behind it. The bridge's shadow lies between 1.7 and 6.9 m ahead. At 5 degrees, the tower's
    // shadow is 457 m long, but the car's only 17 m.
    const Case cases[] = {{"tower", 30, 0, 40, 60, true},
                          {"tower whose shadow ends behind the camera", 30, 0, 40, 80, false},
                          {"bridge high above the ground", 30, 199, 202, 343, true},
                          {"tower at sunset", 5, 0, 40, 400, true},
                          {"car at sunset", 5, 0, 1.5f, 60, false}};
    for (const Case& one : cases) {
        SCOPED_TRACE(one.Name);
        sun->Object()->SetLocalRotation(Quat::AngleAxis(one.Elevation, Vec3::Right()));
        wall->SetLocalPosition({0, (one.Bottom + one.Top) / 2, -one.Distance});
        wall->SetLocalScale({10, (one.Top - one.Bottom) / 2, 1});
        DrawCalls = 0;
        // The light on flat ground is the sine of the sun's elevation: 0.5 at 30 degrees.
        const float light = one.IsShadowInView ? 0 : std::sin(Radians(one.Elevation));
        ExpectNear(DrawAndReadPixel(16, 16), {light, light, light});
        // One call draws the ground. The second one draws the wall into the shadow map, as the
        // wall itself is behind the camera.
        EXPECT_EQ(DrawCalls, one.IsShadowInView ? 2 : 1);  // the wall is only drawn if it is needed
    }
    Destroy(root);
}

// Signs and lit windows lie 5 cm in front of their walls, and a city may be 65 km away from the origin of its
// map. The wall must not cover the sign, and the sign must not cast a shadow on itself.
TEST_F(GlDrawingTest, DrawsSignsInFrontOfTheirWallsFarFromTheOrigin) {
    const auto root = SceneObject::Create("root");
    const auto sun = SceneObject::Create("sun", root)->Add<Sun>();
    sun->Shadows = ShadowKind::Hard;
    Sun::OfScene = sun;
    Quality::ShadowResolution = Quality::Resolution::Low;
    Quality::ShadowDistance = 100;
    Eye->IsOrthographic = false;
    const auto addSurface = [&](const Colour& colour) {
        const auto material = CopyMaterial("Materials/Standard");
        material->SetMainColour(colour);
        const auto surface = SceneObject::Create("surface", root);
        surface->Add<MeshRenderer>(Square, material);
        surface->SetLocalScale({200, 200, 1});  // fills the view
        return surface;
    };
    // Drawing an image of the user interface turns the depth test off until the next frame.
    SceneObject::Create("screen", root)->Add<Canvas>()->NewChild("dot")->Object()->Add<Image>()->Box()->Size =
        {};
    const auto sign = addSurface({0, 1, 0});
    const auto wall = addSurface({1, 0, 0});
    // The views alternate between no shadows and hard ones, and the distance runs through 1, 2, 4
    // to 64 km, since % binds more strongly than <<. 56 views have each combination four times, in
    // different directions.
    for (int i = 0; i < 56; ++i) {
        sun->Shadows = i % 2 ? ShadowKind::Hard : ShadowKind::None;
        const int kilometres = 1 << i % 7;
        SCOPED_TRACE(testing::Message() << "view " << i << ", " << kilometres << " km from the origin");
        const float degrees = 137.5f * static_cast<float>(i);
        const Quat view = Quat::AngleAxis(3 * degrees, Vec3::Up());
        // The surfaces are turned by 40 degrees away from the view, so their depth changes across
        // the image, which makes errors more likely than a wall seen from the front.
        const Quat facing = Quat::AngleAxis(3 * degrees + 40, Vec3::Up());
        const Vec3 position =
            Quat::AngleAxis(degrees, Vec3::Up()) * Vec3{0, 0, 1000 * static_cast<float>(kilometres)};
        Eye->Object()->SetLocalPosition(position);
        Eye->Object()->SetLocalRotation(view);
        sun->Object()->SetLocalRotation(facing * Quat::AngleAxis(30, Vec3::Right()));
        wall->SetLocalPosition(position + view * Vec3{0, 0, 60});
        wall->SetLocalRotation(facing);
        // At 64 km, neighbouring floats are 1 / 256 m apart, about 4 mm. The 5 cm survive this
        // rounding, but they are just about 13 steps.
        sign->SetLocalPosition(wall->Position() - facing * Vec3{0, 0, 0.05f});
        sign->SetLocalRotation(facing);
        Frame::Run(0.1);
        const std::vector<Colour32> pixels = Gl->Screenshot().Pixels;
        // The sun meets the sign at 30 degrees, so green is about 0.87 * 255 = 221. A pixel at 200
        // or below is either the red wall or a shadow that the sign casts on itself.
        EXPECT_EQ(std::ranges::count_if(pixels, [](const Colour32& pixel) { return pixel.G > 200; }),
                  screenSize * screenSize);
    }
    Quality::ShadowResolution = Quality::Resolution::Medium;
    Quality::ShadowDistance = 50;
    Destroy(root);
}

TEST_F(GlDrawingTest, ReflectsTheSkyOnGlossySurfaces) {
    SceneEnvironment::Sky =
        Make<Material>(Make<Shader>("green", "pixel\nvec4 Pixel() { return vec4(0, 1, 0, 1); }"));
    SceneEnvironment::Ambient = Colour::White();
    const auto material = CopyMaterial("Materials/Standard");
    material->SetMainColour(Colour::Black());
    material->Set("_Glossiness", 1);
    // Seen at a flat angle, a surface reflects much more. Tilted by 80 degrees, it would be too
    // low for the view, so it is 8 times as high: 8 * cos(80°) = 1.4, which is more than the
    // needed 1.
    const auto flat = Mat4::Placement({}, Quat::AngleAxis(80, Vec3::Right()), {1, 8, 1});
    AddSquare(material, {}, {flat});
    const Colour seen = DrawAndReadPixel(16, 16);
    EXPECT_GT(seen.G, 0.4f);
    // The surface is black, so the white ambient light must not show, and the sky has no red. What
    // is seen can only be the reflection.
    EXPECT_EQ(seen.R, 0);
    SceneEnvironment::Sky = {};
    SceneEnvironment::Ambient = Colour::Black();
}

TEST_F(GlDrawingTest, ComputesTheRightColoursInEachPassOfBloom) {
    const auto material = CopyMaterial("Materials/Bloom");
    const auto source = Make<RenderTexture>(screenSize, screenSize);
    // Some passes return up to 2.5, which a target with bytes would limit to 1.
    const auto target = Make<RenderTexture>(screenSize, screenSize, TextureFormat::HalfRgba);
    Eye->Target = source;
    Eye->ClearColour = {0.5f, 0.25f, 1};
    Frame::Run(0.1);
    material->Set("_Exposure", 2);
    material->Set("_High", 0.75f);
    material->Set("_HighMul", 0.5f);
    material->Set("_VeryHigh", 0.5f);
    material->Set("_VeryHighMul", 1);
    // All levels are the same image of a single colour, so blurring changes nothing, and a pass
    // that adds levels just multiplies the colour.
    for (const char* level : {"_B2", "_B3", "_B4", "_B5", "_B6", "_B7", "_B8"}) material->Set(level, source);
    const Colour results[] = {{0.5f, 0.25f, 1}, {0.5f, 0.25f, 1},      {0.5f, 0.25f, 1}, {0.5f, 0.25f, 1},
                              {0.5f, 0, 0.75f}, {1.25f, 0.625f, 2.5f}, {1, 0.5f, 2},     {0.5f, 0.25f, 1}};
    for (int pass = 0; pass < 8; ++pass) {
        Gl->Copy(source, target, material, pass);
        // Copy leaves its target bound, and ReadPixel reads from there. This makes sure that the
        // colours below do not come from the screen.
        EXPECT_EQ(Gl->CurrentTarget().Format, TextureFormat::HalfRgba);
        SCOPED_TRACE(pass);
        ExpectNear(Gl->ReadPixel(9, 9), results[pass]);
    }
}

TEST_F(GlDrawingTest, KeepsThePicturesOfAllCameras) {
    // With two samples, the renderer has to copy each camera's picture out of a multisampled
    // framebuffer. If it then clears that framebuffer for the next camera, glClear above also
    // destroys the copy, and the first picture would not be green.
    Device::MaxSamples = Quality::Samples = 2;
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(OneColour({0, 1, 0}));
    AddSquare(material);
    const auto mirror = SceneObject::Create("mirror")->Add<Camera>();
    mirror->Object()->SetLocalPosition(Eye->Object()->Position());
    mirror->AfterBlended = Eye->AfterBlended;
    const std::array cameras{Eye, mirror};
    for (const auto& camera : cameras) camera->Target = Make<RenderTexture>(screenSize, screenSize);
    Frame::Run(0.1);
    for (const auto& camera : cameras) {
        // The null target stands for the screen, so each camera's texture is shown and read there.
        Gl->Copy(camera->Target, nullptr, nullptr, 0);
        ExpectNear(Gl->ReadPixel(16, 16), {0, 1, 0});
    }
    Destroy(mirror->Object());
    Device::MaxSamples = Quality::Samples = 0;
}

// Otherwise, the glow of distant windows would flicker while the player drives past them.
TEST_F(GlDrawingTest, KeepsTheGlowOfAThinLightWhileItMoves) {
    const auto bloom = CopyMaterial("Materials/Bloom");
    bloom->Set("_High", 2);
    bloom->Set("_VeryHigh", 0.5f);
    bloom->Set("_VeryHighMul", 2);
    const auto light = CopyMaterial("Materials/FxAlpha");
    light->SetMainTexture(OneColour(Colour::White()));
    constexpr int brightSize = 128;
    const auto small = Make<RenderTexture>(2 * brightSize, 2 * brightSize, TextureFormat::HalfRgba);
    const auto bright = Make<RenderTexture>(brightSize, brightSize, TextureFormat::HalfRgba);
    for (const auto& [width, height] : {PixelSize{640, 320}, {1440, 3200}, {3200, 1440}}) {
        Eye->Target = Make<RenderTexture>(width, height, TextureFormat::HalfRgba);
        // The height of the view is 2 units, so this is the size of a pixel in units. Widths
        // follow the shape of the image, so it holds in both directions.
        const float pixel = 2 / static_cast<float>(height);
        constexpr int length = 10;  // the light is a line of this many pixels
        for (int moved = 0; moved < 15; moved += 3) {
            SCOPED_TRACE(testing::Message() << width << " x " << height << " pixels, moved by " << moved);
            Eye->AfterBlended.clear();
            // The number of pixels is even, so the centre of the view lies between two pixels. The
            // half pixel moves the line onto the centre of a column, which it then covers exactly.
            const float x = (static_cast<float>(moved) + 0.5f) * pixel;
            AddSquare(light, {}, {Mat4::Placement({x, x, 0}, {}, {pixel / 2, length * pixel / 2, 1})});
            Frame::Run(0.1);
            // First reduces the picture to 256 x 256, then takes the bright parts into 128 x 128.
            // On large screens, a line of one pixel is lost here if the reduction skips pixels of
            // the source.
            Gl->Copy(Eye->Target, small, bloom, 0);
            Gl->Copy(small, bright, bloom, 4);
            std::vector<Vec4> glow(brightSize * brightSize);
            glReadPixels(0, 0, brightSize, brightSize, GL_RGBA, GL_FLOAT, glow.data());
            float sum = 0;
            for (const Vec4& colour : glow) sum += colour.X;
            // Turns the sum of the small image back into pixels of the large one. At 640 x 320,
            // one pixel of the glow stands for 204800 / 16384 = 12.5 pixels. A white line of 10
            // pixels must give 10 wherever it is.
            const float glowingPixels = sum * static_cast<float>(width * height) / (brightSize * brightSize);
            EXPECT_NEAR(glowingPixels, length, 0.5f);
        }
    }
}

TEST_F(GlDrawingTest, ShowsTheImageWithoutAPostEffectThatThrows) {
    struct Broken : PostEffect {
        void Apply(const Asset<RenderTexture>&, const Asset<RenderTexture>&) override {
            throw InvalidOperationException("broken");
        }
    };
    // The colour depends on the position, so an image that is turned, shifted or scaled while the
    // effect is left out would be noticed.
    AddSquare(
        Make<Material>(Make<Shader>("gradient", "pixel\nvec4 Pixel() { return vec4(Uv0.xy, 1.0, 1.0); }")));
    Eye->Object()->Add<Broken>();
    Frame::Run(0.1);
    for (const int x : {2, 12, 29})
        for (const int y : {3, 16, 30}) {
            const auto relative = [](int pixel) { return (static_cast<float>(pixel) + 0.5f) / screenSize; };
            ExpectNear(Gl->ReadPixel(x, y), {relative(x), relative(y), 1});
        }
    EXPECT_EQ(Errors.Take(), std::vector<std::string>{"Broken.Apply: broken"});
}

// A phone may take away the graphics context while another app is in front.
TEST_F(GlDrawingTest, ContinuesInANewContext) {
    const auto material = CopyMaterial("Materials/FxAlpha");
    material->SetMainTexture(OneColour({0, 1, 0, 1}));
    AddSquare(material);
    ExpectNear(DrawAndReadPixel(3, 3), {0, 1, 0});
    // The old context goes before the old renderer, unlike in the test that restores textures and
    // meshes. The renderer is thus destroyed when the new context already exists.
    delete std::exchange(Context, nullptr);
    Context = std::make_unique<GlContext>().release();
    Drawing::Set(std::make_unique<Drawing>());
    glGetError();  // the old renderer has freed objects that do not exist in the new context
    auto drawing = std::make_unique<GlDrawing>();
    Gl = drawing.get();
    Drawing::Set(std::move(drawing));
    ExpectNear(DrawAndReadPixel(3, 3), {0, 1, 0});
}

// On an iPhone, the window has a framebuffer and a renderbuffer of its own, which are bound when the renderer
// is created. The phone shows the renderbuffer that is bound at the end of a frame.
TEST_F(GlDrawingTest, ShowsTheImageInTheBuffersOfAnIPhone) {
    // The renderer must be created after the buffers were bound, so the one of the fixture is
    // removed first.
    Drawing::Set(std::make_unique<Drawing>());
    GLuint framebuffer = 0;
    GLuint renderbuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    glGenRenderbuffers(1, &renderbuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    glBindRenderbuffer(GL_RENDERBUFFER, renderbuffer);
    // The window is twice as wide as the image that the camera draws, so Present has to fill a
    // size that differs from it. The last pixel of the window is checked below.
    glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, 2 * screenSize, screenSize);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, renderbuffer);
    auto drawing = std::make_unique<GlDrawing>();
    Gl = drawing.get();
    Drawing::Set(std::move(drawing));

    Eye->ClearColour = {0, 1, 0, 1};
    Frame::Run(0.1);
    Gl->Present({2 * screenSize, screenSize});
    // The renderer may bind renderbuffers of its own while it draws, but at the end the window's
    // has to be bound again.
    GLint shown = 0;
    glGetIntegerv(GL_RENDERBUFFER_BINDING, &shown);
    EXPECT_EQ(static_cast<GLuint>(shown), renderbuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    Colour32 corner;
    glReadPixels(2 * screenSize - 1, screenSize - 1, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &corner);
    EXPECT_EQ(corner, (Colour32{0, 255, 0, 255}));

    // Removes the renderer before the buffers of the window are deleted, as it was created for
    // them.
    Drawing::Set(std::make_unique<Drawing>());
    glDeleteFramebuffers(1, &framebuffer);
    glDeleteRenderbuffers(1, &renderbuffer);
}

TEST_F(GlDrawingTest, DrawsAndClipsCanvasTrianglesAtExactPixels) {
    const std::vector<CanvasVertex> vertices{{{4, 8}, {255, 0, 0, 255}, {}},
                                             {{4, 16}, {255, 0, 0, 255}, {}},
                                             {{12, 16}, {255, 0, 0, 255}, {}},
                                             {{12, 8}, {255, 0, 0, 255}, {}}};
    const std::vector<std::uint32_t> indices{0, 1, 2, 0, 2, 3};
    // Draws all six indices, clipped to x from 0 to 10 and y from 0 to 32. The square reaches to x
    // = 12, so the clip cuts off its last two columns.
    const std::vector<CanvasDraw> draws{{{}, {}, {0, 0, 10, 32}, 0, 6}};
    Eye->ClearColour = {0, 1, 0, 1};
    Frame::Run(0.1);
    Gl->BeginScreen();  // makes the screen black, because no camera has drawn since then
    Gl->DrawCanvas({vertices, indices, draws});
    ExpectNear(Gl->ReadPixel(4, 8), {1, 0, 0});
    ExpectNear(Gl->ReadPixel(9, 15), {1, 0, 0});
    // Each of these pixels lies just outside one edge: the left one, the lower one, the clip and
    // the upper one. Pixels 4 and 8 belong to the square, but 16 does not, so a shift by a single
    // pixel would be noticed.
    for (const auto& [x, y] : {std::pair{3, 8}, {4, 7}, {10, 8}, {4, 16}})
        ExpectNear(Gl->ReadPixel(x, y), {0, 0, 0});
}

// The camera draws a canvas with a red upper left corner into a texture. A second canvas shows this texture
// in the lower left quarter of the screen.
TEST_F(GlDrawingTest, DrawsCanvasesUprightAndClipsTheirChildren) {
    const auto inTexture = SceneObject::Create("in texture")->Add<Canvas>();
    const auto onScreen = SceneObject::Create("on screen")->Add<Canvas>();
    // Each canvas is 2 units wide and high, so a child of 1 x 1 covers a quarter of it.
    for (const auto& canvas : {inTexture, onScreen}) canvas->Reference = {2, 2};
    Eye->Target = Make<RenderTexture>(screenSize, screenSize);
    inTexture->SeenBy = Eye;
    const auto corner = inTexture->NewChild("corner");
    const auto quarter = onScreen->NewChild("quarter");
    const auto wide = quarter->NewChild("wide");
    corner->AnchorMin = corner->AnchorMax = corner->Pivot = {0, 1};
    quarter->AnchorMin = quarter->AnchorMax = quarter->Pivot = {0, 0};
    quarter->Size = corner->Size = {1, 1};
    // `wide` is as large as the whole canvas and would make the screen green beyond its parent.
    // `view` is added after it and hides it inside the parent.
    quarter->ClipsChildren = true;
    wide->Size = {2, 2};
    corner->Object()->Add<Image>()->Tint = {1, 0, 0, 1};
    wide->Object()->Add<Image>()->Tint = {0, 1, 0, 1};
    quarter->NewChild("view")->Size = {1, 1};
    quarter->Object()->Child("view")->Add<Image>()->Shown = {.Texture = Eye->Target};
    // Pixel (4, 12) is in the upper left part of the small picture, where the red corner must
    // appear. If the texture were upside down, the red would be at (4, 4), which the next line
    // checks.
    ExpectNear(DrawAndReadPixel(screenSize / 8, screenSize * 3 / 8), {1, 0, 0, 1});
    ExpectNear(DrawAndReadPixel(screenSize / 8, screenSize / 8), {0, 0, 0, 1});
    ExpectNear(DrawAndReadPixel(screenSize * 5 / 8, screenSize / 8), {0, 0, 0, 1});  // `wide` is clipped
    Destroy(inTexture->Object());
    Destroy(onScreen->Object());
}

TEST_F(GlDrawingTest, LogsAScreenshotThatCannotBeSaved) {
    // The image is saved in the next frame. Since the folder does not exist, this fails, which
    // must end in one message and not in an exception that stops the frame.
    Screen::Capture("/no/such/folder/image.png");
    Frame::Run(0.1);
    const std::vector<std::string> errors = Errors.Take();
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_TRUE(errors[0].starts_with("screen capture: ")) << errors[0];
}

TEST_F(GlDrawingTest, DrawsTheShowcaseLikeTheRecordedImage) {
    // Removes the camera of the fixture, so that it does not draw into the recorded scene. The
    // destructor needs Eye, so a new one is made at the end.
    Destroy(Eye->Object());
    Screen::SetDisplay({320, 180});
    Device::MaxSamples = 4;
    Demo::BuildShowcase();
    Frame::Run(0.1);
    // Deletes the image of an earlier run. Otherwise, a capture that fails could be compared with
    // the old file and pass.
    Files::Delete("Showcase.png");
    Screen::Capture("Showcase.png");
    Frame::Run(0.1);
    EXPECT_TRUE(Testing::IsImageAsRecorded("gles/Showcase.png", "Showcase.png"));
    // Loads an empty scene to get rid of the showcase. The settings below are static and would
    // stay as the showcase left them, so they are set back by hand.
    Scenes::Load(Scenes::Add([] {}));
    Device::MaxSamples = 0;
    Quality::Samples = 0;
    Quality::ShadowCascades = 1;
    Quality::ShadowResolution = Quality::Resolution::Medium;
    Quality::ShadowDistance = 50;
    SceneEnvironment::HasFog = false;
    SceneEnvironment::Ambient = Colour::Black();
    SceneEnvironment::Sky = {};
    Eye = SceneObject::Create("eye")->Add<Camera>();
    // The camera has to outlast the change to the empty scene, because the destructor of the
    // fixture still uses it.
    Eye->Object()->SurviveLoads();
    Frame::Run(0);
}

}  // namespace
}  // namespace Velmora::Platform
