// The texts of the loading screen: a title and tips for each stage, such as "FieldGameStage", which is the
// loading of the city.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace Velmora::UI {

class StageTable {
  public:
    struct Stage {
        std::string Title;       // the key of the title's text
        std::string Pics, Tips;  // names of images and ids of tips, separated by commas
    };

    // Reads a table with tabs between its fields. A line has either "stage", the name of a stage and the
    // fields of Stage, or "str", a key and its text. All other lines are ignored.
    explicit StageTable(std::string_view text);

    // Returns the text with this key, or an empty text if there is none.
    std::string_view Text(std::string_view key) const;
    // Returns the stage's title, or an empty text if it has none.
    std::string_view TitleOf(std::string_view stage) const;
    // Returns one of the stage's tips as plain text. A stage that is not in the table has the tips of
    // "FieldGameStage".
    std::string RandomTip(std::string_view stage) const;

    // Replaces line breaks by spaces, removes colour markers, and writes the names of keys in brackets.
    static std::string ToPlainText(std::string_view text);

  private:
    std::map<std::string, Stage, std::less<>> _stages;
    std::map<std::string, std::string, std::less<>> _texts;
};

}  // namespace Velmora::UI
