#pragma once
#include <optional>
#include <string>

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

}  // namespace zelk::providers
