/*
 * Makes a tool from an MCP server's catalog into one that the engine can offer and run. mcp_tool()
 * joins the definition that the model reads with a prepare step, which checks the arguments and
 * hands back a run. McpCall::run() then looks the tool up again, refuses it if its fingerprint is
 * another, calls the server and turns the outcome into a ToolOutput. During the call it passes
 * news, questions and progress on to the callbacks of the ToolContext, and gathers notices for the
 * output.
 */
#include "engine/tools/mcp/mcp_tool.h"

#include <fmt/format.h>

#include <atomic>

#include "base/files/image_type.h"
#include "base/json/writer.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/utf8.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/mcp/calls/call_result.h"
#include "engine/extensions/mcp/catalog/tool_entry.h"
#include "engine/policy/target.h"
#include "engine/tools/answer.h"
#include "engine/tools/argument_types.h"
#include "engine/tools/mcp/folder_servers.h"
#include "engine/tools/wording/mcp_phrase.h"

namespace zelk::tools {
namespace {

using namespace extensions::mcp;
using config::ContextLimitName;

// Handed to most() for both limits used here, the one for instructions and the one for a whole
// schema.
constexpr uint64_t kMostBytes = 64 << 20;
constexpr size_t kMostImages = 8;

// Cut after a whole line where that is possible.
std::string_view fitting(std::string_view text, uint64_t bytes) {
    // With 8 bytes allowed, "one\ntwo three" is first cut to "one\ntwo " and then to "one\n". A
    // text that fits stays whole. The check for npos matters: npos + 1 wraps round to 0 and would
    // leave nothing of a long first line.
    const std::string_view some = utf8_prefix(text, bytes);
    const size_t line = some.rfind('\n');
    return some.size() == text.size() || line == some.npos ? some : some.substr(0, line + 1);
}

// Tells the model that it reads only a part. `observed` is the size before the cut.
std::string limit_tag(ContextLimitName name, const config::ContextLimit& limit, size_t observed) {
    return fmt::format(
        "<context_limit name=\"{}\" action=\"truncated\" observed_bytes=\"{}\" effective_bytes=\"{}\" "
        "source=\"{}\" override=\"{}\" />",
        config::context_limit_word(name), observed, limit.most(kMostBytes), limit.source(),
        config::context_limit_override(name));
}

// The request goes on offering what it had. The toolbox has the tool as it is now.
ToolOutput changed_since(const std::string& name, bool is_there) {
    // The model's text says how to go on, the person's only what happened. The name is added to
    // the model's text a second time by hand, so it is escaped here.
    const std::string shown = escape_markup(name);
    DualText text;
    text.quote(name);
    if (is_there) {
        text.model +=
            "'s definition changed before it ran, so it didn't run. Open it with toolbox to see its current "
            "arguments, then call toolbox with run: \"" +
            shown + "\" and those arguments.";
        text.user += " changed before it ran, so zelk didn't run it.";
    } else {
        text.model +=
            "'s definition changed before it ran, and it is no longer available. Use toolbox search to find "
            "current tools.";
        text.user += " changed before it ran and is no longer available, so zelk didn't run it.";
    }
    return failure(std::move(text));
}

// A message from the server goes ahead of the numbers. Without one, 3 of 10 reads "MCP progress
// 3.00/10.00". In this format a very large number runs to hundreds of digits, so a line of 96
// bytes or more is given up for the bare words.
std::string progress_line(const CallProgress& progress) {
    constexpr int kColumns = 256;
    if (!progress.message.empty()) return one_line(progress.message, kColumns);
    std::string line = fmt::format("MCP progress {:.2f}", progress.progress);
    if (progress.total) line += fmt::format("/{:.2f}", *progress.total);
    return line.size() < 96 ? line : "MCP progress";
}

ToolOutput output_of(CallText text) {
    ToolOutput output =
        text.kind == CallText::Kind::ok ? answer(std::move(text.text)) : failure(std::move(text.text));
    for (CallText::Image& image : text.images) {
        // Only images that were taken count towards the eight; one whose type isn't recognised
        // from its bytes is passed over.
        if (output.result.images.size() == kMostImages) break;
        // Providers refuse one that isn't what its server calls it.
        const std::string_view type = image_type(from_base64(image.data).value_or(""));
        if (type.empty()) continue;
        output.result.images.push_back(
            {.media_type = std::string(type),
             .blob = {},
             .source_ref = {},
             .base64 = std::make_shared<const std::string>(std::move(image.data))});
    }
    return output;
}

// What a run needs after prepare has returned, so it holds copies and shared pointers. `agent` is
// the exception: a bare pointer that goes to the call's host and keeps nothing alive.
struct McpCall {
    CatalogToolRef tool;
    std::shared_ptr<Catalog> catalog;
    const void* agent;
    bool slash_commands;
    std::string arguments;

    // With why its login doesn't count, where that is known.
    CallWording wording() const {
        CallWording wording{.server = tool->server, .tool = tool->entry.name, .sign_in_reason = {}};
        if (slash_commands) wording.sign_in = SignInHint::slash_command;
        for (const ServerState& state : catalog->servers().states())
            if (state.entry.name == tool->server && !state.status.sign_in.empty())
                wording.sign_in_reason = state.status.sign_in + ".";
        return wording;
    }

    Result<ToolOutput> run(const ToolContext& context) const {
        // Time may have passed since the tool was offered, so it is looked up anew. If it is gone
        // and the catalog knows why, the model gets that reason. If it is gone without one, or has
        // another fingerprint, changed_since() answers, and arguments written for the old
        // definition don't reach the server.
        auto now = TRY(catalog->look_up(tool->name, {}, *context.cancel));
        if (std::string why = now ? "" : catalog->why_unavailable(tool->name, slash_commands); !why.empty())
            return failure(escape_markup(why));
        if (!now || now->fingerprint != tool->fingerprint) return changed_since(tool->name, now != nullptr);
        // Who watches a session sees the call at its server, too.
        using News = extensions::ServerNews;
        // Shared by all calls in the process and atomic, as calls may run on several threads. The
        // first one gets 1, and all news of a call carry its number.
        static std::atomic<uint64_t> calls = 0;
        News news{.kind = News::Kind::started,
                  .number = ++calls,
                  .server = tool->server,
                  .tool = tool->entry.name,
                  .transport = {},
                  .text = {}};
        // One `news` is used over and over: server, tool and number stay, while the text is
        // replaced each time, so that a link from one doesn't turn up in the next.
        auto tell = [&](News::Kind kind, std::string text = {}) {
            news.kind = kind;
            news.text = std::move(text);
            if (context.server_news) context.server_news(news);
        };
        // This has to come before the first tell(), or the news of the start would go out without
        // a transport.
        for (const ServerState& state : catalog->servers().states())
            if (state.entry.name == tool->server)
                news.transport = state.entry.transport == Transport::stdio ? "stdio" : "http";
        CallHost host{.agent = agent};
        // The host has `ask` only where the context can put questions to someone. This callback
        // and those below refer to locals of run(), so they mustn't be called once it has
        // returned.
        if (context.ask_for_server)
            host.ask = [&](const extensions::ServerQuestion& question, const Cancel& withdrawn) {
                // Counted up before it is told, so each question of a call has its own number,
                // from one above where `request` began.
                ++news.request;
                tell(News::Kind::requested);
                return context.ask_for_server(question, withdrawn);
            };
        host.link_done = [&](const std::string& link) { tell(News::Kind::link_done, link); };
        tell(News::Kind::started);
        if (context.progress)
            host.progress = [&](const CallProgress& progress) { context.progress(progress_line(progress)); };
        Texts notices;
        // Gathered here because the output they belong to exists only after the call.
        host.notice = [&](const std::string& line) { notices.push_back(line); };
        const CallOutcome outcome =
            catalog->servers().call(tool->server, tool->entry.name, arguments, host, *context.cancel);
        constexpr auto kEnds = enum_words<CallOutcome::Kind>({{CallOutcome::Kind::result, "result"},
                                                              {CallOutcome::Kind::error, "error"},
                                                              {CallOutcome::Kind::failure, "failure"}});
        // Told ahead of the TRY below: whoever watches sees the end of the call even if its
        // outcome can't be rendered.
        tell(News::Kind::ended, std::string(kEnds[outcome.kind]));
        ToolOutput output = output_of(TRY(render_call(outcome, wording())));
        // Whatever its server doesn't mark as read only counts as having side effects.
        output.side_effects = !tool->entry.read_only();
        output.notices = std::move(notices);
        return output;
    }
};

}  // namespace

// Two limits apply in turn. The first only shortens the server's instructions; the second turns
// down the whole tool by filling `refused`. A tool that meets both keeps just the second notice,
// as it overwrites the first.
McpDefinition define_mcp_tool(const CatalogTool& tool, std::string_view instructions,
                              const config::ContextLimits& limits) {
    const auto told = config::context_limit(limits, ContextLimitName::mcp_server_instructions_bytes),
               whole = config::context_limit(limits, ContextLimitName::mcp_selected_schema_bytes);
    McpDefinition made;
    std::string& text = made.definition.description;
    // The description is trimmed only when instructions follow, so that one blank line parts the
    // two.
    text = escape_markup(instructions.empty() ? std::string_view(tool.entry.description)
                                              : trim(tool.entry.description, " \t\r\n\v\f"));
    if (!instructions.empty()) {
        const std::string_view some = fitting(instructions, told.most(kMostBytes));
        text += "\n\nServer instructions: " + escape_markup(some);
        // fitting() gives back a beginning of the text, so a smaller size means that it was cut.
        // The tag comes after the cut text and names both sizes: for 250 bytes under a limit of
        // 100, observed is 250 and effective 100.
        if (some.size() < instructions.size()) {
            constexpr auto kLimit = ContextLimitName::mcp_server_instructions_bytes;
            text += "\n" + limit_tag(kLimit, told, instructions.size());
            made.notice = fmt::format("The server instructions for {} were cut: they are {} bytes, over {}",
                                      mcp_phrase(tool.server, tool.entry.name), instructions.size(),
                                      config::context_limit_notice(kLimit, told, told.most(kMostBytes)));
        }
    }
    made.definition.name = tool.name;
    made.definition.parameters = tool.entry.input_schema;
    // Measured last, with the escaped description, the instructions and the tag in it, as that is
    // what a request would carry. A size equal to the limit still fits.
    const size_t size = tool.name.size() + text.size() + tool.entry.input_schema.size();
    if (size <= whole.most(kMostBytes)) return made;
    constexpr auto kName = ContextLimitName::mcp_selected_schema_bytes;
    made.notice = fmt::format("{} was left out: its schema is {} bytes, over {}",
                              mcp_phrase(tool.server, tool.entry.name), size,
                              config::context_limit_notice(kName, whole, whole.most(kMostBytes)));
    // The definition stays filled in. What marks the tool as left out is this JSON, which prepare
    // gives back instead of a run.
    json::Writer(made.refused)
        .begin_object()
        .key("context_limit_rejection")
        .begin_object()
        .member("name", config::context_limit_word(kName))
        .member("tool", tool.name)
        .member("action", "rejected")
        .member("observed_bytes", size)
        .member("effective_bytes", whole.most(kMostBytes))
        .member("source", whole.source())
        .member("override", config::context_limit_override(kName))
        .end_object()
        .end_object();
    return made;
}

// Sends the model to the toolbox for the arguments first, much as changed_since() does for a tool
// that is still there. No server is called.
ToolOutput not_offered(std::string_view name) {
    DualText text;
    text.quote(name);
    text.model +=
        " is not one of the tools in this request. Open it with toolbox to see its arguments, then call "
        "toolbox with run: \"" +
        escape_markup(name) + "\" and those arguments.";
    text.user += " wasn't in this request's tools, so zelk didn't run it.";
    return failure(std::move(text));
}

Tool mcp_tool(CatalogToolRef tool, const Workshop& workshop, std::string selected_by,
              bool with_instructions) {
    auto catalog = workshop.servers->catalog();
    // Null as long as the server's tools aren't known; the definition then has the description
    // alone. workshop.servers itself must be there, as it is used unchecked.
    const auto known = catalog->servers().known_tools(tool->server);
    McpDefinition made = define_mcp_tool(*tool, known && with_instructions ? known->instructions : "",
                                         workshop.settings->now()->settings.context_limits);
    // prepare is called later, so it takes copies of what it needs and no reference to the
    // workshop. `refused` is copied as well.
    auto prepare = [tool, catalog, agent = static_cast<const void*>(workshop.jobs.get()),
                    slash_commands = workshop.slash_commands, selected_by,
                    refused = made.refused](const ToolCall& written, const ToolContext&) -> Result<Prepared> {
        // A tool over the limit is refused before its arguments are looked at. They are then
        // checked as the model wrote them, and only after that fitted to the types of the schema.
        if (!refused.empty()) return refused;
        if (auto good = check_arguments(written.arguments_json); !good)
            return fmt::format("Invalid arguments for MCP tool {}: {}", written.name, good.error().name);
        const ToolCall call = with_typed_arguments(written, tool->entry.input_schema);
        McpCall run{tool, catalog, agent, slash_commands, call.arguments_json};
        // The policy is shown the same converted arguments that the server will get. McpCall has
        // its own copy of them, as `call` is still needed here.
        return make_run(policy::describe_mcp(call, {tool->server, tool->entry.name, selected_by}),
                        [run = std::move(run)](const ToolContext& context) { return run.run(context); });
    };
    return {.definition = std::move(made.definition),
            .verb_now = "Using",
            .verb_done = "Used",
            .subject = {},
            .noun = mcp_phrase(tool->server, tool->entry.name),
            .prepare = std::move(prepare)};
}

}  // namespace zelk::tools
