#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "engine/terminal/korv/korv.h"

namespace zelk::terminal::korv {

// Names Korv's session after ours, unless somebody has given it a name of their own. Any thread.
class SessionName {
public:
    SessionName(Pane pane, std::string workspace);
    ~SessionName();  // what runs ends

    // Returns at once; of several titles the newest counts.
    void set(std::string_view title);
    // Until nothing is left to do: why the last one was or wasn't taken.
    std::string settle();

private:
    struct State;
    std::shared_ptr<State> state_;
};

// As Korv gets it: on one line, 128 characters at most.
std::string clean_title(std::string_view title);

}  // namespace zelk::terminal::korv
