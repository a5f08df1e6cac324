// Calls every routine of the PC program on made-up memory, and compares what it does with Routines.txt. Each
// line there has the address of a routine, the name of its C++ function, and some trials: the number of the
// made-up memory, and a hash of what the routine did with it. Some trials choose the values of some words,
// +ADDRESS=VALUE, because a routine does not do its main work in every memory: for example, its list may need
// elements, or two of its objects the same name.
//
// To record anew what has deliberately changed, run RECORD=1 ./test DoWhatIsRecorded. This keeps all trials
// that still work, with new hashes. To add a trial, write it with any hash and record anew. If a routine has
// no trials, for example because you have deleted them, this chooses new ones. A routine with "-" has none,
// because it gives no result on any of the made-up memories that were tried.
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <optional>
#include <regex>
#include <sstream>
#include <utility>

#include "base/Files.h"
#include "tests/physics/MadeUpMemory.h"
#include "tests/support/Recorded.h"

namespace Velmora::Exact::X86 {
namespace {

constexpr u32 Addresses[] = {
#define ROUTINE_ADDRESS(address) 0x##address,
#include "physics/runtime/cpu/Routines.def"
#undef ROUTINE_ADDRESS
};

struct Trial {
    u32 Memory = 0;
    std::vector<MadeUpMemory::ChosenWord> Words;
    u32 Hash = 0;
    bool operator==(const Trial&) const = default;
};

struct Record {
    std::string Name;
    std::vector<Trial> Trials;
};

std::istream& operator>>(std::istream& in, Trial& trial) {
    char mark = 0;
    trial.Words.clear();
    in >> std::dec >> trial.Memory >> std::hex;
    while (in >> mark && mark == '+') {
        MadeUpMemory::ChosenWord word;
        in >> word.Address >> mark >> word.Value;
        trial.Words.push_back(word);
    }
    return in >> trial.Hash;
}

std::string ToText(const Trial& trial) {
    std::string text = fmt::format(" {}", trial.Memory);
    for (const auto& word : trial.Words) text += fmt::format("+{:x}={:x}", word.Address, word.Value);
    return text + fmt::format(":{:08x}", trial.Hash);
}

std::map<u32, Record> ReadRecords(const std::string& path) {
    std::map<u32, Record> records;
    std::istringstream lines(Files::Exists(path) ? Files::ReadText(path) : "");
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        u32 address = 0;
        words >> std::hex >> address;
        Record& record = records[address];
        words >> record.Name;
        for (Trial trial; words >> trial;) record.Trials.push_back(trial);
    }
    return records;
}

// Returns the trials with what the routine does now. Leaves out those that no longer have a result.
std::vector<Trial> RunAgain(u32 address, const std::vector<Trial>& trials) {
    std::vector<Trial> now;
    MadeUpMemory memory;
    for (const Trial& trial : trials)
        if (const auto result = memory.Run(address, trial.Memory, trial.Words))
            now.push_back({trial.Memory, trial.Words, result->Hash});
    return now;
}

// Returns a few trials that together show the most of what a routine can do. The best ones come first.
std::vector<Trial> ChooseTrials(u32 address) {
    constexpr u32 memories = 3000;
    constexpr std::size_t most = 8;
    struct Candidate {
        Trial TheTrial;
        std::vector<u32> NewSteps;  // those that no chosen trial has
    };
    std::vector<Candidate> candidates;
    std::optional<MadeUpMemory> memory;
    for (u32 number = 1; number <= memories; ++number) {
        if (number % 32 == 1) memory.emplace();  // frees the pages of earlier trials
        if (auto result = memory->Run(address, number))
            candidates.push_back({{number, {}, result->Hash}, std::move(result->Steps)});
    }
    std::vector<Trial> chosen;
    while (!candidates.empty() && chosen.size() < most) {
        const auto best = std::max_element(
            candidates.begin(), candidates.end(),
            [](const Candidate& a, const Candidate& b) { return a.NewSteps.size() < b.NewSteps.size(); });
        if (best->NewSteps.empty() && !chosen.empty()) break;
        chosen.push_back(best->TheTrial);
        const std::vector<u32> known = std::move(best->NewSteps);
        candidates.erase(best);
        for (Candidate& candidate : candidates)
            std::erase_if(candidate.NewSteps, [&known](u32 step) {
                return std::binary_search(known.begin(), known.end(), step);
            });
    }
    return chosen;
}

// Returns the names of the C++ functions of all routines, without spaces.
std::map<u32, std::string> ReadNames() {
    static const std::regex line(R"(ROUTINE\((\w{8}), \w+, (.*)\)|void Cpu::(F_(\w{8}))\(\))");
    std::map<u32, std::string> names;
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(Testing::RecordPath("../src/physics/translated"))) {
        if (!file.is_regular_file()) continue;
        const std::string source = Files::ReadText(file.path().string());
        for (std::sregex_iterator match(source.begin(), source.end(), line), end; match != end; ++match) {
            const bool isMember = (*match)[3].matched;
            std::string& name = names[std::stoul((*match)[isMember ? 4 : 1], nullptr, 16)];
            name = (*match)[isMember ? 3 : 2];
            std::erase(name, ' ');
        }
    }
    return names;
}

void RecordAnew(const std::string& path) {
    // Some trials take an address or a floating-point number for a size. They fail if that needs much memory.
    rlimit limit{};
    getrlimit(RLIMIT_DATA, &limit);
    const rlim_t before = std::exchange(limit.rlim_cur, 300 << 20);
    setrlimit(RLIMIT_DATA, &limit);

    const auto records = ReadRecords(path);
    const auto names = ReadNames();
    std::string text;
    for (const u32 address : Addresses) {
        const auto known = records.find(address);
        std::vector<Trial> trials;
        if (known != records.end()) trials = RunAgain(address, known->second.Trials);
        if (trials.empty()) trials = ChooseTrials(address);
        text += fmt::format("{:08X} {}", address, names.at(address));
        for (const Trial& trial : trials) text += ToText(trial);
        text += trials.empty() ? " -\n" : "\n";
    }
    Files::Replace(path, text);
    limit.rlim_cur = before;
    setrlimit(RLIMIT_DATA, &limit);
}

TEST(RoutinesTest, DoWhatIsRecorded) {
    const std::string path = Testing::RecordPath("physics/Routines.txt");
    if (Testing::IsRecording()) return RecordAnew(path);
    const auto records = ReadRecords(path);
    std::string changed;
    for (const u32 address : Addresses) {
        const auto record = records.find(address);
        if (record == records.end())
            changed += fmt::format("{:08X} is missing\n", address);
        else if (RunAgain(address, record->second.Trials) != record->second.Trials)
            changed += fmt::format("{:08X} {}\n", address, record->second.Name);
    }
    EXPECT_EQ(changed, "")
        << "These routines of the PC program no longer do what " << path
        << " says. If this is deliberate, record them anew with RECORD=1 ./test DoWhatIsRecorded.";
}

}  // namespace
}  // namespace Velmora::Exact::X86
