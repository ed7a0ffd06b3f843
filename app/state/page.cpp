/*
 * Decides what the main area shows and keeps the back and forward lists. A page is noted as left
 * before go_to() changes what is shown, since shown_page() derives it from the current state.
 * Steps through the lists use the same go_to(), and move the page left behind to the opposite
 * list.
 */
#include "app/state/page.h"

#include <utility>

#include "app/state/backstage.h"
#include "app/state/project_list.h"
#include "app/state/threads.h"
#include "app/state/transcript.h"

namespace zelk::app {
namespace {

constexpr size_t kMostPages = 60;

void go_to(App& app, const Page& page) {
    // While this is set, note_page_left() returns at once, so selecting or opening a task in here
    // can't add a history entry or clear the forward list.
    app.backstage->navigating = true;
    app.page_over = {};
    if (page.kind != Page::Kind::task) {
        if (page.kind == Page::Kind::settings) app.backstage->settings_page = page.part;
        app.page_over = page;
    } else if (!page.part.empty() && find_sidebar_thread(app, page.part)) {
        select_thread(app, page.part);
    } else {
        open_new_task(app);  // also where a task is gone
    }
    app.backstage->navigating = false;
}

// The last page of one list that isn't this one; where we are goes to the other list.
bool go_along(App& app, std::vector<Page>& from, std::vector<Page>& to) {
    // Entries equal to the shown page are dropped so that a step is visible: with A, B in `from`
    // and B shown, it leads to A.
    const Page here = shown_page(app);
    while (!from.empty() && from.back() == here) from.pop_back();
    if (from.empty()) return false;
    Page there = std::move(from.back());
    from.pop_back();
    to.push_back(here);
    go_to(app, there);
    return true;
}

}  // namespace

Page shown_page(const App& app) {
    if (app.page_over.kind != Page::Kind::task) return app.page_over;
    const ThreadState* thread = current_thread(app);
    if (thread && has_begun(*thread)) return {Page::Kind::task, thread->id};
    // A task that hasn't begun has no id worth returning to; go_to() opens a new task for this
    // empty page.
    return {};
}

void note_page_left(App& app) {
    if (app.backstage->navigating) return;
    Page here = shown_page(app);
    if (app.back_history.empty() || app.back_history.back() != here)
        app.back_history.push_back(std::move(here));
    if (app.back_history.size() > kMostPages) app.back_history.erase(app.back_history.begin());
    app.forward_history.clear();
}

void show_page(App& app, Page page) {
    note_page_left(app);
    go_to(app, page);
}

void show_settings(App& app) { show_page(app, {Page::Kind::settings, app.backstage->settings_page}); }

void show_task_again(App& app) {
    if (app.page_over.kind != Page::Kind::task) note_page_left(app);
    app.page_over = {};
    app.focus_composer = true;
}

void navigate_back(App& app) {
    // With no history left, a page lying over the task is closed instead, and kept for going
    // forward.
    if (go_along(app, app.back_history, app.forward_history) || app.page_over.kind == Page::Kind::task)
        return;
    app.forward_history.push_back(shown_page(app));
    app.page_over = {};
}

void navigate_forward(App& app) { go_along(app, app.forward_history, app.back_history); }

bool can_go_back(const App& app) {
    return !app.back_history.empty() || app.page_over.kind != Page::Kind::task;
}

}  // namespace zelk::app
