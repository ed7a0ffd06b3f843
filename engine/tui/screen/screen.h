#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/deadline.h"
#include "engine/tui/render/line.h"
#include "engine/tui/screen/replies.h"

namespace zelk::tui {

struct Size {
    int columns{}, rows{};
    bool operator==(const Size&) const = default;
};
struct Cursor {
    int column{}, row{};  // within `bottom` of the picture, or within `full_screen`
    bool operator==(const Cursor&) const = default;
};

// The rows of the conversation, oldest first. Those that have left the top of the screen are the terminal's
// own scrollback and are never painted again, so their text should be final by then.
class Rows {
public:
    virtual ~Rows() = default;
    virtual size_t size() const = 0;
    virtual const Line& row(size_t index) const = 0;
    // Grows when rows were replaced by others: a new width, other colours.
    virtual uint64_t generation() const = 0;

    // So many from the start on never change. Others don't leave the screen: where there is no room for them,
    // the last ones show.
    virtual size_t final_rows() const { return size(); }

    // Which block a row belongs to, and where a block starts. Blocks keep their numbers when the rows are
    // made anew for another width: that is how the screen finds the place where the scrollback ends.
    virtual size_t block_of(size_t row) const { return row; }
    virtual size_t block_start(size_t block) const { return block < size() ? block : size(); }

    // For FrameLog: what a block is, and the call that runs now.
    virtual std::string_view kind_of(size_t) const { return "unknown_raw"; }
    struct RunningCall {
        size_t block{};
        bool active{};          // it has begun
        std::string_view kind;  // "command"
        std::string title;
    };
    virtual std::optional<RunningCall> running_call() const { return std::nullopt; }

    // Where the scrollback ends in it, kept by the screen while it shows another conversation.
    struct Left {
        size_t block{}, offset{};
    };
    mutable std::optional<Left> left;
};

// What a person sees of a request that has the screen to itself.
struct ShownRequest {
    uint64_t id{};
    bool file_named{}, all_choices{}, change_seen{}, scrolls{};
};

// What the terminal should show: the end of the conversation, and under it what belongs to the person.
struct Picture {
    const Rows* conversation{};
    std::vector<Line> bottom;  // composer, cards, menus, footer
    std::optional<Cursor> cursor;
    std::optional<std::vector<Line>> full_screen;  // covers all, on the alternate screen
    bool mouse{};                           // wheel and clicks come as keys, while full_screen is shown
    uint64_t revision{};                    // for is_shown()
    size_t status_rows{};                   // so many of `bottom` say what goes on
    bool streams{}, flowing{};              // an answer comes in; its end is still on its way to the screen
    std::optional<ShownRequest> request{};  // that full_screen is about
};

// For reports about faults: what shows now, and what was done for it lately.
struct ScreenEvent {
    int64_t at_ms{};
    uint64_t sequence{};  // from 1 on
    std::string_view kind;
    std::string detail;
};
struct ScreenReport {
    Size size;
    int top{}, bottom{};  // what is above belongs to the shell; where the conversation ends
    Cursor cursor;
    bool cursor_shown{}, synchronized{};
    uint64_t above{}, all{};     // of the conversation's rows: those in the scrollback
    uint64_t above_of_block{};   // of them: of the block that shows first
    int laid_out_for{};          // columns; 0: nothing was painted yet
    bool placed{}, searching{};  // it is known where that is; a new size has moved it
    bool waits{}, behind{};      // a frame waits; the terminal hasn't taken the last one
    std::vector<std::string> rows;
    std::vector<ScreenEvent> events;  // 256 at most, the oldest first
    uint64_t bytes{}, redraws{}, debounced_resizes{}, bottom_changes{};
};

// The terminal while Zelk has it: takes it over, paints only what differs, in one write for each frame, and
// gives it back as it was however the process ends. All calls come from the thread that owns the terminal.
//
// A loop polls in_fd() and event_fd() for reading, out_fd() for writing while busy(), and wakes at due():
//     if (screen.resized()) lay everything out for screen.size();
//     keys = screen.read();
//     if (something changed || screen.wants_paint()) screen.paint(picture);
class Screen {
public:
    // DumbTerminal, NotATerminal, TerminalHungUp, UnableToReadTerminalSize, TerminalTooSmall (5 rows are the
    // least), TerminalTooLarge.
    static Result<std::unique_ptr<Screen>> open(int in, int out);
    ~Screen();  // gives the terminal back
    // As it was; the conversation stays on it. Nothing reaches it any more. Answers what was typed before its
    // last answers came.
    std::string give_back();

    // What was typed, without the terminal's answers to our questions; empty when nothing is there. Never
    // waits. TerminalHungUp when nobody is there any more.
    Result<std::string> read();
    bool has_input() const;  // read() has something that poll() can't know of
    // The terminal was asked something, and keys may wait for its answer. Nobody else should get it:
    // give_back() waits for it, too.
    bool awaits_answer() const;

    int in_fd() const;
    int event_fd() const;  // readable when the size changed, the process went on after a stop or should end
    Deadline due() const;  // when wants_paint() may become true or read() have something by itself

    Size size() const;
    bool resized();  // since the last call
    // The signal by which somebody asked this process to end; else 0. It has a second and a half from then
    // on.
    int asked_to_end() const;

    // The terminal's background. Waits for its answer at the first call, 200 ms at most, and not when
    // something is typed meanwhile: a terminal that doesn't answer delays no key.
    bool dark();
    Colour background();  // exact, or `standard` when it isn't known
    // The terminal's own text and background, until others come or it is given back; `standard`: as they
    // were. What it says of its background meanwhile would only be this.
    void set_colours(const Colour& text, const Colour& background);

    // Does nothing while the terminal still takes the frame before: wants_paint() is true afterwards.
    void paint(const Picture& picture);
    bool wants_paint() const;
    // Whether all of that picture has reached the terminal: a yes to a question counts only then.
    bool is_shown(uint64_t revision) const;

    int out_fd() const;         // to poll for writing while busy()
    bool busy() const;          // output still waits for the terminal
    Result<void> write_more();  // TerminalHungUp

    void set_title(std::string_view title);
    void tell(std::string_view sequence);  // what the program is doing; taken back at the end
    void copy(std::string_view text);      // to the clipboard, where the terminal lets programs do that
    // Reading it: what to ask is the protocol's matter, and its answers come between the keys.
    void ask(std::string_view question);
    ClipboardReplies take_clipboard_replies();
    void refuse_paste_offers();  // pastes are typed again from then on
    ScreenReport report() const;
    void suspend();  // Ctrl-Z: gives the terminal back, stops, takes it again
    void repaint_all();
    // What is on the screen stays there, above what comes and a blank row: for a new or another conversation.
    void start_below();

    // What a process leaves on the screen for the one that takes its place there: the rows of the
    // conversation from `top` on, before its bottom at `end`.
    struct Shown {
        int top{}, end{};
        size_t rows{};     // of the conversation
        uint64_t words{};  // of the first one that isn't in the scrollback; 0: that has none
    };
    Shown shown() const;
    // Its last rows are painted over those of that process, and don't go to the scrollback twice.
    void go_on(const Rows& conversation, const Shown& shown);

private:
    struct State;
    explicit Screen(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

}  // namespace zelk::tui
