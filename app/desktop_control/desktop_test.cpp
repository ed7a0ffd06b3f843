// A desktop of the test's own, with a dialog that the agent answers.
#include <gtest/gtest.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <thread>

#include "app/desktop_control/computer_use.h"
#include "app/state/submit.h"
#include "app/state/test_window.h"
#include "app/state/turn.h"
#include "base/free_with.h"
#include "base/net/json_rpc.h"
#include "base/process/own_forms.h"
#include "tests/desktop_room/desktop_room.h"

namespace zelk::app {
namespace {

// The agent's whole path, from a typed message to a click in a real dialog, with scripted model
// replies.
class DesktopTest : public testing::Test, protected TestWindow {
protected:
    // This body runs before the members are destroyed, so the workers stop while the room's screen
    // is still there.
    ~DesktopTest() override { stop_desktop_workers(); }
    test::DesktopRoom room;
};

TEST_F(DesktopTest, TheAgentFindsAButtonAndClicksItAfterAYes) {
    Child dialog = room.ask("A question");
    // The replies are used in turn: read the dialog, click its button, then a closing text. The
    // two tool calls lead to the two questions below.
    model.add({.calls = {{"computer_use", R"({"action":"read_ui","app":"zenity"})"}}});
    model.add({.calls = {{"computer_use",
                          R"({"action":"batch","actions":[{"action":"click_text","text":"Delete"}]})"}}});
    model.add({.text = "It is gone."});
    mode = "ask";
    open();
    ASSERT_TRUE(until_ready());
    submit_composer_message(*app, "delete it");
    // Each question has to be answered before the turn goes on, so the order here is the order of
    // the calls above.
    for (const std::string_view asked : {"Read what", "Click on"}) {
        ASSERT_TRUE(until([&] { return shown().pending_permission(); })) << transcript();
        const std::string allows = conversation::text_of(shown().pending_permission()->asked);
        EXPECT_TRUE(allows.contains(asked)) << allows;
        answer_permission(*app, "allow_once");
    }
    ASSERT_TRUE(until_idle());
    // The proof is the dialog's own exit: it ends well only if the click reached it. On a timeout
    // the last tool result is printed.
    const auto end = dialog.wait(Deadline::in_ms(60'000));
    ASSERT_TRUE(end) << model.requests().back().results.back();
    EXPECT_TRUE(end->ok());
    close();
}

class DesktopHands : public testing::Test {
protected:
    ~DesktopHands() override { stop_desktop_workers(); }
    static std::string use(const std::string& input, const Cancel& cancel = Cancel::never()) {
        return use_desktop(json::Document::parse(input)->root(), cancel);
    }
    // The order matters: the folder must exist before its path goes into ZELK_HOME, and members
    // are destroyed in reverse.
    test::TempFolder home;
    test::TempEnvironment state{"ZELK_HOME", home.path().c_str()};
    test::DesktopRoom room;
};

TEST_F(DesktopHands, ATitleThatLooksLikeMoreWindowsIsOne) {
    // The bytes are U+2028, a line separator, and what follows looks like the fields of another
    // entry. Taken for a line break, it would split this window in two, and the button might not
    // be found.
    const Child dialog = room.ask("One\xe2\x80\xa8of 0 1 2 3 4 5 6 7 8");
    const std::string seen = use(R"({"action":"inspect_state"})");
    EXPECT_TRUE(seen.starts_with(R"({"ok":true)") && seen.contains(R"("name":"Delete")")) << seen;
}

// Without a compositor, whatever a window doesn't paint is black.
TEST_F(DesktopHands, WhatIsShownNeverDarkensTheDesktop) {
    const Child dialog = room.ask("A question");
    const std::unique_ptr<xcb_connection_t, FreeWith<xcb_disconnect>> server(xcb_connect(nullptr, nullptr));
    const xcb_screen_t& screen = *xcb_setup_roots_iterator(xcb_get_setup(server.get())).data;
    // True if a square of 30 by 30 pixels is black throughout. The plane mask leaves the unused
    // top byte at 0, so that it can't make black look light.
    const auto is_dark = [&](int x, int y) {
        constexpr uint16_t kSide = 30;
        const std::unique_ptr<xcb_get_image_reply_t, FreeWith<std::free>> picture(
            xcb_get_image_reply(server.get(),
                                xcb_get_image(server.get(), XCB_IMAGE_FORMAT_Z_PIXMAP, screen.root,
                                              int16_t(x), int16_t(y), kSide, kSide, 0xffffff),
                                nullptr));
        const uint8_t* bytes = xcb_get_image_data(picture.get());
        return std::all_of(bytes, bytes + xcb_get_image_data_length(picture.get()),
                           [](uint8_t byte) { return byte == 0; });
    };
    // Polls for up to a minute, as windows appear some time after their process starts.
    const auto until_light = [&](int x, int y) {
        const Deadline end = Deadline::in_ms(60'000);
        while (is_dark(x, y) && !end.passed()) {}
        return !end.passed();
    };
    const int across = screen.width_in_pixels / 2, down = screen.height_in_pixels / 2;
    // The dialog has to be visible in the middle first, or the check at the end would find
    // darkness that the overlay didn't cause.
    ASSERT_TRUE(until_light(across, down));
    auto overlay = Child::start(
        {.argv = {std::getenv("ZELK_PROGRAM"), std::string(kOverlayForm)}, .in = Command::Stream::pipe});
    ASSERT_TRUE(overlay);
    dprintf(overlay->in().get(), "{\"op\":\"pill\",\"text\":\"Here\"}\n");
    // Light at the top edge means that the pill has been drawn; only then is there something to
    // hide.
    ASSERT_TRUE(until_light(across, 20));
    dprintf(overlay->in().get(), "{\"op\":\"hide\"}\n");
    // Fading out takes about a second and a half, so this watches the middle through all of it and
    // a little beyond.
    const Deadline faded = Deadline::in_ms(2'500);
    while (!faded.passed()) ASSERT_FALSE(is_dark(across, down));
}

TEST_F(DesktopHands, AStopAmidTypingLeavesNoKeyDownAndTheClipboardAsItWas) {
    const std::unique_ptr<xcb_connection_t, FreeWith<xcb_disconnect>> server(xcb_connect(nullptr, nullptr));
    // The server reports the keys as bits, one for each key; any byte other than 0 means that some
    // key is held.
    const auto is_down = [&] {
        const std::unique_ptr<xcb_query_keymap_reply_t, FreeWith<std::free>> keys(
            xcb_query_keymap_reply(server.get(), xcb_query_keymap(server.get()), nullptr));
        return keys && std::ranges::any_of(keys->keys, [](uint8_t some) { return some != 0; });
    };
    const auto until = [&](bool wanted) {
        const Deadline end = Deadline::in_ms(60'000);
        while (is_down() != wanted && !end.passed()) {}
        return !end.passed();
    };
    use(R"({"action":"clipboard_set","text":"mine"})");
    // Declared before the thread that uses it, so it is destroyed after that thread has been
    // joined.
    const Cancel stop;
    // use() returns when typing is over, so it needs its own thread. The 4000 letters keep it busy
    // long enough to be stopped midway.
    std::jthread typing(
        [&] { use(R"({"action":"type","text":")" + std::string(4000, 'A') + R"("})", stop); });
    // Waits for a key to go down, so that the stop arrives during typing and not before it.
    EXPECT_TRUE(until(true));
    stop.request();
    typing.join();
    EXPECT_TRUE(until(false));
    EXPECT_EQ(use(R"({"action":"clipboard_get"})"), R"({"ok":true,"text":"mine"})");
}

TEST_F(DesktopHands, AStopAmidADragLetsGo) {
    Child portal = room.portal();
    rpc::LineReader told(portal.out().get());
    // A timeout becomes the word "nothing", which then shows in the failed comparison.
    const auto next = [&] { return told.next(Deadline::in_ms(60'000), Cancel::never()).value_or("nothing"); };
    const Cancel stop;
    std::jthread drag([&] { use(R"({"action":"drag","x":0,"y":0,"to_x":1,"to_y":1})", stop); });
    // The press must be seen before the stop is requested. EXPECT lets the test go on after a
    // mismatch; leaving here would make the thread's destructor wait for a drag that nobody
    // stopped.
    EXPECT_EQ(next(), "button 272 1");
    stop.request();
    EXPECT_EQ(next(), "button 272 0");
}

}  // namespace
}  // namespace zelk::app
