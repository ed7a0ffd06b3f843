/*
 * Condenses the tool calls of a turn into one quiet line: what was changed or run, how long it
 * took and the tokens it used. summarize_turn makes two strings, work and time, and
 * turn_summary_rows joins them for the width at hand. A work string that isn't empty ends in its
 * own separator, so it can be put before the time or left out with no other change.
 */
#include "engine/tui/transcript/turn_summary.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text/counted.h"
#include "base/text/display.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

// Paths go into sets, so a file changed five times counts as one, while its added and deleted
// lines are summed over all five calls.
std::string work_of(std::span<const ToolCard* const> calls) {
    std::set<std::string> changed, read;
    uint64_t additions = 0, deletions = 0;
    size_t commands = 0, subagents = 0;
    for (const ToolCard* card : calls) {
        if (card->stage != ToolCard::Stage::completed && !card->failed()) continue;
        const CallKind kind = card->subject.kind;
        if (kind == CallKind::read && card->file) read.insert(card->file->path);
        if (kind == CallKind::change && card->file && !card->failed()) changed.insert(card->file->path);
        // A failed command still ran if its result holds a process; one that failed without it is
        // not counted.
        const bool ran = !card->failed() || (card->result && card->result->process);
        commands += kind == CallKind::command && ran;
        subagents += kind == CallKind::subagent;
        if (!card->result || !card->result->file) continue;
        additions += card->result->file->additions;
        deletions += card->result->file->deletions;
    }
    std::string work;
    if (!changed.empty()) {
        work = counted(changed.size(), "file") + " changed";
        if (additions) work += fmt::format(" +{}", additions);
        if (deletions) work += fmt::format(" -{}", deletions);
        work += " · ";
    }
    if (commands)
        work += (work.empty() ? "Ran " : "ran ") + counted(commands, "command") + " · ";
    else if (changed.empty() && !subagents && !read.empty())
        work += "Explored " + counted(read.size(), "file") + " · ";
    return work;
}

std::string duration(uint64_t ms) {
    // Units are cut, not rounded: 64,900 ms gives "1m 4s", and 3,725,000 ms gives 62 minutes, so
    // "1h 02m" without the seconds.
    const uint64_t seconds = ms / 1000, minutes = seconds / 60;
    if (minutes == 0) return fmt::format("{}s", seconds);
    if (minutes < 60) return fmt::format("{}m {}s", minutes, seconds % 60);
    return fmt::format("{}h {:02}m", minutes / 60, minutes % 60);
}

}  // namespace

TurnSummaryLine summarize_turn(std::span<const ToolCard* const> calls, const TurnSummary& summary) {
    TurnSummaryLine line{.work = work_of(calls), .time = duration(summary.turn_duration_ms)};
    const TokenProgress& tokens = summary.token_progress;
    if (tokens.input_tokens || tokens.output_tokens)
        line.time +=
            fmt::format(" (↑{} ↓{})", short_count(tokens.input_tokens), short_count(tokens.output_tokens));
    return line;
}

void turn_summary_rows(const TurnSummaryLine& line, int columns, const Theme& theme,
                       std::vector<Line>& rows) {
    // The 2 stands for the indent put before the text.
    const bool fits = display_width(line.work) + display_width(line.time) + 2 <= columns;
    rows.push_back(fit_line({{"  " + (fits ? line.work : "") + line.time, quiet(theme.dim), {}}}, columns));
}

}  // namespace zelk::tui
