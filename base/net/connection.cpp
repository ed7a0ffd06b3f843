/*
 * Moves bytes over a connected socket, plain or under TLS. Handshake, read and write share one
 * pattern: try the call, and if it would block, wait for the event it asks for and try again. The
 * socket must already be non-blocking, or a call could outlast its deadline. Waiting is where
 * deadlines are kept and where the loss of the local address is noticed.
 */
#include "base/net/connection.h"

#include <netinet/in.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <cerrno>

#include "base/net/socket.h"
#include "base/net/socket_errors.h"

namespace zelk {
namespace {

// The longest single wait on a far peer before the local address is looked at again.
constexpr int64_t kAddressCheckMs = 1000;

bool is_far(int socket) {
    sockaddr_storage peer = peer_address(socket).storage;
    if (peer.ss_family == AF_INET)
        return ntohl(reinterpret_cast<sockaddr_in&>(peer).sin_addr.s_addr) >> 24 != 127;
    return peer.ss_family == AF_INET6 &&
           !IN6_IS_ADDR_LOOPBACK(&reinterpret_cast<sockaddr_in6&>(peer).sin6_addr);
}

// What a failed TLS call waits for: POLLIN, POLLOUT, or 0 when it can't go on.
short tls_wait(SSL* tls, int result) {
    // Must directly follow the failed call on the same thread, because it also looks at the
    // thread's error queue. That is why the queue is cleared before each TLS call.
    int error = SSL_get_error(tls, result);
    if (error == SSL_ERROR_WANT_READ) return POLLIN;
    return error == SSL_ERROR_WANT_WRITE ? POLLOUT : 0;
}

}  // namespace

// far_ has to ask the member, as the parameter has been moved from; this works because socket_ is
// declared first.
Connection::Connection(Fd socket) : socket_(std::move(socket)), far_(is_far(socket_.get())) {}

Result<void> Connection::wait(short events, Deadline deadline, const Cancel& cancel) {
    for (;;) {
        // With a far peer and a deadline in 5 seconds, the wait runs in slices of 1 second. A
        // slice that times out leads to the address check and another round; only a passed
        // deadline is reported as Timeout.
        Deadline check = far_ ? deadline.or_earlier(Deadline::in_ms(kAddressCheckMs)) : deadline;
        auto ready = wait_for_fd(socket_.get(), events, check, cancel);
        if (ready) return {};
        if (ready.error() != "Timeout" || deadline.passed()) return std::unexpected(std::move(ready).error());
        if (local_address_gone(socket_.get()))
            return fail("LocalAddressGone", "This machine's network address changed.");
    }
}

Result<void> Connection::start_tls(TlsContext& context, const std::string& host, Deadline deadline,
                                   const Cancel& cancel) {
    // From here on reads and writes go through TLS, even if the handshake then fails: the
    // connection never falls back to plain text.
    tls_ = TRY(context.start(socket_.get(), host));
    for (;;) {
        ERR_clear_error();
        int result = SSL_do_handshake(tls_.get());
        if (result == 1) return {};
        short events = tls_wait(tls_.get(), result);
        if (!events)
            return fail("TlsInitializationFailed",
                        "couldn't make a secure connection: " + tls_failure(tls_.get()));
        TRY(wait(events, deadline, cancel));
    }
}

Result<size_t> Connection::read(char* into, size_t room, Deadline deadline, const Cancel& cancel) {
    for (;;) {
        // Checked before each try, because a peer that keeps data coming would never let the code
        // reach wait().
        if (cancel.requested()) return fail("Cancelled");
        short events = POLLIN;
        if (tls_) {
            ERR_clear_error();
            size_t got = 0;
            // Cleared so that an old code isn't taken for the cause of a TLS failure, and saved
            // right after the call, before others can change it.
            errno = 0;
            int result = SSL_read_ex(tls_.get(), into, room, &got);
            if (result == 1) return got;
            const int code = errno;
            // Can be POLLOUT although this is a read: TLS may have to send something of its own
            // first.
            events = tls_wait(tls_.get(), result);
            // The peer closed TLS properly. A stream that just breaks off is an error instead, so
            // a shortened answer can't pass for a whole one.
            if (!events && SSL_get_error(tls_.get(), result) == SSL_ERROR_ZERO_RETURN) return 0;
            if (!events && code && code != EAGAIN) note_socket_error(SocketError::Call::read, code);
            if (!events) return fail("EndOfStream", tls_failure());
        } else {
            ssize_t got = ::recv(socket_.get(), into, room, 0);
            if (got >= 0) return static_cast<size_t>(got);
            if (errno == EINTR) continue;
            if (errno != EAGAIN) {
                const int code = errno;
                note_socket_error(SocketError::Call::receive, code);
                return fail_errno(code);
            }
        }
        TRY(wait(events, deadline, cancel));
    }
}

Result<void> Connection::write(std::string_view first, std::string_view second,
                               std::chrono::milliseconds stall, Deadline deadline, const Cancel& cancel) {
    while (!first.empty() || !second.empty()) {
        // Once the first text is gone the second takes its place, so the TLS branch only has to
        // send `first`.
        if (first.empty()) std::swap(first, second);
        if (cancel.requested()) return fail("Cancelled");
        short events = POLLOUT;
        size_t sent = 0;
        if (tls_) {
            ERR_clear_error();
            errno = 0;
            // TLS wants an unfinished write repeated with the same data. That holds here: `sent`
            // stays 0, so `first` doesn't change before the next try.
            int result = SSL_write_ex(tls_.get(), first.data(), first.size(), &sent);
            const int code = errno;
            if (result != 1) events = tls_wait(tls_.get(), result);
            if (!events && code && code != EAGAIN) note_socket_error(SocketError::Call::write, code);
            if (!events) return fail("WriteFailed", tls_failure());
        } else {
            // Both texts go in one call, so a short head and its body needn't travel separately.
            iovec parts[2] = {{const_cast<char*>(first.data()), first.size()},
                              {const_cast<char*>(second.data()), second.size()}};
            msghdr message{};
            message.msg_iov = parts;
            message.msg_iovlen = second.empty() ? 1 : 2;
            // Without MSG_NOSIGNAL a closed peer would raise SIGPIPE and could end the process; so
            // it is EPIPE.
            ssize_t result = ::sendmsg(socket_.get(), &message, MSG_NOSIGNAL);
            if (result < 0 && errno == EINTR) continue;
            if (result < 0 && errno == EPIPE) return fail("HttpConnectionClosing");
            if (result < 0 && errno != EAGAIN) {
                const int code = errno;
                note_socket_error(SocketError::Call::send, code);
                return fail_errno(code);
            }
            sent = result > 0 ? static_cast<size_t>(result) : 0;
        }
        if (sent) {
            // With texts of 100 and 50 bytes and 120 sent, the first loses 100 and the second 20,
            // which leaves 30. Under TLS `sent` never exceeds the first text.
            size_t of_first = std::min(sent, first.size());
            first.remove_prefix(of_first);
            second.remove_prefix(sent - of_first);
        } else {
            // The stall time starts anew with each wait, so a slow peer that keeps taking bytes is
            // held only to the deadline.
            TRY(wait(events, stall.count() ? deadline.or_earlier(Deadline::in(stall)) : deadline, cancel));
        }
    }
    return {};
}

bool Connection::quiet() {
    if (far_ && local_address_gone(socket_.get())) return false;
    char byte;
    if (tls_) {  // servers send session tickets unasked: only TLS itself can tell them from data
        ERR_clear_error();
        // Only "want read" means quiet. A waiting byte, a close or an error all give something
        // else.
        return tls_wait(tls_.get(), SSL_peek(tls_.get(), &byte, 1)) == POLLIN;
    }
    // A waiting byte gives 1 and a closed peer 0, so both count as not quiet.
    return ::recv(socket_.get(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN;
}

}  // namespace zelk
