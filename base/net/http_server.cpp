/*
 * Serves HTTP/1.1 with one listening thread and a thread for each connection. An accepted
 * connection goes through the limit on connections, then in a loop through the request reader, the
 * optional gate, the handler and the responder, until one side ends it. The threads share one
 * State, whose mutex guards the thread count, the listening flag and the list of callers still
 * asking. Closing stops only the listening, while the destructor also cancels running work and
 * waits until the last thread has ended.
 */
#include "base/net/http_server.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <list>
#include <mutex>

#include "base/crypto/secret.h"
#include "base/net/socket.h"
#include "base/sync/thread.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk::http {
namespace {

constexpr size_t kRequestRoom = 64 << 10;
// In order: how long one write of an answer may take, the pause after a failed accept, and how
// long a new caller waits for a place.
constexpr int64_t kIdleMs = 120'000, kPauseMs = 50, kBurstMs = 100;

uint16_t port_of(const SocketAddress& address) {
    if (address.storage.ss_family == AF_INET6)
        return ntohs(reinterpret_cast<const sockaddr_in6&>(address.storage).sin6_port);
    return ntohs(reinterpret_cast<const sockaddr_in&>(address.storage).sin_port);
}

std::string address_text(const SocketAddress& address) {
    // Stays empty if the address can't be turned into text. Only the numeric form is asked for, so
    // no name lookup holds up a request.
    char text[NI_MAXHOST] = "";
    ::getnameinfo(&address.get(), address.size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    return text;
}

// The last part is empty or made of whole header lines with their line ends, because the blank
// line that closes the head is added right behind it.
std::string head_text(int status, const Headers& headers, std::string_view last) {
    std::string head =
        "HTTP/1.1 " + std::to_string(status) + " " + std::string(reason_phrase(status)) + "\r\n";
    for (const Header& header : headers) head += header.name + ": " + header.value + "\r\n";
    head += last;
    head += "\r\n";
    return head;
}

}  // namespace

std::string_view reason_phrase(int status) {
    switch (status) {
        case 200: return "OK";
        case 202: return "Accepted";
        case 204: return "No Content";
        case 400: return "Bad Request";
        case 401: return "Unauthorized";
        case 403: return "Forbidden";
        case 404: return "Not Found";
        case 405: return "Method Not Allowed";
        case 408: return "Request Timeout";
        case 413: return "Payload Too Large";
        case 429: return "Too Many Requests";
        case 431: return "Request Header Fields Too Large";
        case 500: return "Internal Server Error";
        case 502: return "Bad Gateway";
        case 503: return "Service Unavailable";
        // Codes without a phrase of their own get one by range: 302 becomes "OK" and 418 "Error".
        default: return status < 400 ? "OK" : "Error";
    }
}

// Tries the host's addresses in turn and keeps the first that can be bound. If none can, the last
// address's error is returned.
Result<Listener> Listener::open(uint16_t port, const std::string& host) {
    constexpr int64_t kLookupMs = 5000;
    // Returned as it is only if the lookup succeeds with no address at all.
    Error problem = fail("UnknownHostName").error();
    const std::vector<SocketAddress> addresses =
        TRY(resolve_host(host, port, Deadline::in_ms(kLookupMs), Cancel::never()));
    for (const SocketAddress& address : addresses) {
        Listener listener;
        listener.socket_ =
            Fd(::socket(address.storage.ss_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
        int on = 1;
        // Lets a restarted server take its port again while old connections still linger in the
        // kernel.
        setsockopt(listener.socket_.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
        SocketAddress own;
        own.size = sizeof own.storage;
        auto* bound = reinterpret_cast<sockaddr*>(&own.storage);
        if (listener.socket_ && ::bind(listener.socket_.get(), &address.get(), address.size) == 0 &&
            ::listen(listener.socket_.get(), 128) == 0 &&
            ::getsockname(listener.socket_.get(), bound, &own.size) == 0) {
            // Asked from the socket, since for port 0 the kernel has chosen the number.
            listener.port_ = port_of(own);
            return listener;
        }
        problem = error_from_errno(errno);
    }
    return std::unexpected(std::move(problem));
}

Result<Connection> Listener::accept(Deadline deadline, const Cancel& cancel) const {
    for (;;) {
        TRY(wait_for_fd(socket_.get(), POLLIN, deadline, cancel));
        Fd socket(::accept4(socket_.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
        if (socket) {
            int on = 1;
            // Small chunks go out at once and don't wait for the acknowledgement of earlier ones.
            setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            return Connection(std::move(socket));
        }
        // These three mean that the caller is gone again or the call was interrupted, so it waits
        // for the next one. Others, such as having no free descriptor, go to the caller of accept.
        if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) return fail_errno(errno);
    }
}

namespace {

uint64_t announced_bytes(const Head& head) {
    // A missing or unreadable length counts as 0 and passes the early check. The body is still
    // counted as it arrives.
    return read_number<uint64_t>(head.header("Content-Length")).value_or(0);
}

}  // namespace

struct RequestReader::State {
    Connection& connection;
    const ServerLimits limits;
    Parser parser{Parser::Kind::request};
    // Bytes received but not yet parsed. They outlive a request, because a client may send the
    // next one right behind it.
    std::string unread;
    std::unique_ptr<char[]> room{new char[kRequestRoom]};
};

RequestReader::RequestReader(Connection& connection, const ServerLimits& limits)
    : state_(new State{connection, limits}) {}
RequestReader::~RequestReader() {
    // Requests can carry keys and passwords, so the buffers are overwritten before their memory is
    // given back.
    wipe(state_->room.get(), kRequestRoom);
    wipe(state_->unread);
}

bool RequestReader::keep_alive() const { return state_->parser.keep_alive(); }

// Reads until one request is whole. Nothing is returned, and no error, when the client closes
// between two requests; a close within one is an error.
Result<std::optional<ServerRequest>> RequestReader::next(Deadline deadline, const Cancel& cancel,
                                                         const HeadCheck& check) {
    State& state = *state_;
    state.parser = Parser(Parser::Kind::request, state.limits.head_bytes);
    ServerRequest request;
    const Parser::BodySink body = [&](std::string_view piece) -> Result<void> {
        // Checked before the piece is added, so the body never grows past the limit, even in
        // chunks without an announced length.
        if (request.body.size() + piece.size() > state.limits.body_bytes) return fail("BodyTooLarge");
        request.body += piece;
        return {};
    };
    const std::string peer = address_text(peer_address(state.connection.fd()));
    bool seen = false;
    for (;;) {
        if (!state.unread.empty()) {
            size_t used = TRY(state.parser.add(state.unread, body));
            state.unread.erase(0, used);
            // The exchange runs only once there is a head, so this is true in exactly one round.
            const bool new_head = state.parser.has_head() && !std::exchange(seen, true);
            if (new_head && check) {
                const Head& head = state.parser.head();
                // The check sees the head and the peer but an empty body, so a caller can be
                // turned away before sending it.
                TRY(check({head.method, head.target, head.headers, {}, peer}));
            }
            // Comes before the 100 Continue below, so a client that asks first is never invited to
            // send a body that is too large.
            if (new_head && announced_bytes(state.parser.head()) > state.limits.body_bytes)
                return fail("BodyTooLarge");
            if (state.parser.done()) break;
            if (new_head) {
                if (!find_header(state.parser.head().headers, "Expect").empty())
                    TRY(state.connection.write("HTTP/1.1 100 Continue\r\n\r\n", {}, {}, deadline, cancel));
                // The parser stopped after the head, so the bytes left over may already hold the
                // body. Reading first could wait for a client that has sent everything.
                continue;
            }
        }
        // Two limits run at once: the silence starts anew with each read, the deadline covers the
        // whole request.
        const Deadline still = Deadline::in(state.limits.silence);
        auto read = state.connection.read(state.room.get(), kRequestRoom, deadline.or_earlier(still), cancel);
        // The earlier of the two ran out. If the deadline still has time left it was the silence,
        // which gets a name of its own.
        if (!read && read.error() == "Timeout" && !deadline.passed()) return fail("ClientSilent");
        const size_t got = TRY(std::move(read));
        // Not a byte of a new request has come, so this is an ordinary goodbye.
        if (!got && !state.parser.has_head() && state.unread.empty()) return std::nullopt;
        if (!got) return fail("HttpBodyCutOff");
        state.unread.append(state.room.get(), got);
    }
    Head& head = state.parser.head();
    // The head can be moved out because the next call starts with a new parser.
    request.method = std::move(head.method);
    request.target = std::move(head.target);
    request.headers = std::move(head.headers);
    request.peer = peer;
    return request;
}

// For a HEAD request no body bytes are written, though reply still announces the length that the
// body would have.
Responder::Responder(Connection& connection, const ServerRequest& request, bool keep_alive,
                     const Cancel& cancel)
    : connection_(connection),
      cancel_(cancel),
      head_only_(request.method == "HEAD"),
      keep_alive_(keep_alive) {}

bool Responder::send(std::string_view first, std::string_view second) {
    // Once broken, nothing more is written, so later calls in a handler cost nothing and just
    // report the state.
    if (state_ != State::broken && !connection_.write(first, second, {}, Deadline::in_ms(kIdleMs), cancel_))
        state_ = State::broken;
    return open();
}

bool Responder::reply(int status, const Headers& headers, std::string_view body) {
    // A 204 has no body and so gets no length either. The body "later" gives "Content-Length: 5".
    std::string last = status == 204 ? "" : "Content-Length: " + std::to_string(body.size()) + "\r\n";
    if (!keep_alive_) last += "Connection: close\r\n";
    // Set before sending, because a failed send must be able to turn it into broken.
    state_ = State::finished;
    return send(head_text(status, headers, last), head_only_ ? std::string_view() : body);
}

bool Responder::begin(int status, const Headers& headers) {
    state_ = State::streaming;
    return send(head_text(status, headers,
                          keep_alive_ ? "Transfer-Encoding: chunked\r\n"
                                      : "Transfer-Encoding: chunked\r\nConnection: close\r\n"));
}

bool Responder::write(std::string_view piece) {
    // An empty chunk would mark the end of the body, so an empty piece must not be written.
    if (piece.empty() || head_only_) return open();
    char size[24];
    // The size is in hex: 777 bytes give "309". The longest 64-bit size takes 16 digits, which
    // with line end and zero still fits the 24 bytes.
    int length = std::snprintf(size, sizeof size, "%zx\r\n", piece.size());
    std::string chunk;
    chunk.reserve(piece.size() + 16);
    chunk.append(size, static_cast<size_t>(length)).append(piece).append("\r\n");
    // Size, data and line end are joined first, so a chunk goes out in one write.
    return send(chunk);
}

bool Responder::finish() {
    // A handler that never answered gets a 500 in its name, so the client isn't left waiting.
    // Calling finish after a complete answer does nothing.
    if (state_ == State::fresh) return reply(500, {}, {});
    if (state_ != State::streaming) return open();
    state_ = State::finished;
    return head_only_ || send("0\r\n\r\n");
}

bool Responder::raw(std::string_view bytes) {
    // The responder can't know where these bytes end as a message, so the connection must not
    // carry another one.
    keep_alive_ = false;
    bool sent = send(bytes);
    // Finished, so that finish adds no closing chunk. Further raw calls still go through, since
    // send stops only at broken.
    if (sent) state_ = State::finished;
    return sent;
}

// Whatever is called after this sends nothing, so a started answer stays incomplete.
void Responder::cut() { state_ = State::broken; }

bool Responder::wait(std::chrono::milliseconds time) {
    auto gone = wait_for_fd(connection_.fd(), POLLRDHUP, Deadline::in(time), cancel_);
    // Running out of time is the good outcome here. An event means that the client has closed its
    // sending side, and another error, such as a cancel, ends the answer as well.
    if (gone || gone.error() != "Timeout") state_ = State::broken;
    return open();
}

namespace {

// A client that still writes must not lose the answer that it has had already: closing would take it back.
void drop_the_rest(Connection& connection, const Cancel& stop) {
    constexpr int64_t kLongestMs = 2000;
    ::shutdown(connection.fd(), SHUT_WR);
    const std::unique_ptr<char[]> room(new char[kRequestRoom]);
    const Deadline deadline = Deadline::in_ms(kLongestMs);
    for (;;) {
        // If a socket is closed with unread bytes in it, the kernel sends a reset, and that can
        // wipe out the answer on the client's side. So what still comes is read and thrown away
        // until the client closes, for two seconds at most.
        auto got = connection.read(room.get(), kRequestRoom, deadline, stop);
        if (!got || !*got) return;
    }
}

}  // namespace

// Each thread holds a share of it, so it lives until the last one has left, whatever happens to
// the Server.
struct Server::State {
    Handler handler;
    ServerOptions options;
    Listener listener;
    uint16_t port = 0;
    Cancel closing, stop;  // the second ends what is being served, too
    std::mutex mutex;
    std::condition_variable changed;
    size_t threads = 0;  // the one that listens, and one for each connection
    bool listening = true;
    struct Caller {  // whose request isn't whole yet
        Cancel leave;
        // Told to leave, but its thread may still be running. It no longer counts as a connection
        // and isn't picked a second time.
        bool makes_room = false;
        int64_t since_ms = monotonic_ms();
    };
    // A list, because serve keeps an iterator to its entry while others come and go.
    std::list<Caller> asking;  // the oldest first

    // Runs the work on a thread of its own, which the destructor waits for.
    static Result<void> start(const std::shared_ptr<State>& state, const char* name,
                              std::function<void()> work) {
        {
            std::lock_guard lock(state->mutex);
            // Counted before the thread exists, or the destructor could see 0 and return while one
            // is just starting.
            ++state->threads;
        }
        // The thread owns a share of the state, so the mutex is still there when ended() unlocks
        // it after the destructor has been woken.
        auto thread = Thread::start(name, [state, work = std::move(work)] {
            work();
            state->ended();
        });
        if (!thread) {
            state->ended();
            return std::unexpected(std::move(thread).error());
        }
        thread->detach();
        return {};
    }
    void ended() {
        std::lock_guard lock(mutex);
        --threads;
        changed.notify_all();
    }

    // Many who call at once are let in one after the other: most take no time, and who takes more makes room.
    size_t connections_after_burst() {
        std::unique_lock lock(mutex);
        // With 12 threads, 2 of them told to leave, and the listener still on, there are 12 - 2 -
        // 1 = 9 connections.
        const auto now = [&] {
            const auto gone = std::ranges::count(asking, true, &Caller::makes_room);
            return threads - static_cast<size_t>(gone) - (listening ? 1 : 0);
        };
        const auto oldest = std::ranges::find(asking, false, &Caller::makes_room);
        // The time runs from when the oldest caller began to ask. If that was 70 ms ago the wait
        // is 30 ms at most, and after 100 ms or more it is over at once. With nobody asking, it is
        // the full 100 ms.
        const int64_t began_ms = oldest == asking.end() ? monotonic_ms() : oldest->since_ms;
        // Returns without waiting if there is a place already, and otherwise as soon as a thread
        // ends and leaves one.
        changed.wait_for(lock, std::chrono::milliseconds(began_ms + kBurstMs - monotonic_ms()),
                         [&] { return now() < options.limits.connections; });
        return now();
    }

    // Else a few that send a byte now and then would keep everybody out.
    bool make_room() {
        std::lock_guard lock(mutex);
        const auto oldest = std::ranges::find(asking, false, &Caller::makes_room);
        // Whoever is left is being served or already leaving, and a request that is whole is never
        // given up for a newcomer.
        if (oldest == asking.end()) return false;
        oldest->makes_room = true;
        oldest->leave.request();
        return true;
    }
    std::list<Caller>::iterator let_in() {
        std::lock_guard lock(mutex);
        // New entries go to the end, which keeps the list in order of age. The child signal ends
        // this caller alone, or together with the others through stop.
        return asking.insert(asking.end(), {.leave = stop.child()});
    }

    // What is no request gets the answer for its kind, if there is one.
    void refuse(Connection& connection, std::string_view problem) {
        // An unlisted problem, such as a malformed head or a client that fell silent, counts as
        // 400.
        const int status = problem == "TooManyConnections"    ? 503
                           : problem == "BodyTooLarge"        ? 413
                           : problem == "HttpHeadersOversize" ? 431
                           : problem == "Timeout"             ? 408
                                                              : 400;
        Responder responder(connection, {}, false, stop);
        if (options.refuse) {
            options.refuse(status, responder);
        } else if (status == 413) {
            responder.reply(status, {}, {});
        } else {
            return;
        }
        drop_the_rest(connection, stop);
    }

    void serve(Connection& connection, std::list<Caller>::iterator caller) {
        RequestReader reader(connection, options.limits);
        const RequestReader::HeadCheck at_gate = [&](const ServerRequest& head) -> Result<void> {
            // Never kept alive, because a refused request may have a body that nobody has read.
            Responder responder(connection, head, false, stop);
            if (options.gate(head, responder)) return {};
            // Sends a 500 if the gate said no without answering, and completes an answer it had
            // begun.
            responder.finish();
            return fail("Refused");
        };
        // After each answer the connection queues again as the youngest caller, so one that idles
        // between requests can be asked to make room as well.
        for (;; caller = let_in()) {
            // Without a free descriptor only the server's end can wake it.
            const Cancel& end = caller->leave.fd() < 0 ? stop : caller->leave;
            auto request = reader.next(Deadline::in(options.limits.request), end,
                                       options.gate ? at_gate : RequestReader::HeadCheck());
            {
                std::lock_guard lock(mutex);
                // From here on make_room can't pick this caller. The entry holds the signal the
                // reader waited on, so it may go only after the reader has returned.
                asking.erase(caller);
            }
            if (!request) {
                trace("http", "server: {}", request.error().name);
                // Either the server ends or the place was needed, and there is no request to
                // answer.
                if (request.error() == "Cancelled") return;
                // The gate has answered already, so a second answer must not follow.
                if (request.error() == "Refused") return drop_the_rest(connection, stop);
                return refuse(connection, request.error().name);
            }
            if (!*request) return;
            // The connection stays only if both the options and the client's request allow it.
            Responder responder(connection, **request, options.keep_alive && reader.keep_alive(), stop);
            handler(**request, responder);
            // Closes what the handler left open; without it a chunked answer would have no end.
            responder.finish();
            if (!responder.reusable()) return;
        }
    }

    void listen(const std::shared_ptr<State>& state) {
        while (!closing.requested()) {
            auto accepted = listener.accept({}, closing);
            // Also reached when closing was requested. The pause then returns at once and the loop
            // ends.
            if (!accepted) {
                // Without a free descriptor, mostly: who waits outside is let in as soon as there is one.
                closing.wait(Deadline::in_ms(kPauseMs));
                continue;
            }
            const size_t most = options.limits.connections, now = connections_after_burst();
            // With a limit of 10, the tenth connection is still let in. At 10 to 19 the oldest
            // asker is told to make room, and if there is none the newcomer is refused. From 20 on
            // it is crowded. Subtracting instead of doubling keeps a huge limit from overflowing.
            const bool crowded = now >= most && now - most >= most,
                       full = now >= most && (crowded || !make_room());
            // Closes the new connection without a word. Threads that refuse are counted too, so
            // the crowded case also bounds how many of them there can be.
            if (full && (!options.refuse || crowded)) continue;
            // Shared, because std::function needs work that can be copied.
            auto connection = std::make_shared<Connection>(std::move(*accepted));
            // Answered on a thread of its own, as a slow reader would otherwise hold up the
            // listening.
            if (full) {
                (void)start(state, "zelk-serve",
                            [this, connection] { refuse(*connection, "TooManyConnections"); });
                continue;
            }
            // Listed before its thread starts, so the next newcomer already finds it.
            const auto caller = let_in();
            if (start(state, "zelk-serve", [this, connection, caller] { serve(*connection, caller); }))
                continue;
            // No thread took the caller over, so its entry has to be removed here.
            std::lock_guard lock(mutex);
            asking.erase(caller);
        }
        const std::lock_guard lock(mutex);
        // The socket is closed before the flag changes, so the port takes no more callers by the
        // time close() returns.
        listener = {};
        listening = false;
        changed.notify_all();
    }
};

Result<std::unique_ptr<Server>> Server::start(Handler handler, uint16_t port, ServerOptions options) {
    auto state = std::make_shared<State>();
    state->handler = std::move(handler);
    // Comes before the options are moved away on the next line, since it needs their host.
    state->listener = TRY(Listener::open(port, options.host));
    state->options = std::move(options);
    // A copy from before the thread starts. The listening thread resets the listener when it ends,
    // while port() can be asked at any time.
    state->port = state->listener.port();
    (void)state->stop.fd();  // there may be no descriptor left for it later
    TRY(State::start(state, "zelk-listen", [weak = std::weak_ptr(state)] {
        if (auto held = weak.lock()) held->listen(held);
    }));
    return std::unique_ptr<Server>(new Server(std::move(state)));
}

// Returns when the port is closed. Connections already let in go on, and on kept ones new requests
// are still served.
void Server::close() {
    state_->closing.request();
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [&] { return !state_->listening; });
}

bool Server::idle() const {
    const std::lock_guard lock(state_->mutex);
    // The listening thread counts too, so this can't be true before the listening has ended.
    return state_->threads == 0;
}

Server::~Server() {
    state_->closing.request();
    // Ends waits for requests and running writes, but a handler has to return by itself, and the
    // wait below lasts until it does.
    state_->stop.request();
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [&] { return state_->threads == 0; });
}

uint16_t Server::port() const { return state_->port; }

}  // namespace zelk::http
