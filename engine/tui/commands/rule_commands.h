#pragma once
#include <memory>
#include <string_view>

#include "engine/tui/view/layer.h"

namespace zelk::tui {

struct Face;

// "/permissions remember allow shell {…}" and "/permissions revoke 3": what the shown session does about
// exactly that action from now on. Answers the question that must be confirmed first; null when
// a notice said why not.
bool is_rule_command(std::string_view argument);
std::unique_ptr<Layer> rule_question(std::string_view argument, Face& face);

}  // namespace zelk::tui
