// A pedestrian: stands, walks and fades as the game logic says.
#pragma once

#include <future>
#include <string>
#include <vector>

#include "platform/drawing/MeshRenderer.h"
#include "world/people/People.h"

namespace Velmora::World {

class Person final : public Platform::Component {
  public:
    // Reads in the background what such a person and these actions need. All below works without, too, but
    // then a frame waits for the disk.
    static std::future<void> Prepare(int personId, std::vector<std::string> actions);
    // None for one that the game data does not have.
    static Platform::Ref<Person> Make(int personId, const Platform::Ref<Platform::SceneObject>& parent);

    bool Loop = true;
    // False, and nothing changes, without such an action.
    bool Play(const std::string& action, bool loop);
    // One after the other, for ever.
    void Idle(const std::vector<std::string>& actions);
    float Length() const { return _anim ? _anim->Length() : 0; }  // seconds
    float LengthOf(const std::string& action) const;
    bool Done() const { return !_anim || (!Loop && _t >= Length()); }
    // Where an action's first or last pose has taken the root, seen from the person.
    Platform::Vec3 RootAt(const std::string& action, bool last) const;

    void Alpha(float a);
    void Show(bool on);

    void Update() override;

  private:
    const People::Anim* Find(const std::string& action) const;
    void Skin();
    void Rest();
    void ShowPose();
    void ShowShape();

    const People::ModelData* _m = nullptr;
    std::string _set;
    Platform::Asset<Platform::Mesh> _mesh;
    Platform::Ref<Platform::MeshRenderer> _body;
    Platform::Asset<Platform::Material> _fadeMat;
    std::vector<Platform::Mat4> _bm;   // by bone: from rest to now
    std::vector<Platform::Vec3> _out;  // the vertices, in the engine's space
    std::vector<Platform::Vec3> _normals;
    const People::Anim* _anim = nullptr;
    float _t = 0;
    std::vector<std::string> _idle;
    std::size_t _idleAt = 0;
};

}  // namespace Velmora::World
