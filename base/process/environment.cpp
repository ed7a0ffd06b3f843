#include "base/process/environment.h"

#include <unistd.h>

#include <climits>
#include <cstdlib>

namespace zelk {

std::string_view environment_variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : std::string_view();
}

const std::string& own_program() {
    static const std::string path = [] {
        char buffer[PATH_MAX];
        const ssize_t size = ::readlink("/proc/self/exe", buffer, sizeof buffer);
        return std::string(buffer, size > 0 ? static_cast<size_t>(size) : 0);
    }();
    return path;
}

}  // namespace zelk
