#include "engine/agent/compaction/compact.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/compaction/notes_reply.h"
#include "engine/agent/compaction/notes_request.h"
#include "engine/agent/compaction/retention.h"
#include "engine/agent/compaction/room.h"
#include "engine/agent/compaction/rule_candidates.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/window.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/retry/supervisor.h"
#include "engine/agent/turn/start.h"
#include "engine/agent/warming/cache_warmer.h"
#include "engine/conversation/usage.h"
#include "engine/providers/call_record.h"
#include "engine/providers/errors.h"
#include "engine/sessions/load/turn_builder.h"

namespace zelk::agent {
namespace {

using Why = CompactionOrder::Why;
constexpr auto kWhy = enum_words<Why>(
    {{Why::asked, "manual"}, {Why::automatic, "automatic"}, {Why::overflow, "provider_overflow"}});

constexpr uint64_t kUnlimited = UINT64_MAX;
constexpr int kSmallerRequests = 3;
constexpr size_t kEarlierWithoutNotes = 2400;

class Compaction {
public:
    Compaction(RunningTurn& turn, const CompactionOrder& order)
        : turn_(turn),
          session_(turn.session),
          order_(order),
          budget_(window_budget(turn.model.info, session_.settings->now()->settings.auto_compact_percent)) {}

    // What it took out, once that is stored.
    Result<std::optional<CompactionCut>> run() {
        read_history();
        const auto cut = TRY(plan());
        if (!cut) return std::nullopt;
        tell(ContextCompaction::State::started, {});
        const std::string earlier = fold();
        auto work = taken_work(turns_, turn_.order.begun, *cut, state_);
        auto notes = TRY(ask_for_notes(work, earlier));
        mark_doubts(notes, work, state_);
        note_work(work);
        take_in(work, std::move(notes));
        fit_room();
        save();
        replace_history(*cut);
        return cut;
    }
    std::optional<providers::ModelFailure> trouble;  // why there are no notes, when waiting may help

private:
    void tell(ContextCompaction::State state, std::string text) {
        turn_.host.report(ContextCompaction{state, std::move(text)});
    }

    void read_history() {
        for (const auto& entry : session_.dialogue.history) {
            if (auto* summary = std::get_if<CompactedSummary>(entry.get())) {
                before_ = summary;
                turns_.clear();
            } else {
                turns_.push_back(&std::get<conversation::Turn>(*entry));
            }
        }
        if (turn_.order.begun) turns_.push_back(&turn_.log.record);
        if (before_) {
            auto state = read_compaction_state(before_->summary);
            state_ = state ? std::move(*state) : CompactionState{.earlier = before_->summary};
        }
        state_.saved = session_.files() != nullptr;
        state_.highest = highest_numbers(state_);
        state_.provider.reset();
    }

    std::optional<uint64_t> target() const {  // of the next request
        std::optional<uint64_t> base = budget_.compact_at ? budget_.compact_at : order_.request_tokens;
        if (!base) return {};
        uint64_t half = *base / 2;
        if (budget_.usable) half = std::min(half, *budget_.usable / 5);
        if (order_.why == Why::overflow && order_.request_tokens)
            half = std::min(half, *order_.request_tokens / 5);
        return half;
    }

    // In tokens: what may stand in the next request besides what always does.
    uint64_t room(uint64_t half) const {
        const uint64_t fixed = order_.fixed_tokens.value_or(half / 2);
        if (fixed < half) return std::max(half - fixed, half / 4);
        // A small window, of which the fixed part alone takes more: the work needs most of the rest.
        const uint64_t usable = budget_.usable.value_or(0);
        return std::max(half / 4, (usable - std::min(usable, fixed)) / 4);
    }

    // Nothing: all of it may stay.
    Result<std::optional<CompactionCut>> plan() {
        const auto half = target();
        const uint64_t budget = half ? room(*half) * 40 / 100 : kUnlimited;
        must_fit_ = order_.why == Why::overflow ||
                    (order_.request_tokens && budget_.usable && *budget_.usable < *order_.request_tokens);
        for (uint64_t most : {budget, uint64_t{0}}) {
            const CompactionCut cut = plan_cut(turns_, turn_.order.begun, most, budget_.usable);
            if (cut.takes_anything()) return cut;
            if (!must_fit_ && order_.why != Why::asked) break;
        }
        // What earlier compactions left may be too much for another model's window.
        if (must_fit_ && before_ && half && estimate_tokens(compacted_conversation(state_)) > room(*half))
            return CompactionCut{};
        trace("context_compaction", "decision=no_op origin={} reason=nothing_to_compact", kWhy[order_.why]);
        return std::nullopt;
    }

    void save_conversation(std::string_view block) {
        const uint64_t number = ++state_.ledger_count;
        std::string header = fmt::format("L{} earlier compaction", number);
        if (state_.turn_count) header += fmt::format(", through turn M{}", state_.turn_count);
        if (state_.tool_count)
            header +=
                fmt::format("{} tool call T{}", state_.turn_count ? " and" : ", through", state_.tool_count);
        records_.emplace_back(fmt::format("compacted-L{}.txt", number), header.append("\n").append(block));
    }

    // The conversation that earlier compactions made is saved as a whole, and a few sentences will stand for
    // it: what they keep doesn't grow with their number.
    std::string fold() {
        const auto& open = state_.open;
        const bool holds = !state_.turns.empty() || !state_.earlier.empty() ||
                           (open && (!open->work.empty() || !open->tools.empty()));
        if (!holds) return {};
        std::string block = compacted_conversation(state_);
        if (state_.saved) save_conversation(block);
        // Rules, status and open questions hold on until something takes their place; what was found and
        // decided can be looked up.
        Texts replaced;
        for (const NotesEntry& entry : state_.entries)
            std::ranges::move(replaced_ids(entry.text), std::back_inserter(replaced));
        std::erase_if(state_.entries, [&](const NotesEntry& entry) {
            return entry.id.empty() || !std::string_view("RSO").contains(entry.id[0]) ||
                   std::ranges::find(replaced, entry.id) != replaced.end();
        });
        state_.turns.clear();
        earlier_ = std::exchange(state_.earlier, {});
        if (state_.open) {
            earlier_.append(earlier_.empty() ? "" : "\n").append(std::exchange(state_.open->work, {}));
            state_.open->tools.clear();
        }
        return block;
    }

    Result<WorkNotes> ask_for_notes(const std::vector<WorkTurn>& work, const std::string& earlier) {
        const bool worth_it = !earlier.empty() || std::ranges::any_of(work, [](const WorkTurn& turn) {
            return turn.number == 0 || turn.has_work();
        });
        if (work.empty() || (!worth_it && find_rules(work).empty())) return WorkNotes{};
        if (order_.without_notes) return rules_alone(work);
        const NotesRequest request{.state = state_, .turns = work, .earlier = earlier};
        uint64_t limit = budget_.usable ? *budget_.usable / 10 * 9 : 200'000;
        for (int smaller = 0;; ++smaller) {
            const std::string text = notes_request_text(request, limit);
            auto answer = ask(text);
            if (answer) return read_notes(*answer, work, state_);
            const uint64_t tokens = estimate_tokens(text);
            if (answer.error() == "SummaryTooLong" && smaller < kSmallerRequests) {
                limit = tokens / 4 * 3;
                trace("context_compaction",
                      "compaction request refused as too long tokens={}; writing the turns out within "
                      "tokens={}",
                      tokens, limit);
                continue;
            }
            if (answer.error() == "Cancelled" || trouble || !must_fit_)
                return std::unexpected(std::move(answer).error());
            // Else the conversation could never go on. What was said and done is saved, notes or not.
            trace("context_compaction", "going on without notes: {}", answer.error().name);
            return rules_alone(work);
        }
    }

    // In the user's own words, as nobody has judged them.
    WorkNotes rules_alone(const std::vector<WorkTurn>& work) const {
        WorkNotes notes;
        uint64_t number = state_.highest[0];
        for (const RuleCandidate& rule : find_rule_candidates(work, state_.entries)) {
            const std::string from =
                rule.turn ? fmt::format("{}{}", state_.saved ? "M" : "turn ", rule.turn) : "turn in progress";
            const std::string id = fmt::format("R{}", ++number);
            notes.entries.push_back({id, fmt::format("{} ({}): \"{}\"", id, from, rule.text)});
        }
        return notes;
    }

    static std::vector<RuleCandidate> find_rules(const std::vector<WorkTurn>& work) {
        return find_rule_candidates(work, {});
    }

    // The session's own model first; at the gateway another one can help out.
    Result<std::string> ask(const std::string& text) {
        auto answer = ask(session_.route.model.model, text);
        if (answer || answer.error() == "Cancelled" ||
            session_.route.model.provider.kind != ProviderKind::gateway)
            return answer;
        const std::string other = session_.route.model.model.starts_with("anthropic/")
                                      ? "openai/gpt-6-sol"
                                      : "anthropic/claude-sonnet-5";
        trace("context_compaction", "fallback model={} after={}", other, answer.error().name);
        auto first_trouble = std::exchange(trouble, {});
        auto second = ask(other, text);
        if (second || second.error() == "Cancelled") return second;
        trouble = std::move(first_trouble);
        return answer;
    }

    Result<std::string> ask(const std::string& model, const std::string& text) {
        providers::ModelRequest request{.model = model};
        std::string system(kNotesSystemText);
        if (!order_.instructions.empty())
            system += "\n\nAdditional instructions for this summary:\n" + order_.instructions;
        request.system.push_back({.text = std::move(system)});
        request.messages.emplace_back(UserMessage{.content = {.text = text}});
        request.session_id = session_.setup.session_id;
        if (model == turn_.model.info.id || model == session_.route.model.model) {
            const auto& efforts = turn_.model.info.efforts;
            if (!efforts.empty())
                request.effort =
                    std::ranges::find(efforts, "none") != efforts.end() ? Effort("none") : efforts.front();
        }
        auto ignore = [](const providers::StreamEvent&) {};
        const int64_t started = monotonic_ms();
        if (session_.warmer) session_.warmer->rest();  // the conversation won't be asked for again
        auto answer = turn_.model.provider->send_chat(request, turn_.model.credential, ignore, turn_.cancel);
        record(model, started, answer);
        if (!answer && turn_.cancel.requested()) return fail("Cancelled");
        using Stop = providers::ModelReply::Stop;
        if (answer && is_context_overflow(*answer)) return fail("SummaryTooLong");
        if (answer && !broke_off(*answer)) {
            const bool whole = answer->stop_reason == Stop::stop || answer->stop_reason == Stop::other;
            if (!whole) return fail("SummaryIncomplete");
            if (trim(answer->message.text).empty()) return fail("EmptySummary");
            return std::move(answer->message.text);
        }
        providers::ModelFailure failure = answer ? broken_answer(*answer) : std::move(answer).error();
        if (is_context_overflow(failure)) return fail("SummaryTooLong");
        Error error("ModelFailed", failure.error.text);
        if (can_be_mended(failure)) trouble = std::move(failure);
        return std::unexpected(std::move(error));
    }

    static bool broke_off(const providers::ModelReply& reply) {
        using Failure = providers::ModelReply::Failure;
        return !reply.stop_reason ||
               (reply.failure != Failure::none && reply.failure != Failure::non_retryable);
    }
    static providers::ModelFailure broken_answer(const providers::ModelReply& reply) {
        providers::ModelFailure failure{.error = {"StreamInterrupted", reply.error_text},
                                        .transport = providers::ModelFailure::Transport::interrupted};
        if (reply.failure == providers::ModelReply::Failure::rate_limited)
            failure.error_class = providers::ProviderErrorClass::rate_limited;
        return failure;
    }

    // By time, or by the person. Else another try would end as this one did.
    bool can_be_mended(const providers::ModelFailure& failure) const {
        if (failure.error_class == providers::ProviderErrorClass::unauthorized) return true;
        const auto kind = failure_kind(failure, turn_.model.credential.source);
        return kind && kind != TurnFailureKind::rejected && kind != TurnFailureKind::content_filter;
    }

    void record(const std::string& model, int64_t started, const providers::ModelResult& answer) {
        ModelCallRecord call = providers::record_call(session_.route.model.provider, model, started, answer);
        call.for_compaction = true;
        turn_.host.report(call);
        if (answer) {
            add_usage(turn_.counts.usage, answer->usage);
            if (auto* store = session_.saved_in()) (void)store->add_usage(answer->usage);
        }
    }

    void note_work(const std::vector<WorkTurn>& work) {
        if (!state_.saved) return;
        for (const WorkTurn& turn : work) {
            for (const WorkCall& call : turn.calls)
                records_.emplace_back(fmt::format("compacted-T{}.txt", call.number), call_record(call));
            if (turn.number)
                records_.emplace_back(fmt::format("compacted-M{}.txt", turn.number), turn_record(turn));
        }
    }

    void take_in(const std::vector<WorkTurn>& work, WorkNotes notes) {
        auto text_for = [](const std::vector<WorkNotes::Note>& all, uint64_t number) {
            auto note = std::ranges::find(all, number, &WorkNotes::Note::number);
            return note == all.end() ? std::string() : note->text;
        };
        if (!work.empty()) state_.open.reset();
        for (const WorkTurn& turn : work) {
            OpenTurnNotes part = turn.before.value_or(OpenTurnNotes{});
            for (const WorkPiece& piece : turn.pieces)
                if (piece.kind == WorkPiece::Kind::user) part.users.emplace_back(piece.text);
            const std::string note = text_for(notes.turns, turn.number);
            part.work.append(part.work.empty() || note.empty() ? "" : "\n").append(note);
            for (const WorkCall& call : turn.calls) {
                part.tools.push_back({call.number, call_line(call), text_for(notes.calls, call.number)});
                if (!part.first_tool) part.first_tool = call.number;
                part.last_tool = call.number;
                state_.tool_count = call.number;
            }
            if (turn.number == 0) {
                part.text = turn.prompt;
                state_.open = std::move(part);
                continue;
            }
            state_.turn_count = turn.number;
            part.users.insert(part.users.begin(), std::string(turn.prompt));
            state_.turns.push_back({.number = turn.number,
                                    .users = std::move(part.users),
                                    .work = std::move(part.work),
                                    .final = std::string(turn.final_reply),
                                    .first_tool = part.first_tool,
                                    .last_tool = part.last_tool,
                                    .tools = std::move(part.tools)});
        }
        std::ranges::move(notes.entries, std::back_inserter(state_.entries));
        state_.highest = highest_numbers(state_);
        state_.earlier = notes.earlier.empty() ? clip_middle(earlier_, kEarlierWithoutNotes, {})
                                               : std::move(notes.earlier);
        if (turn_.draft.told.at_start) state_.runtime_context = *turn_.draft.told.at_start;
        if (const ToldToolbox& toolbox = turn_.draft.toolbox; toolbox.menu) {
            state_.toolbox_menu = *toolbox.menu;
            state_.toolbox_menu_hash = toolbox.in_menu;
        }
    }

    void fit_room() {
        const auto half = target();
        if (!half) return;
        CompactionState whole = state_;
        if (fit_into(state_, room(*half)) && state_.saved) {
            save_conversation(compacted_conversation(whole));
            trace("context_compaction", "the notes outgrew their room; they are whole in L{}",
                  state_.ledger_count);
        }
    }

    void save() {
        sessions::OpenSession* store = session_.files();
        if (!store) return;
        if (auto saved = store->save_records(records_); !saved) give_up_store(std::move(saved).error());
    }
    // A full disk doesn't end the conversation: it goes on with what the notes say.
    void give_up_store(Error error) {
        trace("context_compaction", "the session goes on unsaved: {}", error.name);
        session_.store_failed = true;
        turn_.log.save_error = std::move(error);
        state_.saved = false;
        state_.ledger_count = 0;
    }

    void replace_history(const CompactionCut& cut) {
        CompactedSummary summary{.summary = compaction_state_text(state_),
                                 .removed_turns = cut.turn,
                                 .compaction_count = (before_ ? before_->compaction_count : 0) + 1};
        if (auto* store = session_.saved_in())
            if (auto saved = store->compact(summary, cut.turn, cut.steps, cut.steering); !saved) {
                give_up_store(std::move(saved).error());
                summary.summary = compaction_state_text(state_);
            }
        trace("context_compaction", "committed origin={} removed_turns={} summary_bytes={} tools={}",
              kWhy[order_.why], cut.turn, summary.summary.size(), state_.tool_count);
        const size_t in_history = turns_.size() - turn_.order.begun;
        const auto kept = static_cast<ptrdiff_t>(in_history - std::min(cut.turn, in_history));
        History history{std::make_shared<const HistoryEntry>(summary)};
        history.insert(history.end(), session_.dialogue.history.end() - kept,
                       session_.dialogue.history.end());
        session_.dialogue.history = std::move(history);
    }

    RunningTurn& turn_;
    AgentSession& session_;
    const CompactionOrder& order_;
    const WindowBudget budget_;
    const CompactedSummary* before_{};
    std::vector<const conversation::Turn*> turns_;  // the running one last
    CompactionState state_;
    std::string earlier_;  // what stood for the work before all this, should the notes not sum it up
    std::vector<std::pair<std::string, std::string>> records_;  // by name
    bool must_fit_{};                                           // the next request can't go out as it is
};

std::string failure_text(const Error& error, Why why) {
    if (error == "Cancelled") return "Compaction cancelled. Try /compact again when ready.";
    if (why != Why::asked) return "The conversation could not be compacted: " + error_reason(error.name);
    if (error == "SummaryTooLong")
        return "Context is too large to compact. Choose a model with a larger context window.";
    if (error == "MissingCredentials")
        return "Compaction was not started. Check authentication and try /compact again.";
    return "Compaction failed. Try /compact again.";
}

struct Outcome {
    std::optional<CompactionCut> cut;
    std::optional<providers::ModelFailure> trouble;
};

// The person reads in a line what happened; of trouble that will be waited for, who waits tells.
Result<Outcome> run_and_tell(RunningTurn& turn, const CompactionOrder& order) {
    using State = ContextCompaction::State;
    const std::string_view why = kWhy[order.why];
    turn.tell({.kind = Moment::Kind::compacting, .purpose = why});
    Compaction compaction(turn, order);
    auto cut = compaction.run();
    turn.tell({.kind = Moment::Kind::compacted, .purpose = why, .error = cut ? nullptr : &cut.error()});
    auto tell = [&](State state, std::string text) {
        turn.host.report(ContextCompaction{state, std::move(text)});
    };
    if (!cut && compaction.trouble) {
        tell(State::failed, {});
        return Outcome{.trouble = std::move(compaction.trouble)};
    }
    if (!cut)
        tell(State::failed, failure_text(cut.error(), order.why));
    else if (*cut)
        turn.host.report(
            ContextCompaction{.state = State::done,
                              .text = std::string("The earlier part of the conversation was compacted.") +
                                      (turn.session.files() ? " It stays saved in this session." : ""),
                              .changed = true});
    else if (order.why == Why::asked)
        tell(State::done, "No context to compact.");
    return Outcome { .cut = TRY(std::move(cut)) };
}

RetrySupervisor::Next wait_for_end(RetrySupervisor& retry, const providers::ModelFailure& trouble,
                                   CredentialSource source) {
    const auto kind = failure_kind(trouble, source);
    return kind ? retry.failed(retry_failure(*kind, trouble))
                : RetrySupervisor::Next{.kind = RetrySupervisor::Next::Kind::give_up};
}

}  // namespace

Result<Compacted> compact_turn(RunningTurn& turn, const CompactionOrder& order) {
    Outcome outcome = TRY(run_and_tell(turn, order));
    const auto& cut = outcome.cut;
    if (!cut) return Compacted{.trouble = std::move(outcome.trouble)};
    // The turn's own messages anew: its prompt, what stays of its steps, and what came
    // since the last of them.
    std::vector<ModelMessage> since(
        std::make_move_iterator(turn.log.messages.begin() + static_cast<ptrdiff_t>(turn.log.recorded)),
        std::make_move_iterator(turn.log.messages.end()));
    turn.log.record = sessions::without_start(turn.log.record, cut->steps, cut->steering);
    turn.order.resumed.reset();
    UserMessage prompt;
    prompt.content = turn.log.record.user;
    turn.log.messages.assign(1, ModelMessage(std::move(prompt)));
    append_messages(turn.log.messages, turn.log.record.execution);
    turn.log.recorded = turn.log.messages.size();
    std::ranges::move(since, std::back_inserter(turn.log.messages));
    // Rules of folders may have gone with the messages that told them.
    turn.draft.files_followed = 0;
    ContextMemory& memory = context_memory(turn.session);
    memory.scoped_rules.clear();
    memory.visited_folders.clear();
    memory.rules_recalled = false;
    turn.draft.told = {};
    TRY(renew_request(turn));
    return Compacted{.changed = true};
}

Result<bool> compact_session(AgentSession& session, TurnHost& host, const std::string& instructions,
                             const Cancel& cancel) {
    RunningTurn turn{.session = session, .host = host, .cancel = cancel};
    if (auto chosen = choose_model(turn); !chosen) {
        host.report(
            ContextCompaction{ContextCompaction::State::failed, failure_text(chosen.error(), Why::asked)});
        return std::unexpected(std::move(chosen).error());
    }
    turn.draft.told = told_context(session.dialogue.history);
    RetrySupervisor retry(session, host, cancel, StepBoundary::cancelled);
    for (;;) {
        Outcome outcome = TRY(run_and_tell(turn, {.why = Why::asked, .instructions = instructions}));
        if (!outcome.trouble) return outcome.cut.has_value();
        const auto next = wait_for_end(retry, *outcome.trouble, turn.model.credential.source);
        auto ready = next.kind == RetrySupervisor::Next::Kind::again
                         ? next.route ? change_route(turn, *next.route) : choose_model(turn)
                         : fail(cancel.requested() ? "Cancelled" : "ModelFailed");
        if (ready) continue;
        host.report(
            ContextCompaction{ContextCompaction::State::failed, failure_text(ready.error(), Why::asked)});
        return std::unexpected(std::move(ready).error());
    }
}

}  // namespace zelk::agent
