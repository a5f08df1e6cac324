// A playing effect: a tree of nodes, each of which turns the effect clock into its place, its texture's
// values, and for a layer of particles into the time in which it emits.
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

// A controller of one value.
class FxFloatRt {
  public:
    explicit FxFloatRt(const FxFloatDef& def) : D(&def) { Time.Cycle10 = def.Cycle10; }

    const FxFloatDef* D;
    FxCtlTime Time;
    float V48 = 0;  // as last updated

    void Start(std::uint32_t now);
    void Update(std::uint32_t now);

  private:
    std::uint32_t _cur = 0;
};

// Times are milliseconds of the effect clock, and wrap. For the main thread.
class FxNode {
  public:
    explicit FxNode(std::shared_ptr<const FxNodeDef> d, FxNode* parent = nullptr);
    FxNode(const FxNode&) = delete;
    FxNode& operator=(const FxNode&) = delete;

    const std::shared_ptr<const FxNodeDef> D;
    FxNode* const Parent;
    std::vector<std::unique_ptr<FxNode>> Children;

    Mat33 R2C;
    Platform::Vec3 T50, S5C;
    Mat34 D8{}, W108{};  // in its parent, and in the world
    bool A0;             // without it nothing of it and below it is shown
    bool VisOn = true;   // by its visibility keys

    std::array<std::optional<FxFloatRt>, 5> Uv40;  // offset u and v, tiling u and v, angle
    std::optional<FxFloatRt> Alpha15C;
    std::optional<std::array<std::optional<FxFloatRt>, 4>> MtlCtl;

    bool HasSpeedTint = false;
    float Tint158 = 0;          // its alpha
    std::uint32_t Tint17C = 0;  // 0xAARRGGBB

    // ---- Of an effect, which times the layers right below it

    bool IsFx = false;
    std::uint32_t T1C0 = 0, T1C4 = 0;  // time since its start, and when that was
    std::uint32_t Len1C8 = 0;
    std::uint8_t B1BC = 0;  // holds its time
    std::uint8_t B1BD = 0;  // has ended with its particles
    std::uint8_t B1BE = 0;  // lives on past its length
    std::uint8_t B1BF = 0;  // repeats
    const FxFxDef* FxD = nullptr;

    // ---- Of a layer of particles

    const FxLayerDef* LayerD = nullptr;
    bool B190 = false, B191 = false;  // emits; has particles to show
    std::uint32_t T194 = 0;           // since it began to emit
    std::uint32_t T198 = NotYet;      // the same when it ended
    std::vector<FxEmitter> Emitters;

    // ---- For all of the tree

    std::uint32_t DDCDAC() const;  // its length
    void SetCycleD9A82A(std::uint32_t cycle);
    void Start(std::uint32_t now);
    // With its particles so far into their time already.
    void StartAt(std::uint32_t now, std::uint32_t offsetMs);
    void UpdateD97CF6(std::uint32_t now, const FxCam& cam);

    // ---- For this node

    // Moves an effect's time on; false once it has ended.
    bool DE0E10(std::uint32_t now);
    // A layer's state at a time of its effect.
    void E0DAF3(std::uint32_t t);
    // Moves a layer's particles on.
    void DE0171(const Mat34& view);
    std::uint32_t DE0261() const { return 0xFFFFFFFF; }

    // The triangles that it shows, or none.
    const FxTriData* Triangles() const { return _shape ? _shape->Tri.get() : nullptr; }
    bool IsShape() const { return _shape != nullptr; }

    // Calls use(node) for this node and all below it, parents first.
    template <class F> void ForEach(F use) {
        use(*this);
        for (const auto& child : Children) child->ForEach(use);
    }

  private:
    static constexpr std::uint32_t NotYet = 0xFFFFFFFF;

    // Calls use(controller) for each that there is.
    template <class F> void ForEachFloat(F use);
    void DE12AA(std::uint32_t now, std::uint32_t offsetMs);
    void RestartControllers(std::uint32_t now);
    void UpdateVisibility(std::uint32_t now);
    void D9C008(int mode, const FxCam& cam);
    bool AnyAlive() const;

    FxCtlTime _prs, _vis;
    FxKeysEval::Cursors _c40{}, _c44{}, _c48{};
    std::uint32_t _visCur = 0;
    const FxShapeDef* _shape;
    const FxBillboardDef* _billboard;
};

}  // namespace Velmora::World::FxPcSys
