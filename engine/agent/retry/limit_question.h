#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "engine/agent/host.h"

namespace zelk::agent {

// What a person may do about an allowance or credits that are used up.
enum class LimitChoice { retry, switch_model, use_api_key, cancel };
std::string_view limit_choice_label(LimitChoice choice);  // "Switch to another model"

struct LimitTrouble {
    bool out_of_credits{};
    bool on_plan{};     // else: a day's limit of the model
    std::string model;  // may be empty
};
// Nothing: nobody answers here.
std::optional<LimitChoice> ask_about_limit(TurnHost& host, const LimitTrouble& trouble, const Cancel& cancel);

}  // namespace zelk::agent
