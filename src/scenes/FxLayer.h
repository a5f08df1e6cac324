// The particles of one node of an effect scene. They are born on the player's clock, so it doesn't matter how
// many frames there are, and stand in the world as one mesh for each emitter.
#pragma once

#include <string>
#include <vector>

#include "scenes/EffectPlayer.h"
#include "scenes/FxParticle.h"

namespace Velmora::World {

class FxLayer : public Platform::Component {
  public:
    using Particles = std::shared_ptr<const EffectNode>;

    static Platform::Ref<FxLayer> Attach(const Platform::Ref<Platform::SceneObject>& go,
                                         const Particles& node, const Platform::Ref<EffectPlayer>& player) {
        return go->Add<FxLayer>(node, player);
    }
    FxLayer(Particles node, const Platform::Ref<EffectPlayer>& player)
        : Player(player), _node(std::move(node)) {}
    // The copy has particles of its own.
    FxLayer(const FxLayer& other) : Component(other), Player(other.Player), _node(other._node) {}

    // A white one for what is missing. The depth is how many slices or frames it holds side by side.
    static Platform::Asset<Platform::Texture2D> Texture(const std::string& name, int& depth);

    Platform::Ref<EffectPlayer> Player;

    void Restart();

    void OnFirstActive() override;
    void OnEnabled() override { SetShown(true); }
    void OnDisabled() override { SetShown(false); }
    void OnDestroyed() override;
    void LateUpdate() override;
    void Retarget(const Platform::CopyMap& copies) override { copies.Redirect(Player); }

  private:
    struct Em {
        const FxEmitter* E;
        Platform::Ref<Platform::SceneObject>
            Shown;  // at the root of the scene: its vertices are in the world
        Platform::Asset<Platform::Mesh> Mesh;
        Platform::Asset<Platform::Material> Mat;
        std::vector<FxParticle> Live;  // the oldest first
        float Next;                    // when the next ones are born
        int Emits = 0, Counter = 0;
        int Depth = 1;
        bool VolLerp = false;  // the shader blends the slices
        std::string Tag;
        bool Log = false;
        std::size_t LogMark = 0;
    };
    // What all particles of a frame have in common.
    struct View {
        float T;
        Platform::Colour Tint;  // of the layer
        Platform::Mat4 ToWorld;
        Platform::Quat Rotation;
        float Scale;
        Platform::Vec3 Eye, Right, Up, Forward;  // of the camera
    };

    void SetShown(bool shown);
    void Emit(Em& em, float t) const;
    View ViewOf(const Platform::SceneObject& camera, float t) const;
    void Draw(Em& em, const View& view);
    void AddQuad(const Em& em, const FxParticle& p, const View& view);

    std::string Describe(const Em& em) const;
    void Trace(Em& em, const View& view, bool isEmitting) const;

    Particles _node;
    std::vector<Em> _ems;
    float _lastT = -1;

    // Used anew by each emitter and frame.
    struct Quad {
        Platform::Vec3 Corners[4];
        Platform::Colour Col;
        float U0, U1, W;
    };
    std::vector<Quad> _quads;
    std::vector<std::pair<float, std::uint32_t>> _order;  // minus the distance, and which quad
    std::vector<Platform::Vec3> _positions, _uv;
    std::vector<Platform::Colour> _colours;
    std::vector<std::uint32_t> _triangles;
};

}  // namespace Velmora::World
