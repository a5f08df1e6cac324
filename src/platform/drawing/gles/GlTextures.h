// The textures of the layer as OpenGL has them.
#pragma once

#include <GLES3/gl3.h>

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
    struct Entry {
        GLuint Name = 0;
        Ref<Texture> Who;
        int Uploads = -1;
        // As last set.
        WrapMode Wrap{};
        FilterMode Filter{};
        int Anisotropy = -1, SkippedLevels = -1;
    };
    Entry& Take(Texture& texture);
    void Set(Entry& entry, GLenum kind);

    std::unordered_map<std::uint64_t, Entry> _entries;
    GLuint _white = 0, _whiteLayer = 0, _blackCube = 0;
};

}  // namespace Velmora::Platform
