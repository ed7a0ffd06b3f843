#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/sync/published.h"
#include "engine/config/launch_options.h"

namespace zelk::config {

using SettingValues = std::vector<std::pair<std::string, std::string>>;  // dotted key, JSON

// Where the settings of a run come from. What it was told outlasts a change of the files.
struct SettingsOrigin {
    std::string workspace;
    LaunchFlags flags;
    SettingValues set;  // `--config key=value`
    std::vector<PermissionRule>
        rules;  // of this run: those that forbid come after all others, the rest before
};

// A variable that says nothing one can follow doesn't stand for the default, which may allow more: the error
// has the sentence for people.
Result<void> check_variables(const LoadedSettings& loaded);

// The settings of one folder, for all who work there: who reads takes them anew at each step. Any thread.
class ActiveSettings {
public:
    ActiveSettings(LoadedSettings loaded, std::string workspace);  // without files: reload() changes nothing
    // The errors of load_settings, and of what the run was told.
    static Result<std::shared_ptr<ActiveSettings>> load(SettingsOrigin origin);

    const std::string& workspace() const { return workspace_; }
    std::shared_ptr<const LoadedSettings> now() const { return now_.get(); }

    // Takes these keys ("permission", "sound.max", "sound") from the files, or all. An error changes nothing:
    // those of load(), UnknownConfigSetting, and InvalidSettingsFormat for a file that can't be used any
    // more.
    Result<void> reload(const Texts& keys = {});

    // Holds here at once, also against what the run was told, until a file gives the key yet another value.
    // Whether and when the files get it is the caller's affair. All or, with an error, none; the errors are
    // those of apply_setting, and RefusedConfigSetting for what is changed in the files and then reloaded.
    Result<void> change(const SettingValues& values);

    // Of the folders that the run was told of, this one is given up until its end; all where none is named.
    // It goes with the next reload.
    void give_up_directory(const std::string& path);
    bool ignores_saved_directories() const { return origin_ && origin_->flags.no_additional_dirs; }

private:
    struct Change {
        std::string key;
        // The last one holds; those before it may still be on their way to the file. None: the file has
        // spoken since, and holds against what the run was told.
        Texts values;
    };
    struct Layers {
        LoadedSettings files, told;  // told: and what the run was told
        std::vector<Change> changes;
    };
    static Result<LoadedSettings> compose(const Layers& layers);
    Result<Layers> read(bool first);

    const std::string workspace_;
    std::optional<SettingsOrigin> origin_;
    Published<LoadedSettings> now_;
    std::mutex mutex_;
    std::vector<AdditionalDirectory> added_;  // on the command line, where they were then
    Layers layers_;
    uint64_t reloads_ = 0;
};

}  // namespace zelk::config
