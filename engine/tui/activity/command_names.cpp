#include "engine/tui/activity/command_names.h"

#include <algorithm>
#include <map>
#include <set>

#include "engine/policy/shell_reading.h"

namespace zelk::tui {
namespace {

constexpr int kMostNested = 2;

bool one_of(std::string_view list, std::string_view word) {
    if (word.empty()) return false;
    for (size_t at = 0; (at = list.find(word, at)) != std::string_view::npos; at += word.size())
        if ((at == 0 || list[at - 1] == ' ') &&
            (at + word.size() == list.size() || list[at + word.size()] == ' '))
            return true;
    return false;
}

constexpr std::string_view kBuiltIn =
    ". : [ [[ cd set popd true exit wait trap pushd unset shopt alias umask break export source ulimit "
    "return "
    "continue test fi in for case esac done select function }";
constexpr std::string_view kBefore = "! { if do then else elif while until";
constexpr std::string_view kWrappers = "env sudo time exec nice nohup command builtin timeout";
constexpr std::string_view kFilters =
    "nl less more fold egrep fgrep column rg jq wc tr sed awk cut tee cat head tail grep sort uniq";
// Their first word is none that says what they do.
constexpr std::string_view kPlain =
    "rg jq wc tr sed awk cut tee cat head tail grep sort uniq ls fd rm cp mv ln du df ps pwd tar zip ssh scp "
    "seq "
    "echo find date curl wget diff stat kill open file sleep mkdir rmdir touch chmod chown xargs which pkill "
    "pgrep "
    "unzip rsync watch uname printf whoami dirname basename realpath readlink";
constexpr std::string_view kShells = "sh zsh bash dash ksh";
constexpr std::string_view kInterpreters =
    "sh zsh bash dash bun php tsx fish node deno ruby perl python python3";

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

class Names {
public:
    explicit Names(std::vector<std::string>& names) : names_(names) {}

    void read(std::string_view text, int depth) {
        using Role = policy::ShellReading::Role;
        const policy::ShellReading shell = policy::read_shell(text);
        size_t last = 0;  // of the commands that are piped together
        for (size_t i = 0; i < shell.commands.size(); ++i) {
            // "a|b)" comes as two.
            last = std::max(last, i);
            while (last + 1 < shell.commands.size() && shell.piped[last + 1]) ++last;
            if (shell.roles[i] == Role::function_name) functions_.insert(shell.commands[i].back());
            if (shell.roles[i] == Role::runs && shell.roles[last] != Role::case_pattern)
                add(shell.commands[i], shell.piped[i], depth);
        }
    }

private:
    void add(const Texts& words, bool piped, int depth) {
        size_t at = 0;
        std::string_view wrapper;
        for (; at < words.size(); ++at) {
            const std::string& word = words[at];
            if (policy::is_assignment(word))
                values_[word.substr(0, word.find('='))] = word.substr(word.find('=') + 1);
            if (one_of(kWrappers, word)) {
                wrapper = word;
            } else if (!wrapper.empty() && is_option_or_number(word)) {
                at += takes_value(wrapper, word);
            } else if (!policy::is_assignment(word) && !one_of(kBefore, word)) {
                break;
            }
        }
        if (at >= words.size()) return;
        const auto value = words[at].starts_with('$') ? values_.find(words[at].substr(1)) : values_.end();
        const std::string command =
            value == values_.end() || value->second.empty() ? words[at] : value->second;
        ++at;
        if (one_of(kBuiltIn, command) || functions_.contains(command)) return;
        const std::string_view program = program_of(command);
        if (program.empty() || (piped && one_of(kFilters, program))) return;
        std::string name(program);
        if (!one_of(kPlain, program)) {
            if (one_of(kShells, program) && at + 1 < words.size() && is_script_option(words[at]) &&
                depth < kMostNested) {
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
    static bool takes_value(std::string_view wrapper, std::string_view option) {
        if (wrapper == "env") return one_of("-u --unset -C --chdir", option);
        if (wrapper == "sudo") return one_of("-u -g -h -p -C -D -R -T -U", option);
        return wrapper == "timeout" && one_of("-s -k", option);
    }

    static bool is_script_option(std::string_view word) {
        return word.size() > 1 && word[0] == '-' && word[1] != '-' && word.contains('c');
    }

    static void add_subcommands(const Texts& words, size_t at, std::string_view program, std::string& name) {
        if (program == "git")
            while (at < words.size() && words[at].starts_with('-'))
                at += words[at] == "-C" || words[at] == "-c" ? 2 : 1;
        for (int count = 0; at < words.size() && count < 2; ++at, ++count) {
            const std::string_view word = words[at];
            if (is_subcommand(word)) {
                name.append(" ").append(word);
                continue;
            }
            if (count == 0 && one_of(kInterpreters, program) && !word.starts_with('-'))
                name.append(" ").append(policy::program_name(word));
            return;
        }
    }

    std::vector<std::string>& names_;
    std::set<std::string> functions_;  // that the line defines itself
    std::map<std::string, std::string> values_;
};

}  // namespace

std::vector<std::string> command_names(std::string_view command) {
    std::vector<std::string> names;
    Names(names).read(command, 0);
    return names;
}

}  // namespace zelk::tui
