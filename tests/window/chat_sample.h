#pragma once
#include <string_view>

#include "app/parts/main_window.h"

namespace zelk::app {

// "chat": a conversation with one of everything in it; "asking": it waits for an answer; "hard": texts that
// are too long, too wide or run the other way, an error, and prompts that wait; "home": no conversation yet;
// "settings/about": that page of the settings.
void fill_with_sample(MainWindow& window, std::string_view what);

}  // namespace zelk::app
