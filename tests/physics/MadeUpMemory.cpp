#include "tests/physics/MadeUpMemory.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 StackTop = 0x0FF00000, StackSize = 0x100000, Heap = 0x100000;
// Objects follow one another. Their addresses are small numbers, so that a routine that takes one for a size
// does not need much memory. The size is a multiple of those of most elements of vectors.
constexpr u32 ObjectSize = 0x300, FirstObject = 100 * ObjectSize;

// These bits mark the steps that are no pairs of fields.
constexpr u32 ReadsNumber = 1u << 31, Changes = 1u << 30, StoresNumber = 3u << 30;

// Thrown to end a run without a result.
struct Unsuitable {};

u64 Mix(u64 x) {
    x += 0x9E3779B97F4A7C15;
    x = (x ^ (x >> 30)) * 0xBF58476D1CE4E5B9;
    x = (x ^ (x >> 27)) * 0x94D049BB133111EB;
    return x ^ (x >> 31);
}

bool IsStack(u32 address) { return address - (StackTop - StackSize) < 2 * StackSize; }

// Whether a word is the result of an invalid operation such as 0 / 0. Its bits depend on the compiler.
bool IsNan(u32 word) {
    constexpr u32 negativeIntegers = 0xFFFF0000;
    return std::isnan(std::bit_cast<float>(word)) && word < negativeIntegers;
}

// Whether a word is a floating-point number like those that MakeUp returns, and not 0.
bool IsNumber(u32 word) {
    const float size = std::abs(std::bit_cast<float>(word));
    return size > 1e-6f && size < 1e6f;
}

}  // namespace

MadeUpMemory::MadeUpMemory() {
    _cpu.PageSource = [this](u32 page) { return _pages[page].Bytes; };
    _cpu.SetOnRead([this](u32 address, i32 size) { Prepare(address, size, false); });
    _cpu.SetOnWrite([this](u32 address, i32 size) { Prepare(address, size, true); });
    _cpu.OnMissingCall = [this](Cpu&, u32 target) { return AnswerCall(target); };
}

std::optional<MadeUpMemory::Result> MadeUpMemory::Run(u32 routine, u32 number,
                                                      std::span<const ChosenWord> chosen) {
    ++_run;
    _number = number;
    _chosen = chosen;
    _accesses = _pagesUsed = _calls = _lastField = 0;
    _words.clear();
    _lastWritten = _writtenBefore = {};
    _result = {};
    try {
        Call(routine);
        HashChanges();
    } catch (const Unsuitable&) {
        return std::nullopt;
    } catch (const std::bad_alloc&) {
        return std::nullopt;
    }
    std::sort(_result.Steps.begin(), _result.Steps.end());
    _result.Steps.erase(std::unique(_result.Steps.begin(), _result.Steps.end()), _result.Steps.end());
    return _result;
}

void MadeUpMemory::Call(u32 routine) {
    u32* const registers[] = {&_cpu.eax, &_cpu.edx, &_cpu.ebx, &_cpu.esi, &_cpu.edi, &_cpu.ebp};
    for (u32 i = 0; i < std::size(registers); ++i) *registers[i] = MakeUpObject(Mix(i));
    _cpu.ecx = FirstObject;
    _cpu.esp = StackTop;
    _cpu.HeapNext = Heap;
    _cpu.FClear();
    _cpu.FPush(1.5);
    _cpu.FRet = 0.5;
    // The SSE registers get made-up values, so that no result depends on what has run before.
    for (int r = 0; r < 8; ++r) _cpu.LoadXmm(r, StackTop + 16 * static_cast<u32>(r));
    try {
        _cpu.Call(routine);
    } catch (const Exception& error) {
        for (const char* letter = error.what(); *letter; ++letter) AddToHash(static_cast<u8>(*letter));
        return;
    }
    for (const u32* value : registers) AddToHash(*value);
    AddToHash(_cpu.esp);
    const u64 result = std::isnan(_cpu.FRet) ? 0 : std::bit_cast<u64>(_cpu.FRet);
    AddToHash(static_cast<u32>(result));
    AddToHash(static_cast<u32>(result >> 32));
}

// Does the work of a function that is not translated: returns made-up values.
bool MadeUpMemory::AnswerCall(u32 target) {
    constexpr u32 most = 2000;
    if (++_calls > most) throw Unsuitable();
    AddToHash(target);
    AddToHash(_cpu.ecx);
    if (_writtenBefore.Begin == _cpu.esp + 4)
        for (u32 address = _writtenBefore.Begin; address != _writtenBefore.End; address += 4) {
            const u32 argument = MakeUpOnce(address);
            if (IsNan(argument)) throw Unsuitable();
            AddToHash(argument);
        }
    _cpu.eax = MakeUp(8 * _calls);
    _cpu.edx = MakeUp(8 * _calls + 4);
    _cpu.FRet = static_cast<i32>(_cpu.edx % 64) / 8.0 - 2;
    _cpu.Ret(0);
    return true;
}

// Called before the processor reads or writes some bytes.
void MadeUpMemory::Prepare(u32 address, i32 size, bool isWrite) {
    const u32 most = _number % 16 == 0 ? 50000 : 2100;  // few runs are long, because they take time
    if (++_accesses > most || (size == 4 && address % 4 != 0)) throw Unsuitable();
    const u32 words = (address % 4 + static_cast<u32>(size) + 3) / 4;
    for (u32 i = 0; i < words; ++i)
        if (IsNan(MakeUpOnce((address & ~3u) + 4 * i)) && !isWrite) throw Unsuitable();

    const u32 field = address % ObjectSize * 2 + isWrite;
    _result.Steps.push_back(std::exchange(_lastField, field) << 16 | field);
    if (!isWrite && size == 4 && IsNumber(MakeUpOnce(address))) _result.Steps.push_back(ReadsNumber | field);
    if (!isWrite) return;
    if (address != _lastWritten.End) _writtenBefore = std::exchange(_lastWritten, {address, address});
    _lastWritten.End = address + 4;
}

// Makes up a word when it is used for the first time in a run. Returns its current value.
u32 MadeUpMemory::MakeUpOnce(u32 address) {
    constexpr u32 mostPages = 64;
    Page& page = _pages[address & ~PagedMemory::PageMask];
    if (std::exchange(page.LastRun, _run) != _run && ++_pagesUsed > mostPages) throw Unsuitable();
    const u32 offset = address & PagedMemory::PageMask;
    if (std::exchange(page.WordRuns[offset / 4], _run) != _run) {
        StoreLittle<u32>(&(*page.Bytes)[offset], MakeUp(address));
        _words.push_back(address);
    }
    return LoadLittle<u32>(&(*page.Bytes)[offset]);
}

void MadeUpMemory::HashChanges() {
    std::sort(_words.begin(), _words.end());
    for (const u32 address : _words) {
        const u32 word = MakeUpOnce(address);
        if (IsStack(address) || word == MakeUp(address)) continue;
        if (IsNan(word)) throw Unsuitable();
        AddToHash(address);
        AddToHash(word);
        _result.Steps.push_back((IsNumber(word) ? StoresNumber : Changes) | address % ObjectSize);
    }
}

void MadeUpMemory::AddToHash(u32 word) {
    _result.Hash = static_cast<u32>(Mix(u64{_result.Hash} << 32 | word));
}

// Neighbouring words usually have the same kind of content, as in vectors and matrices.
u32 MadeUpMemory::MakeUp(u32 address) const {
    for (const ChosenWord& word : _chosen)
        if (word.Address == address) return word.Value;
    const u64 random = Mix(u64{_number} << 32 | address);
    const u64 common = Mix(u64{_number} << 32 | address / 64 * 64 | 1);
    const u32 value = static_cast<u32>(random >> 32);
    const u32 offset = address % ObjectSize;
    if (offset >=
        ObjectSize - StringHeader::Size) {  // Each object can be a text, which has a header before it.
        const u32 length = TextLength(address + StringHeader::Size);
        const u32 header[] = {MakeUpObject(random), length, length + value % 3, value % 4 - 1};
        return header[(offset - ObjectSize + StringHeader::Size) / 4];
    }
    // FindBodyContacts would never end if the shapes of its body were no vector.
    const bool isShapes = offset - SimBody::Shapes.Offset < sizeof(VectorOf<u32>);
    const u32 kind = (random & 3 ? common : random >> 2) & 15;
    if (kind < 6 || isShapes) {
        // These addresses rise from word to word, so that they can be the begin and the end of a vector.
        constexpr u32 steps[] = {0, ObjectSize, 48, 24};
        return MakeUpObject(common) + address % 64 / 4 * steps[_number % std::size(steps)];
    }
    if (kind < 7) return MakeUpObject(random);
    if (kind < 9) return value % 4;
    if (kind < 11) return 0;
    if (kind < 13) return MakeUpText(address, value);
    const float share = static_cast<float>(value) / 4294967296.0f - 0.4f;
    return std::bit_cast<u32>(share * (kind == 13 ? 100.0f : 4.0f));
}

// Returns the address of an object. There are few, so that lists and trees often lead back to where they
// began.
u32 MadeUpMemory::MakeUpObject(u64 random) const {
    constexpr u32 counts[] = {1, 2, 4, 16, 64};
    return FirstObject +
           static_cast<u32>(random >> 32) % counts[_number / 4 % std::size(counts)] * ObjectSize;
}

// Returns two letters of the text at the start of an object.
u32 MadeUpMemory::MakeUpText(u32 address, u32 random) const {
    constexpr std::u16string_view letters = u"0123456789-. e";
    const u32 index = address % ObjectSize / 2, length = TextLength(address);
    const u32 first = index < length ? letters[random % letters.size()] : 0;
    const u32 second = index + 1 < length ? letters[(random >> 8) % letters.size()] : 0;
    return second << 16 | first;
}

// Returns the length of the text in the object that contains an address.
u32 MadeUpMemory::TextLength(u32 address) const {
    return static_cast<u32>(Mix(u64{_number} << 32 | address / ObjectSize) % 8);
}

}  // namespace Velmora::Exact::X86
