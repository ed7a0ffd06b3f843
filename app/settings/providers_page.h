#pragma once
#include <string>
#include <vector>

#include "background/providers/providers.h"
#include "ui/element.h"
#include "ui/state/cx.h"
#include "ui/window/scroll.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

struct SettingsMemory {
    std::vector<background::ConfiguredProvider> providers;  // as last read
    bool ready = false;                                     // a turn can be begun
    bool damaged = false;                                   // the settings can't be read
    ui::Scroll scroll;                                      // of the page that shows
};

void read_providers(MainWindow& window);  // again, from the files
void connect_providers(MainWindow& window, Cx& cx);

ui::Element providers_page(MainWindow& window, Cx& cx);
void enter_providers(MainWindow& window);

// Nothing can be saved in settings that can't be read: they go to the backups, and new ones begin.
ui::Element damaged_settings(Cx& cx);

}  // namespace zelk::app
