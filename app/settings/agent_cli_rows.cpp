/*
 * Lists agent programs with their sign-in state and lets two families of them serve as model
 * providers. look_for_agent_clis asks the programs in the background, and each answer is posted
 * into AgentCliMemory, where add_agent_cli_rows reads it at the next drawing. The buttons of a row
 * open a terminal to sign in, or add and remove a provider whose id is the family name. That id
 * ties the parts together: a row counts as linked when the settings hold a provider with it.
 */
#include "app/settings/agent_cli_rows.h"

#include "app/parts/blocks.h"
#include "app/parts/main_window.h"
#include "app/parts/outcome.h"
#include "app/parts/settings_memory.h"
#include "app/settings/provider_row.h"
#include "app/state/backstage.h"
#include "background/cli_bridge/cli_bridge.h"
#include "background/cli_bridge/sign_in_terminal.h"
#include "base/contains.h"
#include "base/process/opener.h"
#include "base/text/cut.h"
#include "base/text/interface_language.h"
#include "ui/widgets/widgets.h"
#include "ui/window/window.h"

namespace zelk::app {
namespace {

using background::AgentCli, background::AgentCliStatus, background::CliKind;
using ui::Element, ui::Theme;

// Finds the family whose program has this name, or null where its models can't be used here. Click
// handlers keep the pointer, so the kinds must outlive the rows.
const CliKind* linkable(std::string_view program) {
    for (std::string_view family : {"claude-code", "antigravity"})
        if (const CliKind* kind = background::cli_kind_of(family);
            background::names_of(*kind).program == program)
            return kind;
    return nullptr;
}

// Only the program's words are put in lower case, so the query must come in lower case already. An
// empty query matches every program. Descriptions are searched in English, whatever language is
// shown.
bool has_words(const AgentCli& cli, std::string_view query) {
    for (std::string_view words : {cli.name, cli.login_command, cli.description.english})
        if (lower_ascii(words).contains(query)) return true;
    return false;
}

// The number of models goes before the account: with 3 models the account is left out, and with 0
// it is shown if there is one.
std::string connected_words(const AgentCliStatus& status) {
    if (status.models > 0) return translate("Connected · {n} models", {{"n", std::to_string(status.models)}});
    return status.account.empty() ? translate("Connected") : translate("Connected") + " · " + status.account;
}

void sign_in(MainWindow& window, Cx& cx, const AgentCli& cli) {
    const std::string command(cli.login_command);
    if (auto opened = background::open_login_terminal(command); !opened)
        show_outcome(window, fail(opened.error().name, command + ": " + opened.error().text));
    else
        say_on_page(window, translate("Opened terminal for") + " `" + command + "`");
    // Makes look_for_agent_clis ask again once the window is active after having been inactive,
    // since the sign-in happens in another window.
    window.memory.of<AgentCliMemory>().signs_in = true;
    cx.notify();
}

// A linkable program that is signed in but not linked gets "Use models" and the word "Connected".
// One that hasn't answered gets "Connect", and before it "Install" if it has a web page.
// "Disconnect" depends on the provider alone, and linked implies that kind isn't null.
Element controls(Cx& cx, const AgentCli& cli, bool installed, bool signed_in, bool linked) {
    const Theme& theme = cx.theme();
    const std::string program(cli.program);
    Element all = ui::row().gap(8).align(ui::Align::center);
    const CliKind* kind = linkable(program);
    if (signed_in && kind && !linked)
        all.add(ui::text_button("cli-use-" + program, translate("Use models"), true, theme)
                    .on_click(cx.listen(
                        [program](MainWindow& in, Cx& now) { connect_agent_cli(in, now, program); })));
    if (signed_in)
        all.add(ui::text(translate("Connected")).text_size(12.5f, 18).colour(theme.green()).rigid());
    if (!installed && !cli.web_page.empty())
        all.add(
            ui::text_button("cli-inst-" + program, translate("Install"), false, theme)
                .on_click([page = std::string(cli.web_page)](ui::PointerEvent&) { open_with_system(page); }));
    // The handler keeps a reference to cli, so the entry has to live as long as the row, unlike
    // the name, which is copied.
    if (!signed_in)
        all.add(ui::text_button("cli-" + program, translate("Connect"), false, theme)
                    .on_click(cx.listen([&cli](MainWindow& in, Cx& now) { sign_in(in, now, cli); })));
    // Also where the program is gone: its models stay listed until then.
    if (linked)
        all.add(ui::text_button("cli-disc-" + program, translate("Disconnect"), false, theme)
                    .on_click(cx.listen([kind](MainWindow& in, Cx& now) {
                        const std::string id(background::names_of(*kind).family);
                        const auto removed = background::remove_provider(id);
                        show_engine_outcome(in, removed, {});
                        if (removed) say_on_page(in, translate("{name} disconnected", {{"name", id}}));
                        now.notify();
                    })));
    return all;
}

}  // namespace

// Has to be called again as the window's activity changes, for it only compares with what the last
// call saw. Later calls return early unless a sign-in was begun and the window has become active
// again.
void look_for_agent_clis(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<AgentCliMemory>();
    const auto screen = cx.window();
    const bool active = screen && screen->active();
    // signs_in is cleared only on the step from inactive to active, as && doesn't reach the second
    // exchange before that. Until then the wish to ask again is kept.
    if (!std::exchange(memory.was_active, active) && active && std::exchange(memory.signs_in, false))
        memory.asked = false;
    if (std::exchange(memory.asked, true) || !window.app.backstage) return;
    // Old answers go first, so a program that has since been removed doesn't stay listed as
    // installed.
    memory.status.clear();
    // Called from the background job, so it posts the answer to the interface before memory is
    // touched. The name is copied because the view may not last until then, and the weak handle
    // doesn't keep the window alive.
    auto tell = [self = cx.weak()](std::string_view program, AgentCliStatus status) {
        ui::post([self, program = std::string(program), status = std::move(status)] {
            self.update([&](MainWindow& in, Cx& now) {
                in.memory.of<AgentCliMemory>().status.insert_or_assign(program, status);
                now.notify();
            });
        });
    };
    // The result says nothing; the answers have come through tell one by one, so a slow program
    // doesn't hold up the others' rows.
    memory.asking = cx.run(
        [programs = window.app.backstage->cli_bridge.programs(), tell](const Cancel& stop) {
            background::ask_agent_clis(programs, tell, stop);
            return true;
        },
        [](MainWindow&, Cx&, bool) {});
}

void add_agent_cli_rows(MainWindow& window, Cx& cx, std::string_view query, std::vector<Element>& rows) {
    const Theme& theme = cx.theme();
    const auto& known = window.memory.of<AgentCliMemory>().status;
    const auto& providers = window.memory.of<SettingsMemory>().providers;
    for (const AgentCli& cli : background::agent_clis()) {
        if (!has_words(cli, query)) continue;
        const auto status = known.find(cli.program);
        // A program counts as installed once it has answered, so while the answers are awaited
        // each row looks like one that isn't.
        const bool installed = status != known.end(), signed_in = installed && status->second.signed_in;
        const CliKind* kind = linkable(cli.program);
        const bool linked = kind && contains(providers, background::names_of(*kind).family,
                                             &background::ConfiguredProvider::id);
        const std::string login = "  ·  " + std::string(cli.login_command);
        const std::string about = signed_in ? connected_words(status->second)
                                  : installed
                                      ? std::string(cli.login_command) + "  ·  " + translate("CLI ready")
                                      : translate(cli.description) + login;
        rows.push_back(ui::row()
                           .id("agent-cli", cli.program)
                           .gap(12)
                           .align(ui::Align::center)
                           .child(provider_mark(kind ? background::names_of(*kind).family : cli.program,
                                                cli.name, "", theme))
                           .child(settings_row(std::string(cli.name), about,
                                               controls(cx, cli, installed, signed_in, linked), theme)
                                      .fill_rest()
                                      .min_height(46)));
    }
}

// Does nothing for a program that isn't linkable. The address is taken before the job starts, and
// the provider is added only after it, back in the window.
void connect_agent_cli(MainWindow& window, Cx& cx, std::string_view program) {
    const CliKind* kind = linkable(program);
    if (!kind || !window.app.backstage) return;
    auto& bridge = window.app.backstage->cli_bridge;
    const std::string address = bridge.base_url(*kind);
    if (address.empty()) {
        show_outcome(window, fail("BridgeUnavailable", "Local model bridge is unavailable"_t));
        return cx.notify();
    }
    // Asking a program for its models may take seconds.
    window.memory.of<AgentCliMemory>().connecting = cx.run(
        [programs = bridge.programs(), kind](const Cancel&) mutable -> std::string {
            // This family gets a fixed name and isn't asked. For the other, the first model listed
            // is taken, or an empty name if there is none.
            if (*kind == CliKind::claude_code) return "sonnet";
            const auto models = programs.models(*kind);
            return models.empty() ? std::string() : models.front().id;
        },
        [kind, address](MainWindow& in, Cx& now, std::string model) {
            const std::string id(background::names_of(*kind).family);
            const auto added =
                background::add_provider({.id = id, .base_url = address, .model = std::move(model)});
            show_engine_outcome(in, added, {});
            if (added) say_on_page(in, translate("{name} connected", {{"name", id}}));
            now.notify();
        });
    cx.notify();
}

}  // namespace zelk::app
