/*
 * Asks for an API key at the terminal, without showing it, and saves it to the profile. run_login
 * checks the words first and then whether the host manages sign-in, so a wrong line is refused
 * before anything is asked. paste_key does the asking through read_hidden_line, which holds a
 * HiddenInput for as long as it reads. The exit status is 2 for wrong words and 1 when no key was
 * saved.
 */
#include "engine/cli/login.h"

#include <termios.h>
#include <unistd.h>

#include <algorithm>

#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/cli/console.h"
#include "engine/cli/dispatch.h"
#include "engine/cli/help.h"
#include "engine/config/key_files.h"
#include "engine/config/settings.h"

namespace zelk::cli {
namespace {

using config::PastedKey;

// While this lives, what is typed doesn't show, and keys that would end the process come as bytes: the
// terminal is never left like that.
class HiddenInput {
public:
    HiddenInput() {
        if (::tcgetattr(STDIN_FILENO, &before_) != 0) return;
        termios hidden = before_;
        // Without ICANON bytes arrive as they are typed and the terminal no longer edits the line,
        // so read_hidden_line handles backspace and line erase itself. Without ISIG, Ctrl-C
        // arrives as byte 3 and the destructor still gets to run.
        hidden.c_lflag &= ~tcflag_t(ECHO | ICANON | ISIG);
        // A read waits, without a time limit, until at least one byte is there.
        hidden.c_cc[VMIN] = 1;
        hidden.c_cc[VTIME] = 0;
        changed_ = ::tcsetattr(STDIN_FILENO, TCSANOW, &hidden) == 0;
    }
    ~HiddenInput() {
        // Only what was really changed is put back. TCSADRAIN waits for pending output and doesn't
        // discard input that is still unread.
        if (changed_) ::tcsetattr(STDIN_FILENO, TCSADRAIN, &before_);
    }
    explicit operator bool() const { return changed_; }

private:
    termios before_{};
    bool changed_ = false;
};

Result<Secret> read_hidden_line(std::string_view prompt) {
    constexpr char kInterrupt = 3, kEnd = 4, kBackspace = 8, kEraseLine = 21, kDelete = 127;
    const HiddenInput hidden;
    if (!hidden) return fail("NotATerminal");
    TRY(write_err(prompt));  // from now on nothing that is typed shows, or gets lost
    std::string line;
    for (char c;;) {
        const ssize_t got = ::read(STDIN_FILENO, &c, 1);
        if (got < 0 && errno == EINTR) continue;
        // `got` is tested first, as `c` holds nothing when the read gave no byte. Ctrl-D cancels
        // only on an empty line; after some text it ends the line, like Enter.
        if (got <= 0 || c == kInterrupt || (c == kEnd && line.empty())) {
            wipe(line);
            return fail(got <= 0 && has_hung_up(STDIN_FILENO) ? "TerminalHungUp" : "Cancelled");
        }
        if (c == '\n' || c == '\r' || c == kEnd) break;
        // Backspace removes a whole character, not a byte: "aé" is three bytes, and cutting it to
        // at most two without splitting the é leaves "a".
        if (c == kEraseLine)
            wipe(line);
        else if (c != kBackspace && c != kDelete)
            line += c;  // also what no key has: a key without it would be another one
        else if (!line.empty())
            line.resize(utf8_prefix(line, line.size() - 1).size());
    }
    Secret key(trim(line));
    wipe(line);
    return key;
}

Result<int> paste_key(PastedKey kind) {
    const bool gemini = kind == PastedKey::gemini;
    auto refuse = [&](std::string_view message) -> Result<int> {
        TRY(write_err(std::string(gemini ? "zelk login google: " : "zelk login: ").append(message) + "\n"));
        return 1;
    };
    // The prompt goes to standard error, so that must be a terminal as well as the input. Standard
    // output may be redirected.
    if (!is_terminal(STDIN_FILENO) || !is_terminal(STDERR_FILENO))
        return refuse("an interactive terminal is required to paste an API key");
    auto key = read_hidden_line(gemini ? "Paste Gemini API key (input hidden): "
                                       : "Paste Sorvane API key (input hidden): ");
    // With the terminal gone there is nobody to tell, so this error goes up to the caller instead
    // of becoming a message.
    if (!key && key.error() == "TerminalHungUp") return std::unexpected(key.error());
    // The Enter that ended the input wasn't echoed, so the prompt's line is still open.
    TRY(write_err("\n"));
    if (key && !key->empty() && !config::is_key(key->reveal()))
        return refuse("API key was not saved: it has characters that no key has");
    if (!key || !config::save_pasted_key(kind, *key)) return refuse("API key was not saved");
    TRY(write_out(gemini ? "Saved Gemini API key to profile file.\n" : "Saved API key to profile file.\n"));
    return 0;
}

}  // namespace

Result<int> run_login(const Invocation& invocation) {
    std::string provider;
    bool takes_key = false;
    for (const std::string& word : invocation.words) {
        const bool known = word == "brantel" || word == "google" || word == "codex" || word == "grok";
        if (word == "--api-key") {
            takes_key = true;
        } else if (known && provider.empty()) {
            provider = word;
        } else {
            TRY(write_err(command_help(invocation.command) +
                          "usage: zelk login [brantel|google|codex|grok] [--api-key]\n"));
            return 2;
        }
    }
    // Checked after the loop because --api-key may stand before or after the provider.
    if (takes_key && (provider == "codex" || provider == "grok")) {
        TRY(write_err("zelk login: --api-key works only with brantel or google\n"));
        return 2;
    }
    if (invocation.host_managed) {
        TRY(write_out("Authentication is managed by the host.\n"));
        return 0;
    }
    if (!takes_key) return not_in_this_build("login without --api-key");
    // Without a provider the key is saved as for brantel: whatever isn't google counts as sorvane
    // here.
    const int status = TRY(paste_key(provider == "google" ? PastedKey::gemini : PastedKey::sorvane));
    if (status != 0 || provider == "google") return status;
    // The key is already saved, so settings that can't be loaded only mean that the note is left
    // out.
    auto settings = config::load_settings({}, {.ignore_provider = true});
    if (settings && settings->settings.gateway_endpoint)
        TRY(write_out("A gateway endpoint in " + config::user_settings_label() +
                      " is in use; this sign-in applies once it is removed.\n"));
    return 0;
}

}  // namespace zelk::cli
