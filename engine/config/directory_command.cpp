/*
 * Reads a typed command about additional folders, carries it out and words the result.
 * parse_directory_command yields a DirectoryCommand; change_directories turns it into a
 * DirectoryChange, writes that to the settings, reloads them and compares the session's list
 * before and after. If a write ends in doubt, look_again loads the settings afresh to learn what
 * they hold. directory_report and the two text functions only put the outcome, the current list
 * and the errors into words.
 */
#include "engine/config/directory_command.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/config/active_settings.h"
#include "engine/config/directories.h"
#include "engine/config/write_settings.h"

namespace zelk::config {
namespace {

using Action = DirectoryCommand::Action;
using Directories = std::vector<AdditionalDirectory>;
using Saved = DirectoryOutcome::Saved;

const Texts kKey{"additional_directories"};

const Directories& directories_of(const LoadedSettings& loaded) {
    return loaded.settings.additional_directories;
}

// `written` is left out on purpose: another name for the same folder changes nothing that the
// session may use.
bool same_marks(const AdditionalDirectory& a, const AdditionalDirectory& b) {
    return a.path == b.path && a.saved == b.saved && a.command_line == b.command_line &&
           a.present == b.present && a.active == b.active;
}

// The folder that is meant, also when it is gone by now and only its name is left.
Result<std::string> known_directory(const std::string& workspace, const Directories& known,
                                    const std::string& path) {
    // Both names are brought to one form and compared without asking for the folder, so that a
    // deleted one can still be removed. resolve_directory would answer PathNotFound for it.
    auto place = [&](const std::string& name) {
        return normal_path(workspace, expand_home(name).value_or(name));
    };
    for (const AdditionalDirectory& directory : known)
        if (place(directory.written) == place(path)) return directory.path;
    // No written name fits, but the path may still lead to a known folder in another way, such as
    // through a link. This needs the folder to exist.
    const std::string real = TRY(resolve_directory(workspace, path));
    if (std::ranges::find(known, real, &AdditionalDirectory::path) == known.end())
        return fail("UnknownAdditionalDirectory");
    return real;
}

std::vector<std::string> saved_paths(const Directories& directories) {
    std::vector<std::string> paths;
    for (const AdditionalDirectory& directory : directories)
        if (directory.saved) paths.push_back(directory.path);
    return paths;
}

// What the settings hold after a change whose end is in doubt.
Result<Saved> look_again(const std::string& workspace, const Directories& before,
                         const DirectoryChange& change) {
    auto loaded = load_settings(workspace);
    if (!loaded) return fail("SettingsNotReloaded");
    const auto now = saved_paths(directories_of(*loaded));
    // Starts from what was saved before and replays the change on it. Erasing before appending
    // keeps an added folder that was already saved from being counted twice.
    auto wanted = saved_paths(before);
    const auto old = wanted;
    if (change.action == DirectoryChange::Action::clear) wanted.clear();
    std::erase(wanted, change.directory);
    if (change.action == DirectoryChange::Action::add) wanted.push_back(change.directory);
    // The order of the folders doesn't matter here. The wanted state is tried first, so a change
    // that alters nothing, where old and wanted are equal, counts as as_asked.
    if (std::ranges::is_permutation(now, wanted)) return Saved::as_asked;
    return std::ranges::is_permutation(now, old) ? Saved::as_before : Saved::otherwise;
}

}  // namespace

std::optional<DirectoryCommand> parse_directory_command(std::string_view text) {
    constexpr std::string_view kBlanks = " \t";
    auto trimmed = [&](std::string_view part) {
        const size_t first = part.find_first_not_of(kBlanks);
        if (first == std::string_view::npos) return std::string_view();
        return part.substr(first, part.find_last_not_of(kBlanks) - first + 1);
    };
    text = trimmed(text);
    if (text.empty() || text == "list") return DirectoryCommand{};
    if (text == "clear") return DirectoryCommand{.action = Action::clear, .path = {}};
    // The command word ends at the first white space, so "add/tmp" is no command. Of "add \t ../a
    // b" the word is "add", and the rest is trimmed to "../a b": blanks within a path stay.
    const size_t end = text.find_first_of(" \t\n\v\f\r");
    if (end == std::string_view::npos) return std::nullopt;
    const std::string_view path = trimmed(text.substr(end + 1)), word = text.substr(0, end);
    if (path.empty() || (word != "add" && word != "remove")) return std::nullopt;
    return DirectoryCommand{.action = word == "add" ? Action::add : Action::remove,
                            .path = std::string(path)};
}

Result<DirectoryOutcome> change_directories(ActiveSettings& settings, const DirectoryCommand& command) {
    const std::string& workspace = settings.workspace();
    // `before` refers into this snapshot and is compared with the new list after the reloads, so
    // the snapshot has to be held until the end.
    const auto held = settings.now();
    const Directories& before = directories_of(*held);
    DirectoryChange change{.workspace = workspace, .action = {}, .directory = {}, .resolved = {}, .also = {}};
    // Pairs each saved name with the path that it stood for in this session, also for folders that
    // are missing by now.
    for (const AdditionalDirectory& directory : before)
        if (directory.saved) change.resolved.emplace_back(directory.written, directory.path);
    DirectoryOutcome outcome;
    if (command.action == Action::add) {
        outcome.action = "add";
        change.action = DirectoryChange::Action::add;
        change.directory = TRY(resolve_directory(workspace, command.path));
        // A known folder may be added again when the list is full, since it only gains a mark.
        // With 16 folders a new one is refused here, before anything is written.
        const bool known =
            std::ranges::find(before, change.directory, &AdditionalDirectory::path) != before.end();
        if (!known && before.size() >= kMostAdditionalDirectories) return fail("TooManyDirectories");
    } else if (command.action == Action::remove) {
        outcome.action = "remove";
        change.action = DirectoryChange::Action::remove;
        change.directory = TRY(known_directory(workspace, before, command.path));
    } else {
        outcome.action = "clear";
        change.action = DirectoryChange::Action::clear;
    }
    outcome.path = change.directory;

    // A folder may be saved under several names, of which each load tells the first.
    for (size_t i = 0; i < kMostAdditionalDirectories; ++i) {
        const auto written = write_settings(change);
        if (!written && written.error() == "SettingsCommitIndeterminate") {
            outcome.saved = TRY(look_again(workspace, before, change));
            // Returned before the reload, so the session keeps the list it had and runtime_changed
            // stays false.
            if (outcome.saved != Saved::as_asked) return outcome;
            outcome.saved_changed = true;
        } else if (!written) {
            return std::unexpected(written.error());
        } else {
            // Collected over the rounds: a last round that commits nothing must not hide that an
            // earlier one did.
            outcome.saved_changed |= written->committed;
        }
        // Has to come before the reload, whose list is searched for the folder right after. A
        // folder that a launch flag gave is in no settings file, so writing alone would not take
        // it from the session.
        if (change.action != DirectoryChange::Action::add) settings.give_up_directory(change.directory);
        // The write may already have been committed at this point, so this error doesn't mean that
        // the settings are as before.
        if (!settings.reload(kKey)) return fail("SettingsNotReloaded");
        const auto now = settings.now();
        const auto left =
            std::ranges::find(directories_of(*now), change.directory, &AdditionalDirectory::path);
        if (change.action != DirectoryChange::Action::remove || left == directories_of(*now).end()) break;
        change.resolved.emplace_back(left->written, left->path);
    }
    const auto now = settings.now();
    const Directories& after = directories_of(*now);
    // Compares entry by entry, so a different length or order counts as a change too.
    outcome.runtime_changed = !std::ranges::equal(before, after, same_marks);
    // True when a folder given by a flag has lost that mark or is gone from the list. If "told"
    // came from a flag and was removed, `before` has it and `after` doesn't, so the same flag
    // would bring it back.
    outcome.launch_flag_can_restore = std::ranges::any_of(before, [&](const AdditionalDirectory& old) {
        return old.command_line && std::ranges::none_of(after, [&](const AdditionalDirectory& directory) {
                   return directory.command_line && directory.path == old.path;
               });
    });
    return outcome;
}

std::string_view directory_error_text(std::string_view error) {
    static constexpr std::pair<std::string_view, std::string_view> kTexts[] = {
        {"PathNotFound", "directory does not exist"},
        {"NotDirectory", "path is not a directory"},
        {"UnknownAdditionalDirectory", "directory is not configured as an additional workspace"},
        {"PrimaryDirectory", "the primary workspace cannot be added or removed"},
        {"TooManyDirectories", "additional directory limit reached"},
        {"DurablePathUnsafe", "settings path is unsafe"},
        {"PrivateStatePermissionsUnsupported", "settings path is unsafe"},
        {"InvalidPath", "path is invalid"},
        {"HomeNotSet", "HOME is not set to an absolute path"},
        {"SettingsStoreUnavailable", "settings are unavailable"},
        {"InvalidWorkspaceArgs", "invalid arguments"}};
    const auto* found =
        std::ranges::find(kTexts, error, &std::pair<std::string_view, std::string_view>::first);
    // Errors without an entry, SettingsNotReloaded among them, get the general text.
    return found == std::end(kTexts) ? "workspace update failed" : found->second;
}

std::string_view uncertain_outcome_text(Saved saved) {
    switch (saved) {
        // Nothing is uncertain here, so the caller gets an empty text.
        case Saved::surely: break;
        case Saved::as_asked: return "reloaded settings match the requested update";
        case Saved::as_before: return "reloaded settings match the previous state";
        case Saved::otherwise: return "reloaded settings match neither the requested nor previous state";
    }
    return {};
}

std::string directory_report(const ActiveSettings& settings, const DirectoryOutcome* outcome,
                             std::string_view prefix) {
    std::string text = fmt::format("{0}primary={1}\n{0}saved_suppressed={2} limit={3}\n", prefix,
                                   printable(settings.workspace()), settings.ignores_saved_directories(),
                                   kMostAdditionalDirectories);
    if (outcome) {
        text +=
            fmt::format("{}{}{}{} saved_changed={} runtime_changed={} launch_flag_can_restore={}\n", prefix,
                        outcome->action, outcome->path.empty() ? "" : " ", printable(outcome->path),
                        outcome->saved_changed, outcome->runtime_changed, outcome->launch_flag_can_restore);
        if (outcome->launch_flag_can_restore)
            text += fmt::format(
                "{}warning: repeating --add-dir can restore removed access on the next launch\n", prefix);
    }
    const auto now = settings.now();
    const Directories& directories = directories_of(*now);
    text += fmt::format("{}additional directories:{}", prefix, directories.empty() ? " (none)" : "");
    for (const AdditionalDirectory& directory : directories)
        text +=
            fmt::format("\n - {} saved={} command_line={} available={} active={}", printable(directory.path),
                        directory.saved, directory.command_line, directory.present, directory.active);
    return text;
}

}  // namespace zelk::config
