/*
 * Looks for game files first in the packs and then among the loose files below a data root that
 * can change while the program runs. Bytes and Open ask DataPak first and build a disk path when
 * it has nothing for them, while Text relies on Exists and Bytes. The root is shared by all
 * threads behind one mutex. The functions for start words pass their calls on to StartWords.
 */
#include "data/GameData.h"

#include <algorithm>
#include <mutex>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Scan.h"
#include "base/Settings.h"
#include "data/StartWords.h"
#include "data/store/DataPak.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"

namespace Velmora::World {

namespace {

struct State {
    std::mutex Mutex;
    std::string Root = Platform::Device::IsPhone() ? Files::Join(Platform::App::DataFolder, "assets")
                                                   : Settings::DevelopmentDataRoot;
};

State& TheState() {
    static State& state = Forever<State>();
    return state;
}

}  // namespace

// ---- Files

std::string GameData::Root() {
    // Returns a copy made under the lock, so a SetRoot on another thread cannot change the text
    // while the caller uses it.
    std::scoped_lock lock(TheState().Mutex);
    return TheState().Root;
}

void GameData::SetRoot(std::string root) {
    std::scoped_lock lock(TheState().Mutex);
    TheState().Root = std::move(root);
}

std::string GameData::Path(std::string_view path) { return Files::Join(Root(), path); }

bool GameData::Exists(std::string_view path) try {
    return DataPak::Has(path) || Files::Exists(Path(path));
} catch (const IoException&) {
    return true;  // the packs have not been opened yet, and the disk cannot read them right now
}

ByteBuffer GameData::Bytes(std::string_view path) {
    ByteBuffer bytes;
    if (!DataPak::TryRead(path, bytes)) bytes = Files::ReadAll(Path(path));
    return bytes;
}

DataStream GameData::Open(std::string_view path) {
    if (auto packed = DataPak::Open(path)) return std::move(*packed);
    auto file = std::make_shared<const FileHandle>(Path(path), FileHandle::Mode::Read);
    // The size is read before the handle is moved into the stream, because a moved pointer would
    // be null.
    const std::int64_t size = file->Size();
    return DataStream(std::move(file), 0, size);
}

// When Exists answers true because the disk cannot tell, Bytes still tries to read, so its
// exception reaches the caller instead of an empty text.
std::string GameData::Text(std::string_view path) { return Exists(path) ? DecodeText(Bytes(path)) : ""; }

bool GameData::Ready() {
    const std::vector<std::string> names = Files::NamesIn(Root());
    return std::ranges::binary_search(names, "cars.txt") &&
           (std::ranges::binary_search(names, "field") || DataPak::AnyGroup("field_"));
}

// ---- Start words

std::vector<std::string> GameData::Args() { return StartWords::Args(); }
std::vector<std::string> GameData::StoreArgs() { return StartWords::StoreArgs(); }
void GameData::ReloadArgs() { StartWords::ReloadArgs(); }
std::vector<std::string> GameData::StoreIgnored() { return StartWords::StoreIgnored(); }
void GameData::SetStoreIgnored(std::vector<std::string> sources) {
    StartWords::SetStoreIgnored(std::move(sources));
}

}  // namespace Velmora::World
