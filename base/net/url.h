#pragma once
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

// An absolute http or https address, taken apart. Anything else is InvalidUrl: spaces and control characters,
// a backslash, broken percent codes, a port out of range.
struct Url {
    std::string scheme, user_info, host;  // scheme and host in lower case; an IPv6 host without its brackets
    uint16_t port{};                      // the scheme's own where none is written
    std::string target = "/";             // path and query, without the fragment

    bool secure() const { return scheme == "https"; }
    std::string authority() const;  // host, and the port unless it is the scheme's own
    std::string text() const;       // without user_info
    static Result<Url> parse(std::string_view text);
};

bool is_loopback_host(std::string_view host);  // localhost, *.localhost, 127.0.0.0/8, ::1

// True when the text has an authority ("scheme://host:port") whose port or bracketed host is malformed. For
// addresses of any scheme, beside whatever else reads them.
bool has_malformed_authority(std::string_view url);

// "http" or "https" as the text writes it, when it begins with that and "://"; else empty.
std::string_view web_scheme(std::string_view text);

// Where a link leads whose text names another place: the host of its target, when the text is a web address
// of another one. A target without a host is given itself. Empty: the text hides nothing.
std::string undisclosed_target(std::string_view text, std::string_view target);

// The length of the host (brackets included) at the start of an authority, or why it is none.
enum class HostError {
    missing_close_bracket,
    zone_in_brackets,
    bad_char_in_brackets,
    junk_after_bracket,
    percent_in_host,
    bad_char_in_host,
    non_ascii_host,
};
std::expected<size_t, HostError> host_length(std::string_view authority);

std::string without_slashes(std::string address);  // at its end
std::string percent_encode(std::string_view text, std::string_view also_plain = "-._~");
Result<std::string> percent_decode(std::string_view text);  // InvalidUrl on a broken code or NUL

}  // namespace zelk
