#include "engine/tools/remote/setup/refusals.h"

#include <algorithm>

#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/shell_quote.h"

namespace zelk::tools::remote {
namespace {

constexpr size_t kMostTeams = 10;

DualText begin() { return DualText() += "zelk did not run this command: "; }
DualText plain(std::string_view text) { return begin() += text; }

// How the person changes a setting.
DualText& tell_to_set(DualText& text, std::string_view setting) {
    const std::string program = own_program_to_keep();
    (text += " and run `").quote(program.empty() ? "zelk" : shell_quote(program)) += " config set ";
    return (text += setting) += "`.";
}

}  // namespace

DualText refuse_no_login() {
    return plain("no Brantel login. Ask the person to run `brantel login` or set BRANTEL_TOKEN.");
}
DualText refuse_old_login() {
    return plain(
        "the Brantel login has expired or was rejected. Ask the person to run `brantel whoami` to refresh "
        "it, or run `brantel login`.");
}
DualText refuse_subagent() {
    return plain(
        "this repository is not set up for remote commands. Set it up from the main conversation first.");
}
DualText refuse_nobody_to_ask() {
    return plain(
        "this repository needs remote consent, and zelk cannot ask here. Run the first remote command in the "
        "zelk TUI or `zelk ask` in a terminal.");
}
DualText refuse_declined() {
    return plain("the person declined copying this repository to Brantel. Do not retry in this turn.");
}
DualText refuse_unanswered() {
    return plain("the remote copy question was not answered in 15 minutes. Do not retry in this turn.");
}
DualText refuse_changed_config() {
    return plain("~/.zelk/sandbox/config.json changed since zelk started. Restart zelk to use it.");
}
DualText refuse_config(std::string_view what) {
    return begin().quote(what) +=
           " Fix ~/.zelk/sandbox/config.json, or turn off experimental.sandbox_execution.";
}
DualText refuse_because(std::string_view sentence) { return begin().quote(sentence); }

DualText refuse_team(std::string_view asked_for, const std::vector<PlatformTeam>& teams) {
    DualText text = begin();
    if (!asked_for.empty())
        (text += "Brantel team `").quote(asked_for) += "` (from `sandbox_team`) was not found";
    else
        text += teams.empty() ? "no Brantel team was found for this login" : "no Brantel team is selected";
    if (teams.empty()) {
        text += asked_for.empty() ? "" : ", and no teams were listed for this login";
        text += ". Ask the person which team slug to use";
    } else {
        text += ". Available teams: ";
        for (size_t i = 0; i < std::min(teams.size(), kMostTeams); ++i)
            (text += i ? ", " : "").quote(teams[i].slug);
        text += ". Ask the person which one to use";
    }
    return tell_to_set(text, "sandbox_team <slug>");
}

DualText refuse_project(std::string_view project, std::string_view team) {
    DualText text = begin();
    (text += "Brantel project `").quote(project) += "` (from `sandbox_project`) was not found on team `";
    text.quote(team) += "`. Ask the person for a project name";
    return tell_to_set(text, "sandbox_project <name>");
}

DualText refuse_new_project(const RequestFailure& failure) {
    DualText text = begin();
    const std::string why = failure.status ? "HTTP " + std::to_string(failure.status) : failure.text();
    (text += "could not create project `zelk-sandbox` (").quote(why) +=
        "). Ask the person for a project name";
    return tell_to_set(text, "sandbox_project <name>");
}

DualText refuse_step(std::string_view step, std::string_view why) {
    return (begin() += "remote setup failed: ").quote(std::string(step).append(": ").append(why));
}
DualText refuse_request(const RequestFailure& failure) {
    if (failure.kind == RequestFailure::Kind::unauthorized) return refuse_old_login();
    return (begin() += "remote setup failed: ").quote(failure.text());
}

}  // namespace zelk::tools::remote
