#pragma once
#include <functional>
#include <string>
#include <vector>

#include "base/net/socket.h"
#include "base/net/url.h"

namespace zelk::http {
class Client;
}

namespace zelk::tools {

// How pages are reached. Values, so that tests have a web of their own.
struct WebAccess {
    http::Client* client = nullptr;  // none: the process's
    std::function<Result<std::vector<SocketAddress>>(const std::string& host, uint16_t port,
                                                     Deadline deadline,
                                                     const Cancel& cancel)>
        look_up;                                // empty: the system's
    bool (*allows)(const sockaddr&) = nullptr;  // none: is_public_address()
};

struct FetchedPage {
    enum class Kind {
        page,
        other_site,        // it sends us there: `url`
        refused,           // a status that is no success
        unknown_encoding,  // of its content
        undecodable
    } kind{};
    std::string url;  // where it was found in the end
    int status{};
    std::string content_type, content_encoding, body;  // as the server says; empty: not at all
};

inline constexpr size_t kLargestPage = 10 << 20;

// Gets one page, by an address of read_public_url(). Follows redirects within its site. Every address that a
// name leads to must be public, and what was checked is what is connected to. Errors are the names that
// models are told: Timeout, NonPublicDnsAnswer, InvalidHttpResponse… and Cancelled.
Result<FetchedPage> fetch_page(const WebAccess& access, const Url& url, const Cancel& cancel);

}  // namespace zelk::tools
