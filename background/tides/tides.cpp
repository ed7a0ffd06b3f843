/*
 * Keeps the Tides in a monitor file, finds those that are due and follows their runs. Changes are
 * made in a MonitorFileEdit and last only once it is saved. A run that begins takes a shared lock
 * on its tide's lock file, and that file carries two signals: its size says how the run went, its
 * removal tells the run to stop. The scheduler gets runs from take_due_tides() and ends them with
 * finish_tide(); scripts do the same through run_tides_operation().
 */
#include "background/tides/tides.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "background/tides/schedule.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/json/members.h"
#include "base/text/cut.h"
#include "base/text/utf8.h"

namespace zelk::background {
namespace {

using sessions::MonitorFileEdit;

constexpr std::string_view kKey = "tides", kRunning = "running", kFailed = "failed", kStopped = "stopped";
// Sizes of a run's lock, which change on a full disk as well: a hole takes no room.
constexpr off_t kUntold = 0, kWentWell = 1, kElsewhere = 2;
// A name that is too long is cut; a prompt or a folder is refused.
constexpr size_t kMostTides = 16, kMostPromptBytes = 4096, kMostNameBytes = 80, kMostFolderBytes = 512;

// What people read when the store itself fails.
std::unexpected<Error> storing_failed(const Error& error,
                                      std::string_view text = "Could not save the Tides") {
    return fail("SaveFailed", fmt::format("{}: {}", text, error_notice(error.name)));
}

Result<MonitorFileEdit> open_tides() {
    auto edit = MonitorFileEdit::open(kKey);
    if (!edit) return storing_failed(edit.error());
    return edit;
}

Result<void> save(MonitorFileEdit& edit) {
    if (auto saved = edit.save(); !saved) return storing_failed(saved.error());
    return {};
}

// The pointer leads into the edit's own list, so it holds only until that list changes or the edit
// goes.
Result<Tide*> find(MonitorFileEdit& edit, std::string_view id) {
    auto found = std::ranges::find(edit.file.monitors, id, &Tide::id);
    if (found == edit.file.monitors.end()) return fail("UnknownTide", "No Tide has that id");
    return &*found;
}

std::string lock_name(const Tide& tide) { return tide.id + ".lock"; }

// Each run holds the lock together with the others of its tide, so whoever gets it alone finds none.
Result<FileLock> take_lock(const Tide& tide, Share share) {
    // The id becomes part of a file name, and the file it comes from may be edited by hand.
    if (!sessions::is_monitor_key(tide.id)) return fail("InvalidSessionId");
    const Folder folder = TRY(sessions::monitor_folder(true));
    return FileLock::take(folder, lock_name(tide), Deadline::in_ms(0), Cancel::never(), share);
}

// Those that go on see it, and end; who begins from now on has another lock.
void stop_runs(const Tide& tide) {
    // Removing the file leaves it open for those that hold it; is_stopped() then finds no link to
    // it.
    if (auto folder = sessions::monitor_folder(false)) (void)folder->remove_file(lock_name(tide));
}

// Marks the tide as running; the caller has to save the edit. The size is reset because an earlier
// run may have left 1 or 2 there. The time is set before the TideRun is made, since finish_tide()
// knows the run by it.
Result<TideRun> begin_run(Tide& tide, int64_t now_ms) {
    auto lock = take_lock(tide, Share::readers);
    if (!lock) return storing_failed(lock.error());
    (void)::ftruncate(lock->fd(), kUntold);
    tide.last_run_ms = now_ms;
    tide.last_status = kRunning;
    return TideRun{tide, *std::move(lock)};
}

// A script that asks what is due, or says that it starts one, says itself how that ended.
void leave_to_caller(const TideRun& run) { (void)::ftruncate(run.going_on.fd(), kElsewhere); }

Result<Tide> create(const TidesRequest& request, int64_t now_ms) {
    const std::string_view prompt = trim(request.prompt);
    if (prompt.empty()) return fail("MissingPrompt", "A Tide needs something to do");
    if (prompt.size() > kMostPromptBytes) return fail("PromptTooLong", "That prompt is too long");
    MonitorFileEdit edit = TRY(open_tides());
    // Checked before adding: with 15 there is room for one more, with 16 there is none.
    if (edit.file.monitors.size() >= kMostTides) return fail("TooMany", "Too many Tides; remove one first");
    const TideSchedule schedule = TRY(parse_tide_schedule(request.schedule));
    const std::string folder = request.folder.empty() ? home_folder() : request.folder;
    // Cut, it would be another folder.
    if (folder.size() > kMostFolderBytes) return fail("FolderTooLong", "That folder's path is too long");
    const std::string_view name = trim(request.name);
    // The counter is kept in the file and only goes up, so a removed tide's id isn't given out
    // again while the counter stands.
    auto next_id = [&] { return fmt::format("tide-{}", edit.file.next_id++); };
    std::string id = next_id();
    while (find(edit, id)) id = next_id();  // who edits the file by hand may forget the number
    // Without a name the beginning of the prompt serves as one. The schedule is kept in its one
    // written form, so "8:05" is stored as "daily 08:05".
    Tide tide{.id = std::move(id),
              .label = std::string(utf8_prefix(name.empty() ? prompt : name, kMostNameBytes)),
              .every = tide_schedule_text(schedule),
              .prompt = std::string(prompt),
              .next_run_ms = next_tide_run(schedule, now_ms),
              .workspace = folder,
              .model = std::string(trim(request.model)),
              .access = std::string(tide_access(request.access))};
    edit.file.monitors.push_back(tide);
    TRY(save(edit));
    return tide;
}

Result<void> remove(MonitorFileEdit& edit, const Tide& tide) {
    // A copy, because the tide given is an element of the list, and erasing moves others into its
    // place. The runs are stopped only after saving, so a failed save leaves them alone.
    const Tide gone = tide;
    std::erase_if(edit.file.monitors, [&](const Tide& other) { return other.id == gone.id; });
    TRY(save(edit));
    stop_runs(gone);
    return {};
}

void resume(Tide& tide, int64_t now_ms) {
    const auto schedule = parse_tide_schedule(tide.every);
    // Counts from now, so runs missed during the pause aren't made up for. A tide that wasn't
    // paused keeps its plan.
    if (tide.paused && schedule) tide.next_run_ms = next_tide_run(*schedule, now_ms);
    tide.paused = false;
}

// An empty session leaves the last one in place, and an empty status means "ok". Other texts are
// kept as they are, so a caller can report "running" with a session while the run still goes on.
void finish(Tide& tide, std::string_view session, std::string_view status) {
    if (!session.empty()) tide.last_session = session;
    if (status == kRunning && tide.last_status == kStopped) return;  // a person was quicker
    tide.last_status = status.empty() ? "ok" : status;
}

// Without its process nobody would ever say how the run ended.
bool mark_if_over(Tide& tide) {
    if (tide.last_status != kRunning) return false;
    // Only possible when no run holds its share, and a process that ends loses its share. The size
    // then decides: 1 is "ok", 0 is "failed", and 2 is left for the caller to report.
    const auto lock = take_lock(tide, Share::nobody);
    if (!lock) return false;
    struct stat file{};
    (void)::fstat(lock->fd(), &file);
    if (file.st_size == kElsewhere) return false;
    tide.last_status = file.st_size == kWentWell ? "ok" : kFailed;
    return true;
}

Result<std::vector<Tide>> stored_tides() {
    auto file = sessions::load_monitor_file(kKey);
    if (!file) return storing_failed(file.error(), "Could not read the Tides");
    return std::move(file->monitors);
}

// The next run as it is planned. One that lies further away than any run can was planned while the clock was
// wrong.
int64_t planned_run(const Tide& tide, const TideSchedule& schedule, int64_t now_ms) {
    // With an interval of 1h at 10:00 the latest is 11:00. A plan for 11:00:30 is within the
    // minute and stays; one for 15:00 becomes 11:00. A plan in the past stays as well, and is due.
    constexpr int64_t kClockMayDrift = 60'000;
    const int64_t latest = next_tide_run(schedule, now_ms);
    return tide.next_run_ms - kClockMayDrift > latest ? latest : tide.next_run_ms;
}

// The entries may be tides or runs; tide_of gets the Tide out of each.
std::string tides_json(const auto& tides, auto&& tide_of) {
    std::string text;
    json::Writer out(text);
    out.begin_object().key("tides").begin_array();
    for (const auto& entry : tides) write_tide(out, tide_of(entry));
    out.end_array().end_object();
    return text;
}

std::string tide_json(const Tide& tide) {
    std::string text;
    json::Writer out(text);
    write_tide(out.begin_object().key("tide"), tide);
    out.end_object();
    return text;
}

}  // namespace

std::string_view tide_access(std::string_view text) {
    text = trim(text);
    // Anything else, empty or misspelt, gets the narrowest access.
    return equal_ignoring_case(text, "edit") ? "edit" : equal_ignoring_case(text, "full") ? "full" : "read";
}

Result<std::vector<Tide>> list_tides() {
    std::vector<Tide> tides = TRY(stored_tides());
    // Only a tide marked as running can be out of date, so otherwise the file needn't be opened
    // for changes.
    if (std::ranges::find(tides, kRunning, &Tide::last_status) == tides.end()) return tides;
    auto edit = open_tides();  // so that none begins a run while we look
    if (!edit) return tides;
    // These marks go to the caller and aren't saved. take_due_tides() finds them again, stores
    // them and reports the failed ones as killed.
    for (Tide& tide : edit->file.monitors) (void)mark_if_over(tide);
    return std::move(edit->file.monitors);
}

void write_tide(json::Writer& out, const Tide& tide) {
    // Zero stands for a moment that isn't known and is written as null.
    auto moment = [&](std::string_view key, int64_t value) {
        out.key(key);
        value > 0 ? out.value(value) : out.null();
    };
    out.begin_object().member("id", tide.id).member("name", tide.label);
    write_or_null(out, "prompt", tide.prompt);
    write_or_null(out, "workspace", tide.workspace);
    write_or_null(out, "model", tide.model);
    out.member("access", tide.access.empty() ? "read" : std::string_view(tide.access));
    write_or_null(out, "schedule", tide.every);
    out.member("paused", tide.paused);
    moment("nextRunMs", tide.next_run_ms);
    moment("lastRunMs", tide.last_run_ms);
    write_or_null(out, "lastSession", tide.last_session);
    write_or_null(out, "lastStatus", tide.last_status);
    out.end_object();
}

Result<DueTides> take_due_tides(int64_t now_ms) {
    DueTides due{.runs = {}, .killed = {}, .next_ms = INT64_MAX};
    // A look that changes nothing takes no lock and writes nothing.
    const std::vector<Tide> stored = TRY(stored_tides());
    // Nothing to do: no tide is marked as running, and each one that can run lies ahead with a
    // plan that needs no correction.
    const bool calm = std::ranges::all_of(stored, [&](const Tide& tide) {
        const auto schedule = parse_tide_schedule(tide.every);
        return tide.last_status != kRunning &&
               (tide.paused || !schedule ||
                (tide.next_run_ms > now_ms && planned_run(tide, *schedule, now_ms) == tide.next_run_ms));
    });
    // Leaves next_ms at INT64_MAX when no tide has a run ahead.
    auto plan_next = [&](const std::vector<Tide>& tides) {
        for (const Tide& tide : tides)
            if (!tide.paused && tide.next_run_ms > 0 && parse_tide_schedule(tide.every))
                due.next_ms = std::min(due.next_ms, tide.next_run_ms);
    };
    if (calm) {
        plan_next(stored);
        return due;
    }
    MonitorFileEdit edit = TRY(open_tides());
    bool changed = false;
    // Judged afresh from the edit, as the file may have changed since the look without a lock.
    for (Tide& tide : edit.file.monitors) {
        // Has to come before begin_run(): the new run's share of the lock would hide that the old
        // one is over, and its status would be overwritten.
        if (mark_if_over(tide)) {
            changed = true;
            if (tide.last_status == kFailed) due.killed.push_back(tide);
        }
        const auto schedule = parse_tide_schedule(tide.every);
        if (tide.paused || !schedule) continue;
        // Keeps the stored plan for the check below, while the tide gets the corrected one.
        const int64_t planned = std::exchange(tide.next_run_ms, planned_run(tide, *schedule, now_ms));
        changed |= planned != tide.next_run_ms;
        if (tide.next_run_ms > now_ms) continue;
        // Counts from now, not from the missed moment: an hourly run due at 09:00 and found at
        // 12:10 runs once, then at 13:10. It is set before the run begins, so a run that can't
        // begin isn't tried again at each look.
        tide.next_run_ms = next_tide_run(*schedule, now_ms);
        changed = true;
        // Such a tide gets its first plan here without running at once.
        if (planned <= 0) continue;  // it never had one
        if (auto run = begin_run(tide, now_ms)) due.runs.push_back(*std::move(run));
    }
    plan_next(edit.file.monitors);
    // If saving fails, the caller gets the error and none of the runs.
    if (changed) TRY(save(edit));
    return due;
}

bool is_stopped(const TideRun& run) {
    struct stat lock{};
    // Asks the open file, not its name, which may belong to a newer lock by now. If fstat() fails,
    // the run counts as not stopped.
    return ::fstat(run.going_on.fd(), &lock) == 0 && lock.st_nlink == 0;
}

Result<TideRun> start_tide(std::string_view id, int64_t now_ms) {
    MonitorFileEdit edit = TRY(open_tides());
    Tide* tide = TRY(find(edit, id));
    TideRun run = TRY(begin_run(*tide, now_ms));
    // The run is handed out only once the file says that it is running.
    TRY(save(edit));
    return run;
}

// Should the process end before finish_tide() has stored the result, mark_if_over() still reads
// "ok" from this size.
void keep_success(const TideRun& run) { (void)::ftruncate(run.going_on.fd(), kWentWell); }

Result<void> finish_tide(const Tide& tide, std::string_view session, bool ok) {
    MonitorFileEdit edit = TRY(open_tides());
    Tide& stored = *TRY(find(edit, tide.id));
    // A later run of the same tide has begun since, and the status now belongs to that one. This
    // isn't an error for the run that ends.
    if (stored.last_run_ms != tide.last_run_ms) return {};
    finish(stored, session, ok ? "ok" : kFailed);
    return save(edit);
}

// "list", "create" and "due" need no id. The others work on one tide in one edit, which is saved
// at the end; "remove" saves for itself.
Result<std::string> run_tides_operation(const TidesRequest& request, int64_t now_ms) {
    if (request.op == "list")
        return tides_json(TRY(list_tides()), [](const Tide& tide) -> const Tide& { return tide; });
    if (request.op == "create") return tide_json(TRY(create(request, now_ms)));
    if (request.op == "due") {
        const DueTides due = TRY(take_due_tides(now_ms));
        // The locks go when this block ends. The size set here keeps later looks from taking these
        // runs for failed ones until "finish" tells how they went.
        std::ranges::for_each(due.runs, leave_to_caller);
        return tides_json(due.runs, [](const TideRun& run) -> const Tide& { return run.tide; });
    }
    if (request.id.empty()) return fail("MissingId", "Name the Tide with its id");
    MonitorFileEdit edit = TRY(open_tides());
    Tide& tide = *TRY(find(edit, request.id));
    if (request.op == "remove") {
        // Returns from here, since the reference no longer leads to this tide once it is erased.
        TRY(remove(edit, tide));
        return R"({"removed":true})";
    }
    if (request.op == "access") {
        tide.access = tide_access(request.access);
    } else if (request.op == "pause") {
        tide.paused = true;
    } else if (request.op == "resume") {
        resume(tide, now_ms);
    } else if (request.op == "start") {
        // The lock is let go with this statement; as with "due", the size set on it keeps the tide
        // marked as running.
        leave_to_caller(TRY(begin_run(tide, now_ms)));
    } else if (request.op == "stop") {
        // A tide that isn't running keeps its last status, but its lock file is removed either
        // way.
        if (tide.last_status == kRunning) tide.last_status = kStopped;
        stop_runs(tide);
    } else if (request.op == "finish") {
        finish(tide, request.session, request.status);
    } else {
        return fail("UnknownOp", "Unknown Tides operation");
    }
    TRY(save(edit));
    return tide_json(tide);
}

}  // namespace zelk::background
