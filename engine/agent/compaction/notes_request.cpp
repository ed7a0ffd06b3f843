#include "engine/agent/compaction/notes_request.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/rule_candidates.h"

namespace zelk::agent {
namespace {

class Text {
public:
    Text(const NotesRequest& request, size_t most_of_turns, size_t most_of_notes)
        : request_(request), of_turns_(most_of_turns), of_notes_(most_of_notes) {}

    std::string write() && {
        before();
        for (const WorkTurn& turn : request_.turns) add(turn);
        instructions();
        return std::move(text_);
    }

private:
    void before() {
        const CompactionState& state = request_.state;
        if (!request_.earlier.empty())
            text_ +=
                fmt::format("[The earlier compacted conversation, to summarize{}]\n{}\n\n",
                            state.saved ? fmt::format("; it is saved whole as L{}", state.ledger_count) : "",
                            clip_middle(request_.earlier, of_notes_, {}));
        if (!state.entries.empty()) {
            text_ += "[Rules, facts, decisions and status so far]\n";
            for (const NotesEntry& entry : state.entries)
                text_ += clip_middle(entry.text, of_notes_, {}) + "\n";
            text_ += "\n";
        }
        if (request_.earlier.empty() && !state.earlier.empty())
            text_ += "[Earlier summary]\n" + clip_middle(state.earlier, of_notes_, {}) + "\n\n";
    }

    void add(const WorkTurn& turn) {
        const std::string saved = request_.state.saved && turn.number ? fmt::format("M{}", turn.number) : "";
        auto quote = [&](std::string_view label, std::string_view text, std::string_view saved_as) {
            text_ += fmt::format("[{}]\n{}\n\n", label, clip_middle(text, of_turns_, saved_as));
        };
        if (turn.number) {
            text_ += fmt::format("[Turn {}]\n", turn.number);
            quote("User", turn.prompt, saved);
        } else {
            text_ += "[Turn in progress]\n";
            quote("User, this message stays in the conversation after the summary", turn.prompt, saved);
        }
        if (turn.before) {
            if (!turn.before->work.empty())
                quote("Earlier part of this turn, summarized", turn.before->work, {});
            for (const std::string& user : turn.before->users)
                quote("User, added while the assistant worked", user, saved);
        }
        for (const WorkPiece& piece : turn.pieces) {
            if (piece.kind == WorkPiece::Kind::user) {
                quote("User, added while the assistant worked", piece.text, saved);
            } else if (piece.kind == WorkPiece::Kind::answer) {
                quote("Assistant", piece.text, saved);
            } else {
                const WorkCall& call = turn.calls[piece.call];
                const std::string id = request_.state.saved ? fmt::format("T{}", call.number) : "";
                quote(fmt::format("Tool call T{}: {}", call.number, call.call->name),
                      call.call->arguments_json, id);
                if (call.result)
                    quote(fmt::format("Tool result T{}: {}", call.number, call.call->name),
                          call.result->output, id);
            }
        }
        if (!turn.final_reply.empty()) quote("Assistant", turn.final_reply, saved);
    }

    void instructions() {
        const CompactionState& state = request_.state;
        const bool open = request_.turns.back().number == 0;
        text_ +=
            "Write the compaction notes for the new turns above. The user's messages and the "
            "assistant's final replies stay in the conversation word for word, so do not repeat them.";
        text_ += state.saved ? " Every tool call stays saved whole under its ID; your notes tell the "
                               "assistant that continues this work which ones are worth opening."
                             : " The tool calls will not be available later, so keep in your notes the "
                               "details from them that the work still needs.";
        text_ +=
            "\n\nWrite these headings, in this order and without skipping any, each followed by its "
            "notes:\n\n";
        for (const WorkTurn& turn : request_.turns) heading(turn);
        text_ +=
            "\nUnder each heading:\nIn between: one to three sentences on what the assistant did "
            "before its final reply: what it looked at, what it found, what it changed or decided. "
            "Leave out what the final reply already says. Write \"none\" when there was nothing.\nThen "
            "one line for every tool call of the turn, starting with its ID like `T<number>:`, at most "
            "15 words: why it was used and what it showed that matters. Calls with one purpose may "
            "share a line that starts `T<first>–T<last>:`.\n";
        if (open) text_ += "For the turn in progress, give its notes so far.\n";
        text_ +=
            "\nThen only the new entries of these sections, each starting with its ID and the turn or "
            "tool call it comes from, like `F<number> (T<number>):`:\n\nRules:\nR1, R2, ...: each new "
            "instruction, rule or preference from the user, quoted word for word in double quotes, "
            "with ";
        text_ += state.saved ? "the ID of its turn, like M<number>" : "its turn, like `(turn <number>)`";
        if (open) text_ += ", or `(turn in progress)` for the turn still in progress";
        text_ +=
            ".\n\nFacts:\nF1, F2, ...: facts the work depends on, from these turns: names, paths, "
            "values, results, causes.\n\nDecisions:\nD1, D2, ...: each decision and why. When it "
            "changes an earlier entry, end with \"replaces\" and that entry's ID.\n\nStatus:\nS1, S2, "
            "...: where each part of the work stands now. When it updates an earlier entry, or answers "
            "or finishes an earlier open entry, end with \"replaces\" and that entry's "
            "ID.\n\nOpen:\nO1, O2, ...: questions waiting on the user, and next steps the user asked "
            "for.\n\n";
        if (!request_.earlier.empty())
            text_ += fmt::format(
                "Earlier:\nthree to five sentences that stand in for the earlier compacted "
                "conversation shown above, which {}leaves what the next assistant sees: what the user "
                "wanted, what was done and found, the decisions still in "
                "force, and where the work stood when it ended. Cover only that conversation; the "
                "turns after it and any turn in progress stay in view with the user's messages word "
                "for word, so leave them out. Its rules, status and open entries stay as they are, so "
                "do not repeat them.\n\n",
                state.saved ? fmt::format("is saved whole as L{} and ", state.ledger_count) : "");
        text_ +=
            "Never repeat or rewrite an entry that already exists; add a new one that replaces it. "
            "Write \"none\" under a section with nothing new.";
        numbering();
        text_ +=
            " Be exact: say what was verified, and mark anything only planned, assumed or not checked. "
            "Write only these notes.";
        rules();
    }

    void heading(const WorkTurn& turn) {
        text_ += turn.number ? fmt::format("Turn {}", turn.number) : "Turn in progress";
        if (turn.calls.empty())
            text_ += " (no tool calls)\n";
        else if (turn.calls.size() == 1)
            text_ += fmt::format(" (T{})\n", turn.calls[0].number);
        else
            text_ += fmt::format(" (T{}–T{})\n", turn.calls.front().number, turn.calls.back().number);
    }

    void numbering() {
        std::string_view between = " The highest IDs so far: ";
        for (size_t kind = 0; kind < kEntryLetters.size(); ++kind) {
            if (request_.state.highest[kind] == 0) continue;
            text_ += fmt::format("{}{}{}", between, kEntryLetters[kind], request_.state.highest[kind]);
            between = ", ";
        }
        text_ += between == ", " ? ". Number new entries after them." : " Number each kind from 1.";
    }

    void rules() {
        const auto candidates = find_rule_candidates(request_.turns, request_.state.entries);
        if (candidates.empty()) return;
        text_ +=
            "\n\nSentences from the user's messages that may set rules, found by code. File each one "
            "that still applies under Rules, quoted exactly with its turn ID; leave out complaints, "
            "reports and requests meant only for that moment:\n";
        for (const RuleCandidate& candidate : candidates) {
            const std::string turn = candidate.turn == 0    ? "turn in progress"
                                     : request_.state.saved ? fmt::format("M{}", candidate.turn)
                                                            : fmt::format("turn {}", candidate.turn);
            text_ += fmt::format("- {}: \"{}\"\n", turn, candidate.text);
        }
    }

    const NotesRequest& request_;
    const size_t of_turns_, of_notes_;
    std::string text_;
};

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
    for (const NotesEntry& entry : request.state.entries) longest = std::max(longest, entry.text.size());
    return longest;
}

}  // namespace

std::string clip_middle(std::string_view text, size_t most, std::string_view saved_as) {
    if (text.size() <= most) return std::string(text);
    const std::string_view head = utf8_prefix(text, most / 2), tail = utf8_suffix(text, most / 2);
    const size_t gone = text.size() - head.size() - tail.size();
    const std::string marker =
        saved_as.empty()
            ? fmt::format("[{} bytes left out here]", gone)
            : fmt::format("[{} bytes left out here; the whole text is saved in {}]", gone, saved_as);
    if (marker.size() + 2 >= gone) return std::string(text);
    return fmt::format("{}\n{}\n{}", head, marker, tail);
}

std::string notes_request_text(const NotesRequest& request, uint64_t most_tokens) {
    // Half of the longest quote, again and again; the notes of earlier compactions come last.
    auto tighter = [](size_t limit, size_t longest) {
        limit = std::min(limit, longest);
        return limit >= 512 ? limit / 2 : 0;
    };
    size_t of_turns = SIZE_MAX, of_notes = SIZE_MAX;
    for (;;) {
        std::string text = Text(request, of_turns, of_notes).write();
        const uint64_t tokens = estimate_tokens(text);
        if (tokens <= most_tokens) return text;
        if (of_notes == 0) {
            trace("context_compaction", "ledger request over its limit after clipping tokens={} limit={}",
                  tokens, most_tokens);
            return text;
        }
        if (of_turns > 0)
            of_turns = tighter(of_turns, longest_of_turns(request));
        else
            of_notes = tighter(of_notes, longest_of_notes(request));
    }
}

}  // namespace zelk::agent
