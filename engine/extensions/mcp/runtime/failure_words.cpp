/*
 * Puts a server's status into words that read as a clause about it. A short label from the status
 * is looked up or passed on, then the exit code or signal and the server's own last output are
 * added, with secrets taken out. The three public functions build on each other:
 * describe_unavailable asks describe_error, which asks describe_failure.
 */
#include "engine/extensions/mcp/runtime/failure_words.h"

#include <fmt/core.h>

#include "base/error_words.h"
#include "base/text/ascii.h"
#include "base/text/redaction/secrets.h"

namespace zelk::extensions::mcp {
namespace {

// Needs a label that isn't empty, as its first character is read; describe_failure returns before
// that.
std::string words_for_label(std::string_view label) {
    static constexpr std::pair<std::string_view, std::string_view> kWords[] = {
        {"no_shared_version", "it supports no MCP version zelk speaks"},
        {"rejected", "it refused zelk's MCP version"},
        {"went_quiet", "it stopped answering while starting"},
        {"unsupported_version",
         "it answered with an MCP version zelk doesn't support (zelk speaks 2025-03-26 and newer)"},
        {"initialize_failed", "it refused or never answered zelk's initialize request"},
        {"session", "its session ended"},
        {"initialized_timed_out", "it never answered zelk's initialized notification"},
        {"needs_auth", "it needs a login"},
        {"auth_unavailable",
         "its login couldn't be renewed: the sign-in server didn't answer; zelk tries again"},
        {"process", "its process exited"},
        {"FileNotFound", "its command was not found"},
        {"AccessDenied", "its command could not be run (permission denied)"},
        {"SslCertFileUnusable", "SSL_CERT_FILE is set but could not be read or has no certificate"},
        {"CertificateBundleLoadFailure", "couldn't load trusted certificates"},
    };
    for (auto [name, words] : kWords)
        if (name == label) return std::string(words);
    // What the table lacks is either an error's name or a finished text. A single word with a
    // capital, such as QuestionFailed, goes to error_notice; "connection was closed" stays as it
    // is.
    const bool is_error = label.find(' ') == label.npos && is_upper(static_cast<unsigned char>(label[0]));
    return is_error ? error_notice(label) : std::string(label);
}

}  // namespace

std::string describe_failure(const ServerStatus& status) {
    if (status.last_failure.empty()) return {};
    std::string text = words_for_label(status.last_failure);
    if (status.exit_code || status.exit_signal) {
        // The words for "process" already say that it exited. With code 1 they become "its process
        // exited with code 1", while went_quiet with signal 9 gives "it stopped answering while
        // starting; its process exited on signal 9".
        if (status.last_failure != "process") text += "; its process exited";
        text += status.exit_signal ? fmt::format(" on signal {}", *status.exit_signal)
                                   : fmt::format(" with code {}", *status.exit_code);
    }
    if (!status.stray_line.empty())
        text += fmt::format("; it wrote \"{}\" instead of MCP", redact_secrets(status.stray_line));
    if (!status.stderr_tail.empty())
        text += fmt::format("; its last stderr lines: \"{}\"", redact_secrets(status.stderr_tail));
    return text;
}

std::string describe_error(const ServerStatus& status) {
    if (!status.sign_in.empty()) return status.sign_in;
    // last_failure outlives the failure until the server is ready again, so the phase decides
    // whether it still counts.
    const bool down = status.phase == ServerPhase::retrying || status.phase == ServerPhase::failed;
    return down ? describe_failure(status) : std::string();
}

std::string describe_unavailable(const ServerStatus& status) {
    if (std::string error = describe_error(status); !error.empty()) return error;
    return status.list_failure.empty() ? "the server is unavailable" : status.list_failure;
}

}  // namespace zelk::extensions::mcp
