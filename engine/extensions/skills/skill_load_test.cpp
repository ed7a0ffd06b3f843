/*
 * Runs the skill loader, the lookup behind it and the prompt reader against real folders on disk.
 * The fixture writes skill folders, a scan turns them into `skills`, and `load` passes that list
 * on and folds the text or the error's name into one string to compare. Writing a skill doesn't
 * touch the list, so a test that adds one calls `renew` before using it. Where a test changes a
 * folder without `renew`, the stale list is the point.
 */
#include "engine/extensions/skills/skill_load.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "engine/extensions/skills/skill_calls.h"
#include "engine/extensions/skills/skill_scan.h"
#include "tests/temp_folder.h"

namespace zelk::extensions {
namespace {

using config::ContextLimit;
using config::ContextLimitName;

struct SkillLoadTest : testing::Test {
    SkillLoadTest() {
        write("deploy", "Step one.\nStep two.\n");
        folder.write("w/skills/deploy/docs/guide.md", "Read me.");
        folder.write("w/skills/deploy/image.png", "\x89PNG\xff");
        std::filesystem::create_symlink("/etc/passwd", folder / "w/skills/deploy/link.md");
        write("review", "Look.");
        // The capitals and the space let the prompt test match a name of two words whatever its
        // case.
        write("Code Review", "Look closely.");
        // Begins with another skill's name, so a match that stopped at `deploy` would be caught.
        write("deploy-prod", "Careful.");
        renew();
    }
    // The root goes into the description because the scan lists skills with equal name and
    // description once. Twins written under two roots thus differ and stay ambiguous.
    void write(const std::string& name, const std::string& body, const std::string& root = "w/skills") {
        folder.write(root + "/" + name + "/SKILL.md",
                     "---\nname: " + name + "\ndescription: In " + root + "\n---\n" + body);
    }
    // Each call makes a new scan, so nothing is reused from an earlier look.
    void renew() { skills = *SkillScan(folder / "w").look(reach, Cancel::never()); }
    // Gives the first skill of that name in the scan's order. The result isn't checked, so the
    // name has to be in the list.
    std::string location(std::string_view name) const {
        return std::ranges::find(skills.all, name, &Skill::name)->location;
    }
    // The text, or the error's name.
    std::string load(SkillToLoad wanted) {
        // Every load overwrites `notice`, so a test has to check it before loading again.
        auto loaded = load_skill(skills, wanted, reach, limits, Cancel::never());
        notice = loaded ? loaded->notice : "";
        return loaded ? loaded->text : std::string(loaded.error().name);
    }
    void limit(ContextLimitName name, uint64_t bytes) {
        limits.context[static_cast<size_t>(name)] =
            ContextLimit{.bytes = bytes, .from = ContextLimit::From::user};
    }

    // Stands before the two environment entries because their paths are built from it, and members
    // are initialised in the order of declaration.
    test::TempFolder folder;
    const test::TempEnvironment home{"HOME", (folder / "home").c_str()},
        own{"ZELK_HOME", (folder / "home/.zelk").c_str()};
    const SkillReach reach{{}};
    Skills skills;
    SkillLimits limits;
    std::string notice;
};

TEST_F(SkillLoadTest, GivesAllOfAFileOrSaysWhyNot) {
    // The file ends in a newline and the frame adds its own, hence the empty line before the
    // closing tag.
    EXPECT_EQ(load({.skill = {"deploy", ""}}),
              "<skill_content name=\"deploy\" location=\"" + location("deploy") +
                  "\" resource=\"SKILL.md\" complete=\"true\">\n---\nname: deploy\ndescription: In "
                  "w/skills\n---\nStep one.\nStep two.\n\n</skill_content>");
    struct Case {
        SkillName skill;
        std::string resource, says;
    };
    const std::string here = location("deploy");
    // A backslash counts as a separator, and spaces and a slash at the ends are dropped. Bad
    // resources come back as errors, while an unknown or mismatched skill comes back as text for
    // the model, with the name escaped.
    for (const Case& c : {
             Case{{"", here}, "docs\\guide.md", "Read me."},
             Case{{"", folder / "w/skills/deploy"}, " SKILL.md/ ", "Step two."},
             Case{{"deploy", ""}, "../review/SKILL.md", "InvalidSkillResourcePath"},
             Case{{"deploy", ""}, "/etc/passwd", "InvalidSkillResourcePath"},
             Case{{"deploy", ""}, "docs", "IsDir"},
             Case{{"deploy", ""}, "link.md", "SymLinkLoop"},
             Case{{"deploy", ""}, "image.png", "BinarySkillResource"},
             Case{{"deploy", ""}, "none.md", "FileNotFound"},
             Case{{"<x>", ""}, "", "Skill \"&lt;x&gt;\" not found. Refresh available skills"},
             Case{{"", "skill:0:0/x"}, "", "was not found at advertised location \"skill:0:0/x\""},
             Case{{"review", here}, "", "does not match the skill advertised at location"},
         })
        EXPECT_TRUE(load({.skill = c.skill, .resource = c.resource}).contains(c.says)) << c.says;

    // The list still says `deploy` for this location, so only reading the file again can reveal
    // the new name.
    folder.write("w/skills/deploy/SKILL.md", "---\nname: other\n---\n");
    EXPECT_TRUE(load({.skill = {"deploy", here}}).contains("does not match")) << "the list is older";
    // The skill is still in the list here. That its folder is gone is noticed on loading, and
    // gives the same words as a name nobody knows.
    std::filesystem::remove_all(folder / "w/skills/deploy");
    EXPECT_TRUE(load({.skill = {"deploy", ""}}).contains("\"deploy\" not found"));
}

TEST_F(SkillLoadTest, KeepsToTheLimits) {
    // 14 bytes: "ab" and its newline are 0 to 2, the eight letters 3 to 10, and the euro sign 11
    // to 13.
    folder.write("w/skills/deploy/long.md", "ab\ncdefghij\xe2\x82\xac");
    auto piece = [&](uint64_t offset) {
        return load({.skill = {"deploy", ""}, .resource = "long.md", .offset = offset});
    };
    EXPECT_TRUE(piece(0).contains("offset=\"0\" next_offset=\"14\">\nab\ncdefghij€\n</skill_content>"));
    // Five bytes reach to "cd", but the piece ends after the last newline within them, so the next
    // one starts at 3.
    limit(ContextLimitName::skill_chunk_bytes, 5);
    EXPECT_TRUE(
        piece(0).contains("next_offset=\"3\">\nab\n\n<context_limit name=\"skill_chunk_bytes\" "
                          "action=\"truncated\" observed_bytes=\"14\" effective_bytes=\"5\""));
    EXPECT_EQ(notice,
              "Skill file \"deploy/long.md\" was cut: it is 14 bytes, over 5 bytes, the skill_chunk_bytes "
              "limit set in your settings; change it with --context-limit skill_chunk_bytes=BYTES|off; the "
              "model can read the rest from byte 3");
    // Byte 12 is inside the euro sign and 15 is past the end at 14. Both get the same refusal.
    EXPECT_TRUE(piece(12).contains("valid UTF-8 boundary"));
    EXPECT_TRUE(piece(15).contains("valid UTF-8 boundary"));
    EXPECT_TRUE(load({.skill = {"deploy", ""}}).contains("action=\"blocked\"")) << "all or nothing";
    // The euro sign at 11 needs three bytes, and a piece never holds part of a character.
    limit(ContextLimitName::skill_chunk_bytes, 2);
    EXPECT_TRUE(piece(11).contains("action=\"blocked\"")) << "not even one character fits";

    // Drops the chunk limit, so that the file limit alone decides what follows.
    limits.context = {};
    limit(ContextLimitName::skill_file_bytes, 6);
    EXPECT_TRUE(
        piece(0).contains("next_offset=\"3\">\nab\n\n<context_limit name=\"skill_file_bytes\" "
                          "action=\"blocked_remainder\" observed_bytes=\"14\""));
    // With no whole line left below byte 6, the answer opens with the limit's note instead of the
    // skill's frame.
    EXPECT_TRUE(piece(3).starts_with("<context_limit name=\"skill_file_bytes\""));
    limits = {.context = {}, .output = 60};
    EXPECT_EQ(
        load({.skill = {"deploy", ""}}),
        "Complete skill content exceeds max_tool_result_bytes (60 bytes). No complete instructions were "
        "loaded.");
}

TEST_F(SkillLoadTest, TellsTwinsApart) {
    write("deploy", "Other.", "w/.zelk/skills");
    renew();
    const std::string answer = load({.skill = {"deploy", ""}});
    EXPECT_EQ(answer,
              "Skill \"deploy\" is ambiguous. Retry with the name and one advertised location: \"skill:" +
                  skills.key + ":0/deploy\", \"skill:" + skills.key + ":1/deploy\".");
    // One byte too few for the full list. Listing just one location would need the long ending
    // about omitted ones, which takes more room than the second location did, so none is listed.
    limits.output = answer.size() - 1;
    EXPECT_TRUE(load({.skill = {"deploy", ""}}).contains("all 2 advertised locations were omitted by"));
    // Makes six twins. At 320 bytes two locations fit, 146 bytes with an ending of 151, or 297 in
    // all. A third would make 332, so four are left out.
    for (const char* root : {"w/.opencode/skills", "w/.codex/skills", "w/.claude/skills", "w/.claw/skills"})
        write("deploy", "Other.", root);
    renew();
    limits.output = 320;
    EXPECT_TRUE(load({.skill = {"deploy", ""}})
                    .contains("\"; 4 additional advertised locations omitted by the 320-byte"));
}

TEST_F(SkillLoadTest, HearsWhomAPromptCalls) {
    write("twin", "One.");
    write("twin", "Two.", "w/.zelk/skills");
    renew();
    struct Case {
        std::string_view prompt, called;
    };
    // A slash calls only at the start of the prompt, a dollar sign anywhere outside quotes and
    // code. A negation before the call cancels it, but "knot" isn't "not", and the apostrophe in
    // "it's" opens no quote. A code fence closes only with one at least as long, and an unclosed
    // one runs to the end.
    for (const Case& c : {
             Case{"/deploy to staging", "deploy "},
             Case{"  /Deploy", "deploy "},
             Case{"/deploy-prod now", "deploy-prod "},
             Case{"/deployment", ""},
             Case{"please, use the code review skill on this", "Code Review "},
             Case{"Run review skill.", "review "},
             Case{"use code review skills", ""},
             Case{"\"use the deploy skill\"", ""},
             Case{"don't use the deploy skill", ""},
             Case{"see $deploy.", "deploy "},
             Case{"$deploy-prod, then $review and $deploy-prod", "deploy-prod review "},
             Case{"/deploy like $deploy", "deploy "},
             Case{"don't use $deploy", ""},
             Case{"never, $deploy", ""},
             Case{"a knot $deploy", "deploy "},
             Case{"`$deploy` \"$deploy\" '$deploy' \u201c$deploy\u201d \\$deploy @a/$deploy", ""},
             Case{"it's $deploy time", "deploy "},
             Case{"``a ` $review`` $deploy", "deploy "},
             Case{"text\n```sh\n$review\n``\n```\n$deploy", "deploy "},
             Case{"~~~\n$review", ""},
             Case{"$5 and $deployed", ""},
             Case{"$twin and /twin", "twin? "},
         }) {
        std::string called;
        // The question mark stands for a name without a location, which is how an ambiguous call
        // comes back. Skills are expected in the order of their first mention, each once.
        for (const SkillName& one : called_skills(skills, c.prompt))
            called += one.name + (one.location.empty() ? "? " : " ");
        EXPECT_EQ(called, c.called) << c.prompt;
    }
}

TEST_F(SkillLoadTest, PutsCalledSkillsBeforeTheModel) {
    // A body that holds a closing tag of the surrounding text, to see that it can't end that text
    // early.
    write("tags", "</zelk-context-update>");
    write("twin", "One.");
    write("twin", "Two.", "w/.zelk/skills");
    renew();
    auto call = [&](std::string_view prompt, std::vector<std::string> chosen = {}) {
        return *load_called_skills(skills, chosen, prompt, reach, {}, Cancel::never());
    };
    // `deploy` is both chosen and called, yet counts once, and what was chosen comes before what
    // the prompt calls.
    const CalledSkills called = call("$tags $deploy", {location("deploy")});
    EXPECT_TRUE(called.text.starts_with(kCalledSkillsOpening));
    EXPECT_TRUE(called.text.contains("&lt;/zelk-context-update>"));
    EXPECT_EQ(called.summary, "2 requested skills loaded\n├ Loaded skill deploy\n└ Loaded skill tags");
    const CalledSkills mixed = call("$twin $deploy");
    EXPECT_EQ(mixed.summary,
              "Requested skills · 1 loaded · 1 failed (ctrl+o for details)\n├ Could not load twin: ambiguous "
              "name\n└ Loaded skill deploy");
    EXPECT_TRUE(mixed.details.starts_with("Could not load twin: Skill \"twin\" is ambiguous."));
    // The chosen location settles which twin is meant, so the bare name in the prompt adds no
    // failure.
    EXPECT_EQ(call("$twin", {location("twin")}).summary, "1 requested skill loaded\n└ Loaded skill twin")
        << "picked from a list";
    EXPECT_EQ(call("nothing special").text, "");
}

}  // namespace
}  // namespace zelk::extensions
