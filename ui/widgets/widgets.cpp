/*
 * Builds the small controls and signs that views share, each as a fresh element from its arguments
 * and the theme. Whatever changes, such as `on`, `active` or `selected`, is passed in again for
 * each build, so a control shows only what its caller says. Buttons, pills and menu rows set their
 * look and hover, and the caller adds the listeners. The signs of activity combine breathing_dot()
 * with pulsing_label(), and menus put their rows on popover_surface() and enter by fade_in().
 */
#include "ui/widgets/widgets.h"

#include <cmath>
#include <numbers>

#include "ui/state/cx.h"
#include "ui/widgets/motion.h"

namespace zelk::ui {
namespace {

Element one_line(std::string label) { return text(std::move(label)).ellipsis(); }

// A dot whose brightness comes and goes; dots with a later phase follow.
Element breathing_dot(std::string name, float size, float seconds, float phase, Colour colour) {
    // Fixed in size and rigid, so a tight row doesn't squeeze the dot out of round.
    return row()
        .size(size, size)
        .rigid()
        .radius(kRound)
        .fill(colour)
        .animate({.name = std::move(name),
                  .seconds = seconds,
                  .repeats = true,
                  .change = [phase](Look& look, float t) {
                      // A full sine over one run, so the end meets the beginning without a jump.
                      // The peak comes at t = phase + 0.25; the power keeps the dot dim for longer
                      // than it is bright, with an opacity of about 0.44 at half the wave.
                      float wave = 0.5f + 0.5f * std::sin(2 * std::numbers::pi_v<float> * (t - phase));
                      look.opacity = 0.16f + 0.84f * std::pow(wave, 1.6f);
                  }});
}

}  // namespace

Element&& Element::tooltip(std::string words) && {
    // The words move into a builder that makes the bubble when it is called, so the theme is the
    // one of that moment. `ui::text` is spelled out because plain `text` would find Element's own
    // method in here.
    return std::move(*this).tooltip([words = std::move(words)] {
        const Theme theme = Context().theme();
        return row()
            .padding(9, 5)
            .radius(8)
            .fill(theme.surface_high)
            .border(1, theme.tint_soft)
            .shadow({.y = 4, .blur = 14, .colour = kBlack.faded(theme.dark ? 0.4f : 0.12f)})
            .child(ui::text(words).text_size(12, 17).colour(theme.text_secondary));
    });
}

Element text_button(std::string id, std::string label, bool primary, const Theme& theme) {
    Element button = row()
                         .id(std::move(id))
                         .height(30)
                         .padding(12, 0)
                         .rigid()
                         .centred()
                         .radius(kRound)
                         .text({.size = 13, .weight = Weight::medium})
                         .cursor(Cursor::hand)
                         .child(one_line(std::move(label)));
    // The primary button already has the strong fill, so it answers the pointer by dimming; the
    // other one takes a stronger tint instead.
    if (primary)
        return std::move(button).fill(theme.accent).colour(theme.on_accent).hover({.opacity = 0.88f});
    return std::move(button).fill(theme.tint_faint).colour(theme.text).hover({.fill = theme.tint_soft});
}

Element icon_button(std::string_view id, std::string_view name, float icon_size, const Theme& theme) {
    // The icon gets no colour of its own, so that the row's muted colour and the brighter one at
    // hover can apply to it.
    return row()
        .id("ib-" + std::string(id))
        .size(28, 28)
        .rigid()
        .centred()
        .radius(9)
        .cursor(Cursor::hand)
        .hover({.fill = theme.tint_soft, .text = theme.text})
        .colour(theme.text_muted)
        .child(icon(name, icon_size));
}

Element round_button(std::string id, float size, Element shown, bool active, const Theme& theme) {
    constexpr float kFaint = 0.35f;
    // `active` changes only the opacities. Clicks aren't held back here, so the caller's listener
    // has to tell the two states apart. The hover opacity equals the resting one while inactive,
    // so the button doesn't seem to react.
    return row()
        .id(std::move(id))
        .size(size, size)
        .rigid()
        .centred()
        .radius(kRound)
        .fill(theme.accent_strong)
        .colour(theme.on_accent)
        .opacity(active ? 1 : kFaint)
        .hover({.opacity = active ? 0.88f : kFaint})
        .cursor(Cursor::hand)
        .once()
        .child(std::move(shown));
}

Element title_with_words(std::string title, std::string words, const Theme& theme) {
    // Both texts set a line height of their own, 20 and 18, so with the gap one line of each makes
    // 40 pixels.
    return column()
        .fill_rest()
        .basis(200)  // in a row that wraps, what stands beside it goes below sooner than it gets narrower
        .gap(2)
        .child(text(std::move(title)).text_size(13.5f, 20).weight(Weight::semibold).colour(theme.text))
        .child(text(std::move(words)).text_size(12.5f, 18).colour(theme.text_muted));
}

Element toggle_switch(std::string id, bool on, const Theme& theme) {
    // The knob of 16 and the padding of 2 on both sides fill the height of 20. Across, 36 - 4 - 16
    // leaves 16 pixels between off and on, and `justify` alone decides the side.
    return row()
        .id(std::move(id))
        .size(36, 20)
        .padding(2)
        .rigid()
        .align(Align::center)
        .justify(on ? Justify::end : Justify::start)
        .radius(kRound)
        .fill(on ? theme.accent : theme.tint_strong)
        .cursor(Cursor::hand)
        .hover({.opacity = 0.9f})
        .child(row().size(16, 16).rigid().radius(kRound).fill(on ? theme.on_accent : theme.text_muted));
}

Element dropdown_pill(std::string id, std::string label, bool active, const Theme& theme) {
    // While its menu is open the pill has the same fill and text colour as at hover, so it doesn't
    // change when the pointer moves on into the menu. The chevron has a fixed colour in both
    // states.
    return row()
        .id(std::move(id))
        .height(26)
        .padding(7, 0)
        .rigid()
        .align(Align::center)
        .gap(4)
        .radius(kRound)
        .text_size(12.5f)
        .colour(active ? theme.text : theme.text_muted)
        .fill(active ? theme.tint_faint : Colour{})
        .cursor(Cursor::hand)
        .hover({.fill = theme.tint_faint, .text = theme.text})
        .child(one_line(std::move(label)))
        .child(icon("chevron-down", 11, theme.text_faint));
}

Element menu_row(std::string id, std::string label, bool selected, const Theme& theme) {
    // The label sits in a clipped box that takes the rest of the row. A long one is cut there, and
    // what the caller adds after it, such as a mark, ends up at the right edge.
    return row()
        .id(std::move(id))
        .height(28)
        .padding(9, 0)
        .rigid()
        .align(Align::center)
        .gap(8)
        .radius(10)
        .text_size(13)
        .colour(selected ? theme.text : theme.text_secondary)
        .fill(selected ? theme.tint_soft : Colour{})
        .cursor(Cursor::hand)
        .hover({.fill = theme.tint_faint})
        .child(row().fill_rest().clip().child(one_line(std::move(label))));
}

Element menu_section_label(std::string label, const Theme& theme) {
    // Has neither id nor hover, as a heading isn't there to be pressed.
    return row()
        .padding(Edges{10, 6, 10, 4})
        .rigid()
        .text_size(11.5f)
        .colour(theme.text_faint)
        .child(one_line(std::move(label)));
}

Element popover_surface(const Theme& theme) {
    // Two shadows: a wide one for the height above the page and a tight one that draws the edge.
    // Both are stronger in the dark theme, where a faint shadow would hardly show.
    return column()
        .padding(5)
        .gap(1)
        .radius(14)
        .fill(theme.surface_high)
        .border(1, theme.tint_soft)
        .shadow({.y = 12, .blur = 32, .colour = kBlack.faded(theme.dark ? 0.45f : 0.14f)})
        .shadow({.y = 2, .blur = 6, .colour = kBlack.faded(theme.dark ? 0.3f : 0.08f)});
}

Element menu_popover(std::string_view menu, std::vector<Element> rows, const Theme& theme, Scroll scroll,
                     std::function<void(PointerEvent&)> close, Overlay place) {
    // Both ids and the fade's name derive from `menu`, so menus that are open together need
    // different ones.
    std::string key(menu);
    // Only the inner column scrolls. The height limit is on the surface around it, so padding,
    // border and corners stay in place while long lists move.
    Element popover = popover_surface(theme)
                          .id("pop-" + key)
                          .min_width(240)
                          .max_width(340)
                          .max_height(340)
                          .on_press_outside(std::move(close))
                          .overlay(place)
                          .child(column().id("menu-" + key).gap(1).scroll_y(std::move(scroll)).all(rows));
    // Enters from 4 pixels below its place.
    return fade_in(std::move(popover), "pop-" + key, 4);
}

Element text_field_box(Element input, const Theme& theme) {
    // The height is fixed and the input centred in it, so fields line up whatever the input's own
    // line height is.
    return row()
        .height(36)
        .padding(14, 0)
        .align(Align::center)
        .radius(14)
        .fill(theme.surface)
        .child(std::move(input));
}

Element pulsing_label(std::string id, std::string label, float size, const Theme& theme) {
    // Row and line have the same height, 21 for a size of 13, so the label keeps its room whatever
    // the text.
    Element line = row()
                       .height(size + 8)
                       .rigid()
                       .align(Align::center)
                       .text_size(size, size + 8)
                       .colour(theme.text_muted)
                       .child(one_line(std::move(label)));
    return pulse(std::move(line), std::move(id), 0.42f);
}

Element shimmer_text(std::string id, std::string words, float size, const Theme& theme) {
    // The same breathing as pulsing_label(), but on the bare text: without the rigid row the line
    // can give way and end in an ellipsis.
    Element line = text(std::move(words)).ellipsis().text_size(size).colour(theme.text_secondary);
    return pulse(std::move(line), std::move(id), 0.42f);
}

Element working_indicator(std::string_view prefix, std::string label, const Theme& theme) {
    std::string name(prefix);
    // Four dots of 2.2 in 13 pixels leave gaps of 1.4 both ways. The phase grows with x + y, so
    // the light runs diagonally from the first dot to the last, whose phase of 0.96 is just short
    // of a full round.
    Element grid = column().size(13, 13).rigid().justify(Justify::between);
    for (int y = 0; y < 4; ++y) {
        Element line = row().justify(Justify::between);
        for (int x = 0; x < 4; ++x)
            line.add(breathing_dot(name + "-d" + std::to_string(y) + "-" + std::to_string(x), 2.2f, 1.15f,
                                   0.16f * static_cast<float>(x + y), theme.accent));
        grid.add(std::move(line));
    }
    return row()
        .align(Align::center)
        .gap(8)
        .child(std::move(grid))
        .child(pulsing_label(name + "-txt", std::move(label), 13, theme));
}

Element activity_dots_row(std::string_view id, std::string label, const Theme& theme) {
    std::string name(id);
    // Phases of 0, 0.16 and 0.32 let each dot follow the one before by about 0.18 s.
    Element dots = row().gap(3).align(Align::center);
    for (int i = 0; i < 3; ++i)
        dots.add(breathing_dot(name + "-d" + std::to_string(i), 4, 1.15f, 0.16f * static_cast<float>(i),
                               theme.text_muted));
    return row()
        .align(Align::center)
        .gap(8)
        .child(std::move(dots))
        .child(pulsing_label(name + "-txt", std::move(label), 13, theme));
}

Element window_button(std::string_view name, const Theme& theme) {
    // The icon has its own colour, so hover changes only the ground behind it.
    return row()
        .id(std::string(name))
        .size(24, 24)
        .rigid()
        .centred()
        .radius(6)
        .cursor(Cursor::hand)
        .hover({.fill = theme.tint_faint})
        .child(icon(name, 10, theme.text_soft));
}

}  // namespace zelk::ui
