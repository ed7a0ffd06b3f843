/*
 * Asks one question at a time and collects a text for each, either the label of a numbered option
 * or what the person wrote. key() moves the selection, feeds the text field or calls accept(),
 * which stores the answer and goes on to a question without one; when none is left, take_answers()
 * hands the texts over once. view() lays the question, the options and the hints into a limited
 * number of rows and keeps the width, which key() needs to move the cursor by the rows that are
 * drawn. Escape and ctrl+c only set flags.
 */
#include "engine/tui/cards/question_card.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/tui/render/markdown_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"
#include "engine/tui/view/status_rows.h"

namespace zelk::tui {
namespace {

constexpr std::string_view kMarker = "  ❯ ", kNoMarker = "    ";
constexpr std::string_view kOwnAnswer = "Type your answer";

bool is_empty(const Line& row) {
    return std::ranges::all_of(row, [](const Span& span) { return trim(span.text).empty(); });
}

// Markdown in a card: its rows without blank ones at both ends, and without the conversation's margin.
std::vector<Line> markdown(std::string_view text, int columns, const Theme& theme) {
    MarkdownReader reader;
    reader.add(text);
    reader.finish();
    std::vector<Line> rows;
    for (const MarkdownBlock& block : reader.take()) {
        if (block.gap && !rows.empty()) rows.emplace_back();
        // Two columns more than there are, as the margin that the rows begin with is cut off again
        // below; otherwise text would break two columns early.
        markdown_rows(block, std::max(columns, 1) + 2, theme, false, rows);
    }
    while (!rows.empty() && is_empty(rows.back())) rows.pop_back();
    rows.erase(rows.begin(), std::ranges::find_if_not(rows, is_empty));
    for (Line& row : rows)
        if (!row.empty() && row.front().text.starts_with("  ")) row.front().text.erase(0, 2);
    return rows;
}

void lay_over(const Style& look, Line& row) {
    for (Span& span : row) span.style = over(look, span.style);
}

// As it is written: what others say must not look like our own words.
std::vector<Line> plain(std::string_view text, int columns) {
    std::vector<Line> rows;
    wrap({{printable(text, Keep::lines), {}, {}}}, {.columns = columns, .first = {}, .rest = {}}, rows);
    return rows;
}

std::vector<Line> title_rows(const tools::UserQuestion& asked, int columns, const Theme& theme) {
    const std::string& question = asked.question;
    std::vector<Line> rows =
        asked.of_server ? plain(question, columns - 2) : markdown(question, columns - 2, theme);
    // A question of one line is bold even where it wraps; one with line breaks keeps its own
    // styles.
    const bool one_line = question.find('\n') == question.npos;
    for (Line& row : rows) {
        if (one_line) lay_over({.bold = true}, row);
        row.insert(row.begin(), Span{"  ", {}, {}});
    }
    return rows;
}

}  // namespace

QuestionCard::QuestionCard(std::vector<tools::UserQuestion> questions, std::string asker)
    : asker_(std::move(asker)) {
    for (tools::UserQuestion& question : questions) questions_.push_back({std::move(question), {}, 0, {}});
    // Without questions the card is done at once, and take_answers() gives an empty list instead
    // of waiting for a key.
    done_ = questions_.empty();
}

// Each flag is cleared as it is read, so the answers come out once and later calls give nullopt. A
// closed card gives an empty list whatever was answered before; otherwise the texts stand in the
// order of the questions, not of answering.
std::optional<Texts> QuestionCard::take_answers() {
    if (std::exchange(closed_, false)) return Texts();
    if (!std::exchange(done_, false)) return std::nullopt;
    Texts answers;
    for (Question& question : questions_) answers.push_back(question.answer.value_or(""));
    return answers;
}

std::string QuestionCard::summary() const {
    std::string text = fmt::format("Q{} of {}: {}", index_ + 1, questions_.size(), current().asked.question);
    int number = 0;
    for (const auto& option : current().asked.options)
        text += fmt::format(" [{}] {}", ++number, option.label);
    return text;
}

void QuestionCard::accept() {
    Question& question = current();
    if (question.writes_own()) {
        // Blanks alone are no answer while there are options to choose from. A question without
        // options takes even an empty text, or it could not be passed without writing.
        if (trim(question.own.text()).empty() && !question.asked.options.empty()) return;
        question.answer = question.own.text();
    } else {
        question.answer = question.asked.options[question.selected].label;
    }
    // The search begins behind the current question and goes round: of three questions with index_
    // 1 it looks at 2, then at 0. A question that tab led back to is simply answered anew.
    for (size_t i = 1; i < questions_.size(); ++i) {
        const size_t next = (index_ + i) % questions_.size();
        if (questions_[next].answer) continue;
        index_ = next;
        return;
    }
    done_ = true;
}

bool QuestionCard::key(const Key& key) {
    using Kind = Key::Kind;
    Question& question = current();
    const size_t options = question.asked.options.size() + 1;
    // Must be the width that own_rows() gives the field, or up and down would follow other rows
    // than those drawn. With two options and 80 columns: 80 - 4 for the marker - 3 for "3) " = 73.
    const int own_columns = std::max(columns_ - 4 - static_cast<int>(fmt::format("{}) ", options).size()), 1);
    auto move = [&](int by) {
        // In a written answer the arrows move the cursor first, and change the selection only when
        // move_rows() finds no further row that way. Shift goes straight to the selection.
        if (question.writes_own() && !key.shift && !question.own.empty() &&
            question.own.move_rows(by, own_columns))
            return true;
        question.selected = (question.selected + (by < 0 ? options - 1 : 1)) % options;
        return true;
    };
    switch (key.kind) {
        // Escape closes a server's questions and lets the turn go on; for other questions it
        // cancels the turn. Ctrl+c below cancels in both cases.
        case Kind::escape: (question.asked.of_server ? closed_ : cancelled_) = true; return true;
        case Kind::enter:
            if (key.shift || key.alt) break;
            accept();
            return true;
        case Kind::tab: index_ = (index_ + 1) % questions_.size(); return true;
        case Kind::up: return move(-1);
        case Kind::down: return move(1);
        case Kind::text:
            if (question.writes_own() || key.text.size() != 1) break;
            // The subtraction wraps for characters below '0', so the number counts only together
            // with the range test. Choices past 9 have no digit; a 0 or a digit too high begins an
            // own answer.
            if (const size_t number = static_cast<size_t>(key.text[0] - '0');
                key.text[0] > '0' && key.text[0] <= '9' && number <= options) {
                question.selected = number - 1;
                // A digit answers at once, except the one of the own answer: that only selects it,
                // as there is still something to write.
                if (!question.writes_own()) accept();
                return true;
            }
            break;
        default: break;
    }
    if (key.is(Kind::control, 'c')) return cancelled_ = true;
    const bool writes = key.kind == Kind::text || key.kind == Kind::paste;
    // On an option only text and pasting begin an own answer; other keys are left to the caller.
    if (!question.writes_own() && !writes) return false;
    question.selected = options - 1;
    Key line_break{.kind = Kind::text};
    line_break.text = "\n";
    const auto taken = question.own.key(key.kind == Kind::enter ? line_break : key);
    // Stays set until take_refusal() reads it. A full field still counts as having used the key.
    answer_full_ |= taken == TextField::Taken::full;
    return taken != TextField::Taken::no;
}

// The person's own answer: while it is written it stands in place of its label, with a cursor.
void QuestionCard::own_rows(int columns, const Theme& theme, bool selected, OptionRows& into) const {
    const Question& question = current();
    const std::string label =
        fmt::format("{}{}) ", selected ? kMarker : kNoMarker, question.asked.options.size() + 1);
    const Style& look = selected ? theme.selected_completion : theme.dim;
    const int room = std::max(columns - display_width(label), 1);
    std::vector<Line> rows;
    if (!question.own.empty() && selected) {
        rows = question.own.rows(room, look);
    } else if (!question.own.empty()) {
        wrap({{printable(question.own.text(), Keep::prose), look, {}}},
             {.columns = room, .first = {}, .rest = {}}, rows);
    } else {
        rows.emplace_back();
        if (selected)
            append_placeholder(rows[0], kOwnAnswer, theme.dim);
        else
            append(rows[0], kOwnAnswer, look);
    }
    for (size_t i = 0; i < rows.size(); ++i) {
        // The field doesn't say which of its rows has the cursor, so it is found by its inverse
        // span. The row isn't added yet, and the present count is its index.
        const bool has_cursor =
            std::ranges::any_of(rows[i], [](const Span& span) { return span.style.inverse; });
        if (selected && has_cursor) into.cursor_row = into.rows.size();
        rows[i].insert(
            rows[i].begin(),
            Span{i ? std::string(static_cast<size_t>(display_width(label)), ' ') : label, look, {}});
        into.rows.push_back(std::move(rows[i]));
    }
}

QuestionCard::OptionRows QuestionCard::option_rows(int columns, const Theme& theme,
                                                   Attention attention) const {
    const Question& question = current();
    OptionRows all;
    for (size_t i = 0; i <= question.asked.options.size(); ++i) {
        // While the card is beside something else nothing looks selected, and cursor_row stays 0:
        // a short view then shows the top of the list.
        const bool selected = i == question.selected && !is_beside(attention);
        all.starts.push_back(all.rows.size());
        if (selected) all.cursor_row = all.rows.size();
        if (i == question.asked.options.size()) {
            own_rows(columns, theme, selected, all);
            break;
        }
        const auto& option = question.asked.options[i];
        const Style& look = selected ? theme.selected_completion : theme.dim;
        const std::string number = fmt::format("{}{}) ", selected ? kMarker : kNoMarker, i + 1);
        const int prefix = display_width(number);
        // Where the descriptions begin: 60 columns give 30, 80 give 38. With 0 they stand below
        // their label.
        int column = columns < 52 ? 0 : columns < 72 ? 30 : 38;
        if (option.description.empty() || prefix + 2 >= column) column = 0;

        std::vector<Line> labels, descriptions;
        const std::string blanks(static_cast<size_t>(prefix), ' ');
        // A label ends two columns before the descriptions, so that a blank is left between them:
        // for 38 it has 36 with its number, and the gap below is 38 - 1 - 36 = 1.
        wrap({{printable(option.label), look, {}}},
             {.columns = std::max(column ? column - 2 : columns, prefix + 1),
              .first = {{number, look, {}}},
              .rest = {{blanks, look, {}}}},
             labels);
        if (!option.description.empty())
            descriptions = question.asked.of_server
                               ? plain(option.description, columns - (column ? column : prefix))
                               : markdown(option.description, columns - (column ? column : prefix), theme);
        for (Line& row : descriptions) lay_over(theme.dim, row);
        if (column == 0) {
            std::ranges::move(labels, std::back_inserter(all.rows));
            for (Line& row : descriptions) {
                row.insert(row.begin(), Span{blanks, {}, {}});
                all.rows.push_back(std::move(row));
            }
            continue;
        }
        for (size_t row = 0; row < std::max(labels.size(), descriptions.size()); ++row) {
            Line line = row < labels.size() ? std::move(labels[row]) : Line();
            if (row < descriptions.size()) {
                const int gap = std::max(column - 1 - line_width(line), 1);
                append(line, std::string(static_cast<size_t>(gap), ' '), {});
                std::ranges::move(descriptions[row], std::back_inserter(line));
            }
            all.rows.push_back(std::move(line));
        }
    }
    return all;
}

Line QuestionCard::hints(int columns, const Theme& theme, Attention attention) const {
    if (attention != Attention::listens) return attention_hint(attention, columns, theme);
    const bool several = questions_.size() > 1, own = current().writes_own();
    std::vector<std::string> texts;
    const std::string_view other = several ? "tab questions    " : "",
                           other_dot = several ? "tab questions · " : "";
    if (own) {
        texts = {fmt::format("type answer    ↑↓←→ cursor    shift+↑↓ options    {}enter answer    esc cancel",
                             other),
                 fmt::format("↑↓ cursor · shift+↑↓ options · {}enter answer · esc cancel", other_dot),
                 fmt::format("shift+↑↓ options · {}enter answer · esc cancel", other_dot)};
    } else {
        texts = {fmt::format("1–{} choose now    ↑↓ options    {}enter answer    esc cancel",
                             current().asked.options.size() + 1, other),
                 fmt::format("↑↓ options · {}enter answer · esc cancel", other_dot)};
    }
    if (several) texts.emplace_back("tab questions · enter answer · esc cancel");
    texts.emplace_back("enter answer · esc cancel");

    std::string titles[] = {several ? fmt::format("Question {} of {}", index_ + 1, questions_.size()) : "",
                            several ? fmt::format("{}/{}", index_ + 1, questions_.size()) : ""};
    if (!asker_.empty()) titles[0] = printable(asker_) + " asks" + (several ? " · " : "") + titles[0];
    for (const std::string& title : titles) {
        const int room = columns - display_width(title) - 4;
        // The long title is tried with all hints, longest first, before the short one. In 50
        // columns "1/3" leaves 50 - 3 - 4 = 43, just enough for the 41 of "tab questions · enter
        // answer · esc cancel" and two blanks. An empty title is skipped, and hint_row() takes
        // over.
        auto hint = std::ranges::find_if(texts, [&](auto& text) { return display_width(text) + 2 <= room; });
        if (title.empty() || hint == texts.end()) continue;
        Line row{{"  " + *hint, theme.dim, {}}};
        append(row,
               std::string(static_cast<size_t>(columns - 2 - line_width(row) - display_width(title)), ' '),
               {});
        append(row, title, theme.statusline);
        return row;
    }
    const std::vector<std::string_view> views(texts.begin(), texts.end());
    return hint_row(views, columns, theme);
}

std::vector<Line> QuestionCard::view(Size terminal, int max_rows, const Theme& theme, Attention attention) {
    columns_ = terminal.columns;
    std::vector<Line> title = title_rows(current().asked, columns_, theme);
    OptionRows options = option_rows(columns_, theme, attention);

    std::vector<Line> rows{rule_row(columns_, theme)};
    // Two rules and the hints take three rows. At least two remain, for a row of the question and
    // one of the list.
    const size_t room = static_cast<size_t>(std::max(max_rows - 3, 2));
    const bool fits = title.size() + options.rows.size() + 1 <= room;
    if (!fits) {
        // The options keep three rows; the question has the rest of them.
        const size_t list = std::min<size_t>(options.rows.size(), 3);
        const size_t all_of_it = title.size();
        // The one beside the list is for the blank row: with room 6 and a question of 5 rows, 6 -
        // (3 + 1) = 2 of them stay. The first row of the question stays in any case.
        title.resize(std::clamp<size_t>(room - std::min(room, list + 1), 1, std::max<size_t>(all_of_it, 1)));
        if (title.size() < all_of_it) append(title.back(), " …", theme.dim);
    }
    std::ranges::move(title, std::back_inserter(rows));
    size_t left = room - std::min(room, rows.size() - 1);
    if (fits || left > 3) {
        rows.emplace_back();
        --left;
    }
    const size_t all = options.rows.size();
    if (all <= left || left < 3) {
        // Too few rows for counts: the window begins at the cursor's row, or further up where the
        // end of the list would leave rows unused.
        const size_t from = all <= left ? 0 : std::min(options.cursor_row, all - left);
        std::move(options.rows.begin() + static_cast<ptrdiff_t>(from),
                  options.rows.begin() + static_cast<ptrdiff_t>(std::min(all, from + left)),
                  std::back_inserter(rows));
    } else {
        // What stands above and below the window is counted in a row of its own.
        size_t start = options.cursor_row + 1 <= left - 1 ? 0 : options.cursor_row + 1 - (left - 2);
        // One count takes a row at the top of the list, two further down: of 7 rows with left 4
        // and cursor_row 4, start is 5 - 2 = 3 and rows 3 and 4 are shown.
        size_t shown = start == 0 ? left - 1 : left - 2;
        // At the end nothing is counted below, and that row goes to the list: cursor_row 6 gives
        // start 5, 5 + 3 reaches 7, and the window becomes rows 4 to 6.
        if (start > 0 && start + left - 1 >= all) start = all - (left - 1), shown = left - 1;
        auto more = [&](const char* arrow, ptrdiff_t count) {
            rows.push_back({{fmt::format("    {} {} more", arrow, count), theme.dim, {}}});
        };
        const auto& starts = options.starts;
        // Counts options, not rows, by where they start. One that begins above the window counts
        // as above even if its last rows are still in view.
        const auto above = std::ranges::lower_bound(starts, start) - starts.begin();
        const auto below = starts.end() - std::ranges::lower_bound(starts, start + shown);
        if (start > 0) more("↑", above);
        std::move(options.rows.begin() + static_cast<ptrdiff_t>(start),
                  options.rows.begin() + static_cast<ptrdiff_t>(start + shown), std::back_inserter(rows));
        if (start + shown < all) more("↓", below);
    }
    rows.push_back(rule_row(columns_, theme));
    rows.push_back(hints(columns_, theme, attention));
    for (Line& row : rows) row = fit_line(std::move(row), columns_);
    return rows;
}

}  // namespace zelk::tui
