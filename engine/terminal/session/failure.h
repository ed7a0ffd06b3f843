#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"
#include "engine/conversation/words.h"

namespace zelk::terminal {

enum class Operation { start, read, screen, write, wait, inspect, list, resize, signal, close };

// Why an operation on a terminal was refused.
using ErrorCode = conversation::TerminalActionFailureCode;
std::string_view error_code_name(ErrorCode code);
ErrorCode code_of(const Error& error);  // of one that starting or using a terminal ended with

struct Failure {
    Operation action{};
    ErrorCode code{};
    std::optional<std::string> session_id;  // none: no terminal was reached
    bool retryable{};
};
// {"failure":{"action":"start","code":"pty_unavailable","session_id":null,"retryable":false}}
std::string failure_json(const Failure& failure);

}  // namespace zelk::terminal
