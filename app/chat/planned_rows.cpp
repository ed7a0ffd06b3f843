/*
 * Turns a thread into the flat list of rows to show, with the space above each. A plan first
 * brings the groups up to date and then walks them, folding a turn's work into one row or spelling
 * it out, and adding checkpoints between turns. Groups of finished parts are kept from one call to
 * the next; those from the last user message on are made anew.
 */
#include "app/chat/planned_rows.h"

#include <algorithm>
#include <optional>

#include "app/state/transcript.h"
#include "background/engine/connection.h"

namespace zelk::app {
namespace {

// The space above a row depends on what it is, and on what stands there.
enum class Look : uint8_t { none, user, agent, plan, tool };

// A group that isn't single counts as tool work, whatever its items are. An error is spaced like a
// reply.
Look look_of(const ThreadState& thread, const TranscriptGroup& group) {
    if (group.kind != TranscriptGroup::single) return Look::tool;
    const TranscriptItem& item = thread.items[group.items[0]];
    if (std::holds_alternative<UserMessage>(item)) return Look::user;
    if (std::holds_alternative<AgentMessage>(item) || std::holds_alternative<ErrorNotice>(item))
        return Look::agent;
    return std::holds_alternative<PlanItem>(item) ? Look::plan : Look::tool;
}

// The order of the tests decides: a user row after a reply gets 20 and not 10, since that test
// comes first. Pairs without a rule of their own, such as a plan after a tool, get 10.
float space_between(Look before, Look now) {
    if (before == Look::none) return 0;
    if (now == Look::user) return 20;
    if (before == Look::agent) return now == Look::tool ? 8 : 10;
    if (before == Look::user) return 14;
    if (before == Look::tool && now == Look::tool) return 3;
    if (before == Look::tool && now == Look::agent) return 8;
    return 10;
}

}  // namespace

void PlannedRows::group(const ThreadState& thread, size_t turns) {
    const ShownPart part = shown_part(thread, turns);
    hidden_ = part.hidden;
    // A turn that the person steered ends long after its first message.
    const bool is_told = durations_ == thread.turn_durations.size() || thread.turn_start_index >= over_;
    const uint64_t engine = thread.connection ? thread.connection->id() : 0;
    // A change in one of these makes the kept groups stale, so the work begins again at the first
    // shown item. That includes a new duration while the turn's start lies before over_.
    const bool same = thread_ == thread.id && engine_ == engine && loaded_ == thread.loaded &&
                      start_ == part.start && is_told && over_ <= thread.items.size();
    if (!same) {
        engine_ = engine;
        thread_ = thread.id, loaded_ = thread.loaded, start_ = over_ = part.start;
        over_groups_ = 0;
    }
    durations_ = thread.turn_durations.size();
    // Looks back for the last user message. With 6 items and messages at 0 and 4, a fresh start
    // stops at 5 and settles on 4: items 0 to 3 are kept, 4 and 5 are grouped again next time.
    size_t last = thread.items.size();
    while (last > over_ && !std::holds_alternative<UserMessage>(thread.items[last - 1])) --last;
    last = last > over_ ? last - 1 : over_;
    groups_.resize(over_groups_);
    const size_t from = over_groups_;
    groups_ = group_items(thread, over_, last, std::move(groups_));
    over_groups_ = groups_.size();
    over_ = last;
    groups_ = group_items(thread, last, SIZE_MAX, std::move(groups_));
    marks_ = mark_turns(thread, groups_, from, std::move(marks_));
}

void PlannedRows::plan(const ThreadState& thread, const Asks& asks) {
    group(thread, asks.turns);
    rows_.clear();
    // Starts after the hidden messages, so that the numbers count those too.
    size_t messages = hidden_, prompt = PlannedRow::kNone;
    Look before = Look::none;
    float more = 0;                                 // below the work that has just been shown
    std::optional<std::pair<size_t, size_t>> turn;  // its first message: the item and its number
    // Others are said while a turn runs.
    auto begins_turn = [&](size_t message) {
        // With durations known for items 0 and 7, a message at 3 belongs to the turn of 0, unless
        // the current turn starts there, and one at 7 begins the next.
        const auto& known = thread.turn_durations;
        return !turn || !known.contains(turn->first) || known.contains(message) ||
               message == thread.turn_start_index;
    };
    auto add_checkpoint = [&] {
        if (turn && asks.has_checkpoint(turn->second))
            rows_.push_back({.kind = PlannedRow::checkpoint, .place = turn->second, .space = 12});
    };
    auto row_of = [&](size_t group) {
        return PlannedRow{.place = groups_[group].items[0], .group = group, .prompt = prompt};
    };

    if (hidden_ > 0) rows_.push_back({.kind = PlannedRow::earlier});
    for (size_t i = 0; i < groups_.size();) {
        const Look look = look_of(thread, groups_[i]);
        const size_t item = groups_[i].items[0];
        if (look == Look::user) {
            if (begins_turn(item)) {
                add_checkpoint();
                turn = {item, messages};
            }
            ++messages;
        }
        if (const auto summary = marks_.summaries.find(i); summary != marks_.summaries.end()) {
            const TurnSummary& work = summary->second;
            rows_.push_back({.kind = PlannedRow::work,
                             .place = work.user_item,
                             .space = before == Look::none   ? 0.f
                                      : before == Look::user ? 14.f
                                                             : 12.f,
                             .seconds = work.seconds});
            before = Look::tool;
            if (asks.work_shows(work.user_item)) {
                Look above = Look::none;
                for (; i < work.end; ++i) {
                    const Look now = look_of(thread, groups_[i]);
                    PlannedRow row = row_of(i);
                    row.within = true;
                    row.space = above == Look::none                        ? 0.f
                                : above == Look::tool && now == Look::tool ? 6.f
                                                                           : 12.f;
                    above = now;
                    rows_.push_back(row);
                }
                more = 4;
            }
            // Jumps past the groups of the work, whether they were shown or not.
            i = work.end;
            continue;
        }
        if (const auto reply = marks_.reply_durations.find(i); reply != marks_.reply_durations.end())
            rows_.push_back(
                {.kind = PlannedRow::no_work, .place = item, .space = 12, .seconds = reply->second});
        PlannedRow row = row_of(i);
        // The 4 extra fall to the first such row after shown work, once: a reply then gets 8 + 4 =
        // 12.
        row.space = space_between(before, look) + std::exchange(more, 0.f);
        rows_.push_back(row);
        before = look;
        // Set after the row is made, so a user's row carries the prompt before it.
        if (look == Look::user) prompt = item;
        ++i;
    }
    // The last turn has no later message to close it, and gets its checkpoint once the thread
    // rests.
    if (!thread.running) add_checkpoint();
    if (asks.has_below) rows_.push_back({.kind = PlannedRow::below, .space = 14});
}

}  // namespace zelk::app
