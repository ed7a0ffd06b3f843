/*
 * Writes a changed setting to the global settings in a job and tells the person only when there is
 * something to know. After the write it reads the setting sources again, to find out whether a
 * source other than the user's will decide the value at the next start. The job works out the
 * notice, and the closure it returns adds that to the transcript.
 */
#include "engine/tui/commands/save_setting.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/trace/trace.h"
#include "engine/config/setting_sources.h"
#include "engine/config/write_settings.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/jobs.h"

namespace zelk::tui {
namespace {

std::string_view source_word(config::Source source) {
    switch (source) {
        case config::Source::default_: return "compiled_default";
        case config::Source::project: return "project";
        case config::Source::user: break;
        case config::Source::workspace: return "user_workspace";
        case config::Source::environment: return "process_override";
    }
    // Reached for the user source, and for a value outside the enum as well.
    return "user";
}

// An indeterminate commit gets its own words, since the file may or may not hold the new value;
// other errors say plainly that it was not saved.
Notice not_saved(std::string_view about, std::string_view error) {
    std::string text =
        error == "SettingsCommitIndeterminate"
            ? fmt::format("global settings persistence uncertain (scope=global, error={})", error)
            : fmt::format("active for this process but not saved to global settings ({})", error);
    return {.tone = Notice::Tone::error, .title = std::string(about), .text = std::move(text), .extra = {}};
}

// Each part opens with "; " so that it can follow any sentence, and the result is empty if there
// is nothing to tell. One value in two workspaces gives "; normalized 1 legacy value across 2
// workspaces".
std::string recoveries(const config::SettingsWritten& written) {
    std::string text;
    if (const size_t values = written.removed_overrides)
        text = fmt::format("; normalized {} legacy value{} across {} workspace{}", values,
                           values == 1 ? "" : "s", written.touched_workspaces,
                           written.touched_workspaces == 1 ? "" : "s");
    for (const std::string& path : written.snapshots) text += "; recovery=" + path;
    return text;
}

// Nothing when all went as one expects.
std::optional<Notice> saved(std::string_view about, const std::string& workspace,
                            const config::UserChange& change, const config::SettingsWritten& written) {
    // If this fails the write has still succeeded, hence a warning that says "saved" and not an
    // error.
    auto sources = config::find_setting_sources(workspace, config::SettingScope::all);
    if (!sources)
        return Notice{
            .tone = Notice::Tone::warning,
            .title = std::string(about),
            .text = fmt::format("saved to global settings (scope=global); next-startup source unknown ({}){}",
                                sources.error().name, recoveries(written)),
            .extra = {}};
    std::string others;
    auto look_at = [&](std::string_view key, std::string_view shown) {
        const auto& entries = sources->entries;
        // Searched from the back, because the last entry of a key is taken as the one that
        // decides. No entry, or one from the user's settings, needs no mention.
        auto last = std::find_if(entries.rbegin(), entries.rend(),
                                 [&](const config::SettingEntry& entry) { return entry.key == key; });
        if (last == entries.rend() || last->source == config::Source::user) return;
        // The first find brings the opening words and later ones a comma: "model=project,
        // permission_mode=process_override". An empty string marks the first, so recoveries must
        // be added only after all keys were looked at.
        others +=
            fmt::format("{}{}={}", others.empty() ? "; fresh sessions here use higher-precedence " : ", ",
                        shown, source_word(last->source));
    };
    // A model is stored under its provider's key but shown simply as "model".
    if (change.model) look_at("models." + change.model->provider, "model");
    for (const auto& [key, value] : change.values) look_at(key, key);
    others += recoveries(written);
    if (others.empty()) return std::nullopt;
    return Notice{
        .title = std::string(about), .text = "saved to global settings (scope=global)" + others, .extra = {}};
}

}  // namespace

void save_setting(Jobs& jobs, AgentTab& tab, std::string_view about, config::UserChange change) {
    // Read before the job starts, so the job need not look at the tab's permissions. The job keeps
    // a reference to the tab for its notice, so the tab has to outlive it.
    std::string workspace = tab.permissions().folders.empty() ? "" : tab.permissions().folders.front();
    (void)jobs.start("settings",
                     [&tab, workspace = std::move(workspace), about = std::string(about),
                      change = std::move(change)](const Cancel&) -> Jobs::Done {
                         auto written = config::write_settings(change);
                         if (!written) trace("tui", "{} not saved: {}", about, written.error().name);
                         auto notice = written ? saved(about, workspace, change, *written)
                                               : std::optional(not_saved(about, written.error().name));
                         // An empty result means the save went as expected, and the transcript
                         // stays quiet.
                         if (!notice) return {};
                         return [&tab, notice = *notice] { tab.transcript().add_notice(notice); };
                     });
}

}  // namespace zelk::tui
