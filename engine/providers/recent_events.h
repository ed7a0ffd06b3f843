#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// What happened lately with sign-ins and lists of models, for reports about faults. In memory only, without
// secrets. Any thread.
namespace zelk::providers {

enum class Affair { model_catalogue, sign_in };
struct ProviderEvent {
    int64_t at_ms{};
    uint64_t sequence{};
    std::string_view kind;  // "load", "refresh"; lives for ever
    bool failed{};
    std::string detail;
};
void note_event(Affair affair, std::string_view kind, bool failed, std::string_view detail);

struct EventHistory {
    std::vector<ProviderEvent> recent, failures;  // the newest 32 of each, oldest first
    uint64_t all{}, all_failures{};
};
EventHistory event_history(Affair affair);

}  // namespace zelk::providers
