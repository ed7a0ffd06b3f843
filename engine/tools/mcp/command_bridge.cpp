#include "engine/tools/mcp/command_bridge.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cstdlib>
#include <list>
#include <map>
#include <mutex>

#include "base/crypto/random.h"
#include "base/json/writer.h"
#include "base/net/unix_socket.h"
#include "base/sync/thread.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/extensions/mcp/calls/call_result.h"
#include "engine/extensions/mcp/catalog/tool_search.h"
#include "engine/policy/target.h"
#include "engine/tools/mcp/schema_summary.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;

constexpr size_t kMostRequestBytes = (1 << 20) + 4096, kMostReplyBytes = 16 << 20, kMostAtOnce = 24;
constexpr size_t kNameBytes = 256, kLineBytes = 160, kHelpBytes = 2000, kArgumentBytes = 200,
                 kMostArguments = 64;
constexpr int64_t kRequestMs = 10'000, kServersMs = 60'000;
constexpr std::chrono::milliseconds kStall{30'000};

struct Reply {
    std::string_view status = "ok";
    std::string body;
    std::string_view reason = {};
    bool too_large = false;
};
Reply refused(std::string_view reason, std::string body) { return {"refused", std::move(body), reason}; }
Reply failed(std::string body) { return {"failed", std::move(body)}; }

std::string shown(std::string_view text, size_t bytes) {
    return cut_printable(collapse_white_space(text), bytes);
}

std::string help_text(const CatalogTool& tool) {
    std::string text =
        shown(tool.name, kNameBytes) + "\n" + cut_printable(trim(tool.entry.description), kHelpBytes) + "\n";
    auto schema = json::Document::parse(tool.entry.input_schema);
    const json::Value properties = schema ? (*schema)["properties"] : json::Value();
    if (properties.size() == 0) return text + "\nArguments: none; pass {} or nothing.\n";
    text += "\nArguments, as one JSON object:\n";
    size_t count = 0;
    for (const json::Member& member : properties.members()) {
        if (count++ == kMostArguments) {
            text += fmt::format("  … and {} more\n", properties.size() - kMostArguments);
            break;
        }
        text += "  " + property_name(member.key) + (is_required(schema->root(), member.key) ? ": " : "?: ") +
                schema_summary(member.value);
        if (const std::string about = shown(member.value["description"].text(), kArgumentBytes);
            !about.empty())
            text += "  " + about;
        text += '\n';
    }
    return text;
}

}  // namespace

struct CommandBridge::Pass::Held {
    std::weak_ptr<State> state;
    std::string token;
};

struct CommandBridge::State {
    std::shared_ptr<CommandCalls> leave;
    std::shared_ptr<FolderServers> servers;

    std::mutex mutex;                      // for all below
    std::map<std::string, Cancel> passes;  // by token; requested once the command has ended
    struct Serving {
        Thread thread;
        bool done = false;
    };
    std::list<Serving> serving;
    std::string folder, path;
    Fd listener;
    Cancel stop;
    Thread thread;

    Result<void> listen();
    void accept();
    void serve(Connection& connection);
    Reply answer(json::Value request);
    Reply call(Catalog& catalog, json::Value request, const Cancel& cancel);
    Reply look(Catalog& catalog, json::Value request, const Cancel& cancel);
};

Result<void> CommandBridge::State::listen() {
    std::string name = "/tmp/zelk-calls-XXXXXX";
    if (!::mkdtemp(name.data())) return fail_errno(errno);  // for this user alone
    folder = name;
    path = folder + "/socket";
    listener = TRY(listen_unix(path));
    thread = TRY(Thread::start("mcp-calls", [this] { accept(); }));
    return {};
}

void CommandBridge::State::accept() {
    for (;;) {
        auto connection = accept_unix(listener, {}, stop);
        if (stop.requested()) return;
        if (!connection) continue;
        auto uid = peer_uid(*connection);
        if (!uid || *uid != ::getuid()) continue;
        std::lock_guard lock(mutex);
        std::erase_if(serving, [](const Serving& each) { return each.done; });
        Serving& slot = serving.emplace_back();
        auto started = Thread::start(
            "mcp-call", [this, &slot, peer = std::make_shared<Connection>(*std::move(connection))] {
                serve(*peer);
                std::lock_guard end(mutex);
                slot.done = true;
            });
        if (started)
            slot.thread = *std::move(started);
        else
            serving.pop_back();
    }
}

void CommandBridge::State::serve(Connection& connection) {
    const Deadline end = Deadline::in_ms(kRequestMs);
    std::string text;
    while (!text.ends_with('\n') && text.size() <= kMostRequestBytes) {
        char buffer[4096];
        auto got = connection.read(buffer, sizeof buffer, end, stop);
        if (!got || *got == 0) return;  // it never said what it wants
        text.append(buffer, *got);
    }
    Reply reply;
    auto request = json::Document::parse(std::move(text), {.max_depth = 160, .secret = true});
    if (!request)
        reply = refused("malformed", "The request could not be read.");
    else if ((*request)["v"].integer() != 1)
        reply = refused("unsupported_version", "The running zelk session is another zelk version.");
    else
        reply = answer(request->root());
    std::string head;
    json::Writer out(head);
    out.begin_object().member("v", 1).member("status", reply.status).member("bytes", reply.body.size());
    if (!reply.reason.empty()) out.member("reason", reply.reason);
    if (reply.too_large) out.member("too_large", true);
    out.end_object();
    (void)connection.write(head + "\n", reply.body, kStall, {}, stop);
}

Reply CommandBridge::State::answer(json::Value request) {
    Cancel cancel;
    {
        std::lock_guard lock(mutex);
        auto pass = passes.find(std::string(request["token"].text()));
        if (pass == passes.end()) return refused("unauthorized", "This command may not call MCP tools.");
        if (serving.size() > kMostAtOnce)
            return refused("busy", "Too many calls run at once. Try again later.");
        cancel = pass->second;
    }
    const auto catalog = servers->catalog();
    if (!catalog) return failed("MCP is not available in this session.");
    return request["op"].text() == "call" ? call(*catalog, request, cancel) : look(*catalog, request, cancel);
}

Reply CommandBridge::State::look(Catalog& catalog, json::Value request, const Cancel& cancel) {
    if (request["op"].text() == "help") {
        const std::string_view name = request["tool"].text();
        auto tool = catalog.look_up(name, Deadline::in_ms(kServersMs), cancel);
        if (!tool) return failed("The lookup was cancelled.");
        if (*tool) return {.body = help_text(**tool)};
        const std::string why = catalog.why_unavailable(name, false);
        return failed(
            why.empty() ? fmt::format("No MCP tool named {} is available to this agent. Find tool names with "
                                      "zelk mcp call search.",
                                      printable(name))
                        : why);
    }
    const bool list = request["op"].text() == "list";
    auto found = search_tools(catalog,
                              {.words = {.text = request["query"].text(),
                                         .server = request["server"].text(),
                                         .limit = list ? SIZE_MAX : 20},
                               .until = Deadline::in_ms(kServersMs)},
                              cancel);
    if (!found) return failed(fmt::format("zelk can't search for that: {}.", found.error().name));
    if (found->trouble == ToolsFound::Trouble::no_such_server)
        return failed("No MCP server by that name is available to this agent.");
    if (found->trouble == ToolsFound::Trouble::needs_variable)
        return failed(
            fmt::format("MCP server '{}' needs {} set before zelk starts.", found->server, found->why));
    if (found->trouble != ToolsFound::Trouble::none) return failed(found->why);
    if (found->tools.empty() && !found->unavailable.empty()) return failed(join(found->unavailable, " "));
    Reply reply;
    for (const CatalogToolRef& tool : found->tools)
        reply.body +=
            shown(tool->name, kNameBytes) + "\t" + shown(tool->entry.description, kLineBytes) + "\n";
    return reply;
}

Reply CommandBridge::State::call(Catalog& catalog, json::Value request, const Cancel& cancel) {
    const std::string_view name = request["tool"].text();
    auto tool = catalog.look_up(name, Deadline::in_ms(kServersMs), cancel);
    if (!tool) return failed("The call was cancelled before it was sent. Nothing ran.");
    if (!*tool) {
        const std::string why = catalog.why_unavailable(name, false);
        return failed(why.empty() ? fmt::format("No MCP tool named {} is available.", printable(name)) : why);
    }
    const CatalogTool& found = **tool;
    const ToolCall call{.id = "command-" + random_hex(8),
                        .name = found.name,
                        .arguments_json = std::string(request["arguments"].raw())};
    using Decision = policy::Verdict::Decision;
    const policy::Action action =
        policy::describe_mcp(call, {found.server, found.entry.name, "zelk mcp call"});
    auto verdict = leave->judge(action, cancel);
    if (!verdict || verdict->decision != Decision::run)
        return {"denied", "Neither the permission rules nor the user allowed it."};
    trace("mcp", "a command calls {}", found.name);
    CallOutcome outcome =
        catalog.servers().call(found.server, found.entry.name, call.arguments_json, {.agent = this}, cancel);
    auto text = render_call(outcome, {.server = found.server,
                                      .tool = found.entry.name,
                                      .most_bytes = kMostReplyBytes,
                                      .as_record = false});
    if (!text) return failed("The call was cancelled. It may have run.");
    switch (text->kind) {
        case CallText::Kind::ok: return {.body = std::move(text->text)};
        case CallText::Kind::tool_error: return {"tool_error", std::move(text->text)};
        case CallText::Kind::failed: return failed(std::move(text->text));
        case CallText::Kind::too_large: return {"failed", std::move(text->text), {}, true};
    }
    return failed({});
}

CommandBridge::CommandBridge(std::shared_ptr<CommandCalls> leave, std::shared_ptr<FolderServers> servers)
    : state_(std::make_shared<State>()) {
    state_->leave = std::move(leave);
    state_->servers = std::move(servers);
}

CommandBridge::~CommandBridge() {
    {
        std::lock_guard lock(state_->mutex);
        for (auto& [token, cancel] : state_->passes) cancel.request();
    }
    state_->stop.request();
    state_->thread.join();
    for (State::Serving& each : state_->serving) each.thread.join();
    if (!state_->path.empty()) ::unlink(state_->path.c_str());
    if (!state_->folder.empty()) ::rmdir(state_->folder.c_str());
}

std::shared_ptr<const CommandBridge::Pass> CommandBridge::admit() {
    if (!state_->servers || !state_->servers->catalog()) return nullptr;
    std::lock_guard lock(state_->mutex);
    if (state_->folder.empty())
        if (auto listens = state_->listen(); !listens)
            trace("mcp", "commands can't call: {}", listens.error().name);
    if (!state_->thread.running()) return nullptr;
    auto pass = std::make_shared<Pass>();
    pass->socket = state_->path;
    pass->token = random_hex(32);
    pass->held_ = std::make_shared<Pass::Held>(Pass::Held{state_, pass->token});
    state_->passes.emplace(pass->token, Cancel());
    return pass;
}

CommandBridge::Pass::~Pass() {
    const auto state = held_ ? held_->state.lock() : nullptr;
    if (!state) return;
    std::lock_guard lock(state->mutex);
    auto pass = state->passes.find(token);
    if (pass == state->passes.end()) return;
    pass->second.request();
    state->passes.erase(pass);
}

}  // namespace zelk::tools
