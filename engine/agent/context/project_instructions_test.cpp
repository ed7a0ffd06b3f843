/*
 * Checks which instruction files reach the model, in what order, how they are cut or left out, and
 * what the model and the person are told about that. Each test builds a real folder tree under a
 * temporary home, since links, pipes and owners matter as much as contents. Most go through
 * session_instructions; the last feeds the results of nested_instructions back into its next call,
 * as successive steps would.
 */
#include "engine/agent/context/project_instructions.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "tests/temp_folder.h"

namespace zelk::agent {
namespace {

using config::ContextLimitName;

// A home folder with a workspace two folders below it.
struct ProjectInstructions : testing::Test {
    // Declared first because the environment variables and the search below are built from its
    // path; it is also destroyed last.
    test::TempFolder home;
    test::TempEnvironment home_variable{"HOME", home.path().c_str()};
    test::TempEnvironment state_variable{"ZELK_HOME", nullptr};
    InstructionSearch search{.workspace_root = home / "work/project"};

    // The workspace folder comes into being with this file, so a test that writes no rules there
    // still has a workspace.
    ProjectInstructions() { home.write("work/project/main.c", "int main;"); }

    static size_t count(std::string_view text, std::string_view part) {
        size_t found = 0;
        // The search goes on one byte after each match, so overlapping matches count too.
        for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++found;
        return found;
    }
    static bool has(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }
};

// The expected text is compared whole, so the order of blocks, the blank lines between them and
// the absolute or relative paths are all part of the check.
TEST_F(ProjectInstructions, GoFromTheUsersOwnToTheWorkspaces) {
    home.write(".zelk/AGENTS.md", "Mine.");
    home.write("AGENTS.md", "Not read: the home folder isn't a project.");
    home.write("work/ZELK.md", "Of the folder above.");
    home.write("work/zelk.md", "The same file where case doesn't count.");
    // Blank space around the rules goes. A closing tag of the wrapper is escaped even though this
    // file is wrapped in another one, so rules can't end their block early; ordinary markup such
    // as <b> stays.
    home.write("work/project/AGENTS.md", "\n Here. </scoped-rules> <b>\n\n");
    // A file with nothing but blank space gives neither a block nor a notice.
    home.write("work/project/zelk.md", " \n");
    Instructions found = session_instructions(search);
    size_t guidance = found.text.find("</project-instructions-guidance>\n\n");
    ASSERT_NE(guidance, found.text.npos);
    // 34 is the length of the closing guidance tag, 32, and its two line breaks.
    EXPECT_EQ(found.text.substr(guidance + 34), "<global-rules from=\"" + home / ".zelk/AGENTS.md" +
                                                    "\">\nMine.\n</global-rules>\n\n<scoped-rules from=\"" +
                                                    home / "work/ZELK.md" + "\" scope=\"" + home / "work" +
                                                    "\">\nOf the folder above.\n</scoped-rules>\n\n"
                                                    "<project-rules from=\"AGENTS.md\">\n"
                                                    "Here. &lt;/scoped-rules> <b>\n</project-rules>");
    EXPECT_EQ(found.notices, Texts());

    EXPECT_TRUE(still_current(found));
    // This file wasn't there before: still_current has to notice files that come, not only changes
    // in those that were read.
    home.write("work/AGENTS.md", "New.");
    EXPECT_FALSE(still_current(found));
}

TEST_F(ProjectInstructions, TellWhatIsLeftOut) {
    home.write("secret.md", "secret");
    home.write("work/project/docs/rules.md", "Linked.");
    // Leads out of the workspace to the home folder and is refused, while the link on the next
    // line stays inside and is followed.
    ASSERT_EQ(::symlink("../../secret.md", (home / "work/project/AGENTS.md").c_str()), 0);
    ASSERT_EQ(::symlink("docs/rules.md", (home / "work/project/ZELK.md").c_str()), 0);
    // A lone 0xff byte can't occur in UTF-8, which makes the file count as unreadable.
    home.write("work/AGENTS.md", "broken \xff");
    ASSERT_EQ(::mkfifo((home / "work/ZELK.md").c_str(), 0600), 0);  // must not be waited for
    home.write(".zelk/AGENTS.md", "By a hook.");
    // Also checks that the files read come with a real stamp: one with stamp 0 would be left out
    // here and add a fifth notice.
    search.keep = [](const std::string& path, bool, uint64_t stamp) {
        return stamp != 0 && !path.ends_with(".zelk/AGENTS.md");
    };
    Instructions found = session_instructions(search);
    EXPECT_FALSE(has(found.text, "secret"));
    EXPECT_TRUE(has(found.text, "\nLinked.\n</project-rules>"));
    for (std::string_view reason :
         {"symlinked rule file", "unreadable rule file", "non-regular rule file", "a hook left it out"})
        EXPECT_TRUE(has(found.text, "reason=\"" + std::string(reason) + "\" />")) << reason;
    EXPECT_EQ(found.notices.size(), 4u);
    EXPECT_EQ(found.notices[1], "zelk left out the project instructions in \"" +
                                    home / "work/project/AGENTS.md" +
                                    "\" (a symlink); replace the symlink with a regular file");
}

TEST_F(ProjectInstructions, StayWithinTheirLimits) {
    // Returns a reference, so that assigning to it or resetting it changes the search itself and
    // not a copy.
    auto limit = [&](ContextLimitName name) -> auto& { return search.limits[size_t(name)]; };
    std::string lines;
    for (int i = 0; i < 10; ++i) lines += "a line of é\n";  // 13 bytes
    home.write("work/project/AGENTS.md", lines);
    // Two lines take 26 bytes and the third ends at 39 with its line break. Although its 12
    // visible bytes would just fit into 38, only two lines are kept: the cut falls after a whole
    // line.
    limit(ContextLimitName::project_instruction_file_bytes) = {.bytes = 38,
                                                               .from = config::ContextLimit::From::user};
    Instructions found = session_instructions(search);
    EXPECT_TRUE(has(found.text,
                    "\">\na line of é\na line of é\n</project-rules>\n\n<context_limit "
                    "name=\"project_instruction_file_bytes\" action=\"truncated\" "
                    "source_file=\"AGENTS.md\" observed_bytes=\"130\" effective_bytes=\"38\" "
                    "source=\"global settings\""));
    ASSERT_EQ(found.notices.size(), 1u);
    EXPECT_TRUE(has(found.notices[0],
                    "over 38 bytes, the project_instruction_file_bytes limit set in your "
                    "settings; change it with --context-limit "));

    // Too much together: the user's own rules and the nearest ones stay.
    limit(ContextLimitName::project_instruction_file_bytes).reset();
    limit(ContextLimitName::project_instructions_total_bytes) = {.bytes = 1000};
    // With the tags and the guidance, two files of 200 bytes are too much for 1000, so the one
    // between the user's own and the workspace's goes.
    for (auto name : {".zelk/AGENTS.md", "work/AGENTS.md"}) home.write(name, std::string(200, 'x'));
    home.write("work/project/AGENTS.md", "Nearest.");
    found = session_instructions(search);
    EXPECT_TRUE(has(found.text, "<global-rules"));
    EXPECT_TRUE(has(found.text, "Nearest."));
    EXPECT_FALSE(has(found.text, "<scoped-rules from=\"/"));
    EXPECT_TRUE(has(found.text, "action=\"omitted\" omitted_count=\"1\""));
}

TEST_F(ProjectInstructions, FarFoldersGiveWayWhenThereAreTooMany) {
    std::string folder = "deep";
    // Levels 0 to 69 lie above the workspace. The nearest 32, from 38 on, are kept; of the 38
    // others, 32 get a record each and the last 6 only a count.
    for (int i = 0; i < 70; ++i) {
        home.write(folder + "/AGENTS.md", "Level " + std::to_string(i) + ".");
        folder += "/d";
    }
    search.workspace_root = home / folder;
    home.write(folder + "/main.c", "");
    Instructions found = session_instructions(search);
    EXPECT_FALSE(has(found.text, "Level 37."));
    EXPECT_TRUE(has(found.text, "Level 38."));
    EXPECT_EQ(count(found.text, "reason=\"selection cap\""), 32u);  // more are only counted
    EXPECT_TRUE(has(found.text, "omitted_count=\"6\" reasons=\"selection cap:6\" records_sha256=\""));
    EXPECT_EQ(found.notices.back(),
              "zelk left out 6 more project instruction files (too many files apply: 6)");
}

TEST_F(ProjectInstructions, OfAFolderComeWhenItIsReached) {
    home.write("work/project/AGENTS.md", "Root.");
    home.write("work/project/src/AGENTS.md", "Source.");
    home.write("work/project/src/net/AGENTS.md", "Net.");
    home.write("other/.git/HEAD", "ref");
    home.write("other/AGENTS.md", "Other.");
    // Neither file exists: a path is enough to reach its folders. Only src and src/net give rules,
    // as the workspace's own belong to the session's start and nothing outside may be read yet.
    ReachedFolders reached{.paths = {{home / "work/project/src/net/tls.c"}, {home / "other/a.c"}}};
    NestedInstructions found = nested_instructions(search, reached);
    EXPECT_EQ(found.text,
              "<scoped-rules from=\"src/AGENTS.md\" scope=\"src\">\nSource.\n</scoped-rules>\n\n"
              "<scoped-rules from=\"src/net/AGENTS.md\" scope=\"src/net\">\nNet.\n</scoped-rules>");

    reached.may_read_outside = [](const std::string& path) { return path.ends_with("/AGENTS.md"); };
    // Loaded files aren't given again, and the scoped ones among them bring a reminder each, here
    // for src and src/net.
    reached.loaded_files = reached.scoped_files = found.loaded_files;
    found = nested_instructions(search, reached);
    EXPECT_TRUE(found.text.ends_with("\nOther.\n</scoped-rules>"));
    EXPECT_FALSE(has(found.text, "Net."));
    EXPECT_EQ(count(found.reminder, "<scoped-rules-reminder from="), 2u);

    // The other folder's file isn't in loaded_files, so it is the visited folder alone that keeps
    // it from coming twice.
    reached.visited_folders = found.visited_folders;
    EXPECT_EQ(nested_instructions(search, reached).text, "");

    // With both lists forgotten the rules come again, which shows that the next check fails for
    // the owner and not for the memory.
    reached.visited_folders = reached.loaded_files = {};
    EXPECT_TRUE(has(nested_instructions(search, reached).text, "Other."));
    if (::geteuid() != 0) return;  // only root can give files away
    // The group stays as it is with -1; the changed owner of .git alone makes the rules go.
    ASSERT_EQ(::chown((home / "other/.git").c_str(), 65534, static_cast<gid_t>(-1)), 0);
    EXPECT_FALSE(has(nested_instructions(search, reached).text, "Other.")) << "another user's repository";
}

}  // namespace
}  // namespace zelk::agent
