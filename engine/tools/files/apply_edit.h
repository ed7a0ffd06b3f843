#pragma once
#include <expected>
#include <string>
#include <string_view>

namespace zelk::tools {

constexpr size_t kMaxFileSize = 16 << 20;  // of a file that write_file and edit_file read or write

struct Edit {
    std::string old_string, new_string;
    bool replace_all{};
};

// Why an edit can't be made, in words for the model.
struct EditMiss {
    std::string message;
    std::string quoting;  // the same with the lines in question; empty when there are none to show
};

// The text after the edit. An old_string that was copied from what the model read still matches: with bare
// line feeds where the file has CR LF, and with the escapes of reserved tags.
std::expected<std::string, EditMiss> apply_edit(std::string_view text, const Edit& edit);

// The text with a carriage return before each line feed that has none.
std::string with_crlf(std::string_view text);

}  // namespace zelk::tools
