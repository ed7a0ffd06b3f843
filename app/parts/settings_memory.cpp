/*
 * Fills the window's one SettingsMemory from what the background knows of its providers, and
 * compares a preference's key with the one sought there.
 */
#include "app/parts/settings_memory.h"

#include "app/parts/main_window.h"

namespace zelk::app {

void read_providers(MainWindow& window) {
    auto& memory = window.memory.of<SettingsMemory>();
    memory.providers = background::configured_providers();
    memory.ready = background::has_provider();
    memory.damaged = background::are_settings_damaged();
}

bool is_sought(const MainWindow& window, std::string_view key) {
    return window.memory.of<SettingsMemory>().sought == key;
}

}  // namespace zelk::app
