// Tests how the PC program builds a collision shape from a description.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/SimShape.h"
#include "physics/translated/lib/PropertyNode.h"
#include "physics/translated/world/HullMesh.h"
#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

// Libraries is constructed from Machine, so the machine must stay the first member.
struct ShapesTest : testing::Test {
    Cpu Machine;
    PcLibraries Libraries{Machine};
};

// Builds a shape twice from the same children, once as a hull and once under a name that is not a
// hull. The children include entries that must be skipped or repaired.
TEST_F(ShapesTest, BuildsAHullFromItsDescription) {
    constexpr u32 buildShape = 0xE5F1CA;
    // Puts the names at the addresses at which the PC program looks for them when it compares
    // nodes and attributes.
    for (const auto& [address, name] :
         std::initializer_list<std::pair<u32, const char16_t*>>{{0x107F060, u"hull"},
                                                                {0x108B9CC, u"vertex"},
                                                                {0x108B9C0, u"face"},
                                                                {0x108B9BC, u"n"},
                                                                {0x107F958, u"place"},
                                                                {0x108B9B4, u"a"},
                                                                {0x108B9AC, u"b"},
                                                                {0x108B9A4, u"c"}})
        Libraries.Literal(address, name);
    // Stops at the first character below '0', such as a space or the end, and stores that place
    // through the second argument. So a text like "2 1 1" can be read number by number. The caller
    // removes the arguments, hence Ret(0).
    Libraries.Serve(0x1062608, [](Cpu& cpu) {  // wcstod, for digits only
        Ptr<u16> text(cpu.Arg(0));
        for (cpu.FRet = 0; cpu.Get(text) >= '0'; ++text) cpu.FRet = 10 * cpu.FRet + (cpu.Get(text) - '0');
        cpu.W32(cpu.Arg(1), text.Address);
        cpu.Ret(0);
    });
    // The low corner lies above the high one, so the first point added to the box sets both.
    Machine.Put(Constant::EmptyBox,
                {{F32(1e38), F32(1e38), F32(1e38)}, {F32(-1e38), F32(-1e38), F32(-1e38)}});
    // Turns x to y, and y to -x.
    const Ptr<Mat3> rotation(Machine.Alloc(sizeof(Mat3)));
    Machine.Put(rotation, {{{F32(), F32(-1), F32()}, {F32(1), F32(), F32()}, {F32(), F32(), F32(1)}}});

    // The attribute n decides the place of an entry, not the order of the nodes. Vertex 0 has no
    // place and lies at the origin. Face 2 is one too many, as the definition announces two, and
    // the comment node must not overwrite vertex 0.
    const auto children = std::vector{
        Libraries.Node(u"vertex", {{u"n", u"1"}, {u"place", u"2 1 1"}}),
        Libraries.Node(u"vertex", {{u"n", u"2"}, {u"place", u"1 3 1"}}),
        Libraries.Node(u"vertex", {{u"n", u"0"}}),
        Libraries.Node(u"vertex", {{u"n", u"3"}, {u"place", u"9 9 9"}}),  // There are only three vertices.
        Libraries.Node(u"face", {{u"n", u"1"}, {u"a", u"0"}, {u"b", u"2"}, {u"c", u"1"}}),
        // This face has an invalid corner.
        Libraries.Node(u"face", {{u"n", u"0"}, {u"a", u"0"}, {u"b", u"1"}, {u"c", u"3"}}),
        Libraries.Node(u"face", {{u"n", u"2"}, {u"a", u"1"}, {u"b", u"1"}, {u"c", u"1"}}),
        Libraries.Node(u"comment", {{u"n", u"0"}, {u"place", u"9 9 9"}})};
    for (const bool isHull : {false, true}) {
        const Ptr<SimShape> shape(Machine.Alloc(SimShape::Size));
        const auto definition =
            Libraries.Node(isHull ? u"hull" : u"ball", {{u"vertex", u"3"}, {u"face", u"2"}}, children);
        const auto bits = [](float value) { return std::bit_cast<u32>(value); };
        // The arguments are words of 32 bits, so the position (0, 0, 5) is passed as the bits of
        // its floats.
        Machine.Invoke(buildShape, shape.Address,
                       {definition.Address, bits(0), bits(0), bits(5), rotation.Address});
        const auto hull = shape->*SimShape::Hull;
        EXPECT_EQ(Machine.Get(shape->*SimShape::Kind) == SimShape::ShapeKind::Hull, isHull);
        EXPECT_EQ(Machine.Get(hull->*SimHull::VertexCount), isHull ? 3 : 0);
        EXPECT_EQ(Machine.Get(hull->*SimHull::TriangleCount), isHull ? 2 : 0);
        // Without a hull there are no arrays to look into.
        if (!isHull) continue;
        const auto vertices = Machine.Get(hull->*SimHull::Vertices);
        // Each vertex is turned and then moved: (2, 1, 1) becomes (-1, 2, 1) and, with 5 added to
        // z, (-1, 2, 6).
        const Vec3 wanted[] = {{F32(), F32(), F32(5)}, {F32(-1), F32(2), F32(6)}, {F32(-3), F32(1), F32(6)}};
        for (u32 i = 0; i < 3; ++i) EXPECT_EQ(Length(Machine.Get(vertices + i) - wanted[i]), 0) << i;
        const auto triangles = Machine.Get(hull->*SimHull::Triangles);
        // Corner 3 of face 0 does not exist and has become 0, so the triangle stays within the
        // three vertices.
        EXPECT_EQ(Machine.Get(triangles).Vertices[2], 0);
        EXPECT_EQ(Machine.Get(triangles + 1).Vertices[1], 2);
        // Triangle 1 has the corners 0, 2 and 1. Its edges from corner 0 are (-3, 1, 1) and (-1,
        // 2, 1), their cross product is (-1, 2, -5), and its length is the root of 30.
        EXPECT_NEAR(Machine.Get(Machine.Get(hull->*SimHull::Normals) + 1).z, -5 / std::sqrt(30), 1e-6);
        // The lowest x comes from vertex 2 and the highest y from vertex 1, both after turning.
        EXPECT_EQ(Machine.Get(hull->*SimHull::Bounds).low.x, -3);
        EXPECT_EQ(Machine.Get(hull->*SimHull::Bounds).high.y, 2);
    }
}

}  // namespace
}  // namespace Velmora::Exact::X86
