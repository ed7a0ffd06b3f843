/*
 * Starts threads and owns them through Thread, whose joinable_ tells whether a join or detach is
 * still due. start puts the name and the work on the heap; run takes them over in the new thread,
 * sets up the signal stack and calls the work. join, detach and moves clear joinable_ as they read
 * it, so a second join does nothing.
 */
#include "base/sync/thread.h"

#include <signal.h>
#include <sys/mman.h>
#include <time.h>

#include <cstddef>
#include <memory>
#include <string>
#include <utility>

#include "base/sync/input_loop.h"

namespace zelk {
namespace {

constexpr size_t kStack = 16 << 20;
constexpr size_t kSignalStack = 256 << 10;

// The calling thread's signal stack, given back when the thread ends.
class SignalStack {
public:
    SignalStack() {
        memory_ = ::mmap(nullptr, kSignalStack, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory_ == MAP_FAILED) return;  // signals then run on the thread's own stack
        stack_t stack{.ss_sp = memory_, .ss_flags = 0, .ss_size = kSignalStack};
        ::sigaltstack(&stack, nullptr);
    }
    // The kernel must forget the stack before its memory goes, or a later signal would be handled
    // on unmapped pages.
    ~SignalStack() {
        if (memory_ == MAP_FAILED) return;
        stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
        ::sigaltstack(&none, nullptr);
        ::munmap(memory_, kSignalStack);
    }
    SignalStack(const SignalStack&) = delete;
    SignalStack& operator=(const SignalStack&) = delete;

private:
    void* memory_;
};

struct Start {
    std::string name;
    std::function<void()> work;
};

void* run(void* argument) {
    std::unique_ptr<Start> start(static_cast<Start*>(argument));
    ::pthread_setname_np(::pthread_self(), start->name.c_str());
    install_signal_stack();
    start->work();
    return nullptr;
}

}  // namespace

Result<Thread> Thread::start(const char* name, std::function<void()> work) {
    // Linux takes names of at most 15 bytes and a final zero, and refuses longer ones instead of
    // cutting them.
    auto start = std::make_unique<Start>(std::string(name).substr(0, 15), std::move(work));
    pthread_attr_t attributes;
    ::pthread_attr_init(&attributes);
    ::pthread_attr_setstacksize(&attributes, kStack);
    // A new thread has the mask of the one that starts it.
    sigset_t all, before;
    ::sigfillset(&all);
    // A fault raised while its signal is blocked kills the process without running a handler, so
    // these stay open.
    for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP, SIGSYS}) ::sigdelset(&all, fault);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);
    Thread thread;
    int failed = ::pthread_create(&thread.thread_, &attributes, run, start.get());
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    ::pthread_attr_destroy(&attributes);
    if (failed) return fail("SystemResources");
    // The new thread owns the Start by now and may already have deleted it. After a failed start
    // the unique_ptr still frees it.
    start.release();
    thread.joinable_ = true;
    return thread;
}

Thread::Thread(Thread&& other) noexcept
    : thread_(other.thread_), joinable_(std::exchange(other.joinable_, false)) {}

Thread& Thread::operator=(Thread&& other) noexcept {
    if (this == &other) return *this;
    // Waits for the thread held so far, whose handle is about to be overwritten.
    join();
    thread_ = other.thread_;
    joinable_ = std::exchange(other.joinable_, false);
    return *this;
}

void Thread::join() {
    if (!std::exchange(joinable_, false)) return;
    if (input_loop::runs_here) {  // a thread that only has to return yet holds up nobody
        timespec until{};
        ::clock_gettime(CLOCK_REALTIME, &until);
        // The timed join wants a moment with less than a second of nanoseconds: 990,000,000 plus
        // 20 ms is 1,010,000,000, which becomes one second more and 10,000,000.
        until.tv_nsec += 20'000'000;
        until.tv_sec += until.tv_nsec / 1'000'000'000;
        until.tv_nsec %= 1'000'000'000;
        if (::pthread_timedjoin_np(thread_, nullptr, &until) == 0) return;
        before_blocking(BlockingWork::thread_join);
    }
    ::pthread_join(thread_, nullptr);
}

void Thread::detach() {
    if (std::exchange(joinable_, false)) ::pthread_detach(thread_);
}

// Built at a thread's first call and destroyed when that thread ends; further calls change
// nothing.
void install_signal_stack() { static thread_local SignalStack stack; }

}  // namespace zelk
