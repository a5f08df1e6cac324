// Runs the app on a simulated phone. This file only sets up the phone, starts the stand-in servers, and loads
// the boot scene. The boot scene and the game logic do the rest.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <termios.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <set>
#include <thread>

#include "app/CarImageFiles.h"
#include "app/Offscreen.h"
#include "app/Options.h"
#include "app/StartReport.h"
#include "app/Terminal.h"
#include "app/WindowedPhone.h"
#include "audio/voice/VoiceChatBridge.h"
#include "boot/Loader.h"
#include "formats/KqfTile.h"
#include "platform/Window.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/scene/Module.h"
#include "standins/servers/Servers.h"

namespace {

using namespace Velmora;
using App::Options, App::Terminal;
using Platform::Device, Platform::Resources, Platform::Scenes, Platform::SceneObject;
using Phone = Platform::App;

constexpr std::int32_t buildNumber = 1;  // by which servers tell whether the app is outdated

// Returns the path of a file or folder next to this program.
std::string PathNextToProgram(const char* name) {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name).string();
}

// Asks for the password, without showing it, and puts it into the environment, where the game logic reads it.
// Does nothing if it is already there.
void AskPassword(const std::string& user) {
    if (std::getenv("VELMORA_PASSWORD")) return;
    termios normalMode{};
    const bool isTerminal = tcgetattr(STDIN_FILENO, &normalMode) == 0;
    if (isTerminal) {
        fmt::print("Password of {}: ", user);
        std::fflush(stdout);
        termios withoutEcho = normalMode;
        withoutEcho.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &withoutEcho);
    }
    std::string password;
    std::getline(std::cin, password);
    if (isTerminal) {
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &normalMode);
        fmt::print("\n");
    }
    setenv("VELMORA_PASSWORD", password.c_str(), 1);
}

// Returns null if there is no display.
std::unique_ptr<Platform::Window> OpenWindow() try {
    auto window = std::make_unique<Platform::Window>("Velmora", Platform::PixelSize{1280, 720});
    Platform::Host::Set(std::make_unique<App::WindowedPhone>());
    return window;
} catch (const NotSupportedException& error) {
    Terminal::Step(fmt::format("The game plays by itself ({}).", error.what()));
    return nullptr;
}

// Locks the phone's folder. Throws if another client uses it, but first gives that client a moment, because
// the player may have closed it just now.
std::unique_ptr<FolderLock> LockFolder(const std::string& folder) {
    constexpr std::chrono::seconds patience(5);
    const auto end = std::chrono::steady_clock::now() + patience;
    for (;;) {
        try {
            return std::make_unique<FolderLock>(folder);
        } catch (const InvalidOperationException&) {
            if (std::chrono::steady_clock::now() > end) throw;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
}

void SetUpPhone(const Options& options) {
    const std::string folder = options.Phone.empty() ? PathNextToProgram("phone") : options.Phone;
    // Starting while another client uses this folder would delete its log and, with --fresh, its data.
    static const auto lock = LockFolder(folder);
    Phone::DataFolder = Files::Join(folder, "velmora");
    Phone::CommandLine = {"velmora"};
    Device::System = Device::Kind::Android;
    Device::Model = "Stand-in";
    Device::MemoryMb = 6000;
    if (options.IsFresh) Files::DeleteTree(Phone::DataFolder);
    Files::CreateFolders(Phone::DataFolder);
    if (options.Pictures.empty()) return;
    Files::CreateFolders(options.Pictures);
    setenv("VELMORA_PICTURES", options.Pictures.c_str(), 1);  // the game logic reads this
}

// Plays the game until the app quits. Returns false if there was an error. With a window, only errors of the
// game logic count once the game has started.
bool Play(const Options& options, const std::unique_ptr<Platform::Window>& window) {
    const std::string logic = options.Logic.empty() ? GAME_LOGIC : options.Logic;
    const Demo::CarImages images = options.Images.empty() ? Demo::MakeCarImages(Demo::SavedCar::InCity)
                                                          : App::ReadCarImages(options.Images);
    const Demo::Servers servers(images, Files::ReadAll(logic), buildNumber, options.City);
    const std::string login =
        options.Server.empty()
            ? fmt::format("-server 127.0.0.1:{} -user guest -ownserver", servers.Game.Port())
            : fmt::format("-server {} -user {}", options.Server, options.User);
    Resources::Put("buildstamp", std::to_string(buildNumber));
    const auto metres = [](int tiles) { return tiles * World::KqfTile::Size; };
    Resources::Put(
        "config",
        fmt::format("-online {} {} -shadows -cityeast {} -citynorth {} {} {}", servers.Data.Address(), login,
                    metres(options.City.East), metres(options.City.North),
                    window ? "" : fmt::format("-unattended {}", options.Seconds), options.StartWords));
    VoiceCore::NoPlatformAuth::Register();
    const auto program = SceneObject::Create("program");
    program->SurviveLoads();
    program->Add<App::StartReport>(options.Pictures);
    Scenes::Load(Scenes::Add([] { SceneObject::Create("boot")->Add<Boot::Loader>(); }));

    if (window) {
        window->Run();
        return Platform::Module::Loaded().empty() ? !Terminal::FailedStep() : !Terminal::HasGameFailed();
    }
    App::RunOffscreen(options.Seconds, !options.Pictures.empty());
    return !Terminal::FailedStep();
}

// Returns the names of all threads except the main thread. The app should have ended them by now. Waits up to
// a second, because the system still lists a thread for a moment after its end.
std::set<std::string> RemainingThreads() {
    std::set<std::string> names;
    for (int tries = 0; tries == 0 || (!names.empty() && tries < 100); ++tries) {
        if (tries > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        names.clear();
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            std::string name;
            std::ifstream(thread.path() / "comm") >> name;
            if (thread.path().filename() != std::to_string(getpid())) names.insert(name);
        }
    }
    return names;
}

}  // namespace

int main(int count, char** arguments) {
    const auto quit = [](int) { Phone::IsQuitting = true; };
    for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, quit);
    // If the program was started with nohup, it must continue when the terminal is closed.
    if (std::signal(SIGHUP, quit) == SIG_IGN) std::signal(SIGHUP, SIG_IGN);
    try {
        const Options options = Options::Parse(count, arguments);
        if (options.WantsHelp) {
            fmt::print("{}", Options::Help);
            return 0;
        }
        SetUpPhone(options);
        const std::string log = Files::Join(Phone::DataFolder, "log.txt");
        const Terminal terminal(log);
        const auto window = OpenWindow();
        if (!options.User.empty() && !window) AskPassword(options.User);
        if (!Play(options, window)) {
            fmt::print(stderr, "The last step was: {}\nThe log is in {}\n",
                       Terminal::FailedStep().value_or("none"), log);
            return 1;
        }
        // Without a graphics driver, which has threads of its own, no thread may be left now.
        if (window || !options.Pictures.empty()) return 0;
        const auto threads = RemainingThreads();
        if (!threads.empty())
            fmt::print(stderr, "These threads are still running: {}\n", fmt::join(threads, ", "));
        return threads.empty() ? 0 : 1;
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
