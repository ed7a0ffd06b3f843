/*
 * Turns text from a message into something on disk or on the web: a path, an existing linked file,
 * or a picture or film to show. media_source is the widest entry: it asks media_file first and
 * reads the text as a web address only when no local file fits. Both judge the kind by the ending
 * alone, through ending_of, and never by the content. Every function answers none or false for
 * text that doesn't fit, so callers can try them on any text.
 */
#include "app/state/references.h"

#include <sys/stat.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::app {

std::optional<std::string> file_url_to_path(std::string_view url) {
    constexpr std::string_view kStart = "file://", kThisMachine = "localhost/";
    if (!url.starts_with(kStart)) return std::nullopt;
    url.remove_prefix(kStart.size());
    // One character less than the prefix is removed, so that the slash stays: "localhost/a"
    // becomes "/a". Any other host leaves "host/a", which the check for a leading slash below
    // refuses.
    if (url.starts_with(kThisMachine)) url.remove_prefix(kThisMachine.size() - 1);
    auto path = percent_decode(url);
    if (!path || !is_utf8(*path) || !path->starts_with('/')) return std::nullopt;
    return *std::move(path);
}

std::optional<std::string> linked_path(std::string_view link, std::string_view folder) {
    // Without a "#" or "?" the search gives npos, and substr then keeps the whole link.
    link = link.substr(0, link.find_first_of("#?"));
    if (folder.empty() || link.empty() || link.starts_with('/') || link.contains(':')) return std::nullopt;
    std::string path = join_path(folder, percent_decode(link).value_or(std::string(link)));
    struct stat status{};
    return ::stat(path.c_str(), &status) == 0 ? std::optional(std::move(path)) : std::nullopt;
}

bool names_a_file(std::string_view text) {
    if (text.empty() || text.size() > 200 || text.contains(' ') || text.contains("://")) return false;
    // With no separator, npos + 1 wraps to 0 and the whole text is the name. "src/main.cpp" gives
    // "main.cpp", whose ending "cpp" is within the six characters allowed.
    std::string_view name = text.substr(text.find_last_of("/\\") + 1);
    size_t dot = name.rfind('.');
    if (dot == std::string_view::npos || dot == 0 || name.starts_with('.')) return false;
    std::string_view ending = name.substr(dot + 1);
    if (ending.empty() || ending.size() > 6 || !std::ranges::all_of(ending, is_letter_or_digit)) return false;
    return name[0] == '_' || is_letter_or_digit(name[0]) || static_cast<unsigned char>(name[0]) >= 0x80;
}

namespace {

enum class Ending { picture, film, other };
Ending ending_of(std::string_view path) {
    constexpr std::string_view kPictures[] = {"png", "jpg", "jpeg", "gif", "webp"},
                               kFilms[] = {"mp4", "m4v", "mov", "ogv", "webm"};
    const std::string ending = lower_ascii(file_ending(path));
    return contains(kPictures, ending) ? Ending::picture
           : contains(kFilms, ending)  ? Ending::film
                                       : Ending::other;
}

}  // namespace

std::optional<MediaSource> media_file(std::string_view text, std::string_view folder) {
    if (folder.empty() || text.empty() || text.size() > 511 || text.contains('\n')) return std::nullopt;
    std::string path;
    bool inside = false;  // it must not lead out of the folder
    if (text.starts_with("file://")) {
        auto named = file_url_to_path(text);
        if (!named) return std::nullopt;
        path = *named;
    } else {
        if (text.starts_with("//") || text.contains("://")) return std::nullopt;
        path = percent_decode(text).value_or(std::string(text));
        inside = !path.starts_with('/');
        if (inside) path = join_path(folder, path);
    }
    // The ending is checked before the disk is touched, so ordinary words cost no stat.
    const Ending ending = ending_of(path);
    if (ending == Ending::other) return std::nullopt;
    struct stat status{};
    if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size == 0)
        return std::nullopt;
    if (inside) {
        // Both paths are resolved first, so ".." and symbolic links count by where they really
        // lead. The added slash matters: with the base "/work/a", the file "/work/ab/x.png" must
        // not pass.
        auto real = real_path(path), base = real_path(std::string(folder));
        if (!real || !base || !real->starts_with(*base + "/")) return std::nullopt;
    }
    return MediaSource{std::move(path), false, ending == Ending::film};
}

std::optional<MediaSource> media_source(std::string_view text, std::string_view folder, bool embedded) {
    if (auto file = media_file(text, folder)) return file;
    const auto url = Url::parse(text);
    if (!url || !url->user_info.empty()) return std::nullopt;
    // The query is cut off only to find the ending: "/clip.mp4?t=5" is a film, while the target
    // returned keeps the text in full.
    const Ending ending = ending_of(std::string_view(url->target).substr(0, url->target.find('?')));
    if (ending == Ending::other && !embedded) return std::nullopt;
    return MediaSource{std::string(text), true, ending == Ending::film};
}

}  // namespace zelk::app
