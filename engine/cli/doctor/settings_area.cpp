/*
 * Checks the settings and what hangs on them: hooks, the startup model and the profiles of mods.
 * check_settings works twice, first on the loaded result with the problems the load noted, then on
 * the raw files, where unknown keys and older names can still be seen. The checks that take loaded
 * settings first test whether run.settings holds a value, since it may hold the load's error
 * instead. check_profiles does not use the run and compares the enabled mods with one another.
 */
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/text/shell_quote.h"
#include "engine/cli/doctor/findings.h"
#include "engine/config/key_table.h"
#include "engine/config/model_choice.h"
#include "engine/config/mods/contents.h"
#include "engine/config/mods/installed.h"
#include "engine/config/setting_sources.h"
#include "engine/config/settings_file.h"
#include "engine/config/words.h"
#include "engine/extensions/hooks/hook_set.h"

namespace zelk::cli {
namespace {

using config::SettingsKey;
using config::SettingsProblem;
using Code = SettingsProblem::Code;

constexpr std::string_view kProjectFile = ".zelk.json";

std::string label_of(const SettingsProblem& problem) {
    return problem.in_project_file ? std::string(kProjectFile) : config::user_settings_label();
}

// lstat looks at the link itself, where stat would follow it. A path that can't be looked at
// counts as no link.
bool is_link(const std::string& path) {
    struct stat status{};
    return ::lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

void add_load_failure(std::string_view check, std::string_view context, const Error& error,
                      DoctorFindings& findings) {
    const std::string file = config::user_settings_label();
    std::string_view text = error.text;  // "~/.zelk/settings.json: providers.mine.base_url: …"
    // The 2 is for the colon and the space after the file name.
    if (text.starts_with(file + ": ")) text.remove_prefix(file.size() + 2);
    const std::string_view setting = text.substr(0, text.find(':'));
    // A blank shows that the part before the colon is a sentence and not a key. Without any colon
    // the whole text is tested.
    const bool named = setting.starts_with("providers.") && !setting.contains(' ');
    findings.fail(check,
                  fmt::format("{}: {}", context, text.empty() ? error_reason(error.name) : std::string(text)),
                  then_again(named ? fmt::format("correct {} in {}", setting, file)
                                   : fmt::format("check that {} and {} can be read", file, kProjectFile),
                             "config"));
}

// Needs settings that did load. A file counts as ignored when the load noted a blocking problem
// for it, even though the file exists.
void add_files(const DoctorRun& run, DoctorFindings& findings) {
    auto is_ignored = [&](bool project) {
        return std::ranges::any_of(run.settings->problems, [&](const SettingsProblem& problem) {
            return problem.in_project_file == project && config::is_blocking(problem.code);
        });
    };
    const bool user = exists(state_path("settings.json"));
    const bool project = exists(join_path(run.workspace, kProjectFile));
    // The problems are asked as well as the disk, so a file that was refused is not reported as
    // absent.
    if (!user && !project && !is_ignored(false) && !is_ignored(true))
        return findings.ok("config", "no config files; zelk uses its defaults and env overrides");
    std::string loaded;
    if (user && !is_ignored(false)) loaded = config::user_settings_label();
    if (project && !is_ignored(true)) loaded.append(loaded.empty() ? "" : ", ").append(kProjectFile);
    // If each file that exists was refused, nothing is said here; add_problem gives the reasons.
    if (!loaded.empty()) findings.ok("config", "loaded config from " + loaded);
}

// Codes with their own advice are handled in the switch and end as warnings. What falls through is
// a failure, either of an environment variable or of a settings file.
void add_problem(const SettingsProblem& problem, DoctorFindings& findings) {
    const std::string label = label_of(problem), text = config::problem_text(problem);
    // Then every file in it is refused, and none of them is to blame.
    const bool behind_link = !problem.in_project_file && is_link(state_folder());
    // Also the advice for a missing backup path, for shortcuts and for the codes without a case,
    // so it is built before the switch.
    const std::string repair =
        then_again(behind_link ? fmt::format("put the folder itself in the place of the link {}, or set "
                                             "ZELK_HOME to where it leads",
                                             state_folder_label())
                               : "fix or remove " + label,
                   "config");
    auto warn = [&](std::string fix) { findings.warn("config", text, std::move(fix)); };
    switch (problem.code) {
        case Code::access_narrowed: return warn("check " + label + " if you did not write it yourself");
        case Code::user_only_key:
            return warn(fmt::format("move {} from {} to {}",
                                    problem.text.empty() ? "that setting" : printable(problem.text),
                                    kProjectFile, config::user_settings_label()));
        case Code::workspace_preferences: return warn("move these preferences out of workspaces in " + label);
        case Code::backup_available:
            // The text of this problem is the path of the backup, quoted so that the command's
            // argument survives blanks. Without a path only the general repair can be offered.
            return warn(problem.text.empty()
                            ? repair
                            : fmt::format("to go back to the last good settings, copy {} to {}",
                                          shell_quote(problem.text), label));
        case Code::older_tool_placement_words:
            return warn(
                fmt::format("change toolbox to on_demand and direct to always in {}, or run zelk config set "
                            "tool_placement.<tool> <word>",
                            label));
        case Code::shortcuts_problem: return warn(repair);
        case Code::additional_directories_problem: return warn("fix additional_directories in " + label);
        case Code::connection_warning: return warn("rename or remove the reserved connection in " + label);
        case Code::mod_connection_problem:
            return warn(then_again("fix, disable, or remove that mod", "config"));
        case Code::proxy_ignored:
            return findings.warn("env", text, "set the proxy variable to an http:// URL, or unset it");
        case Code::gateway_base_url_ignored:
            return findings.warn(
                "env", text,
                "set ZELK_GATEWAY_BASE_URL to a loopback http:// address with a port, or unset it");
        default: break;
    }
    // Rests on the order of the enum: each code between these two must be about an environment
    // variable whose name opens the text. From "NAME is wrong" the fix becomes "fix or unset
    // NAME". A code of another sort placed between them would be reported under env.
    if (problem.code >= Code::env_ultrafast && problem.code <= Code::env_auto_compact_percent)
        return findings.fail("env", text,
                             then_again("fix or unset " + text.substr(0, text.find(' ')),
                                        "config"));  // it begins with its name
    findings.fail("config", text, repair);
}

// The caller has already passed over true and false, so numbers are what is left for the default.
std::string kind_words(const json::Value& value) {
    switch (value.kind()) {
        case json::Kind::null: return "null";
        case json::Kind::string: return "text";
        case json::Kind::array: return "a list";
        case json::Kind::object: return "an object";
        default: return "a number";
    }
}

// One object of a settings file: its top, or the entry of a workspace.
class SettingsObject {
public:
    // Keeps references to the object and the findings, so both must outlive it. where_ names the
    // file and the workspace for the message, while label_ names only the file for the fix.
    SettingsObject(const json::Value& object, std::string label, std::string_view workspace,
                   DoctorFindings& findings)
        : object_(object), label_(std::move(label)), findings_(findings) {
        where_ = label_ + (workspace.empty() ? "" : " for workspace " + printable(workspace));
    }

    // Goes through the known keys that have a successor and looks for the old name in this object.
    // A key without one yields an empty value and is skipped, as is an old name that does not
    // occur.
    void find_older_names() const {
        for (const SettingsKey& key : config::settings_keys()) {
            const json::Value older = key.successor.empty() ? json::Value() : object_[key.name];
            if (!older) continue;
            const json::Value newer = object_[key.successor];
            // Only when the new name holds an object can the two be weighed switch by switch.
            const bool both = newer.is(json::Kind::object);
            std::string text = fmt::format("zelk reads {} in {} as {} and renames it at its next save",
                                           key.name, where_, key.successor);
            if (both) text += fmt::format("; {} wins where both set a value", key.successor);
            findings_.ok("config", std::move(text));
            for (auto [name, value] : older.members()) {
                // Passes over a switch that the new object sets too, a name that is no switch, and
                // a proper true or false. Take switches a, b and c: with a: 1, b: true, c: "on"
                // under the old name and c: true under the new, only a is reported, as a number.
                if ((both && newer[name]) || !key.has_switch(name) || value.boolean()) continue;
                findings_.warn(
                    "config",
                    fmt::format(
                        "{}.{} in {} is {}, not true or false; zelk ignores it and drops it at its next "
                        "save",
                        key.name, printable(name), where_, kind_words(value)),
                    fmt::format("set {}.{} to true or false in {}", key.successor, printable(name), label_));
            }
        }
    }

    void find_older_mode() const {
        if (object_["permission_mode"].text() != "yolo") return;
        findings_.warn("config",
                       fmt::format("permission_mode yolo in {} is an older name for full-access; set "
                                   "permission_mode to full-access",
                                   where_),
                       "set permission_mode to full-access in " + label_);
    }

private:
    const json::Value& object_;
    std::string label_, where_;
    DoctorFindings& findings_;
};

// What stands in a file that the program reads otherwise, or not at all.
void check_file(const std::string& folder, std::string_view name, bool project, DoctorFindings& findings) {
    const auto opened = Folder::open(folder);
    auto text =
        opened ? read_file(*opened, name, config::kMostSettingsBytes) : std::unexpected(opened.error());
    // A folder that can't be opened or a file that can't be read hands its error on as the
    // unexpected value, so the single test below covers opening, reading and parsing.
    const auto document = text ? json::Document::parse(*std::move(text)) : std::unexpected(text.error());
    if (!document || !document->root().is(json::Kind::object)) return;  // a problem of the load
    const json::Value root = document->root();
    const std::string label = project ? std::string(kProjectFile) : config::user_settings_label();
    for (const config::UnknownSetting& unknown : config::find_unknown_settings(root, project))
        findings.warn("config", config::unknown_setting_text(unknown),
                      "rename or remove that key in " + label);

    const SettingsObject top(root, label, {}, findings);
    // Only the user's file is searched for workspace entries. An entry that is not an object is
    // left out, since it has no keys to look into.
    std::vector<std::pair<std::string, json::Value>> entries;
    if (!project)
        for (auto [workspace, entry] : root["workspaces"].members())
            if (entry.is(json::Kind::object)) entries.emplace_back(workspace, entry);
    if (!project) top.find_older_names();
    for (const auto& [workspace, entry] : entries)
        SettingsObject(entry, label, workspace, findings).find_older_names();
    // A second pass over the same entries, so that all renamed keys are listed before any older
    // mode. Unlike the renames, the mode is looked for in the project file too.
    top.find_older_mode();
    for (const auto& [workspace, entry] : entries)
        SettingsObject(entry, label, workspace, findings).find_older_mode();
}

}  // namespace

// Without loaded settings there is one finding and the raw files are not opened. Otherwise the
// problems of the load come first, then what the files themselves show.
void check_settings(const DoctorRun& run, DoctorFindings& findings) {
    if (!run.settings)
        return add_load_failure("config", "failed to load config", run.settings.error(), findings);
    add_files(run, findings);
    for (const SettingsProblem& problem : run.settings->problems) add_problem(problem, findings);
    // Without a state folder there is no user file to look at; the project file is still checked.
    if (!state_folder().empty()) check_file(state_folder(), "settings.json", false, findings);
    check_file(run.workspace, kProjectFile, true, findings);
}

// Tests the reasons why hooks may not run one after another and stops at the first that holds; the
// counts at the end appear only if none does.
void check_hooks(const DoctorRun& run, DoctorFindings& findings) {
    constexpr std::string_view kCheck = "hooks", kDetails = "Run zelk hook list for details.";
    // Only a warning, since check_settings already reports the failed load as a failure.
    if (!run.settings)
        return findings.warn(kCheck,
                             "not checked: the settings could not be read, so whether hooks run is unknown",
                             then_again("fix " + config::user_settings_label(), "config"));
    if (!run.settings->settings.hooks)
        return findings.ok(kCheck, "experimental.hooks is off, so no hook runs");
    // Asked only once hooks are known to be on, as a missing home does not matter while they are
    // off.
    if (home_folder().empty())
        return findings.warn(kCheck, "could not read the hook files: no home folder", std::string(kDetails));
    const extensions::HookSet set = extensions::load_hook_set(run.workspace);
    // All problems go into one finding, joined by "; " and led by the refused trust file if there
    // is one, in the form "FILE (PATH): MESSAGE".
    if (!set.problems.empty() || set.trust_refused) {
        std::string text = set.trust_refused ? "the trust file was refused, so no hook runs" : "";
        for (const extensions::HookProblem& problem : set.problems) {
            text += text.empty() ? "" : "; ";
            text += display_path(problem.file, home_folder());
            if (!problem.path.empty()) text += " (" + problem.path + ")";
            text += ": " + problem.message;
        }
        return findings.warn(kCheck, std::move(text), std::string(kDetails));
    }
    if (set.hooks.empty()) return findings.ok(kCheck, "no hooks for this workspace");
    // Trust belongs to the group of a hook, so each hook is counted by the trust of its group: one
    // trusted group with 3 hooks adds 3.
    auto count = [&](extensions::HookTrust trust) {
        return std::ranges::count_if(set.hooks, [&](const extensions::HookSet::Hook& hook) {
            return set.group_of(hook).trust == trust;
        });
    };
    using enum extensions::HookTrust;
    std::string text = fmt::format("{}: {} trusted, {} waiting for trust", counted(set.hooks.size(), "hook"),
                                   count(trusted), count(waiting));
    if (const auto all = count(changed)) text += fmt::format(", {} changed since trusted", all);
    findings.ok(kCheck, std::move(text));
}

// Shows what a start would use. Without a model there is nothing to start with, so that is a
// failure; two of its errors have a provider command as the fix, the others point to the settings
// file.
void check_startup(const DoctorRun& run, DoctorFindings& findings) {
    constexpr std::string_view kCheck = "startup";
    if (!run.settings)
        return add_load_failure(kCheck, "failed to resolve startup settings", run.settings.error(), findings);
    const config::Settings& settings = run.settings->settings;
    const auto model = config::choose_model(settings, "");
    if (!model) {
        const std::string_view error = model.error().name;
        return findings.fail(kCheck, config::missing_model_text(error),
                             error == "CodexModelNotSelected" ? "zelk provider codex"
                             : error == "GrokModelNotSelected"
                                 ? "zelk provider grok"
                                 : "save a model under \"models\" in " + config::user_settings_label());
    }
    // Zero stands for no limit.
    const uint64_t steps = settings.max_agent_steps;
    findings.ok(kCheck,
                fmt::format("zelk starts with model {}, permission mode {}, and {}", *model,
                            config::permission_mode_label(settings.permission_mode),
                            steps ? fmt::format("a limit of {}", counted(steps, "step")) : "no step limit"));
}

void check_profiles(const DoctorRun&, DoctorFindings& findings) {
    // From the name of a profile to the mods that define it. The map is sorted, so the warnings
    // come in the order of the names.
    std::map<std::string, std::vector<std::string>> claims;
    const auto enabled = config::mods::enabled_mods();
    for (const config::mods::ModRef& mod : enabled->mods) {
        const auto folder = Folder::open(mod->folder);
        // A mod whose folder can't be opened claims nothing here and is passed over without a
        // finding.
        if (!folder) continue;
        for (const auto& profile : config::mods::scan_contents(*folder).profiles.listed)
            claims[profile.name].push_back(mod->name);
    }
    // If two mods both list "helper", its entry holds two names and a warning follows, unless
    // agents/helper/profile.json exists in the state folder: the user's own definition settles the
    // clash.
    for (const auto& [name, mods] : claims)
        if (mods.size() > 1 && !exists(state_path("agents/" + name + "/profile.json")))
            findings.warn(
                "profiles",
                fmt::format("profile '{}' is defined by multiple mods ({}), so neither loads", name,
                            fmt::join(mods, ", ")),
                fmt::format("disable or remove one of those mods, or define the profile in {}/agents",
                            state_folder_label()));
}

}  // namespace zelk::cli
