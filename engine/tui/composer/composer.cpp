/*
 * Edits the prompt: it turns keys into changes of a text buffer, lays the text out and draws the
 * rows that fit. Composer only forwards to State, where the buffer, the layout, the recalled
 * prompts and the last killed text live together. Edits report through State::changed, which
 * resets the column for vertical moves and notes when something didn't fit. view stores the width
 * and height that later vertical moves use. Pastes and images stand in the text as placeholders
 * and are expanded when the content is taken.
 */
#include "engine/tui/composer/composer.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"
#include "base/text/width.h"
#include "base/trace/trace.h"
#include "engine/conversation/attach_image.h"
#include "engine/conversation/image.h"
#include "engine/tui/composer/motion.h"
#include "engine/tui/composer/prompt_history.h"
#include "engine/tui/composer/prompt_images.h"
#include "engine/tui/composer/text_buffer.h"
#include "engine/tui/composer/text_layout.h"
#include "engine/tui/render/theme.h"

namespace zelk::tui {
namespace {

using Kind = Key::Kind;

constexpr int kGutter = 2;
constexpr size_t kLongPaste = 1000;  // characters
constexpr size_t kMostPrompts = 100;

// Two placeholders are the same if they start at the same place and hold equal content: pastes by
// their text, images by the hash of the snapshot. A paste never equals an image.
bool is_same(const Placeholder& a, const Placeholder& b) {
    return a.start == b.start && (a.paste ? b.paste && *a.paste == *b.paste
                                          : b.image && a.image->snapshot_sha256 == b.image->snapshot_sha256);
}
bool is_same(const Passage& a, const Passage& b) {
    auto same = [](const Placeholder& x, const Placeholder& y) { return is_same(x, y); };
    return a.text == b.text && std::ranges::equal(a.placeholders, b.placeholders, same);
}

// Bytes of the form 10xxxxxx continue a UTF-8 character and aren't counted. The size is compared
// first because a text of at most 1000 bytes can't have more than 1000 characters, which spares
// the count for short pastes. 600 characters of two bytes pass the first test with 1200 and fail
// the second.
bool is_long(std::string_view paste) {
    return paste.size() > kLongPaste &&
           std::ranges::count_if(paste, [](char c) { return (c & 0xc0) != 0x80; }) > ptrdiff_t{kLongPaste};
}

// Text for a span: what the terminal would take for a command, or can't draw, doesn't reach it.
void append_drawable(std::string& out, std::string_view text) {
    // Invalid bytes become the replacement character. The control characters below 0x20 and from
    // 0x7f to 0x9f are dropped, which keeps escape sequences in a pasted text from acting on the
    // terminal.
    for (size_t at = 0; at < text.size();) {
        Utf8Step step = utf8_step(text, at);
        if (!step.valid)
            out += "\ufffd";
        else if (step.character >= 0x20 && (step.character < 0x7f || step.character >= 0xa0)) {
            out.append(text, at, step.size);
        }
        at += step.size;
    }
}

}  // namespace

struct Composer::State {
    TextBuffer buffer;
    TextLayout layout;
    int columns = 80, window = 1;
    size_t first_row{};
    std::optional<int> goal;  // the column that up and down keep to
    Passage killed;
    Remark remark;
    std::string copied;
    bool told_limit{};

    std::string workspace;
    std::optional<PromptSaver> saver;  // where prompts are remembered
    // True as long as there is nothing to read; use_history clears it, and read_saved then reads
    // once.
    bool saved_ones_read = true;
    std::vector<Passage> prompts;  // sent ones, the newest last
    // Index into `prompts` of the one that was recalled last. It stays when the person edits that
    // prompt, and recalling() tells the two cases apart by the buffer's revision.
    std::optional<size_t> shown_prompt;
    uint64_t recalled_revision{};
    // What was in the buffer before the first recall; it comes back behind the newest prompt.
    Passage draft;

    void lay_out() { layout.update(buffer, columns, kGutter); }
    bool recalling() const { return shown_prompt && buffer.revision() == recalled_revision; }

    // Says so once when an edit didn't fit.
    void changed(bool fitted) {
        goal.reset();
        // told_limit keeps a held key from repeating the remark. The next edit that fits clears
        // it, so a later failure is told again. Composer::insert also reads it as the result of
        // the edit.
        if (!fitted && !told_limit) {
            remark = {"input", "That edit exceeds the local prompt safety limit and was not applied.", true};
        }
        told_limit = !fitted;
    }

    void insert(std::string_view text) { changed(buffer.insert(text)); }

    void type(std::string_view text) {
        // If take_blank accepts the space, it isn't inserted a second time; the rest of the text
        // still is.
        if (text.starts_with(' ') && buffer.take_blank()) text.remove_prefix(1);
        insert(text);
    }

    // Tries the text as the path of an image first. An image that is too large gives a remark and
    // inserts nothing, while with any other failure to open it the text is pasted as it stands. A
    // long text becomes a placeholder instead of filling the composer.
    void paste(const std::string& text) {
        if (auto named = read_image_path(text)) {
            remark = {"images", {}, false};
            auto image = open_image(workspace, named->path, &remark.text);
            if (image) return changed(buffer.insert_image(std::move(*image)));
            if (image.error() == "ImageTooLarge") {
                remark = {"images", conversation::image_problem(image.error()), true};
                return;
            }
        }
        if (is_long(text))
            changed(buffer.insert_paste(text));
        else
            insert(text);
    }

    // False means that there was nothing to erase, and key() passes that on so the caller can use
    // the key for something else.
    bool erase(Motion motion) {
        TextRange range = doomed(buffer, motion);
        if (range.empty()) return false;
        buffer.erase(range);
        changed(true);
        return true;
    }

    // Unlike erase it counts as handled even when there is nothing to remove. The text is kept
    // before the erase, as it couldn't be read from the buffer afterwards, and an empty range
    // leaves the earlier one in place.
    bool kill(Motion motion) {
        TextRange range = doomed(buffer, motion);
        if (range.empty()) return true;
        killed = buffer.expanded(range);
        return erase(motion);
    }

    bool move(Motion motion, bool select) {
        goal.reset();
        // Relies on the order of Motion: the values up to word_right are taken as the sideways
        // ones.
        bool sideways = motion <= Motion::word_right;
        // Without shift a sideways move only gives up the selection and goes to its edge. With 3
        // to 7 selected, left puts the cursor at 3 and right at 7.
        if (TextRange range = buffer.selection(); sideways && !select && !range.empty()) {
            buffer.move(motion == Motion::left || motion == Motion::word_left ? range.start : range.end);
            return true;
        }
        buffer.move(moved(buffer, motion), select);
        return true;
    }

    bool move_to(size_t position, bool select) {
        goal.reset();
        buffer.move(position, select);
        return true;
    }

    // Moves by rows of the layout, not by lines of the text, so it lays out first. A single step
    // that can't go further first takes the cursor to the edge of the text, and only from there,
    // or while an unedited prompt is recalled, goes on to the history. Page moves and selections
    // stop at the edge.
    bool move_rows(int rows, bool select) {
        lay_out();
        bool page = rows != 1 && rows != -1;
        size_t row = layout.row_of(buffer.cursor()), last = layout.rows() - 1;
        // Both directions are limited before they are applied: row 2 with -5 gives 0, not a
        // wrapped size_t, and with 5 rows row 3 plus 4 gives 4.
        size_t target = rows < 0 ? row - std::min<size_t>(row, -rows) : std::min<size_t>(row + rows, last);
        if (target != row) {
            // The column is taken once at the start of a run of vertical moves. A short row in
            // between thus doesn't pull the cursor to the left for good.
            if (!goal) goal = layout.column_of(buffer, buffer.cursor());
            buffer.move(layout.position_at(buffer, target, *goal), select);
            return true;
        }
        goal.reset();
        if (page || select) return true;
        size_t edge = rows < 0 ? 0 : buffer.text().size();
        if (buffer.cursor() != edge && !recalling()) return move_to(edge, false);
        return recall(rows);
    }

    void read_saved() {
        // Marked as read before the attempt, so a failure is reported once and not tried again at
        // each key.
        if (std::exchange(saved_ones_read, true)) return;
        auto saved = read_prompts(workspace);
        if (!saved) {
            trace("history", "not read: {}", saved.error().name);
            // An earlier remark that still waits is kept; the trace has the failure in either
            // case.
            if (remark.text.empty())
                remark = {"history",
                          fmt::format("failed to load durable prompt history ({})", saved.error().name),
                          true};
            return;
        }
        for (std::string& text : *saved) prompts.push_back({std::move(text), {}});
    }

    void remember(Passage prompt, const conversation::UserContent& sent) {
        if (!saver || sent.text.empty()) return;
        // The saved prompts must be in the list before the new one is added, or they would count
        // as newer than it.
        read_saved();
        // Sending the same prompt twice in a row leaves one entry and also skips the save.
        if (!prompts.empty() && is_same(prompts.back(), prompt)) return;
        prompts.push_back(std::move(prompt));
        if (prompts.size() > kMostPrompts) prompts.erase(prompts.begin());
        // A prompt with images stays in the list of this session only; what is saved is text
        // alone.
        if (sent.images.empty()) saver->save(sent.text);
    }

    // Steps through the prompts, with -1 for older. The index one past the newest stands for the
    // draft. With three prompts, the first step back goes from 3 to 2 and keeps the draft; a step
    // forward from 2 reaches 3 and restores it. False means that there is nowhere to go.
    bool recall(int direction) {
        if (direction < 0) read_saved();
        if (!recalling() && buffer.text().empty()) shown_prompt.reset();  // cleared: a new beginning
        if (!shown_prompt && (direction > 0 || prompts.empty())) return false;
        size_t index = shown_prompt.value_or(prompts.size());
        // At the oldest prompt the key counts as handled and nothing changes. The check also keeps
        // the index from wrapping below zero.
        if (direction < 0 && index == 0) return true;
        if (!shown_prompt) draft = {buffer.text(), buffer.placeholders()};
        index += direction;
        bool back = index == prompts.size();
        // Images in a recalled prompt get new numbers from first_image on, whereas the draft comes
        // back as it was.
        buffer.set(back ? draft : number_images(prompts[index], buffer.first_image()));
        // Must be read after the set, as any later edit makes the revision differ and ends
        // recalling().
        recalled_revision = buffer.revision();
        shown_prompt.reset();
        if (!back) shown_prompt = index;
        changed(true);
        return true;
    }

    bool control(const Key& key) {
        bool select = key.shift;
        switch (key.character) {
            case 'a': return move(Motion::line_start, select);
            case 'b': return move(Motion::left, select);
            case 'd': return erase(Motion::right);
            case 'e': return move(Motion::line_end, select);
            case 'f': return move(Motion::right, select);
            case 'j': insert("\n"); return true;
            case 'k': return kill(Motion::line_end);
            case 'n': return recall(1);
            case 'u': return kill(Motion::line_start);
            case 'w': return kill(Motion::unix_word_left);
            case 'y':
                if (!killed.text.empty()) changed(buffer.insert(killed));
                return true;
            case '_':
                if (buffer.undo()) changed(true);
                return true;
        }
        return false;
    }

    bool with_super(const Key& key) {
        TextRange range = buffer.selection();
        switch (key.character) {
            // The first move puts the start of the selection at 0, and the second extends it to
            // the end.
            case 'a': buffer.move(0); return move_to(buffer.text().size(), true);
            case 'c':
            case 'x':
                if (range.empty()) return true;
                copied = buffer.expanded(range).text;
                // The copy is taken first, because the erase removes the selected text from the
                // buffer.
                if (key.character == 'x') erase(Motion::right);
                return true;
            case 'z':
                if (key.shift ? buffer.redo() : buffer.undo()) changed(true);
                return true;
        }
        return false;
    }

    bool arrow(const Key& key) {
        bool back = key.kind == Kind::up || key.kind == Kind::left;
        if (key.kind == Kind::up || key.kind == Kind::down) {
            if (key.super) return move(back ? Motion::text_start : Motion::text_end, key.shift);
            if (key.alt) {
                const std::string& text = buffer.text();
                size_t at = buffer.cursor();
                return move_to(back ? paragraph_up(text, at) : paragraph_down(text, at), key.shift);
            }
            return move_rows(back ? -1 : 1, key.shift);
        }
        if (key.super) return move(back ? Motion::line_start : Motion::line_end, key.shift);
        if (key.alt || key.ctrl) return move(back ? Motion::word_left : Motion::word_right, key.shift);
        return move(back ? Motion::left : Motion::right, key.shift);
    }

    // True means that the key was used up here. False leaves it to the caller, as with a plain
    // enter, which doesn't change the text.
    bool key(const Key& key) {
        switch (key.kind) {
            case Kind::text: type(key.text); return true;
            case Kind::paste: paste(key.text); return true;
            case Kind::paste_lost:
                remark = {"input", "The paste stopped before it finished, so zelk dropped it. Paste again.",
                          true};
                return true;
            case Kind::enter:
                if (!key.shift && !key.alt) return false;
                insert("\n");
                return true;
            case Kind::backspace:
                if (key.super) return kill(Motion::line_start);
                return erase(key.alt || key.ctrl ? Motion::word_left : Motion::left);
            case Kind::delete_:
                if (key.super) return kill(Motion::line_end);
                if (key.alt || key.ctrl) return erase(Motion::word_right);
                // With shift the key counts as handled but erases nothing.
                return key.shift || erase(Motion::right);
            case Kind::up:
            case Kind::down:
            case Kind::left:
            case Kind::right: return arrow(key);
            case Kind::home:
                return move(key.ctrl || key.super ? Motion::text_start : Motion::line_start, key.shift);
            case Kind::end:
                return move(key.ctrl || key.super ? Motion::text_end : Motion::line_end, key.shift);
            // Half a screen: the window is a third of it.
            case Kind::page_up: return move_rows(-(window * 3 / 2 + 1), key.shift);
            case Kind::page_down: return move_rows(window * 3 / 2 + 1, key.shift);
            case Kind::control: return control(key);
            case Kind::alt:
                if (key.character == 'b') return move(Motion::word_left, key.shift);
                if (key.character == 'f') return move(Motion::word_right, key.shift);
                return key.character == 'd' && erase(Motion::word_right);
            case Kind::super: return with_super(key);
            default: return false;
        }
    }
};

Composer::Composer(std::string workspace) : state_(std::make_unique<State>()) {
    state_->workspace = std::move(workspace);
}
Composer::~Composer() = default;
Composer::Composer(Composer&&) noexcept = default;
Composer& Composer::operator=(Composer&&) noexcept = default;

bool Composer::key(const Key& key) { return state_->key(key); }

bool Composer::empty() const { return shown().empty(); }
bool Composer::recalling() const { return state_->recalling(); }
std::string Composer::text() const { return state_->buffer.expanded(); }
const std::string& Composer::shown() const { return state_->buffer.text(); }
size_t Composer::cursor() const { return state_->buffer.cursor(); }

void Composer::set_text(std::string text) {
    state_->buffer.set({std::move(text), {}});
    state_->shown_prompt.reset();
    state_->changed(true);
}

bool Composer::insert(std::string_view text) {
    state_->insert(text);
    return !state_->told_limit;
}

void Composer::replace(size_t start, size_t end, std::string_view with) {
    state_->changed(state_->buffer.replace({start, end}, with, start + with.size()));
}

bool Composer::attach(conversation::ImageAttachment image) {
    state_->changed(true);
    return state_->buffer.insert_image(std::move(image));
}

void Composer::number_images_from(uint64_t number) { state_->buffer.number_images_from(number); }

// If the content can't be made, TRY returns before anything is remembered or cleared, and the
// draft stays. After a success the order counts: remember reads the buffer that set_text empties.
Result<conversation::UserContent> Composer::take() {
    State& s = *state_;
    s.remark = {"images", {}, false};
    auto content = TRY(prompt_content(s.buffer, s.workspace, s.remark.text));
    s.remember({shown(), s.buffer.placeholders()}, content);
    for (const conversation::ImageAttachment& image : content.images)
        s.buffer.number_images_from(std::max(s.buffer.first_image(), image.id + 1));
    set_text({});
    return content;
}

std::vector<std::pair<std::string, std::shared_ptr<const std::string>>> Composer::pastes() const {
    std::vector<std::pair<std::string, std::shared_ptr<const std::string>>> pastes;
    for (const Placeholder& one : state_->buffer.placeholders())
        if (one.paste) pastes.emplace_back(shown().substr(one.start, one.end - one.start), one.paste);
    return pastes;
}

// Clears a command that was carried out. With `behind` it followed other text, and only that many
// bytes are cut from the end. Otherwise the images are kept for the next prompt and all else goes.
void Composer::take_command(const std::string& line, size_t behind) {
    State& s = *state_;
    // The list of this session keeps the line as it was typed; only the redacted text goes to the
    // saver.
    s.remember({line, {}}, {.text = redact_secrets(line)});  // such as --env API_KEY=…
    if (behind) {
        const size_t end = s.buffer.text().size();
        s.buffer.erase({end - std::min(behind, end), end});
        return s.changed(true);
    }
    Passage images;
    for (const Placeholder& placeholder : s.buffer.placeholders()) {
        if (!placeholder.image) continue;
        const size_t start = images.text.size();
        images.text += conversation::image_label(placeholder.number);
        images.placeholders.push_back(placeholder);
        // The placeholders are copied from the old text, so their ranges must be set anew to where
        // the labels now stand.
        images.placeholders.back().start = start;
        images.placeholders.back().end = images.text.size();
        images.placeholders.back().blank_after = true;
        images.text += ' ';
    }
    s.buffer.set(std::move(images));
    s.shown_prompt.reset();
    s.changed(true);
}

std::string Composer::words() const {
    const TextBuffer& buffer = state_->buffer;
    Passage passage = buffer.expanded({0, buffer.text().size()});
    // Goes from the last image to the first, so that each erase leaves the positions of those
    // still to come unchanged.
    for (auto image = passage.placeholders.rbegin(); image != passage.placeholders.rend(); ++image)
        passage.text.erase(image->start, image->end - image->start);
    return std::string(trim(passage.text));
}

std::vector<conversation::ImageAttachment> Composer::images() const {
    std::vector<conversation::ImageAttachment> images;
    for (const Placeholder& placeholder : state_->buffer.placeholders())
        if (placeholder.image) images.push_back(*placeholder.image);
    return images;
}

void Composer::drop_images() {
    TextBuffer& buffer = state_->buffer;
    for (size_t i = buffer.placeholders().size(); i-- > 0;) {
        // A copy, since the erase changes the list that it comes from. The list is walked from the
        // end for the same reason. blank_after adds 1 to the range when a space belongs to the
        // image.
        const Placeholder placeholder = buffer.placeholders()[i];
        if (placeholder.image) buffer.erase({placeholder.start, placeholder.end + placeholder.blank_after});
    }
}

// Appends behind what has been written since, with an empty line between, so neither text is lost.
void Composer::put_back(const conversation::UserContent& prompt) {
    TextBuffer& buffer = state_->buffer;
    buffer.move(buffer.text().size());
    if (!buffer.text().empty()) buffer.insert("\n\n");
    state_->changed(buffer.insert(to_passage(prompt)));
}

Composer::Remark Composer::take_remark() {
    State& s = *state_;
    if (std::string failure = s.saver ? s.saver->take_failure() : "";
        !failure.empty() && s.remark.text.empty())
        return {"history", "failed to save input history (" + failure + "); submission continued", true};
    return std::exchange(s.remark, {});
}
std::string Composer::take_copied() { return std::exchange(state_->copied, {}); }

Composer::View Composer::view(int columns, int max_rows, const Theme& theme,
                              std::string_view suggestion) const {
    // The method is const, yet it stores the size, the layout and the first row through the
    // pointer. The next key that moves by rows works with these values.
    State& s = *state_;
    s.columns = columns;
    s.window = std::max(max_rows, 1);
    s.lay_out();
    size_t rows = std::min<size_t>(s.layout.rows(), s.window);
    size_t cursor_row = s.layout.row_of(s.buffer.cursor());
    // Scrolls only as far as the cursor needs. With 5 rows shown, the cursor in row 9 and a first
    // row of 2, the first row becomes 5. The outer min pulls it back when the text got shorter, so
    // no rows at the bottom stay empty.
    s.first_row = std::min(std::clamp(s.first_row, cursor_row - std::min(cursor_row, rows - 1), cursor_row),
                           s.layout.rows() - rows);

    View view;
    view.cursor.row = static_cast<int>(cursor_row - s.first_row);
    view.cursor.column =
        std::clamp(s.layout.column_of(s.buffer, s.buffer.cursor()) + kGutter, 0, std::max(columns - 1, 0));
    TextRange selected = s.buffer.selection();
    for (size_t row = s.first_row; row < s.first_row + rows; row++) {
        Line line;
        // The arrow tells that there are rows above the first one shown. In a single column there
        // is only room for the bar.
        const char* gutter = columns == 1 ? "┃" : row == s.first_row && row > 0 ? "┃↑" : "┃ ";
        if (columns > 0) line.push_back({gutter, theme.card_marker, {}});
        for (const TextCell& cell : s.layout.cells(s.buffer, row)) {
            int room = columns - kGutter - cell.column;
            // A cell that doesn't fit ends the row, but a label is cut to the room that is left.
            // Without columns this stops at the first cell, so line.back() is never reached on an
            // empty line.
            if (room <= 0 || (cell.width > room && !cell.label)) break;
            Style style = cell.label ? theme.selected_completion : theme.text;
            if (cell.start >= selected.start && cell.end <= selected.end && !selected.empty())
                style.inverse = true;
            // Cells of one style share a span. The first cell always starts one, or its text would
            // end up in the gutter.
            if (line.size() == 1 || line.back().style != style) line.push_back({{}, style, {}});
            std::string_view bytes = std::string_view(shown()).substr(cell.start, cell.end - cell.start);
            if (cell.label)
                line.back().text += fit_columns(shown_label(shown(), *cell.label), room);
            else if (bytes == "\t")
                line.back().text.append(cell.width, ' ');
            else
                append_drawable(line.back().text, fit_columns(bytes, room));
        }
        // The suggestion is drawn whole or not at all: with 80 columns and the cursor at 70 it may
        // be 9 wide.
        if (row == cursor_row && display_width(suggestion) < columns - view.cursor.column)
            line.push_back({std::string(suggestion), theme.dim, {}});
        view.rows.push_back(std::move(line));
    }
    return view;
}

// Does nothing if history is in that state already. Turning it off drops the saver but not the
// prompts in memory; turning it on leaves the reading to the first recall or remembered prompt.
void Composer::use_history(bool on) {
    if (on == state_->saver.has_value()) return;
    state_->saver.reset();
    if (!on) return;
    state_->saver.emplace(state_->workspace);
    state_->saved_ones_read = false;
}

}  // namespace zelk::tui
