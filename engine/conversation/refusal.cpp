#include "engine/conversation/refusal.h"

#include "base/json/json.h"

namespace zelk::conversation {

std::string refusal_in(std::string_view output) {
    if (!output.starts_with(R"({"error":{"type":"tool_)")) return {};
    const auto document = json::Document::parse(std::string(output));
    const json::Value error = document ? (*document)["error"] : json::Value();
    const bool refused = error["denied"].boolean().value_or(false) || error["held"].boolean().value_or(false);
    return refused ? std::string(error["message"].text()) : std::string();
}

}  // namespace zelk::conversation
