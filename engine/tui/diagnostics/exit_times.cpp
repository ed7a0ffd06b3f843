/*
 * Times the stages of the exit and saves them once as JSON. begin() closes the stage before it
 * through end(), and save() closes the last; both hold the mutex that end() relies on. Stage names
 * are kept as views, so their text must outlive this object.
 */
#include "engine/tui/diagnostics/exit_times.h"

#include <utility>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/files/put_in_place.h"
#include "base/json/writer.h"
#include "base/sync/deadline.h"
#include "base/trace/trace.h"

namespace zelk::tui {

// With begin("a") at 100, begin("b") at 130 and save() at 150, a gets step 30 and total 30, b step
// 20 and total 50.
void ExitTimes::end() {
    if (current_.empty()) return;
    const int64_t now = monotonic_ms();
    stages_.push_back({current_, now - last_ms_, now - start_ms_});
    trace("exit", "{} took {} ms", current_, now - last_ms_);
    last_ms_ = now;
    current_ = {};
}

void ExitTimes::begin(std::string_view stage) {
    std::lock_guard lock(mutex_);
    if (current_.empty()) start_ms_ = last_ms_ = monotonic_ms();
    end();
    current_ = stage;
}

void ExitTimes::save() {
    std::lock_guard lock(mutex_);
    // Marked before the write, so a failed one isn't tried again.
    if (std::exchange(saved_, true)) return;
    end();
    std::string text;
    json::Writer out(text);
    out.begin_object().member("version", 1).member("recorded_at_ms", wall_ms());
    out.member("total_ms", last_ms_ - start_ms_).key("stages").begin_array();
    for (const Stage& stage : stages_)
        out.begin_object()
            .member("name", stage.name)
            .member("step_ms", stage.step_ms)
            .member("total_ms", stage.total_ms)
            .end_object();
    out.end_array().end_object();
    const auto saved = [&]() -> Result<void> {
        const Folder home = TRY(open_state_folder(StateUse::write));
        const Folder folder = TRY(home.folder("diagnostics", Folder::Mode::repair_private, true));
        remove_unfinished(folder, "last-shutdown.json");  // who ends at this moment has no times: no harm
        return replace_file(folder, "last-shutdown.json", text, {.sync = false});
    }();
    if (!saved) trace("exit", "its times were not saved: {}", saved.error().name);
}

}  // namespace zelk::tui
