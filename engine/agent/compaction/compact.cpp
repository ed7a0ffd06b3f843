#include "engine/agent/compaction/compact.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/compaction/notes_reply.h"
#include "engine/agent/compaction/notes_request.h"
#include "engine/agent/compaction/retention.h"
#include "engine/agent/compaction/rule_candidates.h"
#include "engine/agent/context/context_memory.h"
#include "engine/agent/context/window.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/agent/retry/provider_failure.h"
#include "engine/agent/turn/start.h"
#include "engine/conversation/usage.h"
#include "engine/providers/call_record.h"
#include "engine/sessions/load/turn_builder.h"

namespace zelk::agent {
namespace {

using Why = CompactionOrder::Why;
constexpr std::string_view kWhy[] = {"manual", "automatic", "provider_overflow"};

constexpr uint64_t kUnlimited = UINT64_MAX;
constexpr int kSmallerRequests = 3;

class Compaction {
public:
    Compaction(RunningTurn& turn, const CompactionOrder& order)
        : turn_(turn),
          session_(turn.session),
          order_(order),
          budget_(window_budget(turn.model, session_.compact_percent)) {}

    // What it took out, once that is stored.
    Result<std::optional<CompactionCut>> run() {
        read_history();
        const auto cut = TRY(plan());
        if (!cut) return std::nullopt;
        tell(ContextCompaction::State::started, {});
        auto work = taken_work(turns_, turn_.begun, *cut, state_);
        const std::string earlier = TRY(save_earlier());
        auto notes = TRY(ask_for_notes(work, earlier));
        mark_doubts(notes, work, state_);
        TRY(save_work(work));
        take_in(work, std::move(notes));
        fit_room();
        TRY(replace_history(*cut));
        return cut;
    }

private:
    void tell(ContextCompaction::State state, std::string text) {
        turn_.host.report(ContextCompaction{state, std::move(text), {}});
    }

    void read_history() {
        for (const auto& entry : session_.history) {
            if (auto* summary = std::get_if<CompactedSummary>(entry.get())) {
                before_ = summary;
                turns_.clear();
            } else {
                turns_.push_back(&std::get<conversation::Turn>(*entry));
            }
        }
        if (turn_.begun) turns_.push_back(&turn_.record);
        if (before_) {
            auto state = read_compaction_state(before_->summary);
            state_ = state ? std::move(*state) : CompactionState{.earlier = before_->summary};
        }
        state_.saved = session_.store != nullptr;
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

    // Nothing: all of it may stay.
    Result<std::optional<CompactionCut>> plan() {
        uint64_t budget = kUnlimited;
        if (const auto half = target()) {
            const uint64_t fixed = order_.fixed_tokens.value_or(*half / 2);
            budget = std::max(*half - std::min(*half, fixed), *half / 4) * 40 / 100;
        }
        must_fit_ = order_.why == Why::overflow ||
                    (order_.request_tokens && budget_.usable && *budget_.usable < *order_.request_tokens);
        for (uint64_t most : {budget, uint64_t{0}}) {
            const CompactionCut cut = plan_cut(turns_, turn_.begun, most, budget_.usable);
            if (cut.takes_anything()) return cut;
            if (!must_fit_ && order_.why != Why::asked) break;
        }
        trace("context_compaction", "decision=no_op origin={} reason=nothing_to_compact",
              kWhy[static_cast<int>(order_.why)]);
        return std::nullopt;
    }

    // The conversation that earlier compactions made is saved as a whole, and a few
    // sentences stand for it now.
    Result<std::string> save_earlier() {
        if (!session_.store || (state_.turns.empty() && state_.earlier.empty())) return std::string();
        std::string block = compacted_conversation(state_);
        const uint64_t number = ++state_.ledger_count;
        std::string header = fmt::format("L{} earlier compaction", number);
        if (state_.turn_count) header += fmt::format(", through turn M{}", state_.turn_count);
        if (state_.tool_count)
            header +=
                fmt::format("{} tool call T{}", state_.turn_count ? " and" : ", through", state_.tool_count);
        TRY(session_.store->save_records(
            {{fmt::format("compacted-L{}.txt", number), header + "\n" + block}}));
        // Rules, status and open questions hold on; what was found and decided can be looked up.
        std::erase_if(state_.entries, [](const NotesEntry& entry) {
            return entry.id.empty() || !std::string_view("RSO").contains(entry.id[0]);
        });
        state_.earlier.clear();
        state_.turns.clear();
        return block;
    }

    Result<WorkNotes> ask_for_notes(const std::vector<WorkTurn>& work, const std::string& earlier) {
        const bool worth_it = !earlier.empty() || std::ranges::any_of(work, [](const WorkTurn& turn) {
            return turn.number == 0 || turn.has_work();
        });
        if (!worth_it && find_rules(work).empty()) return WorkNotes{};
        const NotesRequest request{.state = state_, .turns = work, .earlier = earlier};
        uint64_t limit = budget_.usable ? *budget_.usable / 10 * 9 : 200'000;
        for (int smaller = 0;; ++smaller) {
            const std::string text = notes_request_text(request, limit);
            auto answer = ask(text);
            if (answer) return read_notes(*answer, work, state_);
            if (must_fit_ && (answer.error() == "SummaryIncomplete" || answer.error() == "EmptySummary")) {
                // The conversation could never go on: what was said and done is saved, notes or not.
                trace("context_compaction", "going on without notes: {}", answer.error().name);
                return WorkNotes{};
            }
            if (answer.error() != "SummaryTooLong") return std::unexpected(std::move(answer).error());
            const uint64_t tokens = estimate_tokens(text);
            if (smaller == kSmallerRequests) return fail("ModelFailed");
            limit = tokens / 4 * 3;
            trace("context_compaction",
                  "compaction request refused as too long tokens={}; writing the turns out within tokens={}",
                  tokens, limit);
        }
    }
    static std::vector<RuleCandidate> find_rules(const std::vector<WorkTurn>& work) {
        return find_rule_candidates(work, {});
    }

    // The session's own model first; at the gateway another one can help out.
    Result<std::string> ask(const std::string& text) {
        auto answer = ask(session_.model.model, text);
        if (answer || answer.error() == "Cancelled" || session_.model.provider.kind != ProviderKind::gateway)
            return answer;
        const std::string other =
            session_.model.model.starts_with("anthropic/") ? "openai/gpt-6-sol" : "anthropic/claude-sonnet-5";
        trace("context_compaction", "fallback model={} after={}", other, answer.error().name);
        auto second = ask(other, text);
        if (!second && second.error() != "Cancelled" && answer.error() == "SummaryTooLong") return answer;
        return second;
    }

    Result<std::string> ask(const std::string& model, const std::string& text) {
        providers::ModelRequest request{.model = model};
        std::string system(kNotesSystemText);
        if (!order_.instructions.empty())
            system += "\n\nAdditional instructions for this summary:\n" + order_.instructions;
        request.system.push_back({.text = std::move(system)});
        request.messages.emplace_back(UserMessage{.content = {.text = text}});
        request.session_id = session_.session_id;
        if (model == turn_.model.id || model == session_.model.model) {
            const auto& efforts = turn_.model.efforts;
            if (!efforts.empty())
                request.effort =
                    std::ranges::find(efforts, "none") != efforts.end() ? Effort("none") : efforts.front();
        }
        auto ignore = [](const providers::StreamEvent&) {};
        for (bool again = true;; again = false) {
            const int64_t started = monotonic_ms();
            auto answer = turn_.provider->send_chat(request, turn_.credential, ignore, turn_.cancel);
            if (turn_.cancel.requested()) return fail("Cancelled");
            record(model, started, answer);
            if (answer) {
                const bool whole = answer->stop_reason == providers::ModelReply::Stop::stop ||
                                   answer->stop_reason == providers::ModelReply::Stop::other;
                if (!whole) return fail("SummaryIncomplete");
                if (trim(answer->message.text).empty()) return fail("EmptySummary");
                return std::move(answer->message.text);
            }
            if (is_context_overflow(answer.error())) return fail("SummaryTooLong");
            if (!again || !passes(answer.error())) return fail("ModelFailed", answer.error().error.text);
            TRY(wait(1000));
        }
    }

    // A short trouble of the network or the server is worth a second try.
    bool passes(const providers::ModelFailure& failure) const {
        const auto kind = failure_kind(failure, turn_.credential.source);
        return kind == TurnFailureKind::offline || kind == TurnFailureKind::dropped ||
               kind == TurnFailureKind::server || kind == TurnFailureKind::rate_limited ||
               kind == TurnFailureKind::unreadable;
    }
    Result<void> wait(int64_t ms) const {
        std::mutex mutex;
        std::condition_variable never;
        std::unique_lock lock(mutex);
        (void)wait_until(lock, never, Deadline::in_ms(ms), turn_.cancel, [] { return false; });
        return turn_.cancel.requested() ? fail("Cancelled") : Result<void>();
    }

    void record(const std::string& model, int64_t started, const providers::ModelResult& answer) {
        ModelCallRecord call = providers::record_call(session_.model.provider, model, started, answer);
        call.for_compaction = true;
        turn_.host.report(call);
        if (answer) {
            add_usage(turn_.usage, answer->usage);
            if (session_.store) (void)session_.store->add_usage(answer->usage);
        }
    }

    Result<void> save_work(const std::vector<WorkTurn>& work) {
        if (!session_.store) return {};
        std::vector<std::pair<std::string, std::string>> records;
        for (const WorkTurn& turn : work) {
            for (const WorkCall& call : turn.calls)
                records.emplace_back(fmt::format("compacted-T{}.txt", call.number), call_record(call));
            if (turn.number)
                records.emplace_back(fmt::format("compacted-M{}.txt", turn.number), turn_record(turn));
        }
        return session_.store->save_records(records);
    }

    void take_in(const std::vector<WorkTurn>& work, WorkNotes notes) {
        auto text_for = [](const std::vector<WorkNotes::Note>& all, uint64_t number) {
            auto note = std::ranges::find(all, number, &WorkNotes::Note::number);
            return note == all.end() ? std::string() : note->text;
        };
        state_.open.reset();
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
        if (!notes.earlier.empty()) state_.earlier = std::move(notes.earlier);
        if (turn_.told.at_start) state_.runtime_context = *turn_.told.at_start;
    }

    // Long messages lose their middle where all of them together would fill the next request again.
    void fit_room() {
        const auto half = target();
        if (!half) return;
        const uint64_t room =
            std::max(*half - std::min(*half, order_.fixed_tokens.value_or(*half / 4)), *half / 4);
        auto tokens = [&] { return estimate_tokens(compacted_conversation(state_)); };
        const std::vector<CompactedTurn> whole = state_.turns;
        size_t longest = 0;
        for (const CompactedTurn& turn : whole) {
            longest = std::max({longest, turn.work.size(), turn.final.size()});
            for (const std::string& user : turn.users) longest = std::max(longest, user.size());
        }
        for (size_t clip = longest; tokens() > room && clip >= 512;) {
            clip /= 2;
            for (size_t i = 0; i < whole.size(); ++i) {
                const std::string saved =
                    state_.saved && whole[i].number ? fmt::format("M{}", whole[i].number) : "";
                CompactedTurn& turn = state_.turns[i] = whole[i];
                for (std::string& user : turn.users) user = clip_middle(user, clip, saved);
                turn.work = clip_middle(turn.work, clip, saved);
                turn.final = clip_middle(turn.final, clip, saved);
            }
        }
    }

    Result<void> replace_history(const CompactionCut& cut) {
        CompactedSummary summary{.summary = compaction_state_text(state_),
                                 .removed_turns = cut.turn,
                                 .compaction_count = (before_ ? before_->compaction_count : 0) + 1};
        if (session_.store) TRY(session_.store->compact(summary, cut.turn, cut.steps, cut.steering));
        trace("context_compaction", "committed origin={} removed_turns={} summary_bytes={} tools={}",
              kWhy[static_cast<int>(order_.why)], cut.turn, summary.summary.size(), state_.tool_count);
        const size_t in_history = turns_.size() - turn_.begun;
        const auto kept = static_cast<ptrdiff_t>(in_history - std::min(cut.turn, in_history));
        History history{std::make_shared<const HistoryEntry>(summary)};
        history.insert(history.end(), session_.history.end() - kept, session_.history.end());
        session_.history = std::move(history);
        return {};
    }

    RunningTurn& turn_;
    AgentSession& session_;
    const CompactionOrder& order_;
    const WindowBudget budget_;
    const CompactedSummary* before_{};
    std::vector<const conversation::Turn*> turns_;  // the running one last
    CompactionState state_;
    bool must_fit_{};  // the next request can't go out as it is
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

// The person reads in a line what happened.
Result<std::optional<CompactionCut>> run_and_tell(RunningTurn& turn, const CompactionOrder& order) {
    using State = ContextCompaction::State;
    auto cut = Compaction(turn, order).run();
    auto tell = [&](State state, std::string text) {
        turn.host.report(ContextCompaction{state, std::move(text), {}});
    };
    if (!cut)
        tell(State::failed, failure_text(cut.error(), order.why));
    else if (*cut)
        tell(State::done,
             "The earlier part of the conversation was compacted. It stays saved in this session.");
    else if (order.why == Why::asked)
        tell(State::done, "No context to compact.");
    return cut;
}

}  // namespace

Result<bool> compact_turn(RunningTurn& turn, const CompactionOrder& order) {
    const auto cut = TRY(run_and_tell(turn, order));
    if (!cut) return false;
    // The turn's own messages anew: its prompt, what stays of its steps, and what came
    // since the last of them.
    std::vector<ModelMessage> since(
        std::make_move_iterator(turn.messages.begin() + static_cast<ptrdiff_t>(turn.recorded)),
        std::make_move_iterator(turn.messages.end()));
    turn.record = sessions::without_start(turn.record, cut->steps, cut->steering);
    turn.resumed.reset();
    UserMessage prompt;
    prompt.content = turn.record.user;
    turn.messages.assign(1, ModelMessage(std::move(prompt)));
    append_messages(turn.messages, turn.record.execution);
    turn.recorded = turn.messages.size();
    std::ranges::move(since, std::back_inserter(turn.messages));
    // Rules of folders may have gone with the messages that told them.
    turn.files_followed = 0;
    ContextMemory& memory = context_memory(turn.session);
    memory.scoped_rules.clear();
    memory.visited_folders.clear();
    memory.rules_recalled = false;
    turn.told = {};
    TRY(renew_request(turn));
    return true;
}

Result<bool> compact_session(AgentSession& session, TurnHost& host, const std::string& instructions,
                             const Cancel& cancel) {
    RunningTurn turn{.session = session, .host = host, .cancel = cancel};
    if (auto chosen = choose_model(turn); !chosen) {
        host.report(ContextCompaction{
            ContextCompaction::State::failed, failure_text(chosen.error(), Why::asked), {}});
        return std::unexpected(std::move(chosen).error());
    }
    turn.told = told_context(session.history);
    const auto cut = TRY(run_and_tell(turn, {.why = Why::asked, .instructions = instructions}));
    return cut.has_value();
}

}  // namespace zelk::agent
