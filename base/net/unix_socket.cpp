/*
 * Opens, connects and accepts Unix stream sockets that never block in the kernel call itself:
 * waiting is done outside it, under a deadline and a cancel. Listening and connecting both check
 * the path and make the socket through the same two helpers, and connecting and accepting both end
 * in a Connection.
 */
#include "base/net/unix_socket.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cerrno>
#include <cstring>

namespace zelk {
namespace {

// The zeroed address supplies the NUL behind the longest path: 107 bytes in an array of 108. An
// empty path must be refused, since Linux reads a leading NUL as an abstract name.
Result<sockaddr_un> address_of(const std::string& path) {
    if (path.empty()) return fail("FileNotFound");
    if (path.size() > kMaxSocketPath) return fail("NameTooLong");
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    std::memcpy(address.sun_path, path.data(), path.size());
    return address;
}

Result<Fd> open_socket() {
    Fd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!socket) return fail_errno(errno);
    return socket;
}

}  // namespace

Result<Fd> listen_unix(const std::string& path) {
    auto address = TRY(address_of(path));
    Fd socket = TRY(open_socket());
    // The mode of the descriptor becomes the mode of the path: nobody else gets in before a later chmod.
    ::fchmod(socket.get(), 0600);
    // listen() comes last: until then connects are refused, so the mode is final before anyone
    // gets in.
    if (::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) < 0 ||
        ::chmod(path.c_str(), 0600) < 0 || ::listen(socket.get(), 64) < 0)
        return fail_errno(errno);
    return socket;
}

Result<Connection> connect_unix(const std::string& path, Deadline deadline, const Cancel& cancel) {
    auto address = TRY(address_of(path));
    Fd socket = TRY(open_socket());
    // The first attempt is made even when the deadline has already passed.
    while (::connect(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) < 0) {
        if (errno == EINTR) continue;
        if (errno != EAGAIN) return fail_errno(errno);
        // The listener's queue is full, and no event tells when it isn't: ask again shortly.
        if (cancel.wait(deadline.or_earlier(Deadline::in_ms(5)))) return fail("Cancelled");
        if (deadline.passed()) return fail("Timeout");
    }
    return Connection(std::move(socket));
}

Result<Connection> accept_unix(const Fd& listener, Deadline deadline, const Cancel& cancel) {
    for (;;) {
        TRY(wait_for_fd(listener.get(), POLLIN, deadline, cancel));
        // The client may be gone between the wait and this call, so EAGAIN and ECONNABORTED go
        // back to waiting. The flags are given again because Linux doesn't pass them on from the
        // listener.
        Fd socket(::accept4(listener.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
        if (socket) return Connection(std::move(socket));
        if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) return fail_errno(errno);
    }
}

Result<uid_t> peer_uid(const Connection& connection) {
    ucred peer{};
    socklen_t size = sizeof peer;
    if (::getsockopt(connection.fd(), SOL_SOCKET, SO_PEERCRED, &peer, &size) < 0) return fail_errno(errno);
    return peer.uid;
}

}  // namespace zelk
