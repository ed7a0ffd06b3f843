/*
 * Tells slash commands from prompts for the model and lists the ones this program offers. find()
 * takes the one piece of text out of a prompt's parameters and read() matches its first word,
 * giving a LocalCommand that points into the static table below. announcement() and help() walk
 * the same tables, filtered by has(). command_words() stands apart and splits a typed line into
 * words, minding quotes.
 */
#include "engine/server/commands.h"

#include <vector>

#include "base/json/writer.h"
#include "base/text/cut.h"
#include "engine/server/initialize.h"

namespace zelk::server {
namespace {

using Does = SlashCommand::Does;

// The table and read() share kMods, so the exception made for that command there follows its name.
constexpr std::string_view kBlanks = " \t\r\n", kMods = "mods";

// These are only shown. read() knows both names by itself, so a further entry here needs a branch
// there too, and has() isn't asked about them.
constexpr SlashCommand kFirst[] = {
    {"compact", "Summarize context into a fresh window"},
    {"rename", "Rename the session, or name it again from recent messages"},
};
// The order here is the order clients and help() show. For `runs` entries, `words` is what has()
// looks up, so usage and cost come and go together. LocalCommand::entry points into this array,
// which lives as long as the program.
constexpr SlashCommand kCommands[] = {
    {"help", "List the slash commands", "", Does::helps},
    {"status", "Show runtime configuration and the session ID", "", Does::runs, "status"},
    {"usage", "Show your provider's usage and spend", "", Does::runs, "usage"},
    {"cost", "Show your provider's usage and spend", "", Does::runs, "usage"},
    {"credits", "Show gateway credits balance", "", Does::runs, "credits"},
    {"doctor", "Check the install, config, sessions and skills",
     "[install|config|auth|mcp|sessions|git|skills|themes|--all]", Does::runs, "doctor",
     "install config sessions skills"},
    {"version", "Show the zelk version", "", Does::runs, "--version"},
    {"model", "Show the current model and the models you can choose", "", Does::shows_option, "model"},
    {"effort", "Show the reasoning effort for the current model", "", Does::shows_option, "effort"},
    {"fast", "Show whether Fast mode is on", "", Does::shows_option, "fast"},
    {"ultrafast", "Show whether Ultrafast mode is on", "", Does::shows_option, "ultrafast"},
    {"provider", "Show the model provider and the providers you can choose", "", Does::shows_option,
     "provider"},
    {"permissions", "Show what zelk is allowed to do", "", Does::shows_option, "mode", "permissions"},
    {"mcp", "Manage MCP servers and their logins", "[list|show|add|remove|login|logout|approve|reject]",
     Does::runs, "mcp", "list", true},
    {"hook", "List, trust, and test hooks", "[list|show|trust|untrust|enable|disable|test|log]", Does::runs,
     "hook", "list", true},
    {kMods, "Install and manage mods", "[list|show|add|update|enable|disable|remove]", Does::runs, "mod",
     "list", true},
    {"skills", "List the skills this session can use", "", Does::lists_skills},
    {"workspace", "Manage additional workspace directories", "[list|add PATH|remove PATH|clear]",
     Does::changes_folders, "", "", true},
    {"sessions", "List saved sessions in this workspace", "", Does::runs, "sessions"},
    {"models", "List the models of every connected provider", "", Does::runs, "models"},
    {"settings", "Show settings, or change one with set KEY VALUE", "[set KEY VALUE]", Does::runs, "config",
     "", true},
};

void announce(json::Writer& out, const SlashCommand& command) {
    out.begin_object().member("name", command.name).member("description", command.description);
    // Without a hint the "input" key is left out altogether.
    if (!command.hint.empty()) out.key("input").begin_object().member("hint", command.hint).end_object();
    out.end_object();
}

std::string line_of(const SlashCommand& command) {
    return std::string(command.name) + "  " + std::string(command.description) + "\n";
}

}  // namespace

// Only `runs` entries depend on the command line, and they are looked up by `words`, not by name:
// "settings" is there when "config" is.
bool Commands::has(const SlashCommand& command) const {
    return command.does != Does::runs || runs_(command.words);
}

// Reads " /rename  New title " as the name "rename" and the rest "New title". Names must match
// exactly, case included.
std::optional<LocalCommand> Commands::read(std::string_view text) const {
    using Kind = LocalCommand::Kind;
    text = trim(text, kBlanks);
    if (!text.starts_with('/')) return std::nullopt;
    // Without a blank the search gives npos, and substr(npos) would throw; min makes it the text's
    // end. For "/help" that is 5, so the name is the 4 characters after the slash and the rest is
    // empty.
    const size_t end = std::min(text.find_first_of(kBlanks), text.size());
    const std::string_view name = text.substr(1, end - 1);
    std::string rest(trim(text.substr(end), kBlanks));
    // With words after it, "/compact" matches nothing below either and goes to the model as a
    // prompt. "/rename" is taken with or without a title.
    if (name == "compact" && rest.empty()) return LocalCommand{Kind::compact, nullptr, {}};
    if (name == "rename") return LocalCommand{Kind::rename, nullptr, std::move(rest)};
    // A command that is switched off is no command, and its text goes to the model. Only mods is
    // returned regardless, so the caller has to ask has() about it.
    for (const SlashCommand& command : kCommands)
        if (command.name == name && (has(command) || name == kMods))
            return LocalCommand{Kind::listed, &command, std::move(rest)};
    return std::nullopt;
}

std::optional<LocalCommand> Commands::find(json::Value params) const {
    const json::Value again = zelk_meta(params, "rerun");
    // Here anything but null and false counts as set, since an empty optional differs from false
    // too. The two flags below must really be true.
    const bool reruns = again && !again.is(json::Kind::null) && again.boolean() != false;
    if (reruns || zelk_meta(params, "continueRecovery").boolean().value_or(false) ||
        zelk_meta(params, "freshOutput").boolean().value_or(false))
        return std::nullopt;
    // A command has to stand alone: a block of another kind, or a second text that isn't blank,
    // makes it a prompt. Blank texts are skipped, and if nothing remains, read("") finds no
    // command.
    std::string_view text;
    for (json::Value block : params["prompt"].items()) {
        if (block["type"].text() != "text" || !block["text"].string()) return std::nullopt;
        const std::string_view said = trim(block["text"].text(), kBlanks);
        if (said.empty()) continue;
        if (!text.empty()) return std::nullopt;
        text = said;
    }
    auto command = read(text);
    // compact and rename have no entry, so changesNothing doesn't hold them back.
    const bool changes = command && command->entry && command->entry->changes;
    return changes && zelk_meta(params, "changesNothing").boolean().value_or(false) ? std::nullopt : command;
}

std::string Commands::announcement() const {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("sessionUpdate", "available_commands_update");
    out.key("availableCommands").begin_array();
    for (const SlashCommand& command : kFirst) announce(out, command);
    for (const SlashCommand& command : kCommands)
        if (has(command)) announce(out, command);
    out.end_array().end_object();
    return text;
}

std::string Commands::help() const {
    std::string text;
    for (const SlashCommand& command : kFirst) text += line_of(command);
    for (const SlashCommand& command : kCommands)
        if (has(command)) text += line_of(command);
    return text;
}

// Splits like a simple shell: add "my dir" '' gives three words, the last one empty. A backslash
// is a character like others and escapes nothing.
std::optional<std::vector<std::string>> command_words(std::string_view text) {
    std::vector<std::string> words;
    std::string word;
    // Kept apart from word.empty(), so that a pair of quotes with nothing inside still makes a
    // word.
    bool begun = false;
    char quote = 0;
    for (const char c : text) {
        // Within quotes only the same mark closes, so "it's" keeps its apostrophe. Quotes don't
        // end a word: a"b c"d is one word, ab cd.
        if (quote ? c == quote : c == '"' || c == '\'') {
            quote = quote ? '\0' : c;
            begun = true;
        } else if (quote || !kBlanks.contains(c)) {
            word += c;
            begun = true;
        } else if (std::exchange(begun, false)) {
            words.push_back(std::exchange(word, {}));
        }
    }
    if (quote) return std::nullopt;
    // The last word has no blank after it that would have pushed it.
    if (begun) words.push_back(std::move(word));
    return words;
}

}  // namespace zelk::server
