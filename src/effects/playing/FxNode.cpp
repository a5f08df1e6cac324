#include "effects/playing/FxNode.h"

#include <algorithm>
#include <cmath>

namespace Velmora::World::FxPcSys {

using Platform::Vec3;

void FxFloatRt::Start(std::uint32_t now) {
    Time.StartD84A24(now);
    _cur = 0;
}

void FxFloatRt::Update(std::uint32_t now) {
    Time.D84A66(*D, now);
    V48 = FxKeysEval::D7E369(Time.T24, *D->Keys40, _cur);
}

// ---- Making

// A live controller for one of the file that has keys.
static void Fill(std::optional<FxFloatRt>& slot, const std::shared_ptr<const FxFloatDef>& definition) {
    if (definition && definition->Keys40) slot.emplace(*definition);
}
template <std::size_t N>
static void Fill(std::array<std::optional<FxFloatRt>, N>& slots,
                 const std::array<std::shared_ptr<const FxFloatDef>, N>& definitions) {
    for (std::size_t i = 0; i < N; ++i) Fill(slots[i], definitions[i]);
}

FxNode::FxNode(std::shared_ptr<const FxNodeDef> d, FxNode* parent)
    : D(std::move(d)),
      Parent(parent),
      R2C(D->R2C),
      T50(D->T50),
      S5C(D->S5C),
      A0(D->BA0 != 0),
      FxD(dynamic_cast<const FxFxDef*>(D.get())),
      LayerD(dynamic_cast<const FxLayerDef*>(D.get())),
      _shape(dynamic_cast<const FxShapeDef*>(D.get())),
      _billboard(dynamic_cast<const FxBillboardDef*>(D.get())) {
    if (D->PrsA8) _prs.Cycle10 = D->PrsA8->Cycle10;
    if (D->VisA4) _vis.Cycle10 = D->VisA4->Cycle10;
    if (D->TexC0) {
        Fill(Uv40, D->TexC0->Uv40);
        Fill(Alpha15C, D->TexC0->Alpha15C);
    }
    if (D->Mtl) Fill(MtlCtl.emplace(), D->Mtl->Ctl);
    if (FxD) {
        IsFx = true;
        Len1C8 = FxD->Length1C8;
        B1BE = FxD->B1BE;
    }
    if (LayerD)
        for (const auto& emitter : LayerD->Emitters1C0) Emitters.emplace_back(*emitter);
    for (const auto& child : D->Children) Children.push_back(std::make_unique<FxNode>(child, this));
}

template <class F> void FxNode::ForEachFloat(F use) {
    for (auto& slot : Uv40)
        if (slot) use(*slot);
    if (Alpha15C) use(*Alpha15C);
    if (!MtlCtl) return;
    for (auto& slot : *MtlCtl)
        if (slot) use(*slot);
}

std::uint32_t FxNode::DDCDAC() const {
    std::uint32_t longest = Len1C8;
    const auto add = [&](const FxCtlDef* c) {
        if (c) longest = std::max(longest, FxCtlTime::Span(*c, c->Freq14));
    };
    add(D->PrsA8.get()), add(D->VisA4.get());
    if (D->TexC0) {
        for (const auto& slot : D->TexC0->Uv40) add(slot.get());
        add(D->TexC0->Alpha15C.get());
    }
    if (D->Mtl)
        for (const auto& slot : D->Mtl->Ctl) add(slot.get());
    for (const auto& child : Children) longest = std::max(longest, child->DDCDAC());
    return longest;
}

void FxNode::SetCycleD9A82A(std::uint32_t cycle) {
    _prs.Cycle10 = _vis.Cycle10 = cycle;
    ForEachFloat([cycle](FxFloatRt& controller) { controller.Time.Cycle10 = cycle; });
    if (IsFx) B1BF = cycle == 0;
    for (const auto& child : Children) child->SetCycleD9A82A(cycle);
}

// ---- Starting

void FxNode::RestartControllers(std::uint32_t now) {
    _prs.StartD84A24(now), _vis.StartD84A24(now);
    _c40 = _c44 = _c48 = {};
    _visCur = 0;
    ForEachFloat([now](FxFloatRt& controller) { controller.Start(now); });
}

void FxNode::Start(std::uint32_t now) {
    RestartControllers(now);
    if (IsFx) DE12AA(now, 0);
    for (const auto& child : Children) child->Start(now);
}

void FxNode::StartAt(std::uint32_t now, std::uint32_t offsetMs) {
    Start(now);
    if (offsetMs == 0) return;
    ForEach([&](FxNode& node) {
        if (node.IsFx) node.DE12AA(now, offsetMs);
    });
}

void FxNode::DE12AA(std::uint32_t now, std::uint32_t offsetMs) {
    T1C0 = offsetMs;
    T1C4 = now - offsetMs;
    for (const auto& child : Children) {
        if (!child->LayerD) continue;
        child->T198 = NotYet;
        for (FxEmitter& emitter : child->Emitters) emitter.E0EA46();
    }
}

// ---- Each frame

void FxNode::UpdateD97CF6(std::uint32_t now, const FxCam& cam) {
    if (const FxPrsDef* prs = D->PrsA8.get()) {
        _prs.D84A66(*prs, now);
        if (prs->Pos40) T50 = FxKeysEval::D80F94(_prs.T24, *prs->Pos40, _c40, T50);
        if (prs->Rot44) R2C = FxKeysEval::D80994(_prs.T24, *prs->Rot44, _c44);
        if (prs->Scl48) S5C = FxKeysEval::D80F94(_prs.T24, *prs->Scl48, _c48, S5C);
    }
    D8 = FxMath::F741850(R2C, T50, S5C);
    W108 = Parent ? FxMath::F630A5F(Parent->W108, D8) : D8;
    if (_billboard) D9C008(_billboard->Mode190, cam);
    ForEachFloat([now](FxFloatRt& controller) { controller.Update(now); });
    UpdateVisibility(now);
    for (const auto& child : Children) child->UpdateD97CF6(now, cam);
}

void FxNode::UpdateVisibility(std::uint32_t now) {
    if (!D->VisA4 || !D->VisA4->Keys || D->VisA4->Keys->T.empty()) return;
    const FxVisKeys& keys = *D->VisA4->Keys;
    _vis.D84A66(*D->VisA4, now);
    if (_vis.T24 < keys.T[_visCur]) _visCur = 0;
    while (_visCur + 1 < keys.T.size() && keys.T[_visCur + 1] <= _vis.T24) ++_visCur;
    VisOn = keys.On[_visCur] != 0;
}

bool FxNode::AnyAlive() const {
    return std::ranges::any_of(Emitters, [](const FxEmitter& emitter) { return emitter.LiveCount() > 0; });
}

bool FxNode::DE0E10(std::uint32_t now) {
    if (T1C4 == 0) T1C4 = now;
    if (B1BC) {
        T1C4 = now - T1C0;
        RestartControllers(T1C4);
    } else {
        T1C0 = now - T1C4;
    }
    if (Len1C8 >= T1C0) return true;
    if (Len1C8 != 0 && B1BF) {
        DE12AA(now, T1C0 % Len1C8);
        return true;
    }
    if (B1BE) return true;
    if (B1BD) return false;
    if (FxD->Layers1B8 && (Children.empty() || !Children[0]->AnyAlive())) B1BD = 1;
    return !B1BD;
}

void FxNode::E0DAF3(std::uint32_t t) {
    T194 = t - LayerD->S19C;
    B190 = B191 = t >= LayerD->S19C;
    if (!B191 || t <= LayerD->E1A0) return;
    if (LayerD->Stop1BE) {
        B190 = B191 = false;
    } else if (LayerD->Keep1BD) {
        return;
    } else if (T198 == NotYet && LayerD->E1A0 >= LayerD->S19C) {
        // What is due until its end, once more.
        T198 = T194;
        T194 = LayerD->E1A0 - LayerD->S19C;
    } else {
        B190 = false;
    }
}

void FxNode::DE0171(const Mat34& view) {
    const bool world = LayerD->World1BC != 0;
    for (FxEmitter& emitter : Emitters) {
        if (B190) emitter.E1243A(T194, world, W108, S5C.X);
        emitter.E1086F(T194, world, W108, S5C.X, view);
    }
}

// ---- Billboards

namespace {

struct Axes {
    Vec3 A, U, R;  // towards the eye or away from it, up, right
};

// The right-handed turn of v about a unit axis.
Vec3 Rodrigues(const Vec3& v, const Vec3& k, float angle) {
    const float c = std::cos(angle), s = std::sin(angle);
    const float g = (1 - c) * Dot(v, k);
    return {(v.X * c + s * (k.Y * v.Z - k.Z * v.Y)) + k.X * g,
            (v.Y * c + s * (k.Z * v.X - k.X * v.Z)) + k.Y * g,
            (v.Z * c + s * (k.X * v.Y - k.Y * v.X)) + k.Z * g};
}

// The way from p to the camera's eye, with the camera's up and right turned as far the other way: so it is on
// the PC, for which the effects were made. None when the eye is too close.
std::optional<Axes> D9BE71(const Vec3& p, const FxCam& cam) {
    const Axes facing{-cam.Fwd, cam.Up, cam.Right};
    Vec3 d = cam.Eye - p;
    const float length = Length(d);
    if (length < 0.01f) return std::nullopt;
    d = {d.X / length, d.Y / length, d.Z / length};
    const float k = Dot(d, facing.A);
    if (k > 0.999999f) return facing;
    const Vec3 n = Cross(d, facing.A);
    const float nl = Length(n);
    if (!(nl > 0)) return Axes{d, facing.U, facing.R};
    const Vec3 axis{n.X / nl, n.Y / nl, n.Z / nl};
    // Rounding may leave a little more than a half turn has.
    const float angle = std::acos(std::max(k, -1.0f));
    return Axes{d, Rodrigues(facing.U, axis, angle), Rodrigues(facing.R, axis, angle)};
}

Mat34 Columns(const Vec3& x, const Vec3& y, const Vec3& z) {
    return {x.X, y.X, z.X, 0, x.Y, y.Y, z.Y, 0, x.Z, y.Z, z.Z, 0};
}

}  // namespace

// Turns the node in its own axes.
void FxNode::D9C008(int mode, const FxCam& cam) {
    enum { Facing = 1, FacingEye, AboutY, Away, AwayFromEye };
    if (mode < Facing || mode > AwayFromEye) return;
    const Vec3 p{W108[3], W108[7], W108[11]};
    std::array<Vec3, 3> axes;
    std::array<float, 3> lengths;
    for (std::size_t i = 0; i < 3; ++i) {
        const Vec3 column{W108[i], W108[i + 4], W108[i + 8]};
        lengths[i] = Length(column);
        if (lengths[i] == 0) return;
        axes[i] = {column.X / lengths[i], column.Y / lengths[i], column.Z / lengths[i]};
    }
    const auto local = [&](const Vec3& v) { return Vec3{Dot(v, axes[0]), Dot(v, axes[1]), Dot(v, axes[2])}; };

    if (mode == AboutY) {
        const Vec3 e = local(cam.Eye - p);
        const float x = e.X / lengths[0], z = e.Z / lengths[2], h = std::sqrt(x * x + z * z);
        if (h < 1e-12f) return;
        float angle = std::acos(std::clamp(x * (1 / h), -1.0f, 1.0f));
        if (z >= 0) angle = -angle;
        angle += 1.570796f;
        const float c = std::cos(angle), s = std::sin(angle);
        W108 = FxMath::F630A5F(W108, {c, 0, s, 0, 0, 1, 0, 0, -s, 0, c, 0});
        return;
    }

    std::optional<Axes> seen;
    if (mode == FacingEye || mode == AwayFromEye)
        seen = D9BE71(p, cam);
    else
        seen = Axes{mode == Facing ? -cam.Fwd : cam.Fwd, cam.Up, cam.Right};
    if (!seen) return;
    const Vec3 a = local(seen->A), u = local(seen->U), r = local(seen->R);
    const float h = std::sqrt(u.Z * u.Z + r.Z * r.Z);
    Mat34 turn;
    if (mode == Away || mode == AwayFromEye) {
        turn = Columns(-r, u, -a);
    } else if (h <= 0.000001f) {
        turn = Columns(r, u, -a);
    } else {
        // Its own z axis stays upright on the screen.
        const float c = u.Z / h, s = -(r.Z / h);
        turn = Columns(u * c - r * s, -(u * s + r * c), -a);
    }
    W108 = FxMath::F630A5F(W108, turn);
}

}  // namespace Velmora::World::FxPcSys
