// Stands in for the update server: answers the start check of the app with a signed answer, and publishes
// game code, encrypted and signed. DataServer passes the requests on.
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

// An RSA key pair that is computed from its id, so that every process has the same one: phones keep signed
// files and check them again at the next start. The key is computed at its first use, which takes a while.
class SigningKeyPair {
  public:
    explicit SigningKeyPair(std::string id) : _id(std::move(id)) {}
    ByteBuffer Sign(std::span<const std::uint8_t> data) const;
    SigningKey Public() const;

  private:
    EVP_PKEY* Key() const;

    const std::string _id;
    mutable std::once_flag _isComputed;
    mutable std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> _key{nullptr, EVP_PKEY_free};
};

class UpdateServer {
  public:
    // Makes the app in this process trust this server: writes the public keys, and the key that decrypts game
    // code, into Settings.
    void PutKeysIntoSettings() const;

    // Returns the module as a file that the app accepts as game code. A lengthError other than 0 is added to
    // the length in the file's header, which makes the file invalid.
    ByteBuffer EncryptAndSign(std::span<const std::uint8_t> module, std::int32_t lengthError = 0) const;

    // Sets what all later answers contain: the members of the JSON object "app", and other members of the
    // answer itself. Both are JSON members without the braces around them.
    void SetAppSection(std::string appMembers, std::string otherMembers = "");
    // Publishes game code for apps with this build number. All later answers tell them to run it. Returns its
    // id.
    std::string PublishCode(std::span<const std::uint8_t> module, std::int32_t build);
    // Marks the code in the code list as revoked, so that no app runs it any more.
    void RevokeCode(const std::string& id);

    struct Answer {
        ByteBuffer Body;
        std::string Headers;  // HTTP header lines, each with its line end
    };
    // Answers the start check's request, a JSON text.
    Answer AnswerHello(const std::string& request);
    // Returns the file of the game code whose id follows the last "=" in the path, or nullptr.
    const ByteBuffer* FindCode(const std::string& path);

    const SigningKeyPair AnswerKey{"00000000000000a1"}, SpareAnswerKey{"00000000000000a2"};
    const SigningKeyPair CodeSigningKey{"00000000000000c0"};
    bool UsesSpareKey = false;  // whether answers are signed with SpareAnswerKey

  private:
    // The list of all published game code, as a JSON text for apps on this platform.
    std::string CodeList(const std::string& platform) const;
    // Phones refuse a code list with a lower number than the one they have, even if another process of this
    // stand-in made that one. So the number is at least the current time in milliseconds.
    void IncreaseListNumber();

    struct PublishedCode {
        ByteBuffer File;  // encrypted and signed
        std::int32_t Build;
    };
    std::mutex _mutex;
    std::string _appMembers, _otherMembers;
    std::map<std::string, PublishedCode> _codes;  // by id
    std::set<std::string> _revoked;
    std::string _current;  // id of the code that apps are told to run; empty before PublishCode
    std::int64_t _listNumber = 0;
};

}  // namespace Velmora::Demo
