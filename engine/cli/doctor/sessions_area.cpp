/*
 * Examines the saved sessions and the folder they live in. check_sessions needs a state folder and
 * a readable list, or it ends at once; after that it tests saving, checks the newest logs on
 * several workers, and goes through entries with problems, sessions of older versions and orphaned
 * folders, with most totals at the end. Workers write only into their own slots of the Checked
 * list, and findings are added by the calling thread alone. When time runs out the slow steps stop
 * early, and summary lines tell what was not reached.
 */
#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/sync/workers.h"
#include "engine/cli/doctor/findings.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/legacy/leftovers.h"
#include "engine/sessions/legacy/old_list.h"
#include "engine/sessions/list/checkup.h"
#include "engine/sessions/list/pages.h"

namespace zelk::cli {
namespace {

using sessions::CatalogEntry;
using sessions::Checkup;

constexpr size_t kChecked = 64;  // the newest, to the end of their logs
constexpr std::string_view kSession = "session";

// Serves both a list that can't be read and orphans that can't be looked for. A missing HOME is
// only a warning, as nothing is known to be wrong with the sessions; other errors are failures.
void add_not_inspected(const Error& error, DoctorFindings& findings) {
    const std::string home(state_folder_label()),
        text = "failed to inspect sessions: " + error_reason(error.name);
    if (error == "HomeNotSet") return findings.warn("state", text, then_again("set HOME", "sessions"));
    findings.fail("state", text,
                  then_again(error == "PrivateStatePermissionsUnsupported"
                                 ? fmt::format("make {0} private with chmod -R go-rwx {0}", home)
                                 : "check that you own " + home + " and can read it",
                             "sessions"));
}

// Starts from the advice about ownership and replaces it for three errors that have a more exact
// remedy.
void add_not_saved(const Error& error, DoctorFindings& findings) {
    const std::string home(state_folder_label());
    std::string helps = "check that you own " + home + " and can write to it";
    if (error == "NoSpaceLeft") helps = "free some space on the disk of " + home;
    if (error == "FileTooBig") helps = "raise the file-size limit (ulimit -f)";
    if (error == "ReadOnlyFileSystem") helps = "make the disk of " + home + " writable";
    findings.fail("state", "sessions can't be saved: " + error_notice(error.name),
                  then_again(helps, "sessions"));
}

// Points into the list that check_logs was given, so that list must outlive it and keep its size.
struct Checked {
    const CatalogEntry* session{};
    Checkup found{};
};

// The newest of today's that open, side by side.
std::vector<Checked> check_logs(const DoctorRun& run, const std::vector<CatalogEntry>& all) {
    // Older sessions and entries with a problem take up no place among the 64. Of 100 entries with
    // 10 older ones and 5 others with a problem, 85 qualify and the first 64 in list order are
    // checked.
    std::vector<Checked> checked;
    for (const CatalogEntry& entry : all)
        if (!entry.older && entry.problem.empty() && checked.size() < kChecked) checked.push_back({&entry});
    // Hands each index to exactly one worker, so no lock is needed for the slots. The vector must
    // not grow while the workers run.
    std::atomic<size_t> next = 0;
    // No more workers than sessions: 8 processors and 3 sessions give 3. With no session, one
    // worker still starts and finds nothing to take.
    const auto workers = std::min<size_t>(processor_count(), checked.size());
    run_workers(static_cast<unsigned>(std::max<size_t>(workers, 1)), [&](unsigned) {
        sessions::SessionStore store(state_folder());  // a worker sees no file that others opened
        const sessions::CheckupOptions options{.deep = run.deep, .stop = [&] { return run.time_is_up(); }};
        for (size_t i; (i = next++) < checked.size();) {
            // Called from several workers at once, so doing must be set and must bear that.
            run.doing(fmt::format("checking saved sessions ({} of {})...", i + 1, checked.size()));
            checked[i].found = sessions::check_session(store, checked[i].session->id, options);
        }
    });
    return checked;
}

// A log that reads with nothing lost is passed over in silence, and the totals count it. The
// caller also hands in a fresh Checkup for an entry already known to be damaged, which relies on
// reads being false in it.
void add_log(const CatalogEntry& session, const Checkup& found, DoctorFindings& findings) {
    if (found.reads && !found.lost_parts) return;
    if (found.reads)
        return findings.warn(
            kSession,
            fmt::format("session {} opens, but {} that it shows can't be read any more", session.id,
                        found.lost_parts == 1 ? "a picture or long text"
                                              : fmt::format("{} pictures or long texts", found.lost_parts)));
    findings.warn(
        kSession,
        fmt::format("session {0} has a damaged log; `zelk session recover {0}` copies its good turns",
                    session.id),
        "zelk session recover " + session.id);
}

// Of a session that an earlier version left.
void add_old(const std::string& id, const sessions::OldProblem& problem, DoctorFindings& findings) {
    using enum sessions::OldProblem::Recovery;
    // The wording starts with the case in which nothing can be copied and is replaced for the two
    // other recoveries. Only in that first case is the fix left empty, as there is no command
    // worth running.
    const std::string recover = "zelk session recover " + id;
    std::string helps = "nothing in it can be copied, so it is kept as it is";
    if (problem.recovery == without_rules)
        helps = "`" + recover + "` copies its conversation without its saved permission rules";
    if (problem.recovery == good_turns) helps = "`" + recover + "` copies its good turns";
    findings.warn(kSession,
                  fmt::format("session {} saved by an older zelk can't be converted: {}; {}", id,
                              problem.reason, helps),
                  problem.recovery == nothing ? "" : recover);
}

// run.fix decides between counting what can go and removing it. The three counts are reported
// independently, so one run can say that some folders were removed and others were not.
void add_orphans(const DoctorRun& run, sessions::SessionStore& store, DoctorFindings& findings) {
    const auto orphans =
        sessions::look_for_orphans(store, wall_ms(), run.fix, [&] { return run.cancel.requested(); });
    if (!orphans) return add_not_inspected(orphans.error(), findings);
    constexpr std::string_view kGone = "terminal or side folder(s) whose session is gone";
    if (orphans->removable)
        findings.warn(kSession, fmt::format("{} old {} can be removed", orphans->removable, kGone),
                      "zelk doctor sessions --fix");
    if (orphans->removed) findings.ok(kSession, fmt::format("removed {} {}", orphans->removed, kGone));
    if (orphans->not_removed)
        findings.warn(
            kSession, fmt::format("{} {} could not be removed", orphans->not_removed, kGone),
            fmt::format("check that you own the folders in {0}/session-files and {0}/terminal, then run zelk "
                        "doctor sessions --fix again",
                        state_folder_label()));
}

}  // namespace

void check_sessions(const DoctorRun& run, DoctorFindings& findings) {
    // Ruled out first, because the store of the home is dereferenced right below.
    if (state_folder().empty()) return add_not_inspected({"HomeNotSet", {}}, findings);
    sessions::SessionStore& store = *sessions::SessionStore::of_home();
    const auto all = sessions::list_all_sessions(store, {});
    if (!all) return add_not_inspected(all.error(), findings);
    // A failure here does not end the check: sessions that can't be saved may still be read.
    if (const auto saved = sessions::try_to_save(store))
        findings.ok("state", "sessions ready");
    else
        add_not_saved(saved.error(), findings);

    // These point into all, which lives until the end of the function.
    const std::vector<Checked> checked = check_logs(run, *all);
    // saved counts today's entries, with or without a problem; known counts those of them without
    // one, which are the ones check_logs chooses from.
    size_t unfinished = 0, saved = 0, older = 0, older_failed = 0, known = 0;
    for (const Checked& one : checked) {
        unfinished += one.found.cut_short;
        add_log(*one.session, one.found, findings);
    }
    std::string latest;
    for (const CatalogEntry& entry : *all) {
        ++(entry.older ? older : saved);
        known += !entry.older && entry.problem.empty();
        if (latest.empty() && !entry.older && entry.problem.empty()) latest = entry.id;
        if (entry.older || entry.problem.empty()) continue;
        // A problem that names the recover command becomes the damaged-log warning, which carries
        // that command as its fix. From other problems the closing advice is cut: "X; run `Y`"
        // becomes "X", and a text without such an ending stays whole.
        if (entry.problem.contains("session recover"))
            add_log(entry, {}, findings);
        else  // its sentence sent people here
            findings.warn(kSession, entry.problem.substr(0, entry.problem.find("; run `")));
    }

    // The older ones get a pass of their own after the counting, so running out of time here
    // leaves the counts above complete.
    bool older_all_read = true;
    for (const CatalogEntry& entry : *all) {
        if (!entry.older) continue;
        if (run.time_is_up()) {
            older_all_read = false;
            break;
        }
        if (const auto problem = sessions::find_old_problem(store, entry.id, policy::are_stored_rules)) {
            ++older_failed;
            add_old(entry.id, *problem, findings);
        }
    }
    bool complete = true;
    const auto kept = sessions::list_kept_folders(store, complete, [&] { return run.time_is_up(); });
    if (kept)
        for (const sessions::KeptFolder& folder : *kept)
            findings.ok(kSession,
                        fmt::format("session {}, a subagent an older zelk saved, is kept as it is: {}",
                                    folder.id, folder.reason));
    // One flag covers both the older sessions and the kept folders, so at most one line below says
    // that not all were read.
    older_all_read &= complete;

    constexpr std::string_view kSummary = "sessions";
    // Empty in a deep run, whose lines must neither mention the limit nor suggest the --deep that
    // is already on.
    const std::string limit = run.deep ? "" : " in doctor's 30 s limit";
    if (unfinished && run.deep)
        findings.ok(kSummary, fmt::format("{} session(s) were not checked to the end", unfinished));
    else if (unfinished)
        findings.ok(kSummary,
                    fmt::format("{} of {} session(s) were not checked to the end{}; zelk doctor sessions "
                                "--deep checks them all",
                                unfinished, checked.size(), limit));
    if (!older_all_read)
        findings.ok(kSummary, fmt::format("sessions saved by an older zelk were not all read{}{}", limit,
                                          run.deep ? "" : "; zelk doctor sessions --deep reads them all"));
    // Compares all that qualified with the at most 64 that were taken: 85 against 64 warns, 40
    // against 40 does not.
    if (known > checked.size())
        findings.warn(
            kSession,
            fmt::format("session diagnostics truncated after {} session directories to keep doctor bounded",
                        checked.size()),
            "run zelk session ID to check a session doctor did not reach");
    add_orphans(run, store, findings);
    if (const size_t folders = sessions::count_left_out_folders(store, [&] { return run.time_is_up(); }))
        findings.ok(
            kSummary,
            fmt::format("{} earlier session folder(s) under {}/sessions keep files their conversion left out",
                        folders, state_folder_label()));
    // Both counts come from the same entries and older_failed is never the larger, so the
    // subtraction can't wrap. With 5 older and 2 failed, the line says 3.
    if (older > older_failed)
        findings.ok(kSummary,
                    fmt::format("{} session(s) saved by an older zelk will be converted when first opened",
                                older - older_failed));
    // The line about no sessions needs both counts to be zero; if only older ones exist, they have
    // been spoken of above.
    if (saved)
        findings.ok(kSummary, fmt::format("{} saved session(s); latest={}", saved, latest));
    else if (!older)
        findings.ok(kSummary, "no saved sessions yet");
}

}  // namespace zelk::cli
