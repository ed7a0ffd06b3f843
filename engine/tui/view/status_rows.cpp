/*
 * Builds the rows that tell what a turn is doing, what waits behind it and which keys help.
 * Nothing is kept between calls: the state, the time and the width come in as arguments, so equal
 * arguments give equal rows. working_row() puts the pulse before the text and adds a hint for the
 * keys if there is room; queue_rows() appends to the caller's rows, while the others return a
 * single line.
 */
#include "engine/tui/view/status_rows.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/agent/retry/status_line.h"
#include "engine/conversation/image.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

constexpr size_t kMostPrompts = 3;

// Adds at most `most` rows, each with the rail before it. Text beyond that is dropped and the last
// row ends with an ellipsis.
void add_prompt(std::string_view prompt, size_t most, int columns, const Theme& theme,
                std::vector<Line>& rows) {
    const Line rail{{"┋ ", theme.dim, {}}};
    std::string text = printable(prompt, Keep::prose);
    // Only a label that can be read as one loses its "#", 7 bytes in: "[Image #1]" becomes "[Image
    // 1]". The search goes on one byte later, so text that merely looks alike is passed over.
    for (size_t at = 0; (at = text.find("[Image #", at)) != text.npos; ++at)  // as it shows everywhere else
        if (conversation::read_image_label(std::string_view(text).substr(at)).size) text.erase(at + 7, 1);
    std::vector<Line> wrapped;
    wrap({{std::move(text), theme.dim, {}}}, {.columns = columns, .first = rail, .rest = rail}, wrapped);
    if (wrapped.size() > most) {
        wrapped.resize(most);
        Line& last = wrapped.back();
        append(last, "…", theme.dim);
        // The ellipsis may have made a full row too wide.
        if (line_width(last) > columns) last = fit_line(std::move(last), columns);
    }
    rows.insert(rows.end(), std::make_move_iterator(wrapped.begin()), std::make_move_iterator(wrapped.end()));
}

// Between the lines that the model writes an estimate goes on: it closes half of what is left in a minute,
// and never comes to 100 %.
std::string compacting_text(const TurnStatus& status, uint64_t elapsed_ms) {
    if (!status.notes_percent) return "Compacting";
    // In ten-thousandths of the way from the reached percentage to 99: 2500 after one minute, and
    // nearing 5000. With 40 % reached, one minute gives (2500 * 99 + 7500 * 40) / 10000, shown as
    // 54 %.
    const uint64_t share = 5000 * elapsed_ms / (elapsed_ms + 60'000);
    const uint64_t reached = std::min(*status.notes_percent, 99u);
    return fmt::format("Compacting {}%", (share * 99 + (10'000 - share) * reached) / 10'000);
}

std::string working_text(const TurnStatus& status, int64_t now_ms, int columns) {
    using Phase = agent::TurnPhase;
    static constexpr auto kPhases = enum_words<Phase>({{Phase::working, "Working"},
                                                       {Phase::thinking, "Thinking"},
                                                       {Phase::generating, "Generating"},
                                                       {Phase::reviewing, "Reviewing"},
                                                       {Phase::running, "Running"}});
    // Trouble replaces phase, time and tokens, but not while the turn is being stopped.
    if (!status.stopping && status.trouble) {
        const std::string &message = status.trouble->message, &in_short = status.trouble->short_message;
        // A message without that part stays whole, as substr() takes npos for the rest.
        std::string text = printable(message.substr(0, message.find(" · press Esc")));  // said beside it
        return in_short.empty() || display_width(text) <= columns ? text : printable(in_short);
    }
    // Compaction has a clock of its own, so its time and its estimate don't count the turn before
    // it.
    const int64_t since = status.compacting ? status.compacting_since_ms : status.started_ms;
    // A start later than now counts as zero; as an unsigned number the difference would be huge.
    const auto elapsed_ms = static_cast<uint64_t>(std::max<int64_t>(now_ms - since, 0));
    std::string text = fmt::format(
        "{} ({})",
        status.compacting ? (status.stopping ? "Stopping compaction" : compacting_text(status, elapsed_ms))
        : status.stopping ? "Cancelling…"
                          : std::string(kPhases[status.phase]),
        agent::wait_duration(elapsed_ms / 1000));
    if (status.input_tokens || status.output_tokens)
        text +=
            fmt::format(" (↑{} ↓{})", short_count(status.input_tokens), short_count(status.output_tokens));
    return text;
}

}  // namespace

std::string short_count(uint64_t count) {
    if (count < 1000) return std::to_string(count);
    // Rounded down, with a decimal only below 10000 and only if it isn't zero: 1234 gives "1.2k",
    // 2050 "2k" and 12345 "12k".
    if (count < 10000 && count % 1000 >= 100) return fmt::format("{}.{}k", count / 1000, count % 1000 / 100);
    return fmt::format("{}k", count / 1000);
}

// Both halves of the second are two columns wide, so the text behind doesn't move.
std::string_view pulse(int64_t now_ms) { return now_ms / 500 % 2 == 0 ? "• " : "  "; }

Line working_row(const TurnStatus& status, int64_t now_ms, int columns, const Theme& theme, bool keys) {
    const std::string_view beat = pulse(now_ms);
    const std::string text = std::string(beat) + working_text(status, now_ms, columns - display_width(beat));
    Line row{{one_line(text, columns), theme.statusline, {}}};
    if (status.stopping || !keys) return row;
    constexpr std::string_view kInterrupt = "  esc esc to interrupt";
    constexpr std::string_view kRetries[] = {"  enter retries now · esc esc to interrupt",
                                             "  enter retries now · esc esc stops", "  enter retries now"};
    // One column stays free at the right end.
    const int room = columns - line_width(row) - 1;
    const auto hints = status.counts_down() ? std::span(kRetries) : std::span(&kInterrupt, 1);
    // The first hint that fits wins, so the list must run from the longest to the shortest. If
    // none fits, the row stays without one.
    for (std::string_view hint : hints)
        if (display_width(hint) <= room) {
            append(row, hint, theme.dim);
            break;
        }
    return row;
}

Line waiting_row(size_t subagents, int64_t since_ms, int64_t now_ms, std::string_view key, int columns,
                 const Theme& theme) {
    // With no subagents the line is empty, without any span.
    if (subagents == 0) return {};
    const auto seconds = static_cast<uint64_t>(std::max<int64_t>(now_ms - since_ms, 0)) / 1000;
    return {{one_line(fmt::format("• waiting on {} ({}) · {} to view.", counted(subagents, "subagent"),
                                  agent::wait_duration(seconds), key),
                      columns),
             theme.statusline,
             {}}};
}

void queue_rows(std::span<const std::string> prompts, int columns, const Theme& theme,
                std::vector<Line>& rows) {
    if (prompts.empty()) return;
    // The latest three prompts show, with up to two rows each. Of five, two are hidden, and the
    // row that counts them comes first.
    const size_t hidden = prompts.size() - std::min(prompts.size(), kMostPrompts);
    if (hidden) add_prompt(fmt::format("… {} more queued", hidden), 1, columns, theme, rows);
    for (const std::string& prompt : prompts.subspan(hidden)) add_prompt(prompt, 2, columns, theme, rows);
}

Line hint_row(std::span<const std::string_view> hints, int columns, const Theme& theme) {
    auto fits = [&](std::string_view hint) { return display_width(hint) + 2 <= columns; };
    // Hints are tried in the order given, with two columns for the indent. If none fits, the last
    // one is cut, so there must be at least one.
    auto hint = std::ranges::find_if(hints, fits);
    return {
        {one_line("  " + std::string(hint == hints.end() ? hints.back() : *hint), columns), theme.dim, {}}};
}

Line rule_row(int columns, const Theme& theme) {
    std::string rule;
    // The character has several bytes in UTF-8, so it is added as a string, once for each column.
    for (int i = 0; i < columns; ++i) rule += "─";
    return {{std::move(rule), theme.border, {}}};
}

}  // namespace zelk::tui
