#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/config/settings.h"

// The folders that a session may work in besides its workspace: those saved in the settings, and those given
// on the command line.
namespace zelk::config {

inline constexpr size_t kMostAdditionalDirectories = 16;

// The real path of a folder, relative to the workspace when it isn't absolute or of the home folder ("~/…").
// InvalidPath, PathNotFound, NotDirectory; PrimaryDirectory for the workspace itself.
Result<std::string> resolve_directory(const std::string& workspace, std::string_view path);

// Adds it, or its marks to the one of the same path that is there. TooManyDirectories.
Result<void> add_directory(std::vector<AdditionalDirectory>& directories, AdditionalDirectory directory);

// Settles which ones are used: those that exist and were given for this run, or are saved and not ignored.
void activate_directories(std::vector<AdditionalDirectory>& directories, bool ignore_saved);

// The saved folders in their order, then the others. A saved one that is missing stays, but isn't used.
Result<std::vector<AdditionalDirectory>> merge_directories(const std::string& workspace,
                                                           const std::vector<std::string>& saved,
                                                           const std::vector<std::string>& command_line,
                                                           bool ignore_saved);

}  // namespace zelk::config
