/*
 * Tests the search for skills, the catalog around it and the words for problems. The fixture
 * builds a home folder with a workspace two levels below it, and points HOME and ZELK_HOME there,
 * so that the machine's own skills don't get in. Most cases write skill folders, scan, and compare
 * one line of text that shows names, sources, problems and their order at once. The catalog's case
 * works through its thread instead, and the last one needs no disk.
 */
#include "engine/extensions/skills/skill_catalog.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "engine/extensions/skills/skill_scan.h"
#include "engine/extensions/skills/skill_words.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

namespace fs = std::filesystem;

struct SkillCatalogTest : testing::Test {
    SkillCatalogTest() { fs::create_directories(workspace); }

    void add(const std::string& root, const std::string& name, const std::string& description) {
        folder.write(root + "/" + name + "/SKILL.md",
                     "---\nname: " + name + "\ndescription: " + description + "\n---\nDo it.\n");
    }
    // "name (source)" each, then "! why" for problems.
    std::string look(const std::vector<std::string>& allowed = {}) {
        // Problems show the last part of their path and the number of their kind, so "! huge 3" is
        // an oversized one. A change in the order of SkillProblem::Kind changes the expected
        // texts.
        const auto skills = scan.look(SkillReach(allowed), Cancel::never());
        std::string text;
        for (const Skill& skill : skills->all)
            text += skill.name + " (" + std::string(words_of(skill.source).id) + ") ";
        for (const SkillProblem& problem : skills->problems)
            text += "! " + problem.path.substr(problem.path.rfind('/') + 1) + " " +
                    std::to_string(static_cast<int>(problem.kind)) + " ";
        return text;
    }

    // Members are made from the top down: the paths need the folder, and the environment has to be
    // set before the scan is made.
    test::TempFolder folder;
    const std::string workspace = folder / "home/project/inner";
    const test::TempEnvironment home{"HOME", (folder / "home").c_str()},
        own{"ZELK_HOME", (folder / "home/.zelk").c_str()};
    SkillScan scan{workspace};
};

TEST_F(SkillCatalogTest, FindsSkillsAroundTheWorkspaceAndAtHome) {
    add("home/project/inner/.zelk/skills", "b", "B");
    // Written after "b" but expected before it: the order within a root doesn't come from the
    // order of writing.
    add("home/project/inner/.zelk/skills", "ab", "AB");
    add("home/project/inner/skills", "c", "C");
    add("home/project/.claude/skills", "d", "D");
    add("home/.claude/skills", "b", "B");
    add("home/.zelk/skills", "e", "E");
    add("home/skills", "not", "The home folder is no project");
    // The link leads from the project's folder into the home folder's skills, outside what its
    // root may reach. It is therefore expected as a problem of kind 1, until the next scan allows
    // the whole home folder.
    fs::create_directory_symlink(folder / "home/.claude/skills/b", folder / "home/project/.claude/skills/x");
    EXPECT_EQ(look(),
              "ab (workspace_zelk) b (workspace_zelk) c (workspace_shared) d (workspace_claude) "
              "e (global_zelk) b (global_claude) ! x 1 ")
        << "a link out of the folder above isn't followed";

    const auto skills = scan.look(SkillReach({folder / "home"}), Cancel::never());
    // Still six: "b" of the home folder is now found through the link x in the project, and its
    // own root doesn't list it a second time. Two skills named "b" remain, in different folders,
    // and models hear of one, which makes five.
    ASSERT_EQ(skills->all.size(), 6u);
    EXPECT_EQ(skills->all[4].source, SkillSource::workspace_claude) << "the first way to a folder counts";
    EXPECT_EQ(skills->told.size(), 5u) << "models hear of one copy";
    EXPECT_EQ(skills->all[0].location, "skill:" + skills->key + ":0/ab");
    // Just "e" and "b": with the home folder as the workspace its roots aren't counted twice, and
    // home/skills still isn't one.
    EXPECT_EQ(SkillScan(folder / "home").look(SkillReach({}), Cancel::never())->all.size(), 2u);
}

TEST_F(SkillCatalogTest, HearsNoOtherUsersOfTheMachineAboveTheWorkspace) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    constexpr uid_t kOther = 65534;
    // ASSERT_EQ needs a function without a result, and a failure leaves this lambda only, not the
    // test. The group stays as it is, which -1 stands for.
    auto give = [&](const std::string& name, uid_t owner) {
        ASSERT_EQ(::lchown((folder / name).c_str(), owner, static_cast<gid_t>(-1)), 0);
    };
    const std::string inner = folder / "shared/project/inner";
    fs::create_directories(inner);
    folder.write("shared/.git", "");
    add("shared/skills", "mine", "M");
    add("shared/.zelk/skills", "other", "O");
    for (const char* name : {"shared/.zelk/skills", "shared/.zelk/skills/other"}) give(name, kOther);
    // Owners of the repository and of the workspace, then the names expected. With a stranger's
    // repository above root's workspace nothing counts, not even root's own "mine". With root's
    // repository "mine" counts, but the stranger's folder is passed over. Where the workspace is
    // the stranger's too, both count.
    for (const auto& [repository, workspace, found] :
         {std::tuple{kOther, uid_t{0}, ""}, {uid_t{0}, uid_t{0}, "mine "}, {kOther, kOther, "other mine "}}) {
        give("shared/.git", repository);
        give("shared/project/inner", workspace);
        std::string names;
        const auto found_skills = SkillScan(inner).look(SkillReach({}), Cancel::never());
        for (const Skill& skill : found_skills->all) names += skill.name + " ";
        EXPECT_EQ(names, found) << repository << " " << workspace;
    }
}

TEST_F(SkillCatalogTest, CostsOnlyWhatCannotBeRead) {
    add("home/.zelk/skills", "good", "G");
    folder.write("home/.zelk/skills/bad/SKILL.md", "---\nname:\n---\n");
    // Over the size limit, and its header is never closed: the size is what must be reported.
    folder.write("home/.zelk/skills/huge/SKILL.md", "---\n" + std::string(70'000, 'x'));
    // A folder without a SKILL.md is neither a skill nor a problem, so "empty" isn't in the
    // expected text.
    folder.write("home/.zelk/skills/empty/notes.md", "");
    fs::create_directories(folder / "home/.zelk/skills/dir/SKILL.md");
    // Opening a pipe that nobody writes to would normally block, so a scan that did so would hang
    // here.
    fs::create_directories(folder / "home/.zelk/skills/pipe");
    ::mkfifo((folder / "home/.zelk/skills/pipe/SKILL.md").c_str(), 0600);
    fs::create_directories(folder / "home/.zelk/skills/link");
    // Here the SKILL.md is the link, not the skill's folder, and the kind expected is 2, not 1 as
    // for a linked folder.
    fs::create_symlink("/etc/passwd", folder / "home/.zelk/skills/link/SKILL.md");
    // A file in place of a whole root: one problem named after the root, while the other roots are
    // read as usual.
    folder.write("home/.codex/skills", "a file");
    const std::string found = "good (global_zelk) ! bad 0 ! dir 2 ! huge 3 ! link 2 ! pipe 2 ! skills 2 ";
    EXPECT_EQ(look(), found);
    EXPECT_EQ(look(), found) << "the same from memory";
    // The folder keeps its name "bad" while the header says "mended". It comes before "good", so
    // the order goes by folders and not by names. The missing description is no problem.
    folder.write("home/.zelk/skills/bad/SKILL.md", "---\nname: mended\n---\n");
    EXPECT_EQ(look(), "mended (global_zelk) good (global_zelk) " + found.substr(found.find("! dir")));
}

TEST_F(SkillCatalogTest, FollowsChangesAndTellsOfThem) {
    add("home/project/inner/skills", "one", "First");
    SkillCatalog catalog(std::make_shared<config::ActiveSettings>(config::LoadedSettings(), workspace));
    // Atomic because the watcher runs on the catalog's thread. `watch` is declared last of the
    // three and so ends first, before the counter it uses and the catalog.
    std::atomic<int> told = 0;
    const auto watch = catalog.watch([&] { ++told; });
    auto look = [&] {
        // Waits for the very look it asked for, so that what was written just before is in the
        // result.
        EXPECT_TRUE(catalog.wait(catalog.look(), Deadline::in_ms(60'000), Cancel::never()));
        return catalog.now();
    };
    const auto first = look();
    ASSERT_EQ(first->all.size(), 1u);
    // Compares pointers: a look that finds nothing new must leave the same object in place.
    EXPECT_EQ(look(), first) << "nothing has changed";
    add("home/project/inner/skills", "one", "Another");  // longer: its time may be the same
    EXPECT_EQ(look()->all[0].description, "Another");
    EXPECT_EQ(look()->all[0].location, first->all[0].location);
    EXPECT_EQ(first->all[0].description, "First") << "what somebody has stays";
    fs::remove_all(folder / "home/project/inner/skills");
    EXPECT_TRUE(look()->all.empty());
    // Five looks but three changes: the skill appeared, got another description and went away.
    EXPECT_EQ(told, 3);
}

TEST(SkillWords, SayWhatIsMissingAndWhatHelps) {
    // The fault is left at its zero value, which the words below give as frontmatter_too_long. The
    // path has a "<" to show that it is escaped.
    std::vector<SkillProblem> problems(6, {.path = "/a<b", .kind = SkillProblem::Kind::invalid_metadata});
    // Its kind is still invalid_metadata, but for a whole root the words say that it could not be
    // read.
    problems[1].whole_root = true;
    const std::string words = words_for_problems(problems);
    EXPECT_TRUE(words.starts_with(
        "skill discovery warning: candidate \"/a&lt;b\" was skipped because its metadata is invalid "
        "(frontmatter_too_long); use one safe name and an optional inline description or a >, >-, or | "
        "block, then reload skills; inventory incomplete because root \"/a&lt;b\" could not be read"))
        << words;
    // Of six problems four are told in words and two are just counted. The tag counts them all:
    // five candidates and one root.
    EXPECT_TRUE(words.contains("; 2 additional diagnostics omitted; relaunch with ZELK_TRACE=1"));
    EXPECT_EQ(tag_for_problems(problems),
              "<skill_discovery_warning skipped_candidate_count=\"5\" incomplete_root_count=\"1\" "
              "missing_from_incomplete_roots=\"unknown\" />\n");
    // Without problems both must be empty, so that nothing is added where there is nothing to
    // tell.
    EXPECT_EQ(words_for_problems({}) + tag_for_problems({}), "");
}

}  // namespace
}  // namespace zelk::extensions
