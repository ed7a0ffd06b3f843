#pragma once
#include <string_view>

namespace zelk::conversation {

// A person's words without what a program put around them: context blocks, pasted instructions.
std::string_view strip_context_blocks(std::string_view text);

}  // namespace zelk::conversation
