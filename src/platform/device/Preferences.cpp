#include "platform/device/Preferences.h"

#include <atomic>
#include <future>
#include <nlohmann/json.hpp>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "platform/device/App.h"

namespace Velmora::Platform {

namespace {

using nlohmann::json;

std::future<void> saving;              // the last call of Save; its thread first waits for the call before it
std::atomic<bool> hasChanges = false;  // whether something has changed since the last successful Save

std::string FilePath() { return Files::Join(App::DataFolder, "preferences.json"); }

json ReadFile() {
    if (saving.valid()) saving.wait();
    App::CreateDataFolder();
    const std::string path = FilePath();
    if (!Files::Exists(path)) return json::object();
    json stored = json::parse(Files::ReadText(path), nullptr, false);
    if (stored.is_object()) return stored;
    Log::Warning("preferences: damaged, starting anew");
    return json::object();
}

struct Kept {
    std::string Folder;  // App::DataFolder when the file was read
    json Values = json::object();
    bool IsRead = false;           // while the file has not been read, Values only contains new values
    std::int64_t ReadAgainAt = 0;  // when to try again, as Clock::Milliseconds
    bool IsSaveDue = false;        // Save was called before the file could be read
};
Kept kept;

// Reads the file before the first use. If the disk cannot read it for now, the app continues without it, and
// tries again at the next use after one second.
Kept& Current() {
    if (kept.Folder != App::DataFolder) kept = {.Folder = App::DataFolder};
    if (kept.IsRead || Clock::Milliseconds() < kept.ReadAgainAt) return kept;
    try {
        json values = ReadFile();
        values.update(kept.Values);
        kept.Values = std::move(values);
        kept.IsRead = true;
        if (kept.IsSaveDue) Preferences::Save();
    } catch (const IoException& error) {
        Log::Warning(std::string("preferences: ") + error.what());
        kept.ReadAgainAt = Clock::Milliseconds() + 1000;
    }
    return kept;
}

json& Values() { return Current().Values; }

const json* Find(std::string_view key) {
    const json& values = Values();
    const auto found = values.find(key);
    return found == values.end() ? nullptr : &*found;
}

void Set(std::string_view key, json value) {
    Values()[std::string(key)] = std::move(value);
    hasChanges = true;
}

}  // namespace

bool Preferences::Has(std::string_view key) { return Find(key) != nullptr; }

float Preferences::Float(std::string_view key, float otherwise) {
    const json* value = Find(key);
    return value && value->is_number_float() ? value->get<float>() : otherwise;
}

int Preferences::Int(std::string_view key, int otherwise) {
    const json* value = Find(key);
    return value && value->is_number_integer() ? value->get<int>() : otherwise;
}

std::string Preferences::Text(std::string_view key, std::string_view otherwise) {
    const json* value = Find(key);
    return value && value->is_string() ? value->get<std::string>() : std::string(otherwise);
}

void Preferences::SetFloat(std::string_view key, float value) { Set(key, value); }
void Preferences::SetInt(std::string_view key, int value) { Set(key, value); }
void Preferences::SetText(std::string_view key, std::string_view value) { Set(key, value); }

void Preferences::Save() {
    if (!Current().IsRead) {
        kept.IsSaveDue = true;
        Log::Warning("preferences: not saved yet, to keep those that could not be read");
        return;
    }
    auto write = [before = std::move(saving), path = FilePath(),
                  text = Values().dump(1, ' ', false, json::error_handler_t::replace)]() mutable {
        if (before.valid()) before.get();
        try {
            Files::CreateFolders(Files::Parent(path));
            Files::Replace(path, text);
        } catch (const IoException& error) {
            Log::Warning(std::string("preferences: not saved: ") + error.what());
            hasChanges = true;
        }
    };
    hasChanges = false;
    saving = std::async(std::launch::async, std::move(write));
}

void Preferences::SaveChanges() {
    if (hasChanges) Save();
}

void Preferences::WaitUntilSaved() {
    if (kept.IsSaveDue) {
        kept.ReadAgainAt = 0;  // The app may be about to end, so this may be the last chance.
        Current();
    }
    if (saving.valid()) saving.wait();
}

void Preferences::Clear() {
    Current() = {.Folder = App::DataFolder, .IsRead = true};
    WaitUntilSaved();
    hasChanges = false;
    Files::Delete(FilePath());
}

}  // namespace Velmora::Platform
