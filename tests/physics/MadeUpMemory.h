// Runs the routines of the PC program on made-up memory, so that tests can compare what they do with what
// they did before.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

// An emulated processor with made-up memory. Wherever a routine reads, it finds addresses of other such
// memory, texts, small numbers, zeros or floating-point numbers. Functions that are not translated return
// such values, too.
class MadeUpMemory {
  public:
    struct Result {
        // A hash of everything that a routine does for its caller and for the functions that it calls: its
        // results, the words that it has changed outside its stack frame, the arguments of its calls, and the
        // text of an exception.
        u32 Hash = 0;
        // Numbers for what the routine has done, sorted: which fields it has used one after the other, from
        // which it has read a floating-point number other than 0, and which it has changed. On another path
        // through its code, a routine has other steps. Where it reads zeros, it shows little of what it
        // calculates.
        std::vector<u32> Steps;
    };

    // A word that has a chosen value instead of a made-up one.
    struct ChosenWord {
        u32 Address, Value;
        bool operator==(const ChosenWord&) const = default;
    };

    MadeUpMemory();
    // Calls a routine. Each number stands for other memory. Returns nothing if the routine does not end soon,
    // or if its results could depend on the compiler.
    std::optional<Result> Run(u32 routine, u32 number, std::span<const ChosenWord> chosen = {});

  private:
    struct Page {
        std::shared_ptr<ByteBuffer> Bytes = std::make_shared<ByteBuffer>(PagedMemory::PageSize);
        u32 LastRun = 0;  // the last run that used the page
        std::array<u32, PagedMemory::PageSize / 4>
            WordRuns{};  // for each word, the run in which it was made up
    };
    struct Range {
        u32 Begin = 0, End = 0;
    };

    void Prepare(u32 address, i32 size, bool isWrite);
    u32 MakeUpOnce(u32 address);
    bool AnswerCall(u32 target);
    void Call(u32 routine);
    void HashChanges();
    void AddToHash(u32 word);

    u32 MakeUp(u32 address) const;
    u32 MakeUpObject(u64 random) const;
    u32 MakeUpText(u32 address, u32 random) const;
    u32 TextLength(u32 address) const;

    Cpu _cpu;
    std::unordered_map<u32, Page> _pages;  // by address
    u32 _run = 0;                          // counts the runs

    // The fields below describe the current run. _number says which made-up memory it uses.
    u32 _number = 0;
    std::span<const ChosenWord> _chosen;
    u32 _accesses = 0, _pagesUsed = 0, _calls = 0;
    u32 _lastField = 0;
    std::vector<u32> _words;  // the addresses of all words that were made up
    // The last two groups of neighbouring words that were written one after the other. When a function is
    // called, these are its return address and, before that, its arguments.
    Range _lastWritten, _writtenBefore;
    Result _result;
};

}  // namespace Velmora::Exact::X86
