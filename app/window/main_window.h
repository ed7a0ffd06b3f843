#pragma once
#include "app/chat/chat_memory.h"
#include "app/state/app_state.h"
#include "ui/state/cx.h"

namespace zelk::app {

// All that the main window is drawn from: the state of the application, and what its views remember from one
// frame to the next (what is folded open, where a list stands, the text fields). Views are free functions of
// it.
struct MainWindow {
    App app;
    ChatMemory chat;
};

using Cx = ui::Cx<MainWindow>;

}  // namespace zelk::app
