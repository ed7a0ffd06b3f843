#include "base/net/http_server.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <condition_variable>
#include <mutex>

#include "base/crypto/secret.h"
#include "base/sync/thread.h"
#include "base/trace/trace.h"

namespace zelk::http {
namespace {

constexpr size_t kRequestRoom = 64 << 10;
constexpr int64_t kIdleMs = 120'000;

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
        case 413: return "Content Too Large";
        case 429: return "Too Many Requests";
        case 500: return "Internal Server Error";
        case 502: return "Bad Gateway";
        case 503: return "Service Unavailable";
        default: return status < 400 ? "OK" : "Error";
    }
}

Result<Listener> Listener::open(uint16_t port) {
    Listener listener;
    listener.socket_ = Fd(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!listener.socket_) return fail_errno(errno);
    int on = 1;
    setsockopt(listener.socket_.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    socklen_t size = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (::bind(listener.socket_.get(), generic, size) < 0 || ::listen(listener.socket_.get(), 128) < 0 ||
        ::getsockname(listener.socket_.get(), generic, &size) < 0)
        return fail_errno(errno);
    listener.port_ = ntohs(address.sin_port);
    return listener;
}

Result<Connection> Listener::accept(Deadline deadline, const Cancel& cancel) const {
    for (;;) {
        TRY(wait_for_fd(socket_.get(), POLLIN, deadline, cancel));
        Fd socket(::accept4(socket_.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
        if (socket) {
            int on = 1;
            setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            return Connection(std::move(socket));
        }
        if (errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) return fail_errno(errno);
    }
}

struct RequestReader::State {
    Connection& connection;
    const ServerLimits limits;
    Parser parser{Parser::Kind::request};
    std::string unread;
    std::unique_ptr<char[]> room{new char[kRequestRoom]};
};

RequestReader::RequestReader(Connection& connection, const ServerLimits& limits)
    : state_(new State{connection, limits}) {}
RequestReader::~RequestReader() {
    wipe(state_->room.get(), kRequestRoom);
    wipe(state_->unread);
}

bool RequestReader::keep_alive() const { return state_->parser.keep_alive(); }

Result<std::optional<ServerRequest>> RequestReader::next(Deadline deadline, const Cancel& cancel,
                                                         const HeadCheck& check) {
    State& state = *state_;
    state.parser = Parser(Parser::Kind::request, state.limits.head_bytes);
    ServerRequest request;
    const Parser::BodySink body = [&](std::string_view piece) -> Result<void> {
        if (request.body.size() + piece.size() > state.limits.body_bytes) return fail("BodyTooLarge");
        request.body += piece;
        return {};
    };
    bool seen = false;
    for (;;) {
        if (!state.unread.empty()) {
            size_t used = TRY(state.parser.add(state.unread, body));
            state.unread.erase(0, used);
            const bool new_head = state.parser.has_head() && !std::exchange(seen, true);
            if (new_head && check) {
                const Head& head = state.parser.head();
                TRY(check({head.method, head.target, head.headers, {}}));
            }
            if (state.parser.done()) break;
            if (new_head) {
                if (!find_header(state.parser.head().headers, "Expect").empty())
                    TRY(state.connection.write("HTTP/1.1 100 Continue\r\n\r\n", {}, {}, deadline, cancel));
                continue;
            }
        }
        size_t got = TRY(state.connection.read(state.room.get(), kRequestRoom, deadline, cancel));
        if (!got && !state.parser.has_head() && state.unread.empty()) return std::nullopt;
        if (!got) return fail("HttpBodyCutOff");
        state.unread.append(state.room.get(), got);
    }
    Head& head = state.parser.head();
    request.method = std::move(head.method);
    request.target = std::move(head.target);
    request.headers = std::move(head.headers);
    return request;
}

Responder::Responder(Connection& connection, const ServerRequest& request, bool keep_alive,
                     const Cancel& cancel)
    : connection_(connection),
      cancel_(cancel),
      head_only_(request.method == "HEAD"),
      keep_alive_(keep_alive) {}

bool Responder::send(std::string_view first, std::string_view second) {
    if (state_ != State::broken && !connection_.write(first, second, {}, Deadline::in_ms(kIdleMs), cancel_))
        state_ = State::broken;
    return open();
}

bool Responder::reply(int status, const Headers& headers, std::string_view body) {
    std::string last = status == 204 ? "" : "Content-Length: " + std::to_string(body.size()) + "\r\n";
    if (!keep_alive_) last += "Connection: close\r\n";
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
    if (piece.empty() || head_only_) return open();
    char size[24];
    int length = std::snprintf(size, sizeof size, "%zx\r\n", piece.size());
    std::string chunk;
    chunk.reserve(piece.size() + 16);
    chunk.append(size, static_cast<size_t>(length)).append(piece).append("\r\n");
    return send(chunk);
}

bool Responder::finish() {
    if (state_ == State::fresh) return reply(500, {}, {});
    if (state_ != State::streaming) return open();
    state_ = State::finished;
    return head_only_ || send("0\r\n\r\n");
}

bool Responder::raw(std::string_view bytes) {
    keep_alive_ = false;
    bool sent = send(bytes);
    if (sent) state_ = State::finished;
    return sent;
}

void Responder::cut() { state_ = State::broken; }

bool Responder::wait(std::chrono::milliseconds time) {
    auto gone = wait_for_fd(connection_.fd(), POLLRDHUP, Deadline::in(time), cancel_);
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
        auto got = connection.read(room.get(), kRequestRoom, deadline, stop);
        if (!got || !*got) return;
    }
}

}  // namespace

struct Server::State {
    Handler handler;
    Gate gate;
    ServerLimits limits;
    Listener listener;
    Cancel stop;
    std::mutex mutex;
    std::condition_variable changed;
    size_t threads = 0;  // the one that listens, and one for each connection

    // Runs the work on a thread of its own, which the destructor waits for.
    static Result<void> start(const std::shared_ptr<State>& state, const char* name,
                              std::function<void()> work) {
        {
            std::lock_guard lock(state->mutex);
            ++state->threads;
        }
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

    bool full() {
        std::lock_guard lock(mutex);
        return threads > limits.connections;
    }

    void serve(Connection& connection) {
        RequestReader reader(connection, limits);
        const RequestReader::HeadCheck at_gate = [&](const ServerRequest& head) -> Result<void> {
            Responder responder(connection, head, false, stop);
            if (gate(head, responder)) return {};
            responder.finish();
            return fail("Refused");
        };
        for (;;) {
            auto request =
                reader.next(Deadline::in(limits.request), stop, gate ? at_gate : RequestReader::HeadCheck());
            if (!request || !*request) {
                if (!request) trace("http", "server: {}", request.error().name);
                if (!request && request.error() == "BodyTooLarge") {
                    Responder responder(connection, {}, false, stop);
                    responder.reply(413, {}, {});
                }
                if (!request && (request.error() == "Refused" || request.error() == "BodyTooLarge"))
                    drop_the_rest(connection, stop);
                return;
            }
            Responder responder(connection, **request, reader.keep_alive(), stop);
            handler(**request, responder);
            responder.finish();
            if (!responder.reusable()) return;
        }
    }
};

Result<std::unique_ptr<Server>> Server::start(Handler handler, uint16_t port, const ServerLimits& limits,
                                              Gate gate) {
    auto state = std::make_shared<State>();
    state->handler = std::move(handler);
    state->gate = std::move(gate);
    state->limits = limits;
    state->listener = TRY(Listener::open(port));
    TRY(State::start(state, "zelk-listen", [raw = state.get(), weak = std::weak_ptr(state)] {
        while (auto accepted = raw->listener.accept({}, raw->stop)) {
            if (raw->full()) continue;
            auto connection = std::make_shared<Connection>(std::move(*accepted));
            if (auto held = weak.lock())
                (void)State::start(held, "zelk-serve", [raw, connection] { raw->serve(*connection); });
        }
    }));
    return std::unique_ptr<Server>(new Server(std::move(state)));
}

Server::~Server() {
    state_->stop.request();
    std::unique_lock lock(state_->mutex);
    state_->changed.wait(lock, [&] { return state_->threads == 0; });
}

uint16_t Server::port() const { return state_->listener.port(); }

}  // namespace zelk::http
