// The client on a terminal: takes the road from login to driving, and shows it as it happens.
#include <fmt/format.h>
#include <termios.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <memory>

#include "app/Road.h"
#include "base/Files.h"
#include "standins/servers/GameServer.h"
#include "trace/StackTrace.h"

namespace {

using namespace Velmora;

constexpr const char* Usage = R"(Usage: ./run [OPTION...]

Logs in to a game server, enters the city field and drives a car there. Without a server it starts one of its own,
with a made-up car.

  --server HOST:PORT   the game server
  --user NAME          the account; its password comes from VELMORA_PASSWORD, or is asked for
  --images FOLDER      the folder with the physics images world.bin and pages.bin
  --seconds N          how long to drive (20)
  --help               shows this text
)";

std::atomic<bool> Stop = false;

struct Arguments {
    std::string Host, User, Images;
    int Port = 0;
    double Seconds = 20;
    bool Help = false;
};

// A number, all of it, within bounds.
template <class T> T ParseNumber(const std::string& name, const std::string& text, double low, double high) {
    char* end = nullptr;
    const double value = std::strtod(text.c_str(), &end);
    if (text.empty() || *end || !(value >= low && value <= high))
        throw ArgumentException(
            fmt::format("{} must be a number from {} to {}, not \"{}\".", name, low, high, text));
    return static_cast<T>(value);
}

Arguments Parse(int count, char** words) {
    Arguments arguments;
    for (int i = 1; i < count; ++i) {
        const std::string option = words[i];
        auto value = [&]() -> std::string {
            if (i + 1 >= count) throw ArgumentException(option + " needs a value.");
            return words[++i];
        };
        if (option == "--server") {
            const std::string server = value();
            const auto colon = server.rfind(':');
            if (colon == 0 || colon == std::string::npos)
                throw ArgumentException("--server needs HOST:PORT.");
            arguments.Host = server.substr(0, colon);
            arguments.Port = ParseNumber<int>("The port", server.substr(colon + 1), 1, 65535);
        } else if (option == "--user") {
            arguments.User = value();
        } else if (option == "--images") {
            arguments.Images = value();
        } else if (option == "--seconds") {
            arguments.Seconds = ParseNumber<double>("--seconds", value(), 0, 86400);
        } else if (option == "--help" || option == "-h") {
            arguments.Help = true;
        } else {
            throw ArgumentException(fmt::format("{} is not an option; --help shows them.", option));
        }
    }
    if (arguments.Host.empty() != arguments.User.empty())
        throw ArgumentException("--server and --user belong together.");
    return arguments;
}

// Typed without an echo.
std::string AskPassword(const std::string& user) {
    if (const char* password = std::getenv("VELMORA_PASSWORD")) return password;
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
    return password;
}

// One line that is kept up to date; on no terminal, a line a second.
class Screen {
  public:
    void Show(const App::DriveStatus& status) {
        const std::string line = fmt::format(
            "{:5.1f} s  {:3.0f} km/h  gear {:2}  {:5} rpm  at {:6.1f} {:6.1f} {:4.1f}  {:3} sent, {:3} "
            "received{}{}",
            status.Seconds, status.Speed * 3.6f, status.Gear, status.EngineRpm, status.X, status.Y, status.Z,
            status.StatesSent, status.StatesReceived, status.RelayOn ? ", by relay" : "",
            status.NearestCar < 0 ? "" : fmt::format(", next car {:.0f} m away", status.NearestCar));
        if (_isTerminal)
            fmt::print("\r{}\x1b[K", line);
        else if (++_lines % 10 == 0)
            fmt::print("{}\n", line);
        std::fflush(stdout);
    }
    void End() const {
        if (_isTerminal) fmt::print("\n");
    }

  private:
    const bool _isTerminal = isatty(STDOUT_FILENO) != 0;
    int _lines = 0;
};

Demo::CarImages LoadImages(const std::string& folder) {
    if (folder.empty()) return Demo::MakeCarImages();
    return {Files::ReadAll(Files::Join(folder, "world.bin")),
            Files::ReadAll(Files::Join(folder, "pages.bin")),
            {}};
}

void Run(const Arguments& arguments) {
    App::RoadOptions options;
    options.Images = LoadImages(arguments.Images);
    options.Seconds = arguments.Seconds;

    std::unique_ptr<Demo::GameServer> server;
    if (arguments.Host.empty()) {
        Demo::GameServer::Options script;
        script.CarSpec = Demo::MakeCarSpec().ToBytes();
        server = std::make_unique<Demo::GameServer>(std::move(script));
        options.Port = server->Port();
        options.User = "guest";
        options.Password = "guest";
        fmt::print("Started a game server of our own on port {}\n", options.Port);
    } else {
        options.Host = arguments.Host;
        options.Port = arguments.Port;
        options.User = arguments.User;
        options.Password = AskPassword(arguments.User);
    }

    Screen screen;
    const App::DriveSummary summary =
        TakeRoad(options,
                 {.Step =
                      [](const std::string& what) {
                          fmt::print("{}\n", what);
                          std::fflush(stdout);
                      },
                  .Status = [&screen](const App::DriveStatus& status) { screen.Show(status); }},
                 Stop);
    screen.End();
    fmt::print("Drove {:.0f} m in {:.1f} s, at most {:.0f} km/h; {} car states sent, {} received\n",
               summary.Distance, summary.Last.Seconds, summary.TopSpeed * 3.6f, summary.Last.StatesSent,
               summary.Last.StatesReceived);
}

}  // namespace

int main(int count, char** words) {
    LogStackTraces();
    std::signal(SIGINT, [](int) { Stop = true; });
    std::signal(SIGTERM, [](int) { Stop = true; });
    try {
        const Arguments arguments = Parse(count, words);
        if (arguments.Help)
            fmt::print("{}", Usage);
        else
            Run(arguments);
        return 0;
    } catch (const std::exception& error) {
        fmt::print(stderr, "{}\n", error.what());
        return 1;
    }
}
