/*
 * Moves a tab to another provider. activate checks that it may, then starts a job that resolves a
 * credential and loads the models; the closure which the job returns calls take_provider, which
 * either explains a refusal or sets the model. Prepared carries the findings from one to the
 * other. busy() is asked before the job and again after it, because work can begin in between. A
 * sign-in to the provider already in use takes another way: the model lists are renewed, and
 * follow_plan may swap the gateway's model.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/launch_options.h"
#include "engine/config/model_choice.h"
#include "engine/config/mods/installed.h"
#include "engine/config/words.h"
#include "engine/providers/account/plan.h"
#include "engine/providers/auth/account_words.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/tui/accounts/account_desk.h"
#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/setting_changes.h"

namespace zelk::tui {
namespace {

using providers::ModelInfo;
using Source = CredentialSource;

// The model that was chosen for the provider, with as much of the other choices as it can do.
ModelChoice choice_of(const ProviderRef& target, const std::vector<ModelInfo>& models,
                      const std::string& wanted, ModelChoice now) {
    // models must not be empty, as the fallback reads its first entry; take_provider returns on an
    // empty list before it calls this. With models a and c, a wanted b gives a, and so does an
    // empty wanted.
    auto model = std::ranges::find(models, wanted, &ModelInfo::id);
    if (model == models.end()) model = models.begin();
    now.provider = target;
    now.model = model->id;
    // An effort that the model doesn't list becomes "auto": "high" does when the list has only
    // "low" and "medium". A model that lists no efforts leaves the old value as it was.
    if (!model->efforts.empty() && std::ranges::find(model->efforts, now.effort) == model->efforts.end())
        now.effort = "auto";
    // A mode stays on only if it was on and the model says that it has it; a model that says
    // nothing counts as not having it.
    now.fast_mode = now.fast_mode && model->fast.value_or(false);
    now.ultrafast_mode = now.ultrafast_mode && model->ultrafast.value_or(false);
    return now;
}

}  // namespace

// What was found out about a provider before it is taken.
struct Accounts::Prepared {
    Error error;    // without a name: none
    bool in_use{};  // already
    bool has_credential{};
    std::string wanted;  // the model that the settings name
    std::vector<ModelInfo> models;
};

// signed_in is set when the call follows from a finished sign-in and empty when the user picked
// the provider. It decides which model is wanted, and whether the messages say that the sign-in
// itself went through. Only one preparation runs at a time.
void Accounts::activate(const ProviderRef& target, std::optional<Source> signed_in) const {
    if (tab().choosing().running()) return tell_preparing();
    const bool same = tab().model().provider.is_same_provider(target);
    // There is nothing to switch here, but the new login may bring other models. This stands
    // before the busy() checks, so running work doesn't hold it up.
    if (signed_in && same) {
        renew_models(target.kind);
        return follow_plan();
    }
    if (!tab().takes_model()) return;
    // The same provider in an idle tab goes on to the job on purpose: "Already using" is said
    // there only if a credential still resolves. If none does, take_provider can lead to a
    // sign-in.
    if (same && busy()) return say(Tone::info, "provider", "Already using " + provider_name(target) + ".");
    if (busy())
        return say(
            signed_in ? Tone::warning : Tone::info, "provider",
            signed_in ? "Subscription sign-in completed, but provider activation is unavailable until active "
                        "and queued work finishes. The current provider is unchanged."
                      : "Provider switching is unavailable until active and queued work finishes.");
    if (!signed_in) face_.kept<AccountDesk>().choose();
    face_.kept<AccountDesk>().begin("Switching provider");
    // The outer lambda only finds things out, and the closure it returns acts on the tab. Both
    // hold a copy of this object and of the target, so neither depends on the caller's variables
    // still being there.
    auto started = tab().choosing().start(
        "provider",
        [*this, target, signed_in, same,
         settings = face_.settings](const Jobs::Running& cancel) -> Jobs::Done {
            auto prepared = std::make_shared<Prepared>();
            // Read once, so that the credential, the environment's model and the default model all
            // come from the same state of the settings. asked below refers into it.
            const auto now = settings->now();
            const auto credential = providers::resolve_provider_credential(
                target, now->settings, signed_in, providers::RefreshPolicy::if_needed, nullptr, cancel);
            // What the environment asks for holds for a choice, not for what follows from a sign-in.
            const std::string& asked = now->settings.environment_model;
            // With m1 in the environment and m2 as the default, a pick by the user wants m1 and a
            // sign-in wants m2. Where neither names one the text is empty, and choice_of falls
            // back to the first model.
            prepared->wanted = !signed_in && !asked.empty()
                                   ? asked
                                   : config::default_model(now->settings, target).value_or("");
            // There are three ways on: a failed lookup is an error, a lookup that succeeds but
            // finds nothing leaves has_credential false, and a credential for the provider in use
            // ends the job without loading models.
            if (!credential) {
                prepared->error = credential.error();
            } else if (*credential && same) {
                prepared->in_use = true;
            } else if (*credential) {
                // Set before the models are loaded, so that take_provider can tell a failed load,
                // reported under "provider", from a failed credential, reported under "auth".
                prepared->has_credential = true;
                const auto provider = providers::select_provider(target, settings);
                // A provider that can't be selected is turned into a failed load, so one path
                // below handles both.
                auto models = provider ? provider->load_models(**credential, cancel)
                                       : Result<std::vector<ModelInfo>>(fail("ProviderNotConfigured"));
                // A failed load keeps its error even if a model is saved. Only a load that
                // succeeds with an empty list gets the one entry built from the wanted name, which
                // choice_of then finds by its id.
                if (models)
                    prepared->models = std::move(*models);
                else
                    prepared->error = std::move(models).error();
                // Whoever has saved a model for a connection needs no list.
                if (models && prepared->models.empty() && provider && !prepared->wanted.empty() &&
                    target.kind == ProviderKind::connection)
                    prepared->models.push_back(provider->model_info(prepared->wanted));
            }
            return [*this, target, signed_in, prepared] { take_provider(target, signed_in, *prepared); };
        });
    if (!started)
        say(Tone::error, "provider",
            "Could not start provider preparation. The current provider is unchanged.");
}

// Returns false and says nothing when no preparation runs, so the caller can tell whether there
// was anything to stop.
bool Accounts::stop_preparing() const {
    if (!tab().choosing().running()) return false;
    tab().choosing().stop();
    say(Tone::info, "provider", "Provider preparation cancelled. The current provider is unchanged.");
    return true;
}

// The order of the cases matters. in_use comes first, as such a result has no models; then errors,
// a missing credential and an empty list. Whatever gets past them has a credential and at least
// one model, which choice_of relies on.
void Accounts::take_provider(const ProviderRef& target, std::optional<Source> signed_in,
                             const Prepared& prepared) const {
    const std::string name = provider_name(target);
    constexpr std::string_view kUnchanged = " The current provider is unchanged.";
    if (prepared.in_use) return say(Tone::info, "provider", "Already using " + name + ".");
    if (!prepared.error.name.empty()) {
        trace("provider", "{}: {} {}", config::provider_word(target), prepared.error.name,
              prepared.error.text);
        if (prepared.error == "ProviderNotConfigured" && signed_in)
            return;  // not in this build; the login is there
        // The text goes from general to special: the two connection errors replace whatever
        // credential_error_text gave, and only a text that is still empty becomes the message
        // about models. An HttpStatus error whose text is 503 ends it with "(HTTP 503)".
        std::string text = providers::credential_error_text(prepared.error.name);
        if (prepared.error == "ConfiguredProviderRemoved")
            text = fmt::format(
                "This custom connection is no longer in {} or an installed mod. Restart zelk to update the "
                "list.",
                config::user_settings_label());
        if (prepared.error == "ConfiguredProviderChanged")
            text = fmt::format(
                "This custom connection changed in {} or its mod after zelk started: its protocol, base_url, "
                "or auth. Restart zelk to use it.",
                config::user_settings_label());
        if (text.empty())
            text = fmt::format("The models of {} could not be loaded{}.", name,
                               prepared.error == "HttpStatus" ? " (HTTP " + prepared.error.text + ")" : "");
        return say(Tone::error, prepared.has_credential ? "provider" : "auth",
                   text + std::string(kUnchanged));
    }
    // No error and no credential means that nobody has logged in. After a sign-in this stops with
    // a warning instead of starting sign_in again.
    if (!prepared.has_credential) {
        if (signed_in)
            return say(Tone::warning, "provider",
                       "Subscription sign-in completed, but its saved credential is unavailable." +
                           std::string(kUnchanged));
        // A provider with an account goes straight to its sign-in, except the gateway. A
        // connection is told where its auth is set, since there is no account to sign in to. The
        // others get the connections menu, or a message if a menu is already open.
        const auto account = providers::account_for(target.kind);
        if (account && target.kind != ProviderKind::gateway) return sign_in(*account);
        const auto now = face_.settings->now();
        if (target.kind == ProviderKind::connection)
            return say(
                Tone::warning, "auth",
                fmt::format("Configured provider authentication is unavailable. Check the connection's "
                            "auth in {}.{}",
                            providers::connection_place(
                                config::find_connection(now->settings.connections, target.connection)),
                            kUnchanged));
        if (!face_.layers.menu_open()) return open_connections();
        return say(Tone::warning, "provider",
                   providers::missing_credential_text(target, now->settings, std::nullopt, true));
    }
    // Loading went well here, so the list is really empty. A connection gets its own advice,
    // because a saved model makes the job fill in an entry for it.
    if (prepared.models.empty() && target.kind == ProviderKind::connection)
        return say(Tone::warning, "provider",
                   fmt::format("{} declares no models; save one under \"models\" in {}, or add models to the "
                               "connection.",
                               name, config::user_settings_label()));
    if (prepared.models.empty())
        return say(
            Tone::error, "provider",
            (signed_in ? "Subscription sign-in completed, but its model catalog returned no supported models."
                       : "The target provider returned no supported models.") +
                std::string(kUnchanged));
    // activate asked this too, but the job took time, and work may have been started or queued
    // since.
    if (busy())
        return say(Tone::info, "provider",
                   "Provider switching is unavailable until active and queued work finishes.");

    const ModelChoice choice = choice_of(target, prepared.models, prepared.wanted, tab().model());
    // A child's model is set directly and nothing is saved. For other tabs the change goes through
    // face_.changes, and the success message comes from change.made, so the lines after this block
    // run only for a child.
    if (tab().child()) {
        tab().set_model(choice);
    } else {
        SettingChange change{
            .agent = agent_,
            .about = "provider",
            .model = choice,
            .not_saved = "Provider switched for this run, but the selection could not be saved."};
        change.values.set("provider", config::provider_word(choice.provider));
        change.values.model = config::SavedModel{config::provider_word(choice.provider), choice.model};
        // The text is built now and held by value, as choice is gone once this method returns. The
        // tab comes in as a parameter instead of being looked up through this object.
        change.made =
            [said = fmt::format("Switched to {} with {}.", name, printable(choice.model))](AgentTab& its) {
                tui::say(its, Tone::info, "provider", said);
                its.models().ask();
            };
        return face_.changes.request(std::move(change));
    }
    say(Tone::info, "provider", fmt::format("Switched to {} with {}.", name, printable(choice.model)));
    tab().models().ask();
}

// Goes through every agent's tab, not just this one, since a login counts for each tab that uses
// this kind of provider.
void Accounts::renew_models(ProviderKind provider) const {
    for (const Agents::Entry& entry : face_.agents.all())
        if (entry.tab->model().provider.kind == provider) entry.tab->models().renew();
}

// Only where nobody has ever chosen a model: the plan's is in use while the plan pays for it.
void Accounts::follow_plan() const {
    const auto now = face_.settings->now();
    const auto is_gateway = [](const config::SavedModel& saved) { return saved.provider == "gateway"; };
    // Each of these ends it: another provider, a child tab, a gateway endpoint of one's own, or a
    // model named at launch, in the environment or in a saved gateway entry.
    if (tab().model().provider.kind != ProviderKind::gateway || tab().child() ||
        now->settings.gateway_endpoint || face_.launch.flags.overrides.model ||
        !now->settings.environment_model.empty() || std::ranges::any_of(now->settings.models, is_gateway))
        return;
    later("plan", [*this, now](const Cancel& cancel) -> Jobs::Done {
        constexpr int64_t kWaitMs = 1500;
        const auto credential =
            providers::resolve_provider_credential({}, now->settings, now->settings.credential_source,
                                                   providers::RefreshPolicy::stored, nullptr, cancel);
        // An empty closure: nobody asked for this check, so a missing credential passes without a
        // message.
        if (!credential || !*credential) return [] {};
        const auto plan =
            providers::find_out_plan(**credential, now->settings, Deadline::in_ms(kWaitMs), cancel);
        return [*this, plan] {
            // The tab is looked at afresh from here on, as its work and its model may have changed
            // while the plan was looked up.
            if (plan == providers::PlanState::unknown || busy()) return;
            const bool active = plan == providers::PlanState::active;
            ModelChoice choice = tab().model();
            const std::string_view wanted = active ? config::kPlanModel : config::kGatewayModel,
                                   other = active ? config::kGatewayModel : config::kPlanModel;
            // Only a swap between the two models happens. With an active plan, kGatewayModel
            // becomes kPlanModel; without one, it goes the other way. A third model, or the wanted
            // one already in place, stays without a message.
            if (choice.provider.kind != ProviderKind::gateway || choice.model != other) return;
            choice.model = wanted;
            // No ModelInfo is at hand to tell whether the new model has these modes, so both go
            // off.
            choice.fast_mode = choice.ultrafast_mode = false;
            tab().set_model(choice);
            say(Tone::info, "model",
                fmt::format("Quillet is {}active, so zelk uses {}. Change it with /model.",
                            active ? "" : "not ", wanted));
        };
    });
}

}  // namespace zelk::tui
