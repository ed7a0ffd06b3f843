/*
 * Takes the program from its last screen to an exit status, or to an exec of what comes after it.
 * end() gives the terminal back early, then lets turns end, runs hooks, saves settings and closes
 * the sessions. Its waits keep running the loop, since answers arrive there, and mostly draw on
 * deadlines taken at the start. A detached thread, started once the terminal is back, ends the
 * process if the rest takes too long; a restart goes without it.
 */
#include "engine/tui/app/leaving.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/error_words.h"
#include "base/process/crash_record.h"
#include "base/process/live_children.h"
#include "base/sync/deadline.h"
#include "base/sync/thread.h"
#include "base/text/display.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/config/launch_options.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/impatience.h"
#include "engine/tui/app/loop.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/control/control_desk.h"
#include "engine/tui/control/pane_reports.h"
#include "engine/tui/diagnostics/exit_times.h"
#include "engine/tui/screen/screen.h"
#include "engine/tui/updates/relaunch.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {
namespace {

constexpr int64_t kTurnBudgetMs = 1000;   // for the running turns to end
constexpr int64_t kExitBudgetMs = 1250;   // for that and all else
constexpr int64_t kHooksBudgetMs = 1500;  // for what hooks do at a session's end, besides
constexpr int64_t kLastWordsMs = 100;     // of which for what they still say on the screen
constexpr int64_t kPanesMs = 250;
constexpr int64_t kStopNoticeMs = 300;
// One column more than the texts in wait_for_turns() take, which are 38 and 13 wide.
constexpr int kLongStopNotice = 39, kShortStopNotice = 14;  // columns

class Leaving {
public:
    explicit Leaving(Face& face) : face_(face) {}

    // The terminal is given back before anything can take long.
    Result<int> end(const std::function<void(std::string_view typed)>& let_go) {
        // Both count from here, not one after the other: turns that use up their 1000 ms leave 250
        // ms for what follows.
        const Deadline deadline = Deadline::in_ms(kExitBudgetMs), patience = Deadline::in_ms(kTurnBudgetMs);
        const bool by_person =
            face_.exit.has_value();  // else the window was closed, or the process is to end
        const Face::Exit exit = face_.exit.value_or(Face::Exit());
        end_session_crashes();
        // Kept for start_again_updated(), which hands the control dir and its key to the new
        // version.
        auto control = face_.kept<ControlDesk>().close();
        PaneReports& panes = face_.kept<PaneReports>();
        if (!exit.updated) panes.leave(by_person && exit.restart.empty());
        times_->begin("last_words");
        // Leaving the agents while the screen is still ours lets their last words get onto it, for
        // at most 100 ms.
        if (by_person) {
            leave_all();
            wait_for_turns(Deadline::in_ms(kLastWordsMs));
        }
        times_->begin("terminal_release");
        // Taken before paint_last() replaces the picture, as an updated program is told what was
        // on the screen.
        exit_shown_ = face_.screen.shown();
        if (!exit.updated) paint_last();  // else what shows goes on
        // The shell's convention for an end by signal: SIGTERM, which is 15, gives 143. Without a
        // signal it is 0.
        const int signal = face_.screen.asked_to_end(), status = signal ? 128 + signal : 0;
        const std::string typed = face_.screen.give_back();
        if (by_person) impatience_.listen();
        let_go(typed);
        if (exit.failure) return std::unexpected(*exit.failure);
        // Starts after give_back(), as the guard's _exit() would otherwise leave the terminal in
        // our hands. With hooks it has 1250 + 1500 = 2750 ms from here; without, what is left of
        // the 1250 ms. A restart has no guard, which could cut it off before its exec.
        if (exit.restart.empty())
            end_by(has_hooks() ? Deadline::in_ms(kExitBudgetMs + kHooksBudgetMs) : deadline, status, times_);
        if (const size_t unseen = unseen_warnings())
            print(unseen == 1 ? "\n1 more notice was not shown.\n"
                              : fmt::format("\n{} more notices were not shown.\n", unseen));
        if (std::string text = unsent_prompts_text(unsent_, true); !text.empty()) print("\n" + text + "\n");
        std::string resume;
        bool is_stored = true;  // else it may find room in the end
        if (const AgentTab& tab = *face_.agents.find(face_.agents.top_id());
            exit.restart.empty() && tab.was_used() && !tab.session_id().empty()) {
            resume = "\nResume this session with:\nzelk --resume " + tab.session_id() + "\n";
            is_stored = !tab.store() || tab.store()->saved();
        }
        // A session whose store isn't saved yet gets its resume line at the very end, once
        // save_all() has succeeded.
        if (is_stored) print(resume);
        times_->begin("worker_join");
        if (!by_person) {
            // Whoever opens them again can go on with what runs: it ends by nobody's wish.
            if (any_running()) sessions::OpenSession::close_all(patience);
            // Follows close_all() here, whereas for a person's exit the agents were left before
            // the terminal went back.
            leave_all();
        }
        // Uses what remains of the 1000 ms. The notice is for a person who waits, so nobody gets
        // it when the window was closed.
        wait_for_turns(patience, by_person);
        times_->begin("hooks");
        for (const Agents::Entry& entry : face_.agents.all())
            if (const auto& session = entry.tab->session(); session && !entry.tab->child() && session->hooks)
                agent::end_hooks(*session, "exit", agent::hooks_end_by());
        times_->begin("settings_save");
        while (!face_.changes.saved() && !deadline.passed()) wait(deadline);
        times_->begin("pane_reports");
        // Whichever comes first: with 100 ms left until the deadline, the panes get 100 ms and not
        // 250.
        const Deadline heard = Deadline::in_ms(kPanesMs).or_earlier(deadline);  // a manager may be deaf
        while (!panes.all_told() && !heard.passed()) wait(heard);
        // Asked before `restart`, since an update also carries its words there and needs the
        // handover of agents and control dir besides.
        if (exit.updated) return start_again_updated(exit, std::move(control));
        if (!exit.restart.empty()) return start_again(exit);
        times_->begin("session_close");
        // Turns that outlasted the wait are not joined: their sessions are closed under a deadline
        // and the process leaves without save_all(). The times are saved first, because nothing
        // after leave_at_once() runs.
        if (any_running()) {
            sessions::OpenSession::close_all(Deadline::in_ms(kExitBudgetMs));
            times_->save();
            leave_at_once(status);
        }
        if (!save_all()) return 1;
        if (!is_stored) print(resume);
        times_->save();
        return status;
    }

private:
    void leave_all() {
        for (const Agents::Entry& entry : face_.agents.all()) {
            // Collects prompts that were never sent, also those of an agent that waits in `next`;
            // end() prints them once the terminal is back.
            unsent_ += entry.tab->leave();
            if (entry.next) unsent_ += entry.next->leave();
        }
    }

    // Of agents out of sight: what the shown one has to say stays on the terminal.
    size_t unseen_warnings() const {
        size_t count = 0;
        for (const Agents::Entry& entry : face_.agents.all())
            if (entry.id != face_.agents.shown_id()) count += entry.tab->transcript().unseen_warnings();
        return count;
    }

    bool has_hooks() const {
        return std::ranges::any_of(face_.agents.all(), [](auto& entry) {
            return entry.tab->session() && entry.tab->session()->hooks && entry.tab->session()->hooks->on();
        });
    }

    bool any_running() const {
        // Subagents end with who started them.
        return std::ranges::any_of(face_.agents.all(),
                                   [](auto& entry) { return entry.tab->running() && !entry.tab->child(); });
    }

    Result<void> close_all() {
        Result<void> closed;
        // Goes on after a failure, so that one session that can't be saved doesn't keep the others
        // from ending. With several failures the last one is reported.
        for (const Agents::Entry& entry : face_.agents.all())
            if (auto work = entry.tab->take_work())
                if (auto ended = work->end(); !ended) closed = ended;
        return closed;
    }

    // False tells the callers to answer 1 or, in start_again(), not to change over to the other
    // session.
    bool save_all() {
        const auto closed = close_all();
        if (!closed)
            std::fputs(
                ("zelk: couldn't save the session: " + error_reason(closed.error().name) + "\n").c_str(),
                stderr);
        return closed.has_value();
    }

    // Nobody may be there any more to read it.
    static void print(const std::string& text) {
        std::fputs(text.c_str(), stdout);
        // leave_at_once() ends by _exit(), which doesn't flush stdio; text still in the buffer
        // would be lost.
        std::fflush(stdout);
    }

    // One wait, then everything that came of it. The caller has to look at its condition again, as
    // any event ends the wait, not just the one it hopes for.
    void wait(Deadline until) {
        face_.loop.wait(until);
        while (face_.loop.run_next()) face_.layers.sweep();
    }

    // Says what it waits for when that takes a while; ctrl+c ends the wait.
    void wait_for_turns(Deadline deadline, bool told = false) {
        // A default Deadline never passes, so without `told` there is no notice.
        Deadline notice = told ? Deadline::in_ms(kStopNoticeMs) : Deadline();
        bool says = false;
        while (any_running() && !deadline.passed() && !impatience_.shown()) {
            // Wakes for the notice too: with 1000 ms to go, the first wait ends after 300 ms at
            // the latest, prints, and the next one lasts for the rest.
            wait(deadline.or_earlier(notice));
            if (!notice.passed() || !any_running()) continue;
            // Cleared so that the notice is printed once and the waits after it aren't cut to
            // zero.
            notice = {};
            says = true;
            const int columns = face_.screen.size().columns;  // a row that wraps can't be taken back
            if (columns >= kShortStopNotice)
                print(columns >= kLongStopNotice ? "Stopping zelk · ctrl+c to stop waiting\r"
                                                 : "Stopping zelk\r");
        }
        // The notice ended in a carriage return, so the cursor is still at the start of its row
        // and this erases it.
        if (says) print("\x1b[K");
    }

    // In the folder of another session, to go on with it.
    Result<int> start_again(const Face::Exit& exit) {
        const bool saved = save_all();
        // A prompt that won't go along is printed instead, so that its text isn't lost. Whoever
        // sets `unsent` must see to it that the launch has a prompt, as it is dereferenced here.
        if (!exit.unsent.empty())
            std::fputs(
                fmt::format("zelk: {}:\n{}\n", exit.unsent, printable(*face_.launch.prompt, Keep::lines))
                    .c_str(),
                stderr);
        // Stops at the first step that fails. Without a saved session there is neither chdir nor
        // exec, since the new program would resume from an incomplete log. exec_program() comes
        // back just to say why it failed, so reaching the message below means that the restart
        // didn't happen.
        const Error error = !saved ? Error{"SessionNotSaved", {}}
                            : ::chdir(exit.folder.c_str()) == 0
                                ? exec_program(exit.restart, face_.launch.korv_token, -1)
                                : error_from_errno(errno);
        std::fputs(fmt::format("zelk: couldn't start again in {}: {}\nResume the session from that folder "
                               "with:\nzelk --resume {}\n{}",
                               printable(exit.folder), error_reason(error.name), exit.session,
                               exit.prompt.empty() ? "" : "The launch's first prompt was not sent.\n")
                       .c_str(),
                   stderr);
        return 1;
    }

    // As the version that was installed meanwhile.
    Result<int> start_again_updated(const Face::Exit& exit, std::optional<ControlDesk::Handoff> control) {
        // Gathered before save_all(), which takes the work out of the tabs.
        std::vector<LeftAgent> left;
        for (const Agents::Entry& entry : face_.agents.all()) {
            const AgentTab& tab = *entry.tab;
            if (tab.child() || !tab.is_open()) continue;
            // An agent that was never used has no session to go on with; its empty name still
            // carries profile, mode and draft over.
            left.push_back({.session = tab.was_used() ? tab.session_id() : "",
                            .profile = tab.profile(),
                            .mode = tab.access()->now()->mode,
                            .draft = entry.tab->prompt().composer().words(),
                            .shown = {}});
            // The shown agent may be a subagent, and those are skipped above, so the picture goes
            // with the agent that below() relates it to.
            if (face_.agents.below(face_.agents.shown_id(), entry.id)) left.back().shown = exit_shown_;
        }
        const std::string session = face_.agents.shown().session_id();
        if (!save_all()) return 1;
        std::vector<std::string> words = exit.restart;
        // Lives until the exec: the new program gets the descriptor's number in its words, which
        // is worth something just while it is open.
        Fd key;
        if (control) {
            auto handed = hand_on(control->key);
            if (!handed) {
                std::fputs(
                    "zelk: update installed, but zelk could not hand its control dir to the new version, so "
                    "it quit instead of restarting.\n",
                    stderr);
                return 1;
            }
            key = std::move(*handed);
            words.insert(words.begin(),
                         {"--control-dir", control->root, "--control-key-fd", std::to_string(key.get())});
        }
        // Comes after the steps that can still call the restart off, so the list is left for a
        // program that is about to start.
        leave_agents(left);
        const Error error = exec_program(words, face_.launch.korv_token, key.get());
        std::fputs(fmt::format("zelk: update installed, but relaunch failed: {}\nResume this session "
                               "with:\nzelk --resume {}\n",
                               error_reason(error.name), session)
                       .c_str(),
                   stderr);
        return 1;
    }

    // Only the conversation stays on the terminal.
    void paint_last() {
        Picture picture;
        picture.conversation = &face_.agents.shown().transcript();
        face_.screen.paint(picture);
    }

    [[noreturn]] static void leave_at_once(int status) {
        end_live_children();
        ::_exit(status);
    }

    // What is left to do may hang, on a disk or a server. The session's records are written by then.
    static void end_by(Deadline deadline, int status, std::shared_ptr<ExitTimes> times) {
        // Shares ownership of the times, as the thread is detached and may outlast the Leaving
        // that made them. If end() returns first and the process exits, the guard goes with it.
        auto guard = Thread::start("last", [deadline, status, times = std::move(times)] {
            while (!deadline.passed()) ::poll(nullptr, 0, deadline.poll_ms());
            times->save();
            leave_at_once(status);
        });
        if (guard) guard->detach();
    }

    Face& face_;
    Impatience impatience_{face_.loop};
    UnsentPrompts unsent_;
    Screen::Shown exit_shown_;
    const std::shared_ptr<ExitTimes> times_ = std::make_shared<ExitTimes>();
};

}  // namespace

Result<int> leave(Face& face, const std::function<void(std::string_view typed)>& let_go) {
    return Leaving(face).end(let_go);
}

}  // namespace zelk::tui
