/*
 * Turns the difference between two texts into rows for people to look at. describe_change()
 * supplies the rows; fill_preview() picks a handful and makes them printable, while all_lines()
 * keeps them all up to a limit in size, for closer reading. Both go through line_of(), which
 * carries over the line numbers and the kind. The counts of additions and deletions are those of
 * the whole change, whatever the preview leaves out.
 */
#include "engine/tools/files/change_preview.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/change_rows.h"
#include "base/text/display.h"
#include "base/text/utf8.h"

namespace zelk::tools {
namespace {

constexpr size_t kMaxPreviewRow = 4096;
// Room for six rows of kMaxPreviewRow: 6 * 4096 = 24576.
constexpr size_t kMaxPreview = 24 << 10;
constexpr size_t kMaxReview = 4 << 20;

bool is_change(const ChangeRow& row) {
    return row.kind == ChangeRow::added || row.kind == ChangeRow::removed;
}

// The text comes separately, because the preview and the review prepare the row's text
// differently. A line number of 0 means that the row has none on that side, and the field is left
// unset.
DiffLine line_of(const ChangeRow& row, std::string text) {
    DiffLine line{.text = std::move(text)};
    if (row.old_number) line.old_line = row.old_number;
    if (row.new_number) line.new_line = row.new_number;
    line.kind = row.kind == ChangeRow::added     ? DiffLine::Kind::addition
                : row.kind == ChangeRow::removed ? DiffLine::Kind::deletion
                : row.kind == ChangeRow::gap     ? DiffLine::Kind::elision
                                                 : DiffLine::Kind::context;
    return line;
}

// Up to six changed rows with a neighbour on each side where there is room; of more, the first three and the
// last two.
std::vector<ChangeRow> choose_preview(const std::vector<ChangeRow>& rows) {
    std::vector<ChangeRow> chosen;
    std::copy_if(rows.begin(), rows.end(), std::back_inserter(chosen), is_change);
    size_t changed = chosen.size();
    // Three rows, the gap and two more make six again. Of ten added lines, 1, 2, 3, 9 and 10 stay.
    if (changed > 6) {
        chosen.erase(chosen.begin() + 3, chosen.end() - 2);
        chosen.insert(chosen.begin() + 3, ChangeRow{.kind = ChangeRow::gap});
        return chosen;
    }
    auto first = std::find_if(rows.begin(), rows.end(), is_change);
    // base() of the reverse iterator points just past the last changed row, so first and end
    // enclose all changes.
    auto end = std::find_if(rows.rbegin(), rows.rend(), is_change).base();
    // If the span holds more rows than were changed, something unchanged lies between, and
    // neighbours of one place would mislead.
    if (static_cast<size_t>(end - first) != changed) return chosen;  // in more than one place
    bool before = first != rows.begin(), after = end != rows.end();
    // Both neighbours or none: five changed rows with one on each side would make seven.
    if (changed + before + after > 6) return chosen;
    if (before) chosen.insert(chosen.begin(), first[-1]);
    if (after) chosen.push_back(*end);
    return chosen;
}

void fill_preview(CommittedFilePresentation& shown, const FileChange& change) {
    std::vector<ChangeRow> rows = choose_preview(change.rows);
    // What the whole change has of this kind, less the rows chosen. With 10 added and 5 shown, the
    // gap reads "+5 omitted".
    auto hidden = [&](ChangeRow::Kind kind, size_t all) {
        return all - static_cast<size_t>(std::ranges::count(rows, kind, &ChangeRow::kind));
    };
    size_t bytes = 0;
    for (const ChangeRow& row : rows) {
        std::string text;
        if (row.kind == ChangeRow::gap) {
            size_t added = hidden(ChangeRow::added, change.added);
            size_t removed = hidden(ChangeRow::removed, change.removed);
            text = "⋯";
            if (added) text += fmt::format(" +{}", added);
            if (removed) text += fmt::format(" -{}", removed);
            text += " omitted";
            shown.truncated = true;
        } else {
            // Escaped tabs would make indented code unreadable.
            for (char c : row.text.substr(0, kMaxPreviewRow + 1)) c == '\t' ? text += "    " : text += c;
        }
        bool cut = false;
        // The row's text was copied with one byte more than the limit, so that a longer row is
        // noticed here and marked as cut. A row of 5000 letters ends up as 4093 and "...", which
        // is 4096 bytes.
        text = cut_printable(text, std::min(kMaxPreviewRow, kMaxPreview - bytes), &cut);
        shown.truncated |= cut;
        bytes += text.size();
        shown.lines.push_back(line_of(row, std::move(text)));
    }
}

// Stored texts are UTF-8: what isn't shows as \xff.
std::string storable(std::string_view line) {
    if (is_utf8(line)) return std::string(line);
    std::string text;
    for (size_t at = 0; at < line.size();) {
        // Goes on character by character: valid ones are copied whole, and a byte that fits
        // nowhere is written in two hex digits, so one bad byte doesn't spoil the rest of the
        // line.
        Utf8Step step = utf8_step(line, at);
        if (step.valid)
            text += line.substr(at, step.size);
        else
            text += fmt::format("\\x{:02x}", static_cast<unsigned char>(line[at]));
        at += step.size;
    }
    return text;
}

std::vector<DiffLine> all_lines(const FileChange& change) {
    std::vector<DiffLine> lines;
    size_t bytes = 0;
    for (const ChangeRow& row : change.rows) {
        std::string text = row.kind == ChangeRow::gap ? fmt::format("{} unchanged lines ⋯", row.skipped)
                                                      : storable(row.text);
        // The one more is for the line break, so that a great many empty rows count too.
        bytes += text.size() + 1;
        if (bytes > kMaxReview) {
            // lines holds one entry for each row saved so far, so the difference includes the row
            // that no longer fits: with 10 rows and 7 saved it says 3.
            lines.push_back(
                {.text = fmt::format("{} more rows not saved ⋯", change.rows.size() - lines.size()),
                 .kind = DiffLine::Kind::notice});
            break;
        }
        lines.push_back(line_of(row, std::move(text)));
    }
    return lines;
}

}  // namespace

std::shared_ptr<const CommittedFilePresentation> present_change(std::string path,
                                                                const std::optional<std::string>& before,
                                                                std::string_view after) {
    auto shown = std::make_shared<CommittedFilePresentation>();
    shown->path = std::move(path);
    // A new file and an empty one give the same rows below, as both are compared as empty text;
    // this flag tells them apart.
    shown->added = !before;
    FileChange change = describe_change(before ? std::string_view(*before) : std::string_view(), after);
    shown->additions = change.added;
    shown->deletions = change.removed;
    // Without rows the preview would be blank, so a notice stands in for them. Creating an empty
    // file is told apart from writing the same content again.
    if (change.rows.empty()) {
        std::string notice = !before && after.empty() ? "empty file" : "no content changes";
        shown->lines.push_back({.text = notice, .kind = DiffLine::Kind::notice});
        shown->review_lines = {{.text = "No content changes", .kind = DiffLine::Kind::notice}};
        return shown;
    }
    fill_preview(*shown, change);
    shown->review_lines = all_lines(change);
    return shown;
}

}  // namespace zelk::tools
