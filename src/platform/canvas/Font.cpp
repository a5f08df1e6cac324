#include "platform/canvas/Font.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <map>
#include <optional>
#include <span>

#include "base/Files.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/FontFace.h"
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

FontFace::FontFace(ByteBuffer file, int number) : File(std::move(file)) {
    if (FT_New_Memory_Face(FreeType(), File.data(), static_cast<FT_Long>(File.size()), number, &Glyphs) ||
        !FT_IS_SCALABLE(Glyphs)) {
        FT_Done_Face(Glyphs);
        throw InvalidDataException("no font that can be scaled");
    }
    hb_blob_t* blob =
        hb_blob_create(reinterpret_cast<const char*>(File.data()), static_cast<unsigned>(File.size()),
                       HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t* face = hb_face_create(blob, static_cast<unsigned>(number));
    Shaper = hb_font_create(face);
    hb_face_destroy(face);
    hb_blob_destroy(blob);
    Unit = 1 / static_cast<float>(Glyphs->units_per_EM);
    Ascent = static_cast<float>(Glyphs->ascender) * Unit;
    LineHeight = static_cast<float>(Glyphs->height) * Unit;
}

FontFace::~FontFace() {
    hb_font_destroy(Shaper);
    FT_Done_Face(Glyphs);
}

// ---- Fonts

Font::Font(std::string name, ByteBuffer file, int number)
    : Name(std::move(name)), _face(std::make_unique<FontFace>(std::move(file), number)) {}
Font::~Font() = default;
void Font::FreeData() { _face.reset(); }

Asset<Font> Font::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    return Make<Font>(name, ByteBuffer(file.begin(), file.end()));
}

// ---- Fonts of the system

namespace {

using Pattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;

struct SystemFonts {
    SystemFonts() { FcInit(); }
    ~SystemFonts() { FcFini(); }
};

// Returns a pattern for a search among all fonts that can be scaled, including those in Device::FontFolder.
Pattern NewPattern() {
    static const SystemFonts fonts;
    static std::string added;
    if (added != Device::FontFolder) {
        added = Device::FontFolder;
        FcConfigAppFontAddDir(nullptr, reinterpret_cast<const FcChar8*>(added.c_str()));
    }
    Pattern pattern(FcPatternCreate(), FcPatternDestroy);
    FcPatternAddBool(pattern.get(), FC_SCALABLE, FcTrue);
    return pattern;
}

// Adds the properties that the system's settings prescribe and that fontconfig needs for a search.
void Complete(const Pattern& wanted) {
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
}

Pattern BestMatch(const Pattern& wanted) {
    Complete(wanted);
    FcResult result;
    return {FcFontMatch(nullptr, wanted.get(), &result), FcPatternDestroy};
}

// The system's fonts, the most suitable one first, without those that add no further characters. The list is
// kept, because sorting takes long, and a text may contain thousands of characters that no font has.
std::span<FcPattern* const> FontsInOrder() {
    const Pattern wanted = NewPattern();
    static std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)> fonts(nullptr, FcFontSetDestroy);
    static std::string folder;
    if (!fonts || folder != Device::FontFolder) {
        folder = Device::FontFolder;
        Complete(wanted);
        FcResult result;
        fonts.reset(FcFontSort(nullptr, wanted.get(), FcTrue, nullptr, &result));
    }
    if (!fonts) return {};
    return {fonts->fonts, static_cast<std::size_t>(fonts->nfont)};
}

bool HasOutline(const FcPattern* font, char32_t character) {
    FcBool isOutline = FcFalse;
    FcCharSet* characters = nullptr;
    return FcPatternGetBool(font, FC_OUTLINE, 0, &isOutline) == FcResultMatch && isOutline &&
           FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) == FcResultMatch &&
           FcCharSetHasChar(characters, character);
}

// Returns the i-th text of a property, or nullptr if there is none.
const char* TextOf(const FcPattern* pattern, const char* property, int i = 0) {
    FcChar8* text = nullptr;
    return pattern && FcPatternGetString(pattern, property, i, &text) == FcResultMatch
               ? reinterpret_cast<const char*>(text)
               : nullptr;
}

bool IsOfFamily(const FcPattern* font, const char* family) {
    for (int i = 0; const char* name = TextOf(font, FC_FAMILY, i); ++i)
        if (EqualsIgnoreCase(name, family)) return true;
    return false;
}

// Opens a font that fontconfig has found. Each one is read only once. Returns an empty handle if it is not in
// a file, or if the file is damaged or cannot be read. It may have been deleted since fontconfig found it.
Asset<Font> Open(const FcPattern* found) {
    static ReadOnce<Asset<Font>> opened("font ");
    const char* path = TextOf(found, FC_FILE);
    if (!path) return {};
    int number = 0;  // the lower 16 bits choose a font in the file, the others a variant of it
    FcPatternGetInteger(found, FC_INDEX, 0, &number);
    return opened.Get(path + (':' + std::to_string(number)), [&] {
        const char* family = TextOf(found, FC_FAMILY);
        return Make<Font>(family ? family : path, Files::ReadAll(path), number & 0xFFFF);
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

}  // namespace

Asset<Font> Font::OfSystem(std::initializer_list<const char*> families) {
    for (const char* family : families) {
        const Pattern wanted = NewPattern();
        FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(family));
        if (const Pattern found = BestMatch(wanted); IsOfFamily(found.get(), family))
            if (const Asset<Font> font = Open(found.get())) return font;
    }
    if (const Asset<Font> any = Open(BestMatch(NewPattern()).get())) return any;
    return PackagedFonts().empty() ? nullptr : PackagedFonts()[0];
}

Asset<Font> Font::WithCharacter(char32_t character) {
    static std::map<char32_t, Asset<Font>> known;
    const auto [entry, isNew] = known.try_emplace(character);
    Asset<Font>& result = entry->second;
    if (!isNew) return result;
    const auto hasCharacter = [&](const Asset<Font>& font) { return font && font->Face().Has(character); };
    for (const FcPattern* font : FontsInOrder())
        if (HasOutline(font, character))
            if (const Asset<Font> opened = Open(font); hasCharacter(opened)) return result = opened;
    const auto packaged = std::ranges::find_if(PackagedFonts(), hasCharacter);
    return result = packaged == PackagedFonts().end() ? nullptr : *packaged;
}

}  // namespace Velmora::Platform
