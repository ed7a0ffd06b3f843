#include "app/settings/pages.h"

#include <algorithm>

#include "app/config/letters.h"
#include "app/settings/providers_page.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/page.h"
#include "app/window/main_window.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr SettingsPage kPages[] = {
    {"appearance", "Appearance", "s-appearance", "Preferences", appearance_page},
    {"shortcuts", "Shortcuts", "s-shortcuts", "Preferences", shortcuts_page},
    {kProvidersPage, "Providers", "s-providers", "Intelligence", providers_page, read_providers},
    {"about", "About", "s-about", "", about_page}};

const SettingsPage& page_shown(const MainWindow& window) {
    auto found = std::ranges::find(kPages, window.app.page_over.part, &SettingsPage::word);
    return found == std::end(kPages) ? kPages[0] : *found;
}

struct SettingsListMemory {
    ui::Entity<ui::TextInput> search = ui::make_text_input({.placeholder = "Search settings"});
    ui::Scroll scroll;
};

bool is_wanted(const SettingsPage& page, std::string_view words) {
    return lower_case(page.label).contains(words) || lower_case(translate(page.label)).contains(words);
}

}  // namespace

std::span<const SettingsPage> settings_pages() { return kPages; }

void connect_settings(MainWindow& window, Cx& cx) {
    connect_providers(window, cx);
    window.subscriptions.push_back(cx.observe(window.memory.of<SettingsListMemory>().search,
                                              [](MainWindow&, Cx& now) { now.notify(); }));
}

Element settings_view(MainWindow& window, Cx& cx) {
    const SettingsPage& page = page_shown(window);
    if (auto& shown = cx.state<std::string_view>("settings-shown"); shown != page.word) {
        shown = page.word;
        window.memory.of<SettingsMemory>().scroll = {};
        window.memory.of<SidebarMemory>().panel.open(true);  // where the other pages are
        if (page.entered) page.entered(window);
    }
    return ui::column()
        .id("settings-page")
        .fill_rest()
        .align(ui::Align::center)
        .scroll_y(window.memory.of<SettingsMemory>().scroll)
        .child(ui::column()
                   .width(ui::percent(100))
                   .max_width(680)
                   .rigid()
                   .padding(ui::Edges{32, 40, 32, 48})
                   .child(ui::fade_in(page.view(window, cx), "set-" + std::string(page.word), 6)));
}

Element settings_list(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    auto& memory = window.memory.of<SettingsListMemory>();
    const std::string words = lower_case(memory.search->text());
    Element list = ui::column().id("settings-list").fill_rest().gap(2).padding(8, 4).scroll_y(memory.scroll);
    list.add(nav_row("back-app", "arrow-left", "Back to app", theme)
                 .on_click(cx.listen([](MainWindow& in, Cx& now) {
                     show_task_again(in.app);
                     in.app.focus_composer = true;
                     now.notify();
                 })));
    list.add(ui::row()
                 .id("settings-search")
                 .height(34)
                 .rigid()
                 .margin(ui::Edges{2, 0, 2, 10})
                 .padding(12, 0)
                 .gap(8)
                 .align(ui::Align::center)
                 .radius(ui::kRound)
                 .fill(theme.surface_raised)
                 .child(ui::icon("search", 13, theme.text_faint))
                 .child(ui::text_input(memory.search, cx)));
    std::string_view group;
    for (const SettingsPage& page : kPages) {
        if (!is_wanted(page, words)) continue;
        if (page.group.empty())
            list.add(ui::row().height(8).rigid());
        else if (page.group != group)
            list.add(ui::text(translate(page.group))
                         .text_size(12, 16)
                         .weight(ui::Weight::medium)
                         .colour(theme.text_faint)
                         .padding(ui::Edges{8, 10, 8, 4}));
        group = page.group;
        Element row = nav_row("s-" + std::string(page.word), page.icon, page.label, theme);
        if (&page == &page_shown(window)) row = std::move(row).fill(theme.tint_soft).colour(theme.text);
        list.add(std::move(row).on_click(cx.listen([word = page.word](MainWindow& in, Cx& now) {
            in.open_menu.clear();
            show_page(in.app, {Page::Kind::settings, std::string(word)});
            now.notify();
        })));
    }
    return list;
}

}  // namespace zelk::app
