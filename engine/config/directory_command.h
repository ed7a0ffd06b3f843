#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/settings.h"

// What a person says about the folders that a workspace's sessions may also work in: in the terminal by
// "/workspace", in a shell by `zelk workspace`.
namespace zelk::config {

class ActiveSettings;

struct DirectoryCommand {
    enum class Action { list, add, remove, clear } action{};
    std::string path;  // of add and remove
};
std::optional<DirectoryCommand> parse_directory_command(std::string_view text);

// What came of a change.
struct DirectoryOutcome {
    std::string_view action;
    std::string path;
    bool saved_changed{};
    bool runtime_changed{};          // what the session may use now
    bool launch_flag_can_restore{};  // the next start with the same flags brings a folder back
    // Whether the change outlasts a power failure, else what the settings say now. Only the first two hold in
    // the session.
    enum class Saved { surely, as_asked, as_before, otherwise } saved{};
};
// Saves it, and lets it hold at once. PathNotFound, NotDirectory, PrimaryDirectory, TooManyDirectories,
// UnknownAdditionalDirectory, InvalidPath, what write_settings says: nothing has changed then.
// SettingsNotReloaded: nobody knows what they hold now.
Result<DirectoryOutcome> change_directories(ActiveSettings& settings, const DirectoryCommand& command);

std::string_view directory_error_text(std::string_view error);
std::string_view uncertain_outcome_text(DirectoryOutcome::Saved saved);

// The primary folder and the others, each with its marks; every line but those of the folders begins with the
// prefix. Without a line feed at the end.
std::string directory_report(const ActiveSettings& settings, const DirectoryOutcome* outcome,
                             std::string_view prefix);

}  // namespace zelk::config
