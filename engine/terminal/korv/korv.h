#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"

namespace zelk::terminal::korv {

// The terminal program Korv, in one of whose panes a session runs, as its environment tells of it.
struct Pane {
    std::string program;  // its executable
    std::string block;    // which pane
};
// Nothing: it isn't Korv, or what it says can't be used. `log` is the scope of the trace.
using Lookup = std::function<const char*(const char* name)>;
std::optional<Pane> find_pane(const Lookup& environment, const char* log);

// Programs that others could have put there aren't started. `workspace`: nor one that lies in there.
bool is_trusted(const std::string& program, const std::string& workspace, const char* log);

// What it printed; nothing unless it ended well, within five seconds.
std::optional<std::string> ask(const Pane& pane, std::vector<std::string> words, size_t most, const char* log,
                               const Cancel& cancel);

}  // namespace zelk::terminal::korv
