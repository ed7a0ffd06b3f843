/*
 * Lets a session's hooks judge a change of settings before it is made. holds() translates the
 * change for them and hears them in a job, whose closure makes the change unless they refused;
 * tell_of_model() runs hooks about a model already switched, where a refusal has no effect. Beside
 * that it runs the /hook commands and offers their words in the palette. The three Jobs run
 * independently of each other, and news(), can_stop() and stop() must agree on which of them a
 * person can stop.
 */
#include "engine/tui/hooks/hook_desk.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/agent/change_hooks.h"
#include "engine/config/active_settings.h"
#include "engine/extensions/hooks/hook_set.h"
#include "engine/policy/shell_tokens.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/own_command.h"
#include "engine/tui/app/setting_changes.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/settings/setting_rows.h"
#include "engine/tui/settings/sounds.h"

namespace zelk::tui {
namespace {

using agent::GuardedChange;
using Tone = Notice::Tone;

// Turns true into on, "max" in quotes into max, and leaves a number as it is.
std::string shown_value(std::string_view json) {
    if (json == "true" || json == "false") return json == "true" ? "on" : "off";
    return std::string(trim(json, "\""));
}

std::vector<GuardedChange> changes_of(const SettingChange& change, const AgentTab& tab, Face& face) {
    std::vector<GuardedChange> changes;
    if (change.mode) {
        const PermissionMode now = tab.access()->now()->mode;
        // Choosing the mode already in force is no change, so no hook is asked about it.
        if (now != *change.mode) changes.push_back(agent::mode_change(now, *change.mode));
    }
    const auto is_on = [&](const std::string& key) {
        return contains(change.values.values, std::pair(key, std::string("true")));
    };
    // Two switches make up one level for the hooks: sound.max set to true gives max whatever
    // sound.turn_end says, sound.turn_end alone gives on, and neither gives off.
    if (change.about == "sound")
        changes.push_back({GuardedChange::Kind::setting, "settings", "sound_level",
                           std::string(sound_level(face)),
                           is_on("sound.max")        ? "max"
                           : is_on("sound.turn_end") ? "on"
                                                     : "off"});
    for (const auto& [key, json] : change.values.values) {
        const auto rows = setting_rows();
        const auto row = std::ranges::find(rows, key, &SettingRow::key);
        if (row == rows.end()) continue;  // nobody's to refuse
        const std::string value = shown_value(json);
        // The value before isn't read but derived: for a switch it is the opposite, on for off.
        // Other values have no opposite, so it stays empty.
        const std::string before = value == "on" ? "off" : value == "off" ? "on" : "";
        changes.push_back({GuardedChange::Kind::setting, "settings",
                           std::string(row->hook_name.empty() ? row->key : row->hook_name), before, value});
    }
    if (change.model)
        for (GuardedChange& one : agent::changes_between(tab.model(), *change.model))
            changes.push_back(std::move(one));
    return changes;
}

// The mode goes before the model when a change has both. The texts must begin with "The ", which
// news() cuts off.
std::string what_changes(const SettingChange& change, const std::vector<GuardedChange>& changes) {
    return change.mode ? "The permission mode change"
           : contains(changes, GuardedChange::Kind::model, &GuardedChange::kind) ? "The model change"
                                                                                 : "The setting change";
}

void show(AgentTab& tab, const std::vector<extensions::HookNotice>& notices) {
    for (const extensions::HookNotice& notice : notices)
        say(tab, notice.is_warning() ? Tone::warning : Tone::info, "hooks", notice.line());
}

}  // namespace

HookDesk::HookDesk(Face& face) : face_(face), commands_(face.loop), checks_(face.loop), told_(face.loop) {}

void HookDesk::say(std::string_view text) { tui::say(face_.agents.shown(), Tone::warning, "settings", text); }

// Needs at least one word; run_hook() puts in "list" when none was typed.
void HookDesk::run(const std::vector<std::string>& words) {
    if (commands_.running())
        return tui::say(face_.agents.shown(), Tone::warning, "hook",
                        running_ == "test" ? "/hook test is still running. Press Esc twice to stop it."
                                           : "A /hook command is still running. Wait for it to finish.");
    // Keeps its value after the command ends, so it means something only together with
    // commands_.running().
    running_ = words[0];
    news_ = running_ == "test" ? "Running /hook test… Esc twice stops it" : "Running /hook " + running_ + "…";
    OwnCommand command{.about = "hook", .words = {"hook"}, .in_session = {}};
    command.words.insert(command.words.end(), words.begin(), words.end());
    command.ended = [this](bool) { news_.clear(); };
    run_own_command(face_, commands_, std::move(command));
}

std::string HookDesk::news() const {
    if (checks_.running()) {
        // "The model change" becomes "model change", and the permission mode is shortened further,
        // to read "Checking hooks for the permission mode…".
        const std::string_view change = std::string_view(checked_).substr(std::string_view("The ").size());
        return fmt::format("Checking hooks for the {}… Esc twice stops it",
                           change.starts_with("permission mode") ? "permission mode" : change);
    }
    return told_.running() ? "Running the model switch hooks… Esc twice stops them" : news_;
}

// Of the /hook commands only the test can be stopped; the others have to be waited for.
bool HookDesk::can_stop() const {
    return checks_.running() || told_.running() || (commands_.running() && running_ == "test");
}

// Stops one thing per call: a check first, then a test, then the hooks of a model switch. What
// else runs is left for another call.
void HookDesk::stop() {
    if (checks_.running()) {
        checks_.stop();
        say(checked_ + " was cancelled. Its hooks were stopped.");
    } else if (commands_.running() && running_ == "test") {
        commands_.stop();
        news_.clear();
        tui::say(face_.agents.shown(), Tone::warning, "hook",
                 "/hook test was cancelled. Its hooks were stopped.");
    } else if (told_.running()) {
        told_.stop();
        say("The model switch hooks were stopped.");
    }
}

// True means the change is dealt with here, either under check or turned away, so the caller must
// not make it as well. False leaves it to the caller: there are no hooks, they are switched off,
// or none of them may refuse it.
bool HookDesk::holds(const SettingChange& change) {
    AgentTab* tab = face_.agents.find(change.agent);
    const auto session = tab ? tab->session() : nullptr;
    if (!session || !session->hooks || !face_.settings->now()->settings.hooks) return false;
    std::vector<GuardedChange> changes = changes_of(change, *tab, face_);
    // A second change isn't queued behind a running check but turned away, even one that no hook
    // would refuse. A change that gives the hooks nothing to judge passes.
    if (!changes.empty() && checks_.running()) {
        say("A hook check is still running. Press Esc twice to stop it.");
        return true;
    }
    if (!agent::may_be_refused(*session, changes)) return false;
    // One check at a time is what lets the closure below, news() and stop() share this text.
    checked_ = what_changes(change, changes);
    auto started = checks_.start(
        "change-hooks",
        [this, session, change, changes = std::move(changes)](const Cancel& cancel) -> Jobs::Done {
            auto verdict = agent::hear_changes(*session, changes, cancel);
            return [this, change, verdict = std::move(verdict)] {
                // Looked up again by its id, as the agent may have closed or been replaced while
                // the hooks ran. The change is dropped then, even if they allowed it.
                AgentTab* its = face_.agents.find(change.agent);
                if (!its)
                    return say(checked_ + (face_.agents.was_replaced(change.agent)
                                               ? " was dropped: the session changed while its hooks ran."
                                               : " was dropped: its agent closed while its hooks ran."));
                if (!verdict.refusal.empty()) tui::say(*its, Tone::warning, "settings", verdict.refusal);
                show(*its, verdict.notices);
                // The one place where a held change is made, and only after the notices are shown.
                if (verdict.refusal.empty()) face_.changes.make(change);
            };
        });
    // A check that can't start counts as a refusal, so that no change slips past its hooks.
    if (!started) say(checked_ + " was refused: its hook check could not start.");
    return true;
}

// change.model must be set: it is read without a test.
void HookDesk::tell_of_model(const SettingChange& change, const std::string& before) {
    AgentTab* tab = face_.agents.find(change.agent);
    const auto session = tab ? tab->session() : nullptr;
    if (!session || !session->hooks || !face_.settings->now()->settings.hooks) return;
    std::vector<GuardedChange> done{{GuardedChange::Kind::model_done, {}, {}, before, change.model->model}};
    if (!agent::may_be_refused(*session, done)) return;
    (void)told_.start(
        "model-hooks",
        [this, session, agent = change.agent, done = std::move(done)](const Cancel& cancel) -> Jobs::Done {
            // Only the notices are used: the switch has happened, and a refusal couldn't undo it.
            return [this, agent, verdict = agent::hear_changes(*session, done, cancel)] {
                if (AgentTab* its = face_.agents.find(agent)) show(*its, verdict.notices);
            };
        });
}

void run_hook(Face& face, std::string_view typed) {
    auto words = policy::shell_tokens(typed);
    if (!words)
        return say(face.agents.shown(), Tone::warning, "hook",
                   "/hook: that command line has an unmatched quote or a character zelk doesn't take here.");
    // A bare /hook is the same as /hook list, and run() needs a first word.
    if (words->empty()) words->emplace_back("list");
    face.kept<HookDesk>().run(*words);
}

std::vector<PaletteWord> hook_words(Face& face) {
    std::vector<PaletteWord> events, all, on, off;
    // Offers the events numbered from 0 up to turn_end, which is itself left out. The numbers must
    // have no gaps, as each one is cast to an event.
    for (int i = 0; i < static_cast<int>(extensions::HookEvent::turn_end); ++i)
        events.push_back({.name = std::string(extensions::event_name(static_cast<extensions::HookEvent>(i))),
                          .detail = {}});
    const auto session = face.agents.shown().session();
    // Without a session or hooks the lists stay empty, and the commands are offered all the same.
    if (const auto set = session && session->hooks ? session->hooks->files()->now() : nullptr)
        for (const extensions::HookSet::Hook& hook : set->hooks) {
            const PaletteWord word{.name = hook.definition->id,
                                   .detail = std::string(extensions::event_name(hook.definition->event))};
            // Each hook is offered for show, and then for either enable or disable, whichever
            // would change something.
            all.push_back(word);
            (hook.disabled ? off : on).push_back(word);
        }
    return {{.name = "list", .detail = "the hooks of this folder, and whether each runs"},
            {.name = "show", .detail = "one hook, with its command", .next = std::move(all), .goes_on = true},
            {.name = "trust", .detail = "let those that wait run"},
            {.name = "untrust", .detail = "have this folder's hooks wait again"},
            {.name = "enable",
             .detail = "one that was switched off here",
             .next = std::move(off),
             .goes_on = true},
            {.name = "disable",
             .detail = "switch one off in this folder",
             .next = std::move(on),
             .goes_on = true},
            {.name = "test", .detail = "run those of an event", .next = std::move(events), .goes_on = true},
            {.name = "log", .detail = "what ran last"}};
}

}  // namespace zelk::tui
