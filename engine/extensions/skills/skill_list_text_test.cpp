/*
 * Checks the text of the skill list and its counters for exact limits. The fixture holds two
 * roots, one inside the workspace "/w" and one outside with characters that need escaping; add()
 * appends a told skill, and list() returns just the part between the tags, or "-" when no list was
 * made. The whole result stays in made for further checks.
 */
#include "engine/extensions/skills/skill_list_text.h"

#include <gtest/gtest.h>

namespace zelk::extensions {
namespace {

struct SkillListTextTest : testing::Test {
    // The place is taken before the skill is appended, so it is the index of the new one.
    void add(const std::string& name, const std::string& description, uint32_t root = 0) {
        skills.told.push_back(static_cast<uint32_t>(skills.all.size()));
        skills.all.push_back({.name = name,
                              .description = description,
                              .location = "skill:k:" + std::to_string(root) + "/" + name,
                              .root = root});
    }
    // What stands between the tags.
    std::string list(const SkillListLimits& limits) {
        made = skill_list_text(skills, "/w", limits);
        constexpr std::string_view kOpening = "<available_skills>\n", kEnd = "</available_skills>\n";
        const size_t from = made.text.find(kOpening);
        if (from == std::string::npos) return "-";
        EXPECT_TRUE(made.text.ends_with(kEnd));
        return made.text.substr(from + kOpening.size(),
                                made.text.size() - from - kOpening.size() - kEnd.size());
    }

    Skills skills{.roots = {{.path = "/w/skills"}, {.path = "/home/<me>"}}};
    SkillListText made;
};

TEST_F(SkillListTextTest, SharesOutTheRoomThatThereIs) {
    EXPECT_EQ(list({.all = 9999}), "-");
    add("a", "One & two");
    add("b", "Three", 1);
    const std::string frame =
        "Root 0: skills\nRoot 1: /home/&lt;me&gt;\n- a:  (location: skill:k:0/a)\n- b:  (location: "
        "skill:k:1/b)\n";
    EXPECT_EQ(list({.all = 9999}),
              "Root 0: skills\nRoot 1: /home/&lt;me&gt;\n- a: One &amp; two (location: skill:k:0/a)\n"
              "- b: Three (location: skill:k:1/b)\n");
    EXPECT_TRUE(made.left_out.empty() && made.shortened == 0);

    // 390 is the size of the fixed header and end; with the frame it is the least that holds both
    // skills without descriptions.
    const size_t least = 390 + frame.size();
    // In turn "One " and "Thre" take 8 of the 12 bytes. "&amp;" needs 5 and only 4 are left, so
    // "a" stops there, while "b" still gets its last letter.
    EXPECT_TRUE(list({.all = least + 12}).contains("- a: One  (location: skill:k:0/a)\n- b: Three (loc"))
        << "an entity is whole or not there";
    EXPECT_EQ(made.shortened, 1u);
    EXPECT_EQ(list({.all = least}), frame);
    // One byte too few for both: dropping "b" frees 55 bytes, of which the omitted line takes 19,
    // so the 13 bytes of the first description now fit whole.
    EXPECT_EQ(list({.all = least - 1}),
              "Root 0: skills\n- a: One &amp; two (location: skill:k:0/a)\nOmitted skills: 1.\n");
    EXPECT_EQ(made.left_out, std::vector<std::string_view>{"b"});
    EXPECT_EQ(list({.all = 300}), "-");
    EXPECT_EQ(made.left_out.size(), 2u);
}

TEST_F(SkillListTextTest, CutsLongDescriptions) {
    std::string words;
    while (words.size() < 220) words += "wörter, ";
    add("a", words + "and more than that");
    // The cut after 197 characters falls within the 25th "wörter"; it goes back to the blank
    // before, and the comma is dropped.
    EXPECT_TRUE(list({.all = 9999}).contains("wörter... (loc")) << made.text;
    // Two bytes would end in the middle of "ö", so only "w" remains.
    EXPECT_TRUE(list({.all = 9999, .description = 2}).contains("- a: w (loc"));
    EXPECT_EQ(made.clipped, 1u);
    skills.all[0].description = std::string(200, 'x');
    EXPECT_TRUE(list({.all = 9999}).contains("x (loc"));
    const size_t whole = made.text.size();
    // Again 200 characters, but now 300 bytes: the same limit holds them when it counts characters
    // and is 100 short when it counts bytes.
    skills.all[0].description = std::string(100, 'x');
    for (int i = 0; i < 100; ++i) skills.all[0].description += "é";
    EXPECT_TRUE(list({.all = whole, .in_characters = true}).contains("é (loc"));
    // A shortened description may end in "é" too, so the counter has to be looked at as well.
    EXPECT_FALSE(list({.all = whole}).contains("é (loc") && made.shortened == 0);
}

}  // namespace
}  // namespace zelk::extensions
