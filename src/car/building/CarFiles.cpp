// Reads the lists that give the files of parts, plates, windows, wheels and decals by their ids.
#include <fmt/format.h>

#include "base/Files.h"
#include "base/Log.h"
#include "base/Text.h"
#include "car/building/CarBuilder.h"
#include "car/tables/CarFlags.h"
#include "car/tables/TextTable.h"
#include "data/PngDecode.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// If several rows match the pattern, the last one counts, unless there is the start word "-partfirstrow".
std::optional<ScanResult> FindRow(const std::string& text, const std::string& pattern) {
    std::optional<ScanResult> last;
    for (std::size_t position = 0; auto found = Scan(text, position, pattern);) {
        last = std::move(found);
        if (CarFlags::Current().FirstRow) break;
    }
    return last;
}

// Finds the row of a part, or else that of part 0, and returns convert(row). The pattern has "{}" in place of
// the id.
template <class Result, class F>
std::optional<Result> PartRow(const std::string& partDir, int id, const char* pattern, F convert) {
    const std::string& text = CachedText(partDir + "/list.xml");
    auto row = FindRow(text, fmt::format(fmt::runtime(pattern), fmt::format("~{}~", id)));
    if (!row && id != 0) row = FindRow(text, fmt::format(fmt::runtime(pattern), 0));
    return row ? std::optional<Result>(convert(*row)) : std::nullopt;
}

// Returns the name of an image in the list of plates or windows. Here the first matching row counts.
std::optional<std::string> ImageIn(const std::string& list, int id) {
    constexpr const char* pattern = "<part id='{}' name='*' tex='*'";
    const std::string& text = CachedText(list);
    auto row = Scan(text, fmt::format(pattern, id));
    if (!row) row = Scan(text, fmt::format(pattern, 0));
    return row ? std::optional<std::string>((*row)[1]) : std::nullopt;
}

std::string TrimmedLower(std::string_view name) { return ToLower(Trim(name)); }

}  // namespace

int CarBuilder::IdOf(const PartIds& parts, const std::string& name) {
    const auto found = parts.find(name);
    return found == parts.end() ? 0 : found->second;
}

const std::vector<std::string>& CarBuilder::PartDirs(const std::string& dir) {
    static auto& lists = Forever<ReadOnce<std::vector<std::string>>>("cars: ");
    return lists.Get(dir, [&dir] { return Files::FoldersIn(GameData::Path(dir)); });
}

const std::string& CarBuilder::Text(const std::string& path) { return CachedText(path); }

std::optional<CarBuilder::Row> CarBuilder::DefaultPart(const std::string& partDir, int id) {
    return PartRow<Row>(partDir, id, "<part id='{}' name='*' mesh='+' tex='*'", [](const ScanResult& row) {
        return Row{std::string(row[1]), std::string(row[2])};
    });
}

std::optional<std::string> CarBuilder::PartName(const std::string& partDir, int id) {
    return PartRow<std::string>(partDir, id, "<part id='{}' name='+'",
                                [](const ScanResult& row) { return row[0]; });
}

std::optional<std::string> CarBuilder::PlateTex(int id) { return ImageIn("plates/list.xml", id); }

std::optional<std::string> CarBuilder::GlassPath(int id) {
    const auto tex = ImageIn("glass/list.xml", id);
    return tex ? std::optional("glass/" + TrimmedLower(*tex) + ".png") : std::nullopt;
}

CarBuilder::TextureAsset CarBuilder::GlassTex(int id) {
    const auto path = GlassPath(id);
    return path ? GameData::TemporaryPng(*path) : nullptr;
}

CarBuilder::WheelFiles CarBuilder::WheelFilesOf(int wheelId) {
    const std::string pack = "wheels/pack";
    if (wheelId != 0)
        if (auto row = DefaultPart(pack, wheelId); row && ModelFile(pack, row->Mesh, 2)) return {pack, *row};
    return {"wheels/default", {"default", "default"}};
}

// ---- Decals

std::optional<CarBuilder::DecalFiles> CarBuilder::DecalFilesOf(int id) {
    if (id <= 0) return {};
    const std::string& text = Text("decals/list.xml");
    const auto row = Scan(text, fmt::format("<part id='{}' name='*' tex='*'", id));
    if (!row) return {};
    return DecalFiles{TrimmedLower((*row)[0]), ToLower((*row)[1])};
}

const std::string& CarBuilder::DecalDefinition(const DecalFiles& decal) {
    static auto& definitions = Forever<ReadOnce<std::string>>("cars: decal ");
    return definitions.Get(decal.Name + "/" + decal.Tex, [&decal]() -> std::string {
        for (const std::string& name : {decal.Name, decal.Tex})
            if (const std::string path = "decals/" + name + ".xml"; GameData::Exists(path))
                return DecodeText(GameData::Bytes(path));
        return "";
    });
}

// Whether the image has the size of an atlas, according to the beginning of its file. Also true if the disk
// could not read the file yet.
static bool HasAtlasSize(const PngFile& image) {
    if (image.Bytes.empty()) return true;
    constexpr std::size_t width = 16, height = 20, end = 24;
    return image.Bytes.size() >= end && PngDecode::Be(image.Bytes, width) == PaintAtlas::Edge &&
           PngDecode::Be(image.Bytes, height) == PaintAtlas::Edge;
}

std::optional<PaintFiles::Decal> CarBuilder::DecalForPaint(int id) {
    const auto files = DecalFilesOf(id);
    if (!files) return {};
    PaintFiles::Decal decal{PaintFiles::Read("decals/" + files->Tex + ".png"), {}};
    if (!decal.Image || !HasAtlasSize(*decal.Image)) {
        Log::Info(fmt::format("decal {} '{}': no 512 texture", id, files->Tex));
        return {};
    }
    if (const std::string& text = DecalDefinition(*files); Scan(ToLower(text), "<custom>~yes")) {
        decal.Paints.emplace();
        // A line such as "<color0> 255 250 200 20" gives the alpha, red, green and blue of a paint.
        for (std::size_t k = 0; k < 3; ++k) {
            const auto line = Scan(text, fmt::format("<color{}>~# # # #", k));
            const auto argb = line ? ToInts<4>(*line) : std::nullopt;
            const auto fraction = [&argb](std::size_t i) { return static_cast<float>((*argb)[i]) / 255; };
            (*decal.Paints)[k] =
                argb ? Colour{fraction(1), fraction(2), fraction(3), fraction(0)} : Colour::Black();
        }
    }
    Log::Info(fmt::format("decal {} '{}' {}", id, files->Tex, decal.Paints ? "3color" : "own colours"));
    return decal;
}

std::optional<PaintAtlas::Decal> CarBuilder::Decal(int id) {
    const auto file = DecalForPaint(id);
    auto image = file ? DecodePng(file->Image->Bytes) : std::nullopt;
    return image ? std::optional(PaintAtlas::Decal{std::move(image->Pixels), file->Paints}) : std::nullopt;
}

}  // namespace Velmora::World
