#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace zelk::tui {

class Jobs;
struct Face;

// A command of this program, run as a child while keys and painting go on. What it prints is shown to the
// agent that shows then: all at once, or piece by piece where it takes its time.
struct OwnCommand {
    std::string about;                       // the notice's title
    std::vector<std::string> words;          // of its command line
    std::string in_session;                  // an environment variable that tells it so; empty: none
    std::vector<std::string> environment{};  // "NAME=value", beside ours
    bool at_once{};                          // shown when it has ended, its errors apart
    std::function<void(std::string_view text)> said{};  // what was shown, for who reads it too
    std::function<void(bool ok)> ended{};
};
void run_own_command(Face& face, Jobs& jobs, OwnCommand command);

}  // namespace zelk::tui
