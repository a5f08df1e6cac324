// Stands in for the maker of the game: signs the answers to starting apps, and seals and signs game code.
#pragma once

#include <openssl/evp.h>

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>

#include "base/Bytes.h"
#include "base/Settings.h"

namespace Velmora::Demo {

// The same in every process, since phones keep what was signed with it. Made of its id when it is first used,
// which takes a while.
class MakersKey {
  public:
    explicit MakersKey(std::string id) : _id(std::move(id)) {}
    ByteBuffer Sign(std::span<const std::uint8_t> data) const;
    SigningKey Public() const;

  private:
    EVP_PKEY* Key() const;

    const std::string _id;
    mutable std::once_flag _isMade;
    mutable std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> _key{nullptr, EVP_PKEY_free};
};

class StartDesk {
  public:
    // Has the app in this process trust these keys.
    void Trust() const;

    // As an app expects it, but for the plain length, which may be said wrong.
    ByteBuffer Seal(std::span<const std::uint8_t> module, std::int32_t lengthOff = 0) const;

    // Of the answer from now on: members of its "app" section, and further members of the answer.
    void SetApp(std::string app, std::string further = "");
    // Game code that apps of that build are to run; gives its id.
    std::string Publish(std::span<const std::uint8_t> module, std::int32_t build);
    void Revoke(const std::string& id);

    struct Answer {
        ByteBuffer Body;
        std::string Headers;  // with their line ends
    };
    Answer Hello(const std::string& request);
    // None for a path that names no code it has.
    const ByteBuffer* Code(const std::string& path);

    const MakersKey Answers{"00000000000000a1"}, Spare{"00000000000000a2"}, Sealing{"00000000000000c0"};
    bool UsesSpare = false;

  private:
    std::string List(const std::string& platform) const;

    struct Code_ {
        ByteBuffer File;
        std::int32_t Build;
    };
    std::mutex _gate;
    std::string _app, _further;
    std::map<std::string, Code_> _codes;
    std::set<std::string> _revoked;
    std::string _current;
    // Phones refuse a list that is older than theirs, also from another process.
    void CountUp();
    std::int64_t _seq = 0;
};

}  // namespace Velmora::Demo
