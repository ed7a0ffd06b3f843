/*
 * Keeps the window's picture of the current folder up to date and carries out branch changes and
 * commits there. Each job runs in two halves: the first works on copies away from the app's state,
 * and the second gets the App and checks that the folder is still the current one before it
 * writes. Branch changes and commits end in refresh_folder, which reads git's state anew. A shared
 * counter there lets a newer wish overtake the older ones.
 */
#include "app/state/folder_state.h"

#include <algorithm>
#include <optional>

#include "app/state/backstage.h"
#include "app/state/checkpoints/turn_checkpoints.h"
#include "app/state/composer.h"
#include "app/state/git/git.h"
#include "base/process/heap.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "engine/config/service.h"
#include "engine/sessions/working_folders.h"

namespace zelk::app {
namespace {

// Time for further wishes to arrive before a folder that is already shown is read again.
constexpr auto kPause = std::chrono::milliseconds(160);
// Tries for one wish. If each of them fails, the look still brings the ideas, but no git status.
constexpr int kMostLooks = 4;

struct FolderLook {
    std::optional<GitStatus> git;  // none: it was too slow
    std::vector<StarterIdea> ideas;
    FolderGitState probe;
};

using Checkout = Result<void> (*)(const std::string&, const std::string&, const Cancel&);

// What a new task could do there.
FolderGitState probe_for_worktrees(const std::string& folder, const GitStatus& status, const Cancel& stop) {
    FolderGitState probe{.folder = folder};
    const auto state = inspect_repository(folder, stop);
    // The probe then has the folder's name and nothing else set.
    if (!state) return probe;  // an attempt will say what is wrong
    if (const auto* block = std::get_if<WorktreeBlock>(&*state)) {
        probe.block = *block;
        return probe;
    }
    const auto& info = std::get<RepositoryInfo>(*state);
    probe.has_submodules = info.has_gitmodules;
    probe.is_dirty = !status.files.empty();
    // The status covers the folder alone. If that is clean and lies below the top of the
    // repository, the whole work tree is asked, since changes elsewhere count too.
    if (!probe.is_dirty && !info.prefix.empty()) {
        const auto all = status_entries({.cancel = stop}, info.toplevel);
        probe.is_dirty = all && !all->changed.empty();
    }
    return probe;
}

// A branch that another task works on stays its own.
Result<void> switch_to_free_branch(const std::string& folder, const std::string& branch, const Cancel& stop) {
    return switch_branch(folder, branch, false, stop);
}
Result<void> switch_to_branch(const std::string& folder, const std::string& branch, const Cancel& stop) {
    // With true, switch_branch adds --ignore-other-worktrees, so git lets the branch be checked
    // out here although another work tree has it.
    return switch_branch(folder, branch, true, stop);
}

void go_to_branch(App& app, std::string branch, Checkout checkout) {
    const std::string folder = current_folder(app);
    app.branch_error.clear();
    app.backstage->run(
        [folder, branch, checkout](const Cancel& stop) {
            const sessions::BusyFolder busy(folder, {});  // the undo of a task there isn't to take this back
            return checkout(folder, branch, stop);
        },
        [folder, branch](App& state, Result<void> done) {
            // The person may have gone to another folder meanwhile, and neither the error nor the
            // branch belongs there.
            if (current_folder(state) != folder) return;
            if (!done) {
                state.branch_error = done.error().text;
                return;
            }
            // Shown at once; the refresh below waits its pause and confirms it later.
            state.git.branch = branch;
            state.focus_composer = true;
            refresh_folder(state);
        });
}

// Their small texts leave holes in the heap that would stay.
bool has_many(const GitStatus& git) { return git.unlisted.size() > 10'000; }

}  // namespace

void refresh_folder(App& app) {
    const std::string folder = current_folder(app);
    if (folder.empty() || !app.backstage) return;  // a picture of the window has none
    const bool is_known = app.git_folder == folder;
    const bool had_many = has_many(app.git);
    // What is shown belongs to another folder, so it is cleared now and not when the new look is
    // done. For a known folder it stays until then, which avoids flicker.
    if (!is_known) {
        app.git = {};
        app.project_ideas.clear();
        app.branch_error.clear();
        app.commit_status = {};
        app.git_folder = folder;
        prepare_checkpoints(app, folder);
    }
    // Only the last wish counts.
    auto& newest = app.backstage->folder_look;
    // Three calls in a row take 1, 2 and 3. After the pause the first two find 3 in the counter
    // and give up, and the third does the work.
    const uint64_t mine = ++*newest;
    app.backstage->run(
        [folder, newest, mine, is_known, had_many](const Cancel& stop) -> std::optional<FolderLook> {
            // A folder that is new to the window is looked at without delay.
            if (is_known) stop.wait(Deadline::in(kPause));
            if (*newest != mine || stop.requested()) return std::nullopt;
            FolderLook look;
            look.ideas = ideas_for_project(folder, stop);
            // On a machine that has much to do it takes longer once, seldom again and again.
            for (int i = 0; i < kMostLooks && !look.git && *newest == mine; ++i)
                if (auto status = read_git_status(folder, stop)) look.git = *std::move(status);
            if (look.git) look.probe = probe_for_worktrees(folder, *look.git, stop);
            // had_many speaks of the list that was there before, so the memory is also given back
            // when a long list has become short.
            if (had_many || (look.git && has_many(*look.git))) give_back_free_memory();
            return look;
        },
        [folder, newest, mine](App& state, std::optional<FolderLook> look) {
            // Checked once more, since a newer wish may have come while this look was under way.
            if (!look || *newest != mine || current_folder(state) != folder) return;
            state.project_ideas = std::move(look->ideas);
            // git was too slow: the former status stays, as an empty one would look like a folder
            // without changes.
            if (!look->git) return;
            state.git = *std::move(look->git);
            state.worktrees.probe = std::move(look->probe);
        });
}

void choose_branch(App& app, std::string_view chosen) {
    std::string branch(trim(chosen));
    app.branch_error.clear();
    if (branch.empty() || current_folder(app).empty()) return;
    // Records of removed work trees don't count, so their branches can be shared again.
    const bool is_taken = std::ranges::any_of(app.worktrees.records, [&](const WorktreeRecord& record) {
        return !record.removed && record.branch == branch;
    });
    // Already there: nothing to check out, the person just goes on writing.
    if (branch == app.git.branch)
        app.focus_composer = true;
    else
        go_to_branch(app, branch, is_taken ? switch_to_free_branch : switch_to_branch);
}

void begin_branch(App& app, std::string_view typed_name) {
    std::string branch = branch_name(typed_name);
    if (branch.empty())
        app.branch_error = "Enter a valid branch name.";
    else if (!current_folder(app).empty())
        go_to_branch(app, std::move(branch), create_branch);
}

void commit_changes(App& app, std::string_view message) {
    const std::string folder = current_folder(app);
    message = trim(message);
    if (folder.empty()) return;
    if (message.empty()) {
        app.commit_status = {translate("Enter a commit message.")};
        return;
    }
    app.commit_status = {translate("Committing…")};
    std::string whole(message);
    whole.append("\n\nCo-authored-by: Zelk <" ZELK_CONTACT ">");
    // The status goes along as the person sees it now, so that commit_all can compare it with what
    // it finds.
    app.backstage->run(
        [folder, shown = app.git, whole = std::move(whole)](const Cancel& stop) {
            return commit_all(folder, shown, whole, stop);
        },
        [folder](App& state, Result<std::string> done) {
            if (current_folder(state) != folder) return;
            // Comes before commit_status is set, because refresh_folder clears that text when the
            // folder is new to it.
            refresh_folder(state);  // also a refused one may have staged files
            if (!done) {
                state.commit_status = {translate("Not committed.") + "\n" + done.error().text, true};
                return;
            }
            state.commit_status = {*std::move(done)};
            ++state.commits;
        });
}

// "Fix login!" becomes "fix login!", then "fix-login-", loses the last dash and ends as
// "zelk/fix-login". Leading slashes and "zelk/" are taken off first, however often they come, so
// "zelk/a" doesn't become "zelk/zelk-a".
std::string branch_name(std::string_view typed) {
    std::string lower = lower_ascii(trim(typed));
    std::string_view rest = lower;
    while (rest.starts_with('/') || rest.starts_with("zelk/")) rest.remove_prefix(rest[0] == '/' ? 1 : 5);
    std::string slug;
    // A run of other characters makes one dash, and none at the start. Bytes of letters beyond
    // ASCII are among these.
    for (char c : rest) {
        const bool is_word = (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9');
        if (is_word)
            slug += c;
        else if (!slug.empty() && !slug.ends_with('-'))
            slug += '-';
    }
    if (slug.ends_with('-')) slug.pop_back();
    return slug.empty() ? slug : "zelk/" + slug;
}

}  // namespace zelk::app
