// Fonts: those that are packaged with the app, and those of the system.
#pragma once

#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/Bytes.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

struct FontFace;

class Font : public AssetThing {
  public:
    // Throws an InvalidDataException if the file is neither a scalable font nor one with coloured glyphs.
    // Some files contain several fonts, of which `number` chooses one.
    Font(std::string name, ByteBuffer file, int number = 0);
    Font(std::string name, std::unique_ptr<FontFace> face);  // only for use within this library
    ~Font() override;
    static Asset<Font> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    // Returns the first of these families that the system has. If it has none of them, returns the system's
    // standard font; if it has no fonts at all, a packaged one.
    static Asset<Font> OfSystem(std::initializer_list<const char*> families);
    // Returns a font that contains the character, or an empty handle if there is none. Ignores fonts with
    // coloured glyphs, such as emoji.
    static Asset<Font> WithCharacter(char32_t character);

    const std::string Name;

    const FontFace& Face() const { return *_face; }  // only for use within this library

  private:
    void FreeData() override;

    std::unique_ptr<FontFace> _face;
};

}  // namespace Velmora::Platform
