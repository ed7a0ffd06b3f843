/*
 * Drives the connection providers and the helper-token code against a local model server whose
 * answers are either scripted or computed. Most tests build a Connection with connection_to(),
 * change its fields step by step, and push a request through send(), which resolves the credential
 * and makes a fresh provider on every call, so a changed field counts from the next call on. Steps
 * within a test depend on their order: scripted answers are used up one by one, and limits are
 * lowered just before the answer that is meant to hit them. The helper tests count real runs of a
 * small shell script to see when a token is fetched anew.
 */
#include "engine/providers/direct/connection.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <vector>

#include "base/sync/thread.h"
#include "engine/providers/direct/command_token.h"
#include "engine/providers/errors.h"
#include "tests/model_server/model_server.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::providers {
namespace {

using config::Connection;
using config::Protocol;
using test::ModelServer;

// The first response may take a minute here, so a slow machine does not fail a test by itself.
// Tests that want a timeout lower the limit themselves.
Connection connection_to(const ModelServer& server, Protocol protocol) {
    Connection connection{.id = "local", .protocol = protocol, .base_url = server.url("/v1")};
    connection.first_response_ms = 60'000;
    return connection;
}

ModelRequest ask(std::string prompt) {
    return {.model = "m",
            .messages = {UserMessage{.content = {.text = std::move(prompt)}}},
            .tools = {{"shell", "", "{}"}}};
}

// A credential that cannot be resolved is wrapped in a ModelFailure, so callers check one type of
// error whether the call failed before or after the provider was reached. `streamed` is appended
// to and never cleared: pass an empty string to compare it with one answer.
ModelResult send(const Connection& connection, const ModelRequest& request, std::string* streamed = nullptr,
                 const Cancel& cancel = Cancel::never()) {
    auto credential = connection_credential(connection);
    if (!credential) {
        ModelFailure failure;
        failure.error = credential.error();
        return std::unexpected(failure);
    }
    auto sink = [&](const StreamEvent& event) {
        if (streamed && event.kind == StreamEvent::Kind::text_delta) *streamed += event.text;
    };
    return make_connection_provider(connection)->send_chat(request, *credential, sink, cancel);
}

TEST(Connection, TurnsRunInEveryProtocol) {
    ModelServer server(test::tiny_model);
    for (Protocol protocol : {Protocol::chat_completions, Protocol::responses, Protocol::messages}) {
        Connection connection = connection_to(server, protocol);
        // The request is new for each protocol, since the turns below add to its messages. A
        // history left over from the last protocol would bring a second tool result and fail the
        // check of the server's results.
        ModelRequest request = ask("run ls");
        auto called = send(connection, request);
        ASSERT_TRUE(called) << called.error().error.name;
        ASSERT_EQ(called->message.tool_calls.size(), 1u);
        EXPECT_EQ(called->stop_reason, ModelReply::Stop::tool_calls);
        const ToolCall& call = called->message.tool_calls[0];
        EXPECT_EQ(call.name, "shell");
        EXPECT_NE(call.arguments_json.find("ls"), std::string::npos);

        ToolResult result{.call_id = call.id, .tool_name = call.name};
        result.output = "a.txt";
        // The message with the call goes in before its result, and the result carries the call's
        // id: that is how the second turn ties the two together.
        request.messages.push_back(called->message);
        request.messages.push_back(result);
        std::string streamed;
        auto answered = send(connection, request, &streamed);
        ASSERT_TRUE(answered) << answered.error().error.name;
        EXPECT_FALSE(answered->message.text.empty());
        // The pieces given to the sink must add up to exactly the text of the finished message.
        EXPECT_EQ(answered->message.text, streamed);
        EXPECT_EQ(server.requests().back().results, std::vector<std::string>{"a.txt"});
    }
}

TEST(Connection, FailuresSayHowFarTheCallCame) {
    // One answer for each request that reaches the server, in this order. The first two sends
    // below fail for want of an environment variable and use up none, so the 429 meets the third
    // send.
    ModelServer server(
        std::vector<test::ModelAnswer>{{.status = 429,
                                        .headers = {{"Retry-After", "7"}},
                                        .body = R"({"error":{"code":"insufficient_quota","m":"hush"}})"},
                                       {.status = 500, .body = std::string(70'000, 'x')},
                                       {.text = "half", .end = test::ModelAnswer::End::broken},
                                       {.text = "half", .end = test::ModelAnswer::End::silent},
                                       {.silent_start = true}});
    Connection connection = connection_to(server, Protocol::messages);
    connection.auth = Connection::Auth::bearer;
    connection.token_variable = "ZELK_TEST_TOKEN";
    connection.headers = {{"X-Team", "ZELK_TEST_TEAM"}};

    // Both variables are still unset here, and the credential is the one complained of: it is
    // resolved in send() before the provider looks at any header.
    EXPECT_EQ(send(connection, ask("x")).error().error, "MissingConfiguredProviderCredential");
    test::TempEnvironment token("ZELK_TEST_TOKEN", "hush");
    EXPECT_EQ(send(connection, ask("x")).error().error, "MissingConfiguredProviderHeader");
    test::TempEnvironment team("ZELK_TEST_TEAM", "red");

    // A 429 alone could be a passing rate limit. The code insufficient_quota in the body makes it
    // an exhausted quota, and Retry-After still gives the 7 seconds.
    ModelFailure quota = send(connection, ask("x")).error();
    EXPECT_EQ(quota.error_class, ProviderErrorClass::quota_exhausted);
    EXPECT_EQ(quota.http_status, 429u);
    EXPECT_EQ(quota.retry_after_s, 7u);
    // The body repeats the bearer token "hush", which must come out as four stars while the rest
    // of the text stays as it was.
    EXPECT_EQ(quota.details, R"({"error":{"code":"insufficient_quota","m":"****"}})");
    const http::ServerRequest seen = server.requests().back().http;
    EXPECT_EQ(seen.header("Authorization"), "Bearer hush");
    EXPECT_EQ(seen.header("X-Team"), "red");
    EXPECT_EQ(seen.header("anthropic-version"), "2023-06-01");

    // The 70,000 bytes are more than is kept of an error's body, so a fixed sentence stands in for
    // them.
    EXPECT_EQ(send(connection, ask("x")).error().details, "Provider error response exceeded the local limit");
    ModelFailure broken = send(connection, ask("x")).error();
    EXPECT_EQ(broken.transport, ModelFailure::Transport::interrupted) << broken.error.name;
    EXPECT_TRUE(broken.body_sent);
    // Lowered only now, for the fourth answer, which sends "half" and then goes quiet. The fifth
    // sends nothing at all, so it is the first-response limit, lowered next, that ends it.
    connection.stall_ms = 200;
    ModelFailure stalled = send(connection, ask("x")).error();
    EXPECT_EQ(stalled.error, "StreamStalled");
    EXPECT_EQ(stalled.transport, ModelFailure::Transport::stalled);
    connection.first_response_ms = 200;
    ModelFailure late = send(connection, ask("x")).error();
    EXPECT_EQ(late.error, "Timeout");
    EXPECT_EQ(late.first_response_limit_ms, 200u);

    // Nothing is expected to listen on port 1, so the connection itself fails. All five answers
    // are spent by now, and the sends that follow need no server.
    connection.base_url = "http://127.0.0.1:1";
    EXPECT_EQ(send(connection, ask("x")).error().transport, ModelFailure::Transport::unreachable);
    Cancel cancel;
    // Cancelled before the call begins: this must win over the unreachable address that is still
    // set.
    cancel.request();
    EXPECT_EQ(send(connection, ask("x"), nullptr, cancel).error().error, "Cancelled");
    auto provider = make_connection_provider(connection);
    // Goes past send(), which would resolve a fitting credential. The provider itself has to turn
    // down one from another source.
    ResolvedCredential foreign{.source = CredentialSource::zelk_login, .token = Secret("t")};
    EXPECT_EQ(provider->send_chat(ask("x"), foreign, {}, {}).error().error,
              "ConfiguredProviderCredentialRequired");
}

TEST(Connection, AgentProgramsHearWhereTheyWorkAndWhatTheyMay) {
    ModelServer server(test::tiny_model);
    http::ServerRequest seen;
    // The handler keeps the request for the checks below and answers 400 with an empty object. The
    // outcome of these sends is ignored, since only the headers matter.
    server.serve("/k/secret/claude-code/v1/chat/completions",
                 [&](const http::ServerRequest& told, http::Responder& out) {
                     seen = told;
                     out.reply(400, {}, "{}");
                 });
    Connection connection = connection_to(server, Protocol::chat_completions);
    ModelRequest request = ask("x");
    request.folder = "/home/a b";
    request.permission_mode = PermissionMode::full_access;
    (void)send(connection, request);
    EXPECT_EQ(server.requests().back().http.header("x-zelk-folder"), "");  // nobody else's business
    connection.base_url = server.url("/k/secret/claude-code/v1");
    (void)send(connection, request);
    // The space in the folder's name is percent-encoded for the header, while the slashes stay.
    EXPECT_EQ(seen.header("x-zelk-folder"), "/home/a%20b");
    EXPECT_EQ(seen.header("x-zelk-permission-mode"), "full-access");
    {
        // While the variable is set, its value takes the place of the request's own full_access.
        // It is gone again at the end of the block.
        const test::TempEnvironment told{"ZELK_AGENT_PROGRAM_MODE", "auto"};  // whatever the run's own is
        (void)send(connection, request);
        EXPECT_EQ(seen.header("x-zelk-permission-mode"), "auto");
    }
    connection.base_url = "http://127.0.0.1:1/k/secret/claude-code/v1";
    // With the same path but nothing listening, the message names the connection by its id and
    // says how to start what is missing.
    EXPECT_EQ(send(connection, request).error().message, "local needs Zelk's window: zelk --gui");
}

TEST(Connection, ListsDescribedModelsFirst) {
    // One id that is also described, one given twice, a blank one and an entry that is no object.
    // Of these only "new" may be added, and once.
    std::string answer = R"({"data":[{"id":"b"},{"id":"new"},{"id":"new"},{"id":" "},7]})";
    int status = 200;
    ModelServer server(test::tiny_model);  // its threads use the two above
    server.serve("/v1/models",
                 [&](const http::ServerRequest&, http::Responder& out) { out.reply(status, {}, answer); });
    Connection connection = connection_to(server, Protocol::responses);
    connection.models = {{.model = "a", .context_window = 9}, {.model = "b"}};
    // Gives the ids in order, each followed by a space, so that one string shows order, duplicates
    // and omissions together.
    auto ids = [&] {
        connection.id += "x";  // the list of each serves for some minutes
        std::string all;
        auto models =
            make_connection_provider(connection)->load_models(*connection_credential(connection), {});
        for (const ModelInfo& model : *models) all += model.id + " ";
        return all;
    };
    // The server has a list to offer, but fetch_models is not set yet, so just the described
    // models appear.
    EXPECT_EQ(ids(), "a b ");
    connection.fetch_models = true;
    EXPECT_EQ(ids(), "a b new ");
    connection.model_defaults = config::ModelMetadata{.context_window = 7};  // of those the server adds, too
    connection.id += "x";
    // The added model comes last, so back() is "new", which has no description of its own and
    // takes the default window of 7.
    EXPECT_EQ(make_connection_provider(connection)
                  ->load_models(*connection_credential(connection), {})
                  ->back()
                  .context_window,
              7u);
    // From here on each way of failing must leave the described models standing: data that is no
    // array, a 404, and a server that never answers.
    answer = R"({"data":{}})";
    EXPECT_EQ(ids(), "a b ");
    status = 404;
    EXPECT_EQ(ids(), "a b ");
    // The listener is open but nobody replies on it, so a client can connect and then waits until
    // the 50 ms are over.
    const auto silent = http::Listener::open();
    connection.base_url = "http://127.0.0.1:" + std::to_string(silent->port());
    connection.first_response_ms = 50;
    EXPECT_EQ(ids(), "a b ");
}

// A token helper in its own temporary folder. Each run adds the line "run", four bytes with its
// newline, to a file, so the file's size divided by four is the number of runs.
class Helper {
public:
    explicit Helper(const std::string& script)
        : path_(
              folder_.write("helper", "#!/bin/sh\necho run >> " + folder_ / "runs" + "\n" + script + "\n")) {
        chmod(path_.c_str(), 0700);
    }
    std::vector<std::string> command() const { return {path_}; }
    size_t runs() const { return folder_.read("runs").size() / 4; }

private:
    // Declared before path_, whose initializer writes the script into this folder; members are
    // initialized in order of declaration.
    test::TempFolder folder_;
    std::string path_;
};

// Three callers start together and must share one run of the helper; the short sleep in the script
// gives them time to overlap. The server refuses the first run's token, and the next send must
// then fetch a new one.
TEST(CommandToken, OneRunServesAllUntilTheTokenIsRefused) {
    Helper helper(R"(sleep 0.1; echo '{"token":"t","headers":{"X-Own":"h"}}')");
    std::atomic<int> asked = 0;
    ModelServer server([&](const test::ModelRequest& request) -> test::ModelAnswer {
        ++asked;
        // Holds each answer until three requests have arrived. An early refusal would let a late
        // caller run the helper again, and the count of one would fail.
        EXPECT_TRUE(test::until([&] { return asked >= 3; }));  // none is refused before all have the token
        // While the helper has run once, its token is refused. The second run brings the count to
        // 2, and the same token is then accepted.
        if (request.http.header("X-Own") != "h" || helper.runs() == 1) return {.status = 401};
        return {.text = "in"};
    });
    Connection connection = connection_to(server, Protocol::chat_completions);
    connection.auth = Connection::Auth::command;
    connection.command = helper.command();
    {
        std::vector<Thread> callers;
        for (int i = 0; i < 3; ++i)
            callers.push_back(
                *Thread::start("caller", [&] { EXPECT_TRUE(send(connection, ask("x")).error().retry_now); }));
    }
    EXPECT_EQ(helper.runs(), 1u);
    auto answered = send(connection, ask("x"));
    ASSERT_TRUE(answered) << answered.error().error.name;
    EXPECT_EQ(helper.runs(), 2u);
}

TEST(CommandToken, SaysWhatIsWrongWithAHelper) {
    struct Case {
        std::string script, failure;
    };
    // Gives each case a connection digest of its own, so that a failure kept for one case is not
    // read as the next one's.
    uint8_t number = 0;
    // The first case shows what is quoted of the error output: its first line, trimmed of blanks
    // and the carriage return, without the second. The last has the shell kill itself, so there is
    // a signal in place of an exit status.
    for (const Case& c :
         {Case{"echo '  denied\r' >&2; echo more >&2; exit 2", "the helper exited with status 2: denied"},
          Case{"echo '[]'", "the helper did not print a valid token: NotAnObject"},
          Case{"echo '{\"token\":\"a b\"}'", "the helper did not print a valid token: BadToken"},
          Case{"echo '{\"token\":\"a\",\"expires_at\":0}'",
               "the helper did not print a valid token: BadExpiry"},
          Case{"echo '{\"token\":\"a\",\"headers\":{\"Authorization\":\"x\"}}'",
               "the helper did not print a valid token: BadHeaders"},
          Case{"yes | head -c 20000", "the helper printed more output than zelk reads"},
          Case{"kill -9 $$", "the helper was stopped by signal 9"}}) {
        Digest connection{++number};
        Helper helper(c.script);
        auto token = get_command_token(connection, helper.command(), {}, {});
        EXPECT_EQ(token.error().name, "HelperFailed");
        EXPECT_EQ(command_token_failure(connection), c.failure);
    }
    Helper slow("sleep 20");
    // A helper that outlasts the deadline gives Timeout and not HelperFailed: 50 ms against a
    // sleep of 20 seconds.
    EXPECT_EQ(get_command_token({99}, slow.command(), {}, Deadline::in_ms(50)).error().name, "Timeout");
}

}  // namespace
}  // namespace zelk::providers
