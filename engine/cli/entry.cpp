#include "engine/cli/entry.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

#include "background/sign_ins/tokens.h"
#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/json/writer.h"
#include "base/process/crash_record.h"
#include "base/process/live_children.h"
#include "base/process/own_forms.h"
#include "base/process/parent.h"
#include "base/sync/thread.h"
#include "base/text/display.h"
#include "base/text/number.h"
#include "base/text/plain_name.h"
#include "base/text/take_start.h"
#include "base/text/utf8.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/cli/dispatch.h"
#include "engine/cli/failure.h"
#include "engine/cli/internal_modes.h"
#include "engine/cli/mcp/status.h"
#include "engine/cli/window.h"
#include "engine/config/language/language.h"
#include "engine/config/profiles/find_profile.h"
#include "engine/config/provider_keys.h"
#include "engine/providers/auth/sign_out.h"
#include "engine/tui/app/app.h"
#include "engine/tui/screen/taken_terminal.h"

namespace zelk::cli {
namespace {

using Words = std::vector<std::string>;

// Without the exit handlers of libraries: what must reach a file or a stream was written before.
[[noreturn]] void end(int status) {
    providers::finish_sign_in_work();
    end_live_children();
    stop_trace();
    _exit(status);
}

[[noreturn]] void refuse(std::string_view text) {
    (void)write_err("zelk: " + std::string(text) + "\n");
    end(1);
}

// The window starts the engine as its child, which must not outlive it.
void end_with_parent() {
    const char* wish = std::getenv("ZELK_PARENT_PID");
    if (!wish) return;
    std::string text = wish;
    unsetenv("ZELK_PARENT_PID");
    if (text.starts_with('+')) text.erase(0, 1);
    if (const auto parent = read_number<pid_t>(text); parent && *parent > 1) end_with(*parent);
}

void harden(int argc, char** argv) {
    // The key behind this flag signs what others may ask of a session: it must not end up in a core file.
    for (int i = 1; i < argc; ++i) {
        std::string_view word = argv[i];
        if (word == "--control-key-fd" || word.starts_with("--control-key-fd=")) {
            prctl(PR_SET_DUMPABLE, 0);
            break;
        }
    }
    install_signal_stack();
    // Whatever is opened next must not become a standard stream by accident.
    for (int fd = 0; fd <= 2; ++fd) {
        if (fcntl(fd, F_GETFD) < 0 && open("/dev/null", fd == 0 ? O_RDONLY : O_WRONLY) != fd) break;
    }
    signal(SIGPIPE, SIG_IGN);
    signal(SIGXFSZ, SIG_IGN);  // a file that may grow no more is an error of its write
    signal(SIGCHLD, SIG_DFL);  // who started us may have ignored it, and then no child could be waited for
}

// The terminal's token is ours alone: it leaves the environment before any child can get it.
Secret take_korv_token() {
    constexpr std::string_view kName = "OSC7577_TOKEN=";
    Secret token;
    for (char** entry = environ; *entry; ++entry) {
        std::string_view text = *entry;
        if (!take_start(text, kName)) continue;
        if (text.size() >= 22 && is_plain_name(text, 64) && token.empty()) token = Secret(text);
    }
    unsetenv("OSC7577_TOKEN");
    return token;
}

// The name that the program was called by, for the session's own hints; none when it was a path.
std::string called_name(std::string_view name) {
    bool plain = !name.empty() && name.size() <= 255 && name[0] != '-' && !name.contains('/') &&
                 is_utf8(name) &&
                 std::ranges::none_of(name, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
    return plain ? std::string(name) : std::string();
}

// Takes `--lang` out of the words, wherever it stands before a "--".
std::optional<std::string> take_language(Words& words) {
    std::optional<std::string> request;
    for (size_t i = 0; i < words.size() && words[i] != "--";) {
        bool apart = words[i] == "--lang" && i + 1 < words.size();
        if (apart) {
            request = words[i + 1];
        } else if (words[i].starts_with("--lang=")) {
            request = words[i].substr(7);
        } else {
            ++i;
            continue;
        }
        words.erase(words.begin() + i, words.begin() + i + (apart ? 2 : 1));
    }
    return request;
}

// Started by a desktop, or told to show a window.
bool wants_window(std::string_view program, const Words& words) {
    if (!words.empty() && words[0] == kOverlayForm) return true;
    std::string_view name = file_name(program);
    size_t dot = name.rfind('.');
    if (dot != 0) name = name.substr(0, dot);
    if (words.size() == 1 && words[0] == "--gui") return true;
    if (name == "zelk") return false;
    return words.empty() || (words[0].size() >= 5 && words[0].starts_with("-psn_")) ||
           words[0].starts_with("-NS");
}

bool is_host_managed() {
    const char* mode = std::getenv("ZELK_AUTH_MODE");
    if (!mode || std::string_view(mode) == "local") return false;
    if (std::string_view(mode) == "host-managed") return true;
    refuse("ZELK_AUTH_MODE must be local or host-managed");
}

// How a connection of the settings gets the key that was saved for it in the window.
int print_provider_key(std::string_view id) {
    Secret key = config::stored_provider_key(id);
    if (key.empty() || key.reveal() == config::kSignedIn) {
        (void)write_err(config::no_key_text(id) + "\n");
        return 1;
    }
    std::string line = "{\"token\":" + json::quoted(key.reveal()) + "}\n";
    const bool written = write_all(STDOUT_FILENO, line).has_value();
    wipe(line);
    return written ? 0 : 1;
}

// The same for a provider that the person signed in to.
int print_token(const Result<Secret>& token) {
    if (token) return write_all(STDOUT_FILENO, std::string(token->reveal()) + "\n") ? 0 : 1;
    (void)write_err(token.error().text + "\n");
    return 1;
}

int run(Words words, std::string_view program, Secret token) {
    if (words.size() > 1 && words[0] == "--gui") words.erase(words.begin());
    std::optional<std::string> language = take_language(words);
    if (auto home = check_state_folder(); !home) refuse(home.error().text);
    const bool measured = std::getenv("ZELK_BENCH") != nullptr;
    if (words.empty() && measured) return 0;
    config::set_language(config::choose_language(language));
    if (!words.empty() && words[0] == "provider-key")
        return print_provider_key(words.size() > 1 ? words[1] : "");
    if (!words.empty() && words[0] == "kimi-token")
        return print_token(background::kimi_token(Cancel::never()));
    if (!words.empty() && words[0] == "copilot-token")
        return print_token(background::copilot_token(Cancel::never()));

    bool host_managed = is_host_managed();
    auto line = parse_command_line(words);
    if (!line) {
        const auto told = write_err(line.error().text);
        return told ? 2 : report_failure(told.error());
    }
    if (!line->warning.empty()) (void)write_err(line->warning);
    if (line->command) return run_command(*line, host_managed);
    if (const std::string& profile = line->launch.flags.profile; !profile.empty()) {
        auto found = config::find_profile(config::ProfilePlaces::of(current_folder().value_or("")), profile);
        if (!found) {
            (void)write_err(
                "zelk: " +
                (found.error().text.empty() ? std::string(found.error().name) : found.error().text) + "\n");
            return 1;
        }
    }
    if (measured) return 0;
    if (std::string warning = mcp::user_config_warning(); !warning.empty())
        (void)write_err("zelk: " + std::string(state_folder_label()) + "/mcp.json warning: " + warning +
                        "\n");
    line->launch.program_name = called_name(program);
    line->launch.korv_token = std::move(token);
    line->launch.host_managed = host_managed;
    auto status = tui::run_interactive(line->launch);
    if (status) return *status;
    return report_launch_failure(status.error());
}

}  // namespace

void run_program(int argc, char** argv) {
    run_internal_form(argc, argv);
    end_with_parent();
    harden(argc, argv);
    Secret token = take_korv_token();
    std::string_view program = argc > 0 ? argv[0] : "";
    Words words(argv + std::min(argc, 1), argv + argc);
    if (wants_window(program, words)) _exit(run_window(argc, argv));
    record_crashes(tui::TakenTerminal::release);
    end_children_on_signals();
    start_trace();
    end(run(std::move(words), program, std::move(token)));
}

}  // namespace zelk::cli
