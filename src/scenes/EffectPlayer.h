// Plays a scene that was built: moves its parts by their tracks, and ends or repeats it. Off, it leaves the
// scene as it was built.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/drawing/MeshRenderer.h"
#include "scenes/EffectNode.h"

namespace Velmora::World {

class EffectPlayer : public Platform::Component {
  public:
    // One node's object, with its place at rest.
    struct Part {
        Platform::Ref<Platform::SceneObject> T;
        Platform::Vec3 Pos, Scale;
        Platform::Quat Rot;
        std::shared_ptr<const EffectNode> Node;
        Platform::Ref<Platform::MeshRenderer> R;  // or none
        Platform::Asset<Platform::Material> Mat;
        bool SharedMat = false;
        Platform::Colour Tint = Rest;          // as last set
        Platform::Asset<Platform::Mesh> Mesh;  // of this player alone, where texture coordinates move
        std::vector<Platform::Vec2> UvBuf;
    };

    static constexpr int Layer = 2;                                  // of all effects' objects
    static constexpr Platform::Colour Rest{0.5f, 0.5f, 0.5f, 0.5f};  // shows textures as they are

    std::vector<Part> Parts;  // parents before children
    std::string File;
    float Length = 1;  // seconds
    bool Loop = false;
    float Fade = 1;  // factor for the alpha of all parts and particles

    double Time0 = -1;  // of its first frame, on the game's clock; -1 before it
    float TimeMs() const;

    // ---- The start word "-fxlog", and the word after it, which the names of what is traced contain

    static bool FxLog();
    static bool FxLogMatch(std::string_view text);

    void Update() override;
    void Retarget(const Platform::CopyMap& copies) override;

  private:
    void Play(Part& part, float t) const;
    static void MoveTexture(Part& part, float t);
    void SetTint(Part& part, float t) const;
};

}  // namespace Velmora::World
