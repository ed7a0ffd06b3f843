#pragma once
#include <atomic>
#include <functional>
#include <string>
#include <thread>

#include "base/net/http_server.h"
#include "tests/web_server/tls_identity.h"

namespace zelk::test {

// A server of the web on loopback: TLS, one request on each connection, and bytes of the test's choice for an
// answer, however wrong they are.
class WebServer {
public:
    using Answer = std::function<std::string(const std::string& request_head)>;

    WebServer(const TlsIdentity& identity, Answer answer);
    ~WebServer();
    uint16_t port() const { return listener_.port(); }
    int asked() const { return asked_; }

private:
    void serve(Connection& connection);

    http::Listener listener_;
    std::shared_ptr<ssl_ctx_st> context_;
    Answer answer_;
    Cancel stop_;
    std::atomic<int> asked_ = 0;
    std::jthread thread_;
};

}  // namespace zelk::test
