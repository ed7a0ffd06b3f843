/*
 * Reads what a server says in WWW-Authenticate headers and words the messages about refused
 * logins. challenges_of() joins several headers into one text of the form that read_challenge()
 * takes, and that one keeps the values as they were sent. They are checked and shortened only when
 * a describe function puts them into a sentence, so whoever uses the fields directly has raw text
 * from the server.
 */
#include "engine/extensions/mcp/auth/challenge.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/sync/date.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/plain_name.h"

namespace zelk::extensions::mcp {
namespace {

constexpr size_t kMostCodeBytes = 64, kMostNameShown = 160, kMostDescriptionBytes = 240;

// Nothing where it isn't one: it goes to the model and into lists.
std::string_view error_code(std::string_view text) {
    return is_plain_name(text, kMostCodeBytes, "-.") ? text : std::string_view();
}

}  // namespace

static std::string moment(int64_t at_ms) {
    static constexpr std::string_view kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                   "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    // 0 stands for an unknown time and adds nothing to the sentence, as does a time that can't be
    // converted. Months count from 1: 3 takes index 2, "Mar".
    const auto time = at_ms ? local_time(at_ms) : std::nullopt;
    return time ? fmt::format(" on {} {} at {:02}:{:02}", kMonths[time->month - 1], time->day, time->hour,
                              time->minute)
                : std::string();
}

// A word followed by '=' is a parameter, any other is a scheme. In `Basic realm="x", Bearer
// error="invalid_token"` the realm is read and dropped because `bearer` is still false; the error
// is kept.
BearerChallenge read_challenge(std::string_view header) {
    BearerChallenge challenge;
    bool bearer = false, seen = false;
    size_t at = 0;
    auto skip = [&](std::string_view any) {
        // With nothing left to find, `at` becomes the size of the header, which ends the loop.
        at = std::min(header.find_first_not_of(any, at), header.size());
    };
    for (skip(", \t\r\n"); at < header.size(); skip(", \t\r\n")) {
        const size_t end = std::min(header.find_first_of("=, \t\r\n", at), header.size());
        const std::string name = lower_ascii(header.substr(at, end - at));
        at = end;
        if (at >= header.size() || header[at] != '=') {  // a scheme; only the first Bearer counts
            // Another scheme behind Bearer ends the reading, so that its parameters don't
            // overwrite those of Bearer.
            if (seen) break;
            bearer = seen = name == "bearer";
            continue;
        }
        std::string value;
        if (++at < header.size() && header[at] == '"') {
            // Commas and spaces belong to a quoted value, and a backslash takes the next character
            // as it is. Without a closing quote the value runs to the end; `at` is then one past
            // the size until skip() brings it back.
            for (++at; at < header.size() && header[at] != '"'; ++at) {
                if (header[at] == '\\' && at + 1 < header.size()) ++at;
                value += header[at];
            }
            ++at;
        } else {
            const size_t stop = std::min(header.find_first_of(", \t\r\n", at), header.size());
            value = header.substr(at, stop - at);
            at = stop;
        }
        // Checked only now: the value of another scheme has to be stepped over too, or its words
        // would pass for schemes.
        if (!bearer) continue;
        if (name == "resource_metadata") challenge.metadata_url = value;
        if (name == "scope") challenge.scope = value;
        if (name == "error") challenge.error = value;
        if (name == "error_description") challenge.description = value;
    }
    return challenge;
}

std::string challenges_of(const http::Headers& headers) {
    std::string all;
    // Joined by a comma and a space, which read_challenge() skips between parameters.
    for (const auto& [name, value] : headers)
        if (equal_ignoring_case(name, "WWW-Authenticate")) all.append(all.empty() ? "" : ", ").append(value);
    return all;
}

std::string describe_refused_login(std::string_view server, const BearerChallenge& challenge, int64_t at_ms) {
    std::string quoted;
    for (char c : challenge.description) {
        // Escaped so that a quote from the server can't seem to end the quoted part.
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    std::string why(error_code(challenge.error));
    if (!quoted.empty()) {
        if (!why.empty()) why += ": ";
        why += '"' + short_line(quoted, kMostDescriptionBytes) + '"';
    }
    return fmt::format("{} refused the saved login{}{}", short_line(server, kMostNameShown),
                       why.empty() ? "" : " (" + why + ")", moment(at_ms));
}

std::string describe_wanted_access(std::string_view server) {
    return short_line(server, kMostNameShown) + " asks for more access";
}

std::string describe_refused_renewal(std::string_view code, int status, int64_t at_ms) {
    // 400 is the usual status of a refused token request and tells nothing, and 0 means there is
    // none. A 401 with a code gives "HTTP 401, invalid_client".
    std::string why = status && status != 400 ? fmt::format("HTTP {}", status) : "";
    code = error_code(code);
    if (!code.empty()) why.append(why.empty() ? "" : ", ").append(code);
    return "The sign-in server refused to renew the saved login" +
           (why.empty() ? std::string() : " (" + why + ")") + moment(at_ms);
}

}  // namespace zelk::extensions::mcp
