#pragma once
#include <string>

#include "background/store/app_store.h"
#include "base/json/json.h"
#include "base/sync/cancel.h"

// One question to several of the person's models at once, each asked in one request.
namespace zelk::background {

struct ModelCallTarget {
    std::string label, base_url, model, key;
    enum class Protocol : uint8_t { chat_completions, messages, generate_content } protocol{};
};

// The answer to a call of the tool `team_ask`: always a text for the agent.
std::string ask_team(json::Value input, const AppStore& store, const Cancel& stop);

}  // namespace zelk::background
