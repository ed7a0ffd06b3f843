/*
 * Works out how a conversation is shown: where a long one begins, which items share a row, and
 * which rows of a finished turn fold into one. shown_part finds the starting item, group_items
 * turns the items from there into groups, and mark_turns goes through those groups turn by turn.
 * Marks are keyed by a group's index while durations are looked up by an item's place, so marks
 * fit only the list of groups they were made from.
 */
#include "app/chat/turn_groups.h"

#include <algorithm>

#include "app/chat/tool_words.h"
#include "app/state/transcript.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

// A joined group gives null whatever it holds, so callers see a T only where it has a row to
// itself.
template <typename T>
const T* only(const ThreadState& thread, const TranscriptGroup& group) {
    return group.kind == TranscriptGroup::single ? std::get_if<T>(&thread.items[group.items[0]]) : nullptr;
}

// What the turn came to: its last message, or why there is none. That never folds away.
bool is_outcome(const ThreadState& thread, const TranscriptGroup& group) {
    return only<AgentMessage>(thread, group) || only<ErrorNotice>(thread, group);
}

bool is_warning(const ThreadState& thread, const TranscriptGroup& group) {
    const auto* notice = only<Notice>(thread, group);
    return notice && notice->severity == "warning";
}

// group_items drops a call when this is false. A live or failed call is kept however bare it is.
bool says_something(const ToolCallItem& call) {
    return is_live(call) || call.status == "failed" || !call.diffs.empty() ||
           !trim(call.output_text).empty() || !trim(tool_call_subject(call)).empty();
}

}  // namespace

// Counts user messages from the end until the wanted one is reached. A notice and 13 messages with
// turns = 12 give start 2 and hidden 1; turns = 0 counts as 1.
ShownPart shown_part(const ThreadState& thread, size_t turns) {
    size_t seen = 0;
    for (size_t i = thread.items.size(); i-- > 0;) {
        if (!std::holds_alternative<UserMessage>(thread.items[i]) || ++seen < std::max<size_t>(turns, 1))
            continue;
        size_t hidden = count_user_messages(thread, i);
        // With no message hidden the start goes back to 0, so that items before the first message
        // show too.
        return hidden == 0 ? ShownPart{} : ShownPart{i, hidden};
    }
    return {};
}

std::vector<TranscriptGroup> group_items(const ThreadState& thread, size_t start, size_t end,
                                         std::vector<TranscriptGroup> groups) {
    auto join = [&](TranscriptGroup::Kind kind, size_t item) {
        // Only the last group can grow, and a single never does, so any single item parts the
        // calls before it from those after.
        if (kind != TranscriptGroup::single && !groups.empty() && groups.back().kind == kind)
            groups.back().items.push_back(item);
        else
            groups.push_back({kind, {item}});
    };
    for (size_t i = start; i < std::min(end, thread.items.size()); ++i) {
        const auto* call = std::get_if<ToolCallItem>(&thread.items[i]);
        if (!call)
            join(TranscriptGroup::single, i);
        else if (!says_something(*call))
            continue;
        else if (call->kind == "read" || call->kind == "search")
            join(TranscriptGroup::exploration, i);
        else if (!is_agent_tool_call(*call) && (call->kind == "execute" || call->kind == "other") &&
                 call->diffs.empty())
            join(TranscriptGroup::commands, i);
        else
            join(TranscriptGroup::single, i);
    }
    return groups;
}

TurnMarks mark_turns(const ThreadState& thread, const std::vector<TranscriptGroup>& groups, size_t from,
                     TurnMarks marks) {
    // Keys lie inside their turn, behind its user message, so cutting at a turn's first group
    // leaves the marks of earlier turns whole.
    marks.summaries.erase(marks.summaries.lower_bound(from), marks.summaries.end());
    marks.reply_durations.erase(marks.reply_durations.lower_bound(from), marks.reply_durations.end());
    auto is_user = [&](size_t i) { return only<UserMessage>(thread, groups[i]) != nullptr; };
    size_t user = from;
    while (user < groups.size() && !is_user(user)) ++user;
    while (user < groups.size()) {
        size_t next = user + 1;
        while (next < groups.size() && !is_user(next)) ++next;
        // The last turn of a running thread has no end yet, so it gets no marks.
        if (next == groups.size() && thread.running) break;

        const size_t user_item = groups[user].items[0];
        auto known = thread.turn_durations.find(user_item);
        size_t reply = next;  // its last message; `next` if it has none
        for (size_t i = next; i-- > user + 1 && reply == next;)
            if (is_outcome(thread, groups[i])) reply = i;
        // An answer that trouble came after, as with a full disk, is one all the same.
        for (size_t i = reply; reply < next && i-- > user + 1;) {
            // Steps back over notices and errors only; other work in between ends the search. With
            // an answer at 2, a notice at 3 and an error at 4, reply goes from 4 to 2.
            if (only<AgentMessage>(thread, groups[i]))
                reply = i;
            else if (!only<Notice>(thread, groups[i]) && !only<ErrorNotice>(thread, groups[i]))
                break;
        }
        if (reply == next && next > user + 1 && only<Notice>(thread, groups[next - 1])) reply = next - 1;
        // What is wrong with the message itself stays beside it.
        size_t work = user + 1;
        while (work < reply && is_warning(thread, groups[work])) ++work;
        bool has_work = false;
        uint64_t thinking = 0;
        for (size_t i = work; i < reply; ++i) {
            // Messages on the way to the reply are not work by themselves, but they fold along
            // once there is some.
            has_work |= !is_outcome(thread, groups[i]);
            if (const Thought* thought = only<Thought>(thread, groups[i])) thinking += thought->elapsed_secs;
        }
        // Without a recorded duration the thoughts' seconds are added up, which may leave 0. A
        // recorded 0 for a turn without work becomes 1.
        if (has_work)
            marks.summaries[work] = {reply, user_item,
                                     known != thread.turn_durations.end() ? known->second : thinking};
        else if (known != thread.turn_durations.end() && reply < next)
            marks.reply_durations[reply] = std::max<uint64_t>(known->second, 1);
        user = next;
    }
    return marks;
}

}  // namespace zelk::app
