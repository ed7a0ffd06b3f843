#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/config/context_limits.h"

namespace zelk::agent {

// Why project instructions don't reach the model. The order is that of their records.
enum class Omission {
    home_unavailable,
    not_below_home,
    unsafe_target,
    unreadable,
    oversized,
    not_regular,
    symlink,
    too_many,
    host_cannot_read,
    by_hook
};
inline constexpr size_t kOmissions = 10;

inline constexpr uint64_t kMostInstructionBytes = 64 << 20;

struct InstructionFile {
    std::string path;
    std::string content;  // cut to the limit, without white space around it
    uint64_t size{};      // of the whole file
};
struct InstructionRead {  // neither: there is no such file, or it is blank
    std::optional<InstructionFile> file;
    std::optional<Omission> left_out;
};
// A link is followed where its target lies in the link's own folder, or in `also_in`.
InstructionRead read_instruction_file(const std::string& path, config::ContextLimit limit,
                                      std::string_view also_in);

// Changes when the file does; 0 when there is none. Fits into 53 bits, so that JSON keeps it.
uint64_t instruction_stamp(const std::string& path);

}  // namespace zelk::agent
