#pragma once
#include <string>
#include <string_view>

#include "ui/element.h"
#include "ui/theme.h"

namespace zelk::ui {

// The small parts that every view is made of: one geometry, one typography, one set of colours. They keep
// nothing; the caller adds listeners (`.on_click`), tooltips and whatever else it wants to differ. Texts come
// translated. Each interactive one needs a name of its own, see `Element::id`.

// A pill with a word or two. One in a row of buttons is the primary one: what Enter would do.
Element text_button(std::string id, std::string label, bool primary, const Theme& theme);

// Shows an icon in a square of 28 pixels; its name becomes "ib-" + id.
Element icon_button(std::string_view id, std::string_view icon, float icon_size, const Theme& theme);

// The one bright button of a line: sends, inserts. Faint while there is nothing to do. It may stop then what
// was sent, so a double click counts once.
Element round_button(std::string id, float size, Element shown, bool active, const Theme& theme);

// What a row is, with a sentence about it below. It takes the room that is left beside the row's control.
Element title_with_words(std::string title, std::string words, const Theme& theme);

Element toggle_switch(std::string id, bool on, const Theme& theme);

// The current choice and a small chevron; opens a menu. `active` while that is open.
Element dropdown_pill(std::string id, std::string label, bool active, const Theme& theme);

// One line of a menu.
Element menu_row(std::string id, std::string label, bool selected, const Theme& theme);
Element menu_section_label(std::string label, const Theme& theme);

// The frame of menus and popovers: rows under the element that it is a child of, scrolling where they are
// many. `close` runs at a press outside of it, so the state forgets that it is open.
Element menu_popover(std::string_view menu, std::vector<Element> rows, const Theme& theme, Scroll scroll,
                     std::function<void(PointerEvent&)> close, Overlay place = {.shift = {0, 6}});
// Its surface alone, for other content.
Element popover_surface(const Theme& theme);

// The rounded frame around a text input.
Element text_field_box(Element input, const Theme& theme);

// Signs that something goes on.
Element pulsing_label(std::string id, std::string label, float size, const Theme& theme);
Element shimmer_text(std::string id, std::string text, float size, const Theme& theme);
Element working_indicator(std::string_view prefix, std::string label, const Theme& theme);
Element activity_dots_row(std::string_view id, std::string label, const Theme& theme);

// Minimise, maximise, close: "win-min", "win-max" and "win-close" name both the button and its icon.
Element window_button(std::string_view name, const Theme& theme);

}  // namespace zelk::ui
