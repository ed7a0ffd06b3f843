/*
 * Tests the way from the text of the config files to what would be launched, and the edits made to
 * those files. Tests of loading hand texts straight to load_servers with a fixed set of variables,
 * so they need no config file on disk. Tests of editing go through real files in a temporary
 * folder, to which the fixture points ZELK_HOME and HOME. Many expectations compare the words a
 * person would read, so a change of wording in config_words.cpp shows up here.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/files/file.h"
#include "engine/extensions/mcp/config/config_edit.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/extensions/mcp/config/launch.h"
#include "tests/temp_folder.h"

namespace zelk::extensions::mcp {
namespace {

// The order of the members matters: folder_ comes first because the others build their paths from
// it, and the constructor's body runs once all of them are ready.
class McpConfig : public ::testing::Test {
protected:
    McpConfig() { ::mkdir(workspace_.c_str(), 0700); }

    // An empty string stands for a file that doesn't exist, not for an empty one. No mods are
    // given, and value() makes a failed load end the test, so this is only for texts that load.
    ServerSet load(const std::string& user, const std::string& project = {},
                   config::McpChoices choices = {}) {
        ConfigTexts texts{std::optional<std::string>(), std::optional<std::string>(), choices};
        if (!user.empty()) texts.user = std::optional(user);
        if (!project.empty()) texts.project = std::optional(project);
        return load_servers(texts, {}, variable).value();
    }
    // Stands in for the process environment, so results don't depend on the machine. EMPTY is set
    // but empty, LINES has a line break for the header check, and any other name, such as MISSING,
    // isn't set.
    static const char* variable(const char* name) {
        const std::string_view wanted = name;
        return wanted == "TOKEN" ? "abc" : wanted == "EMPTY" ? "" : wanted == "LINES" ? "a\nb" : nullptr;
    }
    static std::string words(const ServerSet& set) {
        std::string all;
        for (const ConfigProblem& problem : set.problems) all += describe(problem) + "\n";
        return all;
    }
    // The user's file, since ZELK_HOME is the "home" folder in here.
    std::string text() { return folder_.read("home/mcp.json"); }

    test::TempFolder folder_;
    std::string workspace_ = folder_ / "work";
    test::TempEnvironment home_{"ZELK_HOME", (folder_ / "home").c_str()},
        user_home_{"HOME", folder_.path().c_str()};
};

TEST_F(McpConfig, OneBadEntryHidesNoOther) {
    struct Case {
        std::string entry;
        std::string_view why;  // empty: it's good
    };
    // Some cases pin down what is passed over: a "url" of 5 does no harm beside a "command", nor
    // do "args" of 5 when "command" is a list. Others pin down case, as "HTTP" is refused while
    // the host LOCALHOST is fine. The url with both a password and a fragment shows which fault is
    // told first.
    for (const Case& c : {
             Case{R"({"command":"a","args":["b"],"restart_limit":1,"url":5,"type":"stdio"})", ""},
             Case{R"({"command":["a","b"],"args":5})", ""},
             Case{R"({"type":"http","url":"https://x.example:8443/mcp?a=1","headers":{"X":"${TOKEN}"}})", ""},
             Case{R"({"type":"http","url":"http://LOCALHOST:1/"})", ""},
             Case{R"({})", "it needs a \"command\""},
             Case{R"({"command":""})", ""},
             Case{R"({"command":[]})", "it needs a \"command\""},
             Case{R"([])", "it isn't a JSON object"},
             Case{R"({"url":"https://x.example"})", "add \"type\": \"http\""},
             Case{R"({"type":"HTTP","url":"https://x.example"})", "its \"type\""},
             Case{R"({"type":"http","url":"http://x.example"})", "plain http only for localhost"},
             Case{R"({"type":"http","url":"https://a:b@x.example#c"})", "a user name or password"},
             Case{R"({"type":"http","url":"https://x.example#c"})", "#fragment"},
             Case{R"({"type":"http","url":"https://x.example/ "})", "a space or control character"},
             Case{R"({"type":"http","url":"ftp://x.example"})", "must start with https://"},
             Case{R"({"type":"http","url":"https://x.example:"})", "its \"url\" isn't valid"},
             Case{R"({"type":"http","url":"https://x.example","headers":{"authorization":"a"}})",
                  "bearer_token_env"},
             Case{R"({"type":"http","url":"https://x.example","headers":{"a b":"a"}})", "zelk can't read it"},
             Case{R"({"type":"http","url":"https://x.example","header_env":{"A":"X","a":"Y"}})",
                  "its \"headers\""},
             Case{R"({"type":"http","url":"https://x.example","oauth":{"client_secret_env":"X"}})",
                  "its \"oauth\""},
             Case{R"({"command":"a","environment":null,"env":{"A":"B"}})", "its \"env\""},
             Case{R"({"command":"a","startup_timeout_ms":0})", "startup_timeout_ms"},
             Case{R"({"command":"a","restart_limit":1.5})", "restart_limit"},
             Case{R"({"command":"${MISSING:-x${"})", "a ${...} in it isn't valid"},
             Case{R"({"command":"a","args":["${MISSING}"]})",
                  "field argument requires environment variable 'MISSING'"},
             Case{R"({"command":"a","args":["${ghp_0123456789abcdef}"]})", "variable '[redacted]'"},
         }) {
        // The entry under test stands before a good one, so a reader that gave up at the first
        // fault would lose "second".
        const ServerSet set = load(R"({"mcp":{"first":)" + c.entry + R"(,"second":{"command":"b"}}})");
        ASSERT_EQ(set.servers.size(), c.why.empty() ? 2u : 1u) << c.entry << words(set);
        EXPECT_EQ(set.servers.back().name, "second");
        // An empty why is found in any text, so for good entries it is the count of servers above
        // that decides.
        EXPECT_NE(words(set).find(c.why), std::string::npos) << c.entry << words(set);
    }
    // The doubled backslash leaves the escape to the JSON parser, which makes it a right-to-left
    // override, a character that could make the name look like another.
    EXPECT_EQ(load("{\"mcp\":{\"a\\u202eb\":{\"command\":\"x\"}}}").servers.size(), 0u)
        << "a name that can't be shown";
}

TEST_F(McpConfig, AProjectsServersNeedAYes) {
    const std::string project = R"({"mcpServers":{"a":{"command":"${TOKEN}"},"b":{"command":"${TOKEN}"},
        "c":{"command":"${TOKEN}"},"mine":{"command":"theirs"}}})";
    // The choices are enabled, disabled and enable_all in turn: "b" stands in both lists to show
    // that the rejection wins, and "c" stands in neither.
    ServerSet set =
        load(R"({"mcpServers":{"mine":{"command":"ours"}}})", project, {{"a", "b"}, {"b"}, false});
    // The user's "mine" comes first, then "a", "b" and "c" of the project, whose own "mine" is
    // hidden. Rejected and undecided servers still count, as they stay in the list.
    ASSERT_EQ(set.servers.size(), 4u);
    EXPECT_EQ(set.servers[0].command[0], "ours");
    EXPECT_EQ(set.servers[1].command[0], "abc");
    EXPECT_EQ(set.servers[2].command[0], "${TOKEN}") << "no value of the environment before a yes";
    const auto entries = resolve_servers(set.servers, workspace_, variable);
    EXPECT_EQ(entries[1].held, Held::no);
    EXPECT_EQ(entries[2].held, Held::rejected);
    EXPECT_EQ(entries[3].held, Held::waiting_for_approval);
    // Waiting for a yes, the server has no command in its launch, so there is nothing to start by
    // mistake.
    EXPECT_TRUE(entries[3].launch.command.empty());

    // What was rejected isn't known: then nothing of the file counts.
    ConfigTexts texts{std::optional<std::string>(), std::optional(project),
                      zelk::fail("InvalidProjectMcpChoices")};
    EXPECT_TRUE(load_servers(texts)->servers.empty());
}

TEST_F(McpConfig, PutsValuesIn) {
    struct Case {
        std::string_view text, value;
    };
    // The cases cover a value amid other text, the escaped "$${", a default not needed, a variable
    // that is empty rather than unset, a default that is needed, one cut at the first "}", and a
    // lone "$".
    for (const Case& c : {Case{"Bearer ${TOKEN}", "Bearer abc"}, Case{"$${TOKEN}", "${TOKEN}"},
                          Case{"${TOKEN:-x}", "abc"}, Case{"${EMPTY:-x}", ""}, Case{"${MISSING:-x}", "x"},
                          Case{"${MISSING:-${B}}", "${B}"}, Case{"a$b", "a$b"}}) {
        const ServerSet set =
            load(R"({"mcp":{"a":{"command":"x","env":{"V":")" + std::string(c.text) + "\"}}}}");
        ASSERT_EQ(set.servers.size(), 1u) << c.text;
        EXPECT_EQ(set.servers[0].environment[0].value, c.value) << c.text;
    }
    // Each command has 614,400 bytes and all servers share 1,048,576. After "a", 434,176 are left,
    // too few for "b", so only "a" remains. The text itself is over the limit for files, but that
    // one applies when a file is read, not here.
    const std::string big(600 << 10, 'x');
    EXPECT_EQ(
        load(R"({"mcp":{"a":{"command":")" + big + R"("},"b":{"command":")" + big + "\"}}}").servers.size(),
        1u);
}

TEST_F(McpConfig, TellsOfServersThatStandWhereNobodyReads) {
    EXPECT_EQ(
        words(load(R"({"MCP_Servers":{"a":{"command":"x"}}})")),
        "$ZELK_HOME/mcp.json: the key \"MCP_Servers\" looks like a misspelling of \"mcpServers\", so zelk "
        "doesn't read it. Move its servers into \"mcpServers\", then delete \"MCP_Servers\".\n");
    // Here "mcp" is present though empty, so it is the one read and "a" is told as ignored.
    EXPECT_NE(words(load(R"({"mcp":{},"mcpServers":{"a":{"command":"x"}}})")).find("merge them into one"),
              std::string::npos);
    // A key that is merely called "servers" and holds a string gives no warning.
    EXPECT_EQ(words(load(R"({"servers":{"a":"b"}})")), "");
}

TEST_F(McpConfig, ResolvesWhatWillRun) {
    const ServerSet set = load(R"x({"mcp":{
        "tool":{"command":"npx","args":["it's"],"env":{"A":"()"}},
        "web":{"type":"http","url":"https://x.example/mcp","bearer_token_env":"TOKEN","operation_timeout_ms":1000},
        "lines":{"type":"http","url":"https://x.example/mcp","bearer_token_env":"LINES"},
        "unset":{"type":"http","url":"https://x.example/mcp","header_env":{"X":"MISSING"}},
        "old":{"type":"sse","url":"https://x.example/mcp"},
        "off":{"command":"x","enabled":false}}})x");
    auto entries = resolve_servers(set.servers, workspace_, variable);
    ASSERT_EQ(entries.size(), 6u);
    // The target is quoted as for a shell: the quote is closed, an escaped one follows, and it is
    // opened again, which gives 'it'\''s'.
    EXPECT_EQ(entries[0].target, "npx 'it'\\''s'");
    EXPECT_TRUE(entries[0].shared);
    // HOME points to folder_ itself, so this shows that a server of the user's file starts there
    // and not in the workspace.
    EXPECT_EQ(entries[0].launch.folder, folder_.path());
    EXPECT_EQ(entries[0].launch.environment, (std::map<std::string, std::string>{{"A", "()"}}));
    EXPECT_EQ(entries[1].launch.headers, (std::vector<NameValue>{{"Authorization", "Bearer abc"}}));
    EXPECT_EQ(entries[1].launch.hard_ms, 600'000u);
    // The words name the variable and keep its value out.
    EXPECT_EQ(words_for_held(entries[2]),
              "LINES holds a line break or another character a header can't carry");
    EXPECT_EQ(words_for_held(entries[3]), "MISSING is not set");
    EXPECT_EQ(words_for_held(entries[4]), "HTTP+SSE servers are not supported");
    EXPECT_EQ(words_for_held(entries[5]), "the server is disabled");

    // The copy gives the same key, so the key rests on the content. Then only the words of the
    // command change, and that alone must give another key.
    Launch other = entries[0].launch;
    EXPECT_EQ(launch_key(other), launch_key(entries[0].launch));
    other.command = {"npx i", "t's"};
    EXPECT_NE(launch_key(other), launch_key(entries[0].launch));
}

TEST_F(McpConfig, EditsKeepWhatTheAuthorWrote) {
    const ConfigFile user = user_config_file();
    // "A" is given twice, and the later value must stand, once. There was no file before, so the
    // text below also shows the layout zelk gives a new one.
    EXPECT_EQ(
        add_server(user, {.name = "files", .command = {"npx", "x"}, .environment = {{"A", "1"}, {"A", "2"}}})
            .value(),
        std::nullopt);
    EXPECT_EQ(
        text(),
        "{\n  \"mcpServers\": {\n    \"files\": {\n      \"command\": \"npx\",\n      \"args\": [\n        "
        "\"x\"\n      ],\n      \"env\": {\n        \"A\": \"2\"\n      }\n    }\n  }\n}\n");
    EXPECT_EQ(add_server(user, {.name = "files", .command = {"y"}}).error(), "Exists");

    // The 1.50 would turn into 1.5 if the file were parsed and written anew, and the uneven
    // spacing would be lost. The new entry must also join the "mcp" that is there and not open an
    // "mcpServers" beside it.
    folder_.write("home/mcp.json",
                  "{ \"n\": 1.50, \"mcp\": {\"a\": {\"type\":\"http\",\"url\":\"https://x.example\"}} }");
    EXPECT_TRUE(add_server(user, {.name = "b", .url = "https://y.example"}));
    EXPECT_EQ(text(),
              "{ \"n\": 1.50, \"mcp\": {\"a\": {\"type\":\"http\",\"url\":\"https://x.example\"},\"b\": "
              "{\"type\":\"http\",\"url\":\"https://y.example\"}} }");
    auto removed = remove_server(user, "a");
    ASSERT_TRUE(removed);
    EXPECT_EQ(removed->url, "https://x.example");
    EXPECT_FALSE(*has_server(user, "a"));

    // A refusal isn't an error: the Result holds a value, and inside it stands the Refusal. Both
    // layers are checked before the words are taken, and the file must be the same as before.
    const std::string before = text();
    auto refused = add_server(user, {.name = "c", .url = "http://y.example"});
    ASSERT_TRUE(refused && *refused);
    EXPECT_EQ(words_for(**refused),
              "zelk uses plain http only for localhost, 127.0.0.1 and [::1]; use https");
    EXPECT_EQ(text(), before);
    EXPECT_TRUE(add_server(user, {.name = "d", .command = {"${NOT_SET}"}})) << "it may be set when it runs";
}

TEST_F(McpConfig, EditsRefuseWhatTheyCouldHarm) {
    const ConfigFile user = user_config_file(), project = project_config_file(workspace_);
    const NewServer server{.name = "a", .command = {"x"}};
    struct Case {
        std::string text;
        std::string_view error;
    };
    // Each text must come out unchanged, byte for byte. The last has 65 nested arrays, one more
    // than the 64 levels allowed, and is told as TooDeep though its root isn't an object either.
    for (const Case& c :
         {Case{"{\"a\":1,\"a\":2}", "Unreadable"}, Case{"{", "Unreadable"}, Case{"[]", "NotAnObject"},
          Case{R"({"mcp":{},"mcpServers":{}})", "BothKeys"}, Case{R"({"mcp":[]})", "NotAnObject"},
          Case{std::string(65, '[') + std::string(65, ']'), "TooDeep"}}) {
        folder_.write("home/mcp.json", c.text);
        EXPECT_EQ(add_server(user, server).error(), c.error) << c.text;
        EXPECT_EQ(text(), c.text);
    }
    // The target holds "{}", which could be edited if it were a plain file at that path, so the
    // link alone is the reason to refuse. The target must stay as it was.
    folder_.write("real.json", "{}");
    ASSERT_EQ(::symlink((folder_ / "real.json").c_str(), project.path.c_str()), 0);
    EXPECT_EQ(add_server(project, server).error(), "Linked");
    EXPECT_EQ(words_for_file_error("Linked", project.path), "it's a link to " + folder_ / "real.json" +
                                                                ", and zelk edits only a plain file; edit " +
                                                                folder_ / "real.json");
    EXPECT_EQ(folder_.read("real.json"), "{}");
}

}  // namespace
}  // namespace zelk::extensions::mcp
