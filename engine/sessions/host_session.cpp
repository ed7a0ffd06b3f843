/*
 * Keeps one session's history and running turn in memory and reports changes as numbered events to
 * a RecordKeeper, which stands for the host. Public calls take the mutex, update that state and
 * let tell_history or tell build the event, and send hands it over and moves the cursor. What the
 * host already has is tracked by told_, replaced_ and the open turn's told, and these move only
 * after the keeper took an event, so refused news goes out again later. Events marked as barriers
 * can be waited for with confirmed, which gives up the mutex meanwhile. Settings stay in this
 * process, and blobs and outputs aren't stored at all.
 */
#include "engine/sessions/host_session.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/json/json.h"
#include "base/trace/trace.h"
#include "engine/sessions/load/history.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/sessions/records/pictures.h"
#include "engine/sessions/records/turn_items.h"

namespace zelk::sessions {
namespace {

constexpr int64_t kLastWait = 2000;
constexpr std::string_view kNoFiles = "SessionPersistenceUnavailable";

using Cause = TurnProgress::Cause;
using Action = TurnProgress::Action;

// What the turn's trouble with its model, as the agent notes it, means for who may go on with it.
struct Trouble {
    std::string_view word;
    Cause cause;
};
// Several words may share one cause, as "quota" and "daily_limit" do. A word that isn't listed
// falls back to response_interrupted in take_trouble.
constexpr Trouble kTroubles[] = {{"offline", Cause::connectivity_lost},
                                 {"dropped", Cause::network_interrupted},
                                 {"server", Cause::provider_unavailable},
                                 {"rate_limited", Cause::rate_limited},
                                 {"quota", Cause::rate_limited},
                                 {"daily_limit", Cause::rate_limited},
                                 {"too_long", Cause::request_limit_reached},
                                 {"sign_in", Cause::authentication},
                                 {"refused", Cause::authentication}};

// The calls of the running step that have no result yet.
std::vector<ToolCall> waiting_calls(const Turn& turn) {
    std::vector<ToolCall> calls = turn.assistant.tool_calls;
    if (turn.execution.tool_steps.empty()) return calls;
    const auto& results = turn.execution.tool_steps.back().tool_results;
    std::erase_if(calls, [&](const ToolCall& call) {
        return std::ranges::find(results, call.id, &ToolResult::call_id) != results.end();
    });
    return calls;
}

// With their bytes and the names that the host knows them by.
UserContent with_pictures(const UserContent& message) {
    UserContent whole = with_picture_bytes(message);
    for (ImageAttachment& image : whole.images)
        if (image.bytes && image.snapshot_sha256.empty()) image.snapshot_sha256 = sha256_hex(*image.bytes);
    return whole;
}

// The size check must come first, since std::equal with three iterators would read past the end of
// a shorter list. Equal lists pass, and so does an empty start.
bool starts_with(const auto& list, const auto& start) {
    return list.size() >= start.size() && std::equal(start.begin(), start.end(), list.begin());
}

class KeptByHost final : public OpenSession {
public:
    // The history handed in counts as known to the host, so told_ starts at its size. told_ must
    // stay declared after history_, because members are initialized in the order of their
    // declaration.
    KeptByHost(std::shared_ptr<RecordKeeper> keeper, HostedSession session)
        : keeper_(std::move(keeper)),
          about_(std::move(session)),
          cursor_(about_.cursor),
          history_(std::move(about_.history)),
          told_(history_.size()) {}
    // The qualified name settles at compile time which close runs. Its error has nowhere to go
    // from a destructor, so a caller who wants it must call close first.
    ~KeptByHost() override { (void)KeptByHost::close(); }

    const std::string& id() const override { return about_.id; }
    bool kept_by_host() const override { return true; }

    Result<LoadedSession> load() override {
        std::lock_guard lock(mutex_);
        LoadedSession loaded{.workspace = about_.workspace, .history = history_};
        if (auto shown = title_from(history_); shown.from_text) loaded.title = std::move(shown.title);
        return loaded;
    }

    // Starts a turn and returns its number once the host has confirmed it. An extending prompt
    // with the same text as the last, interrupted turn takes over that turn's execution instead of
    // starting from nothing.
    Result<uint64_t> begin_turn(const UserContent& prompt, bool extends, const Cancel& cancel) override {
        std::unique_lock lock(mutex_);
        // A turn left open by an earlier call is cleared at the host first. If that event is
        // refused, the old turn stays open here too.
        if (open_) TRY(send({.type = "turn_progress_cleared"}));
        open_.reset();
        Turn turn{.user = with_pictures(prompt)};
        const auto* last = history_.empty() ? nullptr : std::get_if<Turn>(history_.back().get());
        if (extends && last && last->interruption && last->user.text == prompt.text) {
            turn.execution = last->execution;
            history_.pop_back();
            // The host may already have the entry just removed, and an event for a single new
            // entry can't take it back. The flag makes tell_history send the whole history
            // instead.
            replaced_ = true;
        }
        open_.emplace(Open{.user = turn.user});
        TRY(tell_history());
        if (extends) TRY(send(resumed_event(0)));
        // Read after tell_history, which may raise the turn number, and before confirmed, which
        // lets other calls in while it waits.
        const uint64_t number = cursor_.turn;
        auto told = tell(turn, true);
        if (told) told = confirmed(lock, {}, cancel);
        if (!told) return std::unexpected(std::move(told).error());
        return number;
    }

    // A refused event comes again with the next one. Calls wait for it.
    Result<void> record(const Turn& so_far, const TurnRoute& route, const Cancel& cancel) override {
        std::unique_lock lock(mutex_);
        if (!open_) open_.emplace(Open{.user = with_pictures(so_far.user)});
        const std::vector<ToolCall> calls = waiting_calls(so_far);
        open_->route = route;
        auto told = tell(so_far, false);
        if (calls.empty()) {
            // With no call about to run, a refusal is only traced: open_->told didn't move, so the
            // next tell covers the same ground again.
            if (!told) trace("session", "the host doesn't take the turn: {}", told.error().name);
            return {};
        }
        // One call that must be known is enough to make the whole group wait for the host. Without
        // a must_know function no call does.
        const bool must_know = std::ranges::any_of(
            calls, [&](const ToolCall& call) { return about_.must_know && about_.must_know(call.name); });
        if (told) told = send(TRY(calls_event(calls, must_know)));
        if (!must_know) return {};
        // A refusal or a failed wait goes back to the caller here, so that the calls don't run
        // before the host knows of them.
        return told ? confirmed(lock, {}, cancel) : told;
    }

    Result<void> record_result(const ToolResult& result) override {
        std::lock_guard lock(mutex_);
        if (!open_) return {};
        return send(TRY(result_event(result, known_)));
    }

    Result<void> end_turn(const Turn& turn) override {
        // The ended turn joins the history before the host is told. If the event is refused, told_
        // stays behind and the next tell_history tries the entry again.
        std::lock_guard lock(mutex_);
        auto ended = std::make_shared<HistoryEntry>(turn);
        if (open_) std::get<Turn>(*ended).user = open_->user;  // with its pictures
        open_.reset();
        history_.push_back(std::move(ended));
        return tell_history();
    }

    Result<void> note(std::string_view type, std::string_view json) override {
        std::lock_guard lock(mutex_);
        if (!open_) return fail("NoOpenTurn");
        // Both kinds of barrier are only sent here. The wait is left to a later confirmed, at the
        // latest the one in close.
        if (type == "turn_cancelling") return send({.type = type, .version = 6, .barrier = true});
        if (type == "turn_yielded") return send({.type = type, .barrier = true});
        if (type == "assistant_running") {
            const auto item = TRY(json::Document::parse(std::string(json)));
            open_->answer = item["text"].text();
        } else if (type == "model_recovery") {
            const auto item = TRY(json::Document::parse(std::string(json)));
            take_trouble(item.root());
        } else {
            return {};
        }
        return tell_open();
    }

    // Puts the summary in place of all turns before keep_turn. That index counts turns alone,
    // without earlier summaries, which are dropped. From summary, A, B, C with keep_turn 1 and
    // keep_steps 2, the new history is the new summary, B without its start, and C.
    Result<void> compact(const CompactedSummary& summary, size_t keep_turn, size_t keep_steps,
                         size_t keep_steering) override {
        std::lock_guard lock(mutex_);
        History turns;
        for (const auto& entry : history_)
            if (std::holds_alternative<Turn>(*entry)) turns.push_back(entry);
        History kept = {std::make_shared<const HistoryEntry>(summary)};
        for (size_t i = keep_turn; i < turns.size(); ++i) {
            const auto& turn = std::get<Turn>(*turns[i]);
            // Only the first kept turn can lose its start. With both counts at 0 it stays whole,
            // and uncut turns share their entries with the old history.
            const bool cut = i == keep_turn && (keep_steps || keep_steering);
            kept.push_back(
                cut ? std::make_shared<const HistoryEntry>(without_start(turn, keep_steps, keep_steering))
                    : turns[i]);
        }
        history_ = std::move(kept);
        replaced_ = true;
        if (open_) open_->told.reset();  // from now on it may come without its start
        return tell_history();
    }

    Result<std::string> get(SessionSettingKey key) const override {
        std::lock_guard lock(mutex_);
        const auto found = settings_.find(key);
        return found == settings_.end() ? fail("NotFound") : Result<std::string>(found->second);
    }
    Result<void> set(SessionSettingKey key, std::string_view json) override {
        std::lock_guard lock(mutex_);
        settings_[key] = json;
        return {};
    }
    Result<void> add_usage(const UsageRecord&) override { return {}; }

    Result<uint64_t> accept_input(const UserContent& input) override {
        std::lock_guard lock(mutex_);
        // The number is used up only when the event was taken, so an input that was refused leaves
        // no gap.
        TRY(send(input_event(last_input_ + 1, input.text, !open_)));
        return ++last_input_;
    }
    Result<void> withdraw_input(uint64_t input_id) override {
        std::lock_guard lock(mutex_);
        return send(withdrawn_event(input_id));
    }
    Result<void> note_child(const ChildEntry&) override { return {}; }

    // Writes fail openly so that callers don't count on something that was never stored, while
    // listing and reading records succeed with nothing in them.
    Result<void> save_records(const std::vector<std::pair<std::string, std::string>>&) override {
        return fail(kNoFiles);
    }
    Result<Texts> record_names() override { return Texts(); }
    Result<void> read_records(const std::function<void(const std::string&, const std::string&)>&) override {
        return {};
    }
    Result<std::string> put_blob(std::string_view) override { return fail(kNoFiles); }
    Result<std::string> put_blob(BlobWriter) override { return fail(kNoFiles); }
    Result<BlobWriter> blob_writer() const override { return fail(kNoFiles); }
    Result<Shared> read_blob(std::string_view) override { return fail("NotFound"); }
    Result<std::string> blob_path(std::string_view) const override { return fail("NotFound"); }
    Result<std::string> save_output(std::string_view, std::string_view) override { return fail(kNoFiles); }
    Result<Shared> read_output(std::string_view) override { return fail("ResultHandleNotFound"); }
    Result<Fd> open_output(std::string_view) override { return fail("ResultHandleNotFound"); }

    // An open turn stays as it was told last: another process may go on with it.
    Result<void> close() override {
        std::unique_lock lock(mutex_);
        // Dropped without an event, unlike in begin_turn, which clears the old turn at the host.
        // Ended turns that the host still lacks are sent next.
        open_.reset();
        TRY(tell_history());
        if (!unconfirmed_) return {};
        // The wait is bounded by kLastWait. After a failed wait unconfirmed_ keeps its number, so
        // closing again, as the destructor does, waits again.
        return confirmed(lock, Deadline::in_ms(kLastWait), Cancel::never());
    }

private:
    // The point from which the next event may go on: the number of the last progress event, and
    // the content the host had by then.
    struct Told {  // of the open turn
        uint64_t seq{};
        WrittenTurn written;
        std::vector<TurnFileEntry> files;
    };
    struct Open {
        UserContent user;
        std::optional<Told> told;  // none: the next event has all of it
        TurnRecord rest;           // but for its long lists
        std::string answer;
        TurnRoute route;
        uint64_t tries{};
        Cause cause = Cause::response_interrupted;
        Action action{};
        TurnProgress::Calls calls{};
    };

    // Needs the mutex held. The event number goes up only after the keeper took the batch, so a
    // refused event's number is used again by the next one.
    Result<void> send(const TurnEvent& event) {
        TRY(keeper_->take(event_batch(about_.id, cursor_, event)));
        if (event.barrier) unconfirmed_ = cursor_.seq;
        ++cursor_.seq;
        return {};
    }

    // Others may go on meanwhile: a turn that waits can be cancelled.
    Result<void> confirmed(std::unique_lock<std::mutex>& lock, Deadline until, const Cancel& cancel) {
        const uint64_t seq = unconfirmed_;
        lock.unlock();
        auto waited = keeper_->wait_confirmed(seq, until, cancel);
        lock.lock();
        // Another call may have sent a newer barrier during the wait. If this one waited for 7 and
        // 9 has been sent since, 9 must remain to be confirmed.
        if (waited && unconfirmed_ == seq) unconfirmed_ = 0;
        if (!waited && waited.error() != "Cancelled")
            trace("session", "event {} isn't confirmed by the host: {}", seq, waited.error().name);
        return waited;
    }

    // What ended or changed since the host was told.
    Result<void> tell_history() {
        // A replaced history goes out as one event that covers all entries, so the loop below then
        // finds nothing left. The flag falls only after the send, or a refusal would lose the
        // change.
        if (replaced_) {
            const TurnEvent event = TRY(history_event(history_, known_));
            TRY(send(event));
            replaced_ = false;
            told_ = history_.size();
        }
        // One event for each entry, counted as soon as it is taken. If the third of four is
        // refused, the first two aren't sent again.
        for (; told_ < history_.size(); ++told_) {
            const HistoryEntry& entry = *history_[told_];
            const TurnEvent event = TRY(committed_event(entry, known_));
            TRY(send(event));
            ++cursor_.turn;
            if (const auto* turn = std::get_if<Turn>(&entry)) remember(*turn, 0);
        }
        return {};
    }

    // Reports the open turn, in full or as an addition to what the host has. open_ must be set.
    // The cause goes back to response_interrupted, which ends any trouble that take_trouble had
    // noted.
    Result<void> tell(const Turn& turn, bool barrier) {
        TRY(tell_history());
        Open& open = *open_;
        const TurnRecord& record = turn.execution;
        const auto waiting = waiting_calls(turn).size();
        open.rest = without_lists(record);
        open.answer = turn.assistant.text;
        open.tries = record.model_calls.size();
        open.cause = Cause::response_interrupted;
        // Waiting calls come first, then finished steps, then a begun answer. A turn with a step,
        // no waiting call and some answer text is thus confirmed and continuing_after_tool.
        open.calls = waiting                     ? TurnProgress::Calls::uncertain
                     : record.tool_steps.empty() ? TurnProgress::Calls::none
                                                 : TurnProgress::Calls::confirmed;
        open.action = waiting                      ? Action::reconciling_tool
                      : !record.tool_steps.empty() ? Action::continuing_after_tool
                      : !open.answer.empty()       ? Action::continuing_response
                                                   : Action::retrying_request;

        TurnProgress progress = progress_of(open);
        progress.record = &record;
        progress.steps = record.tool_steps.size();
        const auto& told = open.told;
        // An addition is possible only if the turn still begins with what was told. Told at event
        // 12 with 3 steps and 1 file, a turn now at 4 steps and 2 files names 12 and those old
        // counts. Otherwise after stays unset and the event stands for the whole turn.
        if (told && goes_on_from(turn, told->written) && starts_with(record.files, told->files))
            progress.after = {told->seq,
                              {told->written.steps.size(), told->files.size(), told->written.steering}};
        const TurnPart had = progress.after ? progress.after->had : TurnPart();
        if (!progress.after && turn.user.input_id)
            progress.inputs.push_back(std::to_string(turn.user.input_id));
        // Only steering that the host hasn't had adds its input here, and an input_id of 0 is
        // passed over.
        for (size_t i = had.steering; i < record.steering.size(); ++i)
            if (uint64_t input = record.steering[i].input_id)
                progress.inputs.push_back(std::to_string(input));

        TurnEvent event = TRY(progress_event(progress, cursor_, known_));
        event.barrier = barrier;
        // Kept before the send, which moves the cursor on to the next number.
        const uint64_t seq = cursor_.seq;
        TRY(send(event));
        open.told = Told{seq, all_of(turn), record.files};
        remember({.user = open.user, .execution = record}, had.steps);
        return {};
    }

    // Only what stands beside the turn's lists is new.
    Result<void> tell_open() {
        if (!open_->told) return {};
        TurnProgress progress = progress_of(*open_);
        // rest has none of the long lists, so the counts of what the host had are left at zero,
        // while steps still gives the full number told before.
        progress.record = &open_->rest;
        progress.steps = open_->told->written.steps.size();
        progress.after = {open_->told->seq, {}};
        const uint64_t seq = cursor_.seq;
        const TurnEvent event = TRY(progress_event(progress, cursor_, known_));
        TRY(send(event));
        // Later events must follow this one, but the told content is unchanged. After a tell at 12
        // and this event at 13, the next tell names 13 with the counts from 12.
        open_->told->seq = seq;
        return {};
    }

    // The result points at open.user, so it must be turned into an event before the open turn is
    // changed or dropped.
    TurnProgress progress_of(const Open& open) const {
        return {.cause = open.cause,
                .action = open.action,
                .calls = open.calls,
                .number = cursor_.turn,
                .user = &open.user,
                .answer = open.answer,
                .route = open.route,
                .tries = open.tries};
    }

    static TurnRecord without_lists(const TurnRecord& record) {
        return {.context_notes = record.context_notes,
                .runtime_context = record.runtime_context,
                .toolbox_menu = record.toolbox_menu,
                .toolbox_menu_hash = record.toolbox_menu_hash,
                .toolbox_noted_hash = record.toolbox_noted_hash,
                .toolbox_noted_compactions = record.toolbox_noted_compactions,
                .turn_effort = record.turn_effort,
                .effort_update = record.effort_update,
                .turn_summary = record.turn_summary};
    }

    void take_trouble(json::Value item) {
        const std::string_view state = item["state"].text(), word = item["cause"].text();
        const auto* known = std::ranges::find(kTroubles, word, &Trouble::word);
        open_->cause = known == std::end(kTroubles) ? Cause::response_interrupted : known->cause;
        // The state outweighs the word: "failed" with "offline" gives connectivity_lost but
        // paused. "waiting" with "offline" waits for the connection, and "waiting" with "server"
        // is retrying_request.
        open_->action = state == "need_user" || state == "failed" ? Action::paused
                        : state == "waiting" && word == "offline" ? Action::waiting_for_connectivity
                                                                  : Action::retrying_request;
    }

    // From now on the host has these pictures.
    void remember(const Turn& turn, size_t first_step) {
        for (const ImageAttachment& image : turn.user.images)
            if (image.bytes) known_.insert(image.snapshot_sha256);
        const auto& steps = turn.execution.tool_steps;
        for (size_t i = first_step; i < steps.size(); ++i)
            for (const ToolResult& result : steps[i].tool_results)
                for (const ToolImage& image : result.images)
                    if (image.base64 && result.image_handle.empty()) known_.insert(image.blob);
        known_.erase("");
    }

    const std::shared_ptr<RecordKeeper> keeper_;
    // Its history has been moved out and its cursor is only the starting point; history_ and
    // cursor_ hold the current ones.
    HostedSession about_;
    mutable std::mutex mutex_;  // of all below
    EventCursor cursor_;
    uint64_t unconfirmed_ = 0;  // the last event that must be; 0: none
    KnownPictures known_;
    History history_;
    size_t told_;            // so many of its entries does the host have
    bool replaced_ = false;  // none of them as they are now
    // Empty between turns. tell, tell_open and take_trouble use it unchecked, so their callers
    // must make sure that a turn is open.
    std::optional<Open> open_;
    std::map<SessionSettingKey, std::string> settings_;  // for this process only
    uint64_t last_input_ = 0;
};

}  // namespace

std::unique_ptr<OpenSession> open_hosted_session(std::shared_ptr<RecordKeeper> keeper,
                                                 HostedSession session) {
    // A session that comes without an id gets a random one here, before the constructor takes it
    // over, as its events are sent under that id.
    if (session.id.empty()) session.id = random_id();
    return std::make_unique<KeptByHost>(std::move(keeper), std::move(session));
}

}  // namespace zelk::sessions
