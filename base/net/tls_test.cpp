/*
 * Runs the HTTP client against a local proxy that ends the TLS connection itself, to check
 * tunnelling, connection reuse, session resumption and trust. The main thread sends requests,
 * while the accept thread gives each connection a thread of its own that checks the CONNECT head,
 * then refuses or does the TLS handshake and answers. The two sides share the atomic counters and
 * the refusal text. A test must set SSL_CERT_FILE before its client first sends, and clients must
 * end before the world does.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <openssl/err.h>
#include <openssl/ssl.h>

#include <atomic>
#include <thread>
#include <vector>

#include "base/net/http_client.h"
#include "base/net/http_server.h"
#include "base/net/proxy.h"
#include "tests/temp_folder.h"
#include "tests/web_server/tls_identity.h"

namespace zelk::http {
namespace {

// A proxy in front of one TLS server, whatever host is asked for. It answers each request with "over TLS".
class TlsWorld {
public:
    // The thread starts in the body, when the members it uses are all built. Leaving the lambda
    // destroys `serving`, which joins the connection threads.
    explicit TlsWorld(const test::TlsIdentity& identity) : context_(identity.server()) {
        thread_ = std::jthread([this] {
            std::vector<std::jthread> serving;
            while (auto accepted = listener_.accept({}, stop_))
                serving.emplace_back(
                    [this, connection = std::move(*accepted)]() mutable { serve(connection); });
        });
    }
    // The stop must come before the join: it ends accept(), and the thread's loop with it.
    ~TlsWorld() {
        stop_.request();
        thread_.join();
    }

    ProxySettings proxies() const {
        return {.https = Proxy{"127.0.0.1", listener_.port(), "Basic dTpw"}, .no_proxy = ""};
    }
    std::atomic<int> tunnels = 0, resumed = 0;
    // Null lets the tunnel through; otherwise this text is the proxy's whole answer.
    std::atomic<const char*> refusal = nullptr;

private:
    void serve(Connection& connection) {
        std::string head;
        // One byte at a time, so that nothing behind the blank line is taken away from the TLS
        // handshake. A failed read counts as 0 and ends the loop too.
        for (char c; !head.ends_with("\r\n\r\n") && connection.read(&c, 1, {}, stop_).value_or(0);) head += c;
        if (head.empty()) return;
        EXPECT_EQ(head,
                  "CONNECT model.example:443 HTTP/1.1\r\nHost: model.example:443\r\n"
                  "Proxy-Authorization: Basic dTpw\r\n\r\n");
        // Counted before the answer goes out, so a client that has its response finds its tunnel
        // already counted.
        ++tunnels;
        if (refusal) return (void)connection.write(refusal.load(), {}, {}, {}, stop_);
        (void)connection.write("HTTP/1.0 200 Connection established\r\n\r\n", {}, {}, {}, stop_);

        ::fcntl(connection.fd(), F_SETFL, 0);  // the client closes its end in time: plain waits do here
        SSL* tls = SSL_new(context_.get());
        // The descriptor still belongs to `connection`: SSL_free() doesn't close it.
        SSL_set_fd(tls, connection.fd());
        if (SSL_accept(tls) == 1) {
            resumed += SSL_session_reused(tls);
            std::string request(4096, '\0');
            // Each successful read counts as one request. The answer's 46 bytes are 38 of head and
            // 8 of body.
            while (SSL_read(tls, request.data(), static_cast<int>(request.size())) > 0)
                SSL_write(tls, "HTTP/1.1 200 OK\r\nContent-Length: 8\r\n\r\nover TLS", 46);
        }
        SSL_free(tls);
        ERR_clear_error();
    }

    Listener listener_ = std::move(*Listener::open());
    std::shared_ptr<SSL_CTX> context_;
    Cancel stop_;
    // Declared last, so destroyed first: the thread uses the members above.
    std::jthread thread_;
};

Request request_to(const char* url) {
    Request request;
    request.url = *Url::parse(url);
    return request;
}

TEST(Tls, GoesThroughTheProxyToAProvenServer) {
    test::TlsIdentity identity({"model.example"});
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
            // The first request opens tunnel 1, the second stays in it, the third opens tunnel 2.
            EXPECT_EQ(world.tunnels, i == 2 ? 2 : 1);
        }
        EXPECT_EQ(world.resumed, 1);
    }
    // A 200 alone isn't enough: the status line must also be of a version the client takes from a
    // proxy.
    for (auto [answer, error] : {std::pair{"HTTP/1.1 407 Who are you\r\n\r\n", "ProxyAuthenticationRequired"},
                                 {"HTTP/1.1 302 Found\r\n\r\n", "ProxyConnectFailed"},
                                 {"HTTP/2 200\r\n\r\n", "ProxyConnectFailed"},
                                 {"", "ProxyConnectFailed"}}) {
        world.refusal = answer;
        // A new client each time has no kept connection that would spare it the CONNECT.
        auto refused = Client(world.proxies()).send(request_to("https://model.example/"), {});
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.error().error, error) << answer;
    }
}

TEST(Tls, TrustsNobodyUnproven) {
    test::TlsIdentity identity({"model.example"}), stranger({"model.example"});
    test::TempFolder folder;
    TlsWorld world(identity);
    std::string pem = identity.pem();
    struct Case {
        std::string file, error;
    };
    // The first file is sound but vouches for another identity of the same name, so the handshake
    // fails. The last holds the right certificate too, yet one broken block spoils the whole file.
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
    // Now only the system's certificates are left to vouch for the server.
    test::TempEnvironment none("SSL_CERT_FILE", nullptr);
    auto unknown = Client(world.proxies()).send(request_to("https://model.example/"), {});
    ASSERT_FALSE(unknown);
    EXPECT_EQ(unknown.error().error, "TlsInitializationFailed");
    EXPECT_NE(unknown.error().error.text, "");
}

}  // namespace
}  // namespace zelk::http
