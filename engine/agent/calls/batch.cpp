#include "engine/agent/calls/batch.h"

#include <algorithm>

namespace zelk::agent {
namespace {

ToolResult refusal(const ToolCall& call, std::string text) {
    ToolResult result;
    result.call_id = call.id;
    result.tool_name = call.name;
    result.failed = true;
    result.output = std::move(text);
    return result;
}

// Whether the action may run, asking the person where policy leaves it open.
Result<policy::Verdict> permitted(RunningTurn& turn, const policy::Action& action) {
    policy::Verdict verdict = TRY(
        policy::judge(action, turn.session.permissions, turn.mode(), policy::ReviewContext{}, turn.cancel));
    if (verdict.decision != policy::Verdict::Decision::ask) return verdict;
    policy::ApprovalRequest request;
    request.action = action;
    policy::ApprovalAnswer answer = TRY(turn.host.approve(request, turn.cancel));
    return policy::settle(action, answer, turn.session.permissions);
}

Result<ToolResult> run_call(RunningTurn& turn, const ToolCall& call) {
    const auto& tools = *turn.session.tools;
    auto tool = std::find_if(tools.begin(), tools.end(),
                             [&](const tools::Tool& each) { return each.definition.name == call.name; });
    if (tool == tools.end()) return refusal(call, "There is no tool named " + call.name + ".");

    tools::ToolContext context;
    context.workspace_root = context.cwd = turn.session.workspace_root;
    context.call_id = call.id;
    context.mode = turn.mode();
    context.session = turn.session.store.get();
    context.cancel = &turn.cancel;
    context.output = [&](bool to_stderr, std::string_view bytes) {
        turn.host.report(CommandOutput{call.id, std::string(bytes), to_stderr, false});
    };
    tools::Prepared prepared = TRY(tool->prepare(call, context));
    if (auto* refused = std::get_if<std::string>(&prepared)) return refusal(call, std::move(*refused));
    auto& run = *std::get<std::unique_ptr<tools::ToolRun>>(prepared);
    policy::Verdict verdict = TRY(permitted(turn, run.action()));
    if (verdict.decision != policy::Verdict::Decision::run) return refusal(call, verdict.message);
    tools::ToolOutput output = TRY(run.run(context));
    output.result.call_id = call.id;
    output.result.tool_name = call.name;
    return std::move(output.result);
}

}  // namespace

Result<BatchEnd> run_tool_calls(RunningTurn& turn, const std::vector<ToolCall>& calls) {
    BatchEnd end;
    for (const ToolCall& call : calls) {
        if (turn.cancel.requested()) {
            end.cancelled = true;
            turn.messages.emplace_back(refusal(call, "Cancelled"));
            continue;
        }
        turn.host.report(ToolActivity{ToolActivity::Stage::started, call, {}, {}, nullptr});
        auto ran = run_call(turn, call);
        if (!ran && ran.error() != "Cancelled") return std::unexpected(std::move(ran).error());
        auto result = std::make_shared<const ToolResult>(ran ? std::move(*ran) : refusal(call, "Cancelled"));
        turn.host.report(
            ToolActivity{result->failed ? ToolActivity::Stage::failed : ToolActivity::Stage::completed,
                         call,
                         {},
                         {},
                         result});
        turn.messages.emplace_back(*result);
    }
    return end;
}

}  // namespace zelk::agent
