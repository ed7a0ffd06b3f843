#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tui/app/features.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {

struct Face;
struct PaletteWord;
struct SettingChange;

// Hooks that run outside of turns: for /hook, and those that may refuse a change. One of each at a time,
// beside keys and painting.
class HookDesk {
public:
    explicit HookDesk(Face& face);

    void run(const std::vector<std::string>& words);  // of `zelk hook`

    // Whether hooks have to be asked about the change: it is made once they allow it, or refused. Else the
    // caller goes on.
    bool holds(const SettingChange& change);
    void tell_of_model(const SettingChange& change, const std::string& before);  // that is in use now

    bool running() const { return commands_.running() || checks_.running() || told_.running(); }
    bool can_stop() const;     // something runs that the person may stop
    void stop();               // that
    std::string news() const;  // for the last row; mostly empty

private:
    void say(std::string_view text);  // a warning

    Face& face_;
    Jobs commands_, checks_, told_;
    std::string news_, running_, checked_;  // the word of /hook that runs; what is changed
};

void run_hook(Face& face, std::string_view words);
std::vector<PaletteWord> hook_words(Face& face);

}  // namespace zelk::tui
