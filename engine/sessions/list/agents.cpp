/*
 * Lists a stored session's subagents and follows an address such as "ID/planner/tests" from parent
 * to child. session_of_agent checks every name first, then for each one opens the current
 * session's log, rebuilds its state and looks the name up in stored_agents, which gives the next
 * id. The last session's own log isn't opened, so a result means that its parent recorded it, not
 * that it can be read.
 */
#include "engine/sessions/list/agents.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/sessions/log/summary.h"
#include "engine/sessions/records/child_json.h"

namespace zelk::sessions {
namespace {

constexpr size_t kLongestName = 64;

// "planner-2" passes; "Planner", "_tmp" and an empty name don't.
bool is_agent_name(std::string_view name) {
    auto fits = [](char c) { return is_lower(c) || is_digit(c) || c == '_' || c == '-'; };
    return !name.empty() && name.size() <= kLongestName && name[0] != '_' && name[0] != '-' &&
           std::ranges::all_of(name, fits);
}

Result<void> check_names(std::string_view address, const std::vector<std::string_view>& names) {
    for (size_t i = 0; i < names.size(); ++i) {
        // With a limit of 4, "ID/a/b/c/d" passes and a fifth name fails. Names are checked in
        // order, so a bad one among the first four is reported before the depth.
        if (i == kDeepestAgent)
            return fail("InvalidAgentAddress",
                        fmt::format("{} goes more than {} agents deep", printable(address), kDeepestAgent));
        if (names[i].empty())
            return fail("InvalidAgentAddress", printable(address) + " has an empty agent name");
        if (!is_agent_name(names[i]))
            return fail(
                "InvalidAgentAddress",
                fmt::format("{} is not an agent name; agent names are lowercase letters, digits, \"_\", "
                            "and \"-\", start with a letter or digit, and are at most {} bytes",
                            printable(names[i]), kLongestName));
    }
    return {};
}

// Closed agents aren't offered as a choice, though an address that names one still resolves.
std::string missing_agent_text(std::string_view parent, std::string_view name,
                               const std::vector<StoredAgent>& agents) {
    std::vector<std::string> names;
    for (const StoredAgent& agent : agents)
        if (!agent.closed) names.push_back(agent.name);
    return fmt::format("session {} has no agent named {}; {}", printable(parent), name,
                       names.empty() ? "it has no agents" : "its agents: " + join(names, ", "));
}

}  // namespace

std::vector<StoredAgent> stored_agents(const SessionState& state) {
    std::vector<StoredAgent> agents;
    std::vector<uint64_t> last;  // of each, the number of its last record
    for (const ChildState& child : state.children) {
        std::string name;
        (void)read_child_spawn(child.spawn_json.value_or(""), &name);
        // The name decides, not the result of the read: a child without one couldn't be addressed.
        if (name.empty()) continue;
        // A child that is still open is never closed, whatever its finish record says.
        const StoredAgent agent{
            .name = name,
            .id = child.id,
            .working = child.open,
            .closed = !child.open && read_child_finish(child.finish_json.value_or("")).closed};
        // The first child of a name fixes its place in the list, the highest number its contents.
        // If "tests" comes with 5, then 9, then 3, the entry stays where 5 put it and describes 9.
        const auto same = std::ranges::find(agents, name, &StoredAgent::name);
        if (same == agents.end()) {
            agents.push_back(agent);
            last.push_back(child.seq);
        } else if (uint64_t& seq = last[static_cast<size_t>(same - agents.begin())]; child.seq > seq) {
            *same = agent;
            // `seq` refers into `last`, so this keeps the two lists in step for the next child of
            // that name.
            seq = child.seq;
        }
    }
    return agents;
}

Result<std::string> session_of_agent(SessionStore& store, std::string_view address) {
    std::vector<std::string_view> names = split(address, '/');
    std::string id(names.front());
    names.erase(names.begin());
    if (!is_session_id(id) || equal_ignoring_case(id, "v2")) return fail("InvalidSessionId");
    // Done before any log is opened, so a malformed address costs no reading.
    TRY(check_names(address, names));
    // `id` moves on to each child's session, while this grows to "ID/planner" for the error texts.
    std::string parent = id;  // as people named it
    for (std::string_view name : names) {
        const StoredLog log = TRY(open_log(store, id));
        const LogSummary summary = TRY(summarize_log(log.file.get(), log.end));
        // The two are equal only in the first round, so this refuses an address that starts at a
        // subagent's own id. An id with no names after it never enters the loop and is returned
        // without a look at the store.
        if (summary.origin.parent && parent == id) return fail("NotFound");  // its parent knows it by name
        const std::vector<StoredAgent> agents = stored_agents(summary.state);
        const auto agent = std::ranges::find(agents, name, &StoredAgent::name);
        if (agent == agents.end()) return fail("AgentNotFound", missing_agent_text(parent, name, agents));
        id = agent->id;
        parent.append("/").append(name);
    }
    return id;
}

}  // namespace zelk::sessions
