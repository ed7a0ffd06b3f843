#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::extensions::mcp {

// What came of sign-ins to MCP servers lately, for reports about faults. Any thread.
struct SignInEvent {
    std::string server;
    std::string_view kind, reason;  // "needs_login", "refresh_refused"; live for ever
    int64_t at_ms{};
};
void note_sign_in(std::string server, std::string_view kind, std::string_view reason);

struct SignInEvents {
    std::vector<SignInEvent> newest;  // the oldest first
    uint64_t all{};
};
inline constexpr size_t kSignInEvents = 32;  // that are kept
SignInEvents sign_in_events();

}  // namespace zelk::extensions::mcp
