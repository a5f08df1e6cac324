// Plays an effect scene: moves its objects by their tracks, and starts again or destroys the scene at its
// end. While this component is disabled, objects do not change, but particles that have started go on.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/drawing/MeshRenderer.h"
#include "scenes/EffectNode.h"

namespace Velmora::World {

class EffectPlayer : public Platform::Component {
  public:
    // The scene object of one node.
    struct Part {
        Platform::Ref<Platform::SceneObject> T;
        Platform::Vec3 Pos, Scale;  // the pose without tracks, in engine space, relative to the parent
        Platform::Quat Rot;
        std::shared_ptr<const EffectNode> Node;
        Platform::Ref<Platform::MeshRenderer> R;  // empty if the node has no triangles
        Platform::Asset<Platform::Material> Mat;
        bool SharedMat = false;        // Mat belongs to Mats::FxMesh, and must not be changed
        Platform::Colour Tint = Rest;  // the colour that R draws with now, if Mat is shared
        // If the texture moves, the part needs a mesh of its own, with new texture coordinates in each frame.
        Platform::Asset<Platform::Mesh> Mesh;
        std::vector<Platform::Vec2> UvBuf;
    };

    static constexpr int Layer = 2;                                  // the layer of all effects' objects
    static constexpr Platform::Colour Rest{0.5f, 0.5f, 0.5f, 0.5f};  // a tint that does not change a texture

    std::vector<Part> Parts;  // parents before their children
    std::string File;         // the path of the scene, for the log
    float Length = 1;         // the length of the scene in seconds
    bool Loop = false;
    float Fade = 1;  // a factor for the alpha of all parts and particles

    double Time0 = -1;  // the game time in seconds at which the scene started, or -1 before its first frame
    float TimeMs() const;  // the milliseconds since Time0, or 0 before the first frame

    // ---- The log for developers. The start word "-fxlog TEXT" switches it on for names that contain the
    // text

    static bool FxLog();  // whether the log is on for any name
    // Whether the log is on for the effect or object with this name.
    static bool FxLogMatch(std::string_view text);

    void Update() override;
    void Retarget(const Platform::CopyMap& copies) override;

  private:
    // These functions show a part in the state that it has `t` seconds after the start.
    void Animate(Part& part, float t) const;
    static void MoveTexture(Part& part, float t);
    void SetTint(Part& part, float t) const;
};

}  // namespace Velmora::World
