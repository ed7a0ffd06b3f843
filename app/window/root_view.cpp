#include "app/window/root_view.h"

#include "app/chat/transcript.h"
#include "app/config/language.h"

namespace zelk::app {
namespace {

using ui::Element;

Element welcome(const ui::Theme& theme) {
    return ui::column().fill_rest().centred().child(ui::text(translate("What should we do?"))
                                                        .text_size(24, 32)
                                                        .weight(ui::Weight::semibold)
                                                        .colour(theme.text));
}

Element notice(Cx& cx, const std::string& text) {
    const ui::Theme& theme = cx.theme();
    return ui::row()
        .id("notice")
        .align_self(ui::Align::center)
        .rigid()
        .max_width(560)
        .margin(ui::Edges{24, 8, 24, 8})
        .padding(14, 8)
        .radius(12)
        .fill(theme.surface_high)
        .text_size(13, 19)
        .colour(theme.text_soft)
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([](MainWindow& window, Cx& now) {
            window.app.notice.clear();
            now.notify();
        }))
        .child(ui::text(text));
}

}  // namespace

Element root_view(MainWindow& window, Cx& cx) {
    const ui::Theme& theme = cx.theme();
    const ThreadState* thread = current_thread(std::as_const(window.app));
    const bool empty = !thread || (thread->items.empty() && !thread->pending_permission());
    Element main = ui::column().id("main").fill_rest();
    if (!window.app.notice.empty()) main.add(notice(cx, window.app.notice));
    main.add(empty ? welcome(theme) : transcript(window, cx));
    main.add(ui::column()
                 .rigid()
                 .align(ui::Align::center)
                 .padding(ui::Edges{24, 8, 24, 16})
                 .child(composer_view(window, cx)));

    Element root = ui::row().full().fill(theme.bg).text(
        {.colour = theme.text, .size = 14, .font = ui::kSans, .weight = ui::Weight::normal});
    if (window.sidebar.open) root.add(sidebar_view(window, cx));
    return std::move(root).child(std::move(main));
}

}  // namespace zelk::app
