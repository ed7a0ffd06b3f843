/*
 * Sends HTTP/1.1 requests and reads their answers. `Client::send` finds the `Route`, takes a kept
 * connection or opens one, through a proxy's tunnel if need be, and runs an `Exchange` on it. That
 * writes the request, then moves what arrives from the connection through `Buffer`, the parser and
 * perhaps a decoder into the response or the sink. A connection left in order goes back to
 * `State`, which the threads of a client share under its mutexes. When a kept connection turns out
 * to have been closed, the request is sent once more on a new one.
 */
#include "base/net/http_client.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "base/crypto/secret.h"
#include "base/error_words.h"
#include "base/net/connection.h"
#include "base/net/content_decoder.h"
#include "base/net/proxy.h"
#include "base/net/socket.h"
#include "base/sync/input_loop.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::http {
namespace {

using std::chrono::milliseconds;
using Phase = Failure::Phase;

constexpr size_t kReadRoom = 64 << 10;
constexpr size_t kMaxHead = 64 << 10;
constexpr size_t kMaxTunnelHead = 8 << 10;
constexpr size_t kFilePiece = 256 << 10;
constexpr size_t kJoinedBody = 16 << 10;  // a body up to this size travels in one piece with its head
constexpr int kMostInterims = 16;
constexpr size_t kMaxKept = 32;
constexpr auto kKeepIdle = std::chrono::minutes(5);
// A kept connection that fails later than this after the send isn't taken for stale, and the
// request isn't repeated.
constexpr milliseconds kStaleWithin{5'000};
constexpr milliseconds kEndWithin{20};

// The earlier of the two ends: with a limit of 30 s and a total that ends in 10 s, the phase has
// 10 s. A limit of 0 leaves just the total.
Deadline phase_end(milliseconds limit, Deadline total) {
    return limit.count() ? Deadline::in(limit).or_earlier(total) : total;
}

// What was received and not used yet.
class Buffer {
public:
    // The view holds until the next `fill`, which may move or overwrite the bytes.
    std::string_view unread() const { return {room_.get() + begin_, end_ - begin_}; }
    // `bytes` may not be more than `unread` holds: `begin_` would pass `end_`, and the two would
    // no longer meet to be set back.
    void use(size_t bytes) {
        begin_ += bytes;
        if (begin_ == end_) begin_ = end_ = 0;
    }
    // Reads behind the unread bytes and returns how many came, 0 at the end of the stream. A full
    // room has to be dealt with first, since a read into no room at all would look like that end.
    Result<size_t> fill(Connection& connection, Deadline deadline, const Cancel& cancel) {
        if (end_ == kReadRoom) {
            if (begin_ == 0) return fail("HttpHeadersOversize", "The head of the answer is too large.");
            // With `begin_` at 60000 and `end_` at 65536, the 5536 unread bytes move to the front
            // and 60000 become free. The ranges may overlap, which `std::copy` allows when it
            // copies towards the front.
            std::copy(room_.get() + begin_, room_.get() + end_, room_.get());
            end_ -= std::exchange(begin_, 0);
        }
        size_t got = TRY(connection.read(room_.get() + end_, kReadRoom - end_, deadline, cancel));
        end_ += got;
        // The other two marks go back to 0 while the bytes stay where they are, so the destructor
        // needs the furthest one to know how much to wipe.
        most_ = std::max(most_, end_);
        return got;
    }
    ~Buffer() { wipe(room_.get(), most_); }  // answers may hold tokens

private:
    std::unique_ptr<char[]> room_{new char[kReadRoom]};
    size_t begin_ = 0, end_ = 0, most_ = 0;
};

// How a request gets to its server. Connections with the same key are interchangeable.
struct Route {
    std::string key;
    // Null when the request goes straight to its server.
    std::shared_ptr<const Proxy> proxy;
    bool tunnel = false;  // through the proxy to the server; else the proxy gets the whole address
};

// Our own headers come first, most of them only if the request has none of that name, then the
// request's as they stand. Nothing is escaped here, so `is_safe_head` has to come before.
std::string request_head(const Request& request, const Route& route) {
    std::string head;
    head.reserve(1024);
    head += request.method;
    head += ' ';
    head += route.proxy && !route.tunnel ? request.url.text() : request.url.target;
    head += " HTTP/1.1\r\n";
    auto add = [&](std::string_view name, std::string_view value) {
        head += name;
        head += ": ";
        head += value;
        head += "\r\n";
    };
    auto add_unless_given = [&](std::string_view name, std::string_view value) {
        for (const Header& header : request.headers)
            if (equal_ignoring_case(header.name, name)) return;
        add(name, value);
    };
    add_unless_given("Host", request.url.authority());
    add_unless_given("User-Agent", kUserAgent);
    add_unless_given("Accept-Encoding", "gzip, deflate, zstd");
    const uint64_t body_size = request.file.fd >= 0 ? request.file.size : request.body.size();
    // A POST, PUT or PATCH without a body still says `Content-Length: 0`; a GET without one says
    // nothing of it.
    bool has_body =
        body_size || request.method == "POST" || request.method == "PUT" || request.method == "PATCH";
    if (has_body) add_unless_given("Content-Length", std::to_string(body_size));
    // In a tunnel the proxy has got this with the CONNECT already, and here it would go to the
    // server.
    if (route.proxy && !route.tunnel && !route.proxy->authorization.empty())
        add("Proxy-Authorization", route.proxy->authorization);
    for (const Header& header : request.headers) add(header.name, header.value);
    head += "\r\n";
    return head;
}

// A line break in one of these texts would end its line early and turn the rest into a header of
// its own.
bool is_safe_head(const Request& request) {
    auto safe = [](std::string_view text) {
        // The length is given because a view made from the bare literal would end before the `\0`
        // and not look for it.
        return text.find_first_of(std::string_view("\r\n\0", 3)) == text.npos;
    };
    return safe(request.method) && safe(request.url.target) &&
           std::all_of(request.headers.begin(), request.headers.end(), [&](const Header& header) {
               return !header.name.empty() && safe(header.name) && safe(header.value);
           });
}

// Has the proxy connect to the server; afterwards the connection carries the bytes of the server
// itself, ready for TLS. Cancelled and a 407 keep errors of their own. The other failures all
// become ProxyConnectFailed, and just the trace tells them apart.
Result<void> open_tunnel(Connection& connection, const Proxy& proxy, const Url& url, Deadline deadline,
                         const Cancel& cancel) {
    // An IPv6 address needs brackets to set its colons apart from the port's: `::1` and 443 give
    // `[::1]:443`.
    std::string target = (url.host.find(':') == url.host.npos ? url.host : "[" + url.host + "]") + ":" +
                         std::to_string(url.port);
    auto trace_outcome = [&](std::string_view result, int status) {
        trace("proxy", "event=tunnel result={} status={} proxy={}:{} target={}:{}", result,
              status ? std::to_string(status) : "null", proxy.host, proxy.port, url.host, url.port);
    };
    auto refuse = [&](std::string_view result, int status = 0) {
        trace_outcome(result, status);
        return fail("ProxyConnectFailed");
    };
    std::string head = "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\n";
    if (!proxy.authorization.empty()) head += "Proxy-Authorization: " + proxy.authorization + "\r\n";
    head += "\r\n";
    auto sent = connection.write(head, {}, {}, deadline, cancel);
    // Before the result is looked at, so that the credentials go after a failed write too.
    wipe(head);
    if (!sent) return sent.error() == "Cancelled" ? fail("Cancelled") : refuse("send_failed");

    // Nothing but the reply can be in the connection: the server behind it speaks second.
    Parser reply(Parser::Kind::response_to_head, kMaxTunnelHead);
    Buffer buffer;
    // The reply is parsed like the answer to a HEAD: it ends with its head, whatever length its
    // headers name.
    while (!reply.has_head()) {
        auto got = buffer.fill(connection, deadline, cancel);
        if (!got && got.error() == "Cancelled") return fail("Cancelled");
        if (!got) return refuse(got.error() == "Timeout" ? "ReplyTimedOut" : "ReadFailed");
        if (*got == 0) return refuse("ProxyClosed");
        auto used = reply.add(buffer.unread(), {});
        if (!used)
            return refuse(used.error() == "HttpHeadersOversize" ? "ReplyHeadTooLong" : "malformed_reply");
        buffer.use(*used);
    }
    int status = reply.head().status;
    if (status == 407) {
        trace_outcome("auth_required", status);
        return fail("ProxyAuthenticationRequired");
    }
    if (status < 200 || status > 299) return refuse("refused", status);
    // These bytes have left the connection and would be lost with this buffer, so that TLS would
    // start without them.
    if (!buffer.unread().empty()) return refuse("malformed_reply", status);
    trace_outcome("ok", status);
    return {};
}

}  // namespace

struct Client::State : std::enable_shared_from_this<State> {
    struct Kept {
        std::string key;
        Connection connection;
        // No timer closes the connection at this time; `take` drops it when it comes upon it
        // later.
        Deadline until;
    };

    explicit State(ProxySettings settings)
        : proxies(std::make_shared<const ProxySettings>(std::move(settings))) {}

    // Requested by `~Client` to end the warm-ups still running. Their threads hold the state, so
    // it outlives the client until they are done.
    const Cancel closing;
    // Guards `proxies`, `kept` and `warming`.
    std::mutex mutex;
    std::condition_variable changed;
    // Replaced as a whole by `Client::use`, not changed in place, so routes made before keep the
    // settings they started with.
    std::shared_ptr<const ProxySettings> proxies;
    std::vector<Kept> kept;         // the last one was used last
    std::set<std::string> warming;  // keys of connections on their way
    std::mutex tls_mutex;           // held while the context is made, so that this happens once
    std::shared_ptr<TlsContext> tls;

    Route route(const Request& request) {
        const Url& url = request.url;
        Route route;
        if (!request.allow_address && !request.resolve) {
            std::lock_guard lock(mutex);
            // The pointer is to one proxy but shares the ownership of all the settings, which
            // keeps that proxy alive after `use` has replaced them. If `route` finds none, the
            // pointer is null and tests as false, though it still owns the settings.
            route.proxy = {proxies, proxies->route(url.secure(), url.host)};
        }
        route.tunnel = route.proxy && url.secure();
        // Every plain request through a proxy can use the same connection.
        route.key = route.proxy && !route.tunnel ? "proxy" : url.scheme + "://" + url.authority();
        return route;
    }

    // A failure leaves `tls` empty, so the next call tries again. The mutex of its own lets other
    // threads take and keep connections meanwhile.
    Result<std::shared_ptr<TlsContext>> tls_context() {
        std::lock_guard lock(tls_mutex);
        if (!tls) tls = TRY(TlsContext::make());
        return tls;
    }

    // With `resolve` there is no proxy, as `route` has seen to, so the host asked for here is the
    // server's.
    Result<Fd> open_socket(const Route& route, const Request& request, Deadline deadline,
                           const Cancel& cancel) {
        const std::string& host = route.proxy ? route.proxy->host : request.url.host;
        uint16_t port = route.proxy ? route.proxy->port : request.url.port;
        if (!request.resolve) return connect_tcp(host, port, request.allow_address, deadline, cancel);
        return connect_tcp(TRY(request.resolve(host, port, deadline, cancel)), deadline, cancel);
    }

    // The order matters: first the socket, then the tunnel, then TLS inside it, which is given the
    // name of the server and not of the proxy.
    Result<Connection> connect(const Route& route, const Request& request, Deadline deadline,
                               const Cancel& cancel) {
        const Url& url = request.url;
        auto socket = open_socket(route, request, deadline, cancel);
        // Just the text changes. The name of the error stays for callers who choose by it.
        if (!socket && route.proxy)  // it isn't the server that gives no answer
            socket.error().text = "the proxy " + route.proxy->host + ":" + std::to_string(route.proxy->port) +
                                  ": " + error_notice(socket.error());
        Connection connection(TRY(std::move(socket)));
        if (route.tunnel) TRY(open_tunnel(connection, *route.proxy, url, deadline, cancel));
        if (url.secure()) {
            auto context = TRY(tls_context());
            TRY(connection.start_tls(*context, url.host, deadline, cancel));
        }
        return connection;
    }

    // A kept connection that is still good; waits for one that is being opened ahead.
    std::optional<Connection> take(const std::string& key, Deadline deadline, const Cancel& cancel) {
        std::unique_lock lock(mutex);
        for (;;) {
            // From the back, so that the connection used last is tried first: it has been idle for
            // the shortest time.
            auto found =
                std::find_if(kept.rbegin(), kept.rend(), [&](const Kept& one) { return one.key == key; });
            if (found != kept.rend()) {
                Kept one = std::move(*found);
                // The base of a reverse iterator points one behind its element, hence the `next`.
                kept.erase(std::next(found).base());
                // The connection is out of the list and belongs to this thread alone, so it can be
                // examined without holding up the others. The list may change meanwhile, so after
                // a bad one the search starts anew.
                lock.unlock();
                if (!one.until.passed() && one.connection.quiet()) return std::move(one.connection);
                lock.lock();
                continue;
            }
            if (!warming.contains(key)) return {};
            // Also true when the warm-up has failed: the key is gone then, the loop finds nothing
            // and returns empty, and the caller connects by itself.
            auto usable = [&] {
                return !warming.contains(key) ||
                       std::any_of(kept.begin(), kept.end(), [&](const Kept& one) { return one.key == key; });
            };
            // Late or cancelled gives empty too, not an error: the caller's own connect works with
            // the same deadline and cancel.
            if (!wait_until(lock, changed, deadline, cancel, usable)) return {};
        }
    }

    void keep(const std::string& key, Connection connection) {
        // Declared before the lock and so destroyed after it is released: the connection closes
        // outside the mutex.
        std::optional<Kept> oldest;
        std::lock_guard lock(mutex);
        if (kept.size() >= kMaxKept) {
            oldest = std::move(kept.front());
            kept.erase(kept.begin());
        }
        kept.push_back({key, std::move(connection), Deadline::in(kKeepIdle)});
        // All of them, because the waiters may want different keys, and a single one woken might
        // not want this.
        changed.notify_all();
    }

    // When one connection was stale, the others with its key go as well, without a look at each.
    void drop_kept(const std::string& key) {
        std::vector<Kept> dead;
        std::lock_guard lock(mutex);
        // Stable, because the order of the rest tells their age: `keep` throws out the front one
        // and `take` begins at the back.
        auto gone =
            std::stable_partition(kept.begin(), kept.end(), [&](const Kept& one) { return one.key != key; });
        std::move(gone, kept.end(), std::back_inserter(dead));
        kept.erase(gone, kept.end());
    }
};

namespace {

// One request and its answer on one connection.
class Exchange {
public:
    Exchange(const Request& request, const Cancel& cancel, const BodySink* sink, Connection& connection)
        : request_(request), cancel_(cancel), sink_(sink), connection_(connection) {}

    // `phase` is set before each step, so after a failure it names the step that failed.
    Result<Response> run(const Route& route, bool call_sent) {
        phase = Phase::send;
        auto sent = send(route);
        sent_at_ = monotonic_ms();
        // A server may refuse a large body with an answer and close before it has read it all.
        if (!sent && sent.error() != "HttpConnectionClosing" && sent.error() != "ConnectionResetByPeer" &&
            sent.error() != "WriteFailed")
            return std::unexpected(std::move(sent).error());
        phase = Phase::first_byte;
        if (sent && call_sent && request_.sent) request_.sent();
        auto head = read_head();
        // With no answer to explain it, a failed send is the cause and its error the one to
        // report. If an answer did come, it counts and the send's error is dropped.
        if (!head) return std::unexpected(sent ? std::move(head).error() : std::move(sent).error());
        phase = Phase::body;
        auto body = read_body();
        // The whole request is out, the answer has ended, the server keeps the connection open and
        // nothing is left over that the next answer would begin with. Set before the body's error
        // is returned, since a sink that stopped may leave a good connection too.
        reusable = sent && parser_.done() && parser_.keep_alive() && buffer_.unread().empty();
        TRY(std::move(body));
        return std::move(response_);
    }

    // Whether the kept connection had been closed before the request came, as far as that can be known.
    bool was_stale(const Error& error) const {
        // Not a byte of an answer may have come. An end 20 ms after the send counts as stale; one
        // after 6 s doesn't, as the server may have been at work on the request by then.
        return !answered_ && phase != Phase::body && monotonic_ms() - sent_at_ <= kStaleWithin.count() &&
               (error == "HttpConnectionClosing" || error == "ConnectionResetByPeer" ||
                error == "WriteFailed" || error == "EndOfStream");
    }

    Phase phase = Phase::send;
    bool reusable = false;

private:
    Result<void> send(const Route& route) {
        std::string head = request_head(request_, route);
        std::string_view body = request_.body;
        // The exchange leaves `body` empty, so the write below doesn't send it a second time.
        if (body.size() <= kJoinedBody) head += std::exchange(body, {});
        auto sent = connection_.write(head, body, request_.limits.stall, request_.limits.total, cancel_);
        wipe(head);  // it may hold credentials
        if (sent && request_.file.fd >= 0) return send_file();
        return sent;
    }

    // `pread` leaves the file's own position alone, so a repeated request can read from the start
    // again. A file of 600 KiB goes out in pieces of 256, 256 and 88 KiB if each read is filled;
    // after a shorter one `at` goes on from where it ended.
    Result<void> send_file() {
        const std::unique_ptr<char[]> room(new char[kFilePiece]);
        for (uint64_t at = 0; at < request_.file.size;) {
            const size_t wanted = std::min<uint64_t>(kFilePiece, request_.file.size - at);
            const ssize_t got = ::pread(request_.file.fd, room.get(), wanted, static_cast<off_t>(at));
            if (got < 0 && errno == EINTR) continue;
            if (got < 0) return fail_errno(errno);
            // The head has promised `size` bytes, so this request can't be completed any more. The
            // connection isn't kept.
            if (got == 0) return fail("BodyLengthMismatch");
            TRY(connection_.write({room.get(), static_cast<size_t>(got)}, {}, request_.limits.stall,
                                  request_.limits.total, cancel_));
            at += static_cast<uint64_t>(got);
        }
        return {};
    }

    // More of the answer; false at its end.
    Result<bool> receive(Deadline deadline, const char* when_late) {
        auto got = buffer_.fill(connection_, deadline, cancel_);
        if (got) return *got > 0;
        // The limit of the phase gets the name the caller chose; when the total has run out, it
        // stays Timeout.
        if (got.error() == "Timeout" && !request_.limits.total.passed()) return fail(when_late);
        return std::unexpected(std::move(got).error());
    }

    // Reads until the final head is there, passing over interim ones. The wait for the first byte
    // has one fixed end; from then on each read has the stall limit anew.
    Result<void> read_head() {
        const Limits& limits = request_.limits;
        Deadline first_byte = phase_end(limits.first_byte, limits.total);
        for (int interims = 0;; ++interims) {
            while (!parser_.has_head()) {
                Deadline deadline = answered_ ? phase_end(limits.stall, limits.total) : first_byte;
                bool more = TRY(receive(deadline, answered_ ? "StreamStalled" : "Timeout"));
                if (!more)
                    return fail("HttpConnectionClosing",
                                "The server closed the connection without an answer.");
                answered_ = true;
                TRY(parse({}));
            }
            Head& head = parser_.head();
            // 101 is below 200 but final: the connection changes its protocol, and no other HTTP
            // answer follows.
            if (head.status >= 200 || head.status == 101) {
                response_.status = head.status;
                response_.headers = std::move(head.headers);
                return check_framing();
            }
            // 16 interim answers are passed over, the 17th fails.
            if (interims == kMostInterims) return fail("TooManyInterimResponses");
            parser_ = Parser(kind(), kMaxHead);  // "100 Continue" and its like: the answer follows
            // The next head may have come in the same read. Without this the loop would wait for
            // bytes that are already in the buffer.
            TRY(parse({}));
        }
    }

    // What the parser takes for a body that it isn't.
    Result<void> check_framing() const {
        int encodings = 0;
        for (const Header& header : response_.headers) {
            if (!equal_ignoring_case(header.name, "Transfer-Encoding")) continue;
            // A body sent as `gzip, chunked`, in one header or in two, would lose its chunks but
            // be handed on still compressed.
            if (++encodings > 1 || !equal_ignoring_case(trim(header.value), "chunked"))
                return fail("UnsupportedTransferEncoding");
        }
        return {};
    }

    Result<void> read_body() {
        const Limits& limits = request_.limits;
        if (sink_ && sink_->head && !sink_->head(response_)) return fail("Stopped");
        std::unique_ptr<ContentDecoder> decoder;
        // Without a decoder the parser's pieces go straight to `take`.
        if (request_.decompress) decoder = TRY(ContentDecoder::make(response_.header("Content-Encoding")));
        std::optional<Deadline> enough;  // once the sink wants no more
        const ContentDecoder::Sink take = [&](std::string_view piece) -> Result<void> {
            if (sink_) {
                // Readers of event streams stop at the last event, when only the end mark is still to come: a
                // short wait for it saves the connection.
                if (!enough && !sink_->data(piece)) enough = Deadline::in(kEndWithin);
                // Also once the sink has had enough: the pieces are dropped, but the parser has to
                // go on to find the end of the answer.
                return {};
            }
            // Checked before the piece is added, so the body doesn't grow past the limit even for
            // a moment. With a decoder these are decompressed bytes.
            if (response_.body.size() + piece.size() > limits.body_bytes)
                return fail("BodyTooLarge", "The answer is too large.");
            response_.body += piece;
            return {};
        };
        const Parser::BodySink decode = [&](std::string_view piece) { return decoder->add(piece, take); };
        const Parser::BodySink& body = decoder ? decode : take;
        for (;;) {
            // Before the first read, because the start of the body, or all of it, may have come
            // with the head.
            TRY(parse(body));
            if (parser_.done()) break;
            auto received = receive(enough.value_or(phase_end(limits.stall, limits.total)), "StreamStalled");
            // After the sink's stop a failed read just ends the wait. The time is looked at after
            // a good read too: a server that keeps sending would otherwise hold the loop past the
            // 20 ms.
            if (enough && (!received || enough->passed())) break;
            bool more = TRY(std::move(received));
            if (!more) {
                // A body without a length or chunks ends with the connection. The parser decides
                // whether this one may.
                TRY(parser_.end_of_input());
                break;
            }
        }
        if (enough) return fail("Stopped");
        // Not reached after a stop, when the decoder may be in the middle of its data.
        if (decoder) TRY(decoder->finish());
        return {};
    }

    // The bytes are given up only after the parser has returned, as its view lies in the buffer.
    // What it didn't use stays for the next call.
    Result<void> parse(const Parser::BodySink& body) {
        size_t used = TRY(parser_.add(buffer_.unread(), body));
        buffer_.use(used);
        return {};
    }
    Parser::Kind kind() const {
        // The answer to a HEAD may name a length, but no body follows; the parser would wait for
        // one in vain.
        return request_.method == "HEAD" ? Parser::Kind::response_to_head : Parser::Kind::response;
    }

    const Request& request_;
    const Cancel& cancel_;
    const BodySink* sink_;
    Connection& connection_;
    // `kind` reads `request_`, which therefore has to be declared above this.
    Parser parser_{kind(), kMaxHead};
    Buffer buffer_;
    Response response_;
    int64_t sent_at_ = 0;
    // Set by the first byte, be it of an interim answer, and not set back.
    bool answered_ = false;
};

}  // namespace

Client::Client() : Client(ProxySettings::of_process()) {}
Client::Client(ProxySettings proxies) : state_(std::make_shared<State>(std::move(proxies))) {}
Client::~Client() { state_->closing.request(); }

void Client::use(ProxySettings proxies) {
    // Declared before the lock, so that these close after it is released.
    std::vector<State::Kept> old;  // they took another way
    std::lock_guard lock(state_->mutex);
    state_->proxies = std::make_shared<const ProxySettings>(std::move(proxies));
    old.swap(state_->kept);
}

Client& Client::shared() {
    static auto* client = new Client;  // never destroyed: threads may use it until the process ends
    return *client;
}

std::expected<Response, Failure> Client::send(const Request& request, const Cancel& cancel,
                                              const BodySink* sink) {
    if (cancel.requested()) return std::unexpected(Failure{{"Cancelled", {}}, Phase::connect});
    if (request.limits.total.passed()) return std::unexpected(Failure{{"Timeout", {}}, Phase::connect});
    before_blocking(BlockingWork::request_open);
    if (!is_safe_head(request))
        return std::unexpected(Failure{{"InvalidHeader", "A header holds a line break."}, Phase::connect});

    Route route = state_->route(request);
    const bool reuse = request.reuse && !request.resolve;
    // Set once, so the time spent in `take` waiting for a warm-up counts too.
    Deadline connect_end = phase_end(request.limits.connect, request.limits.total);
    // Two rounds at most: the second doesn't ask `take`, so its connection isn't a kept one and
    // can't count as stale.
    for (bool resent = false;; resent = true) {
        std::optional<Connection> connection;
        if (reuse && !resent) connection = state_->take(route.key, connect_end, cancel);
        if (connection && request.allow_address &&
            !request.allow_address(peer_address(connection->fd()).get()))
            connection.reset();  // it was opened for somebody who may go there
        bool kept = connection.has_value();
        if (!kept) {
            auto made = state_->connect(route, request, connect_end, cancel);
            if (!made) {
                Error error = std::move(made).error();
                if (error == "Timeout" && !request.limits.total.passed())
                    error.name = "ConnectionSetupTimedOut";
                return std::unexpected(Failure{std::move(error), Phase::connect});
            }
            connection = std::move(*made);
        }
        Exchange exchange(request, cancel, sink, *connection);
        auto response = exchange.run(route, !resent);
        // Also after an error, such as Stopped. The connection is moved away here, and `exchange`
        // may not use it any more; what is asked of it below lies in its own fields.
        if (exchange.reusable && reuse) state_->keep(route.key, std::move(*connection));
        if (response) return std::move(*response);
        // Not a byte had come, so the sink has seen nothing of an answer that a second one would
        // repeat.
        if (kept && exchange.was_stale(response.error())) {
            trace("http", "a kept connection was stale: {}", response.error().name);
            state_->drop_kept(route.key);
            continue;
        }
        return std::unexpected(Failure{std::move(response).error(), exchange.phase});
    }
}

void Client::warm_up(const Url& url) {
    Request request;
    request.url = url;
    Route route = state_->route(request);
    {
        std::lock_guard lock(state_->mutex);
        bool there = std::any_of(state_->kept.begin(), state_->kept.end(),
                                 [&](const State::Kept& one) { return one.key == route.key; });
        // The insert fails when a warm-up for this key is already on its way.
        if (there || !state_->warming.insert(route.key).second) return;
    }
    auto finish = [state = state_, key = route.key] {
        std::lock_guard lock(state->mutex);
        state->warming.erase(key);
        state->changed.notify_all();
    };
    auto thread = Thread::start("zelk-warm-up", [state = state_, route, request, finish] {
        auto connection = state->connect(route, request, Deadline::in(Limits().connect), state->closing);
        // Before `finish`: the other way round, a waiter in `take` could find neither the key nor
        // the connection and open one of its own.
        if (connection) state->keep(route.key, std::move(*connection));
        finish();
    });
    if (thread) {
        thread->detach();
    } else {
        // If the key stayed, `take` would wait for a connection that never comes, and later
        // warm-ups would return without doing anything.
        finish();
    }
}

}  // namespace zelk::http
