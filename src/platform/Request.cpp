/*
 * Loads an asset in two stages: a worker thread reads and decodes the file, then the main thread
 * makes the asset from the result. Start queues the first stage, which posts a Ready to the main
 * thread. Deliver completes it there, at once or when HeldRequests lets it go. The worker thread
 * writes no field of RequestState, so the fields need no lock.
 */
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

// The second part of the work: creates the asset on the main thread.
using MakeAsset = std::function<Asset<AssetThing>()>;

// A request whose work on the worker thread is complete.
struct Ready {
    std::shared_ptr<RequestState> Request;
    MakeAsset Make;

    void Deliver() const {
        try {
            // One reference is this Ready's own. If the caller has dropped all copies of the
            // Request, the count is 1 and no asset is made.
            const bool isStillWanted = Request.use_count() > 1;
            if (isStillWanted && Make) Request->Result = Make();
        } catch (const std::exception& failure) {
            Request->Error = failure.what();
        }
        // Also set after a failure, so that a caller who polls does not wait forever.
        Request->IsDone = true;
    }
};
std::optional<std::vector<Ready>> held;  // has a value while a HeldRequests exists

// Calls `work` on a worker thread, where it reads and decodes the file. The function that it returns is then
// called on the main thread.
std::shared_ptr<const RequestState> Start(const std::string& path, std::function<MakeAsset()> work) {
    MainThread::Check();
    auto request = std::make_shared<RequestState>();
    request->Path = path;
    WorkerPool::Shared().Run([request, work = std::move(work)]() mutable {
        MakeAsset make;
        std::string error;
        bool isUnread = false;
        try {
            make = work();
        } catch (const std::exception& failure) {
            error = failure.what();
            isUnread = dynamic_cast<const IoException*>(&failure) != nullptr;
        }
        // Moving the request leaves no reference in the worker's closure. A leftover one could
        // make Deliver believe that the caller still wants the result.
        Frame::Post([ready = Ready{std::move(request), std::move(make)}, error, isUnread] {
            ready.Request->Error = error;
            ready.Request->IsUnread = isUnread;
            if (held)
                held->push_back(ready);
            else
                ready.Deliver();
        });
    });
    return request;
}

}  // namespace

static Bitmap ReadPng(const std::string& path) {
    auto image = DecodePng(Files::ReadAll(path));
    if (!image) throw InvalidDataException("no PNG file");
    return std::move(*image);
}

static Asset<Texture2D> MakeTexture(const std::string& path, const TextureLoadOptions& options,
                                    const Bitmap& image) {
    const auto texture =
        Make<Texture2D>(Texture::Shape{.Width = image.Width,
                                       .Height = image.Height,
                                       .Levels = options.HasMipLevels ? Texture::AllLevels : 1,
                                       .IsLinear = options.IsLinear});
    texture->Name = path;
    std::ranges::copy(image.Pixels, texture->Pixels().begin());
    texture->Upload();
    if (options.IsReadable) return texture;
    texture->DropPixels();
    // Captures no pixels: it reads the file again, which must still exist then. The new texture
    // gets a Recreate of its own.
    texture->Recreate = [path, options] { return MakeTexture(path, options, ReadPng(path)); };
    return texture;
}

Request<Texture2D> LoadTexture(const std::string& path, const TextureLoadOptions& options) {
    return Request<Texture2D>(Start(path, [path, options]() -> MakeAsset {
        // The capture calls ReadPng on the worker thread; only the body waits for the main thread.
        // Through the shared_ptr, copies of this function share one bitmap.
        return [path, options, image = std::make_shared<Bitmap>(ReadPng(path))] {
            return MakeTexture(path, options, *image);
        };
    }));
}

Request<SoundClip> LoadSound(const std::string& path, bool isStreamed) {
    const auto format = path.ends_with(".mp3") ? SoundData::Format::Mp3 : SoundData::Format::OggVorbis;
    return Request<SoundClip>(Start(path, [path, format, isStreamed]() -> MakeAsset {
        auto data = isStreamed ? SoundData::FromDisk(path, format)
                               : SoundData::FromMemory(Files::ReadAll(path), format, false);
        return [path, data = std::move(data)] { return Make<SoundClip>(path, data); };
    }));
}

// Only one may exist at a time, because a second would discard the requests that wait in the
// first.
HeldRequests::HeldRequests() { held.emplace(); }

HeldRequests::~HeldRequests() {
    const auto rest = std::move(*held);
    // From here on, requests that become ready are delivered without waiting. The list is moved
    // out before, because reset destroys it.
    held.reset();
    for (const Ready& ready : rest) ready.Deliver();
}

std::vector<std::string> HeldRequests::Paths() const {
    std::vector<std::string> paths;
    for (const auto& ready : *held) paths.push_back(ready.Request->Path);
    return paths;
}

// Of several requests for the same path, this releases the one that became ready first. A request
// still on the worker thread is not found, so wait until Paths lists it.
void HeldRequests::Release(std::string_view path) {
    const auto found = std::ranges::find(*held, path, [](const auto& ready) { return ready.Request->Path; });
    if (found == held->end()) throw InvalidOperationException("no such request is ready");
    const auto ready = std::move(*found);
    held->erase(found);
    ready.Deliver();
}

}  // namespace Velmora::Platform
