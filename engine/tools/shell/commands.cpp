/*
 * Decides where an agent's command runs and turns an approved order into a job. place() asks the
 * rules and writes their answer into the action, which is what gets approved. After the approval,
 * get_there() asks the rules once more and prepares a run elsewhere, then start() builds the
 * launch and hands it to the jobs. That order matters, as start() learns only from order.elsewhere
 * that the command has another line and grace to run with.
 */
#include "engine/tools/shell/commands.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/mcp/command_bridge.h"
#include "engine/tools/shell/launch.h"
#include "engine/tools/workshop.h"

namespace zelk::tools::shell {

using policy::CommandAction;
using Placement = CommandAction::Placement;

// Without a session in the context, session_id stays as it was.
void Order::name_agent(const ToolContext& context) {
    if (context.session) session_id = context.session->id();
    parent_id = context.parent_id;
    agent_name = context.agent_name;
    call_id = context.call_id;
}

Commands::Commands(const Workshop& workshop)
    : login(workshop.login),
      jobs(workshop.jobs),
      bridge(workshop.bridge),
      places(workshop.places),
      settings(workshop.settings) {}

// place() counts on this before it follows either pointer.
bool Commands::may_leave() const { return places && settings && settings->now()->settings.sandbox_execution; }

// A text comes back only when the rules refuse. A wish that they overrule is no refusal: the
// command still runs, and wish.outweighed_by says why it went elsewhere. When nothing may leave,
// the action is untouched, so callers must set the placement to local first if they want to
// compare.
std::optional<DualText> Commands::place(CommandAction& action, Wish& wish,
                                        const std::string& workspace_root) const {
    if (!may_leave()) return std::nullopt;
    auto chosen = places->choose(settings->now()->settings, workspace_root, action.command, wish.place);
    if (auto* refused = std::get_if<DualText>(&chosen)) return std::move(*refused);
    auto& [decision, provider] = std::get<remote::Places::Choice>(chosen);
    action.placement = decision.runner.where;
    action.placement_profile = std::move(decision.runner.profile);
    action.placement_provider = std::move(provider);
    if (decision.against_wish.empty()) return std::nullopt;
    static constexpr auto kPlaces = enum_words<CommandAction::Placement>(
        {{Placement::local, "local"}, {Placement::remote, "remote"}, {Placement::isolated, "isolated"}});
    wish.outweighed_by = decision.of_folder
                             ? "zelk: ran isolated because of your folder rule for " + decision.against_wish
                             : fmt::format("zelk: ran on {} because of your rule for {}",
                                           kPlaces[action.placement], decision.against_wish);
    return std::nullopt;
}

// Asks again on a copy that is set back to local. If sandbox execution was turned off since,
// place() changes nothing, the copy stays local, and an action approved for remote no longer
// matches.
bool Commands::is_still_there(const CommandAction& action, const std::string& workspace_root) const {
    CommandAction now = action;
    now.placement = Placement::local;
    now.placement_profile.clear();
    Wish none;
    return !place(now, none, workspace_root) && now.placement == action.placement &&
           now.placement_profile == action.placement_profile;
}

Result<std::optional<DualText>> Commands::get_there(Order& order, const Wish& wish,
                                                    const ToolContext& context) const {
    CommandAction now = order.action;
    now.placement = Placement::local;
    now.placement_profile.clear();
    // The same wish goes in, since it is part of what the rules decide on; the new note about it
    // is dropped.
    Wish again{wish.place, {}};
    if (auto refused = place(now, again, context.workspace_root)) return refused;
    // The profile counts too: the same kind of place with another profile isn't what was approved.
    if (now.placement != order.action.placement || now.placement_profile != order.action.placement_profile) {
        constexpr std::string_view kMoved =
            "zelk did not run this command: its sandbox placement changed after it was approved. Request it "
            "again.";
        trace("permission", "shell_refused site=placement_changed {}", kMoved);
        return DualText() += kMoved;
    }
    // order.elsewhere stays empty, by which start() knows that the command runs here.
    if (now.placement == Placement::local) return std::nullopt;
    auto prepared = TRY(places->prepare(order.action, settings->now()->settings, order.limit_ms, context));
    if (auto* refused = std::get_if<DualText>(&prepared)) return std::move(*refused);
    order.elsewhere = std::get<remote::PlacedCommand>(std::move(prepared));
    return std::nullopt;
}

uint64_t Commands::generation(const policy::CommandAction& action) const {
    return login->generation(action.shell_path);
}

Result<std::shared_ptr<Job>> Commands::start(Order order, sessions::OpenSession* session) const {
    Launch what{.action = order.action, .approved_generation = order.approved_generation};
    what.terminal = order.terminal;
    // As `zelk session current` finds it: by the session that gave the agent its name.
    what.identity.session_id = std::move(order.parent_id.empty() ? order.session_id : order.parent_id);
    what.identity.agent_name = std::move(order.agent_name);
    // A command placed elsewhere gets no socket and no token, so it can't call servers over the
    // bridge.
    auto calls = bridge && !order.elsewhere ? bridge->admit(order.call_id) : nullptr;
    if (calls) {
        what.identity.call_socket = calls->socket;
        what.identity.call_token = calls->token;
    }
    // A limit of 3000000000 ms becomes 2147483647 here; the job's timeout_ms below keeps the uncut
    // number.
    if (order.limit_ms) what.time = std::chrono::milliseconds(std::min<uint64_t>(*order.limit_ms, INT32_MAX));
    if (order.elsewhere) {
        // Only the copy in the launch gets the prepared line. The job is still given the command
        // as it was approved.
        what.action.command = std::move(order.elsewhere->line);
        what.grace = order.elsewhere->grace;
    }
    if (order.action.reload) login->reload();
    Job::Start start{.command = std::move(order.action.command),
                     .cwd = std::move(order.action.cwd),
                     .timeout_ms = order.limit_ms,
                     .terminal = std::move(order.terminal),
                     .turn = order.turn,
                     .placement = order.action.placement,
                     .sink = std::move(order.sink),
                     .over = std::move(order.over)};
    // Holds its own share of the login shell, so the job doesn't need this object to live on. It
    // is mutable because it gives the bridge's admission away.
    start.run = [login = login, what = std::move(what), calls = std::move(calls)](
                    const CommandHooks& hooks, const Cancel& stop, const Cancel& force) mutable {
        // Held by this call and not by the closure, the admission is let go when launch() returns,
        // however long the job is kept.
        const auto ends_with_it = std::move(calls);
        return launch(what, *login, hooks, stop, force);
    };
    return jobs->start(std::move(start), session);
}

}  // namespace zelk::tools::shell
