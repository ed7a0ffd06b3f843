/*
 * Offers the monitors to the model as one tool with the actions start, list and stop. prepare()
 * reads the arguments and describes to the policy what is wanted, but starts no monitor; the
 * function it returns does the work later through the shared Monitors. For a start, the command's
 * shell, place and generation are settled while preparing and travel in the Order. Refusals come
 * back as text for the model.
 */
#include "engine/tools/monitor/monitor_tool.h"

#include <fmt/format.h>

#include "base/text/cut.h"
#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/monitor/monitors.h"
#include "engine/tools/shell/invocation.h"

namespace zelk::tools {
namespace {

using namespace monitor;

// Nothing ties the numbers in this text to the constants that apply them, such as kMostEvents, so
// change both together.
constexpr std::string_view kDescription =
    "Watch CI, PRs, logs, or deploys, run a command on a schedule, or set a recurring reminder. You never "
    "poll it with shell or a subagent. Start the monitor as your first step, before any check of your own: "
    "it reports errors and the end of the command too. For start, pass command (stream), every + command "
    "(runs on a schedule, waking only when output or exit code changes; 60s per run), or every + prompt "
    "(reminder). Pass until on commands to stop on the first matching line; every monitor ends after at "
    "most 100 events. One-off commands belong to shell. Monitors end when zelk closes; start them again on "
    "resume.";
// Raw strings, joined into one JSON text. A double backslash reaches JSON as it stands and is
// decoded there to one, so a reader of the schema sees \d.
constexpr std::string_view kParameters =
    R"({"type":"object","properties":{"action":{"type":"string","enum":["start","list","stop"]},)"
    R"("command":{"type":"string","description":"For start: shell command to stream, or run on every. Omit )"
    R"(for a reminder."},"every":{"type":"string","description":"For start: schedule interval from 30s to )"
    R"(30d (whole number + s, m, h, or d, such as 5m or 1d)."},"prompt":{"type":"string","description":"For )"
    R"(start (with every, no command): reminder text sent each interval, up to 4096 bytes."},"until":{)"
    R"("type":"string","description":"For start: a case-sensitive regex for one whole line; the first )"
    R"(matching line ends the monitor. Literals, . [...] ^ $ ( ) | * + ? \\d \\w \\s; no (?i), \\b, {n} or )"
    R"(lookaround."},"label":{"type":"string","description":"For start: a short name for its messages."},)"
    R"("id":{"type":"string","description":"For stop: the id start returned."}},)"
    R"("additionalProperties":false,"required":["action"]})";

// One line for a monitor, with tabs between its fields. White space in the command, prompt and
// pattern is collapsed, since a tab or newline there would break the row.
std::string listed(const std::vector<Monitors::Shown>& all) {
    if (all.empty()) return "No monitors are running.";
    std::string text;
    for (const Monitors::Shown& one : all) {
        text += fmt::format("{}\t{}\t{}{}", one.id, one.label, one.kind == Kind::reminder ? "prompt: " : "",
                            cut_end(collapse_white_space(one.text), 256));
        if (!one.every.empty()) text += "\tevery: " + one.every;
        const std::string events = fmt::format("{}/{} events", one.events, kMostEvents);
        text += one.until.empty() ? fmt::format("\t{}\n", events)
                                  : fmt::format("\tuntil: {} ({})\n",
                                                cut_end(collapse_white_space(one.until), 128), events);
    }
    return text;
}

// Side effects are marked for failures too: a command may have run for a while before its start
// was given up.
ToolOutput output_of(const Monitors::Answer& given) {
    ToolOutput output = given.failed ? failure(given.text) : answer(given.text);
    output.side_effects = true;
    return output;
}

struct MonitorTool {
    std::shared_ptr<Monitors> monitors;
    shell::Commands commands;

    Result<Prepared> start(const ToolCall& call, const ToolContext& context, Request request) const {
        using Run = policy::CommandAction::Run;
        Monitors::Order order{.request = std::move(request), .action = {}, .command = {}};
        const Request& wanted = order.request;
        // A prompt makes it a reminder: no shell is looked up and the command stays empty, which
        // the run below tests.
        if (!wanted.prompt.empty()) {
            order.action = policy::describe_reminder(call, wanted.every, wanted.prompt);
        } else {
            auto path = shell::command_shell(shell::login_shell());
            if (!path) return "monitor: the environment for this profile could not be prepared";
            policy::CommandAction& run = order.command.action;
            run = {.command = wanted.command,
                   .cwd = context.cwd,
                   .shell_path = *std::move(path),
                   .every = wanted.every,
                   .until = wanted.until,
                   .env = policy::CommandAction::Env::user,
                   .run = wanted.every.empty() ? Run::monitor_stream : Run::monitor_scheduled};
            shell::Commands::Wish none;
            if (auto refused = commands.place(run, none, context.workspace_root))
                return std::move(refused->model);
            // Noted so that a schedule can be ended when the generation differs at a later run;
            // under full access it stays unset and Monitors skips that check.
            if (context.mode != PermissionMode::full_access)
                order.command.approved_generation = commands.generation(run);
            order.action = policy::describe_command(call, run);
        }
        order.command.name_agent(context);
        order.workspace_root = context.workspace_root;
        // A copy, because order is moved into the function and Monitors judges its action again
        // before later runs and messages.
        auto described = order.action;
        // *this is captured by value, which keeps the monitors alive and the commands at hand even
        // if the tool is gone before this runs.
        return make_run(
            std::move(described),
            [*this, order = std::move(order)](const ToolContext& running) mutable -> Result<ToolOutput> {
                // Reminders skip this; for a command, a refusal comes before anything starts.
                if (!order.command.action.command.text().empty())
                    if (const auto refused = TRY(commands.get_there(order.command, {}, running)))
                        return failure(*refused);
                // The cancel is that of the running context, not of the one that was there while
                // preparing.
                return output_of(TRY(monitors->start(order, commands, *running.cancel)));
            });
    }

    Result<Prepared> prepare(const ToolCall& call, const ToolContext& context) const {
        auto read = read_request(call.arguments_json);
        if (auto* refusal = std::get_if<std::string>(&read)) return std::move(*refusal);
        Request request = std::get<Request>(std::move(read));
        if (request.action == Request::Action::start) return start(call, context, std::move(request));
        // List and stop need only the shared monitors, and look at them when they run: one that
        // ended since preparing is then reported as unknown.
        return make_run(
            policy::describe_plain(call, true),
            [monitors = monitors, request = std::move(request)](const ToolContext&) -> Result<ToolOutput> {
                if (request.action == Request::Action::list) return answer(listed(monitors->list()));
                if (monitors->stop(request.id))
                    return output_of({"Monitor " + request.id + " stopped.", false});
                return failure((DualText() += "No monitor has id ").quote(request.id) +=
                               ". Use action=list to see them.");
            });
    }
};

}  // namespace

// Copies of the Tool share one constant MonitorTool through the captured pointer.
Tool monitor_tool(const Workshop& workshop) {
    return {
        .definition = {.name = "monitor",
                       .description = std::string(kDescription),
                       .parameters = std::string(kParameters)},
        .verb_now = "Monitoring",
        .verb_done = "Monitored",
        .subject = "command",
        .noun = "monitor request",
        .prepare = [tool = std::make_shared<const MonitorTool>(workshop.monitors, shell::Commands(workshop))](
                       const ToolCall& call, const ToolContext& context) {
            return tool->prepare(call, context);
        }};
}

}  // namespace zelk::tools
