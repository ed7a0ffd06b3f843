#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/files/file.h"
#include "base/json/writer.h"
#include "base/sync/cancel.h"
#include "engine/sessions/monitor_file.h"

// Tides: prompts that an agent runs on a schedule, also with no window open. They are one file; window,
// shell, scheduler and protocol change it through these alone. Errors carry a sentence for people.
namespace zelk::background {

using Tide = sessions::StoredMonitor;  // `label` is its name, `every` its schedule

// One operation by its words, as shells and clients give it. Whatever is empty counts as not given.
struct TidesRequest {
    std::string op;  // list, create, due, remove, pause, resume, access, start, finish, stop
    std::string id{}, name{}, prompt{}, folder{}, model{}, access{}, schedule{}, session{}, status{};
};
Result<std::string> run_tides_operation(const TidesRequest& request, int64_t now_ms);  // its answer as JSON

Result<std::vector<Tide>> list_tides();
void write_tide(json::Writer& out, const Tide& tide);
std::string_view tide_access(std::string_view text);  // "edit" or "full"; all else is "read"

// A run that goes on. As long as this lives, other processes see that it does; killed before its end, the
// tide shows as failed.
struct TideRun {
    Tide tide;
    FileLock going_on;
    std::string added{};  // what a caller from elsewhere wants besides; it brings no rights
    // Of a run that the schedule began: it waits as long as there is no network, until its tide is due again
    // or isn't wanted any more.
    std::optional<Cancel> due_again{};
};
struct DueTides {
    std::vector<TideRun> runs;
    std::vector<Tide> killed;  // whose run ended without a word: nobody has told yet that it failed
    int64_t next_ms{};         // when to look again; INT64_MAX: nothing is planned
};
Result<DueTides> take_due_tides(int64_t now_ms);  // each of them once, whoever else looks
Result<TideRun> start_tide(std::string_view id, int64_t now_ms);
bool is_stopped(const TideRun& run);  // by a person, who may have removed its tide, or begun another run
// As it was when the run began. Of runs that overlap, the one that began last is told.
Result<void> finish_tide(const Tide& tide, std::string_view session, bool ok);
void keep_success(const TideRun& run);  // where that fails: the next look at the tides tells it

}  // namespace zelk::background
