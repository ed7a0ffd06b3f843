/*
 * Maps the names of errors to the codes of a refused terminal operation and writes such a refusal
 * as JSON. A caller gets the code from code_of, puts it into a Failure with the operation and its
 * own verdict on retrying, and failure_json turns both enumerations into words by their tables.
 */
#include "engine/terminal/session/failure.h"

#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/enum_words.h"

namespace zelk::terminal {
namespace {

// An operation that is added to the enumeration needs its word here, since failure_json looks it
// up without a fallback.
constexpr auto kOperations = enum_words<Operation>({{Operation::start, "start"},
                                                    {Operation::read, "read"},
                                                    {Operation::screen, "screen"},
                                                    {Operation::write, "write"},
                                                    {Operation::wait, "wait"},
                                                    {Operation::inspect, "inspect"},
                                                    {Operation::list, "list"},
                                                    {Operation::resize, "resize"},
                                                    {Operation::signal, "signal"},
                                                    {Operation::close, "close"}});
}  // namespace

std::string_view error_code_name(ErrorCode code) { return conversation::kTerminalFailureWords[code]; }

// Several names can share a code, so the exact cause can't be told from the result. A name that
// isn't listed becomes startup_failed; a new error that should be told apart needs its own line.
ErrorCode code_of(const Error& error) {
    if (error == "PtyUnavailable") return ErrorCode::pty_unavailable;
    if (error == "MissingLoginShell") return ErrorCode::shell_unavailable;
    if (error == "UnsupportedBackend") return ErrorCode::unsupported_host;
    if (error == "CapacityExceeded" || error == "ExecutionCapacityExceeded")
        return ErrorCode::capacity_exceeded;
    if (error == "InvalidDimensions" || error == "RelativeShellPath" || error == "UnsupportedShell")
        return ErrorCode::invalid_request;
    if (error == "InvalidLifecycle") return ErrorCode::invalid_lifecycle;
    if (error == "Cancelled") return ErrorCode::cancelled;
    return ErrorCode::startup_failed;
}

std::string failure_json(const Failure& failure) {
    std::string text;
    json::Writer json(text);
    json.begin_object().key("failure").begin_object();
    json.member("action", kOperations[failure.action]).member("code", error_code_name(failure.code));
    // Without a session the key stays and holds null.
    write_or_null(json, "session_id", failure.session_id);
    json.member("retryable", failure.retryable).end_object().end_object();
    return text;
}

}  // namespace zelk::terminal
