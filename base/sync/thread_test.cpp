/*
 * Checks from inside a new thread that both its stacks have their sizes and that its mask blocks
 * SIGTERM but not SIGSEGV.
 */
#include "base/sync/thread.h"

#include <gtest/gtest.h>
#include <signal.h>

namespace zelk {
namespace {

TEST(Thread, HasRoomAndIsNotDisturbed) {
    size_t stack_size = 0, signal_stack_size = 0;
    bool blocked = false, faults_blocked = true;
    {
        // The name has 23 bytes, of which start keeps 15. The thread is joined where this block
        // ends, so the plain variables it writes can be read below without a lock.
        auto thread = Thread::start("a name that is too long", [&] {
            pthread_attr_t attributes;
            pthread_getattr_np(pthread_self(), &attributes);
            pthread_attr_getstacksize(&attributes, &stack_size);
            pthread_attr_destroy(&attributes);
            stack_t signals;
            sigaltstack(nullptr, &signals);
            signal_stack_size = signals.ss_size;
            sigset_t mask;
            pthread_sigmask(SIG_SETMASK, nullptr, &mask);
            blocked = sigismember(&mask, SIGTERM);
            faults_blocked = sigismember(&mask, SIGSEGV);
        });
        ASSERT_TRUE(thread);
    }
    EXPECT_GE(stack_size, 16u << 20);
    EXPECT_EQ(signal_stack_size, 256u << 10);
    EXPECT_TRUE(blocked);
    EXPECT_FALSE(faults_blocked);
}

}  // namespace
}  // namespace zelk
