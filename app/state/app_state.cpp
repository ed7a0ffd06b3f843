#include "app/state/app_state.h"

#include <algorithm>

#include "app/state/backstage.h"

namespace zelk::app {

App::App() = default;
App::~App() = default;

ThreadState* current_thread(App& app) {
    auto found = app.threads.find(app.current_thread_id);
    return found == app.threads.end() ? nullptr : &found->second;
}

const ThreadState* current_thread(const App& app) {
    auto found = app.threads.find(app.current_thread_id);
    return found == app.threads.end() ? nullptr : &found->second;
}

const std::vector<ConfigOption>& shown_options(const App& app) {
    const ThreadState* thread = current_thread(app);
    return thread && !thread->config_options.empty() ? thread->config_options : app.config_options;
}

const ConfigOption* find_option(const std::vector<ConfigOption>& options, std::string_view key) {
    auto found = std::ranges::find_if(
        options, [&](const ConfigOption& option) { return option.category == key || option.id == key; });
    return found == options.end() ? nullptr : &*found;
}

}  // namespace zelk::app
