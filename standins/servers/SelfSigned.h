// A new key and a self-signed certificate for a stand-in server.
#pragma once

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <memory>
#include <string>

#include "base/Bytes.h"

namespace Velmora {

struct SelfSigned {
    ByteBuffer Key;           // the public key, in the form in which the certificate contains it
    std::string Certificate;  // in PEM form

    // Creates a key and a certificate, and makes the server use them. The certificate is for the server
    // called `name` and, if given, for this address, such as "IP:127.0.0.1".
    static SelfSigned For(SSL_CTX* server, const char* name, const char* address = nullptr) {
        const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_RSA_gen(2048), EVP_PKEY_free);
        const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
        X509_set_version(certificate.get(), 2);
        X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
        X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 86400);
        X509_set_pubkey(certificate.get(), key.get());
        const std::unique_ptr<X509_NAME, decltype(&X509_NAME_free)> subject(X509_NAME_new(), X509_NAME_free);
        X509_NAME_add_entry_by_txt(subject.get(), "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
        X509_set_subject_name(certificate.get(), subject.get());
        X509_set_issuer_name(certificate.get(), subject.get());
        if (address) {
            X509_EXTENSION* names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, address);
            X509_add_ext(certificate.get(), names, -1);
            X509_EXTENSION_free(names);
        }
        X509_sign(certificate.get(), key.get(), EVP_sha256());
        SSL_CTX_use_certificate(server, certificate.get());
        SSL_CTX_use_PrivateKey(server, key.get());

        SelfSigned made;
        const ASN1_BIT_STRING* bits = X509_get0_pubkey_bitstr(certificate.get());
        made.Key.assign(ASN1_STRING_get0_data(bits), ASN1_STRING_get0_data(bits) + ASN1_STRING_length(bits));
        const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new(BIO_s_mem()), BIO_free);
        PEM_write_bio_X509(text.get(), certificate.get());
        const char* start = nullptr;
        const long size = BIO_get_mem_data(text.get(), &start);
        made.Certificate.assign(start, static_cast<std::size_t>(size));
        return made;
    }
};

}  // namespace Velmora
