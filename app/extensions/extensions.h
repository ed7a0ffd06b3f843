#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "app/extensions/server_definition.h"
#include "app/parts/main_window.h"
#include "base/text/interface_language.h"
#include "ui/input/text_input.h"

// What the agent can reach beyond its own tools: servers, services, helpers, hooks. All of it is kept by the
// program's own commands, which the pages run and whose words they show.
namespace zelk::app {

struct McpServerRow {
    std::string name, source, transport, status;
    std::optional<uint64_t> tools;
    std::optional<std::string> login;
    bool is_of_project() const { return source != "profile" && source != "global"; }
    bool is_remote() const { return transport == "http" || transport == "sse"; }
    bool is_connected() const;
};
struct HookRow {
    std::string id, event, matcher, command, file, status;
};
struct HooksListing {
    std::vector<HookRow> hooks;
    std::vector<std::string> problems;
    std::vector<std::string>
        servers;       // that the folder's trust lets start, too, with all that they are given
    std::string seen;  // what all of this is, for the command that trusts it
    bool enabled = false;
};

struct ExtensionsMemory {
    std::vector<McpServerRow> servers;
    std::optional<Result<HooksListing>> hooks;  // none: not read yet
    std::string busy;                           // what the one command that runs is about; empty: none runs
    std::optional<NamedServer> proposed;        // by a catalogue: a person is to agree
    ui::Entity<ui::TextInput> server_name = ui::make_text_input({.placeholder = "Name"_t}),
                              server_target =
                                  ui::make_text_input({.placeholder = "https://… or a command"_t}),
                              connector_search = ui::make_text_input({.placeholder = "Search connectors"_t}),
                              skill_source =
                                  ui::make_text_input({.placeholder = "owner/name or a git address"_t}),
                              agent_name = ui::make_text_input({.placeholder = "Name"_t});
};

// Reads the lists again, when a page is entered and after each change.
void read_servers(MainWindow& window, Cx& cx);
void read_hooks(MainWindow& window, Cx& cx);
// True once for each time that the page comes into sight; its element has this name.
bool comes_into_sight(Cx& cx, std::string_view page);

// The program's own command line, in the project. Its answer; else its last word on what went wrong. `set`:
// variables of this run.
using Variables = std::vector<std::pair<std::string, std::string>>;
Result<std::string> run_own_command(const background::AppStore& store, const std::vector<std::string>& words,
                                    const std::string& folder, Phrase otherwise = "Could not complete that"_t,
                                    const Variables& set = {});
// One at a time; `busy` names it. All lists are read again behind it.
void change_extensions(MainWindow& window, Cx& cx, std::string busy, std::vector<std::string> words,
                       Phrase success, void (*then)(MainWindow&, Cx&, const std::string& busy) = nullptr,
                       Variables set = {});
void sign_in_to_server(MainWindow& window, Cx& cx, const std::string& name);
void check_server(MainWindow& window, Cx& cx, const std::string& name);
void add_server(MainWindow& window, Cx& cx, const NamedServer& server);  // and signs in to it

ui::Element connectors_page(MainWindow& window, Cx& cx);
ui::Element servers_page(MainWindow& window, Cx& cx);
ui::Element skills_page(MainWindow& window, Cx& cx);
void read_skills(MainWindow& window);  // again, from their folders
ui::Element helpers_page(MainWindow& window, Cx& cx);
ui::Element hooks_page(MainWindow& window, Cx& cx);
ui::Element telegram_card(MainWindow& window, Cx& cx);

// A file that people write themselves: it opens in their editor, after it was made where it is missing.
ui::Element file_row(std::string id, Phrase title, const std::string& path, const ui::Theme& theme);

void connect_extensions(MainWindow& window, Cx& cx);  // once

}  // namespace zelk::app
