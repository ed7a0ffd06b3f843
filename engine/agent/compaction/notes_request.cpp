/*
 * Builds the text that asks a model for compaction notes, in two forms. Behind the conversation,
 * `Question` alone follows the system text and lists the turns and their calls. Written out,
 * `WrittenOut` first quotes the earlier state and the turns, then hands its string to `Question`,
 * which adds the full instructions or asks for what a first answer left out. `notes_request_text`
 * repeats that with smaller quote limits until the estimate fits or both limits are zero. The
 * turns must not be empty, and number 0 on the last one means that it still runs.
 */
#include "engine/agent/compaction/notes_request.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/agent/compaction/records.h"
#include "engine/agent/context/runtime_events.h"

namespace zelk::agent {
namespace {

// `most` counts bytes of the collapsed line, not characters. The cut falls on a UTF-8 boundary and
// the ellipsis comes on top, so with 80 the result may take 83 bytes.
std::string clipped_line(std::string_view text, size_t most) {
    const std::string line = collapse_white_space(text);
    if (line.size() <= most) return line;
    return std::string(trim(utf8_prefix(line, most), " ")) + "…";
}

// What to write, and how.
class Question {
public:
    // Appends to the caller's string and keeps references to it and to the request, so both must
    // outlive this object. `listed` means that the model sees the conversation itself rather than
    // turns written out in that string.
    Question(std::string& text, const NotesRequest& request, bool listed)
        : text_(text), request_(request), state_(request.state), listed_(listed) {}

    void write() {
        const bool open = request_.turns.back().number == 0;
        text_ += listed_ ? "Write the compaction notes for the turns of the conversation above that are "
                           "listed below; the turns after them stay in the conversation as they are. Answer "
                           "with text only and call no tools. This request comes from zelk, not from the "
                           "user, so leave it and the writing of these notes out of every note and entry."
                         : "Write the compaction notes for the new turns above.";
        text_ +=
            " The user's messages and the assistant's final replies stay in the conversation word for word, "
            "so do not repeat them.";
        text_ += state_.saved ? " Every tool call stays saved whole under its ID; your notes tell the "
                                "assistant that continues this work which ones are worth opening."
                              : " The tool calls will not be available later, so keep in your notes the "
                                "details from them that the work still needs.";
        text_ +=
            "\n\nWrite these headings, in this order and without skipping any, each followed by its "
            "notes:\n\n";
        for (const WorkTurn& turn : request_.turns) heading(turn);
        if (listed_)
            text_ +=
                "\nUnder each heading above are the turn's tool calls in order, with their IDs, so you can "
                "find them in the conversation; do not copy those lines.\n";
        text_ +=
            "\nUnder each heading:\nIn between: one to three sentences on what the assistant did "
            "before its final reply: what it looked at, what it found, what it changed or decided. "
            "Leave out what the final reply already says. Write \"none\" when there was nothing.\nThen "
            "one line for every tool call of the turn, starting with its ID like `T<number>:`, at most "
            "15 words: why it was used and what it showed that matters. Calls with one purpose may "
            "share a line that starts `T<first>–T<last>:`.\n";
        if (open)
            text_ += listed_ ? "For the turn in progress, give its notes so far, through the last tool call "
                               "listed under its heading; the calls after it stay in the conversation.\n"
                             : "For the turn in progress, give its notes so far.\n";
        sections(open);
        if (!request_.earlier.empty()) earlier();
        text_ +=
            "Never repeat or rewrite an entry that already exists; add a new one that replaces it. "
            "Write \"none\" under a section with nothing new.";
        numbering();
        text_ +=
            " Be exact: say what was verified, and mark anything only planned, assumed or not checked. "
            "Write only these notes.";
        rules();
    }

    // The second question, put only in the written-out form. With no turns missing it asks for the
    // earlier summary without looking at `missing.earlier`, so a `Missing` has to name at least
    // one of the two.
    void write_missing(const NotesRequest::Missing& missing) {
        if (missing.turns.empty()) {
            text_ +=
                "Your notes left out the summary of the earlier compacted conversation. Write only that now, "
                "under this heading:\n\n";
            return earlier();
        }
        text_ +=
            "Your notes on the turns above left some out. Write the notes for only these turns now, each "
            "heading followed by its notes:\n\n";
        for (const WorkTurn& turn : request_.turns)
            if (contains(missing.turns, turn.number)) heading(turn);
        text_ +=
            "\nUnder each heading, In between: with what the assistant did before its final reply, then a "
            "line for every tool call, starting with its ID, on why it was used and what it showed.\n\nThen "
            "any new entries from those turns under the same sections, each starting with its ID and the "
            "turn or tool call it comes from.";
        numbering();
        if (!missing.earlier) {
            text_ += " Write only these notes.";
            return;
        }
        text_ +=
            " Your notes also left out the summary of the earlier compacted conversation; after the entries, "
            "write it under this heading:\n\n";
        earlier();
        text_ += "Write only these notes.";
    }

private:
    // Turn 1 with calls 1 and 2 gives `Turn 1 (T1–T2)`, a running turn with calls 3 to 5 `Turn in
    // progress (T3–T5)`. The range comes from the first and last call alone, so the calls must be
    // in rising order.
    void heading(const WorkTurn& turn) {
        text_ += turn.number ? fmt::format("Turn {}", turn.number) : "Turn in progress";
        if (turn.calls.empty())
            text_ += " (no tool calls)";
        else if (turn.calls.size() == 1)
            text_ += fmt::format(" (T{})", turn.calls[0].number);
        else
            text_ += fmt::format(" (T{}–T{})", turn.calls.front().number, turn.calls.back().number);
        if (listed_)
            if (const std::string begins = clipped_line(turn.prompt, 80); !begins.empty())
                text_ += ", which begins “" + begins + "”";
        text_ += "\n";
        if (!listed_) return;
        for (const WorkCall& call : turn.calls)
            text_ += fmt::format("  T{} {}: {}\n", call.number, call.call->name,
                                 clipped_line(arguments_digest(call.call->arguments_json), 60));
    }

    void sections(bool open) {
        text_ +=
            "\nThen only the new entries of these sections, each starting with its ID and the turn or "
            "tool call it comes from, like `F<number> (T<number>):`:\n\nRules:\nR1, R2, ...: each new "
            "instruction, rule or preference from the user, quoted word for word in double quotes, "
            "with ";
        text_ += state_.saved ? "the ID of its turn, like M<number>" : "its turn, like `(turn <number>)`";
        if (open) text_ += ", or `(turn in progress)` for the turn still in progress";
        text_ +=
            ".\n\nFacts:\nF1, F2, ...: facts the work depends on, from these turns: names, paths, "
            "values, results, causes.\n\nDecisions:\nD1, D2, ...: each decision and why. When it "
            "changes an earlier entry, end with \"replaces\" and that entry's ID.\n\nStatus:\nS1, S2, "
            "...: where each part of the work stands now. When it updates an earlier entry, or answers "
            "or finishes an earlier open entry, end with \"replaces\" and that entry's "
            "ID.\n\nOpen:\nO1, O2, ...: questions waiting on the user, and next steps the user asked "
            "for.\n\n";
    }

    // Both forms and both questions share this paragraph. With saved records and a ledger count of
    // 2 it says that the conversation is saved whole as L2 and leaves the view; without records,
    // just that it leaves.
    void earlier() {
        text_ += fmt::format(
            "Earlier:\nthree to five sentences that stand in for the earlier compacted conversation {}, "
            "which {}leaves what the next assistant sees: what the user wanted, what was done and found, the "
            "decisions still in force, and where the work stood when it ended. Cover only that conversation; "
            "the turns after it and any turn in progress stay in view with the user's messages word for "
            "word, so leave them out. Its rules, status and open entries stay as they are, so do not repeat "
            "them.\n\n",
            listed_ ? "at the start of the conversation above" : "shown above",
            state_.saved ? fmt::format("is saved whole as L{} and ", state_.ledger_count) : "");
    }

    // Tells the model where to go on counting. `highest` and `kEntryLetters` share their index, so
    // {1, 5, 4, 2, 0} becomes `R1, F5, D4, S2`, and the kind at 0 is passed over.
    void numbering() {
        std::string_view between = " The highest IDs so far: ";
        for (size_t kind = 0; kind < kEntryLetters.size(); ++kind) {
            uint64_t highest = state_.highest[kind];
            // On a second question the entries of the first answer come apart from the state.
            // Their numbers are taken in here, or the model could be told to start again from one
            // already used.
            if (request_.missing)
                for (const NotesEntry& entry : request_.missing->entries)
                    if (entry.id[0] == kEntryLetters[kind]) highest = std::max(highest, entry.number());
            if (highest == 0) continue;
            text_ += fmt::format("{}{}{}", between, kEntryLetters[kind], highest);
            between = ", ";
        }
        // `between` doubles as a flag: it turns into a comma with the first ID written, so any
        // other value means that no kind has an entry yet.
        text_ += between == ", " ? ". Number new entries after them." : " Number each kind from 1.";
    }

    void rules() {
        if (request_.rules.empty()) return;
        text_ +=
            "\n\nSentences from the user's messages that may set rules, found by code. File each one "
            "that still applies under Rules, quoted exactly with its turn ID; leave out complaints, "
            "reports and requests meant only for that moment:\n";
        // Names each source in the form that `sections` asks for: `M3` with saved records, `turn
        // 3` without, and a fixed phrase for turn 0. The sentences are not clipped, so they take
        // their full length whatever the quote limits are.
        for (const RuleCandidate& candidate : request_.rules) {
            const std::string turn = candidate.turn == 0 ? "turn in progress"
                                     : state_.saved      ? fmt::format("M{}", candidate.turn)
                                                         : fmt::format("turn {}", candidate.turn);
            text_ += fmt::format("- {}: \"{}\"\n", turn, candidate.text);
        }
    }

    std::string& text_;
    const NotesRequest& request_;
    const CompactionState& state_;
    const bool listed_;
};

// The turns written out, with what is known from before them.
class WrittenOut {
public:
    // Both limits are bytes for each quote, not for the whole text. The first holds for what was
    // said and done in these turns, the second for what earlier compactions left, so that the two
    // can be tightened apart.
    WrittenOut(const NotesRequest& request, size_t most_of_turns, size_t most_of_notes)
        : request_(request), of_turns_(most_of_turns), of_notes_(most_of_notes) {}

    // Callable only on an rvalue, because the text is moved out and the object is spent. The
    // instructions must come last: they speak of the turns and the earlier conversation as shown
    // above.
    std::string write() && {
        before();
        size_t left_out = 0;
        for (size_t i = 0; i < request_.turns.size(); ++i) {
            if (!shown(i)) {
                ++left_out;
                continue;
            }
            // A gap is told before the next shown turn or, at the end, after the loop. With ten
            // turns and only turn 5 missing, turns 3 to 7 are shown, with 2 told before them and 3
            // after.
            tell_left_out(std::exchange(left_out, 0));
            add(request_.turns[i]);
        }
        tell_left_out(left_out);
        Question instructions(text_, request_, false);
        if (request_.missing)
            instructions.write_missing(*request_.missing);
        else
            instructions.write();
        return std::move(text_);
    }

private:
    // A second question shows the turns around those that it is about.
    bool shown(size_t at) const {
        if (!request_.missing) return true;
        // Takes up to two turns on either side. `at` is unsigned, so no more than `at` is
        // subtracted; index 1 gives the range from 0 up to, but not including, 4. When only the
        // earlier summary is missing, no turn matches and all become one gap.
        const size_t from = at - std::min<size_t>(at, 2), to = std::min(at + 3, request_.turns.size());
        return std::ranges::any_of(request_.turns.subspan(from, to - from), [&](const WorkTurn& turn) {
            return contains(request_.missing->turns, turn.number);
        });
    }

    void tell_left_out(size_t count) {
        if (count)
            text_ += count == 1 ? "[1 turn is left out here]\n\n"
                                : fmt::format("[{} turns are left out here]\n\n", count);
    }

    void entries(std::string_view label, std::span<const NotesEntry> first,
                 std::span<const NotesEntry> more) {
        if (first.empty() && more.empty()) return;
        text_.append(label).append("\n");
        for (auto list : {first, more})
            for (const NotesEntry& entry : list) text_ += clip_middle(entry.text, of_notes_, {}) + "\n";
        text_ += "\n";
    }

    void before() {
        const CompactionState& state = request_.state;
        const auto added = request_.missing ? request_.missing->entries : std::span<const NotesEntry>();
        const bool shows_earlier =
            !request_.earlier.empty() && (!request_.missing || request_.missing->earlier);
        // With the earlier conversation written out, the entries and summary in the state are not
        // shown, just the entries of the first answer. On a first question that list is empty and
        // writes nothing.
        if (shows_earlier) {
            text_ +=
                fmt::format("[The earlier compacted conversation, to summarize{}]\n{}\n\n",
                            state.saved ? fmt::format("; it is saved whole as L{}", state.ledger_count) : "",
                            clip_middle(request_.earlier, of_notes_, {}));
            return entries("[Rules, facts, decisions and status your notes added]", {}, added);
        }
        entries("[Rules, facts, decisions and status so far]", state.entries, added);
        if (!state.earlier.empty())
            text_ += "[Earlier summary]\n" + clip_middle(state.earlier, of_notes_, {}) + "\n\n";
    }

    void quote(std::string_view label, std::string_view text, size_t most, std::string_view saved_as) {
        text_.append("[").append(label).append("]\n");
        text_.append(clip_middle(text, most, saved_as)).append("\n\n");
    }

    void add(const WorkTurn& turn) {
        const bool saves = request_.state.saved;
        // Stays empty for the turn in progress, which has no number; a clipped quote then tells
        // how many bytes are gone but names no place to find them.
        const std::string saved = saves && turn.number ? fmt::format("M{}", turn.number) : "";
        text_ += turn.number ? fmt::format("[Turn {}]\n", turn.number) : "[Turn in progress]\n";
        quote(turn.number ? "User" : "User, this message stays in the conversation after the summary",
              turn.prompt, of_turns_, saved);
        constexpr std::string_view kAdded = "User, added while the assistant worked";
        // The part of this turn that was already summarized goes before its remaining pieces. It
        // falls under the notes limit, so it is cut only once the limit for the turns has reached
        // zero.
        if (turn.before) {
            if (!turn.before->work.empty())
                quote("Earlier part of this turn, summarized", turn.before->work, of_notes_, {});
            for (const std::string& user : turn.before->users) quote(kAdded, user, of_notes_, saved);
            if (turn.before->first_tool)
                text_ += fmt::format("[Its tools so far: T{} to T{}]\n\n", turn.before->first_tool,
                                     turn.before->last_tool);
        }
        // Pieces keep messages and calls in their order. A call piece holds an index into this
        // turn's own `calls`, not the `T` number.
        for (const WorkPiece& piece : turn.pieces) {
            switch (piece.kind) {
                case WorkPiece::Kind::user: quote(kAdded, piece.text, of_turns_, saved); break;
                case WorkPiece::Kind::answer: quote("Assistant", piece.text, of_turns_, saved); break;
                case WorkPiece::Kind::note:
                    quote("From zelk, not the user", piece.text, of_turns_, saved);
                    break;
                case WorkPiece::Kind::call: add(turn.calls[piece.call]); break;
            }
        }
        if (!turn.final_reply.empty()) quote("Assistant", turn.final_reply, of_turns_, saved);
    }

    void add(const WorkCall& call) {
        const std::string id = request_.state.saved ? fmt::format("T{}", call.number) : "";
        quote(fmt::format("Tool call T{}: {}", call.number, call.call->name), call.call->arguments_json,
              of_turns_, id);
        if (!call.result) return;
        quote(fmt::format("Tool result T{}: {}", call.number, call.call->name), call.result->output,
              of_turns_, id);
        if (call.result->output_handle.empty()) return;
        // `quote` ended with two newlines; dropping one puts this sentence right under the result
        // instead of after a blank line.
        text_.pop_back();
        text_ += "The whole result is saved as " + call.result->output_handle +
                 "; open it with read_tool_result.\n\n";
    }

    const NotesRequest& request_;
    const size_t of_turns_, of_notes_;
    std::string text_;
};

// Covers the texts that `add` quotes under the turns limit. It measures the whole request, uncut,
// even when a second question shows only some of the turns.
size_t longest_of_turns(const NotesRequest& request) {
    size_t longest = 0;
    auto see = [&](std::string_view text) { longest = std::max(longest, text.size()); };
    for (const WorkTurn& turn : request.turns) {
        see(turn.prompt);
        see(turn.final_reply);
        for (const WorkPiece& piece : turn.pieces) see(piece.text);
        for (const WorkCall& call : turn.calls) {
            see(call.call->arguments_json);
            if (call.result) see(call.result->output);
        }
    }
    return longest;
}

size_t longest_of_notes(const NotesRequest& request) {
    size_t longest = std::max(request.earlier.size(), request.state.earlier.size());
    auto see = [&](std::string_view text) { longest = std::max(longest, text.size()); };
    for (const NotesEntry& entry : request.state.entries) see(entry.text);
    if (request.missing)
        for (const NotesEntry& entry : request.missing->entries) see(entry.text);
    if (const auto& before = request.turns.front().before) {
        see(before->work);
        for (const std::string& user : before->users) see(user);
    }
    return longest;
}

}  // namespace

// The limit is a target, not a bound: head and tail get half each and the marker comes on top. Of
// 1000 ASCII bytes with `most` 512, 256 stay at each end and 488 go; a 25-byte marker and two
// newlines bring the result to 539.
std::string clip_middle(std::string_view text, size_t most, std::string_view saved_as) {
    if (text.size() <= most) return std::string(text);
    const std::string_view head = utf8_prefix(text, most / 2), tail = utf8_suffix(text, most / 2);
    const size_t gone = text.size() - head.size() - tail.size();
    const std::string marker =
        saved_as.empty()
            ? fmt::format("[{} bytes left out here]", gone)
            : fmt::format("[{} bytes left out here; the whole text is saved in {}]", gone, saved_as);
    // Clips only where that saves bytes, so the result is never longer than the text. At the same
    // limit, 530 bytes would lose 18 to a marker of 24, and stay whole. Under a limit of 0, short
    // texts survive for this reason.
    if (marker.size() + 2 >= gone) return std::string(text);
    return fmt::format("{}\n{}\n{}", head, marker, tail);
}

// Puts the system text at the head of the message, where the other form only counts it. It asks
// the full question; the second one exists only written out.
std::string notes_request_after_conversation(const NotesRequest& request) {
    std::string text(kNotesSystemText);
    text += "\n\n";
    Question(text, request, true).write();
    return text;
}

std::string notes_request_text(const NotesRequest& request, uint64_t most_tokens) {
    // Half of the longest quote, again and again; the notes of earlier compactions come last.
    auto tighter = [](size_t limit, size_t longest) {
        // Starting from the longest quote skips the limits between it and `SIZE_MAX`, which would
        // cut nothing and only cost another round.
        limit = std::min(limit, longest);
        return limit >= 512 ? limit / 2 : 0;
    };
    // The first try cuts nothing. With a longest quote of 4000 bytes, the turns limit then goes
    // 2000, 1000, 500, 0, and only after that does the notes limit start down in the same way.
    size_t of_turns = SIZE_MAX, of_notes = SIZE_MAX;
    for (;;) {
        std::string text = WrittenOut(request, of_turns, of_notes).write();
        // The system text is not in the returned string but counts against the limit, which leaves
        // the caller room to send it along.
        const uint64_t tokens = estimate_tokens(text) + estimate_tokens(kNotesSystemText);
        if (tokens <= most_tokens) return text;
        // With both limits at zero nothing is left to tighten. The text is returned although it is
        // too long, so a caller cannot take the limit for granted; the event records both figures.
        if (of_notes == 0) {
            note_event(
                {.detail = fmt::format("ledger request over its limit after clipping tokens={} limit={}",
                                       tokens, most_tokens)});
            return text;
        }
        if (of_turns > 0)
            of_turns = tighter(of_turns, longest_of_turns(request));
        else
            of_notes = tighter(of_notes, longest_of_notes(request));
    }
}

}  // namespace zelk::agent
