#include "engine/agent/session_setup.h"

#include <cstdlib>

#include "engine/config/model_choice.h"
#include "engine/config/words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/records/documents.h"
#include "engine/tools/registry.h"

namespace zelk::agent {
namespace {

// What was asked for in this run, else what the session had, else the settings.
Result<ModelChoice> choose(const config::Settings& settings, const config::RunOverrides& overrides,
                           const std::optional<ModelChoice>& before) {
    ModelChoice choice;
    bool other_provider = overrides.provider || (!before && settings.provider);
    if (before && !other_provider) {
        choice = *before;
        choice.provider = TRY(config::bind_provider(choice.provider, settings.connections));
        if (overrides.model) choice.model = *overrides.model;
    } else {
        choice.provider = settings.provider.value_or(ProviderRef{});
        choice.provider = TRY(config::bind_provider(choice.provider, settings.connections));
        choice.model = TRY(config::choose_model(settings, overrides.model.value_or("")));
        choice.effort = settings.effort;
        choice.fast_mode = settings.fast_mode;
        choice.ultrafast_mode = settings.ultrafast_mode;
    }
    if (overrides.effort) choice.effort = *overrides.effort;
    if (overrides.fast_mode) choice.fast_mode = *overrides.fast_mode;
    if (overrides.ultrafast_mode) choice.ultrafast_mode = *overrides.ultrafast_mode;
    return choice;
}

policy::Permissions permissions_of(const config::Settings& settings, const std::string& workspace) {
    policy::Permissions permissions;
    for (const config::PermissionRule& rule : settings.permission_rules)
        permissions.rules.push_back(
            {rule.tool, rule.pattern, static_cast<policy::PermissionRule::Decision>(rule.decision)});
    permissions.folders.push_back(workspace);
    for (const config::AdditionalDirectory& directory : settings.additional_directories)
        if (directory.active) permissions.folders.push_back(directory.path);
    return permissions;
}

// A run without a person gives up some time. Tests don't wait that long.
uint64_t unattended_retry_budget() {
    constexpr uint64_t kBudget = 300000;
    const char* text = std::getenv("ZELK_TEST_RECOVERY_RETRY_BUDGET_MS");
    auto budget = text ? config::parse_count(text) : std::nullopt;
    return budget && *budget >= 100 && *budget <= kBudget ? *budget : kBudget;
}

}  // namespace

Result<PreparedSession> prepare_session(config::Settings settings, const SessionRequest& request,
                                        const Cancel& cancel) {
    PreparedSession prepared;
    AgentSession& session = prepared.session;
    TRY(config::apply_overrides(request.overrides, settings));
    providers::use_settings(settings);

    std::optional<ModelChoice> before;
    if (request.resume) {
        session.store = TRY(sessions::OpenSession::create_or_open(*request.resume));
        prepared.loaded = TRY(session.store->load());
        session.history = std::move(prepared.loaded.history);
        session.crashes = prepared.loaded.crashes;
        before = prepared.loaded.model_choice;
    }
    session.model = TRY(choose(settings, request.overrides, before));
    session.provider = providers::select_provider(session.model.provider);
    auto credential =
        TRY(providers::resolve_provider_credential(session.model.provider, settings.credential_source,
                                                   providers::RefreshPolicy::if_needed, nullptr, cancel));
    if (!credential)
        return fail("MissingCredentials",
                    providers::missing_credential_text(session.model.provider, settings.credential_source,
                                                       request.surface == Surface::interactive));
    if (!session.provider) return fail("ProviderNotConfigured");

    if (request.save && !session.store) {
        auto opened =
            sessions::OpenSession::create_or_open({.workspace = request.workspace, .host = request.surface});
        if (opened)
            session.store = std::move(*opened);
        else
            prepared.not_saved = std::move(opened).error();
    }
    if (session.store) session.session_id = session.store->id();
    session.workspace_root = request.workspace;
    session.surface = request.surface;
    session.mode = settings.permission_mode;
    session.permissions = permissions_of(settings, request.workspace);
    session.max_agent_steps = settings.max_agent_steps;
    if (request.surface == Surface::ask) session.retry_budget_ms = unattended_retry_budget();
    session.max_tool_result_bytes = settings.max_tool_result_bytes;
    session.project_instructions = settings.project_instructions;
    session.context_limits = settings.context_limits;
    session.tools = tools::built_in_tools(request.workspace);
    if (session.store && session.model != before) {
        auto chosen = TRY(sessions::model_choice_json(session.model));
        TRY(session.store->set(sessions::SessionSettingKey::prefs, chosen));
    }
    return prepared;
}

}  // namespace zelk::agent
