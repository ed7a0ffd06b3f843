#include "engine/sessions/working_folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <vector>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"

namespace zelk::sessions {
namespace {

constexpr const char* kPlace = "running";
constexpr size_t kLongestEntry = 16 * PATH_MAX;

// A file is named PROCESS-NUMBER-TASK. It holds the folder, and behind zero bytes that a stranger came to
// work there, and the files that strangers changed. Once the task has ended it begins with this instead of a
// slash.
constexpr char kRests = '-';

std::string own_names() { return std::to_string(::getpid()) + "-"; }

struct Busy {
    std::string name, task, folder, news;  // of strangers
    bool works{};
};

std::string task_in(const std::string& name) {
    const size_t end = name.find('-', name.find('-') + 1);
    return end == name.npos ? "" : name.substr(end + 1);
}

// Without those of this process that work for `task`: it may have many subagents.
std::vector<Busy> busy_folders(const Folder& place, std::string_view task = {}) {
    std::vector<Busy> all;
    const auto names = place.names();
    if (!names) return all;
    const std::string own = own_names();
    for (const std::string& name : *names) {
        if (!task.empty() && name.starts_with(own) && task_in(name) == task) continue;
        const auto file = place.file(name, O_RDONLY);
        const auto text = file ? read_all(file->get(), kLongestEntry) : fail("");
        if (!text || text->empty()) continue;                // it is just being written
        if (::flock(file->get(), LOCK_SH | LOCK_NB) == 0) {  // others may look, too
            (void)place.remove_file(name);                   // of a killed process
            continue;
        }
        const size_t end = std::min(text->find('\0'), text->size());
        all.push_back({name, task_in(name), "/" + text->substr(1, end - 1), text->substr(end),
                       text->front() != kRests});
    }
    return all;
}

}  // namespace

BusyFolder::BusyFolder(const std::string& folder, std::string_view task) {
    // Every turn comes by here: nothing waits for the disk.
    make_folders_above(state_path(kPlace) + "/.", 0700);
    auto place = Folder::open(state_path(kPlace), Folder::Mode::repair_private);
    if (!place) return;
    place_ = *std::move(place);
    static std::atomic<int64_t> next = wall_ms();  // a killed process may have had the same number
    name_ = own_names() + std::to_string(next++) + "-" + std::string(task);
    auto file = place_.file(name_, O_RDWR | O_CREAT | O_EXCL, 0600);
    if (!file) return;
    file_ = *std::move(file);
    const std::string real = real_path(folder).value_or(folder);
    if (::flock(file_.get(), LOCK_EX | LOCK_NB) != 0 || !write_all(file_.get(), real)) return;
    // Of two that begin at once each sees the other.
    for (const Busy& other : busy_folders(place_, task)) {
        if (other.name == name_ || (!task.empty() && other.task == task)) continue;
        was_shared_ = was_shared_ || (other.works && reaches(other.folder, real));
        // A window looks at a task's files before it lets its next one begin.
        const bool may_mix = other.works || !other.name.starts_with(own_names());
        if (!may_mix || !other.news.empty() || !reaches(real, other.folder)) continue;
        if (const auto its = place_.file(other.name, O_WRONLY | O_APPEND))
            (void)write_all(its->get(), std::string_view("\0", 1));
    }
}

void BusyFolder::rest() {
    if (file_) (void)::pwrite(file_.get(), &kRests, 1, 0);
}

bool BusyFolder::was_shared() const {
    return was_shared_ || (file_ && read_file(place_, name_, kLongestEntry).value_or("").contains('\0'));
}

void BusyFolder::changes(const std::string& file) const {
    const std::string real = real_path(file).value_or(file), task = task_in(name_);
    for (const Busy& other : busy_folders(place_, task)) {
        if (other.name == name_ || (!task.empty() && other.task == task) || !is_inside(real, other.folder))
            continue;
        const bool has_room = other.folder.size() + other.news.size() + real.size() < kLongestEntry;
        if (!has_room || contains(split(other.news, '\0'), real)) continue;
        if (const auto its = place_.file(other.name, O_WRONLY | O_APPEND))
            (void)write_all(its->get(), '\0' + real);
    }
}

std::vector<std::string> BusyFolder::changed_by_others() const {
    const std::string text = file_ ? read_file(place_, name_, kLongestEntry).value_or("") : "";
    const std::string_view news = std::string_view(text).substr(std::min(text.find('\0'), text.size()));
    std::vector<std::string> files;
    for (std::string_view file : split(news, '\0'))
        if (!file.empty()) files.emplace_back(file);
    return files;
}

BusyFolder::~BusyFolder() {
    if (file_) (void)place_.remove_file(name_);
}

bool is_any_task_running_in(const std::string& folder) {
    const auto place = Folder::open(state_path(kPlace));
    if (!place) return false;
    const std::string real = real_path(folder).value_or(folder);
    return std::ranges::any_of(busy_folders(*place),
                               [&](const Busy& other) { return other.works && reaches(other.folder, real); });
}

bool reaches(const std::string& task, const std::string& folder) {
    const std::string own = real_path(state_folder()).value_or("/");
    // A task that works anywhere has no business among our own files.
    const bool is_around = is_inside(folder, task) && !(is_inside(folder, own) && is_inside(own, task));
    return is_around || is_inside(task, folder);
}

}  // namespace zelk::sessions
