#include "engine/terminal/session/failure.h"

#include "base/json/writer.h"
#include "base/text/enum_words.h"

namespace zelk::terminal {
namespace {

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
constexpr auto kCodes =
    enum_words<ErrorCode>({{ErrorCode::invalid_request, "invalid_request"},
                           {ErrorCode::path_outside_workspace, "path_outside_workspace"},
                           {ErrorCode::unsupported_host, "unsupported_host"},
                           {ErrorCode::shell_unavailable, "shell_unavailable"},
                           {ErrorCode::pty_unavailable, "pty_unavailable"},
                           {ErrorCode::startup_failed, "startup_failed"},
                           {ErrorCode::process_identity_unavailable, "process_identity_unavailable"},
                           {ErrorCode::session_lost, "session_lost"},
                           {ErrorCode::session_not_found, "session_not_found"},
                           {ErrorCode::invalid_lifecycle, "invalid_lifecycle"},
                           {ErrorCode::authority_denied, "authority_denied"},
                           {ErrorCode::authority_retired, "authority_retired"},
                           {ErrorCode::lease_conflict, "lease_conflict"},
                           {ErrorCode::cursor_gap, "cursor_gap"},
                           {ErrorCode::screen_unavailable, "screen_unavailable"},
                           {ErrorCode::protocol_incompatible, "protocol_incompatible"},
                           {ErrorCode::capacity_exceeded, "capacity_exceeded"},
                           {ErrorCode::cancelled, "cancelled"}});

}  // namespace

std::string_view error_code_name(ErrorCode code) { return kCodes[code]; }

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
    json.member("action", kOperations[failure.action]).member("code", kCodes[failure.code]).key("session_id");
    failure.session_id ? json.value(*failure.session_id) : json.null();
    json.member("retryable", failure.retryable).end_object().end_object();
    return text;
}

}  // namespace zelk::terminal
