// Checks the signature of the data server's answer to the start check, and reads the answer.
#include <fmt/chrono.h>
#include <fmt/format.h>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "boot/update/MiniJson.h"
#include "boot/update/V2Core.h"

namespace Velmora::Boot::V2Core {

namespace {

// Reads the members of one object inside the answer. If the object is missing, all variables stay unchanged.
// If only a member is missing, a text stays unchanged and a number becomes 0.
class Section {
  public:
    // A member that is not an object counts as missing, so a "code" that is a text is treated like
    // no "code" at all.
    Section(const MiniJson::Value* root, std::string_view name) : _object(MiniJson::Get(root, name)) {
        if (_object && !_object->As<MiniJson::Object>()) _object = nullptr;
    }
    explicit operator bool() const { return _object != nullptr; }

    // Serves plain and optional strings alike. A member that is not a string is ignored.
    template <class T> void Read(std::string_view name, T& text) const {
        if (auto member = MiniJson::Str(_object, name)) text = std::move(*member);
    }
    // The constraint makes the compiler prefer this overload for integers. The test of _object
    // protects the defaults, since Integer would return 0 for a missing section too.
    template <std::integral T> void Read(std::string_view name, T& number) const {
        if (_object) number = static_cast<T>(MiniJson::Integer(_object, name));
    }
    // A missing member or one that is no boolean matches neither value, so Is(name, false) is not
    // the opposite of Is(name, true).
    bool Is(std::string_view name, bool value) const {
        const MiniJson::Value* member = MiniJson::Get(_object, name);
        const bool* flag = member ? member->As<bool>() : nullptr;
        return flag && *flag == value;
    }

  private:
    const MiniJson::Value* _object;
};

// Reads which game code should run. Returns false if the section exists but is invalid.
bool ReadCode(const Section& code, Answer& answer) {
    if (!code) return true;
    code.Read("id", answer.CodeId);
    code.Read("sha256", answer.CodeSha256);
    code.Read("group", answer.CodeGroup);
    code.Read("size", answer.CodeSize);
    // Missing texts are checked as empty ones, and a missing size has become 0, so it fails the
    // last condition. The group is not checked.
    return IsCodeId(answer.CodeId.value_or("")) && IsHex(answer.CodeSha256.value_or(""), 64, 64) &&
           answer.CodeSize >= 1;
}

// Reads the code list in the answer. Returns false if the section exists but is invalid.
bool ReadIndex(const Section& index, Answer& answer) {
    if (!index) return true;
    std::string json, sig;
    index.Read("seq", answer.IndexSeq);
    index.Read("json", json);
    index.Read("sig", sig);
    // Base64 carries the list's exact bytes, which its signature covers. They are only decoded
    // here; the list's own signature is left to ReadCodeList.
    answer.IndexJson = FromBase64(json);
    answer.IndexSig = FromBase64(sig);
    return answer.IndexJson && answer.IndexSig;
}

// Nothing in these sections can make the answer invalid: what is missing or of the wrong type
// falls back as described at Section.
void ReadRest(const MiniJson::Value* root, Answer& answer) {
    const Section app(root, "app");
    app.Read("state", answer.AppState);
    app.Read("channel", answer.Channel);
    app.Read("title", answer.Title);
    app.Read("text", answer.Text);
    app.Read("action", answer.Action);
    app.Read("store", answer.Store);
    app.Read("min", answer.Min);
    app.Read("rec", answer.Rec);
    app.Read("newBuild", answer.NewBuild);
    app.Read("url", answer.Url);
    app.Read("sha256", answer.Sha256);
    app.Read("size", answer.Size);

    const Section data(root, "data");
    data.Read("hash", answer.DataHash);
    data.Read("ver", answer.DataVer);

    const Section maintenance(root, "maint");
    answer.MaintOn = maintenance.Is("on", true);
    maintenance.Read("start", answer.MaintStart);
    maintenance.Read("end", answer.MaintEnd);
    maintenance.Read("text", answer.MaintText);

    const Section download(root, "dl");
    download.Read("askMobileDataMB", answer.AskMobileDataMB);
    // Only an explicit false switches the question off; a missing member or section leaves it on.
    answer.FirstTimeAlwaysAsk = !download.Is("firstTimeAlwaysAsk", false);

    if (const auto* list = MiniJson::Get(root, "sw"))
        if (const auto* switches = list->As<MiniJson::Array>())
            for (const MiniJson::Value& member : *switches)
                if (const auto* word = member.As<std::string>()) answer.Switches.push_back(*word);
    // A value outside the range is ignored, not moved to the nearest limit: 10 leaves the default
    // in place, and so does a missing member, which reads as 0.
    if (const std::int64_t seconds = MiniJson::Integer(root, "startTimeoutSeconds");
        seconds >= 15 && seconds <= 1800)
        answer.StartTimeoutSeconds = static_cast<std::int32_t>(seconds);
}

}  // namespace

// The order matters: the signature is checked over the raw bytes before any of them are parsed,
// then the answer is matched with the request and the time, and only then are its sections read.
// Any refusal returns nothing, even if part of the answer was already filled in.
std::optional<Answer> ReadVerifiedAnswer(std::span<const std::uint8_t> body,
                                         const std::optional<std::string>& keyId,
                                         const std::optional<ByteBuffer>& sig, const std::vector<Key>& keys,
                                         const ExpectedAnswer& expected, std::string& why) {
    // Returns nullopt so that each check can refuse in a single return statement.
    const auto refuse = [&why](std::string reason) {
        why = std::move(reason);
        return std::nullopt;
    };
    // A key is found only if keyId has a value, so *keyId may be used once this test is passed. If
    // two keys share an id, the last one counts.
    const Key* key = nullptr;
    for (const Key& candidate : keys)
        if (keyId && candidate.Id == *keyId) key = &candidate;
    if (!key) return refuse(fmt::format("no key {} in the app", keyId.value_or("-")));
    if (!sig || !VerifyRsa(body, *sig, key->Modulus, key->Exponent))
        return refuse(fmt::format("signature is not key {}'s", *keyId));

    MiniJson::Value json;
    try {
        json = MiniJson::Parse({reinterpret_cast<const char*>(body.data()), body.size()});
    } catch (const InvalidDataException& error) {
        return refuse(fmt::format("json: {}", error.what()));
    }
    if (MiniJson::Integer(&json, "v") != 1) return refuse("v");

    Answer answer;
    // The body, signature and key id are kept as received, which is what another check of the same
    // signature needs.
    answer.Body.assign(body.begin(), body.end());
    answer.Sig = *sig;
    answer.KeyId = *keyId;
    answer.N = MiniJson::Str(&json, "n");
    answer.P = MiniJson::Str(&json, "p");
    answer.B = static_cast<std::int32_t>(MiniJson::Integer(&json, "b"));
    // An empty expected nonce turns this comparison off; platform, build and expiry are still
    // checked. A missing "n" never equals a nonce that is not empty.
    if (!expected.Nonce.empty() && answer.N != expected.Nonce) return refuse("nonce is not this request's");
    if (answer.P != expected.Platform || answer.B != expected.Build)
        return refuse(fmt::format("answer for {} {}, not {} {}", answer.P.value_or(""), answer.B,
                                  expected.Platform, expected.Build));
    // A missing time is parsed as an empty text, so one test covers both missing and unreadable
    // times.
    const auto signedAt = ParseTime(MiniJson::Str(&json, "t").value_or(""));
    const auto expires = ParseTime(MiniJson::Str(&json, "exp").value_or(""));
    if (!signedAt || !expires) return refuse("t / exp");
    answer.T = *signedAt;
    answer.Exp = *expires;
    // The answer is no longer valid at the very moment of Exp, not just after it.
    if (expected.Now >= answer.Exp)
        return refuse(fmt::format("expired {:%Y-%m-%d %H:%M:%S}Z", fmt::gmtime(answer.Exp)));

    if (!ReadCode(Section(&json, "code"), answer)) return refuse("code");
    if (!ReadIndex(Section(&json, "index"), answer)) return refuse("index");
    ReadRest(&json, answer);
    // Removes a reason that an earlier call may have left in the caller's variable.
    why.clear();
    return answer;
}

// An RSA signature is as long as the modulus, so 256 bytes admit only 2048-bit keys.
bool VerifyRsa(std::span<const std::uint8_t> data, std::span<const std::uint8_t> sig,
               std::string_view modulus, std::string_view exponent) {
    if (sig.size() != 256) return false;
    auto modulusBytes = FromBase64(modulus);
    auto exponentBytes = FromBase64(exponent);
    // The && chain ensures that both texts were decoded before they are dereferenced. A key that
    // is not valid Base64 therefore gives false.
    return modulusBytes && exponentBytes &&
           VerifyRsaSha256({std::move(*modulusBytes), std::move(*exponentBytes)}, data, sig);
}

}  // namespace Velmora::Boot::V2Core
