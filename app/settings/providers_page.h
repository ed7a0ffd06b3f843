#pragma once
#include <string>
#include <vector>

#include "background/providers/providers.h"
#include "ui/element.h"
#include "ui/input/text_input.h"
#include "ui/state/cx.h"

namespace zelk::app {

struct MainWindow;
using Cx = ui::Cx<MainWindow>;

// The providers as they were last read, and the form by which one is connected.
struct SettingsMemory {
    std::vector<background::ConfiguredProvider> providers;  // as last read
    bool ready = false;                                     // a turn can be begun

    bool all_providers = false;  // not only the best known ones
    ui::Entity<ui::TextInput> provider_search = ui::make_text_input({.placeholder = "Search providers..."});
    std::string adding;  // a known provider's id, "custom", or empty: none
    ui::Entity<ui::TextInput> name = ui::make_text_input({.placeholder = "Name"});
    ui::Entity<ui::TextInput> url = ui::make_text_input({.placeholder = "https://models.example.com/v1"});
    ui::Entity<ui::TextInput> key = ui::make_text_input({.placeholder = "API key", .masked = true});
    ui::Entity<ui::TextInput> model = ui::make_text_input({.placeholder = "Model"});
    std::string error;
    bool settings_damaged = false;  // that is the error
    ui::Scroll scroll;
};

void read_providers(MainWindow& window);  // again, from the files
void connect_providers(MainWindow& window, Cx& cx);

ui::Element providers_page(MainWindow& window, Cx& cx);

// What a first start asks for, in place of the welcome.
ui::Element connect_page(MainWindow& window, Cx& cx);

}  // namespace zelk::app
