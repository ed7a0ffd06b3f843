/*
 * Builds the element tree of the main window anew on each call of root_view. A call first takes in
 * what other windows changed, then fills the main column with backdrop, title bar, find strip,
 * page and notice, and puts sidebar, panel and the sheets that lie on top around it. What has to
 * last from one call to the next is kept in RootMemory, the rest is read from the window and its
 * App. Handlers change that state and call notify.
 */
#include "app/window/root_view.h"

#include <sys/stat.h>

#include "app/chat/composer_view.h"
#include "app/chat/find_bar.h"
#include "app/chat/home.h"
#include "app/chat/worktree_menu.h"
#include "app/config/theme.h"
#include "app/crew/crew_page.h"
#include "app/landscape/landscape.h"
#include "app/media/media_viewer.h"
#include "app/onboarding/onboarding.h"
#include "app/panel/panel.h"
#include "app/parts/pages.h"
#include "app/parts/pictures.h"
#include "app/sidebar/sidebar_view.h"
#include "app/sidebar/thread_list.h"
#include "app/state/app.h"
#include "app/state/composer.h"
#include "app/state/page.h"
#include "app/window/canvas.h"
#include "app/window/palette.h"
#include "app/window/shortcuts_sheet.h"
#include "app/window/title_bar.h"
#include "base/contains.h"
#include "base/text/interface_language.h"
#include "ui/application.h"
#include "ui/input/text_client.h"
#include "ui/state/theme_scope.h"
#include "ui/widgets/motion.h"
#include "ui/window/scene.h"

namespace zelk::app {
namespace {

using ui::Element;

// Over the page, near its top, or above the composer while a menu hangs there. It goes with a click, or by
// itself.
Element notice(Cx& cx, const std::string& words, bool menu_is_open) {
    const ui::Theme& theme = cx.theme();
    Element banner = ui::row()
                         .id("notice")
                         .max_width(520)
                         .padding(14, 9)
                         .gap(9)
                         .align(ui::Align::center)
                         .radius(12)
                         .fill(theme.surface_high)
                         .border(1, theme.tint_soft)
                         .shadow({.y = 8, .blur = 24, .colour = ui::kBlack.faded(theme.dark ? 0.4f : 0.12f)})
                         .text_size(12.5f, 18)
                         .colour(theme.text_soft)
                         .cursor(ui::Cursor::hand)
                         .on_click(cx.listen([](MainWindow& window, Cx& now) {
                             // The banner is drawn as long as this string holds words, so emptying
                             // it is all that closing takes.
                             window.app.notice.clear();
                             now.notify();
                         }))
                         .child(ui::icon("alert", 14, theme.red))
                         .child(ui::text(words).shrink(1).min_width(0))
                         .child(ui::icon("close", 11, theme.text_faint));
    // The lengths are left, top, right and bottom. Without the menu the banner hangs 56 from the
    // top and its bottom is left open; with it the top is left open and it stands 84 above the
    // lower edge.
    return ui::row()
        .absolute(24, menu_is_open ? ui::Length() : 56, 24, menu_is_open ? 84 : ui::Length())
        .justify(ui::Justify::center)
        .child(ui::fade_in(std::move(banner), "notice-" + words, -6));
}

Element toast(Cx& cx, const std::string& words, bool bar_is_free) {
    const ui::Theme& theme = cx.theme();
    Element box = ui::row()
                      .id("toast")
                      .max_width(520)
                      .padding(14, 9)
                      .radius(14)
                      .fill(theme.surface_high)
                      .border(1, theme.tint_soft)
                      .text_size(12.5f, 18)
                      .colour(theme.text)
                      .child(ui::text(words));
    // On the settings page the bar is free and the toast sits 6 from the top; elsewhere it starts
    // at 58, below the title bar, which is 46 high.
    return ui::row()
        .absolute(0, bar_is_free ? 6 : 58, 0)
        .justify(ui::Justify::center)
        .child(ui::fade_in(std::move(box), "exn-" + words, -6));
}

struct RootMemory {
    // What a timer takes away.
    struct Timed {
        // The words that the timer was last set for, compared in each frame with those that show.
        std::string words;
        // Replacing it has to end the earlier timer, which would otherwise clear newer words too
        // soon.
        ui::Task end;
    } notice, toast;
    bool was_active = true;         // in the last frame…
    uint64_t settings_changes = 0;  // …and what had come from other windows by then
};

// Called in each frame for one string of App, named by a pointer to its member. The time runs from
// the first frame that sees new words: a notice replaced after 7 seconds gives its successor a
// full 8.
void take_away(RootMemory::Timed& timed, std::string App::* words, std::chrono::seconds time,
               MainWindow& window, Cx& cx) {
    const std::string& now_shown = window.app.*words;
    // Without this every frame would start the time again and the words would stay for good. It
    // also means that the same words, set again while they show, get no longer time.
    if (now_shown == timed.words) return;
    timed.words = now_shown;
    // Words that are already gone, say by a click, need no timer, so an empty task takes its
    // place.
    timed.end = now_shown.empty() ? ui::Task() : cx.after(time, [words](MainWindow& in, Cx& now) {
        (in.app.*words).clear();
        now.notify();
    });
}

// The page, and where what is typed goes: to its message box, unless another field is written in.
Element shown_page_view(MainWindow& window, Cx& cx) {
    const auto screen = cx.window();
    // With no field focused and no menu open, the page is asked to put the keyboard into its
    // message box. An open menu holds this back.
    if (screen && !screen->focused() && window.open_menu.empty()) window.app.focus_composer = true;
    Element page = page_of(window.app.page_over.kind).view(window, cx);  // may open the sidebar
    window.app.focus_composer = false;  // a page without a box leaves it to no later one
    return page;
}

// A fringe along the edges, by which the window is made larger or smaller.
void add_resize_edges(Element& root) {
    // `right` and `down` say which way the edge pulls: -1 is left or up, 1 is right or down, 0
    // leaves that direction alone. The lengths are distances to the window's sides, and an empty
    // one is left open.
    struct Edge {
        int right, down;
        ui::Length left, top, to_right, to_bottom, width, height;
    };
    constexpr float kEdge = 5;
    // Four sides, then four corners. The first is the left side: 0 from the left, 5 from top and
    // bottom, 5 wide, with its height left open. The 5 it spares at both ends are where the
    // corners of 5 by 5 lie.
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
                         // The press ends here, so that nothing under the fringe takes it as well.
                         event.stop();
                         // The handler is given no window, so it takes the one that is active.
                         for (const auto& window : ui::Application::current().windows())
                             if (window->active()) window->begin_resize(edge.right, edge.down);
                     }));
}

// They go with the message that is being written there. Folders don't.
void take_dropped_files(MainWindow& window, Cx& cx, ui::DropEvent& event) {
    // The crew page keeps a list of files of its own; from any other page the files go to the
    // task's composer.
    const bool to_crew = window.app.page_over.kind == Page::Kind::crew;
    window.app.focus_composer = true;
    for (const std::string& path : event.files) {
        // stat follows links, so a link to a plain file counts as a file. A path that is gone, or
        // is a folder, is passed over and the rest still go in.
        struct stat status{};
        if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) continue;
        auto& crews = crew_of(window).attached;
        if (!to_crew) {
            attach_file(window.app, path);
            // Whatever page lies over the task makes way, so that one sees where the file went.
            show_task_again(window.app);
        } else if (!contains(crews, path)) {
            // A path that is already in the crew's list isn't added twice.
            crews.push_back(path);
        }
    }
    cx.notify();
}

// Escape closes the list of keys and any menu, and a row's menu doesn't outlive a key.
void take_menu_key(MainWindow& window, Cx& cx, ui::KeyEvent& event) {
    // The sheet is asked first and the event stops here, so one press of Escape closes the sheet
    // and leaves a menu or the settings for the next.
    if (window.shortcuts_open && event.key == "escape") {
        window.shortcuts_open = false;
        event.stop();
        return cx.notify();
    }
    // Holding Ctrl or Shift alone must not close a menu: such a press carries neither a key nor a
    // text.
    const bool only_a_modifier = event.key.empty() && event.text.empty();
    if (window.open_menu.empty() || only_a_modifier) return;
    const bool escape = event.key == "escape";
    // Other menus stay open while one types; a row's menu closes with any key.
    if (!escape && !row_menu_is_open(window)) return;
    window.open_menu.clear();
    window.memory.of<SidebarMemory>().renaming.clear();
    // Only Escape asks for the composer, and a request that was already made stays.
    window.app.focus_composer |= escape;
    // Any other key goes on after it closed a row's menu, so a letter typed then still lands in
    // the text.
    if (escape) event.stop();
    cx.notify();
}

// Escape that nothing else had a use for leads out of the settings.
void leave_settings(MainWindow& window, Cx& cx, ui::KeyEvent& event) {
    const auto screen = cx.window();
    const auto field = screen ? screen->scene().text_client() : nullptr;
    // A field with words in it keeps Escape from leaving the settings; an empty one doesn't.
    const bool writes = field && !field->text().empty();
    if (event.key != "escape" || writes || window.app.page_over.kind != Page::Kind::settings) return;
    event.stop();
    show_task_again(window.app);
    cx.notify();
}

// Runs once a frame and acts on differences only: on the step from inactive to active, and on a
// settings counter that moved since the last frame.
void look_at_others(MainWindow& window, bool active) {
    auto& memory = window.memory.of<RootMemory>();
    // exchange gives back the old value and stores the new one. As was_active starts out true, the
    // first frame of an active window takes nothing.
    if (!std::exchange(memory.was_active, active) && active) take_others_changes(window.app);
    const uint64_t changes = window.app.settings_changes;
    if (std::exchange(memory.settings_changes, changes) != changes) take_settings(window);
}

// The window itself; with corners where it doesn't fill the screen.
Element frame(Cx& cx, bool loose) {
    const ui::Theme& theme = cx.theme();
    Element root =
        ui::row()
            .full()
            .clip()
            .fill(theme.panel)
            .radius(loose ? 12.f : 0.f)
            .text({.colour = theme.text, .size = 14, .font = ui::kSans, .weight = ui::Weight::normal});
    if (loose) root = std::move(root).border(1, theme.tint_soft);
    return root;
}

// Behind a new task. It moves while somebody looks, and nothing lies over it.
void add_horizon(MainWindow& window, Cx& cx, Element& main, bool over_picture) {
    const auto screen = cx.window();
    // The main area of this frame isn't laid out yet, so this is the box it had before. A window
    // that has none yet goes without the backdrop.
    const auto place = screen ? screen->box_of("main") : std::nullopt;
    if (!place || !window.store->flag("dither_backdrop")) return;
    const ThreadState* thread = current_thread(window.app);
    // The backdrop stands still while the window is inactive, motion or the idle animation is
    // turned off, a menu is open, or the task waits for a permission.
    const bool moves = screen->active() && cx.motion() && window.store->flag("idle_pixel") &&
                       window.open_menu.empty() && !(thread && thread->pending_permission());
    // Below a height of 620 it takes half of the main area: a main area 600 high gets 300.
    const bool low = screen->height() < 620;  // it ends above the words
    main.add(landscape({.width = place->width,
                        .height = (low ? 0.5f : 1) * place->height,
                        .corners = main.look.radius,
                        .moves = moves,
                        .over_picture = over_picture},
                       cx));
}

}  // namespace

Element root_view(MainWindow& window, Cx& cx) {
    const auto screen = cx.window();
    // Comes before all that is built below, so that this frame already shows what other windows
    // changed.
    look_at_others(window, screen && screen->active());
    window.memory.of<Pictures>().begin_frame();
    const ui::Theme& theme = cx.theme();
    const bool empty = shows_home(window.app);
    const bool loose = screen && !screen->maximised() && !screen->fullscreen();
    // The first steps have the window to themselves: this way out leaves no sidebar, no notices
    // and none of the key handlers, but the window can still be resized.
    if (shows_onboarding(window)) {
        Element first = frame(cx, loose).child(onboarding_view(window, cx));
        if (loose) add_resize_edges(first);
        return first;
    }

    Element main = ui::column()
                       .id("main")
                       .fill_rest()
                       .fill(theme.bg)
                       .dragged_over({.fill = theme.surface_low})
                       .on_drop(cx.listen(take_dropped_files));
    // The task in front counts as read only while the window is active; in the background its mark
    // stays.
    if (screen && screen->active()) window.app.unread_threads.erase(window.app.current_thread_id);
    auto& memory = window.memory.of<RootMemory>();
    take_away(memory.notice, &App::notice, std::chrono::seconds(8), window, cx);
    take_away(memory.toast, &App::toast, std::chrono::seconds(4), window, cx);
    Element page = shown_page_view(window, cx);
    const float panel = panel_share(window, cx);
    // Read after the page was built, because building it may open the sidebar.
    const float sidebar = window.memory.of<SidebarMemory>().panel.share(cx);
    // Whether there is a picture behind the main area is handed on to the horizon, which is drawn
    // over it.
    const bool has_picture = dress_canvas(window, cx, main, sidebar > 0);
    if (empty && window.app.page_over.kind == Page::Kind::task) add_horizon(window, cx, main, has_picture);
    // With no part of the panel showing, the bar reaches the window's edge and carries its
    // buttons.
    main.add(title_bar(window, cx, panel == 0));
    if (auto strip = find_strip(window, cx)) main.add(*std::move(strip));
    main.add(std::move(page));

    if (!window.app.notice.empty())
        main.add(notice(cx, window.app.notice, window.open_menu == kWorktreeMenu));

    // The menu handler hears any key before others take it; the settings handler gets what is left
    // over. That is why Escape closes a menu first and leaves the settings last.
    Element root = frame(cx, loose).on_any_key(cx.listen(take_menu_key)).on_key(cx.listen(leave_settings));
    // The sidebar has a theme of its own, which holds up to the closing brace. At a share of 0 the
    // sidebar isn't built at all.
    if (sidebar > 0) {
        const ui::ThemeScope scope(sidebar_theme(*window.store, theme));
        root.add(sidebar_view(window, cx, sidebar));
    }
    // `main` is moved into the root here, so whatever belongs in it has to be added above. From
    // here on the order is left to right, then what lies on top.
    root.add(std::move(main));
    if (panel > 0) root.add(panel_view(window, cx, panel));
    if (window.shortcuts_open) root.add(shortcuts_sheet(cx));
    if (auto list = palette(window, cx)) root.add(*std::move(list));
    if (auto viewer = media_viewer(window, cx)) root.add(*std::move(viewer));
    if (!window.app.toast.empty())
        root.add(toast(cx, window.app.toast, window.app.page_over.kind == Page::Kind::settings));
    // Added last, so that the fringe lies over everything and can be taken hold of at any edge.
    if (loose) add_resize_edges(root);
    return root;
}

}  // namespace zelk::app
