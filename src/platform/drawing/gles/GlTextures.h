// Copies of textures in graphics memory.
#pragma once

#include <array>
#include <unordered_map>

#include "platform/assets/Texture.h"
#include "platform/drawing/gles/OpenGl.h"

namespace Velmora::Platform {

class GlTextures {
  public:
    GlTextures();
    ~GlTextures();

    // Binds a texture to a texture unit and applies its settings. If the texture is new or has changed, it is
    // first copied to graphics memory. `kind` is what the shader expects, such as GL_TEXTURE_2D. If the
    // texture is missing or of another kind, binds a white one instead, or a black one for cubemaps.
    void Bind(int unit, GLenum kind, const Asset<Texture>& texture);
    // Copies a texture to graphics memory ahead of time, if it is new or has changed.
    void Prepare(Texture& texture) { Upload(texture); }
    // Returns OpenGL's name of a texture that a framebuffer draws to, and creates it if necessary.
    GLuint NameOf(RenderTexture& target) { return Upload(target).Name; }
    // Frees the copies of textures that were destroyed.
    void FreeUnused();

  private:
    static constexpr GLenum UploadUnit = 14;  // a texture unit that no program reads
    struct Settings {
        WrapMode Wrap{};
        FilterMode Filter{};
        int Anisotropy = 0, SkippedLevels = 0;
        bool operator==(const Settings&) const = default;
    };
    struct Entry {
        GLuint Name = 0;
        GLenum Kind = 0;
        Ref<Texture> Original;
        Texture::Shape Shape;
        int Uploads = -1;  // Texture::UploadCount() at the time of the copy
        Settings Applied;
    };
    // Copies the texture to graphics memory if it is new or has changed.
    Entry& Upload(Texture& texture);
    void Delete(const Entry& entry);
    static Settings SettingsOf(const Texture& texture);
    // Applies the settings to the texture that is bound.
    static void ApplySettings(const Settings& settings, GLenum kind, int levels);

    std::array<GLuint, UploadUnit> _bound{};            // the texture that is bound to each unit
    std::unordered_map<std::uint64_t, Entry> _entries;  // by the id of the texture
    // The textures that are shown in place of missing ones.
    GLuint _white = 0, _whiteLayer = 0, _blackCube = 0;
};

}  // namespace Velmora::Platform
