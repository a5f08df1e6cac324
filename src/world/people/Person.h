// Shows a pedestrian, and plays the animations that the game logic chooses. Moving the person along the
// street is the game logic's own task.
#pragma once

#include <future>
#include <string>
#include <vector>

#include "platform/drawing/MeshRenderer.h"
#include "world/people/People.h"

namespace Velmora::World {

class Person final : public Platform::Component {
  public:
    // Reads the files of a person and of some actions on a worker thread. If this has not been done, Make and
    // Play read them, which can take longer than a frame.
    static std::future<void> Prepare(int personId, std::vector<std::string> actions);
    // Creates a person below `parent`, standing still. Returns null if there is no such person, or if the
    // model cannot be used.
    static Platform::Ref<Person> Make(int personId, const Platform::Ref<Platform::SceneObject>& parent);

    // ---- Actions, such as "walk". Each one is an animation of the person's set.

    // Whether the current action starts again at its end. If there are idle actions, they follow instead.
    bool Loop = true;
    // Starts an action. Returns false and changes nothing if the person cannot do it.
    bool Play(const std::string& action, bool loop);
    // Plays these idle actions one after another, again and again. They also continue after any action that
    // Play starts later. An empty list ends this.
    void Idle(const std::vector<std::string>& actions);
    // The duration of the current action in seconds, or 0 if there is none.
    float Length() const { return _anim ? _anim->Length() : 0; }
    // The duration of any action in seconds, or 0 if the person cannot do it.
    float LengthOf(const std::string& action) const;
    // Whether the current action has ended, or there is none. An action that loops never ends.
    bool Done() const { return !_anim || (!Loop && _time >= Length()); }
    // Returns the position of the root bone in the first or the last pose of an action, in the space of the
    // person's object, with the height 0. It tells how far an action moves the person away from the object's
    // position.
    Platform::Vec3 RootAt(const std::string& action, bool last) const;

    // ---- Appearance

    void Alpha(float alpha);  // makes the person transparent: 0 is invisible, 1 opaque
    void Show(bool on);       // shows or hides the person, who continues the current action while hidden

    // Continues the current action. If there is a main camera, the vertices are only computed while the mesh
    // or its shadow is drawn. At other times, they stay as they are, and the bounds of the mesh are larger
    // than necessary.
    void Update() override;

  private:
    // Returns the animation for an action, or nullptr if the person cannot do it.
    const People::Anim* Find(const std::string& action) const;
    // The time of the animation as a position between two of its poses.
    struct PosePosition {
        std::size_t Before, After;  // the indices of the poses
        float Part;                 // from 0 (Before) to 1 (After)
    };
    PosePosition CurrentPose() const;
    // Returns a box that contains the current pose. This takes much less time than the pose itself.
    Platform::Bounds BoxAroundPose() const;
    void ComputeRestPose();  // sets _positions to the vertices of the model, as it is without an animation
    void ComputePose();      // sets _positions for the current time of the animation
    void UpdateMesh();       // copies _positions to the mesh, with their normals and bounds
    void ShowPose();         // brings the mesh to the current time of the animation

    const People::ModelData* _model = nullptr;
    std::string _animationSet;
    Platform::Asset<Platform::Mesh> _mesh;
    Platform::Ref<Platform::MeshRenderer> _body;
    Platform::Asset<Platform::Material> _fadingMaterial;  // null until the first call of Alpha
    // For each bone: the matrix that moves its vertices from the rest pose to the current pose.
    std::vector<Platform::Mat4> _boneMatrices;
    // The vertices of the current pose, in engine space.
    std::vector<Platform::Vec3> _positions;
    std::vector<Platform::Vec3> _normals;
    const People::Anim* _anim = nullptr;  // the animation of the current action
    float _time = 0;                      // seconds since the animation started
    bool _isMeshOld = false;              // whether the mesh still shows an earlier time of the animation
    std::uint64_t _lastDrawn = 0;         // the last frame in which the mesh or its shadow was drawn
    std::vector<std::string> _idleActions;
    std::size_t _idleIndex = 0;
};

}  // namespace Velmora::World
