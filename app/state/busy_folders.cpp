#include "app/state/busy_folders.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>

#include "base/files/home.h"
#include "base/files/resolve_path.h"

namespace zelk::app {
namespace {

constexpr const char* kPlace = "running";

std::string own_names() { return std::to_string(::getpid()) + "-"; }

std::vector<std::string> busy_folders(bool own_too) {
    std::vector<std::string> folders;
    const auto place = Folder::open(state_path(kPlace));
    const auto names = place ? place->names() : Result<std::vector<std::string>>(fail(""));
    if (!names) return folders;
    for (const std::string& name : *names) {
        if (!own_too && name.starts_with(own_names())) continue;
        const auto lock = FileLock::take(*place, name, Deadline::in_ms(0));
        auto folder = read_file(*place, name, PATH_MAX);
        if (!folder || folder->empty()) continue;  // it is just being written
        if (lock)
            (void)place->remove_file(name);  // a killed window's
        else
            folders.push_back(*std::move(folder));
    }
    return folders;
}

bool overlap(const std::string& folder, const std::string& task) {
    const std::string own = real_path(state_folder()).value_or("/");
    // A task that works anywhere has no business among our own files.
    const bool is_around = is_inside(folder, task) && !(is_inside(folder, own) && is_inside(own, task));
    return is_around || is_inside(task, folder);
}

bool is_running(const std::string& folder, bool own_too) {
    const std::string real = real_path(folder).value_or(folder);
    return std::ranges::any_of(busy_folders(own_too),
                               [&](const std::string& other) { return overlap(real, other); });
}

}  // namespace

BusyFolder::BusyFolder(const std::string& folder) {
    static std::atomic<uint64_t> next = 0;
    auto place = Folder::open(state_path(kPlace), Folder::Mode::repair_private, true);
    if (!place) return;
    place_ = *std::move(place);
    name_ = own_names() + std::to_string(next++);
    lock_ = FileLock::take(place_, name_, Deadline::in_ms(100));
    if (lock_) (void)write_all(lock_->fd(), real_path(folder).value_or(folder));
}

BusyFolder::~BusyFolder() {
    if (lock_) (void)place_.remove_file(name_);
}

bool is_task_running_in(const App& app, const std::string& folder) {
    const std::string real = real_path(folder).value_or(folder);
    for (const auto& [id, thread] : app.threads)
        if (const auto other = thread.running ? real_path(thread.folder) : fail("");
            other && overlap(real, *other))
            return true;
    return is_any_task_running_in(real);  // in another window, or the crew in this one
}

bool is_task_running_elsewhere(const std::string& folder) { return is_running(folder, false); }
bool is_any_task_running_in(const std::string& folder) { return is_running(folder, true); }

}  // namespace zelk::app
