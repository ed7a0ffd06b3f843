#include <fcntl.h>
#include <gtest/gtest.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <atomic>
#include <thread>
#include <vector>

#include "base/net/http_client.h"
#include "base/net/http_server.h"
#include "base/net/proxy.h"
#include "tests/temp_folder.h"

namespace zelk::http {
namespace {

// A certificate for model.example that vouches for itself.
struct Identity {
    EVP_PKEY* key = EVP_RSA_gen(2048);
    X509* certificate = X509_new();

    Identity() {
        X509_set_version(certificate, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
        X509_gmtime_adj(X509_getm_notBefore(certificate), -60);
        X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
        X509_set_pubkey(certificate, key);
        X509_NAME* name = X509_get_subject_name(certificate);
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const uint8_t*>("test"), -1, -1,
                                   0);
        X509_set_issuer_name(certificate, name);
        X509_EXTENSION* names =
            X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:model.example");
        X509_add_ext(certificate, names, -1);
        X509_EXTENSION_free(names);
        X509_sign(certificate, key, EVP_sha256());
    }
    ~Identity() {
        X509_free(certificate);
        EVP_PKEY_free(key);
    }
    std::string pem() const {
        BIO* bio = BIO_new(BIO_s_mem());
        PEM_write_bio_X509(bio, certificate);
        char* text = nullptr;
        long size = BIO_get_mem_data(bio, &text);
        std::string out(text, static_cast<size_t>(size));
        BIO_free(bio);
        return out;
    }
};

// A proxy in front of one TLS server, whatever host is asked for. It answers each request with "over TLS".
class TlsWorld {
public:
    explicit TlsWorld(const Identity& identity) : context_(SSL_CTX_new(TLS_server_method())) {
        SSL_CTX_use_certificate(context_, identity.certificate);
        SSL_CTX_use_PrivateKey(context_, identity.key);
        thread_ = std::jthread([this] {
            std::vector<std::jthread> serving;
            while (auto accepted = listener_.accept({}, stop_))
                serving.emplace_back(
                    [this, connection = std::move(*accepted)]() mutable { serve(connection); });
        });
    }
    ~TlsWorld() {
        stop_.request();
        thread_.join();
        SSL_CTX_free(context_);
    }

    ProxySettings proxies() const {
        return {.https = Proxy{"127.0.0.1", listener_.port(), "Basic dTpw"}, .no_proxy = ""};
    }
    std::atomic<int> tunnels = 0, resumed = 0;
    std::atomic<const char*> refusal = nullptr;

private:
    void serve(Connection& connection) {
        std::string head;
        for (char c; !head.ends_with("\r\n\r\n") && connection.read(&c, 1, {}, stop_).value_or(0);) head += c;
        if (head.empty()) return;
        EXPECT_EQ(head,
                  "CONNECT model.example:443 HTTP/1.1\r\nHost: model.example:443\r\n"
                  "Proxy-Authorization: Basic dTpw\r\n\r\n");
        ++tunnels;
        if (refusal) return (void)connection.write(refusal.load(), {}, {}, {}, stop_);
        (void)connection.write("HTTP/1.0 200 Connection established\r\n\r\n", {}, {}, {}, stop_);

        ::fcntl(connection.fd(), F_SETFL, 0);  // the client closes its end in time: plain waits do here
        SSL* tls = SSL_new(context_);
        SSL_set_fd(tls, connection.fd());
        if (SSL_accept(tls) == 1) {
            resumed += SSL_session_reused(tls);
            std::string request(4096, '\0');
            while (SSL_read(tls, request.data(), static_cast<int>(request.size())) > 0)
                SSL_write(tls, "HTTP/1.1 200 OK\r\nContent-Length: 8\r\n\r\nover TLS", 46);
        }
        SSL_free(tls);
        ERR_clear_error();
    }

    Listener listener_ = std::move(*Listener::open());
    SSL_CTX* context_;
    Cancel stop_;
    std::jthread thread_;
};

Request request_to(const char* url) {
    Request request;
    request.url = *Url::parse(url);
    return request;
}

TEST(Tls, GoesThroughTheProxyToAProvenServer) {
    Identity identity;
    test::TempFolder folder;
    std::string pem = identity.pem();
    test::TempEnvironment file("SSL_CERT_FILE", folder.write("ca.pem", "for tests\n" + pem).c_str());
    TlsWorld world(identity);
    {
        Client client(world.proxies());
        for (int i = 0; i < 3; ++i) {
            Request request = request_to("https://model.example/x");
            request.reuse = i != 2;  // the second takes the kept connection, the third resumes its session
            auto response = client.send(request, {});
            ASSERT_TRUE(response) << response.error().error.name << response.error().error.text;
            EXPECT_EQ(response->body, "over TLS");
            EXPECT_EQ(world.tunnels, i == 2 ? 2 : 1);
        }
        EXPECT_EQ(world.resumed, 1);
    }
    for (auto [answer, error] : {std::pair{"HTTP/1.1 407 Who are you\r\n\r\n", "ProxyAuthenticationRequired"},
                                 {"HTTP/1.1 302 Found\r\n\r\n", "ProxyConnectFailed"},
                                 {"HTTP/2 200\r\n\r\n", "ProxyConnectFailed"},
                                 {"", "ProxyConnectFailed"}}) {
        world.refusal = answer;
        auto refused = Client(world.proxies()).send(request_to("https://model.example/"), {});
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.error().error, error) << answer;
    }
}

TEST(Tls, TrustsNobodyUnproven) {
    Identity identity, stranger;
    test::TempFolder folder;
    TlsWorld world(identity);
    std::string pem = identity.pem();
    struct Case {
        std::string file, error;
    };
    for (const Case& c :
         {Case{stranger.pem(), "TlsInitializationFailed"},
          {"no certificate\n", "SslCertFileUnusable"},
          {pem.substr(0, pem.size() / 2), "SslCertFileUnusable"},
          {pem + "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n", "SslCertFileUnusable"}}) {
        test::TempEnvironment file("SSL_CERT_FILE", folder.write("ca.pem", c.file).c_str());
        auto response = Client(world.proxies()).send(request_to("https://model.example/"), {});
        ASSERT_FALSE(response);
        EXPECT_EQ(response.error().error, c.error) << c.file.substr(0, 20);
        EXPECT_EQ(response.error().phase, Failure::Phase::connect);
    }
    test::TempEnvironment none("SSL_CERT_FILE", nullptr);
    auto unknown = Client(world.proxies()).send(request_to("https://model.example/"), {});
    ASSERT_FALSE(unknown);
    EXPECT_EQ(unknown.error().error, "TlsInitializationFailed");
    EXPECT_NE(unknown.error().error.text, "");
}

}  // namespace
}  // namespace zelk::http
