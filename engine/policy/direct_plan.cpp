/*
 * Turns a command text into argument lists that can run without a shell, or says by a RiskClass
 * why that can't be done. plan_without_shell tries the strict plan first and, in auto mode, the
 * wider routine one; both go through plan_command, which hands each command of the text to
 * plan_stage and on to the planner for its program. The planners share a Context, where they
 * gather the places and files to be shown, and which is moved into the plan only when all stages
 * are accepted. files_in_differences works later, on a finished plan.
 */
#include "engine/policy/direct_plan.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "base/contains.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/run.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/policy/action.h"
#include "engine/policy/programs.h"
#include "engine/policy/shell_tokens.h"

namespace zelk::policy {
namespace {

using enum RiskClass;
using Stage = DirectPlan::Stage;
using Planned = std::expected<Stage, RiskClass>;
using Words = std::span<const std::string>;

// The first counts bytes of the text, the second its commands, whether joined by pipes or by "&&".
constexpr size_t kLongestCommand = 8192, kMostStages = 8;

std::unexpected<RiskClass> refuse(RiskClass risk) { return std::unexpected(risk); }

// Digits with "_" between them: "1_000" is one, "_5", "5_" and "" are not. With at most 9
// characters the value stays below 10^9, so std::stoul can't overflow on it.
bool is_count(std::string_view text) {
    if (text.empty() || text.size() > 9 || text[0] == '_' || text.back() == '_') return false;
    return text.find_first_not_of("0123456789_") == std::string_view::npos;
}

// Makes "1000" of "1_000". It checks nothing, so is_count must have accepted the text before.
std::string plain_count(std::string_view text) {
    std::string digits(text);
    std::erase(digits, '_');
    return digits;
}

// Single-letter options, also several behind one dash, of those that are known to be harmless.
bool take_letters(std::string_view word, std::string_view known, Texts& argv) {
    // A lone "-" is no option. One unknown letter refuses the whole word, and argv is then left as
    // it was.
    if (word.size() < 2 || word[0] != '-' || word.find_first_not_of(known, 1) != std::string_view::npos)
        return false;
    // With both letters known, "-la" becomes "-l" "-a".
    for (char letter : word.substr(1)) argv.push_back(std::string("-") + letter);
    return true;
}

// Folder and cancel belong to the caller and must outlive the planning. plan_command gets its own
// Context, so what a refused attempt gathered doesn't reach the next one.
struct Context {  // of a whole command
    const std::string& folder;
    const Cancel& cancel;
    bool routine = false;
    Texts shows;
    std::vector<DirectPlan::Read> reads;
    bool git_is_known = false;
    std::string work_tree, repository;
};

// With all links followed where there is something. Git and people take ".." from a name, programs from where
// its links lead.
std::string named_place(const Context& context, const std::string& path) {
    // The ".." are taken out before links are followed. What doesn't exist keeps its written
    // place.
    std::string written = normal_path(context.folder, path);
    return real_path(written).value_or(written);
}

// Here links are followed first. With the folder /w and a link /w/l to /a/b, "l/.." is /a, while
// named_place makes /w of it.
std::string opened_place(const Context& context, const std::string& path) {
    const std::string whole = path.starts_with('/') ? path : join_path(context.folder, path);
    return real_path(whole).value_or(normal_path(context.folder, path));
}

Planned plan_ls(const Program& program, Words words, Context& context) {
    Stage stage{.argv = {std::string(program.reads.path)}};
    size_t i = 0;
    while (i < words.size() && take_letters(words[i], program.reads.letters, stage.argv)) ++i;
    // Without "--", a later word with a dash might still be taken as an option by ls, so it is
    // refused. Behind "--" it is a path.
    if (i < words.size() && words[i] == "--")
        ++i;
    else if (std::ranges::any_of(words.subspan(i), [](auto& word) { return word.starts_with('-'); }))
        return refuse(unsupported_argument);
    // Set before any paths, also where the command had none, so that a path can't be read as an
    // option.
    if (i < words.size()) stage.argv.emplace_back("--");
    for (const std::string& path : words.subspan(i)) {
        context.shows.push_back(opened_place(context, path));
        stage.argv.push_back(path);
    }
    return stage;
}

// Takes letters only. A file name is refused, so wc counts what is piped to it.
Planned plan_wc(const Program& program, Words words) {
    Stage stage{.argv = {std::string(program.reads.path)}};
    for (const std::string& word : words)
        if (!take_letters(word, program.reads.letters, stage.argv)) return refuse(unsupported_argument);
    return stage;
}

Planned plan_head_or_tail(const Program& program, Words words) {
    const std::string path(program.reads.path);
    // The usual number of lines is written out, so both cases give the same form of arguments.
    if (words.empty()) return Stage{.argv = {path, "-n", "10"}};
    if (words.size() != 2 || words[0] != "-n" || !is_count(words[1])) return refuse(unsupported_argument);
    std::string count = plain_count(words[1]);
    // The count is compared without its "_": "10_000" is the largest that passes, "10_001" is
    // refused.
    if (std::stoul(count) > 10'000) return refuse(unsupported_argument);
    return Stage{.argv = {path, "-n", std::move(count)}};
}

Planned plan_grep(const Program& program, Words words) {
    Stage stage{.argv = {std::string(program.reads.path)}};
    size_t i = 0;
    while (i < words.size() && take_letters(words[i], program.reads.letters, stage.argv)) ++i;
    const bool ended = i < words.size() && words[i] == "--";
    i += ended;
    // Exactly one word must be left, the pattern; a file behind it is refused. If none is left the
    // first test already holds, and words[i] isn't looked at. A pattern with a dash needs "--"
    // before it.
    if (i + 1 != words.size() || (!ended && words[i].starts_with('-'))) return refuse(unsupported_argument);
    stage.argv.emplace_back("--");
    stage.argv.push_back(words[i]);
    return stage;
}

// How many words the letters behind one dash take, as in -rn and -n5; 0: one of them isn't known.
size_t take_options(const Program::Reads& reads, Words words) {
    // The caller passes the words from the option on, and its first word has one dash and at least
    // one character behind it.
    const std::string_view letters = std::string_view(words[0]).substr(1);
    if (!reads.counts.empty() && is_count(letters)) return 1;  // -5
    for (size_t i = 0; i < letters.size(); ++i) {
        if (reads.letters.contains(letters[i]) || reads.in_auto.contains(letters[i])) continue;
        if (!reads.counts.contains(letters[i])) return 0;
        // The first letter that takes a count ends the option, as all behind it is the value.
        // "-rn5" has "5" and takes one word; "-rn" followed by "5" takes two. If "-n" is the last
        // word, the count stays empty and the result is 0.
        std::string_view count = letters.substr(i + 1);
        const bool apart = count.empty();
        if (apart && words.size() > 1) count = words[1];
        // One sign is allowed, as in "-n +5".
        if (count.starts_with('+') || count.starts_with('-')) count.remove_prefix(1);
        return is_count(count) ? 1 + apart : 0;
    }
    return 1;
}

// Any of its harmless options, and files to read.
Planned plan_reading(const Program& program, Words words, Context& context) {
    // Options and operands may come in any order. The options are copied as written, and all
    // operands are put behind one "--", so none of them can turn into an option.
    const Program::Reads& reads = program.reads;
    Stage stage{.argv = {std::string(reads.path)}};
    Texts operands;
    bool ended = false, deep = false;
    for (size_t i = 0; i < words.size();) {
        const std::string& word = words[i];
        size_t taken = 1;
        if (ended || !word.starts_with('-') || word == "-") {
            operands.push_back(word);
        } else if (word == "--") {
            ended = true;
        } else {
            // A long option must be listed as a whole word and takes one; an unlisted one gives 0,
            // just as an unknown letter does.
            taken =
                word.starts_with("--") ? is_listed(reads.words, word) : take_options(reads, words.subspan(i));
            if (taken == 0) return refuse(unsupported_argument);
            // Notes whether the letter stands among the short options that makes the program go
            // down into folders.
            deep |= reads.deep && !word.starts_with("--") && word.contains(reads.deep);
            stage.argv.insert(stage.argv.end(), words.begin() + i, words.begin() + i + taken);
        }
        i += taken;
    }
    stage.argv.emplace_back("--");
    stage.argv.insert(stage.argv.end(), operands.begin(), operands.end());
    // The first operand is the pattern and not a path. It is removed only here, after argv got it.
    if (reads.takes_pattern) {
        if (operands.empty()) return refuse(unsupported_argument);
        operands.erase(operands.begin());
    }
    // With "r" as that letter, "grep -rn foo" has no operand left behind its pattern and reads the
    // folder itself. The "." is noted for the plan and isn't added to argv.
    if (deep && operands.empty()) operands.emplace_back(".");
    for (const std::string& path : operands) {
        std::string place = opened_place(context, path);
        // A program that doesn't give out contents has its places shown; for the others the files
        // are noted as read, except "-", which is the standard input.
        if (!reads.contents)
            context.shows.push_back(std::move(place));
        else if (path != "-")
            context.reads.push_back({path, std::move(place)});
    }
    return stage;
}

// The format may only put its arguments one after the other.
Planned plan_printf(Words words) {
    if (words.empty() || words[0].empty() || words[0][0] == '-') return refuse(unsupported_argument);
    const std::string& format = words[0];
    // Counts the "%s", each of which takes one value.
    size_t wanted = 0;
    for (size_t i = 0; i < format.size(); ++i) {
        char c = format[i], next = i + 1 < format.size() ? format[i + 1] : '\0';
        if (c < ' ' || c > '~') return refuse(unsupported_argument);
        // Of the conversions only "%%" and "%s" pass. A "%" at the end has '\0' as its next
        // character and is refused.
        if (c == '%' && next != '%' && next != 's') return refuse(unsupported_argument);
        if (c == '\\' && next != 'n') return refuse(unsupported_argument);
        wanted += c == '%' && next == 's';
        // Skips the second character of a pair, so "%%s" is a percent sign and an "s", and wants
        // no value.
        i += c == '%' || c == '\\';
    }
    Words values = words.subspan(1);
    // The number must match exactly: printf would repeat the format for values left over, and fill
    // in empty ones where they are missing.
    if (values.size() != wanted ||
        std::ranges::any_of(values, [](auto& value) { return value.starts_with("--"); }))
        return refuse(unsupported_argument);
    Stage stage{.argv = {"/usr/bin/printf"}};
    stage.argv.insert(stage.argv.end(), words.begin(), words.end());
    return stage;
}

// Gives the option as git shall get it, or nothing if it isn't accepted. Subcommands other than
// status and diff get the list for log, so the caller must have limited them. The result may point
// into the word and has to be copied while that lives.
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
    // Only the first git command of a text asks. If it is refused the whole plan ends, so a later
    // one gets here only after a success.
    if (std::exchange(context.git_is_known, true)) return std::nullopt;
    auto known = git::know_repository(context.folder, context.cancel);
    // No refusal, but work_tree and repository stay empty.
    if (!known && known.error() == "NotRepository") return std::nullopt;
    if (!known)
        return known.error() == "GitMissing" || known.error() == "GitTooOld" ? planning_failure : unsafe_git;
    context.work_tree = known->repository.work_tree;
    // Only then is the repository named as such in the plan. Otherwise its work tree is shown as a
    // place, and its git folder too if it isn't the folder's own.
    if (known->is_own && !known->is_moved) {
        context.repository = context.work_tree;
        return std::nullopt;
    }
    if (!context.work_tree.empty()) context.shows.push_back(context.work_tree);
    if (!known->is_own) context.shows.push_back(known->repository.git_dir);
    return std::nullopt;
}

// Only from where the repository's own settings lead, and into what they name: an address or "from:to" would
// carry words out, or write over a branch.
Planned plan_fetch(Words words, Context& context) {
    // The options that may pass come from git's entry in the table of programs.
    const std::string_view options = find_program("git").runs.options;
    Texts operands;
    for (const std::string& word : words.subspan(1)) {
        if (word == "--" || is_listed(options, word)) continue;
        // "origin" and "main" pass; "../x", "+main" and "main:other" don't.
        if (word.empty() || !is_letter_or_digit(word[0]) || word.contains(':'))
            return refuse(unsupported_argument);
        operands.push_back(word);
    }
    // A bare "git fetch" is refused.
    if (words.size() < 2) return refuse(command_owned_input);
    if (auto risk = learn_git(context)) return refuse(*risk);
    // Asked again because learn_git keeps only the places, not the remotes. It also lets a folder
    // without a repository through, which is refused here.
    const auto known = git::know_repository(context.folder, context.cancel);
    if (!known || known->fetch_is_unsafe) return refuse(command_owned_input);
    const bool several = contains(words, "--multiple") || contains(words, "--all");
    // Usually only the first operand names a remote: of "fetch origin main" just "origin" is
    // looked up. With "--multiple" or "--all" every operand must be one. Without operands there is
    // nothing to look up.
    for (const std::string& name : Words(operands).first(several ? operands.size() : !operands.empty()))
        if (!contains(known->remotes, name)) return refuse(unsupported_argument);
    // A git stage begins with the subcommand, not with the program, and is marked by its git
    // field.
    return Stage{.argv = Texts(words.begin(), words.end()), .git = true, .fetches = true};
}

Planned plan_git(Words words, Context& context, bool last_stage) {
    if (context.routine && !words.empty()) {
        if (words[0] == "fetch") return plan_fetch(words, context);
        Texts all(words.begin(), words.end());
        // These pass with their words unchanged if git::only_reads agrees. Otherwise the strict
        // rules below still get their turn.
        if (is_one_of(words[0], {"status", "worktree", "remote"}) && git::only_reads(all)) {
            if (auto risk = learn_git(context)) return refuse(*risk);
            return Stage{.argv = std::move(all), .git = true};
        }
    }
    if (words.empty() || !is_one_of(words[0], {"status", "diff", "log"})) return refuse(command_owned_input);
    const std::string& subcommand = words[0];
    // From here on the arguments are built anew, and only what is recognized gets in.
    Texts options{subcommand, "--ignore-submodules=all"};
    if (subcommand != "status") options.emplace_back("--color=never");
    // What counts the commits, or looks for one, must see them all.
    if (subcommand == "log" && last_stage) options.emplace_back("--max-count=100");
    for (size_t i = 1; i < words.size(); ++i) {
        std::string_view word = words[i];
        if (word == "--") {
            // Copied with the "--" and without a look at the paths, which are checked once the
            // work tree is known.
            options.insert(options.end(), words.begin() + i, words.end());
            break;
        }
        if (subcommand == "log" && word == "-n" && i + 1 < words.size() && is_count(words[i + 1])) {
            // The ++i steps over the count, which is a word of its own.
            options.push_back("--max-count=" + plain_count(words[++i]));
        } else if (subcommand == "log" && word.starts_with("--max-count=") && is_count(word.substr(12))) {
            options.push_back("--max-count=" + plain_count(word.substr(12)));
        } else if (context.routine && subcommand == "log" && word.starts_with('-') &&
                   is_count(word.substr(1))) {
            options.push_back("--max-count=" + plain_count(word.substr(1)));  // git log -5
        } else if (auto option = git_option(subcommand, word)) {
            options.emplace_back(*option);
        } else {
            // This also meets branches, commits and paths without a "--" before them.
            return refuse(unsupported_argument);
        }
    }
    // Must come before the paths are checked, as it fills in the work tree they are compared with.
    if (auto risk = learn_git(context)) return refuse(*risk);
    // Of a path elsewhere git knows nothing, but `git diff` compares any two files.
    const auto dashes = std::ranges::find(words, "--");
    // Without "--" the search ends behind the last word, and the minimum turns that into an empty
    // span. Words that begin with ":" are git's own pattern syntax and aren't looked up as places.
    for (const std::string& path : words.subspan(std::min<size_t>(dashes - words.begin() + 1, words.size())))
        if (!path.starts_with(':') && !is_inside(named_place(context, path), context.work_tree))
            return refuse(unsupported_argument);
    return Stage{.argv = std::move(options), .git = true};
}

Planned plan_strictly(const Program& program, Words words, Context& context) {
    const std::string_view name = program.name;
    if (name == "ls") return plan_ls(program, words, context);
    if (name == "wc") return plan_wc(program, words);
    if (name == "head" || name == "tail") return plan_head_or_tail(program, words);
    if (name == "grep") return plan_grep(program, words);
    // A program without a planner of its own passes only without arguments.
    if (!words.empty()) return refuse(unsupported_argument);
    return Stage{.argv = {std::string(program.reads.path)}};
}

Planned plan_stage(Words words, Context& context, bool last_stage) {
    const std::string& name = words[0];
    Words rest = words.subspan(1);
    // In front of a program it would be an assignment, which is the shell's work.
    if (name.contains('=')) return refuse(dynamic_shell);
    if (name == "git") return plan_git(rest, context, last_stage);
    if (name == "printf") return plan_printf(rest);
    if (name == "pwd") {
        if (rest.size() > 1 || (rest.size() == 1 && rest[0] != "-P")) return refuse(unsupported_argument);
        // The same arguments are used with and without "-P".
        return Stage{.argv = {"/bin/pwd", "-P"}};
    }
    const Program& program = find_program(name);
    // Without a path there is no way to run it from here, and the table has the reason to give.
    if (program.reads.path.empty()) return refuse(program.refused);
    auto stage = plan_strictly(program, rest, context);
    // In auto mode the wider rules get a second try: "head" with a file name fails the strict
    // ones. plan_ls adds to the context only after its last refusal, so no place is noted twice.
    return stage || !context.routine ? stage : plan_reading(program, rest, context);
}

// A command whose text no shell needs to read. In auto mode there may be several, with "&&" between them.
std::expected<DirectPlan, RiskClass> plan_command(const CommandLine& command, Context context) {
    const std::string& text = command.text();
    if (trim(text, " \t\n").empty()) return refuse(unknown_command);
    if (text.size() > kLongestCommand) return refuse(unsupported_argument);
    if (text.contains('\r') || !check_shell_text(text)) return refuse(unsupported_shell);
    const ShellReading& reading = command.reading();
    // The routine plan goes by the wider of the two readings, which accepts "&&".
    if (auto risk = context.routine ? reading.needs_more : reading.needs_shell) return refuse(*risk);
    if (reading.commands.empty()) return refuse(unsupported_shell);
    if (reading.commands.size() > kMostStages) return refuse(process_or_system);

    using Joined = ShellReading::Command::Joined;
    DirectPlan plan{.routine = context.routine};
    const auto& commands = reading.commands;
    for (size_t i = 0; i < commands.size(); ++i) {
        // Last of its pipe, not of the text. In "git log | head && git log" this holds for "head"
        // and for the second log, so only that log gets the limit of 100.
        const bool last = i + 1 == commands.size() || commands[i + 1].joined != Joined::by_pipe;
        auto stage = plan_stage(commands[i].words, context, last);
        if (!stage) return refuse(stage.error());
        // Marks a stage that was joined by "&&"; it stays false for the first one and behind a
        // pipe.
        stage->then = commands[i].joined == Joined::by_and;
        // It may leave somebody behind who never reads, or closes, what is piped.
        if (stage->fetches && (!last || commands[i].joined == Joined::by_pipe))
            return refuse(unsupported_shell);
        plan.stages.push_back(*std::move(stage));
    }
    // Added for every plan, even if no command names a path.
    context.shows.push_back(named_place(context, "."));
    plan.shows = std::move(context.shows);
    plan.reads = std::move(context.reads);
    plan.repository = std::move(context.repository);
    return plan;
}

}  // namespace

std::expected<DirectPlan, RiskClass> plan_direct_command(const CommandLine& command,
                                                         const std::string& folder, const Cancel& cancel) {
    // Leaves routine false, which keeps the strict rules.
    return plan_command(command, {folder, cancel});
}

std::expected<DirectPlan, RiskClass> plan_routine_command(const CommandLine& command,
                                                          const std::string& folder, const Cancel& cancel) {
    // The third value sets routine, which allows "&&", more options and files to read.
    return plan_command(command, {folder, cancel, true});
}

// An empty list means that no differences with contents are shown; no value means that the names
// couldn't be learned, so the two must be kept apart.
std::optional<Texts> files_in_differences(const DirectPlan& plan, const std::string& folder,
                                          const Cancel& cancel) {
    Texts files;
    for (const Stage& stage : plan.stages) {
        if (!stage.git || stage.argv[0] != "diff") continue;
        Texts words = stage.argv;
        const auto paths = std::ranges::find(words, "--");
        // Looks only before the "--", since behind it the same word would be a path.
        const bool only_names = std::any_of(words.begin(), paths, [](auto& word) {
            return is_one_of(word, {"--stat", "--shortstat", "--numstat", "--name-only", "--name-status"});
        });
        // Beside a summary git shows the lines that it checks, and leaves out the summary.
        if (only_names && std::find(words.begin(), paths, "--check") == paths) continue;
        // "--check" must go, as the output is to be a list of names. This comes before the
        // insertion, which makes the iterator paths invalid.
        words.erase(std::remove(words.begin(), paths, "--check"), paths);
        // Names are ended by a zero byte, so any file name comes through whole, and they count
        // from the top of the work tree, to which they are joined below.
        words.insert(words.begin() + 1, {"--name-only", "-z", "--no-renames", "--no-relative"});
        auto known = git::know_repository(folder, cancel);
        if (!known && known.error() == "NotRepository") continue;
        auto command = git::closed_git(folder, std::move(words), cancel);
        if (!known || !command) return {};
        auto named =
            run(*std::move(command), {.deadline = Deadline::in_ms(5000), .out_bytes = 16 << 20}, cancel);
        // A list that is cut or ended in failure could lack files, so none is given.
        if (!named || !named->end.ok() || named->out_cut) return {};
        for (std::string_view name : split(named->out, '\0'))
            if (!name.empty()) files.push_back(join_path(known->repository.work_tree, name));
    }
    return files;
}

void plan_without_shell(CommandAction& run, PermissionMode mode, const Cancel& cancel) {
    // Any other run is left as it is, with neither plan nor flag set.
    if (run.run != CommandAction::Run::foreground || run.placement != CommandAction::Placement::local ||
        run.reload)
        return;
    auto plan = plan_direct_command(run.command, run.cwd, cancel);
    // The second result replaces the first only if it is a plan or found unsafe_git. Otherwise the
    // strict plan's reason is kept and traced.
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
