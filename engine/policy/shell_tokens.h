#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"

namespace zelk::policy {

// A word or an operator of a command line. Nothing is expanded: `$HOME` and `*.c` stay as they are written.
struct ShellToken {
    std::string_view raw;  // as written, quotes included; lies in the command's text
    std::string text;      // of a word: what a program would get; of an operator: its plain form
    size_t start{}, end{};
    bool quoted{};  // by ' or ", so that the text is no operator, whatever it is
};

// The tokens of a command for which line ends are blanks: `a`, `&&`, `b` of "a&&b". EmbeddedNul, InvalidUtf8,
// MalformedEscape (a backslash at the end), UnbalancedQuote.
Result<std::vector<ShellToken>> shell_tokens(std::string_view command);

Result<void> check_shell_text(std::string_view command);  // the first two of these

}  // namespace zelk::policy
