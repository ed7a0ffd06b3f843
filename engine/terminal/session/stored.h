#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "engine/terminal/session/record.h"

// Terminals whose process has ended, by their files.
namespace zelk::terminal {

struct Mended {
    TerminalRecord record;
    std::vector<std::string> what;  // was wrong: names, for the trace
};
// What a process left behind when it died: output that the record doesn't tell of yet is taken in, files that
// belong to nothing are removed, a broken journal or screen is left out. As it is while its process runs.
// Errors of read_record().
Result<Mended> mend(const Folder& state, std::string_view id);

// The ids of all that have a record there.
Result<std::vector<std::string>> stored_terminals(const Folder& state);

}  // namespace zelk::terminal
