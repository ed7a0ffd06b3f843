/*
 * Answers the status and permissions commands, as lines of text or, with --json, as one JSON
 * object. Both check the words, find the current folder and load the settings through
 * load_reported_settings, which tells of problems without stopping for them. They build the whole
 * answer in one string and write it at the end, so an error on the way leaves no half answer.
 * Status also gathers the state of the credentials and of the MCP servers, while hooks appear in
 * its text form alone.
 */
#include "engine/cli/status_report.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/process/environment.h"
#include "base/text/counted.h"
#include "base/text/display.h"
#include "base/upgrade/release.h"
#include "base/version.h"
#include "engine/cli/console.h"
#include "engine/cli/mcp/status.h"
#include "engine/cli/settings_notice.h"
#include "engine/cli/usage_error.h"
#include "engine/config/model_choice.h"
#include "engine/config/words.h"
#include "engine/extensions/hooks/hook_set.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/probe.h"

namespace zelk::cli {
namespace {

// Whether the answer is to be JSON; nothing when the words make no sense.
std::optional<bool> wants_json(const Invocation& invocation) {
    // No words at all count as sound and give false, which means text. "--json", even twice, gives
    // true, and "--jsn" gives nothing. Callers must therefore test the optional before the bool
    // inside it.
    const bool sound = std::ranges::all_of(invocation.words, [](auto& word) { return word == "--json"; });
    return sound ? std::optional(!invocation.words.empty()) : std::nullopt;
}

std::string_view auth_word(const providers::CredentialState& credential, const config::Settings& settings) {
    return credential.source ? providers::credential_label(*credential.source, settings) : "missing";
}

// How many hooks there are and what holds them up; empty where nothing can be known of them.
std::string hooks_line(const std::string& workspace, bool on) {
    // Both early answers come before load_hook_set, so with hooks off or no home folder nothing is
    // loaded.
    if (!on) return "off (experimental.hooks)";
    if (home_folder().empty()) return "unavailable";
    const extensions::HookSet set = extensions::load_hook_set(workspace);
    using enum extensions::HookTrust;
    // Disabled hooks are left out of these counts and get one of their own, though the total in
    // front includes them.
    auto count = [&](extensions::HookTrust trust) {
        return std::ranges::count_if(set.hooks, [&](const extensions::HookSet::Hook& hook) {
            return !hook.disabled && set.group_of(hook).trust == trust;
        });
    };
    // The bracket stays open until the return, as more parts may follow. Five hooks, two trusted,
    // one waiting, one changed and one disabled, give "5 (2 trusted, 1 waiting for trust, 1
    // changed, 1 disabled)". The first two counts appear even when they are zero, the others only
    // when they aren't.
    std::string text =
        fmt::format("{} ({} trusted, {} waiting for trust", set.hooks.size(), count(trusted), count(waiting));
    if (const auto all = count(changed)) text += fmt::format(", {} changed", all);
    if (const auto all = std::ranges::count(set.hooks, true, &extensions::HookSet::Hook::disabled))
        text += fmt::format(", {} disabled", all);
    if (const size_t all = set.problems.size()) text += fmt::format(", {}", counted(all, "problem"));
    return text + (set.trust_refused ? "; the trust file was refused)" : ")");
}

std::string servers_lines(const mcp::ServersReport& report) {
    std::string text =
        fmt::format("[status] mcp_connection_check={}\n[status] mcp_servers={} mcp_configuration_issues={}\n",
                    report.checked ? "checked" : "not_checked", report.servers.size(), report.issues.size());
    // One line for each server, with the same keys in the same order. An empty admission gets a
    // word so that its key isn't left without a value, and the name goes through printable because
    // it is written to a terminal.
    for (const mcp::ServersReport::Server& server : report.servers)
        text += fmt::format(
            "[status] mcp_server={} source={} scope={} admission={} transport={} connection={} "
            "authentication={}\n",
            printable(server.name), server.source, server.scope,
            server.admission.empty() ? "not_applicable" : server.admission, server.transport,
            server.connection, server.authentication);
    for (const std::string& issue : report.issues)
        text += fmt::format("[status] mcp_configuration_issue={}\n", printable(issue));
    if (!report.error.empty())
        text += fmt::format("[status] mcp_inspection_error={}\n", printable(report.error));
    return text;
}

// That one tells its own effort and counts.
bool asked_by_session() { return !environment_variable("ZELK_IN_SESSION").empty(); }

}  // namespace

Result<config::LoadedSettings> load_reported_settings(const std::string& workspace) {
    auto loaded = TRY(config::load_settings(workspace));
    // A problem in the settings is told and then passed over: the caller still gets what was
    // loaded. Failing to write the notice does end the command.
    for (const config::SettingsProblem& problem : loaded.problems)
        TRY(write_err("zelk: " + printable(settings_notice(problem)) + "\n"));
    return loaded;
}

std::string gateway_trouble(const config::Settings& settings) {
    // Empty without a gateway endpoint; otherwise the text belongs to the error that the endpoint
    // carries.
    const auto& endpoint = settings.gateway_endpoint;
    return endpoint ? providers::credential_error_text(endpoint->error) : std::string();
}

std::string source_name(const ProviderRef& provider) {
    // There is no default, so a compiler that warns about unhandled kinds can point at a new one.
    // A connection gives its configured name as it is, and run_status passes that through
    // printable.
    switch (provider.kind) {
        case ProviderKind::codex: return "Codex subscription";
        case ProviderKind::grok: return "Grok subscription";
        case ProviderKind::google: return "Google";
        case ProviderKind::connection: return provider.connection;
        case ProviderKind::gateway: break;
    }
    return "gateway";
}

void write_run_members(json::Writer& out, const std::string& workspace, const config::Settings& settings,
                       const providers::CredentialState& credential) {
    // The members go into an object that the caller has opened and will close, as run_status does
    // around its own "kind" and "mcp". A model that can't be chosen is an empty text here, where
    // the lines for people say "none selected".
    out.member("version", ZELK_VERSION).member("workspace", workspace);
    out.member("model", config::choose_model(settings, "").value_or(""));
    out.member("model_source", config::provider_word(settings.provider.value_or(ProviderRef())));
    out.member("auth", auth_word(credential, settings)).member("auth_refreshable", credential.renewable);
    // Left out when false, unlike auth_refreshable, so a reader must take its absence for no.
    if (credential.expired) out.member("auth_expired", true);
    write_or_null(out, "team", credential.team);
    out.member("permission_mode", config::permission_mode_word(settings.permission_mode));
    out.member("agent_step_limit", settings.max_agent_steps);
}

Result<int> run_status(const Invocation& invocation) {
    const auto json = wants_json(invocation);
    if (!json) return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
    const std::string workspace = TRY(current_folder());
    const config::LoadedSettings loaded = TRY(load_reported_settings(workspace));
    const config::Settings& settings = loaded.settings;
    const ProviderRef provider = settings.provider.value_or(ProviderRef());
    const auto auth =
        providers::credential_state(provider, settings, settings.credential_source, Cancel::never());
    const mcp::ServersReport servers = mcp::report_servers(workspace);
    std::string text;
    if (*json) {
        json::Writer out(text);
        out.begin_object().member("kind", "status");
        write_run_members(out, workspace, settings, auth);
        // servers_json gives finished JSON, which goes in as it is; quoted as a text it would
        // reach the reader as a string and not an object.
        out.key("mcp").raw(mcp::servers_json(servers)).end_object();
        TRY(write_out(text + "\n"));
        return 0;
    }
    // An empty value drops the whole line, and the calls below lean on that: an unknown revision
    // and a credential that hasn't expired are passed as "" to keep them out, while
    // auth_refreshable passes "false" and stays.
    auto add = [&](std::string_view key, std::string_view value) {
        if (!value.empty()) text += fmt::format("[status] {}={}\n", key, printable(value));
    };
    const upgrade::Build build = upgrade::this_build();
    add("model", config::choose_model(settings, "").value_or("none selected"));
    const bool in_session = asked_by_session();
    if (!in_session) add("effort", settings.effort);
    // The gateway is what a missing provider setting falls back to, so its name isn't shown; the
    // connected providers below follow the same rule.
    if (provider.kind != ProviderKind::gateway) add("model_source", source_name(provider));
    if (const auto* connection = config::find_connection(settings.connections, provider.connection))
        add("provider_endpoint", connection->base_url);
    add("update_channel", config::kChannelWords[settings.update_channel]);
    add("build_channel", build.dev ? "dev" : "stable");
    add("build_revision", build.commit == "unknown" ? "" : build.commit);
    add("mcp_config_error", servers.error);
    add("mcp_config_warning", servers.warning);
    add("auth", auth_word(auth, settings));
    if (provider.kind != ProviderKind::gateway) add("connected_providers", auth.connected);
    add("auth_refreshable", auth.renewable ? "true" : "false");
    add("auth_expired", auth.expired ? "true" : "");
    // With neither a credential nor a state folder, the help speaks of HOME first, in place of the
    // credential's own advice.
    add("auth_help",
        !auth.source && state_folder().empty() ? "HOME is not set to an absolute path" : auth.help);
    add("team", auth.team);
    add("permission_mode", config::permission_mode_label(settings.permission_mode));
    add("workspace", workspace);
    add("hooks", hooks_line(workspace, settings.hooks));
    add("zelk_home", state_folder());
    // Inside a session these lines are left out, like the effort above, because the zeros would
    // contradict the session's own counts.
    if (!in_session) {
        add("history_turns", "0");
        add("session_permission_grants", "0");
    }
    add("agent_step_limit", std::to_string(settings.max_agent_steps));
    add("ultrafast_requested", settings.ultrafast_mode ? "true" : "false");
    TRY(write_out(text + servers_lines(servers)));
    return 0;
}

Result<int> run_permissions(const Invocation& invocation) {
    const auto json = wants_json(invocation);
    if (!json) return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
    const std::string workspace = TRY(current_folder());
    const config::LoadedSettings loaded = TRY(load_reported_settings(workspace));
    const config::Settings& settings = loaded.settings;
    std::string text;
    if (*json) {
        json::Writer out(text);
        out.begin_object().member("kind", "permissions");
        // The members about grants are constants: none are looked up, so the count is 0 and the
        // array at the end is empty. The rules, in contrast, come from the loaded settings.
        out.member("mode", config::permission_mode_word(settings.permission_mode)).member("grant_count", 0);
        out.member("grant_scope", "session").member("runtime_grants_available", false);
        out.member("rules_scope", "persistent_config").key("rules").begin_array();
        for (const config::PermissionRule& rule : settings.permission_rules)
            out.begin_object()
                .member("permission", rule.tool)
                .member("pattern", rule.pattern)
                .member("action", config::kDecisionWords[rule.decision])
                .end_object();
        out.end_array().key("grants").begin_array().end_array().end_object();
        TRY(write_out(text + "\n"));
        return 0;
    }
    // The heading ends in " (none)" when there are no rules; otherwise the loop below adds a line
    // for each, in the order of the settings.
    text = fmt::format("[permissions] mode={}\n[permissions] configured rules:{}\n",
                       config::permission_mode_label(settings.permission_mode),
                       settings.permission_rules.empty() ? " (none)" : "");
    for (const config::PermissionRule& rule : settings.permission_rules)
        text += fmt::format(" - {} {} -> {}\n", config::kDecisionWords[rule.decision], printable(rule.tool),
                            printable(rule.pattern));
    // Longer names of a server's tools are cut there.
    constexpr size_t kKeptOfNames = 47;
    for (const config::PermissionRule& rule : settings.permission_rules) {
        const size_t wildcard = rule.tool.find_first_of("*?");
        // The position of the first wildcard is also the number of characters before it: at 47 the
        // fixed part still fits, and 48 is the first to warn. The test against npos is needed
        // because npos is larger than any limit, so a rule without a wildcard would warn too.
        // Rules that don't allow get no warning.
        if (rule.decision == config::PermissionRule::Decision::allow && rule.tool.starts_with("mcp_") &&
            wildcard != rule.tool.npos && wildcard > kKeptOfNames)
            text += fmt::format(
                "[permissions] warning: the allow rule for {} has more than {} characters before its first "
                "{}, where zelk cuts the names of tools\n",
                printable(rule.tool), kKeptOfNames, rule.tool[wildcard]);
    }
    if (!asked_by_session()) text += "[permissions] session grants: (none)\n";
    TRY(write_out(text));
    return 0;
}

}  // namespace zelk::cli
