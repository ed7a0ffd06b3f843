#pragma once
#include <functional>
#include <memory>
#include <string>

#include "base/net/http_client.h"
#include "engine/extensions/mcp/connection/byte_budget.h"
#include "engine/extensions/mcp/connection/message.h"

namespace zelk::extensions::mcp {

// One HTTP request to a server, and all that comes back by it.
struct ExchangeRequest {
    std::string method = "POST", body;
    Url url;
    http::Headers headers;
    std::optional<uint64_t> id;  // of the request that it carries or resumes: done once that is answered
    Deadline until = {};
};

struct ExchangeEnd {
    enum class Kind : uint8_t {
        answered,
        ended,    // in good order, but without the answer
        refused,  // by its status, or what came can't be used
        broke,    // on the way
        not_sent,
        too_large,
        sign_in,
        cancelled,
    } kind{};
    int status{};
    std::string challenge;
    std::string_view error;  // of the network, by name
};

struct ExchangeHooks {  // on the exchange's own thread
    std::function<void(int status, std::string session_id)> head;
    std::function<void(Message message, int status, size_t bytes)> message;
    std::function<void(std::string text, std::string_view why, size_t bytes)> unreadable;
    std::function<void(std::string event_id, std::optional<int64_t> retry_ms)> position;
};

// Waits for the end.
ExchangeEnd run_exchange(const ExchangeRequest& request, const ExchangeHooks& hooks, const Cancel& cancel);

}  // namespace zelk::extensions::mcp
