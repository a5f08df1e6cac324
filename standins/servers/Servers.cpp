#include "standins/servers/Servers.h"

#include <cmath>

#include "base/Crypto.h"
#include "base/Settings.h"

namespace Velmora::Demo {

namespace {

// The options of the game server. The car of the second player drives round the block where players start, at
// 13 m/s.
GameServer::Options GameOptions(CityPlace city) {
    GameServer::Options options;
    options.CarSpec = MakeCarSpec().ToBytes();
    options.OtherCarPath.clear();
    constexpr float step = 1.3f;  // metres between two positions
    const auto corners = RouteAroundBlock(city.East - 1, city.North);
    float distance = 0;  // metres from the last corner to the next position
    for (std::size_t i = 1; i < corners.size(); ++i) {
        const Platform::Vec3 side = corners[i] - corners[i - 1];
        const float length = Platform::Length(side);
        for (; distance < length; distance += step) {
            const Platform::Vec3 position = corners[i - 1] + side * (distance / length);
            options.OtherCarPath.push_back({position.X, position.Y});
        }
        distance -= length;
    }
    return options;
}

// A version that changes with the content of the files.
std::string VersionOf(const FileMap& files) {
    ByteBuffer all;
    for (const auto& [path, bytes] : files) {
        const std::string hash = path + ToBase64(Sha256(bytes));
        all.insert(all.end(), hash.begin(), hash.end());
    }
    return ToHex(Sha256(all));
}

}  // namespace

Servers::Servers(const CarImages& images, std::span<const std::uint8_t> gameLogic, std::int32_t build,
                 CityPlace city)
    : Game(GameOptions(city)) {
    FileMap files = MadeUpGame(images, city);
    std::string version = VersionOf(files);
    Data.Publish(std::move(files), std::move(version));
    Data.Updates.PublishCode(gameLogic, build);
    Data.Updates.PutKeysIntoSettings();
    Settings::DataServerPin = Data.Pin();
    // Sends the data slowly, so that the player sees the progress of the download.
    Data.ChangeResponses(
        [](const std::string&, DataServer::Response& response) { response.BytesPerMs = 1000; });
}

}  // namespace Velmora::Demo
