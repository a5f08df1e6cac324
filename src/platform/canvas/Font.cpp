#include "platform/canvas/Font.h"

#include <algorithm>
#include <map>
#include <optional>
#include <span>

#include "base/Once.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/ColouredGlyph.h"
#include "platform/canvas/Emoji.h"
#include "platform/canvas/FontFace.h"
#include "platform/canvas/SystemFonts.h"
#include "platform/device/Device.h"

namespace Velmora::Platform {

// ---- Opening a font

static FT_Library FreeType() {
    static FT_Library library = [] {
        FT_Library made = nullptr;
        if (FT_Init_FreeType(&made)) throw InvalidOperationException("FreeType does not start");
        return made;
    }();
    return library;
}

FontFace::FontFace(ByteBuffer file, int number) : _bytes(std::move(file)) {
    _file = hb_blob_create(reinterpret_cast<const char*>(_bytes.data()), static_cast<unsigned>(_bytes.size()),
                           HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    Open(number);
}

FontFace::FontFace(const std::string& path, int number) {
    _file = hb_blob_create_from_file_or_fail(path.c_str());
    if (!_file) throw IoException("cannot open " + path);
    Open(number);
}

void FontFace::Open(int number) {
    unsigned size = 0;
    const auto* bytes = reinterpret_cast<const FT_Byte*>(hb_blob_get_data(_file, &size));
    if (FT_New_Memory_Face(FreeType(), bytes, size, number, &Glyphs) ||
        !(FT_IS_SCALABLE(Glyphs) || IsColoured())) {
        FT_Done_Face(Glyphs);
        hb_blob_destroy(_file);
        throw InvalidDataException("no font that can be scaled");
    }
    hb_face_t* face = hb_face_create(_file, static_cast<unsigned>(number));
    Shaper = hb_font_create(face);
    Unit = 1 / static_cast<float>(hb_face_get_upem(face));
    hb_face_destroy(face);
    if (FT_IS_SCALABLE(Glyphs)) {
        Ascent = static_cast<float>(Glyphs->ascender) * Unit;
        LineHeight = static_cast<float>(Glyphs->height) * Unit;
    } else {  // FreeType only knows the size of the pictures
        hb_font_extents_t extents{};
        hb_font_get_h_extents(Shaper, &extents);
        Ascent = static_cast<float>(extents.ascender) * Unit;
        LineHeight = static_cast<float>(extents.ascender - extents.descender + extents.line_gap) * Unit;
    }
}

FontFace::~FontFace() {
    hb_font_destroy(Shaper);
    FT_Done_Face(Glyphs);
    hb_blob_destroy(_file);
}

// ---- Fonts

Font::Font(std::string name, ByteBuffer file, int number)
    : Font(std::move(name), std::make_unique<FontFace>(std::move(file), number)) {}
Font::Font(std::string name, std::unique_ptr<FontFace> face)
    : Name(std::move(name)), _face(std::move(face)) {}
Font::~Font() = default;
void Font::FreeData() { _face.reset(); }

Asset<Font> Font::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    return Make<Font>(name, ByteBuffer(file.begin(), file.end()));
}

// ---- Fonts of the system

namespace {

// What is known about the fonts of the system and of one folder. Only the main thread uses this object, but a
// worker thread shares the ownership of `Fonts` while it looks through them.
struct FontSearch {
    std::string Folder;
    std::shared_ptr<Once<SystemFonts>> Fonts;
    std::map<char32_t, Asset<Font>> WithCharacter;
    std::map<std::u16string, Asset<Font>, std::less<>> WithEmoji;
};

// Returns the search for the current Device::FontFolder, and starts it if necessary.
FontSearch& CurrentSearch() {
    static FontSearch search;
    if (search.Fonts && search.Folder == Device::FontFolder) return search;
    search = {.Folder = Device::FontFolder, .Fonts = std::make_shared<Once<SystemFonts>>()};
    WorkerPool::Shared().Run(
        [fonts = search.Fonts, folder = search.Folder] { fonts->Get([&] { return SystemFonts(folder); }); });
    return search;
}

// Returns the fonts of the system. Waits for the worker thread that looks through them, or does this itself
// if no worker has begun.
const SystemFonts& CurrentFonts() {
    const FontSearch& search = CurrentSearch();
    return search.Fonts->Get([&] { return SystemFonts(search.Folder); });
}

// Opens a font that Fontconfig has found. Each one is opened only once. Returns an empty handle if it is not
// in a file, or if the file is damaged or cannot be read. It may have been deleted since Fontconfig found it.
Asset<Font> Open(const FcPattern* found) {
    static ReadOnce<Asset<Font>> opened("font ");
    const char* path = TextOf(found, FC_FILE);
    if (!path) return {};
    int number = 0;  // the lower 16 bits choose a font in the file, the others a variant of it
    FcPatternGetInteger(found, FC_INDEX, 0, &number);
    return opened.Get(path + (':' + std::to_string(number)), [&] {
        const char* family = TextOf(found, FC_FAMILY);
        return Make<Font>(family ? family : path, std::make_unique<FontFace>(path, number & 0xFFFF));
    });
}

// The fonts that are packaged with the app, for characters that no font of the system has. Fonts of regular
// weight come first.
const std::vector<Asset<Font>>& PackagedFonts() {
    static const auto fonts = [] {
        std::vector<Asset<Font>> found;
        for (const std::string& name : Resources::NamesBelow("Fonts")) {
            try {
                found.push_back(Resources::Load<Font>(name));
            } catch (const InvalidDataException&) {
                // Not a font: the folder also contains the licences of the fonts.
            }
        }
        std::ranges::stable_partition(found,
                                      [](const auto& font) { return font->Name.ends_with("Regular"); });
        return found;
    }();
    return fonts;
}

// Whether the font has all characters of a text, apart from invisible ones.
bool HasAll(const FcPattern* font, std::u16string_view text) {
    for (std::size_t i = 0; i < text.size(); i += UnitsOf(CharacterAt(text, i))) {
        const char32_t character = CharacterAt(text, i);
        if (!IsInvisibleSign(character) && !HasCharacter(font, character)) return false;
    }
    return true;
}

Asset<Font> FindFontWithEmoji(std::u16string_view emoji) {
    const char32_t first = CharacterAt(emoji, 0);
    // A font has one glyph for an emoji that it knows, and several if it only knows the parts, such as the
    // members of a family.
    Asset<Font> best;
    int fewest = 0;
    for (const FcPattern* font : CurrentFonts().Coloured()) {
        const Asset<Font> opened = HasCharacter(font, first) ? Open(font) : nullptr;
        const int count = opened ? CountColouredGlyphs(opened->Face(), emoji) : 0;
        if (count == 0 || (best && fewest <= count)) continue;
        best = opened;
        fewest = count;
        if (count == 1) break;
    }
    if (best || emoji.size() == UnitsOf(first)) return best;
    // A keycap without colours is a digit and a frame, which only fit together if one font has both.
    for (const FcPattern* font : CurrentFonts().Plain())
        if (HasAll(font, emoji))
            if (const Asset<Font> opened = Open(font)) return opened;
    return nullptr;
}

}  // namespace

Asset<Font> Font::OfSystem(std::initializer_list<const char*> families) {
    for (const char* family : families)
        if (const FontPattern found = CurrentFonts().BestMatch(family); IsOfFamily(found.get(), family))
            if (const Asset<Font> font = Open(found.get())) return font;
    if (const Asset<Font> any = Open(CurrentFonts().BestMatch(nullptr).get())) return any;
    return PackagedFonts().empty() ? nullptr : PackagedFonts()[0];
}

Asset<Font> Font::WithCharacter(char32_t character) {
    const auto [entry, isNew] = CurrentSearch().WithCharacter.try_emplace(character);
    Asset<Font>& result = entry->second;
    if (!isNew) return result;
    const auto hasCharacter = [&](const Asset<Font>& font) { return font && font->Face().Has(character); };
    for (const FcPattern* font : CurrentFonts().Plain())
        if (HasCharacter(font, character))
            if (const Asset<Font> opened = Open(font); hasCharacter(opened)) return result = opened;
    const auto packaged = std::ranges::find_if(PackagedFonts(), hasCharacter);
    return result = packaged == PackagedFonts().end() ? nullptr : *packaged;
}

Asset<Font> FontWithEmoji(std::u16string_view emoji) {
    auto& known = CurrentSearch().WithEmoji;
    if (const auto found = known.find(emoji); found != known.end()) return found->second;
    // There are about 4000 emoji. Other players can join them to any number of others, which no font knows.
    constexpr std::size_t mostKnown = 5000;
    if (known.size() >= mostKnown) known.clear();
    return known.emplace(emoji, FindFontWithEmoji(emoji)).first->second;
}

void PrepareSystemFonts() { CurrentSearch(); }

}  // namespace Velmora::Platform
