// Finds the fonts of the system with Fontconfig. Only for use within this library.
#pragma once

#include <fontconfig/fontconfig.h>

#include <memory>
#include <span>
#include <string>

namespace Velmora::Platform {

// Describes a font that Fontconfig has found, or what is wanted in a search.
using FontPattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;

// The fonts of the system, including those in one more folder. Any thread may create this object, which takes
// long, because it looks into the files of all fonts.
class SystemFonts {
  public:
    explicit SystemFonts(const std::string& folder);

    // The fonts without colours, the most suitable one first, without those that add no further characters.
    std::span<FcPattern* const> Plain() const { return FontsOf(_plain); }
    // The fonts with coloured glyphs. Most of them contain emoji.
    std::span<FcPattern* const> Coloured() const { return FontsOf(_coloured); }
    // Returns the font without colours that fits best. `family` may be nullptr. If there are no fonts,
    // returns nullptr.
    FontPattern BestMatch(const char* family) const;

  private:
    using FontSet = std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)>;

    static std::span<FcPattern* const> FontsOf(const FontSet& set);
    // Returns a pattern for a search among all fonts that can be scaled.
    FontPattern NewSearch(const char* family) const;
    // Returns the fonts in another order, the most suitable one first. If omitsRedundant is true, leaves out
    // those that add no further characters.
    FontSet Sort(const FontSet& fonts, bool omitsRedundant) const;

    std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)> _config;
    FontSet _allPlain, _allColoured;  // in any order
    FontSet _plain, _coloured;        // the most suitable one first
};

bool HasCharacter(const FcPattern* font, char32_t character);
bool IsOfFamily(const FcPattern* font, const char* family);
// Returns the i-th text of a property, or nullptr if there is none.
const char* TextOf(const FcPattern* font, const char* property, int i = 0);

}  // namespace Velmora::Platform
