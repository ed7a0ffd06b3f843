/*
 * Writes a copied session into a staged folder and then shows it to everybody. begin() stages the
 * files and adds the identity; each add() puts a line into `lines_`, whose text goes to the log
 * once a mebibyte has gathered. publish() writes the rest and must come last, since it lets go of
 * the files.
 */
#include "engine/sessions/store/staged_session.h"

#include <utility>

#include "engine/sessions/store/index.h"

namespace zelk::sessions {

Result<StagedSession> StagedSession::begin(SessionStore& store, SessionCreated identity, uint64_t now,
                                           const Folder& blobs) {
    StagedSession staged(store, std::move(identity), now);
    staged.files_ = TRY(SessionFiles::stage(store, staged.id(), blobs ? &blobs : nullptr));
    if (staged.identity_.forked_from) staged.lines_.fork_seq = staged.identity_.forked_from->seq;
    TRY(staged.add(staged.identity_, now));
    return staged;
}

Result<void> StagedSession::write() {
    constexpr size_t kPiece = 1 << 20;
    return lines_.text.size() < kPiece ? Result<void>() : write_all_lines();
}

Result<void> StagedSession::write_all_lines() {
    TRY(files_->append(lines_.text));
    lines_.offset += lines_.text.size();
    lines_.text.clear();
    return {};
}

Result<void> StagedSession::add(const Record& record, uint64_t ts) {
    TRY(lines_.add(record, ts));
    return write();
}

Result<void> StagedSession::publish() {
    TRY(write_all_lines());
    // The contents are flushed before the rename and the new name after it, so two syncs are
    // needed.
    TRY(files_->sync());
    TRY(files_->publish());
    auto synced = files_->sync();
    // This lets go of the lock and the open files before the session is withdrawn or indexed.
    files_.reset();
    if (!synced) {
        (void)withdraw_session(*store_, id());
        return synced;
    }
    IndexEntry entry;
    entry.id = id();
    entry.opened[static_cast<size_t>(identity_.host)] = now_;
    if (auto fresh = entry_from_log(*store_, entry)) tell_index(*store_, {entry.id, *std::move(fresh)});
    return {};
}

}  // namespace zelk::sessions
