#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "background/providers/providers.h"
#include "ui/window/scroll.h"

namespace zelk::app {

struct MainWindow;

// What the settings know, and others ask as well.
struct SettingsMemory {
    std::vector<background::ConfiguredProvider> providers;  // as last read
    bool ready = false;                                     // a turn can be begun
    bool damaged = false;                                   // the settings can't be read
    ui::Scroll scroll;                                      // of the page that shows
    std::string sought;                                     // the preference that the search led to
};

void read_providers(MainWindow& window);  // again, from the files
// Whether the search led to this one of background::preferences().
bool is_sought(const MainWindow& window, std::string_view key);

}  // namespace zelk::app
