// The nodes of a playing effect. In each frame, every node computes its position, its texture's values and
// its visibility from the effect clock; particle layers also update their emitters.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "effects/FxCam.h"
#include "effects/playing/FxEmitter.h"
#include "effects/playing/FxKeysEval.h"
#include "formats/effects/FxDefs.h"

namespace Velmora::World::FxPcSys {

// Changes one number over time. The definition must have keys.
class FxFloatController {
  public:
    explicit FxFloatController(const FxFloatDef& definition) : _definition(&definition) {
        _time.Cycle = definition.Cycle;
    }

    float Value = 0;  // as of the last update (PC game: 48)

    void Start(std::uint32_t now);
    void Update(std::uint32_t now);
    void SetCycle(FxCycle cycle) { _time.Cycle = cycle; }

  private:
    const FxFloatDef* _definition;
    FxCtlTime _time;
    std::uint32_t _cursor = 0;
};

// Times are milliseconds on the effect clock and wrap around; coordinates are in game space. Main thread
// only. "(PC game: 2C)" gives the offset of a field in the PC program's object.
class FxNode {
  public:
    // Creates a node and all nodes below it.
    explicit FxNode(std::shared_ptr<const FxNodeDef> definition, FxNode* parent = nullptr);
    FxNode(const FxNode&) = delete;
    FxNode& operator=(const FxNode&) = delete;

    const std::shared_ptr<const FxNodeDef> Definition;
    FxNode* const Parent;
    std::vector<std::unique_ptr<FxNode>> Children;

    Mat33 Rotation;           // relative to its parent (PC game: 2C)
    Platform::Vec3 Position;  // relative to its parent (PC game: 50)
    Platform::Vec3 Scale;     // relative to its parent (PC game: 5C)
    Mat34 ToParent{};         // Rotation, Position and Scale as one matrix (PC game: D8)
    Mat34 ToWorld{};          // from its own space to the world (PC game: 108)
    bool IsActive;            // if not, neither this node nor those below it are shown (PC game: A0)
    bool IsVisible = true;    // set by visibility keys; if false, this node and those below it are hidden

    // Offset u and v, tiling u and v, and the angle of the texture (PC game: 40).
    std::array<std::optional<FxFloatController>, 5> Uv;
    std::optional<FxFloatController> Alpha;  // the alpha of the texture (PC game: 15C)
    std::optional<std::array<std::optional<FxFloatController>, 4>> MaterialValues;

    // The colour that the car's speed gives to this node.
    bool HasSpeedTint = false;
    float SpeedTintAlpha = 0;     // may be above 1, unlike the alpha of SpeedTint (PC game: 158)
    std::uint32_t SpeedTint = 0;  // 0xAARRGGBB (PC game: 17C)

    // ---- Effects: nodes that time the particle layers right below them

    const FxFxDef* EffectDefinition = nullptr;  // null if this node is no effect
    std::uint32_t EffectTime = 0;               // the time since EffectStart (PC game: 1C0)
    std::uint32_t EffectStart = 0;              // when the effect started (PC game: 1C4)
    std::uint32_t EffectLength = 0;             // the time until the effect ends or repeats (PC game: 1C8)
    std::uint8_t B1BC = 0;                      // while a game logic sets it, the effect's time stands still
    bool HasEnded = false;                      // its time and its particles are over (PC game: 1BD)
    bool OutlivesLength = false;                // if set, the effect does not end by itself (PC game: 1BE)
    bool Repeats = false;  // if set, the effect starts again after EffectLength (PC game: 1BF)

    // ---- Particle layers

    const FxLayerDef* LayerDefinition = nullptr;  // null if this node is no particle layer
    bool Emits = false;           // whether the layer creates particles in this frame (PC game: 190)
    bool ShowsParticles = false;  // whether its particles are updated and drawn in this frame (PC game: 191)
    std::uint32_t LayerTime = 0;  // the time since the layer began to emit (PC game: 194)
    bool HasEmittedLast = false;  // whether the last emission, at EmitsUntil, is done (PC game: 198)
    std::vector<FxEmitter> Emitters;

    // ---- For this node and all below it

    // Returns the length of the longest effect or controller (PC game: DDCDAC).
    std::uint32_t TotalLength() const;
    // Overrides the cycles of all controllers. FxCycle::Repeat also repeats all effects (PC game: D9A82A).
    void SetCycle(FxCycle cycle);
    // Starts all controllers and effects.
    void Start(std::uint32_t now);
    // Like Start, but the particles, unlike the controllers, are already `offset` into their time.
    void StartAt(std::uint32_t now, std::uint32_t offset);
    // Updates everything but the particles (PC game: D97CF6).
    void Update(std::uint32_t now, const FxCam& camera);
    // Calls use(node), parents first.
    template <class F> void ForEach(F use) {
        use(*this);
        for (const auto& child : Children) child->ForEach(use);
    }

    // ---- For this node alone

    // Advances the time of an effect. Returns false when the effect has ended (PC game: DE0E10).
    bool AdvanceEffect(std::uint32_t now);
    // Tells a particle layer the time of its effect, which decides whether it emits (PC game: E0DAF3).
    void SetEffectTime(std::uint32_t effectTime);
    // Creates, moves and removes the particles of a layer (PC game: DE0171).
    void UpdateParticles(const Mat34& view);

    // Returns the triangles that this node shows, or null.
    const FxTriData* Triangles() const { return _shape ? _shape->Triangles.get() : nullptr; }
    bool IsShape() const { return _shape != nullptr; }

  private:
    // Calls use(controller) for all controllers of numbers.
    template <class F> void ForEachFloat(F use);
    // Starts an effect again, `offset` into its time and without particles (PC game: DE12AA).
    void RestartEffect(std::uint32_t now, std::uint32_t offset);
    void RestartControllers(std::uint32_t now);
    void UpdateVisibility(std::uint32_t now);
    // Turns a billboard so that its front, or in some modes its back, faces the camera (PC game: D9C008).
    void FaceCamera(int mode, const FxCam& camera);
    bool HasParticles() const;

    FxCtlTime _placementTime, _visibilityTime;
    FxKeysEval::Cursors _positionCursors{}, _rotationCursors{}, _scaleCursors{};
    std::size_t _visibilityKey = 0;  // the index of the visibility key that applies now
    const FxShapeDef* _shape;
    const FxBillboardDef* _billboard;
};

}  // namespace Velmora::World::FxPcSys
