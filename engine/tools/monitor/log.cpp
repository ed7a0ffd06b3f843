/*
 * Appends a monitor's output to a file in its session's folder, keeps one older half beside it and
 * deletes the files of older monitors. Log::add opens the file on the first bytes and calls open()
 * again when it is full; open() also checks the disk and prunes. A Log that fails once stays
 * silent, so losing the log doesn't stop the monitor. last_logged and remove_logs work on the same
 * folder by session id.
 */
#include "engine/tools/monitor/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <set>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/trace/trace.h"
#include "engine/sessions/monitor_file.h"

namespace zelk::tools::monitor {
namespace {

constexpr uint64_t kFull = 4 << 20;
constexpr size_t kMostLogs = 16;
constexpr uint64_t kSpare = 64 << 20;  // bytes that output leaves free on the disk

// The number in "mon-7.log" and "mon-7.log.1"; 0: another file.
uint64_t number_of(std::string_view name) {
    // For "mon-7.log.1" the cuts leave "mon-7.log", then "mon-7", and so 7.
    if (name.ends_with(".1")) name.remove_suffix(2);
    if (!name.ends_with(".log")) return 0;
    name.remove_suffix(4);
    return sessions::monitor_number(name);
}

Result<Folder> folder_of(const std::string& session_id, bool create) {
    // The id becomes a folder name, so it is checked before a path is made of it.
    if (!sessions::is_monitor_key(session_id)) return fail("InvalidName");
    const Folder all = TRY(sessions::monitor_folder(create));
    return all.folder(session_id, create ? Folder::Mode::repair_private : Folder::Mode::any, create);
}

void prune(const Folder& folder, uint64_t own) {
    std::set<uint64_t> numbers;
    const auto names = folder.names();
    if (!names) return;
    for (const std::string& name : *names)
        if (uint64_t number = number_of(name); number && number != own) numbers.insert(number);
    // Stops at 15 others, which with own makes 16. The set counts a log and its older half once
    // and starts with the lowest number: with 1 to 16 there and own 17, only 1 goes. The number is
    // dropped even if its files can't be removed, so the loop ends.
    for (; numbers.size() >= kMostLogs; numbers.erase(numbers.begin()))
        for (std::string_view end : {".log", ".log.1"})
            (void)folder.remove_file("mon-" + std::to_string(*numbers.begin()) + std::string(end));
}

}  // namespace

Log::Log(std::string session_id, std::string monitor_id)
    : session_id_(std::move(session_id)), monitor_id_(std::move(monitor_id)) {
    if (sessions::is_monitor_key(session_id_) && sessions::is_monitor_key(monitor_id_))
        path_ = state_path("monitors/" + session_id_ + "/" + monitor_id_ + ".log");
}

// Anew after each four MiB: what was full becomes the older half.
bool Log::open() {
    const std::string name = monitor_id_ + ".log";
    auto opened = [&]() -> Result<void> {
        const Folder folder = TRY(folder_of(session_id_, true));
        // An open file means that it was full; on the first call there is none yet, and an
        // existing file is appended to.
        if (file_) TRY(folder.rename(name, name + ".1"));
        file_ = TRY(folder.file(name, O_WRONLY | O_CREAT | O_APPEND));
        struct stat status{};
        size_ = ::fstat(file_.get(), &status) == 0 ? static_cast<uint64_t>(status.st_size) : 0;
        struct statvfs disk{};
        // With blocks of 4096 bytes, 16,384 of them must be free.
        if (::fstatvfs(file_.get(), &disk) == 0 && disk.f_bavail * uint64_t{disk.f_frsize} < kSpare)
            return fail("NoSpaceLeft");
        if (size_ == 0) prune(folder, sessions::monitor_number(monitor_id_));
        return {};
    }();
    if (!opened) trace("monitor", "{}: its output isn't kept: {}", monitor_id_, opened.error().name);
    return opened.has_value();
}

void Log::add(std::string_view bytes) {
    if (path_.empty() || failed_ || bytes.empty()) return;
    // The size is checked before the write and a piece isn't split, so a file may pass 4 MiB by
    // part of one piece.
    if ((!file_ || size_ >= kFull) && !open()) {
        failed_ = true;
        return;
    }
    size_ += bytes.size();
    if (auto written = write_all(file_.get(), bytes); !written) {
        trace("monitor", "{}: its output isn't kept: {}", monitor_id_, written.error().name);
        failed_ = true;
    }
}

uint64_t last_logged(const std::string& session_id) {
    uint64_t last = 0;
    const auto folder = folder_of(session_id, false);
    const auto names = folder ? folder->names() : std::unexpected(folder.error());
    if (names)
        for (const std::string& name : *names) last = std::max(last, number_of(name));
    return last;
}

void remove_logs(const std::string& session_id) {
    const auto all = sessions::monitor_folder(false);
    if (!all || !sessions::is_monitor_key(session_id)) return;
    if (auto removed = all->remove_tree(session_id); !removed)
        trace("monitor", "logs stay: {}", removed.error().name);
}

}  // namespace zelk::tools::monitor
