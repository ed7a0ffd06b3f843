/*
 * Builds the two kinds of button for document bars on one shared base, which sets height, corners,
 * pointer and the look of the active state; each kind adds its width, text colour and content.
 */
#include "app/studio/toolbar.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// An active button keeps its fill and does not react to the pointer; the others are bare until it
// is over them. The id is moved in, so callers pass their own copy on.
Element base(std::string id, bool active, const Theme& theme) {
    Element button = ui::row()
                         .id(std::move(id))
                         .height(26)
                         .rigid()
                         .align(ui::Align::center)
                         .radius(8)
                         .cursor(ui::Cursor::hand);
    return active ? std::move(button).fill(theme.tint_soft)
                  : std::move(button).hover({.fill = theme.tint_faint, .text = theme.text});
}

}  // namespace

Element studio_icon_button(std::string id, std::string_view icon, bool active, const Theme& theme) {
    return base(std::move(id), active, theme)
        .width(26)
        .justify(ui::Justify::center)
        .colour(active ? theme.text : theme.text_soft)
        .child(ui::icon(icon, 13.5f));
}

Element studio_text_button(std::string id, std::string label, bool active, const Theme& theme) {
    return base(std::move(id), active, theme)
        .padding(9, 0)
        .text_size(12)
        .colour(active ? theme.text : theme.text_muted)
        .child(ui::text(std::move(label)).rigid());
}

}  // namespace zelk::app
