#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/account/credits.h"
#include "engine/providers/provider.h"

namespace zelk::providers {

// By which things are kept that belong to an account: a digest of who it is, which stays when its token is
// renewed. Nothing where the credential doesn't tell.
std::optional<std::string> account_key(const ResolvedCredential& credential);

// What is known of the account's plan at the gateway, from this run or an earlier one.
PlanState known_plan(const ResolvedCredential& credential);

// Somebody has learned it: it is kept for later runs. A file that can't be written is only traced.
void note_plan(const ResolvedCredential& credential, PlanState state, std::string_view source);

// The gateway lists models of the plan, which it does for nobody else. Its own word counts more.
void note_plan_models(const ResolvedCredential& credential);

// What is known, but the gateway is asked where nothing is known yet; nobody waits longer than the deadline,
// and who asks later finds the answer.
PlanState find_out_plan(const ResolvedCredential& credential, const config::Settings& settings,
                        Deadline deadline, const Cancel& cancel);

// Whether the plan pays for this model and for `other`, which then does what is to be done beside a
// conversation with it. Waits two seconds at most for the list of models.
bool plan_has_both(Provider& provider, const ResolvedCredential& credential, std::string_view model,
                   std::string_view other, const Cancel& cancel);

// What people read of it beside an account or a team; empty where there is nothing to say.
std::string plan_line(PlanState state);

}  // namespace zelk::providers
