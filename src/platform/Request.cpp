#include "platform/Request.h"

#include <algorithm>
#include <functional>
#include <optional>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/WorkerPool.h"
#include "platform/Frame.h"

namespace Velmora::Platform {

namespace {

using MakeAsset = std::function<Asset<AssetThing>()>;  // on the main thread

struct Ready {
    std::shared_ptr<RequestState> Request;
    MakeAsset Make;

    void Deliver() const {
        try {
            if (Request.use_count() > 1 && Make) Request->Result = Make();  // somebody still waits for it
        } catch (const std::exception& failure) {
            Request->Error = failure.what();
        }
        Request->IsDone = true;
    }
};
std::optional<std::vector<Ready>> held;

// Has a worker read the file and do the heavy part, which gives what makes the asset.
std::shared_ptr<const RequestState> Start(const std::string& path, std::function<MakeAsset()> work) {
    MainThread::Check();
    auto request = std::make_shared<RequestState>();
    request->Path = path;
    WorkerPool::Shared().Run([request, work = std::move(work)]() mutable {
        MakeAsset make;
        std::string error;
        try {
            make = work();
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        Frame::Post([ready = Ready{std::move(request), std::move(make)}, error] {
            ready.Request->Error = error;
            if (held)
                held->push_back(ready);
            else
                ready.Deliver();
        });
    });
    return request;
}

}  // namespace

static Bitmap ReadPicture(const std::string& path) {
    auto picture = DecodePng(Files::ReadAll(path));
    if (!picture) throw InvalidDataException("no PNG file");
    return std::move(*picture);
}

static Asset<Texture2D> MakeTexture(const std::string& path, const TextureLoadOptions& loading,
                                    const Bitmap& picture) {
    const auto texture =
        Make<Texture2D>(Texture::Shape{.Width = picture.Width,
                                       .Height = picture.Height,
                                       .Levels = loading.HasMipLevels ? Texture::AllLevels : 1,
                                       .IsLinear = loading.IsLinear});
    texture->Name = path;
    std::ranges::copy(picture.Pixels, texture->Pixels().begin());
    texture->Upload();
    if (loading.IsReadable) return texture;
    texture->DropPixels();
    texture->Recreate = [path, loading] { return MakeTexture(path, loading, ReadPicture(path)); };
    return texture;
}

Request<Texture2D> LoadTexture(const std::string& path, const TextureLoadOptions& loading) {
    return Request<Texture2D>(Start(path, [path, loading]() -> MakeAsset {
        return [path, loading, picture = std::make_shared<Bitmap>(ReadPicture(path))] {
            return MakeTexture(path, loading, *picture);
        };
    }));
}

Request<SoundClip> LoadSound(const std::string& path, bool isStreamed) {
    const auto format = path.ends_with(".mp3") ? SoundData::Format::Mp3 : SoundData::Format::OggVorbis;
    return Request<SoundClip>(Start(path, [path, format, isStreamed]() -> MakeAsset {
        auto data = isStreamed ? SoundData::OnDisk(path, format)
                               : SoundData::OfFile(Files::ReadAll(path), format, false);
        return [path, data = std::move(data)] { return Make<SoundClip>(path, data); };
    }));
}

HeldRequests::HeldRequests() { held.emplace(); }

HeldRequests::~HeldRequests() {
    const auto rest = std::move(*held);
    held.reset();
    for (const Ready& ready : rest) ready.Deliver();
}

std::vector<std::string> HeldRequests::Paths() const {
    std::vector<std::string> paths;
    for (const auto& ready : *held) paths.push_back(ready.Request->Path);
    return paths;
}

void HeldRequests::Release(std::string_view path) {
    const auto found = std::ranges::find(*held, path, [](const auto& ready) { return ready.Request->Path; });
    if (found == held->end()) throw InvalidOperationException("no such request is ready");
    const auto ready = std::move(*found);
    held->erase(found);
    ready.Deliver();
}

}  // namespace Velmora::Platform
