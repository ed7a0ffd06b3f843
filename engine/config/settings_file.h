#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/files/folder.h"

// settings.json in the state folder, and the copies of it in `backups`.
namespace zelk::config {

inline constexpr size_t kMostSettingsBytes = 65536;

// The file's text, or nothing when there is none. Other users lose their write access to the file and its
// folder; `narrowed` tells when they had it.
Result<std::optional<std::string>> read_settings_file(const std::string& state_folder, bool* narrowed);

// Keeps a copy of the settings before they change ("backup", the last five), or of a text that is no settings
// ("corrupt", the last three, each text once).
enum class CopyKind { backup, corrupt };
Result<void> keep_settings_copy(const Folder& state_folder, CopyKind kind, std::string_view text);

// The path of the newest backup that can still be read as settings; empty when there is none.
Result<std::string> find_settings_backup(const std::string& state_folder);

}  // namespace zelk::config
