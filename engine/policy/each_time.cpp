#include "engine/policy/each_time.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/text/cut.h"
#include "engine/policy/direct_plan.h"
#include "engine/policy/programs.h"
#include "engine/policy/routine_commands.h"
#include "engine/policy/rules.h"

namespace zelk::policy {
namespace {

// A command however it is quoted, also within a script.
std::string without_quotes(std::string_view written) {
    std::string text;
    for (size_t i = 0; i < written.size(); ++i) {
        const char c = written[i];
        if (c == '\\' && i + 1 < written.size() && written[i + 1] == '\n')
            ++i;
        else if (!std::string_view("'\"\\").contains(c))
            text += c;
    }
    return text;
}

// `git commit -m "…"`, `rg …`: such a line starts nothing that its texts name.
bool only_mentions(const CommandLine& command) {
    return std::ranges::all_of(command.reading().commands, [](const ShellReading::Command& one) {
        return only_looks(one) || (one.words.size() > 1 &&
                                   is_listed(find_program(program_name(one.words[0])).tells, one.words[1]));
    });
}

// `zelk provider-key ID`, which connections get their keys by.
bool prints_key(const CommandLine& command) {
    if (without_quotes(command.text()).contains("provider-key")) return true;
    // What the shell makes of the word can't be told.
    return std::ranges::any_of(command.started(), [](const Texts& words) {
        if (program_name(words[0]) != "zelk") return false;
        auto word =
            std::find_if(words.begin() + 1, words.end(), [](auto& one) { return !one.starts_with('-'); });
        return word != words.end() && word->find_first_of("$`*?[{") != std::string::npos;
    });
}

// `zelk hook trust` and its like refuse to run for an agent, but know that only where it started them: not of
// those that it has tmux, at or systemd start. The folders where an agent may work stand in the settings,
// too.
bool widens_trust(const CommandLine& command) {
    constexpr std::pair<std::string_view, std::string_view> kPersons[]{
        {"hook", "trust"},   {"hook", "untrust"}, {"hook", "enable"},
        {"hook", "disable"}, {"mcp", "approve"},  {"workspace", "add"}};
    std::string text = without_quotes(command.text());
    for (char& c : text)
        if (std::string_view("\t\r\n;|&()<>[],`").contains(c)) c = ' ';
    auto words = split(text, ' ');
    std::erase_if(words, [](std::string_view word) { return word.empty() || word.starts_with('-'); });
    for (size_t i = 0; i + 2 < words.size(); ++i)
        if ((program_name(words[i]) == "zelk" || words[i].starts_with('$')) &&
            contains(kPersons, std::pair(words[i + 1], words[i + 2])))
            return true;
    return false;
}

// With the variables that lead to Zelk's files, as a shell reads them.
std::string with_home(std::string_view word) {
    std::string text(word);
    for (const std::string name : {"HOME", "ZELK_HOME"})
        if (const char* value = std::getenv(name.c_str()))
            if (const size_t at = text.find("${" + name + "}"); at != text.npos)
                text.replace(at, name.size() + 3, value);
    return text;
}

// Where a path leads that a program opens: "link/.." is above what the link names.
Result<std::string> place_of(std::string_view folder, std::string_view path) {
    const std::string expanded = TRY(expand_home(path));
    const std::string whole = expanded.starts_with('/') ? expanded : join_path(folder, expanded);
    auto real = real_path(whole);
    return real ? real : resolve_path("/", whole, {.may_be_missing = true});
}

// Where the command may be when it names a file: a script goes to other folders first.
Texts folders_of(const CommandAction& run) {
    Texts folders{run.cwd};
    for (const Texts& words : run.command.started()) {
        if (words[0] != "cd" && words[0] != "pushd") continue;
        const std::string_view to = words.size() > 1 ? std::string_view(words.back()) : "~";
        // For `cd`, "link/.." is where the link lies.
        auto folder =
            place_of("/", normal_path(folders.back(), expand_home(with_home(to)).value_or(std::string())));
        if (folder && !contains(folders, *folder)) folders.push_back(*std::move(folder));
    }
    return folders;
}

bool names_secret(const CommandAction& run, const Places& places) {
    constexpr size_t kMostWords = 4096, kMostFolders = 32;  // who hides a name behind more is asked about
    const Texts folders = folders_of(run);
    if (folders.size() > kMostFolders) return true;
    size_t looked_at = 0;
    auto is_secret = [&](std::string_view word) {
        if (++looked_at > kMostWords) return true;
        if (word.empty() || word.size() > 4096) return false;
        const Texts texts = written_out(with_home(word));
        auto leads_there = [&](const std::string& folder, const std::string& text) {
            if (const size_t pattern = text.find_first_of("*?["); pattern != text.npos) {
                const size_t name = text.rfind('/', pattern) + 1;
                const auto before = place_of(folder, text.substr(0, name));
                if (before && places.may_be_own(normal_path(*before, text.substr(name)))) return true;
            }
            const auto path = place_of(folder, text);
            return path && (places.to_read(*path) == Guard::person || places.is_own_folder(*path));
        };
        return std::ranges::any_of(folders, [&](const std::string& folder) {
            return std::ranges::any_of(texts,
                                       [&](const std::string& text) { return leads_there(folder, text); });
        });
    };
    auto names_one = [&](std::string_view word) {
        // Also --file=PATH, @PATH and -fPATH.
        const size_t mark = word.find_last_of("=@:,");
        return is_secret(word) || (mark != word.npos && is_secret(word.substr(mark + 1))) ||
               (word.starts_with('-') && word.size() > 2 && is_secret(word.substr(2)));
    };
    // A variable may be read later.
    const bool keeps_one = std::ranges::any_of(run.command.reading().commands, [&](const auto& command) {
        if (command.role == ShellReading::Command::Role::value)
            return std::ranges::any_of(command.words, names_one);
        return is_assignment(command.words[0]) && names_one(command.words[0]);
    });
    return keeps_one || std::ranges::any_of(run.command.files(), is_secret) ||
           std::ranges::any_of(run.command.started(), [&](const Texts& words) {
               return std::any_of(words.begin() + 1, words.end(), names_one);
           });
}

// A shell may take it for a command.
CommandAction command_of(const TypedInput& typed) { return {.command = typed.text, .cwd = typed.cwd}; }

bool reaches(const CommandAction& run, const Places& places) {
    // Most programs that run without a shell show only names.
    const bool only_lists =
        run.plan && run.plan->reads.empty() &&
        std::ranges::none_of(run.plan->stages, [](const auto& stage) { return stage.git; });
    return ((prints_key(run.command) || widens_trust(run.command)) && !only_mentions(run.command)) ||
           (!only_lists && names_secret(run, places));
}

// The path among the action's that leads to Zelk's own files.
std::string_view own_path(const Action& action, const Places& places) {
    if (auto* change = std::get_if<FileMutation>(&action.detail))
        return places.to_write(change->path) == Guard::person ? std::string_view(change->path)
                                                              : std::string_view();
    if (action.kind != "read") return {};
    auto found = std::ranges::find_if(action.targets,
                                      [&](auto& target) { return places.to_read(target) == Guard::person; });
    return found == action.targets.end() ? std::string_view() : std::string_view(*found);
}

}  // namespace

bool reaches_own_files(const Action& action, const Permissions& permissions, const Places& places) {
    if (auto* run = std::get_if<CommandAction>(&action.detail)) return reaches(*run, places);
    if (auto* typed = std::get_if<TypedInput>(&action.detail)) return reaches(command_of(*typed), places);
    const std::string_view path = own_path(action, places);
    if (path.empty()) return false;
    const RuleContext context{
        .workspace = permissions.folders.empty() ? std::string_view() : permissions.folders[0],
        .own_place = places.own_place(path)};
    return rule_decision(permissions.rules, action, path, context) != PermissionRule::Decision::allow;
}

bool is_guarded(const Action& action, const Permissions& permissions) {
    const Places places(permissions);
    auto guarded = [&](const Action& part) {
        if (auto* change = std::get_if<FileMutation>(&part.detail))
            return places.to_write(change->path) != Guard::none;
        return part.read_only && std::ranges::any_of(part.targets, [&](const std::string& target) {
                   return target.starts_with('/') && places.to_read(target) != Guard::none;
               });
    };
    return guarded(action) || std::ranges::any_of(action.more, guarded);
}

bool needs_each_yes(const Action& action) {
    auto* change = std::get_if<FileMutation>(&action.detail);
    const Places places(change ? Texts{change->workspace_root} : Texts());
    if (change) return places.to_write(change->path) != Guard::none;
    auto* run = std::get_if<CommandAction>(&action.detail);
    return (run && run->reload) || reaches_own_files(action, {}, places);
}

}  // namespace zelk::policy
