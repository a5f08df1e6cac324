// The place of each field in the files of effects and scenes. The numbers in these files ascend from 1, so
// the fields of an object, in the order of the file, must have the values 1, 2, 3, ...
#include <gtest/gtest.h>

#include "formats/effects/FxArchive.h"
#include "standins/files/SceneWriter.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Testing;
using Platform::Vec2, Platform::Vec3;
using U8 = std::uint8_t;
using U16 = std::uint16_t;
using U32 = std::uint32_t;

// The last number is included, so Numbers<U8>(7, 7) writes one byte. T sets the width of each
// number in the file.
template <class T> StreamWriter Numbers(int first, int last) {
    StreamWriter w;
    for (int number = first; number <= last; ++number) w(static_cast<T>(number));
    return w;
}
// A list with one key: a time, and the next number as its value.
StreamWriter KeyList(int time) { return StreamWriter()(U16{1}).Append(Numbers<U32>(time, time + 1)); }

template <class T>
std::shared_ptr<const T> Read(const StreamWriter& file, FxArchive::Kind kind = FxArchive::Kind::Effect) {
    // The file must hold just one object. After it, a further read has to throw; if it does not,
    // the reader has left at least four bytes behind, even if the fields look right.
    FxArchive archive(file.Bytes, kind);
    auto object = std::dynamic_pointer_cast<const T>(archive.ReadObject());
    EXPECT_THROW(archive.U32(), Exception) << "the object ends before the file";
    // If the object is of another class, the caller gets an empty T. The comparisons then fail,
    // but the test does not end at a null pointer.
    return object ? object : std::make_shared<T>();
}

// The numbers in some fields of an object, in the order of the file.
struct Fields {
    template <class... T> Fields& operator()(const T&... fields) {
        (Add(fields), ...);
        return *this;
    }
    // Checks that the numbers are 1, 2, 3, ... up to `last`.
    void ExpectNumbersUpTo(std::size_t last) const {
        // Without this, a field left out at the end of the list would go unnoticed.
        EXPECT_EQ(_numbers.size(), last);
        for (std::size_t i = 0; i < _numbers.size(); ++i)
            EXPECT_EQ(_numbers[i], static_cast<double>(i + 1)) << "field " << i + 1;
    }

  private:
    // Takes integers, floats and enums alike, and a double holds each 32-bit integer exactly.
    // Flags have to keep the number of their byte to pass: FliesOutwards must be 19, not 1.
    template <class T> void Add(const T& number) { _numbers.push_back(static_cast<double>(number)); }
    template <class T, std::size_t N> void Add(const std::array<T, N>& numbers) {
        for (const T& number : numbers) Add(number);
    }
    // Each element goes through the overloads again, so a list of keys is taken apart into its
    // numbers.
    template <class T> void Add(const std::vector<T>& values) {
        for (const T& value : values) Add(value);
    }
    void Add(const Vec2& v) { (*this)(v.X, v.Y); }
    void Add(const Vec3& v) { (*this)(v.X, v.Y, v.Z); }
    void Add(const FxEmitterDef::UvKey& key) { (*this)(key.Time, key.U, key.V); }
    // All times come before all values here, but the file has them in pairs. The two orders agree
    // only for a list with one key, so the tests use no longer ones.
    void Add(const FxKeyList& keys) { (*this)(keys.Times, keys.Values); }

    std::vector<double> _numbers;
};

TEST(EffectFieldsTest, FindsAllFieldsOfEmitters) {
    // Nothing in this object belongs to a field that is checked. Its numbers 1 and 2 would break
    // the sequence if they got into the emitter.
    const StreamWriter unusedObject =
        StreamWriter().Object("ParticleTexAniSeq", 2).Zeros(4).Append(KeyList(1));
    StreamWriter file;
    file.Object("ReEmitter", 1).Text("emitter").Append(Numbers<U32>(1, 6)).Append(Numbers<U8>(7, 7));
    // Fields 8 and 9, the shape and the axis order, share a byte, so Numbers cannot write them.
    file(U8{8 | 9 << 4}).Append(Numbers<float>(10, 18)).Append(Numbers<U8>(19, 19));
    file.Append(Numbers<float>(20, 31)).Append(KeyList(32)).Append(KeyList(34)).Append(KeyList(36));
    file.Append(Numbers<float>(38, 41)).Append(Numbers<U16>(42, 42)).Append(Numbers<float>(43, 45));
    file.Append(Numbers<U8>(46, 46)).Append(Numbers<U32>(47, 48)).Append(KeyList(49)).Append(KeyList(51));
    file.Append(Numbers<U8>(53, 55))(true).Inline(1).Text("plain")(true).Inline(2).Text("volume");
    // One key for the texture coordinates with the numbers 60 to 62, then the flag and the object
    // of the texture sequence.
    file.Append(Numbers<float>(56, 59))(U16{1}, 60u, 61.0f, 62.0f, true).Append(unusedObject);
    file(true).Object("ParticleTexAniVol", 3).Append(Numbers<float>(63, 66))(U16{67}, U8{68}, true);
    file.Append(unusedObject)(true).Inline(3).Text("").Text("1").Zeros(8)(U8{69}, U8{70}, 71.0f, U8{});
    const auto e = Read<FxEmitterDef>(file);
    // A field added to the format has to go into the file above and into this list at the same
    // place, and all numbers after it go up by one.
    Fields()(e->Life, e->LifeRandom, e->Interval, e->IntervalRandom, e->Count, e->MostEmissions,
             e->StaysInWorld, e->Shape, e->AxisOrder, e->ShapeSize, e->ShapeInner, e->Offset,
             e->FliesOutwards, e->Direction, e->Cone, e->Speed, e->SpeedRandom, e->Size, e->SizeRandom,
             e->WidthKeys, e->HeightKeys, e->SizeKeys, e->Angle, e->AngleRandom, e->Spin, e->SpinRandom,
             e->ReversedTurns, e->Acceleration, e->IsHoming, e->Colour0, e->Colour1, e->ColourKeys,
             e->AlphaKeys, e->Blend, e->SourceFactor, e->DestinationFactor, e->UvLeft, e->UvTop, e->UvRight,
             e->UvBottom, e->UvKeys, e->SliceStart, e->SliceStartRandom, e->SliceSpeed, e->SliceSpeedRandom,
             e->ReversedSlices, e->Alignment, e->Pivot, e->SpreadsEvenly, e->Scatter)
        .ExpectNumbersUpTo(71);
    EXPECT_EQ(e->Name + e->PlainTexture + e->VolumeTexture, "emitterplainvolume");
    EXPECT_TRUE(e->HasTextureSequence && e->HasSliceAnimation && e->HasObject);
}

TEST(EffectFieldsTest, FindsAllFieldsOfNodes) {
    // The beginning that the node classes below share. The 21 floats are nine for the rotation and
    // three each for position, scale and the two corners of the box; 22 is IsActive. The zero
    // bytes are in places that no checked field comes from.
    const auto node = [](std::string_view className) {
        return StreamWriter()
            .Object(className, 1)
            .Text("node")(0u)
            .Append(Numbers<float>(1, 21))
            .Zeros(29)(U8{22})
            .Zeros(10 + 2);
    };
    // The common part takes the numbers up to 22, so the fields in `more` start at 23.
    const auto expectNode = [](std::size_t last, const FxNodeDef& n, const auto&... more) {
        EXPECT_EQ(n.Name, "node");
        Fields()(n.Rotation, n.Position, n.Scale, n.BoxLow, n.BoxHigh, n.IsActive, more...)
            .ExpectNumbersUpTo(last);
    };
    const auto effect = Read<FxFxDef>(node("ReFx").Zeros(12)(23u, 24u, U8{25}, false));
    expectNode(25, *effect, effect->WaitsForParticles, effect->Length, effect->OutlivesLength);
    const auto billboard = Read<FxBillboardDef>(node("ReBillboard")(23));
    expectNode(23, *billboard, billboard->Mode);
    // The numbers 28 to 31 are the colour and alpha keys, one of each. The 0 after them is the
    // count of emitters.
    const auto layer = Read<FxLayerDef>(node("ReParticle")(23u, 24u, U8{25}, U8{26}, U8{27})
                                            .Append(KeyList(28))
                                            .Append(KeyList(30))(0u, false));
    expectNode(31, *layer, layer->EmitsFrom, layer->EmitsUntil, layer->StaysInWorld, layer->KeepsEmitting,
               layer->DisappearsAtEnd, layer->ColourKeys, layer->AlphaKeys);
    const auto camera =
        Read<FxCameraDef>(node("ReCamera").Zeros(1)(23.0f, false, 24.0f, false, 25.0f, false));
    expectNode(25, *camera, camera->Values);

    // Two vertices with positions, normals, colours and three sets of texture coordinates, and two indices.
    const auto withTriangles = [&](std::string_view className) {
        StreamWriter file = node(className).Zeros(12).Inline(1)(U16{2}, true).Append(Numbers<float>(23, 28));
        // The 24 zero bytes are two normals of three floats. The numbers 31 to 38 are two sets
        // with a pair for each vertex, and the last 16 bytes are the third set, which is not
        // checked.
        file(true)
            .Zeros(24)(true)
            .Append(Numbers<U32>(29, 30))(U16{3})
            .Append(Numbers<float>(31, 38))
            .Zeros(16);
        return file(U16{2}).Append(Numbers<U16>(39, 40));
    };
    const auto expectTriangles = [&](std::size_t last, const FxShapeDef& n, const auto&... more) {
        const FxTriData& t = *n.Triangles;
        expectNode(last, n, t.Positions, t.Colours, t.Uv, t.Uv2, t.Indices, more...);
    };
    expectTriangles(40, *Read<FxTriDef>(withTriangles("ReTriList")));
    StreamWriter breakable = withTriangles("ReXRefObj");
    // One part, with First 41 and End 42, and 12 floats for its pose. The text that describes its
    // area comes in a record of its own after the flag.
    breakable(1u, U16{41}, U16{42}).Zeros(2).Append(Numbers<float>(43, 54)).Zeros(72)(true).Inline(2);
    // The 2 is how many areas lie inside the hull: the corners and the sides.
    breakable.Append(AreaText("hull", {{"mass", "5"}, {"bounce", "1"}}, 2));
    breakable.Append(AreaText("corners", {}, 0)).Append(AreaText("sides", {{"count", "6"}}, 0));
    const auto xref = Read<FxXrefDef>(breakable, FxArchive::Kind::Scene);
    const FxXrefDef::Part& part = xref->Parts.at(0);
    expectTriangles(54, *xref, part.First, part.End, part.Pose);
    const AreaNode& hull = part.Area->Root;
    // The name, the bounce of 1 and the count of 6 joined give "hull16".
    EXPECT_EQ(hull.A + *hull.Get("bounce") + *hull.Sub("sides")->Get("count"), "hull16");
    // Get() looks only at the entries of the area itself, not at those of the areas inside it, and
    // Sub() does not find entries.
    EXPECT_TRUE(!hull.Get("count") && !hull.Sub("mass"));
}

TEST(EffectFieldsTest, FindsAllFieldsOfProperties) {
    const auto alpha =
        Read<FxAlphaDef>(StreamWriter().Object("AlphaProperty", 1)(U8{1}, 2u, 3u, U8{4}, 5u, U8{6}));
    Fields()(alpha->Blends, alpha->SourceFactor, alpha->DestinationFactor, alpha->TestsAlpha,
             alpha->CompareFunction, alpha->AlphaReference)
        .ExpectNumbersUpTo(6);
    Fields()(Read<FxBackDef>(StreamWriter().Object("BackFaceProperty", 1)(1u))->Mode).ExpectNumbersUpTo(1);
    const auto depth = Read<FxZBufDef>(StreamWriter().Object("ZBufProperty", 1)(1u, U8{2}));
    Fields()(depth->CompareFunction, depth->WritesDepth).ExpectNumbersUpTo(2);

    // A controller with one key, whose value is the number.
    const auto controller = [](int number) { return Floats({{0, {static_cast<float>(number)}}}); };
    const auto value = [](const std::shared_ptr<const FxFloatDef>& c) { return c->Keys->Values.at(0); };
    StreamWriter file;
    file.Object("TexProperty", 1)(true).Inline(8).Text("file")(true).Inline(9).Text("unused").Zeros(38);
    // Each slot is a flag and a controller. These five are for the texture coordinates; the one
    // for alpha comes after 8 more bytes.
    for (int i = 1; i <= 5; ++i) file(true).Append(controller(i));
    file.Zeros(8)(true).Append(controller(6))(false);
    const auto texture = Read<FxTexDef>(file);
    EXPECT_EQ(texture->File, "file");
    Fields numbers;
    for (const auto& slot : texture->Uv) numbers(value(slot));
    numbers(value(texture->Alpha)).ExpectNumbersUpTo(6);

    file = StreamWriter().Object("MtlProperty", 1).Zeros(25);
    for (int i = 1; i <= 4; ++i) file(true).Append(controller(i));
    const auto material = Read<FxMtlDef>(file);
    // Otherwise the six numbers of the texture would still stand in front.
    numbers = {};
    for (const auto& slot : material->Controllers) numbers(value(slot));
    numbers.ExpectNumbersUpTo(4);
}

TEST(EffectFieldsTest, FindsAllFieldsOfControllers) {
    // The cycle, frequency, phase, begin and end take the numbers 1 to 5, so the keys start at 6.
    const auto clock = [](std::string_view className) {
        return StreamWriter().Object(className, 1).Zeros(4)(1u).Zeros(8)(2.0f, 3u, 4u, 5u);
    };
    const auto expectController = [](std::size_t last, const FxCtlDef& c, const auto&... more) {
        Fields()(c.Cycle, c.Frequency, c.Phase, c.Begin, c.End, more...).ExpectNumbersUpTo(last);
    };
    // A key of type 0 has a time, a value and the slopes in and out, in that order.
    const auto hermite = Read<FxFloatDef>(clock("FloatTontroller").Inline(1)(0u, 1u, 6u, 7.0f, 8.0f, 9.0f));
    const FxTrack& curve = *hermite->Keys;
    EXPECT_EQ(curve.Type, 0u);
    expectController(9, *hermite, curve.Times, curve.Values, curve.InSlopes, curve.OutSlopes);
    // A key of type 6 also has the lengths of two handles after the slopes, so it ends two numbers
    // later, at 11.
    const auto bezier =
        Read<FxFloatDef>(clock("FloatTontroller").Inline(1)(6u, 1u, 6u).Append(Numbers<float>(7, 11)));
    const FxTrack& handles = *bezier->Keys;
    EXPECT_EQ(handles.Type, 6u);
    expectController(11, *bezier, handles.Times, handles.Values, handles.InSlopes, handles.OutSlopes,
                     handles.InHandles, handles.OutHandles);
    const auto visibility = Read<FxVisDef>(clock("VisTontroller").Inline(1)(3u, 1u, 6u, U8{7}));
    expectController(7, *visibility, visibility->Keys->Times, visibility->Keys->Shown);

    // Tracks for position, rotation and scale, of which the last two have a track for each axis.
    StreamWriter file = clock("PRSTontroller");
    file(true).Inline(1)(1u, 1u, 6u).Append(Numbers<float>(7, 9));
    // Here, tracks stand in place of keys: after 20 zero bytes come three of them, each with a
    // type, a count and one key. The key of the first axis has the time 10 and the value 11.
    file(true).Inline(2)(4u, 1u).Zeros(20);
    for (const int axis : {10, 12, 14}) file(3u, 1u, axis, static_cast<float>(axis + 1));
    file(true).Inline(3)(5u, 1u).Zeros(16);
    for (const int axis : {16, 18, 20}) file(1u, 1u, axis, static_cast<float>(axis + 1));
    const auto placement = Read<FxPrsDef>(file.Zeros(24));
    const auto& turn = placement->Rotation->Axes;
    const auto& size = placement->Scale->Axes;
    // The position ends at 9, the rotation goes from 10 to 15 and the scale from 16 to 21.
    expectController(21, *placement, placement->Position->Times, placement->Position->Values, turn[0].Times,
                     turn[0].Values, turn[1].Times, turn[1].Values, turn[2].Times, turn[2].Values,
                     size[0].Times, size[0].Values, size[1].Times, size[1].Values, size[2].Times,
                     size[2].Values);
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
