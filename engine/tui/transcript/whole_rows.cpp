/*
 * Draws one block of the conversation in full, for a given width. whole_rows picks the drawing by
 * what the block holds: prompts and notices go through heading, which joins label, time and text
 * into one wrapped line, while Markdown, turn summaries and tool calls go to their own row
 * functions. Rows are appended to the caller's vector. A caller asks whole_pieces first, then
 * draws each piece by its index.
 */
#include "engine/tui/transcript/whole_rows.h"

#include <fmt/format.h>

#include "base/sync/date.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/render/markdown_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

// The date stands only where the day differs from the one before: after 23:59 on March 3, five
// past midnight gives "Mar 4 00:05:00". Without an earlier time it is left out; without a time of
// its own the label is empty, and heading then skips it.
std::string time_label(int64_t at_ms, int64_t before_ms) {
    constexpr std::string_view kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const auto at = at_ms > 0 ? local_time(at_ms) : std::nullopt;
    if (!at) return {};
    const auto before = before_ms > 0 ? local_time(before_ms) : std::nullopt;
    const bool same_day =
        !before || (before->day == at->day && before->month == at->month && before->year == at->year);
    // Months count from 1, the table from 0.
    const std::string day = same_day ? "" : fmt::format("{} {} ", kMonths[at->month - 1], at->day);
    return fmt::format("{}{:02}:{:02}:{:02}", day, at->hour, at->minute, at->second);
}

// "  Turn · 14:03:22 · Look at the parser"
void heading(std::string_view what, const std::string& time, const Line& text, int columns,
             const Theme& theme, std::vector<Line>& rows) {
    Line line;
    // The separator goes before a part, and only if something stands there already, so an empty
    // label or time leaves no stray dot.
    auto part = [&](std::string_view words) {
        if (!line.empty()) append(line, " · ", theme.dim);
        append(line, words, theme.dim);
    };
    if (!what.empty()) part(what);
    if (!time.empty()) part(time);
    if (!line.empty() && !text.empty()) append(line, " · ", theme.dim);
    for (const Span& span : text) append(line, span.text, span.style, span.link);
    // Below 8 columns the indents, 2 for the first row and 4 for the rest, would take too much of
    // the width.
    const bool roomy = columns >= 8;
    wrap(
        line,
        {.columns = columns, .first = {{roomy ? "  " : "", {}, {}}}, .rest = {{roomy ? "    " : "", {}, {}}}},
        rows);
}

Line notice_text(const Notice& notice, const Theme& theme) {
    Line line;
    // Line breaks at the ends are cut, as the one between text and extra is added below.
    const std::string_view text = trim(notice.text, "\r\n"), extra = trim(notice.extra, "\r\n");
    // A notice with this title is drawn dim and without its label.
    const bool is_model_call = notice.title == "model call";
    if (!is_model_call && !notice.title.empty())
        append(line, printable(notice.title) + (text.empty() ? "" : ": "), theme.notice_label);
    for (const Span& span : linked_text(text, is_model_call ? theme.dim : theme.notice_text, true))
        append(line, span.text, span.style, span.link);
    if (!extra.empty()) {
        append(line, "\n", theme.dim);
        for (const Span& span : linked_text(extra, theme.dim, true))
            append(line, span.text, span.style, span.link);
    }
    return line;
}

}  // namespace

size_t whole_pieces(const Block& block) {
    const ToolCard* call = block.card();
    // Only tool calls come in several pieces; for other blocks whole_rows doesn't look at `piece`.
    return call ? tool_pieces(*call) : 1;
}

void whole_rows(const Block& block, size_t piece, int64_t before_ms, int columns, const Theme& theme,
                std::vector<Line>& rows) {
    if (columns <= 0) return;
    const std::string time = time_label(block.at_ms, before_ms);
    if (auto* prompt = std::get_if<UserContent>(&block.content)) {
        Style style = theme.text;
        style.bold = true;
        heading("Turn", time, prompt_text(*prompt, style), columns, theme, rows);
    } else if (auto* notice = std::get_if<Notice>(&block.content)) {
        heading(notice->tone == Notice::Tone::error ? "Error" : "", time, notice_text(*notice, theme),
                columns, theme, rows);
    } else if (auto* text = std::get_if<MarkdownBlock>(&block.content)) {
        // Neither Markdown nor the turn summary is given the time label.
        markdown_rows(*text, columns, theme, false, rows);
    } else if (auto* summary = std::get_if<TurnSummaryLine>(&block.content)) {
        turn_summary_rows(*summary, columns, theme, rows);
    } else if (const ToolCard* call = block.card()) {
        tool_rows(*call, piece, time, columns, theme, rows);
    }
}

}  // namespace zelk::tui
