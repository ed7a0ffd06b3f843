/*
 * Lists below a call the arguments that its title leaves unsaid. argument_rows parses the
 * arguments twice: is_said compares the values as they were written, while the rows show those
 * from displayed_arguments. Each row goes through detail_row, which makes the text printable,
 * indents it where there is room and wraps it.
 */
#include "engine/tui/activity/argument_rows.h"

#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/key_values.h"
#include "base/text/redaction/secrets.h"
#include "base/text/redaction/url.h"
#include "engine/tui/render/code_rows.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/render/wrap.h"

namespace zelk::tui {
namespace {

// Finds the word only where no letter or digit touches it: for "cat" in "concat cat" the hit at 3
// follows an "n", so the search goes on from 4 and accepts the one at 7.
bool has_word(std::string_view text, std::string_view word) {
    if (word.empty()) return false;
    for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1)) {
        const size_t end = at + word.size();
        if ((at == 0 || !is_letter_or_digit(text[at - 1])) &&
            (end == text.size() || !is_letter_or_digit(text[end])))
            return true;
    }
    return false;
}

bool is_said(const ToolCard& card, std::string_view name, std::string_view value) {
    if (card.subject.kind == CallKind::command && name == "action") return true;
    return value == card.subject.text || has_word(card.title, one_line(value, 4096));
}

}  // namespace

void detail_row(std::string_view text, int columns, const Theme& theme, std::vector<Line>& rows) {
    const Line indent{{columns >= 8 ? "    " : "", {}, {}}};
    wrap({{printable(text, Keep::lines_and_tabs), quiet(theme.dim), {}}},
         {.columns = columns, .first = indent, .rest = indent}, rows);
}

void argument_rows(const ToolCard& card, int columns, const Theme& theme, std::vector<Line>& rows) {
    constexpr size_t kMostRaw = 4096;
    const std::string& written = card.call.arguments_json;
    // What a change was made of shows as its lines.
    if (written.empty() || written == "{}" || (card.result && card.result->file)) return;
    const auto arguments = json::Document::parse(displayed_arguments(written));
    // Arguments that don't parse have no names to list, so their text shows as one piece, cut and
    // with secrets redacted.
    if (!arguments)
        return detail_row("arguments: " + redact_secrets(cut_end(written, kMostRaw)), columns, theme, rows);
    const auto whole = json::Document::parse(written);  // the title hides and cuts nothing
    for (const auto& [name, value] : arguments->root().members()) {
        const auto text = value.string();
        if (text && is_said(card, name, whole->root()[name].text())) continue;
        std::string line = printable(name) + ": ";
        // A string shows without its quotes, any other value as its JSON text, which gives rows
        // such as "count: 12".
        if (text && card.subject.kind == CallKind::page && name == "url")
            line += redact_url(*text);
        else
            line += text ? *text : std::string(value.raw());
        detail_row(line, columns, theme, rows);
    }
}

}  // namespace zelk::tui
