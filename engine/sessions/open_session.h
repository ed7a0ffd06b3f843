#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/sync/cancel.h"
#include "engine/conversation/turn.h"
#include "engine/sessions/records/turn_route.h"
#include "engine/sessions/store/blob_writer.h"

namespace zelk::sessions {

enum class SessionSettingKey : int;
struct SessionSelector {
    enum class Kind { create, by_id, latest_in_workspace, continue_last } kind{};
    std::string id, workspace, parent;  // by_id without a workspace: it goes on where it was last
    Surface host{};
};
struct ChildEntry {
    std::string id, work_id, outcome, spawn_data, finish_data;
};  // no outcome: open
struct LoadedSession {
    std::string workspace;  // where it works now
    std::string title;
    std::optional<ModelChoice> model_choice;
    History history;                       // from the last compaction on
    std::vector<UserContent> open_inputs;  // never delivered
    std::vector<uint64_t> lost_inputs;     // nor can these be read any more
    std::vector<ChildEntry> children;
    std::vector<ChildEntry> owed_reports;  // of work that ended, and that the conversation doesn't have
    bool broken_off{};                     // the last turn, by the end of its process: it may be gone on with
    unsigned crashes{};                    // how often that one was
    std::string damage;                    // what of the session is missing, for people; empty: nothing
    std::string recovery;  // what it had last noted as "recovery": 64 hexadecimal digits, or empty
};

// A stored session that this process works on. It holds the session's lock; any thread may call. Nothing is
// on disk before the first turn.
//
// Errors of opening: SessionNotFound, SessionBusy, OneOffSessionNotResumable (a child's),
// InvalidSessionFormat, UnsupportedSessionFormat, NoSavedSessions, NoReadableSessions, NoRememberedSession,
// LastSessionDamaged.
class OpenSession {
public:
    virtual ~OpenSession() = default;
    static Result<std::unique_ptr<OpenSession>> create_or_open(const SessionSelector&);
    static Result<std::string> find(const SessionSelector&);  // the id of the stored one that is meant
    // Before the process ends around turns that still run, those of children too: closes all that it has
    // open, as far as there is time. From then on no turn gets another end: TurnEndHeld.
    static void close_all(Deadline until);
    virtual const std::string& id() const = 0;
    // A program keeps the record (host_session.h). Nothing can be put into files, and no call runs that the
    // program must know of and doesn't.
    virtual bool kept_by_host() const { return false; }
    virtual bool saved() const { return true; }  // no: it had no turn yet, or found no room
    virtual Result<LoadedSession> load() = 0;
    // The history of load(), with what came since, while no turn is open. SessionPersistenceUnavailable: it
    // isn't all on disk.
    virtual Result<History> read_history() { return fail("SessionPersistenceUnavailable"); }
    virtual Result<void> save() { return {}; }  // what found no room; an error: not all is on disk

    // Its number; supersedes an open one. `extends`: the turn goes on with the one that load() found broken
    // off. That one leaves the history; this one has its steps as well.
    virtual Result<uint64_t> begin_turn(const UserContent&, bool extends,
                                        const Cancel& cancel = Cancel::never()) = 0;
    // Logs what is new before it returns. `so_far` is the turn from its start, or from where a compaction
    // cut it; the calls of its `assistant` are those that run now.
    virtual Result<void> record(const Turn& so_far, const TurnRoute& route = {},
                                const Cancel& cancel = Cancel::never()) = 0;
    // One call has ended while others of its step still run.
    virtual Result<void> record_result(const ToolResult&) { return {}; }
    // The rest; synced on return. The first turn that finds no room on the disk says so; it and those after
    // it are kept until there is some.
    virtual Result<void> end_turn(const Turn&) = 0;
    // A side item of the open turn: turn_yielded, recovery… and turn_cancelling, when the user stops it,
    // which waits for nothing.
    virtual Result<void> note(std::string_view type, std::string_view json) = 0;
    // The summary stands for what is before the first kept turn: its place among the history's turns, their
    // number for the open one. Of that turn, the first steps and steering messages go too.
    virtual Result<void> compact(const CompactedSummary&, size_t keep_turn, size_t keep_steps,
                                 size_t keep_steering) = 0;

    virtual Result<std::string> get(SessionSettingKey) const = 0;  // JSON; NotFound: never set
    virtual Result<void> set(SessionSettingKey, std::string_view json) = 0;
    virtual Result<void> add_usage(const UsageRecord&) = 0;
    // A prompt that waits for its turn, or to join one: should the process die before, load() has it among
    // the open inputs. The answer is the input_id with which it is delivered.
    virtual Result<uint64_t> accept_input(const UserContent&) = 0;
    virtual Result<void> withdraw_input(uint64_t input_id) = 0;
    virtual Result<void> note_child(const ChildEntry&) = 0;
    // Texts with names of their own, which read_output() takes as handles: "compacted-M12.txt".
    virtual Result<void> save_records(const std::vector<std::pair<std::string, std::string>>& records) = 0;
    virtual Result<Texts> record_names() = 0;
    virtual Result<void> read_records(
        const std::function<void(const std::string& name, const std::string& text)>&) = 0;
    virtual Result<std::string> put_blob(std::string_view bytes) = 0;  // its digest
    virtual Result<std::string> put_blob(BlobWriter writer) = 0;       // for what comes in pieces
    virtual Result<BlobWriter> blob_writer() const = 0;
    virtual Result<Shared> read_blob(std::string_view digest) = 0;
    virtual Result<std::string> blob_path(std::string_view digest) const = 0;  // for other programs to read
    virtual Result<std::string> save_output(std::string_view call_id,
                                            std::string_view text) = 0;  // its handle
    virtual Result<Shared> read_output(std::string_view handle) = 0;
    virtual Result<Fd> open_output(std::string_view handle) = 0;  // for one that may be huge
    virtual Result<void> close() = 0;                             // interrupts an open turn
};

}  // namespace zelk::sessions
