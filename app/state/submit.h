#pragma once
#include <string_view>

#include "app/state/app_state.h"

namespace zelk::app {

// Sends the text with the composer's chips and attachments, or queues it behind the running turn. What can't
// go now stays in the composer, and `notice` says why.
void submit_composer_message(App& app, std::string_view text);

}  // namespace zelk::app
