#pragma once
#include <memory>
#include <optional>
#include <string>

#include "base/crypto/secret.h"
#include "engine/extensions/mcp/auth/token_gate.h"
#include "engine/extensions/mcp/connection/link.h"
#include "engine/extensions/mcp/values.h"

namespace zelk::extensions::mcp {

struct Challenge {  // what a server says to a request that it doesn't let in
    int status{};
    std::string header;  // WWW-Authenticate, several joined by ", "
    bool had_token{};    // so it refuses that one
};

struct SignInHooks {
    std::function<void(const Secret& old)> refresh;  // that token is too old: refresh_ended() follows
    std::function<void(const Challenge&)> needed;
};

// Streamable HTTP: each message is a request, answered at once or by a stream that can be resumed; one more
// stream brings what the server says unasked. Each exchange runs on a thread of its own.
class HttpLink : public Link {
public:
    static Result<std::unique_ptr<HttpLink>> start(const Launch& launch, Post post, LinkHooks hooks,
                                                   SignInHooks sign_in);

    struct Token {
        Secret access;
        std::optional<int64_t> old_at_ms;  // by the wall clock; none: it says nothing of its age
        bool can_refresh{};
        bool lacks_access{};  // the server has asked for more since
        // Without one: why there is none any more, or why the saved ones can't be read, in words.
        std::string lost, unread;
        LoginProblem problem{};  // that it was lost by
    };
    virtual void signed_in(Token token) = 0;
    virtual void signed_out() = 0;
    virtual void refresh_ended(TokenGate::Refresh how, Token token) = 0;
};

}  // namespace zelk::extensions::mcp
