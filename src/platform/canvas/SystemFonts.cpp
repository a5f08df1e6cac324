/*
 * Sorts the fonts known to Fontconfig into lists that can be read without another search. The
 * constructor splits them into coloured ones and plain ones with outlines, and then ranks each
 * group once. Later calls of Plain and Coloured only look at these rankings, while BestMatch runs
 * a new search among the plain fonts.
 */
#include "platform/canvas/SystemFonts.h"

#include "base/Text.h"

namespace Velmora::Platform {

static const FcChar8* ToFcText(const char* text) { return reinterpret_cast<const FcChar8*>(text); }

static bool Is(const FcPattern* font, const char* property) {
    // A font that lacks the property counts as one where it is false.
    FcBool value = FcFalse;
    return FcPatternGetBool(font, property, 0, &value) == FcResultMatch && value;
}

// Other threads may search at the same time, so this object has a configuration of its own, which never
// changes later.
SystemFonts::SystemFonts(const std::string& folder)
    : _config(FcInitLoadConfigAndFonts(), FcConfigDestroy),
      _allPlain(FcFontSetCreate(), FcFontSetDestroy),
      _allColoured(FcFontSetCreate(), FcFontSetDestroy),
      _plain(nullptr, FcFontSetDestroy),
      _coloured(nullptr, FcFontSetDestroy) {
    if (!folder.empty()) FcConfigAppFontAddDir(_config.get(), ToFcText(folder.c_str()));
    for (const FcSetName name : {FcSetSystem, FcSetApplication}) {
        // This is nullptr if the configuration has no set of this kind, so the loop checks it.
        const FcFontSet* fonts = FcConfigGetFonts(_config.get(), name);
        for (int i = 0; fonts && i < fonts->nfont; ++i) {
            FcPattern* font = fonts->fonts[i];
            const bool isColoured = Is(font, FC_COLOR);
            // Skips plain bitmap fonts, but keeps coloured fonts even if they have no outlines.
            if (!isColoured && !Is(font, FC_OUTLINE)) continue;
            // FcFontSetAdd takes over a reference, and FcFontSetDestroy gives it up. Without this
            // one, the configuration and our set would both release the same reference.
            FcPatternReference(font);
            FcFontSetAdd(isColoured ? _allColoured.get() : _allPlain.get(), font);
        }
    }
    _plain = Sort(_allPlain, true);
    // Do not omit any coloured font, because FreeType cannot draw all kinds of them.
    _coloured = Sort(_allColoured, false);
}

std::span<FcPattern* const> SystemFonts::FontsOf(const FontSet& set) {
    // Sort can yield nullptr, which becomes an empty span. Otherwise the span points into the set,
    // and is valid only as long as this object.
    if (!set) return {};
    return {set->fonts, static_cast<std::size_t>(set->nfont)};
}

FontPattern SystemFonts::NewSearch(const char* family) const {
    FontPattern wanted(FcPatternCreate(), FcPatternDestroy);
    FcPatternAddBool(wanted.get(), FC_SCALABLE, FcTrue);
    if (family) FcPatternAddString(wanted.get(), FC_FAMILY, ToFcText(family));
    // Add the properties that the system's settings prescribe and that Fontconfig needs for a search.
    FcConfigSubstitute(_config.get(), wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    return wanted;
}

FontPattern SystemFonts::BestMatch(const char* family) const {
    FcFontSet* fonts = _allPlain.get();
    FcResult result;
    // The result is a new pattern that the caller owns. The search pattern lives until the end of
    // this statement.
    return {FcFontSetMatch(_config.get(), &fonts, 1, NewSearch(family).get(), &result), FcPatternDestroy};
}

SystemFonts::FontSet SystemFonts::Sort(const FontSet& fonts, bool omitsRedundant) const {
    FcFontSet* set = fonts.get();
    FcResult result;
    return {FcFontSetSort(_config.get(), &set, 1, NewSearch(nullptr).get(), omitsRedundant, nullptr, &result),
            FcFontSetDestroy};
}

bool HasCharacter(const FcPattern* font, char32_t character) {
    FcCharSet* characters = nullptr;
    // The character set still belongs to the font and must not be destroyed here.
    return FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) == FcResultMatch &&
           FcCharSetHasChar(characters, character);
}

bool IsOfFamily(const FcPattern* font, const char* family) {
    // A font can have several family names. TextOf returns nullptr behind the last one, or at once
    // if font is nullptr.
    for (int i = 0; const char* name = TextOf(font, FC_FAMILY, i); ++i)
        if (EqualsIgnoreCase(name, family)) return true;
    return false;
}

const char* TextOf(const FcPattern* font, const char* property, int i) {
    FcChar8* text = nullptr;
    // The text belongs to the pattern, so it must not be freed or used after the pattern is gone.
    return font && FcPatternGetString(font, property, i, &text) == FcResultMatch
               ? reinterpret_cast<const char*>(text)
               : nullptr;
}

}  // namespace Velmora::Platform
