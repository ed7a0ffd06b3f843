/*
 * Gets the files of a foreign repository in steps: a shallow clone that writes no files, a look at
 * how large they would be, and only then the checkout. The steps share one deadline and go through
 * ask_stranger, which turns the way git ended into the name of an error. The first error ends
 * fetch, and fetch_tree then removes the target.
 */
#include "base/git/fetch_tree.h"

#include "base/files/file.h"
#include "base/files/folder.h"
#include "base/files/path.h"
#include "base/git/run.h"
#include "base/text/cut.h"
#include "base/text/hex.h"
#include "base/text/number.h"

namespace zelk::git {
namespace {

// Only a full id counts; a shortened one is taken for the name of a branch or tag.
bool is_commit(std::string_view text) { return is_hex(text, 40); }

// Of what is written out: git keeps a thousand times the same file or folder once, so that a few kilobytes
// could fill the disk, and the memory before it.
constexpr uint64_t kMostBytes = 1 << 30;
constexpr size_t kMostListBytes = 16 << 20;

Result<std::string> ask_stranger(const std::string& folder, std::vector<std::string> words, Deadline deadline,
                                 const Cancel& cancel, size_t out_bytes = 64 << 10) {
    if (cancel.requested()) return fail("Cancelled");
    if (deadline.passed()) return fail("Timeout");
    // Git is stopped when it says too much, so endless output ends as GitOutputTooLarge and not at
    // the deadline.
    const RunLimits limits{
        .deadline = deadline, .out_bytes = out_bytes, .err_bytes = 8 << 10, .stop_at_limit = true};
    auto result = run(fetching_git(folder, std::move(words)), limits, cancel);
    if (!result) return fail(result.error() == "Cancelled" ? "Cancelled" : "GitMissing");
    switch (result->stop) {
        case RunResult::Stop::cancelled: return fail("Cancelled");
        case RunResult::Stop::timeout: return fail("Timeout");
        case RunResult::Stop::output_limit: return fail("GitOutputTooLarge");
        case RunResult::Stop::none: break;
    }
    // The reasons for which git was stopped come first, or such an end would be told as git's own.
    if (result->end.kind != ChildEnd::Kind::exited) return fail("GitSignalled");
    if (!result->end.ok())
        return fail("GitFailed", std::string(trim(result->err.substr(0, result->err.find('\n')))));
    return std::move(result->out);
}

// Takes "MODE blob ID SIZE<tab>PATH<nul>" for each file.
bool is_small(std::string_view list) {
    // The path is cut off at the first tab, so blanks in it don't matter, and the size follows the
    // last blank before it. A submodule has `-` for its size and counts as 0.
    uint64_t bytes = 0;
    for (std::string_view file : split(list, '\0')) {
        const std::string_view facts = file.substr(0, file.find('\t'));
        bytes += read_number<uint64_t>(facts.substr(facts.rfind(' ') + 1)).value_or(0);
        if (bytes > kMostBytes) return false;
    }
    return true;
}

Result<std::string> fetch(const std::string& address, const std::optional<std::string>& ref,
                          const std::string& target, Deadline deadline, const Cancel& cancel) {
    auto ask = [&](const std::string& folder, std::vector<std::string> words) {
        return ask_stranger(folder, std::move(words), deadline, cancel);
    };
    std::vector<std::string> clone{
        "clone", "--quiet", "--depth", "1", "--no-checkout", "--template=", "--no-recurse-submodules"};
    // `--branch` takes a branch or a tag but no id, so a commit is fetched by itself after the
    // clone.
    const bool is_pinned = ref && is_commit(*ref);
    if (ref && !is_pinned) clone.insert(clone.end(), {"--branch", *ref});
    clone.insert(clone.end(), {"--", address, target});
    TRY(ask(std::string(parent_path(target)), std::move(clone)));
    if (is_pinned) TRY(ask(target, {"fetch", "--quiet", "--depth", "1", "origin", *ref}));

    // This file counts before the repository's own: no filter of the person's runs for a stranger's files.
    const Folder tree = TRY(Folder::open(target));
    const Folder info = TRY(Folder::open(target + "/.git/info", Folder::Mode::any, true));
    TRY(replace_file(info, "attributes", "* -filter\n", {.sync = false}));
    // After the extra fetch HEAD is still that of the clone, so the commit has to be named.
    const std::string wanted = is_pinned ? *ref : "HEAD";
    const std::string list =
        TRY(ask_stranger(target, {"ls-tree", "-r", "-l", "-z", wanted}, deadline, cancel, kMostListBytes));
    // This must come before the checkout, which is what fills the disk.
    if (!is_small(list)) return fail("GitOutputTooLarge");
    TRY(ask(target, {"checkout", "--quiet", "--detach", wanted}));
    // A branch or tag doesn't say which commit it stands for; HEAD does once it is checked out.
    const std::string said = TRY(ask(target, {"rev-parse", "HEAD"}));
    std::string commit(trim(said));
    if (!is_commit(commit)) return fail("GitBadCommit");
    // Comes last, since the steps before it need the repository.
    TRY(tree.remove_tree(".git"));
    return commit;
}

}  // namespace

// The target must be new: after an error it is removed, with anything that was there before.
Result<std::string> fetch_tree(const std::string& address, const std::optional<std::string>& ref,
                               const std::string& target, const Cancel& cancel,
                               std::chrono::milliseconds time) {
    auto fetched = fetch(address, ref, target, Deadline::in(time), cancel);
    if (!fetched) remove_path_tree(target);
    return fetched;
}

}  // namespace zelk::git
