// The lists that name a car's parts and pictures.
#include <fmt/format.h>

#include "base/Files.h"
#include "base/Log.h"
#include "base/Text.h"
#include "car/building/CarBuilder.h"
#include "car/tables/CarFlags.h"
#include "car/tables/TextTable.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// The pattern of a row holds "{}" for what its id must be.
std::optional<Found> FirstRow(const std::string& text, const char* pattern, int id) {
    auto row = Scan(text, fmt::format(fmt::runtime(pattern), id));
    return row ? row : Scan(text, fmt::format(fmt::runtime(pattern), 0));
}

// Later rows for the same id take the place of earlier ones.
std::optional<Found> LastRow(const std::string& text, const std::string& pattern) {
    std::optional<Found> last;
    for (std::size_t at = 0; auto found = Scan(text, at, pattern);) {
        last = std::move(found);
        if (CarFlags::Current().FirstRow) break;
    }
    return last;
}

template <class Result, class F>
std::optional<Result> PartRow(const std::string& partDir, int id, const char* pattern, F take) {
    const std::string& text = KnownText(partDir + "/list.xml");
    auto row = LastRow(text, fmt::format(fmt::runtime(pattern), fmt::format("~{}~", id)));
    if (!row && id != 0) row = LastRow(text, fmt::format(fmt::runtime(pattern), 0));
    return row ? std::optional<Result>(take(*row)) : std::nullopt;
}

// Plates and windows.
std::optional<std::string> PictureIn(const std::string& list, int id) {
    const std::string& text = KnownText(list);
    const auto row = FirstRow(text, "<part id='{}' name='*' tex='*'", id);
    return row ? std::optional<std::string>((*row)[1]) : std::nullopt;
}

std::string Tidy(std::string_view name) { return ToLower(Trim(name)); }

}  // namespace

int CarBuilder::IdOf(const PartIds& parts, const std::string& name) {
    const auto found = parts.find(name);
    return found == parts.end() ? 0 : found->second;
}

std::vector<std::string> CarBuilder::PartDirs(const std::string& dir) {
    return Files::FoldersIn(GameData::Path(dir));
}

const std::string& CarBuilder::Text(const std::string& rel) { return KnownText(rel); }

std::optional<CarBuilder::Row> CarBuilder::DefaultPart(const std::string& partDir, int id) {
    return PartRow<Row>(partDir, id, "<part id='{}' name='*' mesh='+' tex='*'", [](const Found& row) {
        return Row{std::string(row[1]), std::string(row[2])};
    });
}

std::optional<std::string> CarBuilder::PartName(const std::string& partDir, int id) {
    return PartRow<std::string>(partDir, id, "<part id='{}' name='+'",
                                [](const Found& row) { return row[0]; });
}

std::optional<std::string> CarBuilder::PlateTex(int id) { return PictureIn("plates/list.xml", id); }

std::optional<std::string> CarBuilder::GlassPath(int id) {
    const auto tex = PictureIn("glass/list.xml", id);
    return tex ? std::optional("glass/" + Tidy(*tex) + ".png") : std::nullopt;
}

CarBuilder::TextureAsset CarBuilder::GlassTex(int id) {
    const auto path = GlassPath(id);
    return path ? GameData::Png(*path) : nullptr;
}

CarBuilder::WheelFiles CarBuilder::WheelOf(int id) {
    const std::string pack = "wheels/pack";
    if (id != 0)
        if (auto row = DefaultPart(pack, id); row && ModelFile(pack, row->Mesh, 2)) return {pack, *row};
    return {"wheels/default", {"default", "default"}};
}

// ---- Decals

std::optional<CarBuilder::DecalFiles> CarBuilder::DecalOf(int id) {
    if (id <= 0) return {};
    const std::string& text = Text("decals/list.xml");
    const auto row = Scan(text, fmt::format("<part id='{}' name='*' tex='*'", id));
    if (!row) return {};
    return DecalFiles{Tidy((*row)[0]), ToLower((*row)[1])};
}

std::string CarBuilder::Definition(const DecalFiles& decal) {
    for (const std::string& name : {decal.Name, decal.Tex})
        if (const std::string path = "decals/" + name + ".xml"; GameData::Exists(path)) return Text(path);
    return "";
}

std::optional<PaintAtlas::Decal> CarBuilder::Decal(int id) {
    const auto files = DecalOf(id);
    if (!files) return {};
    const TextureAsset picture = GameData::Png("decals/" + files->Tex + ".png");
    if (!picture || picture->Width() != PaintAtlas::Edge || picture->Height() != PaintAtlas::Edge) {
        Log::Info(fmt::format("decal {} '{}': no 512 texture", id, files->Tex));
        return {};
    }
    PaintAtlas::Decal decal{PaintAtlas::CopyPx(picture), {}};
    if (const std::string text = Definition(*files); Scan(ToLower(text), "<custom>~yes")) {
        decal.Paints.emplace();
        for (std::size_t k = 0; k < 3; ++k) {
            const auto line = Scan(text, fmt::format("<color{}>~# # # #", k));
            const auto argb = line ? IntsIn<4>(*line) : std::nullopt;
            const auto share = [&argb](std::size_t i) { return static_cast<float>((*argb)[i]) / 255; };
            (*decal.Paints)[k] = argb ? Colour{share(1), share(2), share(3), share(0)} : Colour::Black();
        }
    }
    Log::Info(fmt::format("decal {} '{}' {}", id, files->Tex, decal.Paints ? "3color" : "own colours"));
    return decal;
}

}  // namespace Velmora::World
