#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/net/connection.h"

// The little server on loopback that a browser calls at the end of a sign-in. Whoever signs in owns the
// http::Listener, decides which request carries the result, and answers each with one of the fixed replies.
namespace zelk::oauth {

// Which requests may carry a result. With neither origin: any GET.
struct CallbackRules {
    std::string allowed_origin;  // of a web page that may call by script, after asking first
    // Of a web page that posts a form to `form_path`, with its Host and Origin right.
    std::string form_origin;
    std::string form_path;
    uint16_t port = 0;  // where we listen; for the form's Host
};

struct CallbackRequest {
    enum class Kind {
        callback,
        preflight,  // a browser asks whether the page may call: write_preflight_reply
        rejected,   // well-formed, but from elsewhere: not_found
    } kind{};
    std::string target;       // path and query as sent; of a form, its body
    std::string echo_origin;  // goes into the reply, so that the page may read it
};

// Reads one request within 250 ms. Nothing when none came: close the connection and go on. Go on as
// well after InvalidOAuthCallbackRequest and OAuthCallbackRequestTooLarge, which get not_found.
// Else Cancelled, ReadFailed.
Result<std::optional<CallbackRequest>> read_callback(Connection& connection, const CallbackRules& rules,
                                                     const Cancel& cancel);

enum class CallbackReply { success, failure, not_found };
Result<void> write_callback_reply(Connection& connection, CallbackReply reply, std::string_view origin = {});
Result<void> write_redirect_reply(Connection& connection, std::string_view address);
Result<void> write_preflight_reply(Connection& connection, std::string_view origin);

// Of a query (without its "?") or a form body; the first of that name. MissingQueryParameter,
// InvalidPercentEncoding.
Result<std::string> query_value(std::string_view query, std::string_view name);
Result<std::string> decode_form_value(
    std::string_view text);  // TruncatedPercentEncoding, InvalidPercentDigit

}  // namespace zelk::oauth
