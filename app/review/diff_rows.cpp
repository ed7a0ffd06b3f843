/*
 * Turns the changes of one file into rows of a sign, a line number and coloured code.
 * read_file_diff asks git first, then takes the whole file if git doesn't track it yet, and last
 * falls back on the edits it was given; the rows of whichever source pass through coloured().
 * Until then they are views into git's answer, the preview or the edits, so those texts have to
 * outlive them.
 */
#include "app/review/diff_rows.h"

#include <algorithm>
#include <optional>

#include "app/state/git/git.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/line_diff.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

constexpr size_t kMostRows = 440, kMostNewLines = 400;

// "-12,7" begins at line 12.
uint32_t first_line(std::string_view range) {
    range.remove_prefix(std::min(range.find_first_not_of("+-"), range.size()));
    return read_number<uint32_t>(range.substr(0, range.find(','))).value_or(1);
}

uint32_t number_of(uint32_t index, const std::vector<LineStretch>& stretches) {
    const auto next = std::ranges::upper_bound(stretches, index, {}, &LineStretch::index);
    return next == stretches.begin() ? 0 : next[-1].line + index - next[-1].index;
}

// As git tells them, where the numbers of their lines are known; else only what came and went.
std::vector<DiffRow> rows_of_edits(const std::vector<DiffItem>& edits) {
    std::vector<DiffRow> rows;
    for (const DiffItem& edit : edits) {
        const std::string_view before = edit.old_text ? std::string_view(*edit.old_text) : std::string_view();
        const auto old_lines = split_lines(before), new_lines = split_lines(edit.new_text);
        const std::vector<LineEdit> lines = diff_lines(old_lines, new_lines);
        for (const Hunk& hunk : group_hunks(lines, edit.new_lines.empty() ? 0 : 3)) {
            uint32_t last_old = 0, last_new = 0;
            for (size_t i = hunk.first; i < hunk.end; ++i) {
                const auto& [old_index, new_index, kind] = lines[i];
                const bool added = kind == LineEdit::inserted, removed = kind == LineEdit::deleted;
                const uint32_t old_line = added ? 0 : number_of(old_index, edit.old_lines);
                const uint32_t new_line = removed ? 0 : number_of(new_index, edit.new_lines);
                // Numbers can jump inside a hunk where two stretches meet: if 40 follows 12, a
                // heading without text goes between. A last number of 0 means that none is known
                // yet on that side, which parts nothing.
                const bool apart =
                    (last_old && old_line > last_old + 1) || (last_new && new_line > last_new + 1);
                if (!rows.empty() && (i == hunk.first || apart)) rows.push_back({.sign = '@', .text = {}});
                rows.push_back({added     ? '+'
                                : removed ? '-'
                                          : ' ',
                                old_line, new_line, added ? new_lines[new_index] : old_lines[old_index]});
                if (old_line) last_old = old_line;
                if (new_line) last_new = new_line;
            }
        }
    }
    return rows;
}

std::vector<ShownDiffRow> coloured(std::vector<DiffRow> rows, const std::string& path) {
    rows.resize(std::min(rows.size(), kMostRows));
    std::vector<ShownDiffRow> shown;
    for (const DiffRow& row : rows)
        shown.push_back({row.sign, row.sign == '-' ? row.old_line : row.new_line, {printable(row.text), {}}});
    // What was and what is are two texts, and each stretch of them stands alone.
    for (size_t begin = 0, end = 0; begin < rows.size(); begin = end + 1) {
        for (end = begin; end < rows.size() && rows[end].sign != '@';) ++end;
        // Without the added rows this is the old text, without the removed ones the new. Unchanged
        // rows are in both and keep the colours of the second pass. code_lines has to give one
        // line for each it gets, as next moves on once per row.
        for (const char other : {'+', '-'}) {
            std::vector<std::string_view> code;
            for (size_t i = begin; i < end; ++i)
                if (rows[i].sign != other) code.push_back(rows[i].text);
            std::vector<CodeLine> lines = code_lines(code, path, true);
            auto next = lines.begin();
            for (size_t i = begin; i < end; ++i)
                if (rows[i].sign != other) shown[i].code = std::move(*next++);
        }
    }
    return shown;
}

}  // namespace

std::vector<DiffRow> read_unified_diff(std::string_view diff) {
    std::vector<DiffRow> rows;
    uint32_t old_line = 0, new_line = 0;
    // Above the first "@@" stand lines such as "--- a/x" and "+++ b/x", which would otherwise
    // count as removed and added.
    bool in_head = true;  // of a file
    for (std::string_view line : split_lines(diff)) {
        if (line.starts_with("diff ")) {
            in_head = true;
        } else if (line.starts_with("@@")) {
            in_head = false;
            // From "@@ -12,7 +14,9 @@ int f()" the old side counts from 12, the new one from 14,
            // and the heading keeps "int f()".
            if (line.starts_with("@@ ")) line.remove_prefix(3);
            const size_t end = std::min(line.find(" @@"), line.size());
            old_line = new_line = 1;
            for (std::string_view range : split(line.substr(0, end), ' '))
                if (range.starts_with('-'))
                    old_line = first_line(range);
                else if (range.starts_with('+'))
                    new_line = first_line(range);
            rows.push_back({.sign = '@', .text = trim(line.substr(std::min(end + 3, line.size())))});
        } else if (!in_head && !line.empty()) {
            const std::string_view text = line.substr(1);
            if (line[0] == ' ') rows.push_back({' ', old_line++, new_line++, text});
            if (line[0] == '+') rows.push_back({'+', 0, new_line++, text});
            if (line[0] == '-') rows.push_back({'-', old_line++, 0, text});
        }
    }
    return rows;
}

std::vector<ShownDiffRow> read_file_diff(const std::string& folder, const std::string& path,
                                         const std::vector<DiffItem>& edits, const Cancel& cancel) {
    // Without this, git would take "*" or "[" in a name for a pattern.
    const std::string named = ":(literal)" + path;
    std::string said;
    // Before the first commit there is no HEAD to compare with; the index can still be asked.
    for (const char* against : {"HEAD", "--cached"})
        if (said.empty()) said = ask_git(folder, {"diff", against, "-U3", "--no-color", "--", named}, cancel);
    if (!said.empty()) {
        said = to_valid_utf8(said);
        if (auto rows = read_unified_diff(said); !rows.empty()) return coloured(std::move(rows), path);
    }
    std::optional<TextPreview> whole;  // of a file that git doesn't know yet
    if (said.empty() &&
        !trim(ask_git(folder, {"ls-files", "--others", "--exclude-standard", "--", named}, cancel)).empty())
        whole = read_text_preview(path.starts_with('/') ? path : join_path(folder, path));
    std::vector<DiffRow> rows;
    if (whole)
        for (std::string_view line : split_lines(whole->text))
            if (rows.size() < kMostNewLines)
                rows.push_back({'+', 0, static_cast<uint32_t>(rows.size() + 1), line});
    // Also reached when git did answer but without any "@@", as for a binary file: then whole
    // stays empty and the edits are shown.
    return coloured(rows.empty() ? rows_of_edits(edits) : std::move(rows), path);
}

}  // namespace zelk::app
