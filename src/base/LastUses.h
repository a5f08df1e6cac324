// Lets a cache drop what nobody needs any more, beginning with what was not needed for the longest time.
//
//     _lastUses.Add(path);
//     _lastUses.DropUnused(16, [&](const auto& key) { return _files.at(key).use_count() == 1; },
//                          [&](const auto& key) { _files.erase(key); });
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>

namespace Velmora {

template <class Key> class LastUses {
  public:
    // Notes that the entry with this key was used just now.
    void Add(const Key& key) { _uses[key] = ++_lastUse; }
    void Remove(const Key& key) { _uses.erase(key); }
    bool Contains(const Key& key) const { return _uses.contains(key); }
    // Calls drop(key) for entries for which isUnused(key) returns true, until only `most` of them are left.
    template <class IsUnused, class Drop> void DropUnused(std::size_t most, IsUnused isUnused, Drop drop) {
        std::map<std::uint64_t, Key> unused;  // in the order of their last uses
        for (const auto& [key, use] : _uses)
            if (isUnused(key)) unused.emplace(use, key);
        for (; unused.size() > most; unused.erase(unused.begin())) {
            const Key& key = unused.begin()->second;
            drop(key);
            _uses.erase(key);
        }
    }

  private:
    std::map<Key, std::uint64_t> _uses;  // the number of the last use of each entry
    std::uint64_t _lastUse = 0;
};

}  // namespace Velmora
