#include "base/Authorities.h"

#include <openssl/crypto.h>

#include <cstdlib>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Once.h"
#include "base/Settings.h"

namespace Velmora {

// Prevents OpenSSL from freeing its data when the program ends, because other threads may still have
// connections. The first use of OpenSSL decides this, so the function runs before the constructors of all
// static objects.
[[gnu::constructor(101)]] static void DisableOpenSslCleanup() {
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
}

// Returns the content of a file, or of all files in a folder. Empty if there is neither.
static std::string ReadCertificates(const std::string& path) {
    std::string all;
    for (const std::string& name : Files::FilesBelow(path))
        all += Files::ReadText(Files::Join(path, name)) + '\n';
    return all.empty() && Files::Size(path) >= 0 ? Files::ReadText(path) : all;
}

static std::string ReadAuthorities() {
    if (!Settings::Authorities.empty()) return Settings::Authorities;
    const char* chosenFile = std::getenv("SSL_CERT_FILE");
    bool hasFailed = false;
    for (const std::string path : {chosenFile ? chosenFile : "", "/etc/ssl/certs/ca-certificates.crt",
                                   "/etc/pki/tls/certs/ca-bundle.crt", "/apex/com.android.conscrypt/cacerts",
                                   "/system/etc/security/cacerts"}) {
        if (path.empty()) continue;  // would mean the current folder
        try {
            if (std::string certificates = ReadCertificates(path); !certificates.empty()) return certificates;
        } catch (const IoException& error) {
            Log::Warning(error.what());
            hasFailed = true;
        }
    }
    if (hasFailed) throw IoException("the list of certificate authorities cannot be read");
    Log::Warning("this device has no list of certificate authorities: no server will be trusted by one");
    return "";
}

const std::string& TrustedAuthorities() {
    static auto& authorities = Forever<Once<std::string>>();
    return authorities.Get(ReadAuthorities);
}

}  // namespace Velmora
