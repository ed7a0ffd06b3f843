/*
 * Builds the page of a task: the transcript takes the height that the composer leaves, with a
 * fading strip at its top and its bottom. Both this page and the button back to the newest message
 * work on the scroll position that the window's ChatMemory holds. task_page reads it to decide
 * whether the button is there at all, and a click on the button moves it to the end and then
 * notifies.
 */
#include "app/chat/task_page.h"

#include "app/chat/chat_memory.h"
#include "app/chat/composer_view.h"
#include "app/chat/transcript.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// The button that leads back to the newest message.
Element jump_to_latest(Cx& cx) {
    const Theme& theme = cx.theme();
    Element button = ui::row()
                         .id("jump-to-latest")
                         .size(32, 32)
                         .centred()
                         .radius(ui::kRound)
                         .fill(theme.surface_high)
                         .border(1, theme.tint_soft)
                         .colour(theme.text_soft)
                         .hover({.text = theme.text})
                         .cursor(ui::Cursor::hand)
                         .shadow({.y = 4, .blur = 14, .colour = ui::kBlack.faded(theme.dark ? 0.4f : 0.12f)})
                         .on_click(cx.listen([](MainWindow& window, Cx& now) {
                             window.memory.of<ChatMemory>().rows.scroll().to_end();
                             now.notify();
                         }))
                         .child(ui::icon("arrow-down", 17));
    return ui::row().justify(ui::Justify::center).absolute(0, {}, 0, 4).child(std::move(button));
}

// What scrolls out fades into the page.
Element edge(bool top, const Theme& theme) {
    // The far end is the page's own colour at zero alpha, so only the opacity changes along the
    // strip and no other tint shows in a light or a dark theme.
    Element strip = ui::row().gradient({.angle = top ? 180.f : 0.f,
                                        .from = theme.bg,
                                        .to = ui::Colour{theme.bg.r, theme.bg.g, theme.bg.b, 0}});
    return top ? std::move(strip).absolute(0, 0, 0).height(22)
               : std::move(strip).absolute(0, {}, 0, 0).height(28);
}

}  // namespace

Element task_page(MainWindow& window, Cx& cx) {
    Element conversation = ui::column().fill_rest().child(transcript(window, cx));
    conversation.add(edge(true, cx.theme()));
    conversation.add(edge(false, cx.theme()));
    const ui::Scroll scroll = window.memory.of<ChatMemory>().rows.scroll();
    // A conversation that can't scroll gets no button, nor does one that is within 4 of its end,
    // so a tiny offset doesn't bring it up.
    if (scroll.largest().y > 0 && !scroll.at_end(4)) conversation.add(jump_to_latest(cx));
    return ui::column()
        .fill_rest()
        .child(std::move(conversation))
        .child(ui::column()
                   .rigid()
                   .align(ui::Align::center)
                   .padding(ui::Edges{24, 8, 24, 16})
                   .child(composer_view(window, cx)));
}

}  // namespace zelk::app
