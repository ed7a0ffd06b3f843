#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk::background {

// Opens a terminal window in which an agent program signs its person in. Only sign-ins that we know are run:
// InvalidInput for others. Answers as soon as the window opens; the error's text is a sentence for people.
Result<void> open_login_terminal(std::string_view command);

}  // namespace zelk::background
