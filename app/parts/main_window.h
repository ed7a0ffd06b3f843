#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "app/parts/page_memory.h"
#include "app/state/app_state.h"
#include "background/store/app_store.h"
#include "ui/state/cx.h"
#include "ui/window/focus.h"
#include "ui/window/scroll.h"

namespace zelk::app {

// The list over the window that is searched by typing: commands with tasks and settings, the person's own
// prompts, or the models that could answer the last question again.
enum class PaletteMode : uint8_t { commands, prompts, models };

// All that the main window is drawn from: the state of the application, and what its views remember. Views
// are free functions of it.
struct MainWindow {
    background::AppStore* store = nullptr;  // outlives the window
    App app;
    PageMemory memory;
    bool shortcuts_open = false;
    std::string open_menu;  // the name of the one menu that is open; empty: none
    ui::Scroll menu_scroll;
    std::optional<PaletteMode> palette;  // none: it is closed
    ui::Focus before_palette = ui::Focus::none();
    bool covered = false;  // by pictures or films, with nothing else to see
    std::vector<ui::Subscription> subscriptions;
};

using Cx = ui::Cx<MainWindow>;

void close_palette(MainWindow& window);  // and one types again where one did before

}  // namespace zelk::app
