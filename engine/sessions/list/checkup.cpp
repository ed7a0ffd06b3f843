/*
 * Checks whether sessions can be saved, whether one session's log and blobs are complete, and
 * whether tool folders have outlived their sessions. The first writes and removes a small file,
 * the second only reads, and the third deletes if asked to. Before a deletion, each doubt counts
 * for keeping: a missing or empty store, an unclear lookup, a young folder. Results are mostly
 * counts, and the ids and digests behind them go to the trace.
 */
#include "engine/sessions/list/checkup.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <set>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/file.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/log/line.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/index.h"

namespace zelk::sessions {
namespace {

constexpr int64_t kDayMs = 24 * 60 * 60 * 1000;
constexpr size_t kTriedBytes = 4096;  // less may find room where a turn doesn't

// Piece by piece: earlier versions kept outputs that are larger than what the store takes today.
bool is_whole(const Folder& blobs, const std::string& digest) {
    // A blob's name is the digest of its contents, so hashing it 1 MiB at a time is enough to
    // check it, without holding a large one in memory.
    const auto file = blobs.file(digest, O_RDONLY);
    if (!file) return false;
    Sha256 hash;
    std::string piece(1 << 20, '\0');
    for (;;) {
        const ssize_t size = ::read(file->get(), piece.data(), piece.size());
        if (size < 0 && errno == EINTR) continue;
        // 0 is the end of the file, where the digests are compared. A failed read counts as not
        // whole.
        if (size <= 0) return size == 0 && hex(hash.finish()) == digest;
        hash.add(std::string_view(piece).substr(0, static_cast<size_t>(size)));
    }
}

// The digest comes from a log and becomes a file name, so its form is checked first. Without
// `deep` a regular file of that name is enough, even if its contents are damaged.
bool is_there(const Folder& blobs, const std::string& digest, bool deep) {
    if (!is_digest(digest)) return false;
    if (deep) return is_whole(blobs, digest);
    const auto status = blobs.status(digest);
    return status && S_ISREG(status->st_mode);
}

// The store doesn't know it, nor did an earlier version leave it to be converted.
bool is_gone(SessionStore& store, const Folder& old, const std::string& id) {
    // Only a clear NotFound counts as gone. A session that fails to open otherwise, or an old
    // folder that can't be looked up, is taken to exist.
    const auto session = store.session(id);
    return !session && session.error() == "NotFound" && !old.exists(id).value_or(true);
}

}  // namespace

Result<void> try_to_save(SessionStore& store) {
    const auto root = store.root();
    if (!root && root.error() == "NotFound") return {};
    const Folder& folder = *TRY(root);
    // The random part keeps two checks at the same time from using one file.
    const std::string name = ".try-" + random_hex(8);
    auto saved = replace_file(folder, name, std::string(kTriedBytes, '\n'));
    // The check fails too if the file can't be removed again.
    if (saved) saved = folder.remove_file(name);
    return saved ? saved : std::unexpected(store_error(saved.error()));
}

Checkup check_session(SessionStore& store, const std::string& id, const CheckupOptions& options) {
    // `seen` has each digest looked up once, however many records name it; with `deep` that saves
    // reading a blob again.
    std::set<std::string> seen, lost;
    Checkup found;
    // An error ends only this function, so the losses found before it are still reported.
    auto read = [&]() -> Result<void> {
        const StoredLog log = TRY(open_log(store, id));
        // A missing blobs folder isn't an error by itself, but then every blob that the log names
        // is lost.
        const auto blobs = log.folder.folder("blobs");
        LogReader lines(log.file.get(), 0, log.end, 1);
        while (auto line = TRY(lines.next())) {
            if (options.stop && options.stop()) {
                found.cut_short = true;
                break;
            }
            auto record = TRY(read_record(line->kind, line->members));
            if (!record) continue;
            for (const std::string& blob : blobs_of(*record))
                if (seen.insert(blob).second && !(blobs && is_there(*blobs, blob, options.deep)))
                    lost.insert(blob);
        }
        return {};
    }();
    if (!read) trace("session", "{} can't be read to its end: {}", id, read.error().name);
    for (const std::string& blob : lost) trace("session", "{} has no blob {}", id, blob);
    // Stopping leaves the loop without an error, so this is true for a check that was cut short as
    // well.
    found.reads = read.has_value();
    found.lost_parts = lost.size();
    // Once something is lost, the stop no longer matters to the result, and only the loss is
    // reported.
    found.cut_short = found.cut_short && lost.empty();
    return found;
}

Result<OrphanFolders> look_for_orphans(SessionStore& store, int64_t now_ms, bool remove,
                                       const std::function<bool()>& stop) {
    OrphanFolders orphans;
    // "/x/sessions/v2" gives "/x", the folder in which the kinds below lie.
    const std::string home = store.path().substr(0, store.path().rfind("/sessions/"));
    const auto state = Folder::open(home);
    const auto old = old_sessions(store);
    if (!state || !old) {
        const Error& error = state ? old.error() : state.error();
        // If either folder is missing, there is nothing to compare and the result is empty, not an
        // error.
        return error == "FileNotFound" ? Result<OrphanFolders>(orphans) : std::unexpected(error);
    }
    // Without a store, or in one as empty as a disk that isn't mounted, every session only looks gone.
    const auto sessions = Folder::open(store.path());
    if (!sessions && sessions.error() != "FileNotFound") return std::unexpected(sessions.error());
    if (!sessions || TRY(sessions->names()).empty()) return orphans;
    for (std::string_view kind : {"terminal", "session-files", "monitors"}) {
        const auto all = state->folder(kind, Folder::Mode::require_private);
        if (!all && all.error() == "FileNotFound") continue;
        if (!all) return std::unexpected(Error{all.error().name, std::string(kind)});
        for (const std::string& id : TRY(all->names())) {
            if (stop()) return orphans;
            // A name has to be valid as an old id and as a present one, since is_gone looks it up
            // in both places.
            if (!is_old_id(id) || !is_session_id(id)) continue;
            const auto status = all->status(id);
            if (status && !S_ISDIR(status->st_mode)) continue;
            if (!is_gone(store, *old, id)) continue;
            // Without a status the age is unknown, so it isn't touched. It counts as not removed
            // even when nothing was to be removed.
            if (!status) {
                ++orphans.not_removed;
                continue;
            }
            // The age is that of the folder's own last change. At 23 hours it stays, and so does
            // one dated in the future, whose age is negative.
            if (now_ms - static_cast<int64_t>(modified_ms(*status)) < kDayMs) {
                trace("session", "{}/{} is too young to go", kind, id);
                continue;
            }
            if (!remove) {
                ++orphans.removable;
                continue;
            }
            const auto removed = all->remove_tree(id);
            trace("session", "{}/{}: {}", kind, id, removed ? "removed" : removed.error().name);
            ++(removed ? orphans.removed : orphans.not_removed);
        }
    }
    return orphans;
}

}  // namespace zelk::sessions
