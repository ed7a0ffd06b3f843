/*
 * Lists, opens and photographs things on the desktop by running ordinary command-line programs.
 * Each task tries several programs in a fixed order, because which of them exist depends on the
 * desktop. A program that is missing, fails or takes too long just leads to the next, and an error
 * is told when the last choice fails. The public functions for `use_desktop` return finished
 * answers as text, while capture_screen writes to a path that its caller chooses.
 */
#include "app/desktop_control/without_worker.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "app/desktop_control/answer.h"
#include "base/crypto/random.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/json/json.h"
#include "base/json/writer.h"
#include "base/process/child.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"

namespace zelk::app {
namespace {

constexpr int64_t kPatienceMs = 10'000;

Result<RunResult> listen(std::vector<std::string> argv, const Cancel& cancel) {
    return run({.argv = std::move(argv)}, {.deadline = Deadline::in_ms(kPatienceMs)}, cancel);
}

// Success takes three things: the program could be run, it ended well, and it wasn't stopped
// before its end.
bool works(std::vector<std::string> argv, const Cancel& cancel) {
    const auto done = listen(std::move(argv), cancel);
    return done && done->end.ok() && done->stop == RunResult::Stop::none;
}

// Every failure gives an empty list, which tells the caller to try another source. Class "firefox"
// and title "News" become "firefox: News"; if one of them is blank, the other stands alone without
// the colon.
std::vector<std::string> hyprland_windows(const Cancel& cancel) {
    std::vector<std::string> found;
    const auto asked = listen({"hyprctl", "clients", "-j"}, cancel);
    if (!asked || !asked->end.ok()) return found;
    const auto clients = json::Document::parse(asked->out);
    if (!clients) return found;
    for (json::Value client : clients->root().items()) {
        const std::string_view type = trim(client["class"].text()), title = trim(client["title"].text());
        if (!type.empty() || !title.empty())
            found.push_back(fmt::format("{}{}{}", type, type.empty() || title.empty() ? "" : ": ", title));
    }
    return found;
}

std::vector<std::string> lines_of(std::string_view text, std::string_view (*read)(std::string_view)) {
    std::vector<std::string> found;
    for (std::string_view line : split(text, '\n'))
        if (const std::string_view entry = read(line); !entry.empty()) found.emplace_back(entry);
    return found;
}

}  // namespace

// For "0x03a  0 host My notes" the three rounds leave "0 host My notes", "host My notes" and "My
// notes". When nothing is found, the minimum turns the position into the end of the line, so a
// short line gives an empty title where substr would otherwise throw.
std::string_view listed_window(std::string_view line) {
    // Number, desktop and machine come before the title; short desktops are filled up with spaces.
    for (int word = 0; word < 3; ++word) {
        line = line.substr(std::min(line.find(' '), line.size()));
        line = line.substr(std::min(line.find_first_not_of(' '), line.size()));
    }
    return trim(line);
}

// Background services are recognised by how their names begin, so "systemd-logind" is dropped as
// well as "systemd". An empty result makes lines_of skip the line.
std::string_view listed_program(std::string_view line) {
    line = trim(line);
    for (std::string_view service : {"systemd", "dbus", "gvfs", "xdg-"})
        if (line.starts_with(service)) return {};
    return line;
}

// Windows are preferred: first those of Hyprland, then those of wmctrl. If neither names one, the
// person's running programs are listed instead. Only this last source can make the answer a
// failure, since an empty window list just leads on to it.
std::string list_apps_without_worker(std::string_view note, const Cancel& cancel) {
    constexpr size_t kMostPrograms = 60;
    std::vector<std::string> apps = hyprland_windows(cancel);
    if (apps.empty())
        if (const auto listed = listen({"wmctrl", "-l"}, cancel); listed && listed->end.ok())
            apps = lines_of(listed->out, listed_window);
    const bool windows = !apps.empty();
    if (!windows) {
        const auto listed = listen({"ps", "-u", std::to_string(::getuid()), "-o", "comm="}, cancel);
        if (!listed) return step_failed(error_notice(listed.error().name));
        if (!listed->end.ok()) return step_failed(trim(listed->err));
        apps = lines_of(listed->out, listed_program);
    }
    // Sorting comes first because unique removes only neighbouring duplicates. The limit comes
    // after both, so repeated names don't use up its places; it cuts programs but not windows.
    std::ranges::sort(apps);
    apps.erase(std::ranges::unique(apps).begin(), apps.end());
    if (!windows && apps.size() > kMostPrograms) apps.resize(kMostPrograms);
    std::string text;
    json::Writer out(text);
    out.begin_object().member("ok", true).key("apps").begin_array();
    for (const std::string& app : apps) out.value(app);
    out.end_array().member("note", note).end_object();
    return text;
}

// The name is tried as a desktop entry first, so "firefox" is launched as "firefox.desktop", and
// then as a program. The "--" keeps a name that starts with a dash from being read as an option.
// In the second attempt the whole name is one word of the command: "code notes.txt" looks for a
// program of that name, not for code with an argument.
std::string open_app_without_worker(std::string_view name, const Cancel& cancel) {
    name = trim(name);
    if (name.empty()) return step_failed("Missing app name");
    const std::string entry = std::string(name) + (name.ends_with(".desktop") ? "" : ".desktop");
    if (works({"gtk-launch", "--", entry}, cancel)) return step_done("opened", name);
    using Stream = Command::Stream;
    // The program gets a session of its own and no streams of ours, as it is meant to live on.
    // Success here means that it was started, not that a window appeared.
    const auto started = Child::start({.argv = {std::string(name)},
                                       .in = Stream::null,
                                       .out = Stream::null,
                                       .err = Stream::null,
                                       .new_session = true,
                                       .at_exit = AtExit::leave});
    if (started) return step_done("opened", name);
    return step_failed(fmt::format("Could not open {}: {}", name, error_notice(started.error().name)));
}

Result<void> capture_screen(const std::string& path, const Cancel& cancel) {
    const std::vector<std::string> programs[] = {{"spectacle", "-b", "-n", "-f", "-o", path},
                                                 {"grim", path},
                                                 {"gnome-screenshot", "-f", path},
                                                 {"scrot", path},
                                                 {"import", "-window", "root", path}};
    for (const std::vector<std::string>& program : programs) {
        // A cancelled program looks like one that doesn't work, so without this check the loop
        // would go on to the next tool.
        if (cancel.requested()) return fail("Cancelled");
        struct stat status{};
        // A good exit isn't enough: the path must also hold a regular file with something in it,
        // or the next tool is tried.
        if (works(program, cancel) && ::stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
            status.st_size > 0)
            return {};
    }
    return fail(
        "NoScreenshot",
        "No Linux screenshot tool succeeded (tried spectacle, grim, gnome-screenshot, scrot, import).");
}

std::string screenshot_without_worker(const Cancel& cancel) {
    // The person's screen, for nobody else.
    auto folder = open_state_folder(StateUse::write);
    // Each step hands on the name of the earlier failure, so the one check of `place` covers the
    // whole chain of folders.
    auto cache = folder ? folder->folder("cache", Folder::Mode::any, true) : fail(folder.error().name);
    auto pictures =
        cache ? cache->folder("screen", Folder::Mode::repair_private, true) : fail(cache.error().name);
    const auto place = pictures ? pictures->path() : fail(pictures.error().name);
    if (!place) return step_failed(error_notice(place.error().name));
    // The random part keeps two pictures apart that are taken in the same millisecond.
    const std::string path = join_path(*place, fmt::format("screen-{}-{}.png", wall_ms(), random_hex(3)));
    if (const auto done = capture_screen(path, cancel); !done) return step_failed(done.error().text);
    return step_done("path", path);
}

}  // namespace zelk::app
