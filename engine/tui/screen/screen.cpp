#include "engine/tui/screen/screen.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "base/crypto/hash.h"
#include "base/files/fd.h"
#include "base/process/environment.h"
#include "base/sync/ring.h"
#include "base/test_switches.h"
#include "base/text/base64.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/themes/find_theme.h"
#include "engine/tui/screen/frame_log.h"
#include "engine/tui/screen/replies.h"
#include "engine/tui/screen/row_writer.h"
#include "engine/tui/screen/taken_terminal.h"
#include "engine/tui/screen/tape.h"

namespace zelk::tui {
namespace {

constexpr int kLeastRows = 5;
constexpr int64_t kMostCells = 262144;
constexpr int kAnswerMs = 200, kPositionMs = 100, kPasteModesMs = 30'000;
constexpr int kSureMs = 1500;       // for one that has always answered: without it our rows aren't found
constexpr int kLateMs = 500;        // so long after a question its answer may still come
constexpr int kTypingRests = 1000;  // what comes after such a pause is the start of something
constexpr size_t kMostHeld = 4096;
constexpr int kPatienceWithKey = 30;  // once something was typed: a terminal that is silent delays no key
// A size that is dragged about has come to rest. The multiplexer tells of it every quarter of a second.
constexpr int kSettle = 100, kSettleInTmux = 300;
// A terminal reads a frame in pieces, and may get its new size in between.
constexpr int64_t kReadMs = 25, kReadPerMs = 256;
constexpr size_t kMostWords = 4096;        // of a row
constexpr size_t kMostReplay = 128 << 10;  // of a loaded conversation goes to the scrollback

// How long to wait for an answer.
int patience(int ms) {
    return std::max(ms, read_number<int>(test_switch(TestSwitch::terminal_patience_ms)).value_or(0));
}

const Line kEmpty;
struct NoRows : Rows {
    size_t size() const override { return 0; }
    const Line& row(size_t) const override { return kEmpty; }
    uint64_t generation() const override { return 0; }
} const kNoRows;

// Changes of size and returns from a stop wake the loop through this pipe.
std::atomic<int> events_end{-1};
std::atomic<bool> went_on{false};

void on_event(int signal) {
    int code = errno;
    if (signal == SIGCONT) went_on = true;
    (void)!::write(events_end, "", 1);
    errno = code;
}

// Who asks the process to end wakes the loop as well, which goes the usual way out. Where it doesn't, the
// process ends all the same. A closing window often asks twice: that means no more than once.
constexpr int kEndSignals[] = {SIGHUP, SIGINT, SIGTERM, SIGALRM};
struct sigaction before_end[std::size(kEndSignals)];
std::atomic<int> asked_to_end{0};

void set_alarm(itimerval when) { ::setitimer(ITIMER_REAL, &when, nullptr); }

void stop_hearing_end() {
    set_alarm({});
    if (asked_to_end) return;  // the rest of the way out isn't cut short by the next one
    for (size_t i = 0; i < std::size(kEndSignals); ++i) ::sigaction(kEndSignals[i], &before_end[i], nullptr);
}

void on_end(int signal) {
    int code = errno, asked = 0;
    if (asked_to_end.compare_exchange_strong(asked, signal)) {
        set_alarm({.it_interval = {}, .it_value = {.tv_sec = 1, .tv_usec = 500'000}});
        (void)!::write(events_end, "", 1);
    } else if (signal == SIGALRM) {
        TakenTerminal::release();
        for (size_t i = 0; i < std::size(kEndSignals); ++i)
            if (kEndSignals[i] == asked) ::sigaction(asked, &before_end[i], nullptr);
        ::raise(asked);  // comes when this handler returns, and finds whoever was there before us
    }
    errno = code;
}

void hear_end() {
    asked_to_end = 0;
    for (size_t i = 0; i < std::size(kEndSignals); ++i) {
        ::sigaction(kEndSignals[i], nullptr, &before_end[i]);
        if (before_end[i].sa_handler == SIG_IGN) continue;  // as nohup wants it
        struct sigaction action{};
        action.sa_handler = on_end;
        action.sa_flags = SA_RESTART | SA_ONSTACK;
        ::sigaction(kEndSignals[i], &action, nullptr);
    }
}

bool same_word(std::string_view text, std::string_view lower_case) {
    return std::ranges::equal(text, lower_case, [](char a, char b) { return (a | 0x20) == (b | 0x20); });
}

bool synchronizes() {
    std::string_view wish = environment_variable("ZELK_SYNC_UPDATES");
    for (std::string_view no : {"0", "off", "false"}) {
        if (same_word(wish, no)) return false;
    }
    return true;
}

// Blanks and frames come and go when a text is broken into other rows: how many such bytes stand there.
size_t blank_at(std::string_view text, size_t at) {
    if (text[at] == ' ') return 1;
    const bool frame =
        text[at] == '\xe2' && at + 2 < text.size() && (text[at + 1] == '\x94' || text[at + 1] == '\x95');
    return frame ? 3 : 0;
}

// What a row says, the same however a text is broken into rows.
std::string words_in(const Line& row) {
    std::string words;
    for (const Span& span : row)
        for (size_t i = 0; i < span.text.size();) {
            const size_t blank = blank_at(span.text, i);
            if (blank == 0) words += span.text[i];
            i += std::max<size_t>(blank, 1);
        }
    return words;
}

// How much that is. A row without any text counts too.
size_t text_in(const Line& row) {
    size_t count = 0;
    for (const Span& span : row)
        for (size_t i = 0; i < span.text.size();) {
            const size_t blank = blank_at(span.text, i);
            count += blank == 0;
            i += std::max<size_t>(blank, 1);
        }
    return std::max<size_t>(count, 1);
}

// The row without that much of its text, and without the blanks behind it; its indentation stays.
Line without_start(const Line& row, size_t size) {
    Line rest;
    bool begun = false;
    for (const Span& span : row) {
        std::string text;
        for (size_t i = 0; i < span.text.size();) {
            const size_t blank = blank_at(span.text, i), step = std::max<size_t>(blank, 1);
            begun |= blank == 0;
            if (!begun || size == 0) text.append(span.text, i, step);
            if (blank == 0 && size > 0 && --size == 0)
                while (i + 1 < span.text.size() && span.text[i + 1] == ' ') ++i;
            i += step;
        }
        if (!text.empty()) rest.push_back({std::move(text), span.style, span.link});
    }
    return rest;
}

// A terminal that is gone is told from one that never was, such as a pipe whose other end is closed.
bool is_gone(int fd) {
    struct stat status;
    if (::isatty(fd) || ::fstat(fd, &status) != 0 || !S_ISCHR(status.st_mode)) return false;
    pollfd look{fd, POLLOUT, 0};
    return ::poll(&look, 1, 0) > 0 && (look.revents & (POLLERR | POLLHUP));
}

Result<Size> size_of(int fd) {
    winsize size{};
    if (::ioctl(fd, TIOCGWINSZ, &size) != 0 || size.ws_row == 0 || size.ws_col == 0) {
        return fail(is_gone(fd) ? "TerminalHungUp" : "UnableToReadTerminalSize");
    }
    if (size.ws_row < kLeastRows) return fail("TerminalTooSmall");
    if (size.ws_row == 65535 || size.ws_col == 65535 || int64_t{size.ws_row} * size.ws_col > kMostCells) {
        return fail("TerminalTooLarge");
    }
    return Size{size.ws_col, size.ws_row};
}

}  // namespace

struct Screen::State {
    int in{};
    Fd out, events, events_write;
    Colours colours = colours_of_terminal();
    bool synchronized = synchronizes();

    // ---- what comes

    Replies replies;
    std::string ours;  // what gives the terminal our colours; empty: it has its own
    std::string keys;  // came while we waited for an answer
    Deadline answers_by, late_answers_by;
    bool answers{};  // it has said where its cursor is
    bool hung_up{};
    int typed_ahead{};  // bytes from before the terminal was ours: it had made line feeds of the enter key

    // ---- what the terminal shows

    Size size;
    std::vector<Line> rows;  // of the whole screen; those above `top` belong to the shell
    // A row of the conversation: its number, and what outlives a new width.
    struct Place {
        size_t row = kNowhere, block{}, offset{};
        bool again{};  // it is in the scrollback too
        static constexpr size_t kNowhere = ~size_t{0};
    };
    std::vector<Place> places;  // of the rows of the screen
    int top{};
    bool placed{};  // `top` is known
    Cursor cursor;  // within the screen
    bool cursor_shown{};

    std::optional<std::vector<Line>> alternate;
    bool mouse{};

    // ---- where the conversation stands

    const Rows* conversation{};
    uint64_t generation{};
    size_t first{};                     // the first row that isn't in the scrollback
    size_t remaining{};                 // how many there were from there on
    Place anchor, end_of_conversation;  // of that row, and behind the last one
    size_t text_above{};                // in the anchor's block: says where it is after a new layout
    size_t cut{};                       // so much of the first row's text is in the scrollback too
    std::string last_words;             // that went there
    int laid_out_for{};                 // columns
    // The same before each frame that pushed rows out, for as long as the terminal may still read it.
    struct Books {
        Deadline read_by;
        size_t first{}, text_above{}, cut{};
        Place anchor;
        std::string last_words;
        int laid_out_for{};
    };
    std::vector<Books> unread;
    int repeated{};  // rows that a new size pushed into the scrollback twice, as far as no others came since
    bool starts_below = true;  // what shows now stays, and the conversation begins under it
    bool skips_to_end{};       // of what stays: the conversation goes on

    // ---- whether the cursor is where we left it

    Deadline keys_held_until;  // for the answer; never: nobody asked
    int asked_for_row{};
    int64_t typed_ms{};
    int strays{};  // one after the other
    bool asks = environment_variable("TMUX").empty();

    // ---- sizes

    bool relocate{}, unsettled{}, usable = true;
    bool dragged{};  // one size follows the other: nothing is painted until it rests
    int64_t settles_ms{};
    bool rests() const { return monotonic_ms() >= settles_ms; }

    std::string pending;  // output that the terminal hasn't taken
    std::string lead;     // of the next frame
    uint64_t revision{};
    bool wants{}, given_back{};
    bool offers_pastes = true;
    Deadline pastes_again;  // when their modes are asked for once more

    // ---- what happened

    Ring<ScreenEvent> lately{256};
    uint64_t bytes{}, redraws{}, debounced_resizes{}, bottom_changes{};
    std::vector<Line> last_bottom;
    void note(std::string_view kind, std::string detail = {}) {
        lately.add({.at_ms = wall_ms(), .sequence = ++noted, .kind = kind, .detail = std::move(detail)});
    }
    uint64_t noted{};

    ~State() { stop_hearing(); }
    void stop_hearing();
    void begin_taken();
    ssize_t receive(char* buffer, size_t size);
    bool in_tmux() const { return replies.tmux || !environment_variable("TMUX").empty(); }
    void expect_answers(int ms);
    void take_late_answers();
    bool look_for_cursor();
    void wait_for_answers(int ms, bool (*enough)(const Replies&));
    Result<void> flush();
    void send(std::string_view text) {
        if (given_back) return;
        pending += text;
        (void)flush();
    }
    void place(std::string& frame);
    bool size_holds();
    bool find_again(std::string& frame);
    void find_first(const Rows& wanted, bool anew);
    void paint(const Picture& picture);
    void paint_inline(const Picture& picture, RowWriter& writer, std::string& frame);
    void push_out(int count, RowWriter& writer, std::string& frame);
    void note_above(const Line& row);
    void paint_alternate(const Picture& picture, RowWriter& writer, std::string& frame);
    void leave_alternate(std::string& frame);
    void end_frame(std::string frame, Cursor at, bool shown);
    FrameLog frames;
    void keep_frame(const Picture& picture);
    void clear_from(int row, std::string& frame);
    void repaint_all();
    void start_below(std::string& frame, int blank_rows = 0);
    void doubt_unread();
};

void Screen::State::stop_hearing() {
    if (events_end.exchange(-1) >= 0) {
        ::signal(SIGWINCH, SIG_DFL);
        ::signal(SIGCONT, SIG_DFL);
        stop_hearing_end();
    }
}

// ---- what comes from the terminal

ssize_t Screen::State::receive(char* buffer, size_t size) {
    const ssize_t count = ::read(in, buffer, size);
    if (count > 0) tape::input({buffer, static_cast<size_t>(count)});
    for (ssize_t i = 0; i < count && typed_ahead > 0; ++i, --typed_ahead)
        if (buffer[i] == '\n') buffer[i] = '\r';
    return count;
}

void Screen::State::expect_answers(int ms) {
    replies.position.reset();
    replies.expect_position();
    answers_by = Deadline::in_ms(patience(ms));
    late_answers_by = Deadline::in_ms(patience(kLateMs));
    keys_held_until = {};  // the next answer is for another question than theirs
}

// Before the terminal is somebody else's, who would take them for keys. What was typed behind them stays.
void Screen::State::take_late_answers() {
    std::string came;
    while ((replies.positions_due() > 0 || !replies.attributes) && !late_answers_by.passed() && !hung_up) {
        pollfd look{in, POLLIN, 0};
        const int ready = ::poll(&look, 1, late_answers_by.poll_ms());
        if (ready < 0 && errno != EINTR) break;
        if (ready <= 0) continue;
        char next = 0;
        if (receive(&next, 1) <= 0) break;
        came += next;
        if (next == 'R' || next == 'c') keys += replies.take(std::exchange(came, {}));
    }
    keys += replies.take(came);
    keys_held_until = {};
}

// A terminal that was cleared, or that somebody else wrote on, says so only when it is asked: when somebody
// begins to type. True while the keys wait for the answer. So none of them can end the program before it is
// here: the shell would take it for something typed.
bool Screen::State::look_for_cursor() {
    constexpr int kMostStrays = 2;  // then it counts rows otherwise than we do
    if (!keys_held_until.never()) {
        const bool due = replies.positions_due() > 0;
        if (due && !keys_held_until.passed() && keys.size() <= kMostHeld && !hung_up) return true;
        keys_held_until = {};
        asks &= !due;  // no key waits for such a terminal again
        const auto at = std::exchange(replies.position, std::nullopt);
        if (due || !at || alternate || relocate || unsettled || !size_holds()) return false;
        strays = at->row == asked_for_row ? 0 : strays + 1;
        asks &= strays < kMostStrays;
        if (strays > 0) repaint_all();
        return false;
    }
    if (keys.empty()) return false;
    const int64_t now = monotonic_ms(), rested = now - std::exchange(typed_ms, now);
    const bool begins = rested >= kTypingRests && keys[0] >= ' ' && keys[0] != 0x7f;
    if (!begins || !asks || !placed || !cursor_shown || alternate || relocate || unsettled || wants ||
        !pending.empty() || replies.positions_due() > 0 || hung_up)
        return false;
    asked_for_row = cursor.row;
    expect_answers(kPositionMs);
    keys_held_until = answers_by;
    send("\x1b[6n");
    return true;
}

void Screen::State::wait_for_answers(int ms, bool (*enough)(const Replies&)) {
    Deadline end = Deadline::in_ms(patience(ms)).or_earlier(answers_by);
    while (!enough(replies) && !end.passed()) {
        pollfd look{in, POLLIN, 0};
        int ready = ::poll(&look, 1, end.poll_ms());
        if (ready < 0 && errno != EINTR) return;
        if (ready <= 0) continue;
        char buffer[4096];
        ssize_t count = receive(buffer, sizeof buffer);
        if (count <= 0) {
            hung_up = true;
            return;
        }
        bool first_key = keys.empty();
        keys += replies.take({buffer, static_cast<size_t>(count)});
        if (first_key && !keys.empty() && !answers)
            end = end.or_earlier(Deadline::in_ms(patience(kPatienceWithKey)));
    }
}

Result<void> Screen::State::flush() {
    while (!pending.empty()) {
        ssize_t count = ::write(out.get(), pending.data(), pending.size());
        if (count > 0) {
            bytes += static_cast<uint64_t>(count);
            tape::output(std::string_view(pending).substr(0, static_cast<size_t>(count)));
            pending.erase(0, count);
        } else if (errno == EAGAIN) {
            return {};
        } else if (errno != EINTR) {
            pending.clear();
            hung_up = true;
            return fail("TerminalHungUp");
        }
    }
    return {};
}

// ---- where we are on the screen

void Screen::State::clear_from(int row, std::string& frame) {
    // Row by row: some terminals keep what one sequence clears, and add it to the scrollback.
    for (int i = row; i < size.rows; ++i) {
        fmt::format_to(std::back_inserter(frame), "\x1b[{};1H\x1b[K", i + 1);
        rows[i].clear();
        places[i] = {};
    }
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
        return;
    }
    // As many line feeds bring that row to the top, wherever it is.
    frame += std::string(size.rows - 1, '\n');
    top = 0;
}

// What is painted for one size and arrives at another leaves rubbish in the scrollback: resized() tells of
// the new one first.
bool Screen::State::size_holds() {
    const auto now = size_of(out.get());
    if (!now || *now == size) return true;
    (void)!::write(events_write.get(), "", 1);
    return false;
}

// After a new size: rows may have been broken anew, or have left the top. The cursor
// still stands in our rows. False when there is yet another size.
bool Screen::State::find_again(std::string& frame) {
    const int time = answers ? kSureMs : kPositionMs;
    expect_answers(time);
    send("\x1b[6n");
    wait_for_answers(time, [](const Replies& all) { return all.positions_due() == 0; });
    answers = replies.position.has_value();
    // An answer that is still due after so long was lost, and would hold up every later size.
    if (time == kSureMs) replies.give_up_positions();
    if (!size_holds()) return false;
    relocate = false;

    const bool breaks = in_tmux() || breaks_rows_anew();
    auto height = [&](int row) { return breaks ? height_of(rows[row], size.columns) : 1; };
    int own = std::min<int>(cursor.row, rows.size() - 1), above = breaks ? cursor.column / size.columns : 0;
    for (int row = top; row < own; ++row) above += height(row);
    int now = replies.position ? replies.position->row : std::min(cursor.row, size.rows - 1);
    int next = now - above, row = top;
    while (next < 0 && row < own) next += height(row++);
    // A row that is half gone stays as it is where it has text; of a frame or the composer nothing is missed.
    if (next > 0 && row > top && places[row - 1].row == Place::kNowhere) next = 0;
    const auto shown = std::ranges::find_if(
        places, [](const Place& place) { return place.row != Place::kNowhere && !place.again; });
    if (shown != places.end() && shown->row > first) {
        repeated += row - top;  // there is something before them that didn't show yet
    } else if (row > top) {
        for (int i = top; i < row; ++i) repeated += places[i].again;
        while (row < own && (places[row].row == Place::kNowhere || places[row].again)) ++row;
        const Place start = places[row].row == Place::kNowhere ? end_of_conversation : places[row];
        text_above = start.block == anchor.block ? text_above + cut : 0;
        cut = 0;
        for (int i = top; i < row; ++i) {
            if (places[i].row == Place::kNowhere || places[i].again) continue;
            if (places[i].block == start.block) text_above += text_in(rows[i]);
            note_above(rows[i]);
        }
        anchor = start;
        first = anchor.row;
    }
    top = std::clamp(next, 0, size.rows - 1);
    remaining = 0;  // what has no room any more goes to the scrollback
    rows.assign(size.rows, {});
    places.assign(size.rows, {});
    clear_from(top, frame);
    return true;
}

// Of frames that the terminal read with another size than they were made for, rows may be lost: they come
// again.
void Screen::State::doubt_unread() {
    const auto doubtful = std::ranges::find_if(
        unread, [&](const Books& books) { return !books.read_by.passed() || !pending.empty(); });
    if (doubtful != unread.end()) {
        first = doubtful->first;
        text_above = doubtful->text_above;
        cut = doubtful->cut;
        anchor = doubtful->anchor;
        last_words = std::move(doubtful->last_words);
        laid_out_for = doubtful->laid_out_for;
    }
    unread.clear();
}

void Screen::State::start_below(std::string& frame, int blank_rows) {
    unread.clear();
    int end = top;
    while (end < size.rows && places[end].row != Place::kNowhere) ++end;
    end += blank_rows;
    for (; end >= size.rows; --end) fmt::format_to(std::back_inserter(frame), "\x1b[{};1H\n", size.rows);
    clear_from(end - blank_rows, frame);
    top = end;
    starts_below = true;
}

void Screen::State::note_above(const Line& row) {
    last_words += words_in(row);
    if (last_words.size() > 2 * kMostWords) last_words.erase(0, last_words.size() - kMostWords);
}

// Which of the conversation's rows is the first that isn't in the scrollback.
void Screen::State::find_first(const Rows& wanted, bool anew) {
    if (starts_below) {
        first = skips_to_end ? wanted.size()
                : wanted.left
                    ? std::min(wanted.block_start(wanted.left->block) + wanted.left->offset, wanted.size())
                    : 0;
        cut = 0;
        last_words.clear();
    } else {
        // By its block: there may be more or fewer rows before it than there were.
        first = wanted.block_start(anchor.block);
        const size_t end = wanted.block_start(anchor.block + 1);
        if (anew && laid_out_for != size.columns) {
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
    skips_to_end = false;
}

// ---- painting

void Screen::State::paint(const Picture& picture) {
    wants = false;
    if (unsettled && rests()) unsettled = dragged = false;
    if (!pending.empty() || !usable || dragged || !TakenTerminal::taken() || !size_holds()) {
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
        if (relocate && !find_again(frame)) {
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

void Screen::State::paint_inline(const Picture& picture, RowWriter& writer, std::string& frame) {
    const Rows& wanted = picture.conversation ? *picture.conversation : kNoRows;
    bool anew = starts_below || conversation != &wanted || generation != wanted.generation();
    // Another conversation begins under the one before, also when nobody said so.
    if (anew && conversation && !starts_below &&
        (conversation != &wanted || wanted.block_start(anchor.block) >= wanted.size())) {
        start_below(frame);
    }
    std::optional<Books> books;
    if (!starts_below) books = {{}, first, text_above, cut, anchor, last_words, laid_out_for};
    find_first(wanted, anew);
    bool grew = anew || wanted.size() - first > remaining;
    if (starts_below) repeated = 0;
    if (const size_t before = end_of_conversation.row; !anew && wanted.size() > before)
        repeated -= static_cast<int>(std::min<size_t>(repeated, wanted.size() - before));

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
    auto place_of = [&](size_t row) {
        size_t block = wanted.block_of(row);
        return Place{row, block, row - wanted.block_start(block)};
    };

    // What has no room pushes rows into the scrollback: first the shell's, then ours once they are final.
    // When only the bottom grew (a menu, a long draft), it covers rows instead, and they come back.
    int over = std::max(total - space, 0);
    int push = grew && !unsettled ? over : std::min(over, top);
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
    // Not while the size changes: the next one could push them out again.
    const size_t most_again = std::max(size.rows - repeated, 0);
    if (first > 0 && total < size.rows - top && !picture.bottom.empty() && !unsettled && most_again > 0) {
        push_out(std::exchange(top, 0), writer, frame);
        if (std::exchange(cut, 0)) ++repeated;  // below the row before it, it stands whole
        again = static_cast<int>(std::min({first, most_again, static_cast<size_t>(size.rows - total)}));
    }

    int covered = std::max(total - (size.rows - top), 0);
    for (int row = top; row < size.rows; ++row) {
        int index = covered - again + row - top;
        const Line& next = index < total ? line(index) : kEmpty;
        writer.change(row, rows[row], next);
        if (rows[row] != next) rows[row] = next;
        places[row] = index < from_conversation ? place_of(first + index) : Place{};
        places[row].again = index < 0;
    }
    writer.plain();
    int bottom_row = top + from_conversation - covered + again;
    for (size_t index = 0; index < left; ++index) note_above(line(static_cast<int>(index)));
    if (left > 0) cut = 0;
    first += left;
    end_of_conversation = {.row = wanted.size()};
    if (wanted.size() > 0) {
        end_of_conversation = place_of(wanted.size() - 1);
        ++end_of_conversation.row;
        ++end_of_conversation.offset;
    }
    const Place next = first < wanted.size() ? place_of(first) : end_of_conversation;
    const bool further = !anew && next.block == anchor.block && next.offset >= anchor.offset;
    if (!further) text_above = 0;
    for (size_t row = first - next.offset + (further ? anchor.offset : 0); row < first; ++row)
        text_above += text_in(wanted.row(row));
    anchor = next;
    wanted.left = {anchor.block, anchor.offset};
    conversation = &wanted;
    generation = wanted.generation();
    if (anew) note("source_rewrite", fmt::format("rows={}", wanted.size()));
    if (left > 0) note("commit", fmt::format("rows={} first={}", left, first));
    if (last_bottom != picture.bottom) {
        ++bottom_changes;
        last_bottom = picture.bottom;
    }
    // The rest is pushed when the size rests.
    remaining = (unsettled || held) && covered > 0 ? 0 : wanted.size() - first;
    laid_out_for = size.columns;
    starts_below = false;
    TakenTerminal::set_end(std::clamp(bottom_row, 0, size.rows - 1));

    Cursor at = picture.cursor.value_or(Cursor{.column = 0, .row = bottom_skips});
    at.row = std::clamp(bottom_row + at.row - bottom_skips, 0, size.rows - 1);
    at.column = std::clamp(at.column, 0, size.columns - 1);
    if (left > 0 && books) {
        std::erase_if(unread, [](const Books& old) { return old.read_by.passed(); });
        books->read_by = Deadline::in_ms(kReadMs + static_cast<int64_t>(frame.size()) / kReadPerMs);
        unread.push_back(std::move(*books));
    }
    end_frame(std::move(frame), at, picture.cursor.has_value());
}

void Screen::State::paint_alternate(const Picture& picture, RowWriter& writer, std::string& frame) {
    if (!alternate) {
        frame += "\x1b[?1049h\x1b[H\x1b[2J";
        alternate.emplace(size.rows);
        TakenTerminal::set_alternate(true);
    }
    if (static_cast<int>(alternate->size()) != size.rows) {
        frame += "\x1b[H\x1b[2J";
        alternate->assign(size.rows, {});
    }
    if (picture.mouse != mouse) {
        mouse = picture.mouse;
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
    end_frame(std::move(frame), at, picture.cursor.has_value());
    cursor = kept;
}

void Screen::State::leave_alternate(std::string& frame) {
    if (!alternate) return;
    if (std::exchange(mouse, false)) frame += "\x1b[?1000l\x1b[?1006l";
    // tmux puts rows of this screen into the scrollback when the size has changed: blank, with the cursor
    // above.
    if (relocate) frame += "\x1b[H\x1b[2J";
    frame += "\x1b[?1049l";
    alternate.reset();
    TakenTerminal::set_alternate(false);
    if (relocate) {  // the position is asked for where it was changed
        send(std::exchange(frame, {}));
    }
}

void Screen::State::end_frame(std::string frame, Cursor at, bool shown) {
    std::string end;
    // Where it isn't shown it stands in a known place all the same: after a new size our rows are found by
    // it.
    if (!frame.empty() || (shown && (at != cursor || !cursor_shown))) {
        end = fmt::format("\x1b[{};{}H", at.row + 1, at.column + 1);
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

// ---- the terminal is taken and given back

void Screen::State::begin_taken() {
    note("reset", fmt::format("{}x{}", size.columns, size.rows));
    rows.assign(size.rows, {});
    places.assign(size.rows, {});
    placed = cursor_shown = false;
    starts_below = true;
    unread.clear();
    replies.attributes = false;
    expect_answers(kAnswerMs);
    typed_ms = monotonic_ms();  // the next question can wait
    offers_pastes = true;
    pastes_again = Deadline::in_ms(kPasteModesMs);
    // The last question is one that every terminal answers: then nothing more will come.
    const std::string_view term = environment_variable("TERM");
    const bool may_be_tmux = term.starts_with("screen") || term.starts_with("tmux");
    send(std::string(TakenTerminal::modes()) + "\x1b]11;?\x1b\\\x1b[6n" + (may_be_tmux ? "\x1b[>c" : "") +
         "\x1b[c" + ours);
    TakenTerminal::set_coloured(!ours.empty());
}

// A description of our own: writes that don't wait must stay our matter, and not the shell's.
static Result<Fd> open_anew(int terminal) {
    constexpr int kHow = O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
    Fd opened(::open(fmt::format("/proc/self/fd/{}", terminal).c_str(), kHow));
    if (opened) return opened;
    const int why = errno;
    // Behind `su` it belongs to who logged in. Its other name is open to all who have it.
    opened.reset(::open("/dev/tty", kHow));
    unsigned meant = 0, found = 0;
    if (opened && ::ioctl(terminal, TIOCGDEV, &meant) == 0 && ::ioctl(opened.get(), TIOCGDEV, &found) == 0 &&
        meant == found)
        return opened;
    return fail_errno(why);
}

Screen::Screen(std::unique_ptr<State> state) : state_(std::move(state)) {}

Result<std::unique_ptr<Screen>> Screen::open(int in, int out) {
    if (!::isatty(in) || !::isatty(out)) {
        return fail(is_gone(in) || is_gone(out) ? "TerminalHungUp" : "NotATerminal");
    }
    if (environment_variable("TERM") == "dumb") return fail("DumbTerminal");
    auto state = std::make_unique<State>();
    state->in = in;
    state->size = TRY(size_of(out));
    state->out = TRY(open_anew(out));
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return fail_errno(errno);
    state->events.reset(ends[0]);
    state->events_write.reset(ends[1]);
    TRY(TakenTerminal::take(in, state->out.get()));
    (void)::ioctl(in, FIONREAD, &state->typed_ahead);
    events_end = ends[1];
    struct sigaction action{};
    action.sa_handler = on_event;
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    ::sigaction(SIGWINCH, &action, nullptr);
    ::sigaction(SIGCONT, &action, nullptr);
    hear_end();
    if (auto recorded = tape::start(state->size.columns, state->size.rows); !recorded) {
        TakenTerminal::release();
        return std::unexpected(recorded.error());
    }
    state->begin_taken();
    return std::unique_ptr<Screen>(new Screen(std::move(state)));
}

Screen::~Screen() { give_back(); }

void Screen::give_back() {
    if (state_->given_back) return;
    std::string frame;
    state_->leave_alternate(frame);
    state_->send(frame);
    for (int tries = 0; tries < 5 && busy(); ++tries) {
        pollfd ready{out_fd(), POLLOUT, 0};
        if (::poll(&ready, 1, 50) <= 0 || !state_->flush()) break;
    }
    state_->take_late_answers();
    TakenTerminal::release();
    state_->given_back = true;
    state_->stop_hearing();
}

Result<std::string> Screen::read() {
    State& state = *state_;
    pollfd look{state.in, POLLIN, 0};
    while (!state.hung_up && ::poll(&look, 1, 0) > 0) {
        char buffer[65536];
        ssize_t count = state.receive(buffer, sizeof buffer);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0)
            state.hung_up = true;
        else
            state.keys += state.replies.take({buffer, static_cast<size_t>(count)});
        if (std::exchange(state.replies.changed, false) && state.ours.empty()) state.send("\x1b]11;?\x1b\\");
        if (count < static_cast<ssize_t>(sizeof buffer) || state.keys.size() > (1 << 20)) break;
    }
    if (state.look_for_cursor()) return std::string();
    if (state.keys.empty() && state.hung_up) return fail("TerminalHungUp");
    return std::exchange(state.keys, {});
}

bool Screen::has_input() const {
    return (!state_->keys.empty() && state_->keys_held_until.never()) || state_->hung_up;
}
int Screen::in_fd() const { return state_->in; }
int Screen::event_fd() const { return state_->events.get(); }
int Screen::asked_to_end() const { return tui::asked_to_end; }
Deadline Screen::due() const {
    const State& state = *state_;
    const Deadline rest = state.unsettled
                              ? Deadline::in_ms(std::max<int64_t>(state.settles_ms - monotonic_ms(), 0))
                              : Deadline();
    return rest.or_earlier(state.keys_held_until);
}
bool Screen::awaits_answer() const {
    return state_->replies.positions_due() > 0 && !state_->late_answers_by.passed();
}
Size Screen::size() const { return state_->size; }

bool Screen::resized() {
    State& state = *state_;
    char buffer[64];
    bool woken = false;
    while (::read(state.events.get(), buffer, sizeof buffer) > 0) woken = true;
    if (!woken) return false;
    if (went_on.exchange(false) && TakenTerminal::taken()) {
        // Somebody stopped us from outside: the terminal may have been anybody's meanwhile.
        TakenTerminal::take_again();
        state.skips_to_end = true;
        state.begin_taken();
        state.wants = true;
    }
    auto size = size_of(state.out.get());
    if (!size) {
        if (size.error() == "TerminalHungUp") state.hung_up = true;
        state.usable = false;
        return false;
    }
    bool was_usable = std::exchange(state.usable, true);
    if (*size == state.size && was_usable) return false;
    state.size = *size;
    state.note("resize", fmt::format("{}x{}", size->columns, size->rows));
    tape::resize(size->columns, size->rows);
    state.debounced_resizes += state.unsettled;
    state.relocate = state.placed;
    state.doubt_unread();
    if (state.alternate) state.alternate->clear();
    if (!state.placed) {
        state.rows.assign(size->rows, {});
        state.places.assign(size->rows, {});
    }
    // The multiplexer may have the next size already, and tells it late.
    const bool in_tmux = state.in_tmux();
    state.dragged = std::exchange(state.unsettled, true) || in_tmux;
    state.settles_ms = monotonic_ms() + (in_tmux ? kSettleInTmux : kSettle);
    state.wants = true;
    return true;
}

bool Screen::dark() {
    State& state = *state_;
    state.wait_for_answers(kAnswerMs, [](const Replies& all) { return all.attributes || all.dark; });
    if (state.replies.dark) return *state.replies.dark;
    return !config::themes::light_by_environment().value_or(false);
}

Colour Screen::background() { return state_->replies.background.value_or(Colour{}); }

void Screen::set_colours(const Colour& text, const Colour& background) {
    std::string wanted;
    for (const auto& [code, colour] : {std::pair{10, text}, std::pair{11, background}})
        if (colour.kind == Colour::Kind::rgb)
            wanted +=
                fmt::format("\x1b]{};rgb:{:02x}/{:02x}/{:02x}\x1b\\", code, colour.r, colour.g, colour.b);
    State& state = *state_;
    if (wanted == state.ours) return;
    // Its own first: the new ones may be fewer.
    state.send((state.ours.empty() ? "" : "\x1b]110\x1b\\\x1b]111\x1b\\") + wanted +
               (wanted.empty() ? "\x1b]11;?\x1b\\" : ""));
    state.ours = std::move(wanted);
    TakenTerminal::set_coloured(!state.ours.empty());
}

void Screen::paint(const Picture& picture) { state_->paint(picture); }

bool Screen::wants_paint() const {
    const State& state = *state_;
    return state.pending.empty() && ((state.wants && !state.dragged) || (state.unsettled && state.rests()));
}

bool Screen::is_shown(uint64_t revision) const {
    return state_->revision == revision && !busy() && !state_->wants && state_->usable;
}

int Screen::out_fd() const { return state_->out.get(); }
bool Screen::busy() const { return !state_->pending.empty(); }
Result<void> Screen::write_more() { return state_->flush(); }

void Screen::set_title(std::string_view title) {
    std::string shown;
    for (size_t at = 0; at < title.size();) {
        Utf8Step step = utf8_step(title, at);
        bool control = step.character < 32 || (step.character >= 127 && step.character < 160);
        if (step.valid && !control) shown += title.substr(at, step.size);
        at += step.size;
    }
    if (shown.size() > 128) shown = std::string(utf8_prefix(shown, 125)) + "...";
    TakenTerminal::set_titled();
    state_->send("\x1b]0;" + shown + "\x1b\\");
}

void Screen::tell(std::string_view sequence) {
    TakenTerminal::set_state_told(sequence.find("\x1b]9;4;") != sequence.npos);
    state_->send(sequence);
}
void Screen::copy(std::string_view text) { state_->send("\x1b]52;c;" + base64(text) + "\x1b\\"); }

void Screen::ask(std::string_view question) { state_->send(std::string(question)); }

ClipboardReplies Screen::take_clipboard_replies() { return std::exchange(state_->replies.clipboard, {}); }

void Screen::refuse_paste_offers() {
    state_->offers_pastes = false;
    state_->send("\x1b[?5522l");
}

void Screen::suspend() {
    State& state = *state_;
    std::string frame;
    state.leave_alternate(frame);
    state.send(frame);
    state.take_late_answers();
    TakenTerminal::release();
    ::signal(SIGCONT, SIG_DFL);
    ::kill(0, SIGTSTP);  // the whole job, as the terminal itself would
    struct sigaction action{};
    action.sa_handler = on_event;
    action.sa_flags = SA_RESTART | SA_ONSTACK;
    ::sigaction(SIGCONT, &action, nullptr);
    if (!TakenTerminal::take(state.in, state.out.get())) state.hung_up = true;
    if (auto size = size_of(state.out.get())) state.size = *size;
    state.skips_to_end = true;
    state.begin_taken();
    state.wants = true;
}

void Screen::State::repaint_all() {
    if (alternate) alternate->clear();
    ++redraws;
    note("redraw");
    std::string frame;
    // After a new size the rows are looked for first, and cleared then.
    if (placed && !alternate && !relocate) clear_from(top, frame);
    send(frame);
    wants = true;
}
void Screen::repaint_all() { state_->repaint_all(); }

ScreenReport Screen::report() const {
    const State& state = *state_;
    ScreenReport report{
        .size = state.size,
        .top = state.top,
        .bottom = state.size.rows - std::min(state.size.rows, static_cast<int>(state.last_bottom.size())),
        .cursor = state.cursor,
        .cursor_shown = state.cursor_shown,
        .synchronized = state.synchronized,
        .above = state.first,
        .all = state.first + state.remaining,
        .above_of_block = state.anchor.offset,
        .laid_out_for = state.laid_out_for,
        .placed = state.placed,
        .searching = state.relocate,
        .waits = state.wants,
        .behind = !state.pending.empty(),
        .rows = {},
        .events = state.lately.read().entries,
        .bytes = state.bytes,
        .redraws = state.redraws,
        .debounced_resizes = state.debounced_resizes,
        .bottom_changes = state.bottom_changes};
    for (const Line& row : state.alternate ? *state.alternate : state.rows) {
        std::string& text = report.rows.emplace_back();
        for (const Span& span : row) text += span.text;
    }
    return report;
}

Screen::Shown Screen::shown() const {
    const State& state = *state_;
    Shown shown{.top = state.top, .end = state.top};
    for (int row = state.top; row < state.size.rows && state.places[row].row != State::Place::kNowhere;
         ++row) {
        shown.end = row + 1;
        if (state.places[row].again) continue;
        if (shown.rows++ == 0 && state.first > 0) shown.words = stable_hash(words_in(state.rows[row]));
    }
    return shown;
}

void Screen::go_on(const Rows& conversation, const Shown& shown) {
    State& state = *state_;
    const size_t size = conversation.size();
    size_t first = shown.words ? size - std::min(size, shown.rows) : 0;
    // The other process may have had notices among them that are gone.
    for (size_t back = 0; shown.words && back < 2 * shown.rows && back < size; ++back)
        if (stable_hash(words_in(conversation.row(size - 1 - back))) == shown.words) first = size - 1 - back;
    if (size > 0) {
        const size_t block = conversation.block_of(std::min(first, size - 1));
        conversation.left = {block, first - conversation.block_start(block)};
    }
    state.starts_below = state.wants = true;
    state.unread.clear();
    // What was typed meanwhile may stand there.
    const bool as_left = state.top == shown.end || state.top == shown.end + 1;
    if (!state.placed || state.relocate || !as_left || shown.top < 0 || shown.top > shown.end) return;
    state.top = shown.top;
    state.clear_from(state.top, state.lead);
}

void Screen::start_below() {
    State& state = *state_;
    if (!state.placed || state.starts_below) return;
    state.note("transition");
    std::string frame;
    state.leave_alternate(frame);
    if (state.relocate) {  // what shows is looked for first, and gives way
        state.starts_below = true;
    } else {
        state.start_below(frame, 1);
    }
    state.send(frame);
    state.wants = true;
}

}  // namespace zelk::tui
