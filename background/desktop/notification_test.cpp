/*
 * Puts a script named notify-send first on the PATH and checks the exact arguments that it gets.
 */
#include "background/desktop/notification.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/temp_folder.h"

namespace zelk::background {
namespace {

TEST(Notification, ShowsWordsAsTheyAreOnTheirLines) {
    const test::TempFolder home;
    // The script writes its arguments, each ended by "|", to a file beside itself.
    const std::string program = home.write("notify-send", "#!/bin/sh\nprintf '%s|' \"$@\" > \"$0.told\"\n");
    ::chmod(program.c_str(), 0700);
    const test::TempEnvironment path("PATH", (home.path() + ":/usr/bin:/bin").c_str());
    // This variant waits, so the file is written before it is read.
    show_last_notification("-x", "Finished.\nNot allowed: <b> & more");
    EXPECT_EQ(home.read("notify-send.told"), "-a|Zelk|--|-x|Finished.\nNot allowed: &lt;b&gt; &amp; more|");
}

}  // namespace
}  // namespace zelk::background
