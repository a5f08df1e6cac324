// What developers see of the effects: lines in the log as they play, and a command of the game's console.
#include <fmt/format.h>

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

void LogLines(std::string_view text) {
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('\n'), text.size());
        Log::Info(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
}

template <class T> std::string TextOf(const std::shared_ptr<const T>& property, std::uint32_t T::*field) {
    return property ? fmt::format("{}", (*property).*field) : "";
}
std::string DepthOf(const std::shared_ptr<const FxZBufDef>& depth) {
    return depth ? fmt::format("{}", depth->Write10) : "";
}
std::string FileOf(const std::shared_ptr<const FxTexDef>& texture) { return texture ? texture->File : "-"; }

// All with as many decimals, and a blank between them.
std::string Row(std::span<const float> values, int decimals) {
    std::string text;
    for (const float value : values) text += (text.empty() ? "" : " ") + Fixed(value, decimals);
    return text;
}
std::string Row(const Vec3& v, int decimals) { return Row(std::array{v.X, v.Y, v.Z}, decimals); }

// ---- As they play

void LogShape(const FxNode& node) {
    const FxNodeDef& d = *node.D;
    std::string materials;
    if (node.MtlCtl)
        for (const auto& slot : *node.MtlCtl) materials += slot ? Fixed(slot->V48, 2) + "," : "-,";
    const auto& a = d.Alpha;
    Log::Info(fmt::format(
        "FXPCM {} a0={:d} vis={:d} alpha15C={} mtl=[{}] tex={} found={:d} blend={} back={} zw={} pos {} scl "
        "{}",
        d.Name, node.A0, node.VisOn, Fixed(node.Alpha15C ? node.Alpha15C->V48 : -1, 2), materials,
        FileOf(d.TexC0), d.TexC0 && FxRenderer::Texture(d.TexC0->File).Texture,
        a ? fmt::format("{}/{}/{} test={} ref={}", a->Blend0C, a->Src10, a->Dst14, a->Test18, a->Ref20) : "-",
        TextOf(d.Back, &FxBackDef::Mode0C), DepthOf(d.ZBuf),
        Row(Vec3{node.W108[3], node.W108[7], node.W108[11]}, 2), Fixed(node.S5C.X, 2)));
}

void LogLayer(const FxNode& node) {
    Log::Info(fmt::format("FXPCL {} scale={} t={} b190={:d} b191={:d} M {}", node.D->Name,
                          Fixed(node.S5C.X, 4), node.T194, node.B190, node.B191, Row(node.W108, 4)));
    for (const FxEmitter& emitter : node.Emitters) {
        std::string line = fmt::format("FXPCE {} live={} emitted={} next={}", emitter.D->Name,
                                       emitter.LiveCount(), emitter.Emitted(), emitter.Next());
        for (const auto& p : emitter.Live())
            line +=
                fmt::format(" | {} {} pos {} wh {} rot {} col {:08x} depth {}", p->p0, p->p1, Row(p->p4, 3),
                            Row(std::array{p->pA, p->pB}, 3), Fixed(p->p14, 3), p->p17, Fixed(p->p3, 2));
        Log::Info(line);
    }
}

}  // namespace

void FxManager::LogMarks(std::uint32_t now) {
    static constexpr std::uint32_t Marks[] = {0, 100, 300, 1000, 2000};
    ForEachIn(_20, [now](FxInstance& instance) {
        for (; instance.LogMark < std::size(Marks) && now - instance.Start34 >= Marks[instance.LogMark];
             ++instance.LogMark) {
            Log::Info(fmt::format("FXPC {} item={} mark={} t={} len={}", instance.LogTag,
                                  instance.ItemC->Name, Marks[instance.LogMark], now - instance.Start34,
                                  instance.Len38));
            instance.Node4C->ForEach([](const FxNode& node) {
                if (node.IsShape()) LogShape(node);
                if (node.LayerD) LogLayer(node);
            });
            const Place body = instance.Body();
            const Vec3 p = body ? FxCam::G(body->Position()) : Vec3{};
            Log::Info(
                fmt::format("FXPCC car pos {} R {}", Row(p, 3), Row(body ? FrameOf(*body) : Mat33{}, 4)));
        }
    });
}

// ---- All that plays

namespace {

// What a node inherits from those above it.
struct Inherited {
    bool IsShown = true;
    const FxNode *Texture = nullptr, *Alpha = nullptr;
    std::string Back, Depth;
};

std::string SizeOf(const SlicedTexture& texture) {
    return texture.Texture ? fmt::format("{}x{}", texture.Texture->Width(), texture.Texture->Height()) : "NO";
}

std::string ClassOf(const FxNodeDef& d) {
    if (dynamic_cast<const FxTriDef*>(&d)) return "FxTriDef";
    if (dynamic_cast<const FxBillboardDef*>(&d)) return "FxBillboardDef";
    if (dynamic_cast<const FxFxDef*>(&d)) return "FxFxDef";
    return "FxNodeDef";
}

std::string DumpShape(const FxNode& node, const FxTriData& triangles, const Inherited& from) {
    Vec3 low, high;
    for (std::size_t i = 0; i < triangles.Pos.size(); ++i) {
        const Vec3 p = FxMath::F5C1F44(node.W108, triangles.Pos[i]);
        if (i == 0) low = high = p;
        low = {std::min(low.X, p.X), std::min(low.Y, p.Y), std::min(low.Z, p.Z)};
        high = {std::max(high.X, p.X), std::max(high.Y, p.Y), std::max(high.Z, p.Z)};
    }
    const std::string file = from.Texture ? from.Texture->D->TexC0->File : "-";
    const auto& texture = FxRenderer::Texture(from.Texture ? file : "");
    const FxAlphaDef* a = from.Alpha ? from.Alpha->D->Alpha.get() : nullptr;
    return fmt::format(
        "mesh {} '{}' shown={:d} verts={} worldSize {} tex={} texNode='{}' found={} "
        "alphaNode='{}' blend={} alpha15C={} mtlCtl={:d} back={} zw={}\n",
        ClassOf(*node.D), node.D->Name, from.IsShown, triangles.Pos.size(), Row(high - low, 2), file,
        from.Texture ? from.Texture->D->Name : "", texture.Texture ? SizeOf(texture) + " Rgba8" : "NO",
        from.Alpha ? from.Alpha->D->Name : "",
        a ? fmt::format("{} src{} dst{} test{} ref{}", a->Blend0C, a->Src10, a->Dst14, a->Test18, a->Ref20)
          : "none(default 1 src5 dst6)",
        Fixed(from.Texture && from.Texture->Alpha15C ? from.Texture->Alpha15C->V48 : -1, 3),
        node.MtlCtl.has_value(), from.Back, from.Depth);
}

std::string DumpLayer(const FxNode& node, bool isShown, const std::string& indent) {
    std::string text = fmt::format("layer '{}' shown={:d} b190={:d} b191={:d} tf={:08x}\n", node.D->Name,
                                   isShown, node.B190, node.B191, node.DE0261());
    for (const FxEmitter& emitter : node.Emitters) {
        const FxEmitterDef& d = *emitter.D;
        const std::string& file = d.Texture();
        text += fmt::format("FXD {}  emitter '{}' live={} blendEC={:02x} src{} dst{} tex={} found={} uv {}",
                            indent, d.Name, emitter.LiveCount(), d.BlendEC, d.SrcED, d.DstEE,
                            file.empty() ? "-" : file, SizeOf(FxRenderer::Texture(file)),
                            Row(std::array{d.U0F8, d.V0FC, d.U1100, d.V1104}, 3));
        if (emitter.LiveCount() > 0) {
            const FxP& p = *emitter.Live()[0];
            text += fmt::format(" p0 wh {} col {:08x}", Row(std::array{p.pA, p.pB}, 2), p.p17);
        }
        text += '\n';
    }
    return text;
}

void DumpTree(std::string& text, const FxNode& node, std::size_t depth, Inherited from) {
    const FxNodeDef& d = *node.D;
    from.IsShown = from.IsShown && node.A0 && node.VisOn;
    if (d.TexC0) from.Texture = &node;
    if (d.Alpha) from.Alpha = &node;
    if (d.Back) from.Back = TextOf(d.Back, &FxBackDef::Mode0C);
    if (d.ZBuf) from.Depth = DepthOf(d.ZBuf);
    const std::string indent(2 * depth, ' ');
    text += "FXD " + indent;
    if (const FxTriData* triangles = node.Triangles()) {
        text += DumpShape(node, *triangles, from);
    } else if (node.LayerD) {
        text += DumpLayer(node, from.IsShown, indent);
    } else {
        text += fmt::format(
            "node {} '{}' shown={:d} scl {}{}{}\n", ClassOf(d), d.Name, from.IsShown, Row(node.S5C, 3),
            d.Alpha ? fmt::format(" alphaProp {}/{}/{}", d.Alpha->Blend0C, d.Alpha->Src10, d.Alpha->Dst14)
                    : "",
            d.TexC0 ? " tex " + d.TexC0->File : "");
    }
    for (const auto& child : node.Children) DumpTree(text, *child, depth + 1, from);
}

}  // namespace

std::string FxManager::Dump() const {
    std::string text;
    for (const auto& instance : _20) {
        const FxNode& root = *instance->Node4C;
        text += fmt::format("FXD inst item={} file={} t={} len={} loop={:d} attach={} a0={:d} rootScl {}\n",
                            instance->ItemC->Name, instance->LogTag, Now() - instance->Start34,
                            instance->Len38, instance->Loop11, instance->Attach10, root.A0, Row(root.S5C, 3));
        DumpTree(text, root, 1, {});
    }
    LogLines(text + fmt::format("FXD smokes {} instances {} level {}\n", _smokes.size(), _20.size(),
                                EffectLevel119094C));
    return fmt::format("instances {}", _20.size());
}

// ---- Files whose blending asks for the alpha of what is there

namespace {

struct Reading {
    int Meshes = 0, Emitters = 0, MeshesThatRead = 0, EmittersThatRead = 0;
    std::string Names;

    void Walk(const FxNodeDef& node, const FxAlphaDef* alpha) {
        const auto readsAlpha = [](std::uint32_t factor) { return factor == 7 || factor == 8; };
        const auto note = [this](std::string_view text) {
            constexpr std::size_t enough = 160;
            if (Names.size() < enough) Names += text;
        };
        if (node.Alpha) alpha = node.Alpha.get();
        if (dynamic_cast<const FxShapeDef*>(&node)) {
            ++Meshes;
            if (alpha && alpha->Blend0C && (readsAlpha(alpha->Src10) || readsAlpha(alpha->Dst14))) {
                ++MeshesThatRead;
                note(fmt::format(" {}({}/{})", node.Name, alpha->Src10, alpha->Dst14));
            }
        }
        if (const auto* layer = dynamic_cast<const FxLayerDef*>(&node))
            for (const auto& emitter : layer->Emitters1C0) {
                ++Emitters;
                if (!(emitter->BlendEC >> 7) || !(readsAlpha(emitter->SrcED) || readsAlpha(emitter->DstEE)))
                    continue;
                ++EmittersThatRead;
                note(fmt::format(" emitter {}({}/{})", emitter->Name, emitter->SrcED, emitter->DstEE));
            }
        for (const auto& child : node.Children) Walk(*child, alpha);
    }
};

std::string ScanFiles() {
    std::map<std::string, std::vector<std::string>, LessIgnoringCase> users;  // items that show a file
    for (const auto& [name, item] : FxItemList::Load5E2201().All()) {
        const auto add = [&](const std::string& file) {
            if (file.empty()) return;
            std::vector<std::string>& names = users[file];
            if (names.empty() || names.back() != item->Name) names.push_back(item->Name);
        };
        add(item->File30);
        for (const FxItem::Step& step : item->Seq34) add(step.File);
    }
    int read = 0, missing = 0, withSuch = 0;
    for (const auto& [file, names] : users) {
        const auto root = FxArchive::Load(file);
        ++(root ? read : missing);
        if (!root) continue;
        Reading found;
        found.Walk(*root, nullptr);
        if (found.MeshesThatRead + found.EmittersThatRead == 0) continue;
        ++withSuch;
        Log::Info(
            fmt::format("FXSCAN {}: {} of {} meshes, {} of {} emitters read the target's alpha; items {};{}",
                        file, found.MeshesThatRead, found.Meshes, found.EmittersThatRead, found.Emitters,
                        fmt::join(names, ","), found.Names));
    }
    const std::string summary = fmt::format("FXSCAN files {} read {} missing {} with DESTALPHA {}",
                                            users.size(), read, missing, withSuch);
    Log::Info(summary);
    return summary;
}

// ---- The camera's target, and one pixel of it

std::string_view NameOf(bool on) { return on ? "True" : "False"; }
std::string NameOf(TextureFormat format) {
    if (format == TextureFormat::Rgba8) return "Rgba8";
    return format == TextureFormat::HalfRgba ? "HalfRgba" : fmt::format("{}", static_cast<int>(format));
}

struct Probe {
    std::optional<Vec2> At;  // what to read in the next frame, in parts of the target
    std::string Answer;      // of the last time
    std::string Format = "-";
    bool IsHooked = false;

    static Probe& Get() {
        static Probe probe;
        return probe;
    }
    void Read(const Camera& camera);
};

void Probe::Read(const Camera& camera) {
    if (Camera::Main().Id() != camera.Id()) return;
    try {
        const Drawing::Target target = Drawing::Current().CurrentTarget();
        const auto [width, height] = target.Size;
        Format = target.IsScreen
                     ? "backbuffer"
                     : fmt::format("{} {}x{} aa{}", NameOf(target.Format), width, height, target.Samples);
        if (!At) return;
        const Vec2 at = *At;
        At.reset();
        const auto pixel = [](float part, int size) {
            const float last = static_cast<float>(std::max(size, 1) - 1);
            return static_cast<int>(std::clamp(part * static_cast<float>(size), 0.0f, last));
        };
        const Colour c = Drawing::Current().ReadPixel(pixel(at.X, width), pixel(at.Y, height));
        Answer = fmt::format("probe {} target {} allowHDR {} rgba {}", Row(std::array{at.X, at.Y}, 3), Format,
                             NameOf(camera.IsHdr), Row(std::array{c.R, c.G, c.B, c.A}, 3));
    } catch (const std::exception& error) {
        Answer = std::string("probe failed: ") + error.what();
    }
    Log::Info("FXD " + Answer);
}

std::string StartProbe(const std::vector<std::string>& words) {
    if (words.size() < 4) throw ArgumentException("probe x y");
    const Vec2 at{NumberIn<float>(words[2]), NumberIn<float>(words[3])};
    Probe& probe = Probe::Get();
    probe.At = at;
    probe.Answer.clear();
    if (!std::exchange(probe.IsHooked, true))
        Camera::PostRender().Add([](Camera& camera) { Probe::Get().Read(camera); });
    return "probe set";
}

std::string SetHdr(const std::string* word) {
    const auto camera = Camera::Main();
    if (!camera) return "no camera";
    if (word) camera->IsHdr = *word == "1";
    return fmt::format("allowHDR {} msaa {} allowMSAA {} target {} lastActive {}", NameOf(camera->IsHdr),
                       Quality::Samples, NameOf(camera->AllowsMultisampling),
                       camera->Target ? NameOf(camera->Target->GetShape().Format) : "screen",
                       Probe::Get().Format);
}

std::string SetSkip(const std::string* list) {
    std::vector<std::string>& names = FxRenderer::TestSkip;
    names.clear();
    if (!list) return "skip none";
    for (const std::string_view name : Split(*list, ',')) names.emplace_back(name);
    return "skip " + *list;
}

}  // namespace

std::string FxManager::TestCmd(const std::vector<std::string>& words) {
    const std::string command = words.size() > 1 ? words[1] : "dump";
    const std::string* word = words.size() > 2 ? &words[2] : nullptr;
    if (command == "skip") return SetSkip(word);
    if (command == "tf") {
        FxRenderer::TestTf = word ? NumberIn<float>(*word) : -1;
        return fmt::format("tf {}", FxRenderer::TestTf);
    }
    if (command == "dstraw") {
        Mats::DstAlphaRaw() = word && *word == "1";
        return fmt::format("dstraw {}", NameOf(Mats::DstAlphaRaw()));
    }
    if (command == "hdr") return SetHdr(word);
    if (command == "probe") return StartProbe(words);
    if (command == "probed") return Probe::Get().Answer.empty() ? "not yet" : Probe::Get().Answer;
    if (command == "scan") return ScanFiles();
    return I()->Dump();
}

}  // namespace Velmora::World::FxPcSys
