/*
 * Takes the reason for a refusal, and the review's advice, out of the JSON error that stands in
 * place of a call's output; both readers share one prefix check and parse.
 */
#include "engine/conversation/refusal.h"

#include "base/json/json.h"

namespace zelk::conversation {
namespace {

json::Document error_in(std::string_view output, std::string_view start) {
    // The prefix check spares ordinary output the parse, and what doesn't parse becomes an empty
    // document.
    return output.starts_with(start) ? json::Document::parse(std::string(output)).value_or(json::Document())
                                     : json::Document();
}

}  // namespace

std::string refusal_in(std::string_view output) {
    const json::Document document = error_in(output, R"({"error":{"type":"tool_)");
    const json::Value error = document["error"];
    if (!error["denied"].boolean().value_or(false) && !error["held"].boolean().value_or(false)) return {};
    const std::string_view advice = error["advice"].text();
    return std::string(error["message"].text()).append(advice.empty() ? "" : "\n").append(advice);
}

std::string review_advice(std::string_view output) {
    return std::string(error_in(output, R"({"error":{"type":"tool_review_held")")["error"]["advice"].text());
}

}  // namespace zelk::conversation
