#include "app/client_tools/client_tools.h"

namespace zelk::app {

const std::vector<ClientTool>& client_tools() {
    using Kind = CallEffect::Kind;
    static const std::vector<ClientTool> tools{
        {.definition = {.name = "todo",
                        .description =
                            "Keep a short visible checklist for multi-step work. Use for complex work only. "
                            "Combine completed and newly started steps in one update. Skip unchanged lists. "
                            "Send the whole list each time. Exactly one item is in_progress while working.",
                        .parameters =
                            R"({"type":"object","properties":{"items":{"type":"array","items":{"type":)"
                            R"("object","properties":{"content":{"type":"string"},"status":{"type":"string",)"
                            R"("enum":["pending","in_progress","completed"]}},"required":["content",)"
                            R"("status"]}}},"required":["items"]})"},
         .effects = {{.kind = Kind::nothing}}}};
    return tools;
}

void declare_client_tools(json::Writer& out, const background::AppStore& store) {
    out.begin_array();
    for (const ClientTool& tool : client_tools()) {
        if (!tool.preference.empty() && !store.flag(tool.preference, true)) continue;
        const ToolDefinition& definition = tool.definition;
        out.begin_object().member("name", definition.name).member("description", definition.description);
        out.key("inputSchema").raw(definition.parameters).key("effects");
        write_call_effects(out, tool.effects);
        out.end_object();
    }
    out.end_array();
}

}  // namespace zelk::app
