/*
 * Keeps a tree of effect nodes in step with the effect clock. The constructor mirrors the
 * definition tree, Start and StartAt set the clocks, and Update goes from parent to children,
 * sampling keys and building the matrices. AdvanceEffect moves the time of an effect node and
 * tells whether it goes on; SetEffectTime turns such a time into the emission state of a layer
 * node. UpdateParticles reads that state and ToWorld, so SetEffectTime and Update have to come
 * before it in a frame.
 */
#include "effects/playing/FxNode.h"

#include <algorithm>
#include <cmath>

namespace Velmora::World::FxPcSys {

using Platform::Vec3;

void FxFloatController::Start(std::uint32_t now) {
    _time.Start(now);
    // The cursor is only a search hint, since FindSegment goes back to key 0 if the time is before
    // the key at the cursor.
    _cursor = 0;
}

void FxFloatController::Update(std::uint32_t now) {
    // The clock comes first because the sampling reads its LocalTime. Keys is not checked here;
    // Create makes controllers only for definitions that have keys.
    _time.Update(*_definition, now);
    Value = FxKeysEval::SampleFloat(_time.LocalTime, *_definition->Keys, _cursor);
}

// ---- Construction

// Creates a controller if the definition exists and has keys.
static void Create(std::optional<FxFloatController>& slot,
                   const std::shared_ptr<const FxFloatDef>& definition) {
    if (definition && definition->Keys) slot.emplace(*definition);
}
template <std::size_t N>
static void Create(std::array<std::optional<FxFloatController>, N>& slots,
                   const std::array<std::shared_ptr<const FxFloatDef>, N>& definitions) {
    for (std::size_t i = 0; i < N; ++i) Create(slots[i], definitions[i]);
}

// The parameter has been moved from after the first initializer, so the others read Definition,
// which must be declared before them. The casts leave null pointers for node types that do not
// match, and later code tests these to tell the types apart.
FxNode::FxNode(std::shared_ptr<const FxNodeDef> definition, FxNode* parent)
    : Definition(std::move(definition)),
      Parent(parent),
      Rotation(Definition->Rotation),
      Position(Definition->Position),
      Scale(Definition->Scale),
      IsActive(Definition->IsActive != 0),
      EffectDefinition(dynamic_cast<const FxFxDef*>(Definition.get())),
      LayerDefinition(dynamic_cast<const FxLayerDef*>(Definition.get())),
      _shape(dynamic_cast<const FxShapeDef*>(Definition.get())),
      _billboard(dynamic_cast<const FxBillboardDef*>(Definition.get())) {
    // The clocks get their own copy of the cycle, so that SetCycle can change it without touching
    // the shared definition.
    if (Definition->Placement) _placementTime.Cycle = Definition->Placement->Cycle;
    if (Definition->Visibility) _visibilityTime.Cycle = Definition->Visibility->Cycle;
    if (Definition->Texture) {
        Create(Uv, Definition->Texture->Uv);
        Create(Alpha, Definition->Texture->Alpha);
    }
    if (Definition->Material) Create(MaterialValues.emplace(), Definition->Material->Controllers);
    if (EffectDefinition) {
        EffectLength = EffectDefinition->Length;
        OutlivesLength = EffectDefinition->OutlivesLength != 0;
    }
    // An emitter keeps a pointer to its definition, so the node must hold on to its share of
    // Definition while it has emitters.
    if (LayerDefinition)
        for (const auto& emitter : LayerDefinition->Emitters) Emitters.emplace_back(*emitter);
    // Builds the subtree recursively. A child keeps `this` as its parent, so a node must stay at
    // its address; the children do so because they are allocated one by one.
    for (const auto& child : Definition->Children) Children.push_back(std::make_unique<FxNode>(child, this));
}

// Calls `use` for the controllers that exist. Slots whose definition has no keys stay empty and
// are skipped.
template <class F> void FxNode::ForEachFloat(F use) {
    for (auto& slot : Uv)
        if (slot) use(*slot);
    if (Alpha) use(*Alpha);
    if (!MaterialValues) return;
    for (auto& slot : *MaterialValues)
        if (slot) use(*slot);
}

// Takes the longest of this node's effect length, its controllers' spans and the totals of its
// children. It reads the definitions, so controllers without keys count too. A range from 0 to
// 2000 with a frequency of 0.5 counts as 1000.
std::uint32_t FxNode::TotalLength() const {
    std::uint32_t longest = EffectLength;
    const auto include = [&](const FxCtlDef* controller) {
        if (controller) longest = std::max(longest, FxCtlTime::Span(*controller, controller->Frequency));
    };
    include(Definition->Placement.get());
    include(Definition->Visibility.get());
    if (Definition->Texture) {
        for (const auto& slot : Definition->Texture->Uv) include(slot.get());
        include(Definition->Texture->Alpha.get());
    }
    if (Definition->Material)
        for (const auto& slot : Definition->Material->Controllers) include(slot.get());
    for (const auto& child : Children) longest = std::max(longest, child->TotalLength());
    return longest;
}

void FxNode::SetCycle(FxCycle cycle) {
    _placementTime.Cycle = cycle;
    _visibilityTime.Cycle = cycle;
    ForEachFloat([cycle](FxFloatController& controller) { controller.SetCycle(cycle); });
    // PingPong and Once both switch the repetition of the effect off.
    if (EffectDefinition) Repeats = cycle == FxCycle::Repeat;
    for (const auto& child : Children) child->SetCycle(cycle);
}

// ---- Start

void FxNode::RestartControllers(std::uint32_t now) {
    // Without this call, a controller that runs once would stay at time 0, because
    // FxCtlTime::Update holds it there until it has been started.
    _placementTime.Start(now);
    _visibilityTime.Start(now);
    _positionCursors = _rotationCursors = _scaleCursors = {};
    _visibilityKey = 0;
    ForEachFloat([now](FxFloatController& controller) { controller.Start(now); });
}

void FxNode::Start(std::uint32_t now) {
    RestartControllers(now);
    if (EffectDefinition) RestartEffect(now, 0);
    for (const auto& child : Children) child->Start(now);
}

// Only the effect times are shifted by the offset; the controllers still start at `now`. With now
// = 5000 and offset = 300, an effect gets EffectStart 4700 and EffectTime 300.
void FxNode::StartAt(std::uint32_t now, std::uint32_t offset) {
    Start(now);
    if (offset == 0) return;
    ForEach([&](FxNode& node) {
        if (node.EffectDefinition) node.RestartEffect(now, offset);
    });
}

// Keeps EffectTime equal to now - EffectStart. Layers that are direct children lose their
// particles, and their emission schedules begin at 0 again.
void FxNode::RestartEffect(std::uint32_t now, std::uint32_t offset) {
    EffectTime = offset;
    EffectStart = now - offset;
    for (const auto& child : Children) {
        if (!child->LayerDefinition) continue;
        child->HasEmittedLast = false;
        for (FxEmitter& emitter : child->Emitters) emitter.Reset();
    }
}

// ---- Each frame

void FxNode::Update(std::uint32_t now, const FxCam& camera) {
    if (const FxPrsDef* placement = Definition->Placement.get()) {
        _placementTime.Update(*placement, now);
        const std::uint32_t time = _placementTime.LocalTime;
        // The current position is passed as the fallback, so an axis without keys keeps its value.
        // The scale below works the same way.
        if (placement->Position)
            Position = FxKeysEval::SampleVector(time, *placement->Position, _positionCursors, Position);
        if (placement->Rotation)
            Rotation = FxKeysEval::SampleRotation(time, *placement->Rotation, _rotationCursors);
        if (placement->Scale) Scale = FxKeysEval::SampleVector(time, *placement->Scale, _scaleCursors, Scale);
    }
    ToParent = FxMath::Compose(Rotation, Position, Scale);
    ToWorld = Parent ? FxMath::Product(Parent->ToWorld, ToParent) : ToParent;
    // The turn must follow the product, which would overwrite it, and precede the update of the
    // children, which build on this node's ToWorld.
    if (_billboard) FaceCamera(_billboard->Mode, camera);
    ForEachFloat([now](FxFloatController& controller) { controller.Update(now); });
    UpdateVisibility(now);
    for (const auto& child : Children) child->Update(now, camera);
}

void FxNode::UpdateVisibility(std::uint32_t now) {
    const FxVisDef* visibility = Definition->Visibility.get();
    // Without keys, IsVisible keeps the value it had.
    if (!visibility || !visibility->Keys || visibility->Keys->Times.empty()) return;
    const FxVisKeys& keys = *visibility->Keys;
    _visibilityTime.Update(*visibility, now);
    const std::uint32_t time = _visibilityTime.LocalTime;
    // The time jumps back when the cycle repeats, so the search begins again. A key counts from
    // its exact time: with keys at 0, 500 and 900, time 500 selects the second one. Before the
    // first key, the first one applies.
    if (time < keys.Times[_visibilityKey]) _visibilityKey = 0;
    while (_visibilityKey + 1 < keys.Times.size() && keys.Times[_visibilityKey + 1] <= time) ++_visibilityKey;
    IsVisible = keys.Shown[_visibilityKey] != 0;
}

bool FxNode::HasParticles() const {
    return std::ranges::any_of(Emitters, [](const FxEmitter& emitter) { return emitter.LiveCount() > 0; });
}

// Expects a node with an EffectDefinition. Returns whether the effect goes on. A start and a time
// that are both 0 mean that it has not been started, and it then starts at `now`.
bool FxNode::AdvanceEffect(std::uint32_t now) {
    const bool isStarted = EffectStart != 0 || EffectTime != 0;
    if (!isStarted) EffectStart = now;
    // While B1BC is set, EffectTime stands still and the start moves along with `now`. Restarting
    // this node's controllers at the moved start makes their elapsed time equal EffectTime.
    if (B1BC) {
        EffectStart = now - EffectTime;
        RestartControllers(EffectStart);
    } else {
        EffectTime = now - EffectStart;
    }
    if (EffectLength >= EffectTime) return true;
    // The test for 0 also protects the remainder below from a division by zero. Keeping the
    // remainder avoids drift: with a length of 1000, a time of 2300 continues at 300.
    if (EffectLength != 0 && Repeats) {
        RestartEffect(now, EffectTime % EffectLength);
        return true;
    }
    if (OutlivesLength) return true;
    if (HasEnded) return false;
    if (EffectDefinition->WaitsForParticles && (Children.empty() || !Children[0]->HasParticles()))
        HasEnded = true;
    return !HasEnded;
}

// Expects a layer node. If a layer emits from 200 to 1000 and frames fall on 990 and 1010, the
// second frame still emits, with LayerTime set back to 800. A frame at 1030 gets LayerTime 830 and
// no longer emits, but the remaining particles stay visible. RestartEffect clears HasEmittedLast,
// so this happens once per run.
void FxNode::SetEffectTime(std::uint32_t effectTime) {
    const FxLayerDef& layer = *LayerDefinition;
    LayerTime = effectTime - layer.EmitsFrom;
    Emits = ShowsParticles = effectTime >= layer.EmitsFrom;
    if (!ShowsParticles || effectTime <= layer.EmitsUntil) return;
    if (layer.DisappearsAtEnd) {
        Emits = ShowsParticles = false;
    } else if (layer.KeepsEmitting) {
        return;
    } else if (!HasEmittedLast && layer.EmitsUntil >= layer.EmitsFrom) {
        // Creates the particles that were still due between the last frame and the end.
        HasEmittedLast = true;
        LayerTime = layer.EmitsUntil - layer.EmitsFrom;
    } else {
        Emits = false;
    }
}

void FxNode::UpdateParticles(const Mat34& view) {
    const bool staysInWorld = LayerDefinition->StaysInWorld != 0;
    for (FxEmitter& emitter : Emitters) {
        // Emitting comes first, so that new particles are in the Drawn list of the same frame. The
        // update also runs when nothing is emitted, because older particles must still move and
        // die.
        if (Emits) emitter.Emit(LayerTime, staysInWorld, ToWorld, Scale.X);
        emitter.Update(LayerTime, staysInWorld, ToWorld, Scale.X, view);
    }
}

// ---- Billboards

namespace {

struct Axes {
    Vec3 Backward, Up, Right;
};

// Rotates v about a unit axis, by the right-hand rule.
Vec3 RotateAbout(const Vec3& axis, float angle, const Vec3& v) {
    const float c = std::cos(angle);
    const float s = std::sin(angle);
    // This is Rodrigues' formula; g scales the part of v along the axis, which the rotation leaves
    // unchanged.
    const float g = (1 - c) * Dot(v, axis);
    return {(v.X * c + s * (axis.Y * v.Z - axis.Z * v.Y)) + axis.X * g,
            (v.Y * c + s * (axis.Z * v.X - axis.X * v.Z)) + axis.Y * g,
            (v.Z * c + s * (axis.X * v.Y - axis.Y * v.X)) + axis.Z * g};
}

// Returns the camera's axes, turned so that Backward points from `position` to the eye, or nothing if the eye
// is too close. Up and Right turn in the opposite direction, which skews the axes. The PC game does the same,
// and its effects were made to look right with that (PC game: D9BE71).
std::optional<Axes> AxesTowardsEye(const Vec3& position, const FxCam& camera) {
    const Axes facing{-camera.Forward, camera.Up, camera.Right};
    Vec3 toEye = camera.Eye - position;
    const float distance = Length(toEye);
    if (distance < 0.01f) return std::nullopt;
    toEye = {toEye.X / distance, toEye.Y / distance, toEye.Z / distance};
    const float cosine = Dot(toEye, facing.Backward);
    // For nearly equal directions the cross product is too short to give a reliable axis.
    if (cosine > 0.999999f) return facing;
    // A turn by the angle about this normal would carry toEye onto facing.Backward, hence the
    // opposite direction of Up and Right.
    const Vec3 normal = Cross(toEye, facing.Backward);
    const float length = Length(normal);
    // Exactly opposite directions have no unique axis, so Up and Right stay as they are. The
    // negated test also catches NaN.
    if (!(length > 0)) return Axes{toEye, facing.Up, facing.Right};
    const Vec3 axis{normal.X / length, normal.Y / length, normal.Z / length};
    const float angle = std::acos(std::max(cosine, -1.0f));  // rounding may leave it just below -1
    return Axes{toEye, RotateAbout(axis, angle, facing.Up), RotateAbout(axis, angle, facing.Right)};
}

// Matrices are stored row by row, with the translation in elements 3, 7 and 11. It is zero here,
// so multiplying by the result on the right keeps the node's position.
Mat34 FromColumns(const Vec3& x, const Vec3& y, const Vec3& z) {
    return {x.X, y.X, z.X, 0, x.Y, y.Y, z.Y, 0, x.Z, y.Z, z.Z, 0};
}

}  // namespace

void FxNode::FaceCamera(int mode, const FxCam& camera) {
    enum {
        Facing = 1,  // parallel to the screen
        FacingEye,
        AboutY,  // towards the camera, but only by turning about the node's own y axis
        Away,    // parallel to the screen, seen from behind
        FacingEyeMirrored
    };
    if (mode < Facing || mode > FacingEyeMirrored) return;
    const Vec3 position{ToWorld[3], ToWorld[7], ToWorld[11]};
    std::array<Vec3, 3> axes;
    std::array<float, 3> lengths;
    for (std::size_t i = 0; i < 3; ++i) {
        const Vec3 column{ToWorld[i], ToWorld[i + 4], ToWorld[i + 8]};
        lengths[i] = Length(column);
        // An axis scaled to zero has no direction to turn, and dividing by its length would fail.
        if (lengths[i] == 0) return;
        axes[i] = {column.X / lengths[i], column.Y / lengths[i], column.Z / lengths[i]};
    }
    const auto toLocal = [&](const Vec3& v) {
        return Vec3{Dot(v, axes[0]), Dot(v, axes[1]), Dot(v, axes[2])};
    };

    if (mode == AboutY) {
        const Vec3 eye = toLocal(camera.Eye - position);
        // Dividing by the lengths removes the node's scale from the coordinates of the eye.
        const float x = eye.X / lengths[0];
        const float z = eye.Z / lengths[2];
        const float distance = std::sqrt(x * x + z * z);
        // The eye is on the y axis, so no angle about it is better than another.
        if (distance < 1e-12f) return;
        float angle = std::acos(std::clamp(x * (1 / distance), -1.0f, 1.0f));
        if (z >= 0) angle = -angle;
        // The quarter turn makes the local z axis point to the eye. An eye on +z gives -90 + 90 =
        // 0 degrees, so nothing turns; an eye on +x gives 0 + 90, which carries z onto x.
        angle += 1.570796f;
        const float c = std::cos(angle);
        const float s = std::sin(angle);
        ToWorld = FxMath::Product(ToWorld, {c, 0, s, 0, 0, 1, 0, 0, -s, 0, c, 0});
        return;
    }

    std::optional<Axes> wanted;
    if (mode == FacingEye || mode == FacingEyeMirrored)
        wanted = AxesTowardsEye(position, camera);
    else
        wanted = Axes{mode == Facing ? -camera.Forward : camera.Forward, camera.Up, camera.Right};
    if (!wanted) return;
    const Vec3 backward = toLocal(wanted->Backward);
    const Vec3 up = toLocal(wanted->Up);
    const Vec3 right = toLocal(wanted->Right);
    // The length of the old z axis as projected onto the screen. Near 0 the axis points along the
    // line of sight and gives no direction, so the camera's right and up are used instead.
    const float h = std::sqrt(up.Z * up.Z + right.Z * right.Z);
    Mat34 turn;
    if (mode == Away || mode == FacingEyeMirrored) {
        turn = FromColumns(-right, up, -backward);
    } else if (h <= 0.000001f) {
        turn = FromColumns(right, up, -backward);
    } else {
        // The new x axis points to where the old z axis points on the screen.
        const float c = up.Z / h;
        // The sign makes the x column equal (up * up.Z + right * right.Z) / h. If the old z axis
        // points up on the screen, c is 1 and s is 0, so x becomes up and y becomes -right.
        const float s = -(right.Z / h);
        turn = FromColumns(up * c - right * s, -(up * s + right * c), -backward);
    }
    ToWorld = FxMath::Product(ToWorld, turn);
}

}  // namespace Velmora::World::FxPcSys
