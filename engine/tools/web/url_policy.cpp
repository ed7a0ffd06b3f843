/*
 * Decides which addresses may be fetched, in two stages. read_public_url takes the text apart,
 * refuses what programs could read in different ways, and builds an https address with its host in
 * lower case; numeric hosts are judged by their number, names by their spelling. is_public_address
 * applies the same number rules later to what a name resolved to. Refusals are error names, which
 * url_refusal turns into words for the model.
 */
#include "engine/tools/web/url_policy.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "base/contains.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/hex.h"

namespace zelk::tools {
namespace {

using std::string_view;

constexpr size_t kLongestUrl = 2000;

bool is_control(char c) { return static_cast<unsigned char>(c) < ' ' || c == 0x7f; }

// The address is in host byte order; bits is the length of the prefix and must be 1 to 32, as the
// shift in is_public4 would be undefined for 0.
struct Network4 {
    uint32_t address;
    int bits;
};
// Special, private, or nobody's.
constexpr Network4 kNotPublic4[]{{0x00000000, 8},  {0x0a000000, 8},  {0x64400000, 10}, {0x7f000000, 8},
                                 {0xa9fe0000, 16}, {0xac100000, 12}, {0xc0000000, 24}, {0xc0000200, 24},
                                 {0xc0586300, 24}, {0xc0a80000, 16}, {0xc6120000, 15}, {0xc6336400, 24},
                                 {0xcb007100, 24}, {0xe0000000, 3}};

bool is_public4(uint32_t address) {
    return std::ranges::none_of(kNotPublic4, [&](const Network4& network) {
        return (address ^ network.address) >> (32 - network.bits) == 0;
    });
}

bool is_public6(const in6_addr& address) {
    const uint8_t* bytes = address.s6_addr;
    auto begins = [&](std::initializer_list<uint8_t> start) {
        return std::equal(start.begin(), start.end(), bytes);
    };
    if (begins({0, 0x64, 0xff, 0x9b, 0, 0, 0, 0, 0, 0, 0, 0})) {  // an IPv4 address behind a translator
        uint32_t inner;
        std::memcpy(&inner, bytes + 12, 4);
        return is_public4(ntohl(inner));
    }
    // Only 2000::/3 can pass from here on, so loopback, fc00::, fe80::, multicast and IPv4-mapped
    // addresses are refused without being listed.
    const bool is_unicast = (bytes[0] & 0xe0) == 0x20;
    const bool is_special = (begins({0x20, 0x01}) && bytes[2] < 2) || begins({0x20, 0x01, 0x0d, 0xb8}) ||
                            begins({0x20, 0x02}) || (bytes[0] == 0x3f && (bytes[1] & 0xf0) == 0xf0);
    return is_unicast && !is_special;
}

// The test for empty text matters: all_of is true of nothing, and read_port counts on "" being
// refused.
bool all_digits(string_view text) { return !text.empty() && std::ranges::all_of(text, is_digit); }

// The four numbers of an address; nothing for a name. What some programs read as an address and others don't
// is refused.
Result<std::optional<uint32_t>> read_address4(const std::vector<string_view>& labels) {
    uint32_t address = 0;
    for (size_t i = 0; i < labels.size(); ++i) {
        const string_view label = labels[i];
        if (i == 4) return fail("InvalidIpv4");
        if (label.empty()) return std::nullopt;
        // Stands before the digit test, so that 0x7f and 0177 both stop here; a lone 0 is fine.
        if (label.size() > 1 && label[0] == '0') return fail("InvalidIpv4");
        if (!all_digits(label)) return std::nullopt;
        unsigned value = 0;
        // Four digits are enough to tell that a label is too long, and keep value from
        // overflowing.
        for (char c : label.substr(0, 4)) value = value * 10 + static_cast<unsigned>(c - '0');
        if (label.size() > 3 || value > 255) return fail("InvalidIpv4");
        address = address << 8 | value;
    }
    if (labels.size() == 4) return address;
    if (labels.size() > 1) return fail("InvalidIpv4");
    return std::nullopt;
}

// Expects lower case and no final dot, as read_public_url has made them.
bool is_private_name(string_view name) {
    static constexpr string_view kNames[]{"localhost", "localhost.localdomain", "metadata.google.internal",
                                          "metadata.goog"};
    static constexpr string_view kEndings[]{".localhost", ".local", ".localdomain", ".internal"};
    return contains(kNames, name) || std::ranges::any_of(kEndings, [&](string_view ending) {
               return name.size() > ending.size() && name.ends_with(ending);
           });
}

Result<void> check_name(string_view host) {
    const std::vector<string_view> labels = split(host, '.');
    const auto address = TRY(read_address4(labels));
    if (address) {
        if (!is_public4(*address)) return fail("NonPublicAddress");
        return {};
    }
    const auto numbers = std::ranges::count_if(labels, all_digits);
    // Catches what read_address4 left as a name: 1.2.3.x has four labels with a number among them,
    // a..org an empty one. 123.com passes, with one number in two labels.
    const bool like_address = host.size() > 1 && (host.contains("0x") || contains(labels, string_view()) ||
                                                  (labels.size() > 1 && numbers == std::ssize(labels)) ||
                                                  (labels.size() == 4 && numbers > 0));
    if (like_address) return fail("InvalidIpv4");
    if (labels.size() == 1) return fail("SingleLabelHost");
    for (string_view label : labels) {
        const bool fits =
            !label.empty() && label.size() <= 63 && label[0] != '-' && !label.ends_with('-') &&
            std::ranges::all_of(label, [](char c) { return is_letter_or_digit(c) || c == '-'; });
        if (!fits) return fail("MalformedHost");
    }
    if (is_private_name(host)) return fail("NonPublicAddress");
    return {};
}

Result<void> check_address6(const std::string& host) {
    in6_addr address;
    // c_str() ends at a NUL, but read_public_url has refused control bytes by then.
    if (::inet_pton(AF_INET6, host.c_str(), &address) != 1) return fail("MalformedHost");
    if (!is_public6(address)) return fail("NonPublicAddress");
    return {};
}

std::string_view host_error(HostError error) {
    switch (error) {
        case HostError::zone_in_brackets: return "ScopeIdRejected";
        case HostError::percent_in_host: return "PercentEncodedHost";
        case HostError::non_ascii_host: return "UnicodeHost";
        default: return "MalformedHost";
    }
}

Result<uint16_t> read_port(string_view text) {
    unsigned port = 0;
    // Held at 65536, so a long row of digits can't wrap round to a valid port. Other characters
    // give a meaningless sum, which all_digits then refuses.
    for (char c : text) port = std::min(port * 10 + static_cast<unsigned>(c - '0'), 65536u);
    if (!all_digits(text) || port > 65535) return fail("InvalidPort");
    return static_cast<uint16_t>(port);
}

Result<std::string> read_target(string_view text) {
    // The fragment goes first, so a space in it doesn't count. What remains may be empty or start
    // with a query, hence the slash: ?q=1 becomes /?q=1.
    text = text.substr(0, text.find('#'));
    if (text.contains(' ')) return fail("RequestTargetWhitespace");
    std::string target = text.starts_with('/') ? "" : "/";
    // The two bytes of é come out as %C3%A9; escapes already there are kept.
    for (char c : text)
        if (static_cast<signed char>(c) < 0)
            target += fmt::format("%{:02X}", static_cast<unsigned char>(c));
        else
            target += c;
    return target;
}

}  // namespace

Result<Url> read_public_url(string_view text) {
    if (text.empty()) return fail("EmptyUrl");
    if (text.size() > kLongestUrl) return fail("UrlTooLong");
    if (std::ranges::any_of(text, is_control)) return fail("ControlByte");
    for (size_t at = 0; (at = text.find('%', at)) != text.npos; ++at)
        if (!is_any_hex(text.substr(at + 1, 2), 2, 2)) return fail("MalformedPercentEncoding");
    if (text.starts_with(' ') || text.ends_with(' ')) return fail("RequestTargetWhitespace");

    const string_view scheme = web_scheme(text);
    if (scheme.empty()) return fail("UnsupportedScheme");
    text.remove_prefix(scheme.size() + 3);
    // Cut off before the search for @, so that one in the path, as in /@x, is allowed.
    string_view authority = text.substr(0, text.find_first_of("/?#"));
    const string_view rest = text.substr(authority.size());
    if (authority.contains('@')) return fail("CredentialedUrl");
    // Some programs read a backslash as a slash and would see another host.
    if (authority.find_first_of(" \\") != authority.npos) return fail("MalformedHost");
    const auto length = host_length(authority);
    if (!length) return fail(host_error(length.error()));
    string_view host = authority.substr(0, *length);
    if (host.empty() || host == "[]") return fail("MissingHost");
    const string_view after = authority.substr(*length);

    Url url{.scheme = "https", .port = 443};
    if (!after.empty()) url.port = TRY(read_port(after.substr(1)));
    // http with :80 written out moves to 443, while http with 8080 and https with 80 keep their
    // ports.
    if (scheme.size() == 4 && url.port == 80) url.port = 443;  // "http" without a port of its own
    const bool is_address6 = host.starts_with('[');
    if (is_address6)
        host = host.substr(1, host.size() - 2);
    else if (host.size() > 1 && host.ends_with('.'))
        host.remove_suffix(1);
    url.host = lower_ascii(host);
    TRY(is_address6 ? check_address6(url.host) : check_name(url.host));
    url.target = TRY(read_target(rest));
    return url;
}

string_view url_refusal(const Error& error) {
    // The figure repeats kLongestUrl and must change with it.
    if (error == "UrlTooLong") return "web_fetch field \"url\" must be at most 2000 bytes";
    if (error == "EmptyUrl") return "web_fetch field \"url\" must not be empty";
    if (error == "UnsupportedScheme") return "web_fetch url must start with http:// or https://";
    if (error == "MissingHost") return "web_fetch url must include a host";
    if (error == "CredentialedUrl") return "web_fetch refuses credential-bearing URLs";
    if (error == "SingleLabelHost" || error == "NonPublicAddress")
        return "web_fetch only fetches known public HTTP(S) URLs";
    return "web_fetch url is malformed";
}

// Socket addresses are in network byte order, hence ntohl. Families other than IPv4 and IPv6
// aren't public.
bool is_public_address(const sockaddr& address) {
    if (address.sa_family == AF_INET)
        return is_public4(ntohl(reinterpret_cast<const sockaddr_in&>(address).sin_addr.s_addr));
    return address.sa_family == AF_INET6 &&
           is_public6(reinterpret_cast<const sockaddr_in6&>(address).sin6_addr);
}

}  // namespace zelk::tools
