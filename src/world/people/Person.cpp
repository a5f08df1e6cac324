/*
 * Shows a pedestrian whose vertices are moved by the bones of an animation on the CPU. Make builds
 * the object in its rest pose; Play and Idle choose an action, and Update advances its time.
 * Update then either computes the pose at once or marks the mesh as old, in which case the mesh's
 * BeforeDrawn callback computes it when a camera needs it. ComputePose fills _positions, from
 * which UpdateMesh derives the normals and the box, so the two run in this order.
 */
#include "world/people/Person.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"

namespace Velmora::World {

using namespace Platform;

static constexpr float glossiness = 0.15f;

static std::string ImagePath(const People::Entry& entry) { return "person/tex/" + entry.Tex + ".png"; }
static std::string AnimationName(const std::string& set, const std::string& action) {
    return set + "_" + action;
}

// Reads the files that Make and Play need on a worker thread. The results are ignored here because
// People and GameData keep them for later. The task owns its list of actions, since it can outlive
// the call. An unknown person ends the task without an error.
std::future<void> Person::Prepare(int personId, std::vector<std::string> actions) {
    return WorkerPool::Shared().Run([personId, actions = std::move(actions)] {
        const People::Entry* entry = People::Find(personId);
        if (!entry) return;
        People::Model(entry->Model);
        GameData::FetchPng(ImagePath(*entry));
        for (const std::string& action : actions) People::Animation(AnimationName(entry->Ani, action));
    });
}

Ref<Person> Person::Make(int personId, const Ref<SceneObject>& parent) {
    const People::Entry* entry = People::Find(personId);
    const People::ModelData* model = entry ? People::Model(entry->Model) : nullptr;
    // UpdateMesh reads the first vertex without a check, so an empty model must be refused here.
    if (!model || model->V.empty() || model->Bones.empty()) return {};
    const auto object = SceneObject::Create(fmt::format("person {} {}", personId, entry->Model), parent);
    const auto person = object->Add<Person>();
    person->_model = model;
    person->_animationSet = entry->Ani;
    person->_boneMatrices.resize(model->Bones.size());
    person->_positions.resize(model->V.size());
    person->_mesh = Platform::Make<Mesh>(entry->Model);
    person->_mesh->IsDynamic = true;
    // The rest pose gives the mesh valid vertices and a box before the first action is played.
    person->ComputeRestPose();
    person->UpdateMesh();
    person->_mesh->SetUv0(model->Uv);
    person->_mesh->SetTriangles(model->I);
    // The callback can outlive the person, hence the check. It notes the frame even if the mesh is
    // up to date, because Update decides by it whether to compute the next pose at once.
    person->_mesh->BeforeDrawn = [person] {
        if (!person) return;
        person->_lastDrawn = Time::FrameNumber();
        if (!person->_isMeshOld) return;
        const Perf::Span span(Perf::Npc);
        person->ShowPose();
    };

    const auto material = Mats::Standard();
    material->SetMainTexture(GameData::Png(ImagePath(*entry)));
    material->Set("_Glossiness", glossiness);
    const auto body = SceneObject::Create("body", object);
    body->SetLocalRotation(Quat::AngleAxis(180, Vec3::Up()));  // the models look along -z
    person->_body = body->Add<MeshRenderer>(person->_mesh, material);
    return person;
}

// ---- Actions

const People::Anim* Person::Find(const std::string& action) const {
    return People::Animation(AnimationName(_animationSet, action));
}

bool Person::Play(const std::string& action, bool loop) {
    const People::Anim* anim = Find(action);
    // ComputePose writes one matrix for each bone of the animation, so more bones than the model
    // has would overrun _boneMatrices. Fewer are allowed. After a failure, the current action goes
    // on.
    if (!anim || anim->Bones > static_cast<int>(_model->Bones.size())) return false;
    _anim = anim;
    _time = 0;
    Loop = loop;
    return true;
}

// Plays the actions in turn, each once, and starts over after the last; a single action therefore
// repeats. Actions without a file are left out. If none remain, the current action goes on, and
// Loop decides what happens at its end.
void Person::Idle(const std::vector<std::string>& actions) {
    _idleActions.clear();
    _idleIndex = 0;
    std::ranges::copy_if(actions, std::back_inserter(_idleActions),
                         [this](const auto& action) { return Find(action); });
    if (!_idleActions.empty()) Play(_idleActions[0], false);
}

float Person::LengthOf(const std::string& action) const {
    const People::Anim* anim = Find(action);
    return anim ? anim->Length() : 0;
}

Vec3 Person::RootAt(const std::string& action, bool last) const {
    const People::Anim* anim = Find(action);
    if (!anim || anim->T.empty()) return {};
    // T begins with all poses of bone 0, the root, so its last pose is at Frames - 1. The height
    // is dropped: a root at (0.5, -2, 1) gives (-0.5, 0, 2).
    const Vec3& root = anim->T[last ? static_cast<std::size_t>(anim->Frames - 1) : 0];
    return {-root.X, 0, -root.Y};  // converted to engine space, and turned by 180 degrees like the body
}

void Person::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "Person", Profiler::UpdateSuffix);
    if (!_anim) return;
    const Perf::Span span(Perf::Npc);
    _time += Time::Delta();
    if (const float length = Length(); _time >= length) {
        // Idle actions take precedence over Loop: even a looping action from Play gives way to the
        // next idle action when it ends.
        if (!_idleActions.empty()) {
            _idleIndex = (_idleIndex + 1) % _idleActions.size();
            Play(_idleActions[_idleIndex], false);
        } else {
            // A loop keeps the time beyond its end, so 2.3 s in an action of 2 s becomes 0.3 s.
            // The minimum of 0.001 avoids fmod with zero, which gives NaN. Without a loop, the
            // time stays at the end, and the last pose remains.
            _time = Loop ? std::fmod(_time, std::max(length, 0.001f)) : length;
        }
    }
    // The time above advances even while the person is hidden, but no pose is computed; Show
    // catches up.
    if (!_body || !_body->IsEnabled()) return;
    // Compute the pose now if the person was drawn in the last frame, because a camera will probably draw the
    // person again. Otherwise, BeforeDrawn computes it if necessary. A program without a main camera always
    // gets the pose, because it may have another use for the vertices.
    if (_lastDrawn + 1 >= Time::FrameNumber() || !Camera::Main()) return ShowPose();
    // The vertices may be out of date, but the box must not be, because it tells where the person
    // is now.
    _isMeshOld = true;
    _mesh->Box = BoxAroundPose();
}

// ---- Poses

void Person::ShowPose() {
    // Needs an action, because CurrentPose reads _anim without a check.
    ComputePose();
    UpdateMesh();
    _isMeshOld = false;
}

// The mesh could compute the normals and bounds itself, but it would copy the vertices to do so, for every
// person in every frame.
void Person::UpdateMesh() {
    _normals.assign(_positions.size(), {});
    const std::vector<std::uint32_t>& indices = _model->I;
    for (std::size_t i = 0; i + 2 < indices.size(); i += 3) {
        const std::uint32_t a = indices[i], b = indices[i + 1], c = indices[i + 2];
        // The length of the cross product grows with the area of the triangle, so large triangles
        // influence the normals of their corners more than small ones.
        const Vec3 normal = Cross(_positions[b] - _positions[a], _positions[c] - _positions[a]);
        for (const std::uint32_t corner : {a, b, c}) _normals[corner] = _normals[corner] + normal;
    }
    Vec3 low = _positions[0];
    Vec3 high = low;
    for (std::size_t i = 0; i < _positions.size(); ++i) {
        const Vec3& p = _positions[i];
        _normals[i] = Normalised(_normals[i]);
        low = {std::min(low.X, p.X), std::min(low.Y, p.Y), std::min(low.Z, p.Z)};
        high = {std::max(high.X, p.X), std::max(high.Y, p.Y), std::max(high.Z, p.Z)};
    }
    _mesh->SetPositions(_positions);
    _mesh->SetNormals(_normals);
    _mesh->Box = BoundsOf(low, high);
}

// If the model reaches below the ground, it is moved up.
void Person::ComputeRestPose() {
    // Starting at 0 means that a model above the ground is not lowered. If the lowest vertex is at
    // -0.1, the whole model rises by 0.1.
    float lowest = 0;
    for (const Vec3& v : _model->V) lowest = std::min(lowest, v.Z);
    for (std::size_t i = 0; i < _positions.size(); ++i)
        _positions[i] = GameData::ToEngine(_model->V[i] - Vec3{0, 0, lowest});
}

Person::PosePosition Person::CurrentPose() const {
    // With a step of 40 ms, a time of 100 ms gives pose 2.5: poses 2 and 3, blended half and half.
    // The limit stops at the last pose, where both indices are equal. A loop thus holds its last
    // pose for one step and does not blend it into the first.
    const float pose = std::clamp(_time * 1000 / static_cast<float>(std::max(_anim->Step, 1)), 0.0f,
                                  static_cast<float>(_anim->Frames - 1));
    const auto before = static_cast<std::size_t>(pose);
    return {before, std::min(before + 1, static_cast<std::size_t>(_anim->Frames) - 1),
            pose - static_cast<float>(before)};
}

// Estimates the box from the bones alone, which is much cheaper than moving all vertices. It can
// be larger than the exact box that UpdateMesh computes.
Bounds Person::BoxAroundPose() const {
    const auto [before, after, part] = CurrentPose();
    const auto poses = static_cast<std::size_t>(_anim->Frames);
    // Vertices without an animated bone stay in the model's box. If only the second bone of a vertex is not
    // animated, its weight is missing, and the vertex moves towards the origin.
    Bounds box = Joined(_model->Box, {});
    // The poses of one bone lie next to each other, so each step goes to the next bone.
    for (std::size_t first = 0; first < _anim->T.size(); first += poses) {
        const Vec3& from = _anim->T[first + before];
        const Vec3& to = _anim->T[first + after];
        // However the bone is turned, its vertices stay within Reach of it, so a cube with this
        // half size holds them.
        box = Joined(box, {GameData::ToEngine(from + (to - from) * part), Vec3::One() * _model->Reach});
    }
    return box;
}

void Person::ComputePose() {
    const auto [before, after, part] = CurrentPose();
    const auto poses = static_cast<std::size_t>(_anim->Frames);
    const auto bones = static_cast<std::size_t>(_anim->Bones);
    for (std::size_t bone = 0; bone < bones; ++bone) {
        const std::size_t first = bone * poses;
        const Vec3& from = _anim->T[first + before];
        const Vec3& to = _anim->T[first + after];
        const Quat rotation = Quat::Slerp(_anim->Q[first + before], _anim->Q[first + after], part);
        // Read from right to left: the model's matrix takes a vertex into the space of the bone,
        // and the placement puts it where the bone is in this pose. The placements are not
        // relative to a parent bone, so the order of the bones does not matter. Normalising the
        // rotation keeps the matrix from changing the size of the model.
        _boneMatrices[bone] = Mat4::Placement(from + (to - from) * part, Normalised(rotation), Vec3::One()) *
                              _model->Bones[bone];
    }
    // Index 65535 never passes, because an animation has at most 65535 bones.
    const auto isAnimated = [bones](int bone) { return bone >= 0 && static_cast<std::size_t>(bone) < bones; };
    const auto movedBy = [this](int bone, const Vec3& v) {
        return _boneMatrices[static_cast<std::size_t>(bone)].TransformPoint(v);
    };
    for (std::size_t i = 0; i < _positions.size(); ++i) {
        const auto& skin = _model->Vw[i];
        const Vec3& v = _model->V[i];
        // The weights mix the places to which the two bones would move the vertex: 0.7 at x = 1
        // and 0.3 at x = 2 give x = 1.3.
        Vec3 position = (isAnimated(skin.First) ? movedBy(skin.First, v) : v) * skin.FirstWeight;
        if (isAnimated(skin.Second)) position = position + movedBy(skin.Second, v) * skin.SecondWeight;
        _positions[i] = GameData::ToEngine(position);
    }
}

// ---- Appearance

void Person::Alpha(float alpha) {
    if (!_body) return;
    // The first call replaces the material for good, even if alpha later returns to 1. The texture
    // must be taken from the old material before that.
    if (!_fadingMaterial) {
        _fadingMaterial = Mats::Glass();
        _fadingMaterial->SetMainTexture(_body->MainMaterial()->MainTexture());
        _fadingMaterial->Set("_Glossiness", glossiness);
        _body->Materials = {_fadingMaterial};
    }
    _fadingMaterial->SetMainColour({1, 1, 1, std::clamp(alpha, 0.0f, 1.0f)});
}

// Also affects the renderers of other objects attached below the person. The pose is computed
// before the body is switched on, so no old pose appears.
void Person::Show(bool on) {
    // The mesh is not updated while the person is hidden.
    if (on && _anim && _body && !_body->IsEnabled()) ShowPose();
    for (const auto& renderer : Object()->GetAll<MeshRenderer>()) renderer->SetEnabled(on);
}

}  // namespace Velmora::World
