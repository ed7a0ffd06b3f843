#pragma once
#include <cstdint>
#include <string_view>

namespace zelk::tools {

// Which lines of a source file open a declaration: by how they look, without parsing any language. Cheap
// enough for every line of a project.
enum class SourceLanguage : uint8_t {
    zig,
    rust,
    js_ts,
    python,
    go,
    markdown,
    c_family,
    ruby,
    shell,
    lua,
    generic
};
SourceLanguage language_for_path(std::string_view path);  // by its ending
std::string_view language_name(SourceLanguage language);

// One line of a text, with what its reading needs of those around it.
struct SourceLine {
    std::string_view whole, trimmed;
    std::string_view next;  // that isn't blank, trimmed; empty at the end
};
bool is_declaration(SourceLanguage language, const SourceLine& line);

std::string_view trim_blanks(std::string_view line);              // spaces and tabs
std::string_view next_text(std::string_view text, size_t start);  // the first line there that isn't blank

// Letters, digits, "_", "$" and all that isn't ASCII.
bool is_identifier_byte(char c);

}  // namespace zelk::tools
