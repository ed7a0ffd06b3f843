#pragma once
#include <string>
#include <vector>

#include "base/error.h"
#include "engine/config/settings_change.h"

namespace zelk::config {

struct SettingsWritten {
    bool committed{};  // else the file said so already
    size_t removed_overrides{}, touched_workspaces{};
    std::vector<std::string> snapshots;  // paths of files that keep the preferences workspaces had
    bool approval_withdrawn{};
};

// Changes settings.json and nothing else in it. Every process writes through here, one at a time; changes of
// programs that don't are noticed and kept. What can't be read is never overwritten.
//
// SettingsStoreUnavailable, SettingsLockBusy, SettingsPrimaryTooLarge, SettingsTooLarge,
// InvalidSettingsFormat, SettingsMigrationSnapshotFailed, SettingsConcurrentModification, what the disk says
// (NoSpaceLeft…), and those of check_change and apply_change. All leave the file as it was but
// SettingsCommitIndeterminate: the new one stands, and may be lost when the power fails now.
Result<SettingsWritten> write_settings(const SettingsChange& change);

// Puts the file among the backups, where it stays, so that the next change begins a new one: for somebody
// whose settings can't be read any more. Where it lies now.
Result<std::string> set_settings_aside();

}  // namespace zelk::config
