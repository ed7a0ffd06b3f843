/*
 * Cuts, joins and edits tables by moving places, not characters. Rows gather in a builder's open
 * block; sealing notes its widest row and whether it may hold formulas, and from then on it is
 * const, so tables can share it. Slicing and replacing pass old tables through a builder, while
 * newly written rows collect in one string and go through a builder at the end.
 */
#include "app/studio/tables/sheet_rows.h"

#include <algorithm>
#include <unordered_set>

#include "app/studio/tables/cells.h"

namespace zelk::app {
namespace {

constexpr size_t kBlockRows = 1024, kFewRows = 256, kMostOpenRows = 32 * kBlockRows;

// Looks only where a cell can begin: `a,=B1` counts, `a=b` doesn't. Any quote before the sign
// counts too, so a yes is no proof.
bool may_hold_formulas(std::string_view row, char delimiter) {
    for (size_t at = row.find('='); at != std::string_view::npos; at = row.find('=', at + 1))
        if (at == 0 || row[at - 1] == delimiter || row[at - 1] == '"') return true;
    return false;
}

}  // namespace

// Steps back one from the first start past the row: with starts 0, 1024, 1500, row 1024 lies in
// block 1. The row must be below size().
size_t SheetRows::block_of(size_t row) const {
    return static_cast<size_t>(std::ranges::upper_bound(starts_, row) - starts_.begin()) - 1;
}

SheetRows::Block SheetRows::block(size_t number) const {
    return {starts_[number], starts_[number + 1] - starts_[number], blocks_[number]->formulas};
}

SheetRows::Row SheetRows::operator[](size_t row) const {
    const size_t block = block_of(row);
    return blocks_[block]->row(row - starts_[block]);
}

size_t SheetRows::widest() const {
    size_t widest = 0;
    for (const auto& block : blocks_) widest = std::max<size_t>(widest, block->widest);
    return widest;
}

SheetRows SheetRows::slice(size_t from, size_t count) const {
    RowsBuilder builder(delimiter_);
    builder.add_all(*this, from, count);
    return builder.finish();
}

// The result is built aside and assigned last, so `others` may be this very table. from + count
// must not pass size(), as the rest is unsigned.
void SheetRows::replace(size_t from, size_t count, const SheetRows& others) {
    RowsBuilder builder(delimiter_);
    builder.add_all(*this, 0, from);
    builder.add_all(others, 0, others.size());
    builder.add_all(*this, from + count, size() - from - count);
    *this = builder.finish();
}

size_t SheetRows::bytes_beside(const SheetRows& others) const {
    std::unordered_set<const void*> held;
    for (const auto& block : others.blocks_) {
        held.insert(block.get());
        for (const SharedText& text : block->texts) held.insert(text.get());
    }
    size_t bytes = 0;
    for (const auto& block : blocks_) {
        if (held.contains(block.get())) continue;
        std::vector<bool> ours;
        for (const SharedText& text : block->texts) ours.push_back(!held.contains(text.get()));
        // A row whose text the others hold too costs only its place.
        for (const Place& place : block->rows) bytes += sizeof place + (ours[place.text] ? place.size : 0);
    }
    return bytes;
}

void RowsBuilder::push(const SharedText& text, SheetRows::Place place) {
    if (open_.rows.empty()) open_.rows.reserve(kBlockRows);
    // Spares the lookup while rows come from the same text. The size test goes first, since
    // sealing empties the texts but leaves last_text_ as it was.
    if (last_text_ >= open_.texts.size() || open_.texts[last_text_] != text) {
        auto [known, added] = numbers_.try_emplace(text.get(), static_cast<uint16_t>(open_.texts.size()));
        if (added) open_.texts.push_back(text);
        last_text_ = known->second;
    }
    place.text = last_text_;
    open_.rows.push_back(place);
}

void RowsBuilder::add(const SharedText& text, size_t begin, size_t size, LineEnd end) {
    push(text, {static_cast<uint32_t>(begin), static_cast<uint32_t>(size), 0, end});
    if (open_.rows.size() >= kBlockRows) close();
}

void RowsBuilder::add(const SheetRows& rows, size_t row) {
    const size_t block = rows.block_of(row);
    const SheetRows::Places& places = *rows.blocks_[block];
    const SheetRows::Place& place = places.rows[row - rows.starts_[block]];
    add(places.texts[place.text], place.begin, place.size, place.end);
}

void RowsBuilder::add_all(const SheetRows& rows, size_t from, size_t count) {
    const size_t end = from + count;
    for (size_t number = count == 0 ? rows.blocks() : rows.block_of(from);
         number < rows.blocks() && rows.starts_[number] < end; ++number) {
        const size_t first = rows.starts_[number], last = rows.starts_[number + 1];
        const auto& block = rows.blocks_[number];
        // Copying places while few rows are open avoids tiny blocks. From blocks of 1024, rows
        // 1000 to 3999 open with 24, so the next block is copied to make 1048; the third is
        // shared, and the last 928 rows are copied.
        if (from <= first && last <= end && (open_.rows.empty() || open_.rows.size() >= kFewRows)) {
            // Puts the open rows ahead of the shared block, and gives starts_ its leading 0, which
            // back() needs.
            close();
            rows_.blocks_.push_back(block);
            rows_.starts_.push_back(rows_.starts_.back() + static_cast<uint32_t>(last - first));
            continue;
        }
        for (size_t row = std::max(from, first); row < std::min(last, end); ++row)
            push(block->texts[block->rows[row - first].text], block->rows[row - first]);
        // Blocks have at most 2048 rows, so at most 34816 are open here, and as many texts still
        // fit 16-bit numbers.
        if (open_.rows.size() > kMostOpenRows) close();  // their texts are numbered
    }
}

// Blocks that grew row by row become two.
void RowsBuilder::close() {
    if (open_.rows.size() > 2 * kBlockRows) {
        const SheetRows::Places all = std::exchange(open_, {});
        numbers_.clear();
        for (const SheetRows::Place& place : all.rows) {
            push(all.texts[place.text], place);
            if (open_.rows.size() == kBlockRows) seal();
        }
    }
    seal();
}

void RowsBuilder::seal() {
    if (rows_.starts_.empty()) rows_.starts_.push_back(0);
    if (open_.rows.empty()) return;
    // With the widest known beforehand, each block takes the whole table's values and the loop
    // below is skipped.
    open_.widest = static_cast<uint32_t>(widest_.value_or(0)), open_.formulas = widest_ && formulas_;
    for (size_t i = 0; i < open_.rows.size() && !widest_; ++i) {
        const std::string_view row = open_.row(i).text;
        open_.widest = std::max(open_.widest, static_cast<uint32_t>(count_cells(row, rows_.delimiter_)));
        open_.formulas = open_.formulas || (formulas_ && may_hold_formulas(row, rows_.delimiter_));
    }
    rows_.starts_.push_back(rows_.starts_.back() + static_cast<uint32_t>(open_.rows.size()));
    rows_.blocks_.push_back(std::make_shared<SheetRows::Places>(std::exchange(open_, {})));
    numbers_.clear();
}

SheetRows RowsBuilder::finish() {
    close();
    return std::move(rows_);
}

void RowsWriter::cell(std::string_view text) {
    // A flag, because a first cell may add no characters and still needs a delimiter after it.
    if (begun_) text_ += delimiter_;
    begun_ = true;
    append_cell(text_, text, delimiter_);
}

void RowsWriter::end_row(LineEnd end) {
    ends_.emplace_back(text_.size(), end);
    begun_ = false;
}

// Needs an ended row; the text is cut back to where the row before it ended.
void RowsWriter::drop_row() {
    ends_.pop_back();
    text_.resize(ends_.empty() ? 0 : ends_.back().first);
}

SheetRows RowsWriter::finish(bool formulas) {
    RowsBuilder builder(delimiter_, formulas);
    // The string lives as long as any block refers to it, so spare capacity would stay too.
    text_.shrink_to_fit();
    auto text = std::make_shared<const std::string>(std::move(text_));
    size_t begin = 0;
    for (auto [end, line_end] : ends_) {
        builder.add(text, begin, end - begin, line_end);
        begin = end;
    }
    return builder.finish();
}

}  // namespace zelk::app
