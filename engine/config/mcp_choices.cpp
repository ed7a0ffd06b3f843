#include "engine/config/mcp_choices.h"

#include <algorithm>

#include "base/contains.h"
#include "base/files/home.h"
#include "base/json/json.h"
#include "engine/config/settings_file.h"

namespace zelk::config {

namespace {

Result<std::vector<std::string>> unique_names(const json::Value& value) {
    std::vector<std::string> names;
    if (!value) return names;
    if (!value.is(json::Kind::array)) return fail("McpConfigInvalidStringArray");
    for (json::Value item : value.items()) {
        if (!item.string()) return fail("McpConfigInvalidStringArray");
        if (item.text().empty()) return fail("InvalidProjectMcpChoices");
        if (!contains(names, item.text())) names.emplace_back(item.text());
    }
    return names;
}

}  // namespace

Result<McpChoices> load_mcp_choices(const std::string& workspace) {
    std::string home = state_folder();
    if (home.empty()) return McpChoices{};
    bool narrowed = false;
    std::optional<std::string> text = TRY(read_settings_file(home, &narrowed));
    if (!text) return McpChoices{};
    json::Document settings = TRY(json::Document::parse(*std::move(text)));
    return parse_mcp_choices(settings["workspaces"][workspace]);
}

Result<McpChoices> parse_mcp_choices(const json::Value& entry) {
    McpChoices choices;
    if (!entry) return choices;
    if (!entry.is(json::Kind::object)) return fail("InvalidProjectMcpChoices");
    choices.enabled = TRY(unique_names(entry["enabledMcpjsonServers"]));
    choices.disabled = TRY(unique_names(entry["disabledMcpjsonServers"]));
    if (json::Value all = entry["enableAllProjectMcpServers"]) {
        if (!all.boolean()) return fail("InvalidProjectMcpChoices");
        choices.enable_all = *all.boolean();
    }
    std::erase_if(choices.enabled, [&](const std::string& name) { return contains(choices.disabled, name); });
    return choices;
}

}  // namespace zelk::config
