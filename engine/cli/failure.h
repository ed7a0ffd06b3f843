#pragma once
#include <string>

#include "base/error.h"

namespace zelk::cli {

// What the user is told about an error that ended the process, without the "zelk: " in front.
std::string failure_text(const Error& error);

// Tells it, and answers the exit status: 141 when nobody reads our output any more and 129 when the terminal
// went away, both without a word, else 1.
int report_failure(const Error& error);

// The same for an interactive session that could not start. For InvalidSessionFormat the error's text says
// what could not be converted.
int report_launch_failure(const Error& error);

}  // namespace zelk::cli
