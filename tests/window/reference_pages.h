#pragma once
#include <string>

#include "base/error.h"

// The pages of docs/ that are written by the program's own tables: settings, commands and keys.
namespace zelk::test {

Result<void> write_reference_pages(const std::string& folder);

}  // namespace zelk::test
