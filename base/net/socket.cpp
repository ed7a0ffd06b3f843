#include "base/net/socket.h"

#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>

#include "base/files/file.h"
#include "base/net/socket_errors.h"
#include "base/net/url.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

constexpr int64_t kNextAddressMs = 250;

SocketAddress address_of(const sockaddr* from, socklen_t size) {
    SocketAddress address;
    std::memcpy(&address.storage, from, size);
    address.size = size;
    return address;
}

Result<std::vector<SocketAddress>> look_up(const std::string& host, uint16_t port, int flags) {
    addrinfo hints{};
    hints.ai_family = AF_UNSPEC;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = flags | AI_NUMERICSERV;
    addrinfo* list = nullptr;
    int code = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &list);
    if (code == EAI_MEMORY) return fail("OutOfMemory");
    if (code && !(flags & AI_NUMERICHOST)) note_lookup_error(code);
    if (code == EAI_AGAIN || code == EAI_FAIL || code == EAI_SYSTEM)
        return fail("NameServerFailure", gai_strerror(code));
    if (code) return fail("UnknownHostName", "No host is known by the name " + host + ".");
    std::vector<SocketAddress> found;
    for (const addrinfo* one = list; one; one = one->ai_next)
        found.push_back(address_of(one->ai_addr, one->ai_addrlen));
    freeaddrinfo(list);
    return found;
}

// Keeps quiet connections known to the routers between, and finds out within a minute that a peer is gone.
void watch_peer(int socket) {
    struct Option {
        int level, name, value;
    };
    for (const Option& option : {Option{IPPROTO_TCP, TCP_NODELAY, 1},
                                 {SOL_SOCKET, SO_KEEPALIVE, 1},
                                 {IPPROTO_TCP, TCP_KEEPIDLE, 15},
                                 {IPPROTO_TCP, TCP_KEEPINTVL, 5},
                                 {IPPROTO_TCP, TCP_KEEPCNT, 6},
                                 {IPPROTO_TCP, TCP_USER_TIMEOUT, 45'000}})
        if (setsockopt(socket, option.level, option.name, &option.value, sizeof option.value) < 0) {
            trace("http", "socket option {} can't be set: errno {}", option.name, errno);
            return;
        }
}

}  // namespace

Result<std::vector<SocketAddress>> resolve_host(const std::string& host, uint16_t port, Deadline deadline,
                                                const Cancel& cancel) {
    if (auto numeric = look_up(host, port, AI_NUMERICHOST)) return numeric;
    if (is_loopback_host(host)) {
        auto addresses = TRY(look_up("127.0.0.1", port, AI_NUMERICHOST));
        auto newer = TRY(look_up("::1", port, AI_NUMERICHOST));
        addresses.insert(addresses.end(), newer.begin(), newer.end());
        return addresses;
    }

    struct Lookup {
        std::mutex mutex;
        std::condition_variable changed;
        std::optional<Result<std::vector<SocketAddress>>> result;
    };
    auto lookup = std::make_shared<Lookup>();
    auto thread = TRY(Thread::start("zelk-resolve", [lookup, host, port] {
        auto result = look_up(host, port, AI_ADDRCONFIG);
        std::lock_guard lock(lookup->mutex);
        lookup->result = std::move(result);
        lookup->changed.notify_all();
    }));
    thread.detach();
    std::unique_lock lock(lookup->mutex);
    TRY(wait_until(lock, lookup->changed, deadline, cancel, [&] { return lookup->result.has_value(); }));
    return std::move(*lookup->result);
}

Result<Fd> connect_tcp(const std::string& host, uint16_t port, const AddressFilter& filter, Deadline deadline,
                       const Cancel& cancel) {
    auto addresses = TRY(resolve_host(host, port, deadline, cancel));
    if (filter)
        std::erase_if(addresses, [&](const SocketAddress& address) { return !filter(address.get()); });
    if (addresses.empty()) return fail("AddressRefused", "The address of " + host + " is not allowed here.");
    return connect_tcp(addresses, deadline, cancel);
}

Result<Fd> connect_tcp(const std::vector<SocketAddress>& addresses, Deadline deadline, const Cancel& cancel) {
    std::vector<Fd> trying;
    std::optional<Error> first_error;
    auto failed = [&](int code) {
        note_socket_error(SocketError::Call::connect, code);
        if (!first_error) first_error = error_from_errno(code);
    };
    size_t next = 0;
    Deadline next_start;
    for (;;) {
        if (next < addresses.size() && (trying.empty() || next_start.passed())) {
            const SocketAddress& address = addresses[next++];
            next_start = next < addresses.size() ? Deadline::in_ms(kNextAddressMs) : Deadline();
            Fd socket(::socket(address.storage.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
            if (!socket) {
                failed(errno);
                continue;
            }
            watch_peer(socket.get());
            if (::connect(socket.get(), &address.get(), address.size) == 0) return socket;
            if (errno == EINPROGRESS || errno == EINTR) {
                trying.push_back(std::move(socket));
            } else {
                failed(errno);
            }
            continue;
        }
        if (trying.empty()) return std::unexpected(*first_error);

        std::vector<pollfd> waits;
        for (const Fd& socket : trying) waits.push_back({socket.get(), POLLOUT, 0});
        waits.push_back({cancel.fd(), POLLIN, 0});
        int ready = ::poll(waits.data(), waits.size(), deadline.or_earlier(next_start).poll_ms());
        if (ready < 0 && errno != EINTR) return fail_errno(errno);
        if (cancel.requested()) return fail("Cancelled");
        if (ready <= 0) {
            if (deadline.passed()) return fail("Timeout");
            continue;
        }
        for (size_t i = trying.size(); i-- > 0;) {
            if (!waits[i].revents) continue;
            int code = 0;
            socklen_t size = sizeof code;
            getsockopt(trying[i].get(), SOL_SOCKET, SO_ERROR, &code, &size);
            if (code == 0) return std::move(trying[i]);
            failed(code);
            trying.erase(trying.begin() + static_cast<ptrdiff_t>(i));
        }
    }
}

SocketAddress peer_address(int socket) {
    SocketAddress peer;
    peer.size = sizeof peer.storage;
    ::getpeername(socket, reinterpret_cast<sockaddr*>(&peer.storage), &peer.size);
    return peer;
}

bool listens_there(uid_t user, const sockaddr& address) {
    constexpr size_t kMostBytes = 64 << 20, kState = 3, kUser = 7;
    constexpr std::string_view kListens = "0A";
    const auto sockets = read_file("/proc/net/tcp", kMostBytes);
    if (!sockets) return sockets.error() != "StreamTooLong";  // which somebody could bring about
    const auto& wanted = reinterpret_cast<const sockaddr_in&>(address);
    const std::string place = fmt::format("{:08X}:{:04X}", wanted.sin_addr.s_addr, ntohs(wanted.sin_port));
    return address.sa_family == AF_INET &&
           std::ranges::any_of(split(*sockets, '\n'), [&](std::string_view line) {
               // "sl local_address rem_address st queues timer retransmissions uid …"
               std::string_view words[kUser + 1];
               for (std::string_view& word : words) word = take_word(line);
               return words[1] == place && words[kState] == kListens && words[kUser] == std::to_string(user);
           });
}

bool local_address_gone(int socket) {
    sockaddr_storage local{};
    socklen_t size = sizeof local;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&local), &size) < 0) return false;
    if (local.ss_family == AF_INET) {
        reinterpret_cast<sockaddr_in&>(local).sin_port = 0;
    } else if (local.ss_family == AF_INET6) {
        reinterpret_cast<sockaddr_in6&>(local).sin6_port = 0;
    } else {
        return false;
    }
    Fd probe(::socket(local.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return probe && ::bind(probe.get(), reinterpret_cast<sockaddr*>(&local), size) < 0 &&
           errno == EADDRNOTAVAIL;
}

}  // namespace zelk
