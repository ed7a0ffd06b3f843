/*
 * Keeps a JSON object, stored as a session setting, that maps the name of a called tool to its
 * server, its own name there and its title. remember_call looks the name up in the current catalog
 * and has remember_tool work out the new text, which it writes back. Showing a session goes the
 * other way: with_remembered and remembered_tool parse the stored text with read_identities and
 * need no catalog.
 */
#include "engine/tools/mcp/tool_identities.h"

#include <fmt/core.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/json/json.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/catalog/tool_entry.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/open_session.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/toolbox/request.h"
#include "engine/tools/wording/mcp_phrase.h"
#include "engine/tools/workshop.h"

namespace zelk::tools {
namespace {

// At 1024 entries the text limit of 262,144 bytes leaves 256 for an entry on average, so long
// names can meet it first.
constexpr size_t kMostRemembered = 1024, kMostStoredBytes = 262'144;

using Named = std::pair<std::string, ToolIdentity>;

// One unsound entry discards the whole text, also what was read before it, so callers see either
// sound entries or none. A title may be absent, null or a string; a number there is damage.
std::vector<Named> read_identities(std::string_view stored) {
    std::vector<Named> all;
    const auto document = json::Document::parse(std::string(stored));
    if (!document || !document->root().is(json::Kind::object)) return all;
    for (auto [name, entry] : document->root().members()) {
        if (all.size() == kMostRemembered) break;
        const json::Value title = entry["title"];
        const bool sound = !entry["server"].text().empty() && !entry["tool"].text().empty() &&
                           (!title || title.is(json::Kind::null) || title.string());
        if (!sound) return {};
        all.emplace_back(name,
                         ToolIdentity{std::string(entry["server"].text()), std::string(entry["tool"].text()),
                                      extensions::mcp::clean_title(title.text())});
    }
    return all;
}

}  // namespace

Result<std::optional<std::string>> remember_tool(std::string_view stored, std::string_view name,
                                                 const ToolIdentity& identity) {
    std::vector<Named> all = read_identities(stored);
    auto known = std::ranges::find(all, name, &Named::first);
    if (known != all.end()) {
        if (known->second == identity) return std::nullopt;
        known->second = identity;
    } else {
        // A full record keeps the names it has and takes no new ones, though a known name can
        // still get a new identity.
        if (all.size() == kMostRemembered) return std::nullopt;
        all.emplace_back(name, identity);
    }
    std::string text;
    json::Writer out(text);
    out.begin_object();
    for (const auto& [each, what] : all) {
        out.key(each).begin_object().member("server", what.server).member("tool", what.tool);
        write_or_null(out, "title", what.title);
        out.end_object();
    }
    out.end_object();
    // Failing here leaves the stored text as it was, since remember_call writes only what is
    // returned.
    if (text.size() > kMostStoredBytes) return fail("ToolIdentityRecordFull");
    return text;
}

void remember_call(const ToolCall& call, const Workshop& workshop, sessions::OpenSession* session) {
    const auto catalog = workshop.servers ? workshop.servers->catalog() : nullptr;
    const auto inner = call_in_toolbox(call);
    const std::string& name = inner ? inner->name : call.name;
    if (!session || !catalog) return;
    const auto tool = catalog->find(name);
    if (!tool) return;
    constexpr auto kKey = sessions::SessionSettingKey::tool_identities;
    auto text =
        remember_tool(session->get(kKey).value_or(std::string()), name,
                      {tool->server, tool->entry.name, extensions::mcp::clean_title(tool->entry.title)});
    // Three results: an error, nothing to store, or a new text. The second ends here; the error
    // goes on to share the trace with a failed write.
    if (text && !*text) return;
    const auto saved = text ? session->set(kKey, **text) : std::unexpected(text.error());
    if (!saved) trace("mcp", "the session doesn't remember {}: {}", name, saved.error().name);
}

std::optional<ToolIdentity> remembered_tool(std::string_view stored, std::string_view name) {
    if (stored.empty()) return std::nullopt;
    for (auto& [each, identity] : read_identities(stored))
        if (each == name) return std::move(identity);
    return std::nullopt;
}

ToolSet with_remembered(const ToolSet& own, std::string_view stored) {
    const std::vector<Named> all = read_identities(stored);
    if (all.empty()) return own;
    auto tools = std::make_shared<std::vector<Tool>>();
    // Copied, so own itself doesn't change; it may be null, and then the list starts empty.
    if (own) *tools = *own;
    for (const auto& [name, identity] : all) {
        // A tool the session still has wins over its remembered identity; adding both would list
        // the name twice.
        if (find_tool(own, name)) continue;
        tools->push_back({.definition = {.name = name, .description = {}, .parameters = "{}"},
                          .verb_now = "Using",
                          .verb_done = "Used",
                          .noun = mcp_phrase(identity.server, identity.tool),
                          .prepare = {}});
    }
    return tools;
}

}  // namespace zelk::tools
