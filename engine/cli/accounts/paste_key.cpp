/*
 * Reads an API key from the terminal without showing it, has it checked and stores it unless it
 * was refused. read_hidden_line gathers the bytes, ask_for_key turns a missing or malformed key
 * into a message and an empty optional, and paste_key does the check and the saving. Errors are
 * left for a terminal that hung up and for output that can't be written.
 */
#include "engine/cli/accounts/paste_key.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cerrno>

#include "background/providers/connect.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"
#include "engine/cli/accounts/raw_input.h"
#include "engine/cli/console.h"
#include "engine/providers/auth/pasted_key.h"

namespace zelk::cli {
namespace {

using config::PastedKey;

Result<Secret> read_hidden_line(std::string_view prompt) {
    // RawInput turns off signals and line editing, so these keys arrive as plain bytes and the
    // loop has to do their work itself.
    constexpr char kInterrupt = 3, kEnd = 4, kBackspace = 8, kEraseLine = 21, kDelete = 127;
    const RawInput hidden(RawInput::Earlier::keep);
    if (!hidden) return fail("NotATerminal");
    TRY(write_err(prompt));  // from now on nothing that is typed shows, or gets lost
    std::string line;
    for (char c;;) {
        const ssize_t got = ::read(STDIN_FILENO, &c, 1);
        if (got < 0 && errno == EINTR) continue;
        // got is tested first because c holds nothing new when the read gave no byte. Ctrl-D
        // cancels only on an empty line; after some text it ends the line, like Enter.
        if (got <= 0 || c == kInterrupt || (c == kEnd && line.empty())) {
            wipe(line);
            return fail(got <= 0 && has_hung_up(STDIN_FILENO) ? "TerminalHungUp" : "Cancelled");
        }
        if (c == '\n' || c == '\r' || c == kEnd) break;
        // Backspace keeps at most one byte less and lets utf8_prefix find the cut, so that a
        // character of several bytes isn't left in halves.
        if (c == kEraseLine)
            wipe(line);
        else if (c != kBackspace && c != kDelete)
            line += c;  // also what no key has: a key without it would be another one
        else if (!line.empty())
            line.resize(utf8_prefix(line, line.size() - 1).size());
    }
    Secret key(trim(line));
    // The key has to be taken out of the line before this.
    wipe(line);
    return key;
}

}  // namespace

Result<std::optional<Secret>> ask_for_key(std::string_view command, std::string_view name) {
    auto refuse = [&](std::string_view message) -> Result<std::optional<Secret>> {
        TRY(write_err(fmt::format("{}: {}\n", command, message)));
        return std::nullopt;
    };
    if (!is_terminal(STDIN_FILENO) || !is_terminal(STDERR_FILENO))
        return refuse("an interactive terminal is required to paste an API key");
    auto key = read_hidden_line(fmt::format("Paste {} API key (input hidden): ", name));
    // A hang-up goes to the caller as an error, with no message to a terminal that is gone. A
    // cancelled input is answered below instead.
    if (!key && key.error() == "TerminalHungUp") return std::unexpected(key.error());
    // The Enter that ended the input wasn't echoed, so the cursor is still behind the prompt.
    TRY(write_err("\n"));
    if (!key || key->empty()) return refuse("API key was not saved");
    if (!config::is_key(key->reveal()))
        return refuse("API key was not saved: it has characters that no key has");
    TRY(write_err("Trying the key…\n"));  // for some seconds, where the network is slow
    return std::move(*key);
}

Result<void> tell_untried(config::KeyCheck check) {
    if (check != config::KeyCheck::unknown) return {};
    return write_err(fmt::format("{}\n", background::kUntriedKey.english));
}

Result<int> paste_key(PastedKey kind, const config::Settings& settings, const Cancel& cancel) {
    const bool gemini = kind == PastedKey::gemini;
    const std::string_view command = gemini ? "zelk login google" : "zelk login";
    const auto key = TRY(ask_for_key(command, gemini ? "Gemini" : "Sorvane"));
    if (!key) return 1;
    const config::KeyCheck check = providers::check_pasted_key(kind, *key, settings, cancel);
    if (check == config::KeyCheck::refused) {
        TRY(write_err(fmt::format("{}: {} refused that API key. Nothing was stored.\n", command,
                                  gemini ? "Google" : "The Sorvane")));
        return 1;
    }
    // A check that came to nothing doesn't prevent saving, so cancellation is asked about first:
    // otherwise a key could be stored after the user had broken off.
    if (cancel.requested() || !config::save_pasted_key(kind, *key)) {
        TRY(write_err(fmt::format("{}: API key was not saved\n", command)));
        return 1;
    }
    TRY(write_out(gemini ? "Saved Gemini API key to profile file.\n" : "Saved API key to profile file.\n"));
    TRY(tell_untried(check));
    return 0;
}

}  // namespace zelk::cli
