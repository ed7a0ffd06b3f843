/*
 * Builds the list of models a person can choose from, notes why it may be less than they expect,
 * and puts that state into one sentence. offered_models resolves a credential and loads the list
 * with it; for the gateway it can fall back to a second load without a token. Both loads end in
 * take, which settles list, failure and missing together, so the second overwrites what the first
 * left. offer_notice then reads the finished state in a fixed order, in which the first reason
 * that applies wins.
 */
#include "engine/providers/offered_models.h"

#include <algorithm>

#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/model_catalogue.h"

namespace zelk::providers {
namespace {

using Open = OfferedModels::Open;
using Failure = OfferedModels::Failure;
using Source = CredentialSource;

// The status travels as text, so it is compared as text. Both statuses make the gateway fall back
// to the open list, but only 401 leads to a forced refresh first.
bool was_refused(const Error& error) {
    return error == "HttpStatus" && (error.text == "401" || error.text == "403");
}

std::optional<Failure> failure_of(const Error& error) {
    // An Error without a name means that nothing went wrong, as when a list loads and
    // last_list_error has nothing to report.
    if (error.name.empty() || error == "Cancelled" || error == "GatewayAddressMissing" || was_refused(error))
        return std::nullopt;  // trying again helps nobody
    if (error == "HttpStatus") {
        // For example, "429" gives rate_limited, "503" gives unreachable and "404" gives other.
        // 401 and 403 never come this far.
        if (error.text == "429") return Failure::rate_limited;
        return error.text.starts_with('5') ? Failure::unreachable : Failure::other;
    }
    // An error that is no HTTP status counts as unreachable, except for an answer that came but
    // couldn't be read as a list.
    return error == "MalformedModelList" ? Failure::other : Failure::unreachable;
}

// Of a login that can't be used now.
Open reason_of(const Error& error, std::optional<Source> selected) {
    if (error == "LoginWithoutTeam") return Open::no_team;
    if (credential_trouble(error.name) == CredentialTrouble::temporary) return Open::refresh_failed;
    // With no source selected, the trouble is put down to the zelk login; any other selected
    // source gives the more general credential_expired.
    return !selected || selected == Source::zelk_login ? Open::login_expired : Open::credential_expired;
}

// A load that succeeds can still set a failure: `last` then tells that a newer try went wrong
// while an earlier list is being served. A load that fails leaves `models` untouched.
void take(OfferedModels& offered, Result<std::vector<ModelInfo>> models, const Error& last) {
    offered.failure = failure_of(models ? last : models.error());
    // A refused gateway load fills this first; without the reset, the open list loaded after it
    // would still carry the old error.
    offered.missing.reset();
    if (models)
        offered.models = std::move(*models);
    else
        offered.missing = std::move(models).error();
}

}  // namespace

bool OfferedModels::operator==(const OfferedModels& other) const {
    // Lists are equal only in the same order. A change in name, price, output limit, tools or
    // vision alone doesn't count as a difference.
    auto same = [](const ModelInfo& a, const ModelInfo& b) {
        return a.id == b.id && a.efforts == b.efforts && a.fast == b.fast && a.ultrafast == b.ultrafast &&
               a.in_plan == b.in_plan && a.context_window == b.context_window;
    };
    return source == other.source && open == other.open && failure == other.failure &&
           needs_sign_in == other.needs_sign_in && from_settings == other.from_settings &&
           std::ranges::equal(models, other.models, same);
}

OfferedModels offered_models(Provider& provider, const config::Settings& settings, const Cancel& cancel) {
    const ProviderRef& ref = provider.identity().provider;
    const bool gateway = ref.kind == ProviderKind::gateway;
    OfferedModels offered{.from_settings = ref.kind == ProviderKind::connection};
    auto credential = resolve_provider_credential(ref, settings, settings.credential_source,
                                                  RefreshPolicy::if_needed, nullptr, cancel);
    // The credential has three states: an error, nothing, or a value. Nothing always asks for a
    // sign-in, but an error does so only when signing in again would cure it, so a passing refresh
    // trouble doesn't.
    offered.needs_sign_in =
        !offered.from_settings &&
        (credential ? !*credential
                    : credential_trouble(credential.error().name) == CredentialTrouble::sign_in_again);
    if (credential && *credential) {
        offered.source = (*credential)->source;
        auto models = provider.load_models(**credential, cancel);
        // Only 401 on a source that belongs to an account is worth a forced refresh; for other
        // sources there is no login to renew.
        if (!models && models.error().text == "401" && account_of(*offered.source)) {
            // It may have ended before its time.
            auto next = resolve_provider_credential(ref, settings, settings.credential_source,
                                                    RefreshPolicy::force, &(*credential)->token, cancel);
            // The same token would only be refused again. If no new one comes, the first
            // credential and its 401 stay in place for the steps below.
            if (next && *next && !((*next)->token == (*credential)->token)) {
                credential = std::move(next);
                models = provider.load_models(**credential, cancel);
            }
        }
        // Must be read before take, which moves `models` away.
        const bool refused = !models && was_refused(models.error());
        const Error last = last_list_error(**credential);
        take(offered, std::move(models), last);
        // Elsewhere than at the gateway a refusal ends here, with the error in `missing` and the
        // source kept.
        if (!refused || !gateway) return offered;
        offered.open = Open::refused;
    } else if (ref.kind == ProviderKind::codex) {
        offered.open = Open::needs_codex;
    } else if (ref.kind == ProviderKind::grok) {
        offered.open = Open::needs_grok;
    } else if (gateway) {
        // A credential that resolved without an error is empty in this branch, so there simply is
        // none.
        offered.open =
            credential ? Open::no_credential : reason_of(credential.error(), settings.credential_source);
    } else {
        // The remaining kinds have no Open reason of their own, so theirs goes into `missing`.
        offered.missing = credential ? Error{"MissingCredentials", {}} : std::move(credential).error();
    }
    // From here on the list is not the account's, also where a refused credential had set the
    // source above.
    offered.source.reset();
    if (!gateway || settings.gateway_endpoint) return offered;
    // Carries no token. Its source never reaches `offered`, so the notice comes from `open` and
    // doesn't speak of an API key.
    const ResolvedCredential nobody{.source = Source::sorvane_api_key};
    auto models = provider.load_models(nobody, cancel);
    take(offered, std::move(models), last_list_error(nobody));
    return offered;
}

std::string_view failure_notice(Failure failure, ProviderKind provider) {
    if (provider == ProviderKind::gateway && failure == Failure::rate_limited)
        return "Sorvane rate limited model discovery; zelk retries automatically.";
    if (provider == ProviderKind::gateway && failure == Failure::unreachable)
        return "Could not reach Sorvane; zelk retries automatically.";
    return "Could not refresh model catalog; zelk retries automatically.";
}

std::string_view offer_notice(const OfferedModels& offered, ProviderKind provider) {
    static constexpr auto kOpen = enum_words<Open>(
        {{Open::no_credential,
          "Using the public model catalog; sign in or use an API key for team-private models."},
         {Open::no_team, "Choose a Brantel team to load its private models."},
         {Open::login_expired, "Brantel sign-in must refresh before team-private models can load."},
         {Open::credential_expired,
          "The selected sign-in must refresh before authenticated models can load."},
         {Open::refresh_failed, "Brantel sign-in refresh failed; using the public model catalog."},
         {Open::refused, "Your Gateway credential was rejected; using the public model catalog."},
         {Open::needs_codex, "Codex models require an authenticated Codex catalog."},
         {Open::needs_grok, "Grok models require an authenticated Grok catalog."}});
    static constexpr auto kSources = enum_words<Source>(
        {{Source::brantel_oidc_token, "Gateway catalog: authenticated with the Brantel session."},
         {Source::sorvane_api_key, "Note: Gateway catalog is authenticated with an API key"},
         {Source::zelk_login, "Gateway catalog: authenticated with zelk login."},
         {Source::stored_key, "Gateway catalog: authenticated with the stored API key."},
         {Source::chatgpt_subscription, "Codex catalog: authenticated with a subscription."},
         {Source::grok_subscription, "Grok catalog: authenticated with a subscription."},
         {Source::gemini_api_key, "Google catalog: authenticated with Gemini API key."},
         {Source::google_subscription, "Using your Google AI Ultra plan"},
         {Source::host_managed, "Provider catalog: authentication is managed by the host."},
         {Source::configured, "Provider catalog: models from profile settings."}});
    // A failure hides the reason in `open`: if a gateway key is rejected and the open list then
    // answers 503, people read that Sorvane can't be reached.
    if (offered.failure) return failure_notice(*offered.failure, provider);
    if (offered.from_settings)
        return "Models from settings and, with fetch_models, the server; explicit model IDs need no catalog.";
    if (offered.open) return kOpen[*offered.open];
    // Empty, for example, for Google without a credential, where `missing` holds the reason.
    return offered.source ? kSources[*offered.source] : std::string_view();
}

}  // namespace zelk::providers
