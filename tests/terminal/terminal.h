#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/process/child.h"
#include "engine/terminal/vt/vt_screen.h"

namespace zelk::test {

// A program on a terminal of the test's own: keys go in, and the screen can be read as a person would see it.
class Terminal {
public:
    struct Options {
        int columns = 80, rows = 24;
        bool answers = true;              // to questions for the cursor, colours and attributes
        std::chrono::milliseconds far{};  // how long its answers take
        bool dark = true;
        bool breaks = false;  // rows that a narrower window has no room for; else it cuts them off
        std::string cwd;
        int third_fd = -1;                     // one of ours, which the program finds under 3
        std::vector<std::string> environment;  // more "NAME=value"; TERM is xterm-256color where nobody says
        std::string before;                    // what stands on the screen when the program starts
    };
    Terminal(std::vector<std::string> argv, Options options);
    Terminal(std::vector<std::string> argv) : Terminal(std::move(argv), Options{}) {}
    // Its words, folder and environment, as Program::command gives them.
    Terminal(const Command& command, Options options);
    // Without a program: what uses the terminal is the test itself, through this descriptor.
    explicit Terminal(Options options);
    int fd() const;
    ~Terminal();

    void type(std::string_view keys);
    void resize(int columns, int rows);
    void hang_up();
    void signal(int number);
    pid_t pid() const;

    std::string screen();      // rows joined by line feeds, without blanks at their ends
    std::string scrollback();  // what has left the top
    std::string title();
    std::string output();  // every byte that the program has written
    terminal::VtScreen::Cursor cursor();
    terminal::VtCell cell(int column, int row);
    // Whether the terminal is as the program found it: cooked input, main screen, cursor, no modes left on.
    bool as_before();

    // For what shows for a moment only: call this before, and ask afterwards whether it came.
    void look_out_for(std::string text);
    bool has_seen_it();

    // Waits until the screen holds the text; false after the time.
    bool shows(std::string_view text, std::chrono::milliseconds within = std::chrono::seconds(60));
    // The condition is looked at whenever the program has written something.
    bool wait_for(const std::function<bool()>& condition,
                  std::chrono::milliseconds within = std::chrono::seconds(60));
    int wait_for_end();  // exit status, or 128 + signal; killed after a minute and a half

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::test
