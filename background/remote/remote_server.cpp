#include "background/remote/remote_server.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "background/remote/remote_settings.h"
#include "base/error_words.h"

namespace zelk::background {
namespace {

using std::chrono::seconds;

// The address at which others in this network find us: where a packet to the internet would leave. None is
// sent.
std::string own_address() {
    constexpr const char* kSomewhere = "1.1.1.1";
    const Fd socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(80);
    ::inet_pton(AF_INET, kSomewhere, &address.sin_addr);
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    char text[INET_ADDRSTRLEN] = "";
    if (!socket || ::connect(socket.get(), generic, size) != 0 ||
        ::getsockname(socket.get(), generic, &size) != 0 ||
        !::inet_ntop(AF_INET, &address.sin_addr, text, sizeof text) ||
        std::string_view(text).starts_with("127."))
        return "127.0.0.1";
    return text;
}

}  // namespace

Result<void> RemoteServer::start(uint16_t port, const std::string& host) {
    const std::lock_guard lock(mutex_);
    if (server_) return {};
    auto server = http::Server::start(
        [this](const http::ServerRequest& request, http::Responder& out) { routes_.answer(request, out); },
        port,
        {.limits = {.head_bytes = 16 << 10,
                    .body_bytes = 1 << 20,
                    .connections = kRemoteConnections,
                    .request = seconds(15),
                    .silence = seconds(10)},
         .host = host,
         .keep_alive = false,
         .gate = [this](const http::ServerRequest& head,
                        http::Responder& out) { return routes_.admits(head, out); },
         .refuse = RemoteRoutes::refuse});
    if (!server)
        return fail(server.error().name,
                    fmt::format("Failed to bind {}:{}: {}", host, port, error_notice(server.error().name)));
    server_ = std::move(*server);
    std::erase_if(ending_, [](const auto& old) { return old->idle(); });
    return {};
}

bool RemoteServer::stop() {
    const std::lock_guard lock(mutex_);
    if (!server_) return false;
    server_->close();
    ending_.push_back(std::move(server_));
    return true;
}

bool RemoteServer::is_running() const {
    const std::lock_guard lock(mutex_);
    return server_ != nullptr;
}

uint16_t RemoteServer::port() const {
    const std::lock_guard lock(mutex_);
    return server_ ? server_->port() : uint16_t{};
}

uint16_t remote_port(const AppStore& store) {
    constexpr uint16_t kUsual = 7331;
    const uint64_t port = store.number("remote_server_port");
    return port >= 1 && port <= UINT16_MAX ? static_cast<uint16_t>(port) : kUsual;
}

Result<std::string> make_pair_link(const RemoteServer& server, uint16_t port) {
    const std::string passkey = TRY(create_passkey());
    std::string address = server.tunnel.url();
    if (address.empty()) address = fmt::format("http://{}:{}", own_address(), port);
    return fmt::format("zelk://pair?url={}&token={}", address, passkey);
}

}  // namespace zelk::background
