#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/conversation/choices.h"

namespace zelk::agent {

// What a compaction keeps of the conversation that it takes the place of.

inline constexpr std::string_view kEntryLetters = "RFDSO";  // rule, fact, decision, status, open
struct NotesEntry {
    std::string id, text;     // "R3"; the text begins with it
    uint64_t number() const;  // 0: there is none
    bool is(std::string_view kinds) const { return !id.empty() && kinds.find(id[0]) != kinds.npos; }
    bool is_doubted() const { return text.find(" [check: ") != text.npos; }
    bool operator==(const NotesEntry&) const = default;
};
struct UsedCapability {  // a skill or an MCP tool
    bool mcp{};
    std::string name;
    uint64_t calls = 1, first_tool{}, last_tool{};
};
struct ToolNote {
    uint64_t number{};
    std::string line, why;  // what the call was, what it showed
    bool operator==(const ToolNote&) const = default;
};
struct CompactedTurn {
    uint64_t number{};  // 0: none
    Texts users;        // the prompt, and messages that came while the assistant worked
    std::string work, final;
    uint64_t first_tool{}, last_tool{};
    std::vector<ToolNote> tools;
    bool operator==(const CompactedTurn&) const = default;
};
struct OpenTurnNotes {
    Texts users;
    std::string work, text;  // text: the turn's prompt
    uint64_t last_part{}, first_tool{}, last_tool{};
    std::vector<ToolNote> tools;
};
struct ProviderCompaction {  // made by the provider itself
    std::string provider, model, text, parts_json;
    uint64_t kept_turns{};
    Texts runtime_context;
    std::string reasoning_anchor;
};
struct CompactionState {
    std::vector<NotesEntry> entries;
    std::vector<UsedCapability> used;
    std::string earlier;  // summary of earlier compactions
    std::vector<CompactedTurn> turns;
    std::optional<OpenTurnNotes> open;
    uint64_t turn_count{}, tool_count{}, ledger_count{};  // numbers that saved records have taken: M, T, L
    std::array<uint64_t, 5> highest{};                    // entry numbers taken: R, F, D, S, O
    bool saved = true;                                    // turns and calls are kept word for word
    std::optional<ProviderCompaction> provider;
    Texts runtime_context;
    std::string toolbox_menu;
    std::optional<uint64_t> toolbox_menu_hash;
    std::optional<std::string> persons_words;  // of PersonsWords, for who may trust nothing else
};

inline constexpr std::string_view kCompactorMarker = "zelk-compactor-v1\n";

// The highest numbers that entries have taken, by kind: R, F, D, S, O.
std::array<uint64_t, 5> highest_numbers(const CompactionState& state);

// The state as a summary is stored.
std::string compaction_state_text(const CompactionState& state);

// Nothing when the text holds no state that can be used.
std::optional<CompactionState> read_compaction_state(std::string_view summary);

}  // namespace zelk::agent
