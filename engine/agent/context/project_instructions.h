#pragma once
#include <functional>
#include <string>
#include <vector>

#include "engine/config/context_limits.h"
#include "engine/conversation/message.h"

namespace zelk::agent {

// What users write down for agents: AGENTS.md, ZELK.md or zelk.md in the state folder, in the workspace and
// in the folders around it.

struct InstructionSearch {
    std::string workspace_root;  // absolute
    config::ContextLimits limits;
    // Asked for every file that was read, with its stamp; a file may be left out. Empty: all are kept.
    std::function<bool(const std::string& path, bool nested, uint64_t stamp)> keep;
};
struct Instructions {
    std::string text;                     // for the model
    Texts loaded_files, visited_folders;  // sorted
    Texts notices;                        // for the user
    std::vector<ContextSource> examined;  // files that are there, or might come: stamp 0
};

// All that holds when a session starts: the user's own rules, those of the folders from the home folder down
// to the workspace, and those of the workspace.
Instructions session_instructions(const InstructionSearch& search);

// Whether session_instructions would still say the same.
bool still_current(const Instructions& instructions);

// The rules of folders that a step's tool calls reached for the first time.
struct ReachedFolders {
    struct Path {
        std::string path;
        bool is_folder{};
    };
    std::vector<Path> paths;
    Texts loaded_files, visited_folders;  // from earlier results
    Texts scoped_files;                   // whose rules the model got in such a step: it is reminded of them
    std::function<bool(const std::string& path)> may_read_outside;  // of the workspace; empty: nothing
};
struct NestedInstructions : Instructions {
    std::string reminder;
    Texts reminded_files;
};
NestedInstructions nested_instructions(const InstructionSearch& search, const ReachedFolders& reached);

}  // namespace zelk::agent
