#include "tests/run_tool.h"

namespace zelk::test {

tools::ToolOutput run_tool(const tools::Tool& tool, const std::string& workspace_root,
                           const std::string& arguments_json, sessions::OpenSession* session) {
    tools::ToolContext context;
    context.workspace_root = context.cwd = workspace_root;
    context.call_id = "call-1";
    context.session = session;
    context.cancel = context.steer = &Cancel::never();
    auto failed = [](std::string text) {
        tools::ToolOutput output;
        output.result.output = std::move(text);
        output.result.failed = true;
        return output;
    };
    ToolCall call{.id = "call-1", .name = tool.definition.name, .arguments_json = arguments_json};
    auto prepared = tool.prepare(call, context);
    if (!prepared) return failed("error " + std::string(prepared.error().name));
    if (auto* refusal = std::get_if<std::string>(&*prepared)) return failed(*refusal);
    auto output = std::get<std::unique_ptr<tools::ToolRun>>(*prepared)->run(context);
    return output ? *std::move(output) : failed("error " + std::string(output.error().name));
}

}  // namespace zelk::test
