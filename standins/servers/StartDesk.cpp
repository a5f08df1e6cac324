#include "standins/servers/StartDesk.h"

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

void Check(int result) {
    if (result != 1) throw InvalidOperationException("OpenSSL refuses");
}

std::span<const std::uint8_t> BytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

constexpr std::array<std::uint8_t, 32> codeKey = {2, 3, 5, 7, 11, 13, 17, 19, 23};

}  // namespace

namespace {

using Number = std::unique_ptr<BIGNUM, decltype(&BN_free)>;
constexpr BN_ULONG exponent = 65537;

// The first one after a number that depends on the seed alone.
Number Prime(const std::string& seed) {
    ByteBuffer bytes;
    for (const char* part : {"1", "2", "3", "4"}) {
        const Sha256Hash hash = Sha256(BytesOf(seed + part));
        bytes.insert(bytes.end(), hash.begin(), hash.end());
    }
    bytes.front() |= 0xC0;  // so that the product of two has 2048 bits
    bytes.back() |= 1;
    Number prime(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr), BN_free);
    while (BN_check_prime(prime.get(), nullptr, nullptr) != 1 || BN_mod_word(prime.get(), exponent) == 1)
        Check(BN_add_word(prime.get(), 2));
    return prime;
}

EVP_PKEY* MakeKey(const std::string& id) {
    const std::unique_ptr<BN_CTX, decltype(&BN_CTX_free)> room(BN_CTX_new(), BN_CTX_free);
    const Number p = Prime(id + " p"), q = Prime(id + " q"), e(BN_new(), BN_free), n(BN_new(), BN_free),
                 order(BN_new(), BN_free);
    Check(BN_set_word(e.get(), exponent));
    Check(BN_mul(n.get(), p.get(), q.get(), room.get()));
    Check(BN_sub_word(p.get(), 1));
    Check(BN_sub_word(q.get(), 1));
    Check(BN_mul(order.get(), p.get(), q.get(), room.get()));
    const Number d(BN_mod_inverse(nullptr, e.get(), order.get(), room.get()), BN_free);

    const std::unique_ptr<OSSL_PARAM_BLD, decltype(&OSSL_PARAM_BLD_free)> builder(OSSL_PARAM_BLD_new(),
                                                                                  OSSL_PARAM_BLD_free);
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

EVP_PKEY* MakersKey::Key() const {
    std::call_once(_isMade, [this] { _key.reset(MakeKey(_id)); });
    return _key.get();
}

SigningKey MakersKey::Public() const {
    BIGNUM* modulus = nullptr;
    Check(EVP_PKEY_get_bn_param(Key(), OSSL_PKEY_PARAM_RSA_N, &modulus));
    ByteBuffer bytes(256);
    BN_bn2binpad(modulus, bytes.data(), 256);
    BN_free(modulus);
    return {.Id = _id, .Modulus = ToBase64(bytes), .Note = "made up"};
}

ByteBuffer MakersKey::Sign(std::span<const std::uint8_t> data) const {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    ByteBuffer signature(256);
    std::size_t size = signature.size();
    Check(EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, Key()));
    Check(EVP_DigestSign(context.get(), signature.data(), &size, data.data(), data.size()));
    return signature;
}

void StartDesk::Trust() const {
    Settings::AnswerKeys = {Answers.Public(), Spare.Public()};
    Settings::CodeSealingKey = Sealing.Public();
    std::uint32_t x = Settings::CodeKeySeed = 0x5EED;
    for (std::size_t j = 0; j < 8; ++j) {
        x ^= x << 13;
        x ^= x >> 17;
        x ^= x << 5;
        Settings::CodeKeyPieces[j] = LoadLittle<std::uint32_t>(&codeKey[4 * j]) ^ x;
    }
}

ByteBuffer StartDesk::Seal(std::span<const std::uint8_t> module, std::int32_t lengthOff) const {
    constexpr std::array<std::uint8_t, 16> start = {3, 1, 4, 1, 5, 9, 2, 6};
    ByteBuffer file(24 + module.size() + 16);
    std::ranges::copy(std::string_view("VMZ1"), file.begin());
    std::ranges::copy(start, file.begin() + 4);
    StoreLittle(&file[20], static_cast<std::int32_t>(module.size()) + lengthOff);

    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    int count = 0, last = 0;
    Check(EVP_EncryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, codeKey.data(), start.data()));
    Check(
        EVP_EncryptUpdate(context.get(), &file[24], &count, module.data(), static_cast<int>(module.size())));
    Check(EVP_EncryptFinal_ex(context.get(), &file[24] + count, &last));
    file.resize(static_cast<std::size_t>(24 + count + last));
    const ByteBuffer signature = Sealing.Sign(file);
    file.insert(file.end(), signature.begin(), signature.end());
    return file;
}

void StartDesk::SetApp(std::string app, std::string further) {
    std::scoped_lock lock(_gate);
    _app = std::move(app);
    _further = std::move(further);
}

std::string StartDesk::Publish(std::span<const std::uint8_t> module, std::int32_t build) {
    ByteBuffer file = Seal(module);
    std::string id = ToHex(Sha256(file)).substr(0, 16);
    std::scoped_lock lock(_gate);
    _codes.insert_or_assign(id, Code_{std::move(file), build});
    CountUp();
    return _current = id;
}

void StartDesk::Revoke(const std::string& id) {
    std::scoped_lock lock(_gate);
    _revoked.insert(id);
    CountUp();
}

void StartDesk::CountUp() {
    using namespace std::chrono;
    _seq = std::max<std::int64_t>(
        _seq + 1, duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

std::string StartDesk::List(const std::string& platform) const {
    json list = {{"v", 1}, {"platform", platform}, {"seq", _seq}, {"revoked", _revoked}};
    for (const auto& [id, code] : _codes)
        list["codes"][id] = {
            {"sha256", ToHex(Sha256(code.File))}, {"size", code.File.size()}, {"builds", {code.Build}}};
    return list.dump();
}

StartDesk::Answer StartDesk::Hello(const std::string& request) {
    const json asked = json::parse(request);
    std::scoped_lock lock(_gate);
    const auto now = std::chrono::time_point_cast<std::chrono::seconds>(std::chrono::system_clock::now());
    json answer = json::parse("{" + _further + "}");
    answer["app"] = json::parse("{" + _app + "}");
    for (const char* same : {"n", "p", "b"}) answer[same] = asked.at(same);
    answer["v"] = 1;
    answer["t"] = fmt::format("{:%Y-%m-%dT%H:%M:%S}Z", now);
    answer["exp"] = fmt::format("{:%Y-%m-%dT%H:%M:%S}Z", now + std::chrono::minutes(5));
    if (!_current.empty()) {
        const ByteBuffer& file = _codes.at(_current).File;
        answer["code"] = {{"id", _current}, {"sha256", ToHex(Sha256(file))}, {"size", file.size()}};
    }
    if (_seq > asked.at("ix")) {
        const std::string list = List(asked.at("p"));
        answer["index"] = {
            {"seq", _seq}, {"json", ToBase64(BytesOf(list))}, {"sig", ToBase64(Sealing.Sign(BytesOf(list)))}};
    }
    const std::string text = answer.dump();
    const MakersKey& key = UsesSpare ? Spare : Answers;
    return {
        {text.begin(), text.end()},
        fmt::format("X-KQ-Key: {}\r\nx-kq-sig: {}\r\n", key.Public().Id, ToBase64(key.Sign(BytesOf(text))))};
}

const ByteBuffer* StartDesk::Code(const std::string& path) {
    std::scoped_lock lock(_gate);
    const auto code = _codes.find(path.substr(path.rfind('=') + 1));
    return code == _codes.end() ? nullptr : &code->second.File;
}

}  // namespace Velmora::Demo
