#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/tools/subagent/request.h"

namespace zelk::agent {

struct TurnState;

// All that an agent reads about its team, and how a subagent writes to who started it.

enum class ChildOutcome { completed, failed, cancelled, interrupted, lost };
std::string_view word(ChildOutcome outcome);

enum class MemberState { waiting_for_approval, waiting_for_answer, working, interrupted, idle };
struct MemberInfo {                       // as the team sees one of its own
    std::string name, purpose, activity;  // activity: the tool that it uses now
    MemberState state{};
    std::optional<ChildOutcome> outcome;  // of its last work
    uint64_t active_s{}, waiting_messages{};
    tools::ReportRule report{};
};

inline constexpr std::string_view kTeamOpening =
    "Runtime context: your subagents. Each keeps its own conversation until you close it.";
std::string team_note(const std::vector<MemberInfo>& members);  // for a turn; empty: there are none
std::string status_line(const MemberInfo& member);

// Answers to a call:
std::string sent_text(std::string_view name);
std::string busy_text(std::string_view name);
std::string unread_limit_text(std::string_view name);
std::string did_not_start_text(std::string_view name, std::string_view reason);
std::string new_member_text(std::string_view name, bool closed_by_user, const std::vector<MemberInfo>& idle);
std::string open_members_text(const Texts& names);
std::string stopped_text(std::string_view name, bool was_working, uint64_t dropped);
std::string closed_text(std::string_view name, bool was_working, uint64_t dropped);
struct News {  // that ended a wait
    bool user{}, parent{}, subagent{};
    bool begins_turn{};  // it can't join the one that runs
};
std::string news_text(News news);

// In a subagent's instructions: who it is, and whom it asks.
std::string role_text(std::string_view name, std::string_view parent);
std::string instructions_text(std::string_view instructions);
std::string approval_note(std::string_view name, std::string_view action);  // of asked_action()
// Its request failed, and it waits: for a message, or for what only the person can do.
std::string trouble_note(const TurnState& trouble);
std::string quiet_note(std::string_view command, uint64_t ms, bool uses_cpu, bool writes_files);

// The first line that says something, cut to what a list can show; empty: there is none.
std::string purpose_of(std::string_view message);
// What leave is wanted for, in one line and without secrets.
std::string asked_action(const policy::ApprovalRequest& request);

}  // namespace zelk::agent
