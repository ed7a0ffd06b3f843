#include "app/window/root_view.h"

#include "app/chat/home.h"
#include "app/chat/task_page.h"
#include "app/config/language.h"
#include "app/state/composer.h"
#include "app/window/title_bar.h"
#include "ui/application.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element;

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

// A fringe along the edges, by which the window is made larger or smaller.
void add_resize_edges(Element& root) {
    struct Edge {
        int right, down;
        ui::Length left, top, to_right, to_bottom, width, height;
    };
    constexpr float kEdge = 5;
    const Edge edges[] = {{-1, 0, 0, kEdge, {}, kEdge, kEdge, {}}, {1, 0, {}, kEdge, 0, kEdge, kEdge, {}},
                          {0, -1, kEdge, 0, kEdge, {}, {}, kEdge}, {0, 1, kEdge, {}, kEdge, 0, {}, kEdge},
                          {-1, -1, 0, 0, {}, {}, kEdge, kEdge},    {1, -1, {}, 0, 0, {}, kEdge, kEdge},
                          {-1, 1, 0, {}, {}, 0, kEdge, kEdge},     {1, 1, {}, {}, 0, 0, kEdge, kEdge}};
    for (const Edge& edge : edges)
        root.add(ui::row()
                     .absolute(edge.left, edge.top, edge.to_right, edge.to_bottom)
                     .size(edge.width, edge.height)
                     .cursor(edge.right == 0  ? ui::Cursor::row_resize
                             : edge.down == 0 ? ui::Cursor::column_resize
                                              : ui::Cursor::crosshair)
                     .on_press([edge](ui::PointerEvent& event) {
                         event.stop();
                         for (const auto& window : ui::Application::current().windows())
                             if (window->active()) window->begin_resize(edge.right, edge.down);
                     }));
}

}  // namespace

Element root_view(MainWindow& window, Cx& cx) {
    const ui::Theme& theme = cx.theme();
    const bool empty = shows_home(window.app);
    const auto screen = cx.window();
    const bool loose = screen && !screen->maximised() && !screen->fullscreen();

    Element main = ui::column()
                       .id("main")
                       .fill_rest()
                       .fill(theme.bg)
                       .dragged_over({.fill = theme.surface_low})
                       .on_drop(cx.listen([](MainWindow& in, Cx& now, ui::DropEvent& event) {
                           for (const std::string& path : event.files) attach_file(in.app, path);
                           in.app.focus_composer = true;
                           now.notify();
                       }));
    main.add(title_bar(window, cx));
    if (!window.app.notice.empty()) main.add(notice(cx, window.app.notice));
    if (window.app.settings_page >= 0) {
        main.add(settings_page(window, cx));
    } else if (empty && !window.settings.ready) {
        main.add(connect_page(window, cx));
    } else if (empty) {
        main.add(home_page(window, cx));
    } else {
        main.add(task_page(window, cx));
    }

    Element root =
        ui::row()
            .full()
            .clip()
            .fill(theme.bg)
            .radius(loose ? 12.f : 0.f)
            .text({.colour = theme.text, .size = 14, .font = ui::kSans, .weight = ui::Weight::normal});
    if (loose) root = std::move(root).border(1, theme.tint_soft);
    if (window.sidebar.open) root.add(sidebar_view(window, cx));
    root.add(std::move(main));
    if (loose) add_resize_edges(root);
    return root;
}

}  // namespace zelk::app
