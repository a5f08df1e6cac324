// The schema compiler. It generates C++ classes from the message schemas:
//
//     schema_compiler OUTPUT FILE.msg...
//
// From each file it makes OUTPUT/<family>/<family>.h and .cpp. Files whose content would not change keep
// their date, so that they are not compiled again.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "tools/schema/CodeWriter.h"

namespace {

std::string Read(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

void Write(const std::filesystem::path& path, const std::string& text) {
    if (std::filesystem::exists(path) && Read(path) == text) return;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream out(path, std::ios::binary);
    if (!(out << text).flush()) throw std::runtime_error("cannot write " + path.string());
}

}  // namespace

int main(int count, char** arguments) {
    using namespace Velmora::Schema;
    if (count < 3) {
        std::cerr << "usage: schema_compiler OUTPUT FILE.msg…\n";
        return 2;
    }
    try {
        std::vector<Family> families;
        for (int i = 2; i < count; ++i) {
            if (!std::filesystem::is_regular_file(arguments[i]))
                throw std::runtime_error(std::string("no file ") + arguments[i]);
            families.push_back(Parse(arguments[i], Read(arguments[i])));
        }
        CheckNames(families);
        for (const Family& family : families) {
            const std::filesystem::path base =
                std::filesystem::path(arguments[1]) / family.Name / family.Name;
            Write(base.string() + ".h", HeaderOf(family));
            Write(base.string() + ".cpp", SourceOf(family));
        }
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        return 1;
    }
}
