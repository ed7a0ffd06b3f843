/*
 * Builds the arguments and the script that run a command in a new zsh or bash with its state
 * restored from a snapshot. A wrapper given with -c sources the script, which restores first, sets
 * a flag and then evaluates the command; the wrapper checks the flag and passes on the command's
 * status. If restoring failed, it prints a mark and exits, or in a terminal falls back to the
 * user's shell. MarkFilter takes such a mark out of output that arrives in pieces.
 */
#include "engine/tools/shell/snapshot_command.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/text/shell_quote.h"
#include "engine/tools/shell/invocation.h"
#include "engine/tools/shell/session_protocol.h"

namespace zelk::tools::shell {
namespace {

// The script comes on standard input. What restoring says is silenced; the command speaks through 9.
constexpr std::string_view kZshStart =
    "\\builtin exec 9>&2 2>/dev/null; \\builtin source /dev/fd/0; __zelk_snapshot_status=$?; "
    "\\builtin exec 2>&9 9>&-; ";
// Bash before 4 can't be relied on to source a pipe, so there the text is read whole and
// evaluated. A function called exec left by the restore would catch the last exec, so it is unset
// first.
constexpr std::string_view kBashStart =
    "exec 9>&2 2>/dev/null; if (( BASH_VERSINFO[0] < 4 )); then \\builtin eval -- \"$(< /dev/fd/0)\"; else "
    "\\builtin source /dev/fd/0; fi; __zelk_snapshot_status=$?; \\builtin unset -f exec; exec 2>&9 9>&-; ";
// The dash in the expansion keeps an unset flag from being an error under "set -u", which the
// restored state may have turned on.
constexpr std::string_view kReport = "if [[ -z ${__zelk_snapshot_restored-} ]]; then \\builtin printf '%s' ";
// A command that a signal ended looks so from outside, too.
constexpr std::string_view kEnd =
    "case $__zelk_snapshot_status in 129|130|137|143) \\builtin kill "
    "-$((__zelk_snapshot_status - 128)) $$;; esac; \\builtin exit $__zelk_snapshot_status";

// On one line, for bash. It counts the lines of a complaint from the start of the script: only so are they
// those of the command.
std::string one_line_quote(std::string_view text) {
    // Backslashes are escaped along with quotes, or bash would decode those in the text. The word
    // it's, a newline and x become $'it\'s\nx'.
    std::string word = "$'";
    for (char c : text) {
        if (c == '\n')
            word += "\\n";
        else if (c == '\'' || c == '\\')
            (word += '\\') += c;
        else
            word += c;
    }
    return word + "'";
}

// The wrapper reads the script, which ends with the person's command.
void fill(SnapshotCommand& made, const ShellSnapshot& snapshot, std::string wrapper, std::string_view command,
          std::string_view streams) {
    const bool zsh = shell_kind(snapshot.shell_path) == ShellKind::zsh;
    // Start-up files are kept out, as the snapshot stands for them. Bash expands no aliases in a
    // shell that isn't interactive unless told to.
    if (zsh)
        made.argv = {snapshot.shell_path, "-f", "-c", std::move(wrapper)};
    else
        made.argv = {snapshot.shell_path, "--noprofile", "--norc",          "-O",
                     "expand_aliases",    "-c",          std::move(wrapper)};
    // The flag is the last line of the replay, so it is set only if everything before it was got
    // through.
    const std::string replay = snapshot.replay + "\n__zelk_snapshot_restored=1\n";
    if (zsh)
        made.script.append(replay).append(kZshPrefix);
    else
        made.script.append("\\builtin eval -- " + one_line_quote(replay) +
                           "; [[ -z ${__zelk_snapshot_restored-} ]] || ");
    // Quoted as one word, the command is parsed only when eval runs, after the restored aliases
    // exist.
    made.script.append("\\builtin eval -- ").append(shell_quote(command)).append(streams);
}

}  // namespace

SnapshotCommand snapshot_command(const ShellSnapshot& snapshot, std::string_view command) {
    const bool zsh = shell_kind(snapshot.shell_path) == ShellKind::zsh;
    SnapshotCommand made;
    made.failure_mark = "zelk-shell-snapshot-replay-failed:" + random_hex(16);
    std::string wrapper(zsh ? kZshStart : kBashStart);
    // For a status of 143, kEnd sends the shell signal 15.
    wrapper.append(kReport).append("'" + made.failure_mark + "' >&2; \\builtin exit 125; fi; ").append(kEnd);
    // Standard input still holds the script here, so the command gets /dev/null. Its errors go
    // back to the real stream and the spare 9 is closed.
    fill(made, snapshot, std::move(wrapper), command, " </dev/null 2>&9 9>&-\n");
    return made;
}

SnapshotCommand snapshot_for_terminal(const ShellSnapshot& snapshot, std::string_view command) {
    const bool zsh = shell_kind(snapshot.shell_path) == ShellKind::zsh;
    const std::string file = "/dev/fd/" + std::to_string(kScriptFile);
    const std::string close = " 2>&9 9>&- " + std::to_string(kScriptFile) + "<&-";
    SnapshotCommand made;
    const std::string exec = zsh ? "\\builtin exec" : "exec";
    std::string wrapper = exec + " 9>&2 2>/dev/null; \\builtin source " + file + "; ";
    wrapper += "__zelk_snapshot_status=$?; if [[ -z ${__zelk_snapshot_restored-} ]]; then " + exec;
    // If user_shell gives nothing, exec has only redirections, and the wrapper goes on to kEnd.
    if (auto again = user_shell(snapshot.shell_path, command))
        for (const std::string& word : *again) wrapper += " " + shell_quote(word);
    wrapper.append(close).append("; fi; ").append(kEnd);
    fill(made, snapshot, std::move(wrapper), command, close + "\n");
    return made;
}

std::string MarkFilter::pass(std::string_view bytes) {
    held_ += bytes;
    // The mark must not be empty, or this search would never end.
    for (size_t at; (at = held_.find(mark_)) != held_.npos; found_ = true) held_.erase(at, mark_.size());
    // The longest end that may be the mark's start.
    size_t kept = std::min(held_.size(), mark_.size() - 1);
    while (!mark_.starts_with(std::string_view(held_).substr(held_.size() - kept))) --kept;
    // With the mark "abc" and "xxab" held, "xx" is shown and "ab" kept, until the next piece
    // completes or refutes it.
    std::string shown = held_.substr(0, held_.size() - kept);
    held_.erase(0, shown.size());
    return shown;
}

// Once the stream is over, a started mark can't be completed, so it is ordinary output.
std::string MarkFilter::rest() { return std::exchange(held_, {}); }

}  // namespace zelk::tools::shell
