/*
 * Returns the first program of that name along PATH, in the order of its folders.
 */
#include "base/process/program_on_path.h"

#include "base/files/file_kind.h"
#include "base/process/environment.h"
#include "base/text/cut.h"

namespace zelk {

std::string program_on_path(std::string_view name) {
    for (std::string_view folder : split(environment_variable("PATH"), ':')) {
        std::string path = std::string(folder) + "/" + std::string(name);
        // Empty and relative entries would depend on the working folder.
        if (folder.starts_with('/') && is_program(path)) return path;
    }
    return {};
}

}  // namespace zelk
