/*
 * Checks that keys, decoded from the bytes a terminal sends, lead to the shortcuts read from a
 * setting, and that shortcut_use sorts command lines into run, type and none.
 */
#include "engine/tui/commands/shortcuts.h"

#include <gtest/gtest.h>

#include "engine/tui/input/key_decoder.h"

using namespace zelk::tui;

TEST(Shortcuts, BelongToTheirKeys) {
    auto shortcuts = read_shortcuts(
        R"({"alt+m":"/status","f5":"/help","ctrl+shift+page_down":{"provider":"codex","model":"m","effort":"high"},)"
        R"("ctrl+o":"/help","alt+x":{"model":""}})");
    // Five entries go in. The one for ctrl+o and the preset with an empty model drop out, which
    // leaves three.
    EXPECT_EQ(shortcuts.size(), 3u) << "reserved keys and broken presets are left out";
    auto bound = [&](std::string_view bytes) -> std::string {
        const Shortcut* found = find_shortcut(shortcuts, KeyDecoder().read(bytes).at(0));
        return !found          ? "-"
               : found->preset ? found->preset->model + " " + found->preset->effort
                               : found->command;
    };
    EXPECT_EQ(bound("\x1bm"), "/status");
    EXPECT_EQ(bound("\x1b[15~"), "/help");
    // The modifier 6 is 1 plus 1 for shift plus 4 for ctrl; without it, the same key must find
    // nothing.
    EXPECT_EQ(bound("\x1b[6;6~"), "m high");
    EXPECT_EQ(bound("\x1b[6~"), "-");
    EXPECT_EQ(bound("m"), "-");
}

TEST(Shortcuts, RunOnlyWhatNeedsNoSecondLook) {
    using enum ShortcutUse;
    for (auto [line, use] :
         {std::pair{"/status", run}, std::pair{"/model", run}, std::pair{"/model gpt", type},
          std::pair{"/effort", type}, std::pair{"/effort high", run},
          std::pair{"/permissions full-access", none}, std::pair{"hello", none}})
        EXPECT_EQ(shortcut_use(line), use) << line;
}
