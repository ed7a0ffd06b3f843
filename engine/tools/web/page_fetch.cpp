/*
 * Fetches one page and hands back its decoded body, or the reason why there is none. fetch_page
 * sets up the request, a resolver that vets addresses and a rule that judges redirects; the client
 * then streams the body into a buffer with a size limit. read_answer undoes the content encodings
 * last, under the same limit. The lambdas leave their findings in locals of fetch_page, which are
 * looked at before the client's own error.
 */
#include "engine/tools/web/page_fetch.h"

#include <algorithm>
#include <optional>

#include "base/net/content_decoder.h"
#include "base/net/redirect.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/tools/web/url_policy.h"

namespace zelk::tools {
namespace {

constexpr std::chrono::seconds kLongestHop{60};
constexpr size_t kMostEncodings = 8;

// The client's errors as models know them.
std::string_view fetch_error(std::string_view name) {
    constexpr std::pair<std::string_view, std::string_view> kNames[] = {
        {"HttpHeadersInvalid", "InvalidHttpResponse"},
        {"HttpChunkInvalid", "InvalidHttpResponse"},
        {"HttpBodyCutOff", "UnexpectedClose"},
        {"HttpConnectionClosing", "UnexpectedClose"},
        {"EndOfStream", "UnexpectedClose"},
        {"ConnectionSetupTimedOut", "Timeout"},
        {"StreamStalled", "Timeout"},
        {"TooManyRedirects", "RedirectLimitExceeded"}};
    for (const auto& [ours, theirs] : kNames)
        if (ours == name) return theirs;
    // Names without an entry pass unchanged; run_fetch in web_fetch.cpp relies on that for
    // Cancelled.
    return name;
}

// The encodings in the order in which they were applied; nothing when one of them is unknown.
std::optional<std::vector<std::string_view>> read_encodings(std::string_view header) {
    // The views point into the header's text, which must outlive them.
    std::vector<std::string_view> encodings;
    for (std::string_view part : split(header, ',')) {
        part = trim(part, " \t");
        auto decoder = http::ContentDecoder::make(part);
        if (!decoder) return std::nullopt;
        if (*decoder) encodings.push_back(part);
    }
    if (encodings.size() > kMostEncodings) return std::nullopt;
    return encodings;
}

Result<std::string> decode(const std::vector<std::string_view>& encodings, std::string body) {
    // Undone from last to first: for "gzip, zstd" zstd comes off before gzip. An empty body is
    // left as it is, whatever encodings are named.
    for (size_t i = encodings.size(); i-- > 0 && !body.empty();) {
        auto decoder = TRY(http::ContentDecoder::make(encodings[i]));
        std::string out;
        TRY(decoder->add(body, [&](std::string_view piece) -> Result<void> {
            // Checked before each piece is added, so a small body that unpacks to a huge one stops
            // at 10 MiB, in each layer anew.
            if (out.size() + piece.size() > kLargestPage) return fail("BodyTooLarge");
            out += piece;
            return {};
        }));
        TRY(decoder->finish());
        body = std::move(out);
    }
    return body;
}

Result<FetchedPage> read_answer(const Url& url, const http::Response& answer, std::string body) {
    FetchedPage page{.url = url.text(),
                     .status = answer.status,
                     .content_type = std::string(answer.header("Content-Type")),
                     .body = std::move(body)};
    // Several headers count as one list, in their order: gzip and then zstd give "gzip, zstd".
    for (const http::Header& header : answer.headers)
        if (equal_ignoring_case(header.name, "Content-Encoding"))
            page.content_encoding += (page.content_encoding.empty() ? "" : ", ") + header.value;
    if (!answer.ok()) page.kind = FetchedPage::Kind::refused;
    const auto encodings = read_encodings(page.content_encoding);
    auto decoded = encodings ? decode(*encodings, page.body) : fail("HttpContentEncodingUnsupported");
    if (decoded) {
        page.body = *std::move(decoded);
    } else if (answer.ok()) {
        // A refused page doesn't get here: if its body can't be decoded, it keeps its kind and the
        // bytes as sent. Too much output is an error of its own, not a broken encoding.
        if (decoded.error() == "BodyTooLarge") return std::unexpected(std::move(decoded).error());
        page.kind = encodings ? FetchedPage::Kind::undecodable : FetchedPage::Kind::unknown_encoding;
        page.body.clear();
    }
    return page;
}

std::string_view without_www(std::string_view host) {
    if (host.starts_with("www.") && host.size() > 4) host.remove_prefix(4);
    return host;
}

}  // namespace

Result<FetchedPage> fetch_page(const WebAccess& access, const Url& url, const Cancel& cancel) {
    const auto allows = access.allows ? access.allows : is_public_address;
    http::Request request;
    request.url = url;
    request.headers = {{"User-Agent", "zelk (web_fetch; +" + std::string(config::kHomePage) + ")"},
                       {"Accept", "text/markdown, text/html, */*"},
                       {"Accept-Encoding", "gzip, deflate, zstd"},
                       {"Connection", "close"}};
    request.limits.total = Deadline::in(kLongestHop);
    // The body must arrive encoded, since read_answer tells unknown encodings from broken ones and
    // limits what decoding yields.
    request.decompress = false;
    // Asked once for each hop: no second answer can lead elsewhere.
    request.resolve = [&](const std::string& host, uint16_t port, Deadline deadline,
                          const Cancel& stop) -> Result<std::vector<SocketAddress>> {
        auto found = TRY((access.look_up ? access.look_up : resolve_host)(host, port, deadline, stop));
        if (found.empty()) return fail("NoAddressReturned");
        // One address outside the rule refuses the whole answer, even if the others are public.
        if (!std::ranges::all_of(found, [&](const SocketAddress& one) { return allows(one.get()); }))
            return fail("NonPublicDnsAnswer");
        return found;
    };
    std::string other_site;
    const http::RedirectRule rule = [&](const Url& from, Url& to) -> Result<void> {
        if (!to.user_info.empty()) return fail("CredentialedUrl");
        // The target passes the same check as the first address and becomes https, so a redirect
        // to plain http without a port counts as port 443.
        to = TRY(read_public_url(to.text()));
        if (to.port != from.port) return fail("PortChanged");
        if (without_www(to.host) != without_www(from.host)) {
            other_site = to.text();
            return fail("OtherSite");
        }
        // The limit is for one hop, so a redirect that is followed starts it afresh.
        request.limits.total = Deadline::in(kLongestHop);
        return {};
    };
    http::Client& client = access.client ? *access.client : http::Client::shared();
    std::string body;
    bool too_large = false;
    const http::BodySink sink{.head =
                                  [&](const http::Response& head) {
                                      too_large =
                                          read_number<uint64_t>(head.header("Content-Length")) > kLargestPage;
                                      return !too_large;
                                  },
                              .data =
                                  [&](std::string_view piece) {
                                      // Counted here as well, since the declared length may be
                                      // missing or wrong.
                                      too_large = body.size() + piece.size() > kLargestPage;
                                      if (!too_large) body += piece;
                                      return !too_large;
                                  }};
    auto answer = http::send_following(client, request, rule, cancel, &sink);
    // The rule's refusal also comes back as a failed answer, so the noted site must be looked at
    // first; web_fetch.cpp turns it into advice to the model.
    if (!other_site.empty()) return FetchedPage{.kind = FetchedPage::Kind::other_site, .url = other_site};
    if (too_large) return fail("BodyTooLarge");
    if (!answer) {
        const Error& error = answer.error().error;
        trace("web", "{} failed: {} {}", request.url.host, error.name, error.text);
        return fail(fetch_error(error.name), error.text);
    }
    if (answer->status == 101) return fail("UnsupportedProtocolUpgrade");
    // Redirects that were followed don't end here: this one named no target, or none that could be
    // read.
    if (http::is_redirect_status(answer->status))
        return fail(answer->header("Location").empty() ? "MissingRedirectLocation" : "MalformedLocation");
    return read_answer(request.url, *answer, std::move(body));
}

}  // namespace zelk::tools
