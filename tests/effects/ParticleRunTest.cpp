// A recorded run of particles: all that the renderer gets at two moments. The emitters together use all
// fields of their definition, each with a different value.
#include <gtest/gtest.h>

#include <bit>

#include "effects/manager/FxManager.h"
#include "tests/effects/Stage.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

// ---- Emitters in files

StreamWriter Written(const FxKeyList& keys) {
    // In the file, the time and value of a key stand side by side after a 16-bit count, while
    // FxKeyList keeps them in two lists, which must have the same length.
    StreamWriter w;
    w(static_cast<std::uint16_t>(keys.Count()));
    for (std::size_t i = 0; i < keys.Count(); ++i) w(keys.Times[i], keys.Values[i]);
    return w;
}

// The fields have no names or lengths in the file, so their order and width must be just what the
// reader expects. EffectFieldsTest.cpp checks the same layout with numbered fields.
StreamWriter Written(const FxEmitterDef& e) {
    const auto put = [](StreamWriter& w, const std::vector<Vec3>& vectors) {
        for (const Vec3& v : vectors) w(v.X, v.Y, v.Z);
    };
    StreamWriter w;
    w.Object("ReEmitter", 1).Text(e.Name)(e.Life, e.LifeRandom, e.Interval, e.IntervalRandom, e.Count);
    w(e.MostEmissions, e.StaysInWorld);
    // One byte for both: the shape in the low four bits, the axis order in the high four. Shape 8
    // with order 9 gives 8 + 144 = 152.
    w(static_cast<std::uint8_t>(static_cast<std::uint8_t>(e.Shape) | e.AxisOrder << 4));
    put(w, {e.ShapeSize, e.ShapeInner, e.Offset});
    // The argument is evaluated before put() runs, so the flag comes before the vector.
    put(w(e.FliesOutwards), {e.Direction});
    put(w(e.Cone, e.Speed, e.SpeedRandom), {e.Size, e.SizeRandom});
    w.Append(Written(e.WidthKeys)).Append(Written(e.HeightKeys)).Append(Written(e.SizeKeys));
    w(e.Angle, e.AngleRandom, e.Spin, e.SpinRandom, e.ReversedTurns);
    put(w, {e.Acceleration});
    w(e.IsHoming, e.Colour0, e.Colour1).Append(Written(e.ColourKeys)).Append(Written(e.AlphaKeys));
    w(e.Blend, e.SourceFactor, e.DestinationFactor);
    // The inner call writes first, so the plain texture precedes the volume texture.
    Optional(Optional(w, TextRecord(e.PlainTexture)), TextRecord(e.VolumeTexture));
    w(e.UvLeft, e.UvTop, e.UvRight, e.UvBottom, static_cast<std::uint16_t>(e.UvKeys.size()));
    for (const auto& [time, u, v] : e.UvKeys) w(static_cast<std::uint32_t>(time), u, v);
    w(false, e.HasSliceAnimation);
    if (e.HasSliceAnimation)
        w.Object("ParticleTexAniVol", 1)(e.SliceStart, e.SliceStartRandom, e.SliceSpeed, e.SliceSpeedRandom,
                                         e.ReversedSlices);
    w(e.Alignment, e.HasObject);
    // The flag announces an object, so one has to follow. A short property is enough here.
    if (e.HasObject) w.Object("BackFaceProperty", 1)(3u);
    // No field of FxEmitterDef comes from this record, but it has its place in the file. Without
    // it, the fields after it would shift.
    w(true).Inline(6).Text("").Text("1").Zeros(8);
    return w(e.Pivot, e.SpreadsEvenly, e.Scatter, false);
}

// The lists hold 32 raw bits for each value, as some of them are for colours. Floats are therefore
// stored as their bit pattern: 0.5 becomes 0x3F000000.
FxKeyList FloatKeys(std::uint32_t from, float first, std::uint32_t to, float second) {
    return {{from, to}, {std::bit_cast<std::uint32_t>(first), std::bit_cast<std::uint32_t>(second)}};
}

// An emitter that uses all fields.
FxEmitterDef Everything() {
    FxEmitterDef e;
    e.Life = 500;
    e.LifeRandom = 300;
    e.Interval = 200;
    e.IntervalRandom = 60;
    e.Count = 2;
    e.MostEmissions = 5;
    e.ShapeSize = {1.1f, 1.7f, 2.3f};
    e.Offset = {0.3f, -0.4f, 0.6f};
    e.Direction = {0.6f, 0, 0.8f};
    e.Cone = 0.7f;
    e.Speed = 2.2f;
    e.SpeedRandom = 1.4f;
    e.Acceleration = {1.3f, 1.9f, -3.1f};
    e.Size = {0.8f, 1.2f, 1.5f};
    e.SizeRandom = {0.4f, 0.9f, 0.7f};
    e.WidthKeys = FloatKeys(0, 0.5f, 900, 1.6f);
    e.HeightKeys = FloatKeys(100, 1.4f, 1000, 0.7f);
    e.SizeKeys = FloatKeys(200, 1.1f, 800, 1.8f);
    e.Angle = 0.2f;
    e.AngleRandom = 0.5f;
    e.Spin = 1.2f;
    e.SpinRandom = 0.8f;
    e.ReversedTurns = 4000;
    e.Colour0 = 0xFF20C060;
    e.Colour1 = 0x80F04010;
    e.ColourKeys = {{0, 700}, {0xFFFFC0A0, 0xC060FFFF}};
    e.AlphaKeys = FloatKeys(0, 0.9f, 950, 0.2f);
    e.Blend = 0x81;
    e.SourceFactor = 5;
    e.DestinationFactor = 6;
    e.UvLeft = 0.125f;
    e.UvTop = 0.25f;
    e.UvRight = 0.625f;
    e.UvBottom = 0.875f;
    return e;
}

// Emitters that together use all shapes, alignments, points of the square, ways to move, and ways to blend.
std::vector<FxEmitterDef> AllKinds() {
    // Each flag has a bit of its own, so a row can combine them with |.
    enum Flag { StaysInWorld = 1, IsHoming = 2, FliesOutwards = 4, SpreadsEvenly = 8, Scatters = 16 };
    struct Kind {
        FxEmitterShape Shape;
        Vec3 ShapeInner;
        std::uint8_t AxisOrder;
        FxEmitterDef::AlignmentMode Alignment;
        std::uint8_t Pivot;
        int Flags;
        std::uint8_t Blend, Source, Destination;
        const char* Texture;
    };
    using enum FxEmitterShape;
    using enum FxEmitterDef::AlignmentMode;
    // The values must stand in the order of the members of Kind. The random numbers come from one
    // seeded source, so moving or adding a row can change what is recorded for the other rows too.
    const Kind kinds[] = {
        {Ellipsoid, {0.3f, 0, 0}, 0, FacesCamera, 0, StaysInWorld, 0x81, 5, 6, "puff"},
        {BoxShell, {0.4f, 0.5f, 0.6f}, 1, ScalesWidth, 1, FliesOutwards, 0x81, 5, 2, "sheet"},
        {Ring, {5, 0, 0}, 2, ScalesHeight, 2, IsHoming, 0x82, 5, 2, "puff"},  // subtracts, so order matters
        {Lattice, {6, 0, 2}, 1, ForwardAndUp, 3, StaysInWorld | IsHoming, 0x86, 5, 2, "sheet"},
        {Grid, {3, 2, 2}, 2, UpAndRight, 5, 0, 0x01, 5, 6, "missing"},
        {Point, {}, 0, RightAndForward, 6, FliesOutwards | SpreadsEvenly | Scatters, 0x83, 3, 4, "puff"},
        {Ellipsoid,
         {0.5f, 0, 0},
         0,
         AlongFlight,
         7,
         StaysInWorld | FliesOutwards | SpreadsEvenly,
         0x84,
         7,
         8,
         ""},
        {BoxShell, {0.4f, 0.5f, 0.6f}, 0, AcrossFlight, 8, Scatters, 0x85, 9, 10, "puff"},
    };
    std::vector<FxEmitterDef> emitters;
    for (const Kind& kind : kinds) {
        // The reference is good only until the next emplace_back(), which may move the emitters.
        FxEmitterDef& e = emitters.emplace_back(Everything());
        const auto has = [&](Flag flag) { return (kind.Flags & flag) != 0; };
        e.Shape = kind.Shape;
        e.ShapeInner = kind.ShapeInner;
        e.AxisOrder = kind.AxisOrder;
        e.Alignment = kind.Alignment;
        e.Pivot = kind.Pivot;
        e.StaysInWorld = has(StaysInWorld);
        e.IsHoming = has(IsHoming);
        e.FliesOutwards = has(FliesOutwards);
        e.SpreadsEvenly = has(SpreadsEvenly);
        e.Scatter = has(Scatters) ? 1.2f : 0;
        e.Blend = kind.Blend;
        e.SourceFactor = kind.Source;
        e.DestinationFactor = kind.Destination;
        e.PlainTexture = kind.Texture;
        // In the table, "sheet" marks a kind with a volume texture. Its emitter gets "puff" as the
        // plain texture beside it, and only these kinds get slices and keys for the texture
        // coordinates.
        if (e.PlainTexture != "sheet") continue;
        e.PlainTexture = "puff";
        e.VolumeTexture = "sheet";
        e.HasSliceAnimation = true;
        e.SliceStart = 0.1f;
        e.SliceStartRandom = 0.3f;
        e.SliceSpeed = 1.5f;
        e.SliceSpeedRandom = 0.6f;
        e.ReversedSlices = 400;
        e.UvKeys = {{100, 0.05f, 0.1f}, {600, 0.2f, -0.15f}, {900, 0.3f, 0.25f}};
    }
    // This is the Grid row, counted from 0, so it changes its meaning if rows are moved. The
    // direction has length 1, as 0.9216 + 0.0784 = 1.
    emitters[4].Direction = {0, 0.96f, 0.28f};
    emitters.push_back(Everything());
    emitters.back().HasObject = true;  // so its particles are not drawn
    return emitters;
}

SceneNode ParticleLayer(const std::vector<FxEmitterDef>& emitters) {
    SceneNode layer{.Class = "ReParticle", .Pos = {0.5f, 1, 2}, .Scale = {1.4f, 0.8f, 1.1f}};
    // Both axes have length 1 and are at right angles: a turn of about 37 degrees around Z.
    layer.X = {0.8f, 0.6f, 0};
    layer.Y = {-0.6f, 0.8f, 0};
    // Emits from 100 to 5000 and stays in the world. Two of the zero bytes are the flags
    // KeepsEmitting and DisappearsAtEnd, the other four are the counts of two empty key lists, for
    // colour and alpha.
    layer.Body(100u, 5000u, true).Zeros(2 + 4)(static_cast<std::uint32_t>(emitters.size()));
    for (const FxEmitterDef& emitter : emitters) layer.Body.Append(Written(emitter));
    layer.Body.Zeros(1);
    return layer;
}

TEST(ParticleRunTest, GivesTheRendererTheRecordedParticles) {
    InFreshProcess([] {
        Stage stage;
        stage.Save("particles",
                   {.Class = "ReFx", .Body = EffectBody(60000), .Children = {ParticleLayer(AllKinds())}});
        stage.PutCamera({4, 9, -14}, {0, 2, 0});
        const auto anchor = SceneObject::Create("anchor");
        FxManager::SpawnAnchored("particles", anchor, {0.2f, 0.3f, 0.4f}, false, 7, 0);
        // The anchor moves and turns before each frame, so it matters to the record whether
        // particles stay in the world. At 600 ms it is at (1.2, 0, 0.6), turned by 36 degrees.
        const std::string text = stage.Play({600, 1200}, [&](int time) {
            const float seconds = static_cast<float>(time) / 1000;
            anchor->SetLocalPosition({2 * seconds, 0, seconds});
            anchor->SetLocalRotation(Quat::AngleAxis(60 * seconds, Vec3::Up()));
        });
        EXPECT_TRUE(IsAsRecorded("effects/Particles.txt", text, DrawTolerance));
    });
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
