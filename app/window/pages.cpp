/*
 * Says which pages the main window can show and what each brings with it: how it is drawn, opened
 * and connected, and what it puts into the sidebar. Other code walks pages() or asks page_of for
 * one kind, so it needn't know the pages by name. open_main_window, for instance, connects them in
 * one loop.
 */
#include "app/parts/pages.h"

#include <algorithm>

#include "app/attention/attention_page.h"
#include "app/chat/home.h"
#include "app/chat/task_page.h"
#include "app/crew/crew_page.h"
#include "app/glide/glide.h"
#include "app/glide/glide_page.h"
#include "app/settings/pages.h"
#include "app/sidebar/sidebar_view.h"
#include "app/tides/tides_page.h"
#include "base/text/interface_language.h"

namespace zelk::app {
namespace {

using ui::Element;

// One kind of page with two faces: shows_home is asked at each drawing, so the start page can give
// way to a task while the kind stays the same.
Element task_or_start_page(MainWindow& window, Cx& cx) {
    return shows_home(window.app) ? home_page(window, cx) : task_page(window, cx);
}
Element attention_link(MainWindow&, Cx& cx) {
    return nav_row("attention", "list", "My Attention"_t, cx.theme());
}
Element tides_link(MainWindow&, Cx& cx) { return nav_row("tides", "tides", "Tides"_t, cx.theme()); }
Element settings_link(MainWindow&, Cx& cx) {
    return nav_row("settings", "settings", "Settings"_t, cx.theme()).fill_rest();
}
void open_settings(MainWindow& window, Cx& cx) {
    show_settings(window.app);
    cx.notify();
}

// A row leaves out what its page doesn't have, and whoever reads it must test for that: the task
// page has no sidebar link, and tides has nothing to connect. The kinds must differ, as page_of
// takes the first that fits.
constexpr PageRow kPages[] = {
    {.kind = Page::Kind::task, .view = task_or_start_page},
    {.kind = Page::Kind::attention,
     .view = attention_page,
     .open = open_attention_page,
     .connect = connect_attention,
     .sidebar_link = attention_link},
    {.kind = Page::Kind::tides, .view = tides_page, .open = open_tides_page, .sidebar_link = tides_link},
    {.kind = Page::Kind::crew,
     .view = crew_page,
     .open = open_crew_page,
     .connect = connect_crew,
     .sidebar_link = crew_nav_row,
     .preference = "beta_crew",
     .sidebar_list = crew_list,
     .sidebar_button = crew_home_button},
    {.kind = Page::Kind::settings,
     .view = settings_view,
     .open = open_settings,
     .connect = connect_settings,
     .sidebar_link = settings_link,
     .link_at_foot = true,
     .sidebar_list = settings_list},
    {.kind = Page::Kind::glide,
     .view = glide_page,
     .open = open_glide,
     .connect = connect_glide,
     .sidebar_link = glide_button,
     .preference = "beta_glide",
     .link_at_foot = true}};

}  // namespace

std::span<const PageRow> pages() { return kPages; }

// A kind needs its row in kPages before it is asked for here, as the search counts on finding one.
const PageRow& page_of(Page::Kind kind) { return *std::ranges::find(kPages, kind, &PageRow::kind); }

}  // namespace zelk::app
