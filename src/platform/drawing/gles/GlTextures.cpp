/*
 * Keeps an OpenGL texture for each texture that is used, and binds it to the units of the
 * programs. Bind lets Upload copy new pixels first, then applies changed settings, and falls back
 * to a single pixel if there is no fitting texture. The largest mip levels may be left out of
 * graphics memory; if the quality changes, Bind starts a load on a worker thread, and FinishLoads
 * later uploads the result. _bound remembers the texture of each unit to save calls, so code that
 * deletes a texture has to go through Delete.
 */
#include "platform/drawing/gles/GlTextures.h"

#include <algorithm>
#include <utility>

#include "base/Clock.h"
#include "base/Files.h"
#include "base/Futures.h"
#include "base/WorkerPool.h"
#include "platform/device/Device.h"
#include "platform/drawing/Quality.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

namespace {

struct GlFormat {
    GLenum Internal, Pixels, Type;  // the last two are 0 for compressed formats
};

GlFormat FormatOf(TextureFormat format) {
    switch (format) {
        // Leaves the switch for the return at the end. There is no default case, so that compilers
        // can warn about a format that is missing here.
        case TextureFormat::Rgba8: break;
        case TextureFormat::HalfRgba: return {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT};
        case TextureFormat::Astc4x4: return {GL_COMPRESSED_RGBA_ASTC_4x4_KHR, 0, 0};
        case TextureFormat::Astc5x5: return {GL_COMPRESSED_RGBA_ASTC_5x5_KHR, 0, 0};
        case TextureFormat::Astc6x6: return {GL_COMPRESSED_RGBA_ASTC_6x6_KHR, 0, 0};
        case TextureFormat::Astc8x8: return {GL_COMPRESSED_RGBA_ASTC_8x8_KHR, 0, 0};
        case TextureFormat::Astc10x10: return {GL_COMPRESSED_RGBA_ASTC_10x10_KHR, 0, 0};
        case TextureFormat::Astc12x12: return {GL_COMPRESSED_RGBA_ASTC_12x12_KHR, 0, 0};
    }
    return {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE};
}

GLenum KindOf(const Texture& texture) {
    if (dynamic_cast<const Cubemap*>(&texture)) return GL_TEXTURE_CUBE_MAP;
    return dynamic_cast<const TextureArray*>(&texture) ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D;
}

// How many of the texture's largest mip levels are not shown.
int SkippedLevelsOf(const Texture& texture) {
    // At least one level stays visible: with 3 levels and a setting of 5, this returns 2.
    return std::clamp(Quality::SkippedMipLevels, 0, texture.GetShape().Levels - 1);
}

// How many of the texture's largest mip levels do not have to be in graphics memory: those that are not
// shown, if they can be loaded later.
int UnneededLevelsOf(const Texture& texture) {
    // StartLoad runs Recreate on a worker thread, so a texture that can't be recreated there keeps
    // its levels in graphics memory from the start.
    const bool canLoadThem = !texture.IsReadable() && texture.IsRecreateThreadSafe && texture.Recreate;
    return canLoadThem ? SkippedLevelsOf(texture) : 0;
}

// Copies one mip level of one layer to the texture that is bound, where its number is `target`. If the pixels
// are not in main memory, this only allocates the graphics memory.
void UploadLevel(GLenum kind, const Texture& texture, int layer, int level, GLint target) {
    const Texture::Shape& shape = texture.GetShape();
    const auto [internal, pixels, type] = FormatOf(shape.Format);
    // A side never gets shorter than one pixel: level 3 of 256 x 4 pixels is 32 x 1.
    const GLsizei w = std::max(1, shape.Width >> level);
    const GLsizei h = std::max(1, shape.Height >> level);
    const auto size = static_cast<GLsizei>(shape.BytesOfLevel(level));
    // Null if the pixels are not in main memory. glTexImage2D then allocates without copying.
    const void* bytes = texture.Level(layer, level).data();
    if (kind == GL_TEXTURE_2D_ARRAY) {
        if (!bytes) return;  // glTexStorage3D has allocated the memory already
        if (pixels)
            glTexSubImage3D(kind, target, 0, 0, layer, w, h, 1, pixels, type, bytes);
        else
            glCompressedTexSubImage3D(kind, target, 0, 0, layer, w, h, 1, internal, size, bytes);
        return;
    }
    // The constants of the six faces follow each other, so the layer's number selects the face.
    const GLenum face =
        kind == GL_TEXTURE_2D ? kind : GL_TEXTURE_CUBE_MAP_POSITIVE_X + static_cast<GLenum>(layer);
    if (pixels)
        glTexImage2D(face, target, static_cast<GLint>(internal), w, h, 0, pixels, type, bytes);
    else
        glCompressedTexImage2D(face, target, internal, w, h, 0, size, bytes);
}

void UploadRows(GLuint name, const Texture& texture, int first, int count) {
    const Texture::Shape& shape = texture.GetShape();
    const auto [internal, pixels, type] = FormatOf(shape.Format);
    // Finds where the first changed row starts: with 64 pixels of 4 bytes, a row has 256 bytes,
    // and row 10 starts at byte 2560.
    const std::size_t bytesPerRow = shape.BytesOfLevel(0) / static_cast<std::size_t>(shape.Height);
    glBindTexture(GL_TEXTURE_2D, name);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, first, shape.Width, count, pixels, type,
                    texture.Level(0, 0).data() + bytesPerRow * static_cast<std::size_t>(first));
}

// Creates a texture of the given kind that consists of a single pixel.
GLuint CreateSinglePixel(GLenum kind, GLuint pixel) {
    // The pixel is passed as one number. Its four bytes are equal in both values used here, so the
    // byte order of the processor does not matter. The black cube also has an alpha of 0.
    GLuint name = 0;
    glGenTextures(1, &name);
    glBindTexture(kind, name);
    if (kind == GL_TEXTURE_2D_ARRAY)
        glTexImage3D(kind, 0, GL_RGBA8, 1, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
    else if (kind == GL_TEXTURE_2D)
        glTexImage2D(kind, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
    else
        for (GLenum face = 0; face < 6; ++face)
            glTexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + face, 0, GL_RGBA8, 1, 1, 0, GL_RGBA,
                         GL_UNSIGNED_BYTE, &pixel);
    glTexParameteri(kind, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    return name;
}

}  // namespace

GlTextures::GlTextures()
    : _white(CreateSinglePixel(GL_TEXTURE_2D, 0xFFFFFFFF)),
      _whiteLayer(CreateSinglePixel(GL_TEXTURE_2D_ARRAY, 0xFFFFFFFF)),
      _blackCube(CreateSinglePixel(GL_TEXTURE_CUBE_MAP, 0)) {}

GlTextures::~GlTextures() {
    for (const GLuint name : {_white, _whiteLayer, _blackCube}) glDeleteTextures(1, &name);
    for (const auto& [id, entry] : _entries) glDeleteTextures(1, &entry.Name);
}

// Brings the OpenGL texture up to date and returns its entry. Comparing the upload counts makes
// this cheap enough to call for each Bind. If the shape is the same and just some rows are new,
// they are copied into the existing texture; otherwise a new one is created.
GlTextures::Entry& GlTextures::Upload(Texture& texture) {
    Entry& entry = _entries[texture.Id()];
    if (entry.Uploads == texture.UploadCount()) return entry;
    const Texture::Shape& shape = texture.GetShape();
    const auto [first, end] = texture.UncopiedRows();
    // The binding made here is not noted in _bound, so this unit must not be one that is passed to
    // Bind.
    glActiveTexture(GL_TEXTURE0 + UploadUnit);
    // `end` is the row after the last new one: 10 and 14 mean four rows. If the whole height is
    // new, the other branch runs.
    if (entry.Name && entry.Shape == shape && end - first < shape.Height) {
        UploadRows(entry.Name, texture, first, end - first);
        entry.Uploads = texture.UploadCount();
    } else {
        // Create a new texture instead of changing the old one, because its size may be another.
        Delete(entry);
        // Fields that are not listed, such as Applied and NextLoadAt, return to their defaults, so
        // nothing known about the old texture is carried over to the new one.
        entry = {.Kind = KindOf(texture),
                 .Original = &texture,
                 .Shape = shape,
                 .Uploads = texture.UploadCount(),
                 .MissingLevels = UnneededLevelsOf(texture)};
        // The levels in graphics memory are numbered from 0 again. With 10 levels of which 2 are
        // missing, level 2 of a texture 1024 pixels wide is stored as level 0 with 256 pixels, and
        // the last one is level 7.
        const int largest = entry.MissingLevels;
        glGenTextures(1, &entry.Name);
        glBindTexture(entry.Kind, entry.Name);
        if (entry.Kind == GL_TEXTURE_2D_ARRAY)
            glTexStorage3D(entry.Kind, shape.Levels - largest, FormatOf(shape.Format).Internal,
                           std::max(1, shape.Width >> largest), std::max(1, shape.Height >> largest),
                           shape.Layers);
        for (int layer = 0; layer < shape.Layers; ++layer)
            for (int level = largest; level < shape.Levels; ++level)
                UploadLevel(entry.Kind, texture, layer, level, level - largest);
        // A chain of levels may end before 1 x 1 pixel. OpenGL would treat such a texture as
        // incomplete if it were not told which level is the last.
        glTexParameteri(entry.Kind, GL_TEXTURE_MAX_LEVEL, shape.Levels - largest - 1);
    }
    // Comes after the copying, which still needs the range of new rows and the pixels.
    texture.OnPixelsCopied();
    return entry;
}

// The entry keeps the deleted name, so the caller has to replace or erase it. Without the change
// to _bound, Bind could find a reused name there and skip glBindTexture.
void GlTextures::Delete(const Entry& entry) {
    glDeleteTextures(1, &entry.Name);
    // OpenGL may give the same name to a new texture, which is not bound yet.
    std::ranges::replace(_bound, entry.Name, 0u);
}

GlTextures::Settings GlTextures::SettingsOf(const Texture& texture, const Entry& entry) {
    int anisotropy = texture.Anisotropy;
    // Textures with a single mip level, such as images of the whole screen, would only get blurred.
    if (Quality::Filtering == Quality::Anisotropy::Forced && texture.GetShape().Levels > 1)
        anisotropy = std::clamp(anisotropy, Quality::MinAnisotropy, Quality::MaxAnisotropy);
    // The device's limit comes last and wins: if 4 to 16 is forced, a texture with 1 gets 4, and
    // one with 16 gets 8 on a device that allows 8.
    return {.Wrap = texture.Wrap,
            .Filter = texture.Filter,
            .Anisotropy = std::clamp(anisotropy, 1, Device::MaxAnisotropy),
            .SkippedLevels = std::max(0, SkippedLevelsOf(texture) - entry.MissingLevels)};
}

// Changes the texture that is bound to the active unit, so Bind must have selected both. OpenGL
// stores these settings in the texture itself, which is why they are remembered for each entry and
// not for each unit.
void GlTextures::ApplySettings(const Settings& settings, GLenum kind, int levels) {
    const GLint wrap =
        settings.Wrap == WrapMode::Repeat && kind != GL_TEXTURE_CUBE_MAP ? GL_REPEAT : GL_CLAMP_TO_EDGE;
    glTexParameteri(kind, GL_TEXTURE_WRAP_S, wrap);
    glTexParameteri(kind, GL_TEXTURE_WRAP_T, wrap);
    const bool isSharp = settings.Filter == FilterMode::Point;
    GLint minFilter = isSharp ? GL_NEAREST : GL_LINEAR;
    // Filters with mipmaps make sense only with several levels. Trilinear blends two levels, while
    // the others take the nearest one.
    if (levels > 1) {
        minFilter = isSharp ? GL_NEAREST_MIPMAP_NEAREST : GL_LINEAR_MIPMAP_NEAREST;
        if (settings.Filter == FilterMode::Trilinear) minFilter = GL_LINEAR_MIPMAP_LINEAR;
    }
    glTexParameteri(kind, GL_TEXTURE_MIN_FILTER, minFilter);
    glTexParameteri(kind, GL_TEXTURE_MAG_FILTER, isSharp ? GL_NEAREST : GL_LINEAR);
    glTexParameteri(kind, GL_TEXTURE_BASE_LEVEL, settings.SkippedLevels);
    // Devices without anisotropic filtering may not know this parameter.
    if (Device::MaxAnisotropy > 1) glTexParameteri(kind, GL_TEXTURE_MAX_ANISOTROPY_EXT, settings.Anisotropy);
}

void GlTextures::Bind(int unit, GLenum kind, const Asset<Texture>& texture) {
    Entry* entry = texture ? &Upload(*texture) : nullptr;
    // OpenGL can't bind a texture as another kind than its first one, so the single pixel of the
    // expected kind is used instead.
    if (entry && entry->Kind != kind) entry = nullptr;
    const GLuint name = entry                         ? entry->Name
                        : kind == GL_TEXTURE_2D       ? _white
                        : kind == GL_TEXTURE_2D_ARRAY ? _whiteLayer
                                                      : _blackCube;
    // Differs in both directions: levels may be needed now that are missing, or be in memory
    // although they are no longer needed. Until the load is finished, the present levels are
    // shown.
    if (entry && entry->MissingLevels != UnneededLevelsOf(*texture)) StartLoad(texture, *entry);
    const Settings settings = entry ? SettingsOf(*texture, *entry) : Settings{};
    const bool isChanged = entry && entry->Applied != settings;
    // Read after Upload, which may have replaced the texture and set its units to 0 here.
    GLuint& bound = _bound.at(static_cast<std::size_t>(unit));
    // Changed settings need the binding even if the name is the same, because glTexParameteri
    // works on the active unit.
    if (bound == name && !isChanged) return;
    glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(unit));
    glBindTexture(kind, name);
    bound = name;
    if (!isChanged) return;
    entry->Applied = settings;
    ApplySettings(settings, kind, entry->Shape.Levels);
}

void GlTextures::StartLoad(const Asset<Texture>& texture, const Entry& entry) {
    constexpr std::size_t most = 2;  // because each of them needs main memory
    const auto loadsIt = [&texture](const Load& load) { return load.Original.Id() == texture.Id(); };
    // Giving up here loses nothing: the next Bind of the texture asks again.
    if (_loads.size() >= most || Clock::Milliseconds() < entry.NextLoadAt ||
        std::ranges::any_of(_loads, loadsIt))
        return;
    // The worker gets its own copy of the function and does not touch the texture, which may be
    // destroyed meanwhile. The upload count stored below lets FinishLoads notice a change.
    auto copy = WorkerPool::Shared().Run([recreate = texture->Recreate] {
        const Files::Impatience impatience;  // because there will be another attempt
        return recreate();
    });
    _loads.push_back({texture, texture->UploadCount(), std::move(copy)});
}

void GlTextures::FinishLoads() {
    constexpr std::int64_t longest = 4;  // milliseconds
    constexpr std::int64_t pause = 500;  // before the next attempt, if the disk could not read the file
    const std::int64_t start = Clock::Milliseconds();
    // Goes backwards, so that erasing a load does not move those still to be visited. The time is
    // checked before each load, so a single one can take longer than the limit; the others wait
    // for the next call.
    for (std::size_t i = _loads.size(); i-- > 0 && Clock::Milliseconds() < start + longest;) {
        if (!IsReady(_loads[i].Copy)) continue;
        // Taken out of the list before it is used, so a failed load does not block one of the few
        // places.
        Load load = std::move(_loads[i]);
        _loads.erase(_loads.begin() + static_cast<std::ptrdiff_t>(i));
        // The game may have destroyed or changed the texture in the meantime.
        if (!load.Original || load.Original->UploadCount() != load.Uploads) continue;
        Scene::CallAndLogErrors("graphics", [&] {
            std::int64_t& nextLoadAt = _entries[load.Original.Id()].NextLoadAt;
            // Set before the attempt, so that a failure other than an IoException is not repeated.
            // After an IoException, the next attempt may start 500 milliseconds after `start`.
            nextLoadAt = NeverAgain;
            try {
                load.Original->RestoreFrom(load.Copy.get());
            } catch (const IoException&) {
                nextLoadAt = start + pause;
                // Passes the error on to CallAndLogErrors, after the time of the next attempt is
                // set.
                throw;
            }
            Upload(*load.Original);
        });
    }
}

// Deletes the OpenGL textures whose original no longer exists. The single pixels have no entry, so
// they stay until the destructor.
void GlTextures::FreeUnused() {
    std::erase_if(_entries, [this](const auto& item) {
        const Entry& entry = item.second;
        if (entry.Original) return false;
        Delete(entry);
        return true;
    });
}

}  // namespace Velmora::Platform
