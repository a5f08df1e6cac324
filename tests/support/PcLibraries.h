// Implements the libraries that the emulated PC program calls, as far as its routines need them: containers,
// strings, locks and the C library. Only tests have these functions; in the client, a call to one of them
// throws.
#pragma once

#include <cwctype>
#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "base/Text.h"
#include "physics/translated/lib/HashTables.h"
#include "physics/translated/lib/PropertyNode.h"
#include "physics/translated/lib/TreeMaps.h"
#include "physics/translated/lib/Vectors.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// Thrown if the PC program raises one of its own exceptions.
struct PcException : std::runtime_error {
    explicit PcException(u32 code) : std::runtime_error("raised " + std::to_string(code)), Code(code) {}
    u32 Code;
};

// Attaches these libraries to an emulated processor. Must live as long as the processor runs.
class PcLibraries {
  public:
    explicit PcLibraries(Cpu& cpu) : _cpu(cpu) {
        cpu.esp = 0x0FF00000;
        ServeLocks();
        ServeRunTime();
        ServeNodeVectors();
        ServeTrees();
        ServeStrings();
        cpu.OnMissingCall = [this](Cpu& model, u32 target) {
            const auto found = _functions.find(target);
            if (found != _functions.end()) found->second(model);
            return found != _functions.end();
        };
    }

    // Adds a function to the PC program and returns its address. The function must end with Cpu::Ret.
    u32 Add(std::function<void(Cpu&)> function) {
        _functions[_nextAddress] = std::move(function);
        return _nextAddress++;
    }
    // Implements the function at an address of the PC program, or behind one of its imports.
    void Serve(u32 address, std::function<void(Cpu&)> function) { _functions[address] = std::move(function); }

    // Creates a vtable in which these slots have functions, and returns its address.
    u32 AddVtable(std::initializer_list<std::pair<u32, std::function<void(Cpu&)>>> slots) {
        const u32 table = _cpu.Alloc(4 * 64);
        for (const auto& [slot, function] : slots) _cpu.W32(table + 4 * slot, Add(function));
        return table;
    }

    // Makes the objects with this vtable instances of a class, for the PC program's dynamic_cast. `type` is
    // the address of the type information (RTTI) of the class.
    void SetClass(u32 vtable, u32 type) {
        const u32 records = _cpu.Alloc(128);
        _cpu.W32(vtable - 4, records);
        _cpu.W32(records + 16, records + 32);
        _cpu.W32(records + 32 + 8, 1);
        _cpu.W32(records + 32 + 12, records + 64);
        _cpu.W32(records + 64, records + 80);
        _cpu.W32(records + 80, type);
        _cpu.W32(records + 80 + 12, ~0u);
    }

    // Constructs a string with its own storage.
    Ptr<WideString> String(std::u16string_view text) {
        const Ptr<WideString> string(_cpu.Alloc(4));
        const auto header = AllocateText(static_cast<u32>(text.size()));
        for (u32 i = 0; i < text.size(); ++i)
            _cpu.Put(StringHeader::TextOf(header) + i, static_cast<u16>(text[i]));
        _cpu.Put(header->*StringHeader::Length, static_cast<i32>(text.size()));
        _cpu.Put(string, {StringHeader::TextOf(header)});
        return string;
    }
    // Returns the text at an address as UTF-8.
    std::string Text(Ptr<u16> text) {
        std::u16string units;
        for (; _cpu.Get(text); ++text) units += static_cast<char16_t>(_cpu.Get(text));
        return ToUtf8(units);
    }
    // Writes a text without a string header, like the literals in the memory images.
    void Literal(u32 address, std::u16string_view text) {
        for (const char16_t unit : text) {
            _cpu.W16(address, unit);
            address += 2;
        }
        _cpu.W16(address, 0);
    }

    // Stores elements as a vector of the PC program.
    template <class T> VectorOf<T> Vector(const std::vector<T>& elements) {
        const Ptr<T> first(_cpu.Alloc(static_cast<u32>(elements.size() * sizeof(T))));
        Ptr<T> end = first;
        for (const T& element : elements) {
            _cpu.Put(end, element);
            ++end;
        }
        return {first, end, end};
    }

    // Creates a node of a description, with properties and their values.
    Ptr<PropertyNode> Node(const char16_t* kind,
                           std::initializer_list<std::pair<const char16_t*, const char16_t*>> properties,
                           const std::vector<Ptr<PropertyNode>>& children = {}) {
        std::vector<PropertyRecord> records;
        for (const auto& [name, value] : properties)
            records.push_back({_cpu.Get(String(name)), _cpu.Get(String(value))});
        const Ptr<PropertyNode> node(_cpu.Alloc(64));
        _cpu.Put(node->*PropertyNode::Name, _cpu.Get(String(kind)));
        _cpu.Put(node->*PropertyNode::Records, Vector(records));
        _cpu.Put(node->*PropertyNode::Children, Vector(children));
        return node;
    }

    // Creates an empty hash map.
    Ptr<HashTable> Map(u32 buckets) {
        const Ptr<HashTable> map(_cpu.Alloc(28));
        const u32 entries = 4 * buckets + 4;  // their size in bytes
        const u32 block = _cpu.Alloc(entries);
        _cpu.Put((map->*HashTable::Buckets).As<RawVector>(), {block, block + entries, block + entries});
        _cpu.Put(map->*HashTable::MaxLoad, F32(1));
        return map;
    }

    u32 Now = 0;  // the time on the PC program's clock

  private:
    // Returns from a function of the PC program, and removes its arguments from the stack.
    static void Finish(Cpu& cpu, u32 result, u32 argumentBytes) {
        cpu.eax = result;
        cpu.Ret(argumentBytes);
    }

    // The operating system's locks do nothing, because only one thread uses an emulated processor.
    void ServeLocks() {
        for (const u32 lock : {0x106221Cu, 0x1062220u, 0x1062224u, 0x1062228u})
            Serve(lock, [](Cpu& cpu) { Finish(cpu, 0, 4); });
        Serve(0x10621E0, [](Cpu& cpu) { Finish(cpu, 1, 8); });
        Serve(0x10621B0, [](Cpu& cpu) {  // InterlockedExchange
            const u32 old = cpu.R32(cpu.Arg(0));
            cpu.W32(cpu.Arg(0), cpu.Arg(1));
            Finish(cpu, old, 8);
        });
    }

    // The functions of the C library and of the operating system.
    void ServeRunTime() {
        for (const u32 copy : {0x10622B0u, 0x10622B4u})
            Serve(copy, [](Cpu& cpu) {
                if (cpu.Arg(3) > cpu.Arg(1)) throw std::runtime_error("copies more than there is room for");
                cpu.Map(cpu.Arg(0), cpu.Read(cpu.Arg(2), static_cast<i32>(cpu.Arg(3))));
                Finish(cpu, 0, 0);
            });
        Serve(0x10621C0, [](Cpu& cpu) { throw PcException(cpu.Arg(0)); });
        Serve(0x1062624, [](Cpu& cpu) { Finish(cpu, std::iswspace(cpu.Arg(0) & 0xFFFF) != 0, 0); });
        Serve(0x10625FC, [](Cpu& cpu) { Finish(cpu, std::iswdigit(cpu.Arg(0) & 0xFFFF) != 0, 0); });
        Serve(0x1062618, [this](Cpu& cpu) {  // _ultow_s
            Literal(cpu.Arg(1), ToUtf16(std::to_string(cpu.Arg(0))));
            Finish(cpu, 0, 0);
        });
        Serve(0x1062380, [this](Cpu& cpu) {  // _vsnwprintf: the format, then every argument as a number
            std::string text = Text(Ptr<u16>(cpu.Arg(2)));
            u32 arguments = cpu.Arg(3);
            for (std::size_t start; (start = text.find('%')) != std::string::npos; arguments += 4)
                text.replace(start, 2,
                             text[start + 1] == 's' ? Text(Ptr<u16>(cpu.R32(arguments)))
                                                    : std::to_string(cpu.R32(arguments)));
            Literal(cpu.Arg(0), ToUtf16(text));
            Finish(cpu, static_cast<u32>(text.size()), 0);
        });
        Serve(0x10620D0, [](Cpu& cpu) { Finish(cpu, 0, 4); });  // GetLocalTime
        // UuidCreate, UuidToStringA and RpcStringFreeA. All ids have an empty text.
        Serve(0x1062664, [](Cpu& cpu) { Finish(cpu, 0, 4); });
        Serve(0x1062660, [](Cpu& cpu) {
            cpu.W32(cpu.Arg(1), cpu.Alloc(40));
            Finish(cpu, 0, 8);
        });
        Serve(0x106265C, [](Cpu& cpu) { Finish(cpu, 0, 4); });
        Serve(0x10625E0, [this](Cpu& cpu) {  // wcscpy_s
            Literal(cpu.Arg(0), ToUtf16(Text(Ptr<u16>(cpu.Arg(2)))));
            Finish(cpu, 0, 0);
        });
        _cpu.W32(0x11A9730, Add([this](Cpu& cpu) { Finish(cpu, Now, 0); }));
    }

    // The functions of the vectors in hash maps (HashTable::Buckets), and of their linked lists.
    void ServeNodeVectors() {
        auto make = [](Cpu& cpu, u32 vector, u32 count, u32 value) {
            const u32 block = cpu.Alloc(4 * count);
            for (u32 i = 0; i < count; ++i) cpu.W32(block + 4 * i, value);
            for (const u32 offset : {0u, 4u, 8u}) cpu.W32(vector + offset, block + (offset ? 4 * count : 0));
        };
        Serve(0x106294C, [](Cpu& cpu) { Finish(cpu, (cpu.R32(cpu.ecx + 4) - cpu.R32(cpu.ecx)) / 4, 0); });
        for (const u32 entry : {0x1062924u, 0x1062950u})
            Serve(entry, [](Cpu& cpu) { Finish(cpu, cpu.R32(cpu.ecx) + 4 * cpu.Arg(0), 4); });
        for (const u32 begin : {0x1062928u, 0x1062944u})
            Serve(begin, [](Cpu& cpu) { Finish(cpu, cpu.R32(cpu.ecx), 0); });
        Serve(0x106291C, [make](Cpu& cpu) {
            make(cpu, cpu.ecx, cpu.Arg(0), cpu.R32(cpu.Arg(1)));
            Finish(cpu, 0, 8);
        });
        Serve(0x1062934, [make](Cpu& cpu) {
            make(cpu, cpu.ecx, cpu.Arg(0), cpu.R32(cpu.Arg(1)));
            Finish(cpu, cpu.ecx, 12);
        });
        Serve(0x1062930, [](Cpu& cpu) { Finish(cpu, cpu.Arg(0), 4); });
        for (const u32 destructor : {0x1062938u, 0x1062940u})
            Serve(destructor, [](Cpu& cpu) { Finish(cpu, 0, 0); });
        Serve(0x106293C, [](Cpu& cpu) {
            for (const u32 offset : {0u, 4u, 8u}) {
                const u32 own = cpu.R32(cpu.ecx + offset);
                cpu.W32(cpu.ecx + offset, cpu.R32(cpu.Arg(0) + offset));
                cpu.W32(cpu.Arg(0) + offset, own);
            }
            Finish(cpu, 0, 4);
        });
        // The next prime size of a hash map. Here, any size that is large enough will do.
        Serve(0x1062948, [](Cpu& cpu) {
            u32 size = 7;
            while (size < cpu.Arg(0)) size = 2 * size + 3;
            Finish(cpu, size, 0);
        });
        Serve(0x106292C, [](Cpu& cpu) {  // splice after: position, before the first, last
            const u32 position = cpu.Arg(0);
            const u32 before = cpu.Arg(1);
            const u32 last = cpu.Arg(2);
            const u32 first = cpu.R32(before);
            const u32 behind = cpu.R32(position);
            cpu.W32(before, cpu.R32(last));
            cpu.W32(last, behind);
            cpu.W32(position, first);
            Finish(cpu, 0, 0);
        });
        Serve(0x10629C4, [](Cpu& cpu) {  // splice after: position, and the list whose nodes move there
            const u32 position = cpu.Arg(0);
            const u32 list = cpu.Arg(1);
            u32 last = list;
            while (cpu.R32(last)) last = cpu.R32(last);
            if (last != list) {
                cpu.W32(last, cpu.R32(position));
                cpu.W32(position, cpu.R32(list));
                cpu.W32(list, 0);
            }
            Finish(cpu, 0, 0);
        });
    }

    // The functions that find the next and previous node of a tree. The tree is never balanced; the function
    // for it only marks each new node with a 1 in its first byte, so that the other two can tell nodes from
    // the tree object.
    void ServeTrees() {
        Serve(0x10629B4, [](Cpu& cpu) {
            cpu.W8(cpu.Arg(0), 1);
            Finish(cpu, 0, 0);
        });
        using Link = Field<TreeNode, Ptr<TreeNode>>;
        // To find the next node, `there` is the right link and `back` the left one. To find the previous
        // node, it is the other way round.
        auto step = [](Link there, Link back) {
            return [=](Cpu& cpu) {
                Ptr<TreeNode> node(cpu.Arg(0));
                auto next = [&cpu](Ptr<TreeNode> from, Link link) { return cpu.Get(from->*link); };
                if (cpu.R8(node.Address) == 0) {
                    node = next(node, back);
                } else if (next(node, there)) {
                    for (node = next(node, there); next(node, back);) node = next(node, back);
                } else {
                    auto above = next(node, TreeNode::Parent);
                    while (cpu.R8(above.Address) && node == next(above, there))
                        node = std::exchange(above, next(above, TreeNode::Parent));
                    node = above;
                }
                Finish(cpu, node.Address, 0);
            };
        };
        Serve(0x10629B8, step(TreeNode::Right, TreeNode::Left));
        Serve(0x10629BC, step(TreeNode::Left, TreeNode::Right));
    }

    // Allocates an empty string with space for this number of characters.
    Ptr<StringHeader> AllocateText(u32 characters) {
        const Ptr<StringHeader> header(_cpu.Alloc(StringHeader::Size + 2 * characters + 2));
        _cpu.Put(header->*StringHeader::Manager, DefaultStringManager);
        _cpu.Put(header->*StringHeader::Capacity, static_cast<i32>(characters));
        _cpu.Put(header->*StringHeader::RefCount, 1);
        return header;
    }

    // The manager that allocates strings, and the conversion of 8-bit text.
    void ServeStrings() {
        const auto empty = AllocateText(0);
        _cpu.Put(empty->*StringHeader::RefCount, 2);  // shared, so that no string writes to it
        _cpu.W32(
            DefaultStringManager.Address,
            AddVtable({{StringManager::Allocate,
                        [this](Cpu& cpu) { Finish(cpu, AllocateText(cpu.Arg(0)).Address, 8); }},
                       {StringManager::Reallocate,
                        [this](Cpu& cpu) {
                            const Ptr<StringHeader> old(cpu.Arg(0)), grown = AllocateText(cpu.Arg(1));
                            const i32 length = cpu.Get(old->*StringHeader::Length);
                            cpu.Put(grown->*StringHeader::Length, length);
                            cpu.Map(StringHeader::TextOf(grown).Address,
                                    cpu.Read(StringHeader::TextOf(old).Address, 2 * length + 2));
                            Finish(cpu, grown.Address, 12);
                        }},
                       {StringManager::EmptyString, [empty](Cpu& cpu) { Finish(cpu, empty.Address, 0); }},
                       {StringManager::Clone, [](Cpu& cpu) { Finish(cpu, cpu.ecx, 0); }}}));
        // Two routines for 8-bit text: the first returns its code page, the second converts it to UTF-16.
        // Without a destination, the second only returns the length.
        _cpu.W32(0x116BEC4, Add([](Cpu& cpu) { Finish(cpu, 0, 0); }));
        _cpu.W32(0x11870C0, Add([](Cpu& cpu) {
                     u32 length = 0;
                     for (const u32 text = cpu.Arg(2); cpu.R8(text + length); ++length)
                         if (cpu.Arg(4)) cpu.W16(cpu.Arg(4) + 2 * length, cpu.R8(text + length));
                     Finish(cpu, length + 1, 24);  // the length counts the final 0
                 }));
    }

    Cpu& _cpu;
    std::map<u32, std::function<void(Cpu&)>> _functions;
    u32 _nextAddress = 0x100;
};

}  // namespace Velmora::Exact::X86
