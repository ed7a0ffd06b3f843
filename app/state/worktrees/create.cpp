/*
 * Makes a git worktree for a task, and takes it back. create_task_worktree inspects the
 * repository, has free_place choose a branch and a folder with the same suffix, writes the record
 * to the store and then runs git. That order matters: what git leaves behind in a crash has a
 * record by which it can be found. When git fails and nobody cancelled, forget_new_worktree undoes
 * git's part first and drops the record after it.
 */
#include "app/state/worktrees/create.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <set>

#include "app/state/projects.h"
#include "app/state/worktrees/remove.h"
#include "base/crypto/hash.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"

namespace zelk::app {
namespace {

constexpr size_t kProjectBytes = 24, kTaskBytes = 32, kSuffix = 6;
constexpr int kMostTries = 20;

// The folder with all worktrees of a repository: "shop-0a1b2c3d".
Result<std::string> worktrees_of(const std::string& repository) {
    std::string name = worktree_slug(file_name(repository), kProjectBytes);
    if (name.empty()) name = "project";
    // Keeps repositories with the same folder name apart; the cut to 32 bits fits the eight hex
    // digits in the name.
    const auto hash = static_cast<uint32_t>(stable_hash(project_key(repository)));
    const std::string folder = state_path(fmt::format("worktrees/{}-{:08x}", name, hash));
    // The added /x makes the folder itself one of those above. Whether that worked is told by the
    // stat that follows.
    make_folders_above(folder + "/x", 0777);
    struct stat status{};
    if (::stat(folder.c_str(), &status) != 0)
        return fail("CantCreate", fmt::format("Could not create {}: {}", folder,
                                              error_notice(error_from_errno(errno).name)));
    return real_path(folder).value_or(folder);
}

std::string next_suffix() {
    // Two calls in the same nanosecond still differ by the count, and two processes by their id.
    static std::atomic<uint64_t> count = 0;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    uint64_t left = stable_hash(fmt::format(
        "{}-{}-{}", std::chrono::duration_cast<std::chrono::nanoseconds>(now).count(), ::getpid(), count++));
    std::string suffix;
    // Lowest digit first, filled up with zeros: 46 gives a (46 % 36 = 10), then 1, then four
    // zeros, so a10000.
    for (; suffix.size() < kSuffix; left /= 36) suffix += "0123456789abcdefghijklmnopqrstuvwxyz"[left % 36];
    return suffix;
}

struct Place {
    std::string branch, root;
};

Result<Place> free_place(const std::string& repository, const std::string& title, const Cancel& cancel) {
    const std::string parent = TRY(worktrees_of(repository));
    // lstrip=2 cuts refs/heads/ off, so the names compare directly with place.branch. The views in
    // `taken` point into this string, which has to outlive them.
    const std::string known = TRY(worktree_git_stdout(
        {.cancel = cancel}, repository,
        {"for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads/zelk", "refs/heads/zelk-*"}));
    std::set<std::string_view> taken;
    for (std::string_view branch : split_lines(known)) taken.insert(branch);
    std::string task = worktree_slug(title, kTaskBytes);
    if (task.empty()) task = "task";
    // A branch "zelk" leaves no room for any below it.
    const std::string begin = (taken.contains("zelk") ? "zelk-" : "zelk/") + task + "-";
    for (int i = 0; i < kMostTries; ++i) {
        const std::string suffix = next_suffix();
        Place place{begin + suffix, join_path(parent, suffix)};
        struct stat status{};
        // lstat, so that a link to nowhere counts as taken too. Nothing is reserved here: should
        // the branch appear meanwhile, git's -b refuses it.
        if (::lstat(place.root.c_str(), &status) != 0 && !taken.contains(place.branch)) return place;
    }
    return fail("NoName", "Could not find a free branch name.");
}

}  // namespace

Result<WorktreeRecord> create_task_worktree(background::AppStore& store, const std::string& folder,
                                            std::string_view title, std::string_view message,
                                            const Cancel& cancel) {
    const RepositoryState state = TRY(inspect_repository(folder, cancel));
    if (const auto* block = std::get_if<WorktreeBlock>(&state))
        return fail("NoWorktree", translate(words_of(*block)));
    const auto& info = std::get<RepositoryInfo>(state);
    const Place place = TRY(free_place(info.toplevel, std::string(title), cancel));
    // cwd is the matching folder inside the worktree: a prefix of web gives root/web.
    const WorktreeRecord record{.project = folder,
                                .repo = info.toplevel,
                                .root = place.root,
                                .cwd = join_path(place.root, info.prefix),
                                .branch = place.branch,
                                .base = info.branch,
                                .created = static_cast<uint64_t>(wall_ms())};
    // A failure here returns before git has run, so there is no worktree to undo.
    TRY(begin_work(store, BegunWork::Kind::make, record, message));
    const GitCaller person{.is_person = true, .cancel = cancel};
    // Begins at the commit that inspect_repository found, not at the branch name, which may have
    // moved on since.
    auto made = worktree_git_stdout(
        person, record.repo, {"worktree", "add", "--no-track", "-b", record.branch, record.root, info.head});
    if (made) return record;
    // Who closed the window finds the message there again: the next one settles the rest.
    if (!cancel.requested()) (void)forget_new_worktree(store, record, cancel);
    // Git's own error, whatever came of the undoing.
    return std::unexpected(made.error());
}

Result<void> forget_new_worktree(background::AppStore& store, const WorktreeRecord& record,
                                 const Cancel& cancel) {
    // Git first, then the lists: if this fails, the record stays and the worktree can still be
    // found by it.
    TRY(undo_worktree({.is_person = true, .cancel = cancel}, record));
    return change_worktrees(store, [&](WorktreeRecords& records, std::vector<BegunWork>& begun) {
        std::erase(records, record);
        std::erase_if(begun, [&](const BegunWork& work) { return work.root == record.root; });
    });
}

}  // namespace zelk::app
