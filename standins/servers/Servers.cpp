#include "standins/servers/Servers.h"

#include <cmath>

#include "base/Crypto.h"
#include "base/Settings.h"
#include "standins/files/CityFiles.h"

namespace Velmora::Demo {

namespace {

// The second player's way round the block where players start, at 13 m/s.
GameServer::Options Script() {
    GameServer::Options script;
    script.CarSpec = MakeCarSpec().ToBytes();
    script.OtherCarPath.clear();
    constexpr float step = 1.3f;
    const auto corners = RouteAroundBlock(-1, 0);
    float left = 0;  // to the next place
    for (std::size_t i = 1; i < corners.size(); ++i) {
        const Platform::Vec3 way = corners[i] - corners[i - 1];
        const float length = Platform::Length(way);
        for (; left < length; left += step) {
            const Platform::Vec3 at = corners[i - 1] + way * (left / length);
            script.OtherCarPath.push_back({at.X, at.Y});
        }
        left -= length;
    }
    return script;
}

// Another one for other files.
std::string VersionOf(const FileMap& files) {
    ByteBuffer all;
    for (const auto& [path, bytes] : files) {
        const std::string hash = path + ToBase64(Sha256(bytes));
        all.insert(all.end(), hash.begin(), hash.end());
    }
    return ToHex(Sha256(all));
}

}  // namespace

Servers::Servers(const CarImages& images, std::span<const std::uint8_t> gameLogic, std::int32_t build)
    : Game(Script()) {
    FileMap files = MadeUpGame(images);
    std::string version = VersionOf(files);
    Data.Publish(std::move(files), std::move(version));
    Data.Updates.PublishCode(gameLogic, build);
    Data.Updates.PutKeysIntoSettings();
    Settings::DataServerPin = Data.Pin();
    // Slow enough for the download to be seen.
    Data.ChangeResponses(
        [](const std::string&, DataServer::Response& response) { response.BytesPerMs = 1000; });
}

}  // namespace Velmora::Demo
