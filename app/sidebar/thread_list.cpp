/*
 * Draws the sidebar's projects with their threads, and the menus that belong to these rows.
 * thread_list first lets close_lost_menu drop a menu whose row may have moved, then a List made
 * for that one frame turns App and SidebarMemory into elements. Which threads appear, and in what
 * order, comes from searched, fits and shown_threads, which first_found_thread shares. Clicks
 * arrive later, through listeners that change the state and notify. The string open_menu ties the
 * parts together: it holds one key, "thread:" or "del:" with an id or "style:" with a path, and
 * the row that finds its own key there draws the menu or the armed delete button.
 */
#include "app/sidebar/thread_list.h"

#include <algorithm>
#include <functional>

#include "app/sidebar/sidebar_view.h"
#include "app/state/project_list.h"
#include "app/state/projects.h"
#include "app/state/threads.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// How many threads a project shows before "Show more" is clicked, and the limit after that or
// during a search. Children's rows come on top of these counts.
constexpr size_t kShownAtFirst = 5, kMostShown = 255;

// The first name doubles as the default: it is stored as an empty icon, so it has to stay in
// front.
constexpr std::string_view kProjectIcons[] = {"folder", "terminal", "cube", "globe", "code",   "sliders",
                                              "file",   "laptop",   "chat", "book",  "puzzle", "user"};
constexpr uint32_t kProjectColours[] = {0,        0xe8e8e8, 0xf9452c, 0xf2a93b,
                                        0x5aa9e6, 0xb38cf0, 0xf07ab8};  // 0: none

// Wraps an action that needs just the window into a pointer listener. The event is stopped so that
// a click on a button inside a row doesn't also count as a click on the row, which would select
// the thread or fold the project. The notify comes after the action, so that what it changed gets
// drawn.
auto listen_to(Cx& cx, std::function<void(MainWindow&)> act) {
    return cx.listen([act = std::move(act)](MainWindow& window, Cx& now, ui::PointerEvent& event) {
        event.stop();
        act(window);
        now.notify();
    });
}

// A thread that app.threads doesn't hold counts as not running; the lookup by find adds no entry
// for it.
bool is_running(const App& app, std::string_view id) {
    auto found = app.threads.find(std::string(id));
    return found != app.threads.end() && found->second.running;
}

// It asked something, and works on when it has an answer.
bool is_asking(const App& app, std::string_view id) {
    auto found = app.threads.find(std::string(id));
    return found != app.threads.end() && found->second.pending_permission();
}

// An untitled thread gets its name in the interface's language here, at drawing time. fits looks
// at the stored title instead, so a search for "new task" doesn't find it by this name.
std::string title_of(const SidebarThread& thread) {
    return thread.title.empty() ? translate("New task") : thread.title;
}

// The query in the form that fits expects: trimmed and in lower case. It is empty while the search
// is closed, even if the field still holds text, and an empty query means the ordinary list for
// the callers.
std::string searched(const MainWindow& window) {
    const auto& sidebar = window.memory.of<SidebarMemory>();
    return sidebar.searching ? lower_letters(trim(sidebar.search->text())) : "";
}

// Decides whether a top-level thread gets a row. The query must be in lower case already, since
// just the other side of each comparison is lowered here.
bool fits(const MainWindow& window, const SidebarThread& thread, std::string_view query) {
    // Without a query the list is either the archived threads or the others, never a mix. With a
    // query this test is skipped, so a search finds archived threads as well.
    if (query.empty())
        return window.app.archived_threads.contains(thread.id) ==
               window.memory.of<SidebarMemory>().show_archived;
    // A hit is in the title or in the conversation; say_that holds the ids of threads found the
    // second way.
    auto matches = [&](const SidebarThread& each) {
        return lower_letters(each.title).contains(query) ||
               window.memory.of<SidebarMemory>().say_that.contains(each.id);
    };
    // One matching child is enough to bring in its parent, because children are drawn below the
    // parent's row. A child is also found by its agent's name.
    return matches(thread) || std::ranges::any_of(thread.children, [&](const SidebarThread& child) {
               return matches(child) || lower_letters(child.agent).contains(query);
           });
}

// As they stand below their project: the pinned ones first.
std::vector<const SidebarThread*> shown_threads(const MainWindow& window, const SidebarProject& project,
                                                std::string_view query) {
    // These point into project.threads, so they hold just as long as that vector isn't changed.
    // That is enough for building one frame.
    std::vector<const SidebarThread*> shown;
    for (const SidebarThread& thread : project.threads)
        if (fits(window, thread, query)) shown.push_back(&thread);
    // The stable partition keeps the given order within both groups: a, b, c, d with c pinned
    // becomes c, a, b, d. The archived view keeps the plain order, as archived rows carry no pin.
    if (!window.memory.of<SidebarMemory>().show_archived)
        std::ranges::stable_partition(shown, [&](const SidebarThread* thread) {
            return window.app.pinned_threads.contains(thread->id);
        });
    return shown;
}

Element spinner(std::string name, float size, const Theme& theme) {
    return ui::pulse(
        ui::row().size(size, size).rigid().centred().child(ui::icon("loading", size, theme.text_muted)),
        std::move(name), 0.35f, 0.9f);
}

// A menu at the place where it was asked for.
Element context_menu(MainWindow& window, Cx& cx, std::string id, std::vector<Element> rows) {
    // The overlay goes to menu_at, which the press that asked for the menu has set. A press
    // outside also ends a renaming; if that were left set, row_menu_is_open would go on answering
    // no for menus opened later.
    Element menu = ui::popover_surface(cx.theme())
                       .id(id)
                       .width(204)
                       .on_press_outside(cx.listen([](MainWindow& in, Cx& now) {
                           in.open_menu.clear();
                           in.memory.of<SidebarMemory>().renaming.clear();
                           now.notify();
                       }))
                       .all(rows)
                       .overlay({.of = ui::Overlay::top_left,
                                 .own = ui::Overlay::top_left,
                                 .shift = window.memory.of<SidebarMemory>().menu_at,
                                 .priority = 2,
                                 .over_window = true});
    return ui::fade_in(std::move(menu), id + "-in", -4);
}

// What stands where, so far as a menu beside a row depends on it.
size_t arrangement(const MainWindow& window) {
    // Folds the scroll offset and the ids into one number, which close_lost_menu compares from
    // frame to frame. Titles, running states and children are left out, so a menu stays open while
    // those change.
    const App& app = window.app;
    size_t all = std::hash<float>()(window.memory.of<SidebarMemory>().scroll.offset().y);
    // Multiplying before adding makes the order count: the same two threads swapped give a
    // different number in practice. Overflow just wraps, as size_t is unsigned.
    auto add = [&](const std::string& id) { all = all * 31 + std::hash<std::string>()(id); };
    for (const SidebarProject& project : app.projects) {
        add(project.path);
        for (const SidebarThread& thread : project.threads) add(thread.id);
    }
    add(app.current_thread_id);
    // Sizes are enough to notice one thread being pinned or archived or one project being folded,
    // which moves rows without changing the ids above.
    return all + app.pinned_threads.size() + app.archived_threads.size() + app.collapsed_projects.size();
}

// Closes a row's menu when the list has moved under it, as the menu stands at a fixed point and
// would then seem to belong to another row. Has to run once per frame before the rows are built,
// since it compares with what the last frame left in menu_of and menu_list.
void close_lost_menu(MainWindow& window) {
    SidebarMemory& sidebar = window.memory.of<SidebarMemory>();
    const std::string open = row_menu_is_open(window) ? window.open_menu : "";
    // The hash is worked out just while a row's menu is open; otherwise 0 stands in for it.
    const size_t list = open.empty() ? 0 : arrangement(window);
    // Another menu, or none, since the last frame: note the new one with its arrangement. The
    // first click on "Delete" is forgotten here, so a menu doesn't open with the question left
    // over from an earlier one.
    if (open != sidebar.menu_of) {
        sidebar.menu_of = open, sidebar.menu_list = list;
        sidebar.menu_deletes = false;
    } else if (list != sidebar.menu_list) {
        // The same menu over a changed arrangement, for example after scrolling or when a new
        // thread pushed the rows down.
        window.open_menu.clear();
        sidebar.menu_of.clear();
    }
}

// For on_press of a row. The key must be the one that the row compares with open_menu when it is
// built, or no menu appears.
auto open_menu_here(Cx& cx, std::string key) {
    return cx.listen([key = std::move(key)](MainWindow& window, Cx& now, ui::PointerEvent& event) {
        // Other buttons pass on untouched, so that the row's ordinary click still works.
        if (event.button != ui::PointerEvent::right) return;
        event.stop();
        window.open_menu = key;
        window.memory.of<SidebarMemory>().menu_at = event.at;
        now.notify();
    });
}

// Builds the elements for one frame. It keeps references to the window and its parts and is gone
// once build returns, so the listeners capture copies of ids and paths, never the List itself.
class List {
public:
    List(MainWindow& window, Cx& cx)
        : window_(window),
          app_(window.app),
          sidebar_(window.memory.of<SidebarMemory>()),
          cx_(cx),
          theme_(cx.theme()),
          query_(searched(window)) {}

    // Adds the projects in the order of app.projects, then at most one closing row: the way to or
    // from the archive, or the word that a search found nothing.
    Element build() {
        Element all = ui::column().padding(ui::Edges{0, 0, 0, 16}).gap(1);
        for (const SidebarProject& project : app_.projects) add_project(all, project);
        const size_t archived = app_.archived_threads.size();
        // The switch also stays while the archived view is on and nothing is archived any more;
        // otherwise unarchiving the last thread would leave no way back. In a search, add_project
        // leaves out projects without hits, so having no children means that nothing was found.
        if (query_.empty() && (archived > 0 || sidebar_.show_archived))
            all.add(archive_switch(archived));
        else if (!query_.empty() && all.children.empty())
            all.add(ui::row()
                        .padding(8, 6)
                        .text_size(12.5f)
                        .colour(theme_.text_faint)
                        .child(ui::text(translate("No tasks found"))));
        return all;
    }

private:
    void add_project(Element& all, const SidebarProject& project) {
        const std::vector<const SidebarThread*> shown = shown_threads(window_, project, query_);
        // A project without matching rows vanishes from a search and from the archived view. In
        // the ordinary list it keeps its row, so that a new task can still be started there.
        if (shown.empty() && (!query_.empty() || sidebar_.show_archived)) return;
        // A search looks past the folding, or its hits would stay hidden. The folded set is keyed
        // by project_key, while whole_projects below takes the plain path.
        const bool folded = query_.empty() && app_.collapsed_projects.contains(project_key(project.path));
        all.add(project_row(project, folded));
        if (folded) return;
        // With 7 threads the first frame shows 5 and "Show more"; after the click whole is true
        // and all 7 appear. With 300 the limit is 255, and no further row is offered.
        const bool whole = !query_.empty() || sidebar_.whole_projects.contains(project.path);
        const size_t most = whole ? kMostShown : kShownAtFirst;
        for (size_t i = 0; i < std::min(shown.size(), most); ++i) add_thread(all, *shown[i]);
        if (!whole && shown.size() > most)
            all.add(quiet_row("more-" + project.path, translate("Show more"),
                              [path = project.path](MainWindow& in) {
                                  in.memory.of<SidebarMemory>().whole_projects.insert(path);
                              }));
    }

    // A faint row of text with an action. Its left padding of 33 is the one that add_thread uses,
    // which puts "Show more" in line with the threads above it.
    Element quiet_row(std::string id, std::string label, std::function<void(MainWindow&)> act) {
        return ui::row()
            .id(std::move(id))
            .height(28)
            .padding(ui::Edges{33, 0, 10, 0})
            .align(ui::Align::center)
            .radius(9)
            .cursor(ui::Cursor::hand)
            .text_size(12.5f)
            .colour(theme_.text_faint)
            .hover({.fill = theme_.tint_faint, .text = theme_.text_soft})
            .on_click(listen_to(cx_, std::move(act)))
            .child(ui::text(std::move(label)).ellipsis());
    }

    // One row for both directions: it reads "Back to tasks" in the archived view and "Archived
    // (3)" with three archived threads outside it. The click flips show_archived, which fits reads
    // in the next frame.
    Element archive_switch(size_t archived) {
        const bool back = sidebar_.show_archived || archived == 0;
        std::string label = back ? translate("Back to tasks")
                                 : translate("Archived ({n})", {{"n", std::to_string(archived)}});
        Element line = quiet_row("show-archived", std::move(label), [](MainWindow& in) {
                           in.memory.of<SidebarMemory>().show_archived =
                               !in.memory.of<SidebarMemory>().show_archived;
                       }).margin(ui::Edges{0, 10, 0, 0});
        // quiet_row indents for a place below a project. This row stands at the list's own edge,
        // so the padding shrinks to make room for an icon, which has to be inserted in front
        // because the text is already a child.
        line.style.padding.left = 9;
        line.style.column_gap = 10;
        line.children.insert(line.children.begin(), ui::icon(back ? "arrow-left" : "archive", 14.5f));
        return line;
    }

    // A small button at the end of a project's row. The group is the row's, so hovering anywhere
    // on the row brings the button out, and stays keeps it visible without the pointer.
    Element header_button(std::string id, std::string_view icon, const std::string& group, bool stays,
                          std::function<void(MainWindow&)> act) {
        Element button = ui::icon_button(id, icon, 15.5f, theme_).size(22, 22).radius(7);
        if (!stays) {
            button.look.visible = false;
            button = std::move(button).group_hover(group, {.visible = true});
        }
        return std::move(button).on_click(listen_to(cx_, std::move(act)));
    }

    Element project_row(const SidebarProject& project, bool folded) {
        // Just path is a reference here; group and menu are strings of their own. The menu key has
        // to begin with "style:", as row_menu_is_open looks for that.
        const std::string &path = project.path, group = "proj-" + path, menu = "style:" + path;
        const bool open = window_.open_menu == menu;
        const background::ProjectStyle style = window_.store->project_style(path);
        // A chosen icon wins over the folder pair, so such a project's icon doesn't tell whether
        // it is folded. The view points into style, which must outlive its use below.
        const std::string_view icon = !style.icon.empty() ? std::string_view(style.icon)
                                      : folded            ? "folder"
                                                          : "folder-open";
        // A click folds or unfolds, a right press opens the menu. Colour 0 means none chosen and
        // falls back to the muted text colour; a project that is gone has a fainter name.
        Element row =
            ui::row()
                .id("p-" + path)
                .group(group)
                .height(30)
                .rigid()
                .margin(ui::Edges{0, 6, 0, 0})
                .padding(ui::Edges{8, 0, 4, 0})
                .gap(9)
                .align(ui::Align::center)
                .radius(9)
                .cursor(ui::Cursor::hand)
                .hover({.fill = theme_.tint_faint})
                .on_click(listen_to(cx_, [path](MainWindow& in) { toggle_project_collapsed(in.app, path); }))
                .on_press(open_menu_here(cx_, menu))
                .child(ui::icon(icon, 16, style.colour ? ui::rgb(style.colour) : theme_.text_muted))
                .child(ui::text(project.name)
                           .ellipsis()
                           .fill_rest()
                           .text_size(13)
                           .weight(ui::Weight::medium)
                           .colour(project.gone ? theme_.text_faint : theme_.text_soft));
        // The button stays visible while its menu is open, as the pointer then leaves the row. The
        // press comes before the click and sets the place: at (200, 100) the menu's corner goes to
        // (192, 114). Stopping the press keeps it from the row's own press listener.
        row.add(header_button("ps-" + path, "more", group, open, [menu](MainWindow& in) {
                    in.open_menu = in.open_menu == menu ? "" : menu;
                }).on_press(cx_.listen([](MainWindow& in, Cx&, ui::PointerEvent& event) {
            event.stop();
            in.memory.of<SidebarMemory>().menu_at = {event.at.x - 8, event.at.y + 14};
        })));
        // A project that is gone offers no new task. For the others the project is remembered and
        // made the working folder before the page for the new task opens.
        if (!project.gone)
            row.add(header_button("pn-" + path, "plus", group, false, [path](MainWindow& in) {
                remember_project(*in.store, path);
                in.app.working_folder = path;
                open_new_task(in.app);
            }));
        // The menu is a child of the row but is laid over the window, so it takes its place from
        // menu_at and not from the row's end.
        if (open) row.add(project_menu(project));
        return row;
    }

    // Has two forms under the same open_menu key: the choices, or the name field with "Save" while
    // renaming holds this project's path.
    Element project_menu(const SidebarProject& project) {
        const std::string& path = project.path;
        std::vector<Element> rows;
        if (sidebar_.renaming == path) {
            rows.push_back(ui::text_field_box(ui::text_input(sidebar_.name, cx_), theme_).height(32));
            rows.push_back(ui::row()
                               .padding(4)
                               .justify(ui::Justify::end)
                               .child(ui::text_button("pm-save", translate("Save"), true, theme_)
                                          .height(26)
                                          .on_click(listen_to(cx_, save_project_name))));
            return context_menu(window_, cx_, "project-menu", std::move(rows));
        }
        const background::ProjectStyle style = window_.store->project_style(path);
        rows.push_back(icon_choices(path, style));
        rows.push_back(colour_choices(path, style));
        // Goes through cx_.listen because it needs the Cx to reach the window and focus the field.
        // open_menu is left alone, so the next frame builds this menu again, now with the field,
        // which has been filled with the present name.
        rows.push_back(menu_item("pm-rename", "edit", "Rename"_t, theme_)
                           .on_click(cx_.listen([path](MainWindow& in, Cx& now) {
                               in.memory.of<SidebarMemory>().renaming = path;
                               in.memory.of<SidebarMemory>().name.cell().value.set_text(
                                   project_display_name(*in.store, path));
                               if (auto on = now.window())
                                   on->focus(in.memory.of<SidebarMemory>().name->focus);
                               now.notify();
                           })));
        const bool pinned = style.pinned;
        add_item(rows, "pm-pin", pinned ? "pin-off" : "pin", pinned ? "Unpin"_t : "Pin to top"_t,
                 [path](MainWindow& in) { toggle_project_pinned(in.app, path); });
        // Takes in the project's top-level threads, also those behind "Show more", but not the
        // running ones, which go on. The ids are copied into the listener, and with none left the
        // entry isn't offered.
        std::vector<std::string> idle;
        for (const SidebarThread& thread : project.threads)
            if (!app_.archived_threads.contains(thread.id) && !is_running(app_, thread.id))
                idle.push_back(thread.id);
        if (!idle.empty())
            add_item(rows, "pm-archive", "archive", "Archive chats"_t,
                     [idle](MainWindow& in) { archive_threads(in.app, idle); });
        add_item(rows, "pm-hide", "trash", "Remove from sidebar"_t,
                 [path](MainWindow& in) { remove_project(in.app, path); });
        return context_menu(window_, cx_, "project-menu", std::move(rows));
    }

    // They keep the menu open: one looks at what comes of it.
    Element icon_choices(const std::string& path, const background::ProjectStyle& style) {
        Element all = ui::row().wrap().gap(1).padding(ui::Edges{0, 0, 0, 4});
        for (std::string_view name : kProjectIcons) {
            // An empty icon marks the first choice as chosen. Picking "folder" stores the empty
            // string again, which gives project_row back its open and closed folders.
            const bool chosen = style.icon == name || (style.icon.empty() && name == kProjectIcons[0]);
            all.add(ui::row()
                        .id("pi", name)
                        .size(30, 30)
                        .centred()
                        .radius(8)
                        .cursor(ui::Cursor::hand)
                        .fill(chosen ? theme_.tint_soft : ui::Colour{})
                        .hover({.fill = chosen ? theme_.tint_soft : theme_.tint_faint})
                        .on_click(listen_to(cx_,
                                            [path, name](MainWindow& in) {
                                                // The listener can keep name as a view, since it
                                                // points at a literal in kProjectIcons that lasts as
                                                // long as the program.
                                                change_project_style(in.app, path, [name](auto& now) {
                                                    now.icon = name == kProjectIcons[0] ? "" : name;
                                                });
                                            }))
                        .child(ui::icon(name, 17, chosen ? theme_.text : theme_.text_muted)));
        }
        return all;
    }

    Element colour_choices(const std::string& path, const background::ProjectStyle& style) {
        Element all = ui::row().gap(6).padding(ui::Edges{6, 2, 6, 8});
        // Each choice is a 20 wide disc with a padding of 3, so the inner disc is 14 wide and the
        // outer one shows as a ring around the chosen colour. The 0 is drawn in the muted text
        // colour, as project_row draws it.
        for (uint32_t colour : kProjectColours)
            all.add(ui::row()
                        .id("pc", std::to_string(colour))
                        .size(20, 20)
                        .rigid()
                        .padding(3)
                        .radius(ui::kRound)
                        .cursor(ui::Cursor::hand)
                        .fill(style.colour == colour ? theme_.tint_strong : ui::Colour{})
                        .hover({.fill = theme_.tint_soft})
                        .on_click(listen_to(cx_,
                                            [path, colour](MainWindow& in) {
                                                change_project_style(in.app, path, [colour](auto& now) {
                                                    now.colour = colour;
                                                });
                                            }))
                        .child(ui::row()
                                   .full()
                                   .radius(ui::kRound)
                                   .fill(colour ? ui::rgb(colour) : theme_.text_muted)));
        return all;
    }

    // A row that closes the menu.
    void add_item(std::vector<Element>& rows, std::string id, std::string_view icon, Phrase label,
                  std::function<void(MainWindow&)> act) {
        rows.push_back(menu_item(std::move(id), icon, label, theme_)
                           .on_click(listen_to(cx_, [act = std::move(act)](MainWindow& in) {
                               // Cleared before the action runs, so that whatever the action
                               // itself puts into open_menu stands.
                               in.open_menu.clear();
                               act(in);
                           })));
    }

    // The menu of a top-level thread. The id is a reference into the thread, and the listeners
    // copy it because they run after this frame was built.
    Element thread_menu(const SidebarThread& thread, bool archived, bool pinned) {
        std::vector<Element> rows;
        const std::string& id = thread.id;
        // Pinning and forking aren't offered for an archived thread; it has to be unarchived
        // first.
        if (!archived) {
            add_item(rows, "tm-pin", pinned ? "pin-off" : "pin", pinned ? "Unpin"_t : "Pin to top"_t,
                     [id](MainWindow& in) { toggle_thread_pinned(in.app, id); });
            add_item(rows, "tm-fork", "fork", "Fork"_t, [id](MainWindow& in) { fork_thread(in.app, id); });
        }
        add_item(rows, "tm-archive", "archive", archived ? "Unarchive"_t : "Archive"_t,
                 [id](MainWindow& in) { toggle_thread_archived(in.app, id); });
        // Deleting takes two clicks. The first sets menu_deletes and leaves the menu open, so the
        // next frame shows "Delete?" in the same place; this one closes the menu and deletes.
        // close_lost_menu resets the flag when another menu opens.
        if (sidebar_.menu_deletes)
            add_item(rows, "tm-delete", "trash", "Delete?"_t,
                     [id](MainWindow& in) { delete_thread(in.app, id); });
        else
            rows.push_back(menu_item("tm-delete", "trash", "Delete"_t, theme_)
                               .on_click(listen_to(cx_, [](MainWindow& in) {
                                   in.memory.of<SidebarMemory>().menu_deletes = true;
                               })));
        // Turns the entry red by taking the last row, so "Delete" has to remain the last one
        // added.
        if (sidebar_.menu_deletes)
            rows.back() = std::move(rows.back())
                              .once()
                              .colour(theme_.red)
                              .fill(theme_.red.faded(0.14f))
                              .hover({.fill = theme_.red.faded(0.22f)});
        return context_menu(window_, cx_, "thread-ctx-menu", std::move(rows));
    }

    // One of the small buttons that take the place of a row's age or state while the pointer is on
    // it.
    Element thread_button(std::string id, std::string_view icon, std::function<void(MainWindow&)> act) {
        return ui::row()
            .id(std::move(id))
            .size(20, 20)
            .rigid()
            .centred()
            .radius(6)
            .cursor(ui::Cursor::hand)
            .hover({.fill = theme_.tint_soft, .text = theme_.text})
            .colour(theme_.text_faint)
            .once()
            .on_click(listen_to(cx_, std::move(act)))
            .child(ui::icon(icon, 14));
    }

    // The first click asks, the second deletes.
    Element delete_button(const std::string& id, bool armed) {
        // The question is kept in open_menu as "del:" and the id, so asking for one thread takes
        // it back for another and closes an open menu. row_menu_is_open knows this key too, which
        // is why scrolling also takes the question back.
        Element button = ui::row()
                             .id("td-" + id)
                             .height(22)
                             .rigid()
                             .centred()
                             .radius(6)
                             .cursor(ui::Cursor::hand)
                             .once()
                             .on_click(listen_to(cx_, [id, armed](MainWindow& in) {
                                 in.open_menu = armed ? "" : "del:" + id;
                                 if (armed) delete_thread(in.app, id);
                             }));
        if (!armed)
            return std::move(button)
                .padding(4, 0)
                .hover({.fill = theme_.tint_soft, .text = theme_.text})
                .colour(theme_.text_faint)
                .child(ui::icon("trash", 14));
        return std::move(button)
            .padding(7, 0)
            .fill(theme_.red.faded(0.14f))
            .hover({.fill = theme_.red.faded(0.22f)})
            .colour(theme_.red)
            .text_size(11.5f)
            .weight(ui::Weight::medium)
            .child(ui::text(translate("Delete?")));
    }

    // Adds a thread's row and then, unless folded, a row for each of its children. Both become
    // direct children of the list, so the indentation alone shows what belongs together.
    void add_thread(Element& all, const SidebarThread& thread) {
        const std::string& id = thread.id;
        // current_thread_id alone isn't enough: on another kind of page no thread is marked.
        const bool selected = app_.page_over.kind == Page::Kind::task && app_.current_thread_id == id;
        const bool archived = app_.archived_threads.contains(id),
                   pinned = !archived && app_.pinned_threads.contains(id);
        const bool armed = window_.open_menu == "del:" + id;
        // The click listener holds a copy of the whole thread, as the projects may have been
        // loaded anew by the time it runs.
        Element row =
            ui::row()
                .id("t-" + id)
                .height(30)
                .rigid()
                .padding(ui::Edges{33, 0, 8, 0})
                .gap(6)
                .align(ui::Align::center)
                .radius(9)
                .fill(selected ? theme_.tint_soft : ui::Colour{})
                .hover({.fill = selected ? theme_.tint_soft : theme_.tint_faint})
                .cursor(ui::Cursor::hand)
                .on_click(listen_to(cx_, [thread](MainWindow& in) { select_thread(in.app, thread); }))
                .on_press(open_menu_here(cx_, "thread:" + id))
                .tooltip(title_of(thread))
                .on_hover(cx_.listen([id](MainWindow& in, Cx& now, bool inside) {
                    // Leaving clears the field just if it still names this row. When the pointer
                    // goes from A to B and B's entering is told first, hovered is already B, and
                    // A's leaving must not wipe it.
                    if (inside)
                        in.memory.of<SidebarMemory>().hovered = id;
                    else if (in.memory.of<SidebarMemory>().hovered == id)
                        in.memory.of<SidebarMemory>().hovered.clear();
                    now.notify();
                }));
        if (pinned) row.add(ui::icon("pin", 11.5f, theme_.text_faint));
        // A branch icon marks a thread whose folder is a live worktree, green once that is merged.
        if (const auto* worktree = find_live_worktree(app_.worktrees.records, thread.folder))
            row.add(ui::icon("branch", 12,
                             worktree->merged ? theme_.green()
                             : selected       ? theme_.text_soft
                                              : theme_.text_faint));
        row.add(ui::text(title_of(thread))
                    .ellipsis()
                    .fill_rest()
                    .text_size(13)
                    .colour(selected ? theme_.text : theme_.text_muted));
        // As with projects, a search ignores the folding, since the hit may be in a child.
        const bool folded = query_.empty() && sidebar_.folded_threads.contains(id);
        if (!thread.children.empty()) row.add(child_count(thread, folded));
        // One thing at a time stands at the row's end, by rank: buttons, question, spinner, unread
        // dot, age. Asking comes before running because a thread may be both, and the question is
        // what needs the user. An armed row keeps its buttons after the pointer has left, so that
        // "Delete?" stays to be clicked.
        if (sidebar_.hovered == id || armed) {
            if (!archived)
                row.add(thread_button("tf-" + id, "fork", [id](MainWindow& in) { fork_thread(in.app, id); }));
            row.add(thread_button("ta-" + id, "archive",
                                  [id](MainWindow& in) { toggle_thread_archived(in.app, id); }));
            row.add(delete_button(id, armed));
        } else if (is_asking(app_, id)) {
            row.add(ui::icon("help", 14, theme_.accent));
        } else if (is_running(app_, id)) {
            row.add(spinner("sp-" + id, 13, theme_));
        } else if (app_.unread_threads.contains(id)) {
            row.add(ui::row()
                        .size(7, 7)
                        .rigid()
                        .radius(ui::kRound)
                        .fill(theme_.text)
                        .margin(ui::Edges{0, 0, 4, 0}));
        } else {
            row.add(
                ui::text(relative_age(thread.updated_ms)).text_size(11.5f).colour(theme_.text_faint).rigid());
        }
        if (window_.open_menu == "thread:" + id) row.add(thread_menu(thread, archived, pinned));
        all.add(std::move(row));
        if (folded) return;
        for (const SidebarThread& child : thread.children) all.add(child_row(child));
    }

    // The number of children with an arrow, which folds them. During a search the arrow points
    // down whatever was folded, as folded is false then.
    Element child_count(const SidebarThread& thread, bool folded) {
        return ui::row()
            .id("ts-" + thread.id)
            .height(20)
            .rigid()
            .padding(4, 0)
            .gap(3)
            .centred()
            .radius(6)
            .cursor(ui::Cursor::hand)
            .text_size(11.5f)
            .weight(ui::Weight::medium)
            .colour(theme_.text_faint)
            .hover({.fill = theme_.tint_faint, .text = theme_.text})
            .on_click(listen_to(cx_,
                                [id = thread.id](MainWindow& in) {
                                    // erase returns how many it removed: 1 means the thread was
                                    // folded and is now open, 0 means it wasn't and gets folded.
                                    if (in.memory.of<SidebarMemory>().folded_threads.erase(id) == 0)
                                        in.memory.of<SidebarMemory>().folded_threads.insert(id);
                                }))
            .child(ui::icon(folded ? "chevron-right" : "chevron-down", 9))
            .child(ui::text(std::to_string(thread.children.size())));
    }

    // A child's row has no menu and no buttons; it can be selected, and it shows a spinner while
    // it runs.
    Element child_row(const SidebarThread& child) {
        const bool selected = app_.page_over.kind == Page::Kind::task && app_.current_thread_id == child.id;
        // The agent's name goes first, and the title follows if it says more. Agent "Explore" with
        // the title "explore" gives "Explore", with "Find tests" it gives "Explore · Find tests";
        // without an agent the title stands alone.
        std::string label = child.agent.empty() ? title_of(child)
                            : child.title.empty() || lower_letters(child.title) == lower_letters(child.agent)
                                ? child.agent
                                : child.agent + " · " + child.title;
        // The tooltip takes the label before the last child moves it away, so these two can't
        // change places.
        Element row = ui::row()
                          .id("st-" + child.id)
                          .height(26)
                          .rigid()
                          .padding(ui::Edges{36, 0, 10, 0})
                          .gap(6)
                          .align(ui::Align::center)
                          .radius(8)
                          .fill(selected ? theme_.tint_soft : ui::Colour{})
                          .hover({.fill = selected ? theme_.tint_soft : theme_.tint_faint})
                          .cursor(ui::Cursor::hand)
                          .text_size(12)
                          .colour(selected ? theme_.text : theme_.text_muted)
                          .on_click(listen_to(cx_, [child](MainWindow& in) { select_thread(in.app, child); }))
                          .tooltip(label)
                          .child(ui::text("↳").colour(theme_.text_faint).rigid())
                          .child(ui::text(std::move(label)).ellipsis().fill_rest());
        if (is_running(app_, child.id)) row.add(spinner("sp-" + child.id, 11.5f, theme_));
        return row;
    }

    MainWindow& window_;
    // Const, like the memory below: building just reads them, and changes are left to the
    // listeners, which get the window anew.
    const App& app_;
    const SidebarMemory& sidebar_;
    Cx& cx_;
    const Theme& theme_;
    // Worked out once, so that all rows of a frame are judged by the same query.
    const std::string query_;
};

}  // namespace

// Gives the looks and the label; what a click does is added by the caller, as the entries differ
// in whether they close the menu.
Element menu_item(std::string id, std::string_view icon, Phrase label, const Theme& theme) {
    return ui::row()
        .id(std::move(id))
        .height(30)
        .padding(8, 0)
        .gap(9)
        .align(ui::Align::center)
        .radius(8)
        .cursor(ui::Cursor::hand)
        .text_size(13)
        .colour(theme.text_soft)
        .hover({.fill = theme.tint_faint, .text = theme.text})
        .child(ui::icon(icon, 15.5f))
        .child(ui::text(translate(label)));
}

// Ends the form that project_menu shows. renaming holds the path of the project, so it can be
// cleared just after rename_project has used it. The reload comes last, so that the list picks up
// the new name.
void save_project_name(MainWindow& window) {
    rename_project(*window.store, window.memory.of<SidebarMemory>().renaming,
                   window.memory.of<SidebarMemory>().name->text());
    window.memory.of<SidebarMemory>().renaming.clear();
    window.open_menu.clear();
    reload_projects(window.app);
}

// Answers no while a name is being written, although open_menu still holds the "style:" key. That
// way close_lost_menu doesn't take the field away when the list changes during the typing.
bool row_menu_is_open(const MainWindow& window) {
    const std::string& open = window.open_menu;
    return window.memory.of<SidebarMemory>().renaming.empty() &&
           (open.starts_with("thread:") || open.starts_with("style:") || open.starts_with("del:"));
}

// Goes through the same query and order as the list, so a search gives the thread of its top row.
// Folded projects are not skipped when the query is empty. The result is null if nothing fits, and
// otherwise points into app.projects, so it mustn't be kept past a change there.
const SidebarThread* first_found_thread(const MainWindow& window) {
    const std::string query = searched(window);
    for (const SidebarProject& project : window.app.projects)
        if (const auto shown = shown_threads(window, project, query); !shown.empty()) return shown[0];
    return nullptr;
}

Element thread_list(MainWindow& window, Cx& cx) {
    // Comes first because the rows read open_menu as they are built; afterwards, a lost menu would
    // be drawn for one more frame.
    close_lost_menu(window);
    return List(window, cx).build();
}

}  // namespace zelk::app
