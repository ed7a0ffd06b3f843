#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What this process asked of others over the network, for reports about faults. In memory only.
namespace zelk::providers {

struct NetworkCall {  // texts are cut, and safe to print
    int64_t at_ms{};
    uint64_t turn{}, step{};  // 0: none
    bool by_subagent{};
    std::string session;  // whose it was
    uint32_t duration_ms{}, response_bytes{};
    std::optional<uint32_t> first_output_ms, web_searches;
    std::optional<uint64_t> input_tokens, output_tokens, cache_read_tokens, cache_write_tokens;
    int status{};  // 0: there was none
    enum class Kind { gateway, web_search, web_fetch_target } kind{};
    std::string model, provider, effort, served_by, generation_id;
    std::string error, stop_reason, provider_stop_reason;
    std::string provider_error, request_shape;  // what a refusal said, and what was refused

    bool failed() const { return !error.empty() || status >= 400; }
};
void note_network_call(NetworkCall call);

struct TurnCalls {  // of one turn
    uint64_t turn{}, total_ms{};
    uint32_t calls{}, errors{}, by_subagents{};
    int64_t first_at_ms{};
};
struct SessionTokens {  // that its requests took
    std::string session;
    uint64_t input{}, output{};
};
struct NetworkHistory {
    std::vector<NetworkCall> recent, failed;  // the newest 32 of each, the oldest first
    uint64_t calls{}, errors{}, total_ms{};
    std::vector<TurnCalls> turns;  // 16 at most
    uint64_t turns_forgotten{};
    std::vector<SessionTokens> sessions;  // 64 at most, the last used one last
};
NetworkHistory network_history();

}  // namespace zelk::providers
