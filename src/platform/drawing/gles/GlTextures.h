// The textures of the layer as OpenGL has them.
#pragma once

#include <GLES3/gl3.h>

#include <array>
#include <unordered_map>

#include "platform/assets/Texture.h"

namespace Velmora::Platform {

class GlTextures {
  public:
    GlTextures();
    ~GlTextures();

    // Binds it to the unit, with its settings. One that is missing is white, or black for a cubemap.
    void Bind(int unit, GLenum kind, const Asset<Texture>& texture);
    // The texture that a framebuffer draws to.
    GLuint Name(RenderTexture& target) { return Take(target).Name; }
    // Frees those whose texture is gone.
    void Sweep();

  private:
    static constexpr GLenum TakingUnit = 14;  // no program looks at this one
    struct Settings {
        WrapMode Wrap{};
        FilterMode Filter{};
        int Anisotropy = 0, SkippedLevels = 0;
        bool operator==(const Settings&) const = default;
    };
    struct Entry {
        GLuint Name = 0;
        GLenum Kind = 0;
        Ref<Texture> Who;
        Texture::Shape Form;
        int Uploads = -1;
        Settings Look;  // as last given
    };
    Entry& Take(Texture& texture);
    void Delete(const Entry& entry);
    static Settings SettingsOf(const Texture& texture);
    static void Give(const Settings& settings, GLenum kind, int levels);

    std::array<GLuint, TakingUnit> _bound{};  // by unit
    std::unordered_map<std::uint64_t, Entry> _entries;
    GLuint _white = 0, _whiteLayer = 0, _blackCube = 0;
};

}  // namespace Velmora::Platform
