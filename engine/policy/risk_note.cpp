/*
 * Warns about a command line that may delete files or discard version-control state, and otherwise
 * may suggest a better tool. risk_note hands the parsed line to loss_of, which peels each command
 * with without_wrappers and passes the rest to command_loss; that strips sudo and assignments and
 * ends in git_loss or removal. Text given to `su -c` is parsed and sent through loss_of again with
 * a depth that counts down. The helpers work on views into the parsed words, so the reading must
 * outlive them, and a form they don't recognise counts as no loss.
 */
#include "engine/policy/risk_note.h"

#include <algorithm>
#include <optional>
#include <span>

#include "base/text/cut.h"
#include "engine/policy/programs.h"

namespace zelk::policy {
namespace {

using Words = std::span<const std::string>;

enum class Loss { files, version_control };

// Assignments that change nothing about what a command does.
bool is_harmless_assignment(std::string_view word) {
    // The name is cut at `=`, so `CI=1` is looked up as `CI`. Any other assignment stops
    // without_wrappers, while without_sudo drops assignments whatever their name.
    return is_assignment(word) && is_one_of(word.substr(0, word.find('=')), {"CI",
                                                                             "NODE_ENV",
                                                                             "BUN_ENV",
                                                                             "DENO_ENV",
                                                                             "PYTHONUNBUFFERED",
                                                                             "PYTHONWARNINGS",
                                                                             "RUST_LOG",
                                                                             "RUST_BACKTRACE",
                                                                             "TERM",
                                                                             "COLORTERM",
                                                                             "NO_COLOR",
                                                                             "FORCE_COLOR",
                                                                             "CLICOLOR",
                                                                             "CLICOLOR_FORCE",
                                                                             "LANG",
                                                                             "LC_ALL",
                                                                             "LC_CTYPE",
                                                                             "LC_MESSAGES",
                                                                             "TZ",
                                                                             "CC",
                                                                             "CXX",
                                                                             "AR",
                                                                             "AS",
                                                                             "LD",
                                                                             "CFLAGS",
                                                                             "CXXFLAGS",
                                                                             "CPPFLAGS",
                                                                             "LDFLAGS",
                                                                             "MAKEFLAGS",
                                                                             "CMAKE_BUILD_TYPE"});
}

// One unit letter may follow a number with at most one inner dot: `1.5h` loses its `h` and passes
// as `1.5`, while `s`, `.5`, `5.` and `5ms` fail.
bool is_duration(std::string_view word) {
    if (!word.empty() && std::string_view("smhd").contains(word.back())) word.remove_suffix(1);
    return !word.empty() && word[0] != '.' && word.back() != '.' && std::ranges::count(word, '.') <= 1 &&
           word.find_first_not_of("0123456789.") == std::string_view::npos;
}

Words without_wrappers(Words words) {
    // Past the end this gives an empty text, so the cases below can look ahead without checking
    // the length.
    auto at = [&](size_t i) { return i < words.size() ? std::string_view(words[i]) : std::string_view(); };
    while (!words.empty()) {
        const Program& program = find_program(at(0));
        size_t skipped = is_harmless_assignment(at(0));
        switch (program.stripped) {
            case Program::Stripped::no: break;
            case Program::Stripped::alone: skipped = 1; break;
            case Program::Stripped::before_assignment: skipped = is_harmless_assignment(at(1)) ? 2 : 0; break;
            case Program::Stripped::with_duration: skipped = is_duration(at(1)) ? 2 : 0; break;
            case Program::Stripped::with_adjustment: {
                bool digit = at(1).size() > 1 && at(1)[0] == '-' && at(1)[1] >= '0' && at(1)[1] <= '9';
                // Counts the wrapper itself: with `-n 10` that makes three words, with `-10` two,
                // and with no adjustment one.
                skipped = at(1) == "-n" ? 3 : digit ? 2 : 1;
                break;
            }
            case Program::Stripped::with_options:
                skipped = 1;
                while (at(skipped).starts_with('-'))
                    skipped += is_listed(program.valued, at(skipped)) ? 2 : 1;
        }
        // Zero means that nothing was peeled; each further round drops at least one word, so the
        // loop ends.
        if (skipped == 0) break;
        // An option whose value is missing can count past the end, so the cut is clamped: a
        // wrapper followed only by one valued option counts 3 of its 2 words.
        words = words.subspan(std::min(skipped, words.size()));
    }
    return words;
}

bool has_letter(std::string_view word, char letter) {  // in -fdn
    // Short options only: `-fdn` holds `n`, while `--dry-run` and a lone `-` don't match.
    return word.size() > 1 && word[0] == '-' && word[1] != '-' && word.contains(letter);
}

std::optional<Loss> git_loss(Words words) {
    while (!words.empty() && words[0].starts_with('-')) {
        // Remembered before the view moves on, as words[0] is another word afterwards. These are
        // the options in front of the subcommand.
        bool ended = words[0] == "--";
        bool has_value = is_listed(find_program("git").valued, words[0]);
        words = words.subspan(std::min<size_t>(has_value ? 2 : 1, words.size()));
        if (ended) break;
    }
    if (words.empty()) return std::nullopt;
    const std::string& subcommand = words[0];
    bool dry_run = false, hard = false, has_paths = false;
    for (size_t i = 1; i < words.size(); ++i) {
        std::string_view word = words[i];
        if (word == "--") {
            // What follows `--` isn't read as an option; a `--` with nothing after it adds no
            // path.
            has_paths |= i + 1 < words.size();
            break;
        }
        if (is_one_of(word, {"--help", "--version"}) || has_letter(word, 'h')) return std::nullopt;
        dry_run |= word == "--dry-run" || has_letter(word, 'n');
        hard |= word == "--hard";
        has_paths |= !word.starts_with('-') || word == "-" || word.starts_with("--pathspec-from-file");
        const bool excludes = subcommand == "clean" && (word == "--exclude" || has_letter(word, 'e'));
        // The next word is this option's value: in `clean -e -n` the `-n` is a pattern and not a
        // dry run.
        if (excludes || word == "--pathspec-from-file") ++i;
    }
    if (subcommand == "reset" && hard) return Loss::version_control;
    // `clean` counts without a path, `rm` only with one. A dry run clears both, but has no effect
    // on `reset --hard` above.
    if ((subcommand == "clean" || (subcommand == "rm" && has_paths)) && !dry_run) return Loss::files;
    return std::nullopt;
}

std::optional<Loss> removal(std::string_view program, Words words) {
    const Program& known = find_program(program);
    if (!(known.is & Program::removes)) return std::nullopt;
    for (size_t i = 0; i < words.size(); ++i) {
        std::string_view word = words[i];
        if (is_one_of(word, {"--help", "--version"})) return std::nullopt;
        if (word == "--") return i + 1 < words.size() ? std::optional(Loss::files) : std::nullopt;
        // The first operand decides: `-r build` is a loss at `build`, while `-r` alone, or
        // `--help` before any operand, is none.
        if (!word.starts_with('-') || word == "-") return Loss::files;
        i += is_listed(known.valued, word);
    }
    return std::nullopt;
}

std::optional<Loss> loss_of(const ShellReading& reading, int depth);

// What is run in the end, however often somebody asks for more rights first.
Words without_sudo(Words words) {
    // Each round drops either one assignment or one sudo or doas with its options, so `A=1 sudo
    // sudo rm x` comes out as `rm x`.
    while (!words.empty()) {
        const bool asks = words[0] == "sudo" || words[0] == "doas";
        if (!asks && !is_assignment(words[0])) break;
        const std::string_view valued = find_program(words[0]).valued;
        words = words.subspan(1);
        while (asks && !words.empty() && (words[0].starts_with('-') || is_assignment(words[0]))) {
            const bool ended = words[0] == "--";
            const bool has_value = is_listed(valued, words[0]);
            words = words.subspan(std::min<size_t>(has_value ? 2 : 1, words.size()));
            if (ended) break;
        }
    }
    return words;
}

std::optional<Loss> command_loss(Words words, int depth) {
    words = without_sudo(words);
    if (words.empty()) return std::nullopt;
    std::string_view program = words[0];
    Words rest = words.subspan(1);
    if (program == "su") {
        auto option = std::ranges::find(rest, "-c");
        // The distance is 0 when `-c` is missing and 1 when it's the last word; it takes 2 to have
        // a text behind it. Depth 0 ends the recursion.
        if (rest.end() - option < 2 || depth == 0) return std::nullopt;
        return loss_of(read_shell(*(option + 1)), depth - 1);
    }
    program = program_name(program);
    return program == "git" ? git_loss(rest) : removal(program, rest);
}

std::optional<Loss> loss_of(const ShellReading& reading, int depth) {
    if (!reading.simple) return std::nullopt;
    // The first command with a loss decides the warning, in the order of the reading.
    for (const ShellReading::Command& command : reading.commands)
        if (auto loss = command_loss(without_wrappers(command.words), depth)) return loss;
    return std::nullopt;
}

Phrase better_tool(Words words) {
    while (!words.empty() && is_harmless_assignment(words[0])) words = words.subspan(1);
    if (words.empty()) return {};
    // Only harmless assignments were skipped, so a wrapper is looked up itself and not the program
    // behind it.
    return find_program(words[0]).better;
}

}  // namespace

Phrase risk_note(const CommandLine& line) {
    const ShellReading& reading = line.reading();
    const std::string& command = line.text();
    // Up to eight texts nested in `su -c` are read. A loss comes before any hint about a better
    // tool.
    if (auto loss = loss_of(reading, 8))
        return *loss == Loss::files
                   ? "risk: command may remove files forcefully; safer: inspect targets first"_t
                   : "risk: command may discard version-control state; safer: inspect git status first and "
                     "revert only the intended files"_t;
    // The hint needs a single command, and the characters are sought in the raw text, so a quoted
    // one counts too: `grep "a|b" f` gets no hint.
    if (!reading.simple || reading.commands.size() != 1 || command.find_first_of(";&|<>$`\n") != command.npos)
        return {};
    return better_tool(reading.commands[0].words);
}

}  // namespace zelk::policy
