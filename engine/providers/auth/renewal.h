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

}  // namespace zelk::providers
