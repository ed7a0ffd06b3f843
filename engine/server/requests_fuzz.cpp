/*
 * Feeds arbitrary bytes to the readers of request parameters and checks what holds for the values
 * they accept. The first byte picks one of four groups, and the text up to the first newline is
 * parsed as the JSON parameters. Input that a reader refuses simply ends that check; a failure is
 * an accepted value that breaks a require(). Tool effects and history cursors are also written out
 * and read again.
 */
#include <cstdint>

#include "base/json/writer.h"
#include "base/text/utf8.h"
#include "engine/server/history_pages.h"
#include "engine/server/initialize.h"
#include "engine/server/prompt_input.h"
#include "engine/server/request_queue.h"
#include "engine/server/session_params.h"
#include "engine/sessions/list/pages.h"
#include "tests/require.h"

using namespace zelk;
using namespace zelk::server;

static void open_session(json::Value params) {
    if (const auto folder = read_folder(params, "/")) require(folder->path.starts_with('/'));
    (void)read_hooks(params);
    if (const auto prompt = read_system_prompt(params); prompt && *prompt)
        require(is_utf8(**prompt) && (*prompt)->size() <= 65536);
    // Exactly one of command and url is set: with command "x" and an empty url the two empty()
    // results differ, while both set or both empty would fail.
    if (const auto servers = read_mcp_servers(params))
        for (const extensions::mcp::ServerConfig& server : *servers)
            require(!server.name.empty() && (server.command.empty() != server.url.empty()));
}

static void send_prompt(json::Value params) {
    if (const auto prompt = read_prompt(params, 1)) {
        require(prompt->content.images.size() <= 8);
        for (const ImageAttachment& image : prompt->content.images)
            require(image.path.starts_with("inline://"));  // a client names no file of this machine
    }
    (void)read_text_blocks(params["prompt"]);
}

// What is declared says the same when it is written down and read again: rules depend on it.
static void declare_tools(json::Value params, const std::string& arguments) {
    const auto client = read_initialize(params);
    if (!client) return;
    for (const HostTool& tool : client->tools) {
        if (!tool.effects) continue;
        std::string written;
        json::Writer out(written);
        conversation::write_call_effects(out, *tool.effects);
        // The arguments are raw fuzz text and may not parse; then only the comparison of deeds is
        // left out, while the written effects must still be readable.
        const auto document = json::Document::parse(written), call = json::Document::parse(arguments);
        require(document.has_value());
        const auto again = conversation::read_call_effects(document->root());
        require(again.has_value());
        if (call) require(deeds_of(*again, call->root()) == deeds_of(*tool.effects, call->root()));
    }
    // Nothing is required of the result: prepare() just has to cope with any arguments, JSON or
    // not.
    for (const tools::Tool& tool : as_tools(client->tools))
        (void)tool.prepare({.id = "1", .name = tool.definition.name, .arguments_json = arguments},
                           {.workspace_root = "/usr", .cwd = "/usr"});
}

static void page_back(json::Value params) {
    (void)request_id(params["requestId"]);
    (void)sessions::decode_list_cursor(params["cursor"].text());
    const auto cursor = read_cursor(params["cursor"]);
    if (!cursor) return;
    std::string written;
    json::Writer out(written);
    write_cursor(out, *cursor);
    const auto document = json::Document::parse(written);
    require(document && read_cursor(document->root()));
}

// The parameters of an editor's requests: the first byte says of which. Behind the first line stand the
// arguments of a call of the editor's own tools.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string text(reinterpret_cast<const char*>(data) + 1, size - 1);
    // Without a newline find() gives npos, and min() makes the whole text the parameters.
    const size_t end = std::min(text.find('\n'), text.size());
    const auto params = json::Document::parse(text.substr(0, end));
    if (!params) return 0;
    switch (data[0] % 4) {
        case 0: open_session(params->root()); break;
        case 1: send_prompt(params->root()); break;
        // Clamped because substr() throws when it starts past the end: for "{}" end is 2, so end +
        // 1 would be 3 in a text of size 2. Here it starts at 2 and gives empty arguments.
        case 2: declare_tools(params->root(), text.substr(std::min(end + 1, text.size()))); break;
        default: page_back(params->root());
    }
    return 0;
}
