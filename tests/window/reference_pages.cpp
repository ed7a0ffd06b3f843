/*
 * Writes three Markdown pages out of the tables that the program itself runs on, so a change to a
 * setting, command or key reaches them when they are written again. Each page function returns its
 * whole text, put together from fixed paragraphs and Tables, and write_reference_pages saves them
 * one after the other. Text from the program goes through plain() or code() where it could break a
 * cell. A Table without rows gives no text at all, which lets the pages leave out empty parts.
 */
#include "tests/window/reference_pages.h"

#include <fmt/format.h>

#include <string_view>
#include <utility>
#include <vector>

#include "app/parts/commands.h"
#include "app/settings/pages.h"
#include "background/store/preferences.h"
#include "base/files/file.h"
#include "base/text/cut.h"
#include "engine/cli/command_table.h"
#include "engine/cli/help.h"
#include "engine/cli/launch_flags.h"
#include "engine/config/key_table.h"
#include "engine/config/settings.h"
#include "engine/config/shortcuts.h"
#include "engine/tui/commands/command_table.h"
#include "engine/tui/commands/keys.h"

namespace zelk::test {
namespace {

using std::string, std::string_view;

constexpr string_view kWritten =
    "<!-- Written by ./dev docs: change the program's tables, not this page. -->\n";

// Outside of code, "<id>" would be a tag. In a table a bar ends the cell, in code too.
string plain(string_view text) {
    string out;
    for (char c : text) {
        // The backslash goes before the sign: "<id>|all" becomes "\<id>\|all". A ">" needs none
        // once its "<" is escaped.
        if (c == '<' || c == '|' || c == '*') out += '\\';
        out += c;
    }
    return out;
}
string code(string_view text) {
    // Two backticks with nothing between them would show up as signs in the cell, so no text stays
    // no text.
    if (text.empty()) return {};
    string out = "`";
    for (char c : text) {
        // Only the bar is escaped here; between backticks a backslash before "<" or "*" would be
        // shown.
        if (c == '|') out += '\\';
        out += c;
    }
    return out + '`';
}

// A Markdown table that grows by rows. Cells are put in as they come, so the caller escapes them
// and gives as many as there are heads.
class Table {
public:
    // The heads "Key" and "What it does" give "| Key | What it does |" and below it "|---|---|",
    // the line that makes it a table in Markdown.
    explicit Table(std::initializer_list<string_view> heads) {
        string line;
        for (string_view head : heads) {
            fmt::format_to(std::back_inserter(text_), "| {} ", head);
            line += "|---";
        }
        text_ += "|\n" + line + "|\n";
    }
    void row(std::initializer_list<string> cells) {
        for (const string& cell : cells) fmt::format_to(std::back_inserter(text_), "| {} ", cell);
        text_ += "|\n";
        ++rows_;
    }
    // The blank line at the end keeps the text that follows from being read as one more row.
    string text() const { return rows_ ? text_ + '\n' : string(); }

private:
    string text_;
    // Tells a table with rows from one with heads alone, since text_ is filled from the start.
    int rows_ = 0;
};

string settings_page() {
    string page = fmt::format(
        "# Settings\n\n{}\nThe terminal, the window's agents and `zelk ask` read `~/.zelk/settings.json`. "
        "`zelk config set theme dark` changes one there, where the last column has nothing else. `zelk "
        "config` "
        "shows what is set, and `/settings` has the usual ones in a session. A project's `.zelk.json` may "
        "hold those "
        "marked with a *p*.\n\n"
        "Brantel makes Zelk, and Sorvane is its service for models. Korv is a terminal program.\n\n",
        kWritten);
    // Settings as they are when nobody has set anything; the "Without it" column is read from
    // them.
    const config::Settings otherwise;
    Table keys{"Setting", "Without it", "What it does", "To change it"};
    for (const config::SettingsKey& key : config::settings_keys()) {
        if (key.no_longer_used() || key.kind == config::KeyKind::refused || !key.replaced_by.empty() ||
            !key.successor.empty())
            continue;
        // Used for a key and for its switches alike. The mark for project files is the key's, so
        // its switches all carry it or none does.
        auto add = [&](string_view name, string_view description, const config::Member& member, string how) {
            keys.row({code(name) + (key.is(config::kProjectFile) ? " *p*" : ""),
                      code(member.show ? member.show(otherwise) : ""), plain(description), std::move(how)});
        };
        // What the last column says. A preference leaves it empty, which the paragraph above the
        // table explains as "use config set". Otherwise an "@" in the hint stands for the file:
        // "edit @ by hand" becomes "edit the file by hand".
        auto how = [](uint8_t flags, string_view instead) {
            if (flags & config::kPreference) return string();
            if (instead.empty()) return string("edit the file");
            const size_t file = instead.find('@');
            if (file == instead.npos) return plain(instead);
            return plain(instead.substr(0, file)) + "the file" + plain(instead.substr(file + 1));
        };
        // A key with switches gets a row for each of them and none for itself.
        if (key.switches.empty()) add(key.name, key.description, key.member, how(key.flags, key.instead));
        for (const config::Switch& one : key.switches)
            add(one.key, one.description, one.member, how(one.flags, {}));
    }
    page += keys.text();

    page += "## The window's own\n\nThe window's settings (ctrl+,) have these, and a search for them.\n\n";
    for (const app::SettingsPage& shown : app::settings_pages()) {
        Table table{"Setting", "Without it", "What it does"};
        for (const background::Preference& one : background::preferences()) {
            if (one.page != shown.word) continue;
            // The value is kept as it would be written in a file, so true and false become words,
            // and a text loses its quotes.
            const string_view value = one.otherwise == "true"    ? "on"
                                      : one.otherwise == "false" ? "off"
                                                                 : trim(one.otherwise, "\"");
            table.row({plain(one.label.english), string(value), plain(one.about.english)});
        }
        if (const string rows = table.text(); !rows.empty())
            page += fmt::format("### {}\n\n{}", shown.label.english, rows);
    }
    return page;
}

string flag_rows(std::span<const FlagSpec> flags) {
    std::vector<std::pair<string, string_view>> rows;
    for (const FlagSpec& flag : flags) {
        if (flag.hidden || !flag.use_instead.empty()) continue;
        // So a form with a description, followed by one without, gives a single row with both
        // forms, parted by a comma. The very first flag has no row to join and gets its own.
        if (flag.description.empty() && !rows.empty())  // it shares the one above
            rows.back().first += ", " + code(flag.form);
        else
            rows.emplace_back(code(flag.form), flag.description);
    }
    Table table{"Flag", "What it does"};
    for (const auto& [forms, description] : rows) table.row({forms, plain(description)});
    return table.text();
}

string commands_page() {
    string page = fmt::format(
        "# Commands\n\n{}\n[On the command line](#on-the-command-line) · [In a session](#in-a-session) · "
        "[In the window](#in-the-window)\n\n## On the command line\n\n"
        "`zelk` alone starts a session, `zelk \"fix the test\"` one with its first prompt.\n\n{}",
        kWritten, flag_rows(cli::launch_flag_specs()));
    Table standalone{"Flag", "What it does"};
    for (const cli::HelpRow& row : cli::standalone_flags())
        standalone.row({code(row.text), plain(row.description)});
    page += standalone.text();
    for (const cli::CommandSpec& command : cli::commands()) {
        if (command.hidden || !command.run) continue;
        page += fmt::format("### zelk {}\n\n{}.\n\n```\n", command.name, plain(command.summary));
        // Each line of the usage is shown as a full command: "config set" gets "zelk " in front,
        // while a line that has it already stays as it is.
        for (string_view line : split(command.usage, '\n')) {
            line = trim(line);
            page += fmt::format("{}{}\n", line.starts_with("zelk ") ? "" : "zelk ", line);
        }
        page += "```\n\n";
        Table words{"Word", "What it does"};
        for (const cli::SubcommandSpec& word : command.subcommands)
            words.row({code(word.form), plain(word.description)});
        // Either part may be empty: a command without subcommands or listed flags adds nothing
        // here.
        page += words.text() + flag_rows(command.flags);
    }

    page += "## In a session\n\nThey begin with a slash; `/help` lists them, and chooses one.\n\n";
    // The list of sections sets the order, and a command shows up only if its section is in that
    // list.
    for (string_view section : tui::command_sections) {
        Table table{"Command", "What it does"};
        for (const tui::CommandEntry& command : tui::commands())
            if (command.section == section) table.row({code(command.usage), plain(command.description)});
        if (const string rows = table.text(); !rows.empty())
            page += fmt::format("### {}\n\n{}", section, rows);
    }

    page += "## In the window\n\nCtrl+Shift+P finds these, tasks, and the pages of the settings.\n\n";
    Table window{"Command", "Key"};
    for (const app::Command& command : app::commands())
        if (command.offered != app::Command::never)
            window.row({plain(command.label.english), app::shown_keys(command)});
    return page + window.text();
}

string keys_page() {
    string page = fmt::format(
        "# Keys\n\n{}\n## In the terminal\n\n"
        "Others can be bound to commands: `zelk config set shortcuts.alt+m /model`. The first part of this "
        "list can't be.\n\n",
        kWritten);
    Table terminal{"Key", "What it does"};
    // These come first because the paragraph above says that the first part of the list can't be
    // bound.
    for (const config::ReservedChord& one : config::reserved_chords())
        terminal.row({config::chord_text(one.chord), string(one.use)});
    // A chord that is reserved has its row already, so it isn't listed a second time.
    for (const tui::KeyEntry& key : tui::keys())
        if (config::reserved_chord_use(key.chord).empty())
            terminal.row({config::chord_text(key.chord), string(key.use)});
    page += terminal.text() + "## In the window\n\n";
    Table window{"Key", "What it does"};
    // Unlike the page of commands, this doesn't ask whether a command is offered: one that never
    // is, but has a key and a label, still gets its row.
    for (const app::Command& command : app::commands())
        if (!command.keys.empty() && !command.label.empty())
            window.row({app::shown_keys(command), plain(command.label.english)});
    return page + window.text();
}

}  // namespace

Result<void> write_reference_pages(const string& folder) {
    constexpr std::pair<string_view, string (*)()> kPages[] = {
        {"settings", settings_page}, {"commands", commands_page}, {"keys", keys_page}};
    for (const auto& [name, write] : kPages) {
        string page = write();
        // Every page ends in two line breaks, even if its last table came out empty, so one can go
        // and the file still ends its last line.
        page.pop_back();  // a table's blank line
        // The first failure ends the loop and is returned; pages written before it stay written.
        TRY(replace_user_file(fmt::format("{}/{}.md", folder, name), page));
    }
    return {};
}

}  // namespace zelk::test
