#include "app/settings/blocks.h"
#include "app/settings/pages.h"
#include "base/text/interface_language.h"

namespace zelk::app {

ui::Element shortcuts_page(MainWindow&, Cx& cx) {
    constexpr std::pair<std::string_view, std::string_view> kKeys[] = {{"Ctrl N", "New task"},
                                                                       {"Ctrl K", "Search tasks"},
                                                                       {"Ctrl O", "Open folder"},
                                                                       {"Ctrl L", "Focus the composer"},
                                                                       {"Ctrl .", "Stop the running task"},
                                                                       {"Ctrl B", "Show or hide the sidebar"},
                                                                       {"Ctrl ,", "Settings"},
                                                                       {"Enter", "Send"},
                                                                       {"/", "Commands"},
                                                                       {"Ctrl Q", "Quit"}};
    const ui::Theme& theme = cx.theme();
    std::vector<ui::Element> rows;
    for (auto [keys, action] : kKeys)
        rows.push_back(settings_row(translate(action), {},
                                    ui::text(std::string(keys)).text_size(12.5f).colour(theme.text_muted),
                                    theme));
    return ui::column()
        .child(settings_header("Shortcuts", "Everything you can do without the mouse.", theme))
        .child(settings_section("Keyboard", std::move(rows), theme));
}

}  // namespace zelk::app
