/*
 * Runs the gateway provider against a model server and checks headers, streamed replies, failure
 * classes, model order and the choice of address. send points ZELK_GATEWAY_BASE_URL at the server
 * for one call, ask builds a small request with one tool, and gateway makes a provider from given
 * settings. The scripted failures are answered in order, so a send added or moved in that test
 * shifts the answers of all sends behind it. The last test needs no server.
 */
#include "engine/providers/gateway/gateway.h"

#include <gtest/gtest.h>

#include "engine/config/active_settings.h"
#include "engine/config/service.h"
#include "engine/providers/errors.h"
#include "engine/providers/gateway/catalogue.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"

namespace zelk::providers {
namespace {

using test::ModelAnswer;
using test::ModelServer;

const ResolvedCredential kKey{.source = CredentialSource::sorvane_api_key, .token = Secret("hush")};

std::shared_ptr<Provider> gateway(config::Settings settings = {}) {
    return select_gateway(std::make_shared<config::ActiveSettings>(
        config::LoadedSettings{.settings = std::move(settings)}, "/w"));
}

ModelResult send(const ModelServer& server, const ModelRequest& request,
                 const ResolvedCredential& credential = kKey, std::string* streamed = nullptr) {
    // Has to stay set until send_chat returns: the address is looked up when the provider is made
    // and again when the request is prepared.
    test::TempEnvironment url("ZELK_GATEWAY_BASE_URL", server.url().c_str());
    auto sink = [&](const StreamEvent& event) {
        // Callers that don't compare the streamed text leave streamed null, and the deltas are
        // dropped.
        if (streamed && event.kind == StreamEvent::Kind::text_delta) *streamed += event.text;
    };
    return gateway()->send_chat(request, credential, sink, Cancel::never());
}

// The session id without a parent is what makes the trace kind "main" in the headers.
ModelRequest ask(std::string prompt) {
    return {.model = "tiny/model",
            .messages = {UserMessage{.content = {.text = std::move(prompt)}}},
            .tools = {{"shell", "", "{}"}},
            .session_id = "s1"};
}

TEST(Gateway, AnswersATurnWithTools) {
    ModelServer server(test::tiny_model);
    ModelRequest request = ask("run ls");
    auto called = send(server, request);
    ASSERT_TRUE(called) << called.error().error.name;
    ASSERT_EQ(called->message.tool_calls.size(), 1u);
    EXPECT_EQ(called->stop_reason, ModelReply::Stop::tool_calls);
    EXPECT_EQ(called->usage.input, 100u);

    // The result carries the id of the call it answers, and the reply with that call goes into the
    // messages before it.
    ToolResult result{.call_id = called->message.tool_calls[0].id, .tool_name = "shell"};
    result.output = "a.txt";
    request.messages.push_back(called->message);
    request.messages.push_back(result);
    std::string streamed;
    // A login with a team, unlike kKey, so that the two requests differ in their team header.
    ResolvedCredential login{
        .source = CredentialSource::zelk_login, .token = Secret("hush"), .team_id = "t1"};
    auto answered = send(server, request, login, &streamed);
    ASSERT_TRUE(answered) << answered.error().error.name;
    // The finished message must equal the text deltas put together, so nothing is lost or doubled
    // between the stream and the reply.
    EXPECT_EQ(answered->message.text, streamed);
    test::ModelRequest seen = server.requests().back();
    EXPECT_EQ(seen.results, std::vector<std::string>{"a.txt"});
    EXPECT_EQ(seen.model, "tiny/model");
    EXPECT_EQ(seen.http.header("Authorization"), "Bearer hush");
    EXPECT_EQ(seen.http.header("x-brantel-sorvane-team"), "t1");
    EXPECT_EQ(seen.http.header("x-ai-trace-kind"), "main");
    // The first request went out with kKey, which names no team, so the header was left out and
    // reads as empty.
    EXPECT_EQ(server.requests().front().http.header("x-brantel-sorvane-team"), "");
}

TEST(Gateway, TellsFailuresApart) {
    // Seven answers for the seven sends that reach the server, taken from top to bottom.
    ModelServer server(std::vector<ModelAnswer>{
        {.status = 401, .body = R"({"error":{"message":"Invalid key hush"}})"},
        {.status = 429, .headers = {{"Retry-After", "7"}}},
        {.status = 400,
         .body = R"({"error":{"message":"Invalid input: expected string, received undefined",)"
                 R"("param":["prompt",0,"content"]}})"},
        {.status = 400,
         .body = R"({"providerMetadata":{"gateway":{"routing":{"modelAttempts":[{"providerAttempts":)"
                 R"([{"statusCode":413}]}]}}}})"},
        {.status = 404},
        {.text = "half", .end = ModelAnswer::End::broken},
        {.text = "half", .end = ModelAnswer::End::cut},
    });
    ModelFailure refused = send(server, ask("x")).error();
    EXPECT_EQ(refused.error_class, ProviderErrorClass::unauthorized);
    // The server's answer repeats the key "hush", which must be masked before it shows up in the
    // details.
    EXPECT_EQ(refused.details, R"({"error":{"message":"Invalid key ****"}})");
    ModelFailure limited = send(server, ask("x")).error();
    EXPECT_EQ(limited.error_class, ProviderErrorClass::rate_limited);
    EXPECT_EQ(limited.retry_after_s, 7u);
    ModelFailure invalid = send(server, ask("x")).error();
    EXPECT_EQ(invalid.error_class, ProviderErrorClass::invalid_request);
    // This error has no "expected" or "received" field, so both words come out of its message,
    // while "param" gives the path.
    EXPECT_TRUE(
        invalid.diagnostics.starts_with("path=prompt.0.content expected=string received=undefined bytes="))
        << invalid.diagnostics;
    // Start and end are checked apart because the byte count between them changes with the body
    // that is written.
    EXPECT_TRUE(invalid.diagnostics.ends_with(
        " prompt_count=1 prompt.0 role=user content=array parts=1 tools=array tools_count=1 toolChoice=auto"))
        << invalid.diagnostics;
    // The answer's own status is 400; the 413 in its routing metadata is what makes the request
    // too large.
    EXPECT_EQ(send(server, ask("x")).error().error_class, ProviderErrorClass::request_too_large);
    EXPECT_EQ(send(server, ask("x")).error().error_class, ProviderErrorClass::provider_error);
    // A broken stream is a failure even though text had arrived.
    EXPECT_EQ(send(server, ask("x")).error().transport, ModelFailure::Transport::interrupted);
    auto cut = send(server, ask("x"));
    ASSERT_TRUE(cut);
    EXPECT_EQ(cut->message.text, "half");
    // A stream that is merely cut counts as a reply: its text is kept, and the absent stop reason
    // is the sign that it never finished.
    EXPECT_FALSE(cut->stop_reason);

    ResolvedCredential other{.source = CredentialSource::gemini_api_key, .token = Secret("t")};
    EXPECT_EQ(send(server, ask("x"), other).error().error, "SubscriptionCredentialCannotAuthorizeGateway");
    // A line break in the token would start a second header line, so the request must fail instead
    // of being sent.
    other = {.source = CredentialSource::sorvane_api_key, .token = Secret("a\r\nX-Other: b")};
    EXPECT_EQ(send(server, ask("x"), other).error().error, "InvalidHeader");
    // Still seven, which shows that neither of the last two requests reached the server.
    EXPECT_EQ(server.requests().size(), 7u);
}

TEST(Gateway, ListsTheBestModelsFirst) {
    ModelServer server(test::tiny_model);
    test::TempEnvironment url("ZELK_GATEWAY_BASE_URL", server.url().c_str());
    auto models = gateway()->load_models(kKey, Cancel::never());
    ASSERT_TRUE(models) << models.error().name;
    ASSERT_EQ(models->size(), 2u);
    EXPECT_EQ(models->front().id, "tiny/model");
    EXPECT_EQ(models->front().efforts, (std::vector<Effort>{"low", "high"}));
    EXPECT_EQ(models->front().max_output_tokens, 32000u);

    std::string body, order;
    // The ids are given out of order, so the expected order can't come from the input alone.
    for (std::string_view id : {"google/gemini-4-neon-preview", "openai/gpt-5-mini", "deepseek/deepseek-v4",
                                "xai/grok-4", "anthropic/claude-opus-5", "google/gemini-4-neon"})
        body += (body.empty() ? "" : ",") +
                (R"({"type":"language","tags":["tool-use"],"id":")" + std::string(id)) + "\"}";
    // "openai/gpt-6" has neither type nor tags and is kept, while the entry of type "image" is
    // dropped.
    auto sorted =
        parse_gateway_models(R"({"data":[{"id":"openai/gpt-6"},{"id":"x","type":"image"},)" + body + "]}");
    // Cuts the provider's name off and keeps the slash, so "xai/grok-4" adds "/grok-4 " to the
    // order.
    for (const ModelInfo& model : *sorted) order += model.id.substr(model.id.find('/')) + " ";
    // The preview comes behind the finished models that state their type, and the entry without
    // type or tags comes last.
    EXPECT_EQ(
        order,
        "/claude-opus-5 /gemini-4-neon /grok-4 /deepseek-v4 /gpt-5-mini /gemini-4-neon-preview /gpt-6 ");
}

TEST(Gateway, PromptsGoOnlyWhereTheSettingsSay) {
    config::Settings settings;
    settings.gateway_endpoint = config::GatewayEndpoint{"http://127.0.0.1:1", "a.key", {}};
    // Captures settings by reference and makes a new provider per call, so the changes below take
    // effect at the next send.
    auto send_now = [&] { return gateway(settings)->send_chat(ask("x"), kKey, {}, Cancel::never()).error(); };
    EXPECT_EQ(send_now().endpoint, "Gateway endpoint at http://127.0.0.1:1 is not answering");
    // The base URL is still filled in; the error alone must keep the prompt from being sent there
    // or to a built-in origin.
    settings.gateway_endpoint->error = "GatewayEndpointInvalid";
    EXPECT_EQ(send_now().error, "GatewayEndpointInvalid");
    settings.gateway_endpoint.reset();
    // With no endpoint in the settings, a build that has an origin would send the next prompt
    // there.
    if (!config::kGatewayOrigin.empty()) return;  // a build for real services
    const ModelFailure nowhere = send_now();
    EXPECT_EQ(nowhere.error, "GatewayAddressMissing");
    EXPECT_EQ(nowhere.transport, ModelFailure::Transport::none) << "waiting would not help";
    EXPECT_TRUE(nowhere.error.text.starts_with("This build of zelk doesn't know")) << nowhere.error.text;
}

}  // namespace
}  // namespace zelk::providers
