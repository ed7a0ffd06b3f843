#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/settings.h"

namespace zelk::config {

// What the flags of one run put in place of the settings. Absent: the session's or the settings' value stays.
struct RunOverrides {
    std::optional<std::string> model;
    std::optional<std::vector<std::string>> provider_order;
    std::optional<bool> provider_strict;
    std::optional<PermissionMode> permission_mode;
    std::optional<ProviderRef> provider;
    std::optional<Effort> effort;
    std::optional<bool> fast_mode, ultrafast_mode;  // at most one is on
};

// Takes one flag of ask, acp, pr and issue ("--provider", "--fast"); false when it is none of them. A later
// one replaces an earlier one. A value that can't be used changes nothing: InvalidAgentRunValue, whose text
// is for the user ("--permission-mode accepts ask, auto, or full-access").
Result<bool> apply_run_flag(RunOverrides& overrides, std::string_view flag, std::string_view value);
// The flags that ask for the same again, one word each: "--model=m".
std::vector<std::string> run_flag_words(const RunOverrides& overrides);

// Lays them over the settings; a connection that isn't declared is UnknownConfiguredProvider.
Result<void> apply_overrides(const RunOverrides& overrides, Settings& settings);

// Messages about settings that were named on a command line, without the command in front.
// "unknown setting them (did you mean theme?)"
std::string unknown_setting_text(std::string_view key, std::span<const std::string_view> candidates,
                                 std::string_view prefix = {});
// "invalid value for effort: high! (use auto or a level)"
std::string invalid_value_text(std::string_view key, std::string_view value, std::string_view expected);
// "can't change theme with off; …"
std::string refused_change_text(std::string_view key, std::string_view value, std::string_view reason);
std::string unknown_provider_text(std::string_view name);

}  // namespace zelk::config
