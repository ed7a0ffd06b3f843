// A desktop of the test's own, with a dialog that the agent answers.
#include <gtest/gtest.h>

#include "app/desktop_control/computer_use.h"
#include "app/state/submit.h"
#include "app/state/test_window.h"
#include "app/state/turn.h"
#include "tests/desktop_room/desktop_room.h"

namespace zelk::app {
namespace {

class DesktopTest : public testing::Test, protected TestWindow {
protected:
    ~DesktopTest() override { stop_desktop_workers(); }
    test::DesktopRoom room;
};

TEST_F(DesktopTest, TheAgentFindsAButtonAndClicksItAfterAYes) {
    Child dialog = room.ask("A question");
    model.add({.calls = {{"computer_use", R"({"action":"read_ui","app":"zenity"})"}}});
    model.add({.calls = {{"computer_use", R"({"action":"click_text","text":"Delete"})"}}});
    model.add({.text = "It is gone."});
    mode = "ask";
    open();
    ASSERT_TRUE(until_ready());
    submit_composer_message(*app, "delete it");
    for (const std::string_view asked : {"Read what", "Click on"}) {
        ASSERT_TRUE(until([&] { return shown().pending_permission(); })) << transcript();
        EXPECT_TRUE(shown().pending_permission()->subject.contains(asked))
            << shown().pending_permission()->subject;
        answer_permission(*app, "allow_once");
    }
    ASSERT_TRUE(until_idle());
    const auto end = dialog.wait(Deadline::in_ms(5'000));
    ASSERT_TRUE(end) << model.requests().back().results.back();
    EXPECT_TRUE(end->ok());
    close();
}

}  // namespace
}  // namespace zelk::app
