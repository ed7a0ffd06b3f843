/*
 * Decides what a clicked link or a typed address means and where it is shown. open_link tries one
 * kind after another, from paths over web and mail addresses to names that merely look like files,
 * and returns at the first that fits, so the order of the tests is part of their meaning. Files go
 * through open_path, which picks the panel, another program or the folder around the file. What is
 * left is completed by full_address and handed to the system.
 */
#include "app/state/links.h"

#include <sys/stat.h>

#include <algorithm>

#include "app/state/backstage.h"
#include "app/state/composer.h"
#include "app/state/references.h"
#include "app/state/site_icons.h"
#include "base/contains.h"
#include "base/files/path.h"
#include "base/net/url.h"
#include "base/process/opener.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/number.h"

namespace zelk::app {
namespace {

constexpr std::string_view kOwnFiles = "zelk-file:";

// What the desktop would start rather than show.
constexpr std::string_view kPrograms[] = {"js",  "sh",  "exe",  "com",     "bat",     "cmd",     "ps1",
                                          "vbs", "vbe", "jse",  "wsf",     "wsh",     "msi",     "msp",
                                          "scr", "hta", "lnk",  "reg",     "cpl",     "jar",     "app",
                                          "pkg", "dmg", "psm1", "command", "desktop", "appimage"};

// What the desktop's own programs show, and we don't.
constexpr std::string_view kForOthers[] = {"odt", "odp", "ods", "doc", "ppt", "xls", "epub", "mp4", "webm",
                                           "mov", "mkv", "avi", "mp3", "wav", "ogg", "flac", "m4a", "zip",
                                           "gz",  "xz",  "zst", "tar", "7z",  "exe", "jar",  "msi"};

// An ending decides alone, whatever the mode says. Without one, a regular file counts as a program
// if anybody may execute it; a folder doesn't.
bool is_program(std::string_view path, const struct stat& status) {
    const std::string ending = lower_ascii(file_ending(path));
    if (ending.empty()) return S_ISREG(status.st_mode) && (status.st_mode & 0111) != 0;
    return contains(kPrograms, ending);
}

// "docs/plan.md", say: no site is called so.
bool is_relative_path(std::string_view link) {
    // "plan.md#top" is judged as "plan.md".
    link = link.substr(0, link.find_first_of("#?"));
    if (link.contains(':') || link.starts_with("//")) return false;
    // With a slash, the part before it decides: "docs/plan.md" and "../a" are paths,
    // "example.com/a" and "localhost/a" are not. Without one, only the ending can tell.
    const std::string_view first = link.substr(0, link.find('/'));
    if (first.size() < link.size())
        return first != "localhost" && (!first.contains('.') || first == "." || first == "..");
    return is_one_of(lower_ascii(file_ending(link)),
                     {"md", "markdown", "txt", "html", "svg", "png", "jpg", "csv", "json", "pdf"});
}

// "javascript:…" and the like are neither; a port is no such thing.
bool has_scheme(std::string_view link) {
    // Needs letters alone before the colon and something other than a digit after it:
    // "javascript:x" has a scheme, "localhost:3000" doesn't.
    const size_t colon = link.find(':');
    return colon != link.npos && colon > 0 && colon + 1 < link.size() &&
           std::ranges::all_of(link.substr(0, colon),
                               [](char c) { return is_letter(static_cast<unsigned char>(c)); }) &&
           (link[colon + 1] < '0' || link[colon + 1] > '9');
}

// `written` is the link as it stood, for the notice; `path` is what is looked up on disk.
void open_path(App& app, std::string path, std::string_view written) {
    struct stat status{};
    if (::stat(path.c_str(), &status) != 0) {
        app.notice = translate("{file} is not in this project", {{"file", written}});
        return;
    }
    // A script such as "run.sh" also goes this way: it is shown in the panel and not started.
    // Folders and the endings in kForOthers go on below.
    if (S_ISREG(status.st_mode) && !contains(kForOthers, lower_ascii(file_ending(path)))) {
        app.panel_wish = {"files", std::move(path)};
        return app.backstage->host.redraw();
    }
    // Cuts the path down to its folder: "/a/setup.exe" becomes "/a". For "/setup.exe" the slash is
    // at 0, and the minimum of 1 keeps "/" instead of an empty path.
    if (is_program(path, status)) path.resize(std::max<size_t>(path.rfind('/'), 1));
    open_with_system(path);
}

}  // namespace

void open_link(App& app, std::string_view address) {
    if (address.starts_with('/')) return open_path(app, std::string(address), address);
    if (address.starts_with(kOwnFiles)) {
        std::string_view file = address.substr(kOwnFiles.size());
        // Without a leading slash the file is looked for in the current folder.
        return open_path(
            app, file.starts_with('/') ? std::string(file) : current_folder(app) + "/" + std::string(file),
            file);
    }
    if (address.starts_with("file:")) {
        auto path = file_url_to_path(address);
        return path ? open_path(app, *path, *path) : void();
    }
    for (std::string_view scheme : {"https://", "http://", "mailto:"})
        if (lower_ascii(address.substr(0, scheme.size())) == scheme) {
            // The panel isn't there beside the settings.
            if (scheme != "mailto:" && app.page_over.kind != Page::Kind::settings) {
                app.panel_wish = {"browser", std::string(address)};
                app.backstage->host.redraw();
            } else {
                open_with_system(std::string(address));
            }
            // The job keeps its own copy, as the view may be gone by the time it runs. Its result
            // isn't used; the 0 only gives it one.
            app.backstage->run(
                [site = std::string(address)](const Cancel& stop) { return fetch_site_icon(site, stop), 0; },
                [](App&, int) {});
            return;
        }
    if (is_relative_path(address)) {
        app.notice = translate("{file} is not in this project", {{"file", address}});
        return;
    }
    // Other schemes end here and never reach the system's opener.
    if (has_scheme(address)) return;
    if (const std::string full = full_address(address); !full.empty()) open_with_system(full);
}

// The order matters: the wildcard host is replaced before complete addresses are returned as they
// are, and https is only for what no earlier case took.
std::string full_address(std::string_view typed) {
    const std::string text(trim(typed));
    if (text.empty()) return {};
    // What a server listens on: this machine, as "localhost" says.
    constexpr std::string_view kEverywhere = "0.0.0.0";
    const std::string scheme(web_scheme(text).empty() ? "http" : web_scheme(text));
    std::string_view host = text;
    // The 3 are the characters of "://".
    if (!web_scheme(text).empty()) host.remove_prefix(scheme.size() + 3);
    if (host.substr(0, host.find_first_of(":/?#")) == kEverywhere)
        return scheme + "://localhost" + std::string(host.substr(kEverywhere.size()));
    if (!web_scheme(text).empty() || text.starts_with("file://")) return text;
    if (text.starts_with('/')) return "file://" + text;
    if (text.size() > 1 && text[0] == ':' && text[1] >= '0' && text[1] <= '9')
        return "http://localhost" + text;
    // A bare "3000" is taken as a port on this machine.
    if (read_number<uint16_t>(text)) return "http://localhost:" + text;
    // Servers on this machine get http, where other hosts get https.
    for (std::string_view here : {"localhost", "127.0.0.1", "[::1]"})
        if (text.starts_with(here)) return "http://" + text;
    return "https://" + text;
}

}  // namespace zelk::app
