/*
 * Takes a terminal over, exchanges keys and frames with it, and hands it back. Screen::open()
 * checks the descriptors and the size before it changes anything, then begin_taken() sends the
 * first questions. Bytes come in through receive(), `replies` picks the terminal's answers out of
 * them, and the rest gathers in `keys` until read() hands it on. Output waits in `pending`, which
 * flush() empties as far as the terminal takes it. A byte in the event pipe makes resized() look
 * again at size and stops, so it belongs before layout and painting. Late answers are collected
 * before the terminal is released.
 */
#include "engine/tui/screen/screen.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include "base/crypto/hash.h"
#include "base/test_switches.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/config/themes/find_theme.h"
#include "engine/tui/screen/row_text.h"
#include "engine/tui/screen/screen_state.h"
#include "engine/tui/screen/taken_terminal.h"
#include "engine/tui/screen/tape.h"

namespace zelk::tui {
namespace {

constexpr int kLeastRows = 5;
// 512 x 512 is just allowed, 512 x 513 is not.
constexpr int64_t kMostCells = 262144;
constexpr int kTypingRests = 1000;  // what comes after such a pause is the start of something
// Bytes of keys that may pile up behind a cursor question; with one more, look_for_cursor() stops
// waiting for the answer.
constexpr size_t kMostHeld = 4096;
constexpr int kPatienceWithKey = 30;  // once something was typed: a terminal that is silent delays no key
// A size that is dragged about has come to rest. The multiplexer tells of it every quarter of a second.
constexpr int kSettle = 100, kSettleSlowly = 300;

// How long to wait for an answer.
int patience(int ms) {
    // The switch can only lengthen a wait: 200 stays 200 with a switch of 50 and becomes 1000 with
    // one of 1000. What isn't a number counts as 0.
    return std::max(ms, read_number<int>(test_switch(TestSwitch::terminal_patience_ms)).value_or(0));
}

bool synchronizes() {
    std::string_view wish = environment_variable("ZELK_SYNC_UPDATES");
    return std::ranges::none_of(std::array<std::string_view, 3>{"0", "off", "false"},
                                [&](std::string_view no) { return equal_ignoring_case(wish, no); });
}

// A terminal that is gone is told from one that never was, such as a pipe whose other end is closed.
bool is_gone(int fd) {
    struct stat status;
    // After a hang-up a terminal is still a character device, though isatty() fails on it.
    // /dev/null is one too, but poll() finds no error there, so it counts as never having been a
    // terminal.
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
    // 65535 needs its own test: 65535 rows of 4 columns are 262140 cells, which the product would
    // let through. That is taken in 64 bits because two 16-bit sides can overflow an int.
    if (size.ws_row == 65535 || size.ws_col == 65535 || int64_t{size.ws_row} * size.ws_col > kMostCells) {
        return fail("TerminalTooLarge");
    }
    return Size{size.ws_col, size.ws_row};
}

}  // namespace

// ---- what comes from the terminal

ssize_t Screen::State::receive(char* buffer, size_t size) {
    const ssize_t count = ::read(in, buffer, size);
    // Recorded before the loop below changes anything, so the tape holds the bytes as they came.
    if (count > 0) tape::input({buffer, static_cast<size_t>(count)});
    // `typed_ahead` counts the bytes that already lay in the input when open() took the terminal.
    // The usual line mode stores Enter as \n, so those become the \r that a key sends now. The
    // count goes on over several reads, and later newlines stay as they are.
    for (ssize_t i = 0; i < count && typed_ahead > 0; ++i, --typed_ahead)
        if (buffer[i] == '\n') buffer[i] = '\r';
    return count;
}

// begin_taken() and look_for_cursor() call this just before they send \x1b[6n. The old position is
// dropped so that it can't pass for the new answer. `answers_by` limits the ordinary wait,
// `late_answers_by` the one before the terminal is given away.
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
    while ((replies.answers_due() || !replies.attributes) && !late_answers_by.passed() && !hung_up) {
        pollfd look{in, POLLIN, 0};
        const int ready = ::poll(&look, 1, late_answers_by.poll_ms());
        if (ready < 0 && errno != EINTR) break;
        if (ready <= 0) continue;
        char next = 0;
        // One byte at a time: whatever follows the last answer stays in the terminal's input for
        // the next reader.
        if (receive(&next, 1) <= 0) break;
        came += next;
        // These letters end a cursor report, the attributes and a status report. Only after one of
        // them can an answer be complete, so the bytes are gathered until then.
        if (next == 'R' || next == 'c' || next == 'n') keys += replies.take(std::exchange(came, {}));
    }
    keys += replies.take(came);
    keys_held_until = {};
}

// A terminal that was cleared, or that somebody else wrote on, says so only when it is asked: when somebody
// begins to type. True while the keys wait for the answer. So none of them can end the program before it is
// here: the shell would take it for something typed.
bool Screen::State::look_for_cursor() {
    constexpr int kMostStrays = 2;  // then it counts rows otherwise than we do
    // A question is out and keys wait behind it. The wait ends with the answer, the deadline, too
    // many keys or a hang-up.
    if (!keys_held_until.never()) {
        const bool due = replies.positions_due() > 0;
        if (due && !keys_held_until.passed() && keys.size() <= kMostHeld && !hung_up) return true;
        keys_held_until = {};
        asks &= !due;  // no key waits for such a terminal again
        const auto at = std::exchange(replies.position, std::nullopt);
        if (due || !at || alternate || relocate || unsettled || !size_holds()) return false;
        // Counts misses in a row; one hit sets it back to 0. The first miss repaints, the second
        // repaints too and ends the asking.
        strays = at->row == asked_for_row ? 0 : strays + 1;
        asks &= strays < kMostStrays;
        if (strays > 0) repaint_all();
        return false;
    }
    if (keys.empty()) return false;
    // The time is renewed by any call that finds keys and no open question, whether or not one is
    // asked now, so `rested` is the pause since the keys before.
    const int64_t now = monotonic_ms(), rested = now - std::exchange(typed_ms, now);
    // An "h" after 1200 ms asks; the same after 300 ms doesn't, nor does an arrow key, which
    // starts with an escape.
    const bool begins = rested >= kTypingRests && keys[0] >= ' ' && keys[0] != 0x7f;
    // The answer is compared with `cursor.row`, which says something only while the cursor shows
    // on a settled screen and no frame is wanted or under way.
    if (!begins || !asks || !placed || !cursor_shown || alternate || relocate || unsettled || wants ||
        !pending.empty() || replies.positions_due() > 0 || hung_up)
        return false;
    asked_for_row = cursor.row;
    expect_answers(kPositionMs);
    // Has to follow expect_answers(), which clears this field and sets the deadline that is copied
    // here.
    keys_held_until = answers_by;
    send("\x1b[6n");
    return true;
}

void Screen::State::wait_for_answers(int ms, bool (*enough)(const Replies&)) {
    // Never beyond the deadline of the question itself: once that has passed, a later call returns
    // without polling.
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
        // Only the first key shortens the wait, and only while the terminal hasn't proved that it
        // answers. With 200 ms to wait and a key after 50, it ends at 80.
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
            // A terminal may take part of a frame; the rest stays at the front and is tried again
            // at once. On EAGAIN it is left there, busy() stays true, and the caller polls
            // out_fd() before the next try.
            pending.erase(0, count);
        } else if (errno == EAGAIN) {
            return {};
        } else if (errno != EINTR) {
            // Without this busy() would stay true for good, and a loop would go on trying to write
            // to a terminal that is gone.
            pending.clear();
            hung_up = true;
            return fail("TerminalHungUp");
        }
    }
    return {};
}

// What is painted for one size and arrives at another leaves rubbish in the scrollback: resized() tells of
// the new one first.
bool Screen::State::size_holds() {
    const auto now = size_of(out.get());
    // A size that can't be read counts as unchanged. A different one puts a byte into the event
    // pipe, which wakes the loop so that resized() runs.
    if (!now || *now == size) return true;
    (void)!::write(events_write.get(), "", 1);
    return false;
}

// ---- the terminal is taken and given back

void Screen::State::keep_for_later() {
    if (!placed) return;  // another stop, before anything was painted
    // The rows are moved out, not copied, so begin_taken() has to come next and fill `rows` anew.
    // Both callers do that.
    goes_on.emplace();
    for (size_t row = 0; row < rows.size(); ++row)
        if (places[row].row != Place::kNowhere) goes_on->emplace_back(places[row], std::move(rows[row]));
}

void Screen::State::begin_taken() {
    note("reset", fmt::format("{}x{}", size.columns, size.rows));
    rows.assign(size.rows, {});
    places.assign(size.rows, {});
    placed = cursor_shown = false;
    starts_below = true;
    replies.attributes = false;
    expect_answers(kAnswerMs);
    typed_ms = monotonic_ms();  // the next question can wait
    offers_pastes = true;
    pastes_again = Deadline::in_ms(kPasteModesMs);
    // The last question is one that every terminal answers: then nothing more will come.
    const std::string_view term = environment_variable("TERM");
    const bool may_be_tmux = term.starts_with("screen") || term.starts_with("tmux");
    // The background is asked for before `ours` sets our colours again, or the answer would name
    // our own.
    send(std::string(TakenTerminal::modes()) + "\x1b]11;?\x1b\\\x1b[6n" + (may_be_tmux ? "\x1b[>c" : "") +
         "\x1b[c" + ours);
    TakenTerminal::set_coloured(!ours.empty());
}

// A description of our own: writes that don't wait must stay our matter, and not the shell's.
static Result<Fd> open_anew(int terminal) {
    // O_NONBLOCK belongs to the open file description, and a duplicate shares that with the shell.
    // So the ways that make a new one are tried first. O_NOCTTY keeps the open from giving us a
    // controlling terminal.
    constexpr int kHow = O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
    Fd opened(::open(fmt::format("/proc/self/fd/{}", terminal).c_str(), kHow));
    if (opened) return opened;
    // Behind `su` it belongs to who logged in. Its other name is open to all who have it.
    opened.reset(::open("/dev/tty", kHow));
    unsigned meant = 0, found = 0;
    // /dev/tty is the controlling terminal, which needn't be the one we were given. Only equal
    // device numbers show that both are the same.
    if (opened && ::ioctl(terminal, TIOCGDEV, &meant) == 0 && ::ioctl(opened.get(), TIOCGDEV, &found) == 0 &&
        meant == found)
        return opened;
    // Behind `su -c` it has no such name. Then a terminal that is slow has us wait.
    opened.reset(::fcntl(terminal, F_DUPFD_CLOEXEC, 0));
    return opened ? Result<Fd>(std::move(opened)) : fail_errno(errno);
}

Screen::Screen(std::unique_ptr<State> state) : state_(std::move(state)) {}

Result<std::unique_ptr<Screen>> Screen::open(int in, int out) {
    if (!::isatty(in) || !::isatty(out)) {
        return fail(is_gone(in) || is_gone(out) ? "TerminalHungUp" : "NotATerminal");
    }
    if (environment_variable("TERM") == "dumb") return fail("DumbTerminal");
    auto state = std::make_unique<State>();
    state->in = in;
    state->synchronized = synchronizes();
    // Read before take(), so that a size we can't use leaves the terminal untouched.
    state->size = TRY(size_of(out));
    state->out = TRY(open_anew(out));
    int ends[2];
    // Neither end may block: resized() reads until the pipe is empty, and who writes into a full
    // one has nothing to add, as it is readable already.
    if (::pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return fail_errno(errno);
    state->events.reset(ends[0]);
    state->events_write.reset(ends[1]);
    TRY(TakenTerminal::take(in, state->out.get()));
    (void)::ioctl(in, FIONREAD, &state->typed_ahead);
    hear_signals(ends[1]);
    // The terminal is taken by now but there is no Screen yet whose destructor would release it,
    // so a failure has to do it here.
    if (auto recorded = tape::start(state->size.columns, state->size.rows); !recorded) {
        TakenTerminal::release();
        return std::unexpected(recorded.error());
    }
    state->begin_taken();
    return std::unique_ptr<Screen>(new Screen(std::move(state)));
}

Screen::~Screen() { give_back(); }

std::string Screen::give_back() {
    // The destructor calls this again after an explicit call, and then there is nothing left to
    // do.
    if (state_->given_back) return {};
    std::string frame;
    state_->leave_alternate(frame);
    state_->send(frame);
    // Five rounds at most, and a terminal that takes nothing for 50 ms ends them, so one that is
    // stuck can't hold up the exit.
    for (int tries = 0; tries < 5 && busy(); ++tries) {
        pollfd ready{out_fd(), POLLOUT, 0};
        if (::poll(&ready, 1, 50) <= 0 || !state_->flush()) break;
    }
    state_->take_late_answers();
    TakenTerminal::release();
    state_->given_back = true;
    stop_hearing_signals();
    return std::exchange(state_->keys, {});
}

Result<std::string> Screen::read() {
    State& state = *state_;
    const bool asked = state.replies.ready_due();
    pollfd look{state.in, POLLIN, 0};
    while (!state.hung_up && ::poll(&look, 1, 0) > 0) {
        char buffer[65536];
        ssize_t count = state.receive(buffer, sizeof buffer);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0)
            state.hung_up = true;
        else
            state.keys += state.replies.take({buffer, static_cast<size_t>(count)});
        // The terminal's colours changed, so its background is asked for again. While `ours` is
        // set the answer would only repeat our colour.
        if (std::exchange(state.replies.changed, false) && state.ours.empty()) state.send("\x1b]11;?\x1b\\");
        // A read that doesn't fill the buffer has emptied the input. Above 1 MiB of keys the loop
        // stops too, so that a huge paste lets the caller do other work in between.
        if (count < static_cast<ssize_t>(sizeof buffer) || state.keys.size() > (1 << 20)) break;
    }
    state.answers |= state.replies.position.has_value();  // from far away that takes its time
    if (asked && !state.replies.ready_due()) state.note_read();
    if (state.look_for_cursor()) return std::string();
    // Keys go out before the hang-up is told: it is reported once none are left.
    if (state.keys.empty() && state.hung_up) return fail("TerminalHungUp");
    return std::exchange(state.keys, {});
}

bool Screen::has_input() const {
    // dark() may have gathered keys while it waited, and poll() can't see those any more. Held
    // keys don't count, or a loop would spin until the answer comes.
    return (!state_->keys.empty() && state_->keys_held_until.never()) || state_->hung_up;
}
int Screen::in_fd() const { return state_->in; }
int Screen::event_fd() const { return state_->events.get(); }
int Screen::asked_to_end() const { return tui::asked_to_end(); }
Deadline Screen::due() const {
    const State& state = *state_;
    // With `settles_ms` at 1100 and the clock at 1040 this is due in 60 ms; a time that has passed
    // gives 0. A Deadline without a time never comes.
    const Deadline rest = state.unsettled
                              ? Deadline::in_ms(std::max<int64_t>(state.settles_ms - monotonic_ms(), 0))
                              : Deadline();
    return rest.or_earlier(state.keys_held_until);
}
bool Screen::awaits_answer() const {
    return state_->replies.answers_due() && !state_->late_answers_by.passed();
}
Size Screen::size() const { return state_->size; }

bool Screen::resized() {
    State& state = *state_;
    char buffer[64];
    bool woken = false;
    while (::read(state.events.get(), buffer, sizeof buffer) > 0) woken = true;
    if (!woken) return false;
    if (went_on() && TakenTerminal::taken()) {
        // Somebody stopped us from outside: the terminal may have been anybody's meanwhile.
        TakenTerminal::take_again();
        state.keep_for_later();
        state.begin_taken();
        state.wants = true;
    }
    auto size = size_of(state.out.get());
    if (!size) {
        // Other errors, such as a window that is too small, only make the screen unusable until a
        // size can be read again.
        if (size.error() == "TerminalHungUp") state.hung_up = true;
        state.usable = false;
        return false;
    }
    // The first good size after an unusable one counts as new even if it equals the old one.
    bool was_usable = std::exchange(state.usable, true);
    const bool moved = size_changed();  // and perhaps back again
    if (*size == state.size && was_usable && !moved) return false;
    state.size = *size;
    state.note("resize", fmt::format("{}x{}", size->columns, size->rows));
    tape::resize(size->columns, size->rows);
    state.debounced_resizes += state.unsettled;
    state.relocate = state.placed;
    const bool early = state.doubt_unread();
    if (state.alternate) state.alternate->clear();
    // Once something was placed, the old rows are kept for the search that `relocate` asks for.
    if (!state.placed) {
        state.rows.assign(size->rows, {});
        state.places.assign(size->rows, {});
    }
    // Uses `unsettled` from before this change, so it must come before the next line. One slow
    // step keeps the rest of a drag slow.
    state.settles_slowly = early || state.in_tmux() || (state.unsettled && state.settles_slowly);
    state.unsettled = true;
    // Each new size starts the pause again: changes at 0, 60 and 120 ms come to rest at 220 with
    // the short pause.
    state.settles_ms = monotonic_ms() + (state.settles_slowly ? kSettleSlowly : kSettle);
    state.wants = true;
    return true;
}

bool Screen::dark() {
    State& state = *state_;
    // The attributes are asked for last, so once they are here without a background, none will
    // come. Then the environment decides, and if that says nothing the answer is dark.
    state.wait_for_answers(State::kAnswerMs, [](const Replies& all) { return all.attributes || all.dark; });
    if (state.replies.dark) return *state.replies.dark;
    return !config::themes::light_by_environment().value_or(false);
}

Colour Screen::background() { return state_->replies.background.value_or(Colour{}); }

void Screen::set_colours(const Colour& text, const Colour& background) {
    std::string wanted;
    // A colour that isn't rgb is left out, which leaves the terminal its own. Red 255, green 0,
    // blue 16 becomes rgb:ff/00/10.
    for (const auto& [code, colour] : {std::pair{10, text}, std::pair{11, background}})
        if (colour.kind == Colour::Kind::rgb)
            wanted +=
                fmt::format("\x1b]{};rgb:{:02x}/{:02x}/{:02x}\x1b\\", code, colour.r, colour.g, colour.b);
    State& state = *state_;
    if (wanted == state.ours) return;
    // Its own first: the new ones may be fewer.
    state.send((state.ours.empty() ? "" : "\x1b]110\x1b\\\x1b]111\x1b\\") + wanted +
               (wanted.empty() ? "\x1b]11;?\x1b\\" : ""));
    // Kept as a ready sequence: begin_taken() sends it again after a stop, and an equal wish
    // returns early above.
    state.ours = std::move(wanted);
    TakenTerminal::set_coloured(!state.ours.empty());
}

void Screen::paint(const Picture& picture) { state_->paint(picture); }

bool Screen::wants_paint() const {
    const State& state = *state_;
    // While output is pending paint() would do nothing, so it isn't asked for. During a resize
    // only the end of the pause counts, not `wants`.
    return state.pending.empty() && (state.unsettled ? state.rests() : state.wants);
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
        // Control characters and invalid bytes are dropped, since an escape or a bell inside would
        // end the title early: "a\x07b" becomes "ab".
        bool control = step.character < 32 || (step.character >= 127 && step.character < 160);
        if (step.valid && !control) shown += title.substr(at, step.size);
        at += step.size;
    }
    TakenTerminal::set_titled();
    state_->send("\x1b]0;" + cut_end(shown, 128) + "\x1b\\");
}

void Screen::tell(std::string_view sequence) {
    // The last sequence decides: one without a progress state sets this back to false.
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
    // Still before release(), while the answers can be read here and don't end up as input for the
    // shell.
    state.take_late_answers();
    TakenTerminal::release();
    stop_job();
    if (!TakenTerminal::take(state.in, state.out.get())) state.hung_up = true;
    // The window may have changed while we were stopped. begin_taken() sizes `rows` by this, and
    // keep_for_later() must save the old ones before that.
    if (auto size = size_of(state.out.get())) state.size = *size;
    state.keep_for_later();
    state.begin_taken();
    state.wants = true;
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
        // Such a row moves `end` on but isn't counted as a row of the conversation.
        if (state.places[row].again) continue;
        if (shown.rows++ == 0 && state.first > 0) shown.words = stable_hash(words_in(state.rows[row]));
    }
    return shown;
}

void Screen::go_on(const Rows& conversation, const Shown& shown) {
    State& state = *state_;
    const size_t size = conversation.size();
    // First a guess by count: of 100 rows with 20 shown, the first is 80. The loop below corrects
    // it by the words of that row, and as it doesn't stop at a match, the earliest one within
    // twice the shown rows wins.
    size_t first = shown.words ? size - std::min(size, shown.rows) : 0;
    // The other process may have had notices among them that are gone.
    for (size_t back = 0; shown.words && back < 2 * shown.rows && back < size; ++back)
        if (stable_hash(words_in(conversation.row(size - 1 - back))) == shown.words) first = size - 1 - back;
    if (size > 0) {
        const size_t block = conversation.block_of(std::min(first, size - 1));
        // Kept as block and offset, since row numbers change when the conversation is laid out for
        // another width.
        conversation.left = {block, first - conversation.block_start(block)};
    }
    state.starts_below = state.wants = true;
    // What was typed meanwhile may stand there.
    const bool as_left = state.top == shown.end || state.top == shown.end + 1;
    // If the screen isn't as the other process left it, its rows stay and ours start below them.
    // Otherwise `top` goes back up to its first row and all from there is cleared.
    if (!state.placed || state.relocate || !as_left || shown.top < 0 || shown.top > shown.end) return;
    state.top = shown.top;
    RowWriter writer(state.lead, state.size.columns, state.colours);
    state.clear_from(state.top, writer, state.lead);
}

void Screen::start_below() {
    State& state = *state_;
    if (!state.placed || state.starts_below) return;
    state.note("transition");
    std::string frame;
    // The conversation's rows are on the main screen, so the alternate one is left before anything
    // is moved there.
    state.leave_alternate(frame);
    if (state.relocate) {  // what shows is looked for first, and gives way
        state.starts_below = true;
    } else {
        RowWriter writer(frame, state.size.columns, state.colours);
        state.start_below(writer, frame, 1);
    }
    state.send(frame);
    state.wants = true;
}

}  // namespace zelk::tui
