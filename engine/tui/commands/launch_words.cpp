/*
 * Builds the rows that the palette shows for /launch. launch_words takes the profiles from a small
 * cache that the face keeps, makes four cells of each one (model, effort, tools, source), puts the
 * current profile first and pads the cells into columns. The widths are known only after all rows
 * are made, so the rows are gone through twice.
 */
#include "engine/tui/commands/launch_words.h"

#include <algorithm>
#include <array>

#include "base/sync/deadline.h"
#include "base/text/display.h"
#include "engine/config/launch_options.h"
#include "engine/config/profiles/find_profile.h"
#include "engine/tui/app/agent_tab.h"
#include "engine/tui/app/agents.h"
#include "engine/tui/app/face.h"
#include "engine/tui/menus/slash_palette.h"
#include "engine/tui/view/footer.h"

namespace zelk::tui {
namespace {

using config::AgentProfile;

// They are read once while somebody types, not with each letter.
class LaunchProfiles {
public:
    explicit LaunchProfiles(Face& face) : face_(face) {}

    // The window slides, as each call sets asked_ms_: calls at 10000, 12000 and 14000 ms share one
    // reading, and a pause of more than 3000 ms leads to a new one. An empty list is read again
    // each time.
    const config::ProfileList& now() {
        constexpr int64_t kStillTypingMs = 3000;
        const int64_t now = monotonic_ms();
        if (all_.profiles.empty() || now - asked_ms_ > kStillTypingMs)
            all_ = config::list_profiles(config::ProfilePlaces::of(face_.workspace));
        asked_ms_ = now;
        return all_;
    }

private:
    Face& face_;
    config::ProfileList all_;
    int64_t asked_ms_ = 0;
};

std::string source_of(const AgentProfile& profile) {
    if (profile.source == config::ProfileSource::mod) return "mod " + profile.mod;
    return profile.source == config::ProfileSource::project ? "project" : "";
}

}  // namespace

std::vector<PaletteWord> launch_words(Face& face) {
    constexpr size_t kColumns = 4;
    const AgentTab& tab = face.agents.shown();
    const std::string current = tab.is_open() && !tab.profile().empty() ? tab.profile() : "main";
    const ModelChoice model = tab.is_open() ? tab.model() : ModelChoice{};
    const bool model_is_set = face.launch.flags.overrides.model.has_value();
    std::vector<std::pair<std::string, std::array<std::string, kColumns>>> rows;
    const config::ProfileList& all = face.kept<LaunchProfiles>().now();
    for (const AgentProfile& profile : all.profiles) {
        // A model set by the launch flags goes before the profile's own, so then each row shows
        // the tab's model.
        const std::string& its = model_is_set || profile.model.empty() ? model.model : profile.model;
        const Effort effort = profile.effort.value_or(model.effort);
        const bool all_tools =
            !profile.tools || (profile.tools->size() == 1 && profile.tools->front() == "*");
        rows.push_back({profile.name,
                        {one_line(short_model_name(its), 32),
                         one_line(effort.empty() || effort == "auto" ? "default" : effort, 16),
                         all_tools ? "all tools" : "custom", one_line(source_of(profile), 36)}});
    }
    const bool is_listed = std::ranges::any_of(rows, [&](const auto& row) { return row.first == current; });
    std::ranges::stable_partition(rows, [&](const auto& row) { return row.first == current; });
    std::array<int, kColumns> widths{};
    for (const auto& [name, cells] : rows)
        for (size_t i = 0; i < kColumns; ++i) widths[i] = std::max(widths[i], display_width(cells[i]));
    std::vector<PaletteWord> words;
    // The current profile gets a row even if the listing lacks it, so the first word is the
    // current one either way.
    if (!is_listed)
        words.push_back({.name = current,
                         .detail = all.limited ? "Not in listing; list limited, type /launch <name>"
                                               : "Not in listing; launch validates this profile",
                         .current = true});
    for (const auto& [name, cells] : rows) {
        std::string detail;
        for (size_t i = 0; i < kColumns; ++i) {
            // A column that is empty in all rows, such as the source, would leave only a gap.
            if (widths[i] == 0) continue;
            if (!detail.empty()) detail += "  ";
            detail += cells[i] + std::string(static_cast<size_t>(widths[i] - display_width(cells[i])), ' ');
        }
        // Of blanks alone find_last_not_of gives npos, and npos + 1 is 0, which leaves an empty
        // string.
        detail.resize(detail.find_last_not_of(' ') + 1);
        if (all.limited && words.empty()) detail += "  List limited; type /launch <name>";
        words.push_back({.name = name, .detail = detail, .current = name == current});
    }
    return words;
}

}  // namespace zelk::tui
