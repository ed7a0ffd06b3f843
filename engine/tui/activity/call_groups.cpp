#include "engine/tui/activity/call_groups.h"

#include <algorithm>
#include <set>
#include <string>

#include "base/contains.h"
#include "base/net/url.h"

namespace zelk::tui {
namespace {

using Stage = ToolCard::Stage;

// Of one header: it is made anew with each of its calls, of which a turn may have thousands.
constexpr size_t kMostGroups = 12, kMostCalls = 400;

struct Member {
    const ToolCard* card{};
    int tries = 1;
};

// Calls of a kind share a row when these are equal; empty: each has its own.
std::string group_key(const ToolCard& card) {
    const CallSubject& subject = card.subject;
    switch (subject.kind) {
        case CallKind::read: return card.file ? "any" : "";
        case CallKind::more_output:
            return subject.query.empty() ? "any" : subject.text + '\0' + subject.query;
        case CallKind::change: return card.file ? card.file->path : "";
        case CallKind::search: return subject.text.empty() ? "" : card.call.name;
        case CallKind::page: {
            auto url = Url::parse(subject.text);
            return url ? url->host : "";
        }
        case CallKind::terminal: return subject.session;
        case CallKind::subagent: return subject.action + " " + subject.text;
        case CallKind::command:
        case CallKind::mcp:
        case CallKind::web_search: return subject.text;
        default: return {};
    }
}

// What makes a call another try of one that failed.
std::string retry_key(const ToolCard& card) {
    const std::string& about = card.subject.text;
    return about.empty() ? "" : card.call.name + '\0' + about;
}

std::vector<Member> without_failed_tries(std::span<const ToolCard* const> cards) {
    std::vector<Member> members;
    std::vector<const ToolCard*> gone, failed_changes, tries;
    std::string key;
    for (const ToolCard* card : cards) {
        members.push_back({card});
        if (card->stage == Stage::deferred) continue;
        if (card->subject.kind == CallKind::change && card->file) {
            tries.clear();
            if (card->failed()) {
                failed_changes.push_back(card);
            } else if (card->stage == Stage::completed) {
                std::erase_if(failed_changes, [&](const ToolCard* other) {
                    if (other->file->path != card->file->path) return false;
                    gone.push_back(other);
                    return true;
                });
            }
            continue;
        }
        if (std::string own = retry_key(*card); own.empty() || own != key) {
            tries.clear();
            key = std::move(own);
        }
        // A command that ran and failed has told something: only one that never ran is a try.
        if (card->failed() && !key.empty() && !(card->result && card->result->process)) {
            tries.push_back(card);
            continue;
        }
        if (card->stage == Stage::completed && !card->failed()) {
            members.back().tries += static_cast<int>(tries.size());
            gone.insert(gone.end(), tries.begin(), tries.end());
        }
        tries.clear();
    }
    std::erase_if(members, [&](const Member& member) { return contains(gone, member.card); });
    return members;
}

// The group that takes the call, or none.
CallGroup* group_for(const ToolCard& card, std::vector<CallGroup>& groups) {
    const std::string key = group_key(card);
    const CallKind kind = card.subject.kind;
    const bool plain = card.stage <= Stage::completed && !card.failed();
    if (key.empty() || groups.empty()) return nullptr;
    auto fits = [&](const CallGroup& group) {
        return !group.closed && group.kind == kind && group_key(*group.calls.back()) == key;
    };
    if (kind != CallKind::command) {
        auto group = std::ranges::find_if(groups, fits);
        return plain && group != groups.end() ? &*group : nullptr;
    }
    // Commands stay in their order: only the last row may go on.
    CallGroup& last = groups.back();
    if (last.closed || last.kind != kind || !(plain || card.failed())) return nullptr;
    const bool same =
        std::ranges::all_of(last.calls, [&](const ToolCard* other) { return group_key(*other) == key; });
    const bool all_well = plain && std::ranges::none_of(last.calls, &ToolCard::failed);
    return same || all_well ? &last : nullptr;
}

}  // namespace

std::vector<CallGroup> group_calls(std::span<const ToolCard* const> cards) {
    std::vector<CallGroup> groups;
    for (const Member& member : without_failed_tries(cards)) {
        const ToolCard& card = *member.card;
        CallGroup* group = group_for(card, groups);
        if (!group) {
            const bool ran =
                card.stage <= Stage::completed || (card.failed() && card.subject.kind == CallKind::command);
            group = &groups.emplace_back(CallGroup{.kind = card.subject.kind, .calls = {}, .closed = !ran});
        }
        group->calls.push_back(&card);
        group->tries = member.tries;
    }
    return groups;
}

size_t calls_under_one_header(std::span<const ToolCard* const> cards) {
    std::set<std::string> seen;
    for (size_t i = 0; i < cards.size(); ++i) {
        // By what never changes about a call, so that a header keeps its calls.
        const CallKind kind = cards[i]->subject.kind;
        std::string key = group_key(*cards[i]);
        if (kind == CallKind::command || key.empty()) key = cards[i]->call.id;
        seen.insert(std::to_string(static_cast<int>(kind)) + key);
        if (seen.size() > kMostGroups || i == kMostCalls) return i;
    }
    return cards.size();
}

}  // namespace zelk::tui
