// A server with a self-signed certificate that answers one connection after the other by a script.
#pragma once

#include <openssl/pem.h>
#include <openssl/x509.h>

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <asio/read.hpp>
#include <asio/ssl.hpp>
#include <atomic>
#include <functional>
#include <string>
#include <thread>

#include "base/Bytes.h"

namespace Velmora {

class TlsServer {
  public:
    using Stream = asio::ssl::stream<asio::ip::tcp::socket>;

    // The script runs for each connection; what it throws ends that one.
    explicit TlsServer(std::function<void(Stream&)> script)
        : _tls(asio::ssl::context::tls_server), _acceptor(_context, {asio::ip::address_v4::loopback(), 0}) {
        MakeCertificate();
        _thread = std::thread([this, script = std::move(script)] { Serve(script); });
    }
    ~TlsServer() {
        _stopped = true;
        asio::error_code ignored;
        asio::ip::tcp::socket(_context).connect(_acceptor.local_endpoint(), ignored);  // wakes the thread
        _thread.join();
    }

    int Port() const { return _acceptor.local_endpoint().port(); }
    const ByteBuffer& Key() const { return _key; }                   // as its certificate holds it
    const std::string& Certificate() const { return _certificate; }  // PEM, made out to "data.example"

  private:
    void MakeCertificate() {
        const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_RSA_gen(2048), EVP_PKEY_free);
        const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
        X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
        X509_gmtime_adj(X509_getm_notAfter(certificate.get()), 3600);
        X509_set_pubkey(certificate.get(), key.get());
        X509_NAME* name = X509_get_subject_name(certificate.get());
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>("data.example"), -1, -1, 0);
        X509_set_issuer_name(certificate.get(), name);
        X509_sign(certificate.get(), key.get(), EVP_sha256());
        SSL_CTX_use_certificate(_tls.native_handle(), certificate.get());
        SSL_CTX_use_PrivateKey(_tls.native_handle(), key.get());
        const ASN1_BIT_STRING* bits = X509_get0_pubkey_bitstr(certificate.get());
        _key.assign(ASN1_STRING_get0_data(bits), ASN1_STRING_get0_data(bits) + ASN1_STRING_length(bits));
        const std::unique_ptr<BIO, decltype(&BIO_free)> text(BIO_new(BIO_s_mem()), BIO_free);
        PEM_write_bio_X509(text.get(), certificate.get());
        const char* start = nullptr;
        const long size = BIO_get_mem_data(text.get(), &start);
        _certificate.assign(start, static_cast<std::size_t>(size));
    }

    void Serve(const std::function<void(Stream&)>& script) {
        while (!_stopped) try {
                Stream stream(_acceptor.accept(), _tls);
                if (_stopped) return;
                stream.handshake(asio::ssl::stream_base::server);
                script(stream);
            } catch (const std::exception&) {
            }
    }

    asio::io_context _context;
    asio::ssl::context _tls;
    asio::ip::tcp::acceptor _acceptor;
    ByteBuffer _key;
    std::string _certificate;
    std::atomic<bool> _stopped = false;
    std::thread _thread;
};

}  // namespace Velmora
