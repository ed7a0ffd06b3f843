/*
 * Finds the crash report that was changed last and says in the interface's language how long ago
 * that was.
 */
#include "app/state/crash_reports.h"

#include <dirent.h>
#include <sys/stat.h>

#include <algorithm>
#include <memory>

#include "base/files/home.h"
#include "base/sync/deadline.h"
#include "base/text/interface_language.h"

namespace zelk::app {

std::optional<CrashReport> newest_crash_report() {
    const std::string folder = state_path("crashes");
    // A missing folder gives a null list: the loop ends at once, nothing is closed and no report
    // is found.
    std::unique_ptr<DIR, int (*)(DIR*)> list(::opendir(folder.c_str()), ::closedir);
    std::optional<CrashReport> newest;
    while (const dirent* entry = list ? ::readdir(list.get()) : nullptr) {
        std::string path = folder + "/" + entry->d_name;
        struct stat status{};
        // Leaves out "." and ".." as well as other folders, and files that vanished meanwhile.
        if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
        if (!newest || status.st_mtime > newest->seconds)
            newest = CrashReport{std::move(path), status.st_mtime};
    }
    return newest;
}

std::string crash_age(const CrashReport& report) {
    // A time in the future counts as age 0, which reads as 1 minute below. Units round down: 7,300
    // seconds are 2 hours.
    const int64_t age = std::max<int64_t>(wall_ms() / 1000 - report.seconds, 0);
    auto say = [](Phrase words, int64_t n) { return translate(words, {{"n", std::to_string(n)}}); };
    if (age >= 86'400) return say("{n} days ago"_t, age / 86'400);
    if (age >= 3'600) return say("{n} h ago"_t, age / 3'600);
    return say("{n} min ago"_t, std::max<int64_t>(age / 60, 1));
}

}  // namespace zelk::app
