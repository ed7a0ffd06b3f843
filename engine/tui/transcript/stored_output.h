#pragma once
#include "engine/sessions/open_session.h"
#include "engine/tui/activity/tool_card.h"

namespace zelk::tui {

// Gives the card all that its call printed or answered, where the session has kept more than the model got.
void restore_output(ToolCard& card, sessions::OpenSession& session);

}  // namespace zelk::tui
