/*
 * Edits and shows code as wrapped rows of one fixed height. Keys, the pointer and text input
 * change `buffer_`, which holds the text and the selection from `anchor` to `head`; then `edited`
 * or `moved` asks for a new frame. Painting that frame runs `lay_out` first, which settles the
 * scroll position and shapes just the lines in view into `shown_`. `paint`, `offset_at` and
 * `box_of` read `shown_`, so a pointer event is matched with the lines as last laid out. The
 * scroll position is a line, `scroll_line_`, with the pixels of it that lie above the view, so no
 * height of the whole text is ever needed.
 */
#include "ui/input/code_editor.h"

#include <algorithm>
#include <cmath>

#include "base/text/code_language.h"
#include "base/text/code_spans.h"
#include "base/text/line_diff.h"
#include "base/text/utf8.h"
#include "ui/application.h"
#include "ui/paint/canvas.h"
#include "ui/text/boundaries.h"
#include "ui/text/code_colour.h"

namespace zelk::ui {
namespace {

// `kInset` is kept free on both sides, `kBelowCaret` beneath the caret when the view moves down to
// it.
constexpr float kRow = 20, kInset = 16, kTop = 8, kBelowCaret = 40;
// What opens a string or a comment may stand far above: a text is coloured whole, but of a larger one only so
// many lines before the first one shown.
constexpr size_t kWholeBytes = 256 << 10, kLead = 200, kLeadBytes = 16'000;

// The lower limit keeps the width positive while `box_` is still empty or narrower than its
// insets.
float wrap_width(const Box& box) { return std::max(box.width - 2 * kInset, 40.f); }
float height_of(const ShapedText& text) { return static_cast<float>(text->lines.size()) * kRow; }

// Where the lines of a text have gone when it became another one.
class MovedLines {
public:
    // Holds views alone: both texts must stay unchanged in memory as long as `follow` is called.
    MovedLines(std::string_view before, std::string_view after)
        : before_(before), after_(after), edits_(diff_lines(split_lines(before), split_lines(after))) {}

    // The same place in the same line, or about there where that is gone.
    size_t follow(size_t offset) const {
        const std::string_view above = before_.substr(0, offset);
        const size_t line = static_cast<size_t>(std::ranges::count(above, '\n')),
                     inside = offset - (above.rfind('\n') + 1);
        // An inserted line has no place in the old text, so its `old_index` must not be matched.
        for (const LineEdit& edit : edits_) {
            if (edit.old_index != line || edit.kind == LineEdit::inserted) continue;
            size_t start = 0;
            // Skips `new_index` line feeds to reach the line's start; a removed line may point
            // behind the last one, which gives the end of the text.
            for (uint32_t i = 0; i < edit.new_index; ++i) {
                start = after_.find('\n', start);
                if (start++ == after_.npos) return after_.size();
            }
            const size_t end = std::min(after_.find('\n', start), after_.size());
            // In a line that is gone the column means nothing, so its start is taken.
            return std::min(start + (edit.kind == LineEdit::same ? inside : 0), end);
        }
        return after_.size();
    }

private:
    std::string_view before_, after_;
    std::vector<LineEdit> edits_;
};

}  // namespace

Entity<CodeEditor> make_code_editor(std::string language) {
    auto editor = Entity<CodeEditor>::make();
    // Weak, or the editor would keep itself alive. It has to be set before anything calls `edited`
    // or `moved`, which reach the context through it.
    editor.cell().value.self_ = editor.weak();
    editor.cell().value.language = std::move(language);
    return editor;
}

// Ends in `moved` and not in `edited`, so listeners get no EditorChanged for a text that was
// loaded.
void CodeEditor::load(std::string text) {
    buffer_.load(std::move(text));
    marked_ = {};
    scroll_line_ = 0;
    scroll_offset_ = 0;
    moved();
}

// Replaces just the lines between the common start and the common end, so that caret, selection
// and scroll position can stay with their lines. From "a\nb\nc\n" to "a\nx\nc\n", `same` is 2 and
// `tail` is 3, and only the "b" in 2..3 is replaced by "x".
void CodeEditor::become(std::string_view text) {
    const std::string_view before = buffer_.text();
    size_t same = static_cast<size_t>(std::ranges::mismatch(before, text).in1 - before.begin());
    same = before.substr(0, same).rfind('\n') + 1;  // whole lines: no letter is cut
    // Keeps the common end from overlapping the common start, as it would where lines repeat: from
    // "a\n" to "a\na\n" both would claim the same two bytes.
    const size_t most = std::min(before.size(), text.size()) - same;
    size_t tail = 0;
    while (tail < most && before[before.size() - 1 - tail] == text[text.size() - 1 - tail]) ++tail;
    // Shortens the tail until it begins with a line feed, so that the replaced range ends where a
    // line does.
    const size_t line_feed = before.find('\n', before.size() - tail);
    tail = line_feed == before.npos ? 0 : before.size() - line_feed;
    if (same + tail == before.size() && before.size() == text.size()) return;
    const TextRange range{same, before.size() - tail};
    const std::string_view with = text.substr(same, text.size() - tail - same);
    const std::string_view removed = before.substr(same, range.end - same);

    const MovedLines lines(removed, with);
    // Before the range nothing moves, behind it all moves by the difference in size, and within it
    // the line diff decides.
    const auto follow = [&](size_t offset) {
        if (offset <= range.begin) return offset;
        if (offset >= range.end) return offset - range.end + range.begin + with.size();
        return range.begin + lines.follow(offset - range.begin);
    };
    // Worked out before the replacement, because `lines` looks into the buffer's old text and
    // these offsets count in it.
    const size_t anchor = follow(buffer_.anchor), head = follow(buffer_.head);
    // The scroll position goes by way of an offset, as the number of a line changes when lines are
    // added above it.
    const size_t shown = follow(buffer_.part_start(std::min(scroll_line_, buffer_.parts() - 1)));
    buffer_.end_run();
    buffer_.replace(range, with);
    buffer_.end_run();
    // Set after `replace`, since both offsets already count in the new text.
    buffer_.anchor = anchor, buffer_.head = head;
    scroll_line_ = buffer_.part_of(shown);
    marked_ = {};
    goal_x_ = -1;
    this->moved();
}

void CodeEditor::undo() {
    if (read_only) return;
    buffer_.undo();
    edited();
}

void CodeEditor::redo() {
    if (read_only) return;
    buffer_.redo();
    edited();
}

// The common end of every change to the text by the user. It clears `marked_`, so whoever wants a
// marked range must set it afterwards, as `mark` does.
void CodeEditor::edited() {
    marked_ = {};
    goal_x_ = -1;
    follow_caret_ = true;
    self_.update([](CodeEditor&, Cx<CodeEditor>& cx) {
        cx.emit(EditorChanged{});
        cx.notify();
    });
}

// For changes of caret, selection or scroll position: a new frame, but no EditorChanged.
void CodeEditor::moved() {
    self_.update([](CodeEditor&, Cx<CodeEditor>& cx) { cx.notify(); });
}

// A given range comes first, then the marked text, then the selection; `replaced` may be null.
void CodeEditor::insert(std::string_view text, const TextRange* replaced) {
    if (read_only) return;
    if (replaced || marked_.empty())
        buffer_.replace(replaced ? *replaced : buffer_.selection(), text);
    else
        buffer_.amend(marked_, text);
    edited();
}

// Puts in text that is still being composed; each call replaces what the one before marked. With
// the caret at 5, "ka" marks 5..7, and a following "kan" amends that to 5..8. An empty text leaves
// nothing marked.
void CodeEditor::mark(std::string_view text, TextRange selected) {
    if (read_only) return;
    TextRange range = marked_.empty() ? buffer_.selection() : marked_;
    marked_.empty() ? buffer_.replace(range, text) : buffer_.amend(range, text);
    edited();
    // Only now, because `edited` has just cleared it.
    if (!text.empty()) marked_ = {range.begin, range.begin + text.size()};
    // `selected` counts from the start of `text` and is capped at its size, so the caret can't
    // land behind the marked text.
    buffer_.anchor = range.begin + std::min(selected.begin, text.size());
    buffer_.head = range.begin + std::min(selected.end, text.size());
}

// With `extend` the anchor stays and the selection grows or shrinks. The offset is not capped
// here: callers pass one within the text. `goal_x_` is left to them, too.
void CodeEditor::go_to(size_t offset, bool extend) {
    buffer_.head = offset;
    if (!extend) buffer_.anchor = offset;
    buffer_.end_run();
    follow_caret_ = true;
    moved();
}

// By rows as they are wrapped, not by lines.
void CodeEditor::move_rows(int rows, bool extend) {
    size_t line = buffer_.part_of(buffer_.head);
    ShapedText text = shape_lines(line, line + 1)[0];
    size_t inside = buffer_.head - buffer_.part_start(line);
    // The x of the first vertical step is kept over the following ones, so that crossing a short
    // row doesn't lose the column; below 0 there is none yet.
    float x = goal_x_ >= 0 ? goal_x_ : text->place_of(inside).x;
    // Signed, as it counts from the first row of `line` and may lie above it. From row 1, three
    // rows up gives -2; if the line above has 4 rows that becomes 2, its third row.
    auto target = static_cast<long>(text->line_of(inside)) + rows;
    while (target < 0) {
        if (line == 0) return go_to(0, extend);
        text = shape_lines(line - 1, line)[0];
        --line;
        target += static_cast<long>(text->lines.size());
    }
    while (target >= static_cast<long>(text->lines.size())) {
        // The rows of this line are taken off before the next one is shaped: row 2 of a line with
        // two rows is row 0 of the next.
        target -= static_cast<long>(text->lines.size());
        if (++line == buffer_.parts()) return go_to(buffer_.text().size(), extend);
        text = shape_lines(line, line + 1)[0];
    }
    // Aims at the middle of the row, so that no rounding at its edge picks a neighbour.
    size_t at = text->offset_at({x, (static_cast<float>(target) + 0.5f) * kRow});
    go_to(std::min(buffer_.part_start(line) + at, buffer_.last_place(line)), extend);
    // After `go_to`, so that the next step up or down aims at the same x.
    goal_x_ = x;
}

// Without a selection the clipboard keeps what it has.
void CodeEditor::copy() {
    if (!buffer_.selected().empty()) Application::current().copy(std::string(buffer_.selected()));
}

// A text that is read only is still copied.
void CodeEditor::cut() {
    copy();
    if (read_only || buffer_.selection().empty()) return;
    buffer_.replace(buffer_.selection(), {});
    edited();
}

void CodeEditor::paste() {
    const std::string text = with_line_feeds(Application::current().clipboard_text());
    // An empty clipboard must not delete the selection.
    if (text.empty() || read_only) return;
    buffer_.replace(buffer_.selection(), text);
    edited();
}

// Tells whether the action is known here, not whether it changed anything: Paste into a read-only
// text gives true as well.
bool CodeEditor::act(std::string_view action) {
    if (action == "text_input::Copy") {
        copy();
    } else if (action == "text_input::Cut") {
        cut();
    } else if (action == "text_input::Paste") {
        paste();
    } else if (action == "text_input::SelectAll") {
        // `follow_caret_` is not set, so selecting all doesn't scroll to the end.
        buffer_.anchor = 0, buffer_.head = buffer_.text().size();
        goal_x_ = -1;
        moved();
    } else if (action == "text_input::Undo") {
        undo();
    } else if (action == "text_input::Redo") {
        redo();
    } else {
        return false;
    }
    return true;
}

// Stops the event for the keys it handles, even where `read_only` keeps them from changing
// anything. Others go on untouched, among them Tab and Enter with control or command.
void CodeEditor::key(KeyEvent& event) {
    const std::string_view name = event.key;
    const bool shift = event.with.shift, control = event.with.control,
               command = control || event.with.command;
    const TextRange selected = buffer_.selection();
    const size_t head = buffer_.head, line = buffer_.line_of(head);
    const bool vertical = name == "up" || name == "down" || name == "pageup" || name == "pagedown";
    if (!vertical) goal_x_ = -1;
    // Two rows less than fit, so that some stay in view for orientation: a box 400 high moves by
    // 18. A very low box gives 0, not a step backwards.
    const int page = std::max(static_cast<int>(box_.height / kRow) - 2, 0);

    // A selection is erased in place of the given range, whichever key asked.
    auto erase = [&](size_t begin, size_t end) {
        if (read_only) return;
        buffer_.replace(selected.empty() ? TextRange{begin, end} : selected, {});
        edited();
    };
    auto change = [&](auto how) {
        if (read_only) return;
        how();
        edited();
    };
    if (name == "up") {
        move_rows(-1, shift);
    } else if (name == "down") {
        move_rows(1, shift);
    } else if (name == "pageup") {
        move_rows(-page, shift);
    } else if (name == "pagedown") {
        move_rows(page, shift);
    } else if (name == "left") {
        // Without shift, a selection collapses to its nearer edge instead of moving by a letter;
        // with control the step starts from `head` in either case.
        if (control)
            go_to(buffer_.previous_word_start(head), shift);
        else
            go_to(selected.empty() || shift ? buffer_.previous_letter(head) : selected.begin, shift);
    } else if (name == "right") {
        if (control)
            go_to(buffer_.next_word_end(head), shift);
        else
            go_to(selected.empty() || shift ? buffer_.next_letter(head) : selected.end, shift);
    } else if (name == "home") {
        // The start of the whole line, not of the wrapped row.
        go_to(command ? 0 : buffer_.line_start(line), shift);
    } else if (name == "end") {
        go_to(command ? buffer_.text().size() : buffer_.line_end(line), shift);
    } else if (name == "tab" && !command) {
        change([&] { buffer_.indent(shift); });
    } else if (name == "enter" && !command) {
        change([&] { buffer_.break_line(); });
    } else if (name == "backspace") {
        erase(control ? buffer_.previous_word_start(head) : buffer_.previous_letter(head), head);
    } else if (name == "delete") {
        erase(head, control ? buffer_.next_word_end(head) : buffer_.next_letter(head));
    } else {
        return;
    }
    event.stop();
}

// Takes the last shown line that begins at or above the place. Above the first line its first row
// counts, below the last its last row, so a drag may leave the box. Before the first layout the
// caret stays where it is.
size_t CodeEditor::offset_at(Point place, bool of_letter) const {
    if (shown_.empty()) return buffer_.head;
    float y = place.y - box_.y;
    const Shown* at = &shown_.front();
    for (const Shown& line : shown_)
        if (line.top <= y) at = &line;
    // The text may have become shorter since `shown_` was made.
    if (at->line >= buffer_.parts()) return buffer_.text().size();
    y = std::clamp(y - at->top, 0.f, ui::height_of(at->text) - 1);
    const Point inside{std::max(place.x - box_.x - kInset, 0.f), y};
    const size_t offset = of_letter ? at->text->letter_at(inside) : at->text->offset_at(inside);
    return std::min(buffer_.part_start(at->line) + offset, buffer_.last_place(at->line));
}

// One click sets the caret, or moves just `head` with shift; two select the segment that was hit,
// three or more the line.
void CodeEditor::press(const PointerEvent& event) {
    goal_x_ = -1;
    marked_ = {};  // what was begun there stays as it stands
    const size_t at = offset_at(event.at, event.clicks == 2);
    const size_t line = buffer_.line_of(at), start = buffer_.line_start(line);
    if (event.clicks >= 3) {
        buffer_.anchor = start, buffer_.head = buffer_.line_end(line);
    } else if (event.clicks == 2) {
        TextRange word = segment_at(buffer_.line(line), at - start);
        buffer_.anchor = start + word.begin, buffer_.head = start + word.end;
    } else {
        buffer_.head = at;
        if (!event.with.shift) buffer_.anchor = at;
        buffer_.end_run();
    }
    // The place pressed is in view already; scrolling now would move the text away under the
    // pointer.
    follow_caret_ = false;
    moved();
}

void CodeEditor::drag(const PointerEvent& event) {
    // The pointer trembles during a double click; without this its drag would replace the word
    // just selected.
    if (event.clicks > 1) return;
    if (size_t at = offset_at(event.at); at != buffer_.head) go_to(at, true);
}

void CodeEditor::wheel(WheelEvent& event) {
    // Upwards is positive in the event, while the offset grows downwards. It may leave the line's
    // height here, which `settle_scroll` puts right.
    scroll_offset_ -= event.pixels.y + event.lines.y * kRow;
    settle_scroll();
    event.stop();
    moved();
}

// Gives the lines from `first` up to `end`, less where the text ends and none if `first` lies
// behind it; whoever takes element 0 needs an existing line. It also renews `colours_`, the one
// thing that it changes.
std::vector<ShapedText> CodeEditor::shape_lines(size_t first, size_t end) const {
    end = std::min(end, buffer_.parts());
    if (first >= end) return {};
    TextRange read{0, text().size()};
    if (read.end > kWholeBytes) {
        // Goes back until 200 lines or nearly 16,000 bytes are gathered. With 100 bytes in each
        // line the bytes decide: 159 lines make 15,900, and one more would reach the limit.
        size_t lead = first;
        while (lead > 0 && first - lead < kLead &&
               buffer_.part_start(first) - buffer_.part_start(lead - 1) < kLeadBytes)
            --lead;
        read = {buffer_.part_start(lead), buffer_.part_end(end - 1)};
    }
    // As long as language, text and range are the same, the spans are reused. A text read whole is
    // thus coloured once per change, however often it is scrolled or measured.
    if (colours_.language != language || colours_.changes != buffer_.changes() || colours_.read != read) {
        // Stored with no spans first, so that an unknown language leaves the text plain.
        colours_ = {language, buffer_.changes(), read, {}};
        if (const CodeLanguage* known = find_code_language(language))
            colours_.spans = code_spans(text().substr(read.begin, read.end - read.begin), *known);
    }
    const size_t from = read.begin;
    const std::vector<CodeSpan>& spans = colours_.spans;

    std::vector<ShapedText> shaped;
    // Skips the spans that end before the first line by binary search, which relies on their being
    // in order. Their starts count from `read.begin`, hence `from`.
    auto span = std::ranges::partition_point(
        spans, [&](const CodeSpan& one) { return from + one.start + one.size <= buffer_.part_start(first); });
    for (size_t i = first; i < end; ++i) {
        const size_t start = buffer_.part_start(i);
        std::string_view words = buffer_.part(i);
        Text line{.text = std::string(words)};
        const size_t stop = start + words.size();
        auto add = [&](size_t begin, size_t stop_at,
                       TextRun run) {  // split where the marked text begins and ends
            // Caps the run to this line, then cuts it at the marked range. With 5..8 marked, plain
            // text 0..10 falls into 0..5, 5..8 and 8..10, and just the middle one becomes a run,
            // as the others have neither colour nor underline.
            for (size_t at = std::max(begin, start); at < std::min(stop_at, stop);) {
                bool inside = at >= marked_.begin && at < marked_.end;
                size_t next = std::min(stop_at, stop);
                if (at < marked_.begin) next = std::min(next, marked_.begin);
                if (inside) next = std::min(next, marked_.end);
                run.begin = at - start, run.end = next - start, run.underline = inside;
                if (inside || run.style.colour.visible()) line.runs.push_back(run);
                at = next;
            }
        };
        // Where the last span ended. The gaps between spans are added as well, because marked text
        // in them needs its underline.
        size_t plain = start;
        for (; span != spans.end() && from + span->start < stop; ++span) {
            const size_t begin = from + span->start, over = begin + span->size;
            if (over <= start) continue;
            add(plain, begin, {});
            add(begin, over, {.style = {.colour = code_colour(span->kind, theme_)}});
            plain = std::max(plain, over);
            if (over > stop) break;  // it goes on in the next line
        }
        add(plain, stop, {});
        shaped.push_back(shape(line, style_, wrap_width(box_)));
    }
    return shaped;
}

// About as many as fill the room: one line may be longer than the window.
size_t CodeEditor::lines_in(size_t first, float room) const {
    // An estimate from bytes at 0.6 of the text size each, to avoid shaping. A box 792 wide leaves
    // 760, at size 12.5 about 101 letters, so 250 bytes count as 3 rows. With any room left it
    // yields at least one line, which the loop in `lay_out` needs to get on.
    const size_t in_row = std::max<size_t>(static_cast<size_t>(wrap_width(box_) / (0.6f * style_.size)), 1);
    size_t end = first;
    for (size_t rows = 0; end < buffer_.parts() && static_cast<float>(rows) * kRow < room; ++end)
        rows += 1 + buffer_.part(end).size() / in_row;
    return end;
}

float CodeEditor::height_of(size_t line) const { return ui::height_of(shape_lines(line, line + 1)[0]); }

void CodeEditor::settle_scroll() {
    scroll_line_ = std::min(scroll_line_, buffer_.parts() - 1);
    while (scroll_offset_ < 0 && scroll_line_ > 0) scroll_offset_ += height_of(--scroll_line_);
    scroll_offset_ = std::max(scroll_offset_, 0.f);
    while (true) {
        float height = height_of(scroll_line_);
        // The last row of the text can be scrolled to the top, but not out of view.
        if (scroll_line_ + 1 == buffer_.parts())
            return void(scroll_offset_ = std::min(scroll_offset_, height - kRow));
        if (height > scroll_offset_) return;
        scroll_offset_ -= height;
        ++scroll_line_;
    }
}

// Moves the view no further than needed: a caret above it gets the top row, one below it the
// lowest row over `kBelowCaret`.
void CodeEditor::show_caret() {
    size_t line = buffer_.part_of(buffer_.head);
    const float top = shape_lines(line, line + 1)[0]->place_of(buffer_.head - buffer_.part_start(line)).y;
    if (line < scroll_line_ || (line == scroll_line_ && top < scroll_offset_)) {
        scroll_line_ = line;
        scroll_offset_ = top;
        return;
    }
    float bottom = top + kRow;
    const float limit = box_.height - kBelowCaret;
    while (line > scroll_line_ && bottom < limit) bottom += height_of(--line);
    // Either the old first line was not reached within the room, or it was, but the caret's row
    // still ends too low.
    if (line > scroll_line_ || bottom - scroll_offset_ > limit) {
        scroll_line_ = line;
        scroll_offset_ = std::max(bottom - limit, 0.f);
    }
}

// Box, theme and style are stored first, because all shaping below depends on them. The scroll
// position is settled before the caret is looked for, since a new width changes how many rows a
// line has.
void CodeEditor::lay_out(Box box, const TextStyle& style, const Theme& theme) {
    box_ = box;
    theme_ = theme;
    style_ = inherit(style, {.size = 12.5f, .line_height = kRow, .font = kMono});
    settle_scroll();
    // Once per request, so that the wheel can then leave the caret behind.
    if (std::exchange(follow_caret_, false)) show_caret();
    shown_.clear();
    float top = kTop - scroll_offset_;
    // `lines_in` only estimates, so lines are asked for again until the box is full or the text
    // ends.
    for (size_t first = scroll_line_; top < box.height && first < buffer_.parts();) {
        for (ShapedText& text : shape_lines(first, lines_in(first, box.height - top))) {
            float height = ui::height_of(text);
            shown_.push_back({first++, top, std::move(text)});
            top += height;
        }
    }
}

// Relies on `lay_out` having run for this text and box, as `shown_` holds line numbers and not
// offsets.
void CodeEditor::paint(Canvas& canvas, bool focused, const Theme& theme) const {
    const TextRange selected = buffer_.selection();
    const size_t caret_part = buffer_.part_of(buffer_.head);
    const float left = box_.x + kInset;
    canvas.add(Canvas::Clip{box_, {}});
    for (const Shown& line : shown_) {
        const size_t start = buffer_.part_start(line.line), end = buffer_.part_end(line.line);
        const float top = box_.y + line.top;
        // Touching counts as well, so an empty line within the selection gets here and shows the
        // bar for its line feed.
        if (!selected.empty() && selected.end >= start && selected.begin <= end) {
            size_t from = std::max(selected.begin, start) - start, to = std::min(selected.end, end) - start;
            for (const Box& part : line.text->boxes_of(from, to))
                canvas.fill({left + part.x, top + part.y, part.width, part.height}, theme.accent_soft);
            // The line's end is selected, too.
            const size_t last = line.text->lines.size() - 1;
            if (selected.end > end && text()[end] == '\n')
                canvas.fill(
                    {left + line.text->lines[last].width, top + static_cast<float>(last) * kRow, 6, kRow},
                    theme.accent_soft);
        }
        // After the selection's fill, which would cover the letters otherwise.
        canvas.write(line.text, {left, top});
        if (focused && !read_only && line.line == caret_part) {
            Point caret = line.text->place_of(buffer_.head - start);
            canvas.fill({left + caret.x, top + caret.y + 1, 1.5f, 18}, theme.text);
        }
    }
    canvas.add(Canvas::End{});
}

// In window coordinates, for the start of the range only; if its line is not in view, the whole
// editor's box.
Box CodeEditor::box_of(TextRange range) const {
    const size_t line = buffer_.part_of(range.begin);
    for (const Shown& shown : shown_) {
        if (shown.line != line) continue;
        Point at = shown.text->place_of(range.begin - buffer_.part_start(line));
        return {box_.x + kInset + at.x, box_.y + shown.top + at.y, 2, kRow};
    }
    return box_;
}

// The closures hold editor and window weakly, so an element that outlives them does nothing
// instead of keeping them alive.
Element code_editor(const Entity<CodeEditor>& editor, const Context& cx) {
    Weak<CodeEditor> weak = editor.weak();
    auto window = std::weak_ptr<Window>(cx.window());
    // Runs a member function of the editor, if it is still there.
    auto on = [weak](auto member) {
        return [weak, member](auto& event) {
            if (Entity<CodeEditor> self = weak.lock()) (self.cell().value.*member)(event);
        };
    };
    Element surface = drawing(
        {.measure = {},
         .paint = [weak, window, theme = cx.theme()](Canvas& canvas, Box box, const TextStyle& style) {
             Entity<CodeEditor> self = weak.lock();
             if (!self) return;
             auto in = window.lock();
             CodeEditor& now = self.cell().value;
             // Laid out while painting, as the box is known only then.
             now.lay_out(box, style, theme);
             now.paint(canvas, in && in->active() && in->focused() == now.focus, theme);
         }});
    Element root = row()
                       .full()
                       .clip()
                       .focus(editor->focus, 0)
                       .cursor(Cursor::text)
                       .on_key(on(&CodeEditor::key))
                       .on_wheel(on(&CodeEditor::wheel))
                       .on_drag(on(&CodeEditor::drag))
                       .on_press([weak, window](PointerEvent& event) {
                           Entity<CodeEditor> self = weak.lock();
                           if (!self || event.button != PointerEvent::left) return;
                           // Focus comes first, so that the frame asked for by `press` already
                           // shows the caret.
                           if (auto in = window.lock()) in->focus(self->focus);
                           self.cell().value.press(event);
                       })
                       .child(std::move(surface).full());
    root.extras().text_client = editor.shared();
    return root;
}

}  // namespace zelk::ui
