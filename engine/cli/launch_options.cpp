/*
 * Reads the whole command line into a CommandLine: launch flags, a prompt, a saved session to
 * resume, or a command with its words. parse first takes the flags in front, then decides by the
 * next word which form it has, and for resume forms and prompts reads flags on both sides. Errors
 * travel up by name, with a text that is either complete or raw. parse_command_line lets complete
 * ones through and has told word the others, so the newline at a text's end is what tells them
 * apart.
 */
#include "engine/cli/launch_options.h"

#include <unistd.h>

#include <algorithm>
#include <climits>

#include "base/error_words.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/upgrade/release.h"
#include "engine/cli/help.h"
#include "engine/cli/launch_flags.h"
#include "engine/cli/sessions/arguments.h"
#include "engine/config/service.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

using config::LaunchFlags;
using config::ResumeTarget;

// The closing newline marks the text as complete; without it parse_command_line would word the
// error a second time.
std::unexpected<Error> mistake(std::string_view name, std::string_view text) {
    return fail(name, "zelk: " + std::string(text) + "\n");
}
std::unexpected<Error> with_usage(std::string_view name, std::string_view text) {
    return fail(name, "zelk: " + std::string(text) + "\n" + launch_usage_line());
}

struct Reading {
    LaunchFlags flags;
    std::optional<std::string> prompt;
    size_t position = 0;  // of the first word that was not read
    OlderWords older;
};

// Goes over the words again to gather every one that belongs to no flag, since read_flags stops at
// the second. For fix the bug it gives the three words as one prompt, to be shown in quotes.
std::string positional_words(std::span<const std::string> words) {
    FlagReader reader(launch_flag_specs(), words);
    std::string all;
    while (auto item = reader.next()) {
        if (item->flag.empty()) all.append(all.empty() ? "" : " ").append(item->value);
    }
    return printable(all);
}

Result<Reading> read_flags(std::span<const std::string> words, FlagReader::Mode mode) {
    Reading reading;
    FlagReader reader(launch_flag_specs(), words, mode);
    while (auto item = reader.next()) {
        if (item->flag.empty()) {
            // A second free word means that the shell split the prompt. The error's text is the
            // joined prompt, not a sentence; told builds the advice around it.
            if (reading.prompt) return fail("UnquotedPrompt", positional_words(words));
            reading.prompt = item->value;
            continue;
        }
        TRY(take_launch_flag(reading.flags, reading.older, *item));
    }
    if (reader.problem()) return fail("InvalidFlag", problem_text(*reader.problem()));
    // The folder and the key descriptor are only accepted together. This is tested after the last
    // flag, so their order on the line doesn't matter.
    if (!reading.flags.control_dir.empty() && !reading.flags.control_key_fd) {
        return fail("MissingControlKeyFd",
                    "--control-dir requires --control-key-fd <n>, the fd zelk reads its signing key from");
    }
    if (reading.flags.control_dir.empty() && reading.flags.control_key_fd)
        return fail("MissingControlDirForKey", "--control-key-fd applies only with --control-dir");
    // Where the reader stopped; parse goes on from there to find the command or form.
    reading.position = reader.position();
    return reading;
}

// ---- The forms in which a saved session is asked for.

Result<ResumeTarget> resume_value(std::string_view text) {
    text = trim(text);
    if (text.empty()) return fail("InvalidResumeArgs");
    if (text == "last") return ResumeTarget{ResumeTarget::Kind::last, {}};
    if (text[0] != '/') return ResumeTarget{ResumeTarget::Kind::session_id, std::string(text)};
    auto id = session_of_folder(std::string(text));
    if (!id) return mistake(id.error().name, printable(text) + " is not a session folder in this profile");
    return ResumeTarget{ResumeTarget::Kind::session_id, *id};
}

// The words of the form alone: the flag and its value, or what follows `session resume`.
Result<ResumeTarget> resume_target(std::span<const std::string> words, bool with_flag) {
    // Nothing after session resume means the last session, whereas --resume alone opens the picker
    // further down.
    if (words.empty()) return ResumeTarget{ResumeTarget::Kind::last, {}};
    std::string_view first = words[0];
    bool alone = words.size() == 1;
    if (!with_flag) {
        if (first == "--resume") return fail("RemovedResumeLastFlag");
        if (first == "--id") return fail("RemovedResumeIdFlag");
        return alone ? resume_value(first) : fail("InvalidResumeArgs");
    }
    // The prefix is nine characters long, so --resume=last leaves last. An empty value is refused
    // by resume_value.
    if (first.starts_with("--resume="))
        return alone ? resume_value(first.substr(9)) : fail("InvalidResumeArgs");
    if (first == "--resume" || first == "-r") {
        if (alone) return ResumeTarget{ResumeTarget::Kind::picker, {}};
        return words.size() == 2 ? resume_value(words[1]) : fail("InvalidResumeArgs");
    }
    // Has to come before the test of the prefix, which --resume-last would meet as well and then
    // be reported as an id.
    if (first == "--resume-last") return fail("RemovedResumeLast");
    if (first.starts_with("--resume-")) return fail("RemovedResumeIdAlias");
    // What is left is the resume command under another of its dashed names, which takes no value.
    if (alone) return ResumeTarget{ResumeTarget::Kind::continue_latest, {}};
    return fail("InvalidResumeArgs");
}

struct RemovedForm {
    std::string_view name, line;
};
// Found by the error's name, so each name here must match the one passed to fail where the form is
// recognized.
constexpr RemovedForm kRemovedForms[] = {
    {"RemovedResumeCommand",
     "zelk: zelk resume was removed; use zelk --resume [last|<id>] or zelk session resume [last|<id>]\n"},
    {"RemovedResumeLast", "zelk: --resume-last was removed; use zelk --resume last\n"},
    {"RemovedResumeIdAlias", "zelk: --resume-<id> was removed; use zelk --resume <id>\n"},
    {"RemovedResumeLastFlag",
     "zelk session resume: --resume --last was removed; use zelk session resume last\n"},
    {"RemovedResumeIdFlag", "zelk session resume: --id was removed; use zelk session resume <id>\n"},
    {"RemovedSetupCommand", config::kGatewayOrigin.empty()
                                ? "zelk: zelk setup was removed; use zelk login\n"
                                : "zelk: zelk setup was removed; use zelk login brantel --api-key\n"}};

const RemovedForm* removed_form(std::string_view name) {
    auto found = std::ranges::find(kRemovedForms, name, &RemovedForm::name);
    return found == std::end(kRemovedForms) ? nullptr : found;
}

// The program that was replaced starts its successor with `resume ID --upgrade-relaunch [BUILD]`.
Result<void> read_relaunch(std::span<const std::string> words, config::LaunchOptions& launch) {
    // Typed by a person, the word resume gets the notice of its removal; only the relaunch flag in
    // second place lets it through. A third word must be a commit, and a fourth is too many.
    if (words.size() < 2 || words[1] != "--upgrade-relaunch") return fail("RemovedResumeCommand");
    if (words.size() > 3 || (words.size() == 3 && !upgrade::is_commit(words[2])))
        return fail("InvalidResumeArgs", usage_line(*find_command("resume")));
    launch.upgrade_relaunch = true;
    launch.resume = TRY(resume_value(words[0]));
    return {};
}

// ---- What is said about a line that can't be read.

std::unexpected<Error> told(const Error& error) {
    // The order counts: removed forms have their line ready, and the text of UnquotedPrompt is a
    // prompt that must not be shown as a sentence. Then come errors with a sentence, and last
    // those with only a name.
    if (const RemovedForm* removed = removed_form(error.name))
        return fail(removed->name, std::string(removed->line));
    if (error == "UnquotedPrompt")
        return mistake(error.name, "put the prompt in quotes: zelk \"" + error.text + "\"");
    if (!error.text.empty()) return with_usage(error.name, error.text);
    return with_usage(error.name, "could not read the launch options: " + error_reason(error.name));
}

// `-p` and `--print` are what other programs call `ask`.
std::unexpected<Error> print_flag(std::span<const std::string> words) {
    std::string prompt = "<prompt>";
    // Puts the user's own prompt into the advice, from behind the equals sign or from the next
    // word. A next word with a dash is taken for a flag, and the placeholder stays.
    if (words[0].starts_with("--print=")) {
        prompt = printable(std::string_view(words[0]).substr(8));
    } else if (words.size() > 1 && !words[1].starts_with('-')) {
        prompt = printable(words[1]);
    }
    return mistake("PrintFlagUseAsk", printable(words[0]) +
                                          " isn't a zelk flag; to run one request and exit, use zelk ask \"" +
                                          prompt + "\"");
}

std::unexpected<Error> unknown_flag(const std::string& word) {
    // What starts a session or a command may have been meant too.
    std::vector<FlagSpec> specs(launch_flag_specs().begin(), launch_flag_specs().end());
    for (const CommandSpec& command : commands()) {
        std::vector<std::string_view> names = split(command.aliases, ' ');
        names.push_back(command.name);
        // Only dashed names are added, as the word in question starts with a dash.
        for (std::string_view name : names)
            if (name.starts_with("--")) specs.push_back({name});
    }
    // Reads just this word against the wider list, for the sake of the problem it reports. If the
    // reader finds none, one is made from the word, so the user still gets a complaint.
    FlagReader reader(specs, {&word, 1});
    while (reader.next()) {}
    return with_usage("UnknownLaunchFlag",
                      problem_text(reader.problem().value_or(FlagProblem{.name = word})));
}

Result<CommandLine> parse(std::span<const std::string> words) {
    Reading leading = TRY(read_flags(words, FlagReader::Mode::leading));
    CommandLine line;
    // Moves the reading and the line away, so it may be called only once, as the last step of a
    // path. The prompt is tested here because it may come from either of the two readings.
    auto finish = [&](Reading& reading) -> Result<CommandLine> {
        line.launch.flags = std::move(reading.flags);
        line.launch.prompt = std::move(reading.prompt);
        line.warning = reading.older.warning();
        if (line.launch.prompt && trim(*line.launch.prompt).empty())
            return mistake("EmptyLaunchPrompt", "the prompt is empty");
        return std::move(line);
    };
    std::span<const std::string> rest = words.subspan(leading.position);
    if (rest.empty()) return finish(leading);

    const std::string& first = rest[0];
    const CommandSpec* command = find_command(first);
    bool resume_word = command && command->name == "resume" && !first.starts_with('-');
    // A request for help after a known command switches the resume forms off, so the line goes on
    // as an ordinary command. The bare word resume is left out, as it belongs to the relaunch.
    bool asks_help = command && !resume_word && std::ranges::any_of(rest.subspan(1), [](auto& word) {
                         return word == "--help" || word == "-h";
                     });
    // Forms with an equals sign or a further dash are matched by their beginning, so that the
    // removed ones also reach resume_target and get their own message.
    bool resume_flag =
        !asks_help &&
        ((command && command->name == "resume" && !resume_word) ||
         (first.size() >= 9 && (first.starts_with("--resume=") || first.starts_with("--resume-"))));
    bool session_resume =
        !asks_help && command && command->name == "session" && rest.size() > 1 && rest[1] == "resume";

    if (resume_word) {
        TRY(read_relaunch(rest.subspan(1), line.launch));
        return finish(leading);
    }
    if (resume_flag || session_resume) {
        std::span<const std::string> form = rest.subspan(session_resume ? 2 : 0);
        // Counts the words that belong to the form: the flag itself is one, while session resume
        // was already cut off. For --resume last --fast it ends at 2, for --resume --fast at 1,
        // which opens the picker.
        size_t size = resume_flag ? 1 : 0;
        bool takes_value = session_resume || first == "--resume" || first == "-r";
        if (takes_value && form.size() > size && !form[size].starts_with("--")) ++size;
        if (size < form.size()) {
            // Flags may stand on both sides of the form, and a prompt after it.
            std::vector<std::string> others(words.begin(), words.begin() + leading.position);
            // Joins what stood before and after the form: from --fast --resume last "go on" remain
            // --fast and "go on". They are read again as one list, so the first reading is
            // replaced and not added to.
            others.insert(others.end(), form.begin() + size, form.end());
            auto around = read_flags(others, FlagReader::Mode::all);
            // A removed form may look like a bad flag: in session resume --id 7 the value is not
            // taken, and --id lands among the others. Trying the whole form again finds the better
            // message; if it is no removed form, the reader's error stands.
            if (!around && around.error() == "InvalidFlag") {
                auto target = resume_target(form, resume_flag);
                if (!target && removed_form(target.error().name)) return std::unexpected(target.error());
            }
            leading = TRY(std::move(around));
        }
        line.launch.resume = TRY(resume_target(form.first(size), resume_flag));
        return finish(leading);
    }
    if (command) {
        line.command = command;
        // The command's own word stays in front, followed by its arguments unread.
        line.words.assign(rest.begin(), rest.end());
        return finish(leading);
    }
    if (first == "setup") return fail("RemovedSetupCommand");
    if (is_one_of(first, {"mod", "mods"}))  // else it was found
        return mistake("ModsOff", "mods are off; turn them on with zelk config set experimental.mods true");
    // A dash alone and the double dash are no flags and go on towards the prompt.
    if (first.starts_with('-') && first.size() > 1 && first != "--") {
        if (first == "-p" || first == "--print" || first.starts_with("--print=")) return print_flag(rest);
        return unknown_flag(first);
    }
    // A word close to a command's name is refused rather than sent as a prompt. After a double
    // dash this test is skipped, so such a word can still be one.
    if (first != "--") {
        if (std::string_view meant = suggest_command(first); !meant.empty()) {
            return mistake("UnknownCommandTypo", "unknown command " + printable(first) + " (did you mean " +
                                                     std::string(meant) + "?)");
        }
    }
    // The line is a prompt, with flags allowed on both sides. It is read from its very first word,
    // so the flags of the leading reading are not lost.
    Reading all = TRY(read_flags(words, FlagReader::Mode::all));
    return finish(all);
}

}  // namespace

Result<CommandLine> parse_command_line(std::span<const std::string> words) {
    auto line = parse(words);
    if (line || line.error().text.ends_with('\n')) return line;  // whole lines are ready to be read
    return told(line.error());
}

}  // namespace zelk::cli
