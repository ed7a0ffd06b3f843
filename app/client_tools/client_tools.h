#pragma once
#include <string_view>
#include <vector>

#include "background/store/app_store.h"
#include "base/json/writer.h"
#include "engine/conversation/call_effect.h"
#include "engine/conversation/message.h"

namespace zelk::app {

// A tool that the window runs itself. Models call it like the engine's own.
struct ClientTool {
    ToolDefinition definition;
    std::vector<CallEffect> effects;  // the first that fits; none: it is asked about as it is
    std::string_view preference;      // false there: not offered
};
const std::vector<ClientTool>& client_tools();

// The tools as the engine is told of them.
void declare_client_tools(json::Writer& out, const background::AppStore& store);

}  // namespace zelk::app
