// Copies of textures in graphics memory.
#pragma once

#include <array>
#include <future>
#include <limits>
#include <unordered_map>
#include <vector>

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
    // When Quality::SkippedMipLevels changes, workers load the textures that are bound again, because their
    // copies have too few or too many mip levels. This function replaces the copies. Call it in each frame.
    void FinishLoads();

  private:
    static constexpr GLenum UploadUnit = 14;  // a texture unit that no program reads
    static constexpr std::int64_t NeverAgain = std::numeric_limits<std::int64_t>::max();
    struct Settings {
        WrapMode Wrap{};
        FilterMode Filter{};
        int Anisotropy = 0;
        int SkippedLevels = 0;  // how many of the largest mip levels in graphics memory are not shown
        bool operator==(const Settings&) const = default;
    };
    struct Entry {
        GLuint Name = 0;
        GLenum Kind = 0;
        Ref<Texture> Original;
        Texture::Shape Shape;
        int Uploads = -1;       // Texture::UploadCount() at the time of the copy
        int MissingLevels = 0;  // how many of the largest mip levels were not copied
        Settings Applied;
        // The earliest time for StartLoad, in Clock::Milliseconds(). NeverAgain if the file is damaged.
        std::int64_t NextLoadAt = 0;
    };
    // A texture that a worker is loading again.
    struct Load {
        Ref<Texture> Original;
        int Uploads;  // Texture::UploadCount() at the time of StartLoad
        std::future<Asset<Texture>> Copy;
    };
    // Copies the texture to graphics memory if it is new or has changed.
    Entry& Upload(Texture& texture);
    void Delete(const Entry& entry);
    // Lets a worker load the texture again, unless too many others are being loaded, or the last attempt has
    // just failed. Bind repeats the call in each frame until the texture has the right mip levels.
    void StartLoad(const Asset<Texture>& texture, const Entry& entry);
    static Settings SettingsOf(const Texture& texture, const Entry& entry);
    // Applies the settings to the texture that is bound.
    static void ApplySettings(const Settings& settings, GLenum kind, int levels);

    std::array<GLuint, UploadUnit> _bound{};            // the texture that is bound to each unit
    std::unordered_map<std::uint64_t, Entry> _entries;  // by the id of the texture
    std::vector<Load> _loads;
    // The textures that are shown in place of missing ones.
    GLuint _white = 0, _whiteLayer = 0, _blackCube = 0;
};

}  // namespace Velmora::Platform
