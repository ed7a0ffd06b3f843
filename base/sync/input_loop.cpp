/*
 * Records that the input loop's thread is about to block, and ends the process where a test has
 * asked for that.
 */
#include "base/sync/input_loop.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include "base/test_switches.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

constexpr auto kWork = enum_words<BlockingWork>({{BlockingWork::process_run, "process_run"},
                                                 {BlockingWork::process_spawn, "process_spawn"},
                                                 {BlockingWork::request_open, "request_open"},
                                                 {BlockingWork::thread_join, "thread_join"},
                                                 {BlockingWork::condition_wait, "condition_wait"}});

}  // namespace

void input_loop::report(BlockingWork work) {
    const std::string text = "blocking work on the input loop: " + std::string(kWork[work]);
    trace("input_loop", "{}", text);
    // Without the switch the caller goes on and blocks after all. The trace comes first, so it is
    // made in both cases.
    if (test_switch(TestSwitch::end_at_blocked_loop) != "1") return;
    std::fprintf(stderr, "%s\n", text.c_str());
    std::abort();
}

}  // namespace zelk
