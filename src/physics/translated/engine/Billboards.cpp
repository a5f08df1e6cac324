/*
 * Turns billboard sets into the vertices of quads that are aligned with the view.
 * ComputeBillboardAxes derives two axes from View and leaves them at fixed addresses, where
 * BuildQuad reads them, so it must run before BuildBillboards, and again after View changes.
 * BuildBillboards copies a set's template to the output and does all further work on that copy.
 * The template keeps its values, so scaling does not accumulate when a set is built again.
 */
#include "physics/translated/engine/Billboards.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<Vec3> WidthAxis{0x14AF600}, HeightAxis{0x14AF60C};
constexpr Ptr<Pose> View{0x1188E90}, InitialPose{0x12A99B8};
constexpr Ptr<F32> LeastLength{0x1088854}, ChannelScale{0x10E47A0};
constexpr Ptr<F32> ToOppositeCorner{0x1089E98};  // -2: distance between two corners, in half sizes
constexpr Ptr<u8> IsTinted{0x118881C}, Tint{0x1188820};

// One billboard of a set.
struct BillboardItem {
    // Distance between two items in memory. The fields below cover only the start of an item, so
    // sizeof would give too small a step.
    static constexpr u32 Size = 56;

    Vec3 Position;
    F32 HalfWidth, HalfHeight;
};

constexpr u32 VerticesPerQuad = 6, Channels = 3;

Vec3 Column(const Pose& pose, int i) { return {pose.m[0][i], pose.m[1][i], pose.m[2][i]}; }
void SetColumn(Pose& pose, int i, const Vec3& v) {
    pose.m[0][i] = v.x;
    pose.m[1][i] = v.y;
    pose.m[2][i] = v.z;
}

// Computes the vertices of a quad: two triangles that share the diagonal from the top left to the bottom
// right corner.
void BuildQuad(Cpu& cpu, const BillboardItem& item, const Vec3& offset, Vec3 (&vertices)[VerticesPerQuad]) {
    const Vec3 across = cpu.Get(WidthAxis), up = cpu.Get(HeightAxis);
    const F32 opposite = cpu.Get(ToOppositeCorner);
    auto along = [](const Vec3& axis, double length, const Vec3& from) {
        return Vec3{F32(length * axis.x + from.x), F32(length * axis.y + from.y),
                    F32(length * axis.z + from.z)};
    };
    const F32 width(item.HalfWidth * opposite);
    const F32 height(item.HalfHeight * opposite);
    // The first corner lies both half sizes away from the centre, and the others follow by steps
    // of -2 half sizes. With a HalfWidth of 3, topRight is at 3 along the width axis, width is -6,
    // and topLeft is at -3.
    const Vec3 topRight = along(up, item.HalfHeight, along(across, item.HalfWidth, item.Position + offset));
    const Vec3 topLeft = along(across, width, topRight);
    const Vec3 bottomRight = along(up, height, topRight);
    vertices[0] = vertices[3] = topLeft;
    vertices[1] = topRight;
    vertices[2] = vertices[4] = bottomRight;
    vertices[5] = along(up, height, topLeft);
}

u8 Scaled(double factor, u8 channel) { return ColourByte(factor * channel); }

// Multiplies the colours by the brightness. If the PC program has set a tint, the colours are also multiplied
// by the average of the tint and white, and the brightness has less effect: the lower the tint's third
// channel, the closer the brightness gets to 1.
void ScaleColours(Cpu& cpu, Ptr<QuadVertex> vertices, u32 count, F32 brightness) {
    double factors[Channels] = {brightness, brightness, brightness};
    if (cpu.Get(IsTinted)) {
        const F32 scale = cpu.Get(ChannelScale), half = cpu.Get(Constant::Half);
        const F32 share(cpu.Get(Tint + 2) * scale);
        // With a share of 0.25 and a brightness of 0.6, this gives 0.15 + 0.75 = 0.9.
        const F32 rest(brightness * share + (1 - share));
        for (u32 c = 0; c < Channels; ++c)
            factors[c] = F32(F32(cpu.Get(Tint + c) * scale * half + half) * rest);
    } else if (brightness == 1) {
        // This shortcut holds only without a tint, which would change the colours even at a
        // brightness of 1.
        return;
    }
    for (u32 i = 0; i < count; ++i) {
        QuadVertex vertex = cpu.Get(vertices + i);
        for (u32 c = 0; c < Channels; ++c) vertex.Colour[c] = Scaled(factors[c], vertex.Colour[c]);
        cpu.Put(vertices + i, vertex);
    }
}

}  // namespace

void ComputeBillboardAxes(Cpu& cpu) {
    const Pose view = cpu.Get(View);
    const Vec3 side = -Column(view, 0);
    const Vec3 up = Column(view, 1);
    const Vec3 forward = Column(view, 2);
    Pose pose = cpu.Get(InitialPose);
    // Zero if neither side nor forward has a z component, which would make the division below
    // impossible.
    const F32 length(std::sqrt(static_cast<double>(F32(forward.z * forward.z + side.z * side.z))));
    if (cpu.Get(LeastLength) < length) {
        const F32 inverse(1 / length);
        const F32 p(forward.z * inverse);
        const F32 q = Negate(F32(side.z * inverse));
        auto combine = [](double a, const Vec3& u, double b, const Vec3& v) {
            return Vec3{F32(a * u.x + b * v.x), F32(a * u.y + b * v.y), F32(a * u.z + b * v.z)};
        };
        // Turns the two axes within their plane until the width axis has no z component. For
        // forward.z = 0.6 and side.z = 0.8, p is 0.6 and q is -0.8: the z of column 0 becomes 0.36
        // + 0.64 = 1, that of column 1 -(0.48 - 0.48) = 0.
        SetColumn(pose, 0, combine(p, forward, -q, side));
        SetColumn(pose, 1, -combine(p, side, q, forward));
    } else {
        SetColumn(pose, 0, side);
        SetColumn(pose, 1, forward);
    }
    SetColumn(pose, 2, -up);
    // The unit vectors select columns: 1 for the width, 0 for the height.
    cpu.Put(WidthAxis, Transform(pose, Vec3{F32(0), F32(1), F32(0)}));
    cpu.Put(HeightAxis, Transform(pose, Vec3{F32(1), F32(0), F32(0)}));
}
ROUTINE(00E3427A, Cdecl, ComputeBillboardAxes)

void BuildBillboards(Cpu& cpu, Ptr<BillboardSet> set, Vec3 offset, u32 halvings, F32 brightness,
                     Ptr<QuadVertex> out) {
    constexpr u32 copyMemory = 0xD5BAB2;
    const u32 vertices = cpu.Get(set->*BillboardSet::VertexCount);
    // Must come first, because the steps below read texture coordinates, colours and the remaining
    // positions back from the output.
    CallAddress(cpu, From{0xE33AE9}, copyMemory, Ptr<void>(), out, cpu.Get(set->*BillboardSet::Template),
                vertices * u32{sizeof(QuadVertex)});
    F32 textureScale(1);
    // Three halvings give a scale of 1/8; none leaves the coordinates unchanged.
    for (u32 i = halvings & 0xFFFF; i > 0; --i) textureScale = F32(textureScale * cpu.Get(Constant::Half));

    const u32 items = cpu.Get(set->*BillboardSet::ItemCount);
    for (u32 i = 0; i < items; ++i) {
        Vec3 corners[VerticesPerQuad];
        BuildQuad(cpu,
                  cpu.Get(Ptr<BillboardItem>(cpu.Get(set->*BillboardSet::Items) + BillboardItem::Size * i)),
                  offset, corners);
        for (u32 corner = 0; corner < VerticesPerQuad; ++corner) {
            const auto vertex = out + (VerticesPerQuad * i + corner);
            const QuadVertex old = cpu.Get(vertex);
            QuadVertex built = old;
            built.Position = corners[corner];
            built.U = F32(textureScale * old.U);
            built.V = F32(textureScale * old.V);
            cpu.Put(vertex, built);
        }
    }
    // Vertices beyond the quads keep their template shape and are only moved. The cast relies on
    // the position being at the start of a vertex.
    for (u32 i = VerticesPerQuad * items; i < vertices; ++i) {
        const Ptr<Vec3> position((out + i).Address);
        cpu.Put(position, cpu.Get(position) + offset);
    }
    ScaleColours(cpu, out, vertices, brightness);
}
ROUTINE(00E33ABA, Thiscall, BuildBillboards)

}  // namespace Velmora::Exact::X86
