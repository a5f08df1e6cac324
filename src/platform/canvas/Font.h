// Typefaces: those of the package, and those that the system has.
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
    // Throws an InvalidDataException for a file that holds none. Some files hold several.
    Font(std::string name, ByteBuffer file, int number = 0);
    ~Font() override;
    static Asset<Font> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    // The first of these families that the system has, or the one that it takes for any other.
    static Asset<Font> OfSystem(std::initializer_list<const char*> families);
    // One that has the character, or none.
    static Asset<Font> WithCharacter(char32_t character);

    const std::string Name;

    // For the sources of this room.
    const FontFace& Face() const { return *_face; }

  private:
    void FreeData() override;

    std::unique_ptr<FontFace> _face;
};

}  // namespace Velmora::Platform
