/*
 * Keeps the stores below captures/ within their limits and lets forked sessions share captures.
 * Before a capture, refusal measures the usage and starts a thread where there is too much or a
 * store has many loose objects; while that thread works, further captures are refused. The thread
 * runs one Pass, which prunes or packs store by store and then, if the total was over the limit,
 * evicts whole sessions down to the target. The kOwed file in a store's folder marks a prune that
 * is still to be finished, so a later pass can take it up.
 */
#include "engine/workspace/capture/upkeep.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/git/private_store.h"
#include "base/json/writer.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/workspace/capture/capture.h"
#include "engine/workspace/capture/usage.h"

namespace zelk::workspace {
namespace {

using std::string, std::string_view;

// For the measuring in refusal, for a whole pass, and for one store and one fork in
// share_captures.
constexpr std::chrono::seconds kMeasuring{2}, kWorking{30}, kSharing{10};
// In milliseconds: ten minutes between passes that evict, one minute until a temporary file counts
// as abandoned, and one hour that pack hands to prune.
constexpr int64_t kPause = 600'000, kAbandoned = 60'000, kFresh = 3'600'000;
constexpr uint64_t kLongestJournal = 1 << 20;
constexpr size_t kMostRefs = 64 << 20;
constexpr string_view kOwed = "prune.pending", kJournal = "evictions.jsonl";

// A time in the future isn't recent, so a clock that was put back can't hold off eviction until it
// has caught up.
bool is_recent(int64_t at) { return at <= wall_ms() && wall_ms() - at < kPause; }

// The stores below captures/, by their folders' names.
std::vector<string> list_stores(const Folder& captures) {
    std::vector<string> stores;
    // The key of an empty id serves only for its length, which a store's folder name must share.
    // If the names can't be read, there are no stores to work on.
    for (string& name : captures.names().value_or(std::vector<string>()))
        if (name.size() == session_key("").size() &&
            git::is_git_folder(state_path("captures/" + name + "/store.git")))
            stores.push_back(std::move(name));
    std::ranges::sort(stores);
    return stores;
}

// For work on its refs and objects; no work tree has a part in it.
Result<git::PrivateStore> open_store(const string& name, Deadline deadline, const Cancel& cancel) {
    const string folder = state_path("captures/" + name);
    return git::PrivateStore::open({.folder = folder + "/store.git",
                                    .index = folder + "/upkeep.index",
                                    .work_tree = folder,
                                    .as_git = true,
                                    .program = string(git::kGit)},
                                   deadline, cancel);
}

// Cheaper than asking git.
bool names_session(const string& store, string_view key) {
    // The slash at the end keeps a key from matching a longer one that begins the same way. A file
    // that can't be read names no session.
    return read_file(state_path("captures/" + store + "/store.git/packed-refs"), kMostRefs)
        .value_or("")
        .contains("refs/zelk/sessions/" + string(key) + "/");
}

// One session's captures, gathered over all stores. newest is the time of its latest ref; orphan
// is filled in by evict, once the owners have been asked.
struct Candidate {
    string key;
    bool orphan{};
    int64_t newest{};
    size_t refs{};
    std::vector<string> stores;
};

// One round of upkeep under the maintenance lock. It keeps references to what it is given, so all
// of that must outlive it, and its time starts to run when it is made.
class Pass {
public:
    Pass(const Folder& captures, const CaptureLimits& limits, const std::function<CaptureOwners()>& owners,
         const Cancel& cancel)
        : captures_(captures), limits_(limits), owners_(owners), cancel_(cancel) {}

    Result<void> run() {
        // Doesn't wait: if the lock is taken, this pass ends with an error and leaves the work to
        // the holder. It is held until run returns.
        const FileLock lock = TRY(FileLock::take(captures_, "maintenance.lock", Deadline::in_ms(0), cancel_));
        sweep_abandoned();
        TRY(measure());
        // Decided once, before anything is pruned. With a limit of 5 GiB and a target of 4, a
        // total of 5.5 that pruning brings to 4.5 is still evicted down to 4, which leaves room
        // before the next eviction.
        const bool over = usage_.bytes > limits_.bytes;
        if (over && is_recent(usage_.pruned_at)) return {};
        for (const string& store : list_stores(captures_)) {
            if (cancel_.requested() || deadline_.passed()) break;
            const auto folder = captures_.folder(store);
            if (!folder) continue;
            if (over) (void)folder->remove_tree("store.git" + string(git::PrivateStore::kAside));
            // A prune that is owed takes the place of packing. If the mark can't be checked, the
            // store is handled as if it had none; evict is stricter about that.
            if (folder->exists(kOwed).value_or(false))
                settle(store, prune_all(store));
            else if (count_loose_objects(*folder, limits_.loose_objects) == limits_.loose_objects)
                settle(store, pack(store));
        }
        // Pruning and packing may have changed the sizes, and evict goes by usage_.
        TRY(measure());
        if (!over) return {};
        auto done = evict();
        // Set even when evict failed, so that the next try waits for the pause instead of coming
        // with each capture.
        usage_.pruned_at = wall_ms();
        write_usage(captures_, usage_);
        return done;
    }

private:
    // An error in one store is only traced, so the others still get their turn.
    void settle(const string& store, const Result<void>& done) {
        if (!done) trace("workspace", "upkeep of captures {}: {}", store, done.error().name);
    }

    void sweep_abandoned() {
        for (const string& name : captures_.names().value_or(std::vector<string>())) {
            // A younger temporary file may still be in the middle of being written, so only those
            // of a minute or more are removed.
            const auto status = name.starts_with(".usage.tmp.") ? captures_.status(name) : fail("");
            if (status && wall_ms() - int64_t{status->st_mtim.tv_sec} * 1000 >= kAbandoned)
                (void)captures_.remove_file(name);
        }
    }

    Result<void> measure() {
        auto measured = measure_usage(captures_, read_usage(captures_), deadline_);
        if (!measured) return fail("Timeout");
        usage_ = std::move(measured->usage);
        write_usage(captures_, usage_);
        return {};
    }

    Result<void> pack(const string& store) {
        auto opened = TRY(open_store(store, deadline_, cancel_));
        return opened.prune(kFresh);
    }

    // What nothing names any more is gone afterwards. An index may know of it, and is made anew.
    Result<void> prune_all(const string& store) {
        auto opened = TRY(open_store(store, deadline_, cancel_));
        const Folder folder = TRY(captures_.folder(store));
        if (auto worktrees = folder.folder("worktrees"))
            for (const string& name : worktrees->names().value_or(std::vector<string>()))
                if (auto worktree = worktrees->folder(name)) (void)worktree->remove_file("index");
        // The indexes had to go before this, as they may name objects that it takes away. The mark
        // goes last: after a failure at any step it is still there, and a later pass starts over.
        TRY(opened.prune(0));
        return folder.remove_file(kOwed);
    }

    Result<std::vector<Candidate>> find_candidates() {
        std::map<string, Candidate> found;
        for (const string& store : list_stores(captures_)) {
            auto opened = open_store(store, deadline_, cancel_);
            auto refs = opened ? opened->refs("sessions") : std::unexpected(opened.error());
            // A store that can't be read adds nothing to the candidates; the sessions of the other
            // stores can still be evicted.
            if (!refs) {
                trace("workspace", "captures {} stay: {}", store, refs.error().name);
                continue;
            }
            for (const git::StoreRef& ref : *refs) {
                const auto parts = split(ref.name, '/');
                // Names have the form "sessions/KEY/REST", so the middle part is the session's
                // key.
                if (parts.size() != 3) continue;
                Candidate& candidate = found[string(parts[1])];
                candidate.key = parts[1];
                candidate.newest = std::max(candidate.newest, ref.at_ms);
                ++candidate.refs;
                // A session may have many refs in one store and refs in several stores; each store
                // is listed once.
                if (!contains(candidate.stores, store)) candidate.stores.push_back(store);
            }
        }
        std::vector<Candidate> candidates;
        for (auto& [key, candidate] : found) candidates.push_back(std::move(candidate));
        return candidates;
    }

    Result<void> evict() {
        if (usage_.bytes <= limits_.target) return {};
        // A store that can't be pruned must not hold up the others: what it has waits for a later pass.
        std::vector<string> stuck = list_stores(captures_);
        // What remains are the stores whose mark is there or can't be ruled out: run has either
        // failed to prune them or not reached them.
        std::erase_if(stuck, [&](const string& store) {
            const auto folder = captures_.folder(store);
            return folder && !folder->exists(kOwed).value_or(true);
        });
        const CaptureOwners owners = owners_();
        auto candidates = TRY(find_candidates());
        for (Candidate& candidate : candidates) candidate.orphan = !owners.exists(candidate.key);
        std::ranges::sort(candidates, {}, [](const Candidate& candidate) {
            // False sorts before true, so orphans go first, then those whose latest capture is
            // oldest; the key settles ties. An orphan with newest 900 goes before sessions with
            // 100 and 500.
            return std::tuple(!candidate.orphan, candidate.newest, string_view(candidate.key));
        });
        for (const Candidate& candidate : candidates) {
            if (usage_.bytes <= limits_.target) break;
            if (cancel_.requested()) return fail("Cancelled");
            if (deadline_.passed()) return fail("Timeout");
            // Sessions in use stay whatever the size, so a pass can end above the target.
            if (owners.in_use(candidate.key)) continue;
            // One such store is enough to keep the whole session, since evicting it has to prune
            // each of its stores.
            if (std::ranges::any_of(candidate.stores,
                                    [&](const string& store) { return contains(stuck, store); })) {
                trace("workspace", "captures {} stay: they lie in a store that couldn't be pruned",
                      candidate.key);
                continue;
            }
            TRY(evict(candidate));
            // Sessions can share objects, so what an eviction has freed can't be told from its
            // refs. The loop's check needs the new total.
            TRY(measure());
        }
        return {};
    }

    // Marks all the session's stores before it touches a ref. If it is broken off anywhere after
    // that, the marks tell later passes which stores still need a prune.
    Result<void> evict(const Candidate& candidate) {
        for (const string& store : candidate.stores) {
            const Folder folder = TRY(captures_.folder(store));
            TRY(replace_file(folder, kOwed, ""));
        }
        TRY(note("intent", candidate));
        for (const string& store : candidate.stores) {
            {
                // The braces end this use of the store before prune_all opens it again. The
                // session's refs are dealt with first because pruning spares whatever is still
                // named.
                auto opened = TRY(open_store(store, deadline_, cancel_));
                TRY(opened.keep({{.name = "sessions/" + candidate.key, .id = {}}}));
            }
            TRY(prune_all(store));
        }
        return note("done", candidate);
    }

    Result<void> note(string_view phase, const Candidate& candidate) {
        // Above 1 MiB the journal is moved aside, and the line below begins a new one.
        if (auto status = captures_.status(kJournal);
            status && static_cast<uint64_t>(status->st_size) > kLongestJournal)
            TRY(captures_.rename(kJournal, string(kJournal) + ".1"));
        string line;
        json::Writer out(line);
        out.begin_object().member("v", 1).member("phase", phase).member("at_ms", wall_ms());
        out.member("session_key", candidate.key).member("reason", candidate.orphan ? "orphan" : "budget");
        out.member("refs", candidate.refs);
        // Written only after each store has been pruned without an error, so there is nothing kept
        // or failed to count.
        if (phase == "done") out.member("kept", 0).member("failed", 0);
        out.end_object();
        const Fd journal = TRY(captures_.file(kJournal, O_WRONLY | O_APPEND | O_CREAT));
        TRY(write_all(journal.get(), line + "\n"));
        // evict goes on only after this, so the "intent" line has been synced before the first ref
        // is touched.
        if (::fsync(journal.get()) != 0) return fail_errno(errno);
        return {};
    }

    const Folder& captures_;
    const CaptureLimits& limits_;
    const std::function<CaptureOwners()>& owners_;
    const Cancel& cancel_;
    const Deadline deadline_ = Deadline::in(kWorking);
    CaptureUsage usage_;
};

}  // namespace

// Shared by the callers and the working thread. The thread never takes the mutex, it only clears
// working, so wait can join it with the mutex held. thread is declared last and therefore
// destroyed first, while the members it uses are still there.
struct CaptureUpkeep::State {
    std::function<CaptureOwners()> owners;
    CaptureLimits limits;
    Cancel cancel;
    std::atomic<bool> working = false;
    std::mutex mutex;
    Thread thread;

    void start(string_view why) {
        trace("workspace", "upkeep of the captures: {}", why);
        // Set before the thread starts. Set afterwards, it could overwrite the false of a thread
        // that has already ended, and captures would be refused from then on. Callers hold the
        // mutex and have seen working as false.
        working = true;
        auto started = Thread::start("captures", [this] {
            if (const auto captures = Folder::open(state_path("captures")))
                if (auto done = Pass(*captures, limits, owners, cancel).run(); !done)
                    trace("workspace", "upkeep of the captures ended: {}", done.error().name);
            working = false;
        });
        if (started)
            thread = *std::move(started);  // the one before has ended
        else
            working = false;
    }
};

CaptureUpkeep::CaptureUpkeep(std::function<CaptureOwners()> owners, CaptureLimits limits)
    : state_(new State{.owners = std::move(owners), .limits = limits}) {}
CaptureUpkeep::~CaptureUpkeep() { state_->cancel.request(); }

// Holds the mutex while it joins, so a refusal asked meanwhile waits as well.
void CaptureUpkeep::wait() {
    std::lock_guard lock(state_->mutex);
    state_->thread.join();
}

// An empty answer means that the capture may go ahead. The mutex is held throughout, so two
// captures can't both start a thread.
std::optional<std::pair<CaptureStatus, CaptureReason>> CaptureUpkeep::refusal() {
    constexpr std::pair kBudget{CaptureStatus::unavailable, CaptureReason::budget};
    std::lock_guard lock(state_->mutex);
    if (state_->working) return kBudget;
    const auto captures = Folder::open(state_path("captures"));
    if (!captures) return {};  // there is none yet
    const auto measured = measure_usage(*captures, read_usage(*captures), Deadline::in(kMeasuring));
    // Without a total in time nobody knows whether there is room, so the capture is refused.
    if (!measured) return std::pair{CaptureStatus::failed, CaptureReason::io_error};
    if (measured->changed) write_usage(*captures, measured->usage);
    if (measured->usage.bytes > state_->limits.bytes) {
        // Soon after an eviction no new pass is started, but the capture is refused all the same.
        if (!is_recent(measured->usage.pruned_at)) state_->start("they take too much");
        return kBudget;
    }
    // Stores whose known size still holds haven't changed and aren't counted again. One full store
    // is enough, as the pass goes through all of them; this capture isn't refused for it.
    for (const string& store : measured->recounted) {
        const auto folder = captures->folder(store);
        if (!folder ||
            count_loose_objects(*folder, state_->limits.loose_objects) < state_->limits.loose_objects)
            continue;
        state_->start("there are many small files");
        break;
    }
    return {};
}

void share_captures(const std::vector<ForkedSession>& forked, const Cancel& cancel) {
    const auto captures = Folder::open(state_path("captures"));
    if (!captures) return;
    for (const string& store : list_stores(*captures))
        for (const auto& [id, source] : forked) {
            const string from = "sessions/" + session_key(source), to = "sessions/" + session_key(id);
            // The look into packed-refs spares opening each store that has nothing of the source.
            if (id == source || !names_session(store, session_key(source))) continue;
            auto share = [&]() -> Result<void> {
                auto opened = TRY(open_store(store, Deadline::in(kSharing), cancel));
                auto refs = TRY(opened.refs(from));
                // "sessions/A/x" becomes "sessions/B/x" with the same id. Both sessions then name
                // the same objects, so none are copied, and evicting one leaves what the other
                // still names.
                for (git::StoreRef& ref : refs) ref.name.replace(0, from.size(), to);
                return opened.keep(refs);
            };
            if (auto done = share(); !done)
                trace("workspace", "captures of {} aren't shared: {}", source, done.error().name);
        }
}

}  // namespace zelk::workspace
