#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/sync/cancel.h"
#include "engine/policy/command_line.h"

namespace zelk::policy {

// A few programs that only read, with every argument as it will be passed: they can run without a shell, and
// without anybody's approval where they show nothing but the session's folders. For `git status`, `ls -a
// src`, `git log -n 5 | head -n 3`.
struct DirectPlan {
    struct Stage {
        Texts argv;  // an absolute program first; of git its words, for git::closed_git when it runs
        bool git{};
        bool then{};     // begins the next pipeline, which runs if the one before went well
        bool fetches{};  // for git::fetching_git, and alone in its pipeline
        bool operator==(const Stage&) const = default;
    };
    std::vector<Stage> stages;
    Texts shows;  // real paths of all folders and files of which it may tell something
    struct Read {
        std::string written, real;  // real: where it led when this was planned
    };
    std::vector<Read> reads;  // files whose contents it shows, and folders with all that is in them
    // The work tree of git's stages, where the folder simply lies in it. Of all of it they tell names, branch
    // and history; the contents that they show are those of files_in_differences.
    std::string repository;
    bool routine{};  // runs unasked in auto mode only
};

// `folder`: where it will run. Starts git to ask for its settings when the command is one of git's.
std::expected<DirectPlan, RiskClass> plan_direct_command(const CommandLine& command,
                                                         const std::string& folder,
                                                         const Cancel& cancel = Cancel::never());

// The same for auto mode, which knows more of these programs' options, lets them read files, and git fetch
// from where the repository does; also several such commands with "&&" between them.
std::expected<DirectPlan, RiskClass> plan_routine_command(const CommandLine& command,
                                                          const std::string& folder,
                                                          const Cancel& cancel = Cancel::never());

// The files whose contents are in the differences that the plan shows; nothing when git can't say.
std::optional<Texts> files_in_differences(const DirectPlan& plan, const std::string& folder,
                                          const Cancel& cancel);

// For a tool that describes a command: gives it its plan, when it has one. Not needed in full access, where
// commands run in the shell that was asked for.
struct CommandAction;
void plan_without_shell(CommandAction& run, PermissionMode mode, const Cancel& cancel);

}  // namespace zelk::policy
