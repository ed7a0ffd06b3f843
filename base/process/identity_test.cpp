/*
 * Checks the parser with made-up stat lines, then the identity text with live processes and with
 * texts written by hand.
 */
#include "base/process/identity.h"

#include <gtest/gtest.h>
#include <unistd.h>

namespace zelk {
namespace {

using std::chrono::milliseconds;

TEST(ProcessIdentity, ReadsAnyNameAndRefusesHalfALine) {
    // Begins at field 4, the parent. Fields 14 to 17 are 10, 20, 30 and 40, together 100 ticks;
    // field 22 is the start time 987.
    std::string rest = " 1 1 1 0 -1 4194560 1 2 3 4 10 20 30 40 20 0 1 0 987 1 2";
    // The name is `a) R (b`: a parser that stopped at the first `)` would take R for the state.
    auto status = parse_process_status("77 (a) R (b) Z" + rest);
    ASSERT_TRUE(status);
    EXPECT_EQ(status->start_time, 987u);
    EXPECT_EQ(status->parent, 1);
    EXPECT_TRUE(status->dead);
    EXPECT_EQ(status->cpu_time, milliseconds(100 * 1000 / sysconf(_SC_CLK_TCK)));
    EXPECT_EQ(parse_process_status("77 (a) R 1 1 1").error(), "ProcessIdentityUnavailable");
}

TEST(ProcessIdentity, NamesOneProcess) {
    std::string us = *process_identity(getpid());
    EXPECT_TRUE(is_process_identity(us)) << us;
    EXPECT_EQ(same_process(getpid(), us), SameProcess::yes);
    EXPECT_EQ(same_process(1, us), SameProcess::another);  // started long before, in no case in the same tick
    // 0 is refused as a pid before /proc is read, which says nothing about any process.
    EXPECT_EQ(same_process(0, us), SameProcess::unknown);
    std::string boot(32, 'a');
    // Refused are a leading zero, a number beyond 64 bits, upper case, a part too many for linux,
    // and no text at all.
    for (auto& [text, good] : {std::pair{"linux:" + boot + ":0", true},
                               {"linux:" + boot + ":012", false},
                               {"linux:" + boot + ":99999999999999999999", false},
                               {"linux:" + std::string(32, 'A') + ":1", false},
                               {"linux:" + boot + ":1:2", false},
                               {"macos:" + boot + ":1:2", true},
                               {std::string(), false}}) {
        EXPECT_EQ(is_process_identity(text), good) << text;
    }
}

}  // namespace
}  // namespace zelk
