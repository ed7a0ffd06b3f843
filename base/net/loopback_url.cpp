/*
 * Decides whether a text names a plain http address on this machine. One check takes the URL apart
 * and names the rule that it breaks; the other compares an origin with one fixed shape and answers
 * only yes or no.
 */
#include "base/net/loopback_url.h"

#include <algorithm>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/number.h"

namespace zelk {

Result<void> check_loopback_url(std::string_view text) {
    auto invalid = [] { return fail("InvalidUrl", "it is not a valid URL"); };
    if (std::ranges::any_of(text, [](char c) { return (unsigned char)c <= ' ' || c == 0x7f; }))
        return invalid();
    size_t colon = text.find(':');
    if (colon == text.npos || colon == 0) return invalid();
    std::string_view scheme = text.substr(0, colon), rest = text.substr(colon);
    bool web = rest.starts_with("://");
    auto url = Url::parse("http" + std::string(rest));  // the scheme is judged below
    if (web && !url) return invalid();
    if (!web || !equal_ignoring_case(scheme, "http")) return fail("NotHttp", "it is not an http:// address");
    if (!url->user_info.empty()) return fail("HasCredentials", "it has a user name or password");

    std::string_view authority = rest.substr(3, rest.find_first_of("/?#", 3) - 3);
    authority.remove_prefix(authority.find('@') + 1);  // an empty user name
    // In "[::1]:3000" the search starts at the bracket, index 4, and finds the colon at 5, not one
    // inside the address.
    size_t host_end = authority.starts_with('[') ? authority.find(']') : 0;
    size_t port = authority.find(':', host_end);
    if (port == authority.npos) return fail("NoPort", "it has no port");
    if (port + 1 == authority.size()) return invalid();
    if (url->host != "localhost" && url->host != "127.0.0.1" && url->host != "::1")
        return fail("HostNotLoopback", "its host is not a loopback address");
    return {};
}

bool is_loopback_origin(std::string_view text) {
    constexpr std::string_view kStart = "http://127.0.0.1:";
    const std::string_view port = text.substr(std::min(text.size(), kStart.size()));
    if (!text.starts_with(kStart) || !std::ranges::all_of(port, is_digit)) return false;
    // The digits check lets an empty port come this far; a port that can't be read counts as 0 and
    // fails the bound.
    return read_number<uint16_t>(port).value_or(0) >= 1024;
}

}  // namespace zelk
