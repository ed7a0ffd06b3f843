/*
 * Tells people which hooks don't run and why, and carries their answer into the trust store.
 * hook_news() and lost_hook_news() word messages for a session. look_at_hooks() collects what
 * waits for a decision, waiting_rows() lists it, and trust_hooks() takes the same request back, so
 * that it approves the digests collected then and not whatever is in the files by now.
 * trust_hooks() and untrust_hooks() edit under the lock of TrustEdit and save only when something
 * changed.
 */
#include "engine/extensions/hooks/waiting.h"

#include <algorithm>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/extensions/hooks/trust_store.h"

namespace zelk::extensions {
namespace {

// Compares text and resolves nothing. Of "/a/b", "/a/b/c" is below; "/a/bc", "/a/b" and "/a/b/"
// aren't.
bool is_below(std::string_view path, std::string_view folder) {
    return !folder.empty() && path.size() > folder.size() + 1 && path.starts_with(folder) &&
           path[folder.size()] == '/';
}

// Where to see them: a command to type here, or in a terminal.
std::string how_to_trust(Surface surface, const std::string& workspace, std::string_view here) {
    // `here` brings its own punctuation, as the other text does with its colon, because both are
    // put right behind a sentence without a full stop.
    return surface == Surface::interactive ? std::string(here)
                                           : ": run zelk hook trust in " + printable(workspace) + ".";
}

}  // namespace

std::string known_path(const std::string& path, const std::string& workspace) {
    // Cuts the slash as well: "/w/x/h.json" in "/w" becomes "x/h.json". Below the state folder the
    // slash stays, behind the label. An empty workspace, the default, matches nothing.
    if (is_below(path, workspace)) return path.substr(workspace.size() + 1);
    const std::string state = state_folder();
    return is_below(path, state) ? std::string(state_folder_label()) + path.substr(state.size()) : path;
}

std::vector<HookNews> hook_news(const HookSet& set, const std::string& workspace, Surface surface) {
    std::vector<HookNews> news;
    if (surface == Surface::subagent) return news;
    size_t waiting = 0;
    std::vector<std::string> waiting_files, changed_files;
    for (const HookSet::Hook& hook : set.hooks) {
        const HookGroup& group = set.group_of(hook);
        // With a refused trust file no hook is counted as waiting or changed; only the problems
        // below can still make news.
        if (hook.disabled || group.trust == HookTrust::trusted || set.trust_refused) continue;
        waiting += group.trust == HookTrust::waiting;
        // Hooks are counted, files are named once: two waiting hooks in one file read "2 hooks ("
        // and a single name.
        auto& files = group.trust == HookTrust::waiting ? waiting_files : changed_files;
        std::string path = printable(known_path(group.file, workspace));
        if (!contains(files, path)) files.push_back(std::move(path));
    }
    if (waiting)
        news.push_back(
            {.text = "This folder has " + std::to_string(waiting) + (waiting == 1 ? " hook (" : " hooks (") +
                     join(waiting_files, ", ") + (waiting == 1 ? "). It doesn't run" : "). They don't run") +
                     " until you trust this folder" + how_to_trust(surface, workspace, ". Run /trust."),
             // What is no warning folds away with the first turn there.
             .warning = surface == Surface::acp || surface == Surface::libzelk});
    if (!changed_files.empty())
        news.push_back({.text = "Hooks in " + join(changed_files, ", ") +
                                " changed since you trusted this folder" +
                                how_to_trust(surface, workspace, ". Run /trust to review them."),
                        .warning = true});
    // What nobody trusts wouldn't run anyway.
    for (const HookProblem& problem : set.problems)
        if (problem.path.empty() && (set.folder_trusted || !is_below(problem.file, workspace)))
            news.push_back({.text = "Hook file " + printable(known_path(problem.file, workspace)) + ": " +
                                    printable(problem.message),
                            .warning = true});
    return news;
}

std::vector<HookNews> lost_hook_news(const HookSet& before, const HookSet& now,
                                     const std::string& workspace) {
    std::vector<HookNews> news;
    for (const HookGroup& group : before.groups) {
        // A file that still has a group from the same source isn't lost, even if the hooks in it
        // are others now.
        const bool there = std::ranges::any_of(now.groups, [&](const HookGroup& one) {
            return one.file == group.file && one.source == group.source;
        });
        const bool told = contains(now.problems, group.file, &HookProblem::file);
        // Hooks that were still waiting never ran, so nothing went with them.
        if (group.trust == HookTrust::waiting || there || told) continue;
        news.push_back({.text = "The hooks in " + printable(known_path(group.file, workspace)) +
                                " are gone. They don't run any more.",
                        .warning = true});
    }
    return news;
}

HookTrustRequest look_at_hooks(const std::string& workspace) {
    HookTrustRequest request{.workspace = workspace, .files = {}};
    HookSet set = load_hook_set(workspace);
    request.trust_file_refused = set.trust_refused;
    // The request stays without files, and trust_hooks() refuses it by the same flag.
    if (set.trust_refused) return request;
    for (HookGroup& group : set.groups) {
        // Comes before the next check, since a group that is trusted already can belong to a
        // folder that isn't.
        request.trusts_folder |= is_of_folder(group.source) && !set.folder_trusted;
        if (group.trust == HookTrust::trusted) continue;
        // Made before the group is moved away on the next line.
        std::string shown = printable(known_path(group.file, workspace));
        request.files.push_back({std::move(group), std::move(shown)});
    }
    return request;
}

Result<bool> trust_hooks(const HookTrustRequest& seen) {
    if (seen.trust_file_refused) return fail("TrustRefused");
    TrustEdit edit = TRY(TrustEdit::open());
    // All files are checked before the first change, so one that differs leaves the store as it
    // was.
    for (const HookTrustRequest::File& file : seen.files)
        if (current_digest(file.group, seen.workspace) != file.group.digest) return fail("HooksChanged");
    bool changed = seen.trusts_folder && edit.store.trust_folder(seen.workspace);
    for (const HookTrustRequest::File& file : seen.files)
        changed |= edit.store.approve(
            {file.group.file, approval_workspace(file.group, seen.workspace), hex(file.group.digest)});
    // Without a save the edit just ends, and the file isn't touched.
    if (changed) TRY(edit.save());
    return changed;
}

Result<bool> untrust_hooks(const std::string& workspace) {
    TrustEdit edit = TRY(TrustEdit::open());
    bool changed = std::erase(edit.store.folders, workspace) > 0;
    for (std::string_view name : kFolderHookFiles) {
        const auto path = join_path(workspace, std::string(name));
        // Goes by path alone, so an approval goes whatever workspace it was given for. Approvals
        // of files elsewhere stay, and so does the list of disabled hooks.
        changed |= std::erase_if(edit.store.approved,
                                 [&](const HookTrustStore::Approval& one) { return one.path == path; }) > 0;
    }
    if (changed) TRY(edit.save());
    return changed;
}

std::string waiting_rows(const HookTrustRequest& request) {
    std::string rows;
    for (const HookTrustRequest::File& file : request.files) {
        rows += "  " + file.shown_path + "\n";
        for (const auto& hook : file.group.hooks) {
            rows += "    " + hook->id + "  " + std::string(event_name(hook->event));
            // Without a matcher the row goes straight from the event to the colon.
            if (!hook->matcher_text.empty()) rows += " " + whole_line(hook->matcher_text);
            rows += ": " + whole_line(command_text(hook->command)) + "\n";
        }
    }
    return rows;
}

}  // namespace zelk::extensions
