/*
 * Moves submodules to the commits that a merge has just recorded for them. It compares the index
 * with the commit before the merge, and for each submodule whose recorded commit changed it
 * fetches the new one from the other folder and checks it out. The two helpers call each other, so
 * submodules inside submodules follow in the same way.
 */
#include "app/state/worktrees/submodules.h"

#include "base/files/file_kind.h"
#include "base/files/path.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

Result<void> move_all(const GitCaller& caller, const std::string& folder, const std::string& other,
                      const std::string& before);

Result<void> move_one(const GitCaller& caller, const std::string& here, const std::string& there,
                      const std::string& before, const std::string& after) {
    // A submodule that was never checked out here has nothing to move.
    if (!is_there(join_path(here, ".git"))) return {};
    const std::string stands = TRY(worktree_git_text(caller, here, {"rev-parse", "HEAD"}));
    // It stands elsewhere than the old merge base commit recorded, so somebody moved it, and it is
    // left alone with all that lies inside it.
    if (stands != before) return {};
    // The new commit may exist only in the other folder's copy. The exit code isn't looked at: if
    // the commit is still missing, the move below fails and tells why.
    if (is_there(join_path(there, ".git")))
        TRY(run_to_the_end(caller, here,
                           {"fetch", "--quiet", "--no-tags", "--no-recurse-submodules", there, after}));
    // An answer that git can't give counts as no, which leads to the detached checkout and leaves
    // a branch where it was.
    const bool is_forward = is_ancestor(caller, here, before, after).value_or(false);
    const bool takes_branch = is_forward && !current_branch(caller, here).empty();  // somebody works on it
    const GitOutput moved =
        TRY(run_to_the_end(caller, here,
                           takes_branch ? GitWords{"merge", "--quiet", "--ff-only", after}
                                        : GitWords{"checkout", "--quiet", "--detach", after}));
    if (moved.code != 0) return git_failure(moved);
    // The submodule's index now matches `after`, so comparing it with `before` finds the
    // submodules inside it that moved.
    return move_all(caller, here, there, before);
}

Result<void> move_all(const GitCaller& caller, const std::string& folder, const std::string& other,
                      const std::string& before) {
    const std::string said =
        TRY(worktree_git_stdout(caller, folder,
                                {"diff-index", "--cached", "-z", "--raw", "--no-abbrev", "--no-renames",
                                 "--diff-filter=M", "--ignore-submodules=none", before}));
    const std::vector<std::string> parts = split_nul_list(said);
    // One failure doesn't stop the others; the last one is returned.
    Result<void> done;
    // Entries come in pairs, hence the step of two. Splitting the first half at its spaces gives
    // five words, with the old commit at 2 and the new one at 3.
    for (size_t i = 0; i + 1 < parts.size(); i += 2) {  // ":160000 160000 BEFORE AFTER M", the path
        const auto words = split(parts[i], ' ');
        if (!parts[i].starts_with(":160000 160000 ") || words.size() != 5) continue;
        auto moved = move_one(caller, join_path(folder, parts[i + 1]), join_path(other, parts[i + 1]),
                              std::string(words[2]), std::string(words[3]));
        if (!moved) done = std::move(moved);
    }
    return done;
}

}  // namespace

Result<void> move_merged_submodules(const GitCaller& caller, const std::string& folder,
                                    const std::string& other) {
    // Git writes ORIG_HEAD when it merges, but other commands such as a reset write it too, so
    // this belongs directly after the merge.
    const bool has_merged = TRY(ref_exists(caller, folder, "ORIG_HEAD"));
    return has_merged ? move_all(caller, folder, other, "ORIG_HEAD") : Result<void>();
}

}  // namespace zelk::app
