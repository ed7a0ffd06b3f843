/*
 * Turns a tool call into the Action that permission rules are asked about: a kind, one target and,
 * for some tools, a typed detail. The describe functions share one helper that copies the call's
 * id, name and arguments, then add what is special to them; only describe_fetch can fail.
 * marked_command and command_setting put the same markers first, so that the text differs when the
 * placement, terminal mode or environment does.
 */
#include "engine/policy/target.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/resolve_path.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "engine/conversation/tool_facts.h"

namespace zelk::policy {
namespace {

Action describe(const ToolCall& call, std::string kind, std::string target) {
    return {.call_id = call.id,
            .tool = call.name,
            .arguments_json = call.arguments_json,
            .kind = std::move(kind),
            .targets = {std::move(target)}};
}

bool is_name_byte(char c) { return is_letter_or_digit(c) || c == '-' || c == '_'; }

std::string name_part(std::string_view text, std::string_view otherwise) {
    std::string part(text.empty() ? otherwise : text);
    // Different names can become the same: `a.b` and `a_b` both give `a_b`. describe_mcp therefore
    // isn't left with this name alone but keeps the identity in the detail.
    std::ranges::replace_if(part, [](char c) { return !is_name_byte(c); }, '_');
    return part;
}

// Who runs it elsewhere, without a ":". "setup": nobody yet.
std::string provider_token(std::string_view provider) {
    if (provider.empty()) return "setup";
    std::string token;
    // `%` isn't a name byte and is escaped too, so two different nonempty providers never give the
    // same token.
    for (const char c : provider) {
        if (is_name_byte(c))
            token += c;
        else
            token.append("%").append(hex({&c, 1}));
    }
    return token;
}

std::string command_markers(const CommandAction& run) {
    using enum CommandAction::Placement;
    std::string text;
    if (run.placement == remote)
        text = "@zelk-placement:remote:" + provider_token(run.placement_provider) + ":";
    if (run.placement == isolated) {
        const std::string& profile = run.placement_profile;
        text = "@zelk-placement:isolated/" + (profile.empty() ? "default" : profile) + ":" +
               provider_token(run.placement_provider) + ":";
    }
    if (run.run == CommandAction::Run::tty) text += "@zelk-shell-mode:tty:";
    if (run.env != CommandAction::Env::unset) {
        std::string_view profile = run.env == CommandAction::Env::clean ? "clean" : "user";
        // The length before the path tells where it ends, even if it holds a colon: a clean
        // environment with `/bin/sh` gives `@zelk-terminal-env:clean:7:/bin/sh::`.
        text += "@zelk-terminal-env:" + std::string(profile) + ":" + std::to_string(run.shell_path.size()) +
                ":" + run.shell_path + "::";
    }
    return text;
}

}  // namespace

std::string_view kind_of_tool(std::string_view tool) {
    const ToolFacts* facts = facts_of(tool);
    // The result may point into the argument, so it must not outlive it.
    return facts && !facts->rule_word.empty() ? facts->rule_word : tool;
}

Action describe_command(const ToolCall& call, CommandAction run) {
    std::string kind = "bash";
    if (run.run == CommandAction::Run::monitor_stream) kind = "monitor:stream";
    // The interval is part of the kind, so the same command at another interval has another kind.
    if (run.run == CommandAction::Run::monitor_scheduled) kind = "monitor:scheduled:" + run.every;
    Action action = describe(call, std::move(kind), run.command);
    action.detail = std::move(run);
    return action;
}

Action describe_reminder(const ToolCall& call, std::string_view every, std::string_view prompt) {
    std::string fields;
    // Each field follows its length in eight bytes, highest first. Without that, "5" with "0 x"
    // and "50" with " x" would run together into the same text and the same hash.
    for (std::string_view field : {std::string_view("zelk-reminder-grant-v1"), every, prompt}) {
        for (int shift = 56; shift >= 0; shift -= 8)
            fields += static_cast<char>(field.size() >> shift & 0xff);
        fields += field;
    }
    return describe(call, "monitor:reminder:" + sha256_hex(fields), call.name);
}

Action describe_typing(const ToolCall& call, TypedInput input) {
    Action action = describe(call, "shell_input", input.terminal);
    action.detail = std::move(input);
    return action;
}

Action describe_path(const ToolCall& call, std::string path, bool read_only) {
    Action action = describe(call, std::string(kind_of_tool(call.name)), std::move(path));
    action.read_only = read_only;
    return action;
}

Action describe_read(const ToolCall& call, std::string path) {
    Action action = describe(call, "read", std::move(path));
    // Only the tool and the kind are replaced; id and arguments stay those of the call that was
    // made.
    action.tool = "read_file";
    action.read_only = true;
    return action;
}

Result<Action> describe_fetch(const ToolCall& call, std::string_view url) {
    auto address = Url::parse(trim(url));
    if (!address) return fail("InvalidToolArguments", address.error().text);
    // A colon within the host means IPv6, so `::1` is put back into brackets before domain_target
    // reads it.
    bool ipv6 = address->host.contains(':');
    std::string target = TRY(domain_target(ipv6 ? "[" + address->host + "]" : address->host));
    return describe(call, "web_fetch", std::move(target));
}

Action describe_mcp(const ToolCall& call, McpIdentity tool) {
    // The kind is the name that was called, the target the server's tool. The target is built
    // before the identity moves into the detail.
    Action action = describe(call, call.name, mcp_tool_name(tool.server, tool.tool));
    action.detail = std::move(tool);
    return action;
}

Action describe_plain(const ToolCall& call, bool read_only) {
    Action action = describe(call, std::string(kind_of_tool(call.name)), call.name);
    action.read_only = read_only;
    return action;
}

Result<std::string> domain_target(std::string_view host) {
    // The prefix and one final dot are optional: `Example.org.` and `domain:example.org` both give
    // `domain:example.org`. With two final dots, one is left and the host is refused.
    if (host.starts_with("domain:")) host.remove_prefix(7);
    if (host.size() > 1 && host.ends_with('.')) host.remove_suffix(1);
    auto length = host_length(host);
    bool empty_label = host.starts_with('.') || host.ends_with('.') || host.contains("..");
    if (!length || *length != host.size() || host.empty() || empty_label) return fail("InvalidToolArguments");
    return "domain:" + lower_ascii(host);
}

std::string mcp_tool_name(std::string_view server, std::string_view tool) {
    return "mcp_" + name_part(server, "server") + "_" + name_part(tool, "tool");
}

std::string marked_command(const CommandAction& run) { return command_markers(run) + run.command.text(); }

// No marker begins with a slash, as the folder does: each text has one reading.
std::string command_setting(const CommandAction& run) { return command_markers(run) + run.cwd; }

std::string_view rule_path(std::string_view workspace, std::string_view path) {
    std::string_view relative = relative_to(workspace, path);
    return relative.empty() ? "." : relative;
}

}  // namespace zelk::policy
