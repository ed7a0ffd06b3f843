#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace zelk::app {

// The path of "file:///home/a%20b", none for anything else.
std::optional<std::string> file_url_to_path(std::string_view url);

// The file or folder that a relative link names, as "guide/start.md#install"; none where there is none, and
// for addresses.
std::optional<std::string> linked_path(std::string_view link, std::string_view folder);

// Whether a lone word in code marks looks like a file: "report.md", "src/main.cpp".
bool names_a_file(std::string_view text);

// The picture or film that a paragraph, a link or an image stands for.
struct MediaSource {
    std::string target;  // a path, or a web address
    bool is_remote = false, is_video = false;
};
// An existing file of a known kind, inside the folder unless it is named by its whole path. None: it is shown
// as it is written.
std::optional<MediaSource> media_file(std::string_view text, std::string_view folder);
// Also one of the web: by its ending, or of any address where it is `embedded` as an image.
std::optional<MediaSource> media_source(std::string_view text, std::string_view folder, bool embedded);

}  // namespace zelk::app
