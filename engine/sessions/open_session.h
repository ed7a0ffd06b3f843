#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "engine/conversation/turn.h"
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
    std::string title, language = "und";
    std::optional<ModelChoice> model_choice;
    UsageRecord usage;
    History history;                       // from the last compaction on
    std::vector<UserContent> open_inputs;  // never delivered
    std::vector<ChildEntry> children;
    bool broken_off{};     // the last turn, by the end of its process: it may be gone on with
    unsigned crashes{};    // how often that one was
    std::string damage;    // what of the session is missing, for people; empty: nothing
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
    ~OpenSession();
    static Result<std::unique_ptr<OpenSession>> create_or_open(const SessionSelector&);
    const std::string& id() const;
    Result<LoadedSession> load();
    // What load() will have at the end of its history, where that is long: to be shown meanwhile. Else none.
    Result<History> load_last_turns();
    // All turns of the session, also those that compactions took out of the conversation: for people.
    Result<History> load_all_turns();

    // Its number; supersedes an open one. `extends`: the turn goes on with the one that load() found broken
    // off. That one leaves the history; this one has its steps as well.
    Result<uint64_t> begin_turn(const UserContent&, bool extends);
    // Logs what is new before it returns. `so_far` is the turn from its start, or from where a compaction
    // cut it; the calls of its `assistant` are those that run now.
    Result<void> record(const Turn& so_far);
    Result<void> end_turn(const Turn&);  // the rest; synced on return
    // A side item of the open turn: turn_yielded, recovery… and turn_cancelling, when the user stops it.
    Result<void> note(std::string_view type, std::string_view json);
    // The summary stands for what is before the first kept turn: its place among the history's turns, their
    // number for the open one. Of that turn, the first steps and steering messages go too.
    Result<void> compact(const CompactedSummary&, size_t keep_turn, size_t keep_steps, size_t keep_steering);

    Result<std::string> get(SessionSettingKey) const;  // JSON; NotFound: never set
    Result<void> set(SessionSettingKey, std::string_view json);
    Result<void> add_usage(const UsageRecord&);
    // A prompt that waits for its turn, or to join one: should the process die before, load() has it among
    // the open inputs. The answer is the input_id with which it is delivered.
    Result<uint64_t> accept_input(const UserContent&);
    Result<void> withdraw_input(uint64_t input_id);
    Result<void> note_child(const ChildEntry&);
    // Texts with names of their own, which read_output() takes as handles: "compacted-M12.txt".
    Result<void> save_records(const std::vector<std::pair<std::string, std::string>>& records);
    Result<void> read_records(const std::function<void(const std::string& name, const std::string& text)>&);
    Result<std::string> put_blob(std::string_view bytes);  // its digest
    Result<std::string> put_blob(BlobWriter writer);       // for what comes in pieces
    Result<BlobWriter> blob_writer() const;
    Result<Shared> read_blob(std::string_view digest);
    Result<std::string> save_output(std::string_view call_id, std::string_view text);  // its handle
    Result<Shared> read_output(std::string_view handle);
    Result<Fd> open_output(std::string_view handle);  // for one that may be huge
    Result<void> close();                             // interrupts an open turn

private:
    struct State;
    explicit OpenSession(std::unique_ptr<State> state);
    std::unique_ptr<State> state_;
};

}  // namespace zelk::sessions
