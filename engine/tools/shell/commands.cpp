#include "engine/tools/shell/commands.h"

#include <algorithm>

#include "engine/sessions/open_session.h"
#include "engine/tools/mcp/command_bridge.h"
#include "engine/tools/shell/launch.h"
#include "engine/tools/workshop.h"

namespace zelk::tools::shell {

void Order::name_agent(const ToolContext& context) {
    if (context.session) session_id = context.session->id();
    parent_id = context.parent_id;
    agent_name = context.agent_name;
}

Commands::Commands(const Workshop& workshop)
    : login(workshop.login), jobs(workshop.jobs), bridge(workshop.bridge) {}

uint64_t Commands::generation(const policy::CommandAction& action) const {
    return login->generation(action.shell_path);
}

Result<std::shared_ptr<Job>> Commands::start(Order order, sessions::OpenSession* session) const {
    Launch what{.action = order.action, .approved_generation = order.approved_generation};
    what.terminal = order.terminal;
    // As `zelk session current` finds it: by the session that gave the agent its name.
    what.identity.session_id = std::move(order.parent_id.empty() ? order.session_id : order.parent_id);
    what.identity.agent_name = std::move(order.agent_name);
    auto calls = bridge ? bridge->admit() : nullptr;
    if (calls) {
        what.identity.call_socket = calls->socket;
        what.identity.call_token = calls->token;
    }
    if (order.limit_ms) what.time = std::chrono::milliseconds(std::min<uint64_t>(*order.limit_ms, INT32_MAX));
    if (order.action.reload) login->reload();
    Job::Start start{.command = std::move(order.action.command),
                     .cwd = std::move(order.action.cwd),
                     .timeout_ms = order.limit_ms,
                     .terminal = std::move(order.terminal),
                     .turn = order.turn,
                     .sink = std::move(order.sink),
                     .over = std::move(order.over)};
    start.run = [login = login, what = std::move(what), calls = std::move(calls)](
                    const CommandHooks& hooks, const Cancel& stop, const Cancel& force) mutable {
        const auto ends_with_it = std::move(calls);
        return launch(what, *login, hooks, stop, force);
    };
    return jobs->start(std::move(start), session);
}

}  // namespace zelk::tools::shell
