/*
 * Puts what other parts of the app do at a few moments, such as the window closing or a task being
 * deleted, into one constant table, which rooms() lends out as a span. An entry names only the
 * moments it has something to do at, and leaves the other members of Room at their defaults.
 */
#include "app/state/rooms.h"

#include "app/browser/task_pages.h"
#include "app/client_tools/background_tasks.h"
#include "app/desktop_control/computer_use.h"
#include "app/desktop_control/overlay.h"
#include "app/folios/folio_store.h"
#include "app/state/backstage.h"
#include "app/state/sent_pictures.h"
#include "app/voice/voice.h"

namespace zelk::app {
namespace {

constexpr Room kRooms[] = {
    {.window_closes = [] { BackgroundTasks::of_window().stop_all(); }},
    {.window_closes = stop_desktop_workers, .turn_ends = hide_overlay},  // with what it pointed at
    {.window_closes = stop_voice},
    {.window_opens = [](App& app) { TaskPages::of_window().connect(app.backstage->door); },
     .window_closes =
         [] {
             // The pages are closed while the browser still runs, and then it is stopped itself.
             TaskPages::of_window().close_all();
             Browser::of_window().stop();
         },
     .task_closes = [](const std::string& id) { TaskPages::of_window().close(id); }},
    {.task_deleted = [](const std::string& id) { delete_folios(id); },
     .task_copied = [](const std::string& from, const std::string& to) { copy_folios(from, to); }},
    {.task_deleted = delete_sent_pictures},
};

}  // namespace

std::span<const Room> rooms() { return kRooms; }

}  // namespace zelk::app
