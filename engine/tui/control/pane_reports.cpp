/*
 * Compares the agents' state with what was told last and passes on the differences by two ways:
 * words for the pane manager, queued in words_ and sent by one job at a time, and sequences for
 * the terminal, written through the screen. follow() drives both and fills the queue before it
 * starts the job. leave() drops what still waits and queues the last words; all_told() then says
 * whether a job is still running.
 */
#include "engine/tui/control/pane_reports.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/sync/deadline.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/terminal/korv/resume_rule.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/screen/screen.h"

namespace zelk::tui {
namespace {

using Work = terminal::korv::PaneManager::Work;

class PaneWatch : public Feature {
public:
    explicit PaneWatch(PaneReports& reports) : reports_(reports) {}
    void follow() override { reports_.follow(); }

private:
    PaneReports& reports_;
};

void note(std::string_view what, const Result<void>& sent) {
    if (!sent) trace("pane", "{}: {}", what, sent.error().name);
}

// Korv's own folder for its configuration.
std::string korv_folder() {
    // Relative paths are passed over. With neither variable absolute the result is empty, and
    // keep_rule() stops there; HOME=/home/a alone gives /home/a/.config/korv.
    const std::string_view config = environment_variable("XDG_CONFIG_HOME"),
                           home = environment_variable("HOME");
    if (config.starts_with('/')) return std::string(config) + "/korv";
    return home.starts_with('/') ? std::string(home) + "/.config/korv" : std::string();
}

}  // namespace

PaneReports::PaneReports(Face& face) : face_(face), telling_(face.loop), rule_(face.loop) {
    const std::string_view socket = environment_variable("HERDR_SOCKET_PATH"),
                           pane = environment_variable("HERDR_PANE_ID"),
                           wish = environment_variable("ZELK_HERDR");
    // Unset or any other value leaves the manager on.
    const bool off = wish == "0" || equal_ignoring_case(wish, "false");
    if (!off && !socket.empty() && !pane.empty())
        manager_ = std::make_shared<Manager>(std::string(socket), std::string(pane));
    // The token alone decides here; the switch above has no say in it.
    if (!face.launch.korv_token.empty()) tab_.emplace(face.launch.korv_token);
}

void PaneReports::follow() {
    // The first entry counts as the main agent, so the list must not be empty.
    const AgentTab& main = *face_.agents.all().front().tab;
    if (manager_) {
        if (main.is_open() && told_session_ != main.session_id()) {
            // Noted when the word is queued, not when it arrives: a failed call is traced and not
            // repeated for the same session.
            told_session_ = main.session_id();
            tell([id = told_session_](Manager& manager) { note("session", manager.name_session(id)); });
        }
        tell_state();
        if (std::string title = main.title().empty() ? "zelk" : main.title(); title != told_title_) {
            told_title_ = title;
            tell([title](Manager& manager) { note("pane_rename", manager.rename_pane(title)); });
        }
        tell_next();
    }
    if (tab_ && main.was_used()) tell_tab();
    if (name_ && !main.title().empty() && main.title() != named_) name_->set(named_ = main.title());
}

// Finds one state for all agents together: the lowest number wins, from 0 for a permission to 4
// for idle. With one agent running (3) and another asking a question (1), the manager hears
// blocked, "question", in whichever order they stand in the list.
void PaneReports::tell_state() {
    Work work = Work::idle;
    int urgency = 4;  // who waits for the person counts before who works
    std::string why;
    auto take = [&](int its, Work what, std::string_view text) {
        if (its >= urgency) return;
        urgency = its;
        work = what;
        why = text;
    };
    for (const Agents::Entry& entry : face_.agents.all()) {
        const AgentTab& tab = *entry.tab;
        if (tab.running()) take(3, Work::working, "");
        if (tab.needs_person()) take(2, Work::blocked, "recovery");
        // Its questions don't count here, though its work and its need for recovery did above.
        if (tab.asks_parent()) continue;
        for (const AgentTab::Question& question : tab.questions()) {
            const bool permission = std::holds_alternative<policy::ApprovalRequest>(*question.asked);
            take(permission ? 0 : 1, Work::blocked, permission ? "permission" : "question");
        }
    }
    // told_state_ holds nothing at first, so even idle is told once.
    if (told_state_ && told_state_->first == work && told_state_->second == why) return;
    told_state_ = {work, why};
    tell([work, why](Manager& manager) {
        manager.report(work, why.empty() ? std::nullopt : std::optional(why));
    });
}

// One at a time, beside the loop: a manager may be slow, or deaf.
void PaneReports::tell_next() {
    if (words_.empty() || telling_.running()) return;
    // Takes the whole queue, so that words queued from now on go to the next job in their order.
    // The job holds the manager by its own shared pointer.
    auto work = [this, manager = manager_,
                 words = std::exchange(words_, {})](const Cancel& cancel) -> Jobs::Done {
        for (const Word& word : words)
            if (!cancel.requested()) word(*manager);
        // Sends what was queued meanwhile; otherwise it would wait for the next follow().
        return [this] { tell_next(); };
    };
    (void)telling_.start("pane", std::move(work));
}

// A job already running isn't stopped here: tell_next() returns at once then, and the closure at
// that job's end sends the two last words.
void PaneReports::leave(bool for_good) {
    if (tab_ && for_good)
        if (const std::string sequence = tab_->clear(wall_ms()); !sequence.empty())
            face_.screen.ask(sequence);
    if (!manager_) return;
    // Older words that still wait are out of date now and would only hold up the last ones.
    words_.clear();
    tell([](Manager& manager) { note("clear_authority", manager.leave()); });
    tell([](Manager& manager) { note("pane_rename", manager.rename_pane(std::nullopt)); });
    tell_next();
}

// In which tab the main agent's session comes back.
void PaneReports::tell_tab() {
    const std::string& session = face_.agents.all().front().tab->session_id();
    // Stores the session and compares in one step, so keep_rule() isn't reached either for a
    // session already told.
    if (std::exchange(told_tab_, session) == session) return;
    const std::string& called = face_.launch.program_name;
    const std::string sequence =
        tab_->resume(called.empty() ? own_program_to_keep() : called, session, face_.workspace, wall_ms());
    if (!sequence.empty()) face_.screen.ask(sequence);
    keep_rule();
}

// Korv brings sessions back where its configuration allows that.
void PaneReports::keep_rule() {
    // Set before anything is tried, so one attempt is all there is, whatever comes of it.
    if (std::exchange(rule_kept_, true)) return;
    constexpr const char* kLog = "korv_rule";
    const auto pane = terminal::korv::find_pane([](const char* name) { return std::getenv(name); }, kLog);
    // Without a pane, or as root, name_ stays empty as well, and follow() passes no title on to
    // it.
    if (!pane || ::geteuid() == 0) return trace(kLog, "none");
    const auto loaded = face_.settings->now();
    const config::Settings& settings = loaded->settings;
    // follow() looks at name_ right after tell_tab(), so a title that is there already goes out in
    // the same pass.
    if (settings.korv_session_rename) name_.emplace(*pane, face_.workspace);
    terminal::korv::RuleJob job{.pane = *pane,
                                .config_folder = korv_folder(),
                                .workspace = face_.workspace,
                                .state_folder = state_path("korv"),
                                .scope = state_path("sessions/v2"),
                                .executable = own_program_to_keep(),
                                .pid = ::getpid(),
                                .wanted = settings.korv_resume_rule};
    if (job.config_folder.empty()) return trace(kLog, "config dir");
    (void)rule_.start("korv", [this, job = std::move(job), kLog](const Cancel& cancel) -> Jobs::Done {
        const auto result = terminal::korv::keep_resume_rule(job, cancel);
        trace(kLog, "{} {}", terminal::korv::word(result.outcome), result.reason);
        // Only a rule newly added is news for the person; other outcomes are just traced.
        if (result.outcome != terminal::korv::RuleOutcome::added) return {};
        return [this] {
            say(*face_.agents.all().front().tab, Notice::Tone::info, "korv",
                "zelk added its Korv resume rule");
        };
    });
}

std::unique_ptr<Feature> report_to_panes(Face& face) {
    return std::make_unique<PaneWatch>(face.kept<PaneReports>());
}

}  // namespace zelk::tui
