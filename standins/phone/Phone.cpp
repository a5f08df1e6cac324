/*
 * Runs one start of the app as a child process and reports how it ended. Run passes the start's
 * options as words on a command line, and RunIfAsked in the child turns them back into a Start for
 * RunApp. RunApp sets up folders and disk faults, loads a scene whose Starter picks the download
 * or the patch, and runs frames until the game can begin or the app closes. The exit code and the
 * log file carry the outcome back to the parent. Read looks at the resulting files from the
 * parent's process.
 */
#include "standins/phone/Phone.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <spawn.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "base/Settings.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/DataStart.h"
#include "data/delivery/DataUnpack.h"
#include "data/store/PackStore.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "standins/phone/DiskFaults.h"

namespace Velmora::Demo {

namespace {

// The first argument of the child processes.
constexpr const char* ChildMark = "--as-phone";

// Set by the signal with which the parent process closes the app.
std::atomic<bool> isClosed = false;

// Prints the progress screen as a line of text: immediately if its title changes, otherwise a few times a
// second.
void PrintScreen(const World::ProgressScreen& screen) {
    static std::string lastTitle, lastLine;
    static std::int64_t lastTime = 0;
    const std::string line = fmt::format(
        "  {:>4}  {}  {}\n", screen.Progress < 0 ? "..." : fmt::format("{:.0f}%", 100 * screen.Progress),
        screen.Title, screen.Detail);
    if (line == lastLine || (screen.Title == lastTitle && Clock::Milliseconds() - lastTime < 300)) return;
    lastTitle = screen.Title;
    lastLine = line;
    lastTime = Clock::Milliseconds();
    std::fputs(line.c_str(), stdout);
    std::fflush(stdout);
}

// Does what the app's Loader does with the game data.
class Starter : public Platform::Component {
  public:
    explicit Starter(std::function<void(World::DataStart::Step)> begin) : _begin(std::move(begin)) {}

    // Polls once per frame until the data is ready. The progress of -1 makes PrintScreen show
    // "..." instead of a percentage.
    void Update() override {
        if (!_data.IsDone())
            return World::ProgressScreen::Draw({World::DataStart::WaitingTitle, -1, Files::LastingError()});
        Destroy(Object());
        _begin(_data.Next());
    }

  private:
    const std::function<void(World::DataStart::Step)> _begin;
    World::DataStart _data;
};

// Returns 0 both when the game could begin and when the app was closed, and 2 when time ran out.
int RunApp(const std::string& folder, const std::string& server, const std::string& pin,
           const Phone::Start& start) {
    using World::DataPatch, World::DataStart, World::DataUnpack;
    // The handler only sets a flag, so the frame loop ends normally and AppEnd still runs. By
    // default, SIGTERM would end the process at once.
    std::signal(SIGTERM, [](int) { isClosed = true; });
    Settings::DataServerPin = pin;
    Platform::App::DataFolder = folder + "/data";
    Platform::App::CommandLine = {"game"};
    Settings::DevelopmentDataRoot = folder + "/data/assets";
    if (start.IsPhone) Platform::Device::System = Platform::Device::Kind::Android;
    Platform::Device::Model = "Test";
    Platform::Resources::Put("config", "-online " + server);
    if (start.IsShown) World::ProgressScreen::Draw = PrintScreen;
    Files::CreateFolders(Platform::App::DataFolder);
    // The faults begin after the data folder is created, so that creating it neither fails nor
    // counts as a change for KillAt.
    DiskFaults::SetFreeSpace(start.FreeSpace, start.IsFreeSpaceKnown);
    DiskFaults::KillAtChange(start.KillAt);
    DiskFaults::FailLookUps(start.FailLookUpsMs);
    DiskFaults::FailAllButChanges(Platform::App::DataFolder, start.FailAllButChangesMs);

    // Ends the app on both ways out of the function, the normal one and the timeout.
    struct AppEnd {
        ~AppEnd() { Platform::App::End(); }
    } const appEnd;
    bool canPlay = false;
    // Searches anew at each call, because the report's object can appear and vanish while frames
    // run.
    const auto isReporting = [] { return static_cast<bool>(Platform::SceneObject::Find("DataReport")); };
    const auto play = [&] {
        canPlay = true;
        if (isReporting()) Log::Info("the game begins while the report is being sent");
    };
    // Only the patch and the repair receive play, so canPlay stays false after the download step
    // alone. Repairs has no effect on a step that is a download.
    const auto begin = [&](DataStart::Step step) {
        if (step == DataStart::Step::Download)
            DataUnpack::Start_();
        else if (start.Repairs)
            DataPatch::Repair(play);
        else
            DataPatch::Begin(play);
    };
    // The callbacks refer to local variables of this function, which is sound because the frames
    // run in the loop below, while those still exist.
    const int boot =
        Platform::Scenes::Add([&] { Platform::SceneObject::Create("Starter")->Add<Starter>(begin); });
    Platform::Scenes::Load(boot);
    const std::int64_t closing =
        start.CloseAfterMs < 0 ? INT64_MAX : Clock::Milliseconds() + start.CloseAfterMs;
    // Once the game can begin, frames go on until the report's object is gone, since ending
    // earlier would cut off the sending.
    while ((!canPlay || isReporting()) && !isClosed && Clock::Milliseconds() < closing) {
        if (Clock::Milliseconds() > 60'000) return 2;
        // A hidden run gives every frame the same 0.05 and pauses for only 1 ms, so it does not
        // keep to real time. The limits above still go by the clock.
        if (start.IsShown)
            Platform::Frame::Run();
        else
            Platform::Frame::Run(0.05);
        std::this_thread::sleep_for(std::chrono::milliseconds(start.IsShown ? 16 : 1));
    }
    return 0;
}

}  // namespace

// The count is the program name, the mark and twelve values. The values from the sixth word on
// follow the order of Start's fields, so a new field must be added at the same place here, in
// Start and in Run. CloseWhen stays empty, as a function cannot be passed on a command line; the
// parent calls it instead.
std::optional<int> Phone::RunIfAsked(int count, char** words) {
    if (count != 14 || words[1] != std::string(ChildMark)) return std::nullopt;
    return RunApp(
        words[2], words[3], words[4],
        {std::atol(words[5]), std::atoll(words[6]), *words[7] == '1', *words[8] == '1', *words[9] == '1',
         *words[10] == '1', std::atoi(words[11]), std::atoi(words[12]), std::atoi(words[13])});
}

Phone::End Phone::Run(const DataServer& server, const Start& start) const {
    const std::string log = _folder + "/log";
    const std::string trusted = _folder + "/trusted.pem";
    Files::Delete(log);
    Files::Replace(trusted, server.Certificate());
    std::vector<std::string> words = {"phone",
                                      ChildMark,
                                      _folder,
                                      server.Address(),
                                      server.Pin(),
                                      std::to_string(start.KillAt),
                                      std::to_string(start.FreeSpace),
                                      start.IsFreeSpaceKnown ? "1" : "0",
                                      start.Repairs ? "1" : "0",
                                      start.IsPhone ? "1" : "0",
                                      start.IsShown ? "1" : "0",
                                      std::to_string(start.CloseAfterMs),
                                      std::to_string(start.FailLookUpsMs),
                                      std::to_string(start.FailAllButChangesMs)};
    // These pointers refer to the characters inside words, which must therefore stay unchanged
    // until the child is started.
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    std::string trust = "SSL_CERT_FILE=" + trusted;
    // Comes before the inherited variables, so that a lookup that takes the first match finds this
    // certificate file.
    std::vector<char*> environment = {trust.data()};
    for (char** variable = environ; *variable; ++variable) environment.push_back(*variable);
    environment.push_back(nullptr);

    // The child process writes its log to the standard error stream, which is a file here. This way, the
    // simulated faults of the disk do not affect the log.
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, log.c_str(), O_WRONLY | O_CREAT | O_APPEND,
                                     0644);
    pid_t process = 0;
    // If the child cannot be started, this value remains. It does not count as a normal exit, so
    // the code becomes -1, as it does for a child that a signal ended.
    int status = -1;
    // Without CloseWhen, waitpid blocks until the child ends, and the loop's body never calls the
    // empty function. With it, waitpid returns 0 while the child runs, and the condition is
    // checked about every 10 ms.
    if (posix_spawn(&process, "/proc/self/exe", &actions, nullptr, arguments.data(), environment.data()) == 0)
        while (waitpid(process, &status, start.CloseWhen ? WNOHANG : 0) == 0) {
            if (start.CloseWhen()) kill(process, SIGTERM);
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    posix_spawn_file_actions_destroy(&actions);
    const int code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return {code, code == DiskFaults::Killed, Files::ReadText(log)};
}

DataServer::FileMap Phone::Read(const DataServer::FileMap& files) const {
    const World::PackStore store(PacksFolder());
    DataServer::FileMap found;
    for (const auto& [path, bytes] : files) {
        try {
            ByteBuffer packed;
            // Packs take precedence; the loose file is read only if the store does not have the
            // path.
            found[path] =
                store.Read(path, packed) ? packed : Files::ReadAll(Files::Join(LooseFolder(), path));
        } catch (const IoException&) {
            // Leaves the path out instead of giving it empty bytes, so that the caller can tell a
            // missing file from an empty one.
            found.erase(path);
        }
    }
    return found;
}

}  // namespace Velmora::Demo
