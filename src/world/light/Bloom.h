// Makes bright parts of the image glow, and adjusts the exposure. This component belongs on the camera's
// object; PcLook::Camera adds it there.
//
// The material "Materials/Bloom" decides between two ways to do it. A simple material adds one blurred copy
// of the bright parts. A complete one adds a chain of seven copies, each half as large as the one before.
#pragma once

#include <array>
#include <span>

#include "platform/assets/Material.h"
#include "platform/drawing/Camera.h"

namespace Velmora::World {

class Bloom final : public Platform::PostEffect {
  public:
    Bloom();

    // ---- For a simple material: the brightness at which the glow begins, and its strength
    float Threshold = 0.92f, Intensity = 0.12f;

    // ---- For a complete material. EnvPreset sets these values for each time of day.
    float Exposure = 1;
    // For the shader: the glow begins at the brightness VeryHigh. What is above it is multiplied by
    // VeryHighMul, limited to High, and added to the image with the strength HighMul.
    float High = 2, HighMul = 0.12f, VeryHigh = 0.25f, VeryHighMul = 2;
    bool Active = false;  // switches the chain on; EnvPreset does so when it is dark
    // Sets Exposure and the four values after it. Does nothing if there are fewer than five values.
    void SetHdr(std::span<const float> values);

    // ---- Settings of the chain, which the start words "-hdrchain", "-hdrstar" and "-hdrsize" change
    bool Chain = true;        // if false, only the exposure is adjusted
    bool PlainSample = true;  // if false, the glow has the shape of a star
    int Size = 256;           // width and height to which the image is reduced before anything else

    void Apply(const Platform::Asset<Platform::RenderTexture>& source,
               const Platform::Asset<Platform::RenderTexture>& target) override;

  private:
    using Target = Platform::Asset<Platform::RenderTexture>;

    // Adds one blurred copy of the bright parts.
    void ApplySimple(const Target& source, const Target& target);
    // Adds seven blurred copies of different sizes.
    void ApplyChain(const Target& source, const Target& target);
    // Blurs an image horizontally and vertically, with a pass of the material. `from` and `to` may be the
    // same. `distance` is that between two samples, in texels.
    void Blur(const Target& from, const Target& to, int pass, float distance);

    bool _isAlwaysActive = false;  // the start word "-hdrday"
    Platform::Asset<Platform::Material> _material;
    bool _hasChain = false;  // whether the material is a complete one, which can draw the chain
};

}  // namespace Velmora::World
