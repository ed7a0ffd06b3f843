/*
 * Finds a panel tab's row in the table by its word, and draws two small pieces for tabs and for
 * the menu that adds them. No state is kept between calls: elements are built anew from the
 * arguments and the theme.
 */
#include "app/panel/tabs.h"

#include <algorithm>

#include "ui/widgets/motion.h"

namespace zelk::app {

// An unknown word gives the first row instead of failing, so the table must hold at least one row
// and its order matters here too. The reference points into the table, not to a copy.
const PanelTab& panel_tab(std::string_view word) {
    const auto found = std::ranges::find(panel_tabs(), word, &PanelTab::word);
    return found == panel_tabs().end() ? panel_tabs()[0] : *found;
}

ui::Element menu_line(std::string_view icon, std::string label, const ui::Theme& theme) {
    return ui::row()
        .height(30)
        .rigid()
        .padding(10, 0)
        .gap(8)
        .align(ui::Align::center)
        .radius(8)
        .cursor(ui::Cursor::hand)
        .text_size(12.5f)
        .colour(theme.text_soft)
        .hover({.fill = theme.tint_faint})
        .child(ui::icon(icon, 13, theme.text_muted))
        .child(ui::text(std::move(label)).ellipsis());
}

ui::Element empty_tab(std::string id, std::string_view icon, std::string words, const ui::Theme& theme) {
    return ui::fade_in(ui::column()
                           .fill_rest()
                           .min_height(160)
                           .centred()
                           .gap(12)
                           .padding(24, 0)
                           .child(ui::icon(icon, 24, theme.text_faint))
                           .child(ui::text({.text = std::move(words), .align = ui::Align::center})
                                      .text_size(13, 19)
                                      .colour(theme.text_muted)),
                       std::move(id), 4);
}

}  // namespace zelk::app
