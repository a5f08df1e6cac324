/*
 * Turns the command line into an Options object, or throws an ArgumentException with a sentence
 * for the user. Plain texts are stored through a table of members, while numbers and the place of
 * the city are converted and checked as they are read. Rules that concern two options are checked
 * at the end, so the order of the arguments does not matter for them.
 */
#include "app/Options.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "base/Errors.h"
#include "base/Numbers.h"
#include "formats/KqfTile.h"

namespace Velmora::App {

const char* const Options::Help = R"(Usage: ./run [OPTION...]

Plays the game on a simulated phone, against stand-in servers that this program starts: the intro, the start check, the
download of the game data, the login, and a drive through the city. Without a display, the game plays by itself.

  --server HOST:PORT   uses this game server instead of the stand-in one; needs --user
  --user NAME          the account on that server; its password is read from VELMORA_PASSWORD, or asked for
  --images FOLDER      the folder with the physics images world.bin, pages.bin and aibody.bin
  --logic FILE         runs this game logic (a built module) instead of the stand-in one
  --phone FOLDER       the phone's folder; the data in "velmora" there is kept between runs
  --fresh              deletes that data first, as after a new installation
  --pictures FOLDER    saves screenshots of the start and of the city
  --city X,Y           moves the made-up city X km to the east and Y km to the north, for example 60,-10, because a
                       real one can be that far from the origin of the map
  --seconds N          how long the game plays if there is no display (30)
  --words "WORDS"      more start words for the app, such as "-nointro"
  --help               shows this text
)";

// Reads a position in km, such as "60,-10", and returns the tile that is nearest to it.
static Demo::CityPlace ParseCity(const std::string& text) {
    constexpr double farthest = 65;
    // Without a comma this is the length of the text, which keeps substr in range and leaves the
    // second part empty.
    const std::size_t comma = std::min(text.find(','), text.size());
    const auto toTiles = [&text](const std::string& part) {
        const auto km = ToNumber<double>(part);
        // Written as a negated <= so that a NaN, for which the comparison is false, is refused
        // too.
        if (!km || !(std::abs(*km) <= farthest))
            throw ArgumentException(
                fmt::format("--city must be two numbers from -65 to 65, such as 60,-10, not \"{}\".", text));
        // Kilometres become metres and then whole tiles, so the city may lie up to half a tile
        // from the place asked for.
        return static_cast<int>(std::lround(1000 * *km / World::KqfTile::Size));
    };
    // For "60,-10" the comma is at 2: the parts are "60" and ",-10", and erase removes the comma
    // from the second.
    return {toTiles(text.substr(0, comma)), toTiles(text.substr(comma).erase(0, 1))};
}

Options Options::Parse(int count, char** arguments) {
    Options options;
    // An option that only stores its text needs just an entry here; one with a check or a
    // conversion has a branch below.
    const std::map<std::string, std::string Options::*> textOptions{
        {"--server", &Options::Server},   {"--user", &Options::User},   {"--images", &Options::Images},
        {"--phone", &Options::Phone},     {"--logic", &Options::Logic}, {"--pictures", &Options::Pictures},
        {"--words", &Options::StartWords}};
    for (int i = 1; i < count; ++i) {
        const std::string option = arguments[i];
        // Moves the loop's own index on, so that the value is not read as an option: with --user
        // at 1, the value is at 2 and the loop goes on at 3. The value is taken as it is, even if
        // it begins with dashes.
        const auto value = [&]() -> std::string {
            if (i + 1 >= count) throw ArgumentException(option + " needs a value.");
            return arguments[++i];
        };
        if (const auto text = textOptions.find(option); text != textOptions.end()) {
            options.*text->second = value();
        } else if (option == "--seconds") {
            const std::string number = value();
            const auto seconds = ToNumber<double>(number);
            if (!seconds || *seconds < 0 || *seconds > 86400)
                throw ArgumentException(
                    fmt::format("--seconds must be a number from 0 to 86400, not \"{}\".", number));
            options.Seconds = *seconds;
        } else if (option == "--city") {
            options.City = ParseCity(value());
        } else if (option == "--fresh") {
            options.IsFresh = true;
        } else if (option == "--help" || option == "-h") {
            // Parsing goes on, so a wrong argument after this one still throws.
            options.WantsHelp = true;
        } else {
            throw ArgumentException(fmt::format("Unknown option {}. --help lists all options.", option));
        }
    }
    // True if exactly one of the two is empty.
    if (options.Server.empty() != options.User.empty())
        throw ArgumentException("--server and --user can only be used together.");
    // Both are passed on as start words, which are separated by white space.
    for (const std::string* value : {&options.Server, &options.User})
        if (value->find_first_of(" \t\n") != value->npos)
            throw ArgumentException(fmt::format("\"{}\" must not contain spaces.", *value));
    return options;
}

}  // namespace Velmora::App
