/*
 * Undoes or redoes the file changes of one turn from contents kept in a private git store.
 * restore_turn_files checks that root and store still belong together and hands over to Restore,
 * whose go() makes sure the contents are there, compares the work tree with the record, then
 * removes files and writes the others in groups. Undo and redo share this path: they differ mainly
 * in how the list of from and to states is filled. Each replaced state is noted, so that what an
 * undo records is the list for its redo. A file that fails doesn't stop the others.
 */
#include "app/state/checkpoints/restore.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <set>
#include <span>

#include "app/state/checkpoints/store.h"
#include "app/state/checkpoints/work_file.h"
#include "base/contains.h"
#include "base/crypto/hash.h"
#include "base/files/path.h"
#include "base/files/put_in_place.h"
#include "base/files/resolve_path.h"
#include "base/git/private_store.h"
#include "base/text/cut.h"
#include "base/text/line_diff.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk::app {
namespace {

// One limit for all the git calls of a restore together, as the deadline is made once.
constexpr std::chrono::seconds kTime{60};
// 64 MiB, compared before a blob is added: the last one may go past it, and a larger single file
// is still read whole.
constexpr uint64_t kReadAtOnce = 64 << 20;
constexpr size_t kFilesAtOnce = 100;  // each has a descriptor, and its folder's

// A state that isn't set means that no file is there: an entry without to is a removal, one
// without from expects an empty place.
struct Entry {
    std::string path;
    std::optional<EntryState> from, to;  // what should be there, and what will be
};

// An undo goes from after to before. In undone, before is what the undo put there and after is
// what it replaced, so a redo goes from before to after. Example: a turn made B out of A, and the
// undo replaced a later C. Then undone holds A and C, and the redo brings back C, not B.
std::vector<Entry> entries_of(const CheckpointRecord& record) {
    std::vector<Entry> entries;
    if (record.undone)
        for (const FileChange& change : *record.undone)
            entries.push_back({change.path, change.before, change.after});
    else
        for (const FileChange& change : record.changes)
            entries.push_back({change.path, change.after, change.before});
    return entries;
}

// Contents by their objects, read many at once.
class Blobs {
public:
    explicit Blobs(const git::PrivateStore& files) : files_(files) {}

    // False when one of them is gone.
    bool know(const std::vector<Entry>& entries) {
        std::string asked;
        // An ID is asked for once, however many files share the content. The from side is asked
        // too: if it were lost, the undo could be done but its redo couldn't.
        for (const Entry& entry : entries)
            for (const auto& state : {entry.to, entry.from})
                if (state && sizes_.try_emplace(state->id).second) (asked += state->id) += '\n';
        const auto said = files_.git(
            {"cat-file", "--buffer", "--batch-check=%(objectname) %(objecttype) %(objectsize)"}, asked);
        if (!said) return false;
        for (std::string_view line : split_lines(*said)) {
            const std::vector<std::string_view> words = split(line, ' ');
            const auto known = sizes_.find(std::string(words[0]));
            // For a missing object git prints the ID and "missing", two words instead of three.
            // The restore is then given up before a file is touched.
            if (words.size() != 3 || words[1] != "blob" || known == sizes_.end()) return false;
            known->second = read_number<uint64_t>(words[2]).value_or(0);
        }
        // In the order of the entries, which the stable partition in go() keeps for the files to
        // be written. So read_more() can fetch ahead what write() will ask for next.
        for (const Entry& entry : entries)
            if (entry.to) waiting_.push_back(entry.to->id);
        return true;
    }

    // Gives a copy, since the next read_more() empties the cache.
    Result<std::string> read(const std::string& id) {
        if (!contents_.contains(id)) TRY(read_more(id));
        const auto found = contents_.find(id);
        if (found == contents_.end()) return fail("FileNotFound");
        return found->second;
    }

private:
    // Fetches the blob and those that wait behind it until the sizes reach kReadAtOnce. With 30,
    // 40 and 10 MiB waiting, the first two are read: 30 is below 64, 70 no longer is. An ID that
    // doesn't wait is read alone.
    Result<void> read_more(const std::string& id) {
        contents_.clear();
        std::string asked = id + '\n';
        uint64_t size = sizes_[id];
        const auto at = std::ranges::find(waiting_, id);
        for (auto next = at; next != waiting_.end() && size < kReadAtOnce; ++next)
            if (*next != id) size += sizes_[*next], (asked += *next) += '\n';
        const std::string said = TRY(files_.git({"cat-file", "--buffer", "--batch"}, asked));
        for (std::string_view rest = said; !rest.empty();) {  // "ID blob SIZE", the content, a line's end
            const std::string_view head = rest.substr(0, rest.find('\n'));
            const std::string blob(head.substr(0, head.find(' ')));
            const auto known = sizes_.find(blob);
            // The 2 is for the line's end behind the head and the one behind the content. With a
            // size of 5, the content starts at head + 1 and the next head at head + 7. Output that
            // was cut short fails here, before a part of a content could pass for the whole.
            if (known == sizes_.end() || rest.size() < head.size() + known->second + 2)
                return fail("GitFailed");
            contents_.insert_or_assign(blob, std::string(rest.substr(head.size() + 1, known->second)));
            rest.remove_prefix(head.size() + known->second + 2);
        }
        return {};
    }

    const git::PrivateStore& files_;
    std::map<std::string, uint64_t> sizes_;
    std::vector<std::string> waiting_;
    std::map<std::string, std::string> contents_;
};

// Behind a file or a link there is nothing of the work tree's.
bool is_missing(const Error& error) {
    // Other errors, such as missing rights, are not in the list, so that a folder nobody can look
    // into isn't taken for one without the file.
    return error == "FileNotFound" || error == "NotDir" || error == "SymLinkLoop" ||
           error == "DurablePathUnsafe";
}

// Meant for one go(), which reorders entries_ and may drop some. Store, folder and record are held
// by reference and have to outlive it.
class Restore {
public:
    Restore(git::PrivateStore& files, const Folder& work_tree, const CheckpointRecord& record,
            RestoreMode mode)
        : files_(files),
          work_tree_(work_tree),
          record_(record),
          mode_(mode),
          blobs_(files),
          entries_(entries_of(record)) {
        // A SHA-256 object ID has 64 hex digits, a SHA-1 one has 40. The files on the disk must be
        // hashed the same way as those in the store, or no ID would match and unchanged files
        // would look changed.
        constexpr size_t kSha256Digits = 64;
        for (const Entry& entry : entries_)
            sha256_ |= (entry.to ? entry.to : entry.from).value_or(EntryState()).id.size() == kSha256Digits;
    }

    // Nothing in the work tree is touched until the contents are known to be there and the
    // comparison is done. In check mode a difference ends the run, but without one the restore
    // goes on as in the other modes.
    RestoreOutcome go(const std::string& thread) {
        if (!blobs_.know(entries_)) return NotRestored::expired;
        ChangedFiles changed = look();
        if (mode_ == RestoreMode::check && !(changed.changed.empty() && changed.shared.empty()))
            return changed;
        Restored restored{.record = record_};
        if (mode_ == RestoreMode::keep_changed) {
            std::set<std::string> held(changed.changed.begin(), changed.changed.end());
            held.insert(changed.shared.begin(), changed.shared.end());
            restored.kept = held.size();
            // Held files leave the list, so undone won't name them, and a later redo leaves them
            // alone too.
            std::erase_if(entries_, [&](const Entry& entry) { return held.contains(entry.path); });
        }
        std::vector<FileChange> done;
        const auto note = [&](const Entry& entry, const Result<std::optional<EntryState>>& replaced) {
            if (replaced) return done.push_back({entry.path, entry.to, *replaced});
            trace("checkpoints", "{} stays: {}", entry.path, replaced.error().name);
            restored.failed.push_back(entry.path);
        };
        // Removals first: a file may have to stand where a folder is.
        const auto coming =
            std::ranges::stable_partition(entries_, [](const Entry& entry) { return !entry.to; });
        for (auto entry = entries_.begin(); entry != coming.begin(); ++entry) note(*entry, remove(*entry));
        // 250 files go as 100, 100 and 50. The descriptors of a group are closed when put()
        // returns, before the next group opens its own.
        for (std::span<const Entry> rest(coming); !rest.empty();) {
            const auto some = rest.first(std::min(rest.size(), kFilesAtOnce));
            const auto results = put(some);
            for (size_t i = 0; i < some.size(); ++i) note(some[i], results[i]);
            rest = rest.subspan(some.size());
        }
        // With nothing done the stored record stays as it is, or an undo that failed for each file
        // would be marked as undone.
        if (done.empty()) return restored;
        if (record_.undone)
            restored.record.undone.reset();
        else
            restored.record.undone = std::move(done);
        auto stored = change_checkpoint_records(thread, [&](CheckpointRecords& records) {
            const auto known = records.find(record_.ord);
            // told may have changed in the stored record while the files were being written, so it
            // is taken from there; the rest is this run's copy. If storing fails, the outcome
            // still tells of the files, since they have been replaced by then.
            if (known != records.end()) restored.record.told = known->second.told;
            records[record_.ord] = restored.record;
        });
        if (!stored) trace("checkpoints", "the record isn't stored: {}", stored.error().name);
        return restored;
    }

private:
    WorkEntry look_at(const std::string& path) const {
        const auto folder = open_work_folder(work_tree_, std::string(parent_path(path)), false);
        if (!folder) {
            return {.kind = is_missing(folder.error()) ? WorkEntry::Kind::absent : WorkEntry::Kind::unusable};
        }
        return read_work_entry(*folder, std::string(file_name(path)), sha256_);
    }

    // A file that is already as it will be counts as done: an earlier try may have ended there.
    ChangedFiles look() const {
        ChangedFiles found;
        for (const Entry& entry : entries_) {
            const WorkEntry now = look_at(entry.path);
            if (!now.is(entry.from) && !now.is(entry.to)) found.changed.push_back(entry.path);
        }
        // Shared paths are named for an undo only, even where the file is still as the turn left
        // it, but not a second time if they are in changed already.
        if (!record_.undone)
            for (const std::string& path : record_.shared)
                if (!contains(found.changed, path)) found.shared.push_back(path);
        return found;
    }

    // A ref's name can't hold every path, so a hash stands for it. The mode follows as the last
    // part, as in turn/ID/was-HASH/100644.
    std::string saved_name(const std::string& path) const {
        return "turn/" + record_.id + "/was-" + sha256_hex(path).substr(0, 32);
    }

    // What an undo has replaced that wasn't the turn's: should the record not tell, since it or the redo
    // didn't come to its end, the next undo finds it by the path.
    std::optional<EntryState> saved_before(const Entry& entry) {
        // Read once for the run. The key is the ref's name without its last part, which is the
        // mode. Refs like turn/ID/before get in as well, under a key that no lookup uses.
        if (!saved_) {
            saved_.emplace();
            if (const auto refs = files_.refs("turn/" + record_.id))
                for (const git::StoreRef& ref : *refs)
                    saved_->insert_or_assign(std::string(parent_path(ref.name)),
                                             EntryState{std::string(file_name(ref.name)), ref.id});
        }
        const auto found = saved_->find(saved_name(entry.path));
        return found == saved_->end() ? entry.from : found->second;
    }

    Result<EntryState> save(const Entry& entry, const WorkEntry& now) {
        // Without filters git stores the bytes as they are, with no change of line ends, so that
        // the redo gives back the same file.
        const std::string id(
            trim(TRY(files_.git({"hash-object", "-w", "--no-filters", "--stdin"}, now.bytes))));
        const std::string name = saved_name(entry.path);
        // The first ref goes by content, so a later save of the same path leaves it in place. The
        // second has no ID and drops what was kept for this path, or a file saved as 100644 and
        // later as 100755 would have two states. The third is the one that saved_before() finds.
        TRY(files_.keep({{.name = "turn/" + record_.id + "/saved-" + id, .id = id},
                         {.name = name},
                         {.name = name + "/" + now.state.mode, .id = id}}));
        return EntryState{now.state.mode, id};
    }

    // What stands in a file's place, and whether that may go.
    struct Place {
        Folder folder;
        std::string name, fresh;
        WorkEntry::Kind kind{};  // of what stands there
        EntryState state{};
        std::optional<EntryState> replaced{};  // what the redo will put there
        bool is_done{};                        // it is as it will be
        FreshFile file{};
    };
    using Replaced = Result<std::optional<EntryState>>;

    // Looks again right before the change, as the file may have been edited since look(). The
    // fresh name depends on the path alone, so that a later try finds what a killed one left;
    // clear_rest() has to free that name before it is used again.
    Result<Place> look_at_place(Folder folder, const Entry& entry) {
        Place place{.folder = std::move(folder),
                    .name = std::string(file_name(entry.path)),
                    .fresh = ".zelk-undo-" + sha256_hex(entry.path).substr(0, 16),
                    .replaced = entry.from};
        clear_rest(place.folder, place.fresh, entry);
        const WorkEntry now = read_work_entry(place.folder, place.name, sha256_);
        if (now.is(entry.to)) {
            if (!record_.undone) place.replaced = saved_before(entry);
            place.is_done = true;
            return place;
        }
        if (now.kind == WorkEntry::Kind::unusable) return fail("DurablePathUnsafe");
        if (!now.is(entry.from)) {
            // Reached in the other modes when somebody edits the file after look(). It then stays
            // and is listed in failed.
            if (mode_ != RestoreMode::replace_changed) return fail("FileChanged");
            // If the file has gone since, replaced stays empty, and the redo will remove what the
            // undo puts here.
            place.replaced.reset();
            if (now.kind == WorkEntry::Kind::content) place.replaced = TRY(save(entry, now));
        }
        place.kind = now.kind;
        place.state = now.state;
        return place;
    }

    // The check for the moment of the swap: what stands at the name must still have the mode and
    // ID that look_at_place() saw. The result refers to place and mustn't outlive it.
    MayGo is_known(const Place& place) const {
        return [this, &place](const std::string& at) {
            if (is_being_written(place.folder, at)) return false;  // an editor that saves just now
            const WorkEntry out = read_work_entry(place.folder, at, sha256_);
            return out.kind == WorkEntry::Kind::content && out.state == place.state;
        };
    }

    // Where the folder is missing, the file is gone too, and that counts as done. New folders are
    // tried even if the file was already gone, since an earlier try may have ended between the two
    // steps.
    Replaced remove(const Entry& entry) {
        const std::string above(parent_path(entry.path));
        auto folder = open_work_folder(work_tree_, above, false);
        if (!folder && is_missing(folder.error())) return entry.from;
        if (!folder) return std::unexpected(folder.error());
        const Place place = TRY(look_at_place(*std::move(folder), entry));
        if (!place.is_done) TRY(take_away(place.folder, place.name, place.fresh, is_known(place)));
        remove_new_folders(above);
        return place.replaced;
    }

    // Writes the content beside its place and leaves the old file standing; place_file() does the
    // swap after the sync.
    Result<Place> write(const Entry& entry) {
        Folder folder = TRY(open_work_folder(work_tree_, std::string(parent_path(entry.path)), true));
        Place place = TRY(look_at_place(std::move(folder), entry));
        if (place.is_done) return place;
        const std::string bytes = TRY(blobs_.read(entry.to->id));
        place.file = TRY(write_work_entry(place.folder, place.fresh, place.name, entry.to->mode, bytes));
        // Git keeps of a file's rights only whether it can be executed. So a private file that
        // comes back where none stands gets its narrower rights from the record: 0600, or 0700 if
        // it can be executed.
        const bool is_private = place.kind == WorkEntry::Kind::absent && place.file.file &&
                                contains(record_.private_files, entry.path);
        if (is_private && ::fchmod(place.file.file.get(), entry.to->mode == "100755" ? 0700 : 0600) != 0)
            return fail_errno(errno);
        return place;
    }

    // All of them are safe on the disk before the first one takes its place.
    std::vector<Replaced> put(std::span<const Entry> entries) {
        std::vector<Result<Place>> places;
        std::vector<int> files;
        for (const Entry& entry : entries) {
            places.push_back(write(entry));
            // -1 stands for an entry that failed or has nothing to write, so that the same index
            // fits entries, places and synced.
            files.push_back(places.back() ? places.back()->file.file.get() : -1);
        }
        const auto synced = sync_files(files);
        std::vector<Replaced> results;
        for (size_t i = 0; i < entries.size(); ++i)
            results.push_back(places[i] ? place_file(*places[i], synced[i])
                                        : std::unexpected(places[i].error()));
        return results;
    }

    // If the sync failed, the old file stays, and the fresh one is removed if it has a name by
    // now.
    Replaced place_file(const Place& place, const Result<void>& synced) const {
        if (place.is_done) return place.replaced;
        if (!synced) {
            if (place.file.named) (void)place.folder.remove_file(place.fresh);
            return std::unexpected(synced.error());
        }
        TRY(name_fresh_file(place.folder, place.file, place.fresh));
        if (place.kind == WorkEntry::Kind::absent)  // an empty folder may go; a full one stays
            (void)::unlinkat(place.folder.fd(), place.name.c_str(), AT_REMOVEDIR);
        TRY(put_in_place(place.folder, place.fresh, place.name,
                         place.kind == WorkEntry::Kind::content ? is_known(place) : MayGo()));
        return place.replaced;
    }

    // What a try that was killed has left behind: the file that went, or a part of the one that was to come.
    // Somebody's own words are never among it but for a moment: what the store doesn't have stays.
    void clear_rest(const Folder& folder, const std::string& fresh, const Entry& entry) {
        const WorkEntry rest = read_work_entry(folder, fresh, sha256_);
        if (rest.kind == WorkEntry::Kind::absent) return;
        // Two kinds of rest may be deleted: the from content, or a beginning of the to content. If
        // "hello world" was to come, a rest of "hello w" goes. Anything else is renamed with the
        // time behind it, which frees the name and keeps the content.
        bool is_known = entry.from && rest.state.id == entry.from->id;
        if (!is_known && entry.to)
            if (const auto bytes = blobs_.read(entry.to->id)) is_known = bytes->starts_with(rest.bytes);
        if (is_known && rest.kind == WorkEntry::Kind::content)
            (void)folder.remove_file(fresh);
        else
            (void)folder.rename(fresh, fresh + "-" + std::to_string(wall_ms()));
    }

    // Folders that the turn has made, as far as they are empty.
    void remove_new_folders(std::string path) const {
        // From the inside out: once a/b/c.txt is gone, a/b is tried, then a, but not the root,
        // whose path is empty. It ends at a folder older than the turn, at one whose age can't be
        // told, or at one that isn't empty, since rmdir refuses that.
        for (; !path.empty(); path = parent_path(path)) {
            const auto above = open_work_folder(work_tree_, std::string(parent_path(path)), false);
            const std::string name(file_name(path));
            if (!above || is_older(above->fd(), name, record_.id).value_or(true)) return;
            if (::unlinkat(above->fd(), name.c_str(), AT_REMOVEDIR) != 0) return;
        }
    }

    git::PrivateStore& files_;
    const Folder& work_tree_;
    const CheckpointRecord& record_;
    const RestoreMode mode_;
    Blobs blobs_;
    std::vector<Entry> entries_;
    std::optional<std::map<std::string, EntryState>> saved_;  // by saved_name()
    bool sha256_ = false;
};

}  // namespace

RestoreOutcome restore_turn_files(const std::string& thread, CheckpointRecord record, RestoreMode mode,
                                  const Cancel& cancel) {
    const auto real = real_path(record.root);
    // If a link now stands somewhere in the root's path, it would lead to another folder than the
    // one recorded.
    if (!real || *real != record.root) return NotRestored::folder_unavailable;
    const auto work_tree = Folder::open(record.root);
    if (!work_tree) return NotRestored::folder_unavailable;
    if (!git::is_git_folder(record.store)) return NotRestored::expired;
    // The record may have been edited.
    if (work_tree_of(record.store).value_or("") != record.root) return NotRestored::folder_unavailable;
    const Deadline deadline = Deadline::in(kTime);
    auto files = git::PrivateStore::open(
        {.folder = record.store, .index = record.store + "/index", .work_tree = record.root}, deadline,
        cancel);
    if (!files) return NotRestored::folder_unavailable;
    // tend_checkpoint_store() drops the refs of old turns, after which their objects may be
    // pruned. Without this ref the turn's contents can't be counted on.
    const auto kept = files->named("turn/" + record.id + "/before");
    if (!kept || kept->empty()) return NotRestored::expired;
    return Restore(*files, *work_tree, record, mode).go(thread);
}

}  // namespace zelk::app
