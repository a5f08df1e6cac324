// The glow round bright places, and the exposure of dark times of day: on the camera's object.
#pragma once

#include <array>
#include <span>

#include "platform/assets/Material.h"
#include "platform/drawing/Camera.h"

namespace Velmora::World {

class Bloom final : public Platform::PostEffect {
  public:
    Bloom();

    // ---- For materials that only know a plain glow
    float Threshold = 0.92f, Intensity = 0.12f;

    // ---- As the time of day says
    float Exposure = 1;
    float High = 2, HighMul = 0.12f, VeryHigh = 0.25f, VeryHighMul = 2;
    bool Active = false;  // for dark ones
    // All five, exposure first; fewer change nothing.
    void SetHdr(std::span<const float> p);

    bool Chain = true;        // glows in many sizes, where the material can
    bool PlainSample = true;  // else spread like a star
    int Size = 256;           // of the largest glow, in pixels

    void Apply(const Platform::Asset<Platform::RenderTexture>& source,
               const Platform::Asset<Platform::RenderTexture>& target) override;

  private:
    using Target = Platform::Asset<Platform::RenderTexture>;

    void ApplyPlain(const Target& source, const Target& target);
    void ApplyChain(const Target& source, const Target& target);
    void Blur(const Target& from, const Target& to, int pass, float distance);

    bool _day = false;
    Platform::Asset<Platform::Material> _look;
    bool _hasChain = false;
};

}  // namespace Velmora::World
