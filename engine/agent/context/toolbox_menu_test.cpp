/*
 * Checks the toolbox menu by whole turns with a scripted model: a test changes the skills of the
 * fixture, calls ask, and reads the menu and the last message out of the request that the model
 * got. The history stays in the session between calls to ask, so a second call sees what the first
 * one recorded.
 */
#include "engine/agent/context/toolbox_menu.h"

#include <gtest/gtest.h>

#include "engine/agent/compaction/state.h"
#include "engine/agent/moments.h"
#include "engine/extensions/skills/skill_catalog.h"
#include "tests/scripted_turn.h"

namespace zelk::agent {
namespace {

struct ToolboxMenu : testing::Test {
    ToolboxMenu() {
        test::use_local_model(session);
        session.workshop = tools::make_workshop(session.settings);
        session.setup.tools = tools::built_in_tools(session.workshop);
    }
    void add(std::string name, std::string description, std::string location = {}) {
        // An index into `all`: the push order makes told[i] equal to i, which is why keep can cut
        // both lists to the same length.
        skills.told.push_back(static_cast<uint32_t>(skills.all.size()));
        skills.all.push_back({std::move(name), std::move(description), std::move(location), {}});
    }
    void keep(size_t count) {
        skills.all.resize(count);
        skills.told.resize(count);
    }
    // The menu in the instructions, and the last thing that the model read.
    std::pair<std::string, std::string> ask() {
        // Each call gets a fresh catalogue copied from `skills`, so changes by add and keep show
        // from the next request on.
        session.workshop.skills = std::make_shared<extensions::SkillCatalog>(skills);
        std::string menu;
        test::ModelStep step{.text = "Done."};
        // Looks at the request while the turn runs. Without a message that contains the marker,
        // the menu stays empty.
        step.before = [&](const providers::ModelRequest& request) {
            for (const SystemMessage& message : request.system)
                if (message.text.contains(marker)) menu = message.text;
        };
        auto model = std::make_shared<test::ScriptedProvider>(std::vector{step});
        model->info.context_window = window;
        session.route.provider = model;
        PromptBegun begun;
        begun.prompt.text = "go on with it";
        const TurnEnd end = run_prompt(session, begun, host, Cancel::never());
        EXPECT_EQ(end.outcome, TurnEnd::Outcome::completed);
        return {menu, test::text_of(model->requests.at(0).back())};
    }

    AgentSession session;
    test::ScriptedHost host;
    extensions::Skills skills;
    uint64_t window = 200'000;
    std::string marker = "<toolbox>";
};

TEST_F(ToolboxMenu, IsWrittenOnceAndNotesTellWhatChanged) {
    add("review", "Reviews a <change>. Then more.", "skill:1:0/review");
    add("twin", "One", "skill:1:0/twin");
    add("twin", "Two", "skill:1:1/twin");
    const auto [menu, first] = ask();
    // The shared name twin brings the locations in; review, which is unique, is listed without its
    // own, and its description ends at the first period.
    EXPECT_TRUE(
        menu.contains("<toolbox>\nSkills\n- review: Reviews a &lt;change&gt;.\n"
                      "- twin (open as skill:1:0/twin): One\n- twin (open as skill:1:1/twin): Two\n"
                      "Tools\n- json_query: "))
        << menu;
    EXPECT_TRUE(menu.ends_with("</toolbox>\n"));
    EXPECT_FALSE(menu.contains("read_file"));
    EXPECT_FALSE(first.contains("The toolbox now"));

    // Without the memory, the menu can come back only from the turn records in the history.
    session.dialogue.memory.reset();  // as another process takes it up
    keep(1);
    const auto [same, note] = ask();
    EXPECT_EQ(same, menu) << "the cached start of the request stays";
    EXPECT_TRUE(note.contains("The toolbox now holds something other than the toolbox menu above lists."));
    EXPECT_TRUE(note.contains("\nSkills: review\nTools: json_query, ")) << note;
    EXPECT_FALSE(ask().second.contains("The toolbox now")) << "once is enough";
}

TEST_F(ToolboxMenu, OutlivesACompactionAsItsNotesDoNot) {
    add("review", "Reviews a change.");
    const std::string menu = ask().first;
    keep(0);
    // Records a note about the emptied skills; the summary below doesn't carry it over, so it must
    // come again.
    EXPECT_TRUE(ask().second.contains("\nTools: json_query, "));
    const auto& first = std::get<conversation::Turn>(*session.dialogue.history.front()).execution;
    const CompactionState state{.toolbox_menu = first.toolbox_menu,
                                .toolbox_menu_hash = first.toolbox_menu_hash};
    session.dialogue.history = {std::make_shared<const HistoryEntry>(
        CompactedSummary{.summary = compaction_state_text(state), .compaction_count = 1})};
    const auto [same, note] = ask();
    EXPECT_EQ(same, menu);
    EXPECT_TRUE(note.contains("\nTools: json_query, ")) << note;
}

TEST_F(ToolboxMenu, IsAListOfSkillsForWhoHasNoToolbox) {
    add("review", "Reviews a change.", "skill:1:0/review");
    skills.roots = {{.path = "/r"}};
    auto tools = *session.setup.tools;
    // Without the tool in the setup, toolbox_menu takes the way of skill_list, whose text has
    // another marker.
    std::erase_if(tools, [](const tools::Tool& tool) { return tool.definition.name == "toolbox"; });
    session.setup.tools = std::make_shared<const std::vector<tools::Tool>>(std::move(tools));
    marker = "<available_skills>";
    EXPECT_TRUE(
        ask().first.contains("Root 0: /r\n- review: Reviews a change. (location: skill:1:0/review)\n"));
}

TEST_F(ToolboxMenu, FitsItsBudget) {
    for (int i = 0; i < 2000; ++i)
        add("skill-" + std::to_string(i), "Does one of very many things for somebody");
    const std::string menu = ask().first;
    // A window of 200'000 allows 16'000 bytes.
    EXPECT_LE(menu.size(), 4 * window / 50);
    EXPECT_TRUE(menu.contains("- and 1940 more skills: find them with toolbox search\n")) << menu;
    EXPECT_TRUE(menu.ends_with("</toolbox>\n"));
    // Ending a list after 60 entries isn't a cut to the budget, so the user hears nothing.
    EXPECT_TRUE(host.heard.empty());

    // Starts a new conversation: otherwise the recorded menu would be returned unchanged, whatever
    // the window.
    session.dialogue = {};
    window = 3'000;  // not even the introduction with an entry
    EXPECT_EQ(ask().first, "");
    ASSERT_EQ(host.heard.size(), 1u);
    EXPECT_TRUE(host.heard[0].contains(
        "The list of skills and tools for the model was cut to fit 240 bytes, the skill_catalog_bytes limit"))
        << host.heard[0];
}

}  // namespace
}  // namespace zelk::agent
