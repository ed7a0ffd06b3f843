#include <fmt/format.h>
#include <poll.h>

#include <algorithm>
#include <utility>

#include "engine/tui/screen/row_text.h"
#include "engine/tui/screen/screen_state.h"
#include "engine/tui/screen/taken_terminal.h"

namespace zelk::tui {
namespace {

// A terminal reads a long frame in pieces, and may get its new size in between.
constexpr int64_t kReadPerMs = 256;
constexpr int kStreamedMs = 1000;          // so long the last frames of an answer may follow it
constexpr size_t kMostWords = 4096;        // of a row
constexpr size_t kMostReplay = 128 << 10;  // of a loaded conversation goes to the scrollback

const Line kEmpty;
struct NoRows : Rows {
    size_t size() const override { return 0; }
    const Line& row(size_t) const override { return kEmpty; }
    uint64_t generation() const override { return 0; }
} const kNoRows;

}  // namespace

// ---- where we are on the screen

void Screen::State::clear_from(int row, RowWriter& writer, std::string& frame) {
    // Row by row: some terminals keep what one sequence clears, and add it to the scrollback.
    for (int i = row; i < size.rows; ++i) {
        writer.move(0, i);
        frame += "\x1b[K";
        rows[i].clear();
        places[i] = {};
    }
    // Terminals remember which of them they had broken, and would join what comes there in a wider window.
    // GNU screen forgets it only with the row, and adds what leaves the first one to the scrollback.
    writer.move(0, replies.gnu_screen ? std::max(row, 1) : row);
    frame += replies.gnu_screen ? fmt::format("\x1b[{}M", size.rows) : "\x1b[J";
    writer.move(0, row);
    cursor = {.column = 0, .row = row};
    cleared = true;
}

// Our first row is the one where the shell left the cursor.
void Screen::State::place(std::string& frame) {
    placed = true;
    if (auto at = std::exchange(replies.position, std::nullopt)) {
        answers = true;
        top = std::min(at->row, size.rows - 1);
        if (at->column > 0) {
            frame += "\r\n";
            top = std::min(top + 1, size.rows - 1);
        }
        cursor = {.column = 0, .row = top};
        return;
    }
    // As many line feeds bring that row to the top, wherever it is.
    frame += std::string(size.rows - 1, '\n');
    cursor = {.column = 0, .row = size.rows - 1};
    top = 0;
}

// After a new size: rows may have been broken anew, or have left the top. The cursor
// still stands in our rows. False when there is yet another size.
bool Screen::State::find_again(RowWriter& writer, std::string& frame) {
    const int time = answers ? kSureMs : kPositionMs;
    expect_answers(time);
    send("\x1b[6n");
    wait_for_answers(time, [](const Replies& all) { return all.positions_due() == 0; });
    answers = replies.position.has_value();
    // An answer that is still due after so long was lost, and would hold up every later size.
    if (time == kSureMs) replies.give_up_positions();
    if (!size_holds()) return false;
    relocate = fills = false;

    const bool breaks = in_tmux() || breaks_rows_anew();
    const int sure = static_cast<int>(rows.size()) - doubtful;
    auto height = [&](int row) { return breaks && row < sure ? height_of(rows[row], size.columns) : 1; };
    int own = std::min<int>(cursor.row, rows.size() - 1), above = breaks ? cursor.column / size.columns : 0;
    for (int row = top; row < own; ++row) above += height(row);
    int now = replies.position ? replies.position->row : std::min(cursor.row, size.rows - 1);
    int next = now - above, row = top;
    while (next < 0 && row < own) next += height(row++);
    row = std::min(row, std::max(sure, top));
    // Of those that are higher than the screen was, each may take several rows now.
    doubtful = top == 0 ? std::max(-sure, 0) * ((laid_out_for + size.columns - 1) / size.columns) : 0;
    // A row that is half gone stays as it is where it has text; of a frame or the composer nothing is missed.
    if (next > 0 && row > top && places[row - 1].row == Place::kNowhere) next = 0;
    const auto shown = std::ranges::find_if(
        places, [](const Place& place) { return place.row != Place::kNowhere && !place.again; });
    // Else there is something before them that didn't show yet.
    const bool in_order = shown == places.end() || shown->row <= first;
    if (in_order && row > top) {
        while (row < own && (places[row].row == Place::kNowhere || places[row].again)) ++row;
        const Place start = places[row].row == Place::kNowhere ? end_of_conversation : places[row];
        text_above = start.block == anchor.block ? text_above + cut : 0;
        cut = 0;
        for (int i = top; i < row; ++i) {
            if (places[i].row == Place::kNowhere || places[i].again) continue;
            if (places[i].block == start.block) text_above += text_in(rows[i]);
            note_above(rows[i]);
            grows_above = !places[i].final;
        }
        anchor = start;
        first = anchor.row;
    }
    top = std::clamp(next, 0, size.rows - 1);
    remaining = 0;  // what has no room any more goes to the scrollback
    rows.assign(size.rows, {});
    places.assign(size.rows, {});
    if (answers) writer.begin_at_cursor(now);  // there may be yet another size by the time it reads this
    clear_from(top, writer, frame);
    return true;
}

// A terminal may read the last frames only with its new size. They come to their place all the same, but one
// that reaches higher than the screen now doesn't, and rows that are too long are cut, not broken: what may
// have been harmed comes again. True when the size before was painted too early.
bool Screen::State::doubt_unread() {
    bool early = false;
    for (const Unread& frame : unread) {
        if (frame.read_by <= monotonic_ms() && pending.empty()) continue;
        early |= frame.cleared;
        if (size.columns < laid_out_for || (frame.reach > size.rows && !frame.cleared))
            doubtful = std::max(doubtful, frame.reach + static_cast<int>(pushed - frame.pushed));
    }
    return early;
}

// The terminal has answered the last question of a frame. With the size that it still has, all up to there is
// where it should be.
void Screen::State::note_read() {
    if (!size_holds()) return;
    const auto asked = std::ranges::find(unread.rbegin(), unread.rend(), true, &Unread::asks);
    unread.erase(unread.begin(), asked.base());
    ask_whether_read();
}

void Screen::State::ask_whether_read() {
    if (unread.empty() || !answers || replies.ready_due()) return;
    unread.back().asks = true;
    replies.expect_ready();
    late_answers_by = Deadline::in_ms(kLateMs);
    send("\x1b[5n");
}

void Screen::State::start_below(RowWriter& writer, std::string& frame, int blank_rows) {
    int end = top;
    while (end < size.rows && places[end].row != Place::kNowhere) ++end;
    end += blank_rows;
    for (; end >= size.rows; --end) {
        writer.move(0, size.rows - 1);
        frame += '\n';
    }
    clear_from(end - blank_rows, writer, frame);
    top = end;
    starts_below = true;
}

void Screen::State::note_above(const Line& row) {
    last_words += words_in(row);
    if (last_words.size() > 2 * kMostWords) last_words.erase(0, last_words.size() - kMostWords);
}

// What showed when the process stopped stays above what the shell has written since, and isn't painted again:
// but for what has changed, or will.
size_t Screen::State::first_since_stop(const Rows& wanted) const {
    const size_t final = wanted.final_rows();
    if (laid_out_for != size.columns) return final;
    for (const auto& [place, line] : *goes_on) {
        const size_t row = wanted.block_start(place.block) + place.offset;
        if (row >= final || wanted.row(row) != line) return std::min(row, final);
    }
    return final;
}

// Which of the conversation's rows is the first that isn't in the scrollback.
void Screen::State::find_first(const Rows& wanted, bool anew) {
    if (starts_below) {
        first = goes_on ? first_since_stop(wanted)
                : wanted.left
                    ? std::min(wanted.block_start(wanted.left->block) + wanted.left->offset, wanted.size())
                    : 0;
        cut = 0;
        last_words.clear();
    } else {
        // By its block: there may be more or fewer rows before it than there were.
        first = wanted.block_start(anchor.block);
        const size_t end = wanted.block_start(anchor.block + 1);
        if (grows_above || (anew && laid_out_for != size.columns)) {
            // By its text: the block may also have grown since.
            size_t left = text_above + cut;
            for (; first < end && left > 0; ++first) {
                const size_t text = text_in(wanted.row(first));
                if (text > left) break;
                left -= text;
            }
            // Of a row that begins there only the rest is shown, if that is the text that we know.
            cut = first < end && last_words.ends_with(words_in(wanted.row(first)).substr(0, left)) ? left : 0;
        } else {
            first = std::min(first + anchor.offset, end);
        }
    }
    if (!anew) return;
    // A long conversation isn't poured through the terminal as a whole.
    size_t at = wanted.size(), bytes = 0;
    while (at > first && bytes < kMostReplay) {
        for (const Span& span : wanted.row(--at)) bytes += span.text.size();
        ++bytes;
    }
    if (first != at) cut = 0;
    first = at;
    goes_on.reset();
}

// ---- painting

void Screen::State::paint(const Picture& picture) {
    wants = false;
    if (unsettled && rests()) unsettled = false;
    if (!pending.empty() || !usable || unsettled || !TakenTerminal::taken() || !size_holds()) {
        wants = true;
        return;
    }
    std::string frame = std::exchange(lead, {});
    if (pastes_again.passed()) {  // whoever reset the terminal meanwhile turned them off: a paste would send
        pastes_again = Deadline::in_ms(kPasteModesMs);
        frame += TakenTerminal::paste_modes(offers_pastes);
    }
    RowWriter writer(frame, size.columns, colours);
    if (picture.full_screen) {
        paint_alternate(picture, writer, frame);
    } else {
        leave_alternate(frame);
        if (!placed) {
            wait_for_answers(kAnswerMs, [](const Replies& all) { return all.attributes; });
            place(frame);
        }
        if (relocate && !find_again(writer, frame)) {
            send(frame);
            wants = true;
            return;
        }
        paint_inline(picture, writer, frame);
    }
    revision = picture.revision;
    if (frames.on()) keep_frame(picture);
}

void Screen::State::keep_frame(const Picture& picture) {
    for (pollfd ready{out.get(), POLLOUT, 0}; !pending.empty() && ::poll(&ready, 1, 1000) > 0;)
        if (!flush()) return;
    auto text_of = [](const Line& row) {
        std::string text;
        for (const Span& span : row) text += span.text;
        return text.erase(text.find_last_not_of(' ') + 1);
    };
    FrameLog::Frame frame{.columns = size.columns,
                          .alternate = alternate.has_value(),
                          .streams = picture.streams,
                          .ends_answer = picture.flowing && !picture.streams,
                          .request = picture.request.value_or(ShownRequest())};
    if (!alternate && conversation) frame.call = conversation->running_call();
    auto grow = [](FrameLog::Band& band, int row) { band = {band.top ? band.top : row, row}; };
    size_t below = 0;  // of the bottom's rows, the next
    for (int row = 0; row < size.rows; ++row) {
        if (alternate) {
            frame.rows.push_back({"transcript", text_of((*alternate)[row])});
            continue;
        }
        FrameLog::Row& kept = frame.rows.emplace_back();
        kept.text = text_of(rows[row]);
        if (row < top) {
            kept.owner = "preserved_shell";
        } else if (const Place& place = places[row]; place.row != Place::kNowhere) {
            kept.owner = "transcript";
            kept.entry = place.block;
            kept.entry_class = conversation ? conversation->kind_of(place.block) : "unknown_raw";
            kept.separates = kept.text.empty() && place.row > 0 && conversation &&
                             conversation->block_start(place.block) == place.row;
            grow(frame.transcript, row + 1);
        } else if (const size_t index = below++; index < picture.status_rows) {
            kept.owner = "activity";
            if (frame.label.empty()) frame.label = kept.text;
            if (frame.label.starts_with("  ")) frame.label.replace(0, 2, "• ");  // its dot pulses
            grow(frame.activity, row + 1);
        } else if (index < picture.bottom.size()) {
            kept.owner = "footer";
            grow(frame.footer, row + 1);
        } else {
            kept.owner = "gap";
        }
    }
    frames.add(frame);
}

// The first rows of the screen go to the scrollback as they are.
void Screen::State::push_out(int count, RowWriter& writer, std::string& frame) {
    if (count == 0) return;
    writer.plain();
    writer.move(0, size.rows - 1);
    frame += std::string(count, '\n');
    std::rotate(rows.begin(), rows.begin() + count, rows.end());
    std::fill(rows.end() - count, rows.end(), Line{});
}

Screen::State::Place Screen::State::place_in(const Rows& rows, size_t row) {
    const size_t block = rows.block_of(row);
    return {row, block, row - rows.block_start(block)};
}

// What is above that row of the conversation is in the scrollback now.
void Screen::State::go_to(const Rows& wanted, size_t row, bool anew) {
    if (row > first) cut = 0;
    first = row;
    end_of_conversation = {.row = wanted.size()};
    if (wanted.size() > 0) {
        end_of_conversation = place_in(wanted, wanted.size() - 1);
        ++end_of_conversation.row;
        ++end_of_conversation.offset;
    }
    const Place next = first < wanted.size() ? place_in(wanted, first) : end_of_conversation;
    const bool further = !anew && next.block == anchor.block && next.offset >= anchor.offset;
    if (!further) text_above = 0;
    for (size_t above = first - next.offset + (further ? anchor.offset : 0); above < first; ++above)
        text_above += text_in(wanted.row(above));
    anchor = next;
    wanted.left = {anchor.block, anchor.offset};
    conversation = &wanted;
    generation = wanted.generation();
}

void Screen::State::paint_inline(const Picture& picture, RowWriter& writer, std::string& frame) {
    const Rows& wanted = picture.conversation ? *picture.conversation : kNoRows;
    bool anew = starts_below || grows_above || conversation != &wanted || generation != wanted.generation();
    // Another conversation begins under the one before, also when nobody said so.
    if (anew && conversation && !starts_below &&
        (conversation != &wanted || wanted.block_start(anchor.block) >= wanted.size())) {
        start_below(writer, frame);
    }
    // Else a fixed place mends what somebody else may have written here.
    if (picture.streams || picture.flowing) streamed_ms = monotonic_ms();
    if (monotonic_ms() - streamed_ms < kStreamedMs) writer.begin_at_cursor(cursor.row);
    find_first(wanted, anew);
    if (const size_t back = std::min<size_t>(std::exchange(doubtful, 0), starts_below ? 0 : first)) {
        first -= back;
        cut = 0;
    }
    bool grew = anew || wanted.size() - first > remaining;

    int from_conversation = static_cast<int>(wanted.size() - first);
    // One row at least is free for the shell, should we end here.
    int bottom = std::clamp<int>(picture.bottom.size(), 1, size.rows);
    int bottom_skips = std::max<int>(picture.bottom.size() - bottom, 0);
    int total = from_conversation + bottom, space = size.rows - top;
    Line rest_of_first = cut ? without_start(wanted.row(first), cut) : Line();
    auto line = [&](int index) -> const Line& {
        if (index == 0 && cut) return rest_of_first;
        if (index < from_conversation) return wanted.row(first + index);
        return picture.bottom.empty() ? kEmpty : picture.bottom[index - from_conversation + bottom_skips];
    };

    // What has no room pushes rows into the scrollback: first the shell's, then ours once they are final.
    // When only the bottom grew (a menu, a long draft), it covers rows instead, and they come back.
    int over = std::max(total - space, 0);
    int push = grew ? over : std::min(over, top);
    bool held = false;
    if (push > top) {
        const size_t settled = std::max(wanted.final_rows(), first) - first;
        held = push - top > static_cast<int>(settled);
        if (held) push = top + static_cast<int>(settled);
    }
    size_t left = 0;
    if (push > 0 && push <= top) {
        push_out(push, writer, frame);
        top -= push;
    } else if (push > 0) {
        for (int row = top; row < size.rows; ++row) writer.change(row, rows[row], line(row - top));
        writer.plain();
        writer.move(0, size.rows - 1);
        const int end = space + push;
        for (int index = space; index < end; ++index) {
            frame += "\r\n";
            writer.write(line(index));
        }
        left = push - top;
        top = 0;
        for (int row = 0; row < size.rows; ++row) rows[row] = line(end - size.rows + row);
    }

    // Where rows went away (a block folded, a menu closed) the screen is filled from above. Those rows are in
    // the scrollback already and don't go there twice: what comes is painted over them.
    int again = 0;
    fills |= starts_below || total >= size.rows - top;
    if (fills && first > 0 && total < size.rows - top && !picture.bottom.empty()) {
        push_out(std::exchange(top, 0), writer, frame);
        cut = 0;  // below the row before it, it stands whole
        again = static_cast<int>(std::min(first, static_cast<size_t>(size.rows - total)));
    }

    const size_t final_rows = wanted.final_rows();
    int covered = std::max(total - (size.rows - top), 0);
    for (int row = top; row < size.rows; ++row) {
        int index = covered - again + row - top;
        const Line& next = index < total ? line(index) : kEmpty;
        writer.change(row, rows[row], next);
        if (rows[row] != next) rows[row] = next;
        places[row] = index < from_conversation ? place_in(wanted, first + index) : Place{};
        places[row].again = index < 0;
        places[row].final = places[row].row < final_rows;
    }
    writer.plain();
    int bottom_row = top + from_conversation - covered + again;
    for (size_t index = 0; index < left; ++index) note_above(line(static_cast<int>(index)));
    go_to(wanted, first + left, anew);
    if (anew) note("source_rewrite", fmt::format("rows={}", wanted.size()));
    if (left > 0) note("commit", fmt::format("rows={} first={}", left, first));
    if (last_bottom != picture.bottom) {
        ++bottom_changes;
        last_bottom = picture.bottom;
    }
    remaining = held && covered > 0 ? 0 : wanted.size() - first;
    laid_out_for = size.columns;
    starts_below = grows_above = false;
    TakenTerminal::set_end(std::clamp(bottom_row, 0, size.rows - 1));

    Cursor at = picture.cursor.value_or(Cursor{.column = 0, .row = bottom_skips});
    at.row = std::clamp(bottom_row + at.row - bottom_skips, 0, size.rows - 1);
    at.column = std::clamp(at.column, 0, size.columns - 1);
    if (!frame.empty()) {
        const int64_t now = monotonic_ms();
        while (!unread.empty() && unread.front().read_by <= now) unread.pop_front();
        unread.push_back({.read_by = now + late_ms() + static_cast<int64_t>(frame.size()) / kReadPerMs,
                          .reach = size.rows - writer.highest(),
                          .pushed = left > 0 ? pushed : pushed + push,
                          .cleared = std::exchange(cleared, false)});
        pushed += push;
    }
    end_frame(std::move(frame), writer, at, picture.cursor.has_value());
    ask_whether_read();
}

void Screen::State::paint_alternate(const Picture& picture, RowWriter& writer, std::string& frame) {
    if (!alternate) {
        if (has_one_screen() && top > 0) {  // nobody else will keep what the shell has there
            push_out(top, writer, frame);
            std::rotate(places.begin(), places.begin() + top, places.end());
            cursor.row -= top;
            top = 0;
        }
        frame += "\x1b[?1049h\x1b[H\x1b[2J";
        alternate.emplace(size.rows);
        TakenTerminal::set_alternate(true);
    }
    if (static_cast<int>(alternate->size()) != size.rows) {
        frame += "\x1b[H\x1b[2J";
        alternate->assign(size.rows, {});
    }
    // GNU screen then keeps an escape to itself until the next key: it may be the start of a click.
    if (const bool wanted = picture.mouse && !replies.gnu_screen; wanted != mouse) {
        mouse = wanted;
        frame += mouse ? "\x1b[?1000h\x1b[?1006h" : "\x1b[?1000l\x1b[?1006l";
    }
    for (int row = 0; row < size.rows; ++row) {
        const Line& next =
            row < static_cast<int>(picture.full_screen->size()) ? (*picture.full_screen)[row] : kEmpty;
        writer.change(row, (*alternate)[row], next);
        (*alternate)[row] = next;
    }
    writer.plain();
    Cursor at = picture.cursor.value_or(Cursor{});
    at = {std::clamp(at.column, 0, size.columns - 1), std::clamp(at.row, 0, size.rows - 1)};
    // The terminal keeps the other screen's cursor, and we where it is.
    Cursor kept = cursor;
    end_frame(std::move(frame), writer, at, picture.cursor.has_value());
    cursor = kept;
}

// What was there is ours to bring back.
void Screen::State::write_again(std::string& frame) {
    RowWriter writer(frame, size.columns, colours);
    frame += "\x1b[H\x1b[2J";
    for (size_t row = 0; row < rows.size(); ++row) {
        if (row > 0) frame += "\r\n";
        writer.write(rows[row]);
    }
    const int gone = std::max(static_cast<int>(rows.size()) - size.rows, 0);
    writer.move(std::min(cursor.column, size.columns - 1), std::max(cursor.row - gone, 0));
}

void Screen::State::leave_alternate(std::string& frame) {
    if (!alternate) return;
    if (std::exchange(mouse, false)) frame += "\x1b[?1000l\x1b[?1006l";
    // tmux puts rows of this screen into the scrollback when the size has changed: blank, with the cursor
    // above.
    if (relocate) frame += "\x1b[H\x1b[2J";
    frame += "\x1b[?1049l";
    if (has_one_screen()) write_again(frame);
    alternate.reset();
    TakenTerminal::set_alternate(false);
    if (relocate) {  // the position is asked for where it was changed
        send(std::exchange(frame, {}));
    }
}

void Screen::State::end_frame(std::string frame, RowWriter& writer, Cursor at, bool shown) {
    std::string end;
    // Where it isn't shown it stands in a known place all the same: after a new size our rows are found by
    // it.
    if (!frame.empty() || (shown && (at != cursor || !cursor_shown))) {
        end = writer.way_to(at.column, at.row);
        cursor = at;
    }
    if (frame.empty()) {
        if (shown != cursor_shown) end += shown ? "\x1b[?25h" : "\x1b[?25l";
    } else {
        frame.insert(0, synchronized ? "\x1b[?2026h\x1b[?25l" : "\x1b[?25l");
        if (shown) end += "\x1b[?25h";
        if (synchronized) end += "\x1b[?2026l";
    }
    cursor_shown = shown;
    if (frame.empty() && end.empty()) return;
    send(frame + end);
}

void Screen::State::repaint_all() {
    if (alternate) alternate->clear();
    ++redraws;
    note("redraw");
    std::string frame;
    RowWriter writer(frame, size.columns, colours);
    // After a new size the rows are looked for first, and cleared then.
    if (placed && !alternate && !relocate) clear_from(top, writer, frame);
    send(frame);
    wants = true;
}

}  // namespace zelk::tui
