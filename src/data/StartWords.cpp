/*
 * Builds the list of start words from the program's path and the packaged text, and keeps it for
 * later calls. Has and After search the list that Args returns, and Args calls StoreArgs when no
 * list is kept. The kept list and the list of ignored words share one mutex, which is held just
 * for copying or replacing them.
 */
#include "data/StartWords.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <mutex>
#include <sstream>

#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"

namespace Velmora::World {

namespace {

struct State {
    std::mutex Mutex;
    std::optional<std::vector<std::string>> Args;  // no value until the start words have been read
    std::vector<std::string> Ignored;
};

State& TheState() {
    static State& state = Forever<State>();
    return state;
}

}  // namespace

std::vector<std::string> StartWords::Args() {
    {
        // The block ends the lock before StoreArgs is called, which locks the same mutex and would
        // otherwise block itself.
        std::scoped_lock lock(TheState().Mutex);
        if (TheState().Args) return *TheState().Args;
    }
    return StoreArgs();
}

std::vector<std::string> StartWords::StoreArgs() {
    std::vector<std::string> words, ignored;
    // From a command line "game -fxlog day", "game" becomes the first word, "cmd -fxlog" is noted
    // as ignored, and "day" is dropped without a note.
    for (const std::string& word : Platform::App::CommandLine)
        if (words.empty())
            words.push_back(word);
        else if (word.starts_with("-"))
            ignored.push_back("cmd " + word);
    try {
        std::istringstream config(Platform::Resources::Text("config").value_or(""));
        for (std::string word; config >> word;) words.push_back(word);
        if (Files::Size(Files::Join(Platform::App::DataFolder, "config.txt")) >= 0)
            ignored.push_back("config.txt (not read)");
    } catch (const Platform::WrongThreadException&) {
        return words;  // without keeping the words, so that the next call tries again
    } catch (const std::exception& error) {
        Log::Warning(fmt::format("store start words: {}", error.what()));
    }
    if (!ignored.empty())
        Log::Warning(fmt::format("store app: these start words were not read: {}", fmt::join(ignored, ", ")));
    // Locks this late so that reading and logging do not hold up other threads. Both lists change
    // together.
    std::scoped_lock lock(TheState().Mutex);
    TheState().Ignored = std::move(ignored);
    TheState().Args = words;
    return words;
}

void StartWords::ReloadArgs() {
    std::scoped_lock lock(TheState().Mutex);
    TheState().Args.reset();
}

std::vector<std::string> StartWords::StoreIgnored() {
    std::scoped_lock lock(TheState().Mutex);
    return TheState().Ignored;
}

void StartWords::SetStoreIgnored(std::vector<std::string> sources) {
    std::scoped_lock lock(TheState().Mutex);
    TheState().Ignored = std::move(sources);
}

bool StartWords::Has(std::string_view word) {
    const auto words = Args();
    return std::ranges::find(words, word) != words.end();
}

std::optional<std::string> StartWords::After(std::string_view word) {
    const auto words = Args();
    const auto found = std::ranges::find(words, word);
    // The first match counts. With the words "game -pak a -x", "-pak" gives "a" and "-x" gives
    // nothing.
    if (found == words.end() || found + 1 == words.end()) return std::nullopt;
    return found[1];
}

}  // namespace Velmora::World
