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

thread_local KnownWait* innermost = nullptr;

constexpr unsigned bit(BlockingWork work) { return 1u << static_cast<unsigned>(work); }

void fail_in_tests(const std::string& text) {
    trace("input_loop", "{}", text);
    if (test_switch(TestSwitch::end_at_blocked_loop) != "1") return;
    std::fprintf(stderr, "%s\n", text.c_str());
    std::abort();
}

}  // namespace

void input_loop::report(BlockingWork work) {
    if (innermost && (innermost->allowed_ & bit(work))) {
        innermost->waited_ = true;
        return;
    }
    fail_in_tests("blocking work on the input loop: " + std::string(kWork[work]));
}

KnownWait::KnownWait(std::string_view name, std::initializer_list<BlockingWork> allowed)
    : name_(name), outer_(innermost) {
    for (BlockingWork work : allowed) allowed_ |= bit(work);
    if (input_loop::runs_here) innermost = this;
}

KnownWait::~KnownWait() {
    if (innermost != this) return;
    innermost = outer_;
    if (outer_) outer_->waited_ |= waited_;
    if (!waited_)
        fail_in_tests("input loop wait " + std::string(name_) +
                      " is listed but did not wait: remove its KnownWait");
}

}  // namespace zelk
