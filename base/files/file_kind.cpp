/*
 * Answers questions about a path from a fresh look at the file system each time, so an answer may
 * be outdated once it is used.
 */
#include "base/files/file_kind.h"

#include <sys/stat.h>
#include <unistd.h>

namespace zelk {
namespace {

mode_t mode_of(const std::string& path) {  // 0: nothing
    struct stat status{};
    return ::stat(path.c_str(), &status) == 0 ? status.st_mode : 0;
}

}  // namespace

bool is_there(const std::string& path) {
    struct stat status{};
    return ::lstat(path.c_str(), &status) == 0;
}

bool exists(const std::string& path) { return mode_of(path) != 0; }
bool is_file(const std::string& path) { return S_ISREG(mode_of(path)); }

// Folders can carry execute permission too, so the type is checked first.
bool is_program(const std::string& path) { return is_file(path) && ::access(path.c_str(), X_OK) == 0; }

}  // namespace zelk
