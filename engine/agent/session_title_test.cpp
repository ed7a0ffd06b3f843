/*
 * Checks how titles for sessions are found, cut and judged, mostly with tables that pair an input
 * with the result it must give. The functions under test take plain strings or a History, so these
 * cases need no running session; the request to a model gets a provider that plays scripted steps.
 * Several cases put a two-byte letter across a byte limit, to show that it goes whole.
 */
#include "engine/agent/session_title.h"

#include <gtest/gtest.h>

#include "engine/config/settings.h"
#include "engine/providers/errors.h"
#include "tests/scripted_turn.h"

namespace zelk::agent {
namespace {

// The thinking, the bold marks, the label, the control character and the later line fall away, and
// thinking that doesn't end leaves nothing. The last answer has 61 bytes and keeps 59.
TEST(SessionTitle, IsOnePlainLineOfTheAnswer) {
    struct Case {
        std::string answer, title;
    };
    for (const Case& c : std::vector<Case>{
             {"<think>a title, then</think>\n\n**Title:** Fix the \001build.\nBecause", "Fix the build."},
             {"<think>on and on", ""},
             {"Log in with password=hunter2", "Log in with password=[redacted]"},
             {"\" ** \"", ""},
             {std::string(59, 'a') + "é", std::string(59, 'a')}})  // no half character
        EXPECT_EQ(clean_title(c.answer), c.title) << c.answer;
}

// Editor blocks before the words are skipped. A command alone names nothing, while one with words
// stays whole. The last prompt has 2049 bytes and keeps 2047.
TEST(SessionTitle, NamesWhatThePersonWants) {
    struct Case {
        std::string prompt, source;
    };
    for (const Case& c : std::vector<Case>{
             {"<environment_context>\n<cwd>/a</cwd>\n</environment_context>\n<ide_opened_file x=\"1\">b"
              "</ide_opened_file>\nFix it ",
              "Fix it"},
             {"<user_instructions>a</user_instructions>", ""},
             {" /help\n", ""},
             {"/review the parser", "/review the parser"},
             {std::string(2047, 'a') + "é", std::string(2047, 'a')}})
        EXPECT_EQ(title_source(c.prompt), c.source) << c.prompt;
}

TEST(SessionTitle, IsAskedForAgainWithAnotherToken) {
    providers::ModelFailure refused;
    refused.error_class = providers::ProviderErrorClass::unauthorized;
    refused.retry_now = true;  // a helper program will be asked for another one
    // The third step has to be left over: one refusal and one repeat make the two requests counted
    // below.
    test::ScriptedProvider model({{.failure = refused}, {.text = "\"Fix it\""}, {.failure = refused}});
    config::Settings settings;
    settings.connections = {{.id = "local"}};
    const TitleRequest request{.model = {.provider = {ProviderKind::connection, "local"}, .model = "tiny"},
                               .text = "Fix it, please"};
    auto title = suggest_title(model, settings, request, Cancel::never());
    EXPECT_EQ(title.value_or(""), "Fix it");
    EXPECT_EQ(model.requests.size(), 2u);
}

TEST(SessionTitle, ThatAPersonTypesIsOneLineWithoutItsQuotes) {
    struct Case {
        std::string typed, title;  // or the error
    };
    for (const Case& c : std::vector<Case>{{"  \" Fix it \" \n", "Fix it"},
                                           {"'it's'", "'it's'"},  // no pair
                                           {"''", "EmptyTitle"},
                                           {std::string(240, 'a'), std::string(240, 'a')},
                                           {std::string(241, 'a'), "TitleTooLong"},
                                           {"a\nb", "MultilineTitle"},
                                           {"a\x1b[2Jb", "InvalidTitle"},
                                           {"a\xff", "InvalidTitle"}}) {
        const auto title = checked_title(c.typed);
        // Errors are compared by name, so one table holds both outcomes: 240 bytes pass, 241
        // don't.
        EXPECT_EQ(title ? *title : std::string(title.error().name), c.title);
    }
}

// Picture marks and greetings say nothing, but a mark without its closing bracket counts as words.
TEST(SessionTitle, WaitsForAPromptThatSaysSomething) {
    for (std::string_view nothing : {"hi", "[Image #1]", "[Image #1]\n[Image #2]", "[Image #1] thanks"})
        EXPECT_TRUE(names_nothing(nothing)) << nothing;
    for (std::string_view something : {"[Image #1] what is this?", "[Image #1", "hi, mend the build"})
        EXPECT_FALSE(names_nothing(something)) << something;
}

TEST(SessionTitle, IsFoundInTheLatestMessages) {
    History history;
    auto add = [&](std::string asked, std::string answered) {
        Turn turn;
        turn.user.text = std::move(asked);
        turn.assistant.text = std::move(answered);
        history.push_back(std::make_shared<const HistoryEntry>(std::move(turn)));
    };
    add("older than the summary", "gone");
    history.push_back(std::make_shared<const HistoryEntry>(CompactedSummary{.summary = "We met."}));
    EXPECT_EQ(title_excerpt(history), "");  // nobody said anything since
    // A bare command without an answer, which the excerpt passes over.
    add("/compact", "");
    // The answer has 801 bytes and is cut to 799.
    add("Hello", std::string(799, 'a') + "é");
    EXPECT_EQ(title_excerpt(history),
              "Summary of earlier messages: We met.\n\nUser: Hello\n\nAssistant: " + std::string(799, 'a'));
    // Nine times 800 bytes exceed the limit of 4094, so older messages such as Hello have to go.
    for (int i = 0; i < 9; ++i) add(std::string(800, 'b'), "ok");
    EXPECT_LE(title_excerpt(history).size(), 4094u);
    EXPECT_FALSE(title_excerpt(history).contains("Hello"));
}

}  // namespace
}  // namespace zelk::agent
