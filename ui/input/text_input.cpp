/*
 * Edits, lays out and draws a text field whose text and selection live in an edit buffer. Keys
 * come in as action names through `act`, input methods call `insert` and `mark`, and the pointer
 * comes through the handlers that `text_input` sets up. Edits and caret moves end in `changed` or
 * `moved`, which ask for a new drawing. `paint` then stores the layout, the box and the scroll
 * position, and pointer hits, moves by rows and `box_of` read these, so they work on what was last
 * drawn. Offsets are bytes throughout.
 */
#include "ui/input/text_input.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>

#include "base/files/file.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/tag_letters.h"
#include "base/text/utf8.h"
#include "ui/application.h"
#include "ui/paint/canvas.h"
#include "ui/text/boundaries.h"
#include "ui/text/direction.h"

namespace zelk::ui {
namespace {

// The height of every row. `lay_out` forces it on the text, so that the other methods can turn
// rows into heights and back by multiplying or dividing: row 3 begins at 66.
constexpr float kLine = 22;
// The room is taken off the wrapping width and kept free when a line scrolls sideways. It is wider
// than the caret, so one behind the last letter still fits inside the clip.
constexpr float kCaret = 2, kRoomForCaret = 3;
constexpr std::string_view kPrefix = "text_input::";

// One folder for all inputs. As a static inside a function it is made at the first call, whatever
// the order in which other globals are set up.
std::string& paste_folder() {
    static std::string folder;
    return folder;
}

}  // namespace

void set_paste_folder(std::string path) { paste_folder() = std::move(path); }

Entity<TextInput> make_text_input(TextInputOptions options) {
    auto input = Entity<TextInput>::make(std::move(options));
    // `changed` and `moved` reach their `Cx` through this handle, which can be had only once the
    // entity exists. It is weak because an input that owned itself would never be freed.
    input.cell().value.self_ = input.weak();
    return input;
}

// For edits. Forgets the column that moves by rows aim for, and lets the next `paint` scroll the
// caret back into view even if the wheel had turned it away.
void TextInput::changed() {
    goal_x_ = -1;
    follows_caret_ = true;
    self_.update([](TextInput&, Cx<TextInput>& cx) {
        cx.emit(TextChanged{});
        cx.notify();
    });
}

// As `changed`, but without `TextChanged`: for moves of the caret, for scrolling and for `clear`.
void TextInput::moved() {
    goal_x_ = -1;
    follows_caret_ = true;
    self_.update([](TextInput&, Cx<TextInput>& cx) { cx.notify(); });
}

void TextInput::set_text(std::string text) {
    buffer_.load(std::move(text));
    // The size is asked of the buffer, since `text` has been moved from.
    buffer_.anchor = buffer_.head = buffer_.text().size();
    marked_ = {};
    changed();
}

void TextInput::clear() {
    buffer_.load({});
    marked_ = {};
    moved();
}

// Sets the anchor first, so that `select_to` puts both ends at one offset and the selection is
// empty.
void TextInput::move_to(size_t offset) {
    buffer_.anchor = offset;
    select_to(offset);
}

// Moves the head only: the anchor stays where the selection began, and the head may lie before it.
// `insert` and `mark` set both ends themselves and don't call `end_run`.
void TextInput::select_to(size_t offset) {
    buffer_.head = offset;
    buffer_.end_run();
    moved();
}

void TextInput::insert(std::string_view text, const TextRange* replaced) {
    // A copy, because `marked_` is cleared below while the range is still needed. With bytes 2 to
    // 5 selected, inserting "xy" replaces those three and leaves the caret at 4.
    const TextRange range = replaced ? *replaced : marked_.empty() ? selection() : marked_;
    // Nothing put in place of nothing is no edit, so subscribers aren't told. It must be worked
    // out before `marked_` is cleared.
    const bool same = range.empty() && text.empty() && marked_.empty();
    // Marked text is already in the buffer, so settling it amends that edit. A range given by the
    // caller is an edit of its own, even while text is marked.
    replaced || marked_.empty() ? buffer_.replace(range, text) : buffer_.amend(range, text);
    buffer_.anchor = buffer_.head = range.begin + text.size();
    marked_ = {};
    if (same)
        moved();
    else
        changed();
}

// The first call replaces the selection, later ones amend what the call before put in. With the
// caret at 3, marking "k" gives 3 to 4, and "ka" after it replaces that and gives 3 to 5.
void TextInput::mark(std::string_view text, TextRange selected) {
    const TextRange range = marked_.empty() ? selection() : marked_;
    marked_.empty() ? buffer_.replace(range, text) : buffer_.amend(range, text);
    marked_ = text.empty() ? TextRange{} : TextRange{range.begin, range.begin + text.size()};
    // `selected` counts from the start of the marked text, so its ends are shifted by
    // `range.begin`. They are cut to the length of the text, lest the caret land beyond it.
    buffer_.anchor = range.begin + std::min(selected.begin, text.size());
    buffer_.head = range.begin + std::min(selected.end, text.size());
    changed();
}

// A selection goes first, and `offset` is then ignored. Otherwise everything between the caret and
// `offset`, on either side, is deleted; at the very start or end of the text there is nothing to
// do.
void TextInput::delete_to(size_t offset) {
    if (!selection().empty()) return insert({});
    if (offset == caret()) return;
    const TextRange range{std::min(offset, caret()), std::max(offset, caret())};
    insert({}, &range);
}

void TextInput::step(bool to_right, bool by_word, bool extend) {
    const std::string_view text = buffer_.text();
    // Masked text is drawn as asterisks, which run to the right whatever letters they hide.
    const bool to_left = !options.masked && runs_to_left(buffer_.line(buffer_.line_of(caret())));
    // True when the step goes towards higher offsets. In a line that runs to the left, the right
    // key gives false and so goes to the previous letter.
    const bool on = to_right != to_left;
    const bool leaves_selection = !extend && !selection().empty();
    // Without `extend`, an arrow leaves a selection at the edge it points to and goes no further:
    // with 2 to 5 selected, Right gives 5. A step by word starts from that edge and goes on.
    size_t at = !leaves_selection ? caret() : on ? selection().end : selection().begin;
    if (by_word)
        at = on ? next_word_end(text, at) : previous_word_start(text, at);
    else if (!leaves_selection)
        at = on ? next_letter(text, at) : previous_letter(text, at);
    extend ? select_to(at) : move_to(at);
}

void TextInput::move_rows(int rows, bool extend) {
    const std::string_view text = buffer_.text();
    // The column of the first move is kept for those that follow, so that passing a short row
    // doesn't pull the caret to the left for good.
    const float x = goal_x_ >= 0 ? goal_x_ : layout_ && !text.empty() ? layout_->place_of(caret()).x : 0;
    const int line = layout_ ? static_cast<int>(layout_->line_of(caret())) + rows : -1;
    // Stands when the wanted row doesn't exist: up from the first row goes to the start, down from
    // the last to the end. Before the first drawing the line is -1, with the same result.
    size_t at = rows < 0 ? 0 : text.size();
    // Aims at the middle of the row, for row 2 at 55, to keep clear of its borders. `utf8_prefix`
    // keeps the offset from falling inside a letter of several bytes.
    if (!text.empty() && line >= 0 && line < static_cast<int>(layout_->lines.size()))
        at = utf8_prefix(text, layout_->offset_at({x, (static_cast<float>(line) + 0.5f) * kLine})).size();
    extend ? select_to(at) : move_to(at);
    // Has to come last, since `moved` has just reset it to -1.
    goal_x_ = x;
}

void TextInput::paste() {
    Application& application = Application::current();
    // A picture goes before text: if the clipboard has one and no folder is set, nothing is pasted
    // at all. The text of the field isn't touched; subscribers get the path once the file is
    // written.
    if (Image image = application.clipboard_image()) {
        if (paste_folder().empty()) return;
        auto now = std::chrono::system_clock::now().time_since_epoch();
        auto stamp = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
        std::string path = join_path(paste_folder(), "pasted-" + std::to_string(stamp) + ".png");
        make_folders_above(path, 0700);
        if (!replace_user_file(path, image.png())) return;
        self_.update([&](TextInput&, Cx<TextInput>& cx) { cx.emit(ImagePasted{path}); });
        return;
    }
    std::string text = with_line_feeds(show_tag_letters(application.clipboard_text()));
    // A field of one line shows only what stands before the first line feed, so the rest of a
    // pasted text would be hidden. "a\nb" becomes "a b".
    if (!options.many_lines) std::ranges::replace(text, '\n', ' ');
    if (!text.empty()) insert(text);
}

// True means that the action is known, not that it did something: Copy without a selection gives
// true as well.
bool TextInput::act(std::string_view action) {
    if (!action.starts_with(kPrefix)) return false;
    action.remove_prefix(kPrefix.size());
    const std::string_view text = buffer_.text();
    // Reads the step out of the name: "SelectWordLeft" becomes `step(false, true, true)`. The
    // names with "Delete" are kept out because "DeleteWordLeft" ends the same way.
    if (!action.starts_with("Delete") && (action.ends_with("Left") || action.ends_with("Right"))) {
        step(action.ends_with("Right"), action.contains("Word"), action.starts_with("Select"));
    } else if (action == "Home") {
        move_to(0);
    } else if (action == "End") {
        move_to(text.size());
    } else if (action == "SelectHome") {
        select_to(0);
    } else if (action == "SelectEnd") {
        select_to(text.size());
    } else if (action == "Up" || action == "SelectUp") {
        move_rows(-1, action == "SelectUp");
    } else if (action == "Down" || action == "SelectDown") {
        move_rows(1, action == "SelectDown");
    } else if (action == "SelectAll") {
        // Puts the anchor at the start; the next call takes the head, and with it the caret, to
        // the end.
        move_to(0);
        select_to(text.size());
    } else if (action == "Backspace") {
        delete_to(previous_letter(text, caret()));
    } else if (action == "Delete") {
        delete_to(next_letter(text, caret()));
    } else if (action == "DeleteWordLeft") {
        delete_to(previous_word_start(text, caret()));
    } else if (action == "DeleteWordRight") {
        delete_to(next_word_end(text, caret()));
    } else if (action == "DeleteToStart") {
        delete_to(0);
    } else if (action == "InsertBreak") {
        if (options.many_lines) insert("\n");
    } else if (action == "Submit" && options.enter_breaks) {
        insert("\n");
    } else if (action == "Submit") {
        // The words are copied out of the buffer, so they can be moved into the event while the
        // field keeps its text.
        if (std::string words(trim_white_space(text)); !words.empty())
            self_.update([&](TextInput&, Cx<TextInput>& cx) { cx.emit(Submitted{std::move(words)}); });
    } else if (action == "Copy" || action == "Cut") {
        // For a masked field Cut ends here too, so it doesn't delete what it couldn't copy.
        if (options.masked || selection().empty()) return true;
        Application::current().copy(std::string(buffer_.selected()));
        if (action == "Cut") insert({});
    } else if (action == "Paste") {
        paste();
    } else if (action == "Undo" || action == "Redo") {
        if (options.masked || !(action == "Undo" ? buffer_.undo() : buffer_.redo())) return true;
        // The marked range counted in the text before the step back or forward, and may not fit
        // the new one.
        marked_ = {};
        changed();
    } else {
        return action == "ShowCharacterPalette";  // the desktop has none that could be opened
    }
    return true;
}

// What is shown keeps the offsets of the buffer: one asterisk for each byte, or a prefix up to the
// first line feed. So offsets of the layout serve for the buffer without being converted.
std::string TextInput::shown() const {
    if (options.masked) return std::string(text().size(), '*');
    return options.many_lines ? buffer_.text() : buffer_.text().substr(0, buffer_.text().find('\n'));
}

ShapedText TextInput::lay_out(const TextStyle& style, float width) const {
    const bool empty = buffer_.text().empty();
    Text text{.text = !empty                                   ? shown()
                      : options.translated_placeholder.empty() ? translate(options.placeholder)
                                                               : options.translated_placeholder};
    text.wraps = options.many_lines && !empty;
    text.max_lines = empty ? 1 : 0;
    text.ellipsis = empty;  // nobody can scroll the placeholder
    // The end is cut because a field of one line may show less than the buffer holds.
    if (!marked_.empty() && !empty)
        text.runs.push_back(
            {.begin = marked_.begin, .end = std::min(marked_.end, text.text.size()), .underline = true});
    TextStyle lines = style;
    lines.line_height = kLine;
    // A single line of text gets endless width and is scrolled sideways by `paint`. Wrapped text
    // and the placeholder get the width less the caret's room, 197 of 200, and at least 1 in a
    // very narrow box.
    return shape(text, lines,
                 text.wraps || text.ellipsis ? std::max(width - kRoomForCaret, 1.f)
                                             : std::numeric_limits<float>::infinity());
}

// Rows count from the first one in view: row 3 with `first_line_` 1 lies 44 below the top of the
// box. Where the end of the range lies further left than its start, as it can on a later row, the
// width is 0 and the box marks the start.
Box TextInput::box_of(TextRange range) const {
    if (!layout_) return box_;
    Point from = layout_->place_of(range.begin), to = layout_->place_of(range.end);
    float y = box_.y +
              (static_cast<float>(layout_->line_of(range.begin)) - static_cast<float>(first_line_)) * kLine;
    return {box_.x + from.x - scroll_x_, y, std::max(to.x - from.x, 0.f), kLine};
}

size_t TextInput::offset_at(Point place, bool of_letter) const {
    // In an empty field the layout is that of the placeholder, whose offsets mean nothing in the
    // text.
    if (text().empty() || !layout_) return 0;
    // A pointer above or below the field counts as on the first or last row in view. At 50 below
    // the top it is on row 2; with `first_line_` 3 that gives a height of 5.5 rows, 121, in the
    // layout.
    float row = std::clamp(std::floor((place.y - box_.y) / kLine), 0.f, static_cast<float>(lines_ - 1));
    float y = (static_cast<float>(first_line_) + row + 0.5f) * kLine;
    const Point inside{place.x - box_.x + scroll_x_, y};
    // A hidden letter shows as many signs as it has bytes.
    return utf8_prefix(text(), of_letter ? layout_->letter_at(inside) : layout_->offset_at(inside)).size();
}

TextRange TextInput::word_at(Point place) const {
    const size_t at = offset_at(place, true);
    // Goes one letter on before it looks back, so that the first letter of a word finds its own
    // word: in "ab cd", offset 3 gives 3 to 5. The bounds with `at` keep the place itself inside
    // the range.
    return {std::min(previous_word_start(text(), next_letter(text(), at)), at),
            std::max(next_word_end(text(), at), at)};
}

// After a double click it takes whole words: no hand is still while it clicks.
void TextInput::drag(const PointerEvent& event) {
    // The third click has selected everything, and a drag must not undo that.
    if (event.clicks >= 3) return;
    if (event.clicks < 2) return select_to(offset_at(event.at));
    const TextRange word = word_at(event.at);
    // Spans the word first picked and the one under the pointer. With 3 to 5 picked, a pointer on
    // 8 to 12 gives 3 to 12, and one on 0 to 2 gives 0 to 5.
    move_to(std::min(word.begin, picked_.begin));
    select_to(std::max(word.end, picked_.end));
}

void TextInput::press(const PointerEvent& event) {
    marked_ = {};  // what was begun stays as it stands
    if (event.clicks >= 3) {
        move_to(0);
        select_to(text().size());
    } else if (event.clicks == 2) {
        // Must be set before `drag`, which joins it with the word under the pointer; here both are
        // the same, so just that word is selected.
        picked_ = word_at(event.at);
        drag(event);
    } else if (event.with.shift) {
        select_to(offset_at(event.at));
    } else {
        move_to(offset_at(event.at));
    }
}

void TextInput::wheel(WheelEvent& event) {
    // When every row is in view the event isn't stopped and is left to others. This also keeps the
    // subtraction below from going under zero.
    if (!layout_ || text().empty() || lines_ >= layout_->lines.size()) return;
    event.stop();
    // Gathers parts of rows until they make a whole one: a turn worth 1.5 rows scrolls by 1 and
    // keeps 0.5 for the next. Turns given in lines count two rows each.
    turned_ -= event.pixels.y / kLine + event.lines.y * 2;
    const float whole = std::trunc(turned_), most = static_cast<float>(layout_->lines.size() - lines_);
    turned_ -= whole;
    first_line_ = static_cast<size_t>(std::clamp(static_cast<float>(first_line_) + whole, 0.f, most));
    moved();
    // After `moved`, which sets it to true; otherwise the next `paint` would jump back to the
    // caret.
    follows_caret_ = false;
}

void TextInput::paint(Canvas& canvas, Box box, const TextStyle& style, bool focused, const Theme& theme) {
    box_ = box;
    layout_ = lay_out(style, box.width);
    const bool empty = text().empty();
    size_t caret_at = empty ? 0 : std::min(caret(), text().size());
    size_t caret_line = layout_->line_of(caret_at);
    // The rows that fit, rounded: a height of 60 gives 3. `most_lines` must be at least 1, as
    // `std::clamp` needs its bounds in order.
    size_t room =
        std::clamp<size_t>(static_cast<size_t>(std::round(box.height / kLine)), 1, options.most_lines);
    // The first row may lie no higher than this if the caret is to be in view: with the caret on
    // row 9 and room for 7, it is 3.
    const size_t lowest = caret_line + 1 > room ? caret_line + 1 - room : 0;
    if (follows_caret_) first_line_ = std::clamp(first_line_, lowest, caret_line);
    // Leaves no blank rows below after text was deleted: of 10 rows with room for 7, the first in
    // view is at most 3. The inner `min` keeps the unsigned difference from wrapping when there
    // are fewer rows than room.
    first_line_ = std::min(first_line_, layout_->lines.size() - std::min(room, layout_->lines.size()));
    lines_ = std::min(room, layout_->lines.size() - first_line_);
    float caret_x = empty ? 0 : layout_->place_of(caret_at).x;
    // Scrolls only as far as the caret needs. In a box of 100, a caret at 150 moves the scroll
    // from 0 to 53; going back it stays there until the caret passes 53, and then follows it.
    if (options.many_lines || layout_->width <= box.width)
        scroll_x_ = 0;
    else
        scroll_x_ =
            std::max(0.f, std::min(std::max(scroll_x_, caret_x - box.width + kRoomForCaret), caret_x));
    // Moves everything right by 1: the caret covers 1 to 3, and the placeholder, 3 further on,
    // begins at 4.
    if (empty) scroll_x_ = -1;

    canvas.add(Canvas::Clip{box, {}});
    const Point start{box.x - scroll_x_, box.y - static_cast<float>(first_line_) * kLine};
    // Filled before the text is written, so that it lies beneath the letters.
    if (!empty)
        for (const Box& part : layout_->boxes_of(selection().begin, selection().end))
            canvas.fill({start.x + part.x, start.y + part.y, part.width, part.height}, theme.accent_soft);
    const float beside_caret = empty ? kRoomForCaret : 0;  // the placeholder doesn't touch it
    canvas.write(layout_, {start.x + beside_caret, start.y}, empty ? theme.text_faint : Colour{});
    if (focused && selection().empty())
        canvas.fill(
            {box.x + caret_x - scroll_x_, start.y + static_cast<float>(caret_line) * kLine, kCaret, kLine},
            theme.text);
    canvas.add(Canvas::End{});
}

Element text_input(const Entity<TextInput>& input, const Context& cx) {
    const TextInput& now = *input;
    // The handlers run later than this call, so they hold weak handles and lock them each time; an
    // input or window that is gone is then passed over. The theme is copied for the same reason.
    Weak<TextInput> weak = input.weak();
    auto window = std::weak_ptr<Window>(cx.window());
    Theme theme = cx.theme();

    Element field = drawing(
        {.measure =
             [weak](const TextStyle& style, float width) {
                 Entity<TextInput> self = weak.lock();
                 Measured size{width, kLine, kLine * 0.75f};
                 // Asked without a finite width, the field claims none of its own; its width comes
                 // from the element around it.
                 if (!self || !std::isfinite(width)) size.width = 0;
                 // Lays the text out anew, since `layout_` belongs to the last drawing and perhaps
                 // to another width. Three rows give 66, and beyond `most_lines` the field grows
                 // no more and scrolls.
                 if (self && self->options.many_lines && !self->text().empty())
                     size.height =
                         kLine * static_cast<float>(std::min(self->lay_out(style, width)->lines.size(),
                                                             self->options.most_lines));
                 return size;
             },
         .paint =
             [weak, window, theme](Canvas& canvas, Box box, const TextStyle& style) {
                 auto in = window.lock();
                 if (Entity<TextInput> self = weak.lock())
                     self.cell().value.paint(canvas, box, style,
                                             in && in->active() && in->focused() == self->focus, theme);
             }});
    field = std::move(field).width(percent(100)).min_width(0);

    Element root = row()
                       .key_context("TextInput")
                       .focus(now.focus, 0)
                       .width(percent(100))
                       .clip()
                       .cursor(Cursor::text)
                       .text({.size = 14, .line_height = kLine, .weight = Weight::normal})
                       .on_press([weak, window](PointerEvent& event) {
                           Entity<TextInput> self = weak.lock();
                           // Other buttons are left unstopped, for whoever else listens.
                           if (!self || event.button != PointerEvent::left) return;
                           if (auto in = window.lock()) in->focus(self->focus);
                           self.cell().value.press(event);
                           event.stop();
                       })
                       .on_drag([weak](PointerEvent& event) {
                           if (Entity<TextInput> self = weak.lock()) self.cell().value.drag(event);
                       })
                       .on_wheel([weak](WheelEvent& event) {
                           if (Entity<TextInput> self = weak.lock()) self.cell().value.wheel(event);
                       })
                       .child(std::move(field));
    root.extras().text_client = input.shared();
    return root;
}

std::span<const Binding> text_input_keys() {
    // The first must match the `key_context` set in `text_input`, or its keys wouldn't find the
    // field.
    static constexpr std::string_view kIn = "TextInput", kPicker = "Picker > TextInput";
    static constexpr Binding kKeys[] = {
        // Of all that has something to copy or to take back, as editors and tables.
        {"ctrl-a", "text_input::SelectAll", {}},
        {"ctrl-v", "text_input::Paste", {}},
        {"shift-insert", "text_input::Paste", {}},
        {"ctrl-c", "text_input::Copy", {}},
        {"ctrl-insert", "text_input::Copy", {}},
        {"ctrl-x", "text_input::Cut", {}},
        {"shift-delete", "text_input::Cut", {}},
        {"ctrl-z", "text_input::Undo", {}},
        {"shift-ctrl-z", "text_input::Redo", {}},
        {"ctrl-y", "text_input::Redo", {}},
        {"backspace", "text_input::Backspace", kIn},
        {"shift-backspace", "text_input::Backspace", kIn},
        {"delete", "text_input::Delete", kIn},
        {"left", "text_input::Left", kIn},
        {"right", "text_input::Right", kIn},
        {"shift-left", "text_input::SelectLeft", kIn},
        {"shift-right", "text_input::SelectRight", kIn},
        {"home", "text_input::Home", kIn},
        {"end", "text_input::End", kIn},
        {"shift-enter", "text_input::InsertBreak", kIn},
        {"enter", "text_input::Submit", kIn},
        {"alt-left", "text_input::WordLeft", kIn},
        {"alt-right", "text_input::WordRight", kIn},
        {"ctrl-left", "text_input::WordLeft", kIn},
        {"ctrl-right", "text_input::WordRight", kIn},
        {"shift-alt-left", "text_input::SelectWordLeft", kIn},
        {"shift-alt-right", "text_input::SelectWordRight", kIn},
        {"shift-ctrl-left", "text_input::SelectWordLeft", kIn},
        {"shift-ctrl-right", "text_input::SelectWordRight", kIn},
        {"cmd-left", "text_input::Home", kIn},
        {"cmd-right", "text_input::End", kIn},
        {"up", "text_input::Up", kIn},
        {"down", "text_input::Down", kIn},
        {"shift-up", "text_input::SelectUp", kIn},
        {"shift-down", "text_input::SelectDown", kIn},
        {"shift-home", "text_input::SelectHome", kIn},
        {"shift-end", "text_input::SelectEnd", kIn},
        {"ctrl-home", "text_input::Home", kIn},
        {"ctrl-end", "text_input::End", kIn},
        {"shift-ctrl-home", "text_input::SelectHome", kIn},
        {"shift-ctrl-end", "text_input::SelectEnd", kIn},
        {"shift-cmd-left", "text_input::SelectHome", kIn},
        {"shift-cmd-right", "text_input::SelectEnd", kIn},
        {"alt-backspace", "text_input::DeleteWordLeft", kIn},
        {"ctrl-backspace", "text_input::DeleteWordLeft", kIn},
        {"ctrl-delete", "text_input::DeleteWordRight", kIn},
        {"cmd-backspace", "text_input::DeleteToStart", kIn},
        {"ctrl-cmd-space", "text_input::ShowCharacterPalette", kIn},
        {"up", "picker::PickUp", kPicker},
        {"down", "picker::PickDown", kPicker},
        {"left", "picker::PickLeft", kPicker},
        {"right", "picker::PickRight", kPicker},
        {"enter", "picker::PickEnter", kPicker},
    };
    // The table is static, so the span stays valid after the return.
    return kKeys;
}

}  // namespace zelk::ui
