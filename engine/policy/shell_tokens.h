#pragma once
#include <string_view>

#include "base/error.h"
#include "engine/conversation/choices.h"

namespace zelk::policy {

// The words and operators of a command for which line ends are blanks: `a`, `&&`, `b` of "a&&b". Nothing is
// expanded: `$HOME` and `*.c` stay as they are written. EmbeddedNul, InvalidUtf8, MalformedEscape (a
// backslash at the end), UnbalancedQuote.
Result<Texts> shell_tokens(std::string_view command);

Result<void> check_shell_text(std::string_view command);  // the first two of these

}  // namespace zelk::policy
