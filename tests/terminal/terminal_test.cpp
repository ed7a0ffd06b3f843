/*
 * Checks the terminal with a shell script that tells its size, reads a typed line and ends with
 * status 3 once the window changes. Each step waits until the one before shows on the screen.
 */
#include "tests/terminal/terminal.h"

#include <gtest/gtest.h>

namespace zelk::test {
namespace {

TEST(Terminal, IsOneForTheProgram) {
    Terminal terminal(
        {"sh", "-c",
         "stty -echo; printf 'size '; stty size; read line; echo \"got $line\"; "
         "trap 'stty size; exit 3' WINCH; printf '\\033[?25lready'; while :; do sleep 0.01; done"});
    EXPECT_TRUE(terminal.shows("size 24 80"));
    terminal.type("hello\r");
    // `ready` is printed after the trap is set, so the resize can't come too early for it.
    EXPECT_TRUE(terminal.shows("got hello\nready"));
    EXPECT_FALSE(terminal.as_before());
    terminal.resize(100, 30);
    EXPECT_EQ(terminal.wait_for_end(), 3);
    EXPECT_TRUE(terminal.screen().contains("ready30 100"));
}

}  // namespace
}  // namespace zelk::test
