/*
 * Turns a failure of the session store into the line of output and the exit status 1 with which a
 * session command ends. A store error is first renamed through kNames, and the new name then picks
 * its sentence from kWords; both lookups compare names alone. A failure to open one session
 * prefers a sentence about that session and falls back on the general one. A failed write, or an
 * error for which no words are found, goes back to the caller as an error instead of a status.
 */
#include "engine/cli/sessions/errors.h"

#include <string>

#include "base/error_words.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/cli/usage_error.h"
#include "engine/sessions/list/diagnosis.h"

namespace zelk::cli {
namespace {

struct Mapped {
    std::string_view store, command;
};
// No store name stands here twice, so the order of the rows doesn't matter. Several may share a
// command name: NoSpaceLeft and AccessDenied both become SessionStoreUnavailable.
constexpr Mapped kNames[] = {{"FileTooBig", "SessionStoreUnavailable"},
                             {"NoSpaceLeft", "SessionStoreUnavailable"},
                             {"AccessDenied", "SessionStoreUnavailable"},
                             {"ReadOnlyFileSystem", "SessionStoreUnavailable"},
                             {"Io", "SessionStoreUnavailable"},
                             {"DurablePathUnsafe", "DurablePathUnsafe"},
                             {"PrivateStatePermissionsUnsupported", "DurablePathUnsafe"},
                             {"SessionPathUnsafe", "DurablePathUnsafe"},
                             {"OutOfMemory", "OutOfMemory"},
                             {"HomeNotSet", "HomeNotSet"},
                             {"CurrentFolderGone", "CurrentFolderGone"},
                             {"SessionRecoveryNotNeeded", "SessionRecoveryNotNeeded"},
                             {"InvalidArgument", "InvalidSessionId"},
                             {"InvalidSessionId", "InvalidSessionId"},
                             {"NotFound", "SessionNotFound"},
                             {"ChildSession", "SessionNotFound"},
                             {"SessionNotFound", "SessionNotFound"},
                             {"Busy", "SessionBusy"},
                             {"SessionBusy", "SessionBusy"},
                             {"Corrupt", "InvalidSessionFormat"},
                             {"UnsupportedVersion", "UnsupportedSessionSchema"},
                             {"SessionRecoveryUnsupportedSchema", "UnsupportedSessionSchema"},
                             {"InvalidForkPoint", "SessionRecoveryBoundaryInvalid"},
                             {"SessionRecoveryBoundaryInvalid", "SessionRecoveryBoundaryInvalid"},
                             {"SessionRecoveryRequiresCurrentSchema", "SessionRecoveryBoundaryInvalid"}};

struct Words {
    std::string_view name, text;
};
constexpr Words kWords[] = {
    {"DurablePathUnsafe",
     "durable session storage is unsafe or does not support required private permissions"},
    {"SessionStoreUnavailable", "durable session store is unavailable"},
    {"CurrentFolderGone", "the folder you are in is gone; go to another one"},
    {"InvalidSessionId", "invalid session id"},
    {"SessionNotFound", "record not found"},
    {"InvalidSessionFormat", "record is corrupt; run `zelk doctor sessions` for recovery guidance"},
    {"UnsupportedSessionSchema", "record uses an unsupported session version"},
    {"NoSavedSessions", "no saved sessions for this workspace"},
    {"NoReadableSessions", "saved sessions are unreadable; run `zelk doctor sessions` for recovery guidance"},
    {"SessionBusy", "session is busy or the filesystem cannot provide the required lock"},
    {"SessionRecoveryBoundaryInvalid",
     "no exact trustworthy recovery boundary was found; the source was left unchanged"},
    {"SessionRecoveryNotNeeded",
     "recovery was refused because the session has a valid commit boundary; resume it normally"},
    {"NotInZelkSession",
     "ZELK_SESSION_ID is not set, so this command does not run in a zelk session; use zelk session last or "
     "zelk session <id>"}};

}  // namespace

// Takes the store's own error, not a result of this function: SessionStoreUnavailable has no row
// as a store name, so a second pass would turn it into InvalidSessionFormat.
Error session_command_error(const Error& store_error) {
    // Stays in force for a store name without a row.
    std::string_view name = "InvalidSessionFormat";
    bool known = false;
    for (const Mapped& mapped : kNames) {
        if (store_error != mapped.store) continue;
        name = mapped.command;
        known = true;
    }
    // In both cases the new name no longer tells which failure it was, so the old one is kept in
    // the trace.
    if (!known || name == "SessionStoreUnavailable")
        trace("session", "the store failed: {}", store_error.name);
    // The reason has to come from the old name: NoSpaceLeft without a text becomes
    // SessionStoreUnavailable with the words that error_reason has for NoSpaceLeft. A text that
    // the store gave is passed on unchanged.
    const bool disk = name == "SessionStoreUnavailable" && store_error.text.empty();
    return {name, disk ? error_reason(store_error.name) : store_error.text};
}

Result<int> report_session_error(std::string_view command, const Error& error, bool json) {
    std::string line;
    // Kept out of kWords because its text line starts with the command's own name, while the lines
    // built below start with "zelk session" for `sessions` too.
    if (error == "HomeNotSet") {
        constexpr std::string_view kText = "HOME is not set to an absolute path";
        line = json ? json_error_line(command, kText, error.name)
                    : "zelk " + std::string(command) + ": " + std::string(kText) + "\n";
    }
    for (const Words& words : kWords) {
        if (error != words.name) continue;
        // Only the text form adds the reason after the colon; JSON carries the fixed words and the
        // name.
        const bool disk = error == "SessionStoreUnavailable" && !error.text.empty();
        line = json ? json_error_line(command, words.text, words.name)
                    : "zelk session: " + std::string(words.text) +
                          (disk ? ": " + printable(error.text) : "") + "\n";
    }
    // OutOfMemory, for one, has no words in either place, so it is handed back with nothing
    // printed.
    if (line.empty()) return std::unexpected(error);
    TRY(json || command == "sessions" ? write_out(line) : write_err(line));
    return 1;
}

Result<int> report_open_failure(std::string_view id, const Error& store_error, bool json) {
    // These tell that no session could be chosen, so there is none to name. They must be caught
    // before the renaming, which has no rows for them and would report InvalidSessionFormat.
    for (std::string_view known : {"NotInZelkSession", "NoSavedSessions", "NoReadableSessions"})
        if (store_error == known) return report_session_error("session", store_error, json);
    Error error = session_command_error(store_error);
    std::string text = sessions::unopenable_text(id, store_error);
    // These have no rows in kNames either, so the store's error replaces the renamed one and JSON
    // shows its real name.
    if (is_one_of(store_error.name, {"InvalidAgentAddress", "AgentNotFound", "NoFinishedTurn"})) {
        error = store_error;
        text = store_error == "NoFinishedTurn" ? "session " + std::string(id) + " has no finished turn yet"
                                               : store_error.text;
    }
    // Without a sentence about this session, the general words for the name are used.
    if (text.empty()) return report_session_error("session", error, json);
    TRY(json ? write_out(json_error_line("session", text, error.name))
             : write_err("zelk session: " + printable(text) + "\n"));
    return 1;
}

}  // namespace zelk::cli
