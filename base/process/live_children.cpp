/*
 * Keeps the ids of running children in a fixed array of atomics, so that a signal handler can end
 * them without a lock. A LiveChild claims a slot before its child starts, fills in the process id
 * once it is known and frees the slot on release. On the way out `closed` is set before the slots
 * are swept, while started() stores its word before it reads `closed`: whichever comes second sees
 * the other, so a child that starts meanwhile is still ended. end_live_children also waits a while
 * for starts that are under way.
 */
#include "base/process/live_children.h"

#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace zelk {
namespace {

constexpr int kSlots = 512;
constexpr uint64_t kStarting = ~uint64_t{0};

// A slot is 0 when free, kStarting while its child is being started, else the process id below how it ends.
constinit std::atomic<uint64_t> slots[kSlots];
constinit std::atomic<bool> closed{false};

// For the starts that are under way when the table closes.
std::mutex mutex;
std::condition_variable start_over;

// Only what a signal handler may call.
void end_child(uint64_t word) {
    pid_t pid = static_cast<pid_t>(word & 0xffffffff);
    switch (static_cast<AtExit>(word >> 32)) {
        case AtExit::kill_group: ::kill(-pid, SIGKILL); break;
        case AtExit::kill_process: ::kill(pid, SIGKILL); break;
        case AtExit::signal_usr1: ::kill(pid, SIGUSR1); break;
        case AtExit::leave: break;
    }
}

void end_all() {
    closed = true;
    for (auto& slot : slots) {
        uint64_t word = slot.load();
        if (word != 0 && word != kStarting) end_child(word);
    }
}

void on_signal(int signal) {
    end_all();
    die_by_signal(signal);
}

bool starting() {
    for (auto& slot : slots) {
        if (slot.load() == kStarting) return true;
    }
    return false;
}

}  // namespace

void end_live_children() {
    end_all();
    std::unique_lock lock(mutex);
    // Gives up after 500 ms, so a start that hangs can't hold up the exit.
    start_over.wait_for(lock, std::chrono::milliseconds(500), [] { return !starting(); });
}

void kill_live_children() { end_all(); }

void end_children_on_signals() {
    for (int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction action{};
        if (sigaction(signal, nullptr, &action) != 0 || action.sa_handler != SIG_DFL) continue;
        action = {};
        action.sa_handler = on_signal;
        sigaction(signal, &action, nullptr);
    }
}

void die_by_signal(int signal) {
    struct sigaction action{};
    action.sa_handler = SIG_DFL;
    sigaction(signal, &action, nullptr);
    sigset_t only;
    sigemptyset(&only);
    sigaddset(&only, signal);
    // Inside its own handler the signal is blocked, and raise would leave it pending.
    pthread_sigmask(SIG_UNBLOCK, &only, nullptr);
    raise(signal);
    // Reached if the signal didn't end us: 143 for SIGTERM, as shells report it.
    _exit(128 + signal);
}

Result<LiveChild> LiveChild::claim() {
    if (closed) return fail("Cancelled");
    for (int i = 0; i < kSlots; ++i) {
        uint64_t free = 0;
        if (slots[i].compare_exchange_strong(free, kStarting)) {
            LiveChild child;
            child.slot_ = i;
            return child;
        }
    }
    return fail("TooManyChildren");
}

LiveChild::LiveChild(LiveChild&& other) noexcept : slot_(std::exchange(other.slot_, -1)) {}

LiveChild& LiveChild::operator=(LiveChild&& other) noexcept {
    if (this != &other) {
        release();
        slot_ = std::exchange(other.slot_, -1);
    }
    return *this;
}

void LiveChild::started(pid_t pid, AtExit at_exit) {
    // The process id sits in the low half: 1234 with kill_process (2) gives 0x2000004d2.
    uint64_t word = static_cast<uint32_t>(pid) | static_cast<uint64_t>(at_exit) << 32;
    slots[slot_] = word;
    if (!closed) return;
    end_child(word);
    std::lock_guard lock(mutex);
    start_over.notify_all();
}

void LiveChild::release() {
    if (slot_ < 0) return;
    slots[std::exchange(slot_, -1)] = 0;
    if (!closed) return;
    // The slot changed before the lock is taken, so the waiter either sees that or gets the
    // notice.
    std::lock_guard lock(mutex);
    start_over.notify_all();
}

}  // namespace zelk
