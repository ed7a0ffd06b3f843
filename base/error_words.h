#pragma once
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

// Names of errors as words for people, without a capital or a full stop. A name without words of its own is
// taken apart: `ProcessNotFound` becomes "process not found".

// For a notice that ends with the reason, as in "couldn't save: the disk is full".
std::string error_notice(std::string_view name);
std::string error_notice(const Error& error);       // its own text, where it has one
std::string translated_notice(const Error& error);  // the same in the person's language

// For a sentence about a file, a path or a connection: "it could not be read: the path is too long".
std::string error_reason(std::string_view name);

}  // namespace zelk
