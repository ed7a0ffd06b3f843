/*
 * Holds a request against a table of what a backend demands, and returns the first complaint as
 * text or an empty string. The end of the path picks the row; then come the headers, the required
 * members, the unknown members and the values of store and stream. For the interactions paths the
 * order of the input steps is checked last.
 */
#include "tests/model_server/backends.h"

#include <fmt/format.h>

#include <algorithm>
#include <initializer_list>
#include <span>
#include <string_view>

#include "base/contains.h"
#include "base/json/json.h"

namespace zelk::test {
namespace {

using Words = std::initializer_list<std::string_view>;

struct Backend {
    std::string_view path;  // ends in it
    Words headers;          // "name: value", or a name alone
    Words required, optional;
};
// Rows match on the end of a path, so the longer interactions path isn't taken for the shorter
// one.
const Backend kBackends[] = {
    {"/backend-api/codex/responses",
     {"Authorization", "chatgpt-account-id", "originator: zelk", "OpenAI-Beta: responses=experimental",
      "accept: text/event-stream"},
     {"model", "store", "stream", "input", "tool_choice", "parallel_tool_calls", "include", "text"},
     {"tools", "service_tier", "reasoning"}},
    {"/grok/v1/responses",
     {"Authorization", "X-XAI-Token-Auth: xai-grok-cli", "x-authenticateresponse: authenticate-response",
      "x-grok-client-version", "x-grok-client-identifier: zelk", "x-grok-model-override", "x-grok-user-id"},
     {"model", "store", "stream", "instructions", "input", "include", "text"},
     {"tools", "tool_choice", "parallel_tool_calls", "reasoning", "service_tier", "max_output_tokens"}},
    {"/v1beta/interactions",
     {"x-goog-api-key", "accept: text/event-stream"},
     {"model", "store", "stream", "input", "generation_config"},
     {"system_instruction", "tools", "response_format"}},
    {"/v1beta/interactions:createPerUserQuota",
     {"Authorization", "accept: text/event-stream"},
     {"model", "store", "stream", "input", "generation_config"},
     {"system_instruction", "tools", "response_format"}},
};

// A Gemini model wants its thoughts back in front of its calls, and each result behind its call.
std::string gemini_complaint(json::Value body) {
    // True from a thought until the next user input or result. Thought, call, call passes;
    // thought, call, result, call fails at the second call.
    bool thought = false;
    std::string_view before;
    for (json::Value step : body["input"].items()) {
        const std::string_view type = step["type"].text();
        if (!contains(Words{"user_input", "model_output", "thought", "function_call", "function_result"},
                      type))
            return fmt::format("no such step: {}", type);
        if (type == "function_call" && !thought) return "a function call without a thought before it";
        // A result may follow another result, which lets several calls in a row be answered
        // together.
        if (type == "function_result" && before != "function_call" && before != "function_result")
            return "a function result without its call";
        if (type == "thought" && step["signature"].text().empty()) return "a thought without its signature";
        if (type == "thought") thought = true;
        if (type == "user_input" || type == "function_result") thought = false;
        before = type;
    }
    return {};
}

}  // namespace

std::string backend_complaint(const http::ServerRequest& request) {
    const std::string_view path = std::string_view(request.target).substr(0, request.target.find('?'));
    const Backend* backend =
        std::ranges::find_if(kBackends, [&](const Backend& one) { return path.ends_with(one.path); });
    if (backend == std::end(kBackends)) return {};
    for (std::string_view header : backend->headers) {
        // For "originator: zelk" the colon is at 10 and the value must be "zelk". A name alone
        // gives npos, so substr takes all of it and any value that isn't empty will do.
        const size_t colon = header.find(": ");
        const std::string_view value = request.header(header.substr(0, colon));
        if (value.empty() || (colon != header.npos && value != header.substr(colon + 2)))
            return fmt::format("header missing or wrong: {}", header);
    }
    const auto document = json::Document::parse(request.body);
    if (!document) return "no JSON";
    for (std::string_view member : backend->required)
        if (!(*document)[member]) return fmt::format("member missing: {}", member);
    // Members outside both lists are refused, so a misspelt or new one shows up here and isn't
    // silently ignored.
    for (json::Member member : document->root().members())
        if (!contains(backend->required, member.key) && !contains(backend->optional, member.key))
            return fmt::format("member not known: {}", member.key);
    // Each row requires both members, so they are known to be present by now.
    if ((*document)["store"].boolean() != false || (*document)["stream"].boolean() != true)
        return "store must be false, stream true";
    return path.contains("/interactions") ? gemini_complaint(document->root()) : std::string();
}

}  // namespace zelk::test
