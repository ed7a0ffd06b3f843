#pragma once
#include <string>

#include "background/attention/attention.h"
#include "base/json/json.h"

namespace zelk::background {

// One call of the agent's tool: {"action":"add_task","title":…}. Its answer as JSON, "ok" first.
std::string run_attention_action(Attention& attention, json::Value input);

}  // namespace zelk::background
