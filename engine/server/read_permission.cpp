#include "base/files/resolve_path.h"
#include "engine/policy/each_time.h"
#include "engine/policy/target.h"
#include "engine/server/requests.h"

namespace zelk::server {

// What would come of the agent's wish to read that file: "allow" without a question, "ask" where nothing
// speaks against it, "deny" also where a rule wants to be asked. A client that shows files for the agent
// knows by it which ones.
Answer read_permission(ServerState& server, RequestQueue::Incoming& request) {
    const json::Value params = request.frame.params;
    const ActiveSession* session = TRY(reopen_session(server, params, request.cancel));
    const std::string_view named = params["path"].text();
    const auto path = resolve_path("/", named, {.reach = zelk::Reach::by_name, .may_be_missing = true});
    if (!named.starts_with('/') || !path) return refuse(errors::invalid_params);
    const auto permissions = session->agent()->access->now();
    const policy::Action reading = policy::describe_read({}, *path);
    policy::Hearing nobody;
    nobody.rules_only = true;
    const auto verdict = policy::judge(reading, *permissions, nobody, request.cancel);
    if (!verdict) return refuse(errors::request_cancelled);
    using Decision = policy::Verdict::Decision;
    const bool open = verdict->decision == Decision::ask && !verdict->asked_by_rule &&
                      !policy::reaches_own_files(reading, *permissions, policy::Places(*permissions));
    std::string_view decision = open ? "ask" : "deny";
    if (verdict->decision == Decision::run) decision = "allow";
    return Reply{.result = R"({"decision":")" + std::string(decision) + R"("})"};
}

}  // namespace zelk::server
