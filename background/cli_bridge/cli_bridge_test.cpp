/*
 * Runs a real bridge against shell scripts that pose as agent programs and checks what an HTTP
 * client gets. The fixture points HOME and PATH to a temporary folder, installs scripts in its
 * bin, and has the bridge listen on a free port; requests then go over the loopback address.
 * Scripts leave their arguments, input or child's process number in files of that folder, where
 * the tests read them once the answer is there. The last two tests need no bridge and check
 * version order and folder trust alone.
 */
#include "background/cli_bridge/cli_bridge.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include <filesystem>

#include "background/engine/engine_files.h"
#include "base/net/http_client.h"
#include "base/sync/thread.h"
#include "tests/temp_folder.h"
#include "tests/until.h"

namespace zelk::background {
namespace {

using std::chrono::milliseconds;

// Text that is no JSON fails the test but doesn't end it: the caller goes on with an empty
// document.
json::Document parsed(std::string text) {
    auto document = json::Document::parse(std::move(text));
    EXPECT_TRUE(document);
    return document ? std::move(*document) : json::Document();
}

// Programs of one's own in front of a bridge on free ports.
class BridgeTest : public testing::Test {
protected:
    // Takes a script without its first line. A later call with the same name replaces the program,
    // also while the bridge runs. The assertion leaves only this function, not the test.
    void install(const std::string& name, const std::string& script) {
        const std::string path = home.write("bin/" + name, "#!/bin/sh\n" + script);
        ASSERT_EQ(::chmod(path.c_str(), 0700), 0);
    }
    void start() { bridge->start(); }

    std::expected<http::Response, http::Failure> send(std::string_view method, std::string_view target,
                                                      std::string_view body = {}, http::Headers headers = {},
                                                      const Cancel& cancel = Cancel::never(),
                                                      const http::BodySink* sink = nullptr) {
        http::Request request;
        request.method = method;
        request.url = *Url::parse("http://127.0.0.1:" + std::to_string(bridge->port()) + std::string(target));
        request.headers = std::move(headers);
        request.body = body;
        return http::Client::shared().send(request, cancel, sink);
    }
    // Keeps only the path of the base URL, secret included, as send() puts the address in front
    // itself. The bridge must run: before start() the URL is empty.
    std::string below(CliKind kind, std::string_view rest) {
        return Url::parse(bridge->base_url(kind))->target + std::string(rest);
    }
    // The answer to a turn of one's own, as the engine asks for it.
    std::string ask(CliKind kind, const std::string& more = R"(,"stream":true)",
                    const std::string& mode = "auto") {
        // What more holds is pasted in behind the messages, so it begins with a comma or is empty.
        const std::string body =
            R"({"model":"sonnet","tools":[{}],"messages":[{"role":"user","content":"hi"}])" + more + "}";
        auto answer = send("POST", below(kind, "/chat/completions"), body,
                           {{"x-zelk-folder", home / "work"}, {"x-zelk-permission-mode", mode}});
        // A failed request gives the failure's name in place of a body, which then shows in the
        // failed expectation.
        return answer ? answer->body : std::string(answer.error().error.name);
    }

    // Members are destroyed in reverse: the bridge ends its programs while the variables and the
    // folder are still there.
    test::TempFolder home;
    test::TempEnvironment home_variable{"HOME", home.path().c_str()}, state{"ZELK_HOME", nullptr},
        path{"PATH", (home / "bin" + ":/usr/bin:/bin").c_str()};
    std::unique_ptr<CliBridge> bridge = std::make_unique<CliBridge>(CliBridge::Setup{.ports = {0}});
    const std::string work = home.write("work/notes.txt", "milk\n");
};

// A request with the secret is answered unless a header gives away a browser or a foreign host;
// these get 403, as does a path without the right secret.
TEST_F(BridgeTest, AnswersOnlyWhoKnowsTheSecretAndIsNoBrowser) {
    start();
    const std::string ping = Url::parse(bridge->base_url(CliKind::claude_code))->target;
    const std::string own = ping.substr(0, ping.find("/claude-code"));
    EXPECT_EQ(send("GET", own + "/ping")->body, R"({"service":"zelk-cli-bridge"})");
    EXPECT_EQ(send("GET", own + "/v1/models?x=1")->status, 200);
    EXPECT_EQ(send("POST", own + "/ping")->status, 404);

    constexpr std::string_view kOnlyZelk = "This address only answers Zelk.", kOutdated = "is out of date";
    const std::string large(20 << 20, 'x');
    struct Case {
        std::string target;
        http::Headers headers;
        std::string_view words;
    };
    // An empty sec-fetch-mode is refused as well: that the header is there decides, not its value.
    // A Host with the right address but an empty port doesn't pass either.
    const Case cases[] = {{own + "/ping", {{"Origin", "http://evil.example"}}, kOnlyZelk},
                          {own + "/ping", {{"sec-fetch-mode", ""}}, kOnlyZelk},
                          {own + "/ping", {{"Host", "evil.example"}}, kOnlyZelk},
                          {own + "/ping", {{"Host", "127.0.0.1:"}}, kOnlyZelk},
                          {"/k/" + std::string(48, '0') + "/ping", {}, kOutdated},
                          {own, {}, kOutdated},
                          {"/", {}, kOutdated}};
    for (const Case& each : cases) {
        // A large body isn't read before that, and its sender still hears why.
        auto refused = send("POST", each.target, large, each.headers);
        ASSERT_TRUE(refused) << each.target << refused.error().error.name;
        EXPECT_EQ(refused->status, 403);
        EXPECT_TRUE(refused->body.contains(each.words)) << refused->body;
    }
    EXPECT_EQ(send("POST", own + "/chat/completions", std::string((48 << 20) + 1, 'x'))->status, 413);
}

// The script stores its environment, folder, arguments and input, then plays a whole turn. Message
// m1 arrives in deltas and again complete, yet its text must show once; m9 belongs to a helper and
// must not show; the result repeats m2 and adds nothing.
TEST_F(BridgeTest, StreamsWhatTheProgramDoes) {
    install("claude", R"(printf '%s\n' "$AI_AGENT" "$PWD" "$@" > "$HOME/seen"; cat > "$HOME/prompt"
cat <<'END'
{"type":"system","subtype":"init"}
{"type":"stream_event","event":{"type":"message_start","message":{"id":"m1","usage":{"input_tokens":5,"cache_read_input_tokens":100,"output_tokens":1}}}}
{"type":"stream_event","event":{"type":"content_block_delta","delta":{"thinking":"Hm."}}}
{"type":"stream_event","event":{"type":"content_block_delta","delta":{"text":"Hel"}}}
{"type":"stream_event","event":{"type":"content_block_delta","delta":{"text":"lo"}}}
{"type":"assistant","message":{"id":"m1","content":[{"type":"text","text":"Hello"},{"type":"tool_use","name":"mcp__files__read","input":{"file_path":"a  b"}}]}}
{"type":"user","message":{"content":[{"type":"tool_result","is_error":true,"content":"\nno such file\nmore"}]}}
{"type":"assistant","parent_tool_use_id":"t","message":{"id":"m9","content":[{"type":"text","text":"not mine"}]}}
{"type":"assistant","message":{"id":"m2","content":[{"type":"text","text":"Done."}]}}
{"type":"result","subtype":"success","result":"Done.","usage":{"input_tokens":9,"output_tokens":7}}
END)");
    start();
    const std::string answer =
        ask(CliKind::claude_code,
            R"(,"stream":true,"stream_options":{"include_usage":true},"reasoning_effort":"high")");
    std::string text, thoughts;
    uint64_t tokens = 0;
    // Each event is one line. at + 6 skips "data: " and lands on the brace; the closing [DONE] has
    // no brace and isn't found.
    for (size_t at = 0; (at = answer.find("data: {", at)) != answer.npos; ++at) {
        const json::Document event = parsed(answer.substr(at + 6, answer.find('\n', at) - at - 6));
        text += event["choices"][0]["delta"]["content"].text();
        thoughts += event["choices"][0]["delta"]["reasoning_content"].text();
        tokens = event["usage"]["total_tokens"].unsigned_().value_or(tokens);
    }
    EXPECT_EQ(text, "Hello\n\nDone.");
    EXPECT_EQ(thoughts, "Hm.\nClaude Code · files read a b\n  failed: no such file\n");
    // The first usage gives 5 + 100 prompt tokens, the result the larger completion, 7 instead of
    // 1: 105 + 7 = 112. The 9 of the result doesn't count.
    EXPECT_EQ(tokens, 112u);
    EXPECT_TRUE(answer.ends_with("data: [DONE]\n\n"));
    EXPECT_EQ(home.read("seen"),
              "zelk\n" + home / "work" +
                  "\n-p\n--input-format\nstream-json\n--output-format\nstream-json\n--verbose\n"
                  "--include-partial-messages\n--no-session-persistence\n--permission-mode\nauto\n"
                  "--setting-sources\nuser\n--model\nsonnet\n--effort\nhigh\n");
    // The raw string holds a backslash and an n, not a line break: the program gets its prompt as
    // JSON.
    EXPECT_TRUE(home.read("prompt").contains(R"([The user, now]\nhi"}]}})")) << home.read("prompt");
}

// Failures before the first piece of an answer come as a JSON error with a code, even though a
// stream was asked for.
TEST_F(BridgeTest, SaysWhyThereIsNoAnswer) {
    struct Case {
        std::string_view script, code, words;
    };
    // The fourth script leaves a child that holds its output open for 60 seconds, and the last
    // prints 40 million bytes without a line feed. Neither may keep the bridge from an answer.
    const Case cases[] = {
        {"echo 'Error: Not logged in' >&2; exit 1", "cli_not_signed_in", "Run `claude` once"},
        {R"(echo '{"type":"result","is_error":true,"result":"You hit your limit until 3pm"}')",
         "cli_usage_limit", "until 3pm"},
        {"echo plain words; echo more", "cli_failed", "plain words more"},
        {"sleep 60 & echo left a server running", "cli_failed", "left a server running"},
        {R"(echo '{"type":"result","result":""}')", "cli_failed", "without an answer"},
        {"exec head -c 40000000 /dev/zero", "cli_failed", "without an answer"}};
    start();
    for (const Case& each : cases) {
        install("claude", std::string(each.script));
        const json::Document answer = parsed(ask(CliKind::claude_code));
        EXPECT_EQ(answer["error"]["code"].text(), each.code) << each.script << answer.text();
        EXPECT_TRUE(answer["error"]["message"].text().contains(each.words)) << answer.text();
    }
    std::filesystem::remove(home / "bin/claude");
    EXPECT_TRUE(ask(CliKind::claude_code).contains("isn't installed on this computer"));
    // What fails amid an answer is told in it.
    install("claude", R"(echo '{"type":"assistant","message":{"content":[{"type":"text","text":"I"}]}}')");
    // Text was already streamed when the program ended without a result, so the failure arrives as
    // reasoning; the missing [DONE] tells the client that the answer is not whole.
    const std::string broken = ask(CliKind::claude_code);
    EXPECT_TRUE(broken.contains(R"("reasoning_content":"\nClaude Code stopped)")) << broken;
    EXPECT_FALSE(broken.contains("[DONE]"));
}

// A program that hangs is given up whether it printed nothing or only a line that means nothing to
// the bridge.
TEST_F(BridgeTest, WaitsForNoProgramThatSaysNothing) {
    constexpr milliseconds kShort{100};
    bridge =
        std::make_unique<CliBridge>(CliBridge::Setup{.ports = {0}, .patience = {kShort, kShort, kShort}});
    start();
    for (const char* script : {R"(echo '{"step":"somebody elses"}'; exec sleep 60)", "exec sleep 60"}) {
        install("claude", script);
        const json::Document answer = parsed(ask(CliKind::claude_code));
        EXPECT_EQ(answer["error"]["code"].text(), "cli_timeout") << script << answer.text();
        EXPECT_TRUE(answer["error"]["message"].text().contains("said nothing for 1 minutes"))
            << answer.text();
    }
}

// The shell ignores SIGTERM and has a child in the background, so that signal to the shell alone
// would end neither. The child's number is written before the first event, so the file is there
// once the event arrives.
TEST_F(BridgeTest, EndsTheProgramAndItsChildrenWithTheClient) {
    install("claude", R"(sleep 300 & echo $! > "$HOME/child"; trap '' TERM
echo '{"type":"stream_event","event":{"type":"content_block_delta","delta":{"text":"x"}}}'; while :; do sleep 0.05; done)");
    start();
    const Cancel gone;
    // The client leaves by refusing the first piece; gone is never cancelled.
    const http::BodySink sink{.head = {}, .data = [&](std::string_view) { return false; }};
    (void)send("POST", below(CliKind::claude_code, "/chat/completions"),
               R"({"model":"sonnet","stream":true,"messages":[{"content":"hi"}]})", {}, gone, &sink);
    const pid_t child = std::stoi(home.read("child"));
    EXPECT_TRUE(test::ends(child));
}

// The help text offers --no-server but not --effort: the first must be passed, the second must
// not, although the request names an effort. Of what models prints, the lines that have spaces
// where the id belongs are dropped.
TEST_F(BridgeTest, SpeaksWithAntigravityAsItsVersionCan) {
    constexpr std::string_view kProgram = R"SH(case "$1" in
--help) echo " --input-format X  --no-server";;
models) printf 'Fetching models\ngem-pro\tGem Pro\nplain\nnot a model\n';;
*) printf '%s\n' "$@" > "$HOME/seen"; cat > "$HOME/prompt"; cat "$(grep -o '/[^ ]*image-1.png' "$HOME/prompt")" > "$HOME/image"
echo 'Permission denied: rm' >&2
cat <<'END'
{"event":"step_update","step_update":{"conversation_id":"c","step_index":1,"step_type":"tool","parameters":{}}}
{"event":"step_update","step_update":{"conversation_id":"c","step_index":1,"step_type":"tool","state":"DONE","parameters":{"CommandLine":"ls"},"tool_info":{"name":"run","error":{"message":"bad"}}}}
{"event":"step_update","step_update":{"conversation_id":"c","step_index":2,"step_type":"agent_response","text_delta":"Hi"}}
{"event":"step_update","step_update":{"conversation_id":"c","step_index":2,"step_type":"agent_response","state":"DONE","text_delta":"Hi"}}
{"event":"result","result":{"status":"SUCCESS","response":"Hi"}}
END
;; esac)SH";
    install("agy", std::string(kProgram));
    start();
    const std::string listed = send("GET", below(CliKind::antigravity, "/models"))->body;
    EXPECT_TRUE(listed.contains(
        R"("data":[{"id":"gem-pro","object":"model","name":"Gem Pro","owned_by":"antigravity"},{"id":"plain")"))
        << listed;
    EXPECT_FALSE(listed.contains("not a"));

    auto answer =
        send("POST", below(CliKind::antigravity, "/chat/completions"),
             R"({"model":"gem-pro-high","reasoning_effort":"low","messages":[{"role":"user","content":[)"
             R"({"type":"text","text":"look"},{"image_url":{"url":"data:image/png;base64,UE5H"}}]}]})",
             {{"x-zelk-permission-mode", "ask"}});
    const json::Document whole = parsed(answer->body);
    EXPECT_EQ(whole["choices"][0]["message"]["content"].text(), "Hi") << answer->body;
    // UE5H is base64 for PNG: the script copied the file whose path it found in its prompt.
    EXPECT_EQ(home.read("image"), "PNG");
    const std::string seen = home.read("seen");
    EXPECT_TRUE(
        seen.contains("--settings\n{\"agentMode\":\"\"}\n--no-server\n--model\ngem-pro-high\n--add-dir\n"))
        << seen;
    EXPECT_FALSE(seen.contains("--effort"));
    // Takes four characters for /tmp, ten for /zelk-cli- and sixteen behind them, so the folder
    // must lie in /tmp or under a name as short.
    const std::string images = seen.substr(seen.rfind("/zelk-cli-") - 4, 30);
    EXPECT_TRUE(test::until([&] { return !std::filesystem::exists(images); })) << images;

    const std::string streamed = ask(CliKind::antigravity, R"(,"stream":true)", "ask");
    EXPECT_TRUE(streamed.contains(R"(\nAntigravity · run ls\n)")) << streamed;
    EXPECT_TRUE(streamed.contains("failed: bad"));
    EXPECT_TRUE(streamed.contains("wasn't allowed to do this: Permission denied: rm. Zelk is set to Ask"));

    install("agy", "echo ' --old'");
    CliBridge fresh{{.ports = {0}}};
    EXPECT_EQ(fresh.programs().probe_agy_help(home / "bin/agy").error().code, "cli_outdated");
}

// Two bridges stand for two windows. The first one writes its address to the settings; the second
// leaves it alone while it answers, and serves that very address once the first is gone.
TEST_F(BridgeTest, TakesTheAddressOfAWindowThatIsGone) {
    home.write(".zelk/settings.json", R"({"providers":{"claude-code":{"protocol":"openai-chat-completions",)"
                                      R"("auth":{"type":"none"},"base_url":"http://127.0.0.1:1/old"}}})");
    auto address = [] {
        const json::Document settings = read_engine_settings();
        return std::string(settings["providers"]["claude-code"]["base_url"].text());
    };
    auto other = std::make_unique<CliBridge>(CliBridge::Setup{.ports = {0}});
    other->start();
    const std::string old = address();
    EXPECT_EQ(old, other->base_url(CliKind::claude_code));
    start();
    EXPECT_EQ(address(), old);  // it answers
    // While the other bridge lives this must change nothing; only the call after reset() has an
    // address to take.
    bridge->take_over("claude-code");
    other.reset();
    bridge->take_over("claude-code");
    EXPECT_EQ(address(), old);  // engines that run know it
    http::Request request;
    request.url = *Url::parse(old + "/models");
    EXPECT_EQ(http::Client::shared().send(request, Cancel::never())->status, 200);
}

TEST(AgentPrograms, NewerVersionsComeFirst) {
    using Key = std::vector<uint32_t>;
    EXPECT_EQ(version_key_of_name("/x/v18.2.0"), (Key{18, 2, 0}));
    EXPECT_EQ(version_key_of_name("lts"), Key{0});
    // Numbers are compared, not characters: as text, v9 would come after v18.
    EXPECT_GT(version_key_of_name("v18.2.0"), version_key_of_name("v9.11.2"));
}

TEST(FolderTrust, CountsForTheWholeRepository) {
    const test::TempFolder home;
    home.write("repo/.git/HEAD", "");
    home.write("repo/src/a", "");
    // The entry is for repo/, with a slash at its end, and covers src below it but not the folder
    // above. The string "true" is no consent; only the boolean counts.
    const json::Document config =
        parsed(R"({"projects":{")" + home / "repo/" +
               R"(":{"hasTrustDialogAccepted":true},"/x":{"hasTrustDialogAccepted":"true"}}})");
    EXPECT_TRUE(is_folder_trusted(home / "repo/src", config.root()));
    EXPECT_FALSE(is_folder_trusted(home.path(), config.root()));
    EXPECT_FALSE(is_folder_trusted("/x", config.root()));
}

}  // namespace
}  // namespace zelk::background
