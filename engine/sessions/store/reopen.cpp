#include "engine/sessions/store/reopen.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "base/json/writer.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/index.h"

namespace zelk::sessions {
namespace {

constexpr uint32_t kNewestVersion = 2;

Result<void> check_request(const ReopenRequest& request) {
    bool fits = is_session_id(request.id) && request.workspace.size() <= 4096 && is_utf8(request.workspace) &&
                (!request.parent || is_session_id(*request.parent));
    return fits ? Result<void>() : fail("InvalidArgument");
}

// The last line before `end`; Corrupt when it can't be read.
Result<LogLine> last_line(int file, uint64_t end) {
    BackwardLogReader reader(file, end);
    auto line = TRY(reader.previous());
    if (!line) return fail("Corrupt");
    return LogLine{line->offset, line->length, line->seq, line->ts, line->version, {}, {}};
}

// Where the log's good lines end. Only its very end may be torn: half a line, or one whose bytes never all
// reached the disk.
Result<uint64_t> sound_end(int file, uint64_t size) {
    uint64_t end = TRY(last_line_end(file, size));
    auto last = last_line(file, end);
    if (!last && last.error() == "Corrupt" && end == size && end > 0) {
        end = TRY(last_line_end(file, end - 1));
        last = last_line(file, end);
    }
    auto line = TRY(std::move(last));
    if (line.version > kNewestVersion) return fail("UnsupportedVersion");
    if (line.offset > 0) {
        auto before = TRY(last_line(file, line.offset));
        if (before.seq + 1 != line.seq) return fail("Corrupt");
    }
    return end;
}

// Another process may have thrown the session away while this one waited for its lock.
bool still_there(SessionStore& store, std::string_view id, const Folder& folder) {
    struct stat ours{};
    auto root = store.root();
    auto named = root ? (*root)->status(id) : std::unexpected(root.error());
    return named && ::fstat(folder.fd(), &ours) == 0 && identity_of(*named) == identity_of(ours);
}

}  // namespace

Result<ReopenedFiles> reopen_files(SessionStore& store, const ReopenRequest& request) {
    TRY(check_request(request));
    auto folder = TRY(store.session(request.id));
    auto lock = FileLock::take(folder, "lock", Deadline::in_ms(request.lock_wait_ms));
    if (!lock) return lock.error() == "LockBusy" ? fail("Busy") : std::unexpected(store_error(lock.error()));
    if (!still_there(store, request.id, folder)) return fail("NotFound");

    auto log = folder.file("log.jsonl", O_RDWR);
    if (!log)
        return log.error() == "FileNotFound" ? fail("Corrupt") : std::unexpected(store_error(log.error()));
    struct stat status{};
    if (::fstat(log->get(), &status) != 0) return std::unexpected(store_error(error_from_errno(errno)));
    const uint64_t size = static_cast<uint64_t>(status.st_size);

    auto read = [&]() -> Result<ReopenedFiles> {
        uint64_t end = TRY(sound_end(log->get(), size));
        ReopenedFiles reopened;
        reopened.summary = TRY(summarize_log(log->get(), end, true));
        const SessionCreated& origin = reopened.summary.origin;
        if (reopened.summary.version > kNewestVersion) return fail("UnsupportedVersion");
        if (origin.id != request.id) return fail("Corrupt");
        if (origin.parent && origin.parent != request.parent) return fail("ChildSession");
        if (end < size) {
            if (::ftruncate(log->get(), static_cast<off_t>(end)) != 0) return fail_errno(errno);
            trace("session", "{}: {} torn bytes cut off", request.id, size - end);
        }
        reopened.files =
            std::make_unique<SessionFiles>(std::move(folder), *std::move(lock), *std::move(log), end);
        return reopened;
    }();
    if (read) return read;
    trace("session", "{} not opened for writing: {}", request.id, read.error().name);
    for (std::string_view kept : {"Corrupt", "UnsupportedVersion", "ChildSession"})
        if (read.error() == kept) return read;
    return std::unexpected(store_error(read.error()));
}

std::vector<Record> owed_turn_end(const SessionState& state) {
    if (!state.open_turn) return {};
    return {TurnInterrupted{state.cancelling ? InterruptReason::cancel : InterruptReason::crash,
                            *state.open_turn}};
}

std::vector<Record> owed_child_ends(SessionStore& store, const SessionState& state) {
    std::vector<Record> ends;
    for (const ChildState& child : state.children) {
        if (!child.open) continue;
        auto folder = store.session(child.id);
        bool stands = folder && folder->exists("log.jsonl").value_or(false);
        ends.push_back(ChildFinished{
            child.id, child.work_id, stands ? ChildOutcome::interrupted : ChildOutcome::lost, {}});
    }
    return ends;
}

std::vector<Record> owed_workspace(const LogSummary& summary, std::string_view workspace) {
    if (workspace.empty() || current_workspace(summary.origin, summary.state) == workspace) return {};
    return {SettingChanged{
        SessionSettingKey::workspace, json::quoted(workspace, json::Writer::Style::store), {}}};
}

}  // namespace zelk::sessions
