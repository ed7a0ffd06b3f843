/*
 * Starts the features of the terminal session from one table of functions, in the table's order,
 * and hands the lasting ones to the caller. A function that gives back null has done its work at
 * the start and leaves nothing to keep.
 */
#include "engine/tui/app/features.h"

#include "engine/tui/accounts/accounts.h"
#include "engine/tui/app/full_access.h"
#include "engine/tui/app/interrupted_turn.h"
#include "engine/tui/app/shell_warning.h"
#include "engine/tui/app/shortcut_keys.h"
#include "engine/tui/app/themes.h"
#include "engine/tui/commands/rename.h"
#include "engine/tui/control/control_desk.h"
#include "engine/tui/control/host_note.h"
#include "engine/tui/control/pane_reports.h"
#include "engine/tui/mcp/server_watch.h"
#include "engine/tui/settings/sounds.h"
#include "engine/tui/updates/update_restart.h"

namespace zelk::tui {
namespace {

// A feature that comes adds its row.
constexpr std::unique_ptr<Feature> (*kFeatures[])(Face&) = {
    [](Face& face) {
        look_for_interrupted_turn(face);
        return std::unique_ptr<Feature>();
    },
    [](Face& face) {
        // The `Accounts` made here lasts only for this call, and nothing stays in the list.
        Accounts(face, 0).retry_sign_outs();
        return std::unique_ptr<Feature>();
    },
    mark_full_access,
    watch_servers,
    watch_themes,
    watch_shortcuts,
    watch_login_shell,
    hear_turns,
    name_sessions,
    watch_for_updates,
    watch_control_folder,
    note_sessions_together,
    report_to_panes,
};

}  // namespace

std::vector<std::unique_ptr<Feature>> start_features(Face& face) {
    std::vector<std::unique_ptr<Feature>> features;
    // Nulls are left out, so whoever goes through the result can call each feature without a
    // check.
    for (auto start : kFeatures)
        if (auto feature = start(face)) features.push_back(std::move(feature));
    return features;
}

}  // namespace zelk::tui
