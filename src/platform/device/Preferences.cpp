#include "platform/device/Preferences.h"

#include <future>
#include <nlohmann/json.hpp>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "platform/device/App.h"

namespace Velmora::Platform {

namespace {

using nlohmann::json;

std::future<void> saving;  // the last one, which waits for the one before it

std::string FilePath() { return Files::Join(App::DataFolder, "preferences.json"); }

json Load() {
    Preferences::WaitUntilSaved();
    const std::string path = FilePath();
    if (!Files::Exists(path)) return json::object();
    json stored = json::parse(Files::ReadText(path), nullptr, false);
    if (stored.is_object()) return stored;
    Log::Warning("preferences: damaged, starting anew");
    return json::object();
}

json& Values() {
    static std::string folder;
    static json values;
    if (values.is_null() || folder != App::DataFolder) folder = App::DataFolder, values = Load();
    return values;
}

const json* Find(std::string_view key) {
    const json& values = Values();
    const auto found = values.find(key);
    return found == values.end() ? nullptr : &*found;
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

void Preferences::SetFloat(std::string_view key, float value) { Values()[std::string(key)] = value; }
void Preferences::SetInt(std::string_view key, int value) { Values()[std::string(key)] = value; }
void Preferences::SetText(std::string_view key, std::string_view value) {
    Values()[std::string(key)] = value;
}

void Preferences::Save() {
    auto write = [before = std::move(saving), path = FilePath(),
                  text = Values().dump(1, ' ', false, json::error_handler_t::replace)]() mutable {
        if (before.valid()) before.get();
        try {
            Files::CreateFolders(Files::Parent(path));
            Files::Replace(path, text);
        } catch (const IoException& error) {
            Log::Warning(std::string("preferences: not saved: ") + error.what());
        }
    };
    saving = std::async(std::launch::async, std::move(write));
}

void Preferences::WaitUntilSaved() {
    if (saving.valid()) saving.wait();
}

void Preferences::Clear() {
    Values() = json::object();
    WaitUntilSaved();
    Files::Delete(FilePath());
}

}  // namespace Velmora::Platform
