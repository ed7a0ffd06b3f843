/*
 * Checks what the session lists print and which folders are taken as sessions. The list tests
 * build their page in memory and fix the clock, so the expected text can be compared to the
 * letter. The folder test needs real files and a link, which it makes in a temporary home.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "base/json/json.h"
#include "engine/cli/sessions/arguments.h"
#include "engine/cli/sessions/errors.h"
#include "engine/cli/sessions/saved_list.h"
#include "tests/temp_folder.h"

namespace zelk::cli {
namespace {

constexpr int64_t kNow = 1'700'000'000'000;

// The second entry leaves out its title and workspace to reach the fallbacks, and lies 5 ms in the
// future, which must still read "just now". The escape character in the first title must come out
// as visible text.
SavedList two_sessions() {
    SavedList list;
    list.page.entries = {
        {.id = "b",
         .workspace_root = "/home/u/src",
         .title = "Fix the \x1b[2J build",
         .updated_at_ms = kNow - 60'000,
         .history_len = 12},
        {.id = "a", .origin_workspace_root = "/home/user2", .updated_at_ms = kNow + 5, .history_len = 1}};
    return list;
}

// With neither colour nor width set, the text has no escape codes and nothing is cut.
TEST(SavedSessions, ShowAsATable) {
    ListingTerminal terminal{.now_ms = kNow, .home = "/home/u"};
    SavedList list = two_sessions();
    EXPECT_EQ(saved_list_text(list, terminal),
              "2 saved sessions in this workspace, newest first\n\n"
              "TITLE                  TURNS  UPDATED   SESSION ID\n"
              "Fix the \\x1b[2J build     12  1m ago    b\n"
              "Untitled session           1  just now  a\n\n"
              "Read a session    zelk session <session id> --tail 5\n"
              "Running now       zelk sessions --live\n");

    // A page of all workspaces in a narrow terminal: only titles give way.
    list.all = list.page.has_more = true;
    list.page.skipped_invalid = 2;
    // The other four columns take 7 + 10 + 12 + 13 = 42, more than the whole 40, so the title
    // column falls to its floor of 20: 19 columns of the title and the "…". The line stays wider
    // than the terminal.
    terminal.width = 40;
    std::string text = saved_list_text(list, terminal);
    EXPECT_TRUE(text.starts_with("Newest 2 saved sessions in all workspaces\n\n")) << text;
    EXPECT_NE(text.find("\nFix the \\x1b[2J bui…     12  1m ago    b           ~/src\n"), text.npos) << text;
    // "/home/user2" begins with the letters of the home "/home/u" but isn't inside it, so it must
    // not be shortened to "~".
    EXPECT_NE(text.find("a           /home/user2\n"), text.npos) << text;
    EXPECT_NE(text.find("More              zelk sessions --all --cursor v1:1700000000005:a\n"), text.npos)
        << text;
    EXPECT_TRUE(text.ends_with(
        "Skipped 2 unreadable saved sessions; run `zelk doctor sessions` for recovery guidance\n"));

    EXPECT_EQ(saved_list_text({}, terminal), "No saved sessions in this workspace.\n");
}

TEST(SavedSessions, ShowAsJson) {
    EXPECT_EQ(saved_list_json({}), "{\"kind\":\"sessions\",\"count\":0,\"sessions\":[]}\n");
    auto json = json::Document::parse(saved_list_json(two_sessions()));
    ASSERT_TRUE(json);
    // The page has nothing behind it, so the member is there but null.
    EXPECT_TRUE((*json)["next_cursor"].is(json::Kind::null));
    EXPECT_EQ((*json)["sessions"][1].raw(),
              R"({"id":"a","title":"Untitled session","preview":null,"workspace_root":null,)"
              R"("origin_workspace_root":"/home/user2","created_at_ms":0,"updated_at_ms":1700000000005,)"
              R"("history_len":1,"conversation_language":"und"})");
}

TEST(SavedSessions, SayHowLongAgo) {
    struct Case {
        int64_t age_ms;
        std::string_view text;
    };
    // Each age but the first is the last millisecond before the wording changes: 59'999 is still
    // short of a minute, 3'599'999 short of an hour.
    for (const Case& c : {Case{-5, "just now"}, Case{59'999, "just now"}, Case{3'599'999, "59m ago"},
                          Case{86'399'999, "23h ago"}, Case{604'799'999, "6d ago"}})
        EXPECT_EQ(time_ago(kNow - c.age_ms, kNow), c.text);
    // At exactly seven days the count of days gives way to another form, of which only the length
    // is checked.
    EXPECT_EQ(time_ago(kNow - 604'800'000, kNow).size(), 10u);
}

TEST(SessionArguments, NameASessionByItsFolder) {
    test::TempFolder home;
    test::TempEnvironment zelk_home("ZELK_HOME", home.path().c_str());
    home.write("sessions/v2/abc-1/log.jsonl", "");
    home.write("sessions/v2/V2/x", "");
    home.write("sessions/v2/file", "");
    // A second way to the same store, to show that links are followed before folders are compared.
    ASSERT_EQ(::symlink((home / "sessions/v2").c_str(), (home / "link").c_str()), 0);
    EXPECT_EQ(session_of_folder(home / "sessions/v2/abc-1/./"), "abc-1");
    EXPECT_EQ(session_of_folder(home / "link/abc-1"), "abc-1");
    // None of these is a session: the store itself, its parent, a folder named "V2", a plain file,
    // a missing folder and a file inside a session.
    for (const char* path : {"sessions/v2", "sessions/v2/..", "sessions/v2/V2", "sessions/v2/file",
                             "sessions/v2/none", "sessions/v2/abc-1/log.jsonl"}) {
        auto id = session_of_folder(home / path);
        EXPECT_TRUE(!id && id.error() == "NotSessionFolder") << path;
    }
}

}  // namespace
}  // namespace zelk::cli
