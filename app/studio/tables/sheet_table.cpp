/*
 * Reads delimited text as rows, keeps them as an editable table with undo and redo, and writes
 * them back. Parsed rows are places in the shared text, and cells are split only where they are
 * asked for. Edits build a stretch of new rows and hand it to `replace_rows`, which goes through
 * `splice_rows`; that swaps the rows, updates the column count and gives back the entry that
 * reverses the swap. Inserting or deleting rows and columns also lets formulas follow their cells,
 * within the same history step. A new edit empties the redo list.
 */
#include "app/studio/tables/sheet_table.h"

#include <algorithm>

#include "app/studio/tables/cells.h"

namespace zelk::app {
namespace {

constexpr size_t kHistoryBytes = 32 << 20, kFewChanges = 64;

// The line feed that ends the row, or the end of the text.
size_t find_row_end(std::string_view text, size_t at, char delimiter) {
    // One round per cell, so `at` must begin at the start of a row. A quote opens a cell only as
    // its first character. In `"a""b",c` the search finds the quote at 2, sees another at 3 and
    // goes on from 4, then stops at 5, so the comma at 6 ends the cell. A quote that never closes
    // takes all the rest.
    while (true) {
        if (at < text.size() && text[at] == '"') {
            for (++at;; at += 2) {
                at = text.find('"', at);
                if (at == std::string_view::npos) return text.size();
                if (at + 1 == text.size() || text[at + 1] != '"') break;
            }
            ++at;
        }
        while (at < text.size() && text[at] != delimiter && text[at] != '\n') ++at;
        if (at == text.size() || text[at] == '\n') return at;
        ++at;
    }
}

bool ends_open(std::string_view row, char delimiter) {
    CellWalk cells(row, delimiter);
    while (row.contains('"') && cells.next()) {}
    return cells.is_open();
}

std::string rewritten(std::string_view row, char delimiter) {
    std::string written, room;
    CellWalk cells(row, delimiter);
    for (size_t column = 0; cells.next(); ++column) {
        if (column > 0) written += delimiter;
        append_cell(written, cells.text(room), delimiter);
    }
    return written;
}

}  // namespace

DelimitedText parse_delimited(const SharedText& shared, char delimiter, size_t begin) {
    const std::string_view text = *shared;
    DelimitedText result{.rows = SheetRows(delimiter), .format = {.delimiter = delimiter}, .complete = true};
    RowsBuilder rows(delimiter);
    // The next quote from here on, sought again only when a row has reached it. Rows before it end
    // at the next line feed without a look at their cells. With no quote left it is `npos`, which
    // is below no `end`.
    size_t quote = text.find('"', begin);
    for (size_t at = begin; at < text.size();) {
        // Asked only while text is left, so a text of exactly `kMostRows` rows still counts as
        // complete.
        if (rows.size() == kMostRows) {
            result.complete = false;
            break;
        }
        size_t end = std::min(text.find('\n', at), text.size());
        if (quote < end) {
            end = find_row_end(text, at, delimiter);
            quote = text.find('"', end);
        }
        // `end > at` keeps an empty row from looking at a byte in front of it. A carriage return
        // with no line feed behind it stays part of the cell.
        const bool ended = end < text.size(), crlf = ended && end > at && text[end - 1] == '\r';
        if (rows.size() == 0) result.format.crlf = crlf;
        // The first row sets the kind for the file, and others note only where they differ. A last
        // row with no line end counts as the file's kind and gets that one if rows come behind it.
        const bool other = ended && crlf != result.format.crlf;
        rows.add(shared, at, end - at - (crlf ? 1 : 0),
                 !other ? LineEnd::as_file
                 : crlf ? LineEnd::crlf
                        : LineEnd::lf);
        result.format.trailing_newline = ended;
        at = end + 1;
    }
    result.rows = rows.finish();
    // An open quote runs to the end of the text, so only an unended last row can have one. With no
    // rows the flag is still true from the start, so the index below isn't reached.
    if (!result.format.trailing_newline)
        result.format.open_quote = ends_open(result.rows[result.rows.size() - 1].text, delimiter);
    return result;
}

std::string write_delimited(const SheetRows& rows, const SheetFileFormat& format) {
    size_t size = 3;
    rows.each(0, rows.size(), [&](size_t, SheetRows::Row row) { size += row.text.size() + 2; });
    std::string text;
    text.reserve(size);
    if (format.byte_order_mark) text += "\xef\xbb\xbf";
    rows.each(0, rows.size(), [&](size_t number, SheetRows::Row row) {
        const bool last = number + 1 == rows.size();
        // Such a row ended the file when it was read. With others behind it now, its quote must be
        // closed, or they would be read as part of its cell.
        if (format.open_quote && !last && ends_open(row.text, rows.delimiter()))
            text += rewritten(row.text, rows.delimiter());
        else
            text += row.text;
        if (last && !format.trailing_newline) return;
        const bool crlf = row.end == LineEnd::as_file ? format.crlf : row.end == LineEnd::crlf;
        text += crlf ? "\r\n" : "\n";
    });
    return text;
}

bool looks_like_header_row(const SheetRows& rows) {
    if (rows.size() < 2) return false;
    std::string room;
    for (CellWalk cells(rows[0].text, rows.delimiter()); cells.next();) {
        const std::string_view text = cells.text(room);
        if (text.starts_with('=') || read_cell_number(text)) return false;
    }
    return true;
}

RowsChange find_change(const SheetRows& before, const SheetRows& now) {
    const auto same = [&](size_t old_row, size_t new_row) {
        const SheetRows::Row a = before[old_row], b = now[new_row];
        return a.end == b.end && a.text == b.text;
    };
    const size_t most = std::min(before.size(), now.size());
    // `most - head` keeps the two from overlapping. If two rows `a` become three, the head takes 2
    // and the tail may take 0, which gives first 2, removed 0 and one row inserted. With an
    // overlap `removed` would wrap below zero.
    size_t head = 0, tail = 0;
    while (head < most && same(head, head)) ++head;
    while (tail < most - head && same(before.size() - tail - 1, now.size() - tail - 1)) ++tail;
    RowsWriter inserted(now.delimiter());
    now.each(head, now.size() - tail, [&](size_t, SheetRows::Row row) { inserted.row(row.end, row.text); });
    return {head, before.size() - tail - head, inserted.finish()};
}

// `rows_` is declared before `column_count_`, so it is filled when `widest` is asked. An empty
// table still has one column, as `blank_row` takes one off.
SheetTable::SheetTable(SheetRows rows, SheetFileFormat format)
    : rows_(std::move(rows)),
      format_(format),
      column_count_(std::clamp<size_t>(rows_.widest(), 1, kMostShownColumns)) {}

std::string SheetTable::cell(size_t row, size_t column) const {
    return row < rows_.size() ? cell_text(rows_[row].text, rows_.delimiter(), column) : std::string();
}

SheetTable::SheetHistoryEntry SheetTable::splice_rows(size_t from, size_t count, const SheetRows& rows) {
    SheetHistoryEntry entry{
        .position = from, .removed = rows_.slice(from, count), .inserted = rows.size(), .bytes = 0};
    entry.bytes = entry.removed.bytes_beside(rows);
    rows_.replace(from, count, rows);
    // A small change looks only at the new rows, so the count stays even when the widest row goes.
    // A large one asks the whole table and may lower it.
    if (count + rows.size() < kFewChanges)
        column_count_ = std::max(column_count_, std::min(rows.widest(), kMostShownColumns));
    else
        column_count_ = std::clamp<size_t>(rows_.widest(), 1, kMostShownColumns);
    return entry;
}

void SheetTable::replace_rows(size_t from, size_t count, const SheetRows& rows) {
    history_.push_back(splice_rows(from, count, rows));
    history_bytes_ += history_.back().bytes;
    redo_.clear();
    // The oldest steps go first. The newest stays even when it alone is above the limit, so it can
    // be undone.
    while (history_bytes_ > kHistoryBytes && history_.size() > 1) {
        history_bytes_ -= history_.front().bytes;
        history_.pop_front();
    }
}

std::optional<size_t> SheetTable::undo() {
    if (history_.empty()) return std::nullopt;
    const SheetHistoryEntry entry = std::move(history_.back());
    history_.pop_back();
    history_bytes_ -= entry.bytes;
    // Splicing gives the reverse of itself, which is just what redo needs. If 2 rows at 5 had
    // become 3, this puts the 2 back over the 3 and leaves an entry with those 3 and the count 2.
    // Entries in `redo_` don't count towards `history_bytes_`.
    redo_.push_back(splice_rows(entry.position, entry.inserted, entry.removed));
    return entry.position;
}

std::optional<size_t> SheetTable::redo() {
    if (redo_.empty()) return std::nullopt;
    const SheetHistoryEntry entry = std::move(redo_.back());
    redo_.pop_back();
    history_.push_back(splice_rows(entry.position, entry.inserted, entry.removed));
    history_bytes_ += history_.back().bytes;
    return entry.position;
}

SheetRows SheetTable::blank_row() const {
    RowsWriter blank(rows_.delimiter());
    blank.row(LineEnd::as_file, std::string(column_count_ - 1, rows_.delimiter()));
    return blank.finish();
}

// Writes these rows anew. `change` gets each with its cells, puts the new ones into the writer, and answers
// whether they differ. Those past the end begin as blank ones.
template <typename Change>
bool SheetTable::change_rows(const std::vector<uint32_t>& numbers, Change change) {
    const SheetRows blank = blank_row();
    RowsWriter writer(rows_.delimiter());
    std::vector<uint32_t> changed;
    // The numbers must ascend without doubles, as the joining below goes through the table once,
    // from front to back.
    for (const uint32_t number : numbers) {
        const SheetRows::Row before = number < rows_.size() ? rows_[number] : blank[0];
        const bool differs = change(number, before.text, writer);
        writer.end_row(before.end);
        // A row that came out the same is dropped, so row `i` of `written` belongs to `changed[i]`
        // and the old bytes stay in the table.
        if (differs)
            changed.push_back(number);
        else
            writer.drop_row();
    }
    if (changed.empty()) return false;

    const SheetRows written = writer.finish();
    const size_t first = std::min<size_t>(changed.front(), rows_.size());
    RowsBuilder all(rows_.delimiter());
    size_t at = first;
    // Takes the rows between from the table and fills up with blank ones past its end. With 3 rows
    // and changes in 1 and 4 it adds the new row 1, the old row 2, a blank row 3 and the new row
    // 4. Then `at` is 5, and rows 1 and 2 are replaced by these four.
    for (size_t i = 0; i < changed.size(); ++i) {
        const size_t there = std::min<size_t>(changed[i], rows_.size());
        if (at < there) all.add_all(rows_, at, there - at), at = there;
        for (; at < changed[i]; ++at) all.add(blank, 0);
        all.add(written, i);
        ++at;
    }
    replace_rows(first, std::min(at, rows_.size()) - first, all.finish());
    return true;
}

bool SheetTable::apply_cell_edits(std::vector<CellEdit> edits) {
    std::erase_if(edits,
                  [](const CellEdit& edit) { return edit.row >= kMostRows || edit.column >= kMostColumns; });
    const auto place = [](const CellEdit& edit) { return std::pair(edit.row, edit.column); };
    // Stable, so that of two edits to one cell the later one stays behind and wins.
    if (!std::ranges::is_sorted(edits, {}, place)) std::ranges::stable_sort(edits, {}, place);
    std::vector<uint32_t> numbers;
    for (const CellEdit& edit : edits)
        if (numbers.empty() || numbers.back() != edit.row) numbers.push_back(static_cast<uint32_t>(edit.row));
    // Moves on through the edits from call to call. `change_rows` takes the rows in the same
    // order, so each call must leave this at the first edit of the next row.
    auto next = edits.begin();
    std::string room;
    return change_rows(numbers, [&](uint32_t number, std::string_view before, RowsWriter& writer) {
        const auto end =
            std::find_if(next, edits.end(), [&](const CellEdit& edit) { return edit.row != number; });
        // Mostly it is one cell of a plain row: the others needn't be looked at.
        if (const std::string_view raw = raw_cell(before, rows_.delimiter(), next->column);
            end - next == 1 && raw.data() && !before.contains('"')) {
            const std::string& text = next++->text;
            if (text == raw) return false;
            // `raw` lies within `before`, so its offset tells where to cut: in `a,bb,c` column 1
            // begins at 2, and `a,` and `,c` are kept as they are.
            const auto begin = static_cast<size_t>(raw.data() - before.data());
            writer.raw(before.substr(0, begin));
            writer.cell(text);
            writer.raw(before.substr(begin + raw.size()));
            return true;
        }
        auto is_blank = [](const CellEdit& edit) { return edit.text.empty(); };
        bool differs = false, there = true;
        CellWalk cells(before, rows_.delimiter());
        // Goes on past the last cell while an edit with text is left. For `"c",d` with edits in
        // columns 1 and 3, column 2 is written empty in between.
        for (size_t column = 0;; ++column) {
            there = there && cells.next();
            if (!there && std::all_of(next, end, is_blank))
                break;  // blank cells past the end say nothing new
            std::string_view text = there ? cells.text(room) : std::string_view();
            const std::string_view old = text;
            for (; next != end && next->column == column; ++next) text = next->text;
            differs = differs || text != old;
            writer.cell(text);
        }
        next = end;
        return differs;
    });
}

bool SheetTable::clear_cells(const std::vector<uint32_t>& rows, size_t first_column, size_t last_column) {
    return change_rows(rows, [&](uint32_t, std::string_view before, RowsWriter& writer) {
        bool differs = false;
        std::string room;
        CellWalk cells(before, rows_.delimiter());
        for (size_t column = 0; cells.next(); ++column) {
            const std::string_view text = cells.text(room);
            const bool cleared = column >= first_column && column <= last_column && !text.empty();
            writer.cell(cleared ? std::string_view() : text);
            differs = differs || cleared;
        }
        return differs;
    });
}

namespace {

// All rows, their formulas following cells that moved; nothing where none has to.
std::optional<SheetRows> shifted(const SheetRows& rows, const ReferenceShift& shift) {
    RowsWriter writer(rows.delimiter());
    std::vector<size_t> changed;
    for (size_t number = 0; number < rows.blocks(); ++number) {
        const SheetRows::Block block = rows.block(number);
        if (!block.formulas) continue;
        rows.each(block.first, block.first + block.count, [&](size_t at, SheetRows::Row row) {
            auto moved = with_formulas(row.text, rows.delimiter(),
                                       [&](std::string_view formula) { return shift.apply(formula); });
            if (moved) changed.push_back(at), writer.row(row.end, *moved);
        });
    }
    if (changed.empty()) return std::nullopt;
    const SheetRows written = writer.finish();
    RowsBuilder all(rows.delimiter());
    size_t at = 0;
    for (size_t i = 0; i < changed.size(); at = changed[i++] + 1) {
        if (at < changed[i]) all.add_all(rows, at, changed[i] - at);
        all.add(written, i);
    }
    if (at < rows.size()) all.add_all(rows, at, rows.size() - at);
    return all.finish();
}

// Where the cell begins in the row; the length of the row and one more where it isn't there.
size_t cell_begin(std::string_view row, char delimiter, size_t column) {
    CellWalk cells(row, delimiter);
    while (cells.next())
        if (column-- == 0) return static_cast<size_t>(cells.raw().data() - row.data());
    // One more than the length, because the length itself is a real place: in `a,` the empty cell
    // 1 begins at 2.
    return row.size() + 1;
}

}  // namespace

bool SheetTable::insert_row(size_t at) {
    if (rows_.size() >= kMostRows) return false;
    at = std::min(at, rows_.size());
    // When formulas move, they and the new row go in as one replacement, so that one undo takes
    // back both. Else just the new row goes in.
    if (std::optional<SheetRows> all = shifted(rows_, ReferenceShift::inserted(false, at, 1))) {
        all->replace(at, 0, blank_row());
        replace_rows(0, rows_.size(), *all);
    } else {
        replace_rows(at, 0, blank_row());
    }
    return true;
}

bool SheetTable::delete_rows(const std::vector<ReferenceShift::Run>& runs) {
    if (runs.empty()) return false;
    const std::optional<SheetRows> moved = shifted(rows_, ReferenceShift::deleted(false, runs));
    const SheetRows& all = moved ? *moved : rows_;
    const size_t first = moved ? 0 : runs.front().first;
    const size_t end = moved ? rows_.size() : runs.back().first + runs.back().second;
    RowsBuilder left(rows_.delimiter());
    size_t at = first;
    // For runs {1, 2} and {4, 1} with no formulas moved, rows 1 to 4 are replaced by row 3 alone.
    // Runs out of order would make `begin - at` wrap.
    for (auto [begin, count] : runs) {
        left.add_all(all, at, begin - at);
        at = begin + count;
    }
    left.add_all(all, at, end - at);
    replace_rows(first, end - first, left.finish());
    return true;
}

bool SheetTable::insert_column(size_t at) {
    if (column_count_ >= kMostColumns) return false;
    at = std::min(at, column_count_);
    const std::optional<SheetRows> moved = shifted(rows_, ReferenceShift::inserted(true, at, 1));
    const SheetRows& all = moved ? *moved : rows_;
    const std::string delimiter(1, rows_.delimiter());
    RowsWriter wider(rows_.delimiter());
    all.each(0, all.size(), [&](size_t, SheetRows::Row row) {
        const size_t begin = cell_begin(row.text, rows_.delimiter(), at);
        // At 1, `a,b` becomes `a,,b`. A row with just `at` cells gets a delimiter at its end, as
        // `a` becomes `a,`. A shorter one stays as it is, since the new cell lies beyond its end.
        if (begin <= row.text.size())
            wider.row(row.end, row.text.substr(0, begin), delimiter, row.text.substr(begin));
        else
            wider.row(row.end, row.text,
                      count_cells(row.text, rows_.delimiter()) == at ? delimiter : std::string());
    });
    replace_rows(0, rows_.size(), wider.finish());
    column_count_ = std::max(column_count_, at + 1);
    return true;
}

bool SheetTable::delete_columns(size_t first, size_t count) {
    const size_t columns = column_count_;
    count = first < columns ? std::min(count, columns - first) : 0;
    if (count == 0 || count == columns) return false;
    const std::optional<SheetRows> moved = shifted(rows_, ReferenceShift::deleted(true, {{first, count}}));
    const SheetRows& all = moved ? *moved : rows_;
    RowsWriter left(rows_.delimiter());
    all.each(0, all.size(), [&](size_t, SheetRows::Row row) {
        // Three cases, with columns 1 and 2 deleted: `a` stays, `a,b,c,d` becomes `a,d`, and
        // `a,b,c` becomes `a`, where the delimiter in front has to go too. If the cut begins at 0
        // and takes all cells, an empty row remains.
        const size_t begin = cell_begin(row.text, rows_.delimiter(), first);
        const size_t end = cell_begin(row.text, rows_.delimiter(), first + count);
        if (begin > row.text.size())
            left.row(row.end, row.text);
        else if (end <= row.text.size())
            left.row(row.end, row.text.substr(0, begin), row.text.substr(end));
        else
            left.row(row.end, row.text.substr(0, begin > 0 ? begin - 1 : 0));
    });
    replace_rows(0, rows_.size(), left.finish());
    // `replace_rows` may have lowered the count to the widest row. The table keeps showing as many
    // columns as before.
    column_count_ = columns;
    return true;
}

}  // namespace zelk::app
