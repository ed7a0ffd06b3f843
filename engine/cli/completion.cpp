/*
 * Builds the completion script for bash, zsh or fish and writes it out. run_completion picks the
 * shell, and completion_script has make_tables gather the command table, the launch flags and the
 * standalone flags into nodes, keyed by the command words typed so far. The nodes are then
 * rendered as shell branches and set into that shell's template. Names and descriptions are kept
 * as views, so the texts they point to must last until the script is done.
 */
#include "engine/cli/completion.h"

#include <algorithm>
#include <deque>
#include <optional>

#include "base/contains.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/completion_templates.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/launch_flags.h"
#include "engine/config/key_table.h"

namespace zelk::cli {
namespace {

enum class CompletionShell { bash, zsh, fish };

struct CompletionPair {
    std::string_view name, description;
};
// A name that is already there keeps its place and its first description; the later one is
// dropped.
void add_completion_pair(std::vector<CompletionPair>& words, std::string_view name,
                         std::string_view description) {
    if (!contains(words, name, &CompletionPair::name)) words.push_back({name, description});
}

// What may follow some command words.
struct CompletionNode {
    std::string path;  // "mcp add"
    std::vector<CompletionPair> words, flags;
    SubcommandSpec::Key key = SubcommandSpec::Key::none;
};

// Kept by flag name alone, for all commands together: a name that takes a value under one command
// is read that way under every path.
struct ValueFlag {
    std::string_view name;
    std::vector<std::string_view> values;  // none: anything
};

struct CompletionTables {
    // A deque, because adding a node at the end leaves references to the others valid; a vector
    // could move them.
    std::deque<CompletionNode> nodes{{}};  // the first is the bare command line
    std::vector<ValueFlag> value_flags;

    CompletionNode& find_or_add_completion_node(std::string_view path) {
        auto found = std::ranges::find(nodes, path, &CompletionNode::path);
        return found == nodes.end() ? nodes.emplace_back(CompletionNode{std::string(path), {}, {}}) : *found;
    }
    // An empty list can still be filled by a later call, a filled one stays. Noted with {}, then
    // {a, b}, then {c}, a flag ends with {a, b}.
    void note_value_flag(std::string_view name, std::vector<std::string_view> values) {
        auto found = std::ranges::find(value_flags, name, &ValueFlag::name);
        if (found == value_flags.end())
            value_flags.push_back({name, std::move(values)});
        else if (found->values.empty())
            found->values = std::move(values);
    }
};

void add_flag(CompletionTables& tables, CompletionNode& node, const FlagSpec& flag,
              std::string_view description) {
    // Tested before anything is stored, so a flag that isn't offered isn't noted as a value flag
    // from here either.
    if (flag.hidden || !flag.use_instead.empty() || !flag.name().starts_with('-') || flag.name() == "--")
        return;
    add_completion_pair(node.flags, flag.name(), description);
    // A flag without choices is noted too, with an empty list: the scripts must know that the next
    // word is its value and not a command word.
    if (flag.takes_value())
        tables.note_value_flag(
            flag.name(), flag.choices.empty() ? std::vector<std::string_view>() : split(flag.choices, ' '));
}

void add_command_flags(CompletionTables& tables, CompletionNode& node, std::span<const FlagSpec> flags) {
    for (const FlagSpec& flag : flags) add_flag(tables, node, flag, flag.description);
    // Comes last, so that a "--help" among the command's own flags keeps its own description.
    add_completion_pair(node.flags, "--help", "Show help for this command");
}

// "add slack": the word "slack" after "add". What isn't a plain word stands for an argument.
void add_subcommand(CompletionTables& tables, std::string_view command, const SubcommandSpec& subcommand) {
    // The newest word is held back in `word`, since it is offered at the path before it. For "mcp"
    // and the form "add slack", "add" moves into path when "slack" arrives, which leaves path "mcp
    // add" and word "slack". With "add NAME URL" the loop ends at NAME, leaving "mcp" and "add".
    std::string path(command);
    std::string_view word;
    for (std::string_view next : split(subcommand.form, ' ')) {
        if (!std::ranges::all_of(next, [](char c) { return (c >= 'a' && c <= 'z') || c == '-'; })) break;
        if (!word.empty()) path.append(" ").append(word);
        word = next;
    }
    add_completion_pair(tables.find_or_add_completion_node(path).words, word, subcommand.description);
    // append changes path itself, so this has to follow the line that needs the shorter path.
    // Forms that lead to the same path share a node: their flags add up, and the key is that of
    // the last form.
    CompletionNode& node = tables.find_or_add_completion_node(path.append(" ").append(word));
    add_command_flags(tables, node, subcommand.flags);
    node.key = subcommand.key;
}

// "-r, --resume [last|<id>|<folder>]": two flags, after which "last" may stand.
void add_standalone_flags(CompletionTables& tables, const HelpRow& row) {
    std::vector<std::string_view> values;
    // In the row above, open is 13 and the text has 33 characters, so 18 are taken from 14 on:
    // "last|<id>|<folder>", without the outer brackets. This relies on the closing bracket being
    // the last character. The placeholders are then dropped and only "last" remains.
    const size_t open = row.text.find_first_of("<[");
    if (open != row.text.npos && row.text.substr(open).contains('|')) {
        for (std::string_view value : split(row.text.substr(open + 1, row.text.size() - open - 2), '|'))
            if (value.find_first_of(" <>[]") == value.npos) values.push_back(value);
    }
    for (std::string_view flag : split(row.text.substr(0, open), ',')) {
        flag = trim(flag);
        add_completion_pair(tables.nodes[0].flags, flag, row.description);
        // A lone placeholder such as "<id>" gives no values but still marks the flag as taking
        // one.
        if (open != row.text.npos) tables.note_value_flag(flag, values);
    }
}

CompletionTables make_tables() {
    CompletionTables tables;
    for (const CommandSpec& command : commands()) {
        // find_command has to lead back to this very entry. That leaves out `mod` while mods are
        // switched off, and lets in at most one entry for a name.
        if (command.hidden || !command.run || find_command(command.name) != &command) continue;
        add_completion_pair(tables.nodes[0].words, command.name, command.summary);
        add_command_flags(tables, tables.find_or_add_completion_node(command.name), command.flags);
        for (const SubcommandSpec& subcommand : command.subcommands)
            add_subcommand(tables, command.name, subcommand);
    }
    std::string_view description;
    for (const LaunchFlag& flag : launch_flags()) {
        // A launch flag without a description takes the last one seen before it, so the order of
        // launch_flags() counts.
        if (!flag.spec.description.empty()) description = flag.spec.description;
        add_flag(tables, tables.nodes[0], flag.spec, description);
    }
    // Read after the launch flags: a flag in both lists keeps its launch description, while values
    // found only here still fill its empty list.
    for (const HelpRow& row : standalone_flags()) add_standalone_flags(tables, row);
    return tables;
}

// A key with switches isn't listed itself. Its switches stand in its place, and each is tested by
// its own flags, so with only_preferences a key may give some of them and not others.
std::vector<std::string> setting_names(bool only_preferences) {
    std::vector<std::string> names;
    for (const config::SettingsKey& key : config::settings_keys()) {
        if (key.no_longer_used() || key.kind == config::KeyKind::refused || key.is(config::kIgnored) ||
            !key.successor.empty())
            continue;
        auto fits = [&](uint8_t flags) { return !only_preferences || (flags & config::kPreference); };
        if (key.switches.empty() && fits(key.flags)) names.emplace_back(key.name);
        for (const config::Switch& one : key.switches)
            if (fits(one.flags)) names.emplace_back(one.key);
    }
    return names;
}

// For a text between single quotes.
std::string quote_for_shell(std::string_view text, CompletionShell shell, bool is_zsh_name = false) {
    std::string out;
    for (char c : text) {
        if (c == '\'') {
            // Between single quotes bash and zsh have no escape, so the quote is closed, an
            // escaped one added and the quote opened again: don't becomes don'\''t. Fish takes
            // don\'t.
            out += shell == CompletionShell::fish ? "\\'" : "'\\''";
        } else {
            // Fish reads a backslash as an escape even between single quotes, so it is doubled. In
            // zsh, _describe parts name and description at the first unescaped colon.
            if ((c == '\\' && shell == CompletionShell::fish) || (c == ':' && is_zsh_name)) out += '\\';
            out += c;
        }
    }
    return out;
}

// `words` chooses the list to render, CompletionNode::words or flags. For path "mcp" with the word
// "add", bash gets 'mcp') echo 'add' ;; while zsh and fish also carry the description. The bare
// command line has an empty path and becomes the branch ''.
std::string case_branches(const CompletionTables& tables, std::vector<CompletionPair> CompletionNode::* words,
                          CompletionShell shell) {
    std::string out;
    for (const CompletionNode& node : tables.nodes) {
        // In fish, printf without arguments would still print a line and so offer an empty
        // completion.
        if ((node.*words).empty()) continue;
        std::vector<std::string> parts;
        for (const CompletionPair& word : node.*words) {
            std::string name = quote_for_shell(word.name, shell, shell == CompletionShell::zsh);
            std::string description = quote_for_shell(word.description, shell);
            parts.push_back(shell == CompletionShell::bash  ? name
                            : shell == CompletionShell::zsh ? "'" + name + ":" + description + "'"
                                                            : "'" + name + "' '" + description + "'");
        }
        const std::string all = join(parts, " ");
        out += shell == CompletionShell::bash ? "        '" + node.path + "') echo '" + all + "' ;;\n"
               : shell == CompletionShell::zsh
                   ? "        '" + node.path + "') reply=(" + all + ") ;;\n"
                   : "        case '" + node.path + "'\n            printf '%s\\t%s\\n' " + all + "\n";
    }
    return out;
}

// A flag without listed values gets no branch, and the scripts then offer file names. Names and
// values are not passed through quote_for_shell, so they must be plain words without blanks,
// quotes or characters special to a shell.
std::string value_branches(const CompletionTables& tables, CompletionShell shell) {
    std::string out;
    for (const ValueFlag& flag : tables.value_flags) {
        if (flag.values.empty()) continue;
        const std::string name(flag.name), all = join({flag.values.begin(), flag.values.end()}, " ");
        out += shell == CompletionShell::bash ? "        " + name + ") echo '" + all + "' ;;\n"
               : shell == CompletionShell::zsh
                   ? "        " + name + ") reply=(" + all + ") ;;\n"
                   : "        case " + name + "\n            printf '%s\\n' " + all + "\n";
    }
    return out;
}

// What a word is compared with: a pattern, or fish's list.
std::string alternatives(const std::vector<std::string>& words, CompletionShell shell) {
    if (shell == CompletionShell::fish) return join(words, " ");
    // bash rejects a case branch without a pattern, so an empty list needs ''. Fish's contains
    // accepts an empty list.
    return words.empty() ? "''" : join(words, "|");
}

// The quotes keep a path such as 'mcp add' together: without them fish's contains would see two
// words, and a bash pattern would be a syntax error.
std::string path_patterns(const CompletionTables& tables, SubcommandSpec::Key key, CompletionShell shell) {
    std::vector<std::string> paths;
    for (const CompletionNode& node : tables.nodes)
        if (node.key == key) paths.push_back("'" + node.path + "'");
    return alternatives(paths, shell);
}

std::string completion_script(CompletionShell shell) {
    const CompletionTables tables = make_tables();
    std::vector<std::string> value_flags;
    for (const ValueFlag& flag : tables.value_flags) value_flags.emplace_back(flag.name);
    // In the order of the templates.
    const std::pair<std::string_view, std::string> parts[] = {
        {"@@WORDS@@", case_branches(tables, &CompletionNode::words, shell)},
        {"@@FLAGS@@", case_branches(tables, &CompletionNode::flags, shell)},
        {"@@VALUES@@", value_branches(tables, shell)},
        {"@@TAKES_VALUE@@", alternatives(value_flags, shell)},
        {"@@TAKES_KEY@@", path_patterns(tables, SubcommandSpec::Key::any, shell)},
        {"@@KEYS@@", join(setting_names(false), " ")},
        {"@@TAKES_SETTABLE_KEY@@", path_patterns(tables, SubcommandSpec::Key::preference, shell)},
        {"@@SETTABLE_KEYS@@", join(setting_names(true), " ")}};
    std::string_view rest = shell == CompletionShell::bash  ? kBashCompletion
                            : shell == CompletionShell::zsh ? kZshCompletion
                                                            : kFishCompletion;
    std::string script;
    // Each template must hold every mark once and in this order, because the search goes on behind
    // the last one found. Without a mark, find would give npos and remove_prefix would go past the
    // end. Inserted text isn't searched, so a description that contains a mark stays as it is.
    for (const auto& [mark, text] : parts) {
        const size_t at = rest.find(mark);
        script.append(rest.substr(0, at)).append(text);
        rest.remove_prefix(at + mark.size());
    }
    return script.append(rest);
}

std::optional<CompletionShell> parse_completion_shell(std::string_view name) {
    if (name == "bash") return CompletionShell::bash;
    if (name == "zsh") return CompletionShell::zsh;
    if (name == "fish") return CompletionShell::fish;
    return std::nullopt;
}

}  // namespace

// Complaint and usage go through write_err with status 2, so `eval "$(zelk completion bash)"` gets
// nothing to run after a wrong call. With no word, or more than one, complaint stays empty and the
// usage line stands alone.
Result<int> run_completion(const Invocation& invocation) {
    std::string complaint;
    if (invocation.words.size() == 1) {
        const std::string& name = invocation.words[0];
        if (auto shell = parse_completion_shell(name)) {
            TRY(write_out(completion_script(*shell)));
            return 0;
        }
        complaint = "zelk completion: unknown shell " + printable(name) + "; choose bash, zsh, or fish\n";
    }
    TRY(write_err(complaint + usage_line(invocation.command)));
    return 2;
}

}  // namespace zelk::cli
