/*
 * Checks what the skill menu lists and puts in behind a $, how a slash finds skills by name, and
 * how the arguments of the skills command are read. The fixture joins a real composer and menu to
 * a small catalog; write() sets the text and tells the menu, press() gives a key to the menu
 * alone. Choices among skills of one name are compared by location.
 */
#include "engine/tui/skills/skill_menu.h"

#include <gtest/gtest.h>

#include "engine/tui/composer/composer.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/render/theme.h"
#include "engine/tui/skills/skill_commands.h"

namespace zelk::tui {
namespace {

using extensions::SkillSource;
using Kind = Key::Kind;

// Slots 0 and 2 are both called deploy, so only the location tells which of them a test got.
struct SkillMenuTest : testing::Test {
    SkillMenuTest() {
        add("deploy", "Brings it to the servers", SkillSource::workspace_claude);
        add("review", "Before you deploy", SkillSource::workspace_zelk);
        add("deploy", "From the laptop", SkillSource::global_zelk);
        add("deplore", "From a mod", SkillSource::mod);
        add("hel", "Is no command", SkillSource::global_zelk);
        // Goes after the last add(): told holds indices into all, here 0 to 4.
        for (uint32_t i = 0; i < skills.all.size(); ++i) skills.told.push_back(i);
        catalog = std::make_shared<extensions::SkillCatalog>(skills);
    }
    void add(const std::string& name, const std::string& description, SkillSource source) {
        skills.all.push_back({.name = name,
                              .description = description,
                              .location = "skill:0:" + std::to_string(skills.all.size()) + "/" + name,
                              .source = source});
    }
    bool press(Kind kind, bool shift = false) {
        Key key{kind};
        key.shift = shift;
        if (menu.key(key, composer)) return true;
        return false;
    }
    void write(const std::string& text) {
        composer.set_text(text);
        menu.update(composer);
    }
    // Names in the list, and its tabs.
    std::string shown() {
        std::string text;
        if (!menu.open()) return "-";
        for (const Line& line : menu.view(60, 8, theme)) {
            for (const Span& span : line) text += span.text;
            text += '\n';
        }
        return text;
    }

    extensions::Skills skills;
    std::shared_ptr<extensions::SkillCatalog> catalog;
    // The catalog is set only in the constructor's body, after this member is made, so the lambda
    // has to read it anew at each call.
    SkillMenu menu{{.catalog = [this] { return catalog; }}};
    Composer composer;
    const Theme theme{};
};

TEST_F(SkillMenuTest, ListsWhatFitsBehindADollar) {
    write("first $dep");
    // review is here for its description alone, which has "deploy"; hel has "dep" nowhere.
    EXPECT_EQ(shown(),
              "  deploy   From the laptop           zelk · Global\n"
              "  deplore  From a mod                Mod\n"
              "  deploy   Brings it to the servers  Claude · Workspace\n"
              "  review   Before you deploy         zelk · Workspace\n"
              "  tab  [All]  zelk  Claude\n");
    // Backwards from All goes round to the last tab, Claude, which has just the deploy of slot 0.
    EXPECT_TRUE(press(Kind::tab, true));
    EXPECT_TRUE(shown().starts_with("  deploy  Brings it to the servers  Claude · Workspace\n  tab  All"));
    EXPECT_TRUE(press(Kind::enter));
    EXPECT_EQ(composer.text(), "first $deploy ");
    // No update() ran after the enter: the menu closes by itself when it puts a name in.
    EXPECT_EQ(shown(), "-");
    EXPECT_EQ(menu.chosen(composer.text()), std::vector{skills.all[0].location}) << "not its twin";

    write("$d");
    // Down leaves the first row for deplore, and the longer text must not bring the first one
    // back.
    EXPECT_TRUE(press(Kind::down));
    write("$de");
    EXPECT_TRUE(press(Kind::enter));
    EXPECT_EQ(composer.text(), "$deplore ") << "as it was selected";

    write("now ($depl");
    EXPECT_TRUE(press(Kind::enter));
    EXPECT_EQ(composer.text(), "now ($deploy ");

    // A space behind the $, a $ inside a word, a name that nothing has, and no $ at all.
    for (const char* text : {"$ dep", "@a/$dep", "$zzz", "cost: 5"}) {
        write(text);
        EXPECT_EQ(shown(), "-") << text;
    }
    write("echo $");
    EXPECT_FALSE(press(Kind::enter)) << "nothing was meant yet";
}

TEST_F(SkillMenuTest, KnowsWhichOfTwoASlashMeans) {
    const auto items = menu.named("dep", true);
    // Only names count for a slash, so review is missing here.
    ASSERT_EQ(items.size(), 3u);
    EXPECT_EQ(items[1].name + " " + items[1].cells[1].text, "/deplore mod");
    EXPECT_TRUE(menu.calls_skill("/deploy now"));
    EXPECT_FALSE(menu.calls_skill("/dep"));
    // Nothing was chosen yet, so the text alone doesn't say which deploy is meant.
    EXPECT_TRUE(menu.chosen("/deploy now").empty());
    menu.choose(items[2]);
    EXPECT_EQ(menu.chosen("/deploy now"), std::vector{skills.all[0].location});

    SlashPalette palette(
        {.skills = [&](std::string_view typed, bool with_source) { return menu.named(typed, with_source); }});
    composer.insert("/hel");
    palette.update(composer);
    EXPECT_EQ(palette.line(composer), "/hel") << "not /help";
}

TEST(SkillsCommand, IsReadAsItIsTyped) {
    using Command = SkillsCommand::Kind;
    // Spaces may be doubled, but a tab doesn't part words and capitals don't match. A last --skill
    // without a value stays in the source: "add x --skill" gives "x --skill".
    for (const auto& [typed, command] : std::initializer_list<std::pair<const char*, SkillsCommand>>{
             {"", {Command::list, {}, {}}},
             {" list ", {Command::list, {}, {}}},
             {"LIST", {Command::usage, {}, {}}},
             {"show  pdf", {Command::show, "pdf", {}}},
             {"show\tpdf", {Command::usage, {}, {}}},
             {"add owner/repo --skill pdf", {Command::install, "owner/repo", "pdf"}},
             {"install  ./x --skill=pdf", {Command::install, "./x", "pdf"}},
             {"add --skill pdf", {Command::install, "", "pdf"}},
             {"add x --skill", {Command::install, "x --skill", {}}},
             {"create my skill", {Command::create, "my skill", {}}},
             {"remove", {Command::usage, {}, {}}},
             {"path", {Command::path, {}, {}}},
         })
        EXPECT_EQ(parse_skills_command(typed), command) << typed;
}

}  // namespace
}  // namespace zelk::tui
