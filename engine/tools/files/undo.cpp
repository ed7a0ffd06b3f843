/*
 * Keeps the old text of changed files and puts it back, newest first. The caller takes the old
 * text with read_old before a change is made and hands it to note afterwards; undo then builds the
 * reverse change and makes it through commit_change like any other. An entry also marks what the
 * change left, and undo binds itself to that mark, so later work of others isn't overwritten. Past
 * 256 entries the oldest is dropped.
 */
#include "engine/tools/files/undo.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/file.h"
#include "base/trace/trace.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/files/commit_change.h"

namespace zelk::tools {
namespace {

constexpr size_t kMostEntries = 256, kSmall = 64 << 10;

// What a change is bound to that replaces nothing but what was left there; zeros when that is gone.
Digest digest_of(const std::string& path, const FileMark& left) {
    const auto text = read_file(path, kMaxFileSize);
    return text && quick_hash(*text) == left.content ? sha256(*text) : Digest{};
}

std::optional<mode_t> rights_of(const std::string& path) {
    struct stat status{};
    return ::lstat(path.c_str(), &status) == 0 ? std::optional(status.st_mode & 0777) : std::nullopt;
}

}  // namespace

FileChanges::Old FileChanges::read_old(const PreparedChange& change) {
    if (!change.before || change.unchanged) return std::string();
    auto text = read_file(change.path, kMaxFileSize);
    if (!text || sha256(*text) != change.before) return std::nullopt;  // the change won't be made either
    return *std::move(text);
}

void FileChanges::note(const PreparedChange& made, Old old, sessions::OpenSession* session) {
    // No old text means there is nothing to put back; an empty one is a new file and does get an
    // entry.
    if (!old || made.unchanged) return;
    Entry entry{.path = made.path,
                .left = FileMark::of(made.path, made.content),
                .created = !made.before,
                .rights = rights_of(made.path),
                .old = {},
                .blob = {}};
    // A text of 65'536 bytes still stays in memory, one of 65'537 goes to the session. Without a
    // session even a large one stays here.
    if (old->size() > kSmall && session) {
        auto blob = session->put_blob(*old);
        if (!blob) return trace("undo", "{} can't be taken back: {}", made.path, blob.error().name);
        entry.blob = *std::move(blob);
    } else {
        entry.old = *std::move(old);
    }
    std::lock_guard lock(mutex_);
    entries_.push_back(std::move(entry));
    if (entries_.size() > kMostEntries) entries_.pop_front();
}

FileChanges::Undone FileChanges::undo(sessions::OpenSession* session) {
    std::lock_guard lock(mutex_);
    if (entries_.empty()) return {};
    const Entry last = std::move(entries_.back());
    // Taken off before anything can fail, so an entry that can't be undone doesn't block those
    // before it.
    entries_.pop_back();
    Undone undone{.kind = Undone::Kind::failed, .path = last.path};
    auto way = walk_to(last.path);
    PreparedChange back{.path = last.path,
                        .places = {},
                        .before = digest_of(last.path, last.left),
                        .content = last.old,
                        .rights = last.rights,
                        .preview = {}};
    back.removes = last.created;
    // Asked before the next line moves the places out of way, as target() reads the last of them.
    if (way && !way->target()) back.before.reset();  // gone: nothing of anybody's is there
    if (way) back.places = std::move(way->places);
    if (way && last.created && !back.places.back().identity) {  // somebody has removed it already
        undone.kind = Undone::Kind::deleted;
    } else if (way) {
        bool whole = true;
        if (!last.blob.empty()) {
            const auto blob =
                session ? session->read_blob(last.blob) : std::unexpected(Error{"FileNotFound", {}});
            // Without its blob back.content is still empty, and committing that would empty the
            // file; so nothing is committed and the kind stays failed.
            whole = blob.has_value();
            if (blob) back.content = **blob;
        }
        const auto done = whole ? commit_change(back, Cancel::never())
                                : std::unexpected(CommitFailure{CommitFailure::Kind::io_failure, {}});
        if (done) undone.kind = last.created ? Undone::Kind::deleted : Undone::Kind::restored;
        if (!done) trace("undo", "undo_unavailable {}: {}", last.path, describe(done.error()));
        if (!done && done.error().kind == CommitFailure::Kind::stale_preimage)
            undone.kind = Undone::Kind::changed;
    }
    return undone;
}

Texts FileChanges::as_left() const {
    std::lock_guard lock(mutex_);
    Texts paths;
    for (const Entry& entry : entries_)
        if (entry.left.untouched(entry.path)) paths.push_back(entry.path);
    return paths;
}

void FileChanges::take_as_left(const Texts& left_before) {
    std::lock_guard lock(mutex_);
    for (const std::string& path : left_before) {
        // Only the newest entry of a path describes what is there now. An older one is compared
        // again once the newer is undone and its text is back.
        const auto last = std::find_if(entries_.rbegin(), entries_.rend(),
                                       [&](const Entry& entry) { return entry.path == path; });
        if (last == entries_.rend() || last->left.untouched(path)) continue;
        if (const auto content = read_file(path, kMaxFileSize)) last->left = FileMark::of(path, *content);
    }
}

}  // namespace zelk::tools
