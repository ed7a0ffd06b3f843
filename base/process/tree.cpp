/*
 * Finds the descendants of a root process through /proc and signals them. look() goes from the
 * root through the members, which it extends as it finds children; members stay listed when their
 * parent ends, so those that were orphaned aren't lost. A member is a process id with its start
 * time, and send() compares both before it signals, since ids are given out anew. TreeEnding asks
 * first and kills later, and end_led_session works without a tree, by session.
 */
#include "base/process/tree.h"

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <optional>
#include <utility>

#include "base/files/fd.h"
#include "base/process/identity.h"
#include "base/process/pidfd.h"
#include "base/text/number.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

std::optional<pid_t> positive(std::string_view text) {
    auto value = read_number<pid_t>(text);
    return value >= 1 ? value : std::nullopt;
}

// The threads of a process; none when it is gone.
Result<std::vector<pid_t>> threads_of(pid_t pid) {
    std::vector<pid_t> threads;
    std::string path = "/proc/" + std::to_string(pid) + "/task";
    std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.c_str()), closedir);
    if (!folder && (errno == ENOENT || errno == ESRCH)) return threads;
    if (!folder) return fail_errno(errno);
    while (dirent* entry = readdir(folder.get())) {
        if (auto thread = positive(entry->d_name)) threads.push_back(*thread);
    }
    return threads;
}

std::string read_whole(const std::string& path) {
    std::string text;
    Fd file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    char buffer[4096];
    while (file) {
        ssize_t got = read(file.get(), buffer, sizeof buffer);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) break;
        text.append(buffer, got);
    }
    return text;
}

// The numbers in the children lists that the kernel keeps for each thread.
Result<std::vector<pid_t>> children_of(pid_t pid) {
    std::vector<pid_t> children;
    std::vector<pid_t> threads = TRY(threads_of(pid));
    // A child is listed under the thread that started it, so the main thread's list alone would
    // miss some.
    for (pid_t thread : threads) {
        std::string list =
            read_whole("/proc/" + std::to_string(pid) + "/task/" + std::to_string(thread) + "/children");
        for (size_t at = 0; (at = list.find_first_not_of(" \t\n", at)) != std::string::npos;) {
            size_t end = std::min(list.find_first_of(" \t\n", at), list.size());
            if (auto child = positive(std::string_view(list).substr(at, end - at)))
                children.push_back(*child);
            at = end;
        }
    }
    return children;
}

// Every thread has stopped, or the process is gone.
bool has_stopped(pid_t pid) {
    // A process that is gone has no threads, for which all_of is true; a listing that fails counts
    // as not stopped.
    auto threads = threads_of(pid);
    return threads && std::ranges::all_of(*threads, [&](pid_t thread) {
               std::string line =
                   read_whole("/proc/" + std::to_string(pid) + "/task/" + std::to_string(thread) + "/stat");
               if (line.empty()) return true;
               auto status = parse_process_status(line);
               return status && (status->stopped || status->dead);
           });
}

}  // namespace

void ProcessTree::unreadable(pid_t pid) {
    if (!std::exchange(told_unreadable_, true)) trace("process_tree", "process {} can't be identified", pid);
}

// Takes the parent by value: push_back may move members_, and a reference to one of its elements
// would dangle.
Result<void> ProcessTree::add_children_of(Member parent) {
    auto status = process_status(parent.pid);
    if (!status && status.error() == "ProcessIdentityUnavailable") unreadable(parent.pid);
    // Gone, unreadable or another process under the same number: no error, there is just nothing
    // to add.
    if (!status || status->start_time != parent.start_time) return {};
    std::vector<pid_t> children = TRY(children_of(parent.pid));
    for (pid_t pid : children) {
        auto child = process_status(pid);
        if (!child && child.error() == "ProcessIdentityUnavailable") unreadable(pid);
        // The child may have ended since the listing, and its number may now belong to someone
        // else's child.
        if (!child || child->parent != parent.pid) continue;
        // Happens when look_and_reap lists our own children, of which the root may be one.
        if (root_found_ && pid == root_.pid && child->start_time == root_.start_time) continue;
        auto known = std::ranges::find(members_, pid, &Member::pid);
        if (known == members_.end()) {
            members_.push_back({pid, child->start_time});
        } else if (known->start_time != child->start_time) {
            *known = {pid, child->start_time};  // the number was given out anew
        }
    }
    return {};
}

Result<void> ProcessTree::look() {
    auto status = process_status(root_.pid);
    if (status) {
        // The first sighting fixes the root's start time; a later process with its number won't
        // match.
        if (!std::exchange(root_found_, true)) root_.start_time = status->start_time;
        TRY(add_children_of(root_));
    } else if (status.error() == "ProcessIdentityUnavailable") {
        unreadable(root_.pid);
    }
    // By index, since the loop appends: with root 100 and member 101, a child 103 of 101 is added
    // and visited in this same pass.
    for (size_t i = 0; i < members_.size(); ++i) TRY(add_children_of(members_[i]));  // grows meanwhile
    return {};
}

Result<void> ProcessTree::look_and_reap() {
    TRY(look());
    // Descendants that were handed to this process when their parent ended turn up here, as does
    // any other child it has.
    if (auto self = process_status(getpid())) TRY(add_children_of({getpid(), self->start_time}));
    std::erase_if(members_, [&](const Member& member) {
        // The root's exit status is left for whoever started it. For a process that isn't our
        // child waitpid fails, and /proc decides.
        if (member.pid != root_.pid && waitpid(member.pid, nullptr, WNOHANG) == member.pid) return true;
        auto status = process_status(member.pid);
        if (!status) return status.error() == "ProcessNotFound";
        return status->dead || status->start_time != member.start_time;
    });
    return {};
}

// Sends to one member and tallies it. Zero for spared_group or session turns that check off; a
// member in another session is counted as elsewhere and left alone.
void ProcessTree::send(Member& member, int signal, pid_t spared_group, pid_t session, Tally& tally) {
    // The descriptor is bound to one process: what is checked through /proc after it was opened is what the
    // signal reaches.
    Fd process(pidfd_open(member.pid, 0));
    if (!process) return;
    auto status = process_status(member.pid);
    if (!status || status->dead || status->start_time != member.start_time) return;
    if (session != 0 && getsid(member.pid) != session) {
        ++tally.elsewhere;
        return;
    }
    if (spared_group != 0 && getpgid(member.pid) == spared_group) return;
    if (pidfd_send_signal(process.get(), signal, nullptr, 0) != 0) return;
    ++tally.signalled;
    if (signal == SIGSTOP) member.stopped_by_us = true;
    if (signal == SIGKILL || signal == SIGCONT) member.stopped_by_us = false;
}

// Stops them first, so that they can't start more or react while the others are killed. The kills
// go from the last found to the first and then to the root, so children tend to go before their
// parents.
ProcessTree::Tally ProcessTree::kill_all(pid_t spared_group, pid_t session) {
    Tally tally, ignored;
    if (root_found_) send(root_, SIGSTOP, spared_group, session, ignored);
    for (Member& member : members_) send(member, SIGSTOP, spared_group, session, ignored);
    for (size_t i = members_.size(); i-- > 0;) send(members_[i], SIGKILL, spared_group, session, tally);
    if (root_found_) send(root_, SIGKILL, spared_group, session, tally);
    // Whoever could not be killed must not stay stopped.
    if (root_.stopped_by_us) send(root_, SIGCONT, 0, 0, ignored);
    for (Member& member : members_) {
        if (member.stopped_by_us) send(member, SIGCONT, 0, 0, ignored);
    }
    return tally;
}

ProcessTree::Tally ProcessTree::signal(int signal, pid_t spared_group) {
    if (signal == SIGKILL) return kill_all(spared_group, 0);
    Tally tally;
    for (size_t i = members_.size(); i-- > 0;) send(members_[i], signal, spared_group, 0, tally);
    if (root_found_) send(root_, signal, spared_group, 0, tally);
    return tally;
}

ProcessTree::Tally ProcessTree::kill_in_session(pid_t session) { return kill_all(0, session); }

// Stops the tree and lists it again until a listing finds nobody new, at most 8 times with up to
// 100 ms of waiting each. They stay stopped afterwards: a kill or SIGCONT has to follow.
void ProcessTree::freeze(std::string_view what) {
    constexpr int kPasses = 8, kWaitMs = 100;
    for (int pass = 0; pass < kPasses; ++pass) {
        Tally ignored;
        if (root_found_) send(root_, SIGSTOP, 0, 0, ignored);
        for (Member& member : members_) send(member, SIGSTOP, 0, 0, ignored);
        // Nothing tells when the process of another has stopped: a short while of looking again.
        for (Deadline deadline = Deadline::in_ms(kWaitMs);;) {
            auto running = std::ranges::count_if(members_, [](auto& m) { return !has_stopped(m.pid); }) +
                           (root_found_ && !has_stopped(root_.pid));
            if (running == 0) break;
            if (deadline.passed()) {
                trace("terminal_host",
                      "{}: {} of the processes it started had not stopped after {} ms; listing them again "
                      "anyway",
                      what, running, kWaitMs);
                break;
            }
            poll(nullptr, 0, 1);
        }
        size_t known = members_.size();
        if (auto looked = look(); !looked) {
            trace("terminal_host", "{}: could not list the processes it started again err={}", what,
                  looked.error().name);
        }
        if (members_.size() == known) return;
    }
    trace("terminal_host",
          "{}: what it started still started more after {} stops; killing what the listings found", what,
          kPasses);
}

// A zombie counts as ended, and so does a number that now belongs to another process.
bool ProcessTree::alive() const {
    auto lives = [](const Member& member) {
        auto status = process_status(member.pid);
        return status && !status->dead && status->start_time == member.start_time;
    };
    return (root_found_ && lives(root_)) || std::ranges::any_of(members_, lives);
}

std::vector<pid_t> ProcessTree::descendants() const {
    std::vector<pid_t> pids;
    for (const Member& member : members_) pids.push_back(member.pid);
    return pids;
}

// Each call takes at most one step. With a grace of 2000 and TERM sent at 5000, a call at 6999
// does nothing and one at 7000 kills; `forced` kills at once. After the kill, further calls do
// nothing.
void TreeEnding::step(ProcessTree& tree, bool forced, int64_t now_ms, pid_t spared_group) {
    if (killed_) return;
    if (!forced && asked_at_ < 0) {
        asked_at_ = now_ms;
        auto tally = tree.signal(SIGTERM, spared_group);
        trace("process_tree", "asked {} processes to end", tally.signalled);
    } else if (forced || now_ms - asked_at_ >= grace_ms_) {
        killed_ = true;
        auto tally = tree.signal(SIGKILL, spared_group);
        trace("process_tree", "killed {} processes", tally.signalled);
    }
}

// Kills what belongs to the leader's session, found by going through /proc, and returns whether
// there was anything to kill. Rounds go on until one finds nobody or a second has passed. The
// leader itself is spared unless leader_too is set.
bool end_led_session(pid_t leader, bool leader_too) {
    // Nobody else can get the leader's number while it is unreaped.
    auto members = [&] {
        std::vector<Fd> found;
        std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc"), closedir);
        while (dirent* entry = folder ? readdir(folder.get()) : nullptr) {
            auto pid = positive(entry->d_name);
            if (!pid || (*pid == leader && !leader_too) || getsid(*pid) != leader) continue;
            Fd process(pidfd_open(*pid, 0));
            auto status = process_status(*pid);
            // Asked again now that the descriptor holds the process: before, the number could have
            // changed hands.
            if (process && status && !status->dead && getsid(*pid) == leader)
                found.push_back(std::move(process));
        }
        return found;
    };
    bool any = false;
    const Deadline limit = Deadline::in_ms(1000);
    // What one of them was just starting turns up in the next round.
    for (auto left = members(); !left.empty() && !limit.passed(); left = members()) {
        any = true;
        for (const Fd& process : left) pidfd_send_signal(process.get(), SIGKILL, nullptr, 0);
        // Waits for them to end, so the next round doesn't find them again.
        for (const Fd& process : left) (void)wait_for_fd(process.get(), POLLIN, limit, Cancel::never());
    }
    return any;
}

}  // namespace zelk
