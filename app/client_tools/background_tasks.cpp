#include "app/client_tools/background_tasks.h"

#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "base/process/orphans.h"
#include "base/text/number.h"
#include "base/text/utf8.h"
#include "engine/config/agent_environment.h"

namespace zelk::app {
namespace {

constexpr size_t kMostOutput = 24'000, kKeptOutput = 16'000, kMostFinished = 31;
constexpr std::chrono::milliseconds kGrace(2000);  // between a request to end and the end

}  // namespace

struct BackgroundTasks::Task {
    Task(std::string its_id, std::string its_command, Child its_child)
        : id(std::move(its_id)), command(std::move(its_command)), child(std::move(its_child)) {
        guard_from_orphaning(child.pid());
    }
    ~Task() { end(Deadline::in(kGrace)); }

    // Also of what the command left behind: its group stands until then, for the number of an ended process
    // may be another's.
    void end(Deadline until) {
        stop.request();
        std::lock_guard lock(ending);
        thread.join();
        if (child.ended()) return;
        child.stop(std::chrono::milliseconds(finished ? 0 : until.poll_ms()));
        unguard(child.pid());
        finish(std::nullopt);
    }

    void finish(std::optional<int> code) {
        std::lock_guard lock(mutex);
        if (!std::exchange(finished, true)) exit_code = code;
        changed.notify_all();
    }

    void take(std::string& part, int from);
    void follow();

    Look look(size_t bytes) const {
        std::lock_guard lock(mutex);
        const auto age = std::chrono::steady_clock::now() - began;
        return {
            .id = id,
            .command = command,
            .finished = finished,
            .exit_code = exit_code,
            .seconds = static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::seconds>(age).count()),
            .output = std::string(utf8_suffix(output, bytes))};
    }

    const std::string id, command;
    const std::chrono::steady_clock::time_point began = std::chrono::steady_clock::now();
    Child child;
    const Cancel stop;
    std::mutex ending;

    mutable std::mutex mutex;
    mutable std::condition_variable changed;
    std::string output;
    bool finished = false;
    std::optional<int> exit_code;

    Thread thread;  // the last one: it uses the others
};

// Whole characters only; the rest comes with what follows.
void BackgroundTasks::Task::take(std::string& part, int from) {
    char buffer[4096];
    const ssize_t got = ::read(from, buffer, sizeof buffer);
    if (got <= 0) return;
    part.append(buffer, static_cast<size_t>(got));
    size_t whole = part.size();
    for (size_t back = 1; back <= std::min<size_t>(3, part.size()); ++back) {
        const auto lead = static_cast<unsigned char>(part[part.size() - back]);
        if ((lead & 0xc0) == 0x80) continue;
        const size_t length = lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : lead >= 0xc0 ? 2 : 1;
        if (length > back) whole = part.size() - back;
        break;
    }
    std::lock_guard lock(mutex);
    output += to_valid_utf8(std::string_view(part).substr(0, whole));
    part.erase(0, whole);
    if (output.size() > kMostOutput) output = utf8_suffix(output, kKeptOutput);
}

void BackgroundTasks::Task::follow() {
    std::string parts[2];
    pollfd fds[] = {{child.out().get(), POLLIN, 0},
                    {child.err().get(), POLLIN, 0},
                    {child.pid_fd(), POLLIN, 0},
                    {stop.fd(), POLLIN, 0}};
    while (fds[0].fd >= 0 || fds[1].fd >= 0 || fds[2].fd >= 0) {
        if (::poll(fds, std::size(fds), -1) < 0) continue;
        if (fds[3].revents) return;
        for (int i = 0; i < 2; ++i) {
            if (fds[i].revents & POLLIN)
                take(parts[i], fds[i].fd);
            else if (fds[i].revents)
                fds[i].fd = -1;  // closed by all who held it
        }
        // What it printed to its end is read before anybody hears of that.
        if (fds[2].revents && !((fds[0].revents | fds[1].revents) & POLLIN)) {
            siginfo_t info{};
            const bool known = ::waitid(P_PID, static_cast<id_t>(child.pid()), &info, WEXITED | WNOWAIT) == 0;
            finish(known && info.si_code == CLD_EXITED ? std::optional(info.si_status) : std::nullopt);
            fds[2].fd = -1;
        }
    }
}

BackgroundTasks& BackgroundTasks::of_window() {
    static BackgroundTasks tasks;
    return tasks;
}

Result<std::string> BackgroundTasks::start(std::string command, const std::string& folder) {
    Child child = TRY(Child::start(
        {.argv = {"/bin/sh", "-c", command}, .cwd = folder, .environment = config::agent_environment({})}));
    std::unique_lock lock(mutex_);
    const uint64_t number = ++last_;
    auto task = std::make_shared<Task>("bg-" + std::to_string(number), std::move(command), std::move(child));
    task->thread = TRY(Thread::start("bg-task", [raw = task.get()] { raw->follow(); }));
    tasks_.emplace(number, task);
    lock.unlock();
    forget_old();
    return task->id;
}

// What a forgotten one left running ends here, outside the lock.
void BackgroundTasks::forget_old() {
    std::vector<std::shared_ptr<Task>> gone;
    std::lock_guard lock(mutex_);
    size_t finished = 0;
    for (auto at = tasks_.end(); at != tasks_.begin();) {
        --at;
        if (!at->second->look(0).finished || ++finished <= kMostFinished) continue;
        gone.push_back(std::move(at->second));
        at = tasks_.erase(at);
    }
}

std::shared_ptr<BackgroundTasks::Task> BackgroundTasks::find(const std::string& id) const {
    const auto number =
        id.starts_with("bg-") ? read_number<uint64_t>(std::string_view(id).substr(3)) : std::nullopt;
    std::lock_guard lock(mutex_);
    const auto task = tasks_.find(number.value_or(0));
    return task == tasks_.end() || task->second->id != id ? nullptr : task->second;
}

std::optional<BackgroundTasks::Look> BackgroundTasks::look(const std::string& id, size_t output_bytes) const {
    const auto task = find(id);
    return task ? std::optional(task->look(output_bytes)) : std::nullopt;
}

Result<std::optional<BackgroundTasks::Look>> BackgroundTasks::wait(const std::string& id, size_t output_bytes,
                                                                   Deadline until,
                                                                   const Cancel& cancel) const {
    const auto task = find(id);
    if (!task) return std::nullopt;
    std::unique_lock lock(task->mutex);
    auto ended = wait_until(lock, task->changed, until, cancel, [&] { return task->finished; });
    lock.unlock();
    if (!ended && ended.error() != "Timeout") return std::unexpected(std::move(ended).error());
    return task->look(output_bytes);
}

bool BackgroundTasks::stop(const std::string& id) {
    const auto task = find(id);
    if (task) task->end(Deadline::in(kGrace));
    return task != nullptr;
}

void BackgroundTasks::stop_all() {
    std::map<uint64_t, std::shared_ptr<Task>> all;
    {
        std::lock_guard lock(mutex_);
        all.swap(tasks_);
    }
    // All hear of it before anybody waits for one.
    for (const auto& [number, task] : all) task->child.signal_group(SIGTERM);
    const Deadline until = Deadline::in(kGrace / 2);
    for (const auto& [number, task] : all) task->end(until);
}

std::vector<BackgroundTasks::Look> BackgroundTasks::list() const {
    std::vector<Look> all;
    std::lock_guard lock(mutex_);
    for (const auto& [number, task] : tasks_) all.push_back(task->look(0));
    return all;
}

}  // namespace zelk::app
