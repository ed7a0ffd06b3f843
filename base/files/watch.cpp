/*
 * Follows each path with inotify watches and compares file stamps on a timer where those can't
 * tell; one epoll descriptor is readable for both. Adding a path sets its watches, takes its stamp
 * and starts the timer if needed. changed() drains timer and events, marks the entries they touch,
 * sets watches anew where names changed, and then decides by event or stamp what to report.
 * Entries share watches, so old ones are let go only after all needs are known.
 */
#include "base/files/watch.h"

#include <sys/epoll.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/timerfd.h>
#include <sys/vfs.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <set>
#include <utility>

#include "base/files/fd.h"
#include "base/files/file_stamp.h"
#include "base/files/path.h"

namespace zelk {
namespace {

// The limit on links ends the walk when links lead in a circle.
constexpr int kLookEveryS = 2, kMostLinks = 40;
// inotify gives one descriptor per inode and a second call replaces its mask, so a folder is asked
// for the same events whether it lies on the way or is the path itself.
constexpr uint32_t kNames =
    IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_DELETE_SELF | IN_MOVE_SELF;
// Enough for a file: that it is replaced, moved or deleted shows as a name in its folder.
constexpr uint32_t kWrites = IN_MODIFY;

// File systems that others change without this kernel's knowledge.
bool is_shared_elsewhere(const std::string& path) {
    struct statfs system;
    // On failure the path counts as local, and setting the watch decides.
    if (::statfs(path.c_str(), &system) != 0) return false;
    constexpr std::array<uint32_t, 9> kTypes = {0x6969,     0x517b,     0xff534d42, 0xfe534d42, 0x65735546,
                                                0x01021997, 0x00c36400, 0x5346414f, 0x0bd00bd0};
    // The type of f_type differs between platforms; cut to 32 bits, values with the top bit set
    // compare equal everywhere.
    return std::find(kTypes.begin(), kTypes.end(), static_cast<uint32_t>(system.f_type)) != kTypes.end();
}

}  // namespace

struct FileWatch::State {
    struct Need {
        int watch{};
        std::string name;   // in that folder; empty: whatever happens there
        bool on_the_way{};  // the path itself isn't there yet: only a look tells whether that has changed
    };
    struct Entry {
        std::string path;
        std::vector<Need> needs;
        std::optional<FileStamp> stamp;  // the same one may hide a change: events count without it
        bool polled{};
    };

    Fd all, events, timer;  // `all` is readable when one of the others is
    std::vector<Entry> entries;
    // Whether the timer is armed.
    bool ticking = false;

    int watch(const std::string& path, uint32_t kinds) const {
        return events ? ::inotify_add_watch(events.get(), path.c_str(), kinds) : -1;
    }

    // Watches the file and what leads there: its name in its folder, each link on the way, and where a folder
    // is missing, the one in which it would come. Always before a look at what is there, so that no change
    // falls between the two.
    void follow(Entry& entry) {
        // This forgets the numbers but removes no watch. Whoever follows an entry again must
        // collect them first and pass them to settle().
        entry.needs.clear();
        entry.polled = !events;
        std::vector<std::string> parts;  // of the path, the next one last
        auto lead_to = [&](std::string_view path) {
            while (!path.empty() && path != "/") {
                parts.emplace_back(file_name(path));
                path = parent_path(path);
            }
        };
        // For /a/b/file the parts are file, b, a, so that taking from the back walks down from the
        // root.
        lead_to(entry.path);
        std::string folder = "/";
        for (int links = 0; !parts.empty() && !entry.polled;) {
            const std::string name = std::exchange(parts.back(), {});
            parts.pop_back();
            if (name == "." || name == "..") {
                // The folder reached so far contains no links, so its parent by text is the real
                // parent.
                if (name == "..") folder = parent_path(folder);
                continue;
            }
            const std::string path = join_path(folder, name);
            struct stat status;
            // A folder that exists is passed without a watch. Watches begin at a name that is
            // last, missing or a link.
            if (::lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && !parts.empty()) {
                folder = path;
                continue;
            }
            // Set before the second lstat(), so a name that comes in between still makes an event.
            const int at = watch(folder, kNames | IN_ONLYDIR);
            // The clock compares the stamp of the whole path, so there is no point in walking
            // further.
            if (at < 0 || is_shared_elsewhere(folder)) {
                entry.polled = true;
                return;
            }
            // If /t exists but /t/a doesn't, /t/a/file needs the name "a" in /t, marked as on the
            // way.
            entry.needs.push_back({at, name, !parts.empty()});
            // Nothing below a missing name can be watched; its arrival makes an event, and the
            // path is followed again.
            if (::lstat(path.c_str(), &status) != 0) return;
            if (S_ISLNK(status.st_mode)) {
                char target[PATH_MAX];
                const ssize_t size = ::readlink(path.c_str(), target, sizeof target);
                if (size <= 0 || ++links > kMostLinks) return;
                const std::string_view text(target, static_cast<size_t>(size));
                // A relative target goes on from the folder with the link. Its parts go on top of
                // those left: with "file" left, "../c" is walked as "..", "c", "file".
                if (text.starts_with('/')) folder = "/";
                lead_to(text);
            } else if (parts.empty()) {
                follow_itself(entry, path, S_ISDIR(status.st_mode));
            } else if (S_ISDIR(status.st_mode)) {
                folder = path;  // it came just now
            } else {
                // A plain file where a folder should be: the rest of the path can't exist until
                // this name changes.
                return;
            }
        }
    }
    void follow_itself(Entry& entry, const std::string& path, bool is_folder) const {
        // If a link has just taken this place, the watch stays on the link and doesn't wander to
        // its target.
        const int at = watch(path, (is_folder ? kNames : kWrites) | IN_DONT_FOLLOW);
        if (at >= 0) {
            entry.needs.push_back({at, {}, false});
        } else {
            // ENOENT means that it vanished after the lstat(), which the folder's watch reports.
            // Other errors, such as no watch left, need the clock.
            entry.polled = errno != ENOENT;
        }
    }

    // After entries have changed: lets go what none needs, and looks by the clock only where it must.
    void settle(const std::vector<int>& before) {
        std::set<int> needed;
        bool polls = false;
        for (const Entry& entry : entries) {
            polls |= entry.polled;
            for (const Need& need : entry.needs) needed.insert(need.watch);
        }
        // A number may be listed twice, or the kernel may have dropped the watch already; the call
        // then fails without effect.
        for (int watch : before)
            if (!needed.contains(watch)) ::inotify_rm_watch(events.get(), watch);
        // Setting a running timer again would push its next tick back.
        if (polls == ticking) return;
        ticking = polls;
        // A period of zero disarms the timer.
        const timespec period{polls ? kLookEveryS : 0, 0};
        const itimerspec time{period, period};
        ::timerfd_settime(timer.get(), 0, &time, nullptr);
    }
    static void collect(const Entry& entry, std::vector<int>& watches) {
        for (const Need& need : entry.needs) watches.push_back(need.watch);
    }
};

FileWatch::FileWatch(std::unique_ptr<State> state) : state_(std::move(state)) {}
FileWatch::FileWatch(FileWatch&&) noexcept = default;
FileWatch& FileWatch::operator=(FileWatch&&) noexcept = default;
FileWatch::~FileWatch() = default;

Result<FileWatch> FileWatch::open() {
    auto state = std::make_unique<State>();
    state->all.reset(::epoll_create1(EPOLL_CLOEXEC));
    state->timer.reset(::timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK));
    // These two are indispensable. Without inotify, every entry is looked at by the clock instead.
    if (!state->all || !state->timer) return fail_errno(errno);
    state->events.reset(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));  // the user may have no more of them
    for (const Fd* one : {&state->timer, &state->events}) {
        epoll_event readable{.events = EPOLLIN, .data = {}};
        if (*one && ::epoll_ctl(state->all.get(), EPOLL_CTL_ADD, one->get(), &readable) != 0)
            return fail_errno(errno);
    }
    return FileWatch(std::move(state));
}

void FileWatch::add(const std::string& path) {
    for (const State::Entry& entry : state_->entries)
        if (entry.path == path) return;
    State::Entry entry{path, {}, {}, false};
    state_->follow(entry);
    entry.stamp = stamp_of(path);
    state_->entries.push_back(std::move(entry));
    // Nothing to let go here, but the new entry may need the timer.
    state_->settle({});
}

void FileWatch::remove(const std::string& path) {
    std::vector<int> before;
    // Watches that other entries still need survive, because settle() compares with what remains.
    std::erase_if(state_->entries, [&](const State::Entry& entry) {
        if (entry.path != path) return false;
        State::collect(entry, before);
        return true;
    });
    state_->settle(before);
}

int FileWatch::fd() const { return state_->all.get(); }

std::vector<std::string> FileWatch::changed() {
    struct Touched {
        bool event{}, moved{}, look{};
    };
    std::vector<Touched> touched(state_->entries.size());
    uint64_t ticks;
    // The timer doesn't block: without a tick the read fails and no entry is looked at for its
    // sake.
    if (::read(state_->timer.get(), &ticks, sizeof ticks) > 0)
        for (size_t i = 0; i < touched.size(); ++i) touched[i].look = state_->entries[i].polled;

    alignas(inotify_event) char buffer[16 << 10];
    ssize_t size;
    while (state_->events && (size = ::read(state_->events.get(), buffer, sizeof buffer)) > 0) {
        for (ssize_t at = 0; at < size;) {
            const auto& event = *reinterpret_cast<const inotify_event*>(buffer + at);
            // Events vary in length: event.len counts the name with its padding of zeros, and is
            // zero without a name.
            at += static_cast<ssize_t>(sizeof event + event.len);
            const std::string_view name = event.len ? event.name : "";
            for (size_t i = 0; i < touched.size(); ++i) {
                // Events were lost and nobody knows whose, so each entry is reported and followed
                // anew.
                if (event.mask & IN_Q_OVERFLOW) touched[i] = {true, true, false};
                for (const State::Need& need : state_->entries[i].needs) {
                    if (need.watch != event.wd) continue;
                    // IN_IGNORED also comes after settle() removes a watch, but by then no need
                    // has that number.
                    const bool itself = event.mask & (IN_DELETE_SELF | IN_MOVE_SELF | IN_IGNORED);
                    // Drops the neighbours in a watched folder; a need without a name takes them
                    // all.
                    if (!itself && !need.name.empty() && need.name != name) continue;
                    // A folder that itself went away may have taken the file along, or not.
                    (need.on_the_way || itself ? touched[i].look : touched[i].event) = true;
                    // After anything but a write the path may lead to another inode, so the old
                    // watches can't be relied on.
                    touched[i].moved |= event.mask != IN_MODIFY;
                }
            }
        }
    }

    std::vector<std::string> out;
    std::vector<int> before;
    for (size_t i = 0; i < touched.size(); ++i) {
        State::Entry& entry = state_->entries[i];
        if (touched[i].moved) {
            // The old numbers first, as follow() clears them; the stamp last, so that a change
            // after it makes a new event.
            State::collect(entry, before);
            state_->follow(entry);
        }
        if (!touched[i].event && !touched[i].look) continue;
        const auto now = stamp_of(entry.path);
        // An event counts even if the stamp is the same; a mere look needs a different one.
        if (touched[i].event || now != entry.stamp) out.push_back(entry.path);
        entry.stamp = now;
    }
    if (!before.empty()) state_->settle(before);
    return out;
}

}  // namespace zelk
