/*
 * Makes a new session out of a stored one by cutting its log after a turn and copying the lines
 * into a staged session. fork_session checks the request, lets find_cut choose the byte range and
 * take_over copy it, then adds the copied children and the later settings and publishes. Children
 * go through the same two steps, but with their whole log, and are published before the session
 * that names them, so a failure has to delete them again. preview_fork uses the same cut but only
 * summarizes the source, without writing.
 */
#include "engine/sessions/store/fork.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/staged_session.h"

namespace zelk::sessions {
namespace {

struct Cut {  // what of a log is taken over: its lines from `start` to `end`, up to number `seq`
    uint64_t start{}, end{}, seq{};
};

struct Source {
    StoredLog log;
    Folder blobs;
};

// Both folder and log must open, but blobs need not: if their folder can't be opened, an empty
// Folder stands in and the fork goes on without them.
Result<Source> open_source(SessionStore& store, std::string_view id) {
    auto log = TRY(open_log(store, id));
    auto blobs = log.folder.folder("blobs");
    return Source{std::move(log), blobs ? *std::move(blobs) : Folder()};
}

// Of a child's log everything is taken over, of a session's only turns that ended.
enum class Until { end, turn_end };

// The first line is never part of a cut, since the new session gets its own; hence `start` lies
// behind it and numbers begin at 1. With turn_end, a given turn returns at its end line. 0 gives
// the empty cut, no turn gives the last end found, and a turn that is unknown or still runs gives
// InvalidForkPoint.
Result<Cut> find_cut(const Source& source, Until until, std::optional<uint64_t> turn = {}) {
    LogReader reader(source.log.file.get(), 0, source.log.end, 1);
    auto first = TRY(reader.next());
    if (!first || first->kind != "session_created") return fail("Corrupt");
    Cut none{first->length, first->length, 1};
    Cut all = none, ended = none;
    while (auto line = TRY(reader.next())) {
        all.end = line->offset + line->length;
        all.seq = line->seq;
        if (line->kind != "turn_committed" && line->kind != "turn_interrupted") continue;
        auto record = TRY(read_record(line->kind, line->members));
        std::optional<uint64_t> ends;
        if (auto* committed = std::get_if<TurnCommitted>(&*record)) ends = committed->turn;
        if (auto* interrupted = std::get_if<TurnInterrupted>(&*record)) ends = interrupted->turn;
        // `all` already includes this line, so the cut keeps the line that ends the turn.
        if (ends) ended = all;
        if (ends && turn == ends && until == Until::turn_end) return ended;
    }
    if (until == Until::end) return all;
    if (turn == 0u) return none;
    if (turn || ended.end == none.end) return fail("InvalidForkPoint");
    return ended;
}

// Lines keep their numbers, times and bytes; but a snapshot tells of the log it stands in.
Result<void> take_over(StagedSession& copy, const Source& source, const Cut& cut) {
    LogReader reader(source.log.file.get(), cut.start, cut.end, 2);
    NewLines& lines = copy.lines();
    while (auto line = TRY(reader.next())) {
        auto record = read_record(line->kind, line->members);
        if (!record) return record.error() == "BadBody" ? fail("Corrupt") : std::unexpected(record.error());
        // The snapshot is built anew from the state the copied lines have led to so far, because
        // the first line differs and with it offsets in the log. Its time and version are kept.
        if (*record && std::holds_alternative<Snapshot>(**record))
            TRY(lines.add(
                Snapshot{lines.state.last_seq, state_json(lines.state), lines.state.compaction_offset},
                line->ts, line->version));
        else
            TRY(lines.copy(*line, *record ? &**record : nullptr));
        TRY(copy.write());
    }
    return {};
}

Result<std::string> fork_child(SessionStore& store, const ForkRequest& request, const ForkChild& child,
                               const std::string& parent, uint64_t now) {
    auto source = TRY(open_source(store, child.id));
    Cut cut = TRY(find_cut(source, Until::end));
    auto copy = TRY(StagedSession::begin(store,
                                         {random_id(), request.workspace, SessionRole::child,
                                          SessionHost::child, parent, ForkOrigin{child.id, cut.seq}},
                                         now, source.blobs));
    TRY(take_over(copy, source, cut));
    // The copied child doesn't run, so a turn still open at the end of its log is interrupted
    // before the session is closed.
    if (auto open = copy.state().open_turn)
        TRY(copy.add(TurnInterrupted{InterruptReason::cancel, *open}, now));
    TRY(copy.add(Closed{}, now));
    TRY(copy.publish());
    return copy.id();
}

// What is allowed and which model answers are about now, not about the turn that was forked: the latest ones
// count.
Result<std::vector<SettingChanged>> later_choices(const Source& source, const Cut& cut) {
    std::vector<SettingChanged> last;
    LogReader reader(source.log.file.get(), cut.end, source.log.end, cut.seq + 1);
    while (auto line = TRY(reader.next())) {
        if (line->kind != "set") continue;
        auto record = TRY(read_record(line->kind, line->members));
        auto& setting = std::get<SettingChanged>(*record);
        if (setting.key != SessionSettingKey::permissions && setting.key != SessionSettingKey::prefs)
            continue;
        setting.blobs.clear();
        // Leaves at most one entry for each key, ordered by last change: permissions A, prefs B,
        // permissions C becomes prefs B, permissions C.
        std::erase_if(last, [&](const SettingChanged& before) { return before.key == setting.key; });
        last.push_back(std::move(setting));
    }
    return last;
}

// Runs before a log is opened, so a bad child id fails the request while nothing has been made
// yet. Texts need 1 to 4096 bytes of valid UTF-8; the limit counts bytes, not characters.
Result<void> check_request(const ForkRequest& request) {
    auto is_text = [](const std::string& text) {
        return !text.empty() && text.size() <= 4096 && is_utf8(text);
    };
    bool fits = is_session_id(request.source) && is_text(request.workspace);
    for (const ForkChild& child : request.children)
        fits = fits && is_session_id(child.id) && is_text(child.work_id);
    return fits ? Result<void>() : fail("InvalidArgument");
}

}  // namespace

Result<std::unique_ptr<DurableSession>> fork_session(std::shared_ptr<SessionStore> store,
                                                     const ForkRequest& request) {
    TRY(check_request(request));
    const uint64_t now = static_cast<uint64_t>(wall_ms());
    auto source = TRY(open_source(*store, request.source));
    Cut cut = TRY(find_cut(source, Until::turn_end, request.turn));

    auto copy = TRY(StagedSession::begin(*store,
                                         {random_id(),
                                          request.workspace,
                                          SessionRole::root,
                                          request.host,
                                          {},
                                          ForkOrigin{request.source, cut.seq}},
                                         now, source.blobs));
    TRY(take_over(copy, source, cut));
    std::vector<std::string> made;
    // In a lambda, so that a TRY that fails ends up in `finished` and the children made so far can
    // be deleted below.
    auto finished = [&]() -> Result<void> {
        for (const ForkChild& child : request.children) {
            std::string id = TRY(fork_child(*store, request, child, copy.id(), now));
            // Noted before the parent's lines are added: if one of those fails, this child is
            // deleted too.
            made.push_back(id);
            TRY(copy.add(ChildSpawned{id, child.work_id, child.spawn_json}, now));
            TRY(copy.add(ChildFinished{id, child.work_id, child.outcome, child.finish_json}, now));
        }
        // Added only where the kept turns left another value, so a fork at the latest turn with no
        // later choices gets no extra lines.
        for (SettingChanged& choice : TRY(later_choices(source, cut)))
            if (copy.state().setting(choice.key) != choice.json) TRY(copy.add(std::move(choice), now));
        return copy.publish();
    }();
    if (!finished) {
        for (const std::string& id : made) (void)delete_session(*store, id);
        return std::unexpected(finished.error());
    }
    return DurableSession::reopen(std::move(store),
                                  {.id = copy.id(), .workspace = request.workspace, .parent = {}});
}

// Reads on behind the cut until a turn starts, so settings and child lines written between turns
// count as well. With turn 0 that is what stands between the first line and the first turn.
Result<LogSummary> preview_fork(SessionStore& store, std::string_view id, std::optional<uint64_t> turn) {
    if (!is_session_id(id)) return fail("InvalidArgument");
    auto source = TRY(open_source(store, id));
    const Cut cut = TRY(find_cut(source, Until::turn_end, turn));
    uint64_t end = cut.end;
    LogReader reader(source.log.file.get(), cut.end, source.log.end, cut.seq + 1);
    while (auto line = TRY(reader.next())) {
        if (line->kind == "turn_started") break;
        end = line->offset + line->length;
    }
    return summarize_log(source.log.file.get(), end);
}

}  // namespace zelk::sessions
