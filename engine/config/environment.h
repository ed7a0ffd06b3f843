#pragma once
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/config/settings.h"

// The environment variables that stand in for a setting, for one process.
namespace zelk::config {

// The variable without white space around it; a blank one counts as unset.
std::optional<std::string_view> environment_text(const char* variable);

// Those that have the value of a setting, but for the provider and its model; `taken` hears of each.
void take_variables(LoadedSettings& loaded,
                    const std::function<void(std::string_view key, std::string_view variable)>& taken);

// Lays the environment over what the files say. Values that can't be used are told in `problems`, and the
// file's stay; only a provider that isn't one is an error, as no other should get the prompt.
Result<void> apply_environment(LoadedSettings& loaded, bool ignore_provider);

// What ZELK_READ_ONLY=1 forbids a run, whatever the files allow, or ZELK_EDITS_ONLY=1, which leaves it the
// changing of files; and the files outside its folder that it may read by ZELK_READABLE_FILES, a path on each
// line, unless the files forbid it.
std::vector<PermissionRule> environment_rules();

bool is_read_only_run();  // by ZELK_READ_ONLY=1

// An agent ordered this run, by ZELK_PERSONS_WORDS, even if that is empty: it wrote the prompt, and this is
// what the person had said until then.
std::optional<std::string> persons_words();

// What stands in place of the engine's own instructions, by ZELK_SYSTEM_TEXT: unlike a program's words, other
// users of the machine can't read it. Taken out: what the run starts has others.
std::optional<std::string> take_system_text();

// Files that other agents changed for the same work without anybody having seen it, by ZELK_UNSEEN_FILES.
std::vector<std::string> unseen_files();

// The session that this run is a part of, by ZELK_HELPS_SESSION; empty: it stands for itself.
std::string helped_session();

// What agent programs are told in place of the run's own mode, by ZELK_AGENT_PROGRAM_MODE: they never ask us,
// so a run whose questions are all answered with yes has to tell them beforehand.
std::optional<PermissionMode> agent_program_mode();

// The proxy variables and ZELK_GATEWAY_BASE_URL, which other rooms read: only what is wrong with them.
void check_network_environment(std::vector<SettingsProblem>& problems);

}  // namespace zelk::config
