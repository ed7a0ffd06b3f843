#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/crypto/secret.h"
#include "engine/config/run_overrides.h"
#include "engine/config/settings.h"

namespace zelk::config {

// What the flags before a command word, or around the first prompt, asked for.
struct LaunchFlags {
    RunOverrides overrides;
    ContextLimits context_limits;
    struct ToolPlacement {
        std::string tool;
        bool on_demand{};
    };
    std::vector<ToolPlacement> tool_placements;  // later ones win
    std::vector<std::string> add_dirs;           // as given
    bool no_additional_dirs{};
    std::string profile;
    std::optional<uint64_t> instances;
    std::string control_dir;  // never without a key
    std::optional<int> control_key_fd;
    // The flags that other sessions of this one are started with, one word each: "--model=m".
    std::vector<std::string> forwarded;
};

// Lays them over the settings that were loaded for the workspace, but for the overrides, which a session may
// keep. The errors of an added folder.
Result<void> apply_launch_flags(const LaunchFlags& flags, const std::string& workspace, Settings& settings);

struct ResumeTarget {
    enum class Kind { continue_latest, picker, last, session_id } kind{};
    std::string text;  // the id
};

// How an interactive session starts.
struct LaunchOptions {
    LaunchFlags flags;
    std::optional<ResumeTarget> resume;
    std::optional<std::string> prompt;
    bool upgrade_relaunch{};   // the program was replaced under a running session
    std::string program_name;  // as it was called, when that was no path
    Secret korv_token;         // of the terminal that we run in; no child sees it
    bool host_managed{};       // the program that started us manages the credentials
};

}  // namespace zelk::config
