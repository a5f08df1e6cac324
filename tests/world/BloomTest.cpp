// Notes how the bloom of a dark scene is drawn, and compares that with a record.
#include "world/light/Bloom.h"

#include <fmt/format.h>

#include <map>

#include "data/StartWords.h"
#include "platform/assets/Resources.h"
#include "platform/device/Device.h"
#include "platform/drawing/Drawing.h"
#include "tests/support/Recorded.h"
#include "tests/world/WorldTest.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Notes each image that is drawn from another one, and the values of the material that are new since the last
// one.
class NotedImages final : public Drawing {
  public:
    // Draw writes to the same string, so its own lines and those of the images appear in the order
    // of the events.
    explicit NotedImages(std::string& text) : _text(text) {}

    void Copy(const Asset<RenderTexture>& source, const Asset<RenderTexture>& target,
              const Asset<Material>& material, int pass) override {
        // Source and target are added by separate statements, because NameOf gives out numbers in
        // the order of its calls, and C++ does not specify which operand of a + is evaluated
        // first.
        _text += "  " + NameOf(source);
        _text += " to " + NameOf(target);
        if (!material) {
            _text += ", unchanged\n";
            return;
        }
        _text += fmt::format(", pass {}", pass);
        for (const Shader::Declared& declared : material->GetShader()->Declarations()) {
            const PropertyValue value = material->OwnValues().Get(declared.Name);
            const Vec4 v = value.Vector();
            std::string text;
            // The text stays empty if the material itself has no value for a declared property. Of
            // a vector, only X and Y are noted.
            if (value.Texture)
                text = " is " + NameOf(value.Texture);
            else if (value.IsSet && !value.Numbers.empty())
                text = declared.As == Shader::Kind::Vector ? fmt::format(" {} {}", v.X, v.Y)
                                                           : fmt::format(" {}", v.X);
            std::string& last = _values[declared.Name.Name()];
            // A value is written only when it differs from that of the last image. One that is no
            // longer set is not written, but it is remembered as empty, so the same value is noted
            // again when it returns.
            if (last != text && !text.empty()) _text += ", " + declared.Name.Name() + text;
            last = text;
        }
        _text += "\n";
    }

  private:
    // Returns the number of an image. Also describes the image if it is mentioned for the first time.
    std::string NameOf(const Asset<Texture>& image) {
        // The size is read before the entry is added, so the first image gets the number 1. An
        // image that is already known keeps its number. The record thus does not depend on the
        // actual ids.
        const auto [entry, isNew] = _numbers.try_emplace(image.Id(), _numbers.size() + 1);
        const std::string name = fmt::format("image {}", entry->second);
        if (!isNew) return name;
        const bool isHalfFloat = image->GetShape().Format == TextureFormat::HalfRgba;
        return fmt::format("{} ({} x {}{}{})", name, image->Width(), image->Height(),
                           isHalfFloat ? ", half floats" : "",
                           image->Wrap == WrapMode::Clamp ? ", clamped" : "");
    }

    std::string& _text;
    std::map<std::uint64_t, std::size_t> _numbers;
    // The last text of each property by its name, shared by all materials that are used during one
    // call of Draw.
    std::map<std::string, std::string> _values;
};

class BloomTest : public WorldTest {
  protected:
    ~BloomTest() override {
        // The resources come first, because the start words are read again from the restored
        // "config". Draw keeps to the same order: it puts the text there, and then reloads.
        Resources::Restore();
        StartWords::ReloadArgs();
        Drawing::Set(std::make_unique<Drawing>());
        Device::HasHalfFloatTargets = true;
    }

    // Draws an image by day, another one in the dark, or both.
    static std::string Draw(const std::string& startWords, std::initializer_list<const char*> times) {
        Resources::Put("config", startWords);
        StartWords::ReloadArgs();
        std::string text;
        // Set before the bloom exists, so that all of its copies are noted.
        Drawing::Set(std::make_unique<NotedImages>(text));
        const auto camera = SceneObject::Create();
        const auto bloom = camera->Add<Bloom>();
        bloom->SetHdr(std::array{1.5f, 2.5f, 3.5f, 4.5f, 5.5f});
        bloom->SetHdr(std::array{9.0f, 9.0f, 9.0f, 9.0f});  // too few values
        text += fmt::format("size {}\n", bloom->Size);
        // Each time is converted to a std::string, so the comparison with "dark" is one of
        // characters and not of pointers.
        for (const std::string time : times) {
            bloom->Active = time == "dark";
            text += time + "\n";
            bloom->Apply(RenderTexture::Temporary(640, 480), RenderTexture::Temporary(320, 240));
        }
        if (!bloom->IsEnabled()) text += "switched off\n";
        Destroy(camera);
        RenderTexture::EndFrame();
        return text;
    }
};

TEST_F(BloomTest, AddsBlurredCopiesOfBrightPlaces) {
    // The text collects five cases and is compared once at the end, so their order matters for the
    // record. Each call of Draw replaces the start words, and the words of one case do not reach
    // the next.
    std::string text = "---- normal, " + Draw("", {"day", "dark"});
    // Stays in force for all of the following cases, until the destructor of the fixture resets
    // it.
    Device::HasHalfFloatTargets = false;
    text += "\n---- -hdrday -hdrstar -hdrsize 64, " + Draw("-hdrday -hdrstar -hdrsize 64", {"day"});
    text += "\n---- -hdrchain 0 -hdrsize 31, " + Draw("-hdrchain 0 -hdrsize 31", {"dark"});
    // The notes only cover properties that a shader declares, so with this one they are limited to
    // the six names below.
    const auto simple =
        Make<Shader>("Simple",
                     "passes 5\ntexture _MainTex\ntexture _Bloom\nfloat _Exposure 1\nfloat _Threshold 0\n"
                     "float _Intensity 0\nvector _Dir 0 0 0 0\npixel\nvec4 Pixel() { return vec4(1.0); }");
    Resources::Put("Materials/Bloom", Make<Material>(simple));
    text += "\n---- a simple material, " + Draw("", {"day"});
    // Takes away the material that was put there for the previous case, so the bloom finds none at
    // all. The destructor restores the resources.
    Resources::Remove("Materials/Bloom");
    text += "\n---- no material, " + Draw("", {"dark"});
    EXPECT_TRUE(Testing::IsAsRecorded("world/Bloom.txt", text));
}

}  // namespace
}  // namespace Velmora::World
