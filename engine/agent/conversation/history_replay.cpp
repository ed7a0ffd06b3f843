/*
 * Turns a stored history into the messages that a model is sent. replay_history walks the entries
 * in order and hands each to a Replay, which appends a summary, or a turn's user text, tool steps
 * and ending. How an interrupted turn ends depends on whether a resume follows it. Entries must be
 * added in their stored order, because a compaction decides which provider replays the turns after
 * it may keep.
 */
#include "engine/agent/conversation/history_replay.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>

#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/agent/compaction/block.h"
#include "engine/agent/conversation/tool_steps.h"
#include "engine/config/words.h"
#include "engine/tools/results/command_replay.h"

namespace zelk::agent {
namespace {

using conversation::Turn;
using Entries = std::span<const std::shared_ptr<const HistoryEntry>>;

constexpr std::string_view kNothingRan =
    "<session_resumed>\n"
    "zelk stopped before it answered the message above, because it crashed or its window was closed. Nothing "
    "ran. Answer that message now.\n"
    "</session_resumed>";
// Follows an interrupted turn that nothing goes on with, as a message of the user.
constexpr std::string_view kAborted =
    "<turn_aborted>\n"
    "The previous turn ended before completion. Any tools or commands may have partially executed. Do not "
    "continue this request unless the user explicitly asks to continue.\n"
    "</turn_aborted>";
constexpr std::string_view kCutReply = "The previous response ended before completion.";

// The turn must have an interruption. A call left open counts as well, since it may have run in
// part.
bool did_something(const Turn& turn) {
    return turn.interruption->tool_call || !turn.interruption->completed_tools.empty() ||
           !turn.execution.tool_steps.empty();
}
// A resumed turn has no mark of its own: it is known by its user text being exactly this constant.
bool is_resume(const HistoryEntry& entry) {
    auto* turn = std::get_if<Turn>(&entry);
    return turn && turn->user.text == kUnfinishedTurn;
}
// A turn that was to go on with another and came to nothing itself.
bool is_idle_resume(const HistoryEntry& entry) {
    if (!is_resume(entry)) return false;
    const Turn& turn = std::get<Turn>(entry);
    return turn.interruption && !did_something(turn);
}

// Looks past failed resumes to the turn that they were meant to continue. If that one ran a tool
// and two idle resumes follow it, the notice is still that of an unfinished turn. A summary or
// nothing at all before it gives kNothingRan.
std::string_view notice_after(Entries before) {
    while (!before.empty() && is_idle_resume(*before.back())) before = before.first(before.size() - 1);
    auto* turn = before.empty() ? nullptr : std::get_if<Turn>(before.back().get());
    return turn && turn->interruption && did_something(*turn) ? kUnfinishedTurn : kNothingRan;
}

// The turn must have an interruption. With no completed tools this is the partial reply alone,
// which may be empty.
std::string interruption_note(const Turn& turn) {
    const Texts& done = turn.interruption->completed_tools;
    if (done.empty()) return turn.assistant.text;
    return fmt::format("{}{}Interrupted by user after completing {}: {}.", turn.assistant.text,
                       turn.assistant.text.empty() ? "" : "\n\n", counted(done.size(), "tool call"),
                       join(done, ", "));
}

class Replay {
public:
    void add(const CompactedSummary& compacted) {
        std::string text = summary_for_model(compacted.summary);
        auto state = read_compaction_state(compacted.summary);
        auto provider = state && state->provider ? config::parse_provider(state->provider->provider)
                                                 : std::optional<ProviderRef>();
        // Reset first, so that turns still owed to an earlier compaction don't carry over to this
        // one.
        kept_turns_ = 0;
        // Also taken when the stored provider can't be parsed: the text then goes in as a user
        // message that any model can read.
        if (!provider) {
            messages.push_back(UserMessage{.content = {.text = std::move(text)}});
            return;
        }
        // What the provider made of the conversation goes back to it; any other model reads the text.
        ProviderCompaction& made = *state->provider;
        messages.push_back(AssistantMessage{
            .text = std::move(made.text),
            .replay = ProviderReplay{std::move(*provider), std::move(made.model), std::move(made.parts_json)},
            .replacement_text = std::move(text)});
        // Copied from the message, as the values in made have been moved out by now. The parts are
        // dropped because only provider and model are compared later.
        made_by_ = *std::get<AssistantMessage>(messages.back()).replay;
        made_by_.parts_json.clear();
        kept_turns_ = made.kept_turns;
    }

    // before holds the entries ahead of this turn, for the notice. goes_on means that a later try
    // continues it, so the model must not be told to let it rest.
    void add(const Turn& turn, Entries before, bool goes_on) {
        size_t first = messages.size();
        UserMessage user{.content = turn.user, .effort = turn.execution.effort_update};
        // The stored text is just the marker; what the model reads depends on what had run before.
        if (turn.user.text == kUnfinishedTurn) user.content.text = notice_after(before);
        messages.push_back(std::move(user));
        append_messages(messages, turn.execution);
        // A finished reply without text is still sent if it has a replay, while one with neither
        // is left out.
        if (turn.interruption)
            add_end(turn, goes_on);
        else if (!turn.assistant.text.empty() || turn.assistant.replay)
            messages.push_back(turn.assistant);
        if (kept_turns_ > 0) drop_other_replays(first);
    }

    std::vector<ModelMessage> messages;

private:
    void add_end(const Turn& turn, bool goes_on) {
        const Interruption& how = *turn.interruption;
        // The open call is sent with a result made up for it, because providers refuse a call that
        // has no answer.
        if (how.tool_call) {
            messages.push_back(
                AssistantMessage{.text = interruption_note(turn), .tool_calls = {*how.tool_call}});
            messages.push_back(aborted_result(how));
        } else if (goes_on) {
            if (!turn.assistant.text.empty())
                messages.push_back(AssistantMessage{.text = turn.assistant.text});
        } else {
            messages.push_back(AssistantMessage{.text = last_reply(turn)});
        }
        if (!goes_on) messages.push_back(UserMessage{.content = {.text = std::string(kAborted)}});
    }

    static ToolResult aborted_result(const Interruption& how) {
        constexpr size_t kMostHandle = 128;
        ToolResult result{.call_id = how.tool_call->id, .tool_name = how.tool_call->name, .failed = true};
        result.output = "aborted by user";
        const std::string& handle = how.command_artifact;
        // The handle becomes part of the text that the model reads, so one of more than 128 bytes
        // is left out and traced; the result is sent without it.
        if (handle.size() > kMostHandle)
            trace("history", "a command's output handle has {} bytes: left out", handle.size());
        else if (!handle.empty())
            result.output += tools::replay_notice(handle);
        return result;
    }

    // The turns that a provider's compaction kept belong to its record: those of another model don't.
    void drop_other_replays(size_t first) {
        // Counts whole turns, not messages, and can't wrap, since add calls it only while some are
        // left.
        --kept_turns_;
        // Starts at this turn's first message, so the compaction's own message keeps its replay.
        for (size_t i = first; i < messages.size(); ++i) {
            auto* assistant = std::get_if<AssistantMessage>(&messages[i]);
            if (assistant && assistant->replay &&
                (assistant->replay->provider.kind != made_by_.provider.kind ||
                 assistant->replay->model != made_by_.model))
                assistant->replay.reset();
        }
    }

    ProviderReplay made_by_;
    // How many of the next turns are still checked against made_by_. At zero their replays are
    // kept, whatever the model.
    uint64_t kept_turns_{};
};

}  // namespace

std::vector<ModelMessage> replay_history(const History& history, bool goes_on) {
    Entries entries(history);
    // What came to nothing just before goes with the new try.
    while (goes_on && !entries.empty() && is_idle_resume(*entries.back()))
        entries = entries.first(entries.size() - 1);
    Replay replay;
    size_t count = 0;
    // Only an estimate for the reserve: a turn with 4 tool steps counts as 13 messages. If it is
    // too low the vector grows as usual.
    for (const auto& entry : entries)
        if (auto* turn = std::get_if<Turn>(entry.get())) count += 5 + 2 * turn->execution.tool_steps.size();
    replay.messages.reserve(count + 8);  // messages are big: moving them costs more than counting
    for (size_t i = 0; i < entries.size(); ++i) {
        const HistoryEntry& entry = *entries[i];
        if (auto* summary = std::get_if<CompactedSummary>(&entry)) {
            replay.add(*summary);
            continue;
        }
        bool last = i + 1 == entries.size();
        bool resumed_next = !last && is_resume(*entries[i + 1]);
        // Left out here, but still among the entries given to the next turn; notice_after looks
        // past it there. The turn before it sees a resume follow and so counts as continued.
        if (resumed_next && is_idle_resume(entry)) continue;
        replay.add(std::get<Turn>(entry), entries.first(i), resumed_next || (last && goes_on));
    }
    // A member of a local isn't moved on its own, so without std::move the whole list would be
    // copied.
    return std::move(replay.messages);
}

// Takes the whole history as what came before, so ask before the resumed turn is added to it.
std::string_view resume_notice(const History& history) { return notice_after(history); }

std::string last_reply(const Turn& turn) {
    if (!turn.interruption) return turn.assistant.text;
    std::string text = interruption_note(turn);
    // With no tool to name, the note would be the bare partial reply and look finished, so a
    // sentence says that it was cut. If there was no reply either, that sentence is all of it.
    if (turn.interruption->completed_tools.empty() && !turn.interruption->tool_call)
        text.append(text.empty() ? "" : "\n\n").append(kCutReply);
    return text;
}

}  // namespace zelk::agent
