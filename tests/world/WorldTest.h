// The base of tests that write their own game data.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "base/Files.h"
#include "data/GameData.h"
#include "platform/device/App.h"
#include "standins/files/StreamWriter.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::World {

// Returns a ".kqt" file with 4 x 4 pixels.
inline ByteBuffer KqtTexture() {
    return Testing::StreamWriter()('K', 'Q', 'T', '1', std::uint16_t{4}, std::uint16_t{4}, 48,
                                   std::uint8_t{1})
        .Zeros(16)
        .Bytes;
}

// Gives each test an empty folder for its game data. Keeps the log away from the terminal.
class WorldTest : public testing::Test {
  protected:
    WorldTest() {
        Platform::MainThread::Claim();
        Platform::App::DataFolder = _folder / "app";
        GameData::SetRoot(_folder.Path);
    }
    void Write(const std::string& path, std::string_view text) {
        Files::CreateFolders(Files::Parent(_folder / path));
        Files::Replace(_folder / path, text);
    }
    void Write(const std::string& path, const ByteBuffer& bytes) {
        Write(path, std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
    }

    const Testing::TempFolder _folder;
    Testing::CaughtLog _log;
};

}  // namespace Velmora::World
