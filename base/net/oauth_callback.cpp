/*
 * Reads one HTTP request from a browser, decides by the rules whether it may carry the result of a
 * sign-in, and writes the replies. read_callback goes one of three ways: a posted form, a call by
 * a page's script, or a plain GET. It hands back the target or form body undecoded, and
 * query_value then takes single values out of a query or form. Each reply announces that the
 * connection closes, so a connection serves one request.
 */
#include "base/net/oauth_callback.h"

#include <charconv>

#include "base/crypto/secret.h"
#include "base/net/http_server.h"
#include "base/text/base64.h"
#include "base/text/cut.h"

namespace zelk::oauth {
namespace {

// Browsers may open spare connections and send nothing on them, so the wait for a request is
// short, while a reply gets more time.
constexpr int64_t kRequestMs = 250, kReplyMs = 30'000;
constexpr size_t kMaxHead = 16 << 10, kMaxForm = 8192;
constexpr std::string_view kFormType = "application/x-www-form-urlencoded";

constexpr std::string_view kIcon =
    R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 180 180">)"
    R"(<rect width="180" height="180" rx="37" fill="#08090a"/>)"
    R"(<rect x="1.5" y="1.5" width="177" height="177" rx="35.5" fill="none" stroke="#27272a" stroke-width="3"/>)"
    R"(<path d="M54 52h72v16l-46 44h46v16H54v-16l46-44H54z" fill="#fff"/></svg>)";

// Styles and icon are part of the page because the Content-Security-Policy in write_callback_reply
// loads nothing from elsewhere; a script added here wouldn't run.
constexpr std::string_view kPage = R"(<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width,initial-scale=1">
<meta name="theme-color" content="#08090a">
<link rel="icon" href="data:image/svg+xml;base64,@@ICON@@">
<title>Zelk by Brantel</title>
<style>
:root{color-scheme:dark}
*{box-sizing:border-box}
body{margin:0;min-height:100vh;display:flex;flex-direction:column;background:#08090a;color:#ededed;font:15px/1.6 system-ui,sans-serif}
::selection{background:#ededed;color:#08090a}
main{flex:1;display:flex;flex-direction:column;align-items:center;justify-content:center;text-align:center;padding:32px 24px}
.brand{font-size:34px;font-weight:800;letter-spacing:-.045em;margin-bottom:28px}
h1{margin:0 0 6px;font-size:22px;font-weight:700;letter-spacing:-.02em}
p{margin:0;color:#a1a1a1}
footer{padding:32px 32px 40px;font-size:14px;text-align:center;color:#a1a1a1}
a{color:inherit;text-decoration:underline;text-underline-offset:3px}
a:hover,a:focus-visible{color:#ededed}
</style>
</head>
<body>
<main><div class="brand">zelk</div><h1>@@TITLE@@</h1><p>@@DETAIL@@</p></main>
<footer><a href="https://zelk.example">Zelk</a> by <a href="https://brantel.example">Brantel</a></footer>
</body>
</html>
)";

// Replaces the first match only, and the place must exist, since replace throws when find gives
// npos. The text goes in as HTML, unescaped: the callers pass literals and base64.
void fill_in(std::string& page, std::string_view place, std::string_view text) {
    page.replace(page.find(place), place.size(), text);
}

std::unexpected<Error> invalid() { return fail("InvalidOAuthCallbackRequest"); }
std::unexpected<Error> too_large() { return fail("OAuthCallbackRequestTooLarge"); }

// A header that came twice counts as missing: it can't be told which one the browser meant.
std::optional<std::string_view> only_header(const http::ServerRequest& request, std::string_view name) {
    std::optional<std::string_view> found;
    for (const http::Header& header : request.headers)
        if (equal_ignoring_case(header.name, name)) {
            if (found) return {};
            found = header.value;
        }
    return found;
}

Result<CallbackRequest> read_form(http::ServerRequest& request, const CallbackRules& rules) {
    auto type = only_header(request, "Content-Type"), host = only_header(request, "Host"),
         origin = only_header(request, "Origin"), length = only_header(request, "Content-Length");
    // A missing Origin or Host compares unequal and is refused. Host must be the numeric address
    // with our port, so a request made under another name that leads here doesn't pass. The type
    // is cut at ';' to allow a charset after it, and the body's length may be told only by
    // Content-Length.
    if (request.method != "POST" || request.target != rules.form_path || !type || !length ||
        origin != rules.form_origin || host != "127.0.0.1:" + std::to_string(rules.port) ||
        trim(type->substr(0, type->find(';')), " ") != kFormType ||
        !request.header("Transfer-Encoding").empty())
        return invalid();
    if (request.body.empty()) return too_large();
    return CallbackRequest{.target = std::move(request.body)};
}

Result<CallbackRequest> read_from_page(http::ServerRequest& request, const CallbackRules& rules) {
    std::string_view origin = request.header("Origin");
    bool allowed = origin == rules.allowed_origin;
    // The target is moved out of the request here, so the checks below must look at `result`.
    CallbackRequest result{.target = std::move(request.target)};
    if (request.method == "OPTIONS") {
        // Both "/callback" and "/callback?code=x" pass, "/callbacks" doesn't.
        bool for_us = result.target == "/callback" || result.target.starts_with("/callback?");
        bool asks = allowed && for_us && request.header("Access-Control-Request-Method") == "GET";
        result.kind = asks ? CallbackRequest::Kind::preflight : CallbackRequest::Kind::rejected;
    } else if (request.method != "GET") {
        return invalid();
    } else if (allowed) {
        result.echo_origin = rules.allowed_origin;
    } else if (!origin.empty()) {
        // A GET with no Origin is ordinary navigation and stays a callback; one from another
        // origin is marked, not failed, so that the caller can still reply.
        result.kind = CallbackRequest::Kind::rejected;
    }
    return result;
}

}  // namespace

Result<std::optional<CallbackRequest>> read_callback(Connection& connection, const CallbackRules& rules,
                                                     const Cancel& cancel) {
    http::RequestReader reader(connection, {.head_bytes = kMaxHead, .body_bytes = kMaxForm});
    auto request = reader.next(Deadline::in_ms(kRequestMs), cancel);
    if (!request) {
        const Error& error = request.error();
        // Silence or a dropped connection is no failure of the sign-in, so it counts as no
        // request.
        if (error == "Timeout" || error == "ConnectionResetByPeer") return std::nullopt;
        if (error == "HttpHeadersOversize" || error == "BodyTooLarge") return too_large();
        // What isn't about the request's HTTP goes out unchanged. BodyTooLarge lacks the "Http"
        // prefix as well, so it has to be caught before this test.
        if (error == "Cancelled" || error == "OutOfMemory" || !error.name.starts_with("Http"))
            return std::unexpected(error);
        return invalid();
    }
    if (!*request) return std::nullopt;
    http::ServerRequest& http = **request;
    // Where both origins are set, the form's wins and the other isn't looked at.
    if (!rules.form_origin.empty()) return read_form(http, rules);
    if (!rules.allowed_origin.empty()) return read_from_page(http, rules);
    if (http.method != "GET") return invalid();
    return CallbackRequest{.target = std::move(http.target)};
}

Result<void> write_callback_reply(Connection& connection, CallbackReply reply, std::string_view origin) {
    bool success = reply == CallbackReply::success;
    std::string body = "<!doctype html><title>Not found</title>Not found.";
    if (reply != CallbackReply::not_found) {
        body = kPage;
        fill_in(body, "@@ICON@@", base64(kIcon));
        fill_in(body, "@@TITLE@@", success ? "Authorization complete" : "Authorization failed");
        fill_in(body, "@@DETAIL@@",
                success ? "You can close this tab and return to zelk." : "Return to zelk for details.");
    }
    std::string head = success                           ? "HTTP/1.1 200 OK\r\n"
                       : reply == CallbackReply::failure ? "HTTP/1.1 400 Bad Request\r\n"
                                                         : "HTTP/1.1 404 Not Found\r\n";
    // Without the first header the page's script couldn't read the reply; Vary tells caches that
    // it depends on who asked.
    if (!origin.empty())
        head += "Access-Control-Allow-Origin: " + std::string(origin) + "\r\nVary: Origin\r\n";
    // The page's address may hold a code, so it must be neither stored nor sent on as a referrer.
    // The length is taken after the places are filled in, as they change it.
    head +=
        "Cache-Control: no-store\r\n"
        "Referrer-Policy: no-referrer\r\n"
        "Content-Security-Policy: default-src 'none'; img-src data:; style-src 'unsafe-inline'; "
        "frame-ancestors 'none'\r\n"
        "Content-Type: text/html; charset=utf-8\r\n"
        "Content-Length: " +
        std::to_string(body.size()) + "\r\nConnection: close\r\n\r\n";
    // The browser gets its page even when the sign-in was cancelled meanwhile; the deadline is
    // what ends a stuck write.
    return connection.write(head, body, {}, Deadline::in_ms(kReplyMs), Cancel::never());
}

Result<void> write_redirect_reply(Connection& connection, std::string_view address) {
    // A 303 makes the browser fetch the address with GET even after a posted form. The address is
    // written as it stands, so it must be ready for a header.
    const std::string head = "HTTP/1.1 303 See Other\r\nLocation: " + std::string(address) +
                             "\r\nCache-Control: no-store\r\nReferrer-Policy: no-referrer\r\n"
                             "Content-Length: 0\r\nConnection: close\r\n\r\n";
    return connection.write(head, {}, {}, Deadline::in_ms(kReplyMs), Cancel::never());
}

Result<void> write_preflight_reply(Connection& connection, std::string_view origin) {
    // Some browsers ask for the private network header before a public page may call loopback. GET
    // is the only method offered, as read_from_page accepts no other.
    std::string head =
        "HTTP/1.1 204 No Content\r\nAccess-Control-Allow-Origin: " + std::string(origin) +
        "\r\n"
        "Access-Control-Allow-Methods: GET\r\n"
        "Access-Control-Allow-Private-Network: true\r\n"
        "Vary: Origin, Access-Control-Request-Method, Access-Control-Request-Private-Network\r\n"
        "Content-Length: 0\r\nConnection: close\r\n\r\n";
    return connection.write(head, {}, {}, Deadline::in_ms(kReplyMs), Cancel::never());
}

Result<std::string> query_value(std::string_view query, std::string_view name) {
    for (std::string_view piece : split(query, '&')) {
        size_t equals = piece.find('=');
        // Names are compared undecoded, and a piece without '=' is passed over. "code=&code=x"
        // gives an empty value, since the first match ends the search.
        if (equals == piece.npos || piece.substr(0, equals) != name) continue;
        auto value = decode_form_value(piece.substr(equals + 1));
        // Both decoding errors become one here; call decode_form_value to tell them apart.
        if (!value) return fail("InvalidPercentEncoding");
        return value;
    }
    return fail("MissingQueryParameter");
}

Result<std::string> decode_form_value(std::string_view text) {
    std::string out;
    out.reserve(text.size());  // once: the value may be a secret, and must leave no copies behind
    for (size_t i = 0; i < text.size(); ++i) {
        // The plus is turned before an escape is read, so "%2B" still gives a real '+'.
        char c = text[i] == '+' ? ' ' : text[i];
        if (c == '%') {
            unsigned byte = 0;
            const char* digits = text.data() + i + 1;
            // Both digits must lie within the text: in "a%4" i is 1, and 3 < 3 fails, so it is
            // truncated. In "%4g" reading stops after the 4, short of the end, so the digit is
            // invalid.
            bool whole = i + 2 < text.size();
            if (!whole || std::from_chars(digits, digits + 2, byte, 16).ptr != digits + 2) {
                // What was decoded so far may be part of a secret, so it is wiped before failing.
                wipe(out);
                return fail(whole ? "InvalidPercentDigit" : "TruncatedPercentEncoding");
            }
            c = static_cast<char>(byte);
            i += 2;
        }
        out += c;
    }
    return out;
}

}  // namespace zelk::oauth
