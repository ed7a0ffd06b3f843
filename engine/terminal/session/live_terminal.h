#pragma once
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/process/pty.h"
#include "base/sync/cancel.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::terminal {

// A terminal with a program on it. What the program prints, a screen shows; what is typed, the program reads.
// One thread serves it: the one that runs the program. All others type, resize and look.
class LiveTerminal {
public:
    // PtyUnavailable, ResizeFailed, InvalidDimensions
    static Result<std::shared_ptr<LiveTerminal>> open(std::string id, int columns, int rows);

    const std::string& id() const { return id_; }

    // All of it has been handed to the terminal when this returns; a program that doesn't read holds it up.
    // What wasn't taken by then is dropped. InvalidLifecycle: it has ended. Timeout, Cancelled.
    Result<void> type(std::string_view keys, Deadline deadline, const Cancel& cancel);
    Result<void> resize(int columns, int rows);  // InvalidDimensions, InvalidLifecycle

    // What a person would see, without blank rows at its end.
    struct Picture {
        std::string text;
        uint64_t rows_gone{};  // that have left the top since the terminal began
        int columns{}, rows{};
        VtScreen::Cursor cursor;
    };
    Picture picture() const;

    // For the thread that serves it.
    Fd take_slave() { return std::move(pty_.slave); }
    int fd() const { return pty_.master.get(); }
    short awaited() const;                         // events of fd()
    int news() const { return news_.get(); }       // readable when something was typed
    enum class Heard { nothing, something, end };  // end: nobody has the terminal open any more
    Heard read(std::string& bytes);                // what the program printed
    void write();                                  // what waits for the program
    void end();                                    // nobody serves it any more

private:
    struct Typed {
        std::string_view rest;
        bool done{}, failed{};
    };
    LiveTerminal(std::string id, Pty pty, Fd news, int columns, int rows);

    const std::string id_;
    Pty pty_;
    Fd news_;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    VtScreen screen_;
    std::string answers_;       // to the program's own questions
    std::deque<Typed*> typed_;  // each the one of a waiting type()
    bool ended_{};
};

// Dimensions that a terminal may have.
bool is_terminal_size(int columns, int rows);

}  // namespace zelk::terminal
