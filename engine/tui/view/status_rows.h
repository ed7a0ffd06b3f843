#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/events.h"
#include "engine/tui/render/line.h"

namespace zelk::tui {

struct Theme;

// What the turn does now, for the line above the composer.
struct TurnStatus {
    agent::TurnPhase phase{};
    int64_t started_ms{};
    uint64_t input_tokens{}, output_tokens{};
    std::optional<agent::TurnState> trouble;  // with the model, in place of the phase
    bool stopping{}, compacting{}, waits_for_team{};
    int64_t compacting_since_ms{};
    std::optional<unsigned> notes_percent;  // of a compaction: as much of them is written

    // The next try comes by itself, and may come sooner.
    bool counts_down() const { return trouble && trouble->state == agent::TurnState::State::waiting; }
};
// The dot of what goes on, which is dark for half of each second.
std::string_view pulse(int64_t now_ms);

// "• Thinking (12s) (↑12k ↓999)  esc esc to interrupt"; `keys`: they do what it says.
Line working_row(const TurnStatus& status, int64_t now_ms, int columns, const Theme& theme, bool keys);

// "• waiting on 2 subagents (1m 4s) · ↓ to view."; empty for none. `key`: what shows them.
Line waiting_row(size_t subagents, int64_t since_ms, int64_t now_ms, std::string_view key, int columns,
                 const Theme& theme);

// The prompts that wait for the turn: the last three, in two rows each at most.
void queue_rows(std::span<const std::string> prompts, int columns, const Theme& theme,
                std::vector<Line>& rows);

// The longest of the hints that fits, in a row.
Line hint_row(std::span<const std::string_view> hints, int columns, const Theme& theme);
Line rule_row(int columns, const Theme& theme);

using Hints = std::span<const std::string_view>;
// Of lists whose entries open, or are used.
inline constexpr std::string_view open_hints[] = {"↑↓ navigate     enter open     esc close",
                                                  "↑↓ move  enter open  esc", "enter open  esc close",
                                                  "enter esc"};
inline constexpr std::string_view use_hints[] = {"↑↓ navigate     enter use     esc close",
                                                 "↑↓ navigate  enter use  esc close", "↑↓ move  enter  esc",
                                                 "enter use  esc close", "enter esc"};
inline constexpr std::string_view close_hints[] = {"esc close"};

std::string short_count(uint64_t count);  // "1.9k"

}  // namespace zelk::tui
