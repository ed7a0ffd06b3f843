/*
 * Tells which shell commands may run without a question, and which pending file changes bear on
 * what a command will run. For the first, is_routine_command drops lines by length and characters,
 * then hands each parsed command to is_routine, which picks a checker by the program's entry in
 * the programs table. For the second, decisive_changes walks the commands that a line starts,
 * follows cd, reads the scripts of package.json through PackageScripts and compares file names
 * through names_file. Both sides rest on the same table of verbs, options and manifests, so a
 * change to an entry there shifts both answers.
 */
#include "engine/policy/routine_commands.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/files/file.h"
#include "base/files/path.h"
#include "base/files/resolve_path.h"
#include "base/git/run.h"
#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/cut.h"
#include "engine/policy/programs.h"

namespace zelk::policy {
namespace {

using Words = std::span<const std::string>;
using How = Program::Routine::How;

bool asks_version(Words words) { return words.size() == 1 && (words[0] == "-v" || words[0] == "--version"); }

// The package.json that package managers find from a folder on upwards.
class PackageScripts {
public:
    // Climbs from the folder to "/" and stops at the first package.json that can be read. One that
    // doesn't parse still ends the search: folder() then points to it and no script is found. With
    // no file at all, folder() stays what was passed in.
    explicit PackageScripts(std::string folder) : folder_(std::move(folder)) {
        constexpr size_t kMostBytes = 4 << 20;
        for (std::string_view at = folder_; !at.empty(); at = at == "/" ? "" : parent_path(at)) {
            auto text = read_file(join_path(at, "package.json"), kMostBytes);
            if (!text) continue;
            if (auto read = json::Document::parse(*std::move(text))) manifest_ = *std::move(read);
            folder_ = std::string(at);
            return;
        }
    }

    const std::string& folder() const { return folder_; }
    bool has(std::string_view name) const { return static_cast<bool>(line(name)); }

    // All lines that the manager runs for it, and those of the scripts that they name.
    Texts lines_for(Words verb) const {
        // {"run", "build"} starts from "build" and {"test", "x"} from "test"; other verbs, such as
        // "ci", start from the three scripts of an installation. Without a verb there are no
        // lines.
        Texts names;
        if (verb.empty()) return {};
        if (verb[0] == "run" && verb.size() > 1) names = {verb[1]};
        if (verb[0] == "test") names = {"test"};
        if (names.empty()) names = {"install", "prepublish", "prepare"};
        Texts lines;
        // An index, because push_back below may move the elements and would invalidate iterators.
        for (size_t i = 0; i < names.size(); ++i)  // which grow meanwhile
            for (std::string_view when : {"pre", "", "post"}) {
                const std::string text(line(std::string(when) + names[i]).text());
                if (text.empty()) continue;
                const CommandLine read(text);
                // Any word that equals a script's name is followed, whatever program it is passed
                // to, so this finds rather too much than too little. If "prebuild" is "npm run
                // clean", asking for "build" also brings in "clean". The check against names lets
                // scripts that call each other come to an end.
                for (const Texts& words : read.started())
                    for (const std::string& word : words)
                        if (has(word) && !contains(names, word)) names.push_back(word);
                lines.push_back(text);
            }
        return lines;
    }

private:
    json::Value line(std::string_view name) const { return manifest_.root()["scripts"][name]; }

    std::string folder_;
    json::Document manifest_;
};

// Of a registry: "vite", "@types/node@^20". Anything else is fetched from where the command says.
bool is_package_name(std::string_view word) {
    // "@types/node@^20" is cut to "node@^20" before the checks below, so that the slash of the
    // scope isn't taken for that of a path. "@/x" has an empty scope and is refused.
    if (word.starts_with('@')) {
        const size_t slash = word.find('/');
        if (slash == word.npos || slash == 1) return false;
        word.remove_prefix(slash + 1);
    }
    return !word.empty() && is_letter_or_digit(word[0]) && word.find_first_of("/:\\ ") == word.npos &&
           !is_one_of(file_ending(word), {"tgz", "gz", "tar"});
}

bool is_file_name(std::string_view word) {
    return word.contains('/') || is_one_of(file_ending(word), {"js", "mjs", "cjs", "jsx", "ts", "mts", "cts",
                                                               "tsx", "sh", "json", "wasm", "html"});
}

// A word that could be code or a command of its own is looked at: "%28" is a bracket in a "data:" address.
bool is_plain_argument(std::string_view word) { return word.find_first_of(" \t'\"%") == word.npos; }

// Programs also look above the project for their manifests, settings and modules: in a folder that all may
// write to, as /tmp, those may be anybody's.
bool finds_a_strangers(std::string_view manifests, const std::string& written) {
    // Resolved first, so that the walk goes up through the real parents and not through those of a
    // symlink.
    const std::string folder = real_path(written).value_or(written);
    // Zeroed, so if stat fails and fills nothing in, the project's owner counts as root, whom the
    // loop accepts anyway.
    struct stat project{}, status{};
    (void)::stat(folder.c_str(), &project);
    std::vector<std::string_view> names = split(manifests, ' ');
    names.emplace_back("node_modules");
    // Begins at the parent, as the folder itself is the project's own. Files of root, of the
    // current user and of the project's owner are accepted. lstat asks who owns a link, not who
    // owns what it points to.
    for (std::string_view at = parent_path(folder); !at.empty(); at = at == "/" ? "" : parent_path(at))
        for (const std::string_view name : names)
            if (::lstat(join_path(at, name).c_str(), &status) == 0 && status.st_uid != 0 &&
                status.st_uid != ::geteuid() && status.st_uid != project.st_uid)
                return true;
    return false;
}

// Only what stays in the project, and is the project's.
bool is_package_command(const Program& program, Words words, const std::string& folder) {
    // Comes before the look at the folders above: "npm -v" stays routine even where a stranger's
    // manifest lies there.
    if (asks_version(words)) return true;
    // The table is asked first and the disk last, so an unknown verb costs no walk up the folders.
    if (words.empty() || !is_listed(program.runs.verbs, words[0]) ||
        finds_a_strangers(program.runs.manifests, folder))
        return false;
    // Words behind "run" and "test" go to the script and need only be plain; behind other verbs
    // they have to be names of packages.
    const bool runs = words[0] == "run", tests = words[0] == "test";
    std::string_view script;
    for (size_t i = 1; i < words.size(); ++i) {
        const std::string& word = words[i];
        // What follows is passed on, so options aren't looked up there. The script must have been
        // named by now, which refuses "npm run -- build".
        if (word == "--")
            return std::ranges::all_of(words.subspan(i), is_plain_argument) && (!runs || !script.empty());
        if (word.starts_with('-')) {
            if (!is_listed(program.runs.options, word)) return false;
        } else if (runs && script.empty()) {
            // Where the manager can also run files, a name that is no script might be one of them.
            // So it has to stand in package.json: "bun run build" passes if "build" does, "bun run
            // other" doesn't.
            if (is_file_name(word) || (program.runs.runs_files && !PackageScripts(folder).has(word)))
                return false;
            script = word;
        } else if (runs || tests ? !is_plain_argument(word) : !is_package_name(word)) {
            return false;
        }
    }
    return !runs || !script.empty();
}

// Accepts "session current" with "--json" and a "--tail" of 1 to 1000, in any order.
bool is_session_command(Words words) {
    if (words.size() < 2 || words[0] != "session" || words[1] != "current") return false;
    for (size_t i = 2; i < words.size(); ++i) {
        if (words[i] == "--json") continue;
        std::string_view count;
        if (words[i].starts_with("--tail="))
            count = std::string_view(words[i]).substr(7);
        else if (words[i] == "--tail" && i + 1 < words.size())
            count = words[++i];
        // Also refuses words that are neither option, and a "--tail" at the end without a number:
        // both leave count empty.
        if (count.empty() || count.find_first_not_of("0123456789") != std::string_view::npos) return false;
        // "007" becomes "7". For "00" the search gives npos, min turns that into the length, and
        // the empty rest is refused below as zero.
        count.remove_prefix(std::min(count.find_first_not_of('0'), count.size()));
        // Compares digits instead of converting them, so a long number can't overflow: up to three
        // digits are below 1000, and of those with four only "1000" itself passes.
        if (count.empty() || count.size() > 4 || (count.size() == 4 && count != "1000")) return false;
    }
    return true;
}

// Needs at least one word. The program is looked up just as it was written, whereas
// decisive_changes and runs_by_manifest go by program_name.
bool is_routine(const Texts& all, const std::string& folder) {
    const Program& program = find_program(all[0]);
    const Words words = Words(all).subspan(1);
    switch (program.runs.how) {
        case How::no: return false;
        case How::version: return asks_version(words);
        case How::lookup:
            return !words.empty() &&
                   std::ranges::none_of(words, [](auto& word) { return word.empty() || word[0] == '-'; });
        case How::package: return is_package_command(program, words, folder);
        case How::build:
            return !words.empty() && !finds_a_strangers(program.runs.manifests, folder) &&
                   is_listed(program.runs.verbs, words[0]) &&
                   std::ranges::all_of(words.subspan(1), [&](const std::string& word) {
                       return !word.starts_with('-') || is_listed(program.runs.options, word);
                   });
        case How::session: return is_session_command(words);
    }
    return false;
}

}  // namespace

bool names_file(std::string_view word, std::string_view folder, std::string_view path) {
    // "--config=scripts/a.js" leaves "scripts/a.js". With no such character npos + 1 wraps to 0
    // and the word stays whole.
    word = word.substr(word.find_last_of("=:,@") + 1);
    // "$PROJECT/tools/run.sh" is read as "tools/run.sh" in the folder, without knowing the
    // variable's value. A "$X" without a slash stays as it is.
    if (word.starts_with('$')) word = word.substr(std::min(word.find('/') + 1, word.size()));
    if (word.empty() || word.starts_with('-')) return false;
    const std::string written = normal_path(folder, word);
    // Follows links, since path is a real one; if that fails, the name as written has to do.
    const std::string place =
        resolve_path(folder, written, {.reach = Reach::by_name, .may_be_missing = true}).value_or(written);
    if (!path.starts_with(place)) return false;
    const std::string_view rest = path.substr(place.size());
    // For "scripts/a" and "scripts/a.js" the rest is ".js", an ending that may be left out. For
    // "lib" and "lib/index.js" it is "/index.js", which a folder stands for. Other files below a
    // named folder don't count.
    return rest.empty() || (rest[0] == '.' && !rest.contains('/')) || rest.starts_with("/index.");
}

bool line_names_file(const CommandLine& line, std::string folder, std::string_view path) {
    const auto is_it = [&](const std::string& word) { return names_file(word, folder, path); };
    for (const Texts& words : line.started()) {
        // Later relative names start from there, which is why folder is taken by value.
        if (words[0] == "cd" && words.size() == 2) folder = normal_path(folder, words[1]);
        const bool is_program = !words[0].contains('/');  // which is looked for on the PATH
        if (std::any_of(words.begin() + is_program, words.end(), is_it)) return true;
    }
    // Checked after the loop, hence against the folder that the last cd led to.
    return std::ranges::any_of(line.files(), is_it);
}

bool is_routine_command(const CommandLine& command, const std::string& folder) {
    const std::string_view text = trim(command.text(), " \t");
    // Goes by characters, even inside quotes, before anything is parsed: substitutions, variables,
    // globs, comments and further lines end here, and so does "npm test; ls".
    if (text.size() > 8192 || text.find_first_of("\r\n#$()*;?[^`{}~") != text.npos) return false;
    const ShellReading& reading = command.reading();
    using Joined = ShellReading::Command::Joined;
    // "npm test &&" still needs more. The check for no commands is needed because all_of holds for
    // an empty list.
    return !reading.needs_more && !reading.commands.empty() &&
           std::ranges::all_of(reading.commands, [&](const ShellReading::Command& one) {
               return one.joined != Joined::by_pipe && is_routine(one.words, folder);
           });
}

bool runs_by_manifest(const CommandLine& command) {
    return std::ranges::any_of(command.started(), [](const Texts& words) {
        return !find_program(program_name(words[0])).runs.manifests.empty() &&
               !asks_version(Words(words).subspan(1));
    });
}

std::vector<UnseenChange> decisive_changes(const CommandAction& run, std::span<const UnseenChange> changes) {
    std::vector<UnseenChange> decisive;
    if (changes.empty()) return decisive;
    // The paths of changes are compared as real ones, so the folder must be real, too.
    std::string folder = real_path(run.cwd).value_or(run.cwd);
    // One flag for each change, so that one which several commands depend on is returned once, and
    // in the order given.
    std::vector<bool> decides(changes.size());
    for (const Texts& words : run.command.started()) {
        if (words[0] == "cd" && words.size() == 2) folder = normal_path(folder, words[1]);
        const Program::Routine& routine = find_program(program_name(words[0])).runs;
        if (routine.manifests.empty() || asks_version(Words(words).subspan(1))) continue;
        std::vector<CommandLine> lines;
        std::string base = folder;
        // Skips options in front of the verb. If there is none, called is empty, and only
        // manifests and the folders of modules can still decide.
        const auto verb =
            std::ranges::find_if(words, [&](auto& word) { return is_listed(routine.verbs, word); });
        const Words called(verb, words.end());
        if (routine.how == How::package) {
            const PackageScripts scripts(folder);
            // Scripts run where their package.json lies, which may be above the folder of the
            // command.
            base = scripts.folder();
            for (const std::string& line : scripts.lines_for(called)) lines.emplace_back(line);
        }
        // What stands behind the script's name is for the script.
        const Words passed =
            called.subspan(std::min<size_t>(called.size(), called.size() > 1 && called[0] == "run" ? 2 : 1));
        for (size_t i = 0; i < changes.size(); ++i) {
            const std::string& path = changes[i].path;
            // A manifest counts by its name alone, wherever it lies: "sub/.npmrc" decides about
            // "npm ci" in the project's root.
            decides[i] =
                decides[i] || is_listed(routine.manifests, file_name(path)) ||
                // There lie the programs that scripts call by name, and the manager itself.
                path.contains("/node_modules/") || path.contains("/.yarn/") ||
                std::ranges::any_of(passed, [&](auto& word) { return names_file(word, base, path); }) ||
                std::ranges::any_of(lines, [&](auto& line) { return line_names_file(line, base, path); });
        }
    }
    for (size_t i = 0; i < changes.size(); ++i)
        if (decides[i]) decisive.push_back(changes[i]);
    return decisive;
}

bool is_plain_reading(const CommandLine& command) {
    const ShellReading& reading = command.reading();
    // Any other file makes the line more than a reading, whatever its commands are.
    const bool writes = std::ranges::any_of(reading.files, [](std::string_view file) {  // "1" is of 2>&1
        return !is_one_of(file, {"/dev/null", "1", "2"});
    });
    return !writes && std::ranges::all_of(reading.commands, only_looks);
}

// Needs at least one word. A path in front of the program doesn't matter, and git depends on its
// arguments: "git status" looks, "git commit" doesn't.
bool only_looks(const ShellReading::Command& command) {
    const std::string_view program = program_name(command.words[0]);
    return (find_program(program).is & Program::looks) != 0 ||
           (program == "git" && git::only_reads(Texts(command.words.begin() + 1, command.words.end())));
}

}  // namespace zelk::policy
