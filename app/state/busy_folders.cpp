#include "app/state/busy_folders.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>

#include "base/files/home.h"
#include "base/files/resolve_path.h"

namespace zelk::app {
namespace {

constexpr const char* kPlace = "running";

// A file holds the folder, and behind a zero byte that somebody else came to work there. Once the task has
// ended it begins with this instead of a slash.
constexpr char kRests = '-';

std::string own_names() { return std::to_string(::getpid()) + "-"; }

struct Busy {
    std::string name, folder;
    bool works{}, was_met{};
};

std::vector<Busy> busy_folders(const Folder& place) {
    std::vector<Busy> all;
    const auto names = place.names();
    if (!names) return all;
    for (const std::string& name : *names) {
        const auto lock = FileLock::take(place, name, Deadline::in_ms(0));
        auto text = read_file(place, name, 2 * PATH_MAX);
        if (!text || text->empty()) continue;  // it is just being written
        if (lock) {
            (void)place.remove_file(name);  // a killed window's
            continue;
        }
        const size_t end = text->find('\0');
        all.push_back({name, "/" + text->substr(1, end - 1), text->front() != kRests, end != text->npos});
    }
    return all;
}

bool overlap(const std::string& folder, const std::string& task) {
    const std::string own = real_path(state_folder()).value_or("/");
    // A task that works anywhere has no business among our own files.
    const bool is_around = is_inside(folder, task) && !(is_inside(folder, own) && is_inside(own, task));
    return is_around || is_inside(task, folder);
}

}  // namespace

BusyFolder::BusyFolder(const std::string& folder) {
    static std::atomic<uint64_t> next = 0;
    auto place = Folder::open(state_path(kPlace), Folder::Mode::repair_private, true);
    if (!place) return;
    place_ = *std::move(place);
    name_ = own_names() + std::to_string(next++);
    lock_ = FileLock::take(place_, name_, Deadline::in_ms(100));
    const std::string real = real_path(folder).value_or(folder);
    if (!lock_ || !write_all(lock_->fd(), real)) return;
    // Of two that begin at once each sees the other.
    for (const Busy& other : busy_folders(place_)) {
        if (other.name == name_) continue;
        was_shared_ = was_shared_ || (other.works && overlap(real, other.folder));
        // This window looks at a task's files before it lets the next one begin.
        const bool may_mix = other.works || !other.name.starts_with(own_names());
        if (!may_mix || other.was_met || !overlap(other.folder, real)) continue;
        if (const auto file = place_.file(other.name, O_WRONLY | O_APPEND))
            (void)write_all(file->get(), std::string_view("\0", 1));
    }
}

void BusyFolder::rest() {
    if (lock_) (void)::pwrite(lock_->fd(), &kRests, 1, 0);
}

bool BusyFolder::was_shared() const {
    return was_shared_ || (lock_ && read_file(place_, name_, 2 * PATH_MAX).value_or("").contains('\0'));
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

bool is_any_task_running_in(const std::string& folder) {
    const auto place = Folder::open(state_path(kPlace));
    if (!place) return false;
    const std::string real = real_path(folder).value_or(folder);
    return std::ranges::any_of(busy_folders(*place),
                               [&](const Busy& other) { return other.works && overlap(real, other.folder); });
}

}  // namespace zelk::app
