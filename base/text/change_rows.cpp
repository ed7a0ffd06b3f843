/*
 * Turns two texts into numbered rows. Both are split into lines, compared by diff_lines and
 * grouped with their context by group_hunks; describe_change then walks the groups and puts a gap
 * wherever it leaves lines out. Rows hold views into the two contents, which must outlive them.
 */
#include "base/text/change_rows.h"

#include "base/text/cut.h"
#include "base/text/line_diff.h"

namespace zelk {
namespace {

// Carriage returns stay: a change of line ends is a change.
std::vector<std::string_view> whole_lines(std::string_view text) {
    std::vector<std::string_view> lines = split(text, '\n');
    // The empty piece behind a last line feed is no line: "a\nb\n" has two, and empty text has
    // none.
    if (lines.back().empty()) lines.pop_back();
    return lines;
}

}  // namespace

FileChange describe_change(std::string_view before, std::string_view after, size_t context) {
    std::vector<std::string_view> old_lines = whole_lines(before), new_lines = whole_lines(after);
    // The lines of "a\nb\n" and "a\nb" are the same, so an extra line on one side makes the diff
    // show the change. It is a literal, so the row's view stays valid.
    if (!before.empty() && !after.empty() && before.ends_with('\n') != after.ends_with('\n')) {
        if (before.ends_with('\n')) {
            old_lines.push_back("(trailing newline removed)");
        } else {
            new_lines.push_back("(trailing newline added)");
        }
    }
    std::vector<LineEdit> edits = diff_lines(old_lines, new_lines);

    FileChange change;
    size_t shown = 0;
    auto skip_to = [&](size_t end) {
        if (end > shown) change.rows.push_back({.kind = ChangeRow::gap, .skipped = end - shown});
    };
    for (const Hunk& hunk : group_hunks(edits, context)) {
        skip_to(hunk.first);
        for (size_t i = hunk.first; i < hunk.end; i++) {
            const LineEdit& edit = edits[i];
            bool in_old = edit.kind != LineEdit::inserted, in_new = edit.kind != LineEdit::deleted;
            change.rows.push_back({
                .kind = !in_old   ? ChangeRow::added
                        : !in_new ? ChangeRow::removed
                                  : ChangeRow::same,
                .text = in_old ? old_lines[edit.old_index] : new_lines[edit.new_index],
                .old_number = in_old ? edit.old_index + 1 : 0,
                .new_number = in_new ? edit.new_index + 1 : 0,
            });
            change.added += !in_old;
            change.removed += !in_new;
        }
        shown = hunk.end;
    }
    // No rows here means no hunks, so equal texts give nothing instead of one big gap.
    if (!change.rows.empty()) skip_to(edits.size());
    return change;
}

}  // namespace zelk
