// The particles of one node of an older effect. They are born at fixed times of the player's clock, so the
// frame rate does not change the effect. Each emitter draws its particles as one mesh.
#pragma once

#include <string>
#include <vector>

#include "scenes/EffectPlayer.h"
#include "scenes/FxParticle.h"

namespace Velmora::World {

class FxLayer : public Platform::Component {
  public:
    using NodePointer = std::shared_ptr<const EffectNode>;

    // Adds the particles of a node to the scene object `go` of that node.
    static Platform::Ref<FxLayer> Attach(const Platform::Ref<Platform::SceneObject>& go,
                                         const NodePointer& node, const Platform::Ref<EffectPlayer>& player) {
        return go->Add<FxLayer>(node, player);
    }
    FxLayer(NodePointer node, const Platform::Ref<EffectPlayer>& player)
        : Player(player), _node(std::move(node)) {}
    // Copies the effect, but not the particles that are alive.
    FxLayer(const FxLayer& other) : Component(other), Player(other.Player), _node(other._node) {}

    // Returns the texture of this name, or a white texture if there is none. Sets `depth` to the number of
    // its slices (see SlicedTexture).
    static Platform::Asset<Platform::Texture2D> Texture(const std::string& name, int& depth);

    Platform::Ref<EffectPlayer> Player;  // the layer uses its clock and its Fade

    // Removes all particles and starts again with the first burst.
    void Restart();

    void OnFirstActive() override;
    void OnEnabled() override { SetVisible(true); }
    void OnDisabled() override { SetVisible(false); }
    void OnDestroyed() override;
    void LateUpdate() override;
    void Retarget(const Platform::CopyMap& copies) override { copies.Redirect(Player); }

  private:
    struct Emitter {
        const FxEmitter* Definition;
        // Draws the particles. It is not below the object of the layer, because its mesh is in world space.
        Platform::Ref<Platform::SceneObject> Object;
        Platform::Asset<Platform::Mesh> Mesh;
        Platform::Asset<Platform::Material> Mat;
        std::vector<FxParticle> Particles;  // the living particles in the order of their births
        float NextBurst;                    // milliseconds on the player's clock
        int Bursts = 0;                     // the number of bursts so far
        int NextPoint = 0;                  // the next point of the shape (see FxParticle::Spawn)
        int Slices = 1;                     // the number of slices in the texture
        bool BlendsSlices = false;          // whether the shader blends neighbouring slices

        // ---- For the log (see EffectPlayer::FxLogMatch)

        std::string LogName;
        bool IsLogged = false;
        std::size_t NextLogTime = 0;  // how many of the times for "FXCOUNT" lines have passed
    };
    // Everything that the particles need to know of the current frame, in world space.
    struct FrameView {
        float Time;                    // milliseconds on the player's clock
        Platform::Colour LayerColour;  // the value of LayerColor and LayerAlpha at this time
        Platform::Mat4 LayerToWorld;
        Platform::Quat LayerRotation;
        float LayerScale;
        Platform::Vec3 CameraPosition, CameraRight, CameraUp, CameraForward;
    };

    void SetVisible(bool isVisible);
    // Returns the view for a frame at this time on the player's clock.
    FrameView ViewAt(float time, const Platform::SceneObject& camera) const;
    // Creates the particles of all bursts up to this time, except those that have died since.
    void Emit(Emitter& emitter, float time) const;
    // Fills the mesh of an emitter with a rectangle for each visible particle.
    void UpdateMesh(Emitter& emitter, const FrameView& view);
    // Adds the rectangle of a particle to _quads, unless the camera cannot see it.
    void AddQuad(const Emitter& emitter, const FxParticle& particle, const FrameView& view);

    // ---- The log for developers (FxLayerTrace.cpp)

    std::string Describe(const Emitter& emitter) const;
    void LogState(Emitter& emitter, const FrameView& view, bool isEmitting) const;

    NodePointer _node;
    std::vector<Emitter> _emitters;
    float _lastTime = -1;  // FrameView::Time of the last frame

    // ---- Buffers of UpdateMesh. They are fields only so that their memory is used again

    struct Quad {
        Platform::Vec3 Corners[4];
        Platform::Colour Colour;
        float Left, Right;        // the edges of the visible part of the texture, from 0 to 1
        float AnimationPosition;  // 0 and 1 are the first slice; for shaders that blend neighbouring slices
    };
    std::vector<Quad> _quads;
    // The order in which the quads are drawn: minus the distance to the camera, and the index of the quad.
    std::vector<std::pair<float, std::uint32_t>> _order;
    std::vector<Platform::Vec3> _positions, _uv;
    std::vector<Platform::Colour> _colours;
    std::vector<std::uint32_t> _triangles;
};

}  // namespace Velmora::World
