/*
 * Feeds JSON argument strings to read_request and with_command_in_place and compares what comes
 * out. The first test takes shapes that can be understood and expects a Request, a rewritten text
 * or nothing. The second takes arguments that are refused and expects the list of problems and
 * retry_with as raw JSON, so wording and the order of entries and keys all count.
 */
#include "engine/tools/shell/arguments.h"

#include <gtest/gtest.h>

#include "base/json/json.h"

namespace zelk::tools::shell {
namespace {

TEST(ShellArguments, AreReadInTheShapesThatModelsSend) {
    // A dash in the third place means that no folder came out; the text "null" counts as none too.
    // An action that is no known word, such as git status -s, becomes the command, but execute
    // beside a command leaves that command in force.
    for (auto [arguments, command, cwd] : {
             std::tuple{R"({"action":"run","command":"ls","tty":null,"cwd":"null"})", "ls", "-"},
             std::tuple{R"({"command":"ls"})", "ls", "-"},
             std::tuple{R"({"action":"execute","command":"ls","workdir":"src"})", "ls", "src"},
             std::tuple{R"({"action":"git status -s"})", "git status -s", "-"},
             std::tuple{R"({"action":"run","command":["/usr/bin/BASH","-lc","a | b"]})", "a | b", "-"},
             std::tuple{R"({"action":"run","command":["ls","-la"],"session_id":"","force":false})", "ls -la",
                        "-"},
         }) {
        auto read = read_request(arguments, true);
        auto* request = std::get_if<Request>(&read);
        ASSERT_TRUE(request) << std::get<std::string>(read);
        EXPECT_EQ(request->command, command) << arguments;
        EXPECT_EQ(request->cwd.value_or("-"), cwd) << arguments;
        EXPECT_EQ(request->yield_time_ms, 30'000u);
    }
    EXPECT_EQ(with_command_in_place(R"({"action":"git status -s"})"),
              R"({"action":"run","command":"git status -s"})");
    EXPECT_EQ(with_command_in_place(R"({"action":"run","command":["ls","-la"]})"),
              R"({"action":"run","command":"ls -la"})");
    // The command is already in its own field, though the action is missing, so there is nothing
    // to rewrite.
    EXPECT_FALSE(with_command_in_place(R"({"command":"ls"})"));
    // A wait sent as text is read here and cut from 999999 to 300000, and 2e3 counts as the whole
    // number 2000.
    auto read =
        read_request(R"({"action":"run","command":"x","yield_time_ms":"999999","timeout_ms":2e3})", true);
    EXPECT_EQ(std::get<Request>(read).yield_time_ms, 300'000u);
    EXPECT_EQ(std::get<Request>(read).timeout_ms, 2000u);
}

TEST(ShellArguments, SayWhatIsWrongAndHowToSendThemAnew) {
    struct Case {
        const char *arguments, *problems, *retry;  // no retry: something would have to be guessed
    };
    for (const Case& c : {
             Case{"[]", R"(["Shell arguments must be one bounded object."])", ""},
             Case{R"({"request":{"action":"run","command":"ls"},"timeout_ms":"50"})",
                  R"(["Put the action fields at the top level; shell takes no request wrapper.",)"
                  R"("timeout_ms must be an integer."])",
                  R"({"action":"run","command":"ls","timeout_ms":50})"},
             Case{R"({"action":"run","command":"ls","zeta":1,"alpha":null})",
                  R"(["alpha is not accepted for run.","zeta is not accepted for run."])", ""},
             Case{R"({"action":"stop","session_id":"shell-1","command":"ls"})",
                  R"(["command is not accepted for stop."])", ""},
             Case{R"({"action":"interact"})", R"(["session_id is required for interact."])", ""},
             Case{R"({"action":"run","command":"ls","timeout_ms":0})",
                  R"(["timeout_ms must be at least 1; choose the intended deadline."])", ""},
             Case{R"({"action":"run","command":7})", R"(["command must be a string."])", ""},
         }) {
        auto read = read_request(c.arguments, true);
        ASSERT_TRUE(std::holds_alternative<std::string>(read)) << c.arguments;
        auto refusal = json::Document::parse(std::get<std::string>(read)).value();
        EXPECT_EQ(refusal["error"]["problems"].raw(), c.problems);
        // A missing retry_with compares as empty text, so the cases with an empty third field also
        // prove that no repaired arguments are offered.
        EXPECT_EQ(refusal["error"]["retry_with"] ? refusal["error"]["retry_with"].raw() : "", c.retry);
    }
}

}  // namespace
}  // namespace zelk::tools::shell
