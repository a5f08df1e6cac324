#include "base/Authorities.h"

#include <openssl/crypto.h>

#include <cstdlib>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Settings.h"

namespace Velmora {

// Otherwise OpenSSL cleans up when the program ends, under the hands of whoever still has a connection.
// Before all static objects, since the first use of OpenSSL decides.
[[gnu::constructor(101)]] static void KeepOpenSsl() { OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); }

// A file, or all files of a folder; empty where there is none.
static std::string ReadCertificates(const std::string& path) try {
    if (Files::Exists(path)) return Files::ReadText(path);
    std::string all;
    for (const std::string& name : Files::FilesIn(path))
        all += Files::ReadText(Files::Join(path, name)) + '\n';
    return all;
} catch (const IoException& error) {
    Log::Warning(error.what());
    return "";
}

const std::string& TrustedAuthorities() {
    static const std::string& authorities = Forever<std::string>([] {
        if (!Settings::Authorities.empty()) return Settings::Authorities;
        const char* chosen = std::getenv("SSL_CERT_FILE");
        for (const std::string path :
             {chosen ? chosen : "", "/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt",
              "/apex/com.android.conscrypt/cacerts", "/system/etc/security/cacerts"}) {
            if (path.empty()) continue;  // would list the current folder
            if (std::string found = ReadCertificates(path); !found.empty()) return found;
        }
        Log::Warning("this device has no list of certificate authorities: no server will be trusted by one");
        return std::string();
    }());
    return authorities;
}

}  // namespace Velmora
