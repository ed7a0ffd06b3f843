#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace zelk::app {

// The path of "file:///home/a%20b", none for anything else.
std::optional<std::string> file_url_to_path(std::string_view url);

// Whether a lone word in code marks looks like a file: "report.md", "src/main.cpp".
bool names_a_file(std::string_view text);

// The picture file that a paragraph or an image stands for: an existing one of a known kind, inside the
// folder unless it is named by its whole path. None: it is shown as it is written.
std::optional<std::string> picture_file(std::string_view text, std::string_view folder);

}  // namespace zelk::app
