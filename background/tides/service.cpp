/*
 * Installs and removes a systemd user unit that runs this program with "tides serve". Installing
 * writes the unit, has systemd read it, then enables and starts it; if that fails, the unit is
 * taken away again. Failures to write or remove the file pass through told(), which gives them a
 * sentence.
 */
#include "background/tides/service.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/error_words.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/process/child.h"
#include "base/process/environment.h"

namespace zelk::background {
namespace {

constexpr std::string_view kUnit = "zelk-tides-runner.service", kFolder = ".config/systemd/user";

// For a quoted word of ExecStart, where quotes, backslashes and percent signs mean something, and a line feed
// would end the setting.
std::string escaped(std::string_view path) {
    std::string out;
    for (char c : path) {
        // Control characters are written as hex, a line feed as \x0a. Otherwise a"b% becomes
        // a\"b%%.
        if (static_cast<unsigned char>(c) < ' ') {
            out += fmt::format("\\x{:02x}", c);
            continue;
        }
        if (c == '"' || c == '\\') out += '\\';
        if (c == '%') out += '%';
        out += c;
    }
    return out;
}

// ZELK_BIN counts only while APPIMAGE is empty.
std::string program() {
    const std::string_view chosen = environment_variable("ZELK_BIN");
    return chosen.empty() || !environment_variable("APPIMAGE").empty() ? own_program_to_keep()
                                                                       : std::string(chosen);
}

// A folder of its own for our files is known to the service as well.
std::string unit_text() {
    // The service doesn't inherit this process's environment, so the folder is fixed in the unit
    // when it is installed.
    const std::string_view state = environment_variable("ZELK_HOME");
    return fmt::format(
        "[Unit]\nDescription=Zelk Tides\nAfter=network-online.target\n\n[Service]\n{}ExecStart=\"{}\" tides "
        "serve\nRestart=always\nRestartSec=10\n\n[Install]\nWantedBy=default.target\n",
        state.empty() ? "" : fmt::format("Environment=\"ZELK_HOME={}\"\n", escaped(state)),
        escaped(program()));
}

// True only if systemctl ran, wasn't cut off by the deadline and ended well.
bool run_systemctl(std::vector<std::string> words) {
    constexpr int64_t kLongestMs = 30'000;
    words.insert(words.begin(), {"systemctl", "--user"});
    const auto ended = run({.argv = std::move(words)}, {.deadline = Deadline::in_ms(kLongestMs)});
    return ended && ended->stop == RunResult::Stop::none && ended->end.ok();
}

// Keeps the name, so callers can still compare it.
std::unexpected<Error> told(const Error& error) { return fail(error.name, error_notice(error)); }

Result<Folder> unit_folder(bool create) {
    const std::string home = home_folder();
    // Without this the path would begin at the root of the file system.
    if (home.empty()) return fail("NoFolder", "no folder");
    return Folder::open(fmt::format("{}/{}", home, kFolder), Folder::Mode::any, create);
}

}  // namespace

std::string tides_service_path() { return fmt::format("{}/{}/{}", home_folder(), kFolder, kUnit); }

// Tells that the unit's file exists, not that the service is enabled or running.
bool has_tides_service() { return ::access(tides_service_path().c_str(), F_OK) == 0; }

Result<void> install_tides_service() {
    const auto folder = unit_folder(true);
    if (!folder) return told(folder.error());
    if (auto written = replace_file(*folder, std::string(kUnit), unit_text()); !written)
        return told(written.error());
    (void)run_systemctl({"daemon-reload"});
    // The reload comes first, or systemd might still go by an older unit of that name. "enable" is
    // for later logins, "--now" for this one.
    if (run_systemctl({"enable", "--now", std::string(kUnit)})) return {};
    (void)remove_tides_service();
    return fail("ServiceNotStarted", "Could not start the background runner with systemd");
}

Result<void> remove_tides_service() {
    (void)run_systemctl({"disable", "--now", std::string(kUnit)});
    // Goes on even if systemctl failed, so the file also goes where systemd doesn't answer.
    const auto folder = unit_folder(false);
    const auto removed = folder ? folder->remove_file(std::string(kUnit)) : std::unexpected(folder.error());
    // A file that is gone already counts as removed.
    if (!removed && removed.error() != "FileNotFound") return told(removed.error());
    (void)run_systemctl({"daemon-reload"});
    return {};
}

}  // namespace zelk::background
