/*
 * Fetches the files of an upgrade over the shared HTTP client. Both public functions go through
 * get, which sets the limits and judges each redirect; one returns the body whole, the other hands
 * it on in pieces through a sink. The exact network error goes to the trace, while callers see a
 * few error names that they can turn into messages.
 */
#include "base/upgrade/fetch.h"

#include "base/net/http_client.h"
#include "base/net/redirect.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk::upgrade {
namespace {

constexpr int kMostHops = 3;

// What comes over TLS stays there, and only this machine's own server may do without.
Result<void> stays_safe(const Url& from, Url& to) {
    // A step to https is fine from anywhere. A step to http passes only from http to the same host
    // and port, so https never falls back to http.
    if (to.scheme == "https" || (from.scheme == "http" && to.host == from.host && to.port == from.port))
        return {};
    return fail("UnsafeRedirect");
}

std::expected<http::Response, Error> get(const std::string& address, size_t most, const Cancel& cancel,
                                         const http::BodySink* sink) {
    http::Request request;
    request.url = TRY(Url::parse(address));
    // The bytes have to arrive as they are published, because the installer compares their
    // checksum.
    request.decompress = false;
    request.limits.first_byte = request.limits.stall = std::chrono::seconds(30);
    request.limits.body_bytes = most;
    int hops = 0;
    const auto rule = [&](const Url& from, Url& to) {
        // Counts before it compares: three redirects are followed, the fourth is refused.
        return ++hops > kMostHops ? fail("TooManyRedirects") : stays_safe(from, to);
    };
    auto answer = http::send_following(http::Client::shared(), request, rule, cancel, sink);
    if (answer) return std::move(*answer);
    trace("upgrade", "{}: {}", address, answer.error().error.name);
    return std::unexpected(answer.error().error);
}

}  // namespace

Result<std::string> fetch_small(const std::string& address, size_t most, const Cancel& cancel) {
    auto answer = get(address, most, cancel, nullptr);
    // Cancelled keeps its name, so that the user's own stop isn't reported as a failure of the
    // network.
    if (!answer && answer.error() == "Cancelled") return fail("Cancelled");
    if (!answer || answer->status != 200) return fail("FetchFailed");
    return std::move(answer->body);
}

Result<void> fetch_large(const std::string& address,
                         const std::function<Result<void>(std::string_view piece, uint64_t size)>& take,
                         const Cancel& cancel) {
    uint64_t size = 0;
    // Starts as success and then holds what `take` said about the latest piece. It outlives the
    // sink, whose functions refer to it.
    Result<void> taken;
    const http::BodySink sink{.head =
                                  [&](const http::Response& head) {
                                      // A length that is missing or no number becomes 0, which
                                      // stands for unknown.
                                      size = read_number<uint64_t>(head.header("Content-Length")).value_or(0);
                                      // The page that comes with an error status is no part of the
                                      // file and must not reach `take`.
                                      return head.status == 200;
                                  },
                              .data =
                                  [&](std::string_view piece) {
                                      taken = take(piece, size);
                                      return taken.has_value();
                                  }};
    const auto answer = get(address, 0, cancel, &sink);
    // Comes first: when `take` refuses a piece, the transfer is broken off as well, and its own
    // reason says more than DownloadFailed.
    if (!taken) return taken;
    if (!answer && answer.error() == "Cancelled") return fail("Cancelled");
    if (!answer || answer->status != 200) return fail("DownloadFailed");
    return {};
}

}  // namespace zelk::upgrade
