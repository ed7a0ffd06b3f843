#pragma once
#include <span>
#include <string>
#include <vector>

#include "engine/policy/action.h"

namespace zelk::policy {

// Commands of everyday development that run unasked in auto mode: versions, `which`, and the project's own
// install, test and run commands, with options that change nothing about what they run. Those of git run by a
// plan (direct_plan.h), or are reviewed.
bool is_routine_command(const CommandLine& command, const std::string& folder);

// Those of the changes that decide about what a project's install, test and run commands will do: of a
// manifest, or of a file that the line of a script names.
std::vector<UnseenChange> decisive_changes(const CommandAction& run, std::span<const UnseenChange> changes);
bool runs_by_manifest(const CommandLine& command);  // whether there can be some

// Whether a command that runs in the folder names the file, whose path is a real one. "scripts/a",
// "$PROJECT/scripts/a.js" and "--config=scripts/a.js" name "scripts/a.js".
bool line_names_file(const CommandLine& line, std::string folder, std::string_view path);
bool names_file(std::string_view word, std::string_view folder, std::string_view path);

// Whether it only shows what is there, like `ls src | head`, or waits: all is as it was afterwards. A guess
// by the programs' names, on which no permission may rest.
bool is_plain_reading(const CommandLine& command);
bool only_looks(const ShellReading::Command& command);  // one of a line, wherever its output goes

}  // namespace zelk::policy
