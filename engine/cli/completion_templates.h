#pragma once
#include <string_view>

// The completion scripts, with a @@MARK@@ where the tables of commands, flags and settings go.
namespace zelk::cli {

extern const std::string_view kBashCompletion, kZshCompletion, kFishCompletion;

}  // namespace zelk::cli
