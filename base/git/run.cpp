/*
 * Builds git commands, and runs some itself to learn about a repository. closed_git() lets through
 * only commands on a list of reading ones. know() then finds the repository, and ask_git() asks
 * git for the names of its settings, turns off the filters and hooks among them and checks that
 * git sees the same repository as our own readers. The answers are kept in a shared list under a
 * mutex and serve again while the files behind them are unchanged. persons_git() and
 * fetching_git() go another way: they use the person's own program and most of their environment.
 */
#include "base/git/run.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <span>

#include "base/contains.h"
#include "base/files/file_kind.h"
#include "base/files/file_stamp.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/config.h"
#include "base/net/url.h"
#include "base/process/program_on_path.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk::git {
namespace {

using std::string, std::string_view;
using Words = std::vector<string>;

// Holds for each question put through ask(). ask_tracked() gets its deadline from the caller
// instead.
constexpr std::chrono::seconds kLongestQuestion{5};
constexpr size_t kMostKept = 32;  // repositories

// What is off for every repository. Nothing may be fetched by GIT_ALLOW_PROTOCOL, so that what serves
// fetching needs no setting.
constexpr string_view kFixed[]{
    "core.fsmonitor=false",           "core.hooksPath=/dev/null",    "core.alternateRefsCommand=/bin/false",
    "log.showSignature=false",
    "gpg.program=/bin/false",  // `format.pretty` may ask for signatures
    "gpg.openpgp.program=/bin/false", "gpg.x509.program=/bin/false", "gpg.ssh.program=/bin/false",
    "status.submoduleSummary=false",  "safe.bareRepository=explicit"};

// The first of the places where systems keep it. The PATH is never searched: a project may be on it.
string_view installed_git() {
    // The search runs once per process, as its result is static. When none of the places has a
    // file, kGit is the answer all the same, and running it then reports what is wrong.
    static constexpr string_view kPlaces[]{kGit, "/bin/git", "/usr/local/bin/git",
                                           "/run/current-system/sw/bin/git"};
    static const string_view found = [] {
        const auto place =
            std::ranges::find_if(kPlaces, [](string_view path) { return is_file(string(path)); });
        return place == std::end(kPlaces) ? kGit : *place;
    }();
    return found;
}

// Starts from nothing instead of from our own environment, so a variable that isn't named here
// doesn't reach git. The five passed on decide which settings git reads. know() compares the whole
// list, so a changed HOME leads to a new answer.
Words closed_environment() {
    Words entries{"PATH=/usr/bin:/bin",
                  "LC_ALL=C",
                  "LANG=C",
                  "GIT_OPTIONAL_LOCKS=0",
                  "GIT_PAGER=cat",
                  "PAGER=cat",
                  "GIT_TERMINAL_PROMPT=0",
                  "GIT_NO_LAZY_FETCH=1",
                  "GIT_ALLOW_PROTOCOL=none"};
    for (const char* name :
         {"HOME", "XDG_CONFIG_HOME", "GIT_CONFIG_GLOBAL", "GIT_CONFIG_SYSTEM", "GIT_CONFIG_NOSYSTEM"})
        if (const char* value = std::getenv(name)) entries.push_back(string(name) + "=" + value);
    return entries;
}

// Options that undo what is turned off, write a file, or show a page. Git takes any clear beginning of one.
bool is_open_option(string_view word) {
    static constexpr string_view kOpen[]{"--ext-diff",  "--textconv",        "--filters", "--output",
                                         "--no-index",  "--submodule",       "--help",    "--alternate-refs",
                                         "--exec-path", "--edit-description"};
    // "--outp=x" is cut to "--outp", which begins "--output", and so it is refused.
    word = word.substr(0, word.find('='));
    // "--text" and "--filter" begin "--textconv" and "--filters" but are whole options of their
    // own, so they have to be let through by name.
    if (!word.starts_with("--") || word.size() < 4 || word == "--text" || word == "--filter") return false;
    return std::ranges::any_of(kOpen, [&](string_view open) { return open.starts_with(word); });
}

// Looking for changes in a submodule starts the filters that its own settings name.
bool looks_into_submodules(string_view word) {
    constexpr string_view kOption = "--ignore-submodules";
    if (word.starts_with("--no-ignore-")) return true;
    const size_t end = word.find('=');
    // "--ignore-" has 9 characters, and with fewer the word could not be told from other options.
    // So "--ignore-sub=none" counts as this option, while "--ignore-submodules=all" passes on the
    // next line. Without a "=" the option means "all", which looks into nothing.
    if (end == word.npos || end < 9 || !kOption.starts_with(word.substr(0, end))) return false;
    return word.substr(end + 1) != "all" && word.substr(end + 1) != "dirty";
}

// With two words left behind its options, of which one lies outside, `git diff` compares any two files.
void stay_in_repository(Words& words) {
    // Finds the first word behind the options, be it a revision, a path or the "--" itself.
    // words[0] is the command, so the list must not be empty.
    auto left = std::find_if(words.begin() + 1, words.end(),
                             [](const string& word) { return !word.starts_with('-') || word == "--"; });
    const bool paths = left != words.end() && *left == "--";
    // Two words need an answer, or three when the first is "--". "diff a b" becomes "diff a b --",
    // which makes both revisions; "diff -- a b" becomes "diff -- a b b"; "diff a --" becomes "diff
    // a".
    if (words.end() - left != 2 + paths) return;
    if (paths)
        words.push_back(words.back());  // named twice is shown once
    else if (words.back() == "--")
        words.pop_back();
    else
        words.emplace_back("--");
}

// The whole command for git, or nothing when it isn't one that only reads.
std::optional<Words> reading_words(Words words) {
    // One command that may run. `off` holds the options that are put right behind its name.
    struct Reader {
        string_view name, needs;  // an option or word without which it writes
        std::initializer_list<string_view> off;
    };
    static const std::initializer_list<string_view> kDiff{"--no-ext-diff", "--no-textconv",
                                                          "--submodule=short", "--ignore-submodules=dirty"};
    // A new entry has to be a command that can't write with any option that the checks below let
    // through. If it can show a difference, it needs kDiff.
    static const Reader kReaders[]{{"status", {}, {"--ignore-submodules=dirty"}},
                                   {"diff", {}, kDiff},
                                   {"log", {}, kDiff},
                                   {"show", {}, kDiff},
                                   {"diff-tree", {}, kDiff},
                                   {"diff-index", {}, kDiff},
                                   {"diff-files", {}, kDiff},
                                   {"blame", {}, {"--no-textconv"}},
                                   {"branch", "--list", {}},
                                   {"worktree", "list", {}},
                                   {"remote", "-v", {}},
                                   {"config", "--list", {}},
                                   {"rev-parse", {}, {}},
                                   {"rev-list", {}, {}},
                                   {"merge-base", {}, {}},
                                   {"for-each-ref", {}, {}},
                                   {"ls-files", {}, {}},
                                   {"ls-tree", {}, {}},
                                   {"cat-file", {}, {}},
                                   {"check-ignore", {}, {}}};
    if (words.empty()) return {};
    const auto reader = std::ranges::find(kReaders, words[0], &Reader::name);
    if (reader == std::end(kReaders)) return {};
    // The needed word must come directly behind the command: "branch --list x" passes and "branch
    // x --list" doesn't.
    if (!reader->needs.empty() && (words.size() < 2 || words[1] != reader->needs)) return {};
    // "git remote -v update" would fetch, so nothing may follow the "-v".
    if (reader->needs == "-v" && words.size() > 2) return {};

    // Behind "--" there are only paths, so a file named like an option is not refused.
    const auto paths = std::ranges::find(words, "--");
    for (const string& word : std::span(words.begin(), paths)) {
        if (is_open_option(word) || looks_into_submodules(word)) return {};
        if (words[0] != "status") continue;
        // `status -v` shows a difference, with all that this starts.
        if (word.starts_with("--v") ||
            (word.starts_with('-') && !word.starts_with("--") && word.contains('v')))
            return {};
    }
    if (words[0] == "diff") stay_in_repository(words);
    // Put in front of the caller's words, so they stay ahead of any "--" and count as options.
    // "diff x" becomes "diff --no-ext-diff --no-textconv --submodule=short
    // --ignore-submodules=dirty x". stay_in_repository() has to run before this, on the caller's
    // words alone.
    words.insert(words.begin() + 1, reader->off.begin(), reader->off.end());
    return words;
}

// What git said about one folder, for one program and one environment. It is shared as const, so a
// caller can go on using it after it has left the list.
struct Answer {
    string folder, program;
    Words environment;
    KnownRepository known;
    Words off;  // "-c", "filter.x.clean=" and so on, for the names that the settings use
    // The files that the answer rests on. know() asks again as soon as one of them has changed.
    std::vector<StampedFile> read;
};

// Guards the list only. It is not held while git runs or while files are checked, so a slow
// repository doesn't hold up the others.
std::mutex answers_mutex;
std::deque<std::shared_ptr<const Answer>> answers;  // the newest first

// Git takes "-c" only in front of the command's name, so `words` must come last and begin with
// that name.
Command closed_command(const string& folder, string_view program, const Words& off, Words words) {
    Command command{.argv = {string(program), "--no-pager", "--no-optional-locks"},
                    .cwd = folder,
                    .environment = closed_environment()};
    for (string_view setting : kFixed) command.argv.insert(command.argv.end(), {"-c", string(setting)});
    command.argv.insert(command.argv.end(), off.begin(), off.end());
    command.argv.insert(command.argv.end(), std::make_move_iterator(words.begin()),
                        std::make_move_iterator(words.end()));
    return command;
}

// Gives the result even when git ends with an error, so callers look at `end` or at the output
// themselves.
Result<RunResult> ask(Command command, const Cancel& cancel) {
    auto result =
        run(std::move(command), {.deadline = Deadline::in(kLongestQuestion), .out_bytes = 4 << 20}, cancel);
    if (!result) return fail(result.error() == "FileNotFound" ? "GitMissing" : result.error().name);
    if (result->stop == RunResult::Stop::cancelled) return fail("Cancelled");
    if (result->stop == RunResult::Stop::timeout) return fail("Timeout");
    // Output beyond 4 MiB is refused, not used in part: a filter whose name was cut off would stay
    // turned on.
    if (result->out_cut) return fail("UnsafeGit");
    return result;
}

constexpr string_view kConfigUnread = "zelk could not read this repository's git config";

// `told`: to people.
std::unexpected<Error> unsafe(const string& folder, string_view why, string_view told = {}) {
    // `why` goes to the trace alone. The error carries `told`, which may be empty.
    trace("git", "not run in {}: {}", folder, why);
    return fail("UnsafeGit", string(told));
}

// As git looks for it. What git takes for one and our readers don't is refused.
Result<Repository> locate(const string& folder) {
    // Climbs as find_repository() does, but stops with an error where git could see a repository
    // that our readers pass over. One that counts_above() turns down is skipped, and the search
    // goes on above it. The steps go by the text of the path, so `folder` has to be a real path
    // without links.
    for (string_view here = folder;; here = parent_path(here)) {
        const string path(here);
        auto found = repository_at(path);
        if (found && (path == folder || counts_above(*found, folder))) return *std::move(found);
        struct stat status;
        if (::lstat(join_path(path, ".git").c_str(), &status) == 0 && S_ISLNK(status.st_mode))
            return unsafe(folder, "its .git is a link");
        if (is_git_folder(path)) return unsafe(folder, "it is a git folder itself");
        if (here == "/") return fail("NotRepository");
    }
}

// Remembers the one program that last passed. A failure isn't remembered, so the next call asks
// again and notices a git that was updated.
Result<void> check_version(string_view program, const Cancel& cancel) {
    static std::mutex mutex;
    static string known;  // a program that is new enough
    // The lock ends with this statement, so it isn't held while git is asked. Two threads may both
    // ask, which only costs time.
    if (std::lock_guard lock(mutex); known == program) return {};
    auto said = TRY(ask(
        {.argv = {string(program), "--version"}, .cwd = "/", .environment = closed_environment()}, cancel));
    constexpr string_view kOpening = "git version ";
    constexpr int kOldest = 25;  // 2.25
    if (!said.end.ok() || !said.out.starts_with(kOpening))
        return fail("GitTooOld", "zelk could not read the version of git");
    char* end = nullptr;
    // "git version 2.39.2" gives 2, leaves `end` at the dot and then gives 39. A text without a
    // dot gives -1 as the minor number, which is too old for 2 but doesn't matter from 3 on.
    const long major = std::strtol(said.out.c_str() + kOpening.size(), &end, 10);
    const long minor = *end == '.' ? std::strtol(end + 1, nullptr, 10) : -1;
    if (major < 2 || (major == 2 && minor < kOldest)) return fail("GitTooOld");
    std::lock_guard lock(mutex);
    known = program;
    return {};
}

// The name in "filter.NAME.clean", when the key is that of such a setting. It may be empty.
std::optional<string_view> name_in(string_view key, string_view section,
                                   std::initializer_list<string_view> variables) {
    // The outermost dots are the borders, as the name may have dots of its own: "filter.a.b.clean"
    // gives "a.b". "filter.clean" has a single dot and so no name.
    const size_t first = key.find('.'), last = key.rfind('.');
    if (first == key.npos || first == last || key.substr(0, first) != section) return {};
    if (!contains(variables, key.substr(last + 1))) return {};
    return key.substr(first + 1, last - first - 1);
}

// Writes an entry the way git lists it, so that names_off() can treat the keys from both sources
// alike.
string key_of(const GitConfigEntry& entry) {
    return entry.section + "." + (entry.subsection ? *entry.subsection + "." : "") + entry.name;
}

// The settings that turn off what has a name. UnsafeGit when a name can't stand in one.
Result<Words> names_off(const std::vector<string>& keys) {
    Words filters, hooks, off;
    for (const string& key : keys) {
        const auto filter = name_in(key, "filter", {"clean", "smudge", "process"});
        const auto name = filter ? filter : name_in(key, "hook", {"command"});
        if (!name) continue;
        // Git ends the key of "-c" at the first "=", so "filter.a=b.clean=" would set "filter.a"
        // and leave the filter as it was.
        if (name->contains('='))
            return fail("UnsafeGit",
                        filter ? "this repository's git config names a filter zelk cannot turn off, so "
                                 "zelk does not run git here"
                               : "your git config names a hook with = in its name, which zelk cannot "
                                 "turn off");
        Words& names = filter ? filters : hooks;
        if (!contains(names, *name)) names.emplace_back(*name);
    }
    // Each setting takes two words. A filter "x" gets four settings: empty ones for clean, smudge
    // and process, and required=false.
    auto turn_off = [&](string setting) { off.insert(off.end(), {"-c", std::move(setting)}); };
    for (const string& name : filters) {
        for (string_view variable : {"clean", "smudge", "process"})
            turn_off("filter." + name + "." + string(variable) + "=");
        turn_off("filter." + name + ".required=false");  // else git fails for want of it
    }
    for (const string& name : hooks) turn_off("hook." + name + ".enabled=false");
    return off;
}

// None, or the person's own on this machine. Somebody else's would see what isn't encrypted.
bool is_harmless_proxy(string_view address) {
    if (address.empty()) return true;
    const size_t scheme = address.find("://");
    const auto url = Url::parse("http://" + string(address.substr(scheme == address.npos ? 0 : scheme + 3)));
    return url && url->user_info.empty() && is_loopback_host(url->host);
}

// Whether a fetch could start a program for it, write a file or give the person's keys away. What is about
// the connection can do so in ever new ways (as `http.cookieFile` does): there only what is listed may stand.
bool endangers_fetches(const GitConfigEntry& entry) {
    // The subsection is left out, so a proxy for a single address under "http" is judged like one
    // for all of them.
    const string key = entry.section + "." + entry.name;
    if (key == "http.proxy" || key == "remote.proxy") return !is_harmless_proxy(entry.value.value_or(""));
    constexpr string_view kPrograms[]{"core.alternaterefscommand", "core.askpass", "core.gitproxy",
                                      "core.sshcommand",           "hook.command", "remote.receivepack",
                                      "remote.uploadpack",         "remote.vcs",   "url.insteadof"};
    constexpr string_view kHarmless[]{"credential.usehttppath", "credential.username", "http.extraheader",
                                      "http.lowspeedlimit",     "http.lowspeedtime",   "http.maxrequests",
                                      "http.postbuffer",        "http.useragent",      "http.version"};
    const bool connects = entry.section == "http" || entry.section == "credential";
    return connects ? !contains(kHarmless, key) : contains(kPrograms, key);
}

// Anybody who may write here could name another project's git folder as this one's.
bool is_own(const Repository& repository, const GitConfig& config) {
    // Our own git folder lies in the common one, as "/r/.git/worktrees/w" does in "/r/.git".
    if (!is_inside(repository.git_dir, repository.common_dir)) return false;
    if (is_inside(repository.git_dir, repository.work_tree)) return true;
    const GitConfigEntry* tree = config.find("core", "worktree");
    // Relies on the order of the layers. A work tree named in the person's wider settings proves
    // nothing about this repository.
    if (tree && tree->layer >= GitConfigEntry::Layer::local) return true;  // as for submodules
    // The git folder of a linked work tree names that tree's .git file. With "/w/.git" in it and
    // "/w" as the work tree the two belong together. Both paths are resolved before they are
    // compared, and if either is missing the answer is no.
    auto back = read_git_file(AT_FDCWD, repository.git_dir + "/gitdir", 4096);
    if (!back || !*back) return false;
    auto file = real_path(normal_path(repository.git_dir, trim(**back)));
    auto ours = real_path(repository.work_tree + "/.git");
    return file && ours && *file == *ours;
}

Result<std::shared_ptr<const Answer>> ask_git(const string& folder, Repository found, const Cancel& cancel,
                                              string_view program) {
    TRY(check_version(program, cancel));
    Answer answer{.folder = folder, .program = string(program), .environment = closed_environment()};
    // These decide which repository is found and what is checked out, so they count for the answer
    // as much as the config files do.
    for (const char* file : {"/HEAD", "/commondir", "/config.worktree"})
        answer.read.emplace_back(found.git_dir + file);
    answer.read.emplace_back(found.work_tree + "/.git");
    const GitConfig config = read_git_config(found, Includes::any);
    for (const string& file : config.files) answer.read.emplace_back(file);
    // A problem in the repository's own settings ends it here. One in the wider settings doesn't,
    // because git is asked for its names below as well.
    for (const GitConfigProblem& problem : config.problems)
        if (problem.layer >= GitConfigEntry::Layer::local)
            return unsafe(folder, problem.reason, kConfigUnread);

    // The names to turn off aren't known yet, so `off` is empty. Listing the settings starts no
    // filter, and "--name-only" keeps their values out of the output.
    auto listed =
        TRY(ask(closed_command(folder, program, {}, {"config", "-z", "--name-only", "--list"}), cancel));
    if (!listed.end.ok()) return unsafe(folder, listed.err, kConfigUnread);
    Words keys;
    for (string_view key : split(listed.out, '\0')) keys.emplace_back(key);
    // The names from our reader are added to git's, so that one which only one of the two sees is
    // turned off, too. names_off() drops the duplicates.
    for (const GitConfigEntry& entry : config.entries) keys.push_back(key_of(entry));
    auto off = names_off(keys);
    if (!off) return unsafe(folder, "a name can't be turned off", off.error().text);
    answer.off = *std::move(off);

    auto places = TRY(ask(
        closed_command(folder, program, answer.off, {"rev-parse", "--absolute-git-dir", "--show-toplevel"}),
        cancel));
    auto git_dir = real_path(found.git_dir);
    // For "/r/.git" the output must begin with "/r/.git" and a line end. The work tree starts one
    // character behind the path, here at 8, and "/r" is left of it. It is empty when git names
    // none.
    if (!git_dir || !places.out.starts_with(*git_dir + "\n"))
        return unsafe(folder, places.out.empty() ? places.err : "git sees another repository",
                      "git would use a different repository than the one zelk read here");
    string_view tree = string_view(places.out).substr(git_dir->size() + 1);
    if (tree.ends_with('\n')) tree.remove_suffix(1);

    KnownRepository& known = answer.known;
    known.is_own = is_own(found, config);
    for (const GitConfigEntry& entry : config.entries) {
        // Counts only what the repository itself sets, not the person's own settings. One such
        // entry is enough.
        known.fetch_is_unsafe |= entry.layer >= GitConfigEntry::Layer::local && endangers_fetches(entry);
        if (entry.section == "remote" && entry.name == "url" && entry.subsection)
            known.remotes.push_back(*entry.subsection);
    }
    // Compared before `found` is moved away in the next line. `tree` points into places.out, which
    // has to live until the tree is copied below.
    known.is_moved = tree != found.work_tree;
    known.repository = std::move(found);
    known.repository.work_tree = tree;
    known.repository.prefix = tree.empty() ? "" : string(relative_to(tree, folder));
    return std::make_shared<const Answer>(std::move(answer));
}

Result<std::shared_ptr<const Answer>> know(const string& given, const Cancel& cancel, string_view program) {
    // Links are resolved first, so that two ways to the same folder share one answer.
    const string folder = TRY(real_path(given));
    Repository found = TRY(locate(folder));
    const Words environment = closed_environment();
    auto fits = [&](const std::shared_ptr<const Answer>& answer) {
        return answer->folder == folder && answer->program == program && answer->environment == environment;
    };
    std::shared_ptr<const Answer> known;
    {
        std::lock_guard lock(answers_mutex);
        auto kept = std::ranges::find_if(answers, fits);
        if (kept != answers.end()) known = *kept;
    }
    // The repository is located anew on each call, so a .git that appears in a nearer folder is
    // noticed although none of the files read has changed.
    if (known && known->known.repository.git_dir == found.git_dir &&
        std::ranges::all_of(known->read, &StampedFile::is_as_it_was))
        return known;
    known = TRY(ask_git(folder, std::move(found), cancel, program));
    std::lock_guard lock(answers_mutex);
    // Removes the outdated answer and one that another thread may have stored meanwhile, so there
    // is a single one for each folder, program and environment. When ask_git() fails, this isn't
    // reached and the old answer stays, to be checked again next time.
    std::erase_if(answers, fits);
    answers.push_front(known);
    // The 33rd answer pushes out the one stored longest ago. Using an answer doesn't move it to
    // the front.
    if (answers.size() > kMostKept) answers.pop_back();
    return known;
}

// The project may be on the PATH, too, as "./node_modules/.bin".
string persons_program() {
    string found = program_on_path("git");
    return found.empty() ? "git" : found;
}

// Ours without `others` and without the variables of the git that may have started us, as for a hook: they
// would lead to its repository.
Words persons_environment(std::initializer_list<string_view> others = {}) {
    // GIT_TERMINAL_PROMPT is here because our own value is already in the list, and the variable
    // would otherwise stand there twice.
    static constexpr string_view kOfOne[]{"GIT_DIR",
                                          "GIT_WORK_TREE",
                                          "GIT_INDEX_FILE",
                                          "GIT_OBJECT_DIRECTORY",
                                          "GIT_ALTERNATE_OBJECT_DIRECTORIES",
                                          "GIT_PREFIX",
                                          "GIT_COMMON_DIR",
                                          "GIT_NAMESPACE",
                                          "GIT_TERMINAL_PROMPT"};
    Words environment{"GIT_TERMINAL_PROMPT=0"};
    for (char** entry = environ; *entry; ++entry) {
        const string_view name = string_view(*entry).substr(0, string_view(*entry).find('='));
        if (!contains(kOfOne, name) && !contains(others, name)) environment.emplace_back(*entry);
    }
    return environment;
}

}  // namespace

bool only_reads(const Words& words) { return reading_words(words).has_value(); }

Result<Command> closed_git(const string& folder, Words words, const Cancel& cancel, string_view program) {
    // Judged before anything else, so a command that is refused starts no git at all, not even for
    // the version.
    auto reading = reading_words(std::move(words));
    if (!reading) return unsafe(folder, "no reading command");
    // Only the default is replaced by the git found on this system. A program that the caller
    // names is used as it is.
    if (program == kGit) program = installed_git();
    auto known = TRY(know(folder, cancel, program));
    return closed_command(folder, program, known->off, *std::move(reading));
}

Result<string> ask_tracked(const string& work_tree, Deadline deadline, const Cancel& cancel,
                           string_view program) {
    Command asked = TRY(closed_git(work_tree, {"ls-files", "--stage", "-z"}, cancel, program));
    // Calls run() directly, as ask() would stop after 5 seconds or 4 MiB. Here up to 1 GiB is
    // taken, and a list that was cut is an error, since it would look like a whole one with fewer
    // files.
    auto said = TRY(run(std::move(asked), {.deadline = deadline, .out_bytes = size_t{1} << 30}, cancel));
    if (said.stop == RunResult::Stop::cancelled) return fail("Cancelled");
    if (said.stop == RunResult::Stop::timeout) return fail("Timeout");
    if (!said.end.ok() || said.out_cut) return fail("GitFailed", string(trim(said.err)));
    return std::move(said.out);
}

Command persons_git(const string& folder, Words words) {
    // No setting is turned off here, so the person's filters, hooks and aliases work as in their
    // own shell.
    words.insert(words.begin(), {persons_program(), "--no-pager"});
    return {
        .argv = std::move(words), .cwd = folder, .environment = persons_environment(), .new_session = true};
}

Command fetching_git(const string& folder, Words words) {
    // Unlike the closed commands this leaves filters and credential helpers as the person has set
    // them. What a fetch may start besides is judged by `fetch_is_unsafe`, which the caller has to
    // look at.
    constexpr string_view kOff[]{"core.hooksPath=/dev/null",
                                 "core.fsmonitor=false",
                                 "submodule.recurse=false",
                                 "fetch.recurseSubmodules=false",
                                 "clone.rejectShallow=false",
                                 "maintenance.auto=false",
                                 "gc.auto=0"};
    Words argv{persons_program()};
    for (string_view setting : kOff) argv.insert(argv.end(), {"-c", string(setting)});
    argv.insert(argv.end(), std::make_move_iterator(words.begin()), std::make_move_iterator(words.end()));
    // An empty GIT_ASKPASS keeps windows with questions away, a session of its own ssh from the terminal.
    Words environment = persons_environment({"GIT_ALLOW_PROTOCOL", "GIT_ASKPASS", "SSH_ASKPASS_REQUIRE",
                                             "GIT_TEMPLATE_DIR", "GIT_EXTERNAL_DIFF"});
    // The old values were left out above, so each of these three stands in the list once. The
    // template folder and the external diff are dropped without a new value.
    environment.insert(environment.end(),
                       {"GIT_ALLOW_PROTOCOL=https:ssh:file", "GIT_ASKPASS=", "SSH_ASKPASS_REQUIRE=never"});
    return {
        .argv = std::move(argv), .cwd = folder, .environment = std::move(environment), .new_session = true};
}

Result<KnownRepository> know_repository(const string& folder, const Cancel& cancel, string_view program) {
    // The answer in the list is shared and const, so the caller gets a copy of its own.
    return TRY(know(folder, cancel, program))->known;
}

}  // namespace zelk::git
