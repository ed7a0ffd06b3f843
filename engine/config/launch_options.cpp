#include "engine/config/launch_options.h"

#include "engine/config/directories.h"
#include "engine/config/words.h"

namespace zelk::config {

Result<void> apply_launch_flags(const LaunchFlags& flags, const std::string& workspace, Settings& settings) {
    for (size_t i = 0; i < flags.context_limits.size(); ++i)
        if (flags.context_limits[i]) settings.context_limits[i] = flags.context_limits[i];
    for (const LaunchFlags::ToolPlacement& placement : flags.tool_placements)
        place_tool(settings, placement.tool, placement.on_demand);

    auto directories = settings.additional_directories;
    for (const std::string& path : flags.add_dirs) {
        auto resolved = TRY(resolve_directory(workspace, path));
        TRY(add_directory(directories,
                          {.path = resolved, .written = path, .command_line = true, .present = true}));
    }
    activate_directories(directories, flags.no_additional_dirs);
    settings.additional_directories = std::move(directories);
    return {};
}

}  // namespace zelk::config
