#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/process/pty.h"
#include "base/sync/cancel.h"
#include "engine/terminal/session/record.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::terminal {

class Keeper;

// A terminal with a program on it. What the program prints, a screen shows; what is typed, the program reads.
// One thread serves it: the one that runs the program. All others type, resize and look.
class LiveTerminal {
public:
    // PtyUnavailable, ResizeFailed, InvalidDimensions
    static Result<std::shared_ptr<LiveTerminal>> open(std::string id, int columns, int rows);
    ~LiveTerminal();

    const std::string& id() const { return id_; }
    // Before it is served: what it prints outlives this process.
    void keep(std::unique_ptr<Keeper> keeper);
    std::shared_ptr<const TerminalRecord> record() const;  // null: it isn't kept
    const Folder* state() const;                           // where that lies

    // How many bytes the terminal has taken: all, unless a program that doesn't read held it up until then.
    // The others are dropped. InvalidLifecycle: it has ended. Cancelled.
    Result<size_t> type(std::string_view keys, Deadline deadline, const Cancel& cancel);
    // InvalidDimensions, InvalidLifecycle, Timeout, Cancelled
    Result<void> resize(int columns, int rows, Deadline deadline, const Cancel& cancel);
    // Changes what is kept of it, such as who may type; an error of the function changes nothing.
    Result<void> change(const std::function<Result<void>(TerminalRecord&)>& apply, Deadline deadline,
                        const Cancel& cancel);
    // To all programs there. False: there are none any more.
    bool signal(int signal) const;

    // What a person would see, without blank rows at its end.
    struct Picture {
        static Picture of(const VtScreen& screen);
        std::string text;
        uint64_t rows_gone{};  // that have left the top since the terminal began
        int columns{}, rows{};
        VtScreen::Cursor cursor;
    };
    Picture picture() const;
    // It looks as if the program wants keys: it takes them one by one, or its cursor stands behind a text.
    // One that writes the same line anew shows how far it is.
    bool asks() const;

    // Until a program runs there, until it has ended, until it has printed nothing for so long, or until its
    // output holds a text. False: it ended before. Timeout, Cancelled.
    struct Condition {
        enum class Kind { runs, ended, quiet, text } kind{};
        uint64_t quiet_ms{};
        std::string text{};
    };
    Result<bool> wait(const Condition& condition, Deadline deadline, const Cancel& cancel);

    // For the thread that serves it.
    Fd take_slave() { return std::move(pty_.slave); }
    int fd() const { return pty_.master.get(); }
    void runs(pid_t pid);
    short awaited() const;                         // events of fd()
    int news() const { return news_.get(); }       // readable when something was typed or asked
    enum class Heard { nothing, something, end };  // end: nobody has the terminal open any more
    Heard read(std::string& bytes);                // what the program printed
    void serve();                                  // what waits for the program, or for this thread
    void end();                                    // nobody serves it any more
    void ended(std::optional<Termination> how, bool timed_out);  // after that

private:
    struct Typed {
        std::string_view rest;
        bool done{}, failed{};
    };
    struct Call {
        const std::function<Result<void>()>& run;
        std::optional<Result<void>> result{};
    };
    LiveTerminal(std::string id, Pty pty, Fd news, int columns, int rows);
    Result<void> ask(const std::function<Result<void>()>& run, Deadline deadline, const Cancel& cancel);

    const std::string id_;
    Pty pty_;
    Fd news_;
    std::unique_ptr<Keeper> keeper_;  // of the serving thread, and of all under the mutex once nobody serves

    mutable std::mutex mutex_;
    mutable std::condition_variable changed_;
    VtScreen screen_;           // only the serving thread changes it
    std::string answers_;       // to the program's own questions
    std::deque<Typed*> typed_;  // each the one of a waiting type()
    std::deque<Call*> calls_;
    bool served_ = true, runs_{}, over_{};
    int64_t heard_at_{};
    std::string tail_;  // of the output, as long as somebody waits for a text
    std::string wanted_;
    bool found_{};
    bool repaints_{};  // the line that the program writes now
};

// Dimensions that a terminal may have.
bool is_terminal_size(int columns, int rows);

}  // namespace zelk::terminal
