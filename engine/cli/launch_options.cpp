#include "engine/cli/launch_options.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdlib>

#include "base/error_words.h"
#include "base/files/path.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "engine/cli/help.h"
#include "engine/cli/sessions/arguments.h"
#include "engine/config/words.h"

namespace zelk::cli {
namespace {

using config::LaunchFlags;
using config::ResumeTarget;

// With the four at the end, these are the flags that a mistyped first word may have meant.
constexpr FlagSpec kFlags[] = {{"--context-limit <spec>"},
                               {"--add-dir <path>"},
                               {"--no-additional-dirs"},
                               {"--tool-placement <spec>"},
                               {"--provider <name>", {}, "gateway google codex grok"},
                               {"--provider-order <a,b,...>"},
                               {"--provider-strict"},
                               {"--no-provider-strict"},
                               {"--model <id>"},
                               {"--effort <level>"},
                               {"--fast"},
                               {"--no-fast"},
                               {"--ultrafast"},
                               {"--no-ultrafast"},
                               {"--permission-mode <mode>", {}, "ask auto full-access"},
                               {"--ask"},
                               {"--auto"},
                               {"--full-access"},
                               {"--yolo"},
                               {"--profile <name>"},
                               {"--instances <n>"},
                               {"--control-dir <path>"},
                               {"--control-key-fd <n>"},
                               {"--help"},
                               {"--version"},
                               {"--continue"},
                               {"--resume"}};
constexpr std::span<const FlagSpec> kLaunchFlags = std::span(kFlags).first(23);

constexpr std::string_view kUsage =
    "usage: zelk [--context-limit <spec>] [--add-dir <path>] [--no-additional-dirs] [--tool-placement "
    "<spec>] [--provider <name>] [--provider-order <a,b,...>] [--provider-strict|--no-provider-strict] "
    "[--model <id>] [--effort <level>] [--fast|--no-fast] [--ultrafast|--no-ultrafast] "
    "[--permission-mode <mode>] [--ask] [--auto] [--full-access] [--yolo] [--profile <name>] "
    "[--instances <n>] [--control-dir <path>] [--control-key-fd <n>] <command>\n";

std::unexpected<Error> mistake(std::string_view name, std::string_view text) {
    return fail(name, "zelk: " + std::string(text) + "\n");
}
std::unexpected<Error> with_usage(std::string_view name, std::string_view text) {
    return fail(name, "zelk: " + std::string(text) + "\n" + std::string(kUsage));
}

std::string names_of(auto name_at, size_t count) {
    std::string names;
    for (size_t i = 0; i < count; ++i) names.append(i ? ", " : "").append(name_at(i));
    return names;
}

// ---- One flag each; the text of an error is the sentence for the user.

Result<void> set_context_limit(LaunchFlags& flags, std::string_view text) {
    size_t equals = text.find('=');
    std::string_view name = trim(text.substr(0, equals));
    std::string_view value = equals == text.npos ? std::string_view() : trim(text.substr(equals + 1));
    if (name.empty() || value.empty())
        return fail("InvalidContextLimitOverride", "--context-limit takes <limit>=<bytes> or <limit>=off");
    auto limit = config::parse_context_limit_name(name);
    if (!limit) {
        return fail("UnknownContextLimit",
                    "--context-limit names one of these limits: " +
                        names_of([](size_t i) { return context_limit_word(config::ContextLimitName(i)); },
                                 flags.context_limits.size()));
    }
    auto bytes = config::parse_context_limit(value);
    if (!bytes) {
        return fail("InvalidContextLimitValue",
                    "--context-limit takes a whole number of bytes or off after its limit's name");
    }
    bytes->from = config::ContextLimit::From::command_line;
    flags.context_limits[static_cast<size_t>(*limit)] = *bytes;
    return {};
}

struct OlderWords {
    bool on_demand = false, always = false;
    std::string warning() const {
        if (!on_demand && !always) return {};
        std::string text = "zelk: --tool-placement: ";
        if (on_demand) text += "toolbox is now on_demand";
        if (on_demand && always) text += ", and ";
        if (always) text += "direct is now always";
        return text + "; zelk 0.0.24 stops taking the older word" + (on_demand && always ? "s\n" : "\n");
    }
};

Result<void> place_tool(LaunchFlags& flags, OlderWords& older, std::string_view text) {
    auto placed = config::parse_tool_placement_override(text);
    if (!placed) {
        std::string_view name = placed.error().name;
        if (name == "UnknownToolPlacementTool") {
            return fail(name, "--tool-placement names a built-in tool that can move: " +
                                  names_of([](size_t i) { return config::kMovableTools[i]; },
                                           config::kMovableTools.size()));
        }
        return fail(name, name == "InvalidToolPlacementValue"
                              ? "--tool-placement takes always or on_demand after the tool's name"
                              : "--tool-placement takes <tool>=always or <tool>=on_demand");
    }
    if (placed->placement.older_word) (placed->placement.on_demand ? older.on_demand : older.always) = true;
    flags.tool_placements.push_back({std::string(placed->tool), placed->placement.on_demand});
    return {};
}

bool is_profile_name(std::string_view name) {
    return name.size() <= 64 &&
           name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_-") == std::string_view::npos;
}

Result<void> set_flag(LaunchFlags& flags, OlderWords& older, std::string_view flag, std::string_view value) {
    if (flag == "--context-limit") return set_context_limit(flags, value);
    if (flag == "--tool-placement") return place_tool(flags, older, value);
    if (flag == "--no-additional-dirs") {
        flags.no_additional_dirs = true;
    } else if (flag == "--add-dir") {
        if (value.empty()) return fail("MissingAddDirectoryValue", "--add-dir requires a directory path");
        flags.add_dirs.emplace_back(value);
    } else if (flag == "--profile") {
        if (value.empty()) return fail("MissingProfileValue", "--profile requires a profile name");
        if (!is_profile_name(value)) {
            return fail("InvalidProfileName", "--profile names use lowercase letters, digits, '-', or '_'");
        }
        flags.profile = value;
    } else if (flag == "--instances") {
        flags.instances = config::parse_count(value);
        if (!flags.instances || *flags.instances == 0)
            return fail("InvalidInstancesValue", "--instances takes a whole number of at least 1");
    } else if (flag == "--control-dir") {
        flags.control_dir = trim(value);
        if (flags.control_dir.empty())
            return fail("MissingControlDirValue", "--control-dir requires a directory path");
    } else if (flag == "--control-key-fd") {
        int fd = 0;
        auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), fd);
        if (error != std::errc() || end != value.data() + value.size() || fd < 3) {
            return fail("InvalidControlKeyFdValue",
                        "--control-key-fd takes a file descriptor number of at least 3");
        }
        flags.control_key_fd = fd;
    } else {
        auto taken = config::apply_run_flag(flags.overrides, flag, value);
        if (taken) return {};
        if (flag == "--model") return fail("MissingModelValue", "--model requires a model id");
        if (flag == "--effort")
            return fail("InvalidEffortValue", "--effort value is not a valid reasoning effort");
        return std::unexpected(taken.error());
    }
    return {};
}

// The flag as one word, for the sessions that this one starts: they may run in another folder.
std::string forwarded_word(std::string_view flag, std::string_view value, bool takes_value) {
    std::string word(flag);
    if (!takes_value) return word;
    word += '=';
    char here[PATH_MAX];
    if (flag == "--add-dir" && !value.starts_with('/') && realpath(".", here))
        return word + join_path(here, value);
    return word.append(value);
}

struct Reading {
    LaunchFlags flags;
    std::optional<std::string> prompt;
    size_t position = 0;  // of the first word that was not read
    OlderWords older;
};

Result<Reading> read_flags(std::span<const std::string> words, FlagReader::Mode mode) {
    Reading reading;
    FlagReader reader(kLaunchFlags, words, mode);
    while (auto item = reader.next()) {
        if (item->flag.empty()) {
            if (reading.prompt) return fail("UnquotedPrompt");
            reading.prompt = item->value;
            continue;
        }
        TRY(set_flag(reading.flags, reading.older, item->flag, item->value));
        if (item->flag == "--instances" || item->flag.starts_with("--control-")) continue;
        auto spec = std::ranges::find(kLaunchFlags, item->flag, &FlagSpec::name);
        reading.flags.forwarded.push_back(forwarded_word(item->flag, item->value, spec->takes_value()));
    }
    if (reader.problem()) return fail("InvalidFlag", problem_text(*reader.problem()));
    if (!reading.flags.control_dir.empty() && !reading.flags.control_key_fd) {
        return fail("MissingControlKeyFd",
                    "--control-dir requires --control-key-fd <n>, the fd zelk reads its signing key from");
    }
    if (reading.flags.control_dir.empty() && reading.flags.control_key_fd)
        return fail("MissingControlDirForKey", "--control-key-fd applies only with --control-dir");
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
    if (words.empty()) return ResumeTarget{ResumeTarget::Kind::last, {}};
    std::string_view first = words[0];
    bool alone = words.size() == 1;
    if (!with_flag) {
        if (first == "--resume") return fail("RemovedResumeLastFlag");
        if (first == "--id") return fail("RemovedResumeIdFlag");
        return alone ? resume_value(first) : fail("InvalidResumeArgs");
    }
    if (first.starts_with("--resume="))
        return alone ? resume_value(first.substr(9)) : fail("InvalidResumeArgs");
    if (first == "--resume" || first == "-r") {
        if (alone) return ResumeTarget{ResumeTarget::Kind::picker, {}};
        return words.size() == 2 ? resume_value(words[1]) : fail("InvalidResumeArgs");
    }
    if (first == "--resume-last") return fail("RemovedResumeLast");
    if (first.starts_with("--resume-")) return fail("RemovedResumeIdAlias");
    if (alone) return ResumeTarget{ResumeTarget::Kind::continue_latest, {}};
    return fail("InvalidResumeArgs");
}

struct RemovedForm {
    std::string_view name, line;
};
constexpr RemovedForm kRemovedForms[] = {
    {"RemovedResumeCommand",
     "zelk: zelk resume was removed; use zelk --resume [last|<id>] or zelk session resume [last|<id>]\n"},
    {"RemovedResumeLast", "zelk: --resume-last was removed; use zelk --resume last\n"},
    {"RemovedResumeIdAlias", "zelk: --resume-<id> was removed; use zelk --resume <id>\n"},
    {"RemovedResumeLastFlag",
     "zelk session resume: --resume --last was removed; use zelk session resume last\n"},
    {"RemovedResumeIdFlag", "zelk session resume: --id was removed; use zelk session resume <id>\n"},
    {"RemovedSetupCommand", "zelk: zelk setup was removed; use zelk login brantel --api-key\n"}};

const RemovedForm* removed_form(std::string_view name) {
    auto found = std::ranges::find(kRemovedForms, name, &RemovedForm::name);
    return found == std::end(kRemovedForms) ? nullptr : found;
}

// The program that was replaced starts its successor with `resume ID --upgrade-relaunch [BUILD]`.
Result<void> read_relaunch(std::span<const std::string> words, config::LaunchOptions& launch) {
    if (words.size() < 2 || words[1] != "--upgrade-relaunch") return fail("RemovedResumeCommand");
    auto is_build_id = [](std::string_view text) {
        return text.size() >= 7 && text.size() <= 64 &&
               text.find_first_not_of("0123456789abcdefABCDEF") == std::string_view::npos;
    };
    if (words.size() > 3 || (words.size() == 3 && !is_build_id(words[2])))
        return fail("InvalidResumeArgs", usage_line(*find_command("resume")));
    launch.upgrade_relaunch = true;
    if (words.size() == 3) launch.expected_build_id = words[2];
    launch.resume = TRY(resume_value(words[0]));
    return {};
}

// ---- What is said about a line that can't be read.

std::string positional_words(std::span<const std::string> words) {
    FlagReader reader(kLaunchFlags, words);
    std::string all;
    while (auto item = reader.next()) {
        if (item->flag.empty()) all.append(all.empty() ? "" : " ").append(item->value);
    }
    return printable(all);
}

std::unexpected<Error> told(const Error& error, std::span<const std::string> words) {
    if (const RemovedForm* removed = removed_form(error.name))
        return fail(removed->name, std::string(removed->line));
    if (error == "UnquotedPrompt")
        return mistake(error.name, "put the prompt in quotes: zelk \"" + positional_words(words) + "\"");
    if (!error.text.empty()) return with_usage(error.name, error.text);
    return with_usage(error.name, "could not read the launch options: " + error_reason(error.name));
}

// `-p` and `--print` are what other programs call `ask`.
std::unexpected<Error> print_flag(std::span<const std::string> words) {
    std::string prompt = "<prompt>";
    if (words[0].starts_with("--print=")) {
        prompt = printable(std::string_view(words[0]).substr(8));
    } else if (words.size() > 1 && !words[1].starts_with('-')) {
        prompt = printable(words[1]);
    }
    return mistake("PrintFlagUseAsk",
                   printable(words[0]) + " isn't an zelk flag; to run one request and exit, use zelk ask \"" +
                       prompt + "\"");
}

std::unexpected<Error> unknown_flag(const std::string& word) {
    FlagReader reader(kFlags, {&word, 1});
    while (reader.next()) {}
    return with_usage("UnknownLaunchFlag",
                      problem_text(reader.problem().value_or(FlagProblem{.name = word})));
}

Result<CommandLine> parse(std::span<const std::string> words) {
    Reading leading = TRY(read_flags(words, FlagReader::Mode::leading));
    CommandLine line;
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
    bool asks_help = command && !resume_word && std::ranges::any_of(rest.subspan(1), [](auto& word) {
                         return word == "--help" || word == "-h";
                     });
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
        size_t size = resume_flag ? 1 : 0;
        bool takes_value = session_resume || first == "--resume" || first == "-r";
        if (takes_value && form.size() > size && !form[size].starts_with("--")) ++size;
        if (size < form.size()) {
            // Flags may stand on both sides of the form, and a prompt after it.
            std::vector<std::string> others(words.begin(), words.begin() + leading.position);
            others.insert(others.end(), form.begin() + size, form.end());
            auto around = read_flags(others, FlagReader::Mode::all);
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
        line.words.assign(rest.begin(), rest.end());
        return finish(leading);
    }
    if (first == "setup") return fail("RemovedSetupCommand");
    if (first.starts_with('-') && first.size() > 1 && first != "--") {
        if (first == "-p" || first == "--print" || first.starts_with("--print=")) return print_flag(rest);
        return unknown_flag(first);
    }
    if (first != "--") {
        if (std::string_view meant = suggest_command(first); !meant.empty()) {
            return mistake("UnknownCommandTypo", "unknown command " + printable(first) + " (did you mean " +
                                                     std::string(meant) + "?)");
        }
    }
    Reading all = TRY(read_flags(words, FlagReader::Mode::all));
    return finish(all);
}

}  // namespace

std::span<const FlagSpec> launch_flags() { return kLaunchFlags; }

Result<CommandLine> parse_command_line(std::span<const std::string> words) {
    auto line = parse(words);
    if (line || line.error().text.ends_with('\n')) return line;  // whole lines are ready to be read
    return told(line.error(), words);
}

}  // namespace zelk::cli
