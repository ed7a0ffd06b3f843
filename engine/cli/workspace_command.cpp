/*
 * Lists or changes the additional folders of a workspace and prints the result as text or JSON.
 * run_workspace turns the words into a DirectoryCommand, loads the settings of the current folder,
 * has config::change_directories make the change, if there is one, and reports from those same
 * settings. The reports get a null outcome for a plain listing.
 */
#include "engine/cli/workspace_command.h"

#include <fmt/format.h>

#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/cli/console.h"
#include "engine/cli/status_report.h"
#include "engine/cli/usage_error.h"
#include "engine/config/active_settings.h"
#include "engine/config/directories.h"
#include "engine/config/directory_command.h"

namespace zelk::cli {
namespace {

using config::DirectoryCommand;
using config::DirectoryOutcome;
using Saved = DirectoryOutcome::Saved;

// No words mean the same as `list`, the action of a default DirectoryCommand. An empty answer is
// for words that fit no form, such as `add` without a path or `clear` with one.
std::optional<DirectoryCommand> read_words(const std::vector<std::string>& words) {
    using Action = DirectoryCommand::Action;
    if (words.empty() || (words.size() == 1 && words[0] == "list")) return DirectoryCommand{};
    if (words.size() == 1 && words[0] == "clear")
        return DirectoryCommand{.action = Action::clear, .path = {}};
    if (words.size() != 2 || !is_one_of(words[0], {"add", "remove"})) return std::nullopt;
    return DirectoryCommand{.action = words[0] == "add" ? Action::add : Action::remove, .path = words[1]};
}

std::string report_json(const config::ActiveSettings& settings, const DirectoryOutcome* outcome) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("kind", "workspace").member("action", outcome ? outcome->action : "list");
    out.member("changed", outcome && (outcome->saved_changed || outcome->runtime_changed));
    out.member("primary_directory", settings.workspace());
    out.member("saved_suppressed", settings.ignores_saved_directories());
    out.member("limit", config::kMostAdditionalDirectories);
    // A listing has no outcome, so these members are missing from its JSON instead of being false.
    if (outcome) {
        if (!outcome->path.empty()) out.member("path", outcome->path);
        out.member("saved_changed", outcome->saved_changed);
        out.member("runtime_changed", outcome->runtime_changed);
        out.member("launch_flag_can_restore", outcome->launch_flag_can_restore);
    }
    out.key("additional_directories").begin_array();
    // Held through the loop, so that the entries come from one state of the settings.
    const auto now = settings.now();
    for (const config::AdditionalDirectory& directory : now->settings.additional_directories)
        out.begin_object()
            .member("path", directory.path)
            .member("saved", directory.saved)
            .member("command_line", directory.command_line)
            .member("available", directory.present)
            .member("active", directory.active)
            .end_object();
    out.end_array().end_object();
    return text;
}

Result<int> refuse(std::string_view text, std::string_view name, bool json) {
    TRY(json ? write_out(json_error_line("workspace", text, name))
             : write_err(fmt::format("zelk workspace: {}\n", text)));
    return 1;
}

}  // namespace

Result<int> run_workspace(const Invocation& invocation) {
    std::vector<std::string> words = invocation.words;
    // Taken out of a copy, wherever it stands, so `--json add x` reads like `add x --json`. The
    // invocation keeps its words, because report_usage_error looks for the flag there to choose
    // its form of answer.
    const bool json = std::erase(words, "--json") > 0;
    const auto command = read_words(words);
    if (!command) return report_usage_error(invocation, "InvalidWorkspaceArgs");
    const std::string workspace = TRY(current_folder());
    TRY(load_reported_settings(workspace));
    auto settings =
        config::ActiveSettings::load({.workspace = workspace, .flags = {}, .set = {}, .rules = {}});
    std::optional<DirectoryOutcome> outcome;
    std::optional<Error> error;
    if (!settings) {
        error = settings.error();
    } else if (command->action != DirectoryCommand::Action::list) {
        auto changed = config::change_directories(**settings, *command);
        if (changed)
            outcome = *std::move(changed);
        else
            error = changed.error();
    }
    // Past this point `settings` holds a value, which the reports below rely on.
    if (error) return refuse(config::directory_error_text(error->name), error->name, json);
    // Only `surely` counts as success. With anything else the list isn't printed and the status is
    // 1, so a script doesn't take an uncertain save for a done one.
    if (outcome && outcome->saved != Saved::surely)
        return refuse(
            fmt::format("settings durability is uncertain; {}{}",
                        config::uncertain_outcome_text(outcome->saved),
                        outcome->saved == Saved::as_before ? ", so the update was not applied" : ""),
            "SettingsCommitIndeterminate", json);
    const DirectoryOutcome* change = outcome ? &*outcome : nullptr;
    TRY(write_out((json ? report_json(**settings, change)
                        : config::directory_report(**settings, change, "[workspace] ")) +
                  "\n"));
    return 0;
}

}  // namespace zelk::cli
