/*
 * Checks the model server through the real HTTP client, on a loopback port. One test sends the
 * same prompt in five protocols and looks at both sides: what the server understood and what it
 * streamed. The others run through a script of failures, where the order of the requests matters,
 * and count the events of a very large answer.
 */
#include "tests/model_server/model_server.h"

#include <gtest/gtest.h>

#include "base/json/json.h"
#include "base/net/event_stream.h"
#include "base/net/http_client.h"

namespace zelk::test {
namespace {

http::Request post(const ModelServer& server, std::string_view path, std::string_view body) {
    http::Request request;
    request.method = "POST";
    request.url = *Url::parse(server.url(path));
    request.body = body;
    return request;
}

TEST(ModelServer, UnderstandsAndSpeaksEveryProtocol) {
    ModelServer server(tiny_model);
    struct Case {
        // The prompt leaves its list open. Either "]}" closes it, or `after` adds the tool's
        // result and closes it itself.
        const char *path, *prompt, *after;
    };
    for (
        const Case& c : {
            Case{
                "/v4/ai/language-model",
                R"({"prompt":[{"role":"system","content":"s"},{"role":"user","content":[{"type":"text","text":"run ls -l"}]})",
                R"(,{"role":"tool","content":[{"type":"tool-result","output":{"type":"text","value":"out"}}]}]})"},
            Case{"/v1/responses",
                 R"({"input":[{"role":"user","content":[{"type":"input_text","text":"run ls -l"}]})",
                 R"(,{"type":"function_call_output","call_id":"1","output":"out"}]})"},
            Case{"/v1/chat/completions", R"({"messages":[{"role":"user","content":"run ls -l"})",
                 R"(,{"role":"tool","tool_call_id":"1","content":"out"}]})"},
            Case{
                "/v1/messages",
                R"({"messages":[{"role":"user","content":[{"type":"text","text":"run ls -l"}]})",
                R"(,{"role":"user","content":[{"type":"tool_result","tool_use_id":"1","content":"out"}]}]})"},
            Case{"/any/interactions",
                 R"({"input":[{"type":"user_input","content":[{"type":"text","text":"run ls -l"}]})",
                 R"(,{"type":"function_result","call_id":"1","result":{"content":"out"}}]})"},
        }) {
        // Without a result the model has to call its tool; with one it must answer in text.
        for (bool answered : {false, true}) {
            std::string body = std::string(c.prompt) + (answered ? c.after : "]}");
            auto response = http::Client::shared().send(post(server, c.path, body), {});
            ASSERT_TRUE(response) << response.error().error.name;
            EventStreamReader reader;
            int events = 0;
            // The closing "[DONE]" of some protocols is not JSON. The callback returns true each
            // time, so that the reader goes on.
            ASSERT_TRUE(reader.add(response->body, [&](const EventStreamReader::Event& event) {
                EXPECT_TRUE(event.data == "[DONE]" || json::Document::parse(std::string(event.data)))
                    << event.data;
                return ++events > 0;
            }));
            // Chat is the tersest: one piece of text, the finish reason, the usage and "[DONE]"
            // make four.
            EXPECT_GT(events, 3);
            ModelRequest seen = server.requests().back();
            // This holds in the second round too: a tool's result must not pass for a new prompt,
            // even where it comes in a user message.
            EXPECT_EQ(seen.prompt, "run ls -l") << c.path;
            EXPECT_EQ(seen.results.size(), answered ? 1u : 0u) << c.path;
            EXPECT_EQ(response->body.find("shell") != std::string::npos, !answered) << response->body;
        }
    }
}

// Each request takes the next answer of the script, so the four expectations depend on their
// order; the fourth finds it used up.
TEST(ModelServer, FailsAsTheScriptSays) {
    ModelServer server({{.status = 429, .headers = {{"Retry-After", "3"}}},
                        {.text = "half", .end = ModelAnswer::End::broken},
                        {.silent_start = true}});
    // The short limit is for the answer that never begins, which would otherwise hold the test for
    // ten seconds.
    auto ask = [&](int first_byte_ms = 10'000) {
        http::Request request = post(server, "/v1/messages", "{}");
        request.limits.first_byte = std::chrono::milliseconds(first_byte_ms);
        return http::Client::shared().send(request, {});
    };
    EXPECT_EQ(ask()->header("Retry-After"), "3");
    EXPECT_EQ(ask().error().error, "HttpBodyCutOff");
    EXPECT_EQ(ask(50).error().error, "Timeout");
    EXPECT_EQ(ask()->status, 400);
}

TEST(ModelServer, FloodsAtFullSpeed) {
    ModelServer server({flood(6 << 20, 50'000)});
    EventStreamReader reader;
    int events = 0;
    // The reader lives outside the sink because an event may be split between two pieces of the
    // body.
    http::BodySink sink{{}, [&](std::string_view piece) {
                            return reader.add(piece, [&](const auto&) { return ++events > 0; }).has_value();
                        }};
    ASSERT_TRUE(http::Client::shared().send(post(server, "/v4/ai/language-model", "{}"), {}, &sink));
    // The five are response-metadata, text-start, text-end, finish and "[DONE]", which surround
    // the pieces of text.
    EXPECT_EQ(events, 50'000 + 5);
}

}  // namespace
}  // namespace zelk::test
