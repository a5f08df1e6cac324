// Tests of everything that is loaded in the background: assets, downloads, modules and videos. Also tests the
// stand-in for the voice-chat service.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <chrono>
#include <semaphore>
#include <string_view>
#include <thread>

#include "base/Errors.h"
#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/Request.h"
#include "platform/Video.h"
#include "platform/core/Profiler.h"
#include "platform/device/App.h"
#include "platform/device/Download.h"
#include "platform/scene/Module.h"
#include "standins/files/SoundFiles.h"
#include "standins/files/TempFolder.h"
#include "tests/support/FakeVoiceChat.h"
#include "tests/support/RawServer.h"
#include "tests/support/RunUntil.h"

// Starts at 0, so a lookup of "silent" blocks until the test releases it. Together with the flag
// below, this lets the test act at a moment when a lookup is certainly in progress.
static std::binary_semaphore nameServer(0);
static std::atomic<bool> isAskingNameServer = false;

// Replaces the C library's function. For the host "silent", the name server does not respond until
// `nameServer` is released.
extern "C" int getaddrinfo(const char* host, const char* port, const addrinfo* hints, addrinfo** found) {
    if (host && host == std::string_view("silent")) {
        // Set before the wait and cleared after it, so the flag is true exactly while the lookup
        // hangs. The wait ends after 5 seconds at the latest, so a test that fails early does not
        // block the thread forever.
        isAskingNameServer = true;
        (void)nameServer.try_acquire_for(std::chrono::seconds(5));
        isAskingNameServer = false;
        return EAI_AGAIN;
    }
    // RTLD_NEXT skips this definition and finds the one in the next library. Calling getaddrinfo
    // by its name would only call this function again. The static variable makes the search happen
    // once.
    static const auto original = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    return original(host, port, hints, found);
}

namespace Velmora::Platform {
namespace {

using Testing::RawServer;

// Fails the test if the condition is not met in time, but does not end it: the lines after a call
// still run.
template <class Done> void RunUntil(Done done) { EXPECT_TRUE(Testing::RunUntil(done, 0.01)); }

TEST(Requests, ReturnTheAssetOrTheReasonWhyThereIsNone) {
    MainThread::Claim();
    const Testing::TempFolder folder;
    const std::string png = folder / "body.png";
    const std::string ogg = folder / "horn.ogg";
    const std::string text = folder / "text.mp3";
    Files::Replace(png, EncodePng({2, 1, {{255, 0, 0, 255}, {0, 255, 0, 128}}}));
    Files::Replace(ogg, Testing::OggTone(0.1));
    Files::Replace(text, "no sound at all");
    {
        // Keeps finished requests back until they are released by path, which makes their order
        // certain: the sound is done while the texture, requested before it, is still open. The
        // block ends the holding, so the two requests below complete by themselves.
        HeldRequests held;
        const auto texture = LoadTexture(png, {.IsReadable = false});
        const auto sound = LoadSound(ogg, true);
        RunUntil([&] { return held.Paths().size() == 2; });
        held.Release(ogg);
        EXPECT_TRUE(sound.IsDone());
        EXPECT_NEAR(sound.Result()->Seconds(), 0.1, 1e-3);
        EXPECT_FALSE(texture.IsDone());
        held.Release(png);
        ASSERT_TRUE(texture.Result());
        EXPECT_EQ(texture.Result()->Width(), 2);
        // An image of 2 x 1 pixels has two levels: itself and one of 1 x 1.
        EXPECT_EQ(texture.Result()->GetShape().Levels, 2);
        EXPECT_FALSE(texture.Result()->IsReadable());
    }
    // The file exists but contains plain text, so reading succeeds and decoding fails. The other
    // request fails because there is no file, and its message has to name it.
    const auto damaged = LoadSound(text, false);
    const auto missing = LoadTexture(folder / "none.png");
    RunUntil([&] { return damaged.IsDone() && missing.IsDone(); });
    EXPECT_FALSE(damaged.Result());
    EXPECT_EQ(damaged.Error(), "no MP3 file");
    EXPECT_FALSE(missing.Result());
    EXPECT_NE(missing.Error().find("none.png"), std::string::npos);
}

TEST(Download, WritesTheFileAndDeletesItIfAborted) {
    const Testing::TempFolder folder;
    const std::string path = folder / "update.apk";
    RawServer server;
    const std::string address = "http://127.0.0.1:" + std::to_string(server.Port()) + "/download/update.apk";
    // Plays the server for one connection on the test's own thread. The Download has to be created
    // first, since its connection is the one accepted here.
    const auto answer = [&server](std::string_view text) {
        server.Accept();
        server.Receive(20);
        server.Send(ByteBuffer(text.begin(), text.end()));
    };
    // Runs no frames, so a Download must make progress without the main loop.
    const auto wait = [](const Download& download) {
        while (!download.IsDone()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };

    Download whole(address, path);
    answer("HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nbytes");
    wait(whole);
    EXPECT_EQ(whole.Error(), "");
    EXPECT_EQ(whole.StatusCode(), 200);
    EXPECT_EQ(whole.Received(), 5);
    EXPECT_EQ(Files::ReadText(path), "bytes");

    Download refused(address, path);
    answer("HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\ngone");
    wait(refused);
    EXPECT_EQ(refused.StatusCode(), 404);
    EXPECT_NE(refused.Error(), "");

    Download cut(address, path);
    // Promises 500 bytes but sends 4 before the connection closes. A file that is cut short must
    // count as an error, although the status code is 200.
    answer("HTTP/1.1 200 OK\r\nContent-Length: 500\r\n\r\nsome");
    server.Close();
    wait(cut);
    EXPECT_NE(cut.Error(), "");

    // Only encrypted redirections are followed: anybody could answer on another address.
    Download redirected(address, path);
    answer("HTTP/1.1 302 Found\r\nLocation: " + address + "\r\nContent-Length: 0\r\n\r\n");
    wait(redirected);
    EXPECT_NE(redirected.Error(), "");
    Download local("file://" + path, folder / "copy");
    wait(local);
    EXPECT_NE(local.Error(), "");
    // The folder "none" does not exist, so the download fails when it opens its file. That is why
    // no answer from the server is needed here.
    Download nowhere(address, folder / "none/update.apk");
    wait(nowhere);
    EXPECT_TRUE(nowhere.Error().starts_with("cannot open " + folder.Path)) << nowhere.Error();

    Download endless(address, path);
    answer("HTTP/1.1 200 OK\r\nContent-Length: 500\r\n\r\nsome");
    while (endless.Received() < 4) std::this_thread::yield();
    // By now 4 bytes have arrived, so the download is certainly under way. Abort must leave it
    // done at once and the file deleted, without waiting for the other 496 bytes.
    endless.Abort();
    EXPECT_TRUE(endless.IsDone());
    EXPECT_FALSE(Files::Exists(path));

    Download unanswered("http://silent/update.apk", path);
    while (!isAskingNameServer) std::this_thread::yield();
    // Abort must return although the lookup cannot be interrupted. The flag is still true
    // afterwards, which shows that Abort did not wait for it. The release has to come after that
    // check, because it lets the lookup end and clear the flag.
    unanswered.Abort();
    EXPECT_TRUE(isAskingNameServer);  // the name server still does not respond
    nameServer.release();
}

TEST(Modules, RegisterTheirComponentsByName) {
    MainThread::Claim();
    const Module& module = Module::Load(Files::ReadAll(TEST_MODULE));
    EXPECT_EQ(module.Name, "GameLogic");
    EXPECT_EQ(Module::Get("GameLogic").Name, module.Name);
    EXPECT_EQ(Module::Loaded().back(), &module);
    EXPECT_EQ(module.Find("Velmora.Main.Nobody"), nullptr);
    const auto object = SceneObject::Create();
    // Find returns a pointer, null for an unknown name. What it points to is called with an object
    // and creates the component there; the component then renames the object in the first frame.
    const auto main = (*module.Find("Velmora.Main.GameMain"))(*object);
    Frame::Run(0.1);
    EXPECT_EQ(object->Name, "started by the module");
    EXPECT_TRUE(main);
    Destroy(object);
    Frame::Run(0.1);

    EXPECT_THROW(Module::Load(ByteBuffer(1000, 1)), InvalidDataException);
    EXPECT_THROW(Module::Get("Nobody"), InvalidOperationException);
    // Taken before the failing loads and compared at the end: a refused module must not stay in
    // the list.
    const std::size_t count = Module::Loaded().size();
    const auto errorOf = [](const std::string& file, std::string_view type) -> std::string {
        try {
            Module::Load(Files::ReadAll(file), type);
            return "";
        } catch (const InvalidDataException& error) {
            return error.what();
        }
    };
    EXPECT_EQ(errorOf(TEST_MODULE, "Velmora.Main.Nobody"), "the module has no Velmora.Main.Nobody");
    Dl_info library;  // one that is no module
    // Finds the file that contains a libpng function. It can be loaded as a library but lacks the
    // entry function, so it gets further than the 1000 bytes of nonsense above.
    ASSERT_TRUE(dladdr(dlsym(RTLD_DEFAULT, "png_access_version_number"), &library));
    EXPECT_EQ(errorOf(library.dli_fname, ""), "the module has no function VelmoraModule");
    EXPECT_EQ(Module::Loaded().size(), count);
}

TEST(Modules, AreRefusedIfTheyWereCompiledWithOtherHeaders) {
    MainThread::Claim();
    ByteBuffer module = Files::ReadAll(TEST_MODULE);
    // The result is the range of the label itself, so its end is the first character of the hash
    // that follows.
    const auto label = std::ranges::search(module, std::string_view("headers of Velmora: "));
    ASSERT_FALSE(label.empty());
    *label.end() = 'x';  // the first digit of the hash
    try {
        Module::Load(module);
        FAIL() << "The module was loaded.";
    } catch (const InvalidDataException& error) {
        EXPECT_STREQ(error.what(), "the module was built for another version of the app; build it again");
    }
    *label.begin() = 'x';  // Now the module seems to have no hash.
    EXPECT_EQ(Module::Load(module).Name, "GameLogic");
}

// A video of three frames, 0.1 s each. The upper part is red, green and blue; the lower part is white.
ByteBuffer Colours() {
    return Files::ReadAll(Files::Join(App::ResourceFolder, "../tests/platform/Colours.webm"));
}

TEST(Video, ShowsItsFramesInALoop) {
    MainThread::Claim();
    const auto player = SceneObject::Create()->Add<VideoPlayer>();
    player->Clip = VideoClip::FromPackage("colours", Colours());
    EXPECT_EQ(player->Clip->Width, 32);
    EXPECT_EQ(player->Clip->Height, 16);
    player->Target = Make<RenderTexture>(1, 1);
    player->Loops = true;
    bool isStarted = false;
    // Checks that the target already shows the first frame when the event is raised: its lower
    // part is white, so red is above 200 there.
    player->Started.Add([&] { isStarted = player->Target->Pixels()[0].R > 200; });
    player->Failed.Add([](const std::string& error) { FAIL() << error; });
    player->Play();
    std::string shown;
    RunUntil([&] {
        if (!isStarted) return false;
        const auto pixels = player->Target->Pixels();
        // The first pixel must be white and the last one coloured, so the player has to replace
        // the target's size of 1 x 1, where both would be the same pixel.
        EXPECT_GT(std::min({pixels[0].R, pixels[0].G, pixels[0].B}), 240);  // the bottom row comes first
        const Colour32 top = pixels.back();
        const char colour = top.R > 200 ? 'r' : top.G > 200 ? 'g' : top.B > 200 ? 'b' : '?';
        // A frame of the video lasts for several steps of the loop, so a letter is added only when
        // the colour changes. Seven letters cover two whole rounds and the start of a third.
        if (shown.empty() || shown.back() != colour) shown += colour;
        return shown.size() == 7;
    });
    EXPECT_EQ(shown, "rgbrgbr");
    player->Stop();
    EXPECT_FALSE(player->IsPlaying());
    Destroy(player->Object());
    Frame::Run();
    EXPECT_TRUE(Profiler::Last(Profiler::Frame).IsValid);
    EXPECT_FALSE(Profiler::Last("Physics").IsValid);
}

TEST(Video, ReportsWhyItCannotPlay) {
    MainThread::Claim();
    ByteBuffer file(200);
    // Builds just enough of an MP4 track header for the size to be found: the box name at byte 20,
    // then width and height as numbers with the high byte first. 1280 is stored as 5, 0 and 720 as
    // 2, 208.
    std::ranges::copy(std::string_view("tkhd"), file.begin() + 20);
    file[100] = 1280 >> 8;
    file[101] = 1280 & 255;
    file[104] = 720 >> 8;
    file[105] = 720 & 255;
    const auto clip = VideoClip::FromPackage("login/bg_loop", file);
    EXPECT_EQ(clip->Width, 1280);
    EXPECT_EQ(clip->Height, 720);
    EXPECT_EQ(VideoClip::FromPackage("", {})->Width, 1);
    ByteBuffer cut = Colours();
    cut.resize(400);  // ends before the first frame

    const auto player = SceneObject::Create()->Add<VideoPlayer>();
    std::string error;
    player->Failed.Add([&](const std::string& text) { error = text; });
    // Three ways to fail: a clip with a size but no video, a video that ends too early, and no
    // clip at all. In each case Play starts normally and the failure is reported in a later frame.
    for (const auto& broken : {clip, VideoClip::FromPackage("cut", cut), Asset<VideoClip>()}) {
        error.clear();
        player->Clip = broken;
        player->Play();
        EXPECT_TRUE(player->IsPlaying());
        RunUntil([&] { return !player->IsPlaying(); });
        EXPECT_NE(error, "");
    }
    Destroy(player->Object());
    Frame::Run(0);
}

TEST(VoiceChat, LogsInAndReportsErrors) {
    using Testing::FakeServices;
    const auto services = std::make_shared<FakeServices>();
    ServicesCore::Current = services;
    EXPECT_FALSE(ServicesCore::Current->VoiceChat());
    ServicesCore::Current->Initialize({"server", "domain", "issuer", ""},
                                      [](const auto* error) { EXPECT_FALSE(error); });
    const auto client = ServicesCore::Current->VoiceChat();
    std::vector<std::string> ends;
    const auto end = [&ends](const VoiceChatException* error) {
        ends.push_back(error ? error->Type : "done");
    };
    client->Login("p1", "Player", end);
    // Prepares a failure for the join only. The callbacks must show that leaving still works
    // afterwards and that the failed join does not log the player out.
    services->Client->Errors.emplace("join", VoiceChatException("TimeoutException", "no answer"));
    client->JoinGroup("party", end);
    client->Leave("party", end);
    EXPECT_TRUE(client->IsLoggedIn());
    EXPECT_EQ(ends, (std::vector<std::string>{"done", "TimeoutException", "done"}));
    EXPECT_EQ(services->Client->Calls,
              (std::vector<std::string>{"login p1 Player", "join party group", "leave party"}));
    // The current services are global, so they are reset for the tests that follow.
    ServicesCore::Current = nullptr;
}

}  // namespace
}  // namespace Velmora::Platform
