/*
 * Runs the app's boot in a child process, so that a test can have it killed in the middle of a
 * disk change and then look at what is left. StartDevice spawns this same program with --device,
 * main hands such a call to RunDevice instead of the tests, and RunDevice runs frames until the
 * game may play. The two sides share only the positional arguments, the folder with its log, and
 * the exit code: 0 when play was reached, 2 after the time limit, DiskFaults::Killed after a kill.
 */
#include "DeviceProcess.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>

#include <thread>

#include "DiskFaults.h"
#include "base/Clock.h"
#include "base/Files.h"
#include "base/Settings.h"
#include "data/DataPatch.h"
#include "data/DataUnpack.h"
#include "platform/App.h"
#include "platform/Device.h"
#include "platform/Frame.h"
#include "platform/Resources.h"

namespace Velmora::Testing {

namespace {

// Arguments: folder, server, pin, change to be killed at, room on the disk, whether to repair, whether it is
// a phone.
int RunDevice(char** arguments) {
    using World::DataPatch, World::DataUnpack;
    const std::string folder = arguments[0];
    const bool repairs = arguments[5] == std::string("1"), isPhone = arguments[6] == std::string("1");
    Settings::DataServerPin = arguments[2];
    Platform::App::DataFolder = folder + "/data";
    Platform::App::CommandLine = {"game"};
    Settings::DevelopmentDataRoot = folder + "/data/assets";
    if (isPhone) Platform::Device::System = Platform::Device::Kind::Android;
    Platform::Device::Model = "Test";
    Platform::Resources::Put("config", fmt::format("-online {}", arguments[1]));
    Files::CreateFolders(Platform::App::DataFolder);
    // The faults are switched on only after the data folder exists, so creating it cannot run into
    // the limits.
    DiskFaults::SetRoom(std::atoll(arguments[4]));
    DiskFaults::KillAt(std::atol(arguments[3]));

    bool plays = false;
    const auto play = [&] { plays = true; };
    // A pending unpack wins over Repairs. It gets no callback, so plays can only become true when
    // this function runs again and takes one of the other two branches.
    const int boot = Platform::Scenes::Add([&] {
        if (DataUnpack::Pending())
            DataUnpack::Start_();
        else if (repairs)
            DataPatch::Repair(play);
        else
            DataPatch::Begin(play);
    });
    Platform::Scenes::Load(boot);
    while (!plays) {
        if (Clock::Milliseconds() > 60'000) return 2;
        Platform::Frame::Run(0.05);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return 0;
}

}  // namespace

DeviceEnd StartDevice(const std::string& folder, const Demo::DataServer& server, const DeviceStart& start) {
    // The child appends to its log, so without this the returned text would include earlier starts
    // in the same folder.
    Files::Delete(folder + "/log");
    Files::Replace(folder + "/trusted.pem", server.Certificate());
    // The order must match what RunDevice reads after main has skipped two words: KillAt is word 5
    // here and arguments[3] there.
    std::vector<std::string> words = {"device",
                                      "--device",
                                      folder,
                                      server.Address(),
                                      server.Pin(),
                                      std::to_string(start.KillAt),
                                      std::to_string(start.Room),
                                      start.Repairs ? "1" : "0",
                                      start.IsPhone ? "1" : "0"};
    // These point into the strings of words, which must stay unchanged until the spawn. The null
    // at the end marks the end of the list for posix_spawn.
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    std::string trust = "SSL_CERT_FILE=" + folder + "/trusted.pem";
    std::vector<char*> environment = {trust.data()};
    for (char** variable = environ; *variable; ++variable) environment.push_back(*variable);
    environment.push_back(nullptr);

    // The log goes to a file past the faults of the disk.
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, (folder + "/log").c_str(),
                                     O_WRONLY | O_CREAT | O_APPEND, 0644);
    pid_t process = 0;
    // If the spawn fails, this stays -1, which does not count as a normal exit, so code becomes -1
    // as well.
    int status = -1;
    if (posix_spawn(&process, "/proc/self/exe", &actions, nullptr, arguments.data(), environment.data()) == 0)
        waitpid(process, &status, 0);
    posix_spawn_file_actions_destroy(&actions);
    const int code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    DeviceEnd end{code == DiskFaults::Killed, Files::ReadText(folder + "/log")};
    EXPECT_TRUE(code == 0 || end.IsKilled) << "exit code " << code << "\n" << end.Log;
    return end;
}

}  // namespace Velmora::Testing

int main(int count, char** arguments) {
    if (count > 2 && arguments[1] == std::string("--device"))
        return Velmora::Testing::RunDevice(arguments + 2);
    testing::InitGoogleTest(&count, arguments);
    return RUN_ALL_TESTS();
}
