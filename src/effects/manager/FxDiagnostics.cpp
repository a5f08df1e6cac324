// Diagnostics for developers: log lines about playing effects, and a command of the game's console.
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>

#include "base/Errors.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Scan.h"
#include "base/Text.h"
#include "effects/manager/FxManager.h"
#include "formats/Mats.h"
#include "formats/effects/FxArchive.h"
#include "platform/drawing/Drawing.h"
#include "platform/drawing/Quality.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

namespace {

// Writes one log entry per line. Both calls of min handle a last line without a line break: for
// "b", find returns npos, end becomes 1, and 1 character is removed instead of 2, which leaves the
// text empty and ends the loop.
void LogLines(std::string_view text) {
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        Log::Info(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
}

// The pointer to a member selects the number to print, so one function serves properties of
// different types. A missing property gives an empty text.
template <class T> std::string TextOf(const std::shared_ptr<const T>& property, std::uint32_t T::*field) {
    return property ? fmt::format("{}", (*property).*field) : "";
}
std::string DepthOf(const std::shared_ptr<const FxZBufDef>& depth) {
    return depth ? fmt::format("{}", depth->WritesDepth) : "";
}
std::string FileOf(const std::shared_ptr<const FxTexDef>& texture) { return texture ? texture->File : "-"; }

// Returns the numbers with spaces between them.
std::string Row(std::span<const float> values, int decimals) {
    std::string text;
    for (const float value : values) text += (text.empty() ? "" : " ") + Fixed(value, decimals);
    return text;
}
std::string Row(const Vec3& v, int decimals) { return Row(std::array{v.X, v.Y, v.Z}, decimals); }

// ---- Log lines about playing effects (start word "-fxlog")

void LogShape(const FxNode& node) {
    const FxNodeDef& d = *node.Definition;
    std::string materials;
    if (node.MaterialValues)
        for (const auto& slot : *node.MaterialValues) materials += slot ? Fixed(slot->Value, 2) + "," : "-,";
    const auto& a = d.Alpha;
    // Elements 3, 7 and 11 of ToWorld are its translation, so pos is the node's place in the
    // world. An alpha15C of -1 means that the node has no alpha value, and a "-" in mtl marks an
    // empty material slot.
    Log::Info(fmt::format(
        "FXPCM {} a0={:d} vis={:d} alpha15C={} mtl=[{}] tex={} found={:d} blend={} back={} zw={} pos {} scl "
        "{}",
        d.Name, node.IsActive, node.IsVisible, Fixed(node.Alpha ? node.Alpha->Value : -1, 2), materials,
        FileOf(d.Texture), d.Texture && FxRenderer::Texture(d.Texture->File).Texture,
        a ? fmt::format("{}/{}/{} test={} ref={}", a->Blends, a->SourceFactor, a->DestinationFactor,
                        a->TestsAlpha, a->AlphaReference)
          : "-",
        TextOf(d.BackFaces, &FxBackDef::Mode), DepthOf(d.Depth),
        Row(Vec3{node.ToWorld[3], node.ToWorld[7], node.ToWorld[11]}, 2), Fixed(node.Scale.X, 2)));
}

// Logs the layer first and then one line for each emitter, to which all its particles are appended
// after a bar. The lines of busy emitters can therefore get very long.
void LogLayer(const FxNode& node) {
    Log::Info(fmt::format("FXPCL {} scale={} t={} b190={:d} b191={:d} M {}", node.Definition->Name,
                          Fixed(node.Scale.X, 4), node.LayerTime, node.Emits, node.ShowsParticles,
                          Row(node.ToWorld, 4)));
    for (const FxEmitter& emitter : node.Emitters) {
        std::string line = fmt::format("FXPCE {} live={} emitted={} next={}", emitter.Definition->Name,
                                       emitter.LiveCount(), emitter.Emissions(), emitter.NextEmission());
        for (const auto& p : emitter.Particles())
            line += fmt::format(" | {} {} pos {} wh {} rot {} col {:08x} depth {}", p->BornAt, p->DiesAt,
                                Row(p->Position, 3), Row(std::array{p->Width, p->Height}, 3),
                                Fixed(p->Angle, 3), p->Colour, Fixed(p->Depth, 2));
        Log::Info(line);
    }
}

}  // namespace

void FxManager::TraceInstances(std::uint32_t now) {
    // The ages at which an effect is logged, in milliseconds.
    static constexpr std::uint32_t marks[] = {0, 100, 300, 1000, 2000};
    ForEachGuarded(_instances, [now](FxInstance& instance) {
        // Both times are unsigned, so the difference stays right even if the clock wraps around
        // between them.
        const std::uint32_t time = now - instance.StartedAt;
        // NextTraceMark belongs to the instance and only moves forward here, so a mark is not
        // logged again in the next frame. A slow frame can pass several marks at once: at an age
        // of 350, a new instance logs 0, 100 and 300, all with t=350, and then waits for 1000.
        for (; instance.NextTraceMark < std::size(marks) && time >= marks[instance.NextTraceMark];
             ++instance.NextTraceMark) {
            Log::Info(fmt::format("FXPC {} item={} mark={} t={} len={}", instance.File, instance.Item->Name,
                                  marks[instance.NextTraceMark], time, instance.Length));
            instance.Root->ForEach([](const FxNode& node) {
                if (node.IsShape()) LogShape(node);
                if (node.LayerDefinition) LogLayer(node);
            });
            const Place body = instance.Body();
            // The body may be gone by now, so it is tested before each use, and default values are
            // logged in its place. The position is converted to the game's coordinates, like those
            // of the nodes.
            const Vec3 p = body ? FxCam::ToGame(body->Position()) : Vec3{};
            Log::Info(
                fmt::format("FXPCC car pos {} R {}", Row(p, 3), Row(body ? AxesOf(*body) : Mat33{}, 4)));
        }
    });
}

// ---- The console command "dump": all playing effects

namespace {

// The properties that apply to a node: its own, or those of the closest node above it.
struct Inherited {
    bool IsShown = true;
    const FxNode *Texture = nullptr, *Alpha = nullptr;  // the nodes that define texture and alpha
    std::string Back, Depth;
};

std::string SizeOf(const SlicedTexture& texture) {
    return texture.Texture ? fmt::format("{}x{}", texture.Texture->Width(), texture.Texture->Height()) : "NO";
}

// A cast also succeeds for classes derived from the one it names. Whatever is none of these three
// is reported as FxNodeDef.
std::string ClassOf(const FxNodeDef& d) {
    if (dynamic_cast<const FxTriDef*>(&d)) return "FxTriDef";
    if (dynamic_cast<const FxBillboardDef*>(&d)) return "FxBillboardDef";
    if (dynamic_cast<const FxFxDef*>(&d)) return "FxFxDef";
    return "FxNodeDef";
}

std::string DumpShape(const FxNode& node, const FxTriData& triangles, const Inherited& from) {
    Vec3 low, high;
    for (std::size_t i = 0; i < triangles.Positions.size(); ++i) {
        const Vec3 p = FxMath::TransformPoint(node.ToWorld, triangles.Positions[i]);
        // The box has to start at the first vertex and not at zero, or it would stretch to the
        // origin. For vertices with X from 10 to 12 the size is 2; starting at zero would make it
        // 12.
        if (i == 0) low = high = p;
        low = {std::min(low.X, p.X), std::min(low.Y, p.Y), std::min(low.Z, p.Z)};
        high = {std::max(high.X, p.X), std::max(high.Y, p.Y), std::max(high.Z, p.Z)};
    }
    const std::string file = from.Texture ? from.Texture->Definition->Texture->File : "-";
    // The "-" in file is just for the output, so it must not be looked up as the name of a
    // texture.
    const auto& texture = FxRenderer::Texture(from.Texture ? file : "");
    const FxAlphaDef* a = from.Alpha ? from.Alpha->Definition->Alpha.get() : nullptr;
    // Texture and alpha may come from different nodes, so both names are printed. Note that
    // alpha15C is read from the node that defines the texture, not from the shape or the alpha
    // node, and is -1 if there is no such value.
    return fmt::format(
        "mesh {} '{}' shown={:d} verts={} worldSize {} tex={} texNode='{}' found={} "
        "alphaNode='{}' blend={} alpha15C={} mtlCtl={:d} back={} zw={}\n",
        ClassOf(*node.Definition), node.Definition->Name, from.IsShown, triangles.Positions.size(),
        Row(high - low, 2), file, from.Texture ? from.Texture->Definition->Name : "",
        texture.Texture ? SizeOf(texture) + " Rgba8" : "NO", from.Alpha ? from.Alpha->Definition->Name : "",
        a ? fmt::format("{} src{} dst{} test{} ref{}", a->Blends, a->SourceFactor, a->DestinationFactor,
                        a->TestsAlpha, a->AlphaReference)
          : "none(default 1 src5 dst6)",
        Fixed(from.Texture && from.Texture->Alpha ? from.Texture->Alpha->Value : -1, 3),
        node.MaterialValues.has_value(), from.Back, from.Depth);
}

// Returns several lines. DumpTree has already written the prefix and indent of the first one, so
// each emitter line has to add them itself.
std::string DumpLayer(const FxNode& node, bool isShown, const std::string& indent) {
    constexpr std::uint32_t textureFactor = 0xFFFFFFFF;  // always white (PC game: DE0261)
    std::string text =
        fmt::format("layer '{}' shown={:d} b190={:d} b191={:d} tf={:08x}\n", node.Definition->Name, isShown,
                    node.Emits, node.ShowsParticles, textureFactor);
    for (const FxEmitter& emitter : node.Emitters) {
        const FxEmitterDef& d = *emitter.Definition;
        const std::string& file = d.Texture();
        text += fmt::format("FXD {}  emitter '{}' live={} blendEC={:02x} src{} dst{} tex={} found={} uv {}",
                            indent, d.Name, emitter.LiveCount(), d.Blend, d.SourceFactor, d.DestinationFactor,
                            file.empty() ? "-" : file, SizeOf(FxRenderer::Texture(file)),
                            Row(std::array{d.UvLeft, d.UvTop, d.UvRight, d.UvBottom}, 3));
        // One particle is enough as a sample of size and colour. The check keeps element 0 from
        // being read when no particle is alive.
        if (emitter.LiveCount() > 0) {
            const FxEmitter::Particle& p = *emitter.Particles()[0];
            text += fmt::format(" p0 wh {} col {:08x}", Row(std::array{p.Width, p.Height}, 2), p.Colour);
        }
        text += '\n';
    }
    return text;
}

// Appends the node and then its children, depth first. The inherited properties are passed by
// value: each node changes its own copy and hands it down, so what one child defines does not
// reach its siblings.
void DumpTree(std::string& text, const FxNode& node, std::size_t depth, Inherited from) {
    const FxNodeDef& d = *node.Definition;
    // Once this is false it stays false for the whole subtree, so an active child of a hidden node
    // is still printed with shown=0.
    from.IsShown = from.IsShown && node.IsActive && node.IsVisible;
    if (d.Texture) from.Texture = &node;
    if (d.Alpha) from.Alpha = &node;
    if (d.BackFaces) from.Back = TextOf(d.BackFaces, &FxBackDef::Mode);
    if (d.Depth) from.Depth = DepthOf(d.Depth);
    const std::string indent(2 * depth, ' ');
    text += "FXD " + indent;
    // A node with triangles is printed as a mesh even if it has a layer too. Its own properties
    // were merged above, so DumpShape already sees them.
    if (const FxTriData* triangles = node.Triangles()) {
        text += DumpShape(node, *triangles, from);
    } else if (node.LayerDefinition) {
        text += DumpLayer(node, from.IsShown, indent);
    } else {
        text += fmt::format("node {} '{}' shown={:d} scl {}{}{}\n", ClassOf(d), d.Name, from.IsShown,
                            Row(node.Scale, 3),
                            d.Alpha ? fmt::format(" alphaProp {}/{}/{}", d.Alpha->Blends,
                                                  d.Alpha->SourceFactor, d.Alpha->DestinationFactor)
                                    : "",
                            d.Texture ? " tex " + d.Texture->File : "");
    }
    for (const auto& child : node.Children) DumpTree(text, *child, depth + 1, from);
}

}  // namespace

// Collects the text of all instances first and splits it into log lines at the end. The caller
// gets just the number of instances, since the dump itself is too long for an answer.
std::string FxManager::LogInstances() const {
    std::string text;
    for (const auto& instance : _instances) {
        const FxNode& root = *instance->Root;
        text +=
            fmt::format("FXD inst item={} file={} t={} len={} loop={:d} attach={} a0={:d} rootScl {}\n",
                        instance->Item->Name, instance->File, Now() - instance->StartedAt, instance->Length,
                        instance->Repeats, instance->AttachedTo, root.IsActive, Row(root.Scale, 3));
        DumpTree(text, root, 1, {});
    }
    LogLines(text + fmt::format("FXD smokes {} instances {} level {}\n", _smokes.size(), _instances.size(),
                                EffectLevel119094C));
    return fmt::format("instances {}", _instances.size());
}

// ---- The console command "scan": effects whose blending depends on the alpha of the destination

namespace {

// Counts the meshes and emitters of a file, and those whose blending reads the destination's alpha.
struct AlphaScan {
    // Add fills these while it walks the tree. The counters are never reset, so each file needs a
    // new AlphaScan.
    int Meshes = 0, Emitters = 0, MeshesThatRead = 0, EmittersThatRead = 0;
    std::string Names;  // the first meshes and emitters that read the destination's alpha

    // `alpha` is the property that applies to the node's parent, or null.
    void Add(const FxNodeDef& node, const FxAlphaDef* alpha) {
        const auto readsAlpha = [](std::uint32_t source, std::uint32_t destination) {
            constexpr std::uint32_t destAlpha = 7, invDestAlpha = 8;
            return source == destAlpha || source == invDestAlpha || destination == destAlpha ||
                   destination == invDestAlpha;
        };
        const auto addName = [this](std::string_view text) {
            constexpr std::size_t longest = 160;
            // The length is tested before the text is added, so names are never cut in the middle.
            // At 159 characters another whole name still fits, which may take the text past 160;
            // from 160 on, names are dropped while the counting continues.
            if (Names.size() < longest) Names += text;
        };
        // A node's own property replaces the inherited one for itself and for everything below it.
        // The pointer is a local copy, so the caller's siblings are not affected.
        if (node.Alpha) alpha = node.Alpha.get();
        if (dynamic_cast<const FxShapeDef*>(&node)) {
            ++Meshes;
            // Factors count only while blending is on. A mesh with no alpha property on itself or
            // above it is counted as a mesh but not as one that reads.
            if (alpha && alpha->Blends && readsAlpha(alpha->SourceFactor, alpha->DestinationFactor)) {
                ++MeshesThatRead;
                addName(fmt::format(" {}({}/{})", node.Name, alpha->SourceFactor, alpha->DestinationFactor));
            }
        }
        if (const auto* layer = dynamic_cast<const FxLayerDef*>(&node))
            for (const auto& emitter : layer->Emitters) {
                ++Emitters;
                // Blending is on if the bits from 7 upwards are not all zero: 0x80 >> 7 is 1,
                // while 0x7f >> 7 is 0. Emitters carry their own factors, so the inherited alpha
                // property plays no part here.
                const bool blends = emitter->Blend >> 7;
                if (!blends || !readsAlpha(emitter->SourceFactor, emitter->DestinationFactor)) continue;
                ++EmittersThatRead;
                addName(fmt::format(" emitter {}({}/{})", emitter->Name, emitter->SourceFactor,
                                    emitter->DestinationFactor));
            }
        for (const auto& child : node.Children) Add(*child, alpha);
    }
};

// Works in two passes: it first gathers which items use which file, then loads each file once,
// however many items share it. It logs the files that read the target's alpha and returns the
// totals.
std::string ScanFiles() {
    // The names of the items that show a file, by the name of the file.
    std::map<std::string, std::vector<std::string>, LessIgnoringCase> users;
    for (const auto& [name, item] : FxItemList::OfGame().All()) {
        const auto addUser = [&](const std::string& file) {
            if (file.empty()) return;
            std::vector<std::string>& names = users[file];
            // All files of one item are added in a row, so comparing with the last name is enough
            // to list an item once. If its steps show f, g and f again, the second f finds the
            // item's name at the end of its list.
            if (names.empty() || names.back() != item->Name) names.push_back(item->Name);
        };
        addUser(item->File);
        for (const FxItem::Step& step : item->Steps) addUser(step.File);
    }
    int read = 0, missing = 0, readingAlpha = 0;
    for (const auto& [file, names] : users) {
        const auto root = FxArchive::Load(file);
        // The conditional yields the variable itself, so exactly one counter goes up and read +
        // missing equals the number of files.
        ++(root ? read : missing);
        if (!root) continue;
        AlphaScan found;
        found.Add(*root, nullptr);
        if (found.MeshesThatRead + found.EmittersThatRead == 0) continue;
        ++readingAlpha;
        Log::Info(
            fmt::format("FXSCAN {}: {} of {} meshes, {} of {} emitters read the target's alpha; items {};{}",
                        file, found.MeshesThatRead, found.Meshes, found.EmittersThatRead, found.Emitters,
                        fmt::join(names, ","), found.Names));
    }
    const std::string summary = fmt::format("FXSCAN files {} read {} missing {} with DESTALPHA {}",
                                            users.size(), read, missing, readingAlpha);
    Log::Info(summary);
    return summary;
}

// ---- The console commands "hdr" and "probe": the render target of the main camera, and one pixel of it

std::string_view NameOf(bool on) { return on ? "True" : "False"; }
std::string NameOf(TextureFormat format) {
    if (format == TextureFormat::Rgba8) return "Rgba8";
    return format == TextureFormat::HalfRgba ? "HalfRgba" : fmt::format("{}", static_cast<int>(format));
}

// Reads a pixel after the main camera has drawn.
struct Probe {
    std::optional<Vec2> Point;  // the pixel to read after the next frame; (1, 1) is the upper right corner
    std::string Result;         // the colour of the last pixel that was read
    std::string Format = "-";   // the format of the last render target
    bool IsHooked = false;      // whether Read is called after each frame

    // The command and the handler that runs after drawing share this one object. It is static
    // because the handler stays registered after the command has returned.
    static Probe& Get() {
        static Probe probe;
        return probe;
    }
    void Read(const Camera& camera);
};

// Notes the format of the current target in each call for the main camera, and reads a pixel only
// if StartProbe has left a point. A failure ends up in Result as text, so that "probed" can show
// it and no standard exception leaves the handler.
void Probe::Read(const Camera& camera) {
    // The handler is called for other cameras too, whose targets must not be mistaken for that of
    // the main camera.
    if (Camera::Main().Id() != camera.Id()) return;
    try {
        const Drawing::Target target = Drawing::Current().CurrentTarget();
        const auto [width, height] = target.Size;
        Format = target.IsScreen
                     ? "backbuffer"
                     : fmt::format("{} {}x{} aa{}", NameOf(target.Format), width, height, target.Samples);
        if (!Point) return;
        const Vec2 point = *Point;
        // Cleared before the pixel is read, so that one request means one attempt. If reading
        // throws, the next frame does not try again.
        Point.reset();
        // Turns a part of the width or height into a pixel index. With 1920 pixels, 0.5 gives 960,
        // and 1 gives 1920, which is limited to 1919. Limiting happens before the conversion,
        // because converting a float that does not fit into an int is undefined. A size of 0 gives
        // index 0.
        const auto pixel = [](float part, int size) {
            const float last = static_cast<float>(std::max(size, 1) - 1);
            return static_cast<int>(std::clamp(part * static_cast<float>(size), 0.0f, last));
        };
        const Colour c = Drawing::Current().ReadPixel(pixel(point.X, width), pixel(point.Y, height));
        Result = fmt::format("probe {} target {} allowHDR {} rgba {}", Row(std::array{point.X, point.Y}, 3),
                             Format, NameOf(camera.IsHdr), Row(std::array{c.R, c.G, c.B, c.A}, 3));
    } catch (const std::exception& error) {
        Result = std::string("probe failed: ") + error.what();
    }
    Log::Info("FXD " + Result);
}

std::string StartProbe(const std::vector<std::string>& words) {
    if (words.size() < 4) throw ArgumentException("probe x y");
    // Both numbers are converted before anything is stored, so a bad number throws and leaves an
    // earlier request and its result as they were.
    const Vec2 point{ToNumberOrThrow<float>(words[2]), ToNumberOrThrow<float>(words[3])};
    Probe& probe = Probe::Get();
    probe.Point = point;
    // Without this, "probed" would return the colour of the previous probe until the new one has
    // been read.
    probe.Result.clear();
    // The exchange sets the flag and returns its old value, so the handler is added by the first
    // probe only. A second one would run Read twice per frame.
    if (!std::exchange(probe.IsHooked, true))
        Camera::PostRender().Add([](Camera& camera) { Probe::Get().Read(camera); });
    return "probe set";
}

// Without a word this just reports. With one, "1" turns HDR on and anything else turns it off. The
// reported lastActive comes from Probe::Read, so it stays "-" until a probe has been started and a
// frame drawn.
std::string SetHdr(const std::string* word) {
    const auto camera = Camera::Main();
    if (!camera) return "no camera";
    if (word) camera->IsHdr = *word == "1";
    return fmt::format("allowHDR {} msaa {} allowMSAA {} target {} lastActive {}", NameOf(camera->IsHdr),
                       Quality::Samples, NameOf(camera->AllowsMultisampling),
                       camera->Target ? NameOf(camera->Target->GetShape().Format) : "screen",
                       Probe::Get().Format);
}

// Each call replaces the whole list, and a call without a list empties it. The names are copied
// into strings because the list outlives the words of the command.
std::string SetSkip(const std::string* list) {
    std::vector<std::string>& names = FxRenderer::TestSkip;
    names.clear();
    if (!list) return "skip none";
    for (const std::string_view name : Split(*list, ',')) names.emplace_back(name);
    return "skip " + *list;
}

}  // namespace

// Expects the command in the second word and its argument in the third; the first word is not
// looked at. A bad number or a missing coordinate leaves as an exception for the caller to handle.
std::string FxManager::TestCmd(const std::vector<std::string>& words) {
    const std::string command = words.size() > 1 ? words[1] : "dump";
    const std::string* word = words.size() > 2 ? &words[2] : nullptr;
    if (command == "skip") return SetSkip(word);
    if (command == "tf") {
        FxRenderer::TestTf = word ? ToNumberOrThrow<float>(*word) : -1;
        return fmt::format("tf {}", FxRenderer::TestTf);
    }
    if (command == "dstraw") {
        // A missing word counts as off, so "dstraw" alone changes the setting instead of just
        // showing it.
        Mats::DstAlphaRaw() = word && *word == "1";
        return fmt::format("dstraw {}", NameOf(Mats::DstAlphaRaw()));
    }
    if (command == "hdr") return SetHdr(word);
    if (command == "probe") return StartProbe(words);
    // Asking does not use up the result: it can be fetched again until the next probe clears it.
    if (command == "probed") return Probe::Get().Result.empty() ? "not yet" : Probe::Get().Result;
    if (command == "scan") return ScanFiles();
    // Reached by "dump", by a call without a command and by any unknown command.
    return I()->LogInstances();
}

}  // namespace Velmora::World::FxPcSys
