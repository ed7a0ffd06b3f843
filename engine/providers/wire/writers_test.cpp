/*
 * Pins down what the wire writers put into request bodies, how tool call ids are replaced or
 * claimed, and what survives of a stored replay record. Most expectations are whole JSON strings,
 * so a change in member order or spacing shows up as a failure. The helpers turn a Result into one
 * string, either the body or the error's name, which lets good and refused input share the same
 * comparison. Requests, records and routes are built around one provider and the model "m", and a
 * record counts as the provider's own when these agree.
 */
#include <gtest/gtest.h>

#include "base/json/json.h"
#include "engine/providers/wire/call_ids.h"
#include "engine/providers/wire/format.h"
#include "engine/providers/wire/gemini_writer.h"
#include "engine/providers/wire/subscription_writer.h"

namespace zelk::providers::wire {
namespace {

using config::Protocol;

UserMessage user(std::string text) { return {.content = {.text = std::move(text)}}; }

// The tool name is fixed to "read", matching the calls in the cases; a test that needs another
// name or a failed result changes it afterwards.
ToolResult result(std::string id, std::string output, std::vector<ToolImage> images = {}) {
    ToolResult result{.call_id = std::move(id), .tool_name = "read"};
    result.output = std::move(output);
    result.images = std::move(images);
    return result;
}

// Serves both as the route that bodies are written for and as the origin stamped on the records
// from replayed. The two must agree, or the record is treated as foreign and left out.
const ProviderRef kHere{ProviderKind::connection, "here", Digest{1}};

// The parts are stored as given, without a check, so cases can pass in broken records.
AssistantMessage replayed(std::string text, std::string parts, std::vector<ToolCall> calls = {}) {
    return {.text = std::move(text),
            .tool_calls = std::move(calls),
            .replay = ProviderReplay{kHere, "m", std::move(parts)}};
}

// The request fields show up in the bodies as extra members at the end. "think" is 0 by default
// and the effort "high" overrides it with {"deep":true}; "high" is the one effort this connection
// knows.
config::Connection connection(Protocol protocol) {
    config::Connection connection{.id = "here", .protocol = protocol};
    connection.model_defaults = config::ModelMetadata{
        .output_limit_field = config::ModelMetadata::OutputLimitField::max_completion_tokens,
        .request = std::vector<config::RequestField>{{"top", "1"}, {"think", "0"}},
        .efforts = {{"high", {{"think", "{\"deep\":true}"}}}}};
    return connection;
}

// Parsing with duplicates refused catches a member that was written twice, which a test that looks
// for a mere fragment would miss.
std::string written(Protocol protocol, const ModelRequest& request) {
    auto body = write_body(connection(protocol), kHere, request);
    if (!body) return std::string(body.error().name);
    EXPECT_TRUE(json::Document::parse(*body, {.refuse_duplicates = true})) << *body;
    return *body;
}

// What the formats write between these is what the cases below show.
std::string messages_of(Protocol protocol, std::vector<ModelMessage> messages) {
    ModelRequest request{.model = "m", .messages = std::move(messages)};
    std::string body = written(protocol, request);
    // An error name holds no such list, so it is handed back as it is and the cases can compare
    // against it.
    size_t start = body.find(protocol == Protocol::responses ? "\"input\":[" : "\"messages\":[");
    if (start == std::string::npos) return body;
    auto document = json::Document::parse(body);
    std::string list((*document)[protocol == Protocol::responses ? "input" : "messages"].raw());
    // Takes off the outer brackets, so that an expectation is the bare items joined by commas.
    return list.substr(1, list.size() - 2);
}

// One request goes through three protocols, which shows how the same system texts, limit and
// effort end up in different places.
TEST(Writers, WholeBodies) {
    ModelRequest request{.model = "m",
                         .system = {{.text = "Be brief."}, {.text = ""}, {.text = "Be kind."}},
                         .messages = {user("Hi \"you\"\n")},
                         .tools = {{"read", "Reads", R"({"type":"object"})"}},
                         .parallel_tool_calls = false,
                         .effort = "high",
                         .max_output_tokens = 9};
    // The system texts become one message joined by blank lines, and the empty one leaves no gap.
    EXPECT_EQ(
        written(Protocol::responses, request),
        R"({"model":"m","stream":true,"store":false,"input":[{"role":"system","content":[{"type":"input_text",)"
        R"("text":"Be brief.\n\nBe kind."}]},{"role":"user","content":[{"type":"input_text","text":"Hi \"you\"\n"}]}],)"
        R"("tools":[{"type":"function","name":"read","description":"Reads","parameters":{"type":"object"},"strict":false}],)"
        R"("parallel_tool_calls":false,"include":["reasoning.encrypted_content"],"max_output_tokens":9,)"
        R"("top":1,"think":{"deep":true}})");
    // Here the system texts stay separate messages, the empty one included. The limit takes the
    // name that the connection's output_limit_field asks for.
    EXPECT_EQ(
        written(Protocol::chat_completions, request),
        R"({"model":"m","stream":true,"stream_options":{"include_usage":true},"messages":[)"
        R"({"role":"system","content":"Be brief."},{"role":"system","content":""},{"role":"system","content":"Be kind."},)"
        R"({"role":"user","content":"Hi \"you\"\n"}],"tools":[{"type":"function","function":{"name":"read",)"
        R"("description":"Reads","parameters":{"type":"object"}}}],"parallel_tool_calls":false,)"
        R"("max_completion_tokens":9,"top":1,"think":{"deep":true}})");
    EXPECT_EQ(
        written(Protocol::messages, request),
        R"({"model":"m","max_tokens":9,"stream":true,"system":"Be brief.\n\nBe kind.","messages":[{"role":"user",)"
        R"("content":[{"type":"text","text":"Hi \"you\"\n"}]}],"tools":[{"name":"read","description":"Reads",)"
        R"("input_schema":{"type":"object"}}],"top":1,"think":{"deep":true}})");
    // The connection lists no fields for "low", so the request is refused rather than sent without
    // the effort.
    request.effort = "low";
    EXPECT_EQ(written(Protocol::messages, request), "UnsupportedProviderOption");

    const AssistantMessage thoughtful = replayed("", R"([{"type":"redacted_thinking","data":"t"}])");
    // Two user messages in a row are merged into one turn. The cache marks go on the system text
    // and on "b", the last block of that turn, while the assistant's thought after it stays
    // unmarked.
    const ModelRequest cached{.model = "m",
                              .system = {{.text = "s"}},
                              .messages = {user("a"), user("b"), thoughtful},
                              .cache = true};
    EXPECT_TRUE(written(Protocol::messages, cached)
                    .contains(R"("system":[{"type":"text","text":"s","cache_control":{"type":"ephemeral"}}],)"
                              R"("messages":[{"role":"user","content":[{"type":"text","text":"a"},)"
                              R"({"type":"text","text":"b","cache_control":{"type":"ephemeral"}}]},)"
                              R"({"role":"assistant","content":[{"type":"redacted_thinking","data":"t"}]}])"))
        << "thoughts take no mark";
}

// The schema is asked for in three ways: as a text format, as a response_format, and as a tool.
TEST(Writers, SchemasAndToolChoices) {
    ModelRequest request{.model = "m", .format_name = "answer", .format_schema = R"({"type":"object"})"};
    EXPECT_TRUE(
        written(Protocol::responses, request)
            .contains(
                R"("text":{"format":{"type":"json_schema","name":"answer","schema":{"type":"object"},"strict":true}})"));
    EXPECT_TRUE(
        written(Protocol::chat_completions, request)
            .contains(
                R"("response_format":{"type":"json_schema","json_schema":{"name":"answer","schema":{"type":"object"}}})"));
    // In this protocol the schema is offered as a tool named after the format, and the tool choice
    // forces the model to call it.
    EXPECT_TRUE(
        written(Protocol::messages, request)
            .contains(
                R"("tools":[{"name":"answer","input_schema":{"type":"object"}}],"tool_choice":{"type":"tool","name":"answer"})"));
    // The schema is valid JSON but not an object, which is what gets it refused.
    request.format_schema = "[1]";
    EXPECT_EQ(written(Protocol::responses, request), "UnsupportedResponseFormat");

    struct Case {
        std::vector<ToolDefinition> tools;
        std::string_view error;
    };
    // One flaw for each case: a slash in the name, a name offered twice, a schema that is a list,
    // a schema with text after its end, and a required call with no tool to make it.
    for (const Case& c : {Case{{{"a/b", "", "{}"}}, "InvalidToolName"},
                          Case{{{"a", "", "{}"}, {"a", "", "{}"}}, "InvalidToolSelection"},
                          Case{{{"a", "", "[]"}}, "InvalidToolSchema"},
                          Case{{{"a", "", "{}} "}}, "InvalidToolSchema"},  // must not end the body
                          Case{{}, "RequiredToolMissing"}}) {
        ModelRequest offered{
            .model = "m", .tools = c.tools, .tool_choice = ModelRequest::ToolChoice::required};
        EXPECT_EQ(written(Protocol::chat_completions, offered), c.error);
    }
}

// The same talk holds two calls, a result with an image, a failed result and a system note in the
// middle, since these are the places where the protocols differ most.
TEST(Writers, ConversationsInEachFormat) {
    const auto image = std::make_shared<const std::string>("AAAA");
    std::vector<ModelMessage> talk{
        user("Go"),
        AssistantMessage{.tool_calls = {{.id = "a", .name = "read"}, {.id = "b", .name = "read"}}},
        result("a", "one", {{.media_type = "image/png", .base64 = image}}), result("b", "two"),
        SystemMessage{.text = "Note", .in_place = true}};
    // The failure shows in the messages format alone, as is_error; the other two expectations
    // carry the output "two" with no sign of it.
    std::get<ToolResult>(talk[3]).failed = true;
    // The calls were made without arguments and are still written as "{}". An output with an image
    // becomes a list of parts, while plain text stays a string.
    EXPECT_EQ(messages_of(Protocol::responses, talk),
              R"({"role":"user","content":[{"type":"input_text","text":"Go"}]},)"
              R"({"type":"function_call","call_id":"a","name":"read","arguments":"{}"},)"
              R"({"type":"function_call","call_id":"b","name":"read","arguments":"{}"},)"
              R"({"type":"function_call_output","call_id":"a","output":[{"type":"input_text","text":"one"},)"
              R"({"type":"input_image","image_url":"data:image/png;base64,AAAA"}]},)"
              R"({"type":"function_call_output","call_id":"b","output":"two"},)"
              R"({"role":"system","content":[{"type":"input_text","text":"Note"}]})");
    // The tool messages carry text alone here, so the image follows in a user message. That
    // message comes after both tool results, which keeps the answers directly behind the calls
    // they belong to.
    EXPECT_EQ(
        messages_of(Protocol::chat_completions, talk),
        R"({"role":"user","content":"Go"},{"role":"assistant","content":null,"tool_calls":[)"
        R"({"id":"a","type":"function","function":{"name":"read","arguments":"{}"}},)"
        R"({"id":"b","type":"function","function":{"name":"read","arguments":"{}"}}]},)"
        R"({"role":"tool","content":"one","tool_call_id":"a"},{"role":"tool","content":"two","tool_call_id":"b"},)"
        R"({"role":"user","content":[{"type":"text","text":"The tool \"read\" returned 1 image(s)."},)"
        R"({"type":"image_url","image_url":{"url":"data:image/png;base64,AAAA"}}]},)"
        R"({"role":"system","content":"Note"})");
    // The note has no system role in this list: it becomes a text block at the end of the user
    // turn, behind the tool results.
    EXPECT_EQ(
        messages_of(Protocol::messages, talk),
        R"({"role":"user","content":[{"type":"text","text":"Go"}]},{"role":"assistant","content":[)"
        R"({"type":"tool_use","id":"a","name":"read","input":{}},{"type":"tool_use","id":"b","name":"read","input":{}}]},)"
        R"({"role":"user","content":[{"type":"tool_result","tool_use_id":"a","content":[{"type":"text","text":"one"},)"
        R"({"type":"image","source":{"type":"base64","media_type":"image/png","data":"AAAA"}}]},)"
        R"({"type":"tool_result","tool_use_id":"b","content":"two","is_error":true},{"type":"text","text":"Note"}]})");
}

TEST(Writers, BrokenHistoriesAreRefused) {
    // The two copies differ from the good call in one field each, so a refusal can be put down to
    // that field.
    ToolCall call{.id = "a", .name = "read"}, list = call, named = call;
    list.arguments_json = "[1]";
    named.name = "a b";
    struct Case {
        std::vector<ModelMessage> messages;
        std::string_view error;
    };
    // The first four break the pairing of calls and results: no answer, a user message before the
    // answer, an answer without a call, and one id used twice. The bad arguments and the bad name
    // lack an answer too, yet are reported as themselves, so those checks come before the pairing.
    // A system message alone is no prompt.
    for (const Case& c :
         {Case{{user("x"), AssistantMessage{.tool_calls = {call}}}, "InvalidToolHistory"},
          Case{{user("x"), AssistantMessage{.tool_calls = {call}}, user("y")}, "InvalidToolHistory"},
          Case{{user("x"), result("a", "")}, "InvalidToolHistory"},
          Case{{user("x"), AssistantMessage{.tool_calls = {call, call}}}, "InvalidToolHistory"},
          Case{{user("x"), AssistantMessage{.tool_calls = {list}}}, "InvalidToolArguments"},
          Case{{user("x"), AssistantMessage{.tool_calls = {named}}}, "InvalidToolName"},
          Case{{SystemMessage{.text = "x"}}, "InvalidProviderPrompt"}})
        for (Protocol protocol : {Protocol::chat_completions, Protocol::messages})
            EXPECT_EQ(messages_of(protocol, c.messages), c.error);
    // Messages does not accept a talk made up of an assistant's answer alone, whereas chat
    // completions writes one, as the next test shows.
    EXPECT_EQ(messages_of(Protocol::messages, {AssistantMessage{.text = "x"}}), "InvalidProviderPrompt");
}

// A stored record says how the answer's text was split into items, and the writer has to rebuild
// those items from the text.
TEST(Writers, AnswersGoBackWithTheirProvidersRecord) {
    constexpr std::string_view kMessage =
        R"({"type":"message","role":"assistant","status":"completed","content":[)"
        R"({"type":"output_text","text":")";
    // The phase is passed as raw JSON with its leading comma, because it sits between the content
    // list and the closing brace.
    auto message = [&](std::string text, std::string phase = "") {
        return std::string(kMessage) + text + R"(","annotations":[]}])" + phase + "}";
    };
    struct Case {
        std::string text, parts, written;
    };
    // Offsets and lengths cut the text: in "Hello\n\nabc", 0 and 5 give "Hello", 7 and 3 give
    // "abc", and the blank line between is dropped. With a single newline between the items the
    // record is refused, as is a length of 2^64 - 1 on five characters. A message item without
    // offsets stands for the whole text if it has a phase. A record with no message item still
    // gets the text, written after the reasoning.
    for (
        const Case& c :
        {Case{
             "Hello\n\nabc",
             R"([{"type":"message","offset":0,"length":5,"phase":"commentary"},{"type":"message","offset":7,"length":3}])",
             message("Hello", R"(,"phase":"commentary")") + "," + message("abc")},
         Case{"Hello", R"([{"type":"reasoning","encrypted_content":"e"}])",
              R"({"type":"reasoning","encrypted_content":"e"},)" + message("Hello")},
         Case{"Hello", R"([{"type":"message","phase":"final_answer"}])",
              message("Hello", R"(,"phase":"final_answer")")},
         Case{"Hello\nabcd",
              R"([{"type":"message","offset":0,"length":5},{"type":"message","offset":6,"length":4}])",
              "InvalidProviderState"},
         Case{"Hello", R"([{"type":"message","offset":0,"length":18446744073709551615}])",
              "InvalidProviderState"},
         Case{"Hello", R"([{"type":"message"}])", "InvalidProviderState"},
         Case{"Hello", R"({})", "InvalidProviderState"}})
        EXPECT_EQ(messages_of(Protocol::responses, {replayed(c.text, c.parts)}), c.written);

    // The thought goes in front of the text it led to, and it is replayed with its signature.
    // Without one, as in the next case, the record is refused.
    EXPECT_EQ(
        messages_of(Protocol::messages,
                    {user("x"), replayed("y", R"([{"type":"thinking","thinking":"t","signature":"s"}])")}),
        R"({"role":"user","content":[{"type":"text","text":"x"}]},{"role":"assistant","content":[)"
        R"({"type":"thinking","thinking":"t","signature":"s"},{"type":"text","text":"y"}]})");
    EXPECT_EQ(messages_of(Protocol::messages,
                          {user("x"), replayed("y", R"([{"type":"thinking","thinking":"t"}])")}),
              "InvalidProviderState");
    // The reasoning field is copied into the message, but the list of call ids stays behind: it
    // serves to check that the record fits the answer. The next record names a call "a" that the
    // answer does not have.
    EXPECT_EQ(
        messages_of(Protocol::chat_completions, {replayed("y", R"({"reasoning":"t","_tool_call_ids":[]})")}),
        R"({"role":"assistant","content":"y","reasoning":"t"})");
    EXPECT_EQ(messages_of(Protocol::chat_completions,
                          {replayed("y", R"({"reasoning":"t","_tool_call_ids":["a"]})")}),
              "InvalidProviderState");

    // From elsewhere: without the record, or told by the user.
    AssistantMessage foreign = replayed("y", "broken");
    // Another binding makes the record foreign. Its parts are not even valid JSON, and the answer
    // is still written, so the record is left unread.
    foreign.replay->provider.binding = Digest{2};
    EXPECT_EQ(messages_of(Protocol::chat_completions, {foreign}), R"({"role":"assistant","content":"y"})");
    // With a replacement text the answer changes its role: it is told as a user message instead of
    // the assistant's own words.
    foreign.replacement_text = "It said y";
    EXPECT_EQ(messages_of(Protocol::chat_completions, {foreign}), R"({"role":"user","content":"It said y"})");
}

// Does for a finished Result what written does for a protocol, for the writers that take no
// connection.
std::string checked(const Result<std::string>& body) {
    if (!body) return std::string(body.error().name);
    EXPECT_TRUE(json::Document::parse(*body, {.refuse_duplicates = true})) << *body;
    return *body;
}

// Gemini's input is a flat list of steps, so one answer spreads over a thought, its text and its
// calls.
TEST(Writers, GeminiGetsAStepForEachPart) {
    const ProviderRef google{ProviderKind::google, {}, {}};
    const ToolCall a{.id = "a", .name = "read", .arguments_json = R"({"x":1})"}, b{.id = "b", .name = "read"};
    AssistantMessage thoughtful{.text = "y", .tool_calls = {b}};
    thoughtful.replay = ProviderReplay{google, "m", R"([{"type":"thought","signature":"s","summary":[]}])"};
    // The id "b" is used by two calls, which is allowed because the first has its result before
    // the second is made.
    ModelRequest request{.model = "m",
                         .system = {{.text = "Be brief."}, {.text = "Be kind."}},
                         .messages = {user(""), AssistantMessage{.tool_calls = {a, b}}, result("a", "one"),
                                      result("b", "two"), thoughtful, result("b", "three")},
                         .tools = {{"read", "", R"({"type":"object"})"}},
                         .tool_choice = ModelRequest::ToolChoice::required,
                         .format_schema = "{}"};
    // The name is emptied to show that the written result takes it from the matching call, as
    // "read" still appears in the expected step.
    std::get<ToolResult>(request.messages[2]).tool_name.clear();
    std::get<ToolResult>(request.messages[3]).failed = true;
    EXPECT_EQ(
        checked(write_gemini_body(request, google, "high")),
        R"({"model":"m","store":false,"stream":true,"system_instruction":"Be brief.\n\nBe kind.","input":[)"
        R"({"type":"user_input","content":[{"type":"text","text":""}]},)"
        R"({"type":"thought","signature":"skip_thought_signature_validator"},)"
        R"({"type":"function_call","id":"a","name":"read","arguments":{"x":1}},)"
        R"({"type":"function_call","id":"b","name":"read","arguments":{}},)"
        R"({"type":"function_result","call_id":"a","name":"read","result":{"content":"one"},"is_error":false},)"
        R"({"type":"function_result","call_id":"b","name":"read","result":{"content":"two"},"is_error":true},)"
        R"({"type":"thought","signature":"s","summary":[]},)"
        R"({"type":"model_output","content":[{"type":"text","text":"y"}]},)"
        R"({"type":"function_call","id":"b","name":"read","arguments":{}},)"
        R"({"type":"function_result","call_id":"b","name":"read","result":{"content":"three"},"is_error":false}],)"
        R"("tools":[{"type":"function","name":"read","description":"","parameters":{"type":"object"}}],)"
        R"("response_format":{"type":"text","mime_type":"application/json","schema":{}},)"
        R"("generation_config":{"thinking_level":"high","thinking_summaries":"auto","tool_choice":"any"}})");
    // With no effort given the thinking level is left out, while the summaries are still asked
    // for.
    const ModelRequest plain{.model = "m", .messages = {user("x")}};
    EXPECT_TRUE(checked(write_gemini_body(plain, google, {}))
                    .ends_with(R"("generation_config":{"thinking_summaries":"auto"}})"));

    // Refused are an empty list, a thought without a signature, a thought with an unknown member,
    // and a summary part that has no text.
    for (const char* thoughts :
         {"[]", R"([{"type":"thought"}])", R"([{"type":"thought","signature":"s","x":1}])",
          R"([{"type":"thought","signature":"s","summary":[{"type":"text"}]}])"}) {
        thoughtful.replay->parts_json = thoughts;
        // The request holds its own copy of the answer, so the changed record has to be put back
        // in before writing.
        request.messages[4] = thoughtful;
        EXPECT_EQ(checked(write_gemini_body(request, google, "high")), "InvalidProviderState") << thoughts;
    }
}

TEST(Writers, ToolsThatMayNotBeCalledAreToldAllTheSame) {
    using Choice = ModelRequest::ToolChoice;
    ModelRequest request{.model = "m", .tools = {{"read", "", "{}"}}};
    // Boils a body down to whether tools were sent and what the choice says, for example "tools "
    // followed by "none" in quotes. The request is shared, and its choice is set anew for each
    // call.
    auto sent = [&](Protocol protocol, Choice choice, bool says_choice = true) {
        config::Connection to = connection(protocol);
        to.send_tool_choice = says_choice;
        request.tool_choice = choice;
        const auto body = json::Document::parse(*write_body(to, kHere, request));
        return std::string((*body)["tools"] ? "tools " : "") + std::string((*body)["tool_choice"].raw());
    };
    struct Case {
        Protocol protocol;
        std::string_view none, must;
    };
    for (const Case& c : {Case{Protocol::responses, R"("none")", R"("required")"},
                          Case{Protocol::chat_completions, R"("none")", R"("required")"},
                          Case{Protocol::messages, R"({"type":"none"})", R"({"type":"any"})"}}) {
        // The tools are still described when none may be called; the choice alone forbids the
        // call.
        EXPECT_EQ(sent(c.protocol, Choice::none), "tools " + std::string(c.none));
        EXPECT_EQ(sent(c.protocol, Choice::required), "tools " + std::string(c.must));
        // When the connection cannot be sent a choice, the tools themselves are left out.
        EXPECT_EQ(sent(c.protocol, Choice::none, false), "") << "nothing else keeps the model from a call";
    }
    request.tool_choice = Choice::none;
    EXPECT_TRUE(checked(write_gemini_body(request, {.kind = ProviderKind::google}, {}))
                    .contains(R"("tool_choice":"none")"));
    // Matching from the end of the tool list shows that the grok route also keeps the tools beside
    // the choice.
    EXPECT_TRUE(checked(write_subscription_body(request, {.kind = ProviderKind::grok}))
                    .contains(R"("strict":false}],"tool_choice":"none")"));
}

TEST(Writers, SubscriptionsDifferAroundTheConversation) {
    // Sets the options that the two routes treat differently: the system text, the lowest effort,
    // the fast mode and an output limit.
    ModelRequest request{.model = "m",
                         .system = {{.text = "A"}, {.text = ""}, {.text = "B"}},
                         .messages = {user("x")},
                         .tools = {{"read", "", "{}"}},
                         .effort = "minimal",
                         .fast_mode = true,
                         .format_name = "f",
                         .format_schema = "{}",
                         .max_output_tokens = 9};
    // Takes the request by reference, so the changes made further down reach the later calls.
    auto body = [&](ProviderKind kind) { return checked(write_subscription_body(request, {.kind = kind})); };
    constexpr auto codex = ProviderKind::codex, grok = ProviderKind::grok;
    // For codex the system text is a developer message inside the input, "minimal" is sent as
    // "low", and the limit of 9 is missing.
    EXPECT_EQ(
        body(codex),
        R"({"model":"m","store":false,"stream":true,"input":[{"role":"developer","content":[{"type":"input_text",)"
        R"("text":"A\n\nB"}]},{"role":"user","content":[{"type":"input_text","text":"x"}]}],)"
        R"("tools":[{"type":"function","name":"read","parameters":{},"strict":false}],"tool_choice":"auto",)"
        R"("parallel_tool_calls":true,"include":["reasoning.encrypted_content"],"service_tier":"priority",)"
        R"("text":{"verbosity":"low","format":{"type":"json_schema","name":"f","description":"","schema":{},"strict":true}},)"
        R"("reasoning":{"effort":"low","summary":"auto"}})");
    // For grok the system text is a member of its own, the effort is kept, and the service tier
    // and the limit come last.
    EXPECT_EQ(
        body(grok),
        R"({"model":"m","store":false,"stream":true,"instructions":"A\n\nB","input":[{"role":"user","content":[)"
        R"({"type":"input_text","text":"x"}]}],"tools":[{"type":"function","name":"read","parameters":{},"strict":false}],)"
        R"("tool_choice":"auto","parallel_tool_calls":true,"include":["reasoning.encrypted_content"],)"
        R"("text":{"verbosity":"low","format":{"type":"json_schema","name":"f","description":"","schema":{},"strict":true}},)"
        R"("reasoning":{"effort":"minimal","summary":"auto"},"service_tier":"priority","max_output_tokens":9})");

    // Without tools codex still gets the choice and the parallel flag, while for grok the include
    // list follows the input directly. An empty talk is accepted and gives an empty input.
    request = {.model = "m"};
    EXPECT_TRUE(body(codex).contains(
        R"("text":"You are a helpful assistant."}]}],"tool_choice":"auto","parallel_tool_calls":true,"include")"));
    EXPECT_TRUE(body(grok).contains(R"("instructions":"You are a helpful assistant.","input":[],"include")"));
    request.format_schema = "[]";
    EXPECT_EQ(body(codex), "InvalidStructuredResponseSchema");
    // The schema is still the refused "[]", so this also shows that the model is checked first.
    request.model = std::string(1025, 'm');
    EXPECT_EQ(body(codex), "InvalidOpenAICodexModel");
    request.model = "m m";
    EXPECT_EQ(body(grok), "InvalidXaiGrokModel");
}

TEST(CallIds, UnsendableOnesGetLastingStandIns) {
    std::string odd(65, 'x');
    // Returns what the long id is sent as, or the error's name.
    auto sent = [&](std::vector<ModelMessage> messages) -> std::string {
        ModelRequest request{.model = "m", .messages = std::move(messages)};
        auto conversation = conversation_for(request, kHere);
        auto ids = SentIds::of(*conversation);
        return ids ? std::string((*ids)(odd)) : std::string(ids.error().name);
    };
    ToolCall call{.id = odd, .name = "read"};
    std::string stand_in = sent({AssistantMessage{.tool_calls = {call}}, result(odd, "")});
    // The prefix takes 5 characters and the "_0" takes 2, which leaves 40 of the 47 for the part
    // between.
    EXPECT_TRUE(stand_in.starts_with("zelk_") && stand_in.ends_with("_0") && stand_in.size() == 47)
        << stand_in;
    ToolCall taken{.id = stand_in, .name = "read"};
    EXPECT_TRUE(sent({AssistantMessage{.tool_calls = {call, taken}}}).ends_with("_1"));
    EXPECT_EQ(sent({replayed("", "[]", {call}), result(odd, "")}), odd);  // the provider knows it by that
    // The replayed answer needs the id unchanged, while the plain one needs it replaced. One id
    // cannot be sent both ways, so this is refused.
    EXPECT_EQ(sent({replayed("", "[]", {call}), AssistantMessage{.tool_calls = {call}}}),
              "ProtectedToolCallId");
    EXPECT_EQ(sent({result("", "")}), "InvalidToolCallId");
}

TEST(CallIds, ReceivedOnesNameOneCallEach) {
    ToolCall earlier{.id = "a", .name = "read", .arguments_json = R"({"x":1,"y":2})"};
    ToolCall wrapped{.id = "w", .name = "mcp", .arguments_json = R"({"request":{"q":1},"note":"n"})"};
    // The two results occupy zelk_call_1 and zelk_call_3 before anything is claimed, so the
    // numbering has to step around them.
    ModelRequest request{.messages = {AssistantMessage{.tool_calls = {earlier, wrapped}},
                                      result("zelk_call_1", ""), result("zelk_call_3", "")}};
    ReceivedIds ids(request);
    EXPECT_EQ(ids.claim("new"), "new");
    // "a" belongs to an earlier call, so it gets the first free number, 2. The blank id then skips
    // 3, which is taken, and gets 4, and the byte that is not valid UTF-8 gets 5.
    EXPECT_EQ(ids.claim("a"), "zelk_call_2");
    EXPECT_EQ(ids.claim(" "), "zelk_call_4");
    EXPECT_EQ(ids.claim("\xff"), "zelk_call_5");
    // A near miss does not use up the earlier call, as the next line still finds it. There the
    // members stand in another order, so the arguments are compared by value and not as text.
    EXPECT_FALSE(ids.repeats_earlier("a", "read", R"({"x":1,"y":3})"));
    EXPECT_TRUE(ids.repeats_earlier("a", "read", R"({"y":2,"x":1})"));
    EXPECT_FALSE(ids.repeats_earlier("a", "read", R"({"y":2,"x":1})"));  // said once
    // The new call gives the request as a string of JSON and has no note, yet it counts as the
    // same as the earlier one that held an object.
    EXPECT_TRUE(ids.repeats_earlier("w", "mcp", R"({"request":"{\"q\":1}"})"));
}

// After an answer has been changed, its record may fit in full, in part or not at all. The cases
// run the keep functions over these outcomes.
TEST(ReplayState, KeepsWhatStillFits) {
    const ToolCall calls[] = {{.id = "a"}, {.id = "b"}};
    // The two flags say whether the text and the reasoning were kept. The last field is the record
    // that remains, "none" if it is dropped, or an error's name.
    struct Case {
        Replay (*keep)(const ProviderReplay&, const Kept&);
        std::string parts;
        bool text, reasoning;
        std::string kept;
    };
    const std::string items = R"([{"type":"reasoning"},{"type":"message","offset":0,"length":1}])";
    const std::string ids = R"({"reasoning":null,"_tool_call_ids":["a","b"]})";
    // Of the two calls named here the answer still has "b" but not "c", so one part is expected to
    // go.
    const std::string parts =
        R"([{"type":"text"},{"type":"tool-call","toolCallId":"b"},{"type":"tool-call","toolCallId":"c"}])";
    // Losing the text removes the message item, whose offsets would point at nothing, and losing
    // the reasoning drops the whole record. The call ids must match in order, so "b","a" does not
    // fit. An empty thinking list is an error while the reasoning is kept, but is simply dropped
    // otherwise. A thought with an empty signature is kept.
    for (const Case& c :
         {Case{keep_output_items, items, true, true, items},
          Case{keep_output_items, items, false, true, R"([{"type":"reasoning"}])"},
          Case{keep_output_items, items, false, false, "none"},
          Case{keep_output_items, R"([{"type":"x"}])", false, true, "InvalidProviderState"},
          Case{keep_reasoning_fields, ids, true, true, ids},
          Case{keep_reasoning_fields, ids, true, false, "none"},
          Case{keep_reasoning_fields, R"({"_tool_call_ids":["b","a"]})", true, true, "none"},
          Case{keep_thinking, "[]", true, true, "InvalidProviderState"},
          Case{keep_thinking, "[]", true, false, "none"},
          Case{keep_thoughts, R"([{"type":"thought","signature":""}])", false, true,
               R"([{"type":"thought","signature":""}])"},
          Case{keep_content_parts, parts, false, true, R"([{"type":"tool-call","toolCallId":"b"}])"}}) {
        ProviderReplay stored{kHere, "m", c.parts};
        // Records of content parts are tested as coming from a gateway, and the others from the
        // connection.
        if (c.keep == keep_content_parts) stored.provider.kind = ProviderKind::gateway;
        auto kept = c.keep(stored, {calls, c.text, c.reasoning});
        // Two layers are unwrapped here: a failure gives its name, a success without a value gives
        // "none", and otherwise the kept parts are compared.
        EXPECT_EQ(!kept ? std::string(kept.error().name) : *kept ? (*kept)->parts_json : "none", c.kept);
    }
    // The type alone does not make a compaction: the same part with an empty signature is not
    // taken for one.
    EXPECT_TRUE(is_compaction(
        R"([{"type":"text","providerOptions":{"anthropic":{"type":"compaction","signature":"s"}}}])"));
    EXPECT_FALSE(is_compaction(
        R"([{"type":"text","providerOptions":{"anthropic":{"type":"compaction","signature":""}}}])"));
}

}  // namespace
}  // namespace zelk::providers::wire
