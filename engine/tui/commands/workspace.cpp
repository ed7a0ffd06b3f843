/*
 * Shows and changes the additional directories, and undoes file changes. run_workspace parses its
 * argument and starts a job, which runs either list or change; both return the function that
 * reports the result, mostly built by tell. The menu changes nothing itself: a chosen row puts a
 * /workspace command into the composer, and sending that comes back to run_workspace. Changes are
 * refused while the agent has work, running or queued.
 */
#include "engine/tui/commands/workspace.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/config/directories.h"
#include "engine/config/directory_command.h"
#include "engine/tools/files/undo.h"
#include "engine/tools/workshop.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/menus/menu.h"

namespace zelk::tui {
namespace {

using config::AdditionalDirectory;
using config::DirectoryCommand;
using config::DirectoryOutcome;
using Kind = ListView::Item::Kind;
using Saved = DirectoryOutcome::Saved;
using Tone = Notice::Tone;

// Queued prompts count as well, as they would start with whatever folders hold by then.
bool has_work(AgentTab& tab) { return tab.running() || !tab.queue().texts().empty(); }

// A directory that isn't there is "Unavailable" even if it is marked active. A saved one that was
// also given at launch reads "Active · Saved + launch" while it is present and active; one with
// neither origin belongs to the session.
std::string state_of(const AdditionalDirectory& directory) {
    const std::string_view state = !directory.present ? "Unavailable"
                                   : directory.active ? "Active"
                                                      : "Inactive";
    const std::string_view origin = directory.saved && directory.command_line ? "Saved + launch"
                                    : directory.saved                         ? "Saved"
                                    : directory.command_line                  ? "Launch only"
                                                                              : "Session";
    return fmt::format("{} · {}", state, origin);
}

// Choosing a row only writes the command, which the person completes and sends.
void open_menu(Face& face) {
    const auto now = face.settings->now();
    const auto& directories = now->settings.additional_directories;
    auto row = [](std::string name, std::string detail, std::string command) {
        ListView::Item item{.name = std::move(name), .value = std::move(command)};
        item.cells.push_back({.text = std::move(detail)});
        return item;
    };
    std::vector<ListView::Item> items;
    items.push_back(row("Primary", printable(face.workspace), ""));
    items.push_back(
        row("Additional directories",
            fmt::format("{} / {}{}", directories.size(), config::kMostAdditionalDirectories,
                        face.settings->ignores_saved_directories() ? " · Saved roots suppressed" : ""),
            ""));
    // This loop disables the rows that exist so far, the two that only inform. It must stay ahead
    // of the rows below, which can be chosen.
    for (ListView::Item& item : items) item.kind = Kind::disabled;
    items.push_back(row("Add directory…", "Grant access to another directory", "/workspace add "));
    for (const AdditionalDirectory& directory : directories) {
        // The name is made printable for the screen, but the command keeps the path as it is
        // stored, so that it names the same directory.
        items.push_back(
            row(printable(directory.path), state_of(directory), "/workspace remove " + directory.path));
        // The menu offers removal only for saved directories; the others are shown and can't be
        // chosen.
        if (!directory.saved) items.back().kind = Kind::disabled;
    }
    if (std::ranges::any_of(directories, &AdditionalDirectory::saved))
        items.push_back(
            row("Clear saved directories", "Remove every saved additional directory", "/workspace clear"));
    auto menu = std::make_unique<Menu>("Workspace", ListView(std::move(items), {}, {}),
                                       [&face](const ListView::Item& item) {
                                           const std::string& command = std::get<std::string>(item.value);
                                           // A longer command, such as one with a very long path,
                                           // isn't written at all rather than cut.
                                           if (command.size() <= 4096)
                                               face.agents.shown().prompt().set_text(command);
                                       });
    menu->name_keys(use_hints);
    face.layers.open(std::move(menu));
}

// Makes the function that reports a job's result. `text` is moved into it, but the tab is held by
// reference and `about` as a view, so both must live until it has run; the callers here use
// literals for `about`.
Jobs::Done tell(AgentTab& tab, Tone tone, std::string text, std::string_view about = "workspace") {
    return [&tab, tone, about, text = std::move(text)] {
        // The first line becomes the notice and the rest its details. In "a\nb" the end is 1 and
        // the rest starts at 2. Without a line break the end is the size, and the second min keeps
        // substr within the text, so the details are empty.
        const size_t end = std::min(text.find('\n'), text.size());
        say(tab, tone, about, text.substr(0, end), text.substr(std::min(end + 1, text.size())));
    };
}

// With `renews` the directories are read again first, and a failure there is reported in place of
// a list that may be out of date. The menu itself is built only in the returned function.
Jobs::Done list(Face& face, config::ActiveSettings& settings, AgentTab& tab, bool renews, bool as_menu) {
    if (renews)
        if (auto renewed = settings.reload({"additional_directories"}); !renewed)
            return tell(tab, Tone::error,
                        fmt::format("Workspace refresh rejected: {}",
                                    config::directory_error_text(renewed.error().name)));
    if (as_menu) return [&face] { open_menu(face); };
    return tell(tab, Tone::info, config::directory_report(settings, nullptr, ""));
}

// The failed reload comes first, because after it neither of the other two openings, which both
// say how the update ended, could be claimed.
std::string_view headline(const Error& error) {
    if (error == "SettingsNotReloaded") return "Workspace settings are uncertain and could not be reloaded";
    const bool refused = config::directory_error_text(error.name) != config::directory_error_text("");
    return refused ? "Workspace update rejected" : "Workspace settings were not changed";
}

// Three results: an error, a change that was surely saved, and one of which that is uncertain. The
// last is a warning and also says what it means for the running session.
Jobs::Done change(config::ActiveSettings& settings, AgentTab& tab, const DirectoryCommand& command) {
    const auto outcome = config::change_directories(settings, command);
    if (!outcome)
        return tell(tab, Tone::error,
                    fmt::format("{}: {}", headline(outcome.error()),
                                config::directory_error_text(outcome.error().name)));
    if (outcome->saved == Saved::surely)
        return tell(tab, Tone::info, config::directory_report(settings, &*outcome, ""));
    // Indexed by the value of Saved, so a change to the order or number of its values needs the
    // same change here.
    static constexpr std::string_view kAfter[] = {"", "", ", so the update is not active",
                                                  ", so runtime access is unchanged"};
    return tell(tab, Tone::warning,
                fmt::format("Workspace settings durability is uncertain; {}{}.",
                            config::uncertain_outcome_text(outcome->saved), kAfter[size_t(outcome->saved)]));
}

}  // namespace

void run_workspace(Face& face, std::string_view argument) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    const auto command = config::parse_directory_command(argument);
    if (!command) return say(*tab, Tone::error, {}, "usage: /workspace [add PATH|remove PATH|clear]");
    // Listing is allowed while the agent works; only add, remove and clear have to wait.
    const bool lists = command->action == DirectoryCommand::Action::list;
    if (!lists && has_work(*tab))
        return say(*tab, Tone::info, "workspace",
                   "Workspace changes are unavailable until the active and queued work finishes.");
    (void)tab->jobs().start("workspace",
                            // While a turn runs the folders stay those that it began with.
                            [&face, tab, settings = face.settings, command = *command, lists,
                             renews = !has_work(*tab), as_menu = argument.empty()](const Cancel&) {
                                return lists ? list(face, *settings, *tab, renews, as_menu)
                                             : change(*settings, *tab, command);
                            });
}

// The job keeps its own copies of the change log and the store handle, taken when the command is
// given.
void run_undo(Face& face, std::string_view) {
    AgentTab* tab = ready_agent(face);
    if (!tab) return;
    (void)tab->jobs().start(
        "undo", [tab, changes = tab->workshop().changes, store = tab->store()](const Cancel&) {
            using Kind = tools::FileChanges::Undone::Kind;
            const auto undone = changes ? changes->undo(store.get()) : tools::FileChanges::Undone();
            const std::string path = cut_printable(undone.path, 4096);
            // This text stays unless the kind is one of the four below. Without a change log the
            // kind is that of a default Undone.
            std::string text = "Nothing to undo.";
            if (undone.kind == Kind::restored) text = "Restored " + path;
            if (undone.kind == Kind::deleted) text = "Deleted " + path + " (was newly created)";
            if (undone.kind == Kind::failed) text = "Could not undo " + path;
            if (undone.kind == Kind::changed) text = "Could not undo " + path + ": it was changed since";
            return tell(*tab, Tone::info, text, "undo");
        });
}

}  // namespace zelk::tui
