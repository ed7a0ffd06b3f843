#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/extensions/hooks/hooks.h"

namespace zelk::extensions {

std::string_view decision_word(const HookRunResult& result);  // "proceed", "continue", "deny"

// Adds a line to logs/hooks.jsonl. What goes wrong is only traced, and nobody waits for another process.
void log_hook_run(const HookEventRecord& record, const HookRunResult& result);

struct HookLogEntry {
    int64_t time_ms{};
    std::string event, surface, decision;
    std::optional<std::string> match, session_id, decided_by, reason;
    uint64_t ran{}, notices{};
};
struct HookLog {
    std::vector<HookLogEntry> entries;  // the oldest first
    size_t unreadable{};                // lines among the last ones
};
// Of the last `most` lines.
Result<HookLog> read_hook_log(uint64_t most);
std::string hook_log_path();

}  // namespace zelk::extensions
