/*
 * Replaces the older part of a session's history with a summary, either in the middle of a running
 * turn (compact_turn) or at the person's request (compact_session). Both go through run_and_tell,
 * which asks the hooks, runs one Compaction and reports the outcome. A Compaction reads the
 * history, plans a cut, has a model write notes on what is taken, fits them to the window, saves
 * the records and only then puts the new history in place. What must outlast one compaction, such
 * as records that couldn't be saved, is kept in the session's ContextMemory.
 */
#include "engine/agent/compaction/compact.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/compaction/budget.h"
#include "engine/agent/compaction/earlier.h"
#include "engine/agent/compaction/room.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/request_size.h"
#include "engine/agent/context/runtime_events.h"
#include "engine/agent/context/window_accounting.h"
#include "engine/agent/conversation/aside.h"
#include "engine/agent/conversation/persons_words.h"
#include "engine/agent/conversation/request_items.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/retry/supervisor.h"
#include "engine/agent/turn/start.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/sessions/load/turn_builder.h"
#include "engine/sessions/store/store.h"

namespace zelk::agent {
namespace {

using Why = CompactionOrder::Why;
using State = ContextCompaction::State;
using Event = RuntimeEventKind;
constexpr auto kWhy = enum_words<Why>(
    {{Why::asked, "manual"}, {Why::automatic, "automatic"}, {Why::overflow, "provider_overflow"}});

// The functions hold a reference to the store, so the store has to stay open for as long as the
// records are used.
SavedRecords records_of(sessions::OpenSession& store) {
    return {.save = [&store](const auto& records) { return store.save_records(records); },
            .names = [&store] { return store.record_names(); },
            .read = [&store](const std::string& name) -> Result<std::string> {
                return std::string(*TRY(store.read_output(name)));
            }};
}

// Good for a single run(): the steps pass state_ along, and some members are moved out on the way.
class Compaction {
public:
    Compaction(RunningTurn& turn, const CompactionOrder& order)
        : turn_(turn),
          session_(turn.session),
          order_(order),
          memory_(context_memory(session_)),
          budget_(window_of(turn), order.request_tokens, order.fixed_tokens, order.why == Why::overflow,
                  counted()),
          progress_([this](unsigned percent) { tell(State::noting, {}, percent); }) {
        if (auto* store = session_.files()) records_ = records_of(*store);
    }

    // What it took out of the turn that runs, once that is stored. Nothing: there was nothing to take.
    struct Taken {
        // How much was cut from the start of the running turn. Both stay 0 when the cut falls into
        // an earlier turn, and compact_turn then keeps the running one whole.
        size_t steps{}, steering{};
    };
    Result<std::optional<Taken>> run() {
        TRY(read_history());
        auto cut = TRY(plan());
        if (!cut) return std::nullopt;
        // A model's own block stands for the whole conversation, and bound reasoning can't follow
        // a summary. In both cases the cut is planned again with no tokens for kept turns.
        if (compacts_itself() || keeps_bound_reasoning(*cut))
            cut = plan_cut(turns_, turn_.order.begun, 0, budget_.usable);
        tell(State::started);
        auto work = taken_work(turns_, turn_.order.begun, *cut, state_);
        Folded folded;
        // Without a turn to take, what earlier compactions left is only made to fit.
        if (cut->takes_anything()) {
            state_.provider.reset();  // it stands for a conversation that ended earlier
            // Folding the earlier notes is left for when it is needed: only if the old state
            // together with notes of the usual size would outgrow the room beside the kept turns.
            if (estimate_tokens(compacted_conversation(with_usual_notes(state_, work))) > room_beside(*cut)) {
                folded = fold(state_);
                work = taken_work(turns_, turn_.order.begun, *cut, state_);  // it had copied some of that
            }
        }
        if (!work.empty()) TRY(note(work, folded));
        // A cancel that comes after the notes are written no longer stops the compaction. The
        // costly part is done, so it is logged and saved all the same.
        if (turn_.cancel.requested())
            note_event(
                {.detail = fmt::format("saving a finished compaction after a cancel origin={}", why())});
        // The order matters. fit_room may add a record and raise ledger_count, save writes the
        // records and sets the number of the open turn's last part, and publish stores the state
        // that refers to both. Publishing earlier would store IDs before their records were
        // written.
        fit_room(*cut);
        TRY(save(work, folded));
        TRY(publish(*cut));
        // turns_ ends with the running turn if one has begun. With two turns in history and a
        // running one, cut.turn 1 gives 1 + 1 < 3: the cut lies in history and nothing left the
        // running turn. With cut.turn 2 the cut is in the running turn itself.
        if (cut->turn + turn_.order.begun < turns_.size()) return Taken();
        return Taken{cut->steps, cut->steering};
    }

private:
    std::string_view why() const { return kWhy[order_.why]; }
    Calibration counted() const {
        // A count made for another model says nothing about this one's tokens, so an empty
        // Calibration takes its place.
        const bool same = memory_.counted.model == model_key(session_.route.model);
        return same ? memory_.counted.size : Calibration();
    }

    void tell(State state, std::string text = {}, unsigned percent = 0) {
        turn_.host.report(ContextCompaction{.state = state, .text = std::move(text), .percent = percent});
    }

    Result<void> read_history() {
        for (const auto& entry : session_.dialogue.history) {
            // A summary stands for what came before it, so the turns gathered so far are dropped
            // and only those behind the last summary remain.
            if (auto* summary = std::get_if<CompactedSummary>(entry.get())) {
                before_ = summary;
                turns_.clear();
            } else {
                turns_.push_back(&std::get<conversation::Turn>(*entry));
            }
        }
        if (turn_.order.begun) turns_.push_back(&turn_.log.record);
        if (before_) state_ = TRY(earlier_state(before_->summary, records_ ? &*records_ : nullptr));
        // Read from the earlier state now, because folding and the notes change state_ later.
        said_before_ = said_by_user(state_);
        state_.saved = records_.has_value();
        state_.highest = highest_numbers(state_);
        return {};
    }

    // Nothing: all of it may stay.
    Result<std::optional<CompactionCut>> plan() {
        if (turns_.empty() && !before_) return nothing_to_do();
        // The first round keeps recent turns within the budget. Only a request that is over the
        // window gets to the second round, which keeps none; otherwise the conversation is left as
        // it is.
        for (uint64_t most : {budget_.kept, uint64_t{0}}) {
            const CompactionCut cut = plan_cut(turns_, turn_.order.begun, most, budget_.usable);
            if (cut.takes_anything() && is_worth_it(cut)) return cut;
            if (!budget_.over_window) return nothing_to_do();
            if (most > 0)
                note_event({.kind = Event::retention_forced_zero,
                            .failed = true,
                            .detail = fmt::format("estimated_tokens={} kept_tokens={}",
                                                  budget_.request.value_or(0), most)});
        }
        // What earlier compactions left may be too much for another model's window.
        if (before_ &&
            estimate_tokens(compacted_conversation(state_)) > std::min(budget_.notes, left_in_window(0)))
            return CompactionCut{};
        // The request is over the window, yet there is no turn worth taking and the earlier notes
        // already fit. The caller gets no cut, which run() passes on as nothing taken.
        note_event({.kind = Event::retention_exhausted,
                    .failed = true,
                    .detail = fmt::format("estimated_tokens={}", budget_.request.value_or(0))});
        return std::nullopt;
    }

    std::optional<CompactionCut> nothing_to_do() const {
        note_event({.kind = Event::decision,
                    .detail = fmt::format("decision=no_op origin={} reason=nothing_to_compact", why())});
        return std::nullopt;
    }

    // Notes on a step or two cost more than they free.
    bool is_worth_it(const CompactionCut& cut) const {
        // Only an automatic compaction with room to spare and a known request size has to pay for
        // itself; when asked for or forced, it goes ahead.
        if (order_.why != Why::automatic || budget_.over_window || !budget_.request) return true;
        uint64_t stays = order_.fixed_tokens.value_or(0) + cut.kept_tokens;
        if (before_) stays += estimate_tokens(compacted_conversation(state_));
        // It has to free more than a twentieth of the request. Of 100000 tokens, 96000 that stay
        // free 4000, which is too little against 5000; 90000 that stay free 10000, which is
        // enough. The inner min keeps the difference from wrapping when more would stay than was
        // sent.
        return *budget_.request - std::min(*budget_.request, stays) > *budget_.request / 20;
    }

    Result<void> note(const std::vector<WorkTurn>& work, const Folded& folded) {
        note_event({.kind = Event::provider_start,
                    .detail = fmt::format("model={} turns={} earlier={} store={}", session_.route.model.model,
                                          work.size(), before_ != nullptr, records_.has_value())});
        // Gathers the person's own words for write_notes: those from the earlier state, the prompt
        // of each turn behind it, and the messages of the turns being taken. said_before_ is moved
        // out and can't be used again.
        Texts said = std::move(said_before_);
        for (const conversation::Turn* turn : turns_) said.push_back(turn->user.text);
        for (const WorkTurn& turn : work) std::ranges::move(turn.users(), std::back_inserter(said));
        const bool needed = budget_.over_window;
        const NotesOrder order{
            .state = state_,
            .turns = work,
            .earlier = folded.conversation,
            .earlier_summary = folded.summary,
            .said = std::move(said),
            .room = budget_.notes,
            .limit = budget_.question,
            .after_conversation = follows_conversation() ? budget_.free_room : std::nullopt,
            .needed = needed};
        // Waiting for a failing model is for when the conversation can't go on without notes, or
        // when the person asked and is there to see it. Otherwise the model gets an empty
        // WaitForModel.
        const bool waits = needed || order_.why == Why::asked;
        NotesModel model(turn_, order_.instructions, waits ? waiting() : WaitForModel(), progress_);
        auto next =
            write_notes(order, [&](const NotesQuestion& question) { return model.ask(question); }, progress_);
        // The model's own block is asked for after zelk's notes, which stand whether it comes or
        // not. If none comes, that is remembered, and compacts_itself() says no the next time.
        if (next && compacts_itself() && !turn_.cancel.requested()) {
            next->provider = model.compact_conversation();
            memory_.refuses_compaction |= !next->provider;
        }
        if (next && !model.trouble) memory_.notes_given_up = {};
        if (!next) {
            // Only a cancel is logged here, with the number of requests it cost. In either case
            // the error leaves run() before anything is saved or published, so the history stays
            // as it was.
            if (next.error() == "Cancelled")
                note_event({.detail = fmt::format("compaction cancelled; dropping its summary work "
                                                  "requests_sent={}",
                                                  model.asked)});
            return std::unexpected(std::move(next).error());
        }
        state_ = std::move(*next);
        note_event({.kind = Event::provider_completed,
                    .detail = fmt::format("model={} summaries={} shown_turns={} turns={} tools={} entries={} "
                                          "used={}",
                                          session_.route.model.model, model.asked, state_.turns.size(),
                                          state_.turn_count, state_.tool_count, state_.entries.size(),
                                          state_.used.size())});
        return {};
    }

    WaitForModel waiting() {
        if (!order_.wait) return {};
        return [this](const providers::ModelFailure& failure) -> Result<bool> {
            // The start of the turn and the kind of failure together name one wait. If it was
            // given up once, a later compaction in the same turn that fails in the same way
            // returns at once and doesn't wait all over again.
            const std::pair here(
                turn_.counts.summary.started_at_ms,
                failure_kind(failure, turn_.model.credential.source).value_or(TurnFailureKind::refused));
            if (memory_.notes_given_up == here) return false;
            // An error from the wait, such as a cancel or a changed route, leaves through TRY and
            // isn't remembered as given up.
            const bool again = TRY(order_.wait(failure));
            if (!again) memory_.notes_given_up = here;
            return again;
        };
    }

    // Some models make a block of their own of a conversation, which stands for all of it.
    bool compacts_itself() const {
        const ModelChoice& choice = session_.route.model;
        return choice.provider.kind == ProviderKind::gateway && !memory_.refuses_compaction &&
               (choice.model.starts_with("openai/") || choice.model.starts_with("anthropic/")) &&
               follows_conversation() && budget_.free_room;
    }

    // Reasoning that goes only with the conversation that it was thought in can't stay behind a summary.
    bool keeps_bound_reasoning(const CompactionCut& cut) const {
        // Looks only at what would stay: in the turn that is cut the steps from cut.steps on, and
        // in later turns the steps from 0 on. One bound replay is enough for run() to plan a cut
        // that keeps no turns.
        for (size_t i = cut.turn; i < turns_.size(); ++i) {
            const auto& steps = turns_[i]->execution.tool_steps;
            for (size_t s = i == cut.turn ? cut.steps : 0; s < steps.size(); ++s) {
                const auto& replay = steps[s].assistant.replay;
                if (!replay || !turn_.model.provider->binds_reasoning(replay->model)) continue;
                note_event({.detail = "kept turns hold reasoning that model=" + printable(replay->model) +
                                      " binds; zelk's summary keeps no turns"});
                return true;
            }
        }
        return false;
    }

    // Whether the draft is the conversation, as the model has it in its cache.
    bool follows_conversation() const {
        // Notes can be asked for behind the draft only if the draft carries the conversation; for
        // small talk, or before a draft has messages, free_room is of no use.
        return !turn_.order.small_talk && !turn_.draft.request.messages.empty();
    }

    // Beside what always goes along, and what was just said: a small window has no more for notes.
    uint64_t left_in_window(uint64_t kept) const {
        constexpr uint64_t kFrames = 64;
        // Without a known window or fixed part there is nothing to measure against, and the
        // maximum stands for no limit.
        if (!budget_.usable || !order_.fixed_tokens) return UINT64_MAX;
        uint64_t taken = *order_.fixed_tokens + kept + kFrames;
        if (turn_.order.begun) taken += estimate_tokens(turn_.log.record.user.text);
        // With 100000 usable, 20000 fixed, 5000 kept and no running turn, 25064 are taken. Of the
        // 74936 left, nine tenths are given out: 67437 after the division. The inner min makes an
        // overfull window give 0 and not a huge number.
        return (*budget_.usable - std::min(*budget_.usable, taken)) / 10 * 9;
    }

    // For all that stands in the place of the conversation.
    uint64_t room_beside(const CompactionCut& cut) const {
        // The maximum means no limit, so kept turns must not be taken off it.
        if (budget_.notes == UINT64_MAX) return UINT64_MAX;
        // Kept turns share the budget with the notes, but take at most half of it. Of 40000, turns
        // of 7200 leave 32800 and turns of 30000 still leave 20000. What the window really has
        // left can lower that further.
        return std::min(budget_.notes - std::min(budget_.notes / 2, cut.kept_tokens),
                        left_in_window(cut.kept_tokens));
    }

    void fit_room(const CompactionCut& cut) {
        // What the model was told at the start, and the toolbox menu, go into the state before the
        // copy below, so the whole version holds them too.
        if (turn_.draft.told.at_start) state_.runtime_context = *turn_.draft.told.at_start;
        if (const ToldToolbox& toolbox = turn_.draft.toolbox; toolbox.menu) {
            state_.toolbox_menu = *toolbox.menu;
            state_.toolbox_menu_hash = toolbox.in_menu;
        }
        // Copied before fit_into can shorten state_ and before ledger_count goes up. The record
        // made of it is thus complete and doesn't list itself among the earlier compactions.
        const CompactionState whole = state_;
        if (!fit_into(state_, room_beside(cut)) || !state_.saved) return;
        const std::string block = compacted_conversation(whole);
        // Takes the next L number and only queues the record; save() writes it with the others.
        more_records_.emplace_back(record_name('L', ++state_.ledger_count), earlier_record(whole, block));
        note_event({.detail = fmt::format("the notes outgrew their room; they are whole in L{}",
                                          state_.ledger_count)});
    }

    Result<void> save(const std::vector<WorkTurn>& work, const Folded& folded) {
        if (!records_) return {};
        // Records that an earlier compaction couldn't save go first. Their count marks where this
        // compaction's own begin, in case those have to be dropped again.
        auto records = std::exchange(memory_.unsaved_records, {});
        const size_t waiting = records.size();
        if (folded.record) records.push_back(*folded.record);
        for (const WorkTurn& turn : work) {
            for (const WorkCall& call : turn.calls)
                records.emplace_back(record_name('T', call.number), call_record(call));
            const uint64_t before = turn.before ? turn.before->last_part : 0;
            // A turn with a number is written as one M record, together with the parts of it that
            // were saved before. A turn still in progress has no number, so what was taken from it
            // becomes a P record that names the part before it.
            if (turn.number) {
                records.emplace_back(record_name('M', turn.number),
                                     turn_record(turn, read_parts(*records_, before)));
            } else if (state_.open) {
                // Part numbers go on from the names in the store: if the highest is 3, this one is
                // P4. The number is kept in the state, where the next part or the final turn
                // record finds it.
                const uint64_t part = saved_numbers(TRY(records_->names())).parts + 1;
                records.emplace_back(record_name('P', part), part_record(turn, part, before));
                state_.open->last_part = part;
            }
        }
        std::ranges::move(more_records_, std::back_inserter(records));
        auto saved = records_->save(records);
        if (saved) return {};
        note_event({.failed = true,
                    .detail = fmt::format("saving {} compacted records failed err={}", records.size(),
                                          saved.error().name)});
        // The request still fits, so the compaction is given up. Its own records are cut off
        // again, since its summary won't be published, and the ones that were waiting before go
        // back to wait.
        if (!budget_.over_window) {
            records.resize(waiting);
            memory_.unsaved_records = std::move(records);
            return saved;
        }
        // A full disk doesn't end the conversation: they are saved with the next ones.
        memory_.unsaved_records = std::move(records);
        turn_.log.save_error = std::move(saved).error();
        return {};
    }

    // What the notes say of the person is a model's word.
    std::string persons_words_before(const CompactionCut& cut) const {
        // Collected from the messages themselves: the words held by the previous summary, then the
        // turns before the cut, then the part of the cut turn that is taken. SIZE_MAX stands for a
        // whole turn. A cut behind the last turn has no partly taken one.
        PersonsWords words;
        if (before_) words.add(*before_);
        for (size_t i = 0; i < std::min(cut.turn, turns_.size()); ++i) {
            words.add(turns_[i]->user);
            words.add_start(*turns_[i], SIZE_MAX, SIZE_MAX);
        }
        if (cut.turn < turns_.size()) words.add_start(*turns_[cut.turn], cut.steps, cut.steering);
        return words.text();
    }

    Result<void> publish(const CompactionCut& cut) {
        state_.persons_words = persons_words_before(cut);
        CompactedSummary summary{.summary = compaction_state_text(state_),
                                 .removed_turns = cut.turn,
                                 .compaction_count = (before_ ? before_->compaction_count : 0) + 1};
        // The store comes before the history in memory. If saving fails while the request still
        // fits, this returns with the session's history untouched.
        if (auto* store = session_.saved_in())
            if (auto saved = store->compact(summary, cut.turn, cut.steps, cut.steering); !saved) {
                note_event({.failed = true,
                            .detail = fmt::format("dropping a finished compaction: its save failed origin={} "
                                                  "err={}",
                                                  why(), saved.error().name)});
                if (!budget_.over_window) return saved;
                // The store keeps the whole conversation, which another process compacts again.
                session_.store_failed |= !sessions::lacks_room(saved.error());
                turn_.log.save_error = std::move(saved).error();
            }
        note_event({.kind = Event::committed,
                    .detail = fmt::format("origin={} removed_turns={} compaction_count={} summary_bytes={} "
                                          "tools={}",
                                          why(), cut.turn, summary.compaction_count, summary.summary.size(),
                                          state_.tool_count)});
        const size_t in_history = turns_.size() - turn_.order.begun;
        // turns_ may include the running turn, which isn't in the history. With 5 turns in history
        // and cut.turn 3, the last 2 stay behind the summary. A cut in the running turn gives
        // in_history - 5 = 0, so only the summary stays.
        const auto kept = static_cast<ptrdiff_t>(in_history - std::min(cut.turn, in_history));
        History history{std::make_shared<const HistoryEntry>(std::move(summary))};
        history.insert(history.end(), session_.dialogue.history.end() - kept,
                       session_.dialogue.history.end());
        // history[1] is the first kept turn, the one the cut goes through. Entries are shared and
        // const, so the shortened turn becomes a new entry. When the cut is in the running turn
        // nothing is kept here, and compact_turn shortens that turn itself.
        if (kept > 0 && cut.steps > 0)
            history[1] = std::make_shared<const HistoryEntry>(
                sessions::without_start(std::get<conversation::Turn>(*history[1]), cut.steps, cut.steering));
        // From here on before_ and the pointers in turns_ may lead to freed entries, so what is
        // needed of them has to be read earlier. run() uses only the size of turns_ after this.
        session_.dialogue.history = std::move(history);
        // What the model was told of the folders' rules may have gone with the messages that told it.
        memory_.scoped_rules.clear();
        memory_.visited_folders.clear();
        memory_.rules_recalled = false;
        return {};
    }

    RunningTurn& turn_;
    AgentSession& session_;
    const CompactionOrder& order_;
    ContextMemory& memory_;
    // Built with counted(), which reads session_ and memory_, so both have to stay declared above
    // it.
    const CompactionBudget budget_;
    NotesProgress progress_;
    std::optional<SavedRecords> records_;
    const CompactedSummary* before_{};
    std::vector<const conversation::Turn*> turns_;  // the running one last
    CompactionState state_;
    Texts said_before_;  // by the person, as far as it is still in view
    // Filled by fit_room and written by save().
    std::vector<std::pair<std::string, std::string>> more_records_;
};

bool is_unsaved(const Error& error) {
    return is_one_of(error.name, {"FileTooBig", "NoSpaceLeft", "AccessDenied", "ReadOnlyFileSystem", "Io",
                                  "SessionPersistenceUncertain"});
}

// Advice on how to try again is only for someone who asked for the compaction; in other cases the
// text gives the reason.
std::string failure_text(const Error& error, Why why) {
    if (error == "Cancelled") return "Compaction cancelled. Try /compact again when ready.";
    if (why != Why::asked) return "The conversation could not be compacted: " + error_reason(error.name);
    if (is_unsaved(error))
        return "Compaction could not confirm saved context. Reopen the session before retrying.";
    if (error == "SummaryTooLong" || error == "ContextCapacityExceeded")
        return "Context is too large to compact. Choose a model with a larger context window.";
    if (error == "MissingCredentials" || error == "ContextCompactionUnavailable")
        return "Compaction was not started. Check authentication and try /compact again.";
    return "Compaction failed. Try /compact again.";
}

// A summary can only be found at the front, where publish() puts it. It is returned as a copy
// because run() replaces the history, and without a summary the result is an empty one.
CompactedSummary summary_of(const RunningTurn& turn) {
    const History& history = turn.session.dialogue.history;
    const auto* summary = history.empty() ? nullptr : std::get_if<CompactedSummary>(history.front().get());
    return summary ? *summary : CompactedSummary();
}

std::unexpected<Error> blocked(const RunningTurn& turn, const CompactionOrder& order,
                               const extensions::HookRunResult& said) {
    const bool changed = said.by_changed_hook();
    std::string text =
        (changed ? "Compaction stopped: " : "A hook blocked this compaction: ") + printable(said.why());
    // Someone who asked sees the request fail; otherwise nobody was waiting for a compaction, so
    // the reason is shown as a session message. The caller gets the same error in both cases.
    if (order.why == Why::asked)
        turn.host.report(ContextCompaction{.state = State::failed, .text = std::move(text)});
    else
        turn.host.report(SessionText{SessionText::Kind::attention, std::move(text), "hooks", {}});
    const std::string why = changed ? "zelk stopped it because a PreCompact hook changed since you trusted "
                                      "this folder."
                                    : "a PreCompact hook blocked it.";
    return fail("CompactionBlockedByHook", "This session needs a new summary before " +
                                               printable(turn.session.route.model.model) + " can continue; " +
                                               why);
}

// The person reads in a line what happened.
Result<std::optional<Compaction::Taken>> run_and_tell(RunningTurn& turn, CompactionOrder order) {
    const std::string_view why = kWhy[order.why];
    const int64_t started = monotonic_ms();
    const auto hooks_say = turn.tell({.kind = Moment::Kind::compacting, .purpose = why});
    // Checked before the hooks' answer, so a cancel while they ran counts as a cancel and not as
    // their refusal.
    if (turn.cancel.requested()) return fail("Cancelled");
    if (hooks_say.denied()) return blocked(turn, order, hooks_say);
    // order is a copy, so what the hooks add holds for this compaction and the caller's
    // instructions stay as they were.
    if (hooks_say.added_context) order.instructions += "\n\n" + *hooks_say.added_context;
    const uint64_t removed_before = summary_of(turn).removed_turns;
    auto taken = Compaction(turn, order).run();
    const CompactedSummary summary = summary_of(turn);
    // Hooks hear of a compaction that was made or that failed, but not of one that found nothing
    // to take.
    if (!taken || *taken)
        turn.tell({.kind = Moment::Kind::compacted,
                   .purpose = why,
                   .removed_turns = summary.removed_turns - std::min(removed_before, summary.removed_turns),
                   .summary_bytes = summary.summary.size(),
                   .error = taken ? nullptr : &taken.error()});
    auto tell = [&](State state, std::string text, bool changed = false) {
        turn.host.report(ContextCompaction{.state = state, .text = std::move(text), .changed = changed});
    };
    if (!taken) {
        note_event({.kind = Event::transaction_failed,
                    .failed = taken.error() != "Cancelled",
                    .detail = fmt::format("origin={} err={}", why, taken.error().name)});
        // A request that still fits goes out as it is, and who stops a turn knows it.
        const bool silent = taken.error() == "RouteChanged" || order.why == Why::automatic;
        tell(State::failed, silent ? std::string() : failure_text(taken.error(), order.why));
    } else if (*taken) {
        const auto seconds = static_cast<uint64_t>((monotonic_ms() - started) / 1000);
        tell(State::done, fmt::format("Context compacted ({})", whole_duration(seconds)), true);
    } else if (order.why == Why::asked) {
        tell(State::done, "No context to compact.");
    }
    return taken;
}

// A summary can cost a model what it had thought: the person may rather go on as it is.
void warn_of_lost_thinking(const RunningTurn& turn) {
    const std::string& model = turn.session.route.model.model;
    if (!turn.model.provider->loses_reasoning(model)) return;
    turn.host.report(SessionText{
        .kind = SessionText::Kind::notice,
        .text = "Compaction can drop the saved thinking of " + printable(model) +
                ", so the next reply may miss some context. " +
                (turn.session.setup.surface == Surface::interactive ? "Press Esc to cancel."
                                                                    : "Stop this prompt to cancel."),
        .label = "context",
        .detail = {}});
}

}  // namespace

Result<bool> compact_turn(RunningTurn& turn, const CompactionOrder& order) {
    const auto taken = TRY(run_and_tell(turn, order));
    if (!taken) return false;
    // The turn's own messages anew: its prompt, what stays of its steps, and what came since the last of
    // them.
    std::vector<ModelMessage> since(
        std::make_move_iterator(turn.log.messages.begin() + static_cast<ptrdiff_t>(turn.log.recorded)),
        std::make_move_iterator(turn.log.messages.end()));
    turn.log.record = sessions::without_start(turn.log.record, taken->steps, taken->steering);
    turn.order.resumed.reset();
    UserMessage prompt;
    prompt.content = turn.log.record.user;
    turn.log.messages.assign(1, ModelMessage(std::move(prompt)));
    append_messages(turn.log.messages, turn.log.record.execution);
    // Set before the unrecorded messages are added again, so that it still marks where they begin.
    turn.log.recorded = turn.log.messages.size();
    std::ranges::move(since, std::back_inserter(turn.log.messages));
    turn.draft.files_followed = 0;
    // The rebuilt messages no longer hold all that was sent before, so the draft starts with
    // nothing marked as told when the request is renewed.
    turn.draft.told = {};
    TRY(renew_request(turn));
    return true;
}

// Compacts outside a turn: the RunningTurn here only carries the session, host and cancel through
// the shared code. Returns true if something was compacted and false if there was nothing to take.
Result<bool> compact_session(AgentSession& session, TurnHost& host, const Cancel& cancel) {
    RunningTurn turn{.session = session, .host = host, .cancel = cancel};
    meet_hooks(session, host, cancel);
    // For failures before run_and_tell takes over the reporting: the person is told, and the
    // caller still gets the error.
    auto refuse = [&](Error error) -> Result<bool> {
        host.report(ContextCompaction{.state = State::failed, .text = failure_text(error, Why::asked)});
        return std::unexpected(std::move(error));
    };
    if (auto here = take_up_history(session); !here) return refuse(std::move(here).error());
    if (session.dialogue.history.empty()) {
        host.report(ContextCompaction{.state = State::done, .text = "No context to compact."});
        return false;
    }
    if (auto chosen = choose_model(turn); !chosen) return refuse(std::move(chosen).error());
    warn_of_lost_thinking(turn);

    RetrySupervisor retry(session, host, cancel, StepBoundary::cancelled);
    // The answer tells the notes what to do after a failed request: true asks again, false gives
    // up, and an error ends the compaction.
    auto wait = [&](const providers::ModelFailure& failure) -> Result<bool> {
        using Next = RetrySupervisor::Next::Kind;
        const auto kind = failure_kind(failure, turn.model.credential.source);
        if (!kind) return false;
        const auto next = retry.failed(retry_failure(*kind, failure));
        if (next.kind == Next::give_up) return false;
        if (next.kind != Next::again || cancel.requested()) return fail("Cancelled");
        if (next.route) {
            // The draft, its token counts and the budget belong to the old route, so the request
            // can't simply be repeated. The error unwinds the compaction before it has saved
            // anything, and the loop below begins again with the new route.
            TRY(change_route(turn, *next.route));
            return fail("RouteChanged");
        }
        TRY(choose_model(turn));  // with whoever signed in
        return true;
    };
    for (;;) {
        // As the next turn would ask: that is what the provider has in its cache.
        if (auto ready = renew_request(turn); !ready) return refuse(std::move(ready).error());
        // Built afresh in each round, because the token counts may be for another model after a
        // change of route. If the request can't be built or measured, they stay unset and the
        // budget is worked out without them.
        CompactionOrder order{.why = Why::asked, .wait = wait};
        if (auto body = turn.model.provider->request_body(turn.draft.request)) {
            turn.draft.request.body = std::move(*body);
            if (auto accounting = account_for_request(turn)) {
                order.request_tokens = accounting->tokens;
                order.fixed_tokens = accounting->always_there;
            }
            // The body was set only so that the request could be measured; the notes are asked
            // with a draft that doesn't carry it.
            turn.draft.request.body.clear();
        }
        auto done = run_and_tell(turn, order);
        if (!done && done.error() == "RouteChanged") continue;
        return TRY(std::move(done)).has_value();
    }
}

}  // namespace zelk::agent
