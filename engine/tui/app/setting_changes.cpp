/*
 * Puts a changed setting in force in the running program and writes it to the global settings, one
 * write at a time. A change passes from request(), unless the hook desk holds it, to make(), which
 * alters the agent and the values in force and queues what has to be saved. save_next() moves the
 * first waiting change into a job; the closure that job returns reports the outcome and calls
 * save_next() again, so the chain runs on until waiting_ is empty. saving_ stays true as long as
 * that chain runs.
 */
#include "engine/tui/app/setting_changes.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/text/counted.h"
#include "base/trace/trace.h"
#include "engine/config/active_settings.h"
#include "engine/config/setting_sources.h"
#include "engine/config/write_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/face.h"
#include "engine/tui/app/jobs.h"
#include "engine/tui/hooks/hook_desk.h"

namespace zelk::tui {
namespace {

// The user case leaves the switch and shares the last return, so a value outside the enumeration
// gets a word as well.
std::string_view source_word(config::Source source) {
    switch (source) {
        case config::Source::default_: return "compiled_default";
        case config::Source::project: return "project";
        case config::Source::user: break;
        case config::Source::workspace: return "user_workspace";
        case config::Source::environment: return "process_override";
    }
    return "user";
}

// The change's own wording goes first and makes a warning instead of an error. Otherwise an
// indeterminate commit is called uncertain rather than failed, and "active for this process" is
// left out for a change that waits, since its values were not put in force.
Notice not_saved(const SettingChange& change, std::string_view error) {
    if (!change.not_saved.empty())
        return {.tone = Notice::Tone::warning, .title = change.about, .text = change.not_saved, .extra = {}};
    std::string text =
        error == "SettingsCommitIndeterminate"
            ? fmt::format("global settings persistence uncertain (scope=global, error={})", error)
            : fmt::format("{}not saved to global settings ({})",
                          change.waits ? "" : "active for this process but ", error);
    return {.tone = Notice::Tone::error, .title = change.about, .text = std::move(text), .extra = {}};
}

// Empty when nothing was normalized and there are no snapshots, which lets saved() stay silent.
std::string recoveries(const config::SettingsWritten& written) {
    std::string text;
    if (const size_t values = written.removed_overrides)
        text = fmt::format("; normalized {} across {}", counted(values, "legacy value"),
                           counted(written.touched_workspaces, "workspace"));
    for (const std::string& path : written.snapshots) text += "; recovery=" + path;
    return text;
}

// Nothing when all went as one expects.
std::optional<Notice> saved(std::string_view about, const std::string& workspace,
                            const config::UserChange& change, const config::SettingsWritten& written) {
    auto sources = config::find_setting_sources(workspace, config::SettingScope::all);
    if (!sources)
        return Notice{
            .tone = Notice::Tone::warning,
            .title = std::string(about),
            .text = fmt::format("saved to global settings (scope=global); next-startup source unknown ({}){}",
                                sources.error().name, recoveries(written)),
            .extra = {}};
    std::string others;
    // The search runs from the back, so the last entry with the key decides. If that is a
    // project's theme, the notice gets "; fresh sessions here use higher-precedence
    // theme=project", and further keys follow after a comma. A key without an entry, or one last
    // set by the user, adds nothing.
    auto look_at = [&](std::string_view key, std::string_view shown) {
        const auto& entries = sources->entries;
        auto last = std::find_if(entries.rbegin(), entries.rend(),
                                 [&](const config::SettingEntry& entry) { return entry.key == key; });
        if (last == entries.rend() || last->source == config::Source::user) return;
        if (key == "theme" && last->source == config::Source::environment) return;  // /theme has said so
        others +=
            fmt::format("{}{}={}", others.empty() ? "; fresh sessions here use higher-precedence " : ", ",
                        shown, source_word(last->source));
    };
    // A model is kept per provider, under "models." and the provider's name, but the person reads
    // plain "model".
    if (change.model) look_at("models." + change.model->provider, "model");
    for (const auto& [key, value] : change.values) look_at(key, key);
    others += recoveries(written);
    if (others.empty()) return std::nullopt;
    return Notice{
        .title = std::string(about), .text = "saved to global settings (scope=global)" + others, .extra = {}};
}

struct Written {
    bool saved{};
    std::optional<Notice> notice;
};
// The sources are looked up after the write, so the notice goes by the settings as they stand
// then.
Written write(const SettingChange& change, const std::string& workspace) {
    auto written = config::write_settings(change.values);
    if (written) return {true, saved(change.about, workspace, change.values, *written)};
    trace("tui", "{} not saved: {}", change.about, written.error().name);
    return {false, not_saved(change, written.error().name)};
}

// What the newer change sets as well needn't be written any more; false when nothing is left.
bool remains(config::UserChange& older, const config::UserChange& newer) {
    std::erase_if(older.values, [&](const auto& value) {
        return std::ranges::any_of(newer.values, [&](const auto& next) { return next.first == value.first; });
    });
    // Choices for two providers have different keys, so a newer one replaces only a choice for the
    // same provider.
    if (older.model && newer.model && older.model->provider == newer.model->provider) older.model.reset();
    return !older.values.empty() || older.model;
}

}  // namespace

void SettingChanges::request(SettingChange change) {
    if (!face_.kept<HookDesk>().holds(change)) make(std::move(change));
}

void SettingChanges::make(SettingChange change) {
    // The agent may be gone by now. Its model, its mode, made and the word to the hooks then fall
    // away, while the values are still put in force and saved.
    AgentTab* tab = face_.agents.find(change.agent);
    // Taken before set_model(), so that the hooks can be told the old model, and are told only if
    // the name really differs.
    const std::string model = tab ? tab->model().model : std::string();
    if (tab) {
        if (change.model) tab->set_model(*change.model);
        if (change.mode) tab->access()->set_mode(*change.mode);
    }
    if (!change.waits) hold(change);
    if (tab && change.made) change.made(*tab);
    if (tab && change.model && change.model->model != model)
        face_.kept<HookDesk>().tell_of_model(change, model);
    // A choice for this agent alone has nothing to write and ends here.
    if (change.values.values.empty() && change.values.reset.empty() && !change.values.model) return;
    // With theme=a waiting and theme=b made now, the older change loses its key, is dropped if
    // nothing else is left in it, and only b is written. A change already being saved has left
    // waiting_, so it is not touched and the newer one is written after it.
    std::erase_if(waiting_, [&](SettingChange& older) { return !remains(older.values, change.values); });
    waiting_.push_back(std::move(change));
    if (!saving_) save_next();
}

// A refusal is only traced: the values can still be saved for later sessions.
void SettingChanges::hold(const SettingChange& change) const {
    if (change.values.values.empty()) return;
    if (auto held = face_.settings->change(change.values.values); !held)
        trace("tui", "{} holds for later sessions only: {}", change.about, held.error().name);
}

void SettingChanges::save_next() {
    // Cleared here once nothing waits, which lets the next make() start the chain anew.
    saving_ = !waiting_.empty();
    if (!saving_) return;
    const SettingChange next = std::move(waiting_.front());
    waiting_.erase(waiting_.begin());
    auto tell = [this, agent = next.agent](const std::optional<Notice>& notice) {
        AgentTab* tab = face_.agents.find(agent);
        // The agent may have been closed during the save; its notice then goes to the tab on show.
        if (notice) (tab ? *tab : face_.agents.shown()).transcript().add_notice(*notice);
        save_next();
    };
    auto started =
        face_.jobs.start("settings", [this, tell, next, workspace = face_.workspace](const Cancel&) {
            return [this, tell, next, written = write(next, workspace)] {
                // Values that wait are put in force only after a successful write, and before
                // tell(), which starts the next save.
                if (next.waits && written.saved) hold(next);
                tell(written.notice);
            };
        });
    // A job that didn't start won't call tell(), so it is called here; otherwise saving_ would
    // stay true and the rest of the queue would wait forever.
    if (!started) tell(not_saved(next, started.error().name));
}

}  // namespace zelk::tui
