/*
 * Lays the flags of a launch over loaded settings: context limits first, then tool places, then
 * added folders. A limit that no flag names keeps its loaded value.
 */
#include "engine/config/launch_options.h"

#include "base/error_words.h"
#include "base/text/display.h"
#include "engine/config/directories.h"
#include "engine/config/directory_command.h"
#include "engine/config/words.h"

namespace zelk::config {

Result<void> apply_launch_flags(const LaunchFlags& flags, const std::string& workspace, Settings& settings) {
    for (size_t i = 0; i < flags.context_limits.size(); ++i)
        if (flags.context_limits[i]) settings.context_limits[i] = flags.context_limits[i];
    for (const LaunchFlags::ToolPlacement& placement : flags.tool_placements)
        place_tool(settings, placement.tool, placement.on_demand);

    // Folders are gathered in a copy, and the first bad one ends the call with the settings' own
    // list unchanged. Limits and tool places are already written by then.
    auto directories = settings.additional_directories;
    for (const std::string& path : flags.add_dirs) {
        Result<void> added;
        if (auto resolved = resolve_directory(workspace, path))
            added = add_directory(
                directories,
                {.path = *std::move(resolved), .written = path, .command_line = true, .present = true});
        else
            added = std::unexpected(std::move(resolved).error());
        if (!added) {
            const std::string_view name = added.error().name, why = directory_error_text(name);
            // The text for an empty name is the general one; getting it back means this error has
            // no words of its own there, and error_notice supplies them.
            return fail(name, "--add-dir " + printable(path) + ": " +
                                  (why == directory_error_text("") ? error_notice(name) : std::string(why)));
        }
    }
    activate_directories(directories, flags.no_additional_dirs);
    settings.additional_directories = std::move(directories);
    return {};
}

}  // namespace zelk::config
