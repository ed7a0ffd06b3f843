#include "app/panel/panel.h"

#include <algorithm>

#include "app/parts/main_window.h"
#include "app/parts/open_menu.h"
#include "app/parts/window_buttons.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/composer.h"
#include "app/state/folder_state.h"
#include "app/state/page.h"
#include "app/state/projects.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr std::string_view kAddMenu = "rt-add";
constexpr float kLeastWidth = 300, kMostWidth = 1600, kLeastBeside = 420;

PanelMemory& memory_of(MainWindow& window) {
    auto& panel = window.memory.of<PanelMemory>();
    if (panel.shown.word.empty()) panel.shown.word = panel_tabs()[0].word;
    return panel;
}

void look_up(MainWindow& window, Cx& cx) {
    const OpenTab tab = memory_of(window).shown;
    refresh_folder(window.app);
    if (const auto shown = panel_tab(tab.word).shown) shown(window, cx, tab.part);
    cx.notify();
}

void refresh_shown(MainWindow& window, Cx& cx) {
    const OpenTab tab = memory_of(window).shown;
    refresh_folder(window.app);
    if (const auto refresh = panel_tab(tab.word).refresh) refresh(window, cx, tab.part);
    cx.notify();
}

float width_in(MainWindow& window, Cx& cx) {
    const auto screen = cx.window();
    const float all = screen ? screen->width() : 1280;
    const float sidebar = window.memory.of<SidebarMemory>().panel.is_open() ? kSidebarWidth : 0;
    const float most = std::clamp(all - sidebar - kLeastBeside, kLeastWidth, kMostWidth);
    const float wanted = memory_of(window).width.value_or(std::clamp(all * 0.34f, 400.f, 600.f));
    return std::clamp(wanted, kLeastWidth, most);
}

Element chip(MainWindow& window, Cx& cx, const OpenTab& tab, size_t place, float panel_width) {
    const Theme& theme = cx.theme();
    const bool chosen = tab == memory_of(window).shown;
    const std::string group = "rtg-" + std::to_string(place);
    TabHead head = panel_tab(tab.word).head(window, cx, tab.part);
    Element chip = ui::row()
                       .id("rt-t", place)
                       .group(group)
                       .height(28)
                       .rigid()
                       .padding(10, 0)
                       .gap(5)
                       .align(ui::Align::center)
                       .radius(ui::kRound)
                       .cursor(ui::Cursor::hand)
                       .text_size(12.5f)
                       .weight(chosen ? ui::Weight::medium : ui::Weight::normal)
                       .colour(chosen ? theme.text : theme.text_muted)
                       .on_click(cx.listen([tab](MainWindow& in, Cx& now) { show_panel_tab(in, now, tab); }));
    chip = chosen ? std::move(chip).fill(theme.tint_soft)
                  : std::move(chip).hover({.fill = theme.tint_faint, .text = theme.text});
    chip.add(ui::icon(head.icon, 13));
    chip.add(ui::text(std::move(head.label))
                 .ellipsis()
                 .max_width(panel_width < 340   ? 60.f
                            : panel_width < 400 ? 84.f
                                                : 140.f));
    if (head.badge > 0)
        chip.add(ui::text(std::to_string(head.badge)).text_size(11).colour(theme.text_muted).rigid());
    return std::move(chip).child(
        ui::row()
            .id("rt-x", place)
            .absolute({}, 5, 3)
            .size(18, 18)
            .centred()
            .radius(ui::kRound)
            .fill(theme.surface_high)
            .opacity(0)
            .group_hover(group, {.opacity = 1})
            .hover({.fill = theme.tint_strong})
            .child(ui::icon("close", 9))
            .on_click(cx.listen([tab](MainWindow& in, Cx& now, ui::PointerEvent& event) {
                event.stop();
                close_panel_tab(in, now, tab);
            })));
}

Element add_menu(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    std::vector<Element> rows;
    for (size_t i = 0; i < panel_tabs().size(); ++i) {
        const PanelTab& tab = panel_tabs()[i];
        if (!tab.offered) continue;
        const bool chosen = tab.word == memory_of(window).shown.word;
        TabHead head = tab.head(window, cx, {});
        Element row = menu_line(head.icon, std::move(head.label), theme).id("rt-pick", i);
        if (chosen) row = std::move(row).colour(theme.text).fill(theme.tint_soft);
        rows.push_back(std::move(row).on_click(cx.listen([word = tab.word](MainWindow& in, Cx& now) {
            in.open_menu.clear();
            show_panel_tab(in, now, {std::string(word), {}});
        })));
    }
    for (const PanelTab& tab : panel_tabs())
        if (tab.menu_rows)
            for (Element& row : tab.menu_rows(window, cx)) rows.push_back(std::move(row));
    return ui::menu_popover("rt-add-menu", std::move(rows), theme, memory_of(window).menu, close_menu(cx),
                            {.shift = {0, 4}})
        .min_width(0)
        .width(196)
        .max_height(600);
}

// Over the tabs: where the panel's content comes from, and the window's own buttons. Moves the window.
Element top(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::string folder = current_folder(window.app);
    Element line = ui::row()
                       .height(46)
                       .rigid()
                       .padding(ui::Edges{14, 0, 12, 0})
                       .gap(2)
                       .align(ui::Align::center)
                       .drags_window();
    Element place =
        ui::row().fill_rest().gap(7).align(ui::Align::center).text_size(12.5f).colour(theme.text_muted);
    if (window.store && !folder.empty()) {
        place.add(ui::icon("folder", 13, theme.text_faint));
        place.add(ui::text(project_display_name(*window.store, folder)).ellipsis());
    }
    return std::move(line)
        .child(std::move(place))
        .child(ui::icon_button("rt-refresh", "retry", 14, theme)
                   .tooltip(translate("Refresh"))
                   .on_click(cx.listen(refresh_shown)))
        .child(ui::icon_button("rt-close", "close", 14, theme)
                   .tooltip(translate("Close"))
                   .on_click(cx.listen(toggle_panel)))
        .child(window_buttons(theme, cx).margin(ui::Edges{8, 0, 0, 0}));
}

Element strip(MainWindow& window, Cx& cx, float width) {
    const PanelMemory& panel = memory_of(window);
    Element chips = ui::row().id("rt-tabs").gap(2).scroll_x(panel.strip).shrink(1).min_width(0);
    if (panel.tabs.empty()) chips.add(chip(window, cx, panel.shown, 0, width));
    for (size_t i = 0; i < panel.tabs.size(); ++i) chips.add(chip(window, cx, panel.tabs[i], i, width));
    Element add = ui::icon_button("rt-plus", "plus", 13.5f, cx.theme())
                      .tooltip(translate("Add a tab"))
                      .on_click(cx.listen([](MainWindow& in, Cx& now) {
                          in.open_menu = in.open_menu == kAddMenu ? "" : kAddMenu;
                          for (const PanelTab& tab : panel_tabs())
                              if (!in.open_menu.empty() && tab.menu_opens) tab.menu_opens(in, now);
                          now.notify();
                      }));
    if (window.open_menu == kAddMenu) add.add(add_menu(window, cx));
    return ui::row()
        .rigid()
        .padding(ui::Edges{10, 0, 10, 8})
        .gap(2)
        .align(ui::Align::center)
        .child(std::move(chips))
        .child(std::move(add));
}

}  // namespace

void toggle_panel(MainWindow& window, Cx& cx) {
    PanelMemory& panel = memory_of(window);
    const bool is_hidden = window.app.page_over.kind == Page::Kind::settings;  // it isn't there beside them
    if (is_hidden) show_task_again(window.app);
    panel.slide.open(is_hidden || !panel.slide.is_open());
    if (panel.slide.is_open()) look_up(window, cx);
    cx.notify();
}

void show_panel_tab(MainWindow& window, Cx& cx, OpenTab tab) {
    PanelMemory& panel = memory_of(window);
    if (panel.tabs.empty() && panel.slide.is_open()) panel.tabs = {panel.shown};
    auto place = std::ranges::find(panel.tabs, tab);
    if (place == panel.tabs.end()) place = panel.tabs.insert(place, tab);
    panel.strip.to_element("rt-t/" + std::to_string(place - panel.tabs.begin()));
    panel.shown = std::move(tab);
    panel.slide.open(true);
    look_up(window, cx);
}

void close_panel_tab(MainWindow& window, Cx& cx, const OpenTab& tab) {
    PanelMemory& panel = memory_of(window);
    const PanelTab& kind = panel_tab(tab.word);
    if (kind.may_close && !kind.may_close(window, cx, tab.part)) return show_panel_tab(window, cx, tab);
    if (panel.tabs.size() < 2) {
        // What has a part is gone for good; any other is there again when the panel is.
        if (!tab.part.empty())
            panel.shown = {std::string(panel_tabs()[0].word), {}}, panel.tabs = {panel.shown};
        return toggle_panel(window, cx);
    }
    const bool was_shown = panel.shown == tab;
    std::erase(panel.tabs, OpenTab(tab));
    if (was_shown) show_panel_tab(window, cx, OpenTab(panel.tabs[0]));
    cx.notify();
}

float panel_width(MainWindow& window, Cx& cx) { return width_in(window, cx); }

bool panel_shows(const MainWindow& window, std::string_view word) {
    const auto& panel = window.memory.of<PanelMemory>();
    return panel.slide.is_open() && panel.shown.word == word;
}

float panel_share(MainWindow& window, Cx& cx) {
    PanelMemory& panel = memory_of(window);
    if (window.app.page_over.kind == Page::Kind::settings) return 0;
    if (const auto wish = std::exchange(window.app.panel_wish, std::nullopt)) {
        if (const auto open = panel_tab(wish->tab).open)
            open(window, cx, wish->thing);
        else
            show_panel_tab(window, cx, {wish->tab, {}});
    }
    ui::Slide& sidebar = window.memory.of<SidebarMemory>().panel;
    const auto screen = cx.window();
    const bool is_tight =
        screen && panel.slide.is_open() && screen->width() < kSidebarWidth + kLeastBeside + kLeastWidth;
    if (is_tight && sidebar.is_open()) {
        panel.sidebar_gave_way = panel.sidebar_was_open;
        (panel.sidebar_was_open ? sidebar : panel.slide).open(false);
    } else if (!is_tight && std::exchange(panel.sidebar_gave_way, false)) {
        sidebar.open(true);
    }
    panel.sidebar_was_open = sidebar.is_open();
    return panel.slide.share(cx);
}

Element panel_view(MainWindow& window, Cx& cx, float share) {
    const Theme& theme = cx.theme();
    const OpenTab tab = memory_of(window).shown;
    const ThreadState* thread = current_thread(std::as_const(window.app));
    if (thread && std::exchange(memory_of(window).acts, thread->acts) != thread->acts)
        refresh_folder(window.app);
    const float width = width_in(window, cx);
    Element whole = ui::column()
                        .id("panel")
                        .absolute({}, 0, 0, 0)
                        .width(width)
                        .fill(theme.bg)
                        .border(ui::Edges{1, 0, 0, 0}, theme.tint_faint)
                        .child(top(window, cx))
                        .child(strip(window, cx, width))
                        .child(panel_tab(tab.word).view(window, cx, tab.part));
    whole.add(ui::row()
                  .id("right-resize")
                  .absolute(0, 0, {}, 0)
                  .width(5)
                  .cursor(ui::Cursor::column_resize)
                  .on_drag(cx.listen([](MainWindow& in, Cx& now, ui::PointerEvent& event) {
                      if (const auto screen = now.window())
                          memory_of(in).width = screen->width() - event.at.x;
                      memory_of(in).width = width_in(in, now);
                      now.notify();
                  })));
    return ui::row().width(width * share).height(ui::percent(100)).rigid().clip().child(std::move(whole));
}

}  // namespace zelk::app
