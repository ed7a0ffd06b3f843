/*
 * Lays out the page of a task in which nothing was said yet: companion, greeting, composer,
 * notices, then either two ways to a first project or three ideas. What must outlast a redraw,
 * such as the greeting's turn, the place in the ideas and the scroll position, is in HomeMemory,
 * kept with the window. Clicks change that memory or the app's state and ask for a redraw, which
 * builds the page anew. The store may be null, and home_page leaves out the parts that need it.
 */
#include "app/chat/home.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "app/characters/sprite.h"
#include "app/chat/composer_view.h"
#include "app/chat/greeting.h"
#include "app/chat/heading.h"
#include "app/chat/placement.h"
#include "app/chat/rows.h"
#include "app/chat/starter_ideas.h"
#include "app/sidebar/sidebar_view.h"
#include "app/state/composer.h"
#include "app/state/projects.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

constexpr size_t kIdeas = 3;

// What the person said about themselves counts only while they let it be remembered.
bool may_remember(const background::AppStore& store) { return store.flag("memory_enabled"); }
std::string role_of(const background::AppStore& store) {
    return may_remember(store) ? store.text("profile_role") : "";
}

// Null when the folder is not among the projects. The pointer leads into app.projects, so use it
// before that list changes.
const SidebarProject* project_of(const App& app, std::string_view folder) {
    auto found = std::ranges::find(app.projects, folder, &SidebarProject::path);
    return found == app.projects.end() ? nullptr : &*found;
}

// One per window. A turn of 0 means that the page was not shown yet.
struct HomeMemory {
    unsigned turn = 0;        // goes on with each new task: another greeting
    size_t ideas_offset = 0;  // of the ideas…
    std::string ideas_of;     // …for this folder
    ui::Scroll scroll;
};

// Needs a store; home_page calls it only when there is one. With memory switched off just the turn
// is passed on, so the greeting names neither role, person nor project.
std::string greet(MainWindow& window) {
    GreetingFacts facts{.turn = window.memory.of<HomeMemory>().turn};
    const background::AppStore& store = *window.store;
    if (!may_remember(store)) return greeting(facts);
    facts.role = role_of(store);
    // Unix systems usually set USER, Windows sets USERNAME. With neither, the person stays empty
    // and the greeting does without.
    const char* account = std::getenv("USER");
    if (!account) account = std::getenv("USERNAME");
    if (account && store.flag("use_account_name")) facts.person = first_name(account);
    const SidebarProject* project = project_of(window.app, window.app.working_folder);
    // The home folder is left out even if it is a project, since its name says nothing about the
    // work. Both sides go through project_key so that like is compared with like.
    if (project && can_be_named(project->name) && project_key(project->path) != project_key(home_folder()))
        facts.project = project->name;
    return greeting(facts);
}

// Gathers what is known about the folder, lets starter_ideas put the ideas in order and cuts out
// the three whose turn it is. Needs a store.
std::vector<StarterIdea> ideas_to_show(MainWindow& window, const std::string& folder) {
    const App& app = window.app;
    auto& memory = window.memory.of<HomeMemory>();
    // exchange stores the new folder and hands back the old one, so a change of folder starts
    // again at the best ideas.
    if (std::exchange(memory.ideas_of, folder) != folder) memory.ideas_offset = 0;
    IdeaFacts facts{.project = project_display_name(*window.store, folder), .role = role_of(*window.store)};
    // The git state can still be that of another folder. Then its changes and project ideas are
    // left out rather than shown for the wrong project.
    if (app.git_folder == folder) {
        facts.changed = app.git.files;
        facts.for_kind = app.project_ideas;
    }
    if (const SidebarProject* project = project_of(app, folder)) {
        facts.known = true;
        // The first ten titles in the sidebar's order; archived threads do not count towards the
        // ten.
        for (const SidebarThread& thread : project->threads)
            if (!app.archived_threads.contains(thread.id) && facts.recent_titles.size() < 10)
                facts.recent_titles.push_back(thread.title);
    }
    std::vector<StarterIdea> ideas = starter_ideas(facts);
    // The offset grows without end and is brought into range here: of nine ideas, offset 3 starts
    // at the fourth and offset 9 at the first again. This relies on starter_ideas giving at least
    // three, as an empty list would divide by zero and a shorter one would be filled up with blank
    // cards.
    std::ranges::rotate(ideas, ideas.begin() + static_cast<ptrdiff_t>(memory.ideas_offset % ideas.size()));
    ideas.resize(kIdeas);
    return ideas;
}

// The card shows the idea's title, but a click offers its prompt. The handler holds its own copy
// of the prompt because the list of ideas is gone once the page is built.
Element suggestion_card(Cx& cx, const StarterIdea& idea, size_t i) {
    const Theme& theme = cx.theme();
    return ui::column()
        .id("greet-sugg", i)
        .basis(150)  // narrower ones would break words
        .grow(1)
        .height(80)
        .padding(14, 12)
        .radius(16)
        .border(1, theme.tint_faint)
        .cursor(ui::Cursor::hand)
        .text_size(12.5f, 18)
        .colour(theme.text_muted)
        .hover({.fill = theme.surface_low, .text = theme.text})
        .on_click(cx.listen([prompt = idea.prompt](MainWindow& in, Cx& now) {
            offer_composer_text(in.app, prompt);
            now.notify();
        }))
        .child(ui::text(idea.shown_title()).max_lines(3));
}

Element title(std::string words, bool low, const Theme& theme) {
    return heading_with_font_pair(std::move(words), theme.text, ui::Align::center)
        .text_size(low ? 28.f : 36.f, low ? 38.f : 50.f);
}

// For those who have no project yet.
Element project_card(Cx& cx, std::string id, std::string_view icon, Phrase name, Phrase about,
                     void (*ask)(Cx&)) {
    const Theme& theme = cx.theme();
    return ui::column()
        .id(std::move(id))
        .fill_rest()
        .padding(16)
        .radius(20)
        .fill(theme.surface)
        .hover({.fill = theme.surface_high})
        .cursor(ui::Cursor::hand)
        .on_click(cx.listen([ask](MainWindow&, Cx& now) { ask(now); }))
        .child(ui::icon(icon, 24, theme.text))
        .child(ui::text(translate(name))
                   .ellipsis()
                   .text_size(14.5f, 20)
                   .weight(ui::Weight::semibold)
                   .margin(ui::Edges{0, 14, 0, 0}))
        .child(ui::text(translate(about)).ellipsis().text_size(12.5f, 19).colour(theme.text_muted));
}

// The sprite starts with one animation and names the idle one to follow: "zelk-wave" then
// "zelk-idle", or "fur-ink+glasses-happy" then "fur-ink+glasses-idle". The glasses need both
// flags, and without a store the plain look is used.
Element zelk(MainWindow& window, Cx& cx, float size) {
    const bool glasses =
        window.store && window.store->flag("crew_pets") && window.store->flag("companion_glasses");
    const std::string look = glasses ? "fur-ink+glasses" : "zelk";
    return sprite({.id = "home-zelk",
                   .name = look + (glasses ? "-happy" : "-wave"),
                   .then = look + "-idle",
                   .size = size},
                  cx);
}

}  // namespace

bool shows_home(const App& app) {
    const ThreadState* thread = current_thread(app);
    // Without a thread the page is hidden only when both ids are set, that is, while a
    // conversation is being opened.
    if (!thread) return app.current_thread_id.empty() || app.opening_thread_id.empty();
    // A thread that is not loaded yet may turn out to have messages, so the page waits for it.
    return thread->loaded && !has_begun(*thread);
}

Element home_page(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<HomeMemory>();
    const Theme& theme = cx.theme();
    // Other words for each new task, the same ones as long as one looks at it.
    struct Visit {
        bool begun = false;
    };
    // Only the first drawing of a visit moves the turn on. The very first turn is 10 to 19, picked
    // by the clock: any of the ten greetings may come first, and 0 keeps its meaning of "not shown
    // yet". After 13 comes 14.
    if (!std::exchange(cx.state<Visit>("home-visit").begun, true))
        memory.turn = memory.turn ? memory.turn + 1 : 10 + static_cast<unsigned>(std::time(nullptr) % 10);
    const auto screen = cx.window();
    // In a window lower than 620 the companion is dropped and the title shrinks, which leaves room
    // for the composer. If the size is unknown, the page is laid out in full.
    const bool low = screen && screen->height() < 620;
    const std::string& folder = current_folder(window.app);
    // Also what keeps greet from being called without a store.
    const bool greets = window.store && window.store->flag("show_task_title");

    Element page = ui::column().width(ui::percent(100)).max_width(720).gap(22).rigid();
    if (!low) {
        const float size = window.app.projects.empty() ? 250 : 150;
        page.add(ui::row()
                     .justify(ui::Justify::center)
                     .margin(ui::Edges{0, 0, 0, -0.2f * size})  // there is air below its feet
                     .child(zelk(window, cx, size)));
    }
    if (greets)
        page.add(
            ui::row()
                .justify(ui::Justify::center)
                .child(title(window.app.projects.empty() ? translate("What shall we make?") : greet(window),
                             low, theme)));
    page.add(ui::column().gap(8).child(composer_view(window, cx)).when(window.store != nullptr, [&] {
        return placement_bar(window, cx);
    }));
    // A task can hold notices before anything is said. std::get throws on another kind of item, so
    // this depends on has_begun being true as soon as there is one, which keeps the page from
    // being shown.
    if (const ThreadState* thread = current_thread(std::as_const(window.app));
        thread && !thread->items.empty()) {
        Element notices = ui::column().gap(6).padding(14, 0);
        for (const TranscriptItem& item : thread->items)
            notices.add(notice_row(std::get<Notice>(item), theme));
        page.add(std::move(notices));
    }
    if (window.app.projects.empty()) {
        page.add(ui::row()
                     .gap(10)
                     .child(project_card(cx, "np-open", "folder-open", "Open project"_t,
                                         "Work on code you have"_t, ask_for_project))
                     .child(project_card(cx, "np-new", "folder-add", "New project"_t,
                                         "Start from an empty folder"_t, ask_for_new_project)));
    } else if (window.store && !folder.empty()) {
        const std::vector<StarterIdea> ideas = ideas_to_show(window, folder);
        Element cards = ui::row().wrap().gap(10);
        // The index goes into the card's id and tells the three apart.
        for (size_t i = 0; i < ideas.size(); ++i) cards.add(suggestion_card(cx, ideas[i], i));
        page.add(std::move(cards));
        page.add(ui::row()
                     .justify(ui::Justify::center)
                     .child(ui::row()
                                .id("more-ideas")
                                .gap(6)
                                .padding(10, 5)
                                .radius(ui::kRound)
                                .align(ui::Align::center)
                                .text_size(12.5f)
                                .colour(theme.text_faint)
                                .cursor(ui::Cursor::hand)
                                .hover({.fill = theme.tint_faint, .text = theme.text_soft})
                                .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                    // Moves on by as many ideas as are shown; the redraw then
                                    // picks the next three. The memory is looked up again at the
                                    // click instead of being captured.
                                    in.memory.of<HomeMemory>().ideas_offset += kIdeas;
                                    now.notify();
                                }))
                                .child(ui::icon("refresh", 12))
                                .child(ui::text(translate("More ideas")))));
    }
    Element all = ui::column()
                      .id("welcome-scroll")
                      .fill_rest()
                      .align(ui::Align::center)
                      .justify(ui::Justify::center)
                      .padding(28, 16)
                      .scroll_y(memory.scroll)
                      .child(std::move(page));
    // The turn is part of the key: redraws within a visit keep the same key, and a new visit gets
    // a fade of its own.
    return ui::fade_in(std::move(all), "welcome-in-" + std::to_string(memory.turn), 8);
}

}  // namespace zelk::app
