/*
 * Remembers where the window has been in two lists, back_history and forward_history, with the
 * latest place at the end of each. The present place is in neither by itself: it is worked out
 * from the app's state when needed. push_place has to run before that state changes, and it ends
 * the way forward. Going back or forward takes a place from one list, puts the present one on the
 * other and then shows the place taken.
 */
#include "app/state/history.h"

#include <utility>

#include "app/state/backstage.h"
#include "app/state/project_list.h"
#include "app/state/threads.h"

namespace zelk::app {
namespace {

constexpr size_t kMostPlaces = 60;

// Settings come before the thread that is open under them. A thread with neither items nor
// permissions counts as the welcome page, so empty tasks don't fill the history.
Place current_place(const App& app) {
    if (app.settings_page >= 0) return SettingsPlace{app.settings_page};
    const ThreadState* thread = current_thread(app);
    if (thread && (!thread->items.empty() || !thread->permissions.empty())) return ThreadPlace{thread->id};
    return WelcomePlace{};
}

void go_to(App& app, const Place& place) {
    // While this is set push_place returns at once. Without it, a push on the way to the place
    // would add an entry and clear the forward list.
    app.backstage->navigating = true;
    app.settings_page = -1;
    if (auto* settings = std::get_if<SettingsPlace>(&place))
        app.settings_page = settings->page;
    else if (auto* thread = std::get_if<ThreadPlace>(&place); thread && find_sidebar_thread(app, thread->id))
        select_thread(app, thread->id);
    else
        open_new_task(app);  // also where a thread is gone
    app.backstage->navigating = false;
}

// The last place of one list that isn't this one; where we are goes to the other list.
bool go_along(App& app, std::vector<Place>& from, std::vector<Place>& to) {
    // Taken before go_to changes it. With A, B in the list and B on show, B is dropped as no move
    // at all, A is shown and B goes to the other list.
    const Place here = current_place(app);
    while (!from.empty() && from.back() == here) from.pop_back();
    if (from.empty()) return false;
    Place there = std::move(from.back());
    from.pop_back();
    to.push_back(here);
    go_to(app, there);
    return true;
}

}  // namespace

void push_place(App& app) {
    if (app.backstage->navigating) return;
    Place here = current_place(app);
    // The same place twice in a row would make one step back do nothing.
    if (app.back_history.empty() || app.back_history.back() != here)
        app.back_history.push_back(std::move(here));
    if (app.back_history.size() > kMostPlaces) app.back_history.erase(app.back_history.begin());
    app.forward_history.clear();
}

void open_settings_page(App& app, int page) {
    push_place(app);
    app.settings_page = page;
}

void close_settings(App& app) {
    push_place(app);
    app.settings_page = -1;
}

void navigate_back(App& app) {
    // With nothing to go back to, open settings are closed instead, and their page goes to the
    // forward list so that one step forward opens it again. can_go_back says yes for the same
    // case.
    if (go_along(app, app.back_history, app.forward_history) || app.settings_page < 0) return;
    app.forward_history.push_back(current_place(app));
    app.settings_page = -1;
}

void navigate_forward(App& app) { go_along(app, app.forward_history, app.back_history); }

bool can_go_back(const App& app) { return !app.back_history.empty() || app.settings_page >= 0; }

}  // namespace zelk::app
