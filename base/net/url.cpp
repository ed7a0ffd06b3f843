/*
 * Takes web addresses apart, writes them back in one normal form, and judges hosts, ports and link
 * texts. Url::parse cuts from the outside in: scheme, authority, user info, host, port, then the
 * target, whose bytes it encodes where needed, so that text() can be parsed again with the same
 * result. The link check reads hosts more loosely, since it must find a host even in text that
 * parse refuses. The functions share no state.
 */
#include "base/net/url.h"

#include <arpa/inet.h>

#include <algorithm>
#include <optional>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"

namespace zelk {
namespace {

// Setting bit 0x20 turns "A" (0x41) into "a" (0x61), so both cases give 10. No hex digit: -1.
int hex_value(char c) {
    if (is_digit(c)) return c - '0';
    char lower = static_cast<char>(c | 0x20);
    return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

bool is_percent_code(std::string_view text) {  // text begins with the "%"
    return text.size() >= 3 && hex_value(text[1]) >= 0 && hex_value(text[2]) >= 0;
}

// The range is checked after each digit, so the value never gets beyond 655359 and can't overflow.
// "65536" fails at its last digit; no digits at all fail too.
std::optional<uint16_t> port_number(std::string_view digits) {
    unsigned value = 0;
    if (digits.empty()) return {};
    for (char c : digits) {
        if (!is_digit(c)) return {};
        value = value * 10 + static_cast<unsigned>(c - '0');
        if (value > 65535) return {};
    }
    return static_cast<uint16_t>(value);
}

constexpr char kHexDigits[] = "0123456789ABCDEF";

void append_percent_code(std::string& out, char c) {
    // A plain char may be negative and would index outside the table. 0xC3 gives 12 and 3: "%C3".
    auto byte = static_cast<unsigned char>(c);
    out += '%';
    out += kHexDigits[byte >> 4];
    out += kHexDigits[byte & 15];
}

}  // namespace

Result<Url> Url::parse(std::string_view text) {
    auto invalid = [](const char* why) { return fail("InvalidUrl", why); };
    for (char c : text)
        if (static_cast<unsigned char>(c) <= ' ' || c == 0x7f || c == '\\')
            return invalid("The address holds a space, a control character or a backslash.");

    std::string_view scheme = web_scheme(text);
    if (scheme.empty()) return invalid("The address doesn't begin with http:// or https://.");
    Url url;
    url.scheme = lower_ascii(scheme);
    text.remove_prefix(scheme.size() + 3);

    // The authority must be cut off first, or an "@" or ":" in the path or query would be taken
    // for part of it.
    size_t end = std::min(text.find_first_of("/?#"), text.size());
    std::string_view authority = text.substr(0, end), rest = text.substr(end);
    if (size_t at = authority.rfind('@'); at != authority.npos) {
        url.user_info = authority.substr(0, at);
        authority.remove_prefix(at + 1);
    }

    std::string_view after;
    if (authority.starts_with('[')) {
        // Also makes sure that only a ":" can follow the bracket. "[::1]:80" has length 5, which
        // leaves "::1" without the brackets.
        auto length = host_length(authority);
        if (!length) return invalid("The address has a malformed host.");
        url.host = lower_ascii(authority.substr(1, *length - 2));
        // host_length() looks only at the characters: "[12]" gets past it and fails here.
        in6_addr address;
        if (inet_pton(AF_INET6, url.host.c_str(), &address) != 1)
            return invalid("The address has a malformed host.");
        after = authority.substr(*length);
    } else {
        size_t colon = std::min(authority.find(':'), authority.size());
        url.host = lower_ascii(authority.substr(0, colon));
        after = authority.substr(colon);
        // Underscores are no host name's, but local networks use them.
        for (char c : url.host)
            if (!is_letter_or_digit(c) && c != '-' && c != '.' && c != '_')
                return invalid("The address has a malformed host.");
        if (url.host.empty() || url.host.size() > 254) return invalid("The address has no usable host.");
    }
    url.port = url.secure() ? 443 : 80;
    // In both branches `after` is empty or begins with the ":". A lone ":" leaves no digits and is
    // refused.
    if (!after.empty()) {
        auto port = port_number(after.substr(1));
        if (!port) return invalid("The address has a malformed port.");
        url.port = *port;
    }

    // The fragment goes before the percent codes are checked, so a broken code in it does no harm.
    rest = rest.substr(0, rest.find('#'));
    url.target.clear();
    if (!rest.starts_with('/')) url.target = "/";
    // Codes already there are checked and copied, not encoded again: the bytes C3 A9 followed by
    // "%20" become "%C3%A9%20".
    for (size_t i = 0; i < rest.size(); ++i) {
        if (rest[i] == '%' && !is_percent_code(rest.substr(i)))
            return invalid("The address has a broken percent code.");
        if (static_cast<unsigned char>(rest[i]) >= 0x80) {
            append_percent_code(url.target, rest[i]);
        } else {
            url.target += rest[i];
        }
    }
    return url;
}

std::string Url::authority() const {
    // Only an IPv6 host can hold a ":" after parse(), and it needs its brackets back to keep the
    // port apart.
    std::string out = host.find(':') == host.npos ? host : "[" + host + "]";
    if (port != (secure() ? 443 : 80)) out += ":" + std::to_string(port);
    return out;
}

std::string Url::text() const { return scheme + "://" + authority() + target; }

bool is_loopback_host(std::string_view host) {
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    if (host == "::1") return true;
    constexpr std::string_view kName = "localhost";
    // The dot before the name tells "api.localhost" from "notlocalhost".
    if (host.size() >= kName.size() && equal_ignoring_case(host.substr(host.size() - kName.size()), kName))
        return host.size() == kName.size() || host[host.size() - kName.size() - 1] == '.';
    in_addr address;
    // inet_pton() wants all four numbers, so "127.1" is no loopback here. In host byte order the
    // first number is the top byte.
    return inet_pton(AF_INET, std::string(host).c_str(), &address) == 1 &&
           (ntohl(address.s_addr) >> 24) == 127;
}

bool has_malformed_authority(std::string_view url) {
    size_t start = url.find("://");
    if (start == url.npos) return false;
    std::string_view host = url.substr(start + 3);
    host = host.substr(0, host.find_first_of("/?#"));
    if (size_t at = host.rfind('@'); at != host.npos) host.remove_prefix(at + 1);
    if (host.starts_with('[')) {
        size_t close = host.find(']');
        if (close == host.npos || close == 1) return true;
        std::string_view after = host.substr(close + 1);
        // A bracketed host's port goes through port_number(), so here the range counts too:
        // "[::1]:65536" is malformed.
        return !after.empty() && (after[0] != ':' || !port_number(after.substr(1)));
    }
    size_t colon = host.rfind(':');
    if (colon == host.npos) return false;
    // Only the digits: what reads the address next knows the range.
    return colon + 1 == host.size() || host.find_first_not_of("0123456789", colon + 1) != host.npos;
}

// The result points into `text` and must not outlive it.
std::string_view web_scheme(std::string_view text) {
    for (std::string_view start : {"https://", "http://"})
        if (starts_ignoring_case(text, start)) return text.substr(0, start.size() - 3);
    return {};
}

// As browsers find it, in whatever they would open; without "www.". Empty: there is none.
static std::string shown_host(std::string_view address) {
    const size_t slashes = address.find("//");
    if (slashes == address.npos) return {};
    if (slashes > 0 && address.find_first_of(":/?#") + 1 != slashes) return {};
    address.remove_prefix(slashes + 2);
    // A backslash ends the host as well, and before the "@" is looked for: "//a\@b" leads to "a".
    address = address.substr(0, address.find_first_of("/?#\\ \t\n,;)\"'<>"));
    // Without an "@", npos + 1 wraps to 0 and nothing is removed.
    address.remove_prefix(address.rfind('@') + 1);
    // In a bracketed host the search starts at the "]", past the colons of the address.
    address = address.substr(0, address.find(':', address.starts_with('[') ? address.find(']') : 0));
    std::string host = lower_ascii(address);
    // The ellipsis that ends a shortened link text is three bytes in UTF-8, and all of them must
    // go.
    while (host.ends_with('.') || host.ends_with("…"))
        host.resize(host.size() - (host.back() == '.' ? 1 : 3));
    return host.starts_with("www.") ? host.substr(4) : host;
}

std::string undisclosed_target(std::string_view text, std::string_view target) {
    const auto word = std::ranges::find_if(text, is_letter_or_digit);  // behind signs that may not even show
    text.remove_prefix(static_cast<size_t>(word - text.begin()));
    const bool www = equal_ignoring_case(text.substr(0, 4), "www.");
    // A text like "our bank" names no address, so there is nothing to compare.
    if (!www && web_scheme(text).empty()) return {};
    const std::string real = shown_host(target);
    if (real.empty()) return one_line(target, 60);
    return real == shown_host(www ? std::string("//").append(text) : std::string(text)) ? ""
                                                                                        : printable(real);
}

// Expects the authority alone: a "/" in an unbracketed host is a bad character. An empty host
// gives 0, not an error. Underscores are refused here, though Url::parse lets them through.
std::expected<size_t, HostError> host_length(std::string_view authority) {
    if (authority.starts_with('[')) {
        size_t close = authority.find(']');
        if (close == authority.npos) return std::unexpected(HostError::missing_close_bracket);
        for (char c : authority.substr(1, close - 1)) {
            if (c == '%') return std::unexpected(HostError::zone_in_brackets);
            if (hex_value(c) < 0 && c != '.' && c != ':')
                return std::unexpected(HostError::bad_char_in_brackets);
        }
        if (close + 1 < authority.size() && authority[close + 1] != ':')
            return std::unexpected(HostError::junk_after_bracket);
        return close + 1;
    }
    std::string_view host = authority.substr(0, authority.find(':'));
    for (char c : host) {
        if (c == '%') return std::unexpected(HostError::percent_in_host);
        if (static_cast<unsigned char>(c) >= 0x80) return std::unexpected(HostError::non_ascii_host);
        if (!is_letter_or_digit(c) && c != '-' && c != '.')
            return std::unexpected(HostError::bad_char_in_host);
    }
    return host.size();
}

std::string without_slashes(std::string address) {
    while (address.ends_with('/')) address.pop_back();
    return address;
}

// The "%" is encoded too unless `also_plain` holds it, which is what lets percent_decode() give
// the same text back.
std::string percent_encode(std::string_view text, std::string_view also_plain) {
    std::string out;
    out.reserve(text.size());
    for (char c : text) {
        if (is_letter_or_digit(c) || also_plain.find(c) != also_plain.npos) {
            out += c;
        } else {
            append_percent_code(out, c);
        }
    }
    return out;
}

Result<std::string> percent_decode(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (c == '%') {
            if (!is_percent_code(text.substr(i))) return fail("InvalidUrl", "A percent code is broken.");
            // "%2f" gives 2 << 4 | 15 = 47, the "/". The loop's own step passes the third
            // character.
            c = static_cast<char>(hex_value(text[i + 1]) << 4 | hex_value(text[i + 2]));
            i += 2;
        }
        // Checked after decoding, so it catches "%00" as well as a bare NUL.
        if (!c) return fail("InvalidUrl", "A NUL can't stand in an address.");
        out += c;
    }
    return out;
}

}  // namespace zelk
