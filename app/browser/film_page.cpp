#include "app/browser/film_page.h"

#include <fmt/format.h>

#include "base/crypto/hash.h"
#include "base/net/url.h"
#include "base/text/base64.h"
#include "base/text/display.h"

namespace zelk::app {
namespace {

constexpr std::string_view kScript =
    "const film = document.querySelector('video'), words = document.querySelector('p');\n"
    "const fail = () => { film.hidden = true; words.hidden = false; };\n"
    "film.addEventListener('error', fail);\n"
    "if (film.error) fail();\n";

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
    const Digest digest = sha256(kScript);
    return fmt::format(
        kPage, fmt::arg("scope", address.starts_with("file:") ? "file:" : "https: http:"),
        fmt::arg("digest", base64({reinterpret_cast<const char*>(digest.data()), digest.size()})),
        fmt::arg("address", escape_markup(address)), fmt::arg("script", kScript));
}

std::string file_address(std::string_view path) { return "file://" + percent_encode(path, "-._~/"); }

}  // namespace zelk::app
