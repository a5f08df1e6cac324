#include "world/people/Person.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"
#include "platform/core/Time.h"

namespace Velmora::World {

using namespace Platform;

static constexpr float glossiness = 0.15f;

static std::string PictureOf(const People::Entry& entry) { return "person/tex/" + entry.Tex + ".png"; }
static std::string NameIn(const std::string& set, const std::string& action) { return set + "_" + action; }

std::future<void> Person::Prepare(int personId, std::vector<std::string> actions) {
    return WorkerPool::Shared().Run([personId, actions = std::move(actions)] {
        const People::Entry* entry = People::Find(personId);
        if (!entry) return;
        People::Model(entry->Model);
        GameData::FetchPng(PictureOf(*entry));
        for (const std::string& action : actions) People::Animation(NameIn(entry->Ani, action));
    });
}

Ref<Person> Person::Make(int personId, const Ref<SceneObject>& parent) {
    const People::Entry* entry = People::Find(personId);
    const People::ModelData* model = entry ? People::Model(entry->Model) : nullptr;
    if (!model || model->V.empty() || model->Bones.empty()) return {};
    const auto object = SceneObject::Create(fmt::format("person {} {}", personId, entry->Model), parent);
    const auto person = object->Add<Person>();
    person->_m = model;
    person->_set = entry->Ani;
    person->_bm.resize(model->Bones.size());
    person->_out.resize(model->V.size());
    person->_mesh = Platform::Make<Mesh>(entry->Model);
    person->_mesh->IsDynamic = true;
    person->Rest();
    person->ShowShape();
    person->_mesh->SetUv0(model->Uv);
    person->_mesh->SetTriangles(model->I);

    const auto look = Mats::Standard();
    look->SetMainTexture(GameData::Png(PictureOf(*entry)));
    look->Set("_Glossiness", glossiness);
    const auto body = SceneObject::Create("body", object);
    body->SetLocalRotation(Quat::AngleAxis(180, Vec3::Up()));
    person->_body = body->Add<MeshRenderer>(person->_mesh, look);
    return person;
}

// ---- Actions

const People::Anim* Person::Find(const std::string& action) const {
    return People::Animation(NameIn(_set, action));
}

bool Person::Play(const std::string& action, bool loop) {
    const People::Anim* anim = Find(action);
    if (!anim || anim->Bones > static_cast<int>(_m->Bones.size())) return false;
    _anim = anim;
    _t = 0;
    Loop = loop;
    return true;
}

void Person::Idle(const std::vector<std::string>& actions) {
    _idle.clear();
    _idleAt = 0;
    std::ranges::copy_if(actions, std::back_inserter(_idle),
                         [this](const auto& action) { return Find(action); });
    if (!_idle.empty()) Play(_idle[0], false);
}

float Person::LengthOf(const std::string& action) const {
    const People::Anim* anim = Find(action);
    return anim ? anim->Length() : 0;
}

Vec3 Person::RootAt(const std::string& action, bool last) const {
    const People::Anim* anim = Find(action);
    if (!anim || anim->T.empty()) return {};
    const Vec3& root = anim->T[last ? static_cast<std::size_t>(anim->Frames - 1) : 0];
    return {-root.X, 0, -root.Y};
}

void Person::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "Person", Profiler::UpdateSuffix);
    if (!_anim) return;
    const Perf::Span span(Perf::Npc);
    _t += Time::Delta();
    if (const float length = Length(); _t >= length) {
        if (!_idle.empty()) {
            _idleAt = (_idleAt + 1) % _idle.size();
            Play(_idle[_idleAt], false);
        } else {
            _t = Loop ? std::fmod(_t, std::max(length, 0.001f)) : length;
        }
    }
    if (_body && _body->IsEnabled()) ShowPose();
}

// ---- Shape

void Person::ShowPose() {
    Skin();
    ShowShape();
}

// What the mesh could work out by itself, without the copies that it would make in every frame.
void Person::ShowShape() {
    _normals.assign(_out.size(), {});
    const std::vector<std::uint32_t>& corners = _m->I;
    for (std::size_t i = 0; i + 2 < corners.size(); i += 3) {
        const std::uint32_t a = corners[i], b = corners[i + 1], c = corners[i + 2];
        const Vec3 normal = Cross(_out[b] - _out[a], _out[c] - _out[a]);
        for (const std::uint32_t corner : {a, b, c}) _normals[corner] = _normals[corner] + normal;
    }
    Vec3 low = _out[0], high = low;
    for (std::size_t i = 0; i < _out.size(); ++i) {
        const Vec3& p = _out[i];
        _normals[i] = Normalised(_normals[i]);
        low = {std::min(low.X, p.X), std::min(low.Y, p.Y), std::min(low.Z, p.Z)};
        high = {std::max(high.X, p.X), std::max(high.Y, p.Y), std::max(high.Z, p.Z)};
    }
    _mesh->SetPositions(_out);
    _mesh->SetNormals(_normals);
    _mesh->Box = BoundsOf(low, high);
}

// As the model was made, but standing on the ground.
void Person::Rest() {
    float lowest = 0;
    for (const Vec3& v : _m->V) lowest = std::min(lowest, v.Z);
    for (std::size_t i = 0; i < _out.size(); ++i) _out[i] = GameData::ToEngine(_m->V[i] - Vec3{0, 0, lowest});
}

void Person::Skin() {
    const float frame = std::clamp(_t * 1000 / static_cast<float>(std::max(_anim->Step, 1)), 0.0f,
                                   static_cast<float>(_anim->Frames - 1));
    const auto from = static_cast<std::size_t>(frame);
    const std::size_t frames = static_cast<std::size_t>(_anim->Frames), to = std::min(from + 1, frames - 1);
    const float part = frame - static_cast<float>(from);
    const auto bones = static_cast<std::size_t>(_anim->Bones);
    for (std::size_t b = 0; b < bones; ++b) {
        const std::size_t first = b * frames;
        const Vec3 &a = _anim->T[first + from], &z = _anim->T[first + to];
        const Quat turn = Quat::Slerp(_anim->Q[first + from], _anim->Q[first + to], part);
        _bm[b] = Mat4::Placement(a + (z - a) * part, Normalised(turn), Vec3::One()) * _m->Bones[b];
    }
    const auto moves = [bones](int bone) { return bone >= 0 && static_cast<std::size_t>(bone) < bones; };
    for (std::size_t i = 0; i < _out.size(); ++i) {
        const auto& skin = _m->Vw[i];
        const Vec3& v = _m->V[i];
        Vec3 at = (moves(skin.First) ? _bm[static_cast<std::size_t>(skin.First)].TransformPoint(v) : v) *
                  skin.FirstWeight;
        if (moves(skin.Second))
            at = at + _bm[static_cast<std::size_t>(skin.Second)].TransformPoint(v) * skin.SecondWeight;
        _out[i] = GameData::ToEngine(at);
    }
}

// ---- Looks

void Person::Alpha(float a) {
    if (!_body) return;
    if (!_fadeMat) {
        _fadeMat = Mats::Glass();
        _fadeMat->SetMainTexture(_body->MainMaterial()->MainTexture());
        _fadeMat->Set("_Glossiness", glossiness);
        _body->Materials = {_fadeMat};
    }
    _fadeMat->SetMainColour({1, 1, 1, std::clamp(a, 0.0f, 1.0f)});
}

void Person::Show(bool on) {
    if (on && _anim && _body && !_body->IsEnabled()) ShowPose();
    for (const auto& shown : Object()->GetAll<MeshRenderer>()) shown->SetEnabled(on);
}

}  // namespace Velmora::World
