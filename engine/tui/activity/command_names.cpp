/*
 * Lists the programs that a shell command line runs, in the order they are read and with repeats
 * kept. Names::read splits the line with policy::read_shell and hands each command to add, which
 * skips assignments and wrappers, looks up variables, drops what is not worth a name and appends
 * subcommands. A script given to a shell goes back through read. Functions and variables are
 * remembered along the way, so they count only for commands read after them.
 */
#include "engine/tui/activity/command_names.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/text/ascii.h"
#include "engine/policy/programs.h"

namespace zelk::tui {
namespace {

// The line itself has depth 0, so scripts at depths 1 and 2 are opened; a shell called inside
// depth 2 is named itself.
constexpr int kMostNested = 2;

using policy::Program;

bool is(std::string_view word, uint16_t what) { return (policy::find_program(word).is & what) != 0; }

bool is_option_or_number(std::string_view word) {
    if (word.starts_with('-')) return true;
    return !word.empty() && word[0] >= '0' && word[0] <= '9' &&
           word.find_first_not_of("0123456789abcdefghijklmnopqrstuvwxyz.") == std::string_view::npos;
}

bool is_subcommand(std::string_view word) {
    return !word.empty() && word[0] >= 'a' && word[0] <= 'z' &&
           word.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-:_") == std::string_view::npos;
}

// "./run.sh" stays as it is: that is how it is called.
std::string_view program_of(std::string_view word) {
    return word.starts_with("./") && word.rfind('/') == 1 ? word : policy::program_name(word);
}

// "$X" where the reader has "${X}", and nothing for what a command prints.
Texts as_written(Texts words) {
    for (std::string& word : words) {
        // Without "${" start is npos, so end is too and the word stays as it is.
        const size_t start = word.find("${"), end = word.find('}', start);
        if (end == word.npos || !std::all_of(word.begin() + static_cast<ptrdiff_t>(start) + 2,
                                             word.begin() + static_cast<ptrdiff_t>(end), is_word_byte))
            continue;
        // The later byte goes first, or end would be off by one. "${X}/bin" becomes "$X/bin";
        // "${}" becomes "$" and then nothing.
        word.erase(end, 1).erase(start + 1, 1);
        if (word == "$") word.clear();
    }
    return words;
}

class Names {
public:
    explicit Names(std::vector<std::string>& names) : names_(names) {}

    void read(std::string_view text, int depth) {
        using Command = policy::ShellReading::Command;
        for (const Command& command : policy::read_shell(text).commands) {
            if (command.role == Command::Role::function_name) functions_.insert(command.words.back());
            if (command.role == Command::Role::runs)
                add(as_written(command.words), command.joined == Command::Joined::by_pipe, depth);
        }
    }

private:
    void add(const Texts& words, bool piped, int depth) {
        size_t at = 0;
        std::string_view wrapper;
        for (; at < words.size(); ++at) {
            const std::string& word = words[at];
            // "X=make" is kept even in front of a command, so that a later "$X" is named "make".
            if (policy::is_assignment(word))
                values_[word.substr(0, word.find('='))] = word.substr(word.find('=') + 1);
            if (is(word, Program::wraps)) {
                wrapper = word;
            } else if (!wrapper.empty() && is_option_or_number(word)) {
                // Adds one for an option's value, on top of the loop's own step. This can carry at
                // past the end, hence the >= below.
                at += takes_value(wrapper, word);
            } else if (!policy::is_assignment(word) && !is(word, Program::before)) {
                break;
            }
        }
        if (at >= words.size()) return;
        const auto value = words[at].starts_with('$') ? values_.find(words[at].substr(1)) : values_.end();
        // A copy, because program may be a view into it and a nested read may change values_. An
        // unknown or empty variable keeps its "$X".
        const std::string command =
            value == values_.end() || value->second.empty() ? words[at] : value->second;
        ++at;
        if (is(command, Program::silent) || functions_.contains(command)) return;
        const std::string_view program = program_of(command);
        // What begins with "-" stands behind the && of a [[ … ]].
        if (program.empty() || program[0] == '-' || (piped && is(program, Program::filters))) return;
        std::string name(program);
        if (!is(program, Program::plain)) {
            if (is(program, Program::shell) && at + 1 < words.size() && is_script_option(words[at]) &&
                depth < kMostNested) {
                // The growth of names_ tells whether the script gave a name. If it did, the shell
                // is left out; if not, the shell stands alone, without the script's text.
                const size_t before = names_.size();
                read(words[at + 1], depth + 1);
                if (names_.size() > before) return;
                at = words.size();
            }
            add_subcommands(words, at, program, name);
        }
        names_.push_back(std::move(name));
    }

    // "sudo -u root rm": the next word belongs to the option.
    static bool takes_value(std::string_view program, std::string_view option) {
        const Program& known = policy::find_program(program);
        return policy::is_listed(known.valued_on_cards, option);
    }

    static bool is_script_option(std::string_view word) {
        // "-c" and "-lc" pass, "--rcfile" does not.
        return word.size() > 1 && word[0] == '-' && word[1] != '-' && word.contains('c');
    }

    static void add_subcommands(const Texts& words, size_t at, std::string_view program, std::string& name) {
        // Options may stand before git's subcommand and would end the loop below at once.
        if (program == "git")
            while (at < words.size() && words[at].starts_with('-'))
                at += takes_value(program, words[at]) ? 2 : 1;
        // Two words at most: "git remote add origin" gives "git remote add". The first word that
        // does not look like a subcommand ends it.
        for (int count = 0; at < words.size() && count < 2; ++at, ++count) {
            const std::string_view word = words[at];
            if (is_subcommand(word)) {
                name.append(" ").append(word);
                continue;
            }
            // A script's file name, such as "gen.py", fails is_subcommand by its dot, but says
            // more than the interpreter alone.
            if (count == 0 && is(program, Program::interprets) && !word.starts_with('-'))
                name.append(" ").append(policy::program_name(word));
            return;
        }
    }

    std::vector<std::string>& names_;
    std::set<std::string> functions_;  // that the line defines itself
    // By name without the "$"; the last assignment read wins, nested scripts included.
    std::map<std::string, std::string> values_;
};

}  // namespace

// Empty when nothing is worth a name, as for a lone "X=1".
std::vector<std::string> command_names(std::string_view command) {
    std::vector<std::string> names;
    Names(names).read(command, 0);
    return names;
}

}  // namespace zelk::tui
