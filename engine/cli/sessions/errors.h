#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::cli {

// The store's failure as the session commands name it: InvalidSessionFormat, SessionBusy…
Error session_command_error(const Error& store_error);

// Tells the user in a line of text, which `sessions` prints in place of its list, or tells programs in one of
// JSON. The exit status; an error without words of its own comes back.
Result<int> report_session_error(std::string_view command, const Error& error, bool json);

// The same for one session that the store can't open: names it, and the command that helps.
Result<int> report_open_failure(std::string_view id, const Error& store_error, bool json);

}  // namespace zelk::cli
