#include "engine/policy/direct_plan.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/run.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/trace/trace.h"
#include "engine/policy/action.h"
#include "engine/policy/shell_tokens.h"

namespace zelk::policy {
namespace {

using enum RiskClass;
using Stage = DirectPlan::Stage;
using Planned = std::expected<Stage, RiskClass>;
using Words = std::span<const std::string>;

constexpr size_t kLongestCommand = 8192, kMostStages = 8;

std::unexpected<RiskClass> refuse(RiskClass risk) { return std::unexpected(risk); }

// The first character outside of quotes that only a shell understands.
std::optional<RiskClass> shell_syntax(std::string_view text) {
    char quote = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i], next = i + 1 < text.size() ? text[i + 1] : '\0';
        if (quote == '\'') {
            if (c == quote) quote = 0;
        } else if (quote == '"') {
            if (c == '$' || c == '`') return dynamic_shell;
            if (c == '\\' || c == '\n') return unsupported_shell;
            if (c == quote) quote = 0;
        } else {
            switch (c) {
                case '\'':
                case '"': quote = c; break;
                case '\\': ++i; break;  // an escaped quote opens nothing
                case '>': return filesystem_write;
                case '&': return next == '>' ? filesystem_write : unsupported_shell;
                case '<':
                    if (next == '>') return filesystem_write;
                    if (next == '(') return dynamic_shell;
                    if (next == '&' || next == '<') return unsupported_shell;
                    break;
                case '|':
                    if (next == '|') return unsupported_shell;
                    break;
                case '\n':
                case '#':
                case '(':
                case ')':
                case ';':
                case '{':
                case '}': return unsupported_shell;
                case '$':
                case '*':
                case '?':
                case '[':
                case '`':
                case '~': return dynamic_shell;
                default: break;
            }
        }
    }
    return quote == 0 ? std::nullopt : std::optional(unsupported_shell);
}

bool is_count(std::string_view text) {
    if (text.empty() || text.size() > 9 || text[0] == '_' || text.back() == '_') return false;
    return text.find_first_not_of("0123456789_") == std::string_view::npos;
}

std::string plain_count(std::string_view text) {
    std::string digits(text);
    std::erase(digits, '_');
    return digits;
}

// Single-letter options, also several behind one dash, of those that are known to be harmless.
bool take_letters(std::string_view word, std::string_view known, Texts& argv) {
    if (word.size() < 2 || word[0] != '-' || word.find_first_not_of(known, 1) != std::string_view::npos)
        return false;
    for (char letter : word.substr(1)) argv.push_back(std::string("-") + letter);
    return true;
}

struct Context {  // of a whole command
    const std::string& folder;
    const Cancel& cancel;
    bool routine = false;
    Texts shows;
    bool git_is_known = false;
    std::string work_tree, repository;
};

// With all links followed where there is something.
std::string place_of(const Context& context, const std::string& path) {
    std::string written = normal_path(context.folder, path);
    return real_path(written).value_or(written);
}

Planned plan_ls(Words words, Context& context) {
    Stage stage{.argv = {"/bin/ls"}};
    size_t i = 0;
    while (i < words.size() && take_letters(words[i], "1AFadnp", stage.argv)) ++i;
    if (i < words.size() && words[i] == "--")
        ++i;
    else if (std::ranges::any_of(words.subspan(i), [](auto& word) { return word.starts_with('-'); }))
        return refuse(unsupported_argument);
    if (i < words.size()) stage.argv.emplace_back("--");
    for (const std::string& path : words.subspan(i)) {
        context.shows.push_back(place_of(context, path));
        stage.argv.push_back(path);
    }
    return stage;
}

Planned plan_wc(Words words) {
    Stage stage{.argv = {"/usr/bin/wc"}};
    for (const std::string& word : words)
        if (!take_letters(word, "Lclmw", stage.argv)) return refuse(unsupported_argument);
    return stage;
}

Planned plan_head_or_tail(const std::string& program, Words words) {
    if (words.empty()) return Stage{.argv = {"/usr/bin/" + program, "-n", "10"}};
    if (words.size() != 2 || words[0] != "-n" || !is_count(words[1])) return refuse(unsupported_argument);
    std::string count = plain_count(words[1]);
    if (std::stoul(count) > 10'000) return refuse(unsupported_argument);
    return Stage{.argv = {"/usr/bin/" + program, "-n", std::move(count)}};
}

Planned plan_grep(Words words) {
    Stage stage{.argv = {"/usr/bin/grep"}};
    size_t i = 0;
    while (i < words.size() && take_letters(words[i], "EFinv", stage.argv)) ++i;
    const bool ended = i < words.size() && words[i] == "--";
    i += ended;
    if (i + 1 != words.size() || (!ended && words[i].starts_with('-'))) return refuse(unsupported_argument);
    stage.argv.emplace_back("--");
    stage.argv.push_back(words[i]);
    return stage;
}

// The format may only put its arguments one after the other.
Planned plan_printf(Words words) {
    if (words.empty() || words[0].empty() || words[0][0] == '-') return refuse(unsupported_argument);
    const std::string& format = words[0];
    size_t wanted = 0;
    for (size_t i = 0; i < format.size(); ++i) {
        char c = format[i], next = i + 1 < format.size() ? format[i + 1] : '\0';
        if (c < ' ' || c > '~') return refuse(unsupported_argument);
        if (c == '%' && next != '%' && next != 's') return refuse(unsupported_argument);
        if (c == '\\' && next != 'n') return refuse(unsupported_argument);
        wanted += c == '%' && next == 's';
        i += c == '%' || c == '\\';
    }
    Words values = words.subspan(1);
    if (values.size() != wanted ||
        std::ranges::any_of(values, [](auto& value) { return value.starts_with("--"); }))
        return refuse(unsupported_argument);
    Stage stage{.argv = {"/usr/bin/printf"}};
    stage.argv.insert(stage.argv.end(), words.begin(), words.end());
    return stage;
}

std::optional<std::string_view> git_option(std::string_view subcommand, std::string_view word) {
    if (subcommand == "status") {
        if (word == "-s") return "--short";
        if (word == "-b") return "--branch";
        if (is_one_of(word, {"--short", "--branch", "--porcelain", "--porcelain=v1", "-z",
                             "--untracked-files=no", "--untracked-files=normal", "--untracked-files=all"}))
            return word;
    } else if (subcommand == "diff") {
        if (is_one_of(word, {"--cached", "--staged", "--stat", "--shortstat", "--numstat", "--name-only",
                             "--name-status", "--check", "--no-renames"}))
            return word;
    } else if (is_one_of(word, {"--oneline", "--stat", "--shortstat", "--name-only", "--name-status",
                                "--no-merges", "--decorate", "--decorate=short", "--decorate=no"})) {
        return word;
    }
    return std::nullopt;
}

// Why git can't run in the folder with all that it would start turned off. Outside of a repository it will
// only say so.
std::optional<RiskClass> learn_git(Context& context) {
    if (std::exchange(context.git_is_known, true)) return std::nullopt;
    auto known = git::know_repository(context.folder, context.cancel);
    if (!known && known.error() == "NotRepository") return std::nullopt;
    if (!known)
        return known.error() == "GitMissing" || known.error() == "GitTooOld" ? planning_failure : unsafe_git;
    context.work_tree = known->repository.work_tree;
    if (known->is_own && !known->is_moved) {
        context.repository = context.work_tree;
        return std::nullopt;
    }
    if (!context.work_tree.empty()) context.shows.push_back(context.work_tree);
    if (!known->is_own) context.shows.push_back(known->repository.git_dir);
    return std::nullopt;
}

Planned plan_git(Words words, Context& context, bool last_stage) {
    static const Texts kRoutine[]{
        {"remote", "-v"}, {"worktree", "list"}, {"worktree", "list", "--porcelain"}};
    if (Texts all(words.begin(), words.end()); context.routine && contains(kRoutine, all)) {
        if (auto risk = learn_git(context)) return refuse(*risk);
        return Stage{.argv = std::move(all), .git = true};
    }
    if (words.empty() || !is_one_of(words[0], {"status", "diff", "log"})) return refuse(command_owned_input);
    const std::string& subcommand = words[0];
    Texts options{subcommand, "--ignore-submodules=all"};
    if (subcommand != "status") options.emplace_back("--color=never");
    // What counts the commits, or looks for one, must see them all.
    if (subcommand == "log" && last_stage) options.emplace_back("--max-count=100");
    for (size_t i = 1; i < words.size(); ++i) {
        std::string_view word = words[i];
        if (word == "--") {
            options.insert(options.end(), words.begin() + i, words.end());
            break;
        }
        if (subcommand == "log" && word == "-n" && i + 1 < words.size() && is_count(words[i + 1])) {
            options.push_back("--max-count=" + plain_count(words[++i]));
        } else if (subcommand == "log" && word.starts_with("--max-count=") && is_count(word.substr(12))) {
            options.push_back("--max-count=" + plain_count(word.substr(12)));
        } else if (auto option = git_option(subcommand, word)) {
            options.emplace_back(*option);
        } else {
            return refuse(unsupported_argument);
        }
    }
    if (auto risk = learn_git(context)) return refuse(*risk);
    // Of a path elsewhere git knows nothing, but `git diff` compares any two files.
    const auto dashes = std::ranges::find(words, "--");
    for (const std::string& path : words.subspan(std::min<size_t>(dashes - words.begin() + 1, words.size())))
        if (!path.starts_with(':') && !is_inside(place_of(context, path), context.work_tree))
            return refuse(unsupported_argument);
    return Stage{.argv = std::move(options), .git = true};
}

Planned plan_stage(Words words, Context& context, bool last_stage) {
    const std::string& program = words[0];
    Words rest = words.subspan(1);
    if (program.contains('=')) return refuse(dynamic_shell);
    if (program == "git") return plan_git(rest, context, last_stage);
    if (program == "ls") return plan_ls(rest, context);
    if (program == "wc") return plan_wc(rest);
    if (program == "head" || program == "tail") return plan_head_or_tail(program, rest);
    if (program == "grep") return plan_grep(rest);
    if (program == "printf") return plan_printf(rest);
    if (program == "cat") {
        if (!rest.empty()) return refuse(unsupported_argument);
        return Stage{.argv = {"/bin/cat"}};
    }
    if (program == "pwd") {
        if (rest.size() > 1 || (rest.size() == 1 && rest[0] != "-P")) return refuse(unsupported_argument);
        return Stage{.argv = {"/bin/pwd", "-P"}};
    }
    if (is_one_of(program, {"touch", "rm", "mkdir", "rmdir", "mv", "cp", "install", "chmod", "chown", "ln"}))
        return refuse(filesystem_write);
    if (is_one_of(program, {"curl", "wget", "ssh", "scp", "nc"})) return refuse(network_access);
    if (is_one_of(program,
                  {"sh", "bash", "zsh", "dash", "env", "xargs", "sudo", "doas", "kill", "pkill", "nohup"}))
        return refuse(process_or_system);
    return refuse(unknown_command);
}

std::expected<DirectPlan, RiskClass> plan_pipeline(std::string_view command, Context& context) {
    command = trim(command, " \t\n");
    if (command.empty()) return refuse(unknown_command);
    if (command.size() > kLongestCommand) return refuse(unsupported_argument);
    if (command.contains('\r')) return refuse(unsupported_shell);
    if (auto risk = shell_syntax(command)) return refuse(*risk);
    auto tokens = shell_tokens(command);
    if (!tokens) return refuse(unsupported_shell);

    std::vector<Texts> stages(1);
    for (const ShellToken& token : *tokens) {
        const bool is_operator = std::string_view("&|<>(){};").contains(token.raw[0]);
        if (is_operator && token.text == "|") {
            stages.emplace_back();
        } else if (is_operator) {
            return refuse(token.text == "<" ? unsupported_input_redirect : unsupported_shell);
        } else {
            stages.back().push_back(token.text);
        }
    }
    if (stages.size() > kMostStages) return refuse(process_or_system);

    DirectPlan plan;
    for (const Texts& words : stages) {
        if (words.empty()) return refuse(unsupported_shell);
        auto stage = plan_stage(words, context, &words == &stages.back());
        if (!stage) return refuse(stage.error());
        plan.stages.push_back(*std::move(stage));
    }
    context.shows.push_back(place_of(context, "."));
    plan.shows = context.shows;
    plan.repository = context.repository;
    return plan;
}

}  // namespace

std::string_view risk_class_word(RiskClass risk) {
    static constexpr auto kWords =
        enum_words<RiskClass>({{RiskClass::filesystem_write, "filesystem_write"},
                               {RiskClass::network_access, "network_access"},
                               {RiskClass::process_or_system, "process_or_system"},
                               {RiskClass::background_process, "background_process"},
                               {RiskClass::dynamic_shell, "dynamic_shell"},
                               {RiskClass::unsupported_shell, "unsupported_shell"},
                               {RiskClass::unsupported_platform, "unsupported_platform"},
                               {RiskClass::unsupported_input_redirect, "unsupported_input_redirect"},
                               {RiskClass::unsupported_argument, "unsupported_argument"},
                               {RiskClass::command_owned_input, "command_owned_input"},
                               {RiskClass::unknown_command, "unknown_command"},
                               {RiskClass::planning_failure, "planning_failure"},
                               {RiskClass::unsafe_git, "unsafe_git"}});
    return kWords[risk];
}

std::expected<DirectPlan, RiskClass> plan_direct_command(std::string_view command, const std::string& folder,
                                                         const Cancel& cancel) {
    Context context{folder, cancel};
    return plan_pipeline(command, context);
}

std::expected<DirectPlan, RiskClass> plan_routine_command(std::string_view command, const std::string& folder,
                                                          const Cancel& cancel) {
    auto tokens = shell_tokens(command);
    if (!tokens || tokens->empty()) return refuse(unsupported_shell);
    Context context{folder, cancel, true};
    DirectPlan whole{.routine = true};
    const std::vector<ShellToken>& all = *tokens;
    for (size_t first = 0; first <= all.size();) {
        size_t end = first;
        while (end < all.size() && all[end].raw != "&&") ++end;
        size_t last = end;  // without 2>&1, which changes nothing here: both streams are shown
        if (last >= first + 4 && all[last - 3].raw == "2" && all[last - 2].raw == ">&" &&
            all[last - 1].raw == "1" && all[last - 3].end == all[last - 2].start)
            last -= 3;
        if (last == first) return refuse(unsupported_shell);
        auto plan =
            plan_pipeline(command.substr(all[first].start, all[last - 1].end - all[first].start), context);
        if (!plan) return plan;
        plan->stages[0].then = first > 0;
        whole.stages.insert(whole.stages.end(), plan->stages.begin(), plan->stages.end());
        first = end + 1;
    }
    if (whole.stages.size() > kMostStages) return refuse(process_or_system);
    whole.shows = std::move(context.shows);
    whole.repository = std::move(context.repository);
    return whole;
}

std::optional<Texts> files_in_differences(const DirectPlan& plan, const std::string& folder,
                                          const Cancel& cancel) {
    Texts files;
    for (const Stage& stage : plan.stages) {
        if (!stage.git || stage.argv[0] != "diff") continue;
        Texts words = stage.argv;
        const auto paths = std::ranges::find(words, "--");
        const bool only_names = std::any_of(words.begin(), paths, [](auto& word) {
            return is_one_of(word, {"--stat", "--shortstat", "--numstat", "--name-only", "--name-status"});
        });
        // Beside a summary git shows the lines that it checks, and leaves out the summary.
        if (only_names && std::find(words.begin(), paths, "--check") == paths) continue;
        words.erase(std::remove(words.begin(), paths, "--check"), paths);
        words.insert(words.begin() + 1, {"--name-only", "-z", "--no-renames", "--no-relative"});
        auto known = git::know_repository(folder, cancel);
        if (!known && known.error() == "NotRepository") continue;
        auto command = git::closed_git(folder, std::move(words), cancel);
        if (!known || !command) return {};
        auto named =
            run(*std::move(command), {.deadline = Deadline::in_ms(5000), .out_bytes = 16 << 20}, cancel);
        if (!named || !named->end.ok() || named->out_cut) return {};
        for (std::string_view name : split(named->out, '\0'))
            if (!name.empty()) files.push_back(join_path(known->repository.work_tree, name));
    }
    return files;
}

void plan_without_shell(CommandAction& run, PermissionMode mode, const Cancel& cancel) {
    if (run.run != CommandAction::Run::foreground || run.placement != CommandAction::Placement::local ||
        run.reload)
        return;
    auto plan = plan_direct_command(run.command, run.cwd, cancel);
    if (!plan && plan.error() != unsafe_git && mode == PermissionMode::auto_)
        if (auto routine = plan_routine_command(run.command, run.cwd, cancel);
            routine || routine.error() == unsafe_git)
            plan = std::move(routine);
    if (plan) {
        run.plan = std::make_shared<const DirectPlan>(*std::move(plan));
    } else {
        trace("permission", "a shell is needed: {}", risk_class_word(plan.error()));
        run.unsafe_git = plan.error() == unsafe_git;
    }
}

}  // namespace zelk::policy
