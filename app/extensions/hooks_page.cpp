/*
 * Builds the hooks page from the listing that read_hooks puts into ExtensionsMemory, and turns
 * each click into a run of the program's own command line. No handler edits the listing:
 * change_extensions runs the command and the lists are read again, so the page shows what the
 * command really left behind. Until a first reading is there the page shows a spinner, after a
 * failed one the error, and else the banners, the hooks and their files.
 */
#include <sys/stat.h>

#include <algorithm>

#include "app/extensions/extensions.h"
#include "app/parts/blocks.h"
#include "app/state/composer.h"
#include "base/files/home.h"
#include "base/files/path.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

Phrase status_label(std::string_view status) {
    if (status == "trusted") return "Runs"_t;
    if (status == "waiting") return "Waits for trust"_t;
    // A status not named here is shown as off.
    return status == "changed" ? "Changed, trust it again"_t : "Off"_t;
}

Element call_out(Element words, Element button, const Theme& theme) {
    return ui::row()
        .rigid()
        .gap(14)
        .padding(18, 13)
        .margin(ui::Edges{0, 0, 0, 16})
        .align(ui::Align::center)
        .radius(14)
        .border(1, theme.tint_soft)
        .child(std::move(words))
        .child(std::move(button));
}

auto runs(Cx& cx, std::vector<std::string> words) {
    // The handler owns the words and hands over a copy, so it can run more than once. "hooks" is
    // what the one running command is said to be about.
    return cx.listen([words = std::move(words)](MainWindow& in, Cx& now) {
        change_extensions(in, now, "hooks", words, {});
    });
}

// The yes covers the project's servers, too: whoever gives it sees them, as they see the hooks below.
Element trust_question(Cx& cx, const HooksListing& listing) {
    const Theme& theme = cx.theme();
    Element words =
        ui::title_with_words(translate("Some hooks wait for your trust"),
                             translate("Trust them only if you know what their commands do."), theme);
    if (!listing.servers.empty())
        words.add(
            ui::text(translate("This also starts the project's MCP servers, and those that come or change "
                               "later:"))
                .text_size(12.5f, 18)
                .colour(theme.text_muted));
    // Each server is listed in full, since the button below agrees to these as well as to the
    // hooks.
    for (const std::string& server : listing.servers)
        words.add(ui::text(server).mono().text_size(12.5f, 18).colour(theme.text_soft));
    return call_out(std::move(words),
                    ui::text_button("hooks-trust", translate("Trust"), false, theme)
                        .on_click(cx.listen([seen = listing.seen](MainWindow& in, Cx& now) {
                            change_extensions(in, now, "hooks", {"hook", "trust"}, {}, nullptr,
                                              {{"ZELK_HOOKS_SEEN", seen}});
                        })),
                    theme);
}

Element hook_row(Cx& cx, const HookRow& hook, size_t i) {
    const Theme& theme = cx.theme();
    // A hook that waits for trust still has its switch on, because being enabled and being trusted
    // are separate. It can thus be disabled without being trusted first.
    const bool on = hook.status != "disabled";
    // An empty matcher or command takes its dot with it. A hook with the command "make lint" and
    // the status "changed" reads "make lint · Changed, trust it again". Matcher and command come
    // from hook files, so both pass through printable before they are shown.
    return settings_row(hook.event + (hook.matcher.empty() ? "" : " · " + printable(hook.matcher)),
                        (hook.command.empty() ? "" : printable(hook.command, Keep::lines) + " · ") +
                            translate(status_label(hook.status)),
                        ui::toggle_switch("hook/" + std::to_string(i), on, theme)
                            .on_click(runs(cx, {"hook", on ? "disable" : "enable", hook.id})),
                        theme);
}

}  // namespace

Element hooks_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    // A reference and not a copy, so whatever read_hooks stores at once is already seen further
    // down.
    const auto& hooks = window.memory.of<ExtensionsMemory>().hooks;
    // Reading at each build would start over with each redraw, so it is tied to the page's coming
    // into sight. The name must match the id given to the page below, which is set before the
    // early returns so that the spinner and the error carry it, too.
    if (comes_into_sight(cx, "ext-hooks")) read_hooks(window, cx);
    Element page = ui::column()
                       .id("ext-hooks")
                       .child(settings_header("Plugins"_t,
                                              "Hooks run your own commands when the agent reaches a step, "
                                              "like before a tool runs. The zelk CLI uses "
                                              "the same hooks."_t,
                                              theme));
    if (!hooks)
        return std::move(page).child(ui::row().centred().padding(0, 30).child(
            ui::pulse(ui::icon("loading", 18, theme.text_muted), "hooks-spin", 0.3f, 0.9f)));
    // The outer optional says whether anything was read, the inner result whether the reading
    // worked; both are settled before the listing is taken out.
    if (!*hooks) return std::move(page).child(settings_hint(translate_if_known(hooks->error().text), theme));
    const HooksListing& listing = **hooks;
    for (const std::string& problem : listing.problems)
        page.add(
            ui::text(problem).rigid().text_size(12.5f, 18).colour(theme.red).padding(ui::Edges{2, 0, 2, 10}));
    // The hooks stay listed and can be switched or trusted while all of them are off.
    if (!listing.enabled)
        page.add(call_out(ui::title_with_words(translate("Hooks are off"),
                                               translate("No hook runs until you turn them on."), theme),
                          ui::text_button("hooks-on", translate("Turn on"), true, theme)
                              .on_click(runs(cx, {"config", "set", "experimental.hooks", "true"})),
                          theme));
    // A single hook that is new or has changed is enough to ask.
    if (std::ranges::any_of(listing.hooks, [](const HookRow& hook) {
            return hook.status == "waiting" || hook.status == "changed";
        }))
        page.add(trust_question(cx, listing));
    std::vector<Element> rows;
    for (size_t i = 0; i < listing.hooks.size(); ++i) rows.push_back(hook_row(cx, listing.hooks[i], i));
    if (rows.empty()) rows.push_back(settings_hint(translate("No hooks yet"), theme));
    page.add(settings_section("Hooks"_t, std::move(rows), theme));
    std::vector<Element> files;
    files.push_back(file_row("hooks-global", "Your hooks"_t, state_path("hooks.json"), theme));
    const std::string of_project = join_path(current_folder(window.app), ".zelk/hooks.json");
    if (of_project != state_path("hooks.json"))  // a task in the home folder has no project
        files.push_back(file_row("hooks-project", "This project's hooks"_t, of_project, theme));
    return std::move(page).child(settings_section("Hook files"_t, std::move(files), theme));
}

}  // namespace zelk::app
