#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/provider.h"

namespace zelk::providers {

// What a provider offers the person to choose from, and why it may be less than they expect.
struct OfferedModels {
    std::vector<ModelInfo> models;
    std::optional<CredentialSource> source;  // the list is the account's; none: it is open to everybody

    // Why it isn't the account's.
    enum class Open {
        no_credential,
        no_team,
        login_expired,
        credential_expired,
        refresh_failed,
        refused,
        needs_codex,
        needs_grok
    };
    std::optional<Open> open;
    bool needs_sign_in{};  // else no turn can begin
    bool from_settings{};  // the connection's own, and its server's where it is asked

    // How the last try to get it went wrong; `models` are then from an earlier one. It is tried again.
    enum class Failure { rate_limited, unreachable, other };
    std::optional<Failure> failure;
    std::optional<Error> missing;  // why there is no list at all

    bool operator==(const OfferedModels&) const;
};

// With the credential that the settings choose, and without one where that is refused or missing. What was
// read a while ago serves at once, and is read anew beside (model_catalogue.h).
OfferedModels offered_models(Provider& provider, const config::Settings& settings, const Cancel& cancel);

// One sentence beside the list; empty where there is nothing to say.
std::string_view offer_notice(const OfferedModels& offered, ProviderKind provider);
std::string_view failure_notice(OfferedModels::Failure failure, ProviderKind provider);

}  // namespace zelk::providers
