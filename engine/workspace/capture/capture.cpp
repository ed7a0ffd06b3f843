/*
 * Takes a snapshot of a work tree as a commit in a private git store and reports how that went.
 * capture_workspace makes one Capture and runs it: run checks request and repository and finds the
 * place, keep opens the store, and keep_in thins the list of changes, has the store make a tree of
 * it, commits that and names it by a ref. Last it writes tree and commit to a small file, by which
 * the next capture can tell that nothing has changed. Errors travel up by name, and ending_of
 * turns them into a status and a reason.
 */
#include "engine/workspace/capture/capture.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/config.h"
#include "base/git/private_store.h"
#include "base/text/cut.h"
#include "base/text/plain_name.h"
#include "base/trace/trace.h"
#include "engine/workspace/capture/sensitive_path.h"

namespace zelk::workspace {
namespace {

using git::ChangedPath;
using std::string, std::string_view;

// 2,097,152 bytes; a file of just this size is still kept.
constexpr uint64_t kLargestFile = 2 << 20;
constexpr size_t kMostUntracked = 1000, kKeyBytes = 16, kMostOfLast = 4096;
constexpr string_view kLast = "last";  // the tree and the commit that the index stands for

// The first 32 hex digits of the hash: short, of one length, and fit for a folder name or a part
// of a ref whatever the text holds.
string key_of(string_view text) { return hex(sha256(text)).substr(0, 2 * kKeyBytes); }

// An id that begins with a dot, such as "../x", is turned down. The name check stands first, since
// id[0] needs an id that isn't empty.
bool is_valid(const CaptureRequest& request) {
    const string_view id = request.session_id;
    return is_plain_name(id, 255, "-.") && id[0] != '.' && request.root.starts_with('/');
}

// How a private key begins, whatever its file is called.
bool holds_private_key(const string& path) {
    // The mark stands in a key's first line, so one read from the start will do, however large the
    // file.
    constexpr size_t kLooked = 4096;
    // Joined from two parts, so that this source doesn't contain the mark it looks for. Without
    // the word before PRIVATE, it matches keys of several kinds.
    static const string kMark = string("PRIVATE ") + "KEY-----";
    // O_NONBLOCK keeps a pipe without a writer from hanging the capture, and O_NOFOLLOW makes a
    // symbolic link fail to open, which counts as no key.
    const Fd file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    if (!file) return false;
    char start[kLooked];
    const ssize_t size = ::pread(file.get(), start, sizeof start, 0);
    return size > 0 && string_view(start, static_cast<size_t>(size)).contains(kMark);
}

struct Ending {
    CaptureStatus status;
    CaptureReason reason;
};
// `opening` says that the store was never opened: a GitFailed is then a refusal by git, while
// later it falls through to io_error, as does a name that isn't listed here.
Ending ending_of(const Error& error, bool opening = false) {
    using enum CaptureReason;
    const string_view name = error.name;
    auto unavailable = [](CaptureReason why) { return Ending{CaptureStatus::unavailable, why}; };
    if (name == "Cancelled") return unavailable(cancelled);
    if (name == "Timeout") return unavailable(timeout);
    if (name == "LockBusy") return unavailable(capture_locked);
    if (name == "TooManyFiles") return unavailable(untracked_timeout);
    if (name == "NotRepository") return unavailable(not_git);
    if (name == "GitMissing" || name == "GitTooOld" || name == "UnsafeGit") return unavailable(git_refused);
    if (name == "GitFailed" && opening) return unavailable(git_refused);
    if (name == "IndexUnusable") return {CaptureStatus::failed, inconsistent};
    return {CaptureStatus::failed, io_error};
}

// Good for one run: run moves result_ out, and request and cancel are held by reference, so both
// must outlive it.
class Capture {
public:
    Capture(const CaptureRequest& request, const Cancel& cancel) : request_(request), cancel_(cancel) {
        result_.end = request.end;
        result_.trigger_tool = request.trigger_tool;
    }

    CaptureResult run() {
        if (!is_valid(request_)) return ended({CaptureStatus::failed, CaptureReason::invalid_request});
        auto known = git::know_repository(request_.root, cancel_, request_.program);
        if (!known) return ended(ending_of(known.error()));
        repository_ = known->repository;
        if (repository_.work_tree.empty()) return ended({CaptureStatus::unavailable, CaptureReason::not_git});
        result_.work_tree = repository_.work_tree;
        if (!known->is_own || known->is_moved)
            return ended({CaptureStatus::unavailable, CaptureReason::foreign_git_dir});
        const git::GitConfig config = git::read_git_config(repository_);
        // A value that can't be read as a bool counts as true, so the setting must be absent or
        // plainly false to go on.
        if (const auto* sparse = config.find("index", "sparse");
            sparse && git::parse_git_bool(sparse->value).value_or(true))
            return ended({CaptureStatus::unavailable, CaptureReason::index_sparse});
        sha256_ = result_.sha256 = git::file_settings(config, repository_).sha256_objects;

        place_ = capture_place(repository_);
        result_.ref = "refs/zelk/" + place_.ref_of(request_.session_id);
        // Without a store the first capture has far more to do, so it gets five times as long: 10
        // seconds for the default of 2.
        const bool first = !git::is_git_folder(place_.store);
        // Both tries below share this deadline; the second gets only what the first has left.
        const Deadline deadline = Deadline::in(request_.longest * (first ? 5 : 1));
        make_folders_above(place_.worktree + "/index", 0700);
        // A repository that dropped what was borrowed from it costs the index, a damaged store itself: the
        // next try makes them anew.
        auto done = keep(deadline);
        if (!done && (done.error() == "IndexUnusable" || done.error() == "StoreDamaged"))
            done = keep(deadline);
        // opened_ is that of the last try, since keep resets it.
        if (!done) return ended(ending_of(done.error(), !opened_));
        // The capture is already kept by now, so a HEAD that can't be read is traced and doesn't
        // fail it.
        if (auto head = read_head(); !head)
            trace("workspace", "no head of {}: {}", request_.root, head.error().name);
        settle_status();
        return std::move(result_);
    }

private:
    // keep_in may have set the tree before a later step failed. Both ids are cleared, so a result
    // that ends here names nothing to diff or check out.
    CaptureResult ended(Ending ending) {
        result_.status = ending.status;
        result_.reason = ending.reason;
        result_.tree.clear();
        result_.commit.clear();
        return std::move(result_);
    }

    // One try, from opening the store to the commit. It clears what an earlier try has noted, or
    // the second would list the same files twice.
    Result<void> keep(Deadline deadline) {
        opened_ = false;
        result_.left_out.clear();
        const string index = place_.worktree + "/index";
        // Looked up before the store opens, as opening may put an index there; keep_in compares
        // the two moments.
        const bool had_index = ::access(index.c_str(), F_OK) == 0;
        auto store = TRY(git::PrivateStore::open({.folder = place_.store,
                                                  .index = index,
                                                  .work_tree = repository_.work_tree,
                                                  .source = repository_,
                                                  .refuses = is_sensitive_path,
                                                  .as_git = true,
                                                  .program = request_.program},
                                                 deadline, cancel_));
        opened_ = true;
        auto done = keep_in(store, had_index);
        // The damaged store is moved out of the way, but the error still goes up: it is what makes
        // run try again. If moving it fails, that error goes up instead.
        if (!done && done.error() == "StoreDamaged") TRY(store.set_aside());
        return done;
    }

    Result<void> keep_in(git::PrivateStore& store, bool had_index) {
        const string index = place_.worktree + "/index";
        auto changes = TRY(store.changes());
        using Index = CaptureResult::Index;
        // There before opening: persisted. There only since: copied. Still not there: rebuilt.
        result_.index = had_index                            ? Index::persisted
                        : ::access(index.c_str(), F_OK) == 0 ? Index::copied
                                                             : Index::rebuilt;
        for (const string& path : store.refused()) leave_out(LeftOutFile::Why::sensitive, path);
        for (const string& path : store.submodules()) leave_out(LeftOutFile::Why::submodule, path);
        TRY(leave_out_content(store, changes));

        const string ref = place_.ref_of(request_.session_id);
        // Empty where the session has no capture of this work tree yet; the commit then begins a
        // new line of history.
        const string parent = TRY(store.named(ref));
        const Folder folder = TRY(Folder::open(place_.worktree));
        const string last = read_file(folder, kLast, kMostOfLast).value_or("");
        // The file holds "<tree> <commit>" and a line end. If it is missing, the text is empty and
        // so is the tree.
        const string_view last_tree = string_view(last).substr(0, last.find(' '));
        // The index is shared by all sessions of a work tree. If another session captured last, no
        // changes against the index doesn't mean none since this session's own commit, so the
        // shortcuts below are closed to it.
        const bool parent_is_last = !parent.empty() && last.ends_with(" " + parent + "\n");
        if (changes.empty() && parent_is_last) {
            result_.tree = last_tree;
            result_.commit = parent;
            return {};
        }
        // Taking the files may mark more of them as gone, namely those that couldn't be read; a
        // count that differs afterwards shows that it happened.
        const size_t gone = count_gone(changes);
        result_.tree = TRY(store.take(changes));
        if (count_gone(changes) != gone) note_missing(changes);
        // Changes were listed, yet the content came out the same, as when a file is rewritten with
        // its old text: no new commit is needed.
        if (parent_is_last && result_.tree == last_tree) {
            result_.commit = parent;
            return {};
        }
        result_.commit =
            TRY(store.commit(result_.tree, parent,
                             "zelk capture " + request_.session_id + (request_.end ? " end\n" : " start\n")));
        // The ref moves before kLast is written, because that file counts only while it ends with
        // the commit that the ref names.
        TRY(store.keep({{.name = ref, .id = result_.commit}}));
        return replace_file(folder, kLast, result_.tree + " " + result_.commit + "\n");
    }

    static size_t count_gone(const std::vector<ChangedPath>& changes) {
        return static_cast<size_t>(std::ranges::count_if(changes, &ChangedPath::gone));
    }

    void leave_out(LeftOutFile::Why why, string path) { result_.left_out.push_back({why, std::move(path)}); }

    // What can't be read counts as gone, though it is there.
    void note_missing(const std::vector<ChangedPath>& changes) {
        for (const ChangedPath& change : changes)
            if (change.gone && ::access(join_path(repository_.work_tree, change.path).c_str(), F_OK) == 0)
                leave_out(LeftOutFile::Why::missing, change.path);
    }

    // Reads the index file itself, which needs the hash kind, and asks git where that fails, as
    // with a split index. Being cancelled or late is passed on; after another failure the list is
    // empty, and files that the store doesn't know count as untracked.
    Result<git::TrackedPaths> read_tracked() const {
        if (auto tracked = git::TrackedPaths::read(repository_.git_dir + "/index", sha256_)) return tracked;
        auto list = git::ask_tracked(repository_.work_tree, Deadline::in(request_.longest), cancel_,
                                     request_.program);
        if (!list && (list.error() == "Cancelled" || list.error() == "Timeout"))
            return std::unexpected(list.error());
        return git::TrackedPaths::listed(list.value_or(""));
    }

    // A file that is left out keeps its old entry: as `gone`, one that grew would read as deleted.
    Result<void> leave_out_content(const git::PrivateStore& store, std::vector<ChangedPath>& changes) {
        // Read at the first file that the store doesn't know, so a capture in which only known
        // files changed doesn't pay for it.
        std::optional<git::TrackedPaths> tracked;
        size_t untracked = 0;
        std::vector<ChangedPath> kept;
        for (ChangedPath& change : changes) {
            if (!change.gone && change.size > kLargestFile) {
                leave_out(LeftOutFile::Why::too_large, std::move(change.path));
                continue;
            }
            if (!change.gone && !change.known) {
                if (!tracked) {
                    tracked = TRY(read_tracked());
                    // The count starts with the untracked files that the store already holds, so
                    // the limit is for all captures together: with 998 held, two new ones pass and
                    // the third is left out.
                    untracked = TRY(store.count_others(*tracked));
                }
                // A tracked file ends the test before the increment and so uses up nothing of the
                // limit.
                if (!tracked->has_file(change.path) && ++untracked > kMostUntracked) {
                    leave_out(LeftOutFile::Why::file_limit, std::move(change.path));
                    continue;
                }
            }
            // Comes last because it opens the file: what is too large or over the limit is dropped
            // unread.
            if (!change.gone && holds_private_key(join_path(repository_.work_tree, change.path))) {
                leave_out(LeftOutFile::Why::sensitive, std::move(change.path));
                continue;
            }
            kept.push_back(std::move(change));
        }
        changes = std::move(kept);
        return {};
    }

    Result<void> read_head() {
        Command asked = TRY(git::closed_git(request_.root, {"rev-parse", "--verify", "-q", "HEAD"}, cancel_,
                                            request_.program));
        const auto said =
            TRY(zelk::run(std::move(asked), {.deadline = Deadline::in(request_.longest)}, cancel_));
        using Head = CaptureResult::Head;
        // With --verify and -q, git fails quietly if HEAD leads to no commit, so that is no error
        // here but the case below.
        if (said.end.ok()) {
            result_.head = trim(said.out);
            result_.head_state = Head::commit;
        } else if (const auto head = read_file(repository_.git_dir + "/HEAD", kMostOfLast);
                   head && head->starts_with("ref: refs/heads/")) {
            // HEAD names a branch that has no commit yet, as after `git init`. If neither case
            // holds, head_state stays as it was.
            result_.head_state = Head::unborn;
        }
        return {};
    }

    // One reason is reported though several may apply, and the order of the list decides: with a
    // secret and a large file left out, it is sensitive. Missing stands first, since the tree then
    // lacks a file that is there.
    void settle_status() {
        result_.status = CaptureStatus::complete;
        result_.reason.reset();
        using Why = LeftOutFile::Why;
        for (auto [why, reason] : {std::pair{Why::missing, CaptureReason::inconsistent},
                                   {Why::sensitive, CaptureReason::sensitive},
                                   {Why::too_large, CaptureReason::too_large},
                                   {Why::file_limit, CaptureReason::file_limit},
                                   {Why::submodule, CaptureReason::submodule}}) {
            if (!contains(result_.left_out, why, &LeftOutFile::why)) continue;
            result_.status = CaptureStatus::partial;
            result_.reason = reason;
            return;
        }
    }

    const CaptureRequest& request_;
    const Cancel& cancel_;
    CaptureResult result_;
    git::Repository repository_;
    CapturePlace place_;
    bool sha256_ = false, opened_ = false;
};

}  // namespace

string session_key(string_view session_id) { return key_of(session_id); }

// Lacks the "refs/zelk/" that run puts in front for the result; the store is asked by this shorter
// name.
string CapturePlace::ref_of(string_view session_id) const {
    return "sessions/" + session_key(session_id) + "/" + string(file_name(worktree));
}

// Linked work trees have one common folder and so share a store, but each gets an index of its
// own. Paths are resolved first, so that a repository reached through a symbolic link has the same
// place; one that can't be resolved is used as given.
CapturePlace capture_place(const git::Repository& repository) {
    const string common = real_path(repository.common_dir).value_or(repository.common_dir);
    const string git_dir = real_path(repository.git_dir).value_or(repository.git_dir);
    const string tree = real_path(repository.work_tree).value_or(repository.work_tree);
    // A main work tree at /r is known by "/r/.git" alone. Otherwise both paths count, with a NUL
    // between them, which no path can hold, so two different pairs can't run together into the
    // same text.
    const string identity = git_dir == join_path(tree, ".git") ? git_dir : git_dir + '\0' + tree;
    CapturePlace place{.folder = state_path("captures/" + key_of(common))};
    place.store = place.folder + "/store.git";
    place.worktree = place.folder + "/worktrees/" + key_of(identity);
    return place;
}

CaptureResult capture_workspace(const CaptureRequest& request, const Cancel& cancel) {
    CaptureResult result = Capture(request, cancel).run();
    trace("workspace", "capture of {} for {}: {} {} {}", request.root, request.session_id,
          word(result.status), result.reason ? word(*result.reason) : "", result.commit);
    return result;
}

}  // namespace zelk::workspace
