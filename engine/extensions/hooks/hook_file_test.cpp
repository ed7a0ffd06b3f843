/*
 * Feeds small JSON texts to parse_hook_file and checks what comes back: the hooks that stay, the
 * first problem with its place, and the digest over them. Nothing is read from disk, so each test
 * holds for the text, the source and the workspace alone. The digest tests go through the parser,
 * too: two texts count as the same hook when digest_of_hooks gives the same value for what was
 * parsed from them.
 */
#include "engine/extensions/hooks/hook_file.h"

#include <gtest/gtest.h>

namespace zelk::extensions {
namespace {

std::string file_with(std::string_view hook, std::string_view matcher = "") {
    return R"({"hooks":{"PreToolUse":[{"matcher":")" + std::string(matcher) + R"(","hooks":[)" +
           std::string(hook) + "]}]}}";
}

// What is wrong costs its own place, and is told there.
TEST(HookFile, TellsWhatItCantUse) {
    struct Case {
        // `problem` is the start of "path: message" for the first problem. One that concerns the
        // whole file has an empty path, so its text starts with the colon.
        std::string text, problem;
        // 0 where the problem costs the hook, 1 where one hook stays in spite of it: a timeout of
        // 900 is cut to 600, but of two equal hooks the second is dropped.
        size_t hooks = 0;
    };
    const std::string good = R"({"type":"command","command":"a"})", handler = "hooks.PreToolUse[0].hooks[0]";
    for (const Case& c : std::vector<Case>{
             {"{}", ""},
             {"{\"hooks\":", ": not valid JSON: line 1, column 10: "},
             {"[]", ": the file must hold a JSON object"},
             {R"({"hooks":{"TurnEnd":[]},"more":1})", "hooks.TurnEnd: unknown event \"TurnEnd\""},
             {R"({"hooks":{"Stop":[{"matcher":"x","hooks":[)" + good + "]}]}}",
              "hooks.Stop[0]: Stop has no matcher; this matcher is ignored", 1},
             {file_with(good, "(a"), "hooks.PreToolUse[0]: matcher \"(a\" is not valid"},
             {file_with(good + "," + good), "hooks.PreToolUse[0].hooks[1]: id ", 1},
             {file_with(good, "a\\u0000b"), "hooks.PreToolUse[0]: matcher holds a NUL character"},
             {file_with(R"({"type":"command","command":["a","b\u0000c"]})"),
              handler + ": command holds a NUL character"},
             {file_with(R"({"type":"http","url":"x"})"), handler + ": type \"http\" is not supported yet"},
             {file_with(R"({"type":"command","command":["a"],"args":["b"]})"),
              handler + ": args needs a command string"},
             {file_with(R"({"type":"command","command":"a","timeout":900})"),
              handler + ": timeout is above 600 seconds; zelk uses 600", 1},
             {file_with(R"({"type":"command","command":"a","on_failure":"block","onFailure":"proceed"})"),
              handler + ": on_failure and onFailure disagree"},
             {file_with(R"({"type":"command","command":"a","async":true})"), handler + ": async hooks", 1}}) {
        const ParsedHookFile file = parse_hook_file(c.text, HookSource::workspace, {});
        EXPECT_EQ(file.hooks.size(), c.hooks) << c.text;
        const std::string first =
            file.problems.empty() ? "" : file.problems[0].path + ": " + file.problems[0].message;
        EXPECT_TRUE(first.starts_with(c.problem)) << c.text << "\n" << first;
        // Needed besides the check above, since every text starts with "": without it, a case that
        // expects no problem would pass with one.
        EXPECT_EQ(file.problems.empty(), c.problem.empty()) << first;
    }
    std::string many;
    // The number makes each command different. Equal ones would clash by id, as in the table
    // above, and add problems of their own.
    for (int i = 0; i < 300; ++i)
        many += (i ? "," : "") + (R"({"type":"command","command":")" + std::to_string(i)) + "\"}";
    const ParsedHookFile file = parse_hook_file(file_with(many), HookSource::workspace, {});
    EXPECT_EQ(file.hooks.size(), 256u);
    // One problem stands for all 44 hooks past the limit, not one for each.
    ASSERT_EQ(file.problems.size(), 1u);
    EXPECT_TRUE(file.problems[0].message.ends_with("zelk reads the first 256"));
}

// An approval holds for all that a hook does, and for nothing else.
TEST(HookFile, TellsAnotherHookByItsDigest) {
    auto digest = [](std::string_view hook, std::string_view matcher = "") {
        return digest_of_hooks(parse_hook_file(file_with(hook, matcher), HookSource::workspace, {}).hooks,
                               HookSource::workspace);
    };
    const Digest before = digest(R"({"type":"command","command":"a b"})");
    // Neither the order of the keys nor the status message changes what runs.
    EXPECT_EQ(digest(R"({"command":"a b","type":"command","statusMessage":"…"})"), before);
    // One line for the shell is not the same as a list of two arguments, though they read alike.
    EXPECT_NE(digest(R"({"type":"command","command":["a","b"]})"), before);
    EXPECT_NE(digest(R"({"type":"command","command":"a b","timeout":5})"), before);
    EXPECT_NE(digest(R"({"type":"command","command":"a b","on_failure":"block"})"), before);
    EXPECT_NE(digest(R"({"type":"command","command":"a b"})", "shell"), before);
}

TEST(HookFile, HasAPartForEachFolder) {
    const std::string text = R"({"claude_settings":true,"workspaces":{"/src/app":{"hooks":{"Stop":[
        {"hooks":[{"type":"command","command":"a"}]}]}},"/src/other":[]}})";
    const ParsedHookFile ours = parse_hook_file(text, HookSource::profile, "/src/app");
    ASSERT_EQ(ours.hooks.size(), 1u);
    EXPECT_EQ(ours.hooks[0].source, HookSource::profile_workspace);
    EXPECT_EQ(ours.hooks[0].path, R"(workspaces["/src/app"].hooks.Stop[0].hooks[0])");
    EXPECT_TRUE(ours.claude_settings);
    // The folder has to match the key as a whole: a parent of it gets nothing.
    EXPECT_TRUE(parse_hook_file(text, HookSource::profile, "/src").hooks.empty());
    EXPECT_EQ(parse_hook_file(text, HookSource::workspace, "/src/app").problems.size(), 2u)
        << "a repository can't speak for the user";
}

}  // namespace
}  // namespace zelk::extensions
