#include "app/state/thread_title.h"

#include <gtest/gtest.h>

#include "app/state/prompt_content.h"
#include "background/notes/secret_text.h"
#include "base/json/json.h"
#include "tests/session_log.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(ThreadTitle, SaysWhatWasAskedFor) {
    struct Case {
        std::string_view message, title;
    };
    for (const Case& c :
         {Case{"hey zelk, can you please fix the login page", "Fix the login page"},
          Case{"thanks!\nadd dark mode to settings", "Add dark mode to settings"},
          Case{"- 1. **Fix** it", "Fix it"},
          Case{"/plan migrate the database", "Plan: migrate the database"},
          Case{"/plan", "Project plan"},
          Case{"/fix-this-now", "Fix-this-now"},
          Case{"look at @src/app/main.rs", "Look at main.rs"},
          Case{"see [the docs](https://host/docs) [now] and $deploy-app", "See the docs [now]"},
          Case{"$deploy-app", "Deploy app"},
          Case{"https://www.example.org/notes", "Inspect example.org"},
          Case{"straße, über alles", "Straße, über alles"},
          Case{"über uns", "Über uns"},
          Case{"[Image #1] [Image #2] fix the header\n[Image #3]", "Fix the header"},
          Case{"use ![the logo](logo.png) there", "Use the logo there"},
          Case{"[Image #1]", "Quick chat"},
          Case{"hi", "Quick chat"},
          Case{"", "Quick chat"},
          Case{"hi\n```\nint x;\n```", "Code review"},
          Case{"<environment_context>\nLinux\n</environment_context>\n\nFix the build", "Fix the build"},
          Case{"summer summer summer summer summer summer summer summer summer summer",
               "Summer summer summer summer summer summer summer"}})
        EXPECT_EQ(title_from_message(c.message), c.title) << c.message;
    EXPECT_EQ(title_from_exchange("hi", "Sure! I'll set up the project structure. Then we go on."),
              "Set up the project structure");
    EXPECT_EQ(title_from_exchange("hi", "Help."), "Quick chat");
    EXPECT_EQ(title_from_message("www.a." + std::string(1000, 'a')).size(), 255u);
}

TEST(ThreadTitle, ComesFromTheLogWhereNoneWasStored) {
    test::TempFolder home;
    test::TempEnvironment state("ZELK_HOME", home.path().c_str());
    home.write("sessions/v2/abc12def/log.jsonl",
               test::log_of_talk(
                   {{"my password=hunter2 is wrong", ""}, {"hello", ""}, {"please mend the fence", ""}}));
    EXPECT_EQ(resolve_thread_title("abc12def", "untitled session", 1), "Mend the fence");
    EXPECT_EQ(resolve_thread_title("abc12def", "Named", 1), "Named");
    const auto planned = prompt_content("", {.chips = {"/plan"}});
    const std::string ours(json::Document::parse(planned->content)->root()[0]["text"].text());
    EXPECT_EQ(resolve_thread_title("abc12def", ours, 1), "Mend the fence") << "no person wrote that";
    EXPECT_EQ(resolve_thread_title("../abc12def", "", 1), "Session · 12def");

    home.write("sessions/v2/greeted/log.jsonl",
               test::log_of_talk({{"hi", "Sure! I'll set up the project structure. Then we go on."},
                                  {"mend the fence", ""}}));
    EXPECT_EQ(resolve_thread_title("greeted", "hi", 1), "Set up the project structure");
    EXPECT_EQ(resolve_thread_title("greeted", "hey you", 1), "hey you") << "somebody named it so";
}

TEST(SecretText, IsFoundInTheMiddleOfASentence) {
    EXPECT_TRUE(background::looks_like_secret("use (sk-abcdefghijklmnopqrstuvwxyz), please"));
    EXPECT_TRUE(background::looks_like_secret("use gsk_" + std::string(40, 'a')));
    EXPECT_TRUE(background::looks_like_secret("-----BEGIN RSA PRIVATE KEY-----"));
    EXPECT_TRUE(background::looks_like_secret("eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0NTY3ODkwIn0.abc"));
    for (std::string_view text :
         {"the password is in the safe; an API key would help, sk-learn too", "center .sk-folding-cube"})
        EXPECT_FALSE(background::looks_like_secret(text)) << text;
}

}  // namespace
}  // namespace zelk::app
