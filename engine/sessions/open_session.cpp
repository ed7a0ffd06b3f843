/*
 * Gives front ends a session to work with on top of a durable log. create_or_open makes or reopens
 * the log and wraps it in a LoggedSession, which enters itself in a list through which close_all
 * reaches it. load rebuilds the conversation, and turns then pass from begin_turn through record
 * to end_turn by way of a TurnRecorder. turns_ follows the history as the owner holds it, so that
 * a compaction can say where the kept part begins in the log. Turns that found no room on the disk
 * wait in memory and go first at the next write.
 */
#include "engine/sessions/open_session.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <future>
#include <mutex>

#include "base/files/file.h"
#include "base/files/resolve_path.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/sessions/legacy/side_files.h"
#include "engine/sessions/list/diagnosis.h"
#include "engine/sessions/list/pages.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/load/owed_reports.h"
#include "engine/sessions/load/rebuild.h"
#include "engine/sessions/records/documents.h"
#include "engine/sessions/records/turn_recorder.h"
#include "engine/sessions/store/compaction_records.h"
#include "engine/sessions/store/index.h"
#include "engine/sessions/store/saved_outputs.h"
#include "engine/sessions/store/usage.h"

namespace zelk::sessions {
namespace {

// Tells both who is noted as having opened a session and whose last session continue_last looks
// for.
constexpr auto kHosts = enum_table<Surface, SessionHost>({{Surface::interactive, SessionHost::app},
                                                          {Surface::ask, SessionHost::ask},
                                                          {Surface::acp, SessionHost::acp},
                                                          {Surface::libzelk, SessionHost::sdk},
                                                          {Surface::subagent, SessionHost::child}});

// Empty and absent are one in the log. load turns an absent text back into an empty one.
std::optional<std::string> text_or_none(const std::string& text) {
    return text.empty() ? std::nullopt : std::optional(text);
}

// As the front ends know it, with what they tell people.
Error opening_error(std::string_view id, const Error& error) {
    // Several causes may share a name: front ends don't learn whether a line, a body or a
    // conversation frame was bad.
    constexpr std::pair<std::string_view, std::string_view> kNames[] = {
        {"Busy", "SessionBusy"},
        {"ChildSession", "OneOffSessionNotResumable"},
        {"Corrupt", "InvalidSessionFormat"},
        {"BadBody", "InvalidSessionFormat"},
        {"InvalidConversationFrame", "InvalidSessionFormat"},
        {"UnsupportedVersion", "UnsupportedSessionFormat"},
        {"NotFound", "SessionNotFound"}};
    // Asked with the error as it came, before its name is changed below. Where there is no text
    // for it, the error's own is kept.
    std::string text = unopenable_text(id, error);
    if (text.empty()) text = error.text;
    for (auto& [from, to] : kNames)
        if (error == from) return {to, std::move(text)};
    return {error.name, std::move(text)};
}

// Settings are stored as JSON, so a title stands there in quotes and with escapes. One that is
// missing or can't be parsed gives an empty text.
std::string string_setting(const SessionState& state, SessionSettingKey key) {
    const auto& json = state.setting(key);
    if (!json) return {};
    auto document = json::Document::parse(*json);
    return document ? std::string(document->root().text()) : std::string();
}

// The state keeps no more of an open input than its number and place, so the prompt itself is
// fetched from the log. The offset has to be the beginning of an InputAccepted line; another
// record there is refused.
Result<UserContent> read_input(const DurableSession& session, uint64_t offset) {
    auto log = TRY(session.read_log(offset));
    auto line = TRY(log.next());
    if (!line) return fail("InvalidSessionFormat");
    auto record = TRY(read_record(line->kind, line->members));
    auto* accepted = record ? std::get_if<InputAccepted>(&*record) : nullptr;
    if (!accepted) return fail("InvalidSessionFormat");
    UserContent content{.text = std::move(accepted->text), .input_id = accepted->id};
    for (InputImage& image : accepted->images) {
        ImageAttachment& loaded =
            content.images.emplace_back(ImageAttachment{.id = image.id,
                                                        .path = std::move(image.path),
                                                        .media_type = std::move(image.media_type),
                                                        .snapshot_path = std::move(image.snapshot_path),
                                                        .snapshot_sha256 = std::move(image.snapshot_sha256)});
        // An image listed among the blobs has its bytes beside the log. The others keep the path
        // of their snapshot and are left without bytes here.
        if (std::ranges::count(accepted->blobs, loaded.snapshot_sha256) == 0) continue;
        if (auto bytes = session.read_blob(loaded.snapshot_sha256)) {
            loaded.bytes = std::make_shared<const std::string>(std::move(*bytes));
            // For such an image accept_input stored a mere name as the snapshot's path. With the
            // bytes loaded it is emptied again, which is the form accept_input knows. If the blob
            // can't be read, the name stays.
            loaded.snapshot_path.clear();
        }
    }
    return content;
}

// An empty text means that nothing is missing. Otherwise the sentences are joined into one
// paragraph, in the order of the checks.
std::string damage_text(const DurableSession& session, unsigned lost_parts) {
    std::vector<std::string> texts;
    if (const uint64_t turns = session.lost_turns())
        texts.push_back((turns == 1 ? "This session's last turn is"
                                    : "The last " + std::to_string(turns) + " turns of this session are") +
                        " missing: its log is shorter than it was.");
    if (session.lost_lines())
        texts.push_back(
            "Part of this session's last turn is missing: it was damaged, or not on disk yet when the "
            "computer stopped. All else is there.");
    if (lost_parts)
        texts.push_back(std::to_string(lost_parts) +
                        (lost_parts == 1 ? " picture or long text" : " pictures or long texts") +
                        " of this session can't be read any more.");
    return join(texts, " ");
}

// What this process has open, whoever works on it.
struct AllOpen {
    std::mutex mutex;  // held while they are closed: none goes meanwhile
    // Not owned: the constructor of a LoggedSession enters it and the destructor takes it out.
    std::vector<OpenSession*> sessions;
    // Read by end_turn without the mutex, hence atomic.
    std::atomic<bool> closing = false;
};
AllOpen& all_open() {
    static auto& all = *new AllOpen;  // threads may still close theirs while the process ends
    return all;
}

// What touches turns_, waiting_ or the recorder holds mutex_. Plain appends, such as those for
// settings and children, and the reading of blobs go straight to session_ without it, so they
// don't wait for a turn that is being written.
class LoggedSession final : public OpenSession {
public:
    explicit LoggedSession(std::unique_ptr<DurableSession> session)
        : session_(std::move(session)), recorder_(*session_) {
        // Entered last, when all members are ready, because close_all may call close on it at once
        // from another thread.
        std::lock_guard lock(all_open().mutex);
        all_open().sessions.push_back(this);
    }
    ~LoggedSession() override {
        (void)close();
        // close has let go of mutex_ by now. close_all takes the list's mutex first and mutex_
        // second, so holding them here the other way round could leave both threads waiting for
        // each other.
        std::lock_guard lock(all_open().mutex);
        std::erase(all_open().sessions, this);
    }
    const std::string& id() const override;
    bool saved() const override { return session_->saved(); }
    Result<LoadedSession> load() override;
    Result<History> read_history() override;
    Result<void> save() override;

    Result<uint64_t> begin_turn(const UserContent&, bool extends, const Cancel& cancel) override;
    Result<void> record(const Turn& so_far, const TurnRoute& route, const Cancel& cancel) override;
    Result<void> end_turn(const Turn&) override;
    Result<void> note(std::string_view type, std::string_view json) override;
    Result<void> compact(const CompactedSummary&, size_t keep_turn, size_t keep_steps,
                         size_t keep_steering) override;

    Result<std::string> get(SessionSettingKey) const override;
    Result<void> set(SessionSettingKey, std::string_view json) override;
    Result<void> add_usage(const UsageRecord&) override;
    Result<uint64_t> accept_input(const UserContent&) override;
    Result<void> withdraw_input(uint64_t input_id) override;
    Result<void> note_child(const ChildEntry&) override;
    Result<void> save_records(const std::vector<std::pair<std::string, std::string>>& records) override;
    Result<Texts> record_names() override;
    Result<void> read_records(
        const std::function<void(const std::string& name, const std::string& text)>&) override;
    Result<std::string> put_blob(std::string_view bytes) override;
    Result<std::string> put_blob(BlobWriter writer) override;
    Result<BlobWriter> blob_writer() const override;
    Result<Shared> read_blob(std::string_view digest) override;
    Result<std::string> blob_path(std::string_view digest) const override;
    Result<std::string> save_output(std::string_view call_id, std::string_view text) override;
    Result<Shared> read_output(std::string_view handle) override;
    Result<Fd> open_output(std::string_view handle) override;
    Result<void> close() override;

private:
    // Call with mutex_ held. Besides returning the history it sets turns_, first_words_ and
    // broken_off_, and begin_turn calls it for the last of these alone. A session that isn't saved
    // yet has an empty history.
    Result<StoredHistory> load_conversation() {
        StoredHistory history;
        if (session_->saved())
            history = TRY(load_history(session_->store(), session_->id(), session_->state()));
        turns_ = history.turns;
        if (auto shown = title_from(history.entries); shown.from_text) first_words_ = std::move(shown.title);
        broken_off_.reset();
        if (history.broken_off) {
            // A history that was broken off has that turn as its last entry, with its place at the
            // end of turns_.
            const Turn& last = std::get<Turn>(*history.entries.back());
            broken_off_ = {turns_.back().turn, history.crashes, last.user.text, all_of(last)};
        }
        return history;
    }

    // Ends the turn in the log and hands the recorder a title to write along with it, as long as
    // the session has none. Call with mutex_ held.
    Result<void> end(const Turn& turn) {
        std::vector<Record> beside;
        if (!session_->setting(SessionSettingKey::title)) {
            auto shown = title_from(turn.user);
            // Words from the history loaded earlier go before those of this turn, so the title is
            // that of the session's beginning.
            if (!first_words_.empty()) shown.title = first_words_;
            // The placeholder isn't stored, which leaves it to a later turn to give a title.
            if (shown.title != "Untitled session")
                beside.push_back(
                    SettingChanged{.key = SessionSettingKey::title,
                                   .json = json::quoted(shown.title, json::Writer::Style::store)});
        }
        return recorder_.end(turn, std::move(beside));
    }
    // Files of an earlier version's session keep the names by which the conversation knows them.
    Result<std::string> moved_file(std::string_view name) const {
        // The setting holds just the digest of a blob, and that blob maps old paths to digests.
        // For "a.txt" the keys tried are "tool-results/a.txt", then the same name in the other two
        // folders; the first that has a digest wins.
        const auto moved = session_->setting(SessionSettingKey::moved_files);
        if (!moved) return fail("ResultHandleNotFound");
        const auto setting = TRY(json::Document::parse(*moved));
        std::string map = TRY(session_->read_blob(setting["map"].text()));
        const auto files = TRY(json::Document::parse(std::move(map)));
        for (std::string_view folder : {"tool-results/", "logs/commands/", "artifacts/web-fetch/"})
            if (const std::string_view digest = files[std::string(folder).append(name)].text();
                !digest.empty())
                return std::string(digest);
        return fail("ResultHandleNotFound");
    }
    // How the recorder's turn stands in the log: its first number, and how many of its steps and
    // steering messages compactions have taken away.
    StoredHistory::Place place() const {
        return {recorder_.first_number(), recorder_.gone().steps, recorder_.gone().steering};
    }

    // The turns that found no room on the disk, in their order, before anything else is written.
    Result<void> write_waiting() {
        // Call with mutex_ held. A turn leaves the queue after it has been written, so a failure
        // keeps it and those behind it, in order, for the next attempt.
        while (!waiting_.empty()) {
            TRY(end(waiting_.front()));
            // The waiting turns are the tail of turns_: with 5 turns and 2 waiting, the front one
            // is at index 3. Its place is known for certain only now, and it has to be set before
            // pop_front changes the count.
            turns_[turns_.size() - waiting_.size()] = place();
            waiting_.pop_front();
        }
        return {};
    }

    // Stands before recorder_, which refers to it: members are built in this order and destroyed
    // in the reverse.
    const std::unique_ptr<DurableSession> session_;
    std::mutex accepting_;  // inputs get their numbers in order
    std::mutex mutex_;      // of all below: one writer at a time
    TurnRecorder recorder_;
    std::vector<StoredHistory::Place> turns_;  // the history as its owner has it
    std::string first_words_;  // of a session that had turns: the first may have died before it got a title
    // Set when the conversation is loaded and used up by the next begin_turn.
    std::optional<BrokenOffTurn> broken_off_;
    std::deque<Turn> waiting_;  // the last of `turns_`
};

}  // namespace

Result<std::string> OpenSession::find(const SessionSelector& selector) {
    using enum SessionSelector::Kind;
    SessionStore& store = *SessionStore::of_home();
    if (selector.kind == latest_in_workspace) return latest_session(store, selector.workspace);
    if (selector.kind == continue_last)
        return session_to_continue(store, selector.workspace, kHosts[selector.host]);
    // Given back as it came. Whether there is such a session turns out when it is reopened.
    return selector.id;
}

Result<std::unique_ptr<OpenSession>> OpenSession::create_or_open(const SessionSelector& selector) {
    using enum SessionSelector::Kind;
    before_durable_change();
    auto store = SessionStore::of_home();
    SessionHost host = kHosts[selector.host];
    auto opened = [](std::unique_ptr<DurableSession> session) {
        return std::make_unique<LoggedSession>(std::move(session));
    };
    // Naming a parent is what makes the new session a child.
    if (selector.kind == create)
        return opened(DurableSession::create(
            store, {.workspace = selector.workspace,
                    .host = host,
                    .role = selector.parent.empty() ? SessionRole::root : SessionRole::child,
                    .parent = text_or_none(selector.parent),
                    .id = selector.id}));

    // An error in finding the session keeps its own name; those of reopening get the front ends'
    // names below.
    const std::string id = TRY(find(selector));
    auto session = DurableSession::reopen(
        store,
        {.id = id, .workspace = to_valid_utf8(selector.workspace), .parent = text_or_none(selector.parent)});
    if (!session) return std::unexpected(opening_error(id, session.error()));
    // After the check, so that a session which couldn't be reopened isn't noted as opened.
    note_opened(*store, id, host);
    adopt_side_files(**session);
    return opened(std::move(*session));
}

void OpenSession::close_all(Deadline until) {
    // Set before any session is closed: from now on end_turn turns new ends away instead of
    // queueing for a lock.
    all_open().closing = true;
    // Shared with the closing thread, which may still be at work when this function has returned.
    auto done = std::make_shared<std::promise<void>>();
    auto closed = done->get_future();
    auto close = [done] {
        std::lock_guard lock(all_open().mutex);
        for (OpenSession* session : all_open().sessions)
            if (auto ended = session->close(); !ended)
                trace("session", "{} not closed well: {}", session->id(), ended.error().name);
        done->set_value();
    };
    auto thread = Thread::start("closing", close);  // a disk may hang
    // Without a thread the sessions are closed right here, and the deadline doesn't hold.
    if (!thread) return close();
    thread->detach();
    // Returns when all are closed or when time is up, whichever comes first. The detached thread
    // goes on with the rest as long as the process lives.
    closed.wait_until(until.at());
}

const std::string& LoggedSession::id() const { return session_->id(); }

Result<LoadedSession> LoggedSession::load() {
    std::lock_guard lock(mutex_);
    // One copy for all that follows, since inputs and settings may be appended meanwhile by
    // callers that don't hold mutex_.
    SessionState state = session_->state();
    LoadedSession loaded;
    loaded.workspace = current_workspace(session_->identity(), state);
    if (const auto& prefs = state.setting(SessionSettingKey::prefs)) {
        ModelChoice choice = TRY(read_model_choice(*prefs));
        if (choice.model != kImportedModel) loaded.model_choice = std::move(choice);
    }
    // When the inputs aren't known, neither open nor lost ones are reported.
    if (state.inputs)
        for (const OpenInput& open : state.inputs->open) {
            // One prompt that can't be read doesn't keep the session from opening. Its number is
            // reported as lost, so that its owner can still deal with it.
            if (auto input = read_input(*session_, open.offset)) {
                loaded.open_inputs.push_back(std::move(*input));
            } else {
                trace("session", "{}: an undelivered prompt is lost: {}", id(), input.error().name);
                loaded.lost_inputs.push_back(open.id);
            }
        }
    // A child that is open again has an empty outcome, even if it finished before. note_child
    // reads an empty outcome the same way, as a child at work.
    for (const ChildState& child : state.children)
        loaded.children.push_back({child.id, child.work_id,
                                   std::string(!child.open && child.outcome ? word(*child.outcome) : ""),
                                   child.spawn_json.value_or(""), child.finish_json.value_or("")});
    // Remembered until the damage text has been put together, to which the sentence about the
    // reports is then added. The rest of the session loads all the same.
    bool reports_lost = false;
    if (!loaded.children.empty()) {
        if (auto owed = owed_reports(*session_)) {
            loaded.owed_reports = std::move(*owed);
        } else {
            trace("session", "{}: no reports of subagents: {}", id(), owed.error().name);
            reports_lost = true;
        }
    }

    auto read = load_conversation();
    if (!read) return std::unexpected(opening_error(id(), read.error()));
    StoredHistory conversation = *std::move(read);
    loaded.history = std::move(conversation.entries);
    loaded.broken_off = conversation.broken_off;
    loaded.crashes = conversation.crashes;
    loaded.recovery = std::move(conversation.recovery);
    loaded.damage = damage_text(*session_, conversation.lost);
    if (reports_lost)
        loaded.damage += (loaded.damage.empty() ? "" : " ") +
                         std::string(
                             "zelk can't read this session's subagent reports because a line of its log is "
                             "damaged, so it delivered none of them. Run 'zelk doctor sessions' to check the "
                             "session.");
    // A stored title goes first, then words from the conversation. If there are none the title
    // stays empty.
    loaded.title = string_setting(state, SessionSettingKey::title);
    if (loaded.title.empty())
        if (auto shown = title_from(loaded.history); shown.from_text) loaded.title = std::move(shown.title);
    return loaded;
}

Result<History> LoggedSession::read_history() {
    std::lock_guard lock(mutex_);
    const auto missing = fail("SessionPersistenceUnavailable");
    // Waiting turns aren't in the log, so what could be read there would be shorter than what the
    // owner has.
    if (!session_->saved() || !waiting_.empty()) return missing;
    auto stored = load_history(session_->store(), session_->id(), session_->state());
    if (!stored) return std::unexpected(opening_error(id(), stored.error()));
    // Positions in this history have to match turns_, or a later compaction would cut in the wrong
    // place. Hence nothing is given when the counts differ or parts can't be read.
    if (stored->turns.size() != turns_.size() || stored->lost) return missing;
    return std::move(stored->entries);
}

Result<void> LoggedSession::save() {
    std::lock_guard lock(mutex_);
    // With turns in memory and no log on disk, success would be a false promise.
    if (!turns_.empty() && !session_->saved()) return fail("SessionPersistenceUnavailable");
    TRY(write_waiting());
    return session_->sync();
}

Result<uint64_t> LoggedSession::begin_turn(const UserContent& prompt, bool extends, const Cancel&) {
    std::lock_guard lock(mutex_);
    TRY(write_waiting());
    // The broken-off turn may not be known here, as it is used up by each beginning. Then the
    // conversation is read again, but only for a caller who wants to extend it.
    if (extends && !broken_off_) TRY(load_conversation());
    // Taken out even if it isn't extended: once another turn has begun, there is no going on with
    // the old one.
    auto before = std::exchange(broken_off_, {});
    // The prompt has to be the same text. With another one this becomes a turn of its own.
    extends = extends && before && before->prompt == prompt.text;
    uint64_t number = TRY(recorder_.begin(prompt, extends ? &*before : nullptr));
    // The extended turn is the last one in turns_, and end_turn will add it again as a whole: 4
    // places become 3, then 4. It waits until the recorder has begun, so a failure leaves the
    // places as they were.
    if (extends) turns_.pop_back();
    return number;
}

Result<void> LoggedSession::record(const Turn& so_far, const TurnRoute&, const Cancel&) {
    std::lock_guard lock(mutex_);
    TRY(write_waiting());
    return recorder_.record(so_far);
}

Result<void> LoggedSession::end_turn(const Turn& turn) {
    // Asked before the lock, because close may be holding that while a disk is slow. Nothing of
    // the turn is noted in this case.
    if (all_open().closing) return fail("TurnEndHeld");
    std::lock_guard lock(mutex_);
    // If an earlier turn still can't be written, this one isn't tried, which keeps the log in
    // order.
    auto ended = write_waiting();
    if (ended) ended = end(turn);
    // Added whether or not the writing worked, because the owner has the turn in its history
    // either way. For a waiting turn the place is provisional, and write_waiting replaces it.
    turns_.push_back(place());
    // Only a full disk is worth another attempt. The turn joins the end of both lists, so the
    // waiting ones remain the tail of turns_.
    if (!ended && lacks_room(ended.error())) waiting_.push_back(turn);
    return ended;
}

Result<void> LoggedSession::note(std::string_view type, std::string_view json) {
    // Goes to the log without mutex_, so that a wish to cancel doesn't wait for a record that is
    // being written.
    if (type == "turn_cancelling") {
        if (!session_->state().open_turn) return fail("NoOpenTurn");
        TRY(session_->append({TurnCancelling{}}));
        return {};
    }
    std::lock_guard lock(mutex_);
    TRY(write_waiting());
    return recorder_.note(type, json);
}

Result<void> LoggedSession::compact(const CompactedSummary& summary, size_t keep_turn, size_t keep_steps,
                                    size_t keep_steering) {
    std::lock_guard lock(mutex_);
    TRY(write_waiting());
    auto& turns = turns_;
    TurnRecorder& recorder = recorder_;
    CompactionRecord record{.summary = summary.summary,
                            .removed_turn_count = summary.removed_turns,
                            .compaction_count = summary.compaction_count};
    // Counts the turns that go, which makes it the index of the first one kept. More than there
    // are means all of them.
    keep_turn = std::min(keep_turn, turns.size());
    turns.erase(turns.begin(), turns.begin() + static_cast<ptrdiff_t>(keep_turn));
    // Tells the log where the kept part begins, in the log's own count. With all finished turns
    // gone and none open, no such place is set and the summary stands for everything so far.
    if (!turns.empty()) {
        StoredHistory::Place& first = turns.front();
        // The owner counts from what it still has, the log from the turn's beginning. If 2 steps
        // went earlier and 3 go now, the record says 5.
        first.steps_gone += keep_steps;
        first.steering_gone += keep_steering;
        record.keep_from_turn = first.turn;
        record.keep_tool_steps = first.steps_gone;
        record.keep_steering = first.steering_gone;
    } else if (recorder.is_open()) {
        // The cut lies inside the running turn, which isn't in turns_ yet. The recorder is told,
        // so that its own counts of what is gone keep up with the owner's.
        record.keep_from_turn = recorder.first_number();
        record.keep_tool_steps = recorder.gone().steps + keep_steps;
        record.keep_steering = recorder.gone().steering + keep_steering;
        recorder.compacted(record);
    }
    TRY(session_->append({Compacted{.json = compaction_json(record)}}));
    return {};
}

Result<std::string> LoggedSession::get(SessionSettingKey key) const {
    auto json = session_->setting(key);
    if (!json) return fail("NotFound");
    return std::move(*json);
}

Result<void> LoggedSession::set(SessionSettingKey key, std::string_view json) {
    TRY(session_->append({SettingChanged{.key = key, .json = std::string(json)}}));
    return {};
}

Result<void> LoggedSession::add_usage(const UsageRecord& used) {
    std::lock_guard lock(mutex_);
    // The qualifier is needed: without it the name would mean this method.
    return sessions::add_usage(*session_, used);
}

Result<uint64_t> LoggedSession::accept_input(const UserContent& input) {
    // A lock of its own, so that a prompt can be accepted while a turn is being written. It covers
    // both the look at last_id and the append; otherwise two callers could both see 7 and both
    // store 8.
    std::lock_guard lock(accepting_);
    const SessionState state = session_->state();
    // Without the last number no new one can be given.
    if (!state.inputs) return fail("InvalidTransition");
    InputAccepted accepted{.id = state.inputs->last_id + 1, .text = input.text};
    for (const ImageAttachment& image : input.images) {
        // What came without a file is kept beside the log; the path is only its name then.
        if (image.bytes && image.snapshot_path.empty())
            accepted.blobs.push_back(TRY(session_->put_blob(*image.bytes)));
        // An image without a path is stored under the name "image". Where there is no snapshot
        // path either, the same name fills that field.
        const std::string path = image.path.empty() ? "image" : image.path;
        accepted.images.push_back({image.id, path, image.media_type,
                                   image.snapshot_path.empty() ? path : image.snapshot_path,
                                   image.snapshot_sha256});
    }
    // Taken out first, as the record is moved away in the next step.
    const uint64_t id = accepted.id;
    TRY(session_->append({std::move(accepted)}));
    return id;
}

Result<void> LoggedSession::withdraw_input(uint64_t input_id) {
    TRY(session_->append({InputWithdrawn{input_id}}));
    return {};
}

Result<void> LoggedSession::note_child(const ChildEntry& child) {
    // No outcome yet means that the child has started.
    if (child.outcome.empty()) {
        TRY(session_->append({ChildSpawned{child.id, child.work_id, text_or_none(child.spawn_data)}}));
        return {};
    }
    // Looks for the value whose word matches. Text that matches none is refused, so the log gets
    // no outcome that couldn't be read back.
    for (ChildOutcome outcome : {ChildOutcome::ok, ChildOutcome::failed, ChildOutcome::cancelled,
                                 ChildOutcome::interrupted, ChildOutcome::lost}) {
        if (word(outcome) != child.outcome) continue;
        TRY(session_->append(
            {ChildFinished{child.id, child.work_id, outcome, text_or_none(child.finish_data)}}));
        return {};
    }
    return fail("InvalidArgument", "no outcome of a child: " + child.outcome);
}

Result<std::string> LoggedSession::put_blob(std::string_view bytes) { return session_->put_blob(bytes); }

Result<std::string> LoggedSession::put_blob(BlobWriter writer) {
    return session_->put_blob(std::move(writer));
}
Result<BlobWriter> LoggedSession::blob_writer() const { return session_->blob_writer(); }

Result<Shared> LoggedSession::read_blob(std::string_view digest) {
    return std::make_shared<const std::string>(TRY(session_->read_blob(digest)));
}

// The call's id has no part in this: the handle is made from the text alone.
Result<std::string> LoggedSession::save_output(std::string_view, std::string_view text) {
    return sessions::save_output([&](std::string_view bytes) { return session_->put_blob(bytes); }, text);
}

Result<void> LoggedSession::save_records(const std::vector<std::pair<std::string, std::string>>& records) {
    std::lock_guard lock(mutex_);
    return put_compaction_records(*session_, records);
}

Result<Texts> LoggedSession::record_names() {
    auto table = session_->setting(SessionSettingKey::compaction_records);
    // A session without the table has no records, which isn't an error.
    if (!table) return Texts();
    auto read = [&](std::string_view digest) { return session_->read_blob(digest); };
    Texts names;
    for (auto& [name, digest] : TRY(list_compaction_records(read, *table))) names.push_back(std::move(name));
    return names;
}

Result<void> LoggedSession::read_records(
    const std::function<void(const std::string& name, const std::string& text)>& see) {
    auto table = session_->setting(SessionSettingKey::compaction_records);
    if (!table) return {};
    auto read = [&](std::string_view digest) { return session_->read_blob(digest); };
    // Texts are read and shown one at a time. If one can't be read the rest is skipped, but `see`
    // has had those before it.
    for (const auto& [name, digest] : TRY(list_compaction_records(read, *table)))
        see(name, TRY(read(digest)));
    return {};
}

Result<Shared> LoggedSession::read_output(std::string_view handle) {
    auto read = [&](std::string_view digest) { return session_->read_blob(digest); };
    // These prefixes belong to the records of compactions and are looked up in their table alone.
    // Other handles are tried as saved outputs first and then as files of an earlier version's
    // session.
    if (handle.starts_with("compacted-") || handle.starts_with("result-source-")) {
        auto table = session_->setting(SessionSettingKey::compaction_records);
        auto digest = table ? find_compaction_record(read, *table, handle) : fail("NotFound");
        // Callers know a missing output by one name, wherever it was looked for. Other errors pass
        // as they are.
        if (!digest)
            return digest.error() == "NotFound" ? fail("ResultHandleNotFound")
                                                : std::unexpected(digest.error());
        return std::make_shared<const std::string>(TRY(read(*digest)));
    }
    auto output = sessions::read_output(read, handle);
    if (!output && output.error() == "ResultHandleNotFound") output = read(TRY(moved_file(handle)));
    if (!output) return std::unexpected(std::move(output).error());
    return std::make_shared<const std::string>(*std::move(output));
}

Result<std::string> LoggedSession::blob_path(std::string_view digest) const {
    // The descriptor has to stay open until the link under /proc/self/fd has been resolved, since
    // the link goes when it is closed. The path is returned as text and outlives it.
    const Fd file = TRY(session_->open_blob(digest));
    return real_path("/proc/self/fd/" + std::to_string(file.get()));
}

Result<Fd> LoggedSession::open_output(std::string_view handle) {
    const auto named = output_digest(handle);
    // Only an unknown handle leads on to the moved files; other errors end the search.
    if (!named && named.error() != "ResultHandleNotFound") return std::unexpected(named.error());
    const std::string digest = named ? std::string(*named) : TRY(moved_file(handle));
    auto file = session_->open_blob(digest);
    // A digest whose blob is gone counts as an unknown handle too.
    return file || file.error() != "NotFound" ? std::move(file) : fail("ResultHandleNotFound");
}

// May run more than once: by the owner, by close_all, and in the destructor each time.
Result<void> LoggedSession::close() {
    std::lock_guard lock(mutex_);
    // A last attempt for the turns that found no room.
    auto written = write_waiting();
    if (!waiting_.empty()) recorder_.give_up();  // it had ended: nobody is to be asked to go on with it
    auto closed = session_->close();
    // The log is closed even if that attempt failed, and its error is the one reported, because it
    // means lost turns.
    return written ? closed : written;
}

}  // namespace zelk::sessions
