/*
 * Keeps a text together with the offsets where its lines begin, the selection and a history of
 * edits. The text is altered in change(), which mends line_starts_ and cuts long lines anew, so
 * lines and parts fit the text once it returns. replace(), amend(), undo() and redo() build on it
 * and differ in what they record; indent() and break_line() work out a range and its new text and
 * hand both to replace(). Offsets are taken as they come, so callers keep them within the text.
 */
#include "ui/input/edit_buffer.h"

#include <algorithm>
#include <cstdint>

#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/replace_all.h"
#include "base/text/utf8.h"
#include "ui/text/boundaries.h"

namespace zelk::ui {
namespace {

constexpr auto kRunPause = std::chrono::milliseconds(900);
constexpr size_t kMostHistory = 8 * 1024 * 1024;
constexpr size_t kShortEdit = 8;
constexpr size_t kLongestPart = 8000;
constexpr std::string_view kIndent = "  ";

// Takes off one step at most: two blanks if both are there, otherwise one tab or one blank. "   c"
// becomes " c", and " b" becomes "b".
std::string indented(std::string_view line, bool outdent) {
    if (!outdent) return std::string(kIndent).append(line);
    if (line.starts_with(kIndent)) return std::string(line.substr(kIndent.size()));
    if (line.starts_with('\t') || line.starts_with(' ')) line.remove_prefix(1);
    return std::string(line);
}

// How a list's item begins, and how the next one will.
struct Marker {
    size_t size = 0;
    std::string next;
};
Marker marker_of(std::string_view item) {
    // Tasks are tried first, since "- " fits them too and would lose the box. After a ticked one
    // the next begins unticked.
    for (std::string_view task : {"- [ ] ", "- [x] "})
        if (item.starts_with(task)) return {task.size(), "- [ ] "};
    for (std::string_view sign : {"- ", "* ", "+ ", "> "})
        if (item.starts_with(sign)) return {sign.size(), std::string(sign)};
    size_t dot = item.find(". ");
    if (dot == std::string_view::npos || dot == 0) return {};
    std::string_view digits = item.substr(item[0] == '+', dot - (item[0] == '+'));
    auto number = read_number<uint32_t>(digits);
    if (!number) return {};
    // The largest number repeats itself, as one more would wrap round to 0.
    return {dot + 2, std::to_string(*number == UINT32_MAX ? *number : *number + 1) + ". "};
}

}  // namespace

std::string with_line_feeds(std::string text) {
    // Pairs go first; otherwise "\r\n" would become two line feeds.
    replace_all(text, "\r\n", "\n");
    std::ranges::replace(text, '\r', '\n');
    return text;
}

void EditBuffer::load(std::string text) {
    // The count outlives the reset. From 0 again, a new text could get the number of an older one,
    // and colours remembered under that number would seem to fit.
    const uint64_t changes = changes_;
    *this = {};
    changes_ = changes;
    change(0, 0, text);
}

size_t EditBuffer::line_of(size_t offset) const {
    return static_cast<size_t>(std::ranges::upper_bound(line_starts_, offset) - line_starts_.begin()) - 1;
}

size_t EditBuffer::line_end(size_t line) const {
    return line + 1 < line_starts_.size() ? line_starts_[line + 1] - 1 : text_.size();
}

std::string_view EditBuffer::line(size_t line) const {
    return std::string_view(text_).substr(line_start(line), line_end(line) - line_start(line));
}

size_t EditBuffer::part_of(size_t offset) const {
    const std::vector<size_t>& starts = part_starts();
    return static_cast<size_t>(std::ranges::upper_bound(starts, offset) - starts.begin()) - 1;
}

size_t EditBuffer::part_end(size_t part) const {
    const size_t end = part + 1 < parts() ? part_start(part + 1) : text_.size();
    return part + 1 < parts() && text_[end - 1] == '\n' ? end - 1 : end;
}

std::string_view EditBuffer::part(size_t part) const {
    return std::string_view(text_).substr(part_start(part), part_end(part) - part_start(part));
}

size_t EditBuffer::last_place(size_t part) const {
    const size_t end = part_end(part);
    // Where the line goes on, the end of this part is also the start of the next, and part_of()
    // gives it to the next. The last place is then one letter earlier.
    const bool goes_on = part + 1 < parts() && part_start(part + 1) == end;
    return goes_on ? previous_letter(end) : end;
}

void EditBuffer::cut_long_lines() {
    cut_starts_.clear();
    const auto is_long = [](size_t start, size_t next) { return next - start > kLongestPart + 1; };
    // If no line is long, cut_starts_ stays empty and part_starts() hands out the lines
    // themselves.
    if (std::ranges::adjacent_find(line_starts_, is_long) == line_starts_.end() &&
        !is_long(line_starts_.back(), text_.size()))
        return;
    for (size_t i = 0; i < lines(); ++i) {
        size_t start = line_start(i);
        cut_starts_.push_back(start);
        // Cuts fall between characters, so a part may be a little short: 30,000 bytes of "aö" give
        // 7,999 first, as 8,000 would split an "ö", then 8,000, 7,999 and 6,002.
        for (std::string_view rest = line(i); rest.size() > kLongestPart + 1;) {
            const size_t size = utf8_prefix(rest, kLongestPart).size();
            rest.remove_prefix(size);
            cut_starts_.push_back(start += size);
        }
    }
}

std::string_view EditBuffer::selected() const {
    TextRange range = selection();
    return std::string_view(text_).substr(range.begin, range.end - range.begin);
}

// Returns what was removed, for the history. `with` must not be a view into text_, as it is read
// again after text_ has changed.
std::string EditBuffer::change(size_t begin, size_t end, std::string_view with) {
    std::string removed = text_.substr(begin, end - begin);
    text_.replace(begin, end - begin, with);
    ++changes_;
    // Lines begin anew in what came; those behind it only move.
    std::vector<size_t> starts;
    for (size_t at = with.find('\n'); at != with.npos; at = with.find('\n', at + 1))
        starts.push_back(begin + at + 1);
    // A start goes with the feed before it, so those behind `begin` and up to `end` are dropped.
    // Without bytes 1 to 2, "a\nb\nc" has the starts 0 and 3 instead of 0, 2 and 4.
    const auto first = std::ranges::upper_bound(line_starts_, begin);
    const auto behind = line_starts_.erase(first, std::ranges::upper_bound(first, line_starts_.end(), end));
    // If the text shrinks, the unsigned difference wraps, and adding it wraps back to the right
    // offset.
    for (auto moved = behind; moved != line_starts_.end(); ++moved) *moved += with.size() - removed.size();
    line_starts_.insert(behind, starts.begin(), starts.end());
    cut_long_lines();
    return removed;
}

bool EditBuffer::joins(Edit& last, TextRange range, std::string_view removed, std::string_view with) {
    if (with.size() > kShortEdit || removed.size() > kShortEdit || with.contains('\n') ||
        removed.contains('\n'))
        return false;
    // Typing on right behind the last edit. One that ends in a line feed isn't continued, but the
    // "\n- " of a new list item ends in a blank, so its words join it.
    if (removed.empty() && !last.inserted.empty() && !last.inserted.ends_with('\n') &&
        last.start + last.inserted.size() == range.begin) {
        last.inserted += with;
        return true;
    }
    // Deleting backwards: in "hello" the "o" at 4 goes, then the "l" at 3, so the start moves down
    // and `removed` becomes "lo". Deleting forwards leaves the start where it is and doesn't
    // match.
    if (with.empty() && last.inserted.empty() && range.end == last.start) {
        last.start = range.begin;
        last.removed.insert(0, removed);
        return true;
    }
    return false;
}

void EditBuffer::replace(TextRange range, std::string_view with, Clock::time_point now) {
    if (range.empty() && with.empty()) return;
    bool may_join = last_edit_ && now - *last_edit_ < kRunPause && redo_.empty() && !undo_.empty();
    size_t anchor_before = anchor, head_before = head;
    std::string removed = change(range.begin, range.end, with);
    if (!may_join || !joins(undo_.back(), range, removed, with)) {
        undo_.push_back({std::move(removed), std::string(with), range.begin, anchor_before, head_before});
        keep_history_small();
    }
    // These edits hold offsets into a text that has now changed in another way.
    redo_.clear();
    last_edit_ = now;
    anchor = head = range.begin + with.size();
}

void EditBuffer::amend(TextRange range, std::string_view with) {
    // Outside what the last edit inserted, or after an undo, that edit's record can't take in the
    // change, so an ordinary edit is made.
    const bool is_within = !undo_.empty() && redo_.empty() && undo_.back().start <= range.begin &&
                           range.end <= undo_.back().start + undo_.back().inserted.size();
    if (!is_within) return replace(range, with);
    change(range.begin, range.end, with);
    Edit& last = undo_.back();
    last.inserted.replace(range.begin - last.start, range.end - range.begin, with);
    if (last.inserted.empty() && last.removed.empty()) undo_.pop_back();
    anchor = head = range.begin + with.size();
}

// Adds up costs from the newest edit back, and drops the one that passes the limit with all before
// it. The newest stays whatever its size. undo_ must not be empty here, or `size() - 1` would
// wrap.
void EditBuffer::keep_history_small() {
    size_t total = 0, kept = undo_.size();
    while (kept > 0 && (total += undo_[kept - 1].cost()) <= kMostHistory) --kept;
    undo_.erase(undo_.begin(), undo_.begin() + static_cast<ptrdiff_t>(std::min(kept, undo_.size() - 1)));
}

bool EditBuffer::undo() {
    last_edit_.reset();
    if (undo_.empty()) return false;
    Edit edit = std::move(undo_.back());
    undo_.pop_back();
    change(edit.start, edit.start + edit.inserted.size(), edit.removed);
    anchor = edit.anchor, head = edit.head;
    redo_.push_back(std::move(edit));
    return true;
}

bool EditBuffer::redo() {
    last_edit_.reset();
    if (redo_.empty()) return false;
    Edit edit = std::move(redo_.back());
    redo_.pop_back();
    change(edit.start, edit.start + edit.removed.size(), edit.inserted);
    anchor = head = edit.start + edit.inserted.size();
    undo_.push_back(std::move(edit));
    return true;
}

size_t EditBuffer::next_letter(size_t offset) const { return ui::next_letter(text_, offset); }

size_t EditBuffer::previous_letter(size_t offset) const {
    return offset > 0 && text_[offset - 1] == '\n' ? offset - 1 : ui::previous_letter(text_, offset);
}

size_t EditBuffer::next_word_end(size_t offset) const {
    size_t line = line_of(offset), start = line_start(line);
    if (offset >= line_end(line)) return std::min(offset + 1, text_.size());
    return start + ui::next_word_end(this->line(line), offset - start);
}

size_t EditBuffer::previous_word_start(size_t offset) const {
    size_t start = line_start(line_of(offset));
    if (offset == start) return offset == 0 ? 0 : offset - 1;
    std::string_view before = std::string_view(text_).substr(start, offset - start);
    return start + ui::previous_word_start(before, before.size());
}

void EditBuffer::indent(bool outdent) {
    TextRange range = selection();
    size_t first = line_of(range.begin), last = line_of(range.end);
    if (!outdent && first == last) return replace(range, kIndent);
    TextRange block{line_start(first), line_end(last)};
    std::vector<std::string> changed;
    for (size_t i = first; i <= last; ++i) changed.push_back(indented(line(i), outdent));
    std::string with = join(changed, "\n");
    // Otherwise an outdent with nothing to remove would add a step to the history that changes
    // nothing.
    if (with == std::string_view(text_).substr(block.begin, block.end - block.begin)) return;
    replace(block, with);
    // replace() has put `head` behind the block, so its lines are now selected whole and the next
    // Tab takes the same ones.
    anchor = block.begin;
}

void EditBuffer::break_line() {
    TextRange range = selection();
    size_t start = line_start(line_of(range.begin));
    std::string_view before = std::string_view(text_).substr(start, range.begin - start);
    size_t blanks = std::min(before.find_first_not_of(" \t"), before.size());
    std::string indent(before.substr(0, blanks));
    Marker marker = marker_of(before.substr(blanks));
    // Nothing but the sign stands before the caret: "  - " has 2 blanks and a marker of 2. The
    // sign goes, the indent stays, and no line is begun.
    if (range.empty() && marker.size > 0 && before.size() - blanks == marker.size)
        return replace({start + blanks, range.begin}, {});
    replace(range, "\n" + indent + marker.next);
}

}  // namespace zelk::ui
