#pragma once
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace zelk::test {

// A program on a terminal of the test's own: keys go in, and the screen can be read as a person would see it.
class Terminal {
public:
    struct Options {
        int columns = 80, rows = 24;
        bool answers = true;  // to questions for the cursor, colours and attributes
        bool dark = true;
        std::string cwd;
        std::vector<std::string> environment;
    };
    Terminal(std::vector<std::string> argv, Options options);
    Terminal(std::vector<std::string> argv) : Terminal(std::move(argv), Options{}) {}
    ~Terminal();

    void type(std::string_view keys);
    void resize(int columns, int rows);
    void hang_up();

    std::string screen();      // rows joined by line feeds, without blanks at their ends
    std::string scrollback();  // what has left the top
    // Waits until the screen holds the text; false after the time.
    bool shows(std::string_view text, std::chrono::milliseconds within = std::chrono::seconds(10));
    bool wait_for(const std::function<bool()>& condition,
                  std::chrono::milliseconds within = std::chrono::seconds(10));
    int wait_for_end();  // exit status, or 128 + signal

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace zelk::test
