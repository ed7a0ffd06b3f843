#pragma once
#include "engine/providers/provider.h"

namespace zelk::providers {

// Another token of the login in use, for a turn that goes on; nothing when there is none, or when credentials
// of this kind are never renewed. `policy` is if_needed before a request; after a refusal reload, since
// another process may have renewed it, and then force. CredentialAuthorityChanged: somebody signed in to
// another account or team meanwhile, which must not pay for this turn.
Result<std::optional<ResolvedCredential>> renew_credential(const ProviderRef& provider,
                                                           const config::Settings& settings,
                                                           const ResolvedCredential& now,
                                                           RefreshPolicy policy, const Cancel& cancel);

// The login that requests to the provider would use, had the person made it: it has no token yet. Nothing
// where he can't make one: the build knows no issuer, or a key or the host was chosen.
std::optional<ResolvedCredential> awaited_login(const ProviderRef& provider, const config::Settings& settings,
                                                std::optional<CredentialSource> pinned);

bool is_awaited(const ResolvedCredential& credential);
// What a request without that login comes to. `trouble`: why it couldn't be renewed, if it was there.
ModelFailure missing_login(const ResolvedCredential& awaited, Error trouble);

}  // namespace zelk::providers
