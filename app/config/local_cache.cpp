#include "app/config/local_cache.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files/home.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

constexpr int kDeepest = 32;

// The kernel lends a file to one writer only while nobody else has it open. Where it lends none, nobody
// knows.
bool is_open_elsewhere(const Folder& folder, const std::string& name) {
    auto file = folder.file(name, O_RDONLY);
    if (!file) return false;
    if (::fcntl(file->get(), F_SETLEASE, F_WRLCK) != 0) return errno == EAGAIN;
    (void)::fcntl(file->get(), F_SETLEASE, F_UNLCK);
    return false;
}

uint64_t clear(const Folder& folder, int depth, const Cancel& cancel) {
    uint64_t bytes = 0;
    auto names = folder.names();
    if (!names) return 0;
    for (const std::string& name : *names) {
        if (cancel.requested()) break;
        auto status = folder.status(name);  // of a link itself: what it leads to isn't ours
        if (!status) continue;
        if (S_ISDIR(status->st_mode)) {
            auto inner = folder.folder(name);
            if (inner && depth < kDeepest) bytes += clear(*inner, depth + 1, cancel);
            (void)::unlinkat(folder.fd(), name.c_str(), AT_REMOVEDIR);  // unless something is left in it
        } else if (!S_ISREG(status->st_mode) || !is_open_elsewhere(folder, name)) {
            if (folder.remove_file(name)) bytes += static_cast<uint64_t>(status->st_size);
        }
    }
    return bytes;
}

}  // namespace

uint64_t clear_local_cache(const Cancel& cancel) {
    auto state = open_state_folder(StateUse::read);
    if (!state || !*state) return 0;
    auto cache = state->folder("cache");
    return cache ? clear(*cache, 0, cancel) : 0;
}

std::string cleared_text(uint64_t bytes) {
    return translate("Cleared {n} MB of cache",
                     {{"n", fmt::format("{:.1f}", static_cast<double>(bytes) / (1 << 20))}});
}

}  // namespace zelk::app
