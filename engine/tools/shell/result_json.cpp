/*
 * Turns a CommandOutcome into the JSON that the model reads or into the session's record.
 * result_json and shows_all both measure what render builds against kMaxResult, so they agree on
 * what fits. result_json renders the whole output first and searches for a shorter cut only when
 * that is too big. advice goes by how the command ended and what it printed, and picks one of the
 * fixed texts.
 */
#include "engine/tools/shell/result_json.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "base/text/redaction/secrets.h"
#include "base/text/utf8.h"

namespace zelk::tools::shell {
namespace {

using State = CommandOutcome::State;

// Bytes of the finished JSON, not of the output: field names, advice and escapes count too.
constexpr size_t kMaxResult = 16'384;
constexpr std::string_view kCut = "\n... bytes omitted; use full_output_handle for exact output ...\n";
constexpr std::string_view kCutForGood = "\n... bytes omitted ...\n";
constexpr std::string_view kIncomplete =
    "Command output is incomplete. Inspect external state and available output before retrying; do not "
    "blindly rerun a command that may have changed state.";
constexpr std::string_view kIndeterminate =
    "Execution status is indeterminate. Inspect external state before retrying; do not blindly rerun a "
    "command that may have changed state.";
constexpr std::string_view kUnparsedLine =
    "The shell could not parse this command (unmatched quote or syntax error). This shell runs a command "
    "line by line, so other lines may already have run. Check the output, then submit a corrected command "
    "instead of rerunning the same text, without repeating side effects that already happened.";
constexpr std::string_view kUnparsed =
    "The shell could not parse this command (unmatched quote or syntax error), so nothing executed. Rewrite "
    "the command with corrected quoting or escaping and submit the full corrected command instead of "
    "rerunning the same text.";
constexpr std::string_view kUsage =
    "The command exited with a usage error (missing or invalid arguments). Rebuild the command with the "
    "required arguments explicitly set, then submit the corrected command instead of rerunning it unchanged.";

// False without an end, so that end->value may be read after it; the same goes for signaled.
bool exited(const CommandOutcome& outcome) {
    return outcome.end && outcome.end->kind == ChildEnd::Kind::exited;
}
bool signaled(const CommandOutcome& outcome) {
    return outcome.end && outcome.end->kind == ChildEnd::Kind::signaled;
}

// whole_text is for a shell taken to parse the whole command before it runs any, by_line for one
// that may have run earlier lines.
enum class Parser { none, whole_text, by_line };  // who complains at the start of a line
Parser complaining_shell(std::string_view line) {
    std::string_view name = line.substr(0, line.find(':'));
    if (name.size() == line.size() || name.empty() || name.contains(' ')) return Parser::none;
    if (name == "(eval)") return Parser::whole_text;
    if (name == "/dev/fd/0")
        return line.substr(name.size() + 1).starts_with(" eval:") ? Parser::by_line : Parser::none;
    name = name.substr(name.rfind('/') + 1);
    if (name == "zsh") return Parser::whole_text;
    return name == "bash" || name == "sh" || name == "dash" ? Parser::by_line : Parser::none;
}

std::string_view failure_advice(const CommandOutcome& outcome) {
    const std::string_view output = outcome.output;
    int lines = 0;
    bool usage = false;
    for (std::string_view line : split(output, '\n')) {
        line = trim(line, " \t\r");
        if (line.empty()) continue;
        // The counter rises for each line that isn't blank, matching or not, so usage has to show
        // within the first four of them.
        usage |= ++lines <= 4 && equal_ignoring_case(line.substr(0, 6), "usage:");
        Parser parser = complaining_shell(line);
        if (parser == Parser::none) continue;
        std::string lower = lower_ascii(line);
        // Such a line may hold "parse error" as well, so it has to be passed over before the words
        // are tried.
        if (lower.contains("condition expected")) continue;
        bool syntax = false;
        for (std::string_view words : {"unmatched", "unexpected eof while looking for matching",
                                       "syntax error", "parse error", "unterminated quoted string"})
            syntax |= lower.contains(words);
        if (!syntax) continue;
        if (parser == Parser::by_line) return kUnparsedLine;
        // That nothing executed is said only when the complaint is all there is: the output has as
        // many bytes as both streams counted, and it is this one line. Otherwise something else
        // may have run, and the loop goes on.
        if (output.size() == outcome.stdout_bytes + outcome.stderr_bytes && trim(output) == line)
            return kUnparsed;
    }
    return usage ? kUsage : "";
}

// The order matters: where output is incomplete or the end unknown, the warning not to rerun comes
// before any reading of the text for syntax errors.
std::string_view advice(const CommandOutcome& outcome) {
    if (outcome.incomplete) return kIncomplete;
    if (outcome.state == State::lost) return kIndeterminate;
    if (outcome.state == State::completed && exited(outcome) && outcome.end->value != 0)
        return failure_advice(outcome);
    return "";
}

std::string quiet_notice(const CommandOutcome::Quiet& quiet) {
    // Whole units, rounded down: 59'999 ms gives "59 s" and 119'999 ms gives "1 min".
    std::string time =
        quiet.ms < 60'000 ? fmt::format("{} s", quiet.ms / 1000) : fmt::format("{} min", quiet.ms / 60'000);
    if (!quiet.uses_cpu && !quiet.writes_files)
        return fmt::format(
            "No output for {}. Check whether this command is still working or has hung; a server or watcher "
            "can stay quiet while it works.",
            time);
    return fmt::format("No output for {}, still active ({}).", time,
                       !quiet.writes_files ? "using CPU"
                       : quiet.uses_cpu    ? "using CPU and writing files"
                                           : "writing files");
}

// NUL is valid UTF-8, so it needs a test of its own.
bool is_text(std::string_view output) { return is_utf8(output) && !output.contains('\0'); }

// `output` may be a cut form of outcome.output, while advice still reads the whole of the latter,
// so the guidance doesn't depend on where the cut fell. Most fields that don't apply are left out.
std::string render(const CommandOutcome& outcome, std::string_view output, bool truncated) {
    static constexpr auto kStates = enum_words<State>({{State::running, "running"},
                                                       {State::completed, "completed"},
                                                       {State::stopped, "stopped"},
                                                       {State::lost, "lost"}});
    // When set, the output goes through printable below, and the handle is offered because the
    // model no longer sees the exact bytes.
    const bool safe = !is_text(output);
    std::string text;
    json::Writer json(text);
    json.begin_object();
    const bool has_session = !outcome.session_id.empty();
    if (has_session) json.member("session_id", outcome.session_id);
    json.member("state", kStates[outcome.state]);
    if (has_session || outcome.tty) json.member("backend", outcome.tty ? "tty" : "captured");
    if (has_session || outcome.persistent)
        json.member("persistence", outcome.persistent ? "session" : "process");
    if (truncated) json.member("output_truncated", true);
    if (outcome.incomplete) json.member("output_incomplete", true);
    if (safe) json.member("output_terminal_safe", true);
    if (!outcome.full_output_handle.empty() && (truncated || outcome.incomplete || safe))
        json.member("full_output_handle", outcome.full_output_handle);
    if (exited(outcome)) json.member("exit_code", outcome.end->value);
    if (signaled(outcome)) json.member("signal", outcome.end->value);
    if (outcome.state == State::lost) json.member("termination_indeterminate", true);
    json.member(outcome.state == State::running ? "running_ms" : "duration_ms", outcome.elapsed_ms);
    if (outcome.quiet)
        json.member("quiet_ms", outcome.quiet->ms).member("quiet_notice", quiet_notice(*outcome.quiet));
    if (outcome.accepted_bytes) json.member("accepted_bytes", *outcome.accepted_bytes);
    if (!outcome.error.empty()) json.member("error", outcome.error);
    if (std::string_view words = advice(outcome); !words.empty()) json.member("retry_guidance", words);
    if (safe)
        json.member("output_delta", printable(output, Keep::lines_and_tabs));
    else
        json.member("output_delta", output);
    if (!outcome.steering_notice.empty()) json.member("steering_notice", outcome.steering_notice);
    if (!outcome.notice.empty()) json.member("notice", outcome.notice);
    json.end_object();
    return text;
}

}  // namespace

// Comparing the length first spares rendering what can't fit. A handle set later doesn't change
// the measured size, since render writes one only for output that is cut, incomplete or not text,
// and all three are ruled out here.
bool shows_all(const CommandOutcome& outcome) {
    return !outcome.truncated && !outcome.incomplete && is_text(outcome.output) &&
           outcome.output.size() < kMaxResult && render(outcome, outcome.output, false).size() <= kMaxResult;
}

std::string result_json(const CommandOutcome& outcome) {
    std::string whole = render(outcome, outcome.output, outcome.truncated);
    if (whole.size() <= kMaxResult) return whole;
    const std::string_view marker = outcome.full_output_handle.empty() ? kCutForGood : kCut;
    std::string best;
    // Halves the range of sizes, as escapes make the rendered length hard to tell beforehand. For
    // 32'000 letters x it tries 8192, which fits, then 12'288. best changes only for a text within
    // the limit, and each later one comes from a larger size.
    size_t least = 0, most = std::min(outcome.output.size(), kMaxResult);
    while (least <= most) {
        size_t size = least + (most - least) / 2;
        std::string shorter = render(outcome, cut_middle(outcome.output, size, marker), true);
        if (shorter.size() <= kMaxResult) {
            best = std::move(shorter);
            least = size + 1;
        } else {
            // size is unsigned, so 0 - 1 would wrap round to a huge `most` and the loop would go
            // on.
            if (size == 0) break;
            most = size - 1;
        }
    }
    // An empty best means that not even size 0 fitted, so the marker goes too.
    return best.empty() ? render(outcome, "", true) : best;
}

// Unlike render, this writes both exit_code and signal, with null for what doesn't apply. The
// output itself stays out: only its byte counts and handle are recorded.
std::string command_record(const CommandOutcome& outcome) {
    std::string text;
    json::Writer json(text);
    json.begin_object()
        .member("kind", "command")
        .member("command", redact_secrets(outcome.command))
        .member("cwd", outcome.cwd);
    json.key("exit_code");
    exited(outcome) ? json.value(outcome.end->value) : json.null();
    json.key("signal");
    signaled(outcome) ? json.value(outcome.end->value) : json.null();
    json.member("timed_out", outcome.error == "TimeoutExpired");
    if (outcome.state == State::lost) json.member("termination_indeterminate", true);
    if (outcome.incomplete) json.member("output_incomplete", true);
    json.member("duration_ms", outcome.elapsed_ms);
    json.member("stdout_bytes", outcome.stdout_bytes).member("stderr_bytes", outcome.stderr_bytes);
    json.member("truncated", outcome.truncated);
    write_or_null(json, "output_file", outcome.full_output_handle);
    json.key("stdout_file").null().key("stderr_file").null().end_object();
    return text;
}

// The code goes in without escaping, so it must hold no quote, backslash or control character.
// Doubled braces print as one.
std::string error_json(std::string_view code) {
    return fmt::format(R"({{"error":{{"tool":"shell","code":"{}","retryable":{}}}}})", code,
                       code == "TerminalCapacityExceeded");
}

}  // namespace zelk::tools::shell
