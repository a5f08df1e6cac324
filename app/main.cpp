// The app on a phone that this program pretends to be: settings of the device and the servers, and the boot
// scene. All else is done by the start of the app and by the game logic that it loads.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <termios.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <set>
#include <thread>

#include "app/Offscreen.h"
#include "app/Options.h"
#include "app/StartReport.h"
#include "app/Terminal.h"
#include "audio/voice/VoiceChatBridge.h"
#include "boot/Loader.h"
#include "physics/car/CarPhysics.h"
#include "physics/car/FieldGrid.h"
#include "platform/Window.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/scene/Module.h"
#include "standins/servers/Servers.h"

namespace {

using namespace Velmora;
using App::Options, App::Terminal;
using Platform::Device, Platform::Resources, Platform::Scenes, Platform::SceneObject;
using Phone = Platform::App;

constexpr std::int32_t build = 1;  // of the app

std::string BesideTheProgram(const char* name) {
    return std::filesystem::read_symlink("/proc/self/exe").replace_filename(name).string();
}

Demo::CarImages LoadImages(const std::string& folder) {
    Demo::CarImages images = Demo::MakeCarImages();
    if (folder.empty()) return images;
    images.World = Files::ReadAll(Files::Join(folder, "world.bin"));
    images.Pages = Files::ReadAll(Files::Join(folder, "pages.bin"));
    try {
        Exact::FieldGrid ground;
        const Exact::CarPhysics car(images.World, images.Pages, ground);
    } catch (const std::exception& error) {
        throw InvalidDataException(
            fmt::format("The physics images in {} are damaged ({}).", folder, error.what()));
    }
    return images;
}

// Typed without an echo. The game finds it in the environment.
void AskPassword(const std::string& user) {
    if (std::getenv("VELMORA_PASSWORD")) return;
    termios shown{};
    const bool isTerminal = tcgetattr(STDIN_FILENO, &shown) == 0;
    if (isTerminal) {
        fmt::print("Password of {}: ", user);
        std::fflush(stdout);
        termios hidden = shown;
        hidden.c_lflag &= ~static_cast<tcflag_t>(ECHO);
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &hidden);
    }
    std::string password;
    std::getline(std::cin, password);
    if (isTerminal) {
        tcsetattr(STDIN_FILENO, TCSAFLUSH, &shown);
        fmt::print("\n");
    }
    setenv("VELMORA_PASSWORD", password.c_str(), 1);
}

std::unique_ptr<Platform::Window> OpenWindow() try {
    return std::make_unique<Platform::Window>("Velmora", Platform::PixelSize{1280, 720});
} catch (const NotSupportedException& error) {
    Terminal::Step(fmt::format("Without a window ({}) the game plays by itself.", error.what()));
    return nullptr;
}

// Its display is a window, which stays one: nothing would lead back from a full screen.
class WindowedPhone final : public Platform::Host {
  public:
    void SetFullScreen(bool) override {}
};

void SetUpPhone(const Options& options) {
    const std::string folder = options.Phone.empty() ? BesideTheProgram("phone") : options.Phone;
    static const FolderLock lock(folder);  // another client's log and data are not ours to empty
    Phone::DataFolder = Files::Join(folder, "velmora");
    Phone::CommandLine = {"velmora"};
    Device::System = Device::Kind::Android;
    Device::Model = "Stand-in";
    Device::MemoryMb = 6000;
    Platform::Host::Set(std::make_unique<WindowedPhone>());
    if (options.IsFresh) Files::DeleteTree(Phone::DataFolder);
    Files::CreateFolders(Phone::DataFolder);
    if (options.Pictures.empty()) return;
    Files::CreateFolders(options.Pictures);
    setenv("VELMORA_PICTURES", options.Pictures.c_str(), 1);  // for the game
}

class EndKey final : public Platform::Component {
  public:
    void Update() override {
        if (Platform::Input::WentDown(Platform::Key::Escape)) Phone::IsQuitting = true;
    }
};

// Gives whether all went well.
bool Play(const Options& options, const std::unique_ptr<Platform::Window>& window) {
    const std::string logic = options.Logic.empty() ? GAME_LOGIC : options.Logic;
    const Demo::Servers servers(LoadImages(options.Images), Files::ReadAll(logic), build);
    const std::string login =
        options.Server.empty()
            ? fmt::format("-server 127.0.0.1:{} -user guest -ownserver", servers.Game.Port())
            : fmt::format("-server {} -user {}", options.Server, options.User);
    Resources::Put("buildstamp", std::to_string(build));
    Resources::Put("config",
                   fmt::format("-online {} {} -shadows {} {}", servers.Data.Address(), login,
                               window ? "" : fmt::format("-unattended {}", options.Seconds), options.Words));
    VoiceCore::NoPlatformAuth::Register();
    const auto program = SceneObject::Create("program");
    program->SurviveLoads();
    program->Add<EndKey>();
    program->Add<App::StartReport>(options.Pictures);
    Scenes::Load(Scenes::Add([] { SceneObject::Create("boot")->Add<Boot::Loader>(); }));

    if (window) {
        window->Run();
        return Platform::Module::Loaded().empty() ? !Terminal::FailedStep() : !Terminal::HasGameFailed();
    }
    App::RunOffscreen(options.Seconds, !options.Pictures.empty());
    return !Terminal::FailedStep();
}

// Threads that outlive the app are a fault of its end. One that has just ended is still listed for a moment.
std::set<std::string> ThreadsLeft() {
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

int main(int count, char** words) {
    const auto end = [](int) { Phone::IsQuitting = true; };
    for (const int signal : {SIGINT, SIGTERM}) std::signal(signal, end);
    if (std::signal(SIGHUP, end) == SIG_IGN) std::signal(SIGHUP, SIG_IGN);  // nohup outlives its terminal
    try {
        const Options options = Options::Parse(count, words);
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
        // Those of a graphics driver are its own affair.
        if (window || !options.Pictures.empty()) return 0;
        const auto left = ThreadsLeft();
        if (!left.empty()) fmt::print(stderr, "Threads are left: {}\n", fmt::join(left, ", "));
        return left.empty() ? 0 : 1;
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
