#pragma once
#include <cstddef>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::extensions {

// Why the top of a SKILL.md can't be used.
enum class HeaderFault : uint8_t {
    frontmatter_too_long,
    missing_closing_delimiter,
    missing_name,
    duplicate_recognized_key,
    invalid_name,
    name_too_long,
    malformed_quote,
    unsupported_multiline,
    invalid_utf8,
    control_byte
};
std::string_view header_fault_word(HeaderFault fault);

inline constexpr size_t kMostHeaderBytes = 65536;

// What stands at the top of a SKILL.md between two lines of "---": a small part of YAML.
struct SkillHeader {
    std::string name, description;
};
// `text`: the file's start. A file without a header has its folder's name.
std::expected<SkillHeader, HeaderFault> read_skill_header(std::string_view text,
                                                          std::string_view folder_name);

// As much of an open file as its header needs, from its start. StreamTooLong: it doesn't end in time.
Result<std::string> read_header_text(int fd, uint64_t file_size);

bool is_skill_name(std::string_view name);  // one that a folder can have

}  // namespace zelk::extensions
