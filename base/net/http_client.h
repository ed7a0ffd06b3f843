#pragma once
#include <chrono>
#include <expected>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/net/http_parser.h"
#include "base/net/url.h"
#include "base/sync/cancel.h"
#include "base/version.h"

struct sockaddr;

namespace zelk {
struct ProxySettings;
struct SocketAddress;
}  // namespace zelk

namespace zelk::http {

constexpr std::string_view kUserAgent = "zelk/" ZELK_VERSION;

// Each limit covers one phase; 0 has none. `total` covers all.
struct Limits {
    std::chrono::milliseconds connect{30'000}, first_byte{120'000}, stall{600'000};
    Deadline total;
    size_t body_bytes = 64 << 20;  // after decompression; a streamed body has no limit
};

struct Request {
    std::string method = "GET";
    Url url;
    Headers headers;  // Host, Content-Length, Accept-Encoding and User-Agent are ours unless given
    std::string_view body;
    Limits limits;
    bool reuse = true;  // may take a kept connection and leave one behind
    // Called for each address before it is connected to; false refuses it (AddressRefused). Such a request
    // goes straight to its server, never through a proxy.
    std::function<bool(const sockaddr&)> allow_address;
    // Finds the addresses in place of the system, once for each connection: what it answered is what is
    // connected to. Such a request too goes straight to its server, on a connection of its own.
    std::function<Result<std::vector<SocketAddress>>(const std::string& host, uint16_t port,
                                                     Deadline deadline, const Cancel& cancel)>
        resolve;
    bool decompress = true;  // false: the body comes as it was sent
    // Called once the whole request has been handed to the connection.
    std::function<void()> sent;
    // In place of `body`: so many bytes of an open file, from its start. BodyLengthMismatch when it has
    // fewer.
    struct FileBody {
        int fd = -1;
        uint64_t size = 0;
    } file = {};
};

struct Response {
    int status{};
    Headers headers;
    std::string body;  // unless it was streamed
    bool ok() const { return status >= 200 && status < 300; }
    std::string_view header(std::string_view name) const { return find_header(headers, name); }
};

// What a failed exchange had reached when it failed, for retries and for words. The errors:
//   connect     UnknownHostName, NameServerFailure, ConnectionRefused, NetworkUnreachable, AddressRefused,
//               ConnectionSetupTimedOut, TlsInitializationFailed, SslCertFileUnusable,
//               CertificateBundleLoadFailure, ProxyConnectFailed, ProxyAuthenticationRequired
//   send, head  HttpConnectionClosing, ConnectionResetByPeer, WriteFailed, Timeout, HttpHeadersInvalid,
//               HttpHeadersOversize, TooManyInterimResponses, UnsupportedTransferEncoding
//   body        HttpBodyCutOff, HttpChunkInvalid, HttpContentInvalid, HttpContentEncodingUnsupported,
//               StreamStalled, BodyTooLarge, Stopped
//   any         Cancelled, Timeout (of the total), LocalAddressGone, OutOfMemory
struct Failure {
    Error error;
    enum class Phase { connect, send, first_byte, body } phase{};
};

// Takes the answer's pieces, decompressed, as they come; false ends the exchange (error `Stopped`).
struct BodySink {
    std::function<bool(const Response& head)> head;  // before the first piece; may be empty
    std::function<bool(std::string_view piece)> data;
};

// HTTP/1.1 with TLS, kept connections, proxies from the environment (never for loopback), gzip, deflate and
// zstd. No redirect is followed. Any thread may use one client, for many exchanges at once.
class Client {
public:
    Client();
    explicit Client(ProxySettings proxies);
    ~Client();
    static Client& shared();          // made at first use
    void use(ProxySettings proxies);  // from the next request on

    std::expected<Response, Failure> send(const Request& request, const Cancel& cancel,
                                          const BodySink* sink = nullptr);
    // Connects ahead of the request, so that it finds the connection open. Returns at once.
    void warm_up(const Url& url);

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace zelk::http
