/*
 * Answers what is known of a command by the name of its program, from a table fixed at compile
 * time, and whether a word is in one of the table's lists. find_program hands out a row by
 * reference, or an empty row for a name that the table lacks, so its caller has a row to read in
 * either case. The rows keep their lists as plain text with spaces between the words; is_listed
 * takes such a text apart anew on each call, and the order of the words doesn't change its answer.
 * Nothing here is built or changed at run time, so the calls need no order.
 */
#include "engine/policy/programs.h"

#include <algorithm>
#include <array>

namespace zelk::policy {
namespace {

using enum Program::Is;
using enum RiskClass;
using Stripped = Program::Stripped;
using How = Program::Routine::How;

// The word behind each of these belongs to the option: in `sudo -u bob rm x` the command is `rm`,
// not `bob`. If an option with a value were taken out of this list, its value would look like the
// command. The rows of sudo and doas share the list, so a change for one holds for the other.
constexpr std::string_view kAsksRights =
    "-u -g -h -p -C -T -U --user --group --host --prompt --close-from --command-timeout --other-user";
// Of npm, pnpm, yarn and bun alike. What names another folder, file, shell or registry isn't here.
constexpr std::string_view kPackageOptions =
    "-D -E -O -S -s --audit --audit= --bail --color --coverage --dev --dry-run --exact --force "
    "--frozen-lockfile --fund --fund= --if-present --ignore-engines --ignore-scripts --immutable --include= "
    "--json --legacy-peer-deps --loglevel= --no-audit --no-color --no-fund --no-optional --no-progress "
    "--no-save --non-interactive --offline --omit= --only= --prefer-offline --prod --production --progress= "
    "--save --save-dev --save-exact --save-optional --silent --strict-peer-deps --timeout= --verbose";
// Text in these files decides what a package manager starts: the scripts of package.json, the
// settings in .npmrc, the code in .pnpmfile.cjs, the native build of binding.gyp. The bun, npm,
// pnpm and yarn rows share the list. The string pieces are joined as they stand, so each but the
// last has to end with a space, or two names would melt into one that matches neither.
constexpr std::string_view kPackageManifests =
    "package.json package.json5 package.yaml package-lock.json npm-shrinkwrap.json .npmrc yarn.lock .yarnrc "
    ".yarnrc.yml .pnp.cjs .pnp.loader.mjs pnpm-lock.yaml pnpm-workspace.yaml .pnpmfile.cjs pnpmfile.cjs "
    "bun.lock bunfig.toml binding.gyp";

// Those of `git fetch`. Submodules have settings of their own, which nobody looked at.
constexpr std::string_view kFetchOptions =
    "--all --tags -t --no-tags -n --quiet -q --verbose -v --dry-run --force -f --unshallow --update-shallow "
    "--progress --multiple --atomic --append -a --porcelain --show-forced-updates --no-show-forced-updates "
    "--write-fetch-head --no-write-fetch-head --set-upstream --refetch --prefetch --ipv4 -4 --ipv6 -6 "
    "--no-recurse-submodules --depth= --deepen= --shallow-since= --shallow-exclude= --jobs=";

// Rows stand in byte order of their names: `!` and `[` before the letters, `{` and `}` behind
// them. Flags are bits: bash has starts, shell and interprets, 1 + 64 + 128 = 193. What a row
// leaves out keeps the default of Program, so `cat` has unknown_command as `refused` although it
// has a row. `sort` and `uniq` filter but don't have `looks`: the one writes a file with -o, the
// other into a second file it is given. In `reads`, what is missing counts too: `tail` has no f,
// with which it would wait for more text.
constexpr Program kPrograms[]{
    {.name = "!", .is = starts | before},
    {.name = ".", .is = silent},
    {.name = ":", .is = silent},
    {.name = "[", .is = silent | looks},
    {.name = "[[", .is = silent},
    {.name = "ag", .better = "grep_files for exact local search"},
    {.name = "alias", .is = silent},
    {.name = "awk", .is = filters | plain},
    {.name = "basename", .is = plain | looks},
    {.name = "bash", .is = starts | shell | interprets, .refused = process_or_system},
    {.name = "break", .is = silent},
    {.name = "builtin", .is = starts | wraps},
    {.name = "bun",
     .is = interprets,
     .runs = {.how = How::package,
              .verbs = "install test run",
              .options = kPackageOptions,
              .manifests = kPackageManifests,
              .runs_files = true}},
    {.name = "busybox", .is = starts},
    {.name = "case", .is = silent},
    {.name = "cat",
     .is = filters | plain | looks,
     .better = "read_file for file inspection",
     .reads = {.path = "/bin/cat", .in_auto = "AETbenstuv", .contents = true}},
    {.name = "cd", .is = silent | looks},
    {.name = "chmod", .is = plain, .refused = filesystem_write},
    {.name = "chown", .is = plain, .refused = filesystem_write},
    {.name = "chroot", .is = starts},
    {.name = "chrt", .is = starts},
    {.name = "column", .is = filters},
    {.name = "command", .is = starts | wraps},
    {.name = "continue", .is = silent},
    {.name = "coproc", .is = starts},
    {.name = "cp", .is = plain, .refused = filesystem_write},
    {.name = "curl", .is = plain, .refused = network_access},
    {.name = "cut", .is = filters | plain | looks},
    {.name = "dash", .is = starts | shell | interprets, .refused = process_or_system},
    {.name = "date", .is = plain | looks},
    {.name = "deno", .is = interprets},
    {.name = "df", .is = plain | looks},
    {.name = "diff", .is = plain | looks},
    {.name = "dirname", .is = plain | looks},
    {.name = "do", .is = starts | before},
    {.name = "doas", .is = starts, .valued = kAsksRights, .refused = process_or_system},
    {.name = "done", .is = silent},
    {.name = "du", .is = plain | looks},
    {.name = "echo", .is = plain | looks},
    {.name = "egrep", .is = filters | looks, .better = "grep_files for exact local search"},
    {.name = "elif", .is = starts | before},
    {.name = "else", .is = starts | before},
    {.name = "env",
     .is = starts | wraps,
     .valued_on_cards = "-u --unset -C --chdir",
     .stripped = Stripped::before_assignment,
     .refused = process_or_system},
    {.name = "esac", .is = silent},
    {.name = "eval", .is = starts},
    {.name = "exec", .is = starts | wraps},
    {.name = "exit", .is = silent},
    {.name = "export", .is = silent},
    {.name = "fd", .is = starts | plain},
    {.name = "fgrep", .is = filters | looks, .better = "grep_files for exact local search"},
    {.name = "fi", .is = silent},
    {.name = "file", .is = plain | looks},
    {.name = "find", .is = starts | plain, .better = "glob_files for discovery"},
    {.name = "fish", .is = interprets},
    {.name = "flock", .is = starts},
    {.name = "fold", .is = filters},
    {.name = "for", .is = silent},
    {.name = "function", .is = starts | silent},
    {.name = "git",
     .valued = "-C -c --git-dir --work-tree --namespace --config-env",
     .valued_on_cards = "-C -c",
     .runs = {.options = kFetchOptions}},
    {.name = "grep",
     .is = filters | plain | looks,
     .better = "grep_files for exact local search",
     .reads =
         {
             .path = "/usr/bin/grep",
             .letters = "EFinv",
             .in_auto = "GHILPTUZabchloqrswxyz",
             .counts = "ABCm",
             .words = "--color= --exclude-dir= --exclude= --include=",
             .contents = true,
             .takes_pattern = true,
             .deep = 'r',
         }},
    {.name = "head",
     .is = filters | plain | looks,
     .reads = {.path = "/usr/bin/head", .in_auto = "qvz", .counts = "cn", .contents = true}},
    {.name = "if", .is = starts | before},
    {.name = "in", .is = silent},
    {.name = "install", .refused = filesystem_write},
    {.name = "ionice", .is = starts},
    {.name = "jq", .is = filters | plain | looks},
    {.name = "kill", .is = plain, .refused = process_or_system},
    {.name = "ksh", .is = starts | shell},
    {.name = "less", .is = filters | looks, .better = "read_file for file inspection"},
    {.name = "ln", .is = plain, .refused = filesystem_write},
    {.name = "ls",
     .is = plain | looks,
     .better = "glob_files for discovery",
     .reads = {.path = "/bin/ls", .letters = "1AFadnp", .in_auto = "BCGNQRSUXZbcfghiklmoqrstuvx"}},
    {.name = "ltrace", .is = starts},
    {.name = "mkdir", .is = plain, .refused = filesystem_write},
    {.name = "more", .is = filters, .better = "read_file for file inspection"},
    {.name = "mv", .is = plain, .refused = filesystem_write},
    {.name = "nc", .refused = network_access},
    {.name = "nice", .is = starts | wraps, .stripped = Stripped::with_adjustment},
    {.name = "nl", .is = filters | looks},
    {.name = "node", .is = interprets, .runs = {.how = How::version}},
    {.name = "nohup", .is = starts | wraps, .stripped = Stripped::alone, .refused = process_or_system},
    {.name = "npm",
     .runs = {.how = How::package,
              .verbs = "install i ci test run",
              .options = kPackageOptions,
              .manifests = kPackageManifests}},
    {.name = "nsenter", .is = starts},
    {.name = "open", .is = plain},
    {.name = "parallel", .is = starts},
    {.name = "perl", .is = interprets},
    {.name = "pgrep", .is = plain},
    {.name = "php", .is = interprets},
    {.name = "pkexec", .is = starts},
    {.name = "pkill", .is = plain, .refused = process_or_system},
    {.name = "pnpm",
     .runs = {.how = How::package,
              .verbs = "install test run",
              .options = kPackageOptions,
              .manifests = kPackageManifests}},
    {.name = "popd", .is = silent},
    {.name = "printf", .is = plain | looks},
    {.name = "prlimit", .is = starts},
    {.name = "ps", .is = plain | looks},
    {.name = "pushd", .is = silent},
    {.name = "pwd", .is = plain | looks},
    {.name = "python", .is = interprets},
    {.name = "python3", .is = interprets},
    {.name = "readlink", .is = plain | looks},
    {.name = "realpath", .is = plain | looks},
    {.name = "return", .is = silent},
    {.name = "rg", .is = filters | plain | looks, .better = "grep_files for exact local search"},
    {.name = "rm", .is = plain | removes, .refused = filesystem_write},
    {.name = "rmdir", .is = plain | removes, .refused = filesystem_write},
    {.name = "rsync", .is = plain},
    {.name = "ruby", .is = interprets},
    {.name = "runuser", .is = starts},
    {.name = "scp", .is = plain, .refused = network_access},
    {.name = "script", .is = starts},
    {.name = "sed", .is = filters | plain},
    {.name = "select", .is = silent},
    {.name = "seq", .is = plain | looks},
    {.name = "set", .is = silent},
    {.name = "setarch", .is = starts},
    {.name = "setpriv", .is = starts},
    {.name = "setsid", .is = starts},
    {.name = "sh", .is = starts | shell | interprets, .refused = process_or_system},
    {.name = "shopt", .is = silent},
    {.name = "shred", .is = removes, .valued = "-n -s --iterations --size --random-source"},
    {.name = "sleep", .is = plain | looks},
    {.name = "sort", .is = filters | plain},
    {.name = "source", .is = silent},
    {.name = "ssh", .is = starts | plain, .refused = network_access},
    {.name = "stat", .is = plain | looks},
    {.name = "stdbuf",
     .is = starts,
     .valued = "-i -o -e --input --output --error",
     .stripped = Stripped::with_options},
    {.name = "strace", .is = starts},
    {.name = "su", .is = starts},
    {.name = "sudo",
     .is = starts | wraps,
     .valued = kAsksRights,
     .valued_on_cards = "-u -g -h -p -C -D -R -T -U",
     .refused = process_or_system},
    {.name = "tail",
     .is = filters | plain | looks,
     .reads = {.path = "/usr/bin/tail", .in_auto = "qvz", .counts = "cn", .contents = true}},
    {.name = "tar", .is = plain},
    {.name = "taskset", .is = starts},
    {.name = "tee", .is = filters | plain},
    {.name = "test", .is = silent | looks},
    {.name = "then", .is = starts | before},
    {.name = "time", .is = starts | wraps, .stripped = Stripped::alone},
    {.name = "timeout",
     .is = starts | wraps,
     .valued_on_cards = "-s -k",
     .stripped = Stripped::with_duration},
    {.name = "touch", .is = plain, .refused = filesystem_write},
    {.name = "tr", .is = filters | plain | looks},
    {.name = "trap", .is = starts | silent},
    {.name = "true", .is = silent | looks},
    {.name = "tsx", .is = interprets},
    {.name = "ulimit", .is = silent},
    {.name = "umask", .is = silent},
    {.name = "uname", .is = plain | looks},
    {.name = "unbuffer", .is = starts, .stripped = Stripped::alone},
    {.name = "uniq", .is = filters | plain},
    {.name = "unlink", .is = removes},
    {.name = "unset", .is = silent},
    {.name = "unshare", .is = starts},
    {.name = "until", .is = starts | before},
    {.name = "unzip", .is = plain},
    {.name = "wait", .is = silent},
    {.name = "watch", .is = starts | plain},
    {.name = "wc",
     .is = filters | plain | looks,
     .reads = {.path = "/usr/bin/wc", .letters = "Lclmw", .contents = true}},
    {.name = "wget", .is = plain, .refused = network_access},
    {.name = "which", .is = plain | looks, .runs = {.how = How::lookup}},
    {.name = "while", .is = starts | before},
    {.name = "whoami", .is = plain | looks},
    {.name = "xargs", .is = starts | plain, .refused = process_or_system},
    {.name = "yarn",
     .runs = {.how = How::package,
              .verbs = "install test run",
              .options = kPackageOptions,
              .manifests = kPackageManifests}},
    {.name = "zelk", .runs = {.how = How::session}},
    {.name = "zig",
     .runs = {.how = How::build,
              .verbs = "build",
              .options = "-D* -j* --summary --release= --verbose --watch --fetch -freference-trace",
              .manifests = "build.zig build.zig.zon"}},
    {.name = "zip", .is = plain},
    {.name = "zsh", .is = starts | shell | interprets, .refused = process_or_system},
    {.name = "{", .is = starts | before},
    {.name = "}", .is = silent},
};
// The binary search in find_program works only on sorted rows, so a row in the wrong place stops
// the build here. A row for `gh`, say, goes between `function` and `git`. Two rows with the same
// name would pass, since equal neighbours count as sorted, but the search stops at the first and
// the second would have no effect: keep one row for each name.
static_assert(std::ranges::is_sorted(kPrograms, {}, &Program::name));

}  // namespace

// The name has to match byte for byte: `/bin/rm` and `RM` both get the empty row, so a caller has
// to take the folder off first. The reference is to static storage and stays valid after the call.
const Program& find_program(std::string_view name) {
    // Has no flags and no lists, `runs.how` is `no` and `refused` is unknown_command, so an
    // unknown name gets no favour from its row. Its own name is empty as well, by which a caller
    // can tell it from the rows of the table.
    static constexpr Program kUnknown{};
    const auto found = std::ranges::lower_bound(kPrograms, name, {}, &Program::name);
    // The search gives the first row whose name isn't less than the one sought, which needn't be
    // the same name. `python2` lands on `python3` and fails the comparison. `~x` sorts behind `}`
    // and lands on the end, which has to be ruled out before the name there is read.
    return found != std::end(kPrograms) && found->name == name ? *found : kUnknown;
}

// Decides which spellings of an option pass. A plain entry takes only itself: with `-q` and `-v`
// in the list, `-qv` isn't found, and `-D` isn't `-d`. It looks at one word alone; whether the
// next word is a value is for the caller to know.
bool is_listed(std::string_view list, std::string_view word) {
    // An empty word is in no list, and an empty list, which is what a row has by default, holds no
    // word. Both skip the loop.
    while (!list.empty() && !word.empty()) {
        // Behind the last space find gives npos, and substr then takes all that is left as the
        // last entry.
        const std::string_view one = list.substr(0, list.find(' '));
        // Takes the entry off together with its space. The last entry has no space behind it, and
        // remove_prefix may not go beyond the end, hence the smaller of the two: of "test run"
        // first 4 + 1 = 5 characters go, then 3 and not 4.
        list.remove_prefix(std::min(one.size() + 1, list.size()));
        if (one == word) return true;
        // The star itself is cut off and the rest is a prefix: `-j*` takes `-j8`, and also the
        // bare `-j`. Such an entry should be long enough to cover no option that does something
        // else.
        if (one.ends_with('*') && word.starts_with(one.substr(0, one.size() - 1))) return true;
        // Here the sign stays part of the prefix: `--depth=` takes `--depth=1` but not `--depth`,
        // whose value would be the next word. An option that may stand with or without a value
        // needs two entries, as `--fund --fund=` has.
        if (one.ends_with('=') && word.starts_with(one)) return true;
    }
    // What no entry covers isn't listed. An option that a program gains later thus stays unlisted
    // until someone adds it.
    return false;
}

}  // namespace zelk::policy
