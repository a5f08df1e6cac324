#include "platform/assets/Resources.h"

#include <map>
#include <set>
#include <thread>

#include "base/Errors.h"
#include "base/Files.h"
#include "platform/device/App.h"

namespace Velmora::Platform {

namespace {

std::unique_ptr<PackagedFiles>& TheFiles() {
    static auto files = std::make_unique<PackagedFiles>();
    return files;
}

int waitsLeft = 30;  // for ReadPatiently

// Calls a function that reads the package. If the disk cannot read it for now, waits and tries again, because
// the app cannot start without some of its files. Gives up after three seconds of waiting in all, so that a
// lasting fault of the disk does not delay every frame, and immediately on a thread with a Files::Impatience.
template <class F> auto ReadPatiently(F read) {
    while (true) {
        try {
            return read();
        } catch (const IoException&) {
            if (waitsLeft == 0 || Files::Impatience::IsOnThisThread()) throw;
        }
        --waitsLeft;
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
}

struct Package {
    // The paths of the files, with extensions, by name.
    std::map<std::string, std::string, std::less<>> Paths;
    // The contents that tests have set, by the name of the file.
    std::map<std::string, std::string, std::less<>> Put;
    std::map<std::string, Asset<AssetThing>, std::less<>> Loaded;

    Package() {
        for (const std::string& path : ReadPatiently([] { return TheFiles()->List(); }))
            Paths.emplace(path.substr(0, path.rfind('.')), path);
    }
};

Package& ThePackage() {
    MainThread::Check();
    static Package package;
    return package;
}

}  // namespace

std::vector<std::string> PackagedFiles::List() { return Files::FilesBelow(App::ResourceFolder); }
ByteBuffer PackagedFiles::Read(const std::string& path) {
    return Files::ReadAll(Files::Join(App::ResourceFolder, path));
}

void Resources::SetFiles(std::unique_ptr<PackagedFiles> files) {
    TheFiles() = std::move(files);
    Restore();
}

std::optional<ByteBuffer> Resources::Bytes(std::string_view name) {
    const Package& package = ThePackage();
    if (const auto put = package.Put.find(name); put != package.Put.end())
        return ByteBuffer(put->second.begin(), put->second.end());
    const auto path = package.Paths.find(name);
    if (path == package.Paths.end()) return {};
    return ReadPatiently([&path] { return TheFiles()->Read(path->second); });
}

std::optional<std::string> Resources::Text(std::string_view name) {
    const auto bytes = Bytes(name);
    if (!bytes) return {};
    return std::string(bytes->begin(), bytes->end());
}

std::vector<std::string> Resources::NamesBelow(std::string_view folder) {
    const std::string start = std::string(folder) + '/';
    std::set<std::string> names;
    const Package& package = ThePackage();
    for (const auto* list : {&package.Paths, &package.Put})
        for (auto entry = list->lower_bound(start); entry != list->end() && entry->first.starts_with(start);
             ++entry)
            names.insert(entry->first);
    return {names.begin(), names.end()};
}

void Resources::Put(std::string_view name, std::string_view bytes) {
    ThePackage().Put.insert_or_assign(std::string(name), std::string(bytes));
}

void Resources::Remove(std::string_view name) {
    Package& package = ThePackage();
    package.Paths.erase(std::string(name));
    package.Put.erase(std::string(name));
    package.Loaded.erase(std::string(name));
}

void Resources::Restore() { ThePackage() = {}; }

Asset<AssetThing> Resources::Kept(std::string_view name) {
    const auto& loaded = ThePackage().Loaded;
    const auto kept = loaded.find(name);
    return kept == loaded.end() ? nullptr : kept->second;
}

void Resources::Keep(std::string_view name, const Asset<AssetThing>& asset) {
    ThePackage().Loaded.insert_or_assign(std::string(name), asset);
}

}  // namespace Velmora::Platform
