#pragma once
#include <string_view>

#include "base/error.h"

namespace zelk::cli {

// The store's failure as the session commands name it: InvalidSessionFormat, SessionBusy…
Error session_command_error(const Error& store_error);

// Tells the user in a line of text, which `sessions` prints in place of its list, or tells programs in one of
// JSON. The exit status; an error without words of its own comes back.
Result<int> report_session_error(std::string_view command, const Error& error, bool json);

}  // namespace zelk::cli
