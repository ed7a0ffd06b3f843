#include "engine/server/initialize.h"

#include "base/json/writer.h"
#include "base/version.h"

namespace zelk::server {
namespace {

constexpr size_t kMostInstructionBytes = 65536;

}  // namespace

json::Value zelk_meta(json::Value object, std::string_view name) { return object["_meta"]["zelk"][name]; }

Result<ClientAbilities> read_initialize(json::Value params) {
    auto version = params["protocolVersion"].integer();
    if (!version || *version < 0 || *version > 65535) return fail("InvalidParams");

    ClientAbilities client;
    json::Value declared = params["clientCapabilities"], own = declared["libzelk"];
    if (own && !own.is(json::Kind::object)) return fail("InvalidParams");
    client.tools = TRY(read_host_tools(own["tools"]));
    json::Value instructions = own["instructions"];
    if (instructions &&
        (!instructions.is(json::Kind::string) || instructions.text().size() > kMostInstructionBytes))
        return fail("InvalidParams");
    client.instructions = instructions.text();
    client.notices = declared["session"]["notices"].is(json::Kind::object);
    client.option_updates = zelk_meta(declared, "configOptionUpdates").boolean().value_or(false);
    const json::Value asks = declared["elicitation"];
    auto can = [&](std::string_view what) { return asks[what] && !asks[what].is(json::Kind::null); };
    client.forms = can("form");
    client.links = can("url");
    return client;
}

std::string initialize_result() {
    std::string out;
    json::Writer writer(out);
    auto none = [&](std::string_view name) { writer.key(name).begin_object().end_object(); };
    writer.begin_object().member("protocolVersion", 1).key("agentCapabilities").begin_object();
    writer.member("loadSession", true)
        .key("promptCapabilities")
        .begin_object()
        .member("image", true)
        .member("audio", false)
        .member("embeddedContext", true)
        .end_object();
    writer.key("mcpCapabilities")
        .begin_object()
        .member("http", true)
        .member("sse", false)
        .member("acp", false)
        .end_object();
    writer.key("sessionCapabilities").begin_object();
    none("list");
    none("resume");
    none("close");
    none("systemPrompt");
    writer.end_object();
    writer.key("_meta")
        .begin_object()
        .key("zelk")
        .begin_object()
        .member("steering", true)
        .member("historyPages", true)
        .end_object()
        .end_object()
        .end_object();
    writer.key("agentInfo")
        .begin_object()
        .member("name", "zelk")
        .member("title", "zelk")
        .member("version", ZELK_VERSION)
        .end_object();
    writer.key("authMethods").begin_array().end_array().end_object();
    return out;
}

}  // namespace zelk::server
