/*
 * Turns an error into the line the user reads and the exit status of the process. report_failure
 * serves errors in general, and report_launch_failure those of starting the interactive session.
 * The second tries its special cases and a table of fixed lines first, then falls back on
 * failure_text, from which the first takes its wording too. The same error can therefore end with
 * a different status in each.
 */
#include "engine/cli/failure.h"

#include <algorithm>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/config/model_choice.h"
#include "engine/providers/auth/credential_texts.h"

namespace zelk::cli {
namespace {

// An entry with an empty text ends the program silently, with just its status.
struct LaunchFailure {
    std::string_view name, text;
    // Holds for the entries that give no status.
    int status = 1;
};
// Looked up by exact name, and the first match wins, so a second entry with the same name would
// never be reached. Each text is printed as it stands and must bring its own "zelk" at the start.
constexpr LaunchFailure kLaunchFailures[] = {
    {"TerminalHungUp", "", 0},
    {"TerminalInputClosed", "", 0},
    {"ControlKeyUnreadable",
     "zelk: --control-key-fd must give 64 hex digits and then end; zelk reads it once at startup", 2},
    {"ControlKeyInvalid",
     "zelk: --control-key-fd must give 64 hex digits and then end; zelk reads it once at startup", 2},
    {"ControlKeyNotSocket",
     "zelk: --control-key-fd must name one end of a Unix socket pair; a pipe or a file could expose the key "
     "while zelk starts",
     2},
    {"ControlDirUnsafe", "zelk: --control-dir needs a folder path other than /", 2},
    {"ControlProtectFailed",
     "zelk: --control-dir could not stop other processes from reading zelk's memory, so control is not "
     "started"},
    {"SessionNotFound", "zelk: saved session not found."},
    {"InvalidSessionFormat",
     "zelk: saved session is unreadable. Run `zelk doctor sessions`; if it is recoverable, use `zelk session "
     "recover <id>`."},
    {"UnsupportedSessionSchema",
     "zelk: saved session uses an unsupported version and cannot be resumed by this zelk build."},
    {"NoSavedSessions", "zelk: no saved sessions for this workspace."},
    {"NoReadableSessions",
     "zelk: no readable saved sessions for this workspace, and some saved sessions are unreadable; run `zelk "
     "doctor sessions` for recovery guidance."},
    {"NoRememberedSession",
     "zelk: no remembered session for this workspace; choose one with zelk -r or zelk --resume <id>"},
    {"SessionBusy",
     "zelk: another zelk process may be using this session (running or suspended); check other terminals or "
     "run jobs, then use fg or quit that process"},
    {"OneOffSessionNotResumable",
     "zelk: subagent child sessions cannot be resumed directly; message the named agent from its parent "
     "session"},
    {"RememberedSessionUnavailable",
     "zelk: the remembered session ID could not be read; choose one with zelk -r or zelk --resume <id>"},
    {"SessionAuthorityBoundaryUnavailable",
     "zelk: a saved session has an unfinished update that could not be recovered; run `zelk doctor sessions` "
     "to identify the affected session"},
    {"SessionCommitBoundaryUnavailable",
     "zelk: a saved session has an unfinished update that could not be recovered; run `zelk doctor sessions` "
     "to identify the affected session"},
    {"SessionLockUnsupported", "zelk: the filesystem cannot provide the required session lock"},
    {"NotATerminal", "zelk requires an interactive terminal (TTY)."},
    {"TerminalTooSmall", "zelk needs at least 5 terminal rows.", 0},
    {"TerminalTooLarge",
     "zelk needs a smaller terminal: at most 262144 cells, rows times columns, and at most 65534 rows or "
     "columns.",
     0},
    {"DumbTerminal",
     "zelk: TERM=dumb can't show the interactive session; use zelk ask, or run zelk in a terminal that "
     "supports cursor movement"},
    {"RecordingStartFailed", "zelk: unable to start terminal recording."},
    {"RecordingDiskFull",
     "zelk: unable to start terminal recording: the disk is full. Free some space, or unset "
     "ZELK_DEBUG_RECORD."},
    {"RecordingFileTooBig", "zelk: unable to start terminal recording: a file-size limit was reached."},
    {"RecordingAccessDenied", "zelk: unable to start terminal recording: permission denied."},
    {"RecordingReadOnly", "zelk: unable to start terminal recording: the disk is read-only."},
    {"RecordingPathUnsafe",
     "zelk: unable to start terminal recording: ZELK_RECORD must name a regular file, not a FIFO, device, or "
     "folder. Unset ZELK_RECORD, or name a regular file."},
    {"FileTooBig", "zelk: this session cannot be saved: a file-size limit was reached."},
    {"NoSpaceLeft",
     "zelk: this session cannot be saved: the disk is full. Free some space, then resume again."},
    {"ReadOnlyFileSystem", "zelk: this session cannot be opened for writing: the disk is read-only."}};

}  // namespace

// The text comes without "zelk: " before it, since both reporters here add that. The order of the
// tests decides: wording tied to an error's name comes before the error's own text, and the bare
// name is the last resort.
std::string failure_text(const Error& error) {
    // The result of the search is used without a test for the end, so this entry must stay in the
    // table.
    if (error == "OneOffSessionNotResumable") {
        const std::string_view text =
            std::ranges::find(kLaunchFailures, error.name, &LaunchFailure::name)->text;
        // Cuts after the first space: "zelk: subagent child sessions ..." becomes "subagent child
        // sessions ...".
        return std::string(text.substr(text.find(' ') + 1));  // "zelk: " stands before it
    }
    // An empty text means that the name is not about a missing model, and the search goes on.
    if (std::string text = config::missing_model_text(error.name); !text.empty()) return text;
    if (error == "AnsiBandUnreadable")
        return "a row zelk drew held bytes that zelk could not read back, so zelk stopped";
    if (error == "TerminalRedrawCut")
        return "the terminal was too busy to take a full redraw, so zelk stopped";
    if (error == "TerminalCutShadowLost")
        return "a busy terminal took part of a frame that zelk could not follow, so zelk stopped";
    // The text of "Unexpected" is passed over, so that error is worded by its name below.
    if (!error.text.empty() && error != "Unexpected") return error_notice(error.text);  // may be a name
    const std::string text = providers::credential_error_text(error.name);
    return text.empty() ? error_notice(error.name) : text;
}

// Traces before anything else, so that the endings without a message leave a mark as well.
int report_failure(const Error& error) {
    trace("core", "ended by {} {}", error.name, error.text);
    // These statuses follow the shell's habit of 128 plus a signal's number: 128 + 1 for SIGHUP
    // here, and 128 + 13 for SIGPIPE below. Neither prints anything.
    if (error == "TerminalHungUp" || error == "TerminalInputClosed") return 129;
    if (error == "OutputReaderGone") return 141;
    (void)write_err("zelk: " + failure_text(error) + "\n");
    return 1;
}

// The order matters here too: an error whose text begins with "session " is shown by that text
// with status 1, even if its name is in the table.
int report_launch_failure(const Error& error) {
    std::string line;
    int status = 1;
    if (error.text.starts_with("session ")) {  // one that can't be opened, and why
        // Uses the error's own text, since the table could only give a general line.
        line = "zelk: " + printable(error.text);
    } else if (error == "InvalidSessionFormat" && !error.text.empty()) {
        // Without a text of its own, this error goes on to its entry in the table.
        line = "zelk: this session can't be converted (InvalidSessionFormat): " + printable(error.text);
    } else if (error == "AccessDenied") {
        // Not in the table because the line holds the state folder's label, which is asked for at
        // run time, while the table is constexpr.
        line =
            "zelk: this session cannot be opened for writing: permission denied. Check the permissions "
            "under " +
            std::string(state_folder_label()) + "/sessions/v2, then resume again.";
    } else if (auto known = std::ranges::find(kLaunchFailures, error.name, &LaunchFailure::name);
               known != std::end(kLaunchFailures)) {
        line = known->text;
        // May be 0 or 2 as well: a terminal with too few rows ends with 0, a bad control key with
        // 2.
        status = known->status;
    } else {
        // For names the table lacks; the status stays 1.
        line = "zelk: " + failure_text(error);
    }
    // The line is empty for a terminal that hung up or closed its input, and then only the status
    // 0 is given back.
    if (!line.empty()) (void)write_err(line + "\n");
    return status;
}

}  // namespace zelk::cli
