/*
 * Opens a stored session for writing: takes its lock, makes sure that the folder is still the one
 * with that name, reads how the log ends and repairs that end, then hands folder, lock and log
 * over together. A torn tail is cut off in place, while a log with good lines behind missing ones
 * is written anew and put in the old one's place. The owed_ functions write nothing themselves;
 * they work out from the state which records the reopened log still needs.
 */
#include "engine/sessions/store/reopen.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/json/writer.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/index.h"
#include "engine/sessions/store/log_end.h"

namespace zelk::sessions {
namespace {

constexpr uint32_t kNewestVersion = 2;

// Runs before the id is used to open a folder. The workspace may have up to 4096 bytes, not
// characters.
Result<void> check_request(const ReopenRequest& request) {
    bool fits = is_session_id(request.id) && request.workspace.size() <= 4096 && is_utf8(request.workspace) &&
                (!request.parent || is_session_id(*request.parent));
    return fits ? Result<void>() : fail("InvalidArgument");
}

// The same log without the lines that are missing, in the old one's place: it is one or the other at every
// moment.
Result<Fd> replace_log(const Folder& folder, int old, const LogEnd& log) {
    constexpr std::string_view kName = "log.jsonl.new";
    // The name is fixed, so a file left by an attempt that was broken off would make O_EXCL fail.
    if (auto left = folder.remove_file(kName); !left && left.error() != "FileNotFound")
        return std::unexpected(left.error());
    Fd file = TRY(folder.file(kName, O_RDWR | O_CREAT | O_EXCL));
    auto written = [&]() -> Result<void> {
        std::string piece(1 << 20, '\0');
        for (uint64_t at = 0; at < log.whole;) {
            ssize_t got = ::pread(old, piece.data(), std::min<uint64_t>(piece.size(), log.whole - at),
                                  static_cast<off_t>(at));
            if (got < 0 && errno == EINTR) continue;
            // 0 means that the old log ends before `whole`; without this the loop would never end.
            if (got <= 0) return got < 0 ? fail_errno(errno) : fail("Io");
            TRY(write_all(file.get(), std::string_view(piece).substr(0, static_cast<size_t>(got))));
            at += static_cast<uint64_t>(got);
        }
        TRY(write_all(file.get(), log.rest));
        // The content has to be on disk before the rename, or a power failure could leave the
        // log's name on a file with pages missing. The folder is synced afterwards to make the new
        // name last.
        if (::fsync(file.get()) != 0) return fail_errno(errno);
        TRY(folder.rename(kName, "log.jsonl"));
        return folder.sync();
    }();
    // The caller must go on with this descriptor: the old one now belongs to a file that has no
    // name any more.
    if (written) return file;
    (void)folder.remove_file(kName);
    return std::unexpected(written.error());
}

// Another process may have thrown the session away while this one waited for its lock.
bool still_there(SessionStore& store, std::string_view id, const Folder& folder) {
    // Compares the folder found under the name now with the one opened before the wait. A lock in
    // a folder that was removed or replaced keeps nobody out of the new one. If either can't be
    // looked at, the session counts as gone.
    struct stat ours{};
    auto root = store.root();
    auto named = root ? (*root)->status(id) : std::unexpected(root.error());
    return named && ::fstat(folder.fd(), &ours) == 0 && identity_of(*named) == identity_of(ours);
}

// A backup may have brought it back readable for everybody.
void close_to_others(const Folder& folder) {
    // Takes away all rights of group and others and keeps the owner's: 0755 becomes 0700. A
    // failure is only traced and doesn't keep the session from opening.
    struct stat status{};
    if (::fstat(folder.fd(), &status) == 0 && status.st_mode & 0077 &&
        ::fchmod(folder.fd(), status.st_mode & 0700) != 0)
        trace("session", "others can read a session's folder: {}", error_from_errno(errno).name);
}

}  // namespace

Result<ReopenedFiles> reopen_files(SessionStore& store, const ReopenRequest& request) {
    TRY(check_request(request));
    auto folder = TRY(store.session(request.id));
    auto lock = take_lock(folder, "lock", Deadline::in_ms(request.lock_wait_ms));
    if (!lock)
        return lock.error() == "LockBusy" ? fail("Busy") : std::unexpected(part_error("lock", lock.error()));
    if (!still_there(store, request.id, folder)) return fail("NotFound");
    close_to_others(folder);
    // Without that folder no turn could be saved.
    if (auto blobs = folder.folder("blobs"); !blobs && blobs.error() != "FileNotFound")
        return std::unexpected(part_error("blobs", blobs.error()));

    // Opened and measured under the lock, so that no other process that honours it adds lines in
    // between.
    auto log = folder.file("log.jsonl", O_RDWR);
    if (!log) return std::unexpected(part_error("log.jsonl", log.error()));
    struct stat status{};
    if (::fstat(log->get(), &status) != 0) return std::unexpected(store_error(error_from_errno(errno)));
    const uint64_t size = static_cast<uint64_t>(status.st_size);

    auto read = [&]() -> Result<ReopenedFiles> {
        LogEnd end = TRY(read_log_end(log->get(), size));
        ReopenedFiles reopened;
        // All refusals come before the first change below, so a log that is turned down here stays
        // as it was.
        reopened.summary = TRY(summarize_log(log->get(), end.whole, true));
        const SessionCreated& origin = reopened.summary.origin;
        if (reopened.summary.version > kNewestVersion) return fail("UnsupportedVersion");
        // The log has to name the session whose folder it lies in.
        if (origin.id != request.id) return fail("Corrupt");
        // A child opens only for a request that names its parent.
        if (origin.parent && origin.parent != request.parent) return fail("ChildSession");
        if (!end.rest.empty()) {
            log = TRY(replace_log(folder, log->get(), end));
            trace("session", "{}: lines missing behind {}, {} bytes kept", request.id, end.whole,
                  end.rest.size());
            // The new file is the whole part plus the kept lines. The summary is made again
            // because those lines change the state.
            end.whole += end.rest.size();
            reopened.summary = TRY(summarize_log(log->get(), end.whole, true));
        } else if (end.whole < size) {
            // Otherwise the next line would be written right behind the torn bytes and be
            // unreadable together with them.
            if (::ftruncate(log->get(), static_cast<off_t>(end.whole)) != 0) return fail_errno(errno);
            trace("session", "{}: {} torn bytes cut off", request.id, size - end.whole);
        }
        reopened.lost_lines = end.lost;
        // The size before any cutting, not that of the log handed over.
        reopened.found_bytes = size;
        reopened.files =
            std::make_unique<SessionFiles>(std::move(folder), *std::move(lock), *std::move(log), end.whole);
        return reopened;
    }();
    if (read) return read;
    trace("session", "{} not opened for writing: {}", request.id, read.error().name);
    // These say something about the session itself and reach the caller unchanged; the others are
    // turned into errors of the store.
    for (std::string_view kept : {"Corrupt", "UnsupportedVersion", "ChildSession"})
        if (read.error() == kept) return read;
    return std::unexpected(store_error(read.error()));
}

// Nothing is owed without an open turn, even if `torn`. The notice stands before the interruption
// because it belongs inside the turn.
std::vector<Record> owed_turn_end(const SessionState& state, bool torn) {
    if (!state.open_turn) return {};
    std::vector<Record> owed;
    if (torn) owed.push_back(Item{"lines_lost", "{}", {}, *state.open_turn});
    owed.push_back(TurnInterrupted{state.cancelling ? InterruptReason::cancel : InterruptReason::crash,
                                   *state.open_turn});
    return owed;
}

std::vector<Record> owed_child_ends(SessionStore& store, const SessionState& state) {
    std::vector<Record> ends;
    for (const ChildState& child : state.children) {
        if (!child.open) continue;
        auto folder = store.session(child.id);
        // An open child whose log is still there was interrupted; if its folder or log is missing
        // or can't be checked, it counts as lost.
        bool stands = folder && folder->exists("log.jsonl").value_or(false);
        ends.push_back(ChildFinished{
            child.id, child.work_id, stands ? ChildOutcome::interrupted : ChildOutcome::lost, {}});
    }
    return ends;
}

std::vector<Record> owed_workspace(const LogSummary& summary, std::string_view workspace) {
    // An empty workspace means that the caller asks for no change, and the same one again needs no
    // line.
    if (workspace.empty() || current_workspace(summary.origin, summary.state) == workspace) return {};
    return {SettingChanged{
        SessionSettingKey::workspace, json::quoted(workspace, json::Writer::Style::store), {}}};
}

}  // namespace zelk::sessions
