#include "data/GameData.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <mutex>
#include <sstream>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Settings.h"
#include "data/DataPak.h"
#include "platform/App.h"
#include "platform/Device.h"
#include "platform/Resources.h"

namespace Velmora::World {

namespace {

struct State {
    std::mutex Gate;
    std::string Root = Platform::Device::IsPhone() ? Files::Join(Platform::App::DataFolder, "assets")
                                                   : Settings::DevelopmentDataRoot;
    std::optional<std::vector<std::string>> Args;
    std::vector<std::string> Ignored;
};

State& TheState() {
    static State& state = Forever<State>();
    return state;
}

}  // namespace

// ---- Files

std::string GameData::Root() {
    std::scoped_lock lock(TheState().Gate);
    return TheState().Root;
}

void GameData::SetRoot(std::string root) {
    std::scoped_lock lock(TheState().Gate);
    TheState().Root = std::move(root);
}

std::string GameData::Path(std::string_view path) { return Files::Join(Root(), path); }

bool GameData::Exists(std::string_view path) { return DataPak::Has(path) || Files::Exists(Path(path)); }

ByteBuffer GameData::Bytes(std::string_view path) {
    ByteBuffer bytes;
    if (!DataPak::TryRead(path, bytes)) bytes = Files::ReadAll(Path(path));
    return bytes;
}

DataStream GameData::Open(std::string_view path) {
    if (auto packed = DataPak::Open(path)) return std::move(*packed);
    auto file = std::make_shared<const FileHandle>(Path(path), FileHandle::Mode::Read);
    const std::int64_t size = file->Size();
    return DataStream(std::move(file), 0, size);
}

bool GameData::Ready() {
    return Files::Exists(Path("cars.txt")) &&
           (Files::FolderExists(Path("field")) || DataPak::AnyGroup("field_"));
}

// ---- Start words

std::vector<std::string> GameData::Args() {
    {
        std::scoped_lock lock(TheState().Gate);
        if (TheState().Args) return *TheState().Args;
    }
    return StoreArgs();
}

std::vector<std::string> GameData::StoreArgs() {
    std::vector<std::string> words, ignored;
    for (const std::string& word : Platform::App::CommandLine)
        if (words.empty())
            words.push_back(word);
        else if (word.starts_with("-"))
            ignored.push_back("cmd " + word);
    try {
        std::istringstream config(Platform::Resources::Text("config").value_or(""));
        for (std::string word; config >> word;) words.push_back(word);
        if (Files::Exists(Files::Join(Platform::App::DataFolder, "config.txt")))
            ignored.push_back("config.txt (not read)");
    } catch (const Platform::WrongThreadException&) {
        return words;  // the next to ask tries again
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("store start words: {}", error.what()));
    }
    if (!ignored.empty())
        Log::Warning(fmt::format("store app: these start words were not read: {}", fmt::join(ignored, ", ")));
    std::scoped_lock lock(TheState().Gate);
    TheState().Ignored = std::move(ignored);
    TheState().Args = words;
    return words;
}

void GameData::ReloadArgs() {
    std::scoped_lock lock(TheState().Gate);
    TheState().Args.reset();
}

std::vector<std::string> GameData::StoreIgnored() {
    std::scoped_lock lock(TheState().Gate);
    return TheState().Ignored;
}

void GameData::SetStoreIgnored(std::vector<std::string> sources) {
    std::scoped_lock lock(TheState().Gate);
    TheState().Ignored = std::move(sources);
}

bool StartWords::Has(std::string_view word) {
    const auto words = GameData::Args();
    return std::ranges::find(words, word) != words.end();
}

std::optional<std::string> StartWords::After(std::string_view word) {
    const auto words = GameData::Args();
    const auto found = std::ranges::find(words, word);
    if (found == words.end() || found + 1 == words.end()) return std::nullopt;
    return found[1];
}

}  // namespace Velmora::World
