/*
 * Turns the output of a program into a grid of cells. feed() puts back the bytes of a character
 * that was cut, gathers a synchronized update until its end, and gives the rest to parse(), which
 * keeps its state between calls. Text goes on to print_letters() or print(), finished sequences to
 * escape(), run() or end_string(), and these change the current page. `last` remembers where the
 * latest character stands, so that bytes that come later can still lengthen it; controls and
 * escape sequences clear it. Answers gather in `replies` until they are taken.
 */
#include "engine/terminal/vt/vt_screen.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "base/text/utf8.h"
#include "base/text/width.h"
#include "engine/terminal/sgr.h"
#include "engine/terminal/vt/screen_data.h"

namespace zelk::terminal {
namespace {

// All four count bytes, not characters: one string sequence, an update held back, answers not yet
// taken, and the marks of one cell.
constexpr size_t kMostString = 4096, kMostHeld = 1 << 20, kMostReplies = 4096, kMostMarks = 64;
// What "`" to "~" stand for in the character set with which programs draw frames.
constexpr std::u32string_view kDrawn = U"◆▒␉␌␍␊°±␤␋┘┐┌└┼⎺⎻─⎼⎽├┤┴┬│≤≥π≠£·";
constexpr std::string_view kEndOfUpdate = "\x1b[?2026l";

}  // namespace

// Adds to the stored data what only the running screen needs: the receiver of sequences not
// handled here, and a row of cells made ready in the current pen. reset() replaces the whole
// object, so a field that has to outlive a reset must be carried over there.
struct VtScreen::State : ScreenData {
    explicit State(const Options& wanted) : ScreenData(wanted) { set_tabs(0); }

    std::function<void(std::string_view)> other;
    std::vector<VtCell> pen_line;
    size_t pen_cells{};  // of it, that are as the pen is

    // Wiped cells take the background of the pen but not its link or the rest of its style, so
    // erasing paints with the colour set before.
    VtCell blank() const { return {.style = {.background = page.pen.style.background}}; }
    int columns() const { return page.grid.columns(); }
    int rows() const { return page.grid.rows(); }

    // Stops stand at 8, 16, 24 and so on, none at column 0. A resize passes the old width as
    // `from`, so the stops a program set in the old columns stay.
    void set_tabs(int from) {
        tabs.resize(columns());
        for (int i = from; i < columns(); ++i) tabs[i] = i > 0 && i % 8 == 0;
    }

    std::string text_of(std::span<const VtCell> cells) const {
        std::string out;
        size_t end = 0;
        for (const VtCell& cell : cells) {
            // The right half of a wide character has width 0; its left half has already given the
            // text.
            if (cell.width == 0) continue;
            append_utf8(out, cell.character);
            out += marks.text(cell.marks);
            // Blanks at the end of a row are cut off, while those between words stay: `end` moves
            // only behind characters that are no space.
            if (cell.character != U' ') end = out.size();
        }
        out.resize(end);
        return out;
    }

    // ---- scrolling

    void scroll_up(int top, int end, int count) {
        // Rows count as gone only if they leave the top of the main page; `primary` is set while
        // the alternate one is shown. With a region of 24 rows from the top, a count of 100 adds
        // 24. The texts must be read before the grid scrolls, because the rows hold something else
        // afterwards.
        if (top == 0 && !primary) rows_gone += static_cast<uint64_t>(std::min(count, end));
        if (top == 0 && !primary && options.scrollback > 0) {
            for (int i = 0; i < std::min(count, end); ++i) {
                scrollback.push_back(text_of(page.grid.row(i)));
                if (scrollback.size() > options.scrollback) scrollback.pop_front();
            }
        }
        page.grid.scroll_up(top, end, count, blank());
    }

    // Text that is wiped away is gone as if it had scrolled out. A program in the alternate screen only
    // paints.
    void count_wiped(int from, int to) {
        if (primary) return;
        for (int i = from; i < to; ++i) {
            const std::span<const VtCell> cells = page.grid.row(i);
            // Adds 1 for a row with anything beyond blanks and 0 for an empty one. It must look
            // before the cells are erased.
            rows_gone += std::ranges::any_of(cells, [](const VtCell& cell) { return cell.character > U' '; });
        }
    }

    // At the end of the region the region scrolls, elsewhere the cursor goes down. Below the
    // region, in the last row of the screen, nothing happens: with a region of rows 0 to 9, a
    // cursor in row 23 of 24 stays there.
    void line_feed() {
        if (page.row == page.end - 1)
            scroll_up(page.top, page.end, 1);
        else if (page.row < rows() - 1)
            ++page.row;
    }

    // ---- printing

    void control(char c) {
        // A mark that comes after a control must not land on the character before it.
        last.reset();
        if (c == '\b' || c == '\t' || c == '\n' || c == '\r') page.wraps_next = false;
        if (c == '\b') page.column = std::max(page.column - 1, 0);
        if (c == '\r' || (c == '\n' && options.line_feed_returns)) page.column = 0;
        if (c == '\n') line_feed();
        if (c == '\t') tab();
        // Shift out chooses the second character set, shift in the first; draws[set] tells whether
        // that one draws frames.
        if (c == 0x0e || c == 0x0f) set = c == 0x0e;
    }

    void tab() {
        // Moves first and looks then, so a cursor on a stop goes on to the next: from 8 to 16.
        // Without a further stop it ends in the last column.
        while (page.column < columns() - 1 && !tabs[++page.column]) {}
    }

    void add_marks(VtCell& cell, std::string_view text) {
        // Texts in the pool are shared between cells, so longer marks are a new text and never
        // change the old one. This is a copy, because collect_texts() may throw away what
        // marks.text() looks at. When the marks grow past the limit or the pool has no room, the
        // cell keeps those it had.
        std::string all = std::string(marks.text(cell.marks)) + std::string(text);
        if (all.size() > kMostMarks) return;
        if (marks.full()) collect_texts();
        if (uint32_t number = marks.add(all)) cell.marks = number;
    }

    // The start of a row as the pen would fill it: to copy from there is faster than to write each cell.
    std::span<const VtCell> line_of_pen(size_t size) {
        if (pen_line.size() < size) pen_line.resize(std::max(size, static_cast<size_t>(columns())));
        // As long as link and style stay the same, the cells made earlier serve again. Another pen
        // rewrites only the first cell and sets the count to 1; the loop below then copies it as
        // far as this call needs.
        if (pen_cells == 0 || pen_line[0].link != page.pen.link || pen_line[0].style != page.pen.style) {
            pen_line[0] = {.link = page.pen.link, .style = page.pen.style};
            pen_cells = 1;
        }
        for (; pen_cells < size; ++pen_cells) pen_line[pen_cells] = pen_line[0];
        return std::span(pen_line).first(size);
    }

    // Plain letters, which most output is, as far as nothing that follows can belong to them. Returns how
    // many.
    size_t print_letters(std::string_view text) {
        // Without wrapping, with inserting or with the set for frames each character needs the
        // full treatment, so take_text() goes on to print().
        if (!page.wraps || page.inserts || draws[set]) return 0;
        size_t size = 0;
        while (size < text.size() && text[size] >= ' ' && text[size] < 0x7f) ++size;
        // The last letter is left to print(), which sets `last`, when a mark may still follow it:
        // "abc" at the end of the text gives 2, while "abc\r" gives 3.
        if (size > 0 && (size == text.size() || static_cast<unsigned char>(text[size]) >= 0x80)) --size;
        if (size == 0) return 0;
        const auto line = line_of_pen(std::min(size, static_cast<size_t>(columns())));
        for (size_t at = 0; at < size;) {
            if (page.wraps_next) page.column = 0, page.wraps_next = false, line_feed();
            // At least 1, since a full row has just been wrapped. With 80 columns, 200 letters
            // from column 0 on go out as 80, 80 and 40.
            const size_t room = static_cast<size_t>(columns() - page.column);
            const size_t count = std::min(size - at, room);
            const auto cells = page.grid.part(page.row, page.column, static_cast<int>(count));
            // A width of 0 or 2 means half of a wide character, whose other half may lie outside
            // the part that is overwritten.
            for (size_t i = 0; i < count; ++i)
                if (cells[i].width != 1)
                    page.grid.release(page.row, page.column + static_cast<int>(i), blank());
            std::ranges::copy(line.first(count), cells.begin());
            for (size_t i = 0; i < count; ++i) cells[i].character = static_cast<unsigned char>(text[at + i]);
            at += count;
            advance(static_cast<int>(count));
        }
        last.reset();
        // For the control function `b`, which repeats the character printed last.
        repeated = static_cast<unsigned char>(text[size - 1]);
        return size;
    }

    // One character with all that belongs to it.
    void print(std::string_view cluster, int width) {
        Utf8Step first = utf8_step(cluster);
        if (width == 0) {
            // A mark takes no column of its own. With no character to stand on, it is dropped.
            if (last) add_marks(page.grid.row(last->row)[last->column], cluster);
            return;
        }
        // If the character before ends in a joiner, its column is kept, so that unite() can try
        // the two as one emoji when more bytes come.
        const int joined = last && last->row == page.row && ends_joined(last->column) ? last->column : -1;
        last.reset();
        // On a screen of one column a wide character has no place, and the writes below would go
        // past the end of the row.
        if (width > columns()) return;
        if (page.wraps_next && page.wraps) page.column = 0, line_feed();
        page.wraps_next = false;
        // A wide character does not fit into the last column: with 80 columns, 79 + 2 is 81. It
        // goes to the next row or, without wrapping, back to column 78.
        if (page.column + width > columns()) {
            if (page.wraps)
                page.column = 0, line_feed();
            else
                page.column = columns() - width;
        }
        VtCell empty = blank();
        auto row = page.grid.row(page.row);
        // After a wrap the cursor is at column 0 and no column lies before it, so `joined` becomes
        // -1 and the two rows are not united.
        Last now{page.column, page.row, {}, joined < page.column ? joined : -1};
        if (width == 1 && page.column == columns() - 1) {
            // A character in the last column may still grow to two columns and then has to leave.
            // These are the last two cells as they were before it, for extend() to put back.
            now.before = {columns() > 1 ? row[columns() - 2] : VtCell{}, row[columns() - 1]};
        }
        if (page.inserts) page.grid.insert(page.row, page.column, width, empty);
        for (int i = 0; i < width; ++i) page.grid.release(page.row, page.column + i, empty);
        VtCell& cell = row[page.column];
        // Bytes that are no UTF-8 show as the replacement character.
        repeated = first.valid ? first.character : U'\uFFFD';
        cell = {.character = repeated,
                .link = page.pen.link,
                .style = page.pen.style,
                .width = static_cast<uint8_t>(width)};
        // The right half has the link and style of the left one, but width 0 and no character. It
        // is copied before the marks are added, so that they belong to the left half alone.
        if (width == 2) {
            row[page.column + 1] = cell;
            row[page.column + 1].character = 0;
            row[page.column + 1].width = 0;
        }
        if (cluster.size() > first.size) add_marks(cell, cluster.substr(first.size));
        last = now;
        advance(width);
    }

    // The cursor never leaves the row: behind the last column it stays on it, and `wraps_next`
    // puts the wrap off until another character comes. So 80 letters and "\r\n" in a row of 80
    // leave no empty row behind.
    void advance(int width) {
        page.column += width;
        if (page.column < columns()) return;
        page.column = columns() - 1;
        page.wraps_next = page.wraps;
    }

    // Gives back the bytes of a character with its marks, to be measured again with more behind
    // them. The column is in the row of `last`, which must be set.
    std::string text_at(int column) {
        const VtCell& cell = page.grid.row(last->row)[column];
        std::string text;
        append_utf8(text, cell.character);
        return text += marks.text(cell.marks);
    }
    bool ends_joined(int column) { return text_at(column).ends_with("\u200d"); }

    // Two emoji that turn out to be one with what comes now. Returns how many bytes did.
    size_t unite(std::string_view text) {
        // Measures the joined character, the last one and the next bytes as one text. Only when
        // its first cluster reaches into the new bytes are they one; otherwise nothing has changed
        // yet and extend() goes on with the last character alone.
        std::string cluster = text_at(last->joined) + text_at(last->column);
        const size_t old = cluster.size();
        cluster += text.substr(0, 16);
        const WidthStep step = width_step(cluster, 0);
        if (step.size <= old) return 0;
        // Erases to just behind the last character. In a full row the cursor still stands on the
        // last cell, and `wraps_next` adds the missing 1: with 80 columns, 79 + 1 is 80.
        page.grid.erase(last->row, last->joined, page.column + page.wraps_next, blank());
        page.column = last->joined;
        page.wraps_next = false;
        last.reset();
        print(std::string_view(cluster).substr(0, step.size), step.columns);
        return step.size - old;
    }

    // Bytes that make the last character a longer one, as with an emoji that came in two pieces. Returns how
    // many did.
    size_t extend(std::string_view text) {
        if (last->joined >= 0 && last->row == page.row)
            if (size_t taken = unite(text)) return taken;
        VtCell& cell = page.grid.row(last->row)[last->column];
        std::string cluster = text_at(last->column);
        size_t old = cluster.size();
        cluster += text.substr(0, 16);
        WidthStep step = width_step(cluster, 0);
        // Nothing new belongs to the character, so the caller prints the bytes as one of their
        // own.
        if (step.size <= old) return 0;
        cluster.resize(step.size);
        // The bytes up to `old` are on the screen already and must not count as taken. For "e" and
        // then the two bytes of U+0301, `old` is 1, the cluster has 3 bytes, and 2 are added as
        // marks.
        std::string_view added = std::string_view(cluster).substr(old);
        if (step.columns <= cell.width) {
            add_marks(cell, added);
        } else if (last->before && last->row == page.row) {
            // The character stood in the last column and is now too wide for it. The cells it
            // covered come back, and `wraps_next` sends print() to the next row; without wrapping
            // print() steps back one column instead.
            auto row = page.grid.row(page.row);
            if (columns() > 1) row[columns() - 2] = (*last->before)[0];
            row[columns() - 1] = (*last->before)[1];
            page.wraps_next = page.wraps;
            print(cluster, step.columns);
        } else if (last->row == page.row && last->column == page.column - 1) {
            // The character takes the cell under the cursor as its right half. If it stands in
            // column 10, the cursor is in 11, which is emptied and becomes the half, and advance()
            // moves on to 12.
            if (page.inserts) page.grid.insert(page.row, page.column, 1, blank());
            page.grid.release(page.row, page.column, blank());
            cell.width = 2;
            add_marks(cell, added);
            VtCell& second = page.grid.row(page.row)[page.column];
            second = cell;
            second.character = 0;
            second.width = 0;
            second.marks = 0;
            advance(1);
        } else {
            add_marks(cell, added);
        }
        return added.size();
    }

    // ---- texts that cells refer to

    void collect_texts() {
        // A collection gives texts new numbers, so whatever holds a number across it has to be
        // visited, or it would refer to some other text. A new field that keeps a cell, a mark or
        // a link needs a visit here.
        auto cells = [&](auto&& visit) {
            for (VtCell& cell : page.grid.cells()) visit(cell);
            if (primary) {
                for (VtCell& cell : primary->grid.cells()) visit(cell);
            }
            if (last && last->before) {
                for (VtCell& cell : *last->before) visit(cell);
            }
        };
        marks.collect([&](const TextPool::Visit& visit) { cells([&](VtCell& cell) { visit(cell.marks); }); });
        links.collect([&](const TextPool::Visit& visit) {
            cells([&](VtCell& cell) { visit(cell.link); });
            // A link in a pen may not be in any cell yet, as when nothing has been printed since
            // it was set. Saved pens can bring theirs back, in the page set aside too.
            for (Page* each : {&page, primary ? &*primary : nullptr}) {
                if (!each) continue;
                visit(each->pen.link);
                if (each->saved) visit(each->saved->pen.link);
            }
        });
    }

    void set_link(std::string_view rest) {  // "parameters;address"
        size_t middle = rest.find(';');
        if (middle == rest.npos) return;
        // An empty address ends the link: "]8;;" arrives here as ";".
        if (middle + 1 == rest.size()) {
            page.pen.link = 0;
            return;
        }
        if (links.full()) collect_texts();
        // Parameters are kept with the address, so the same address with other parameters is
        // another link; VtScreen::link() cuts them off. Without room the number is 0, which means
        // no link.
        page.pen.link = links.add(rest);
    }

    // ---- the parser

    void reset_parser() {
        in = In::text;
        number = 0;
        any_number = false;
        marker = 0;
        between.clear();
        string.clear();
        string_escape = false;
        numbers.fill(0);
    }

    // Returns how much it took: it stops behind the start of a synchronized update.
    size_t parse(std::string_view bytes) {
        // The state is in the object, so a sequence may be split anywhere, as into "\x1b[3" and
        // "1m". Only a character of text that is cut goes to `pending`.
        size_t at = 0;
        while (at < bytes.size()) {
            char c = bytes[at];
            if (c == 0x18 || c == 0x1a) {  // CAN and SUB break off whatever it was
                reset_parser();
                last.reset();
                ++at;
                continue;
            }
            // ESC begins a new sequence wherever it stands; in a string it may begin its end.
            if (c == 0x1b && in != In::string) {
                reset_parser();
                last.reset();
                in = In::escape;
                ++at;
                continue;
            }
            switch (in) {
                case In::text: {
                    size_t taken = take_text(bytes.substr(at));
                    if (taken == 0) {
                        // feed() puts these bytes before the next ones, so all of them count as
                        // taken.
                        pending = bytes.substr(at);
                        return bytes.size();
                    }
                    at += taken;
                    break;
                }
                case In::escape: escape(c), ++at; break;
                case In::designation:
                    // Bytes from 0x20 to 0x2f are skipped and the sequence goes on. A control ends
                    // it without being taken, so the next round handles it as text.
                    if (c < 0x20 || c > 0x2f) in = In::text;
                    // "(" is for the first set and ")" for the second. "0" turns frames on,
                    // another final byte turns them off.
                    if (c >= 0x30 && (between == "(" || between == ")")) draws[between == ")"] = c == '0';
                    if (c >= 0x30 || (c >= 0x20 && c <= 0x2f)) ++at;
                    break;
                case In::control:
                    ++at;
                    // What follows the start of an update has to go to feed(), which holds it
                    // back.
                    if (control_byte(c) && updating) return at;
                    break;
                case In::string: string_byte(c), ++at; break;
            }
        }
        return at;
    }

    // One character or control; 0 when the text ends within it.
    size_t take_text(std::string_view text) {
        auto c = static_cast<unsigned char>(text[0]);
        if (c < 0x20 || c == 0x7f) {
            control(text[0]);
            return 1;
        }
        if (c >= 0x80) {
            // The first byte tells the length: 0xe2 announces 3 bytes. Those from 0x80 to 0xc1
            // cannot begin a character and are taken alone.
            size_t size = c >= 0xf0 ? 4 : c >= 0xe0 ? 3 : c >= 0xc2 ? 2 : 1;
            bool cut = text.size() < size &&
                       std::ranges::all_of(text.substr(1), [](char next) { return (next & 0xc0) == 0x80; });
            // Waits only if the bytes so far can still become a character: "\xe2\x82" waits for
            // its third byte, "\xe2" followed by "A" is printed at once.
            if (cut && c < 0xf8) return 0;
            if (last) {
                if (size_t taken = extend(text)) return taken;
            }
        }
        if (c < 0x80) {
            if (size_t taken = print_letters(text)) return taken;
            if (draws[set] && c >= '`' && c <= '~') {
                std::string drawn;
                // "q" is 17 behind "`", and the entry with that index is "─".
                append_utf8(drawn, kDrawn[c - '`']);
                print(drawn, 1);
                return 1;
            }
        }
        WidthStep step = width_step(text, 0);
        print(text.substr(0, step.size), step.columns);
        return step.size;
    }

    void escape(char c) {
        in = In::text;
        switch (c) {
            case '[': in = In::control; break;
            case ']':
            case 'P':
            case '_':
            case '^':
            case 'X':
                in = In::string;
                // The first byte tells the kinds of strings apart, for the bell in string_byte()
                // and for end_string().
                string = c;
                break;
            case '7': save_cursor(); break;
            case '8': restore_cursor(); break;
            case 'D':
                page.wraps_next = false;
                line_feed();
                break;
            case 'E':
                page.wraps_next = false;
                page.column = 0;
                line_feed();
                break;
            // Sets a tab stop at the cursor.
            case 'H': tabs[page.column] = true; break;
            case 'M':
                page.wraps_next = false;
                // line_feed() the other way round: at the top of the region the region scrolls
                // down, elsewhere the cursor goes up as far as row 0.
                if (page.row == page.top)
                    page.grid.scroll_down(page.top, page.end, 1, blank());
                else if (page.row > 0)
                    --page.row;
                break;
            case 'c': reset(); break;
            case '=': modes.keypad = true; break;
            case '>': modes.keypad = false; break;
            default:
                if (c >= 0x20 && c <= 0x2f) in = In::designation, between = c;
        }
    }

    void string_byte(char c) {
        // Only the byte after ESC decides: a backslash ends the string. The bell does so too, but
        // by itself only in strings that begin with "]"; in others it is content.
        if (c == 0x1b) {
            string_escape = true;
        } else if (string_escape || (c == '\a' && string[0] == ']')) {
            bool ended = c == '\\' || c == '\a';
            // Taken out first, because reset_parser() clears it. If ESC was not followed by an
            // end, the string is dropped and a new sequence begins: in "\x1b]0;title\x1b[31m" the
            // second "[" goes to escape().
            std::string all = std::move(string);
            reset_parser();
            if (ended)
                end_string(all);
            else
                last.reset(), escape(c);
        } else if (string.size() <= kMostString) {
            string += c;
        }
    }

    void end_string(std::string_view all) {
        // string_byte() stores one byte more than the limit, so a string of 4096 bytes is whole
        // and one of 4097 was cut off. A link that was cut ends the link before it instead of
        // leaving it on.
        bool whole = all.size() <= kMostString;
        if (all.starts_with("]8;")) {
            if (whole)
                set_link(all.substr(3));
            else
                page.pen.link = 0;
        } else if (all.starts_with("P$q")) {
            // A question about a setting. `page.end` lies behind the last row of the region, so
            // only the top needs 1 added: rows 0 to 23 are answered as 1;24.
            std::string_view what = all.substr(3);
            if (what == "m")
                reply("\x1bP1$r0m\x1b\\");
            else if (what == "r")
                reply(fmt::format("\x1bP1$r{};{}r\x1b\\", page.top + 1, page.end));
            else
                reply("\x1bP0$r\x1b\\");
        } else if (whole && other) {
            other(all);
        }
    }

    // True at the end of the sequence.
    bool control_byte(char c) {
        if (c >= '0' && c <= '9') {
            any_number = true;
            if (number < kMostParameters) {
                // Stays within 16 bits whatever is sent: 99999 becomes 65535. Digits behind the
                // last parameter there is room for are ignored.
                numbers[number] = std::min(numbers[number] * 10 + (c - '0'), 65535);
            }
        } else if (c == ';' || c == ':') {
            // A separator alone makes parameters, too: "\x1b[;5H" gives 0 and 5, and `H` reads the
            // 0 as row 1.
            any_number = true;
            number = std::min(number + 1, kMostParameters);
        } else if (c >= '<' && c <= '?') {
            if (marker == 0 && !any_number) marker = c;
        } else if (c >= 0x20 && c <= 0x2f) {
            if (between.size() < 4) between += c;
        } else if (c >= 0x40 && c <= 0x7e) {
            size_t count = any_number ? std::min(number + 1, kMostParameters) : 0;
            // Must come before reset_parser(): run() still reads `marker` and `between`, and
            // `values` looks into `numbers`.
            run(c, std::span(numbers).first(count));
            reset_parser();
            return true;
        } else {
            reset_parser();
        }
        return false;
    }

    // ---- control functions

    void save_cursor() {
        // Each page has a saved cursor of its own, so what the alternate screen saves leaves that
        // of the main one alone.
        page.saved = SavedCursor{page.column, page.row, page.wraps_next, page.origin, page.pen};
    }

    void restore_cursor() {
        if (!page.saved) return;
        // The screen may have become smaller since the cursor was saved.
        page.column = std::min(page.saved->column, columns() - 1);
        page.row = std::min(page.saved->row, rows() - 1);
        page.wraps_next = page.saved->wraps_next;
        page.origin = page.saved->origin;
        page.pen = page.saved->pen;
    }

    // Takes a row of the screen, not of the region, so callers add `page.top` where a program
    // counts from there. With `origin` set, the cursor cannot leave the region.
    void move(int column, int row) {
        page.column = std::clamp(column, 0, columns() - 1);
        page.row = page.origin ? std::clamp(row, page.top, page.end - 1) : std::clamp(row, 0, rows() - 1);
        page.wraps_next = false;
    }

    void reset() {
        // The whole state is made anew, both pages, pen and tab stops included. What has to
        // outlive that is taken out before and put back after: the receiver, the answers, the
        // scrollback and its count.
        auto kept_other = std::move(other);
        auto kept_replies = std::move(replies);
        auto kept_scrollback = std::move(scrollback);
        const uint64_t gone = rows_gone;
        *this = State(Options{columns(), rows(), options.scrollback, options.line_feed_returns});
        other = std::move(kept_other);
        replies = std::move(kept_replies);
        scrollback = std::move(kept_scrollback);
        rows_gone = gone;
    }

    void reply(std::string_view text) {
        // An answer without room is dropped as a whole, so the program never reads half of one.
        if (replies.size() + text.size() <= kMostReplies) replies += text;
    }

    // Writes the sequence again without its ESC, as in "[?5;1$p". Separators all become ";" and a
    // parameter left empty becomes 0.
    void tell_other(char final_byte, std::span<const uint16_t> values) {
        if (!other) return;
        std::string text = "[";
        if (marker) text += marker;
        text += fmt::format("{}", fmt::join(values, ";")) + between + final_byte;
        other(text);
    }

    void run(char final_byte, std::span<const uint16_t> values) {
        int first = values.empty() ? 0 : values[0];
        int second = values.size() < 2 ? 0 : values[1];
        // A missing count and a count of 0 both mean 1.
        int count = std::max(first, 1);
        int column = page.column, row = page.row;
        VtCell empty = blank();
        VtGrid& grid = page.grid;
        bool in_region = row >= page.top && row < page.end;
        switch (final_byte) {
            case 'A': move(column, row - count); break;
            case 'B':
            case 'e': move(column, row + count); break;
            case 'C':
            case 'a': move(column + count, row); break;
            case 'D': move(column - count, row); break;
            case 'E': move(0, row + count); break;
            case 'F': move(0, row - count); break;
            case 'G':
            case '`': move(count - 1, row); break;
            case 'H':
            // Programs count from 1, and with `origin` from the top of the region: if that is row
            // 5, "\x1b[3;10H" goes to column 9 and row 5 + 3 - 1 = 7.
            case 'f': move(std::max(second, 1) - 1, (page.origin ? page.top : 0) + count - 1); break;
            case 'd':
                page.row = std::min(count, rows()) - 1;
                page.wraps_next = false;
                break;
            case 'I':
                // More rounds than columns could not move the cursor any further.
                for (int i = 0; i < std::min(count, columns()); ++i) tab();
                page.wraps_next = false;
                break;
            case 'Z':
                for (int i = 0; i < std::min(count, columns()); ++i) {
                    while (page.column > 0 && !tabs[--page.column]) {}
                }
                page.wraps_next = false;
                break;
            case 'g':
                if (first == 0) tabs[column] = false;
                if (first == 3) tabs.assign(columns(), false);
                break;
            case 'J':
                if (first == 3) {
                    scrollback.clear();
                } else if (first <= 2) {
                    // The row of the cursor counts only if it is wiped from its first column on;
                    // with 1 just the rows above it count.
                    count_wiped(first == 0 ? row + (column > 0) : 0, first == 1 ? row : rows());
                    if (first != 1) grid.erase(row, first == 0 ? column : 0, columns(), empty);
                    if (first == 1) grid.erase(row, 0, column + 1, empty);
                    for (int i = first == 0 ? row + 1 : 0; i < (first == 1 ? row : rows()); ++i) {
                        grid.erase(i, 0, columns(), empty);
                    }
                }
                break;
            case 'K':
                if (first <= 2) {
                    grid.erase(row, first == 0 ? column : 0, first == 1 ? column + 1 : columns(), empty);
                }
                break;
            case 'X': grid.erase(row, column, std::min(column + count, columns()), empty); break;
            case 'P':
                grid.remove(row, column, count, empty);
                page.wraps_next = false;
                last.reset();
                break;
            case '@':
                grid.insert(row, column, count, empty);
                page.wraps_next = false;
                last.reset();
                break;
            case 'L':
            case 'M':
                if (!in_region) break;
                if (final_byte == 'L')
                    grid.scroll_down(row, page.end, count, empty);
                else
                    scroll_up(row, page.end, count);
                page.wraps_next = false;
                last.reset();
                break;
            case 'b':
                if (repeated != 0 && !marker) {
                    std::string again;
                    append_utf8(again, repeated);
                    const int width = width_step(again, 0).columns;
                    // Programs fill a row with it; a few bytes must not cost a screen.
                    for (int i = std::min(count, columns()); i > 0; --i) print(again, width);
                }
                break;
            case 'S': scroll_up(page.top, page.end, count); break;
            case 'T': grid.scroll_down(page.top, page.end, count, empty); break;
            case 'r': {
                // "\x1b[5;20r" gives top 4 and end 20, which is rows 4 to 19. Without numbers it
                // is the whole screen. A region of less than two rows is refused.
                int top = std::min(count, rows()) - 1, end = second == 0 ? rows() : std::min(second, rows());
                if (marker || top + 1 >= end) break;
                page.top = top;
                page.end = end;
                move(0, page.origin ? top : 0);
                break;
            }
            case 'h':
            case 'l': set_modes(values, final_byte == 'h'); break;
            case 'm':
                if (!marker) apply_sgr(values, page.pen.style);
                break;
            case 's': save_cursor(); break;
            case 'u':
                if (!marker)
                    restore_cursor();
                else
                    modes.extended_keys = marker != '<' && first != 0;
                break;
            case 'q':
                if (between == " " && first <= 6) {
                    // 1 and 2 give shape 0, 3 and 4 give 1, 5 and 6 give 2; the odd ones blink. 0
                    // is the same as 1.
                    page.shape = static_cast<Cursor::Shape>(std::max(first - 1, 0) / 2);
                    page.blinks = first == 0 || first % 2 == 1;
                }
                break;
            case 'c':
                if (!marker)
                    reply("\x1b[?1;2c");
                else if (marker == '>')
                    reply("\x1b[>0;0;0c");
                break;
            case 'n':
                if (first == 5 && !marker)
                    reply("\x1b[0n");
                else if (first == 6)
                    reply(fmt::format("\x1b[{}{};{}R", marker == '?' ? "?" : "",
                                      std::max(row - (page.origin ? page.top : 0), 0) + 1, column + 1));
                else
                    tell_other(final_byte, values);
                break;
            case 't':
                if (first == 14) reply("\x1b[4;0;0t");
                if (first == 16) reply("\x1b[6;0;0t");
                if (first == 18 || first == 19) {
                    // 18 is answered with 8 and 19 with 9, rows before columns.
                    reply(fmt::format("\x1b[{};{};{}t", first - 10, rows(), columns()));
                }
                break;
            default: tell_other(final_byte, values);
        }
    }

    void set_modes(std::span<const uint16_t> values, bool on) {
        for (uint16_t mode : values) {
            if (!marker) {
                if (mode == 4) page.inserts = on;
                continue;
            }
            if (marker != '?') continue;
            // Each mouse mode has its own bit, so ending one leaves the others on: 1000 and 1006
            // together are 1 + 16 = 17.
            auto mouse = [&](int bit) { modes.mouse = (modes.mouse & ~(1 << bit)) | (on << bit); };
            switch (mode) {
                case 1: modes.cursor_keys = on; break;
                case 6:
                    page.origin = on;
                    move(0, on ? page.top : 0);
                    break;
                case 7: page.wraps = on; break;
                case 25: visible = on; break;
                case 47:
                case 1047:
                case 1049: show_alternate(on); break;
                case 1000: mouse(0); break;
                case 1002: mouse(1); break;
                case 1003: mouse(2); break;
                case 1004: modes.focus = on; break;
                case 1005: mouse(3); break;
                case 1006: mouse(4); break;
                case 1015: mouse(5); break;
                case 2004: modes.bracketed_paste = on; break;
                case 2026: updating = on; break;
                default: break;
            }
        }
    }

    void show_alternate(bool on) {
        // Asked for twice, the alternate page would be set aside as the main one, and the main one
        // would be lost.
        if (on == primary.has_value()) return;
        last.reset();
        if (on) {
            Page fresh(columns(), rows());
            // Cursor, pen, region and saved cursor belong to the page and go aside with it. On the
            // way back they return, and the alternate page is thrown away.
            primary = std::exchange(page, std::move(fresh));
        } else {
            page = std::move(*primary);
            primary.reset();
        }
    }
};

ScreenData& data_of(VtScreen& screen) { return *screen.state_; }
const ScreenData& data_of(const VtScreen& screen) { return *screen.state_; }

VtScreen::VtScreen(const Options& options) {
    Options wanted = options;
    // A size that is not allowed becomes 80 by 24; the other options stay as given.
    if (!is_size(wanted.columns, wanted.rows)) wanted.columns = 80, wanted.rows = 24;
    state_ = std::make_unique<State>(wanted);
}
VtScreen::~VtScreen() = default;
VtScreen::VtScreen(VtScreen&&) noexcept = default;

bool VtScreen::is_size(int columns, int rows) {
    // Multiplies in 64 bits, because 65534 times 65534 does not fit into 32.
    return columns > 0 && rows > 0 && columns < 65535 && rows < 65535 && columns * int64_t{rows} <= 262144;
}

void VtScreen::feed(std::string_view bytes) {
    State& state = *state_;
    std::string joined;
    if (!state.pending.empty()) {
        // At most three bytes of a character that was cut. `joined` has to live as long as the
        // loop, since `bytes` now looks into it.
        joined = std::exchange(state.pending, {});
        joined += bytes;
        bytes = joined;
    }
    while (!bytes.empty()) {
        if (!state.updating) {
            bytes.remove_prefix(state.parse(bytes));
            continue;
        }
        // The end may be split between two calls, so the search starts up to 7 bytes before the
        // new ones, one less than the end is long: with 100 bytes held, at 93.
        size_t from = state.held.size() - std::min(state.held.size(), kEndOfUpdate.size() - 1);
        state.held += bytes;
        size_t end = state.held.find(kEndOfUpdate, from);
        // An update that never ends must not keep the screen from showing anything.
        if (end == std::string::npos && state.held.size() <= kMostHeld) return;
        // Taken out of the state before it is parsed, because the update may hold a full reset,
        // which replaces the state.
        std::string held = std::exchange(state.held, {});
        size_t used = end == std::string::npos ? held.size() : end + kEndOfUpdate.size();
        std::string_view update = std::string_view(held).substr(0, used);
        while (!update.empty()) update.remove_prefix(state.parse(update));
        state.updating = false;
        // Leaves what came behind the end. With 100 bytes held, 90 used and 30 in this call, 20 go
        // and the last 10 are parsed as usual.
        bytes.remove_prefix(bytes.size() - (held.size() - used));
    }
}

void VtScreen::resize(int columns, int rows) {
    State& state = *state_;
    if (!is_size(columns, rows) || (columns == state.columns() && rows == state.rows())) return;
    int old_columns = state.columns();
    for (Page* page : {&state.page, state.primary ? &*state.primary : nullptr}) {
        if (!page) continue;
        page->grid.resize(columns, rows);
        page->column = std::min(page->column, columns - 1);
        page->row = std::min(page->row, rows - 1);
        // The old region may not fit the new size, so it becomes the whole screen again.
        page->top = 0;
        page->end = rows;
        page->origin = false;
    }
    // Its position and the cells it keeps belong to the old width.
    state.last.reset();
    state.set_tabs(old_columns);
}

std::string VtScreen::take_replies() { return std::exchange(state_->replies, {}); }
void VtScreen::on_other(std::function<void(std::string_view)> take) { state_->other = std::move(take); }
int VtScreen::columns() const { return state_->columns(); }
int VtScreen::rows() const { return state_->rows(); }
std::string VtScreen::row_text(int row) const { return state_->text_of(state_->page.grid.row(row)); }

std::string VtScreen::text() const {
    std::string out;
    for (int i = 0; i < rows(); ++i) out += (i ? "\n" : "") + row_text(i);
    return out;
}

const VtCell& VtScreen::cell(int column, int row) const { return state_->page.grid.row(row)[column]; }
std::string_view VtScreen::link(const VtCell& cell) const {
    std::string_view link = state_->links.text(cell.link);
    // Cuts off the parameters. For a cell without a link the text is empty, find() gives npos, and
    // npos + 1 is 0, so the result is empty, too.
    return link.substr(link.find(';') + 1);
}
const std::deque<std::string>& VtScreen::scrollback() const { return state_->scrollback; }

uint64_t VtScreen::rows_gone() const { return state_->rows_gone; }

VtScreen::Cursor VtScreen::cursor() const {
    const Page& page = state_->page;
    return {page.column, page.row, state_->visible, page.blinks, page.shape};
}

const VtScreen::Modes& VtScreen::modes() const {
    // Four of the modes are derived from the pages and are brought up to date only here, so a
    // reference from an earlier call may show old values. The state is behind a pointer, which
    // lets a const method write to it.
    Modes& modes = state_->modes;
    modes.alternate_screen = state_->primary.has_value();
    modes.wraps = state_->page.wraps;
    modes.inserts = state_->page.inserts;
    modes.origin = state_->page.origin;
    return modes;
}

}  // namespace zelk::terminal
