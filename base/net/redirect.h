#pragma once
#include <expected>
#include <functional>

#include "base/net/http_client.h"

namespace zelk::http {

// Asked before each hop, and may lead it elsewhere; its error ends the exchange (phase `connect`).
using RedirectRule = std::function<Result<void>(const Url& from, Url& to)>;

// Sends the request and follows where the answers point, ten hops at most (TooManyRedirects). `request`
// becomes the one that was answered: its URL says where the text came from. Credentials and cookies stay at
// their host. The sink gets the last answer alone. A redirect without a usable address is the answer itself.
std::expected<Response, Failure> send_following(Client& client, Request& request, const RedirectRule& rule,
                                                const Cancel& cancel, const BodySink* sink = nullptr);

bool is_redirect_status(int status);  // that names another address

// Where an address leads that stands in a document or an answer at `base`. InvalidUrl, also for schemes other
// than http and https.
Result<Url> resolve_url(const Url& base, std::string_view reference);

}  // namespace zelk::http
