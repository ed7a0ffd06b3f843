#include "engine/tools/remote/setup/path_fault.h"

#include <sys/stat.h>

#include "base/error_words.h"
#include "base/files/path.h"

namespace zelk::tools::remote {

std::string why_not_opened(const std::string& path, const Error& error) {
    constexpr const char* kLink = "is a link, which zelk does not follow";
    if (error == "SymLinkLoop" || error == "NotDir" || error == "DurablePathUnsafe")
        for (size_t end = path.find_first_not_of('/'); end < path.size();) {
            end = std::min(path.find('/', end), path.size());
            const std::string part = path.substr(0, end);
            struct stat status{};
            if (::lstat(part.c_str(), &status) == 0 && S_ISLNK(status.st_mode))
                return part == without_trailing_slashes(path) ? std::string("it ") + kLink
                                                              : part + " " + kLink;
            end = path.find_first_not_of('/', end);
        }
    return error_reason(error.name);
}

}  // namespace zelk::tools::remote
