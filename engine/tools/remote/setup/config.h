#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/policy/action.h"

namespace zelk::tools::remote {

using conversation::Texts;
using Placement = policy::CommandAction::Placement;

struct RunnerChoice {
    Placement where{};
    std::string profile{};  // of isolated; empty: the default one
};

// Who gets the files of repositories, as the person has agreed.
struct RemoteTarget {
    std::string team_id{}, team_slug{}, project_id{}, project_name{}, user_id{}, confirmed_at{};
};

// ~/.zelk/sandbox/config.json: which commands run elsewhere, and how.
struct SandboxConfig {
    struct Rule {
        std::string what;  // a command with wildcards, or a folder
        RunnerChoice runner;
    };
    struct Profile {
        std::string name;
        Texts words;
    };
    struct FolderPaths {
        std::string folder;
        Texts paths;
    };
    Texts provider, provider_args;  // another program in place of zelk's own runner
    std::vector<Rule> rules, workspaces;
    Texts env;
    std::vector<Profile> profiles;
    std::optional<RemoteTarget> remote;
    std::vector<FolderPaths> include, bring_back;
    uint32_t grace_ms = 5000;
    std::optional<uint32_t> vcpus;
};

// InvalidSandboxConfig, whose text names the member and what is wrong with it.
Result<SandboxConfig> parse_sandbox_config(const std::string& text, std::string_view home);

// Where a command runs: by the rule for its folder, by the one for the command, or as the model wishes.
struct PlaceDecision {
    RunnerChoice runner;
    std::string against_wish{};  // the rule that outweighs the model's wish; empty: it had none, or its way
    bool of_folder = false;      // that rule is for a folder
};
// `workspace`: all names of the folder, by links and without.
PlaceDecision decide_place(const SandboxConfig& config, const Texts& workspace, std::string_view command,
                           std::optional<Placement> wished);

}  // namespace zelk::tools::remote
