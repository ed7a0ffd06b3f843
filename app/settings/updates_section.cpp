/*
 * Builds two sections about versions: the state of the update with its switch, and the list of
 * past releases. The update state is read from the window's app on each drawing, and state_row
 * turns its kind into one row with a fitting label, explanation and control. The buttons only
 * start a check or an install and ask for a new drawing, and the next look of the row follows from
 * the state they leave behind. Without a server address there is neither a state row nor a switch.
 */
#include "app/settings/updates_section.h"

#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/state/releases.h"
#include "app/state/updates.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/upgrade/release.h"
#include "engine/config/release_source.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;
using Kind = UpdateState::Kind;

// Three states share this button under different labels. One id is enough, since state_row draws a
// single state at a time.
Element check_button(Cx& cx, Phrase label) {
    return ui::text_button("update-check", translate(label), false, cx.theme())
        .on_click(cx.listen([](MainWindow& in, Cx& now) {
            check_for_updates(in.app, false);
            now.notify();
        }));
}

// A check, a download and an installed update waiting for its restart get an empty row as control,
// so nothing can be started twice from here.
Element state_row(const UpdateState& state, Cx& cx) {
    const Theme& theme = cx.theme();
    auto row = [&](std::string label, std::optional<std::string> about, Element control) {
        return settings_row(std::move(label), std::move(about), std::move(control), theme);
    };
    switch (state.kind) {
        case Kind::checking: return row(translate("Checking for updates"), {}, ui::row());
        case Kind::up_to_date:
            return row(translate("Zelk is up to date"), {}, check_button(cx, "Check again"_t));
        case Kind::ready: {
            // Releases have numbers of their own, beside the window's.
            std::string about =
                upgrade::release_label(upgrade::this_build()) + " → " + printable(state.version);
            // Keep::lines is asked for here because notes may run over several lines, unlike the
            // version above.
            if (!state.notes.empty()) about += "\n" + printable(state.notes, Keep::lines);
            if (state.by_hand) about += "\n" + translate("Install it the way you installed this version.");
            // An update to be installed by hand keeps this empty control and gets the extra
            // sentence above, so install_update can't be reached from its row.
            Element install = ui::row();
            if (!state.by_hand)
                install = ui::text_button("update-install", translate("Update and restart"), true, theme)
                              .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                  install_update(in.app);
                                  now.notify();
                              }));
            return row(translate("Zelk {version} is ready", {{"version", state.version}}), std::move(about),
                       std::move(install));
        }
        case Kind::downloading:
            return row(translate("Downloading the update"), translate("Zelk restarts when it is ready"),
                       ui::row());
        case Kind::installed:
            return row(translate("Zelk {version} is ready", {{"version", state.version}}),
                       translate("Zelk restarts when the running tasks are done"), ui::row());
        case Kind::failed:
            return row(translate("The update did not finish"), translate(state.error),
                       check_button(cx, "Try again"_t));
        // Idle leaves the switch for the row below it, which offers the first check.
        case Kind::idle: break;
    }
    return row(translate("Updates"), {}, check_button(cx, "Check now"_t));
}

}  // namespace

Element updates_section(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const std::string server = config::release_source().address;
    std::vector<Element> rows;
    // The preference row stays to explain why nothing is checked, with an empty control where the
    // switch would be.
    if (server.empty()) {  // nobody could be asked
        rows.push_back(
            preference_row(window, cx,
                           {.key = "auto_update",
                            .about = translate("This build of Zelk knows no server for new versions.")},
                           ui::row()));
        return settings_section("Updates"_t, std::move(rows), theme);
    }
    rows.push_back(state_row(window.app.update, cx));
    rows.push_back(switch_row(
        window, cx,
        {.key = "auto_update",
         .about = translate("Zelk asks {address} for the newest version. Nothing about you is sent.",
                            {{"address", url_host_text(server)}})},
        "auto-update"));
    return settings_section("Updates"_t, std::move(rows), theme);
}

Element news_section(const Theme& theme) {
    std::vector<Element> rows;
    // Releases appear in the order kReleases holds them, with a "v" put before each version.
    for (const auto& [version, summary] : kReleases)
        rows.push_back(settings_row("v" + std::string(version), std::string(summary), ui::row(), theme));
    return settings_section("What's new"_t, std::move(rows), theme);
}

}  // namespace zelk::app
