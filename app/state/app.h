#pragma once
#include <functional>

#include "app/state/app_state.h"
#include "background/store/app_store.h"

namespace zelk::app {

// What the state needs of the window around it.
struct WindowHost {
    std::function<void(std::function<void()>)> post;  // runs it on the UI thread, later; from any thread
    std::function<void()> redraw;                     // something came from behind the scenes: draw anew
    std::function<bool()> is_active;                  // one of our windows has the focus
    std::function<void()> quit = {};                  // for a newer version, which starts then
};

// Fills the fresh state from the store and the session index, restores the draft, and starts an engine for
// the folder that was worked in last. The store outlives the state.
void start_app(App& app, background::AppStore& store, WindowHost host);

// Takes over what other windows, which are processes of their own, pinned, archived, renamed or began since.
// What they write to the store comes by itself.
void take_others_changes(App& app);

// For the way out: what waits behind a turn becomes its task's draft, and all engines end, side by side,
// within two seconds. Nothing starts one after this.
void stop_app(App& app);

}  // namespace zelk::app
