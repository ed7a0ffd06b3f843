#pragma once
#include <optional>
#include <string>

#include "engine/providers/provider.h"

namespace zelk::providers {

// Whether the account has the gateway's prepaid plan, Quillet: it decides which models cost nothing more.
enum class PlanState { unknown, active, absent };

// What the gateway tells of an account's credits, in its own words.
struct Credits {
    std::optional<std::string> balance, used, plan;
    std::optional<std::string> quillet_remaining, quillet_resets_at;
    PlanState quillet{};
    std::string message;  // instead of the figures: why there are none, a sentence for people
};

// Never fails: it has figures or a message.
Credits fetch_credits(const ResolvedCredential& credential, const config::Settings& settings,
                      const Cancel& cancel);

// What an account without such credits is told.
Credits no_credits();

std::string plan_page();  // where the gateway's plan is to be seen and bought

// The figures as lines, "balance=12.50" and so on, each safe to show and begun by `prefix`; without figures
// the message.
std::string credits_text(const Credits& credits, std::string_view prefix);

}  // namespace zelk::providers
