#include "engine/config/write_settings.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <optional>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/put_in_place.h"
#include "base/json/edit.h"
#include "base/sync/deadline.h"
#include "base/trace/trace.h"
#include "engine/config/settings_file.h"

namespace zelk::config {

namespace {

constexpr int kLockWaitMs = 2000;
constexpr int kTries = 3;

using FileText = std::optional<std::string>;  // nothing: there is no file

Result<FileText> read_primary(const Folder& home) {
    auto file = home.file("settings.json", O_RDONLY);
    if (!file && file.error() == "FileNotFound") return std::nullopt;
    if (!file) return fail(file.error() == "SymLinkLoop" ? "DurablePathUnsafe" : file.error().name);
    struct stat status;
    if (::fstat(file->get(), &status) != 0 || status.st_nlink > 1) return fail("DurablePathUnsafe");
    // People write it by hand, and then others may read it.
    if ((status.st_mode & 0777) != 0600 && ::fchmod(file->get(), 0600) != 0)
        return fail("PrivateStatePermissionsUnsupported");
    auto text = read_all(file->get(), kMostSettingsBytes);
    if (!text) return fail(text.error() == "StreamTooLong" ? "SettingsPrimaryTooLarge" : text.error().name);
    return *std::move(text);
}

// The workspace whose entry the change is about, if any.
const std::string* changed_workspace(const SettingsChange& change) {
    if (const auto* directories = std::get_if<DirectoryChange>(&change)) return &directories->workspace;
    if (const auto* mcp = std::get_if<McpChange>(&change)) return &mcp->workspace;
    const auto* rule = std::get_if<RuleChange>(&change);
    return rule && !rule->workspace.empty() ? &rule->workspace : nullptr;
}

Result<void> check_result(const json::Value& root, const SettingsChange& change) {
    if (!root.is(json::Kind::object)) return fail("InvalidSettingsFormat");
    TRY(check_settings_object(root, false));
    const std::string* workspace = changed_workspace(change);
    json::Value entry = workspace ? root["workspaces"][*workspace] : json::Value();
    return entry ? check_settings_object(entry, true) : Result<void>();
}

// Workspaces lose preferences of their own: the file as it was stays beside the backups.
Result<std::vector<std::string>> keep_snapshots(const Folder& home, const std::string& home_path,
                                                const std::vector<std::string>& preferences,
                                                const FileText& before) {
    std::vector<std::string> paths;
    if (preferences.empty()) return paths;
    auto backups = home.folder("backups", Folder::Mode::repair_private, true);
    for (const std::string& preference : preferences) {
        std::string name = "settings.json.preference-migration." + preference + ".json";
        if (!backups || !before || !replace_file(*backups, name, *before))
            return fail("SettingsMigrationSnapshotFailed");
        paths.push_back(home_path + "/backups/" + name);
    }
    return paths;
}

// One attempt under the lock; nothing when another program changed the file meanwhile.
Result<std::optional<SettingsWritten>> try_write(const Folder& home, const std::string& home_path,
                                                 const SettingsChange& change) {
    FileText before = TRY(read_primary(home));
    auto editor = json::Editor::open(before.value_or("{}\n"));
    if (!editor || !editor->root().is(json::Kind::object)) {
        if (auto kept = keep_settings_copy(home, CopyKind::corrupt, *before); !kept)
            trace("config", "no copy of the damaged settings: {}", kept.error().name);
        return fail("InvalidSettingsFormat");
    }
    AppliedChange applied = TRY(apply_change(*editor, change));
    if (!applied.changed) return SettingsWritten{};
    TRY(check_result(editor->root(), change));
    std::string after(editor->text());
    if (!after.ends_with('\n')) after += '\n';
    if (after.size() > kMostSettingsBytes) return fail("SettingsTooLarge");

    SettingsWritten written{
        true, applied.removed_overrides, applied.touched_workspaces, {}, applied.approval_withdrawn};
    written.snapshots = TRY(keep_snapshots(home, home_path, applied.cleared, before));
    FileText now = TRY(read_primary(home));
    if (now != before) return std::nullopt;
    if (before)
        if (auto kept = keep_settings_copy(home, CopyKind::backup, *before); !kept)
            trace("config", "no backup of the settings: {}", kept.error().name);
    now = TRY(read_primary(home));  // the copy took its time
    if (now != before) return std::nullopt;
    remove_unfinished(home, "settings.json");
    if (auto replaced = replace_file(home, "settings.json", after); !replaced) {
        Error error = std::move(replaced).error();
        if (error == "ReplaceIndeterminate") error.name = "SettingsCommitIndeterminate";
        return std::unexpected(std::move(error));
    }
    return written;
}

struct LockedHome {
    std::string path;
    Folder folder;
    FileLock lock;
};
Result<LockedHome> lock_settings() {
    std::string path = state_folder();
    if (path.empty()) return fail("SettingsStoreUnavailable");
    TRY(check_state_folder());
    Folder home = TRY(Folder::open(path, Folder::Mode::repair_private, true));
    auto lock = FileLock::take(home, "settings.lock", Deadline::in_ms(kLockWaitMs));
    if (!lock) return fail(lock.error() == "LockBusy" ? "SettingsLockBusy" : lock.error().name);
    return LockedHome{std::move(path), std::move(home), std::move(*lock)};
}

Result<SettingsWritten> write(const SettingsChange& change) {
    TRY(check_change(change));
    if (const auto* user = std::get_if<UserChange>(&change);
        user && user->values.empty() && user->reset.empty() && !user->model && !user->shortcut)
        return SettingsWritten{};
    const LockedHome home = TRY(lock_settings());
    for (int i = 0; i < kTries; ++i) {
        std::optional<SettingsWritten> written = TRY(try_write(home.folder, home.path, change));
        if (written) return *std::move(written);
        trace("config", "another program changed the settings meanwhile");
    }
    return fail("SettingsConcurrentModification");
}

}  // namespace

Result<SettingsWritten> write_settings(const SettingsChange& change) {
    auto written = write(change);
    if (!written)
        trace("config", "the settings stay as they were: {}", written.error().name);
    else if (written->committed)
        trace("config", "the settings were changed");
    return written;
}

Result<std::string> set_settings_aside() {
    const LockedHome home = TRY(lock_settings());
    const Folder backups = TRY(home.folder.folder("backups", Folder::Mode::repair_private, true));
    const std::string name = "settings.json.aside." + std::to_string(wall_ms());
    TRY(home.folder.rename("settings.json", backups, name));
    TRY(backups.sync());
    TRY(home.folder.sync());
    trace("config", "the settings were put aside as {}", name);
    return home.path + "/backups/" + name;
}

}  // namespace zelk::config
