/*
 * Derives RSA keys from short ids, signs answers with them, and keeps the published game code in
 * memory. PublishCode encrypts and signs a module, stores the file under an id cut from its hash
 * and makes it current. AnswerHello then names that file, adds the signed code list if the request
 * has a lower list number, and signs the whole text; FindCode hands out the file itself. One mutex
 * guards the code, the revocations, the list number and the answer members. CodeList and
 * IncreaseListNumber don't lock it, so their callers must hold it.
 */
#include "standins/servers/UpdateServer.h"

#include <fmt/chrono.h>
#include <fmt/format.h>
#include <openssl/bn.h>
#include <openssl/core_names.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <nlohmann/json.hpp>

#include "base/Crypto.h"
#include "base/Errors.h"

namespace Velmora::Demo {

using nlohmann::json;

namespace {

// OpenSSL reports success as 1 and failure as 0 or a negative number, so a mere test for non-zero
// would let some errors pass.
void Check(int result) {
    if (result != 1) throw InvalidOperationException("OpenSSL refuses");
}

// The span doesn't own the bytes, so the text has to outlive it.
std::span<const std::uint8_t> BytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// The key that encrypts game code.
constexpr std::array<std::uint8_t, 32> aesKey = {2, 3, 5, 7, 11, 13, 17, 19, 23};

using Number = std::unique_ptr<BIGNUM, decltype(&BN_free)>;
constexpr BN_ULONG exponent = 65537;

// Returns the first suitable prime after a 1024-bit number that is a hash of the seed.
Number Prime(const std::string& seed) {
    // Four hashes of 32 bytes make 128 bytes, or 1024 bits. The digit after the seed makes the
    // four differ.
    ByteBuffer bytes;
    for (const char* part : {"1", "2", "3", "4"}) {
        const Sha256Hash hash = Sha256(BytesOf(seed + part));
        bytes.insert(bytes.end(), hash.begin(), hash.end());
    }
    // With its two top bits set, each prime is at least 0.75 * 2^1024, so the product is at least
    // 0.5625 * 2^2048.
    bytes.front() |= 0xC0;  // so that the product of two primes has 2048 bits
    bytes.back() |= 1;
    Number prime(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr), BN_free);
    // A remainder of 1 means that the exponent divides p - 1. It would then have no inverse in
    // MakeKey, and there would be no private exponent. The start is odd, so steps of 2 skip the
    // even numbers.
    while (BN_check_prime(prime.get(), nullptr, nullptr) != 1 || BN_mod_word(prime.get(), exponent) == 1)
        Check(BN_add_word(prime.get(), 2));
    return prime;
}

// The caller owns the returned key. A change to the seeds or to the search in Prime gives other
// keys, and files that phones have kept would no longer match them.
EVP_PKEY* MakeKey(const std::string& id) {
    const std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> scratch(BN_CTX_new(), BN_CTX_free);
    // p and q are the primes, n is the modulus, e the public exponent and d the private one.
    const Number p = Prime(id + " p");
    const Number q = Prime(id + " q");
    const Number e(BN_new(), BN_free), n(BN_new(), BN_free), order(BN_new(), BN_free);
    Check(BN_set_word(e.get(), exponent));
    Check(BN_mul(n.get(), p.get(), q.get(), scratch.get()));
    // From here on p and q hold p - 1 and q - 1, so the modulus has to be computed before this.
    Check(BN_sub_word(p.get(), 1));
    Check(BN_sub_word(q.get(), 1));
    Check(BN_mul(order.get(), p.get(), q.get(), scratch.get()));
    const Number d(BN_mod_inverse(nullptr, e.get(), order.get(), scratch.get()), BN_free);

    const std::unique_ptr<OSSL_PARAM_BLD, decltype(&OSSL_PARAM_BLD_free)> builder(OSSL_PARAM_BLD_new(),
                                                                                  OSSL_PARAM_BLD_free);
    // The builder refers to these numbers without copying them, so they must live until
    // OSSL_PARAM_BLD_to_param has run.
    Check(OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_N, n.get()));
    Check(OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_E, e.get()));
    Check(OSSL_PARAM_BLD_push_BN(builder.get(), OSSL_PKEY_PARAM_RSA_D, d.get()));
    const std::unique_ptr<OSSL_PARAM, decltype(&OSSL_PARAM_free)> numbers(
        OSSL_PARAM_BLD_to_param(builder.get()), OSSL_PARAM_free);
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
        EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* key = nullptr;
    Check(EVP_PKEY_fromdata_init(context.get()));
    Check(EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_KEYPAIR, numbers.get()));
    return key;
}

}  // namespace

EVP_PKEY* SigningKeyPair::Key() const {
    // Threads that come during the computation wait for it. If MakeKey throws, the flag stays
    // unset and the next call tries again.
    std::call_once(_isComputed, [this] { _key.reset(MakeKey(_id)); });
    return _key.get();
}

SigningKey SigningKeyPair::Public() const {
    BIGNUM* modulus = nullptr;
    Check(EVP_PKEY_get_bn_param(Key(), OSSL_PKEY_PARAM_RSA_N, &modulus));
    ByteBuffer bytes(256);
    // Pads with zeros at the front, so the modulus has a fixed width of 256 bytes, the highest
    // byte first.
    BN_bn2binpad(modulus, bytes.data(), 256);
    BN_free(modulus);
    return {.Id = _id, .Modulus = ToBase64(bytes), .Note = "made up"};
}

ByteBuffer SigningKeyPair::Sign(std::span<const std::uint8_t> data) const {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    ByteBuffer signature(256);
    // Goes in as the room in the buffer and comes back as the length written, which is 256 for a
    // 2048-bit key.
    std::size_t size = signature.size();
    Check(EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, Key()));
    Check(EVP_DigestSign(context.get(), signature.data(), &size, data.data(), data.size()));
    return signature;
}

void UpdateServer::PutKeysIntoSettings() const {
    Settings::AnswerKeys = {AnswerKey.Public(), SpareAnswerKey.Public()};
    Settings::CodeSigningKey = CodeSigningKey.Public();
    // The app computes the same numbers from the seed, and combines them with the pieces to get the key.
    Settings::CodeKeySeed = 0x5EED;
    // Xorshift turns the seed into one mask for each 4 bytes of the key; the first round makes
    // 0x70629B63 of 0x5EED. XOR with the same mask gives the key bytes back. The seed must not be
    // 0, since all masks would then be 0 too.
    std::uint32_t x = Settings::CodeKeySeed;
    for (std::size_t j = 0; j < 8; ++j) {
        x ^= x << 13;
        x ^= x >> 17;
        x ^= x << 5;
        Settings::CodeKeyPieces[j] = LoadLittle<std::uint32_t>(&aesKey[4 * j]) ^ x;
    }
}

ByteBuffer UpdateServer::EncryptAndSign(std::span<const std::uint8_t> module,
                                        std::int32_t lengthError) const {
    constexpr std::array<std::uint8_t, 16> initializationVector = {3, 1, 4, 1, 5, 9, 2, 6};
    // The header has 4 bytes of mark, 16 of initialization vector and 4 of length. Padding adds 1
    // to 16 bytes: a module of 30 bytes becomes 32, one of 32 becomes 48. So 16 is the most that
    // is needed, and the rest is cut off below.
    ByteBuffer file(24 + module.size() + 16);  // header, encrypted module, and its padding
    std::ranges::copy(std::string_view("VMZ1"), file.begin());
    std::ranges::copy(initializationVector, file.begin() + 4);
    // A wrong length is signed like a right one, so the signature still matches and the length
    // itself has to be checked to notice it.
    StoreLittle(&file[20], static_cast<std::int32_t>(module.size()) + lengthError);

    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    int count = 0, last = 0;
    Check(EVP_EncryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, aesKey.data(),
                             initializationVector.data()));
    Check(
        EVP_EncryptUpdate(context.get(), &file[24], &count, module.data(), static_cast<int>(module.size())));
    Check(EVP_EncryptFinal_ex(context.get(), &file[24] + count, &last));
    file.resize(static_cast<std::size_t>(24 + count + last));
    // Covers the header and the encrypted module. It is appended afterwards, as the last 256
    // bytes.
    const ByteBuffer signature = CodeSigningKey.Sign(file);
    file.insert(file.end(), signature.begin(), signature.end());
    return file;
}

void UpdateServer::SetAppSection(std::string appMembers, std::string otherMembers) {
    std::scoped_lock lock(_mutex);
    _appMembers = std::move(appMembers);
    _otherMembers = std::move(otherMembers);
}

std::string UpdateServer::PublishCode(std::span<const std::uint8_t> module, std::int32_t build) {
    // Needs nothing that the mutex guards, so the slow first use of the key doesn't hold up other
    // calls.
    ByteBuffer file = EncryptAndSign(module);
    std::string id = ToHex(Sha256(file)).substr(0, 16);
    std::scoped_lock lock(_mutex);
    // The same module gives the same file and thus the same id, so publishing it again replaces
    // the entry, also its build number.
    _codes.insert_or_assign(id, PublishedCode{std::move(file), build});
    IncreaseListNumber();
    return _current = id;
}

// The id need not be published. The file stays in _codes, and FindCode still returns it.
void UpdateServer::RevokeCode(const std::string& id) {
    std::scoped_lock lock(_mutex);
    _revoked.insert(id);
    IncreaseListNumber();
}

void UpdateServer::IncreaseListNumber() {
    using namespace std::chrono;
    // Two changes in the same millisecond, or a clock that was set back, still give rising
    // numbers: after 1000 comes at least 1001.
    _listNumber = std::max<std::int64_t>(
        _listNumber + 1, duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

std::string UpdateServer::CodeList(const std::string& platform) const {
    json list = {{"v", 1}, {"platform", platform}, {"seq", _listNumber}, {"revoked", _revoked}};
    for (const auto& [id, code] : _codes)
        list["codes"][id] = {
            {"sha256", ToHex(Sha256(code.File))}, {"size", code.File.size()}, {"builds", {code.Build}}};
    return list.dump();
}

UpdateServer::Answer UpdateServer::AnswerHello(const std::string& request) {
    const json question = json::parse(request);
    std::scoped_lock lock(_mutex);
    const auto now = std::chrono::time_point_cast<std::chrono::seconds>(std::chrono::system_clock::now());
    // The fixed members are assigned after these, so they win over members of the same name. Empty
    // texts give empty objects.
    json answer = json::parse("{" + _otherMembers + "}");
    answer["app"] = json::parse("{" + _appMembers + "}");
    for (const char* echoed : {"n", "p", "b"}) answer[echoed] = question.at(echoed);
    answer["v"] = 1;
    answer["t"] = fmt::format("{:%Y-%m-%dT%H:%M:%S}Z", fmt::gmtime(now));
    answer["exp"] = fmt::format("{:%Y-%m-%dT%H:%M:%S}Z", fmt::gmtime(now + std::chrono::minutes(5)));
    if (!_current.empty()) {
        const ByteBuffer& file = _codes.at(_current).File;
        answer["code"] = {{"id", _current}, {"sha256", ToHex(Sha256(file))}, {"size", file.size()}};
    }
    // Before the first change the number is 0, so a request with 0 gets no list. The list travels
    // as Base64 text, which keeps the exact bytes that were signed.
    if (_listNumber > question.at("ix")) {
        const std::string list = CodeList(question.at("p"));
        answer["index"] = {{"seq", _listNumber},
                           {"json", ToBase64(BytesOf(list))},
                           {"sig", ToBase64(CodeSigningKey.Sign(BytesOf(list)))}};
    }
    // Written out once, because the signature has to cover the very bytes that are sent.
    const std::string text = answer.dump();
    const SigningKeyPair& key = UsesSpareKey ? SpareAnswerKey : AnswerKey;
    return {
        {text.begin(), text.end()},
        fmt::format("X-KQ-Key: {}\r\nx-kq-sig: {}\r\n", key.Public().Id, ToBase64(key.Sign(BytesOf(text))))};
}

const ByteBuffer* UpdateServer::FindCode(const std::string& path) {
    std::scoped_lock lock(_mutex);
    // Without a "=", rfind gives npos, and npos + 1 is 0, so the whole path is taken as the id.
    // Map entries don't move, so the pointer stays valid when other ids are added.
    const auto code = _codes.find(path.substr(path.rfind('=') + 1));
    return code == _codes.end() ? nullptr : &code->second.File;
}

}  // namespace Velmora::Demo
