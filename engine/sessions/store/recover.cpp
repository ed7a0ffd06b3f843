/*
 * Builds a new session from whatever can still be read of a damaged one, which is only read.
 * Recovery::copy goes through the old log at least twice: dry passes learn who the session was and
 * how many lines the result has, then a last pass writes the same lines into a staged copy. In
 * each pass read_all_left feeds the surviving lines to a Rescue, which closes and opens turns
 * where their own lines are gone, while BlobCheck lists the blobs that no longer fit. Children are
 * copied by the same method before their parent is published, and the destructor of Recovery
 * deletes what was published unless keep() was called.
 */
#include "engine/sessions/store/recover.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <optional>
#include <set>
#include <utility>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/copy_tree.h"
#include "base/sync/deadline.h"
#include "base/trace/trace.h"
#include "engine/sessions/store/blobs.h"
#include "engine/sessions/store/index.h"
#include "engine/sessions/store/staged_session.h"

namespace zelk::sessions {
namespace {

using Loss = RecoveredSession::Loss;

// Puts a log together again from the lines that are left: turns begin and end, and say where something is
// gone.
class Rescue {
public:
    Rescue(NewLines& lines, bool with_permissions) : lines_(lines), with_permissions_(with_permissions) {}

    // Of the session itself, not of one that it was forked from.
    const std::vector<ChildState>& children() const { return children_.children; }

    // Writes nothing yet: the notice comes with the next record that belongs to a turn, or in
    // finish(). Until a later permissions setting or a readable snapshot, the rules count as
    // doubtful, and the inputs accepted so far may have been delivered in the missing lines.
    void gap(uint64_t lines) {
        gap_ = true;
        rules_sure_ = false;
        if (state().inputs) doubtful_input_ = state().inputs->last_id;
        losses.push_back({.turn = turn_now(), .lines = lines});
    }

    Result<void> take(const LogLine& line, const Record& record) {
        if (auto* created = std::get_if<SessionCreated>(&record)) {
            origin = *created;
            return {};
        }
        // Goes first, ahead of the checks below that can drop a record, so that no child of the
        // session is forgotten with it.
        if (std::holds_alternative<ChildSpawned>(record) || std::holds_alternative<ChildFinished>(record))
            apply(children_, record, line.seq, 0, taken_over());
        if (auto* snapshot = std::get_if<Snapshot>(&record)) return this->snapshot(line, *snapshot);
        if (auto* setting = std::get_if<SettingChanged>(&record);
            setting && setting->key == SessionSettingKey::permissions) {
            // The newest setting replaces whatever was lost before it, so the doubt ends here,
            // also when the line itself is left out.
            rules_sure_ = true;
            if (!with_permissions_) return {};
        }
        if (is_of_lost_input(state(), record)) return {};
        if (std::holds_alternative<TurnStarted>(record)) {
            // A start while a turn is open means that the open turn's end was lost. The gap then
            // lies before this turn, which so gets no notice of it.
            if (state().open_turn) TRY(end_turn(line));
            gap_ = false;
            last_ = {};
        } else if (auto turn = turn_of(record)) {
            // A record of another turn shows the same. With turn 3 open and an item of turn 5
            // arriving, 3 gets its end, then a start for 5 is made up with the time and version of
            // that item.
            if (state().open_turn && state().open_turn != turn) TRY(end_turn(line));
            if (!state().open_turn) {
                // That turn has already ended in the new log, and a stray line must not open it
                // again. A pending notice stays pending for the next turn.
                if (*turn <= state().last_turn) return {};
                last_ = {};
                TRY(lines_.add(TurnStarted{*turn}, line.ts, line.version));
            }
            // The exchange clears the flag, so several gaps in a row give one notice.
            if (std::exchange(gap_, false)) TRY(say_lost(*turn, line));
        }
        if (auto* item = std::get_if<Item>(&record)) {
            // Remembered for the case that the line which really ends the turn is missing;
            // end_turn() and finish() then choose the end by it.
            if (item->type == "superseded") last_ = Last::superseded;
            if (item->type == "turn_end" || item->type == "interruption") last_ = Last::told;
        }
        return lines_.copy(line, &record);
    }
    Result<void> take_unknown(const LogLine& line) { return lines_.copy(line); }

    Result<void> finish(uint64_t now) {
        // The log ran out inside a turn. If its items had already told of the end, only the
        // closing line is missing and the turn counts as committed; otherwise it was cut off, with
        // a notice before the end if lines are gone.
        if (auto turn = state().open_turn; turn && last_ == Last::told) {
            TRY(lines_.add(TurnCommitted{*turn}, now));
        } else if (turn) {
            if (gap_) TRY(lines_.add(Item{"lines_lost", "{}", {}, *turn}, now));
            TRY(lines_.add(TurnInterrupted{InterruptReason::crash, *turn}, now));
        }
        // Whether these were delivered may be what is gone, and none may run twice.
        if (state().inputs)
            for (const OpenInput& input : std::vector(state().inputs->open))
                if (input.id <= doubtful_input_) TRY(lines_.add(InputWithdrawn{input.id}, now));
        return state().closed ? Result<void>() : lines_.add(Closed{}, now);
    }

    const SessionState& state() const { return lines_.state; }
    // The turn under way, counted by ends and not by turn ids: after four ended turns it is 5,
    // whatever id the fifth has.
    uint64_t turn_now() const { return state().ended_turns() + 1; }
    // Without any permissions in force there is nothing to mistrust, even after a gap.
    bool rules_in_doubt() const { return !rules_sure_ && state().setting(SessionSettingKey::permissions); }

    std::optional<SessionCreated> origin;
    std::vector<Loss> losses;

private:
    Result<void> say_lost(uint64_t turn, const LogLine& line) {
        return lines_.add(Item{"lines_lost", "{}", {}, turn}, line.ts, line.version);
    }

    // Its own end is gone.
    Result<void> end_turn(const LogLine& before) {
        // Picks the end that fits what the turn said last. Having said nothing of an end, it must
        // have lost lines, so the notice goes in while the turn is still open. A cancel that was
        // under way wins over a superseded answer, and both make it an interruption; in the other
        // cases the turn is committed.
        const uint64_t turn = *state().open_turn;
        if (last_ == Last::other) TRY(say_lost(turn, before));
        if (last_ == Last::superseded || state().cancelling)
            return lines_.add(
                TurnInterrupted{state().cancelling ? InterruptReason::cancel : InterruptReason::failed, turn},
                before.ts, before.version);
        return lines_.add(TurnCommitted{turn}, before.ts, before.version);
    }

    // Number of the last line that came from the session this one was forked from; 0 without a
    // fork, or when the first line is gone and nobody can tell.
    uint64_t taken_over() const { return origin && origin->forked_from ? origin->forked_from->seq : 0; }

    // It also knows the settings and children whose own lines are gone.
    Result<void> snapshot(const LogLine& line, const Snapshot& old) {
        // If the stored state can't be read, nothing is learned from it and the doubt about the
        // rules stays, but a new snapshot is still written below.
        if (auto stored = read_state(old.state_json)) {
            // Children already known keep what their own lines said; only unknown ones are taken
            // from here. A snapshot from the inherited part of the log is passed over, since its
            // children belong to the other session.
            for (ChildState& child : stored->state.children)
                if (line.seq > taken_over() && std::ranges::find(children_.children, child.id,
                                                                 &ChildState::id) == children_.children.end())
                    children_.children.push_back(std::move(child));
            for (size_t i = 0; i < kSettingCount; ++i) {
                const auto key = static_cast<SessionSettingKey>(i);
                const auto& value = stored->state.settings[i];
                // Only a value that differs from the rebuilt one becomes a line of its own. A
                // setting that the snapshot lacks is left as it stands.
                if (!value || value == state().settings[i]) continue;
                if (key == SessionSettingKey::permissions && !with_permissions_) continue;
                TRY(lines_.add(SettingChanged{key, *value, {}}, line.ts, line.version));
            }
            // The snapshot was made behind the gap, so a rule changed in the lost lines is in it.
            rules_sure_ = true;
        }
        // Made anew from the rebuilt state instead of copied: line numbers and offsets in the new
        // log are not those of the old one.
        auto added = lines_.add(Snapshot{state().last_seq, state_json(state()), state().compaction_offset},
                                line.ts, line.version);
        // A snapshot that is too large is simply left out, because the lines before it already
        // carry the same state.
        return added || added.error() == "TooLarge" ? Result<void>() : added;
    }

    // The caller owns these and has to keep them alive as long as the Rescue; their `state` is the
    // new log as it stands so far, and the decisions above are made on it.
    NewLines& lines_;
    SessionState children_;
    const bool with_permissions_;
    // `gap_`: a notice is still owed. `rules_sure_`: no lines have been lost since the permissions
    // were last known in full.
    bool gap_ = false, rules_sure_ = true;
    // Highest input id seen when the last gap began. With 7 here, an open input 6 is withdrawn at
    // the end and an open 9 stays.
    uint64_t doubtful_input_ = 0;
    enum class Last { other, told, superseded } last_{};  // what the open turn said of its end
};

// The old session, opened for reading. `size` is taken once, so that every pass covers the same
// bytes.
struct DamagedSession {
    Folder folder, blobs;
    Fd log;
    uint64_t size{};
};

Result<DamagedSession> open_damaged(SessionStore& store, std::string_view id) {
    DamagedSession source;
    source.folder = TRY(store.session(id));
    auto log = source.folder.file("log.jsonl", O_RDONLY);
    if (!log) return std::unexpected(part_error("log.jsonl", log.error()));
    source.log = *std::move(log);
    struct stat status{};
    if (::fstat(source.log.get(), &status) != 0) return std::unexpected(store_error(error_from_errno(errno)));
    source.size = static_cast<uint64_t>(status.st_size);
    // Not having this folder doesn't stop the recovery: `blobs` stays empty, and problem_of() then
    // reports each blob as missing.
    if (auto blobs = source.folder.folder("blobs")) source.blobs = *std::move(blobs);
    return source;
}

// A last line that was never finished was never promised to anybody; zeros stand where there were some.
Result<uint64_t> lines_lost_behind(const DamagedSession& source, uint64_t end) {
    // Counts line ends from `end` to the end of the file, and one more if the file ends in zeros.
    // Behind the last good line, "abc\n" followed by zeros makes 2, while "abc\ndef" makes 1,
    // because the torn "def" isn't counted.
    std::string piece(256 << 10, '\0');
    uint64_t lines = 0;
    while (end < source.size) {
        const size_t size = std::min<uint64_t>(piece.size(), source.size - end);
        const size_t got = TRY(read_at(source.log.get(), piece.data(), size, end, BadSectors::zeros));
        // The file is shorter than when it was opened; going on would loop forever.
        if (got == 0) return fail("Io");
        lines += static_cast<uint64_t>(std::count(piece.data(), piece.data() + got, '\n'));
        end += got;
        if (end == source.size && piece[got - 1] == '\0') ++lines;
    }
    return lines;
}

// Hands the rescue every line that is left; `taken` follows each.
Result<void> read_all_left(const DamagedSession& source, Rescue& rescue, uint64_t now,
                           const std::function<Result<void>(const Record*)>& taken) {
    constexpr uint32_t kNewestVersion = 2;
    // Bad sectors are read as zeros, so that they look like damage to be skipped and don't end the
    // reading with an error.
    LogReader reader(source.log.get(), 0, source.size, 1, BadSectors::zeros);
    uint64_t next = 1, end = 0;
    for (;;) {
        auto read = reader.next();
        // Only damage is stepped over. Any other error ends the recovery, since lines that could
        // be read another time would be left out for good.
        if (!read && read.error() != "Corrupt") return std::unexpected(read.error());
        if (!read || !*read) {  // the last line may stand right behind zeros
            bool more = TRY(reader.skip_damage());
            if (!more) break;
            continue;
        }
        const LogLine* line = &**read;
        // Refused, not skipped: the meaning of such a line isn't known here, and the copy would
        // lose it.
        if (line->version > kNewestVersion) return fail("UnsupportedVersion");
        // Line numbers show what is missing: if 12 follows 8, `next` is 9 and three lines are
        // gone.
        if (line->seq != next) rescue.gap(line->seq - next);
        next = line->seq + 1;
        end = line->offset + line->length;
        auto record = read_record(line->kind, line->members);
        // The line is there but its content can't be read, so it counts as one lost line. `next`
        // and `end` have already moved past it, so it isn't counted a second time.
        if (!record && record.error() == "BadBody") {
            rescue.gap(1);
            continue;
        }
        if (!record) return std::unexpected(record.error());
        TRY(*record ? rescue.take(*line, **record) : rescue.take_unknown(*line));
        TRY(taken(*record ? &**record : nullptr));
    }
    // Has to come before finish(), which puts the notice into a turn that is still open.
    if (uint64_t lost = TRY(lines_lost_behind(source, end))) rescue.gap(lost);
    TRY(rescue.finish(now));
    // Once more, for the lines that finish() added.
    return taken(nullptr);
}

// Empty: it is as it was written.
std::string_view problem_of(const Folder& blobs, const std::string& digest) {
    // A blob is named by the SHA-256 of its content, so hashing the file again shows whether it is
    // whole. The answers are literals and may be kept in a Loss without a copy.
    auto file = blobs ? blobs.file(digest, O_RDONLY) : fail("FileNotFound");
    if (!file) return file.error() == "FileNotFound" ? "missing" : "unreadable";
    Sha256 hash;
    std::string piece(256 << 10, '\0');
    for (;;) {
        ssize_t got = ::read(file->get(), piece.data(), piece.size());
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return "unreadable";
        if (got == 0) break;
        hash.add({piece.data(), static_cast<size_t>(got)});
    }
    return hex(hash.finish()) == digest ? "" : "not the bytes its name records";
}

// Reports each blob once, for the first record that names it, however many later ones need it too.
// The folder is held by reference and must outlive the check.
class BlobCheck {
public:
    explicit BlobCheck(const Folder& blobs) : blobs_(blobs) {}

    void check(const Record& record, uint64_t turn, std::vector<Loss>& losses) {
        std::string type;
        // What the loss is listed under: an item's own type, the word for a setting, or "user" for
        // an accepted input. Other records leave it empty.
        if (auto* item = std::get_if<Item>(&record)) type = item->type;
        if (auto* setting = std::get_if<SettingChanged>(&record)) type = word(setting->key);
        if (std::holds_alternative<InputAccepted>(record)) type = "user";
        for (const std::string& name : blobs_of(record)) {
            if (!seen_.insert(name).second) continue;
            const std::string_view problem = problem_of(blobs_, name);
            if (problem.empty()) continue;
            trace("session", "blob {} of turn {}: {}", name, turn, problem);
            losses.push_back({.turn = turn, .type = type, .blob = name, .problem = problem});
        }
    }

private:
    const Folder& blobs_;
    std::set<std::string> seen_;
};

// One recovery with all its children. `seen_` holds every session tried, `made_` the new ones
// already published, which are all taken back if a later step fails.
class Recovery {
public:
    Recovery(SessionStore& store, std::string_view workspace) : store_(store), workspace_(workspace) {}
    ~Recovery() {
        for (const std::string& id : made_) {
            (void)delete_session(store_, id);
            store_.remove_live_folders(id);
        }
    }
    void keep() { made_.clear(); }

    // `parent`: of a child's session, the new one's id.
    Result<RecoveredSession> copy(const std::string& id, const std::optional<std::string>& parent);

private:
    Result<void> copy_children(StagedSession& copy, const std::vector<ChildState>& children);

    SessionStore& store_;
    const std::string workspace_;
    const uint64_t now_ = static_cast<uint64_t>(wall_ms());
    std::set<std::string> seen_;
    std::vector<std::string> made_;  // and published
};

Result<RecoveredSession> Recovery::copy(const std::string& id, const std::optional<std::string>& parent) {
    // A session reached a second time, by a circle or as the child of two others, is refused. For
    // a child this means only that it stays behind.
    if (!seen_.insert(id).second) return fail("Corrupt");
    const DamagedSession source = TRY(open_damaged(store_, id));

    // Read once to learn what the first line must say: who this was, and how many lines come from there.
    struct Found {
        uint64_t lines{};
        bool rules_in_doubt{};
        std::optional<SessionCreated> origin;
    };
    auto look = [&](bool with_permissions) -> Result<Found> {
        NewLines lines;
        lines.state.last_seq = 1;
        lines.fork_seq = UINT64_MAX;
        Rescue rescue(lines, with_permissions);
        TRY(read_all_left(source, rescue, now_, [&](const Record*) -> Result<void> {
            // Dropping the text after each record keeps memory small, while the offset runs on as
            // if it had been written.
            lines.offset += lines.text.size();
            lines.text.clear();
            return {};
        }));
        // Asked after finish(), so a turn that was cut off already has its end.
        if (rescue.state().ended_turns() == 0) return fail("InvalidForkPoint");
        return Found{rescue.state().last_seq, rescue.rules_in_doubt(), rescue.origin};
    };
    Found found = TRY(look(true));
    // Leaving out the permissions changes the number of lines, so these are counted again. The
    // writing pass below must use the same choice, or the fork point in the first line would be
    // wrong.
    const bool with_permissions = !found.rules_in_doubt;
    if (!with_permissions) found = TRY(look(false));

    SessionCreated identity{.id = random_id(), .workspace = workspace_, .parent = parent};
    if (parent) {
        identity.role = SessionRole::child;
        identity.host = SessionHost::child;
    }
    // The workspace comes from the session's first line, else from the index, else from the
    // caller. The host is carried over only for a root session that is recovered by itself.
    if (found.origin) {
        identity.workspace = found.origin->workspace;
        if (!parent && found.origin->role == SessionRole::root) identity.host = found.origin->host;
    } else if (auto index = load_index(store_); index && index->find(id)) {
        identity.workspace = index->find(id)->workspace;
    }
    identity.forked_from = ForkOrigin{id, found.lines};

    auto copy = TRY(StagedSession::begin(store_, identity, now_, source.blobs));
    Rescue rescue(copy.lines(), with_permissions);
    BlobCheck blobs(source.blobs);
    // The same reading again, this time written out after each record. Blob losses go into the
    // rescue's own list and so stand between the lost lines in the order of the log.
    TRY(read_all_left(source, rescue, now_, [&](const Record* record) {
        if (record) blobs.check(*record, rescue.turn_now(), rescue.losses);
        return copy.write();
    }));
    RecoveredSession recovered{.id = copy.id(),
                               .turns = rescue.state().ended_turns(),
                               .permissions_dropped = !with_permissions,
                               .live_files_copied = copy_live_files(store_, id, copy.id()),
                               .losses = std::move(rescue.losses)};
    // Before publishing, so that the parent never appears without the lines about its children.
    TRY(copy_children(copy, rescue.children()));
    // Not in `made_` yet, so the destructor wouldn't remove the live folders copied above.
    if (auto published = copy.publish(); !published) {
        store_.remove_live_folders(copy.id());
        return std::unexpected(published.error());
    }
    made_.push_back(recovered.id);
    return recovered;
}

Result<void> Recovery::copy_children(StagedSession& copy, const std::vector<ChildState>& children) {
    for (const ChildState& child : children) {
        auto made = this->copy(child.id, copy.id());
        // A full disk would stop the other copies as well, so it ends everything. Any other
        // failure leaves out this child alone, and the parent's copy goes on.
        if (!made && lacks_room(made.error())) return std::unexpected(made.error());
        if (!made) {
            trace("session", "child {} stays behind: {}", child.id, made.error().name);
            continue;
        }
        // The new log names the child's copy by its new id, with the old work id. A child without
        // an outcome is ended as interrupted, because nothing runs on in a copy.
        TRY(copy.add(ChildSpawned{made->id, child.work_id, child.spawn_json}, now_));
        TRY(copy.add(ChildFinished{made->id, child.work_id, child.outcome.value_or(ChildOutcome::interrupted),
                                   child.finish_json},
                     now_));
    }
    // finish() has already closed the log; if the lines added here opened it again, it needs
    // another Closed.
    return copy.state().closed ? Result<void>() : copy.add(Closed{}, now_);
}

}  // namespace

bool copy_live_files(SessionStore& store, std::string_view from, const std::string& to) {
    constexpr int kDepth = 8;
    bool whole = true;
    for (std::string_view kind : {"terminal", "session-files"}) {
        auto left_out = [&](std::string_view name, const Error& why) {
            trace("session", "{} of {} not copied, {}: {}", kind, from, name, why.name);
            whole = false;
        };
        auto source = store.live_folder(kind, from, false);
        if (!source) {
            // No such folder means that the tools kept nothing there, which is no loss.
            if (source.error() != "FileNotFound") left_out(from, source.error());
            continue;
        }
        auto copy = store.live_folder(kind, to, true);
        if (!copy) {
            left_out(to, copy.error());
            continue;
        }
        // copy_tree() stands first on purpose: with `whole` in front, a failure with the first
        // kind would skip copying the second.
        whole = copy_tree(*source, *copy, kDepth, left_out) && whole;
    }
    return whole;
}

Result<RecoveredSession> recover_session(SessionStore& store, std::string_view id,
                                         std::string_view workspace) {
    Recovery recovery(store, workspace);
    auto recovered = TRY(recovery.copy(std::string(id), std::nullopt));
    // Reached only when the session and its children are done; an earlier return lets the
    // destructor take back the published copies.
    recovery.keep();
    return recovered;
}

}  // namespace zelk::sessions
