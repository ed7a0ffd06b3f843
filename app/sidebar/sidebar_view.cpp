/*
 * Builds the sidebar: its top bar, the task list with search and project header, links to pages,
 * and the navigation buttons. State that must outlast a drawing, such as the search text, the
 * folding and the scroll position, lives in the window's SidebarMemory; the elements are made anew
 * from it. Listeners change that memory or the app and then call notify to have the change drawn.
 * connect_sidebar ties the text fields to their effects and has to run before typing can start a
 * search of the logs or Enter can pick a result.
 */
#include "app/sidebar/sidebar_view.h"

#include "app/parts/commands.h"
#include "app/parts/main_window.h"
#include "app/parts/open_menu.h"
#include "app/parts/pages.h"
#include "app/sidebar/conversation_search.h"
#include "app/sidebar/thread_list.h"
#include "app/state/page.h"
#include "app/state/threads.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/application.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Clears the words last looked for along with the field, so that typing the same words later
// starts a new look. Cancelling comes with it, or a look still under way could fill in results for
// a search that is closed.
void stop_searching(MainWindow& window) {
    SidebarMemory& sidebar = window.memory.of<SidebarMemory>();
    sidebar.searching = false;
    sidebar.search.cell().value.clear();
    sidebar.said.clear();
    sidebar.say_that.clear();
    sidebar.looking.cancel();
}

// Titles are searched while they are drawn. What was said is in the logs: those are read after a short rest.
void search_conversations_too(MainWindow& window, Cx& cx) {
    SidebarMemory& sidebar = window.memory.of<SidebarMemory>();
    std::string words = lower_letters(trim(sidebar.search->text()));
    // The size counts bytes, not letters: "ab" is too short and "abc" is enough, while "éa" passes
    // too with its 3 bytes. Short words are emptied rather than returned on, so that the steps
    // below still drop the results of longer words typed before.
    if (words.size() < 3) words.clear();
    // The field can report a change that leaves the words the same, such as a space at the end or
    // another letter case. The look under way then goes on undisturbed.
    if (words == sidebar.said) return;
    sidebar.said = words;
    // Results for the old words go at once, as they would be wrong beside the new ones during the
    // wait.
    sidebar.say_that.clear();
    sidebar.looking.cancel();
    if (words.empty()) return;
    // Every change of the words cancels the wait and starts another, so the logs are read only
    // once typing has rested for 300 ms.
    sidebar.looking = cx.after(std::chrono::milliseconds(300), [words](MainWindow& in, Cx& now) {
        // The ids are gathered after the wait and copied for the background, which must not touch
        // the projects of the window. Children are taken one level deep.
        std::vector<std::string> ids;
        for (const SidebarProject& project : in.app.projects)
            for (const SidebarThread& thread : project.threads) {
                ids.push_back(thread.id);
                for (const SidebarThread& child : thread.children) ids.push_back(child.id);
            }
        // The same task slot holds first the wait and then the reading, so a single cancel reaches
        // whichever is under way.
        in.memory.of<SidebarMemory>().looking =
            now.run([ids = std::move(ids),
                     words](const Cancel& stop) { return search_conversations(ids, words, stop); },
                    [](MainWindow& found_in, Cx& then, std::set<std::string> found) {
                        found_in.memory.of<SidebarMemory>().say_that = std::move(found);
                        then.notify();
                    });
    });
}

// Stands in the place of the search row while searching is on. The close button and Escape both
// end the search, but only Escape sends the focus on to the composer.
Element search_field(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    return ui::row()
        .height(32)
        .rigid()
        .margin(ui::Edges{0, 1, 0, 1})
        .padding(ui::Edges{10, 0, 6, 0})
        .gap(8)
        .align(ui::Align::center)
        .radius(ui::kRound)
        .fill(theme.surface_raised)
        .child(ui::icon("search", 14, theme.text_faint))
        .child(ui::text_input(window.memory.of<SidebarMemory>().search, cx))
        .child(ui::icon_button("search-close", "close", 12, theme)
                   .size(20, 20)
                   .radius(ui::kRound)
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       stop_searching(in);
                       now.notify();
                   })))
        .on_key(cx.listen([](MainWindow& in, Cx& now, ui::KeyEvent& event) {
            if (event.key != "escape") return;
            // Keeps this Escape from also reaching other handlers, since it has done its work
            // here.
            event.stop();
            stop_searching(in);
            in.app.focus_composer = true;
            now.notify();
        }));
}

Element top_bar(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    // The page that is open may bring a button of its own for this bar; a page without one leaves
    // the place empty.
    const PageRow& page = page_of(window.app.page_over.kind);
    return ui::row()
        .height(46)
        .rigid()
        .padding(ui::Edges{16, 0, 10, 0})
        .align(ui::Align::center)
        .drags_window()
        .child(ui::text(as_written("Zelk")).text_size(15).weight(ui::Weight::semibold).colour(theme.text))
        .child(ui::row().fill_rest())
        .when(page.sidebar_button, [&] { return page.sidebar_button(cx); })
        .when(window.memory.of<SidebarMemory>().panel.is_open(),  // else they stand in the title bar already
              [&] { return navigation_buttons(window, cx); })
        .child(ui::icon_button("collapse", "sidebar", 17, theme)
                   .tooltip(translate("Toggle sidebar"))
                   .on_click(cx.listen([](MainWindow& in, Cx& now) {
                       in.memory.of<SidebarMemory>().panel.open(false);
                       now.notify();
                   })));
}

Element add_project_menu(Cx& cx) {
    const Theme& theme = cx.theme();
    // Turns a function that asks for a folder into a click listener. The menu is closed first, so
    // it doesn't stay open behind the dialog.
    auto choose = [&](void (*ask)(Cx&)) {
        return cx.listen([ask](MainWindow& in, Cx& now) {
            in.open_menu.clear();
            ask(now);
            now.notify();
        });
    };
    Element menu =
        ui::popover_surface(theme)
            .id("addproj-pop")
            .width(200)
            .on_press_outside(close_menu(cx))
            .child(menu_item("ap-open", "folder", "Open folder"_t, theme).on_click(choose(ask_for_project)))
            .child(menu_item("ap-new", "folder-add", "New project"_t, theme)
                       .on_click(choose(ask_for_new_project)))
            .overlay({.of = ui::Overlay::bottom_left, .own = ui::Overlay::top_left, .shift = {0, 4}});
    return ui::fade_in(std::move(menu), "addproj-menu", -4);
}

// The header folds the project list and holds the button that opens the menu for adding a project.
Element projects_header(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const bool folded = window.memory.of<SidebarMemory>().projects_folded,
               open = window.open_menu == "addproj";
    Element chevron =
        ui::row().child(ui::icon(folded ? "chevron-right" : "chevron-down", 10, theme.text_faint));
    // A folded list always shows its chevron, as a sign that something is hidden. An unfolded one
    // shows it only while the pointer is over the header, through the group named below.
    chevron.look.visible = folded;
    Element title = ui::row()
                        .id("toggle-projects")
                        .group("proj-hdr")
                        .fill_rest()
                        .gap(5)
                        .align(ui::Align::center)
                        .cursor(ui::Cursor::hand)
                        .text_size(12)
                        .colour(theme.text_faint)
                        .hover({.text = theme.text_secondary})
                        .on_click(cx.listen([](MainWindow& in, Cx& now) {
                            in.memory.of<SidebarMemory>().projects_folded =
                                !in.memory.of<SidebarMemory>().projects_folded;
                            now.notify();
                        }))
                        .child(ui::text(translate("Projects")))
                        .child(std::move(chevron).group_hover("proj-hdr", {.visible = true}));
    Element add = ui::icon_button("addproj", "folder-add", 16, theme)
                      .size(24, 24)
                      .radius(7)
                      .fill(open ? theme.tint_soft : ui::Colour{})
                      .on_click(cx.listen([](MainWindow& in, Cx& now) {
                          // The window has one name for its open menu, so opening this one takes
                          // the place of another, and a second click closes it.
                          in.open_menu = in.open_menu == "addproj" ? "" : "addproj";
                          now.notify();
                      }));
    // The menu hangs on the button as its child. The tooltip is left out meanwhile, so the two
    // don't cover each other.
    if (open)
        add.add(add_project_menu(cx));
    else
        add = std::move(add).tooltip(translate("Add a project"));
    return ui::row()
        .rigid()
        .align(ui::Align::center)
        .padding(ui::Edges{16, 14, 10, 2})
        .child(std::move(title))
        .child(std::move(add));
}

// Called twice for each drawing of the tasks, once for the links at the top and once for those at
// the foot. Pages keep the order of pages().
void add_page_links(Element& to, MainWindow& window, Cx& cx, bool at_foot) {
    for (const PageRow& page : pages()) {
        if (!page.sidebar_link || page.link_at_foot != at_foot) continue;
        // A page tied to a preference is linked only while that flag is set; an empty preference
        // means there is no condition.
        if (!page.preference.empty() && !window.store->flag(page.preference)) continue;
        Element link = page.sidebar_link(window, cx).on_click(cx.listen(page.open));
        // Only the links at the top are marked when their page is open.
        if (!at_foot && window.app.page_over.kind == page.kind)
            link = std::move(link).fill(cx.theme().tint_soft).colour(cx.theme().text);
        to.add(std::move(link));
    }
}

// Puts the parts together from top to bottom: fixed rows, project header, the scrolling list that
// takes the remaining room, an update row if one is ready, and the foot.
void add_tasks(Element& whole, MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    // Makes a listener that opens the settings at the page with this word. The listener owns its
    // copy of the word, since it runs long after this function has returned.
    const auto open_settings_page = [&](std::string word) {
        return cx.listen([word = std::move(word)](MainWindow& in, Cx& now) {
            show_page(in.app, {Page::Kind::settings, word});
            now.notify();
        });
    };
    Element top = ui::column().rigid().gap(1).padding(8, 0);
    top.add(nav_row("new", "compose", "New task"_t, theme).on_click(cx.listen([](MainWindow& in, Cx& now) {
        open_new_task(in.app);
        now.notify();
    })));
    if (window.memory.of<SidebarMemory>().searching)
        top.add(search_field(window, cx));
    else
        top.add(nav_row("search", "search", "Search"_t, theme).on_click(cx.listen(search_threads)));
    add_page_links(top, window, cx, false);
    top.add(nav_row("ext", "puzzle", "Extensions"_t, theme).on_click(open_settings_page("connectors")));
    Element list = ui::column().id("threads").fill_rest().padding(8, 0).scroll_y(
        window.memory.of<SidebarMemory>().scroll);
    // A search shows the list even when the projects are folded, or its results would stay hidden.
    if (!window.memory.of<SidebarMemory>().projects_folded || window.memory.of<SidebarMemory>().searching)
        list.add(thread_list(window, cx).rigid());
    whole.add(std::move(top));
    whole.add(projects_header(window, cx));
    whole.add(std::move(list));
    // The row leads to the settings page "about" and installs nothing itself.
    if (window.app.update.kind == UpdateState::Kind::ready)
        whole.add(ui::row()
                      .rigid()
                      .padding(ui::Edges{8, 8, 8, 0})
                      .child(nav_row("update", "download", "Update to {version}"_t, theme,
                                     {{"version", window.app.update.version}})
                                 .fill_rest()
                                 .on_click(open_settings_page("about"))));
    Element foot = ui::row().rigid().padding(8).gap(4).align(ui::Align::center);
    add_page_links(foot, window, cx, true);
    whole.add(std::move(foot));
}

}  // namespace

// The id gets a prefix, so "new" becomes "nav-new". Callers in this sidebar must pick ids that
// stay different after that.
Element nav_row(std::string_view id, std::string_view icon, Phrase label, const Theme& theme,
                PhraseArguments arguments) {
    return ui::row()
        .id("nav-" + std::string(id))
        .height(30)
        .rigid()
        .padding(8, 0)
        .gap(9)
        .align(ui::Align::center)
        .radius(9)
        .cursor(ui::Cursor::hand)
        .text_size(13)
        .colour(theme.text_soft)
        .hover({.fill = theme.tint_faint, .text = theme.text})
        .child(ui::row().size(18, 18).rigid().centred().child(ui::icon(icon, 17)))
        .child(ui::text(translate(label, arguments)).ellipsis());
}

// Call once for each window. Every call adds three more subscriptions to the window's list, so a
// second one would make each effect happen twice.
void connect_sidebar(MainWindow& window, Cx& cx) {
    window.subscriptions.push_back(
        cx.observe(window.memory.of<SidebarMemory>().search, [](MainWindow& in, Cx& now) {
            search_conversations_too(in, now);
            now.notify();
        }));
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
        window.memory.of<SidebarMemory>().search, [](MainWindow& in, Cx& now, const ui::Submitted&) {
            // The result has to be looked up before stop_searching clears the words it was found
            // by. With no result, Enter leaves the search open.
            const SidebarThread* found = first_found_thread(in);
            if (!found) return;
            // Passes a copy, so the call doesn't lean on a pointer into lists that selecting might
            // change.
            select_thread(in.app, SidebarThread(*found));
            stop_searching(in);
            now.notify();
        }));
    window.subscriptions.push_back(cx.subscribe<ui::Submitted>(
        window.memory.of<SidebarMemory>().name, [](MainWindow& in, Cx& now, const ui::Submitted&) {
            save_project_name(in);
            now.notify();
        }));
}

Element navigation_buttons(MainWindow& window, Cx& cx) {
    // A direction that leads nowhere keeps its button, dimmed and without a click listener, so the
    // row doesn't shift as history grows or empties.
    auto button = [&](std::string_view id, std::string_view icon, Phrase label, bool can, void (*go)(App&)) {
        Element arrow = ui::icon_button(id, icon, 16, cx.theme()).tooltip(translate(label));
        if (!can) return std::move(arrow).opacity(0.35f).cursor(ui::Cursor::arrow);
        return std::move(arrow).on_click(cx.listen([go](MainWindow& in, Cx& now) {
            go(in.app);
            now.notify();
        }));
    };
    return ui::row()
        .rigid()
        .child(button("nav-back", "arrow-left", "Back"_t, can_go_back(window.app), navigate_back))
        .child(button("nav-fwd", "arrow-right", "Forward"_t, !window.app.forward_history.empty(),
                      navigate_forward));
}

// Makes sure the field can be seen before it gets the focus: the panel is opened, and the open
// page is dropped because it might put its own list where the tasks and the search field belong.
void search_threads(MainWindow& window, Cx& cx) {
    window.memory.of<SidebarMemory>().panel.open(true);
    window.app.page_over = {};
    window.memory.of<SidebarMemory>().searching = true;
    take_focus(window.memory.of<SidebarMemory>().search->focus);
    cx.notify();
}

// The dialog answers after this call has ended, so the window is reached through a weak handle. An
// empty answer opens nothing.
void ask_for_project(Cx& cx) {
    ui::Application::current().ask_for_files(
        {.kind = ui::FileQuestion::open_folder, .button = translate("Open")},
        [self = cx.weak()](std::vector<std::string> chosen) {
            if (chosen.empty()) return;
            self.update([&](MainWindow& in, Cx& now) {
                open_project_folder(in.app, chosen[0]);
                now.notify();
            });
        });
}

void ask_for_new_project(Cx& cx) {
    // An empty home leaves the folder of the dialog empty too; joining it would give a path to
    // "Desktop" that belongs to no home.
    const std::string home = home_folder();
    // Asks with a save dialog because the folder doesn't exist yet: it yields a place and a name
    // together, and create_project_folder gets the chosen path.
    ui::Application::current().ask_for_files({.kind = ui::FileQuestion::save,
                                              .title = translate("New project"),
                                              .folder = home.empty() ? "" : join_path(home, "Desktop"),
                                              .name = translate("New project")},
                                             [self = cx.weak()](std::vector<std::string> chosen) {
                                                 if (chosen.empty()) return;
                                                 self.update([&](MainWindow& in, Cx& now) {
                                                     create_project_folder(in.app, chosen[0]);
                                                     now.notify();
                                                 });
                                             });
}

Element sidebar_view(MainWindow& window, Cx& cx, float share) {
    Element whole = ui::column()
                        .id("sidebar")
                        .width(kSidebarWidth)
                        .height(ui::percent(100))
                        .rigid()
                        .child(top_bar(window, cx));
    // An open page may bring a list of its own, which then replaces everything below the top bar,
    // the search and the foot included.
    if (const auto list = page_of(window.app.page_over.kind).sidebar_list)
        whole.add(list(window, cx));
    else
        add_tasks(whole, window, cx);
    // The contents keep their full width while the outer row narrows and clips them. At a share of
    // 0.5 the left half shows, and no text is wrapped anew while the sidebar slides.
    return ui::row().width(kSidebarWidth * share).rigid().clip().child(std::move(whole));
}

}  // namespace zelk::app
