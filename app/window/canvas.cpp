#include "app/window/canvas.h"

#include "app/config/language.h"
#include "app/config/theme.h"
#include "app/parts/pictures.h"
#include "app/parts/settings_memory.h"
#include "app/state/threads.h"
#include "background/store/preferences.h"
#include "base/text/interface_language.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

constexpr float kCorner = 24;
constexpr int kLongestPicture = 2560;

struct SettingsTaken {
    std::string of_engines;  // the values that an engine was started with
};

// What an engine reads at its start, and only then.
std::string engine_values(const background::AppStore& store) {
    std::string values(interface_language());
    for (const background::Preference& each : background::preferences())
        if (each.counts == background::Preference::Counts::next_task)
            values.append(",").append(store.pref(each.key));
    return values;
}

// What a task can begin with, as last read. Which one is chosen doesn't count: a new task may have its own.
std::string connections(const MainWindow& window) {
    std::string places;
    for (const background::ConfiguredProvider& each : window.memory.of<SettingsMemory>().providers)
        if (each.can_begin()) places.append(each.id).append(" ").append(each.base_url).append("\n");
    return places;
}

}  // namespace

bool dress_canvas(MainWindow& window, Cx& cx, ui::Element& canvas, bool beside_sidebar) {
    if (!window.store) return false;
    const ui::Theme& theme = cx.theme();
    const bool round = beside_sidebar && (window.store->flag("rounded_canvas") || window.store->flag("blur"));
    const ui::Corners corners = round ? ui::Corners(kCorner, 0, 0, kCorner) : ui::Corners();
    canvas = std::move(canvas).radius(corners);
    const std::string path = background_image(*window.store);
    if (path.empty()) return false;
    const ui::Image image = picture_of(window, cx, path, kLongestPicture);
    if (!image) return true;  // it comes
    canvas.add(ui::picture(image, ui::Fit::cover).absolute(0, 0, 0, 0).radius(corners));
    canvas.add(ui::row().absolute(0, 0, 0, 0).radius(corners).fill(theme.bg.faded(0.78f)));
    return true;
}

void take_settings(MainWindow& window) {
    ui::Application& application = ui::Application::current();
    application.set_motion(!window.store->flag("reduced_motion"));
    use_chosen_language(*window.store);
    application.set_theme(build_theme(*window.store, application.desktop_is_dark()));
    const std::string known = connections(window);  // with those of our own pages
    read_providers(window);
    std::string values = engine_values(*window.store);
    const std::string before = std::exchange(window.memory.of<SettingsTaken>().of_engines, values);
    if (!before.empty() && (before != values || known != connections(window))) renew_new_task(window.app);
}

}  // namespace zelk::app
