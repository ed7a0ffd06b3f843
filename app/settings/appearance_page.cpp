#include "app/config/theme.h"
#include "app/settings/blocks.h"
#include "app/settings/pages.h"
#include "app/window/main_window.h"
#include "base/text/interface_language.h"
#include "ui/application.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

void choose_theme(MainWindow& window, std::string_view name) {
    (void)window.store->set_text("theme", name);
    ui::Application& application = ui::Application::current();
    application.set_theme(build_theme(*window.store, application.desktop_is_dark()));
}

Element theme_choice(Cx& cx, std::string_view name, std::string label, ThemeColours colours, bool chosen) {
    const Theme& theme = cx.theme();
    const ui::Colour bg = ui::rgb(colours.bg), words = ui::rgb(colours.text);
    Element preview = ui::column()
                          .size(104, 64)
                          .padding(10)
                          .gap(6)
                          .radius(12)
                          .fill(bg)
                          .border(chosen ? 2.f : 1.f, chosen ? theme.accent : theme.tint_soft)
                          .child(ui::row().size(54, 5).radius(3).fill(words.faded(0.75f)))
                          .child(ui::row().size(38, 5).radius(3).fill(words.faded(0.35f)))
                          .child(ui::row().size(22, 9).radius(5).fill(ui::rgb(colours.accent)));
    return ui::column()
        .id("theme", name)
        .gap(6)
        .align(ui::Align::center)
        .cursor(ui::Cursor::hand)
        .hover({.opacity = 0.9f})
        .on_click(cx.listen([name = std::string(name)](MainWindow& in, Cx& now) {
            choose_theme(in, name);
            now.notify();
        }))
        .child(std::move(preview))
        .child(ui::text(std::move(label)).text_size(12).colour(chosen ? theme.text : theme.text_muted));
}

Element themes(MainWindow& window, Cx& cx) {
    const std::string now = theme_name(*window.store);
    Element all = ui::row().wrap().gap(14);
    const bool dark = ui::Application::current().desktop_is_dark();
    for (const ThemePreset& preset : theme_presets())
        if (preset.name == (dark ? "dark" : "light"))
            all.add(
                theme_choice(cx, "system", translate("Like the desktop"), preset.colours, now == "system"));
    for (const ThemePreset& preset : theme_presets())
        all.add(theme_choice(cx, preset.name, translate(preset.label), preset.colours, now == preset.name));
    return all;
}

}  // namespace

Element appearance_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    rows.push_back(themes(window, cx).padding(0, 18));
    return ui::column()
        .child(settings_header("Appearance", "Themes, colors, and window layout.", theme))
        .child(settings_section("Theme", std::move(rows), theme));
}

}  // namespace zelk::app
