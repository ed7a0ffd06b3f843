/*
 * Makes a throwaway RSA key and a certificate signed with it, both kept in memory. The constructor
 * fills in and signs the certificate; pem() then writes it out for a client to trust, and server()
 * puts it with its key into a TLS context.
 */
#include "tests/web_server/tls_identity.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

namespace zelk::test {

struct TlsIdentity::Pair {
    EVP_PKEY* key = EVP_RSA_gen(2048);
    X509* certificate = X509_new();
    ~Pair() {
        X509_free(certificate);
        EVP_PKEY_free(key);
    }
};

TlsIdentity::TlsIdentity(const std::vector<std::string>& hosts) : pair_(new Pair) {
    X509* certificate = pair_->certificate;
    // The field counts from zero, so 2 means version 3, the one that has extensions.
    X509_set_version(certificate, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
    // It is valid from a minute ago, which forgives a small difference between clocks, until an
    // hour from now.
    X509_gmtime_adj(X509_getm_notBefore(certificate), -60);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
    X509_set_pubkey(certificate, pair_->key);
    X509_NAME* name = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const uint8_t*>("test"), -1, -1, 0);
    X509_set_issuer_name(certificate, name);
    std::string list;
    // Hosts "a" and "b" become "DNS:a,DNS:b".
    for (const std::string& host : hosts) list += (list.empty() ? "DNS:" : ",DNS:") + host;
    X509_EXTENSION* names = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, list.c_str());
    X509_add_ext(certificate, names, -1);
    X509_EXTENSION_free(names);
    // Signing comes last, because the signature covers all the fields above.
    X509_sign(certificate, pair_->key, EVP_sha256());
}

TlsIdentity::~TlsIdentity() = default;

std::string TlsIdentity::pem() const {
    BIO* bio = BIO_new(BIO_s_mem());
    PEM_write_bio_X509(bio, pair_->certificate);
    char* text = nullptr;
    long size = BIO_get_mem_data(bio, &text);
    // The text belongs to the BIO, so it is copied before BIO_free.
    std::string out(text, static_cast<size_t>(size));
    BIO_free(bio);
    return out;
}

std::shared_ptr<ssl_ctx_st> TlsIdentity::server() const {
    std::shared_ptr<SSL_CTX> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_use_certificate(context.get(), pair_->certificate);
    SSL_CTX_use_PrivateKey(context.get(), pair_->key);
    return context;
}

}  // namespace zelk::test
