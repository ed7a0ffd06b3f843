#include "base/process/parent.h"

#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <cerrno>

#include "base/files/fd.h"
#include "base/process/live_children.h"
#include "base/process/pidfd.h"
#include "base/sync/cancel.h"
#include "base/sync/thread.h"

namespace zelk {
namespace {

void watch(pid_t parent, bool is_parent) {
    Fd process(pidfd_open(parent, 0));
    if (!process && errno != ESRCH) return;
    // Its number may have been given out anew just before; our own parent's change shows that.
    if (process && is_parent == (getppid() == parent))
        (void)wait_for_fd(process.get(), POLLIN, {}, Cancel::never());
    if (getpgrp() == getpid()) kill(0, SIGTERM);
    sleep(3);
    kill(getpid(), SIGTERM);
    sleep(1);
    end_live_children();
    _exit(0);
}

}  // namespace

void end_with(pid_t parent) {
    bool is_parent = getppid() == parent;
    auto thread = Thread::start("parent", [=] { watch(parent, is_parent); });
    if (thread) thread->detach();
}

}  // namespace zelk
