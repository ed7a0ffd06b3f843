#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"

// Conversations that people held with other agents, as those left them in the home folder. They are read and
// never changed; what can't be read is passed over.
namespace zelk::background {

struct HistorySource {
    std::string_view id, name;
    std::string_view words;  // by which it is asked for, with blanks between them
};
inline constexpr HistorySource kHistorySources[] = {
    {"claude", "Claude Code", "claude claudecode claude-code"},
    {"codex", "Codex CLI", "codex openai-codex"},
    {"opencode", "OpenCode", "opencode open-code"},
    {"antigravity", "Antigravity", "antigravity agy"},
    {"gemini", "Gemini CLI", "gemini gemini-cli"},
    {"cursor", "Cursor", "cursor"},
    {"aider", "Aider", "aider"},
    {"continue", "Continue", "continue"}};
const HistorySource* history_source(std::string_view word);  // null: none

struct HistoryTurn {
    std::string user, assistant;
    bool operator==(const HistoryTurn&) const = default;
};
struct History {
    std::string source;  // the path of its file or folder
    std::string title, folder;
    std::vector<HistoryTurn> turns;  // never empty
    uint64_t updated_ms{};
};
struct HistoryReader {
    std::function<void(History)> conversation;
    std::function<void(std::string)> project;  // a folder that is there
};
// One after the other, the newest first. `projects`: the folders that we know, where some keep theirs.
void read_histories(const HistorySource& source, const std::vector<std::string>& projects,
                    const HistoryReader& reader, const Cancel& stop);

}  // namespace zelk::background
