// The log lines with which FxLayer describes its emitters to developers (start word "-fxlog").
#include <fmt/format.h>

#include <cmath>

#include "base/Log.h"
#include "base/Numbers.h"
#include "platform/core/Time.h"
#include "scenes/FxLayer.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Turns the emitters of a layer into text for the log. Describe builds one long line from the
// definition of an emitter and its node, while LogState writes what is true in the current frame.
// Both format their values with the Text overloads. The one thing changed here is
// emitter.NextLogTime, in which LogState remembers the times it has already reported.
std::string Text(const Vec3& v) {
    return fmt::format("({}, {}, {})", Fixed(v.X, 2), Fixed(v.Y, 2), Fixed(v.Z, 2));
}
std::string Text(float value) { return ShortFixed(value, 3); }
std::string_view Text(bool value) { return value ? "True" : "False"; }
// Rounds the parts to bytes in the order red, green, blue, alpha: 0.5 gives 127.5 and so "80". A
// part above 1 is not clamped and takes more than two digits.
std::string Text(const Colour& c) {
    const auto part = [](float value) { return static_cast<int>(std::lround(value * 255)); };
    return fmt::format("#{:02X}{:02X}{:02X}{:02X}", part(c.R), part(c.G), part(c.B), part(c.A));
}

// Lists the keys of a curve, such as "0:1 500:0.2".
template <class Value> std::string Keys(const EffectCurve<Value>& curve) {
    // The overloads of Text must stay above this template: for a float or a type of Platform, the
    // lookup at instantiation does not search this namespace.
    std::string text = curve.Empty() ? "-" : "";
    for (std::size_t i = 0; i < curve.T.size(); ++i)
        text += fmt::format("{}{}:{}", i ? " " : "", curve.T[i], Text(curve.V[i]));
    return text;
}

}  // namespace

// The emitter must already have its material, with a shader, because the line contains the
// shader's name.
std::string FxLayer::Describe(const Emitter& emitter) const {
    const FxEmitter& e = *emitter.Definition;
    const double averageInterval = e.Interval + 0.5 * e.IntervalRand;
    // An upper estimate, as it takes the longest life and the shortest interval: a life of
    // 1000+500 ms and an interval of 200 ms give ceil(7.5) + 1 = 9 bursts. The factor 1.0 prevents
    // an integer division, and max prevents a division by zero.
    const double burstsInLife = std::ceil((1.0 * e.Life + e.LifeRand) / std::max(e.Interval, 1)) + 1;
    const auto sizes = [&](float life) {
        return fmt::format("*w{}/h{}/s{}", ShortFixed(e.CurveW.At(life), 2), ShortFixed(e.CurveH.At(life), 2),
                           ShortFixed(e.CurveS.At(life), 2));
    };
    // The rate uses the average interval: 2 particles every 100+100 ms are 2 * 1000 / 150, or 13.3
    // a second. An interval of zero gives the rate 0.
    std::string text = fmt::format(
        "{} '{}' rate={}/s (count {} every {}+{} ms, max emits {}, max alive ~{})", emitter.LogName, e.Name,
        ShortFixed(averageInterval > 0 ? e.Count * 1000 / averageInterval : 0, 1), e.Count, e.Interval,
        e.IntervalRand, e.MaxEmits, ShortFixed(e.Count * std::min<double>(e.MaxEmits, burstsInLife), 0));
    // Shown as FxParticle::Spawn calculates it: the Z part is a common factor of width and height,
    // and each "a+b" means a plus a random share of b.
    text += fmt::format(" life={}+{} ms size0=({}+{})x({}+{})*({}+{}){}", e.Life, e.LifeRand,
                        Text(e.SizeMin.X), Text(e.SizeRand.X), Text(e.SizeMin.Y), Text(e.SizeRand.Y),
                        Text(e.SizeMin.Z), Text(e.SizeRand.Z), sizes(0));
    text += fmt::format(" size1={} curveW=[{}] curveH=[{}] curveS=[{}]", sizes(1000), Keys(e.CurveW),
                        Keys(e.CurveH), Keys(e.CurveS));
    text += fmt::format(" colourKeys=[{}] alphaKeys=[{}] start=#{:08X}..#{:08X}", Keys(e.Color),
                        Keys(e.Alpha), e.Color0, e.Color1);
    text += fmt::format(" blend={:02X}/src{}/dst{} mat={} tex={}/{}{}", e.Blend, e.Src, e.Dst,
                        emitter.Mat->GetShader()->Name, e.Texture, emitter.Slices,
                        emitter.BlendsSlices ? " vol-lerp" : "");
    text +=
        fmt::format(" shape={}/axis{} size={} inner={} dirFromShape={} dir={} cone={} speed={}+{} accel={}",
                    e.Shape, e.ShapeAxis, Text(e.ShapeSize), Text(e.ShapeInner), Text(e.DirFromShape),
                    Text(e.Dir), Text(e.Cone), Text(e.SpeedMin), Text(e.SpeedRand), Text(e.Accel));
    // "neg" is compared with a random number below 9999 at the birth, so 5000 turns about half of
    // the particles the other way.
    text += fmt::format(" rot={}+{} spin={}+{} neg={} align={} pivot={} world={}/{} homing={}",
                        Text(e.RotMin), Text(e.RotRand), Text(e.RotSpdMin), Text(e.RotSpdRand), e.NegRot,
                        e.Align, e.Pivot, Text(e.World), Text(_node->LayerWorld), Text(e.Homing));
    return text + fmt::format(" layer={}-{} layerColour=[{}] layerAlpha=[{}]", _node->LayerStart,
                              _node->LayerEnd, Keys(_node->LayerColor), Keys(_node->LayerAlpha));
}

void FxLayer::LogState(Emitter& emitter, const FrameView& view, bool isEmitting) const {
    const FxEmitter& e = *emitter.Definition;
    const std::vector<FxParticle>& live = emitter.Particles;
    constexpr int logTimes[] = {0, 100, 300, 1000, 2000};  // milliseconds on the player's clock
    // A long frame can pass several times at once. If the first call comes at 350 ms, it writes
    // the marks 0, 100 and 300, all with the same t and live count. The check of the index must
    // come first, because it guards the array access.
    for (; emitter.NextLogTime < std::size(logTimes) &&
           static_cast<float>(logTimes[emitter.NextLogTime]) <= view.Time;
         ++emitter.NextLogTime)
        Log::Info(fmt::format("FXCOUNT {} t={} mark={} live={} emits={} layerA={} size0={}", emitter.LogName,
                              Fixed(view.Time, 0), logTimes[emitter.NextLogTime], live.size(), emitter.Bursts,
                              Fixed(view.LayerColour.A, 2),
                              Fixed(live.empty() ? 0 : view.LayerScale * live[0].Width, 3)));
    // This counts frames, not time, so the lines come more often at a higher frame rate. The
    // FXCOUNT lines are written before this return because their times can fall on any frame.
    if (Time::FrameNumber() % 20 != 0) return;
    // The position is where the oldest living particle was born, not where it is now; without
    // particles it is zero.
    Log::Info(
        fmt::format("FXLOG layer {} t={} emitting={} live={} emits={} next={} tex={}/{} world={}/{} "
                    "layerA={} scale={} pos={}",
                    emitter.LogName, Fixed(view.Time, 0), Text(isEmitting), live.size(), emitter.Bursts,
                    Fixed(emitter.NextBurst, 0), e.Texture, emitter.Slices, Text(e.World),
                    Text(_node->LayerWorld), Fixed(view.LayerColour.A, 2), Fixed(Object()->WorldScale().X, 2),
                    Text(live.empty() ? Vec3{} : live[0].Start)));
}

}  // namespace Velmora::World
