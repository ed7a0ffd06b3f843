#pragma once
#include <string>
#include <string_view>

namespace zelk::cli::mcp {

// What a call wrote where the model doesn't see it: "wrote 69 bytes of JSON: {items: [2 × {id, state:
// "open"}]}".
std::string result_summary(std::string_view body);

}  // namespace zelk::cli::mcp
