/*
 * Saves a folder as a git tree when a turn starts, saves it again when the turn ends, and makes a
 * checkpoint record of the difference. TurnEnd drops the changes that only look like the turn's,
 * keeps both sides of the others in the store under the turn's id, and names those that another
 * task may have made. The end needs the result of the start, even a failed one, since its reason
 * goes into the record. Problems of a folder are remembered for the whole process behind a mutex,
 * so that later prompts don't wait for the same failure.
 */
#include "app/state/checkpoints/record_turn.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <map>
#include <mutex>
#include <set>

#include "app/state/checkpoints/work_file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

constexpr std::chrono::seconds kStartTime{30}, kEndTime{20};
constexpr int64_t kProblemMs = 600'000;  // so long a folder that can't be saved isn't tried again
constexpr int64_t kClockDrift = 1000;
constexpr size_t kMostOfATurn = 5000;

struct Problem {
    CaptureProblem why;
    int64_t noted_ms;
};
std::mutex problems_mutex;
std::map<std::string, Problem> problems;  // by folder

std::optional<CaptureProblem> known_problem(const std::string& folder) {
    std::lock_guard lock(problems_mutex);
    const auto found = problems.find(folder);
    // After ten minutes an entry counts as absent. It stays in the map until a new problem of the
    // same folder replaces it.
    if (found == problems.end() || monotonic_ms() - found->second.noted_ms >= kProblemMs) return {};
    return found->second.why;
}

void note_problem(const std::string& folder, CaptureProblem why) {
    // A plain failure isn't remembered, so the next prompt tries again.
    if (why == CaptureProblem::failed) return;
    std::lock_guard lock(problems_mutex);
    problems.insert_or_assign(folder, Problem{why, monotonic_ms()});
}

// The process number tells two windows apart in the same millisecond, and the counter two turns of
// one process. Thirteen digits let ids sort by time as text.
std::string new_id() {
    static std::atomic<uint32_t> next = 0;
    return fmt::format("{:013}-{}-{}", wall_ms(), ::getpid(), next++);
}

Captured<TurnStartCapture> look_before(const std::string& folder, const Cancel& cancel) {
    TurnStartCapture start;
    auto store = find_checkpoint_store(folder, cancel);
    if (!store) return std::unexpected(store.error());
    start.store = *std::move(store);
    Captured<WorkTreeCapture> capture = std::unexpected(CaptureProblem::failed);
    // A second round comes only when the capture failed and the store is no git folder any more.
    // Success, or a failure with the store still in place, ends the loop at once.
    for (bool again : {true, false}) {
        auto files = open_checkpoint_store(start.store, Deadline::in(kStartTime), cancel);
        if (!files) {
            trace("checkpoints", "{}: {} {}", folder, files.error().name, files.error().text);
            return std::unexpected(problem_of(files.error()));
        }
        capture = capture_work_tree(start.store, *files);
        // A damaged store has made room for a new one.
        if (capture || !again || git::is_git_folder(start.store.git_dir)) break;
    }
    if (!capture) return std::unexpected(capture.error());
    start.capture = *std::move(capture);
    start.id = new_id();
    // This difference stays about the same while time passes and jumps when somebody sets the
    // clock. The end of the turn compares it with its own.
    start.clock_ms = wall_ms() - monotonic_ms();
    return start;
}

// ":100644 100755 OLD NEW M", a zero byte, the path, a zero byte.
std::vector<FileChange> read_difference(std::string_view said) {
    std::vector<FileChange> changes;
    auto next = [&] {
        const std::string_view piece = said.substr(0, said.find('\0'));
        // The last piece may lack its zero byte, and the minimum then keeps the cut within the
        // text.
        said.remove_prefix(std::min(piece.size() + 1, said.size()));
        return piece;
    };
    while (!said.empty()) {
        std::vector<std::string_view> words = split(next(), ' ');
        const std::string_view path = next();
        if (words.size() < 4 || path.empty()) continue;
        words[0].remove_prefix(std::min<size_t>(1, words[0].size()));
        // The mode 160000 is a nested repository, of which git holds only a commit and no files
        // that could be put back.
        if (words[0] == "160000" || words[1] == "160000") continue;
        // Side 0 takes the words 0 and 2, side 1 the words 1 and 3. ":000000 100644 0000 NEW A"
        // thus gives no before, and an after with mode 100644 and id NEW.
        auto side = [&](size_t at) {
            return words[at] == "000000" ? std::optional<EntryState>()
                                         : EntryState{std::string(words[at]), std::string(words[at + 2])};
        };
        changes.push_back({std::string(path), side(0), side(1)});
    }
    return changes;
}

// Made for one call of look. It only refers to the request, the start and the cancel, which must
// outlive it, and its 20 seconds run from its construction.
class TurnEnd {
public:
    TurnEnd(const TurnEndRequest& request, const TurnStartCapture& start, const Cancel& cancel)
        : request_(request), start_(start), cancel_(cancel) {}

    Result<void> look(CheckpointRecord& record) {
        auto files = TRY(open_checkpoint_store(start_.store, deadline_, cancel_));
        auto capture = capture_work_tree(start_.store, files);
        if (!capture) {
            problem_ = capture.error();
            return fail("GitFailed");
        }
        const std::string &before = start_.capture.tree, &after = capture->tree;
        // Equal trees mean equal contents, so git needn't compare them. Skipped files are still
        // counted below, as they are in neither tree.
        if (before != after) {
            record.changes = read_difference(TRY(
                files.git({"diff-tree", "-r", "-z", "--raw", "--no-renames", "--no-abbrev", before, after})));
            // Has to see the full list: is_turns, which shortens it in the next step, relies on
            // what is gathered here.
            read_moves(record.changes);
            std::erase_if(record.changes, [&](const FileChange& change) { return !is_turns(change); });
        }
        if (record.changes.size() > kMostOfATurn) return fail("TooManyFiles");
        for (const FileChange& change : record.changes) {
            // A file that existed before is looked up in the first capture, and a new one in the
            // second. Both lists must be sorted for the binary search.
            const WorkTreeCapture& had = change.before ? start_.capture : *capture;
            if (std::ranges::binary_search(had.private_files, change.path))
                record.private_files.push_back(change.path);
        }
        record.skipped = count_skipped(*capture);
        if (record.changes.empty()) return {};
        std::vector<std::string> paths;
        for (const FileChange& change : record.changes) paths.push_back(change.path);
        const std::string name = "turn/" + start_.id;
        // Trees with just the changed paths, so that the store needn't hold on to the whole folder
        // for each turn.
        const std::string kept_before = TRY(files.part(before, paths));
        const std::string kept_after = TRY(files.part(after, paths));
        // These names keep the contents from being cleaned up, and load_checkpoint_records looks
        // for them: a record with changes but without them is dropped.
        TRY(files.keep({{name + "/before", kept_before}, {name + "/after", kept_after}}));
        if (request_.busy && request_.busy->was_shared()) record.shared = not_reported(record.changes);
        return {};
    }

    // The reason that the capture gave comes first, since "GitFailed" alone says nothing of it.
    CaptureProblem problem(const Error& error) const { return problem_.value_or(problem_of(error)); }

private:
    std::string absolute(const std::string& path) const { return join_path(start_.store.work_tree, path); }

    // A file that the turn found ignored isn't new when the turn only changed what is ignored.
    bool was_ignored(const std::string& path) const {
        const auto is_one = [&](const std::string& name) {
            return std::ranges::binary_search(start_.capture.ignored, name);
        };
        // For "a/b/c" this asks for "a" and "a/b", and then for the whole path, because an ignored
        // folder may be listed without its files. The list must be sorted.
        for (size_t slash = path.find('/'); slash != path.npos; slash = path.find('/', slash + 1))
            if (is_one(path.substr(0, slash))) return true;
        return is_one(path);
    }

    void read_moves(const std::vector<FileChange>& changes) {
        std::set<std::string> added;
        for (const FileChange& change : changes) {
            if (!change.before) added.insert(change.after->id);
            if (!change.after) removed_.insert(change.before->id);
        }
        // True when some removed content turns up in no added file. Removing a file with "x" and
        // adding one with "x2" sets it, while a mere rename doesn't, as the same id is on both
        // sides.
        was_edited_ = !std::ranges::includes(added, removed_);
    }

    // An older file that came from where nothing is saved: whoever removes it here has it nowhere.
    bool was_moved_in(const FileChange& change) const {
        // After a clock was set, what is new may look old.
        const bool was_set = std::abs(wall_ms() - monotonic_ms() - start_.clock_ms) > kClockDrift;
        // In each of these cases the age proves nothing: the clock was set, the file may be an
        // edited one under a new name, or its content was only moved within the folder.
        if (was_set || was_edited_ || removed_.contains(change.after->id)) return false;
        struct stat status;
        const std::string path = absolute(change.path);
        // A second link can be a new name for an old file, and so made by the turn. When the age
        // can't be found out, the file also counts as the turn's.
        return ::lstat(path.c_str(), &status) == 0 && status.st_nlink == 1 &&
               is_older(AT_FDCWD, path, start_.id).value_or(false);
    }

    // Decides whether an undo may touch the path. A wrong yes for a file that seems new would let
    // the undo remove something that was there before.
    bool is_turns(const FileChange& change) const {
        if (change.before && change.after) return true;
        if (change.after)
            return !start_.capture.left_out.contains(change.path) && !was_ignored(change.path) &&
                   !was_moved_in(change);
        struct stat status;  // else it is only kept no longer
        // A file that is now ignored or too large is missing from the second tree but still on the
        // disk, and so wasn't removed. A folder in its place does mean that the file is gone.
        return ::lstat(absolute(change.path).c_str(), &status) != 0 ||
               !(S_ISREG(status.st_mode) || S_ISLNK(status.st_mode));
    }

    // Counts files left out at the start that have since changed or vanished, and those that were
    // left out only at the end. A large file that stayed as it was counts for nothing.
    uint64_t count_skipped(const WorkTreeCapture& after) const {
        uint64_t count = 0;
        for (const auto& [path, stamp] : start_.capture.left_out) {
            struct stat status;
            const bool same = ::lstat(absolute(path).c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
                              stamp_of(status) == stamp;
            count += !same;
        }
        for (const auto& [path, stamp] : after.left_out) count += !start_.capture.left_out.contains(path);
        return count;
    }

    // By where the folders really are, as far as they still are.
    std::vector<std::string> not_reported(const std::vector<FileChange>& changes) const {
        std::set<std::string> reported;
        for (const std::string& path : request_.reported_paths) {
            std::string above = path.starts_with('/') ? path : join_path(request_.folder, path), rest;
            // Climbs until a folder still exists. With "/p/a" gone, "/p/a/b" first fails, then
            // "/p" is resolved and "a/b" is joined to it. The last name itself is never resolved,
            // so a changed link stands for itself.
            for (; !above.empty() && above != "/"; above = parent_path(above)) {
                rest = join_path(file_name(above), rest);
                if (const auto real = real_path(std::string(parent_path(above)))) {
                    reported.insert(join_path(*real, rest));
                    break;
                }
            }
        }
        // A path that another task reported too is in doubt again, whoever else named it.
        for (const std::string& path : request_.busy->changed_by_others()) reported.erase(path);
        std::vector<std::string> others;
        for (const FileChange& change : changes)
            if (!reported.contains(absolute(change.path))) others.push_back(change.path);
        return others;
    }

    const TurnEndRequest& request_;
    const TurnStartCapture& start_;
    const Cancel& cancel_;
    const Deadline deadline_ = Deadline::in(kEndTime);
    std::optional<CaptureProblem> problem_;
    std::set<std::string> removed_;  // contents of files that are gone
    bool was_edited_ = false;        // one of those may be a new file with other words now
};

}  // namespace

Captured<TurnStartCapture> record_turn_start(const std::string& folder, const Cancel& cancel) {
    // Answers from memory without starting git, so a folder with a known problem costs the prompt
    // no wait.
    if (const auto known = known_problem(folder)) return std::unexpected(*known);
    auto start = look_before(folder, cancel);
    if (!start) note_problem(folder, start.error());
    return start;
}

std::optional<CheckpointRecord> record_turn_end(const TurnEndRequest& request,
                                                const Captured<TurnStartCapture>& start,
                                                const Cancel& cancel) {
    // Kept apart because look fills the record as it goes. When it fails halfway, the record
    // starts over from this one, and no changes stand beside a reason.
    const CheckpointRecord fresh{.ord = request.ord, .prompt = request.prompt};
    CheckpointRecord record = fresh;
    if (start) {
        TurnEnd end(request, *start, cancel);
        if (auto done = end.look(record); !done) {
            trace("checkpoints", "{}: {} {}", request.folder, done.error().name, done.error().text);
            record = fresh;
            record.why = end.problem(done.error());
        } else {
            // A turn that changed nothing leaves no record. One that only changed large files
            // does, so that it can be said that they can't be taken back.
            if (record.changes.empty() && record.skipped == 0) return {};
            record.id = start->id;
            record.root = start->store.work_tree;
            record.store = start->store.git_dir;
        }
    } else {
        record.why = start.error();
    }
    // Where the turn changed nothing that we know of, nobody misses its undo.
    if (record.why && request.reported_paths.empty()) return {};
    // A record that can't be stored is only traced. The caller still gets it, but a later load
    // won't find it.
    if (auto stored = store_checkpoint_record(request.thread, record); !stored)
        trace("checkpoints", "the record isn't stored: {}", stored.error().name);
    return record;
}

}  // namespace zelk::app
