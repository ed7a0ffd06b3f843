/*
 * Draws the page of MCP servers from ExtensionsMemory and turns clicks and typed text into
 * changes. Typed additions and removals go to change_extensions as the words of an "mcp" command.
 * The text in busy says what is in progress: it takes the buttons from the row of that name and
 * holds back typed additions. A proposed server waits in memory until Add or Cancel takes it out.
 * Reading the servers and the catalogue starts when the page comes into sight.
 */
#include <fmt/format.h>

#include "app/extensions/extensions.h"
#include "app/extensions/market_view.h"
#include "app/parts/blocks.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/interface_language.h"
#include "base/text/letters.h"
#include "base/text/shell_quote.h"
#include "ui/widgets/motion.h"
#include "ui/widgets/widgets.h"

namespace zelk::app {
namespace {

using ui::Element, ui::Theme;

// Gives a line such as "Global · 3 tools · Ready". A known count is shown even when it is 0. The
// server's own status wins; without one, a known count means ready and an unknown one idle.
std::string facts_of(const McpServerRow& server) {
    std::string text = translate(server.is_of_project() ? "Project"_t : "Global"_t);
    if (server.tools) text += fmt::format(" · {} {}", *server.tools, translate("tools"));
    return text + " · " +
           (!server.status.empty() ? translate_if_known(server.status)
                                   : translate(server.tools ? "Ready"_t : "Idle"_t));
}

Element server_row(Cx& cx, const ExtensionsMemory& memory, const McpServerRow& server, size_t i) {
    const Theme& theme = cx.theme();
    Element actions = ui::row().rigid().gap(2).align(ui::Align::center);
    // The row being worked on loses its buttons, so no second action can start from it. The other
    // rows keep theirs.
    if (memory.busy == server.name) {
        actions.add(ui::pulse(ui::icon("loading", 12, theme.accent), "srv-spin", 0.35f, 0.9f));
        actions.add(ui::text(translate("Working")).text_size(12.5f, 18).colour(theme.text_muted));
    } else {
        // The handler keeps its own copy of the name, because the click comes after this draw,
        // when the row's server may have been replaced in memory. The row number in the id tells
        // apart the same button in different rows.
        auto action = [&](std::string_view id, Phrase label,
                          void (*act)(MainWindow&, Cx&, const std::string&)) {
            actions.add(text_action(fmt::format("{}/{}", id, i), translate(label), theme)
                            .on_click(cx.listen(
                                [act, name = server.name](MainWindow& in, Cx& now) { act(in, now, name); })));
        };
        if (server.is_remote()) action("srv-login", "Connect"_t, sign_in_to_server);
        action("srv-chk", "Check"_t, check_server);
        // Doesn't go through the helper above, because a name is not enough here: where the server
        // belongs decides between "--project" and "--global", so that is copied as well.
        actions.add(text_action(fmt::format("srv-rm/{}", i), translate("Remove"), theme)
                        .on_click(cx.listen(
                            [name = server.name, here = server.is_of_project()](MainWindow& in, Cx& now) {
                                change_extensions(in, now, name,
                                                  {"mcp", "remove", here ? "--project" : "--global", name},
                                                  "Server removed"_t);
                            })));
    }
    return settings_row(server.name, facts_of(server), std::move(actions), theme);
}

void add_typed_server(MainWindow& window, Cx& cx) {
    auto& memory = window.memory.of<ExtensionsMemory>();
    // Collapsing leaves single spaces, so the split below yields no empty words.
    const std::string name(trim_white_space(memory.server_name->text())),
        target = collapse_white_space(trim_white_space(memory.server_target->text()));
    // Comes before the fields are cleared, so what was typed stays there while something else is
    // in progress.
    if (name.empty() || target.empty() || !memory.busy.empty()) return;
    // Reads the text more plainly than read_typed_server: the name is the typed one, and a lone
    // "tool" is a program to start, not a package for npx.
    ServerDefinition definition;
    if (target.starts_with("http://") || target.starts_with("https://"))
        definition.url = target;
    else
        for (std::string_view word : split(target, ' ')) definition.command.emplace_back(word);
    // The name and the target are copies, so emptying the fields doesn't touch what is about to be
    // added.
    memory.server_name.cell().value.clear();
    memory.server_target.cell().value.clear();
    change_extensions(window, cx, name, words_to_add(name, definition), "Server added"_t);
}

// Word by word, with nothing in it that wouldn't be seen.
std::string shown_definition(const ServerDefinition& definition) {
    return printable(definition.url.empty() ? shell_join(definition.command) : definition.url);
}

// What a catalogue wants to have run or talked to, before it is.
Element proposal(Cx& cx, const NamedServer& server) {
    const Theme& theme = cx.theme();
    // Decides the question: an address is connected to, while a command would run on this
    // computer. The definition itself is shown under it, so that the user agrees to the exact
    // words and not just to a name.
    const bool remote = !server.definition.url.empty();
    return ui::column()
        .id("mcp-proposal")
        .rigid()
        .gap(10)
        .padding(18)
        .margin(ui::Edges{0, 0, 0, 16})
        .radius(16)
        .border(1, theme.accent)
        .child(ui::text(translate(remote ? "Connect to {name}?"_t : "Let {name} run on this computer?"_t,
                                  {{"name", server.name}}))
                   .text_size(14, 20)
                   .weight(ui::Weight::semibold)
                   .colour(theme.text))
        .child(
            ui::text(shown_definition(server.definition)).mono().text_size(12.5f, 18).colour(theme.text_soft))
        .child(ui::row()
                   .gap(8)
                   .child(ui::text_button("mcp-proposal-add", translate("Add"), true, theme)
                              .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                  // Takes the server from memory at the click and empties its
                                  // place before adding it, so a second click finds nothing and
                                  // adds nothing.
                                  auto& proposed = in.memory.of<ExtensionsMemory>().proposed;
                                  if (proposed) add_server(in, now, *std::exchange(proposed, std::nullopt));
                              })))
                   .child(ui::text_button("mcp-proposal-cancel", translate("Cancel"), false, theme)
                              .on_click(cx.listen([](MainWindow& in, Cx& now) {
                                  // This changes nothing but memory, so the redraw that removes
                                  // the question has to be asked for.
                                  in.memory.of<ExtensionsMemory>().proposed.reset();
                                  now.notify();
                              }))));
}

}  // namespace

Element servers_page(MainWindow& window, Cx& cx) {
    const Theme& theme = cx.theme();
    const auto& memory = window.memory.of<ExtensionsMemory>();
    // Tied to coming into sight because this function runs for each draw; reading here without the
    // condition would start again with every one.
    if (comes_into_sight(cx, "ext-servers")) {
        read_servers(window, cx);
        // The servers' catalogue is lists[0]. Once a page of it has been read, coming back here
        // loads no more.
        if (window.memory.of<MarketMemory>().lists[0].pages == 0)
            load_market(window, cx, MarketKind::servers);
    }
    Element page = ui::column().id("ext-servers");
    page.add(
        settings_header("MCP servers"_t, "Tools that agents get from other programs and services."_t, theme));
    page.add(market_header(window, cx, MarketKind::servers, memory.servers.size()));
    // Stands before the choice between the two views, so the question is seen in the catalogue as
    // well as above the installed servers.
    if (memory.proposed) page.add(proposal(cx, *memory.proposed));
    // The catalogue takes the place of the rows and of the form for adding by hand.
    if (shows_market(window, MarketKind::servers))
        return std::move(page).child(market_view(window, cx, MarketKind::servers));
    std::vector<Element> rows;
    for (size_t i = 0; i < memory.servers.size(); ++i)
        rows.push_back(server_row(cx, memory, memory.servers[i], i));
    if (rows.empty()) rows.push_back(settings_hint(translate("No MCP servers configured yet"), theme));
    page.add(settings_section("Installed"_t, std::move(rows), theme));
    // Both fields and the button lead to add_typed_server. It checks for empty text and for work
    // in progress itself, so the button can stay enabled.
    page.add(ui::row()
                 .gap(8)
                 .align(ui::Align::center)
                 .child(settings_field(memory.server_name, cx, add_typed_server).width(150).rigid())
                 .child(settings_field(memory.server_target, cx, add_typed_server).fill_rest())
                 .child(ui::text_button("srv-add", translate("Add"), true, theme)
                            .on_click(cx.listen(add_typed_server))));
    return page;
}

}  // namespace zelk::app
