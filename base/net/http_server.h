#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/net/connection.h"
#include "base/net/http_parser.h"
#include "base/sync/cancel.h"

namespace zelk::http {

struct ServerRequest {
    std::string method, target;
    Headers headers;
    std::string body;
    std::string peer{};  // the address that it came from, without the port
    std::string_view header(std::string_view name) const { return find_header(headers, name); }
};

struct ServerLimits {
    size_t head_bytes = 16 << 10, body_bytes = 64 << 20;
    size_t connections = SIZE_MAX;                                 // at once
    std::chrono::milliseconds request{120'000}, silence{120'000};  // to arrive whole, and between two bytes
};

class Listener {
public:
    // 0: any free port. Only programs of this machine reach 127.0.0.1; others too reach "0.0.0.0".
    // AddressInUse
    static Result<Listener> open(uint16_t port = 0, const std::string& host = "127.0.0.1");
    uint16_t port() const { return port_; }
    int fd() const { return socket_.get(); }  // readable when somebody calls
    Result<Connection> accept(Deadline deadline, const Cancel& cancel) const;

private:
    Fd socket_;
    uint16_t port_ = 0;
};

// Reads the requests that come over one connection.
class RequestReader {
public:
    RequestReader(Connection& connection, const ServerLimits& limits);
    ~RequestReader();

    // Nothing when the client closed before the first byte. Timeout, ClientSilent, HttpHeadersInvalid,
    // HttpHeadersOversize, BodyTooLarge, HttpBodyCutOff… `head` sees the request before its body is read, and
    // may end it by an error.
    using HeadCheck = std::function<Result<void>(const ServerRequest& head)>;
    Result<std::optional<ServerRequest>> next(Deadline deadline, const Cancel& cancel,
                                              const HeadCheck& head = {});
    bool keep_alive() const;  // after the last request another one may come

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Answers one request: whole, or with a head and then piece by piece. What returns bool says false once the
// client is gone or the server stops.
class Responder {
public:
    Responder(Connection& connection, const ServerRequest& request, bool keep_alive, const Cancel& cancel);

    bool reply(int status, const Headers& headers, std::string_view body);
    bool begin(int status, const Headers& headers);  // the body's length isn't known yet
    bool write(std::string_view piece);
    bool finish();  // done for the handler, if it doesn't

    // Sends bytes as they are, in place of an answer or amid one; the connection then closes.
    bool raw(std::string_view bytes);
    void cut();  // closes the connection without an end of the answer

    bool wait(std::chrono::milliseconds time);   // a pause that ends when nobody listens any more
    int fd() const { return connection_.fd(); }  // POLLRDHUP: the client is gone
    const Cancel& stopping() const { return cancel_; }
    bool open() const { return state_ != State::broken; }
    bool reusable() const { return state_ == State::finished && keep_alive_; }

private:
    enum class State { fresh, streaming, finished, broken };
    bool send(std::string_view first, std::string_view second = {});

    Connection& connection_;
    const Cancel& cancel_;
    bool head_only_, keep_alive_;
    State state_ = State::fresh;
};

struct ServerOptions {
    ServerLimits limits{};
    std::string host = "127.0.0.1";  // "0.0.0.0": for other machines too
    bool keep_alive = true;          // one connection may carry several requests
    // Asked before a body is read. False: the request has had its answer, and what still comes of it is
    // dropped.
    std::function<bool(const ServerRequest& head, Responder&)> gate{};
    // Answers what never becomes a request: 400, 408, 413, 431, and 503 for a connection too many. None: only
    // a body that is too large is told so.
    std::function<void(int status, Responder&)> refuse{};
};

// Serves on a thread for each connection, until it is destroyed: that waits for all handlers.
class Server {
public:
    using Handler = std::function<void(const ServerRequest&, Responder&)>;
    static Result<std::unique_ptr<Server>> start(Handler handler, uint16_t port = 0,
                                                 ServerOptions options = {});
    ~Server();
    void close();       // nobody new: who is being served still gets their answer
    bool idle() const;  // closed, and nobody waits any more
    uint16_t port() const;

private:
    struct State;
    explicit Server(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;
};

std::string_view reason_phrase(int status);

}  // namespace zelk::http
