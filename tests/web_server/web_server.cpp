/*
 * Accepts connections on one thread and serves each on a thread of its own: TLS handshake, request
 * head, the test's answer, close. The answer function can therefore run on several threads at
 * once.
 */
#include "tests/web_server/web_server.h"

#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <algorithm>
#include <vector>

namespace zelk::test {

WebServer::WebServer(const TlsIdentity& identity, Answer answer)
    : listener_(std::move(*http::Listener::open())), context_(identity.server()), answer_(std::move(answer)) {
    thread_ = std::jthread([this] {
        std::vector<std::jthread> serving;
        while (auto accepted = listener_.accept({}, stop_))
            serving.emplace_back([this, connection = std::move(*accepted)]() mutable { serve(connection); });
    });
}

WebServer::~WebServer() {
    // The request ends the accept loop; leaving it joins the serving threads, so join() returns
    // after the last of them and the members are still alive until then.
    stop_.request();
    thread_.join();
}

void WebServer::serve(Connection& connection) {
    ::fcntl(connection.fd(), F_SETFL, 0);  // the client closes its end in time: plain waits do here
    const timeval patience{.tv_sec = 10, .tv_usec = 0};
    ::setsockopt(connection.fd(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    ::setsockopt(connection.fd(), SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    SSL* tls = SSL_new(context_.get());
    SSL_set_fd(tls, connection.fd());
    if (SSL_accept(tls) == 1) {
        std::string head;
        // Reading stops at the blank line. If the client leaves early, the unfinished head is
        // still counted and answered.
        for (char c; !head.ends_with("\r\n\r\n") && SSL_read(tls, &c, 1) == 1;) head += c;
        ++asked_;
        const std::string bytes = answer_(head);
        size_t sent = 0;
        for (size_t part; sent < bytes.size(); sent += part) {
            part = std::min<size_t>(bytes.size() - sent, 16 << 10);
            if (SSL_write(tls, bytes.data() + sent, static_cast<int>(part)) <= 0) break;
        }
        SSL_shutdown(tls);
    }
    SSL_free(tls);
    // OpenSSL keeps its errors per thread, so they are cleared where they arose.
    ERR_clear_error();
}

}  // namespace zelk::test
