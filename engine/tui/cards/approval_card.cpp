/*
 * Shows one request for approval and turns keys into the answer. There are two drawings: view()
 * puts the card into a limited number of rows and says whether the whole request stood there,
 * screen() fills the terminal and scrolls. They share the row builders and leave state for key(),
 * such as scrolls_ and, from screen(), page_ and the clamped scrolled_. Through end_seen_ they
 * also steer choose(): until one of them has shown the request's end, only a denial is accepted.
 * For a change to a file the question stands below the request, otherwise above it.
 */
#include "engine/tui/cards/approval_card.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/text/code_language.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/width.h"
#include "engine/policy/approval.h"
#include "engine/policy/asked_parts.h"
#include "engine/tui/cards/approval_texts.h"
#include "engine/tui/cards/review_rows.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

using Choice = policy::ApprovalAnswer::Choice;

// From this height on view() wants a blank row below the options, and one below the title also
// where no file is changed.
constexpr int kTallTerminal = 34;
// screen() adds its frame as the height allows: hints from 8 rows on, title and question from 8
// for a change and 13 for all else, blank rows from 15.
constexpr int kScreenWithReview = 8, kScreenWithHead = 13, kScreenWithBlanks = 15;  // rows, at least
// With less room the rows that count what is left out, up to two, would take most of it.
constexpr int kRoomToCount = 4;                                                     // of a request

void move_into(std::vector<Line>& rows, std::vector<Line>&& more) {
    std::ranges::move(more, std::back_inserter(rows));
}

Style bold(Style style) {
    style.bold = true;
    return style;
}

// The ellipsis is taken as the sign that a row was cut; a text with one of its own counts as cut
// too.
bool fits(const Line& row) {
    return std::ranges::none_of(row, [](const Span& span) { return span.text.contains("…"); });
}

Line dashed_rule(int columns, const Theme& theme) {
    std::string dashes;
    for (int i = 0; i < columns; ++i) dashes += "┄";
    return {{std::move(dashes), theme.border, {}}};
}

// `first` stands before the very first row and `rest` before all others, also those of later
// lines, as std::exchange hands out `first` once. The room is worked out from `first` alone, so
// `rest` must be as wide. At 79 columns "  $ " leaves 75 for the text; it never gets less than 4.
void wrap_below(const Line& text, const std::string& first, const std::string& rest, const Style& look,
                int columns, std::vector<Line>& rows) {
    std::string prefix = first;
    for (const Line& line : split_rows(text)) {
        std::vector<Line> parts;
        wrap_code_line(line, std::max(columns - display_width(first), 4), parts);
        for (Line& part : parts) {
            part.insert(part.begin(), Span{std::exchange(prefix, rest), look, {}});
            rows.push_back(std::move(part));
        }
    }
}

std::vector<Line> indented(const Line& text, int columns) {
    std::vector<Line> rows;
    wrap(text, {.columns = columns, .first = {{"  ", {}, {}}}, .rest = {{"  ", {}, {}}}}, rows);
    return rows;
}

// Margin and text are pointers to members of Theme, so one table serves whatever theme is drawn.
struct PartLook {
    std::string_view first, rest;  // what stands before its rows
    Style Theme::* margin;
    Style Theme::* text;
    std::string_view language = {};
};
using Part = conversation::AskedPart::Kind;
// In each entry `first` and `rest` are equally wide, which wrap_below() relies on.
constexpr auto kPartLooks =
    enum_table<Part, PartLook>({{Part::subject, {"  ", "  ", &Theme::dim, &Theme::text}},
                                {Part::shell, {"  $ ", "    ", &Theme::dim, &Theme::dim}},
                                {Part::command, {"    ", "    ", &Theme::dim, &Theme::text, "sh"}},
                                {Part::screen, {"  │ ", "  │ ", &Theme::border, &Theme::dim}},
                                {Part::words, {"  > ", "    ", &Theme::tag, &Theme::text}},
                                {Part::arguments, {"  ", "  ", &Theme::dim, &Theme::text, "json"}},
                                {Part::change, {"  ", "  ", &Theme::dim, &Theme::text}},
                                {Part::remark, {"  ", "  ", &Theme::dim, &Theme::dim}}});

}  // namespace

// The order here is the order of the digits: once, always if it has a label, deny. Deny is thus 3
// with such a label and 2 without, so an option must be judged by its `choice` and not by its
// index.
ApprovalCard::ApprovalCard(policy::ApprovalRequest request) : request_(std::move(request)) {
    const bool mcp = std::holds_alternative<policy::McpIdentity>(request_.action.detail);
    const bool reveal = change() && change()->unchanged;
    auto add = [&](Choice choice, std::string label) { options_.push_back({choice, std::move(label), {}}); };
    add(Choice::once, change() ? reveal ? "Reveal once" : "Apply once" : mcp ? "Allow once" : "Yes");
    if (!request_.always_label.empty()) add(Choice::always, printable(request_.always_label));
    add(Choice::deny, change() ? reveal ? "Don't reveal" : "Don't apply" : mcp ? "Deny" : "No");
}

std::string ApprovalCard::summary() const {
    std::string text = policy::approval_preview(request_.action, approval_question(request_.action)).header;
    for (size_t i = 0; i < options_.size(); ++i) text += fmt::format(" [{}] {}", i + 1, options_[i].label);
    return text;
}

// An answer of "always" carries no note, so there is nothing to amend; choose() leaves the text
// out as well.
bool ApprovalCard::can_amend() const {
    return request_.takes_note && options_[selected_].choice != Choice::always;
}

// Denying is possible at any time. Another choice before the end was shown only selects its option
// and sets told_to_read_, which hints() turns into a warning; answer_ stays as it is.
void ApprovalCard::choose(size_t option) {
    selected_ = option;
    const Option& chosen = options_[option];
    if (chosen.choice != Choice::deny && !end_seen_) {
        told_to_read_ = true;
        return;
    }
    answer_ = {chosen.choice, chosen.choice == Choice::always ? std::string() : chosen.note.text()};
}

bool ApprovalCard::key(const Key& key) {
    using Kind = Key::Kind;
    // The step is unsigned, so up goes forward by size - 1 instead of back by 1: from 0 of 3
    // options to (0 + 2) % 3 = 2. A note already written stays with its option.
    auto move = [&](size_t by) {
        amending_ = false;
        selected_ = (selected_ + by) % options_.size();
        return true;
    };
    // scrolled_ counts from the top of a request but from the end of a change, hence the sign. It
    // may go out of range here; screen() clamps it. Unless the last drawing scrolled, the key
    // isn't taken.
    auto scroll = [&](int rows) {
        if (!scrolls_) return false;
        scrolled_ += change() ? -rows : rows;
        told_to_read_ = false;
        return true;
    };
    switch (key.kind) {
        case Kind::escape: answer_ = {Choice::deny, {}}; return true;
        case Kind::enter:
            // This never confirms; while a note is written the key is swallowed.
            if (key.shift || key.alt) return amending_;
            choose(selected_);
            return true;
        case Kind::up: return move(options_.size() - 1);
        case Kind::down: return move(1);
        case Kind::tab:
            if (amending_) return true;
            if (!can_amend()) return move(1);
            return amending_ = true;
        case Kind::wheel_up: return scroll(-3);
        case Kind::wheel_down: return scroll(3);
        case Kind::page_up: return scroll(-page_);
        case Kind::page_down: return scroll(page_);
        default: break;
    }
    // Stands before the note field, which would otherwise get the key first.
    if (key.is(Kind::control, 'c')) {
        answer_ = {Choice::deny, {}};
        return true;
    }
    if (amending_) {
        const auto taken = options_[selected_].note.key(key);
        note_full_ |= taken == TextField::Taken::full;
        return taken != TextField::Taken::no;
    }
    // Reached only while no note is written, so digits can be text there. "3" gives index 2 and is
    // refused if there are only two options.
    const bool digit = key.kind == Kind::text && key.text.size() == 1 && key.text[0] > '0';
    if (!digit || static_cast<size_t>(key.text[0] - '1') >= options_.size()) return false;
    choose(static_cast<size_t>(key.text[0] - '1'));
    return true;
}

// All of what will be done, and nothing of it hidden: long lines go on below themselves.
const std::vector<Line>& ApprovalCard::request_rows(int columns, const Theme& theme) {
    // Both drawings ask for the rows each time; they are laid out anew only for another width or
    // theme. The returned reference is good until then.
    if (laid_out_.columns == columns && laid_out_.theme == theme) return laid_out_.rows;
    std::vector<Line> rows;
    if (!change()) {
        for (const conversation::AskedPart& part : policy::asked_parts(request_.action)) {
            const PartLook& look = kPartLooks[part.kind];
            const CodeLanguage* language =
                look.language.empty() ? nullptr : find_code_language(look.language);
            // One column on the right stays free.
            wrap_below(coloured_code(part.text, language, theme, theme.*look.text), std::string(look.first),
                       std::string(look.rest), theme.*look.margin, columns - 1, rows);
        }
    } else if (const auto& preview = change()->preview) {
        rows = review_rows(preview->review_lines ? *preview->review_lines : preview->lines, columns, theme);
    }
    laid_out_ = {columns, theme, std::move(rows)};
    return laid_out_.rows;
}

// Who asks, and on the right what it is about.
Line ApprovalCard::title_row(int columns, const Theme& theme) const {
    Line row{{"  ", {}, {}}, {approval_title(request_), bold(theme.text), {}}};
    Line right;
    if (change()) {
        const auto& preview = change()->preview;
        right = {{printable(preview ? preview->path : change()->path), theme.dim, {}}};
        if (preview && (preview->additions || preview->deletions)) {
            append(right, " · ", theme.dim);
            append(right, fmt::format("+{}", preview->additions), theme.added_marker);
            append(right, fmt::format("  -{}", preview->deletions), theme.removed_marker);
        }
    } else {
        right = {{std::string(approval_kind(request_.action)), theme.statusline, {}}};
    }
    // Two columns stay free on the right: at 80, with 20 taken on the left and 10 on the right,
    // the gap is 48. Without at least one column between them the right side is dropped.
    const int gap = columns - 2 - line_width(row) - line_width(right);
    if (gap <= 0) return fit_line(std::move(row), columns);
    append(row, std::string(static_cast<size_t>(gap), ' '), {});
    row.insert(row.end(), right.begin(), right.end());
    return row;
}

// About a file it stands below the change.
std::vector<Line> ApprovalCard::question_rows(int columns, const Theme& theme, bool names_file) const {
    const std::string question = approval_question(request_.action);
    if (!change()) return indented({{question, bold(theme.text), {}}}, columns);
    const std::string path = printable(change()->preview ? change()->preview->path : change()->path);
    const std::string both = path + "  ·  " + question;
    if (!names_file) return indented({{question, bold(theme.text), {}}}, columns);
    if (display_width(both) + 2 <= columns) return indented({{both, bold(theme.text), {}}}, columns);
    std::vector<Line> rows = indented({{path, bold(theme.text), {}}}, columns);
    move_into(rows, indented({{question, bold(theme.text), {}}}, columns));
    return rows;
}

std::vector<Line> ApprovalCard::reason_rows(int columns, const Theme& theme) const {
    std::vector<Line> rows;
    if (change() && request_.reason.empty() && request_.notes.empty()) return rows;  // it speaks for itself
    for (const Line& reason : approval_reasons(request_, theme)) move_into(rows, indented(reason, columns));
    return rows;
}

// One for each, or more where long ones need it and `most` allows it.
std::vector<Line> ApprovalCard::option_rows(int columns, const Theme& theme, Attention attention,
                                            int most) const {
    std::vector<Line> rows;
    // First with the label of "always" wrapped. If that needs more than `most` rows, each option
    // gets a single cut row, and those stay even if they are still too many.
    for (const bool wraps : {true, false}) {
        rows.clear();
        for (size_t i = 0; i < options_.size(); ++i) add_option(i, columns, theme, attention, wraps, rows);
        if (static_cast<int>(rows.size()) <= most) break;
    }
    return rows;
}

void ApprovalCard::add_option(size_t index, int columns, const Theme& theme, Attention attention, bool wraps,
                              std::vector<Line>& rows) const {
    const Option& option = options_[index];
    const bool selected = index == selected_ && !is_beside(attention);
    const Style& look = selected ? theme.tag : is_beside(attention) ? theme.dim : theme.text;
    Line row{{selected ? "  ❯ " : "    ", theme.tag, {}}};
    append(row, fmt::format("{}{}", index + 1, change() ? "  " : ". "), selected ? theme.tag : theme.dim);
    if (wraps && option.choice == Choice::always) {  // how far it goes stands at its end
        const std::string below(static_cast<size_t>(line_width(row)), ' ');
        return wrap({{option.label, look, {}}},
                    {.columns = columns, .first = std::move(row), .rest = {{below, {}, {}}}}, rows);
    }
    append(row, option.label, look);
    // The 3 keeps room for ", " and one column more.
    const int room = columns - line_width(row) - 3;
    if (selected && amending_) {
        append(row, ", ", look);
        if (option.note.empty())
            append_placeholder(row,
                               option.choice == Choice::once ? "and tell zelk what to do next"
                                                             : "and tell zelk what to do differently",
                               theme.statusline);
        else
            option.note.append_row(row, room, theme.text);
    } else if (!option.note.empty() && room > 0) {
        append(row, ", " + end_of(printable(option.note.text(), Keep::prose), room), theme.dim);
    }
    rows.push_back(fit_line(std::move(row), columns));
}

Line ApprovalCard::hints(int columns, const Theme& theme, Attention attention) const {
    if (attention != Attention::listens) return attention_hint(attention, columns, theme);
    if (told_to_read_) {
        constexpr std::string_view kRead[] = {
            "read it to its end first    pgup/pgdn or wheel scroll    esc cancel",
            "read to its end first    pgdn scroll", "pgdn scroll"};
        Line row = hint_row(kRead, columns, theme);
        row.back().style = theme.warning;
        return row;
    }
    const std::string digits = fmt::format("1–{} choose", options_.size());
    const std::string_view move = can_amend() ? "    ↑↓ options    tab amend" : "    ↑↓ or tab options";
    constexpr std::string_view kEnd = "    enter confirm    esc cancel", kWheel = "    wheel scroll";
    // From the longest to the shortest; the last one leaves out even the digits.
    std::vector<std::string> texts;
    if (scrolls_) {
        texts.push_back(fmt::format("{} now{}{}{}", digits, move, kWheel, kEnd));
        if (can_amend()) texts.push_back(fmt::format("{} now    ↑↓ options{}{}", digits, kWheel, kEnd));
        texts.push_back(fmt::format("{}{}{}", digits, kWheel, kEnd));
    } else {
        texts.push_back(fmt::format("{} now{}{}", digits, move, kEnd));
    }
    texts.push_back(fmt::format("{} now{}", digits, kEnd));
    texts.emplace_back("enter confirm    esc cancel");
    const std::vector<std::string_view> views(texts.begin(), texts.end());
    return hint_row(views, columns, theme);
}

ApprovalCard::View ApprovalCard::view(Size terminal, int max_rows, const Theme& theme, Attention attention) {
    const int columns = terminal.columns;
    std::vector<Line> question = question_rows(columns, theme, true);
    std::vector<Line> reasons = reason_rows(columns, theme);
    const std::vector<Line>& request = request_rows(columns, theme);
    std::vector<Line> options = option_rows(columns, theme, attention, max_rows / 3);
    // Makes key() pass on the wheel and page keys, until screen() finds that the request needs
    // them.
    scrolls_ = false;

    // What is to be done takes the room of the blank rows first, then of what only frames it.
    auto room_left = [&](int frame) {
        return max_rows - frame -
               static_cast<int>(question.size() + reasons.size() + request.size() + options.size());
    };
    // The 4 are two rules, title and hints. With max_rows 20 and 18 rows of content free is -2, so
    // the card becomes dense: it gives up the lower rule and, unless it is about a file, the
    // question, then reasons from the last one on until all fits or one row of them is left.
    int free = room_left(4);
    const bool dense = free < 0;
    if (dense) {
        if (!change()) question.clear();
        bool cut = false;
        for (; (free = room_left(3)) < 0 && reasons.size() > 1; cut = true) reasons.pop_back();
        if (cut) append(reasons.back(), " …", theme.dim);
    }
    const bool whole = free >= 0;
    // Blank rows are spent from `free` in the order of the calls, so the upper ones win. Where the
    // request is shortened, free is below 0 and none is set.
    auto blank = [&](std::vector<Line>& rows, bool wanted) {
        if (wanted && free > 0) rows.emplace_back(), --free;
    };
    const bool tall = terminal.rows >= kTallTerminal;
    std::vector<Line> rows{rule_row(columns, theme), title_row(columns, theme)};
    blank(rows, tall || change());
    if (!change()) move_into(rows, std::move(question)), move_into(rows, std::move(reasons));
    size_t shown = request.size();
    // free is below 0 by the number of rows that are lacking, and one more goes to the row that
    // counts. 20 rows with free at -5 give 14 shown and "… 6 more rows", 15 in all.
    if (!whole) shown = std::max(0, static_cast<int>(shown) + free - 1);
    rows.insert(rows.end(), request.begin(), request.begin() + static_cast<ptrdiff_t>(shown));
    if (!whole)
        rows.push_back({{one_line(fmt::format("  … {} more rows", request.size() - shown), columns),
                         theme.warning,
                         {}}});
    blank(rows, true);
    if (change()) move_into(rows, std::move(question)), move_into(rows, std::move(reasons));
    move_into(rows, std::move(options));
    blank(rows, tall);
    if (!dense) rows.push_back(rule_row(columns, theme));
    rows.push_back(hints(columns, theme, attention));
    // Only the whole request counts as read here; a shortened one leaves end_seen_ as it was,
    // perhaps set by screen().
    if (whole) end_seen_ = true;
    return {std::move(rows), whole};
}

std::vector<Line> ApprovalCard::screen(Size terminal, const Theme& theme, Attention attention) {
    const int columns = terminal.columns, height = terminal.rows;
    const std::vector<Line>& request = request_rows(columns, theme);
    const bool blanks = height >= kScreenWithBlanks;
    const bool controls = height >= (change() ? kScreenWithReview : kScreenWithHead);
    std::vector<Line> head, foot, options = option_rows(columns, theme, attention, height / 4);
    const bool all_choices = height >= static_cast<int>(options.size()) && std::ranges::all_of(options, fits);
    if (controls) {
        std::vector<Line> question = question_rows(columns, theme, false);
        move_into(question, reason_rows(columns, theme));
        // Long reasons don't push the request away.
        question.resize(std::min<size_t>(question.size(), std::max(1, height / 4)));
        if (change()) {
            // on_screen_ looks for the title at foot[1], so these two must stay first.
            foot = {dashed_rule(columns, theme), change_title(*change(), columns, theme)};
            if (blanks) foot.emplace_back();
            move_into(foot, std::move(question));
        } else {
            head = {rule_row(columns, theme), title_row(columns, theme)};
            move_into(head, std::move(question));
            head.emplace_back();
        }
        if (blanks) foot.emplace_back();
    }
    move_into(foot, std::move(options));
    if (controls) {
        if (blanks) foot.emplace_back();
        foot.push_back(rule_row(columns, theme));
    }
    const bool hinted = height >= kScreenWithReview;

    const int all = static_cast<int>(request.size());
    // The hint row joins `foot` only further down, so it is taken off here as `hinted`, 1 or 0.
    const int room = std::max(height - hinted - static_cast<int>(head.size() + foot.size()), 0);
    scrolls_ = all > room;
    // What is left out is counted where it is, each time in a row of its own.
    const bool counts = scrolls_ && room >= kRoomToCount;
    // At the end the upper counter takes a row, so the last position lies one further down. With
    // 30 rows in a room of 10 it is 21: the counter stands there with the 9 rows from index 21 to
    // 29.
    const int last = std::max(all - room + counts, 0);
    scrolled_ = std::clamp(scrolled_, 0, last);
    // With scrolled_ at 0 a change shows its end and any other request its start.
    const int first = change() ? last - scrolled_ : scrolled_;
    const bool above = counts && first > 0, below = counts && first < last;
    // In the middle both counters stand: with first at 5 of those 30, 8 rows show and 17 more are
    // counted below.
    const int shown = std::min(room - above - below, all);
    // Without room nothing has been seen, whatever `first` says. Once set it stays, also after
    // scrolling back.
    end_seen_ |= first == last && room > 0;
    // A page keeps one row of the last in view: in a room of 10 with two counters 8 rows show, and
    // a page is 7.
    page_ = std::max(room - (counts ? 3 : 1), 1);
    if (hinted) foot.push_back(hints(columns, theme, attention));

    std::vector<Line> rows = std::move(head);
    const auto from = request.begin() + first;
    const auto changed = [&](const Line& row) {
        return !row.empty() && (row[0].style == theme.added_marker || row[0].style == theme.removed_marker);
    };
    on_screen_ = {.file_named = change() && controls && fits(foot[1]),
                  .all_choices = all_choices,
                  .change_seen = change() && std::any_of(from, from + shown, changed),
                  .scrolls = scrolls_};
    const auto count = [&](const std::string& text) {
        rows.push_back({{one_line("  " + text, columns), theme.warning, {}}});
    };
    // The blank rows go above a change and below anything else, so a change stands right on its
    // foot and another request right under its head.
    const auto blanks_left = static_cast<size_t>(room - above - shown - below);
    if (change()) rows.resize(rows.size() + blanks_left);
    if (above) count(fmt::format("↑ {} more", first));
    rows.insert(rows.end(), from, from + shown);
    if (below) count(fmt::format("↓ {} more · pgdn", all - first - shown));
    if (!change()) rows.resize(rows.size() + blanks_left);
    move_into(rows, std::move(foot));
    // Makes it exactly the terminal's height: where head and foot alone are higher, the lowest
    // rows are cut off.
    rows.resize(static_cast<size_t>(height));
    return rows;
}

}  // namespace zelk::tui
