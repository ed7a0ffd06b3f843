#include "app/panel/panel.h"

#include "app/panel/simulator_tab.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/transcript.h"
#include "app/window/window_test.h"

namespace zelk::app {
namespace {

class Panel : public MainWindowTest {
protected:
    void open_with_task() {
        connect_provider();
        open();
        ASSERT_TRUE(window->wait_for([&] { return current_thread(std::as_const(main->app)) != nullptr; }));
    }
    ToolCallItem agent(std::string id, std::string status, std::string input, std::string output) {
        return {.id = std::move(id),
                .name = "agent",
                .title = "Agent",
                .kind = "other",
                .status = std::move(status),
                .output_text = std::move(output),
                .diffs = {},
                .locations = {},
                .raw_input = std::move(input)};
    }
};

TEST_F(Panel, TabsOpenOnceAndTheLastOneTakesThePanelWithIt) {
    open_with_task();
    auto settle = [&] { window->pass_time(std::chrono::milliseconds(300)); };
    window->key("ctrl-j");
    settle();
    EXPECT_TRUE(window->click("ib-rt-plus"));
    EXPECT_TRUE(window->click("ib-rt-plus"));
    EXPECT_EQ(window->find("pop-rt-add-menu"), nullptr);
    auto pick = [&](std::string_view label) {
        EXPECT_TRUE(window->click("ib-rt-plus"));
        for (size_t i = 0; i < panel_tabs().size(); ++i)
            if (window->text_of("rt-pick/" + std::to_string(i)) == label) {
                EXPECT_TRUE(window->click("rt-pick/" + std::to_string(i)));
                return;
            }
        ADD_FAILURE() << label;
    };
    pick("Memory");
    pick("Tasks");
    pick("Memory");
    auto& panel = main->memory.of<PanelMemory>();
    ASSERT_EQ(panel.tabs.size(), 3U) << "with the one that showed at first";
    window->move({0, 0});
    EXPECT_TRUE(window->click("rt-x/0"));
    EXPECT_NE(window->find("memory-tab"), nullptr);
    EXPECT_TRUE(window->click("rt-x/0"));
    EXPECT_NE(window->find("right-tasks"), nullptr);
    EXPECT_TRUE(window->click("rt-x/0"));
    settle();
    EXPECT_EQ(window->find("panel"), nullptr);
    window->key("ctrl-,");  // there is none beside the settings
    window->key("ctrl-j");
    settle();
    EXPECT_NE(window->find("right-tasks"), nullptr);
}

TEST_F(Panel, TheConversationStaysUsableInANarrowWindow) {
    open_with_task();
    window->resize(820, 540);
    auto settle = [&] { window->pass_time(std::chrono::milliseconds(300)); };
    window->key("ctrl-j");
    settle();
    EXPECT_GE(window->box_of("main")->width, 418);
    EXPECT_EQ(window->find("hdr-project"), nullptr) << "the title needs its room";
    EXPECT_EQ(window->find("sidebar"), nullptr);
    window->key("ctrl-j");
    settle();
    EXPECT_NE(window->find("sidebar"), nullptr) << "there is room for it again";
    window->key("ctrl-j");
    settle();
    window->key("ctrl-b");  // now that one is wanted
    settle();
    EXPECT_EQ(window->find("panel"), nullptr);
    EXPECT_NE(window->find("sidebar"), nullptr);
    window->resize(1600, 1000);
    window->key("ctrl-j");
    settle();
    const ui::Box edge = *window->box_of("right-resize");
    window->press({edge.x + 1, 500});
    window->move({200, 500});
    window->release({200, 500});
    EXPECT_NEAR(window->box_of("main")->width, 420, 2);
    EXPECT_EQ(window->box_of("panel")->width, 1600 - 260 - 420);
}

TEST_F(Panel, TasksAreTheChecklistAndWhoElseWorks) {
    open_with_task();
    show_panel_tab(main.cell().value, *std::make_unique<Cx>(main, ui::Context()), {"tasks", {}});
    EXPECT_TRUE(sees("right-tasks", "No tasks or agents yet"));
    main.update([&](MainWindow& in, Cx& cx) {
        ThreadState& thread = *current_thread(in.app);
        thread.plan = {
            {"Read the notes", "completed"}, {"Write the page", "in_progress"}, {"Look at it", "pending"}};
        ToolCallItem reader =
            agent("1", "completed", R"({"request":{"agent":"reader","message":"Read all\nof it"}})", "Sent");
        reader.agent_works = true;
        add_item(thread, std::move(reader));
        add_item(thread, agent("2", "in_progress", R"({"role":"writer","model":"openai/gpt-4o-mini"})", ""));
        add_item(thread, agent("3", "completed", "{}", R"({"result":"\n  All is well.\nMore"})"));
        cx.notify();
    });
    EXPECT_TRUE(sees("right-tasks", "1 of 3"));
    EXPECT_EQ(window->text_of("rt-t/0"), "Tasks 3");
    EXPECT_EQ(window->text_of("tk-agent/0"), "reader Working Read all");
    EXPECT_EQ(window->text_of("tk-agent/1"), "writer GPT-4o Mini Working");
    EXPECT_EQ(window->text_of("tk-agent/2"), "Agent Done All is well.");
}

TEST_F(Panel, ASimulatedPhoneSaysWhereItCouldRun) {
    open_with_task();
    main.update([](MainWindow& in, Cx& cx) { show_panel_tab(in, cx, {"ios", {}}); });
    window->pass_time(std::chrono::milliseconds(300));
    EXPECT_EQ(window->text_of("sim-dev-pick"), "Select device");
    ASSERT_TRUE(window->click("sim-start-big"));
    EXPECT_TRUE(sees("simulator", "iOS Simulator is only available on macOS."));
    EXPECT_EQ(window->text_of("sim-power"), "Start");
    // As where a phone runs.
    main.update([](MainWindow& in, Cx& cx) {
        in.memory.of<SimulatorMemory>().devices = {{"1", "Phone", "OS 1", true}, {"2", "Tablet", "OS 2"}};
        cx.notify();
    });
    EXPECT_TRUE(sees("sim-bezel", "Booting simulator..."));
    ASSERT_TRUE(window->click("sim-dev-pick"));
    EXPECT_EQ(window->text_of("sim-d/0"), "Phone OS 1 · Running");
    ASSERT_TRUE(window->click("sim-d/1"));
    EXPECT_EQ(window->text_of("sim-dev-pick"), "Tablet · OS 2");
    EXPECT_EQ(store->text("last_sim_udid"), "2");
}

}  // namespace
}  // namespace zelk::app
