/*
 * Draws the settings section in which the ordered list of fallback models is edited. route_section
 * reads the stored route and the models on offer again on each build, then makes a row for a model
 * in the route and a chip for one outside it. Both kinds of click go through change_route, which
 * changes the store, shows the outcome and asks for a redraw, so no copy of the list is kept here
 * that could fall behind.
 */
#include "app/settings/route_section.h"

#include <algorithm>

#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/state/model_route.h"
#include "background/providers/model_words.h"
#include "base/contains.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// A click that changes the route by one of the functions for it.
auto change_route(Cx& cx, Result<void> (*change)(background::AppStore&, std::string_view),
                  const std::string& model) {
    // Captures the model by copy, because the click comes long after the build whose strings the
    // reference points into.
    return cx.listen([change, model](MainWindow& in, Cx& now) {
        show_outcome(in, change(*in.store, model));
        now.notify();
    });
}

Element route_row(Cx& cx, const std::string& model, std::string label, size_t place) {
    const Theme& theme = cx.theme();
    Element buttons = ui::row().gap(4).align(ui::Align::center);
    // The first row has nothing above it to change places with.
    if (place > 0)
        buttons.add(ui::icon_button("route-up-" + std::to_string(place), "arrow-up", 14, theme)
                        .tooltip(translate("Move up"))
                        .on_click(change_route(cx, raise_route_model, model)));
    // The same toggle that adds a model from a chip takes it out here, because a row stands only
    // for a model already in the route.
    buttons.add(ui::text_button("route-rm-" + std::to_string(place), translate("Remove"), false, theme)
                    .on_click(change_route(cx, toggle_route_model, model)));
    return settings_row(std::move(label),
                        place == 0 ? translate("Tried first after the model in use")
                                   : translate("Then this, step {n}", {{"n", std::to_string(place + 1)}}),
                        std::move(buttons), theme);
}

Element model_chip(Cx& cx, const ConfigChoice& model) {
    const Theme& theme = cx.theme();
    return ui::row()
        .id("route-add", model.value)
        .height(28)
        .padding(10, 0)
        .gap(5)
        .max_width(280)
        .align(ui::Align::center)
        .radius(14)
        .fill(theme.tint_faint)
        .hover({.fill = theme.tint_soft, .text = theme.text})
        .cursor(ui::Cursor::hand)
        .text_size(12.5f)
        .colour(theme.text_secondary)
        .on_click(change_route(cx, toggle_route_model, model.value))
        .child(ui::icon("plus", 12))
        .child(ui::text(background::shown_model_name(model.name)).ellipsis());
}

}  // namespace

Element route_section(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    rows.push_back(switch_row(window, cx, {"route_on"}, "route-on"));
    // Switched off, the section ends after its switch; the stored route isn't touched and shows
    // again when it is switched on.
    if (!window.store->flag("route_on")) return settings_section("Route"_t, std::move(rows), theme);

    const ConfigOption* option = find_option(shown_options(window.app), "model");
    const std::vector<ConfigChoice> models = option ? option->choices : std::vector<ConfigChoice>();
    const std::vector<std::string> route = model_route(*window.store);
    for (size_t i = 0; i < route.size(); ++i) {
        // A model in the route that is no longer on offer still gets its row, under its raw value,
        // so that it can be moved or removed.
        const auto known = std::ranges::find(models, route[i], &ConfigChoice::value);
        rows.push_back(route_row(
            cx, route[i], known == models.end() ? route[i] : background::shown_model_name(known->name), i));
    }
    if (route.empty())
        rows.push_back(
            settings_hint(translate("Add two or more models below, in the order to try them."), theme));

    Element offered = ui::row().wrap().gap(6).padding(0, 10);
    // A chip for a model already in the route would remove it, since its click toggles.
    for (const ConfigChoice& model : models)
        if (!contains(route, model.value)) offered.add(model_chip(cx, model));
    rows.push_back(models.empty()
                       ? settings_hint(translate("Open a chat once so Zelk can list your models."), theme)
                       : std::move(offered));
    return settings_section("Route"_t, std::move(rows), theme);
}

}  // namespace zelk::app
