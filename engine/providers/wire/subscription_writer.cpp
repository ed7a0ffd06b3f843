/*
 * Builds the JSON body for the two subscription routes, which share one Responses shape but place
 * the system text, service tier and output limit differently. The request is checked first,
 * conversation_for then turns it into a conversation, and one forward pass writes the members into
 * a single Body. Member order matters, because the tests compare whole strings.
 */
#include "engine/providers/wire/subscription_writer.h"

#include "engine/providers/model_rules.h"
#include "engine/providers/wire/body.h"
#include "engine/providers/wire/responses_writer.h"

namespace zelk::providers::wire {
namespace {

// Codex gets "low" where "minimal" was asked for; other efforts pass unchanged. The result may
// view the caller's text, so use it while that text lives.
std::string_view sent_effort(const Effort& effort, bool codex) {
    return codex && effort == "minimal" ? std::string_view("low") : effort;
}

}  // namespace

Result<std::string> write_subscription_body(const ModelRequest& request, const ProviderRef& route) {
    const bool codex = route.kind == ProviderKind::codex;
    // The model is judged before the options and the schema, so its error wins when several things
    // are wrong.
    if (!is_subscription_model(request.model))
        return fail(codex ? "InvalidOpenAICodexModel" : "InvalidXaiGrokModel");
    if (request.ultrafast_mode || request.compact) return fail("UnsupportedProviderOption");
    if (!request.format_schema.empty())
        TRY(check_object(request.format_schema, 128, "InvalidStructuredResponseSchema"));
    Conversation conversation = TRY(conversation_for(request, route));
    // A system text that is missing or blank throughout still has to fill the developer message or
    // the instructions.
    if (conversation.system.empty()) conversation.system = "You are a helpful assistant.";

    Body body(conversation.bytes);
    json::Writer& json = body.json();
    json.begin_object().member("model", request.model).member("store", false).member("stream", true);
    if (!codex) json.member("instructions", conversation.system);
    json.key("input").begin_array();
    if (codex) {
        json.begin_object().member("role", "developer").key("content").begin_array();
        body.text_part(conversation.system, "input_text");
        json.end_array().end_object();
    }
    TRY(write_input_items(body, conversation));
    json.end_array();
    const bool has_tools = TRY(write_tools(body, request, ToolShape::responses));
    // Codex is told the tool choice even when no tools are offered; the other route then gets
    // neither member.
    if (has_tools || codex) {
        json.member("tool_choice", choice_word(request));
        json.member("parallel_tool_calls", true);
    }
    json.key("include").begin_array().value("reasoning.encrypted_content").end_array();
    if (codex && request.fast_mode) json.member("service_tier", "priority");
    json.key("text").begin_object().member("verbosity", "low");
    if (!request.format_schema.empty()) write_response_format(json, request, true);
    json.end_object();
    if (request.effort)
        json.key("reasoning")
            .begin_object()
            .member("effort", sent_effort(*request.effort, codex))
            .member("summary", "auto")
            .end_object();
    if (!codex && request.fast_mode) json.member("service_tier", "priority");
    // For codex the limit is dropped without an error.
    if (!codex && request.max_output_tokens) json.member("max_output_tokens", *request.max_output_tokens);
    json.end_object();
    return std::move(body.text());
}

}  // namespace zelk::providers::wire
