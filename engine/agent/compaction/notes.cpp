/*
 * Brings a compaction state up to date with a run of turns, asking a model for notes on them where
 * their own text won't do. One request after the live conversation is tried first; if that fails,
 * the turns are written out in batches, each building on the state the one before it left. An
 * answer is read, completed by at most one follow-up, checked for doubts and merged into a copy,
 * which replaces the working state if its shape holds. Batches without a usable answer still go
 * in, with the user's likely rules quoted. The earlier conversation goes along until the first
 * batch asked about is done.
 */
#include "engine/agent/compaction/notes.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/text/cut.h"
#include "engine/agent/compaction/notes_check.h"
#include "engine/agent/compaction/notes_request.h"
#include "engine/agent/context/runtime_events.h"

namespace zelk::agent {
namespace {

constexpr int kSmallerRequests = 3;
// Of a conversation far beyond any window: notes on what is older would only be dropped again.
constexpr size_t kMostBatches = 4;
constexpr size_t kEarlierWithoutNotes = 2400;
// Estimated tokens added for the framing around the texts, on top of what the texts themselves
// cost.
constexpr uint64_t kInstructions = 596, kItemFrame = 8, kTurnFrame = 16, kEarlierFrame = 120;

// Errors after which neither another model nor another batch is tried. A follow-up question is the
// exception: being cancelled there leaves the first notes in use.
bool ends_all(const Error& error) { return error == "Cancelled" || error == "RouteChanged"; }

// A turn with one piece and one call costs 16 + 8 + 8 = 32 tokens on top of its texts. A call that
// has no result yet counts with its name and arguments.
uint64_t cost_of(const WorkTurn& turn) {
    uint64_t cost = kTurnFrame + estimate_tokens(turn.prompt) + estimate_tokens(turn.final_reply);
    for (const WorkPiece& piece : turn.pieces) cost += kItemFrame + estimate_tokens(piece.text);
    for (const WorkCall& call : turn.calls) {
        cost += kItemFrame + estimate_tokens(call.call->name) + estimate_tokens(call.call->arguments_json);
        if (call.result) cost += estimate_tokens(call.result->output);
    }
    return cost;
}

// Finished turns in the state are left out, so this doesn't grow with their number; entries and
// the open turn's work do count.
uint64_t cost_of(const CompactionState& state) {
    uint64_t cost =
        estimate_tokens(kNotesSystemText) + kInstructions + kItemFrame + estimate_tokens(state.earlier);
    for (const NotesEntry& entry : state.entries) cost += kItemFrame + estimate_tokens(entry.text);
    if (!state.open) return cost;
    for (const std::string& user : state.open->users) cost += estimate_tokens(user);
    return cost + estimate_tokens(state.open->work);
}

// Adds the turns and what the notes say of them.
void take_in(CompactionState& state, std::span<const WorkTurn> turns, WorkNotes notes) {
    // A number without a note gives an empty text, so turns and calls the model passed over are
    // still taken in.
    auto text_for = [](const std::vector<WorkNotes::Note>& all, uint64_t number) {
        auto note = std::ranges::find(all, number, &WorkNotes::Note::number);
        return note == all.end() ? std::string() : note->text;
    };
    // There has to be at least one turn here, as the first is looked at. If it has `before`, it
    // continues the open turn and brings those notes along, so the open one can be dropped below.
    // Otherwise the open turn is closed without a number or a final reply.
    if (state.open && !turns.front().before) {  // its rest never came: the turn was given up
        OpenTurnNotes& open = *state.open;
        // The prompt was kept apart from later messages while the turn was open; in a closed turn
        // it is the first of them.
        open.users.insert(open.users.begin(), open.text);
        state.turns.push_back({.users = std::move(open.users),
                               .work = std::move(open.work),
                               .first_tool = open.first_tool,
                               .last_tool = open.last_tool,
                               .tools = std::move(open.tools)});
    }
    state.open.reset();
    for (const WorkTurn& turn : turns) {
        OpenTurnNotes part = turn.before.value_or(OpenTurnNotes{});
        for (const WorkPiece& piece : turn.pieces)
            if (piece.kind == WorkPiece::Kind::user) part.users.emplace_back(piece.text);
        const std::string note = text_for(notes.turns, turn.number);
        // The line break goes in just between two texts that both have content, so a continued
        // turn doesn't gain blank lines.
        part.work.append(part.work.empty() || note.empty() ? "" : "\n").append(note);
        for (const WorkCall& call : turn.calls) {
            part.tools.push_back({call.number, call_line(call), text_for(notes.calls, call.number)});
            // Zero means no call yet. A turn continued from calls 5 to 7 that now brings 8 and 9
            // keeps 5 as its first and gets 9 as its last. The counter ends at the last call seen,
            // so calls have to come in rising order.
            if (!part.first_tool) part.first_tool = call.number;
            state.tool_count = part.last_tool = call.number;
        }
        add_used(state.used, turn.calls);
        // Number 0 marks the turn in progress. It becomes the open turn, with its prompt apart,
        // and leaves the turn count as it is.
        if (turn.number == 0) {
            part.text = turn.prompt;
            state.open = std::move(part);
            continue;
        }
        state.turn_count = turn.number;
        part.users.insert(part.users.begin(), turn.prompt);
        state.turns.push_back({.number = turn.number,
                               .users = std::move(part.users),
                               .work = std::move(part.work),
                               .final = turn.final_reply,
                               .first_tool = part.first_tool,
                               .last_tool = part.last_tool,
                               .tools = std::move(part.tools)});
    }
    std::ranges::move(notes.entries, std::back_inserter(state.entries));
    // Worked out after the new entries are in, so that the next ones are numbered behind them.
    state.highest = highest_numbers(state);
    // Notes that say nothing of the earlier conversation must not wipe the text that stands for
    // it.
    if (!notes.earlier.empty()) state.earlier = std::move(notes.earlier);
}

class Notes {
public:
    // The order, the callback and the progress are held by reference and must outlive this object.
    // The state is a copy, so a failed run leaves the caller's as it was.
    Notes(const NotesOrder& order, const AskForNotes& ask, NotesProgress& progress)
        : order_(order), ask_(ask), progress_(progress), state_(order.state) {}

    // Good for one call, as the state is moved out at the end. The order needs at least one turn,
    // because the check below reads the last one.
    Result<CompactionState> write() {
        const std::span<const WorkTurn> all = order_.turns;
        if (needs_no_notes(all)) {
            take_in(state_, all, {});
            return std::move(state_);
        }
        uint64_t calls = 0;
        for (const WorkTurn& turn : all) calls += turn.calls.size();
        progress_.expect(calls, !order_.earlier.empty());

        // False means that the state is as it was, so the batches can start from it.
        const bool noted = TRY(after_conversation());
        if (noted) return std::move(state_);
        std::vector<std::span<const WorkTurn>> batches;
        // The step reads the batch just added. Each batch has at least one turn, so this comes to
        // an end. All are cut before any notes are taken, by the cost of the state at the start.
        for (size_t from = 0; from < all.size(); from += batches.back().size())
            batches.push_back(all.subspan(from, batch_from(from)));
        // With six batches the two oldest are passed over; with four or fewer, none.
        const size_t passed = batches.size() - std::min(batches.size(), kMostBatches);
        if (passed > 0)
            note_event({.detail = fmt::format("compaction goes on without notes on the oldest turns "
                                              "batches={} of={}",
                                              passed, batches.size())});
        for (size_t i = 0; i < batches.size(); ++i) {
            // This leaves earlier_is_due_ set, so the earlier conversation goes with the first
            // batch that is asked about.
            if (i < passed) {
                without_notes(batches[i], find_rule_candidates(batches[i], state_.entries));
                continue;
            }
            TRY(written_out(batches[i], i + 1 == batches.size()));
            earlier_is_due_ = false;
        }
        return std::move(state_);
    }

private:
    // Messages and replies stay as they are, if there is room for them.
    bool needs_no_notes(std::span<const WorkTurn> turns) const {
        uint64_t tokens = 0;
        for (const WorkTurn& turn : turns) tokens += cost_of(turn);
        // An earlier conversation still due always needs an answer, as its summary comes from
        // there. The last turn must be finished, and a possible rule is enough to ask, since a
        // model has to judge it.
        return tokens <= order_.room && earlier().empty() &&
               std::ranges::none_of(turns, &WorkTurn::has_work) && turns.back().number != 0 &&
               find_rule_candidates(turns, state_.entries).empty();
    }

    // The provider's cache has all but the question.
    Result<bool> after_conversation() {
        // The optional holds the tokens left for the question behind the conversation; without it
        // this way is closed.
        if (!order_.after_conversation) return false;
        const auto rules = find_rule_candidates(order_.turns, state_.entries);
        const std::string text = notes_request_after_conversation(
            {.state = state_, .turns = order_.turns, .earlier = order_.earlier, .rules = rules});
        if (const uint64_t tokens = estimate_tokens(text); tokens > *order_.after_conversation) {
            note_event({.detail = fmt::format("compaction notes after the conversation do not fit tokens={} "
                                              "room={}; writing the turns out",
                                              tokens, *order_.after_conversation)});
            return false;
        }
        // This one answer covers all the turns, so it is also the last.
        begin_answer(order_.turns, true);
        auto answer = ask({.text = text, .after_conversation = true});
        if (!answer && ends_all(answer.error())) return std::unexpected(std::move(answer).error());
        // A refused answer has left the state untouched, and the turns can be written out from
        // there. An error from the follow-up ends the run instead.
        if (answer && TRY(use(*answer, order_.turns, rules))) return true;
        note_event(
            {.failed = true,
             .detail = fmt::format("compaction notes after the conversation failed err={}; writing the "
                                   "turns out",
                                   answer ? "InvalidCheckpoint" : answer.error().name)});
        return false;
    }

    // The first turn is taken whatever it costs, or the caller would never get past it. With a
    // limit of 1000, a state of 700 and turns of 200 each, the first makes 900 and the second
    // 1100, so the batch is one turn long.
    size_t batch_from(size_t from) const {
        uint64_t total = cost_of(state_);
        if (from == 0 && !order_.earlier.empty()) total += kEarlierFrame + estimate_tokens(order_.earlier);
        size_t count = 0;
        for (; from + count < order_.turns.size(); ++count) {
            total += cost_of(order_.turns[from + count]);
            if (count > 0 && total > order_.limit) break;
        }
        return count;
    }

    std::string_view earlier() const { return earlier_is_due_ ? order_.earlier : std::string_view(); }

    Result<void> written_out(std::span<const WorkTurn> turns, bool last) {
        if (needs_no_notes(turns)) {
            take_in(state_, turns, {});
            return {};
        }
        const auto rules = find_rule_candidates(turns, state_.entries);
        const NotesRequest request{.state = state_, .turns = turns, .earlier = earlier(), .rules = rules};
        begin_answer(turns, last);
        Error error;
        // The usual model is asked first, then the other one, both with the same request. A bad
        // shape counts as a failure like any error that doesn't end the run.
        for (bool other_model : {false, true}) {
            auto answer = ask_within_limit(request, other_model);
            if (answer && TRY(use(*answer, turns, rules))) return {};
            if (!answer && ends_all(answer.error())) return std::unexpected(std::move(answer).error());
            // The first failure is the one reported: EmptySummary followed by SummaryTooLong stays
            // EmptySummary.
            if (!other_model || error.name.empty())
                error = answer ? Error("InvalidCheckpoint") : std::move(answer).error();
        }
        // What was said and done is saved, notes or not. Earlier answers were of use.
        if (!order_.needed && earlier_is_due_) return std::unexpected(std::move(error));
        note_event({.failed = true,
                    .detail = fmt::format("compaction goes on without notes turns={} err={}", turns.size(),
                                          error.name)});
        without_notes(turns, rules);
        // No answer has summed up the earlier conversation, so the summary there was before stands
        // in, clipped.
        if (earlier_is_due_) keep_earlier_summary();
        return {};
    }

    // Up to four requests go out, the first at the full limit. The smaller limit is kept for this
    // call alone, so another model or batch starts at the full one again.
    Result<std::string> ask_within_limit(const NotesRequest& request, bool other_model) {
        uint64_t limit = order_.limit;
        for (int smaller = 0;; ++smaller) {
            const std::string text = notes_request_text(request, limit);
            auto answer = ask({.text = text, .other_model = other_model});
            if (answer || answer.error() != "SummaryTooLong") return answer;
            const uint64_t tokens = estimate_tokens(kNotesSystemText) + estimate_tokens(text);
            if (smaller == kSmallerRequests) {
                note_event({.failed = true,
                            .detail = fmt::format("compaction request refused as too long tokens={} after {} "
                                                  "smaller requests",
                                                  tokens, smaller)});
                return answer;
            }
            // Three quarters of what was sent, not of the old limit, so that a request well below
            // the limit shrinks too. From 10003 tokens it becomes 2500 * 3 = 7500.
            limit = tokens / 4 * 3;
            note_event({.failed = true,
                        .detail = fmt::format("compaction request refused as too long tokens={}; writing the "
                                              "turns out within tokens={}",
                                              tokens, limit)});
        }
    }

    // An answer of nothing but white space becomes an error, so that it leads to another try
    // instead of being read as notes.
    Result<std::string> ask(const NotesQuestion& question) {
        auto answer = ask_(question);
        if (answer && trim(*answer).empty()) return fail("EmptySummary");
        return answer;
    }

    // Turns without calls are skipped; if none has any, both numbers are 0.
    void begin_answer(std::span<const WorkTurn> turns, bool last) {
        uint64_t first_call = 0, last_call = 0;
        for (const WorkTurn& turn : turns) {
            if (turn.calls.empty()) continue;
            if (!first_call) first_call = turn.calls.front().number;
            last_call = turn.calls.back().number;
        }
        progress_.begin(first_call, last_call, last);
    }

    // Takes the turns in with the notes of that answer. False: it would have spoilt what was there.
    Result<bool> use(std::string_view answer, std::span<const WorkTurn> turns,
                     std::span<const RuleCandidate> rules) {
        WorkNotes notes = read_notes(answer, turns, state_);
        // Comes before the doubts are marked, so that notes from the follow-up are checked as
        // well. If it fails, the state hasn't been touched yet.
        TRY(ask_for_missing(notes, turns, rules));
        mark_doubts(notes, turns, state_, order_.said);
        // The turns that stand there stay as they are, and may be very many.
        std::vector<CompactedTurn> standing = std::exchange(state_.turns, {});
        CompactionState next = state_;
        take_in(next, turns, std::move(notes));
        if (const std::string_view wrong = wrong_shape(state_, next); !wrong.empty()) {
            note_event(
                {.failed = true,
                 .detail = "compaction output has the wrong shape and is not saved: " + std::string(wrong)});
            state_.turns = std::move(standing);
            return false;
        }
        std::ranges::move(next.turns, std::back_inserter(standing));
        next.turns = std::move(standing);
        state_ = std::move(next);
        // The answer brought no summary of the earlier conversation and none stood before, so the
        // older one is used.
        if (state_.earlier.empty() && earlier_is_due_) keep_earlier_summary();
        return true;
    }

    Result<void> ask_for_missing(WorkNotes& notes, std::span<const WorkTurn> turns,
                                 std::span<const RuleCandidate> rules) {
        // Asks again when a turn was left out or the earlier conversation has no summary yet;
        // anything else missing isn't worth a second request.
        NotesRequest::Missing missing{.turns = turns_left_out(notes, turns),
                                      .earlier = !earlier().empty() && notes.earlier.empty(),
                                      .entries = notes.entries};
        if (missing.turns.empty() && !missing.earlier) return {};
        const NotesRequest request{
            .state = state_, .turns = turns, .earlier = earlier(), .rules = rules, .missing = &missing};
        auto answer = ask({.text = notes_request_text(request, order_.limit)});
        if (!answer) {
            // The first notes are good enough to go on with after other errors, even a cancelled
            // follow-up, but not after a changed route.
            if (answer.error() == "RouteChanged") return std::unexpected(std::move(answer).error());
            if (answer.error() == "Cancelled")
                note_event({.detail = "compaction notes follow-up cancelled; keeping the first notes"});
            else
                note_event(
                    {.failed = true,
                     .detail = fmt::format("compaction notes follow-up failed err={}; keeping the first "
                                           "notes",
                                           answer.error().name)});
            return {};
        }
        // A copy, because the first notes haven't been accepted yet and must not get into the
        // state before the shape check.
        CompactionState numbered = state_;  // by the first notes, too
        numbered.entries.insert(numbered.entries.end(), notes.entries.begin(), notes.entries.end());
        WorkNotes more = read_notes(*answer, turns, numbered);
        note_event({.detail = fmt::format("compaction notes follow-up: missing_turns={} summary_missing={} "
                                          "noted={}",
                                          missing.turns.size(), missing.earlier, more.noted.size())});
        add_notes(notes, std::move(more));
        return {};
    }

    // The rules in the user's own words, as nobody has judged them.
    void without_notes(std::span<const WorkTurn> turns, std::span<const RuleCandidate> rules) {
        WorkNotes notes;
        // The number is raised before use: with R7 the highest, the first rule here is R8. It is
        // read from the state each time, so batches in a row don't reuse numbers.
        uint64_t number = highest_numbers(state_)[0];
        for (const RuleCandidate& rule : rules) {
            // A rule from turn 12 is marked M12 if records are saved and "turn 12" if not. Turn 0
            // is the one in progress.
            const std::string from =
                rule.turn ? fmt::format("{}{}", state_.saved ? "M" : "turn ", rule.turn) : "turn in progress";
            const std::string id = fmt::format("R{}", ++number);
            notes.entries.push_back({id, fmt::format("{} ({}): \"{}\"", id, from, rule.text)});
        }
        take_in(state_, turns, std::move(notes));
    }

    void keep_earlier_summary() {
        if (!order_.earlier_summary.empty())
            state_.earlier = clip_middle(order_.earlier_summary, kEarlierWithoutNotes, {});
    }

    const NotesOrder& order_;
    const AskForNotes& ask_;
    NotesProgress& progress_;
    // Grows with each batch taken in; later requests and rule searches are made against it.
    CompactionState state_;
    bool earlier_is_due_ = true;  // its summary: the first answer brings it
};

}  // namespace

Result<CompactionState> write_notes(const NotesOrder& order, const AskForNotes& ask,
                                    NotesProgress& progress) {
    return Notes(order, ask, progress).write();
}

// Takes the turns in with filler in place of a model's notes, so the result has a plausible size
// but no content. A turn with work gets 60 times "notes ", 360 characters, and a call 15 times, 90
// characters. Entries and the earlier text stay as they are.
CompactionState with_usual_notes(CompactionState state, const std::vector<WorkTurn>& turns) {
    constexpr size_t kOnTurn = 60, kOnCall = 15;
    auto words = [](size_t count) {
        std::string text;
        while (count-- > 0) text += "notes ";
        return text;
    };
    WorkNotes notes;
    for (const WorkTurn& turn : turns) {
        if (turn.has_work()) notes.turns.push_back({turn.number, words(kOnTurn)});
        for (const WorkCall& call : turn.calls) notes.calls.push_back({call.number, words(kOnCall)});
    }
    // With no turns the state goes back unchanged, as taking them in reads the first one.
    if (!turns.empty()) take_in(state, turns, std::move(notes));
    return state;
}

}  // namespace zelk::agent
