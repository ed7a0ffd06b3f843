/*
 * Keeps the program up to date and restarts it for a new build when that disturbs nothing. look
 * starts a job that checks for a build and installs it, take records the outcome and sets the time
 * of the next look, and follow decides, each time it is called, whether to restart now, later or
 * not at all. ask is the user's way in: it restarts at once, begins a wait or cancels one. Both
 * ways end in restart, which saves every conversation before it lets go of the process.
 */
#include "engine/tui/updates/update_restart.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/process/environment.h"
#include "base/test_switches.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/release_source.h"
#include "engine/tools/monitor/monitors.h"
#include "engine/tools/shell/jobs.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/open_agent.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/hooks/hook_desk.h"
#include "engine/tui/view/layer.h"

namespace zelk::tui {
namespace {

using Tone = Notice::Tone;
using upgrade::Standing;

constexpr int64_t kFirstLookMs = 10'000;  // the start has other things to do
constexpr int64_t kLookAgainMs = 2000;

// A switch that is missing, unreadable or 0 leaves the usual value.
int64_t test_ms(TestSwitch name, int64_t otherwise) {
    const auto wish = read_number<uint32_t>(test_switch(name));
    return wish.value_or(0) ? *wish : otherwise;
}
int64_t quiet_ms() { return test_ms(TestSwitch::restart_quiet_ms, 2000); }
int64_t first_look_ms() {
    // The switch can only bring the first look forward: 500 gives 500 ms, but 60,000 still gives
    // 10,000.
    return std::min(test_ms(TestSwitch::release_interval_ms, kFirstLookMs), kFirstLookMs);
}

bool has_draft(AgentTab& tab) {
    const Composer& composer = tab.prompt().composer();
    // Images without text are a draft, too.
    return !composer.empty() || !composer.images().empty();
}

class Watch : public Feature {
public:
    explicit Watch(UpdateRestart& restart) : restart_(restart) {}
    void follow() override { restart_.follow(); }
    std::string news() const override { return restart_.news(); }

private:
    UpdateRestart& restart_;
};

}  // namespace

UpdateRestart::UpdateRestart(Face& face)
    : face_(face), next_look_(face.loop, [this] { look(); }), quiet_(face.loop, [] {}), looking_(face.loop) {
    // Without an address for releases, no first look is set.
    if (!config::release_source().address.empty()) next_look_.at(Deadline::in_ms(first_look_ms()));
}

void UpdateRestart::look() {
    const auto loaded = face_.settings->now();
    const config::Settings& settings = loaded->settings;
    // Switched off, this returns without setting another look. off_ remembers it, so that follow
    // can start again once the setting is on.
    off_ = !settings.auto_upgrade;
    if (off_) return;
    const bool dev = settings.update_channel == config::Settings::Channel::dev;
    (void)looking_.start("update", [this, dev](const Jobs::Running& running) -> Jobs::Done {
        // The job doesn't set coming_ itself but hands the change over through running.tell; the
        // outcome goes to take the same way, in the function returned.
        const auto begins = [&](const upgrade::Build& build) {
            running.tell([this, build] { coming_ = build; });
        };
        const Standing standing = upgrade::keep_current(config::release_source(), upgrade::this_build(), dev,
                                                        own_program(), running, begins);
        return [this, standing] { take(standing); };
    });
}

void UpdateRestart::take(const Standing& standing) {
    coming_.reset();
    failed_ = standing.kind == Standing::Kind::failed;
    const bool first = !std::exchange(looked_, true);
    // The same build found again changes nothing here, so one that was cancelled or already tried
    // isn't tried again by itself. A different build starts afresh, with its own waiting time.
    if (standing.kind == Standing::Kind::installed && ready_ != standing.build) {
        ready_ = standing.build;
        ready_since_ms_ = monotonic_ms();
        // One that we just started again for, and that isn't what it says, would have us do so for ever.
        tried_ = first && face_.launch.upgrade_relaunch;
    }
    // The next look is given in wall time and turned into a delay of at least a second: 60,000 ms
    // ahead waits a minute, a moment already past waits 1000 ms.
    next_look_.at(Deadline::in_ms(std::max<int64_t>(standing.next_look_ms - wall_ms(), 1000)));
}

// The first that holds wins: a restart being waited for hides the ready build, that hides a
// download, and a failure shows only when there is nothing else to say.
std::string UpdateRestart::news() const {
    if (state_ == State::when_turn_stops) return "restart pending · ctrl+g cancel";
    if (state_ == State::when_idle) return "update ready · restarts " + awaited() + " · ctrl+g cancels";
    if (ready_) return "update ready: ctrl+g to reload";
    if (coming_) return "updating to " + upgrade::release_label(*coming_) + "...";
    return failed_ ? "update failed" : "";
}

// Anything that a restart would cut off: a turn, queued messages, or commands and monitors in the
// background.
bool UpdateRestart::works() const {
    return std::ranges::any_of(face_.agents.all(), [](const Agents::Entry& entry) {
        const AgentTab& tab = *entry.tab;
        if (tab.running() || !tab.queue().texts().empty() || entry.next) return true;
        // A tab that isn't open counts as work; for a child that is open, the workshop isn't
        // looked at.
        if (!tab.is_open() || tab.child()) return !tab.is_open();
        const tools::Workshop& beside = tab.workshop();
        return (beside.jobs && !beside.jobs->running().empty()) ||
               (beside.monitors && !beside.monitors->list().empty());
    });
}

// Stricter than works: besides running work, whatever the user or the program is in the middle of
// holds a restart back, such as a draft, an open menu, a question or settings not yet saved.
bool UpdateRestart::is_quiet() const {
    if (works() || face_.half_typed || face_.layers.menu_open() || !face_.changes.saved() ||
        face_.kept<HookDesk>().running())
        return false;
    return std::ranges::none_of(face_.agents.all(), [](const Agents::Entry& entry) {
        AgentTab& tab = *entry.tab;
        return has_draft(tab) || !tab.questions().empty() || tab.choosing().running() ||
               tab.opening().running();
    });
}

// Where nothing runs, what is half written holds it up.
std::string UpdateRestart::awaited() const {
    const auto& agents = face_.agents.all();
    const auto writes =
        std::ranges::find_if(agents, [](const Agents::Entry& entry) { return has_draft(*entry.tab); });
    // Work is named before drafts, and the draft in the shown tab before one elsewhere, as that is
    // the line the user has at hand.
    if (works() || writes == agents.end()) return "when idle";
    if (has_draft(face_.agents.shown())) return "when the line is empty";
    return fmt::format("when the line of {} is empty", face_.agents.name_of(writes->id));
}

// What runs is finished, and nothing else begun.
void UpdateRestart::hold(bool on) {
    // Asking for the state it already has does nothing, so no tab is held or released twice in a
    // row.
    if (std::exchange(held_, on) == on) return;
    for (const Agents::Entry& entry : face_.agents.all()) on ? entry.tab->hold() : entry.tab->stay();
}

void UpdateRestart::cancel() {
    hold(false);
    state_ = State::none;
    // Without this, follow would restart for the same build as soon as things are quiet.
    tried_ = true;  // nor by itself
}

void UpdateRestart::ask() {
    AgentTab& tab = face_.agents.shown();
    auto tell = [&](std::string_view text, Tone tone = Tone::info) { say(tab, tone, "update", text); };
    // A second press while a restart is pending takes it back, whatever the other conditions are
    // by then.
    if (state_ != State::none) {
        cancel();
        return tell("restart cancelled; Ctrl+G restarts for the update later");
    }
    if (!face_.settings->now()->settings.auto_upgrade) return tell("auto-upgrade is disabled");
    if (!ready_) return tell("no installed update is ready");
    // Only the shown conversation is checked here, to refuse at once; restart finds out about the
    // others when it saves them.
    if (tab.is_open() && !tab.child() && !tab.store())
        return tell(
            "update paused because this conversation is not safely resumable: SessionPersistenceUnavailable; "
            "run `zelk doctor sessions` for recovery guidance",
            Tone::error);
    if (own_program().empty())
        return tell(
            "update installed, but the executable path could not be resolved: SelfExeNotFound; restart zelk "
            "manually",
            Tone::error);
    if (is_quiet()) return restart();
    const auto runs = [](const Agents::Entry& entry) { return entry.tab->running(); };
    const auto queues = [](const Agents::Entry& entry) { return !entry.tab->queue().texts().empty(); };
    // Two ways to wait. With a turn running and nothing queued, the tabs are held, so that the
    // restart comes right after the turn. With messages queued, or nothing running, no tab is held
    // and the restart waits until all is idle.
    if (std::ranges::any_of(face_.agents.all(), runs) && std::ranges::none_of(face_.agents.all(), queues)) {
        hold(true);
        state_ = State::when_turn_stops;
        return tell(
            "update ready · restarts when the turn stops · ctrl+g cancel · esc esc stop turn · /quit skip");
    }
    state_ = State::when_idle;
    tell("update ready · restarts " + awaited() + " · ctrl+g cancel · /quit skip");
}

// Meant to be called again and again: each call judges the present state and either restarts, sets
// quiet_ for another check or clears it.
void UpdateRestart::follow() {
    if (off_ && face_.settings->now()->settings.auto_upgrade) look();
    if (!ready_ || face_.exit) return;
    const bool asked = state_ != State::none;
    if (asked) {
        // What came too late for the turn that was waited for is work, too.
        const auto waits = [](const Agents::Entry& entry) {
            return !entry.tab->running() && !entry.tab->queue().texts().empty();
        };
        // A message queued while the tabs are held can't begin, and works counts it, so the wait
        // would never end. The tabs are released and the wait becomes the one for idle.
        if (held_ && std::ranges::any_of(face_.agents.all(), waits)) {
            hold(false);
            state_ = State::when_idle;
        }
    } else if (tried_ || !face_.settings->now()->settings.auto_upgrade) {
        return quiet_.at({});
    }
    // A command in the background ends without a word.
    if (!is_quiet()) return quiet_.at(works() ? Deadline::in_ms(kLookAgainMs) : Deadline());
    if (!asked) {
        // Counts from the later of the build's arrival and the last key. With 2000 ms of quiet, a
        // build ready at 10,000, a key at 11,500 and the clock at 12,000, it waits another 1500
        // ms. A restart that was asked for skips this.
        const int64_t since =
            std::max(ready_since_ms_, face_.layers.typed_ms()) + quiet_ms() - monotonic_ms();
        if (since > 0) return quiet_.at(Deadline::in_ms(since));
        // Set before the attempt, so that one that fails isn't repeated on the next call.
        tried_ = true;
    }
    restart();
}

// Needs ready_ to be set, which ask and follow both check. The first conversation that can't be
// saved cancels the restart, which also releases held tabs, and the message tells whether it is
// the one on the screen.
void UpdateRestart::restart() {
    for (const Agents::Entry& entry : face_.agents.all()) {
        const auto saved = entry.tab->save();
        if (saved) continue;
        cancel();
        const bool shows = entry.tab.get() == &face_.agents.shown();
        return say(face_.agents.shown(), Tone::error, "update",
                   fmt::format("restart for the update cancelled because {} conversation is not safely "
                               "resumable: {}; press Ctrl+G to try again",
                               shows ? "this" : "another agent's", saved.error().name));
    }
    trace("upgrade", "starts again as {}", upgrade::release_label(*ready_));
    start_again_updated(face_, ready_->commit);
}

// The key and the watcher both go through face.kept, so that they act on the same pending restart.
void restart_for_update(Face& face) { face.kept<UpdateRestart>().ask(); }

std::unique_ptr<Feature> watch_for_updates(Face& face) {
    return std::make_unique<Watch>(face.kept<UpdateRestart>());
}

}  // namespace zelk::tui
