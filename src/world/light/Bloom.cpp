/*
 * Draws the camera's image into a target, with adjusted exposure or a glow on top. The first Apply
 * makes a private copy of the material, and the number of its shader passes decides whether
 * ApplySimple or ApplyChain does the work. Both collect the bright parts in small temporary
 * targets, blur them there and mix them into the full image at the end. The material refers to
 * these targets until its properties are cleared, so each way ends by clearing them.
 */
#include "world/light/Bloom.h"

#include <algorithm>
#include <string>

#include "base/Numbers.h"
#include "data/StartWords.h"
#include "platform/assets/Resources.h"
#include "platform/device/Device.h"
#include "platform/drawing/Drawing.h"

namespace Velmora::World {

using namespace Platform;

// Returns a temporary target whose image is not repeated beyond its edges. Otherwise, a blur would mix
// colours from the opposite edge in.
static Asset<RenderTexture> Temporary(int width, int height, TextureFormat format) {
    const auto target = RenderTexture::Temporary(width, height, format);
    target->Wrap = WrapMode::Clamp;
    return target;
}

Bloom::Bloom() {
    if (const auto word = StartWords::After("-hdrchain")) Chain = *word != "0";
    PlainSample = !StartWords::Has("-hdrstar");
    _isAlwaysActive = StartWords::Has("-hdrday");
    constexpr int smallest = 32;
    // A missing or malformed number becomes 0, and values below 32 are ignored: "-hdrsize 16"
    // leaves Size at 256.
    const int size = ToNumber<int>(StartWords::After("-hdrsize").value_or("")).value_or(0);
    if (size >= smallest) Size = size;
}

void Bloom::SetHdr(std::span<const float> values) {
    // The order is that of the values in EnvPreset::Env::Hdr.
    float* const fields[] = {&Exposure, &High, &HighMul, &VeryHigh, &VeryHighMul};
    if (values.size() < std::size(fields)) return;
    for (std::size_t i = 0; i < std::size(fields); ++i) *fields[i] = values[i];
}

void Bloom::Apply(const Target& source, const Target& target) {
    constexpr int passesOfSimpleMaterial = 5;
    constexpr int exposurePass = 6;
    Drawing& drawing = Drawing::Current();
    if (!_material) {
        const auto base = Resources::Load<Material>("Materials/Bloom");
        if (!base) {
            drawing.Copy(source, target);
            // Without this, the next frames would try to load the missing material again.
            SetEnabled(false);
            return;
        }
        // The values set below go into this copy, so the loaded material stays as it is.
        _material = Make<Material>(*base);
        _hasChain = _material->GetShader()->Passes > passesOfSimpleMaterial;
    }
    _material->Set("_Exposure", Exposure);
    if (!_hasChain) return ApplySimple(source, target);
    if (!Chain) return drawing.Copy(source, target, _material, exposurePass);
    if (Active || _isAlwaysActive) return ApplyChain(source, target);
    drawing.Copy(source, target);
}

void Bloom::Blur(const Target& from, const Target& to, int pass, float distance) {
    // The horizontal pass writes here and not into `to`. `from` has thus been read completely
    // before `to` changes, which is why both may be the same target.
    const auto between = Temporary(to->Width(), to->Height(), to->GetShape().Format);
    _material->Set("_Dir", Vec4{distance, 0, 0, 0});
    Drawing::Current().Copy(from, between, _material, pass);
    _material->Set("_Dir", Vec4{0, distance, 0, 0});
    Drawing::Current().Copy(between, to, _material, pass);
}

void Bloom::ApplySimple(const Target& source, const Target& target) {
    _material->Set("_Threshold", Threshold);
    _material->Set("_Intensity", Intensity);
    // At 1920 x 1080, the glow has 480 x 270 pixels. The lower limit keeps tiny images from giving
    // a size of 0.
    const auto glow = Temporary(std::max(source->Width() / 4, 1), std::max(source->Height() / 4, 1),
                                source->GetShape().Format);
    Drawing::Current().Copy(source, glow, _material, 0);
    for (const float distance : {1.0f, 2.0f}) Blur(glow, glow, 1, distance);
    _material->Set("_Bloom", Asset<Texture>(glow));
    Drawing::Current().Copy(source, target, _material, 2);
    _material->Set("_Bloom", Asset<Texture>());  // lets go of `glow`, so that it can be used again
}

void Bloom::ApplyChain(const Target& source, const Target& target) {
    // These numbers hold for a complete material only. In a simple one, pass 2 is the final mix.
    constexpr int shrinkPass = 0, starPass = 2, blurPass = 3, brightPass = 4, mixPass = 5;
    _material->Set("_High", High);
    _material->Set("_HighMul", HighMul);
    _material->Set("_VeryHigh", VeryHigh);
    _material->Set("_VeryHighMul", VeryHighMul);
    // Half floats can hold brightness above 1, which 8-bit formats cut off.
    const auto format = Device::HasHalfFloatTargets ? TextureFormat::HalfRgba : source->GetShape().Format;
    const auto square = [format](int size) { return Temporary(size, size, format); };

    const auto small = square(Size);
    Drawing::Current().Copy(source, small, _material, shrinkPass);
    int size = std::max(Size / 2, 8);
    const auto bright = square(size);
    Drawing::Current().Copy(small, bright, _material, brightPass);
    static const Property names[] = {"_B2", "_B3", "_B4", "_B5", "_B6", "_B7", "_B8"};
    Target levels[std::size(names)];
    for (std::size_t i = 0; i < std::size(names); ++i) {
        // With Size 256, `bright` and the first level are 128 wide, and the others 64, 32, 16, 8,
        // 4 and 2.
        if (i > 0) size = std::max(size / 2, 2);
        levels[i] = square(size);
        const int pass = i == 0 || PlainSample ? blurPass : starPass;
        // Each level blurs the one before it, so the blur adds up and the smallest level has the
        // widest glow.
        Blur(i == 0 ? bright : levels[i - 1], levels[i], pass, 1);
        _material->Set(names[i], Asset<Texture>(levels[i]));
    }
    Drawing::Current().Copy(source, target, _material, mixPass);
    // Let go of the temporary targets, so that they can be used again.
    for (const Property& name : names) _material->Set(name, Asset<Texture>());
}

}  // namespace Velmora::World
