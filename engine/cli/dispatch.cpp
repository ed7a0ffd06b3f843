#include "engine/cli/dispatch.h"

#include <algorithm>

#include "base/contains.h"
#include "base/text/cut.h"
#include "engine/cli/console.h"
#include "engine/cli/failure.h"
#include "engine/cli/help.h"
#include "engine/cli/launch_flags.h"
#include "engine/cli/usage_error.h"

namespace zelk::cli {
namespace {

bool is_given(std::string_view name, const config::LaunchFlags& flags) {
    return std::ranges::any_of(flags.forwarded,
                               [&](std::string_view word) { return word.substr(0, word.find('=')) == name; });
}

// The flag that a complaint names, of those that belong to the run of an agent and stood before the word.
// Each form of the mode counts as the first one.
std::string_view agent_run_flag(const config::LaunchFlags& flags) {
    using For = LaunchFlag::For;
    for (const For concerns : {For::run_mode, For::run_model, For::run_order}) {
        std::string_view first;
        for (const LaunchFlag& flag : launch_flags()) {
            if (flag.concerns != concerns) continue;
            if (first.empty() || concerns != For::run_mode) first = flag.spec.form;
            if (is_given(flag.spec.name(), flags)) return first;
        }
    }
    return {};
}

// Why the flags before the command word don't go with it; empty when they do.
std::string refused_flags(const CommandLine& line) {
    const config::LaunchFlags& flags = line.launch.flags;
    std::string_view name = line.command->name;
    if ((!flags.add_dirs.empty() || flags.no_additional_dirs) &&
        !is_one_of(name, {"ask", "acp", "pr", "issue"})) {
        return "--add-dir and --no-additional-dirs are only supported for interactive, resume, ask, ACP, PR, "
               "and issue launches";
    }
    if (!flags.profile.empty()) return "--profile applies to interactive sessions";

    auto given = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::any_of(names, [&](std::string_view flag) { return is_given(flag, flags); });
    };
    bool order = given({"--provider-order", "--provider-strict", "--no-provider-strict"});
    // A server takes the speed of its sessions here too, for callers that put it there.
    bool only_speed = name == "acp" && given({"--ultrafast", "--no-ultrafast"}) && !order &&
                      !given({"--provider", "--model", "--effort", "--fast"});
    if (std::string_view flag = agent_run_flag(flags); !flag.empty() && !only_speed) {
        if (is_one_of(name, {"ask", "pr", "issue"}) || (name == "acp" && !order)) {
            return "put agent-run flags after the command, as in zelk " + std::string(name) + " " +
                   std::string(flag);
        }
        return "agent-run flags such as " + std::string(flag.substr(0, flag.find(' '))) +
               " apply to a session and to zelk ask, zelk pr, zelk issue, and zelk acp";
    }
    if (flags.instances) return "--instances applies to interactive sessions";
    if (!flags.control_dir.empty()) return "--control-dir applies to interactive sessions";
    return {};
}

Result<int> run(const CommandLine& line, bool host_managed) {
    const CommandSpec& command = *line.command;
    if (std::string refusal = refused_flags(line); !refusal.empty()) {
        TRY(write_err("zelk: " + refusal + "\n"));
        return 2;
    }
    Invocation invocation{.command = command, .flags = line.launch.flags, .host_managed = host_managed};
    invocation.words.assign(line.words.begin() + 1, line.words.end());
    auto is_help = [](std::string_view word) { return word == "--help" || word == "-h"; };
    // A note or a message may speak of the flag.
    const bool takes_text = is_one_of(command.name, {"memory", "telegram-send"});
    bool asks_help =
        std::ranges::any_of(invocation.words, is_help) && (!takes_text || invocation.words.size() == 1);
    // `mcp` reads its own, since a server's command may follow its words; `mod` has one for each word.
    if (!command.run || (asks_help && !is_one_of(command.name, {"mcp", "mod", "help", "--version"}))) {
        TRY(write_out(command_help(command)));
        return 0;
    }
    return command.run(invocation);
}

// Whoever asked for JSON reads one line of it, whatever went wrong. `ask` has an answer of its own.
bool tells_in_json(const CommandLine& line, const Error& error) {
    if (is_one_of(error.name, {"TerminalHungUp", "TerminalInputClosed", "OutputReaderGone"}) ||
        line.command->name == "ask" || !contains(line.command->flags, "--json", &FlagSpec::name) ||
        !contains(line.words, "--json"))
        return false;
    return write_out(json_error_line(line.command->name, failure_text(error), error.name)).has_value();
}

}  // namespace

int run_command(const CommandLine& line, bool host_managed) {
    auto status = run(line, host_managed);
    if (status) return *status;
    return tells_in_json(line, status.error()) ? 1 : report_failure(status.error());
}

}  // namespace zelk::cli
