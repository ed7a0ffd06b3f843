// A desktop of the test's own, with a dialog that the agent answers.
#include <gtest/gtest.h>

#include <optional>

#include "app/desktop_control/computer_use.h"
#include "app/state/submit.h"
#include "app/state/test_window.h"
#include "app/state/turn.h"
#include "base/net/json_rpc.h"

namespace zelk::app {
namespace {

// The first line that a server prints: where it is reached.
Child start_server(std::vector<std::string> argv, std::string& address) {
    auto server = Child::start({.argv = std::move(argv), .err = Command::Stream::null});
    EXPECT_TRUE(server);
    rpc::LineReader lines(server->out().get());
    address = lines.next(Deadline::in_ms(20'000), Cancel::never()).value_or(std::string());
    return *std::move(server);
}

class DesktopRoom : public testing::Test, protected TestWindow {
protected:
    DesktopRoom() {
        std::string number, bus;
        screen_ = start_server({"Xvfb", "-displayfd", "1", "-screen", "0", "1024x768x24", "-nolisten", "tcp"},
                               number);
        display_.emplace("DISPLAY", (":" + number).c_str());
        bus_server_ = start_server({"dbus-daemon", "--session", "--nofork", "--print-address=1"}, bus);
        bus_.emplace("DBUS_SESSION_BUS_ADDRESS", bus.c_str());
        manager_ =
            Child::start({.argv = {"openbox"}, .out = Command::Stream::null, .err = Command::Stream::null})
                .value();
    }
    ~DesktopRoom() override { stop_desktop_workers(); }

    std::optional<Child> screen_, bus_server_, manager_;
    std::optional<test::TempEnvironment> display_, bus_;
    test::TempEnvironment no_wayland_{"WAYLAND_DISPLAY", nullptr}, modules_{"GTK_MODULES", "gail:atk-bridge"};
};

TEST_F(DesktopRoom, TheAgentFindsAButtonAndClicksItAfterAYes) {
    auto dialog = Child::start({.argv = {"zenity", "--question", "--title", "A question", "--text",
                                         "Delete it?", "--ok-label", "Delete"},
                                .err = Command::Stream::null});
    ASSERT_TRUE(dialog);
    ASSERT_TRUE(run({.argv = {"xdotool", "search", "--sync", "--onlyvisible", "--name", "A question"}},
                    {.deadline = Deadline::in_ms(20'000)}));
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
    const auto end = dialog->wait(Deadline::in_ms(5'000));
    ASSERT_TRUE(end) << model.requests().back().results.back();
    EXPECT_TRUE(end->ok());
    close();
}

}  // namespace
}  // namespace zelk::app
