#include "app/Options.h"

#include <fmt/format.h>

#include <map>

#include "base/Errors.h"
#include "base/Numbers.h"

namespace Velmora::App {

const char* const Options::Help = R"(Usage: ./run [OPTION...]

Plays the game on a phone that this program pretends to be, against servers that it starts itself: the intro, the
start check, the download of the game data, the login, and a drive through the city. Without a display the game plays
by itself.

  --server HOST:PORT   a game server in place of the own one, with
  --user NAME          the account; its password comes from VELMORA_PASSWORD, or is asked for
  --images FOLDER      the folder with the physics images world.bin and pages.bin
  --logic FILE         another game logic (the built module)
  --phone FOLDER       where the phone keeps its data between runs, in "velmora" there
  --fresh              begins without that data
  --pictures FOLDER    writes pictures of the way into the city and of the city
  --seconds N          how long the game plays by itself where there is no display (30)
  --words "WORDS"      further start words for the app, such as "-nointro"
  --help               shows this text
)";

Options Options::Parse(int count, char** words) {
    Options options;
    const std::map<std::string, std::string Options::*> texts{
        {"--server", &Options::Server}, {"--user", &Options::User},   {"--images", &Options::Images},
        {"--phone", &Options::Phone},   {"--logic", &Options::Logic}, {"--pictures", &Options::Pictures},
        {"--words", &Options::Words}};
    for (int i = 1; i < count; ++i) {
        const std::string option = words[i];
        const auto value = [&]() -> std::string {
            if (i + 1 >= count) throw ArgumentException(option + " needs a value.");
            return words[++i];
        };
        if (const auto text = texts.find(option); text != texts.end()) {
            options.*text->second = value();
        } else if (option == "--seconds") {
            const std::string given = value();
            const auto seconds = ToNumber<double>(given);
            if (!seconds || *seconds < 0 || *seconds > 86400)
                throw ArgumentException(
                    fmt::format("--seconds must be a number from 0 to 86400, not \"{}\".", given));
            options.Seconds = *seconds;
        } else if (option == "--fresh") {
            options.IsFresh = true;
        } else if (option == "--help" || option == "-h") {
            options.WantsHelp = true;
        } else {
            throw ArgumentException(fmt::format("{} is not an option; --help shows them.", option));
        }
    }
    if (options.Server.empty() != options.User.empty())
        throw ArgumentException("--server and --user belong together.");
    for (const std::string* word : {&options.Server, &options.User})
        if (word->find_first_of(" \t\n") != word->npos)  // they become start words
            throw ArgumentException(fmt::format("\"{}\" must be one word.", *word));
    return options;
}

}  // namespace Velmora::App
