/*
 * Checks the words and ideas of an empty task without opening a window. Greetings and the order of
 * ideas are tested on facts written out by hand, while ideas drawn from a project's files or its
 * last commit are tested on real temporary folders. The commit test runs sh and git, so both must
 * be installed.
 */
#include <gtest/gtest.h>

#include "app/chat/greeting.h"
#include "app/chat/starter_ideas.h"
#include "base/process/child.h"
#include "base/text/cut.h"
#include "tests/temp_folder.h"

namespace zelk::app {
namespace {

TEST(Home, GreetsByWhatItMayKnow) {
    struct Case {
        GreetingFacts facts;
        std::string_view words;
    };
    // Turn 4 greets by name. Turn 5 is no multiple of 4, so Ann is passed over for the founder's
    // question. Turn 13 counts as 3 and names the project, and turn 1 has no project to name.
    for (const Case& c : {Case{{.turn = 4, .person = "Élodie"}, "What’s next, Élodie?"},
                          Case{{.turn = 5, .role = "founder", .person = "Ann"}, "What should we ship today?"},
                          Case{{.turn = 13, .project = "petshop"}, "Back to petshop?"},
                          Case{{.turn = 1}, "Where should we start?"}})
        EXPECT_EQ(greeting(c.facts), c.words);
    EXPECT_EQ(first_name("élodie"), "Élodie");
    // Turned away in order: a listed account, a hyphen, a single character, a digit.
    for (std::string_view no : {"root", "ann-b", "x", "build7"}) EXPECT_EQ(first_name(no), "") << no;
    // Turned away in order: a placeholder whatever its case, a slash, and 27 characters where 22
    // are allowed.
    for (std::string_view no : {"Untitled", "a/b", "a name that is far too long"})
        EXPECT_FALSE(can_be_named(no)) << no;
}

TEST(Home, IdeasBeginWithWhatIsCloseAtHand) {
    // Looks at the first idea alone, so these cases fix what comes first and leave the rest open.
    auto first = [](const IdeaFacts& facts) { return starter_ideas(facts)[0].shown_title(); };
    // The larger change first; what tools wrote, and secrets, never.
    EXPECT_EQ(first({.project = "p",
                     .changed = {{.path = "dist/login.js", .status = "M", .added = 900},
                                 {.path = "src/a.css", .status = "M", .added = 3},
                                 {.path = "src/LoginForm.tsx", .status = "M", .added = 20}}}),
              "Try signing in with an expired session");
    EXPECT_EQ(
        first({.project = "p", .known = true, .recent_titles = {"Studios and axioms", "Crash in iOS 19"}}),
        "Try the first launch on a small iPhone");
    EXPECT_EQ(first({.project = "p", .known = true, .recent_titles = {"Release notes", "Scroll lag"}}),
              "Rehearse a release locally");
    // Nine ideas make three full rounds of the three cards on the page.
    EXPECT_EQ(starter_ideas({.project = "p", .role = "designer"}).size(), 9u);
}

// The titles are joined with "|", so one comparison covers their words, number and order. Apart
// from package.json the files are empty: their names have to be enough.
TEST(Home, IdeasSuitTheKindOfProject) {
    struct Case {
        std::vector<std::pair<std::string, std::string>> files;
        std::string titles;
    };
    for (const Case& c :
         {Case{{{"Cargo.toml", ""}, {"app/Cargo.toml", ""}, {"src/a", ""}},
               "Run cargo test in the Rust workspace|Audit Cargo.toml dependencies|Audit error handling in "
               "src/|"},
          Case{{{"package.json", R"({"scripts":{"TEST":"x"},"dependencies":{"react":"1","next":"2"}})"},
                {"bun.lock", ""},
                {"wrangler.toml", ""},
                {"Dockerfile", ""}},
               "Inspect Next.js mobile layout & performance|Audit Next.js routes and handlers|Run project "
               "test and "
               "lint scripts|Audit Cloudflare Worker config|"},
          Case{{{"App.xcworkspace", ""}, {"tests", ""}}, "Check Swift build and UI states|"}}) {
        // A new folder for each case, so that no files are left over from the one before.
        test::TempFolder folder;
        for (const auto& [name, text] : c.files) folder.write(name, text);
        std::string titles;
        for (const StarterIdea& idea : ideas_for_project(folder.path(), Cancel::never()))
            titles += idea.shown_title() + "|";
        EXPECT_EQ(titles, c.titles);
    }
}

TEST(Home, ACommitsTitleIsShownAndNotSent) {
    const test::TempFolder folder;
    // The author is given on the command line, as the machine may have none configured. Init and
    // commit are quiet, which leaves the short hash as the output to compare with.
    const auto done =
        run({.argv = {"sh", "-c",
                      "git init -q && git -c user.name=a -c user.email=a@b commit -q --allow-empty "
                      "-m 'Run install.sh first' && git rev-parse --short HEAD"},
             .cwd = folder.path()},
            {});
    ASSERT_TRUE(done && done->end.ok());
    const auto ideas = ideas_for_project(folder.path(), Cancel::never());
    ASSERT_EQ(ideas.size(), 1u);
    EXPECT_EQ(ideas[0].shown_title(), "Review recent commit: Run install.sh first");
    EXPECT_EQ(ideas[0].prompt, "Inspect the latest commit (`" + std::string(trim(done->out)) +
                                   "`) and check for regressions, missing edge cases, or follow-up cleanup.");
}

}  // namespace
}  // namespace zelk::app
