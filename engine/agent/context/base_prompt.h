#pragma once
#include <string_view>

namespace zelk::agent {

// Who the model is and how it works: the text that all other instructions follow. One for people at a
// terminal, one for client applications that show the replies themselves.
std::string_view terminal_base_prompt();
std::string_view client_base_prompt();

}  // namespace zelk::agent
