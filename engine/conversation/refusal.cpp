#include "engine/conversation/refusal.h"

#include "base/json/json.h"

namespace zelk::conversation {

std::string refusal_in(std::string_view output) {
    if (!output.starts_with(R"({"error":{"type":"tool_)")) return {};
    const auto document = json::Document::parse(std::string(output));
    const json::Value error = document ? (*document)["error"] : json::Value();
    const bool refused = error["denied"].boolean().value_or(false) || error["held"].boolean().value_or(false);
    if (!refused) return {};
    const std::string advice = review_advice(output);
    return std::string(error["message"].text()) + (advice.empty() ? "" : "\n" + advice);
}

std::string review_advice(std::string_view output) {
    if (!output.starts_with(R"({"error":{"type":"tool_review_held")")) return {};
    const auto document = json::Document::parse(std::string(output));
    return document ? std::string((*document)["error"]["advice"].text()) : std::string();
}

}  // namespace zelk::conversation
