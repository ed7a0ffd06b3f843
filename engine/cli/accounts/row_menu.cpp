/*
 * Lets the user pick one row of a list in a raw terminal. choose_row switches the input to raw,
 * writes the question and loops: it waits for bytes or for the decoder's deadline, turns them into
 * keys and hands each to RowMenu::take, which moves the highlight, edits the search or yields a
 * choice. RowMenu remembers the rows it drew last, so that the next draw can climb over them and
 * erase them. What is shown goes through a list of label indexes, so the answer is a place in the
 * caller's own list.
 */
#include "engine/cli/accounts/row_menu.h"

#include <fmt/format.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>

#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/text/width.h"
#include "engine/cli/accounts/raw_input.h"
#include "engine/cli/console.h"
#include "engine/tui/input/key_decoder.h"

namespace zelk::cli {
namespace {

using tui::Key;

winsize terminal_size() {
    winsize size{};
    (void)::ioctl(STDOUT_FILENO, TIOCGWINSZ, &size);
    // A failed ioctl leaves the zeroes of the initializer, so it ends in the same fallback as a
    // terminal that reports no size.
    if (size.ws_col == 0) size.ws_col = 80;
    if (size.ws_row == 0) size.ws_row = 24;
    return size;
}

// The rows that the text takes in a terminal of that width, which moves a wide character as a whole.
int rows_of(std::string_view text, int columns) {
    int rows = 1, used = 0;
    for (size_t at = 0; at < text.size();) {
        const WidthStep step = width_step(text, at);
        // A step of no size would leave `at` where it is and loop forever.
        if (step.size == 0) break;
        // With 10 columns, a two-column character at `used` 9 would end at 11, so it opens the
        // next row and leaves `used` at 2. The test for `used > 0` keeps a character wider than
        // the whole terminal from adding an empty row before it.
        if (used > 0 && used + step.columns > columns) {
            ++rows;
            used = 0;
        }
        used += step.columns;
        at += step.size;
    }
    return rows;
}

// Rows to move through with the arrows, which are drawn again in their place.
class RowMenu {
public:
    RowMenu(std::vector<std::string> labels, size_t highlighted, bool searches)
        : labels_(std::move(labels)), highlighted_(highlighted), searches_(searches) {
        // An empty typed_ is contained in every label, so this first search fills found_ with all
        // of them; draw and take rely on that.
        search();
    }

    Result<void> draw() {
        const winsize size = terminal_size();
        const int columns = size.ws_col;
        std::string out;
        if (!drawn_.empty()) {
            int rows = 0;
            // The old rows are measured at the present width, as the window may have been resized
            // since: a row of 79 single columns drawn at 80 takes two rows once the terminal is 40
            // wide, and the cursor must go up by both.
            for (const std::string& row : drawn_) rows += rows_of(row, columns);
            out = fmt::format("\x1b[{}A\r\x1b[J", rows);
        }
        drawn_.clear();
        auto draw_row = [&](std::string_view row) {
            drawn_.push_back(one_line(row, std::max(columns - 1, 1)));
            out += "\x1b[2K" + drawn_.back() + "\n";
        };
        if (searches_) draw_row("  Search: " + typed_);
        // What has left the screen at its top can't be drawn again.
        const size_t shown =
            std::min(found_.size(), static_cast<size_t>(std::max(size.ws_row - 1 - searches_, 1)));
        // Keeps the highlight near the middle and the window inside the list. With 20 found and 10
        // shown, highlight 12 starts at 7, highlight 2 at 0 and highlight 19 at 10. The inner min
        // keeps the unsigned subtraction from wrapping.
        const size_t first =
            std::min(highlighted_ - std::min(highlighted_, shown / 2), found_.size() - shown);
        for (size_t i = first; i < first + shown; ++i)
            draw_row((i == highlighted_ ? "  › " : "    ") +
                     (searches_ ? labels_[found_[i]] : fmt::format("{}. {}", i + 1, labels_[i])));
        return write_out(out);
    }

    // The chosen row, once there is one.
    Result<std::optional<size_t>> take(const Key& key) {
        if (key.kind == Key::Kind::enter && found_.empty()) return std::nullopt;
        // highlighted_ counts among the found rows: if the search leaves labels 3 and 7, highlight
        // 1 answers 7.
        if (key.kind == Key::Kind::enter) return found_[highlighted_];
        if (key.kind == Key::Kind::escape || key.is(Key::Kind::control, 'c') ||
            key.is(Key::Kind::control, 'd'))
            return fail("NothingChosen");
        // This comes before the digits below, so in a searching menu a digit is part of the search
        // and picks nothing.
        if (searches_ && (key.kind == Key::Kind::text || key.kind == Key::Kind::backspace)) {
            // Backspace asks for a prefix of at most one byte less; the test for an empty text
            // keeps 0 - 1 from wrapping.
            if (key.kind == Key::Kind::text)
                typed_ += key.text;
            else
                typed_ = utf8_prefix(typed_, typed_.empty() ? 0 : typed_.size() - 1);
            // The old place may lie past the end of the new, shorter list.
            highlighted_ = 0;
            search();
            TRY(draw());
            return std::nullopt;
        }
        if (found_.empty()) return std::nullopt;
        const size_t last = found_.size() - 1;
        // A digit picks its row at once, without enter: '3' answers 2. Rows from the tenth on need
        // the arrows, and a digit past the last row is ignored.
        if (key.kind == Key::Kind::text && key.text.size() == 1 && key.text[0] >= '1' && key.text[0] <= '9') {
            const size_t row = static_cast<size_t>(key.text[0] - '1');
            return row <= last ? std::optional(row) : std::nullopt;
        }
        if (key.kind != Key::Kind::up && key.kind != Key::Kind::down) return std::nullopt;
        if (key.kind == Key::Kind::up)
            highlighted_ = highlighted_ == 0 ? last : highlighted_ - 1;
        else
            highlighted_ = highlighted_ == last ? 0 : highlighted_ + 1;
        TRY(draw());
        return std::nullopt;
    }

private:
    // Keeps the order of the labels. Case is ignored for ASCII letters only.
    void search() {
        found_.clear();
        for (size_t i = 0; i < labels_.size(); ++i)
            if (lower_ascii(labels_[i]).contains(lower_ascii(typed_))) found_.push_back(i);
    }

    std::vector<std::string> labels_, drawn_;
    std::vector<size_t> found_;  // of the labels, by what was typed
    std::string typed_;
    size_t highlighted_;  // of those that were found
    const bool searches_;
};

}  // namespace

// `highlighted` must be below the number of labels: enter looks it up without a check.
Result<size_t> choose_row(std::string_view question, std::vector<std::string> labels, size_t highlighted,
                          const Cancel& cancel, bool searches) {
    const RawInput raw(RawInput::Earlier::drop);
    if (!raw) return fail(has_hung_up(STDIN_FILENO) ? "TerminalHungUp" : "NotATerminal");
    TRY(write_out(question));
    RowMenu menu(std::move(labels), highlighted, searches);
    TRY(menu.draw());
    tui::KeyDecoder decoder;
    for (;;) {
        std::vector<Key> keys;
        // The wait ends when the decoder is due, so that pause() can settle bytes that may start a
        // longer sequence, such as a lone escape, which also begins an arrow key.
        auto ready = wait_for_fd(STDIN_FILENO, POLLIN, decoder.due(), cancel);
        if (!ready && ready.error() != "Timeout") return std::unexpected(ready.error());
        if (!ready) {
            keys = decoder.pause();
        } else {
            char bytes[512];
            const ssize_t got = ::read(STDIN_FILENO, bytes, sizeof bytes);
            if (got < 0 && errno == EINTR) continue;
            if (got <= 0) return fail("TerminalHungUp");
            keys = decoder.read({bytes, static_cast<size_t>(got)});
        }
        // The first key that chooses ends the menu; keys after it in the same batch are dropped.
        for (const Key& key : keys)
            if (auto chosen = TRY(menu.take(key))) return *chosen;
    }
}

}  // namespace zelk::cli
