/*
 * Builds a small page that plays one video, or shows a sentence when that fails, and converts
 * between file paths and file: addresses. The page's policy forbids all but the media, the inline
 * style and the one script whose hash it names.
 */
#include "app/browser/film_page.h"

#include <fmt/format.h>

#include "base/crypto/hash.h"
#include "base/files/resolve_path.h"
#include "base/net/url.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/hex.h"

namespace zelk::app {
namespace {

// The last line catches an error that came before the listener was there. Braces stay single, as
// this is inserted as an argument and is not itself a format.
constexpr std::string_view kScript =
    "const film = document.querySelector('video'), words = document.querySelector('p');\n"
    "const fail = () => { film.hidden = true; words.hidden = false; };\n"
    "film.addEventListener('error', fail);\n"
    "if (film.error) fail();\n";

// A format, hence the doubled braces. Nothing may stand between the script tags but {script}: one
// more space would change the hash, and the browser would refuse to run it.
constexpr std::string_view kPage =
    "<!doctype html><meta charset=\"utf-8\">\n"
    "<meta http-equiv=\"Content-Security-Policy\" content=\"default-src 'none'; media-src {scope}; "
    "style-src 'unsafe-inline'; script-src 'sha256-{digest}'\">\n"
    "<style>html, body, video {{ margin: 0; width: 100%; height: 100%; background: #121212; overflow: hidden "
    "}}\n"
    "p {{ margin: 0; padding: 24px; color: #eee; font: 16px sans-serif }}\n"
    "[hidden] {{ display: none }}</style>\n"
    "<video controls playsinline src=\"{address}\"></video>\n"
    "<p hidden>This video couldn’t play here. Try opening it externally.</p>\n"
    "<script>{script}</script>\n";

}  // namespace

std::string film_page(std::string_view address) {
    return fmt::format(kPage, fmt::arg("scope", address.starts_with("file:") ? "file:" : "https: http:"),
                       fmt::arg("digest", base64(bytes_of(sha256(kScript)))),
                       fmt::arg("address", escape_markup(address)), fmt::arg("script", kScript));
}

std::string file_address(std::string_view path) { return "file://" + percent_encode(path, "-._~/"); }

std::string file_of(std::string_view address) {
    constexpr std::string_view kScheme = "file://";
    if (lower_ascii(address.substr(0, kScheme.size())) != kScheme) return {};
    address = address.substr(kScheme.size(), address.find_first_of("?#") - kScheme.size());
    // A "%" that begins no code is one: people type paths as they are.
    std::string written;
    // Begins at the first slash, which skips a host such as localhost.
    for (size_t i = std::min(address.find('/'), address.size()); i < address.size(); ++i) {
        const std::string_view code = address.substr(i + 1, 2);
        // "/50% off" becomes "/50%25 off" and decodes to itself again, while "%20" stays a code
        // for a space.
        written.append(address[i] == '%' && !is_any_hex(code, 2, 2) ? "%25" : address.substr(i, 1));
    }
    const auto path = percent_decode(written);
    return path ? normal_path("/", *path) : "";
}

}  // namespace zelk::app
