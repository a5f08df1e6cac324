// What the loading screen tells while it loads: titles and tips by stage, from a packaged table.
#pragma once

#include <map>
#include <string>
#include <string_view>

namespace Velmora::UI {

class StageTable {
  public:
    struct Stage {
        std::string Title;       // a key
        std::string Pics, Tips;  // names and ids, apart by commas
    };

    explicit StageTable(std::string_view text);

    // Both empty when there is none.
    std::string_view Text(std::string_view key) const;
    std::string_view TitleOf(std::string_view stage) const;
    // One of the stage's tips, drawn by lot, ready to be shown.
    std::string RandomTip(std::string_view stage) const;

    // Without line breaks and colours, and with the names of keys in brackets.
    static std::string ToPlainText(std::string_view text);

  private:
    std::map<std::string, Stage, std::less<>> _stages;
    std::map<std::string, std::string, std::less<>> _texts;
};

}  // namespace Velmora::UI
