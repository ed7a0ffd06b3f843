/*
 * Draws the list of keys over a dimmed window. The rows are gathered as pairs of keys and label,
 * most of them from the command table, and then laid out in a box within a scrim that covers the
 * window. It is built as long as shortcuts_open is set, which a click on the scrim clears.
 */
#include "app/window/shortcuts_sheet.h"

#include "app/parts/commands.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"

namespace zelk::app {

ui::Element shortcuts_sheet(Cx& cx) {
    std::vector<std::pair<std::string, Phrase>> keys;
    // Keys and label both come from the command, so a changed shortcut shows here by itself.
    for (std::string_view action : {"zelk::NewThread", "zelk::SearchThreads", "zelk::FocusComposer",
                                    "zelk::StopTask", "zelk::ToggleSidebar", "zelk::ToggleRightPanel",
                                    "zelk::OpenFolder", "zelk::OpenSettings", "zelk::ShowShortcuts"})
        keys.emplace_back(shown_keys(command_of(action)), command_of(action).label);
    // These two are signs typed into the composer and not commands, so they are written out.
    keys.emplace_back("/", "Commands"_t);
    keys.emplace_back("@", "Mention a file or connector"_t);
    const ui::Theme& theme = cx.theme();
    // A click on the box stops there; otherwise it would reach the scrim and close the sheet.
    ui::Element sheet = ui::column()
                            .id("shortcuts")
                            .width(360)
                            .padding(20)
                            .gap(10)
                            .radius(18)
                            .fill(theme.surface_high)
                            .border(1, theme.tint_soft)
                            .on_click([](ui::PointerEvent& event) { event.stop(); })
                            .child(ui::text(translate("Keyboard shortcuts"))
                                       .text_size(15)
                                       .weight(ui::Weight::medium)
                                       .colour(theme.text)
                                       .padding(ui::Edges{0, 0, 0, 4}));
    for (const auto& [key, what] : keys)
        sheet.add(ui::row()
                      .align(ui::Align::center)
                      .text_size(13)
                      .colour(theme.text_secondary)
                      .child(ui::text(translate(what)).fill_rest())
                      .child(ui::text(key).text_size(12.5f).colour(theme.text_muted)));
    // A distance of 0 on all four sides makes the scrim cover the whole window.
    return ui::row()
        .id("shortcuts-scrim")
        .absolute(0, 0, 0, 0)
        .centred()
        .fill(theme.bg.faded(0.5f))
        .on_click(cx.listen([](MainWindow& in, Cx& now) {
            in.shortcuts_open = false;
            now.notify();
        }))
        .child(ui::fade_in(std::move(sheet), "shortcuts", 8));
}

}  // namespace zelk::app
