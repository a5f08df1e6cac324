// Runs a demo that saves images, and compares them with the recorded ones in tests/images/.
//
//     draws_as_recorded PROGRAM OUTPUT
//
// OUTPUT is the argument of the program: the PNG file or the folder that it creates in the current folder.
#include <fmt/format.h>

#include <cstdlib>
#include <set>

#include "base/Files.h"
#include "tests/support/Recorded.h"
#include "tests/support/RecordedImage.h"

using namespace Velmora;
using namespace Velmora::Testing;

int main(int, char** words) {
    const std::string program = words[1];
    const std::string output = words[2];
    const std::string recorded = "images/" + output;
    Files::DeleteTree(output);
    if (std::system(fmt::format("'{}' '{}'", program, output).c_str()) != 0) return 1;

    std::set<std::string> images;
    if (output.ends_with(".png")) {
        images.insert("");
    } else {
        if (IsRecording())  // delete the images that the program does not draw any more
            for (const std::string& name : Files::NamesIn(RecordPath(recorded)))
                if (!Files::Exists(output + "/" + name)) Files::Delete(RecordPath(recorded + "/" + name));
        for (const std::string& folder : {output, RecordPath(recorded)})
            for (const std::string& name : Files::NamesIn(folder)) images.insert("/" + name);
    }
    bool isSame = true;
    for (const std::string& name : images) {
        const auto result = IsImageAsRecorded(recorded + name, output + name);
        if (!result) fmt::print("{}\n", result.message());
        isSame = isSame && result;
    }
    return isSame ? 0 : 1;
}
