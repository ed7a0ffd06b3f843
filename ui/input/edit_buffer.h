#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ui/input/text_client.h"

namespace zelk::ui {

// Of a text from elsewhere, whose lines may end otherwise.
std::string with_line_feeds(std::string text);

// A text that is being written: its lines, the selection, and a history that takes fast typing together. It
// knows neither keys nor pictures. Offsets are bytes, between letters.
class EditBuffer {
public:
    using Clock = std::chrono::steady_clock;

    size_t anchor = 0, head = 0;  // the selection; `head` is the end that moves, the caret

    const std::string& text() const { return text_; }
    uint64_t changes() const { return changes_; }  // grows with each change of the text
    void load(std::string text);                   // without a history; the caret at the start

    size_t lines() const { return line_starts_.size(); }
    size_t line_of(size_t offset) const;
    size_t line_start(size_t line) const { return line_starts_[line]; }
    size_t line_end(size_t line) const;  // before its line feed
    std::string_view line(size_t line) const;

    // The lines as they are laid out: a very long one in parts, each a line of its own there.
    size_t parts() const { return part_starts().size(); }
    size_t part_of(size_t offset) const;
    size_t part_start(size_t part) const { return part_starts()[part]; }
    size_t part_end(size_t part) const;  // before its line feed, or where the next part of the line begins
    std::string_view part(size_t part) const;
    size_t last_place(size_t part) const;  // of a caret in it

    TextRange selection() const { return {std::min(anchor, head), std::max(anchor, head)}; }
    std::string_view selected() const;

    // One edit that can be taken back; the caret goes behind the new text. Short ones that follow each other
    // within 0.9 s, typed or deleted backwards, are taken back together.
    void replace(TextRange range, std::string_view with, Clock::time_point now = Clock::now());
    // In place of what the last edit brought, as a part of it: of a composed word only the end is worth
    // coming back to.
    void amend(TextRange range, std::string_view with);
    bool undo();
    bool redo();
    void end_run() { last_edit_.reset(); }  // the next edit stands alone: the caret was moved

    // Within the line; from its ends to the next one.
    size_t next_letter(size_t offset) const;
    size_t previous_letter(size_t offset) const;
    size_t next_word_end(size_t offset) const;
    size_t previous_word_start(size_t offset) const;

    // Tab: two blanks at the caret, or before each selected line; outdented lines lose as much.
    void indent(bool outdent);
    // Enter: the new line is indented as the one before, and goes on with its list. An
    // empty item ends the list.
    void break_line();

private:
    struct Edit {
        std::string removed, inserted;
        size_t start, anchor, head;
        size_t cost() const { return removed.size() + inserted.size() + 64; }
    };
    std::string change(size_t begin, size_t end, std::string_view with);
    static bool joins(Edit& last, TextRange range, std::string_view removed, std::string_view with);
    void keep_history_small();
    void cut_long_lines();
    const std::vector<size_t>& part_starts() const {
        return cut_starts_.empty() ? line_starts_ : cut_starts_;
    }

    std::string text_;
    uint64_t changes_ = 0;
    std::vector<size_t> line_starts_ = {0};
    std::vector<size_t> cut_starts_;  // with those of parts; empty: no line is that long
    std::vector<Edit> undo_, redo_;
    std::optional<Clock::time_point> last_edit_;
};

}  // namespace zelk::ui
