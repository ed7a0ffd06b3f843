/*
 * Reads environment variables and finds the path of the running executable through /proc/self/exe.
 */
#include "base/process/environment.h"

#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>

namespace zelk {
namespace {

// Device and inode are compared, not paths: two names stand for the same file when both match.
bool names_this_program(const std::string& path) {
    struct stat named{}, ours{};
    return ::stat(path.c_str(), &named) == 0 && ::stat("/proc/self/exe", &ours) == 0 &&
           named.st_dev == ours.st_dev && named.st_ino == ours.st_ino;
}

}  // namespace

std::string_view environment_variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : std::string_view();
}

const std::string& own_program() {
    static const std::string path = [] {
        char buffer[PATH_MAX];
        // readlink puts no zero after the path and gives -1 on failure, which becomes the empty
        // path.
        const ssize_t size = ::readlink("/proc/self/exe", buffer, sizeof buffer);
        std::string found(buffer, size > 0 ? static_cast<size_t>(size) : 0);
        constexpr std::string_view kGone = " (deleted)";  // so the system marks it once its file was replaced
        // A program whose file is really named `zelk (deleted)` keeps that name; `/opt/zelk
        // (deleted)` after a replacement becomes `/opt/zelk`.
        if (found.ends_with(kGone) && !names_this_program(found)) found.resize(found.size() - kGone.size());
        return found;
    }();
    return path;
}

std::string own_program_to_keep() {
    const std::string_view packed = environment_variable("APPIMAGE");
    return packed.empty() ? own_program() : std::string(packed);
}

}  // namespace zelk
