#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "base/error.h"
#include "base/text/flags.h"

namespace zelk::cli {

// The words by which `session`, `session fork` and `session recover` name one.
struct SessionReference {
    std::string session;  // empty: none was named
    bool is_id = false;   // given with --id: "last" is a name then, too
    std::optional<uint64_t> tail;
    bool json = false;
};
std::optional<SessionReference> read_session_reference(std::span<const FlagSpec> flags,
                                                       std::span<const std::string> words);

// The session whose folder in the store an absolute path names: its id. NotSessionFolder.
Result<std::string> session_of_folder(const std::string& path);

}  // namespace zelk::cli
