/*
 * Answers client requests that change a session's mode, provider, model, speed or effort. set_mode
 * goes straight to change_mode, while set_config_option checks whether a running turn allows the
 * change and lets change_option pick the function for the id. Changes to the model choice edit a
 * copy of the one in use and end in keep, which asks the hooks, stores the copy and then hands it
 * to the session's worker. A refusal before that point leaves the choice in use as it was.
 */
#include <algorithm>

#include "base/contains.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/agent/change_hooks.h"
#include "engine/config/model_choice.h"
#include "engine/config/words.h"
#include "engine/config/write_settings.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/server/failures.h"
#include "engine/server/initialize.h"
#include "engine/server/model_list.h"
#include "engine/server/open_sessions.h"
#include "engine/server/option_checks.h"
#include "engine/server/options.h"
#include "engine/server/requests.h"
#include "engine/sessions/log/record.h"
#include "engine/sessions/records/documents.h"

// Choices that a client changes in a session.
namespace zelk::server {
namespace {

using Checked = std::expected<void, rpc::ErrorBody>;

// Later sessions begin in the same mode.
void save_mode(PermissionMode mode) {
    // A failed save is only traced: the session has its new mode by then, and the request still
    // succeeds.
    auto saved = config::write_settings(
        config::UserChange().set("permission_mode", config::permission_mode_word(mode)));
    if (!saved) trace("acp", "the mode isn't saved: {}", saved.error().name);
}

// Hooks may refuse a change; what they say besides is for the client that shows notices.
Checked ask_hooks(ActiveSession& session, const std::vector<agent::GuardedChange>& changes,
                  const Cancel& cancel) {
    const auto now = session.agent();
    const agent::ChangeVerdict verdict = agent::hear_changes(*now, changes, cancel);
    if (cancel.requested()) return refuse(errors::request_cancelled);  // nobody knows what they would say
    // Notices are passed on before the refusal is looked at, so the client gets them even when the
    // change is turned down.
    for (const extensions::HookNotice& notice : verdict.notices)
        if (session.host.shows_notices())
            session.host.remark(notice.line(), notice.is_warning());
        else
            trace("hooks", "{}", notice.line());
    if (!verdict.refusal.empty()) return refuse({rpc::kInvalidParams, verdict.refusal});
    return {};
}

// `only_here`: nobody chose it, the client only brings the session to where another one stood.
Checked change_mode(ActiveSession& session, std::string_view id, bool only_here, const Cancel& cancel) {
    for (PermissionMode mode : {PermissionMode::ask, PermissionMode::auto_, PermissionMode::full_access}) {
        if (config::permission_mode_word(mode) != id) continue;
        // Hooks are asked only about a real change. Choosing the mode already in use skips them,
        // but still saves it for later sessions unless only_here is set.
        if (const PermissionMode now = session.agent()->access->now()->mode; now != mode)
            TRY(ask_hooks(session, {agent::mode_change(now, mode)}, cancel));
        session.agent()->access->set_mode(mode);
        if (!only_here) save_mode(mode);
        return {};
    }
    return refuse(errors::unknown_mode);
}

// A choice counts once it is stored.
Checked keep(ActiveSession& session, ModelChoice choice, const FixedError& not_saved, const Cancel& cancel) {
    // A choice that can't be written as JSON is refused before any hook hears of it.
    auto json = sessions::model_choice_json(choice);
    if (!json) return refuse(errors::invalid_session_model);
    const ModelChoice before = session.agent()->route.model;
    // Hooks come before the store, so a refusal or a cancelled request leaves both the stored and
    // the active choice untouched.
    TRY(ask_hooks(session, agent::changes_between(before, choice), cancel));
    if (auto saved = session.agent()->store->set(sessions::SessionSettingKey::prefs, *json); !saved) {
        trace("acp", "a choice isn't stored: {}", saved.error().name);
        return refuse(not_saved);
    }
    // Copied because the next statement moves the choice away, and the hooks below still need the
    // name.
    const std::string model = choice.model;
    session.worker.choose({.model = std::move(choice), .credential = {}});
    using Kind = agent::GuardedChange::Kind;
    // The result is dropped because the change already holds: neither a refusal nor a cancelled
    // request takes it back here. A change of speed or effort alone doesn't get this second call.
    if (model != before.model)  // they only hear of it
        (void)ask_hooks(session, {{Kind::model_done, {}, {}, before.model, model}}, cancel);
    return {};
}

// Switches a speed off when the model doesn't offer it, and never switches one on. With fast mode
// on and a model that says nothing about it, fast_mode becomes false.
void drop_unavailable_speeds(ModelChoice& choice, const providers::ModelInfo& model) {
    choice.fast_mode = choice.fast_mode && model.fast.value_or(false);
    choice.ultrafast_mode = choice.ultrafast_mode && offers_ultrafast(choice, model);
}

std::expected<providers::ResolvedCredential, rpc::ErrorBody> find_credential(const ProviderRef& provider,
                                                                             const config::Settings& settings,
                                                                             const Cancel& cancel) {
    auto credential = providers::resolve_provider_credential(
        provider, settings, std::nullopt, providers::RefreshPolicy::if_needed, nullptr, cancel);
    // Two different failures: here the lookup itself went wrong, while below it went well but
    // found no credential.
    if (!credential) return refuse(describe(credential.error()));
    if (!*credential)
        return refuse({rpc::kInvalidRequest,
                       providers::missing_credential_text(provider, settings, std::nullopt, false)});
    return **std::move(credential);
}

// `model` empty: the one that is saved for the provider, else its first.
Checked switch_provider(ActiveSession& session, const ProviderRef& provider, std::string model,
                        const Cancel& cancel) {
    const auto now = session.agent()->settings->now();
    const auto credential = TRY(find_credential(provider, now->settings, cancel));
    auto client = providers::select_provider(provider, session.agent()->settings);
    if (!client) return refuse(errors::provider_unavailable);
    // Remembered before the default is filled in, because it decides what happens to an unlisted
    // name. One that the client asked for is refused, but a saved default gives way to the first
    // listed model: with "m9" saved and "m1" and "m2" listed, "m1" is chosen.
    const bool asked_for = !model.empty();
    if (!asked_for) model = config::default_model(now->settings, provider).value_or("");

    // Whoever names a model of a connection needs no list.
    const bool takes_any = provider.kind == ProviderKind::connection;
    // With a connection there is no falling back to the first listed model, so an empty name has
    // to be refused here.
    if (takes_any && model.empty()) return refuse(errors::provider_needs_model);
    // The list is loaded for a connection too, but there a failure only leaves it empty.
    auto listed = client->load_models(credential, cancel);
    // Checked before the list's own error, so that a cancelled load is reported as cancelled and
    // not as a failure of the provider.
    if (cancel.requested()) return refuse(errors::request_cancelled);
    if (!listed && !takes_any) return refuse(describe_model_list(provider, listed.error()));
    std::vector<providers::ModelInfo> models =
        std::move(listed).value_or(std::vector<providers::ModelInfo>());
    if (!takes_any && models.empty()) return refuse(errors::provider_without_models);
    auto info = std::ranges::find(models, model, &providers::ModelInfo::id);
    if (!takes_any && info == models.end()) {
        if (asked_for) return refuse(errors::model_not_of_selected);
        info = models.begin();
        model = info->id;
    }
    if (!config::is_model_id(model)) return refuse(errors::invalid_session_model);
    // Starting from the current choice carries the effort and the speeds over to the new provider;
    // the speeds are then checked against the new model.
    ModelChoice choice = session.agent()->route.model;
    choice.provider = provider;
    choice.model = std::move(model);
    // For a connection the model may be missing from the list; the end iterator must not be read,
    // so the client is asked for the model's details instead.
    drop_unavailable_speeds(choice, info != models.end() ? *info : client->model_info(choice.model));
    TRY(keep(session, std::move(choice), errors::provider_not_saved, cancel));
    // Replaced only after keep has succeeded, so that after a refusal the list still belongs to
    // the provider in use.
    session.models = std::move(models);
    return {};
}

// The provider that a word names, as it is declared now; nothing when there is none.
std::optional<ProviderRef> named_provider(const ActiveSession& session, std::string_view word) {
    // A word that can't be parsed and a provider that can't be bound to the current connections
    // both give nullopt; callers that must tell them apart parse the word themselves.
    auto parsed = config::parse_provider(word);
    if (!parsed) return std::nullopt;
    auto bound =
        config::bind_provider(std::move(*parsed), session.agent()->settings->now()->settings.connections);
    return bound ? std::optional(std::move(*bound)) : std::nullopt;
}

Checked change_provider(ActiveSession& session, std::string_view word, const Cancel& cancel) {
    // Parsed here as well to tell two errors apart: a malformed word is invalid_provider, while a
    // well-formed one that binds to nothing is provider_changed.
    if (!config::parse_provider(word)) return refuse(errors::invalid_provider);
    auto provider = named_provider(session, word);
    if (!provider) return refuse(errors::provider_changed);
    // Choosing the provider in use succeeds at once, without hooks, a new model list or a write to
    // the store.
    if (provider->is_same_provider(session.agent()->route.model.provider)) return {};
    return switch_provider(session, *provider, {}, cancel);
}

// "provider/model", or a model of the provider in use. Many models have a "/" of their own: a name that the
// provider lists is taken whole.
Checked change_model(ActiveSession& session, std::string_view value, const Cancel& cancel) {
    std::string_view model = value;
    const size_t slash = value.find('/');
    // Matters only when the part before the slash names another provider: a listed "a/b" then
    // stays one model name and doesn't cause a switch to "a".
    const bool listed = contains(session.models, value, &providers::ModelInfo::id);
    // Splits at the first slash, and only if something follows it. With "a" in use, "a/b/c" gives
    // the model "b/c"; with "a" not in use and the value unlisted, it switches to "a" with "b/c".
    // "a/" isn't split.
    if (slash != std::string_view::npos && slash + 1 < value.size()) {
        auto provider = named_provider(session, value.substr(0, slash));
        const std::string_view rest = value.substr(slash + 1);
        if (provider && provider->is_same_provider(session.agent()->route.model.provider))
            model = rest;
        else if (provider && !listed && providers::select_provider(*provider, session.agent()->settings))
            return switch_provider(session, *provider, std::string(rest), cancel);
    }
    if (!config::is_model_id(model)) return refuse(errors::invalid_session_model);
    ModelChoice choice = session.agent()->route.model;
    // A gateway skips both the credential and the list. For other kinds the credential must be
    // found, and the name must be listed unless the provider is a connection or no list is loaded
    // to check against.
    if (choice.provider.kind != ProviderKind::gateway) {
        const auto now = session.agent()->settings->now();
        TRY(find_credential(choice.provider, now->settings, cancel));
        const bool takes_any = choice.provider.kind == ProviderKind::connection || session.models.empty();
        if (!takes_any && !contains(session.models, model, &providers::ModelInfo::id))
            return refuse(errors::model_not_of_active);
    }
    choice.model = model;
    // The speeds come from the previous model, and the new one may not offer them.
    drop_unavailable_speeds(choice, session.model_info(model));
    return keep(session, std::move(choice), {rpc::kInternalError, "Failed to persist session model"}, cancel);
}

// Handles both speeds; ultra says which one. Only switching on needs the model to offer the speed,
// so one that is no longer offered can still be switched off.
Checked change_speed(ActiveSession& session, std::string_view value, bool ultra, const Cancel& cancel) {
    if (value != "true" && value != "false")
        return refuse(ultra ? errors::ultrafast_no_bool : errors::fast_no_bool);
    const bool on = value == "true";
    ModelChoice choice = session.agent()->route.model;
    if (on) {
        const auto model = session.model_info(choice.model);
        if (ultra && !offers_ultrafast(choice, model))
            return refuse(not_offered("Ultrafast mode", "ultrafast", choice.model));
        if (!ultra && !model.fast.value_or(false))
            return refuse(not_offered("Fast mode", "fast", choice.model));
        // With fast mode on, a request for ultrafast clears both flags and then sets
        // ultrafast_mode alone. Switching one off skips this and leaves the other as it is.
        choice.fast_mode = choice.ultrafast_mode = false;  // never both
    }
    (ultra ? choice.ultrafast_mode : choice.fast_mode) = on;
    return keep(session, std::move(choice), ultra ? errors::ultrafast_not_saved : errors::fast_not_saved,
                cancel);
}

// With checked false, an effort that parses is kept without a look at the model's levels.
Checked change_effort(ActiveSession& session, std::string_view value, bool checked, const Cancel& cancel) {
    auto effort = config::parse_effort(value);
    if (!effort) return refuse(errors::invalid_effort);
    ModelChoice choice = session.agent()->route.model;
    // "auto" is accepted even for a model that lists no levels. For other values, a model without
    // levels and a level missing from the list are separate errors.
    if (checked && *effort != "auto") {
        const auto levels = session.model_info(choice.model).efforts;
        if (levels.empty()) return refuse(errors::effort_unavailable);
        if (!contains(levels, *effort)) return refuse(errors::effort_not_available);
    }
    choice.effort = std::move(*effort);
    return keep(session, std::move(choice), errors::effort_not_saved, cancel);
}

// only_here reaches change_mode alone; the other options are stored in the session whatever it
// says.
Checked change_option(ActiveSession& session, std::string_view id, std::string_view value, bool only_here,
                      const Cancel& cancel) {
    if (id == "model") return change_model(session, value, cancel);
    if (id == "provider") return change_provider(session, value, cancel);
    if (id == "mode") return change_mode(session, value, only_here, cancel);
    if (id == "ultrafast" || id == "fast") return change_speed(session, value, id == "ultrafast", cancel);
    // Both ids set the same effort, but only "effort" is checked against the model's levels.
    if (id == "effort" || id == "zelk_effort") return change_effort(session, value, id == "effort", cancel);
    return refuse(errors::unknown_config_option);
}

}  // namespace

// Unlike set_config_option, this has no check for a running turn, in line with "mode" being
// allowed there during one. It passes only_here as false, so the mode is saved for later sessions
// too.
Answer set_mode(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params;
    if (!params) return refuse(errors::missing_params);
    ActiveSession* session = TRY(reopen_session(server, params, request.cancel));
    if (!params["modeId"].is(json::Kind::string)) return refuse(errors::missing_mode_id);
    TRY(change_mode(*session, params["modeId"].text(), false, request.cancel));
    return Reply{.result = "null"};
}

Answer set_config_option(ServerState& server, RequestQueue::Incoming& request) {
    json::Value params = request.frame.params, id = params["configId"], value = params["value"];
    // The model can't change under a turn, unless that waits for one; how it may act can.
    const bool is_model = id.text() == "model" || id.text() == "provider";
    // While a turn runs, "effort" is refused, "mode" goes through, and "model" or "provider" goes
    // through only if the turn waits for a model. This comes before reopen_session, so a refused
    // request doesn't get that far.
    if (const ActiveSession* open = find_session(server, params["sessionId"].text());
        open && open->busy() && id.text() != "mode" && !(is_model && open->host.waits_for_model()))
        return refuse(errors::prompt_in_progress);
    if (!params) return refuse(errors::missing_params);
    if (!params.is(json::Kind::object)) return refuse(errors::params_no_object);
    ActiveSession* named = TRY(reopen_session(server, params, request.cancel));
    if (!id.is(json::Kind::string)) return refuse(errors::missing_config_id);
    if (!value.is(json::Kind::string)) return refuse(errors::missing_value);
    ActiveSession& session = *named;
    // A turn that waits for another model doesn't wait for the list of the provider that fails it.
    const bool lists = id.text() != "mode" && !session.busy();
    // Runs before the change, because change_model and change_effort check against the session's
    // models. A new provider loads its own list in switch_provider.
    if (lists && id.text() != "provider") update_models(server, session, request.cancel);
    const bool only_here = zelk_meta(params, "onlyHere").boolean().value_or(false);
    TRY(change_option(session, id.text(), value.text(), only_here, request.cancel));
    if (lists) await_choices(server, session, request.cancel);
    // Built after the change, so that the reply and the copy kept in the session both show the new
    // values.
    session.options = config_options(session);
    return Reply{.result = R"({"configOptions":)" + session.options + "}",
                 .then = [&server, &session] { list_models(server, session); }};
}

}  // namespace zelk::server
