/*
 * Reads a folder's state from git and changes it by checkout and commit. Reading goes through
 * ask_in_time, where a timeout is an error but any other failure gives empty text, so a folder
 * without a repository has an empty status. Changes go through run_worktree_git and report git's
 * own words when it refuses. commit_all ties both together: it reads the status again and goes on
 * only if that still matches what the person was shown.
 */
#include "app/state/git/git.h"

#include <sys/stat.h>

#include <algorithm>
#include <unordered_map>

#include "app/state/worktrees/merge.h"
#include "app/state/worktrees/repository.h"
#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/file_kind.h"
#include "base/git/run.h"
#include "base/git/status.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/line_diff.h"
#include "base/text/number.h"
#include "base/text/utf8.h"

namespace zelk::app {
namespace {

// How many files are listed one by one, and how large a new file may be to have its lines counted.
constexpr size_t kMostFiles = 120, kMostUntrackedBytes = 64000;
constexpr int64_t kLongestMs = 30'000, kLongestCommitMs = 600'000;  // hooks may run tests

// Nothing where git can't or won't say it. Timeout.
Result<std::string> ask_in_time(const std::string& folder, std::vector<std::string> words,
                                const Cancel& cancel) {
    // The command may time out while it is being prepared as well as while it runs; both are told
    // the same way.
    auto command = git::closed_git(folder, std::move(words), cancel);
    if (!command && command.error() == "Timeout") return fail("Timeout");
    if (!command) return std::string();
    auto result =
        run(*std::move(command), {.deadline = Deadline::in_ms(kLongestMs), .out_bytes = 16 << 20}, cancel);
    if (result && result->stop == RunResult::Stop::timeout) return fail("Timeout");
    // Output of a git that ended with an error is thrown away, so callers never read half a list.
    return result && result->end.ok() ? std::move(result->out) : std::string();
}

// For a binary file git writes "-" in place of a count, which becomes 0.
uint64_t number(std::string_view text) { return read_number<uint64_t>(text).value_or(0); }

struct Counts {
    uint64_t added = 0, removed = 0;
};
using CountTable = std::unordered_map<std::string, Counts>;

// "3\t1\tpath" for each file, of a renamed one with both paths behind it; work tree and index add up.
void add_counts(CountTable& counts, const std::string& output) {
    const std::vector<std::string_view> entries = split(output, '\0');
    for (size_t i = 0; i < entries.size(); ++i) {
        // In "3\t1\ta.txt" the tabs are at 1 and 3, which gives 3 added, 1 removed and the path
        // "a.txt". The last piece after the split is empty, has no tabs and is skipped.
        const size_t second = entries[i].find('\t'), third = entries[i].find('\t', second + 1);
        if (second == std::string_view::npos || third == std::string_view::npos) continue;
        std::string_view path = entries[i].substr(third + 1);
        // A renamed file leaves the path empty, and its old and new path follow as two entries.
        // Going on by two takes the new one and keeps the loop from reading either as a count.
        if (path.empty() && i + 2 < entries.size()) path = entries[i += 2];
        Counts& file = counts[std::string(path)];
        file.added += number(entries[i].substr(0, second));
        file.removed += number(entries[i].substr(second + 1, third - second - 1));
    }
}

// Files that git doesn't know yet are all new. Their lines are counted as long as that takes no time.
class NewLines {
public:
    uint64_t of(const std::string& path) {
        // Once the room is used up, files aren't opened any more and count as too long.
        const Result<std::string> text =
            room_ > 0 ? read_file(path, kMostUntrackedBytes - 1) : Result<std::string>(fail("StreamTooLong"));
        // Tells that the sum of added lines is too low. Other read errors just count as no lines.
        has_more |= !text && text.error() == "StreamTooLong";
        if (!text) return 0;
        constexpr size_t kToOpen = 4096;  // takes as long as so many bytes
        // The min keeps the unsigned room from wrapping below zero. With 4096 bytes charged for
        // each opening, 4096 empty files use up the 16 MiB.
        room_ -= std::min(room_, kToOpen + text->size());
        return is_utf8(*text) ? split_lines(*text).size() : 0;
    }
    bool has_more = false;

private:
    size_t room_ = 16 << 20;
};

Result<void> read_files(GitStatus& all, const std::string& folder, const git::Repository& repository,
                        const Cancel& cancel) {
    const std::string& prefix = repository.prefix;
    std::vector<ChangedFile>& files = all.files;
    const std::string status =
        TRY(ask_in_time(folder, {"status", "--porcelain", "--untracked-files=all", "-z", "--", "."}, cancel));
    const std::vector<git::StatusEntry> entries = git::read_status(status, repository);
    if (entries.empty()) return {};
    CountTable counts;
    // --relative gives paths as seen from the folder, the same form that the loop below makes of
    // the status paths. Without it the counts wouldn't be found.
    add_counts(counts, ask_git(folder, {"diff", "--relative", "--numstat", "-z", "--", "."}, cancel));
    add_counts(counts,
               ask_git(folder, {"diff", "--relative", "--cached", "--numstat", "-z", "--", "."}, cancel));
    NewLines new_lines;
    for (const git::StatusEntry& entry : entries) {
        std::string_view path = entry.path;
        // With the prefix "web", "web/a.css" becomes "a.css". The slash is part of the test, so
        // "website/a.css" keeps its name.
        if (!prefix.empty() && path.starts_with(prefix + "/")) path.remove_prefix(prefix.size() + 1);
        ChangedFile file{.path = std::string(path), .status = std::string(trim(entry.letters))};
        // A file that neither diff named gets zeros here.
        Counts count = counts[file.path];
        if (file.status == "??") count.added = new_lines.of(folder + "/" + file.path);
        // From the 121st file on, just the path and the sums are kept. The paths are still needed:
        // is_same_list compares them before a commit.
        if (files.size() == kMostFiles) {
            all.unlisted.insert(std::move(file.path));
            all.unlisted_added += count.added;
            all.unlisted_removed += count.removed;
            continue;
        }
        file.added = count.added;
        file.removed = count.removed;
        files.push_back(std::move(file));
    }
    all.has_more_lines = new_lines.has_more;
    return {};
}

// Compares paths and status letters, the listed files in their order; line counts play no part.
bool is_same_list(const GitStatus& a, const GitStatus& b) {
    return a.unlisted == b.unlisted && std::ranges::equal(a.files, b.files, [](auto& one, auto& other) {
               return one.path == other.path && one.status == other.status;
           });
}

std::string first_line(std::string_view output) {
    const std::string text = to_valid_utf8(output);
    for (std::string_view line : split_lines(text))
        if (!trim(line).empty()) return std::string(trim(line));
    return {};
}

// The deadline starts to run with this call, so each git command gets a caller of its own.
GitCaller person(int64_t longest_ms, const Cancel& cancel) {
    return {.is_person = true, .cancel = cancel, .deadline = Deadline::in_ms(longest_ms)};
}

Result<void> checkout(const std::string& folder, std::vector<std::string> words, std::string_view otherwise,
                      const Cancel& cancel) {
    words.insert(words.begin(), "checkout");
    const GitOutput done = TRY(run_worktree_git(person(kLongestMs, cancel), folder, std::move(words)));
    if (done.code == 0) return {};
    // git may say a lot when it refuses; the first line that isn't blank is what the window shows.
    return fail("GitRefused", first_line(git_failure_message(done, otherwise)));
}

}  // namespace

std::string ask_git(const std::string& folder, std::vector<std::string> words, const Cancel& cancel) {
    // Here a timeout can't be told from an empty answer. Where that matters, ask_in_time is used
    // directly.
    return ask_in_time(folder, std::move(words), cancel).value_or("");
}

Result<GitStatus> read_git_status(const std::string& folder, const Cancel& cancel) {
    GitStatus status;
    auto known = git::know_repository(folder, cancel);
    if (!known && known.error() == "Timeout") return fail("Timeout");
    // No repository is a success with an empty status; a timeout is the failure that makes
    // refresh_folder try again.
    if (!known) return status;
    TRY(read_files(status, folder, known->repository, cancel));
    const std::string head = TRY(ask_in_time(folder, {"rev-parse", "--abbrev-ref", "HEAD"}, cancel));
    // With a detached HEAD git answers "HEAD", which then stands as the branch.
    status.branch = to_valid_utf8(trim(head));
    const std::string branches =
        TRY(ask_in_time(folder, {"for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads"}, cancel));
    for (std::string_view line : split_lines(branches)) status.branches.push_back(to_valid_utf8(line));
    // Those that one goes back to come first.
    std::ranges::sort(status.branches, {}, [&](const std::string& branch) {
        // On zelk/b with dev, main and zelk/a, the order is zelk/b, main, zelk/a, dev. Equal ranks
        // go by name.
        const int rank = branch == status.branch                  ? 0
                         : branch == "main" || branch == "master" ? 1
                         : branch.starts_with("zelk/")            ? 2
                                                                  : 3;
        return std::pair<int, std::string_view>(rank, branch);
    });
    return status;
}

Result<void> switch_branch(const std::string& folder, const std::string& branch, bool share,
                           const Cancel& cancel) {
    // A name that looks like an option would be one.
    if (branch.empty() || branch.starts_with('-')) return fail("GitRefused", "Could not switch branch.");
    // The "--" behind the name tells git that it is a branch and not a file of the same name.
    std::vector<std::string> words{branch, "--"};
    if (share) words.insert(words.begin(), "--ignore-other-worktrees");
    return checkout(folder, std::move(words), "Could not switch branch.", cancel);
}

Result<void> create_branch(const std::string& folder, const std::string& branch, const Cancel& cancel) {
    return checkout(folder, {"-b", branch}, "Could not create branch.", cancel);
}

Result<std::string> commit_all(const std::string& folder, const GitStatus& shown, const std::string& message,
                               const Cancel& cancel) {
    auto refused = [](std::string why) { return fail("GitRefused", std::move(why)); };
    // Read afresh, since the person may have looked at the shown list for a long time while files
    // changed.
    const auto now = read_git_status(folder, cancel);
    if (!now) return refused("Git error: " + error_notice(now.error().name));
    if (!is_same_list(shown, *now))
        return refused(translate("The files have changed meanwhile. This is the new list."));
    // The same files can be changed on another branch too, so the list alone doesn't show that a
    // checkout came in between.
    if (shown.branch != now->branch)
        return refused(translate("This folder is on {branch} by now. Commit again if that is right.",
                                 {{"branch", printable(now->branch)}}));
    const auto known = git::know_repository(folder, cancel);
    if (!known) return refused("Git error: " + error_notice(known.error().name));
    const git::Repository& repository = known->repository;
    // Comes before anything is staged, so a refusal here leaves the index as it was.
    TRY(check_committable({.is_person = false, .cancel = cancel}, repository.work_tree, folder,
                          "{file} still has conflict markers."_t));

    // Of this folder, whose changes are shown: git would take the whole repository's. A merge it takes only
    // whole.
    const GitOutput staged =
        TRY(run_worktree_git(person(kLongestCommitMs, cancel), folder, {"add", "-A", "--", "."}));
    if (staged.code != 0) return refused(git_failure_message(staged, "Could not stage changes."));
    std::vector<std::string> words{"commit", "-m", message};
    // git keeps these files while a merge or cherry-pick is unfinished, and refuses to commit just
    // some paths during one.
    const bool is_merge =
        exists(repository.git_dir + "/MERGE_HEAD") || exists(repository.git_dir + "/CHERRY_PICK_HEAD");
    // For a folder below the top, "-- ." leaves out what is staged elsewhere in the repository. At
    // the top there is nothing to leave out.
    if (!repository.prefix.empty() && !is_merge) words.insert(words.end(), {"--", "."});
    const GitOutput committed =
        TRY(run_worktree_git(person(kLongestCommitMs, cancel), folder, std::move(words)));
    if (committed.code != 0) return refused(git_failure_message(committed, "Could not commit changes."));
    std::string said = first_line(committed.out);
    // A commit that prints nothing still needs words for the window.
    return said.empty() ? "Committed." : std::move(said);
}

}  // namespace zelk::app
