#include <fmt/format.h>

#include <algorithm>

#include "base/error_words.h"
#include "base/files/home.h"
#include "engine/cli/doctor/findings.h"
#include "engine/policy/remembered.h"
#include "engine/sessions/legacy/old_list.h"
#include "engine/sessions/list/checkup.h"
#include "engine/sessions/list/pages.h"

namespace zelk::cli {
namespace {

using Status = DoctorFinding::Status;

DoctorFinding not_inspected(Status status, const Error& error) {
    const std::string home(state_folder_label());
    return {.check = "state",
            .status = status,
            .detail = "failed to inspect sessions: " +
                      (error == "HomeNotSet" ? "HOME is not set" : error_notice(error.name)),
            .fix = error == "HomeNotSet" ? "set HOME, then run zelk doctor sessions again"
                                         : "check that you own " + home +
                                               " and can read it, then run zelk doctor sessions again"};
}

// Of a session that an earlier version left.
DoctorFinding old_session_finding(const std::string& id, const sessions::OldProblem& problem) {
    using enum sessions::OldProblem::Recovery;
    const std::string recover = "zelk session recover " + id;
    std::string helps = "nothing in it can be copied, and its folder stays as it is";
    if (problem.recovery == without_rules)
        helps = "`" + recover + "` copies its conversation without its saved permission rules";
    if (problem.recovery == good_turns) helps = "`" + recover + "` copies its good turns";
    return {.check = "session",
            .status = Status::warn,
            .detail = fmt::format("session {} can't be read: {}; {}", id, problem.reason, helps),
            .fix = problem.recovery == nothing ? "" : recover};
}

}  // namespace

DoctorFindings check_sessions_area() {
    constexpr size_t kChecked = 64;  // the newest, to the end of their logs
    if (state_folder().empty()) return {not_inspected(Status::warn, {"HomeNotSet", {}})};
    sessions::SessionStore& store = *sessions::SessionStore::of_home();
    const auto all = sessions::list_all_sessions(store, {});
    if (!all) return {not_inspected(Status::fail, all.error())};

    DoctorFindings findings = {{.check = "state", .detail = "sessions ready"}};
    size_t checked = 0;
    std::string latest;
    for (const sessions::CatalogEntry& entry : *all) {
        if (latest.empty() && entry.problem.empty()) latest = entry.id;
        if (entry.older) {
            if (const auto problem = sessions::find_old_problem(store, entry.id, policy::are_stored_rules))
                findings.push_back(old_session_finding(entry.id, *problem));
            continue;
        }
        sessions::Checkup found;
        if (entry.problem.empty()) {
            if (++checked > kChecked) continue;
            found = sessions::check_session(store, entry.id);
            if (found.reads && !found.lost_parts) continue;
        }
        if (found.reads)
            findings.push_back(
                {.check = "session",
                 .status = Status::warn,
                 .detail = fmt::format(
                     "session {} opens, but {} that it shows can't be read any more", entry.id,
                     found.lost_parts == 1 ? "a picture or long text"
                                           : fmt::format("{} pictures or long texts", found.lost_parts))});
        else if (entry.problem.empty() || entry.problem.contains("session recover"))
            findings.push_back(
                {.check = "session",
                 .status = Status::warn,
                 .detail = fmt::format(
                     "session {0} has a damaged log; `zelk session recover {0}` copies its good turns",
                     entry.id),
                 .fix = "zelk session recover " + entry.id});
        else  // its sentence sent people here
            findings.push_back({.check = "session",
                                .status = Status::warn,
                                .detail = entry.problem.substr(0, entry.problem.find("; run `"))});
    }
    if (checked > kChecked)
        findings.push_back(
            {.check = "session",
             .status = Status::warn,
             .detail = fmt::format(
                 "session diagnostics truncated after {} session directories to keep doctor bounded",
                 kChecked),
             .fix = "run zelk session ID to check a session doctor did not reach"});
    findings.push_back({.check = "sessions",
                        .detail = all->empty() ? "no saved sessions yet"
                                               : fmt::format("{} saved session{}; latest={}", all->size(),
                                                             all->size() == 1 ? "" : "s", latest)});
    return findings;
}

}  // namespace zelk::cli
