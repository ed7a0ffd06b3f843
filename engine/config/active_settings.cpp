#include "engine/config/active_settings.h"

#include <algorithm>
#include <span>

#include "engine/config/directories.h"
#include "engine/config/key_table.h"
#include "engine/config/typed_value.h"
#include "engine/config/words.h"

namespace zelk::config {
namespace {

// What a key stands for in the settings.
struct Member {
    std::string_view key;
    void (*take)(Settings& to, const Settings& from);
    bool (*same)(const Settings& a, const Settings& b);  // null: it is changed in the files
};
template <auto kFirst, auto... kRest>
constexpr auto& at(auto& settings) {
    if constexpr (sizeof...(kRest) > 0)
        return at<kRest...>(settings.*kFirst);
    else
        return settings.*kFirst;
}
template <auto... kPath>
void take(Settings& to, const Settings& from) {
    at<kPath...>(to) = at<kPath...>(from);
}
template <auto... kPath>
bool same(const Settings& a, const Settings& b) {
    return at<kPath...>(a) == at<kPath...>(b);
}
template <auto... kPath>
constexpr Member value(std::string_view key) {
    return {key, take<kPath...>, same<kPath...>};
}
template <auto... kPath>
constexpr Member filed(std::string_view key) {
    return {key, take<kPath...>, nullptr};
}

// A provider is bound to its connection as it was declared: one never changes without the other.
void take_providers(Settings& to, const Settings& from) {
    to.connections = from.connections;
    to.provider = from.provider;
}

using S = Settings;
using Line = Settings::StatusLine;
using Sound = Settings::Sound;
constexpr Member kMembers[]{
    filed<&S::additional_directories>("additional_directories"),
    value<&S::auto_compact_percent>("auto_compact_percent"),
    value<&S::auto_upgrade>("auto_upgrade"),
    value<&S::cache_warming>("cache_warming"),
    value<&S::collapse_tool_calls>("collapse_tool_calls"),
    value<&S::project_instructions>("context"),
    filed<&S::context_limits>("context_limits"),
    value<&S::credential_source>("credential_source"),
    value<&S::effort>("effort"),
    value<&S::hooks>("experimental.hooks"),
    value<&S::monitor>("experimental.monitor"),
    value<&S::sandbox_execution>("experimental.sandbox_execution"),
    value<&S::workspace_capture>("experimental.workspace_capture"),
    value<&S::fast_mode>("fast_mode"),
    value<&S::fast_mode_model_bound>("fast_mode_model_bound"),
    value<&S::first_call_tool_choice>("first_call_tool_choice"),
    filed<&S::gateway_endpoint>("gateway_endpoint"),
    value<&S::korv_resume_rule>("korv_resume_rule"),
    value<&S::korv_session_rename>("korv_session_rename"),
    value<&S::language>("language"),
    value<&S::max_agent_steps>("max_agent_steps"),
    value<&S::max_tool_result_bytes>("max_tool_result_bytes"),
    value<&S::message_background>("message_background"),
    filed<&S::models>("models"),
    filed<&S::permission_rules>("permission"),
    value<&S::permission_mode>("permission_mode"),
    value<&S::prompt_history>("prompt_history.enabled"),
    {"provider", take_providers, same<&S::provider>},
    value<&S::provider_order>("provider_order"),
    value<&S::provider_strict>("provider_strict"),
    {"providers", take_providers, nullptr},
    value<&S::review_model>("review_model"),
    value<&S::sandbox_project>("sandbox_project"),
    value<&S::sandbox_team>("sandbox_team"),
    value<&S::session_titles>("session_titles"),
    filed<&S::shortcuts>("shortcuts"),
    value<&S::skill_symlink_authorities>("skill_symlink_authorities"),
    value<&S::slash_menu_categories>("slash_menu_categories"),
    value<&S::sound, &Sound::attention_required>("sound.attention_required"),
    value<&S::sound, &Sound::max>("sound.max"),
    value<&S::sound, &Sound::turn_end>("sound.turn_end"),
    value<&S::status_line, &Line::context>("status_line.context"),
    value<&S::status_line, &Line::session>("status_line.session"),
    value<&S::status_line, &Line::workspace>("status_line.workspace"),
    value<&S::theme>("theme"),
    filed<&S::tools_on_demand>("tool_placement"),
    value<&S::ultrafast_mode>("ultrafast_mode"),
    value<&S::update_channel>("update_channel"),
    value<&S::yolo_acknowledged>("yolo_acknowledged"),
};

const Member* find_member(std::string_view key) {
    auto found = std::ranges::find(kMembers, key, &Member::key);
    return found == std::end(kMembers) ? nullptr : found;
}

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

bool can_change(std::string_view key) {
    const Member* member = find_member(key);
    return (member && member->same) || placed_tool(key) || provider_of_model(key);
}

bool same_value(std::string_view key, const Settings& a, const Settings& b) {
    if (auto tool = placed_tool(key)) return is_on_demand(a, *tool) == is_on_demand(b, *tool);
    if (auto provider = provider_of_model(key)) return saved_model(a, *provider) == saved_model(b, *provider);
    return find_member(key)->same(a, b);
}

void take_value(std::string_view key, LoadedSettings& to, const LoadedSettings& from) {
    if (auto tool = placed_tool(key)) {
        place_tool(to.settings, *tool, is_on_demand(from.settings, *tool));
    } else if (auto provider = provider_of_model(key)) {
        std::erase_if(to.settings.models,
                      [&](const SavedModel& saved) { return saved.provider == *provider; });
        if (auto model = saved_model(from.settings, *provider); !model.empty())
            to.settings.models.push_back({std::string(*provider), std::string(model)});
    } else {
        find_member(key)->take(to.settings, from.settings);
    }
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
        if (shortcut_chord(key)) key = "shortcuts";
        for (const Member& member : kMembers)
            if (is_below(member.key, key)) found.emplace_back(member.key);
        if (found.size() == before) return fail("UnknownConfigSetting", asked);
    }
    return found;
}

// A file that somebody is just writing, or broke, must not take the rules away that hold.
Result<void> check_still_usable(const LoadedSettings& now, const LoadedSettings& before) {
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

ActiveSettings::ActiveSettings(LoadedSettings loaded, std::string workspace)
    : workspace_(std::move(workspace)), now_(loaded), layers_{loaded, std::move(loaded), {}} {}

Result<std::shared_ptr<ActiveSettings>> ActiveSettings::load(SettingsOrigin origin) {
    auto active = std::make_shared<ActiveSettings>(LoadedSettings(), origin.workspace);
    active->origin_ = std::move(origin);
    active->layers_ = TRY(active->read(true));
    for (const AdditionalDirectory& directory : active->layers_.told.settings.additional_directories)
        if (directory.command_line) active->added_.push_back(directory);
    active->now_.set(active->layers_.told);
    return active;
}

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
        flags.add_dirs.clear();
        // Each is the folder that it was at the start, or none: a link in its place could lead anywhere.
        for (AdditionalDirectory directory : added_) {
            auto there = resolve_directory(workspace_, directory.path);
            directory.saved = false;
            directory.present = there && *there == directory.path;
            TRY(add_directory(settings.additional_directories, std::move(directory)));
        }
        TRY(apply_launch_flags(flags, workspace_, settings));
    }
    for (const auto& [key, json] : origin_->set) TRY(apply_value(key, json, layers.told));
    TRY(apply_overrides(overrides, settings));
    settings.permission_rules.insert(settings.permission_rules.end(), origin_->rules.begin(),
                                     origin_->rules.end());
    return layers;
}

Result<LoadedSettings> ActiveSettings::compose(const Layers& layers) {
    LoadedSettings next = layers.told;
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
            some.files.user_file_usable = some.told.user_file_usable = fresh.files.user_file_usable;
            fresh = std::move(some);
        }
        fresh.changes = layers_.changes;
        for (Change& change : fresh.changes) {
            if (same_value(change.key, fresh.files.settings, layers_.files.settings)) continue;
            // The file has another value: one that was given here and came there late, or somebody else's.
            auto given_here = std::ranges::find_if(change.values, [&](const std::string& json) {
                LoadedSettings given = fresh.files;
                return apply_value(change.key, json, given) &&
                       same_value(change.key, given.settings, fresh.files.settings);
            });
            if (given_here != change.values.end()) ++given_here;
            change.values.erase(change.values.begin(), given_here);
        }
        LoadedSettings next = TRY(compose(fresh));
        layers_ = std::move(fresh);
        ++reloads_;
        now_.set(std::move(next));
        return {};
    }
}

Result<void> ActiveSettings::change(const SettingValues& values) {
    for (const auto& [key, json] : values)
        if (!can_change(key)) return fail("RefusedConfigSetting", key);
    std::lock_guard lock(mutex_);
    Layers next = layers_;
    for (const auto& [key, json] : values) {
        auto known = std::ranges::find(next.changes, key, &Change::key);
        if (known == next.changes.end()) known = next.changes.insert(known, Change{key, {}});
        std::erase(known->values, json);  // back and forth doesn't add up
        known->values.push_back(json);
    }
    LoadedSettings settings = TRY(compose(next));
    layers_ = std::move(next);
    now_.set(std::move(settings));
    return {};
}

}  // namespace zelk::config
