/*
 * Tries the tree on real processes: a family of two shells and a `sleep` is started and looked up,
 * then frozen, spared or killed, and the counts tell who was reached.
 */
#include "base/process/tree.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include "base/process/child.h"
#include "base/process/identity.h"
#include "tests/until.h"

namespace zelk {
namespace {

using std::chrono::milliseconds;

// A shell with a child and a grandchild; it says so when all run.
Child family() {
    // The inner shell puts `sleep` in the background before its `echo`, so the byte read below
    // proves that all three processes exist.
    auto child = Child::start({.argv = {"sh", "-c", "sh -c 'sleep 100 & echo; wait' & wait"}});
    char line;
    EXPECT_EQ(read(child->out().get(), &line, 1), 1);
    return std::move(*child);
}

TEST(ProcessTree, ReachesGrandchildrenAndNobodyElse) {
    Child child = family();
    ProcessTree tree(child.pid());
    ASSERT_TRUE(tree.look());
    EXPECT_EQ(tree.descendants().size(), 2u);
    tree.freeze("test");
    EXPECT_TRUE(test::until([&] { return process_status(child.pid())->stopped; }));
    EXPECT_EQ(tree.signal(SIGKILL, child.pid()).signalled, 0u);  // its group is spared
    // No member is in a session of that number, so all three count as skipped and none is killed.
    EXPECT_EQ(tree.kill_in_session(getsid(0) + 1).elsewhere, 3u);
    EXPECT_TRUE(tree.alive());
    EXPECT_EQ(tree.signal(SIGKILL).signalled, 3u);
    EXPECT_EQ(child.wait()->value, SIGKILL);
    EXPECT_TRUE(test::until([&] { return !tree.alive(); }));
}

TEST(ProcessTree, EndsPolitelyFirst) {
    Child child = family();
    ProcessTree tree(child.pid());
    ASSERT_TRUE(tree.look());
    TreeEnding ending(2000);
    tree.freeze("test");  // so that TERM has no effect yet
    ending.step(tree, false, 1000);
    ending.step(tree, false, 2999);
    EXPECT_TRUE(tree.alive());
    // Asked at 1000 with a grace of 2000: 2999 was still within it, 3000 is not.
    ending.step(tree, false, 3000);
    EXPECT_EQ(child.wait()->value, SIGKILL);
}

}  // namespace
}  // namespace zelk
