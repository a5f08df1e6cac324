#include "scenes/EffectPlayer.h"

#include <fmt/format.h>

#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "data/StartWords.h"
#include "platform/core/Perf.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectFlags.h"

namespace Velmora::World {

using namespace Platform;

namespace {

const Property& TintId() {
    static const Property id("_TintColor");
    return id;
}

bool IsNear(const Colour& a, const Colour& b) {
    const float red = a.R - b.R, green = a.G - b.G, blue = a.B - b.B, alpha = a.A - b.A;
    return red * red + green * green + blue * blue + alpha * alpha < 1e-10f;
}

// The world rotation that turns a billboard to the camera, or none where it has no way to turn.
std::optional<Quat> Facing(const SceneObject& billboard, int mode, const SceneObject& camera) {
    enum { ToEyeAbout = 2, ToEyeAboutToo, Plain, ToEye };  // and 1, which turns about its parent's up, too
    if (!EffectFlags::Current().PcBillboardModes) mode = Plain;
    const bool isToEye = mode == ToEyeAbout || mode == ToEyeAboutToo || mode == ToEye;
    Vec3 way = isToEye ? camera.Position() - billboard.Position() : -camera.Forward();
    Vec3 up = camera.Up();
    if (mode >= 1 && mode <= ToEyeAboutToo) {
        const auto parent = billboard.Parent();
        up = parent ? parent->Up() : Vec3::Up();
        way = way - up * (Dot(way, up) / Dot(up, up));
    }
    if (Dot(way, way) <= 1e-8f) {
        if (mode != ToEye) return std::nullopt;
        way = -camera.Forward();
    }
    return Quat::LookRotation(way, up);
}

}  // namespace

float EffectPlayer::TimeMs() const {
    return Time0 < 0 ? 0 : static_cast<float>((Time::Now() - Time0) * 1000);
}

bool EffectPlayer::FxLog() {
    static const bool isOn = StartWords::Has("-fxlog");
    return isOn;
}

bool EffectPlayer::FxLogMatch(std::string_view text) {
    static const std::string part = [] {
        const std::string word = StartWords::After("-fxlog").value_or("");
        return word.starts_with('-') ? "" : ToLower(word);
    }();
    return FxLog() && ToLower(text).find(part) != text.npos;
}

void EffectPlayer::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "EffectPlayer", Profiler::UpdateSuffix);
    const double now = Time::Now();
    if (Time0 < 0) Time0 = now;
    if (now - Time0 > Length) {
        if (!Loop) return Destroy(Object());
        Time0 = now;
    }
    const auto t = static_cast<float>(now - Time0);
    for (Part& part : Parts)
        if (part.T) Play(part, t);
}

void EffectPlayer::Play(Part& part, float t) const {
    const EffectNode& node = *part.Node;
    SceneObject& object = *part.T;
    if (!node.Vis.empty()) {
        bool isVisible = node.Vis.front().second;
        for (const auto& [from, isSeen] : node.Vis)
            if (from <= t) isVisible = isSeen;
        if (object.IsActive() != isVisible) object.SetActive(isVisible);
    }
    if (node.PosKeys) {
        const Vec4 at = node.PosKeys->At(t);
        object.SetLocalPosition({at.X, at.Z, at.Y});
    }
    const auto camera = node.Billboard ? Camera::Main() : nullptr;
    if (node.RotKeys || camera) {
        const Quat rotation = node.RotKeys ? Normalised(node.RotKeys->RotAt(t)) : part.Rot;
        if (!camera)
            object.SetLocalRotation(rotation);
        else if (const auto facing = Facing(object, node.BillboardMode, *camera->Object()))
            object.SetRotation(*facing * rotation);
    }
    if (node.SclKeys) {
        const Vec4 scale = node.SclKeys->At(t);
        // Mirrored parts stay so.
        object.SetLocalScale({part.Scale.X < 0 ? -std::abs(scale.X) : scale.X, scale.Z, scale.Y});
    }
    if (part.Mesh) MoveTexture(part, t);
    if (part.Mat) SetTint(part, t);
}

void EffectPlayer::MoveTexture(Part& part, float t) {
    const auto value = [&](std::size_t i) { return (*part.Node->UvKeys)[i]->At(t).X; };
    const float a = value(0), b = value(1), c = value(2), d = value(3), cosine = std::cos(value(4)),
                sine = std::sin(value(4));
    for (std::size_t i = 0; i < part.UvBuf.size(); ++i) {
        const float x = part.Node->Uv[i].X - 0.5f - a, y = part.Node->Uv[i].Y - 0.5f - b;
        part.UvBuf[i] = {0.5f + c * cosine * x - d * sine * y, 0.5f + c * sine * x + d * cosine * y};
    }
    part.Mesh->SetUv0(part.UvBuf);
}

void EffectPlayer::SetTint(Part& part, float t) const {
    const EffectTrack& keys = part.Node->AlphaKeys;
    const float alpha = keys ? std::clamp(keys->At(t).X, 0.0f, 1.0f) : 1;
    if (FxLog() && Time::FrameNumber() % 20 == 0 && FxLogMatch(File + "/" + part.T->Name))
        Log::Info(fmt::format("FXLOG {} t={} alpha={} keys={} scale={}", part.T->Name, Fixed(t, 2),
                              Fixed(alpha, 2), keys ? keys->T.size() : 0, Fixed(part.T->WorldScale().X, 2)));
    const Colour tint{Rest.R, Rest.G, Rest.B, alpha * Rest.A * Fade};
    if (!part.SharedMat) return part.Mat->Set(TintId(), tint);
    if (IsNear(tint, part.Tint) || !part.R) return;
    part.Tint = tint;
    if (IsNear(tint, Rest)) return part.R->Block.reset();
    if (!part.R->Block) part.R->Block.emplace();
    part.R->Block->Set(TintId(), tint);
}

void EffectPlayer::Retarget(const CopyMap& copies) {
    for (Part& part : Parts) copies.Redirect(part.T), copies.Redirect(part.R);
}

}  // namespace Velmora::World
