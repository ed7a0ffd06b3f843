#pragma once
#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/fd.h"
#include "base/process/environment.h"
#include "base/sync/ring.h"
#include "engine/tui/screen/frame_log.h"
#include "engine/tui/screen/replies.h"
#include "engine/tui/screen/row_writer.h"
#include "engine/tui/screen/screen.h"
#include "engine/tui/screen/signals.h"

// What screen.cpp, which speaks with the terminal, and painting.cpp, which fills it, know of it.
namespace zelk::tui {

struct Screen::State {
    // How long an answer is waited for.
    static constexpr int kAnswerMs = 200, kPositionMs = 100;
    static constexpr int kSureMs = 1500;  // for one that has always answered: else our rows aren't found
    static constexpr int kLateMs = 500;   // so long after a question its answer may still come
    static constexpr int kPasteModesMs = 30'000;

    int in{};
    Fd out, events, events_write;
    Colours colours = colours_of_terminal();
    bool synchronized{};  // it takes a frame as a whole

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
        bool final{};  // it never changes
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
    bool grows_above{};                 // the last row that left with the last size may go on
    size_t text_above{};                // in the anchor's block: says where it is after a new layout
    size_t cut{};                       // so much of the first row's text is in the scrollback too
    std::string last_words;             // that went there
    int laid_out_for{};                 // columns
    // Frames that the terminal may not have read yet.
    struct Unread {
        int64_t read_by{};
        int reach{};       // from its first row to the end of the screen
        int64_t pushed{};  // rows before it
        bool cleared{};    // it cleared those rows first
        bool asks{};       // whether it was read
    };
    std::deque<Unread> unread;
    int64_t pushed{};  // so many rows have left the screen
    // A terminal may take so long to read one. One that answers says when it has; it may be far away. The
    // multiplexer reads at once.
    int late_ms() const {
        const bool silent = !answers || (replies.ready_due() && late_answers_by.passed());
        return !silent ? kSureMs : in_tmux() ? 25 : 100;
    }
    int64_t streamed_ms = -1000;  // when an answer last came in
    bool cleared{};               // since the last frame
    int doubtful{};               // so many of the last rows may have been read with another size
    bool fills{};              // the last row was ours since the last new size: it stays so when rows go away
    bool starts_below = true;  // what shows now stays, and the conversation begins under it
    std::optional<std::vector<std::pair<Place, Line>>> goes_on;  // after a stop, below these rows of it

    // ---- whether the cursor is where we left it

    Deadline keys_held_until;  // for the answer; never: nobody asked
    int asked_for_row{};
    int64_t typed_ms{};
    int strays{};  // one after the other
    bool asks = environment_variable("TMUX").empty();

    // ---- sizes

    bool relocate{}, usable = true;
    bool unsettled{};  // one size may follow the other: nothing is painted until it rests
    bool settles_slowly{};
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

    ~State() { stop_hearing_signals(); }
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
    bool find_again(RowWriter& writer, std::string& frame);
    void keep_for_later();
    size_t first_since_stop(const Rows& wanted) const;
    void find_first(const Rows& wanted, bool anew);
    void paint(const Picture& picture);
    void paint_inline(const Picture& picture, RowWriter& writer, std::string& frame);
    static Place place_in(const Rows& rows, size_t row);
    void go_to(const Rows& wanted, size_t row, bool anew);
    void push_out(int count, RowWriter& writer, std::string& frame);
    void note_above(const Line& row);
    void paint_alternate(const Picture& picture, RowWriter& writer, std::string& frame);
    // There is no other one to come back from. GNU screen has it where its person turned it on.
    bool has_one_screen() const {
        const std::string_view term = environment_variable("TERM");
        return replies.gnu_screen || replies.mosh || term == "linux" || term.starts_with("vt");
    }
    void write_again(std::string& frame);
    void leave_alternate(std::string& frame);
    void end_frame(std::string frame, RowWriter& writer, Cursor at, bool shown);
    FrameLog frames;
    void keep_frame(const Picture& picture);
    void clear_from(int row, RowWriter& writer, std::string& frame);
    void repaint_all();
    void start_below(RowWriter& writer, std::string& frame, int blank_rows = 0);
    bool doubt_unread();
    void note_read();
    void ask_whether_read();
};

}  // namespace zelk::tui
