#include "engine/cli/status_report.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/version.h"
#include "engine/cli/console.h"
#include "engine/cli/usage_error.h"
#include "engine/config/model_choice.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/probe.h"

namespace zelk::cli {
namespace {

// Whether the answer is to be JSON; nothing when the words make no sense.
std::optional<bool> wants_json(const Invocation& invocation) {
    const bool sound = std::ranges::all_of(invocation.words, [](auto& word) { return word == "--json"; });
    return sound ? std::optional(!invocation.words.empty()) : std::nullopt;
}

}  // namespace

Result<config::LoadedSettings> load_reported_settings(const std::string& workspace) {
    auto loaded = TRY(config::load_settings(workspace));
    for (const config::SettingsProblem& problem : loaded.problems)
        if (std::string text = config::problem_text(problem); !text.empty())
            TRY(write_err("zelk: " + text + "\n"));
    return loaded;
}

Result<int> run_status(const Invocation& invocation) {
    const auto json = wants_json(invocation);
    if (!json) return report_usage_error(invocation, "InvalidLocalSurfaceArgs");
    const std::string workspace = TRY(current_folder());
    const config::LoadedSettings loaded = TRY(load_reported_settings(workspace));
    const config::Settings& settings = loaded.settings;
    const ProviderRef provider = settings.provider.value_or(ProviderRef());
    const std::string model = config::choose_model(settings, "").value_or("none selected");
    const auto auth =
        providers::credential_state(provider, settings, settings.credential_source, Cancel::never());
    const std::string label =
        auth.source ? std::string(providers::credential_label(*auth.source, settings)) : "missing";
    std::string text;
    if (*json) {
        json::Writer out(text);
        out.begin_object().member("kind", "status").member("version", ZELK_VERSION);
        out.member("workspace", workspace).member("model", model);
        out.member("model_source", config::provider_word(provider)).member("effort", settings.effort);
        out.member("auth", label)
            .member("auth_refreshable", auth.renewable)
            .member("auth_expired", auth.expired);
        out.member("permission_mode", config::permission_mode_word(settings.permission_mode));
        out.member("agent_step_limit", settings.max_agent_steps).end_object();
        TRY(write_out(text + "\n"));
        return 0;
    }
    auto add = [&](std::string_view key, std::string_view value) {
        if (!value.empty()) text += fmt::format("[status] {}={}\n", key, printable(value));
    };
    add("model", model);
    add("effort", settings.effort);
    if (provider.kind != ProviderKind::gateway) add("model_source", config::provider_word(provider));
    if (const auto* connection = config::find_connection(settings.connections, provider.connection))
        add("provider_endpoint", connection->base_url);
    add("update_channel", config::kChannelWords[settings.update_channel]);
    add("build_channel", "stable");
    add("auth", label);
    if (provider.kind != ProviderKind::gateway) add("connected_providers", auth.connected);
    add("auth_refreshable", auth.renewable ? "true" : "false");
    add("auth_expired", auth.expired ? "true" : "");
    add("auth_help",
        !auth.source && state_folder().empty() ? "HOME is not set to an absolute path" : auth.help);
    add("team", auth.team);
    add("permission_mode", config::permission_mode_label(settings.permission_mode));
    add("workspace", workspace);
    add("zelk_home", state_folder());
    add("agent_step_limit", std::to_string(settings.max_agent_steps));
    add("ultrafast_requested", settings.ultrafast_mode ? "true" : "false");
    TRY(write_out(text));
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
    text = fmt::format("[permissions] mode={}\n[permissions] configured rules:{}\n",
                       config::permission_mode_label(settings.permission_mode),
                       settings.permission_rules.empty() ? " (none)" : "");
    for (const config::PermissionRule& rule : settings.permission_rules)
        text += fmt::format(" - {} {} -> {}\n", config::kDecisionWords[rule.decision], printable(rule.tool),
                            printable(rule.pattern));
    TRY(write_out(text + "[permissions] session grants: (none)\n"));
    return 0;
}

}  // namespace zelk::cli
