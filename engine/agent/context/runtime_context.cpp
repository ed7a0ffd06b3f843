/*
 * Builds the texts that tell a model its surroundings, and works out whether it must be told
 * again. runtime_context gathers them afresh on each call, from the session, its permissions, the
 * system and git. told_context reads back from the history what the conversation began with and
 * the newest update since. ToldContext::news compares these with the present texts and yields a
 * block when one is due.
 */
#include "engine/agent/context/runtime_context.h"

#include <fmt/format.h>
#include <sys/utsname.h>

#include <ranges>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/git/facts.h"
#include "base/process/environment.h"
#include "base/sync/date.h"
#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "base/version.h"
#include "engine/agent/compaction/state.h"
#include "engine/agent/subagents/words.h"
#include "engine/config/words.h"
#include "engine/tools/shell/invocation.h"

namespace zelk::agent {
namespace {

// update_block starts with this and told_context finds earlier blocks by it, so with another tag
// the updates in existing conversations would go unseen.
constexpr std::string_view kUpdateOpening = "<zelk-context-update>";

constexpr std::string_view kNobodyAnswers =
    "\nRuntime context: this is a noninteractive run with no question UI. When a user-owned decision remains "
    "after inspection, stop and state the blocker and the options in plain text, without recommending one.";
constexpr std::string_view kMoreFolders =
    "Runtime context: the following additional directories are access-authorized for this run. "
    "Relative paths still resolve from the primary workspace. These directories do not contribute "
    "AGENTS.md or other project instructions.\n";

std::string_view permission_note(PermissionMode mode) {
    switch (mode) {
        case PermissionMode::ask:
            return "Runtime context: permission mode is ask. Sensitive tool calls may need user approval "
                   "unless configured rules or session grants decide them.";
        case PermissionMode::full_access:
            return "Runtime context: permission mode is full access; zelk permission policy is off. Argument "
                   "validation, limits, and operating-system permissions still apply.";
        // Auto leaves the switch for the text below, which so also serves a value outside the
        // enum.
        case PermissionMode::auto_: break;
    }
    return "Runtime context: permission mode is auto. zelk sends each action that rules and grants leave "
           "unresolved to a safety reviewer. A clear result allows only that exact action. A caution "
           "or unavailable review holds only that action and returns advice without ending the turn. "
           "Cautions are reused for this turn, so choose a materially different safe action or explain "
           "why no safe path remains. After an unavailable review, wait, then try the same action "
           "again.";
}

std::string operating_system() {
    struct utsname system;
    if (::uname(&system) != 0) return "(unknown)";
    std::string_view release = system.release;
    return std::string(system.sysname) + (release.empty() ? "" : " ") + std::string(release);
}

// The one that commands run in, which isn't always the login shell.
std::string users_shell() {
    if (auto shell = tools::shell::command_shell(tools::shell::login_shell())) return *shell;
    return std::string(environment_variable("SHELL"));
}

// What models get wrong where they write as for bash.
std::string_view shell_syntax(std::string_view shell) {
    if (tools::shell::shell_kind(shell) != tools::shell::ShellKind::powershell) return {};
    return "shell_syntax: PowerShell 7, not bash. && and || work. Use $env:NAME, $null, and single quotes "
           "for literal text.\n";
}

std::string or_else(std::string_view text, std::string_view otherwise) {
    return escape_markup(text.empty() ? otherwise : text);
}

// news compares this text as a whole, so a value that changes here, be it the date or the git
// branch, makes an update due. A value that differs on each call, such as a time of day to the
// millisecond, would make one due every time.
std::string turn_context(const AgentSession& session) {
    // Neither changes while we run.
    static const std::string system = operating_system(), shell = users_shell();
    std::string folder = session.setup.workspace_root;
    if (folder.empty()) folder = current_folder().value_or("");
    std::string text = fmt::format(
        "<zelk-turn-context>\n"
        "zelk_version: " ZELK_VERSION
        "\n"
        "zelk_channel: stable\n"
        "workspace_root: {}\n"
        "current_directory: {}\n"
        "operating_system: {}\n"
        "shell_path: {}\n{}date_utc: {}\n",
        or_else(session.setup.workspace_root, "(unavailable)"), or_else(folder, "(unavailable)"), system,
        or_else(shell, "(unknown)"), shell_syntax(shell), utc_date(wall_ms()));
    const ModelChoice& choice = session.route.model;
    if (!choice.model.empty()) text += "model: " + escape_markup(choice.model) + "\n";
    text += fmt::format("provider: {}\neffort: {}\nfast_mode: {}\nultrafast_mode: {}\nhome_directory: {}\n",
                        escape_markup(config::provider_word(choice.provider)), escape_markup(choice.effort),
                        choice.fast_mode, choice.ultrafast_mode, or_else(home_folder(), "(unknown)"));
    git::GitFacts git = git::collect_git_facts(session.setup.workspace_root);
    if (git.branch) text += "git_branch: " + escape_markup(*git.branch) + "\n";
    // A tree that isn't known to be dirty is reported as unknown, not as clean.
    text += git.dirty ? "git_worktree: dirty\n" : "git_worktree: unknown\n";
    if (git.github)
        text += fmt::format("github_repo: {}\nrepo_name: {}\ngithub_host: {}\n",
                            escape_markup(git.github->full_name), escape_markup(git.github->name),
                            git::kGitHubHost);
    return text + "</zelk-turn-context>";
}

// Takes in all texts, not just those that changed, since a block replaces the earlier ones. Equal
// texts give an equal block, by which news sees a repeat.
std::string update_block(const Texts& texts) {
    std::string block(kUpdateOpening);
    block +=
        "\nThe runtime context changed during this session. These blocks replace the turn context and "
        "runtime notes in the instructions above, and any earlier update:\n";
    for (const std::string& text : texts) block.append("\n").append(text).append("\n");
    return block + "</zelk-context-update>";
}

}  // namespace

Texts runtime_context(const AgentSession& session) {
    Texts texts{turn_context(session)};
    bool someone_answers = session.setup.surface == Surface::interactive ||
                           session.setup.surface == Surface::acp ||
                           session.setup.surface == Surface::subagent;
    if (!someone_answers) texts.front() += kNobodyAnswers;
    std::string folders;
    const auto permissions = session.access->now();
    for (const std::string& folder : permissions->folders)
        if (folder != session.setup.workspace_root) folders += "- " + escape_markup(folder) + "\n";
    if (!folders.empty()) texts.push_back(std::string(kMoreFolders) + folders);
    texts.emplace_back(permission_note(permissions->mode));
    // Folders and branches have names of any bytes, of which none can be sent or saved.
    for (std::string& text : texts) text = to_valid_utf8(text);
    return texts;
}

// Say the start was A. With A now and no update yet, nothing is due. With B, a block for B is
// returned and kept; B again gives the same block, so nothing is returned. Back at A, a block for
// A is due although it equals the start, since the model last read B.
std::string ToldContext::news(const Texts& now) {
    // With no known start, the present texts become it: nothing is due then, unless an update is
    // on record that differs from them.
    if (!at_start) at_start = now;
    if (update.empty() && now == *at_start) return {};
    std::string block = update_block(now);
    if (block == update) return {};
    update = block;
    return block;
}

// Goes from the newest entry to the oldest and stops at a summary or at a turn that holds a
// runtime_context. Updates older than that aren't looked at, as they were measured against an
// earlier start. Of the blocks on the way, the first one met is the newest and stays.
ToldContext told_context(const History& history) {
    ToldContext told;
    for (const auto& entry : std::views::reverse(history)) {
        if (auto* summary = std::get_if<CompactedSummary>(entry.get())) {
            auto state = read_compaction_state(summary->summary);
            if (state && !state->runtime_context.empty()) told.at_start = std::move(state->runtime_context);
            // Stops even when the summary's state can't be read or has no context: at_start stays
            // unset, and news then takes the present texts for it.
            return told;
        }
        const TurnRecord& turn = std::get<conversation::Turn>(*entry).execution;
        for (const ContextNote& note : std::views::reverse(turn.context_notes)) {
            if (told.update.empty() && note.text.starts_with(kUpdateOpening)) told.update = note.text;
            if (told.team.empty() && note.text.starts_with(kTeamOpening)) told.team = note.text;
        }
        // Checked after the turn's notes, so that an update noted in the very turn that holds the
        // start still counts.
        if (!turn.runtime_context.empty()) {
            told.at_start = turn.runtime_context;
            return told;
        }
    }
    return told;
}

}  // namespace zelk::agent
