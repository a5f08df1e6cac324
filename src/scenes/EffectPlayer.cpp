/*
 * Moves the objects of an effect scene in each frame. Update derives the time since the start,
 * handles the end of the scene, and passes the time to Animate for each part that has an object.
 * Animate sets the visibility and the pose from the tracks, then lets MoveTexture and SetTint
 * change the texture coordinates and the colour. All of them calculate the state from the time and
 * the values at rest, so no errors add up from frame to frame.
 */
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
    const float red = a.R - b.R;
    const float green = a.G - b.G;
    const float blue = a.B - b.B;
    const float alpha = a.A - b.A;
    return red * red + green * green + blue * blue + alpha * alpha < 1e-10f;
}

// Returns the world rotation that turns a billboard to the camera (see EffectNode::BillboardMode). Returns no
// value if a billboard that only turns about one axis would have to face along that axis.
std::optional<Quat> RotationToCamera(const SceneObject& billboard, int mode, const SceneObject& camera) {
    constexpr int parallelToScreen = 4, toPosition = 5;
    if (!EffectFlags::Current().PcBillboardModes) mode = parallelToScreen;
    const bool facesPosition = mode == 2 || mode == 3 || mode == toPosition;
    const bool turnsAboutUp = mode >= 1 && mode <= 3;
    Vec3 forward = facesPosition ? camera.Position() - billboard.Position() : -camera.Forward();
    Vec3 up = camera.Up();
    if (turnsAboutUp) {
        const auto parent = billboard.Parent();
        up = parent ? parent->Up() : Vec3::Up();
        // Removes the part of the direction that lies along the axis, so the billboard stays
        // upright. With up = (0, 1, 0), (0, 3, 4) becomes (0, 0, 4).
        forward = forward - up * (Dot(forward, up) / Dot(up, up));
    }
    // Nothing is left if the camera is on the axis or at the billboard itself. Mode 5 then turns
    // parallel to the screen; for the other modes, Animate keeps the rotation of the last frame.
    if (Dot(forward, forward) <= 1e-8f) {
        if (mode != toPosition) return std::nullopt;
        forward = -camera.Forward();
    }
    return Quat::LookRotation(forward, up);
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
    static const std::string searched = [] {
        const std::string word = StartWords::After("-fxlog").value_or("");
        // In "-fxlog -fxrows", for example, the second word is a switch of its own and not the
        // text to search for.
        const bool isAnotherStartWord = word.starts_with('-');
        return isAnotherStartWord ? "" : ToLower(word);
    }();
    return FxLog() && ToLower(text).find(searched) != text.npos;
}

void EffectPlayer::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "EffectPlayer", Profiler::UpdateSuffix);
    const double now = Time::Now();
    // The time starts with the first update, so a delay between creation and that frame does not
    // shorten the scene.
    if (Time0 < 0) Time0 = now;
    if (now - Time0 > Length) {
        if (!Loop) return Destroy(Object());
        // The time beyond the end is dropped: if Length is 1 and 1.02 seconds have passed, the
        // scene continues at 0, not at 0.02.
        Time0 = now;
    }
    const auto t = static_cast<float>(now - Time0);
    for (Part& part : Parts)
        if (part.T) Animate(part, t);
}

void EffectPlayer::Animate(Part& part, float t) const {
    const EffectNode& node = *part.Node;
    SceneObject& object = *part.T;
    if (!node.Vis.empty()) {
        // The last entry whose time has come wins. With (0.5, true) and (1, false), the node is
        // visible at 0.2 and hidden from 1 on.
        bool isVisible = node.Vis.front().second;
        for (const auto& [from, isVisibleThen] : node.Vis)
            if (from <= t) isVisible = isVisibleThen;
        if (object.IsActive() != isVisible) object.SetActive(isVisible);
    }
    if (node.PosKeys) {
        const Vec4 position = node.PosKeys->At(t);
        // Engine space has y and z exchanged compared with game space. The scale below needs the
        // same exchange.
        object.SetLocalPosition({position.X, position.Z, position.Y});
    }
    const auto camera = node.Billboard ? Camera::Main() : nullptr;
    if (node.RotKeys || camera) {
        // A billboard without a track starts from part.Rot. Its current rotation already contains
        // the turn to the camera from the last frame, which would be applied again.
        const Quat rotation = node.RotKeys ? Normalised(node.RotKeys->RotAt(t)) : part.Rot;
        if (!camera)
            object.SetLocalRotation(rotation);
        else if (const auto toCamera = RotationToCamera(object, node.BillboardMode, *camera->Object()))
            object.SetRotation(*toCamera * rotation);
    }
    if (node.SclKeys) {
        const Vec4 scale = node.SclKeys->At(t);
        // A negative x scale mirrors the part. The track does not contain that sign.
        object.SetLocalScale({part.Scale.X < 0 ? -std::abs(scale.X) : scale.X, scale.Z, scale.Y});
    }
    if (part.Mesh) MoveTexture(part, t);
    if (part.Mat) SetTint(part, t);
}

void EffectPlayer::MoveTexture(Part& part, float t) {
    const auto value = [&](std::size_t i) { return (*part.Node->UvKeys)[i]->At(t).X; };
    const float offsetU = value(0);
    const float offsetV = value(1);
    const float scaleU = value(2);
    const float scaleV = value(3);
    const float cosine = std::cos(value(4));
    const float sine = std::sin(value(4));
    // Moves, scales and turns the coordinates about the middle of the texture, (0.5, 0.5). With a
    // scale of 2 and no offset or angle, u = 1 becomes 0.5 + 2 * 0.5 = 1.5. The source is the
    // node's Uv, which stays unchanged, and must have at least as many entries as UvBuf.
    for (std::size_t i = 0; i < part.UvBuf.size(); ++i) {
        const float x = part.Node->Uv[i].X - 0.5f - offsetU;
        const float y = part.Node->Uv[i].Y - 0.5f - offsetV;
        part.UvBuf[i] = {0.5f + scaleU * cosine * x - scaleV * sine * y,
                         0.5f + scaleU * sine * x + scaleV * cosine * y};
    }
    part.Mesh->SetUv0(part.UvBuf);
}

void EffectPlayer::SetTint(Part& part, float t) const {
    const EffectTrack& keys = part.Node->AlphaKeys;
    const float alpha = keys ? std::clamp(keys->At(t).X, 0.0f, 1.0f) : 1;
    // The cheap tests come first, so the names are put together only if the log is on, and only in
    // every 20th frame.
    if (FxLog() && Time::FrameNumber() % 20 == 0 && FxLogMatch(File + "/" + part.T->Name))
        Log::Info(fmt::format("FXLOG {} t={} alpha={} keys={} scale={}", part.T->Name, Fixed(t, 2),
                              Fixed(alpha, 2), keys ? keys->T.size() : 0, Fixed(part.T->WorldScale().X, 2)));
    const Colour tint{Rest.R, Rest.G, Rest.B, alpha * Rest.A * Fade};
    // A material of its own can be changed directly. A shared one would change other parts too, so
    // the colour goes into the Block of this part's renderer.
    if (!part.SharedMat) return part.Mat->Set(TintId(), tint);
    if (IsNear(tint, part.Tint) || !part.R) return;
    part.Tint = tint;
    // Without a Block, the renderer draws with the shared material's own tint, which is Rest.
    if (IsNear(tint, Rest)) return part.R->Block.reset();
    if (!part.R->Block) part.R->Block.emplace();
    part.R->Block->Set(TintId(), tint);
}

void EffectPlayer::Retarget(const CopyMap& copies) {
    // A copied player must refer to the copied objects and renderers. The nodes do not change, so
    // copies can share them.
    for (Part& part : Parts) {
        copies.Redirect(part.T);
        copies.Redirect(part.R);
    }
}

}  // namespace Velmora::World
