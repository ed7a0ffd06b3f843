#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/crypto/secret.h"
#include "engine/providers/provider.h"

// What Google's refusals of Gemini requests mean. All that is known of its error words is here.
namespace zelk::providers {

struct GoogleRefusal {
    bool on_plan{};  // asked with a Google sign-in, not with a key
    int status{};
    std::string_view body;
    std::optional<uint32_t> retry_after_s;
    const Secret& credential;
};
// The failure's class, its message, and what becomes of further tries. The credential shows in none of it.
ModelFailure google_failure(const GoogleRefusal& refusal);

// "Monthly Google AI Ultra plan allowance used up; resets in 3 d 4 h. …"
std::string google_plan_notice(std::optional<uint64_t> reset_after_s, bool in_terminal);

}  // namespace zelk::providers
