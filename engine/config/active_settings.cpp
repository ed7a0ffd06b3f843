/*
 * Holds the settings in force while the program runs, in three layers: `files` as last read,
 * `told` with the launch flags and the rest of the origin on top, and `changes` made since. load
 * fills the first two, change adds to the third, and reload reads the files again and drops
 * changes that they have overtaken. compose lays the layers together, and the result goes into
 * now_. mutex_ guards the layers, added_ and reloads_ once load is done; reload reads the files
 * outside it and uses reloads_ to notice what came in between.
 */
#include "engine/config/active_settings.h"

#include <algorithm>
#include <span>

#include "engine/config/directories.h"
#include "engine/config/key_table.h"
#include "engine/config/typed_value.h"
#include "engine/config/words.h"

namespace zelk::config {
namespace {

// The dot matters: `models.x` is below `models`, `models_x` isn't.
bool is_below(std::string_view key, std::string_view above) {
    return key == above || (key.starts_with(above) && key.substr(above.size()).starts_with('.'));
}

std::string_view saved_model(const Settings& settings, std::string_view provider) {
    auto saved = std::ranges::find(settings.models, provider, &SavedModel::provider);
    return saved == settings.models.end() ? std::string_view() : saved->model;
}
std::optional<std::string_view> provider_of_model(std::string_view key) {
    return key.starts_with("models.") ? std::optional(key.substr(7)) : std::nullopt;
}

// same_value and take_value use a key's row without a check, so change turns away keys that don't
// pass here.
bool can_change(std::string_view key) {
    const Setting* setting = find_setting(key);
    return (setting && setting->member->same) || placed_tool(key) || provider_of_model(key);
}

bool same_value(std::string_view key, const Settings& a, const Settings& b) {
    if (auto tool = placed_tool(key)) return is_on_demand(a, *tool) == is_on_demand(b, *tool);
    if (auto provider = provider_of_model(key)) return saved_model(a, *provider) == saved_model(b, *provider);
    return find_setting(key)->member->same(a, b);
}

void take_value(std::string_view key, LoadedSettings& to, const LoadedSettings& from) {
    if (auto tool = placed_tool(key)) {
        place_tool(to.settings, *tool, is_on_demand(from.settings, *tool));
    } else if (auto provider = provider_of_model(key)) {
        // The old entry goes first, so a model that `from` doesn't have ends up missing in `to` as
        // well.
        std::erase_if(to.settings.models,
                      [&](const SavedModel& saved) { return saved.provider == *provider; });
        if (auto model = saved_model(from.settings, *provider); !model.empty())
            to.settings.models.push_back({std::string(*provider), std::string(model)});
    } else {
        find_setting(key)->member->take(to.settings, from.settings);
    }
    // Where a value came from moves along with it; otherwise the sources would still name the old
    // place.
    std::erase_if(to.sources, [&](const auto& source) { return is_below(source.key, key); });
    for (const LoadedSettings::KeySource& source : from.sources)
        if (is_below(source.key, key)) to.sources.push_back(source);
}

Result<void> apply_value(std::string_view key, std::string_view json, LoadedSettings& loaded) {
    TRY(apply_setting(key, json, loaded));
    std::optional<ProviderRef>& provider = loaded.settings.provider;
    if (key == "provider" && provider)
        provider = TRY(bind_provider(*std::move(provider), loaded.settings.connections));
    return {};
}

// The keys of the table that these stand for, also by their older names.
Result<Texts> members_of(const Texts& keys) {
    Texts found;
    for (const std::string& asked : keys) {
        std::string_view key = current_key_name(asked);
        if (const SettingsKey* known = find_settings_key(key); known && !known->replaced_by.empty())
            key = known->replaced_by;
        const size_t before = found.size();
        if (placed_tool(key) || provider_of_model(key)) found.emplace_back(key);
        // A single shortcut isn't taken alone: asking for one chord brings all of `shortcuts`.
        if (shortcut_chord(key)) key = "shortcuts";
        for (const Setting& setting : all_settings())
            if (is_below(setting.key, key)) found.emplace_back(setting.key);
        if (found.size() == before) return fail("UnknownConfigSetting", asked);
    }
    return found;
}

// A file that somebody is just writing, or broke, must not take the rules away that hold.
Result<void> check_still_usable(const LoadedSettings& now, const LoadedSettings& before) {
    // Only a new blocking problem fails. If the project file already had one before, another there
    // passes, while a first one outside it is refused.
    for (const SettingsProblem& problem : now.problems) {
        auto same_file = [&](const SettingsProblem& other) {
            return is_blocking(other.code) && other.in_project_file == problem.in_project_file;
        };
        if (is_blocking(problem.code) && std::ranges::none_of(before.problems, same_file))
            return fail("InvalidSettingsFormat", problem_text(problem));
    }
    return {};
}

}  // namespace

Result<void> check_variables(const LoadedSettings& loaded) {
    using Code = SettingsProblem::Code;
    // In the order of the codes from env_ultrafast on, because the distance from that code is the
    // index: env_ultrafast itself gives 0. A new code in this range needs its name at the same
    // place.
    constexpr std::string_view kErrors[] = {
        "InvalidUltrafastOverride",         "InvalidProviderOrderOverride",  "InvalidProviderStrictOverride",
        "InvalidReviewModelOverride",       "InvalidPermissionModeOverride", "InvalidMaxAgentStepsOverride",
        "InvalidAutoCompactPercentOverride"};
    for (const SettingsProblem& problem : loaded.problems)
        if (problem.code >= Code::env_ultrafast && problem.code <= Code::env_auto_compact_percent)
            return fail(kErrors[static_cast<size_t>(problem.code) - static_cast<size_t>(Code::env_ultrafast)],
                        problem_text(problem));
    return {};
}

// Braces are evaluated from left to right, so `files` gets its copy before `told` takes the
// original. No origin is set here, and without one reload only checks its keys.
ActiveSettings::ActiveSettings(LoadedSettings loaded, std::string workspace)
    : workspace_(std::move(workspace)), now_(loaded), layers_{loaded, std::move(loaded), {}} {}

Result<std::shared_ptr<ActiveSettings>> ActiveSettings::load(SettingsOrigin origin) {
    auto active = std::make_shared<ActiveSettings>(LoadedSettings(), origin.workspace);
    active->origin_ = std::move(origin);
    active->layers_ = TRY(active->read(true));
    TRY(check_variables(active->layers_.files));
    for (const AdditionalDirectory& directory : active->layers_.told.settings.additional_directories)
        if (directory.command_line) active->added_.push_back(directory);
    active->now_.set(active->layers_.told);
    return active;
}

// Must be called without mutex_ held, since a later read takes the lock itself to copy added_.
Result<ActiveSettings::Layers> ActiveSettings::read(bool first) {
    Layers layers;
    const RunOverrides& overrides = origin_->flags.overrides;
    layers.files = TRY(load_settings(workspace_, {.ignore_provider = overrides.provider.has_value()}));
    layers.told = layers.files;
    Settings& settings = layers.told.settings;
    if (first) {
        TRY(apply_launch_flags(origin_->flags, workspace_, settings));
    } else {
        LaunchFlags flags = origin_->flags;
        // The folders come from added_ below, which give_up_directory may have shortened; the
        // flags would bring them all back.
        flags.add_dirs.clear();
        // Each is the folder that it was at the start, or none: a link in its place could lead anywhere.
        std::unique_lock lock(mutex_);
        std::vector<AdditionalDirectory> added = added_;
        lock.unlock();
        for (AdditionalDirectory& directory : added) {
            auto there = resolve_directory(workspace_, directory.path);
            directory.saved = false;
            directory.present = there && *there == directory.path;
            TRY(add_directory(settings.additional_directories, std::move(directory)));
        }
        TRY(apply_launch_flags(flags, workspace_, settings));
    }
    // Later steps win: these values go over the flags, and the overrides go over these.
    for (const auto& [key, json] : origin_->set) TRY(apply_value(key, json, layers.told));
    TRY(apply_overrides(overrides, settings));
    auto& rules = settings.permission_rules;  // the last that matches decides
    // An allowing rule goes to the front, where the rules already there can overrule it; another
    // goes to the end and has the last word. With F from the files, an allowing A and a D that
    // doesn't allow, the order is A, F, D.
    for (const PermissionRule& rule : origin_->rules)
        rules.insert(rule.decision == PermissionRule::Decision::allow ? rules.begin() : rules.end(), rule);
    return layers;
}

Result<LoadedSettings> ActiveSettings::compose(const Layers& layers) {
    LoadedSettings next = layers.told;
    // A change whose values are all gone was overtaken by the files, so it takes their value, even
    // past the launch flags. Otherwise the last value given counts.
    for (const Change& change : layers.changes)
        if (change.values.empty())
            take_value(change.key, next, layers.files);
        else
            TRY(apply_value(change.key, change.values.back(), next));
    return next;
}

Result<void> ActiveSettings::reload(const Texts& keys) {
    const Texts members = TRY(members_of(keys));
    if (!origin_) return {};
    while (true) {
        std::unique_lock lock(mutex_);
        // Remembered before the read; a different count afterwards means that the read may be
        // stale, and it is done over.
        const uint64_t begun = reloads_;
        lock.unlock();
        Layers fresh = TRY(read(false));
        lock.lock();
        if (reloads_ != begun) continue;  // another one may have read the files after us

        TRY(check_still_usable(fresh.files, layers_.files));
        if (!keys.empty()) {
            Layers some{layers_.files, layers_.told, {}};
            for (const std::string& key : members) {
                take_value(key, some.files, fresh.files);
                take_value(key, some.told, fresh.told);
            }
            // What is told of the files is what was found last.
            some.files.problems = std::move(fresh.files.problems);
            some.told.problems = std::move(fresh.told.problems);
            fresh = std::move(some);
        }
        // Taken after the read and under the lock, so a change made meanwhile isn't lost.
        fresh.changes = layers_.changes;
        for (Change& change : fresh.changes) {
            if (same_value(change.key, fresh.files.settings, layers_.files.settings)) continue;
            // The file has another value: one that was given here and came there late, or somebody else's.
            auto given_here = std::ranges::find_if(change.values, [&](const std::string& json) {
                LoadedSettings given = fresh.files;
                return apply_value(change.key, json, given) &&
                       same_value(change.key, given.settings, fresh.files.settings);
            });
            // With a, b, c given here and b now in the file, a and b go and c still holds. If the
            // file has c, or a value that wasn't given here, all of them go and the file decides.
            if (given_here != change.values.end()) ++given_here;
            change.values.erase(change.values.begin(), given_here);
        }
        // Composed before anything is stored, so a failure leaves the old layers and settings in
        // force.
        LoadedSettings next = TRY(compose(fresh));
        layers_ = std::move(fresh);
        ++reloads_;
        now_.set(std::move(next));
        return {};
    }
}

// An empty path gives up all of them. The settings in force aren't touched here; later reads just
// no longer add these folders.
void ActiveSettings::give_up_directory(const std::string& path) {
    std::lock_guard lock(mutex_);
    std::erase_if(
        added_, [&](const AdditionalDirectory& directory) { return path.empty() || directory.path == path; });
    ++reloads_;  // one that is under way has read them already
}

Result<void> ActiveSettings::change(const SettingValues& values) {
    // All keys are checked first, so one refused key keeps the others from being applied too.
    for (const auto& [key, json] : values)
        if (!can_change(key)) return fail("RefusedConfigSetting", key);
    std::lock_guard lock(mutex_);
    Layers next = layers_;
    for (const auto& [key, json] : values) {
        auto known = std::ranges::find(next.changes, key, &Change::key);
        if (known == next.changes.end()) known = next.changes.insert(known, Change{key, {}});
        // A value given again moves to the end: a, b, a leaves b, a. compose takes the last, and
        // reload relies on the oldest standing first.
        std::erase(known->values, json);  // back and forth doesn't add up
        known->values.push_back(json);
    }
    LoadedSettings settings = TRY(compose(next));
    layers_ = std::move(next);
    now_.set(std::move(settings));
    return {};
}

}  // namespace zelk::config
