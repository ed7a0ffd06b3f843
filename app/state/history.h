#pragma once
#include "app/state/app_state.h"

// Back and forward, as in a browser.
namespace zelk::app {

constexpr int kProvidersPage = 6;

void open_settings_page(App& app, int page);
void close_settings(App& app);
void navigate_back(App& app);
void navigate_forward(App& app);
bool can_go_back(const App& app);

// Before the window shows another place: remembers the one that is left.
void push_place(App& app);

}  // namespace zelk::app
