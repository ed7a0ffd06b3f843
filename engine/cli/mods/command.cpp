/*
 * Runs `zelk mod`: reads the words, carries out the chosen verb on the mods folder and turns the
 * outcome into text and an exit status. run_mod answers usage questions first, then sets up the
 * interrupt guard and the context that the verbs share. Errors with a text of their own are
 * printed where they occur by Context::refuse; those without one travel up to run_mod, which words
 * them by name.
 */
#include "engine/cli/mods/command.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/process/environment.h"
#include "base/text/ascii.h"
#include "base/text/display.h"
#include "base/text/take_start.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/cli/interrupt.h"
#include "engine/cli/mods/context.h"
#include "engine/cli/usage_error.h"
#include "engine/config/mods/installed.h"
#include "engine/extensions/mods/store.h"

namespace zelk::cli {
namespace mods {
namespace {

using Verb = Words::Verb;

// One that may be part of a file's name.
std::string session_name() {
    std::string name(environment_variable(kSession));
    // A name that is too long or has other characters becomes empty, and run_mod takes an empty
    // name to mean that no session is running.
    return name.size() <= 64 && std::ranges::all_of(name, [](char c) { return is_letter_or_digit(c); })
               ? name
               : std::string();
}

// The change has already been tried when this is called, as its result is an argument; this only
// reports it. On success it adds when the change takes effect.
Result<int> tell_change(const Context& context, Result<void> changed, std::string_view verb,
                        std::string_view done, const std::string& name) {
    if (!changed) return context.refuse(verb, changed.error());
    TRY(write_out(fmt::format("{} {}. {}\n", done, name, context.applies())));
    return 0;
}

Result<int> run(const Context& context, const Words& words) {
    using namespace extensions::mods;
    const std::string& name = words.name;
    // Tested before anything is changed, so a command whose terminal has gone leaves the mods as
    // they were. list and show only read and may go on.
    if (words.verb != Verb::list && words.verb != Verb::show && has_hung_up(STDIN_FILENO))
        return fail("TerminalHungUp");
    switch (words.verb) {
        case Verb::list: return run_list(context, words.json);
        case Verb::show: return run_show(context, name, words.json);
        case Verb::add: return run_add(context, name, words.yes);
        case Verb::update: return run_update(context, name, words.yes);
        case Verb::enable:
            return tell_change(context, switch_mod(context.mods, name, true), "enable", "Enabled", name);
        case Verb::disable:
            return tell_change(context, switch_mod(context.mods, name, false), "disable", "Disabled", name);
        // Leaves the switch for the return at the end, which gives the function a result on every
        // path.
        case Verb::remove: break;
    }
    return tell_change(context, remove_mod(context.mods, name), "remove", "Removed", name);
}

// A usage without a complaint was asked for: it goes to stdout with status 0. A mistake gives
// status 2.
Result<int> tell_usage(const Usage& usage, const std::vector<std::string>& words, bool in_session) {
    const std::string text = usage_text(usage.verb, in_session);
    if (usage.complaint.empty()) {
        TRY(write_out(text));
        return 0;
    }
    const bool has_json = usage.verb == Verb::list || usage.verb == Verb::show;
    // A script that asked for JSON gets the mistake as JSON on stdout too, rather than usage text
    // on stderr. A set verb implies that words isn't empty, which the step past the first word
    // relies on.
    if (has_json && !in_session && std::find(words.begin() + 1, words.end(), "--json") != words.end()) {
        std::string_view complaint = usage.complaint;
        const std::string start = fmt::format("zelk mod {}: ", words[0]);
        // The JSON line names the command in its kind, so a leading "zelk mod list: " is taken off
        // the complaint.
        take_start(complaint, start);
        TRY(write_out(json_error_line(usage.verb == Verb::list ? "mod_list" : "mod_show", complaint,
                                      "InvalidLocalSurfaceArgs")));
    } else {
        TRY(write_err(usage.complaint + "\n" + text));
    }
    return 2;
}

}  // namespace

std::string_view Context::applies() const {
    return in_session()
               ? "Skills, agent profiles, and MCP servers apply now. Model connections and themes "
                 "apply the next time zelk starts."
               : "Running zelk sessions pick up skills, agent profiles, and MCP servers on their next "
                 "message. Model connections and themes apply when zelk starts.";
}

// An error with a text is printed here and becomes status 1, a successful result, so run_mod
// doesn't report it again. One without a text is returned unprinted for run_mod to word.
Result<int> Context::refuse(std::string_view verb, const Error& why) const {
    if (why.text.empty()) return std::unexpected(why);
    TRY(write_err(fmt::format("{}{}{}: {}\n", prefix(), verb.empty() ? "" : " ", verb, why.text)));
    return 1;
}

}  // namespace mods

Result<int> run_mod(const Invocation& invocation) {
    const std::string session = mods::session_name();
    const auto read = mods::read_words(invocation.words, !session.empty());
    if (auto* usage = std::get_if<mods::Usage>(&read))
        return mods::tell_usage(*usage, invocation.words, !session.empty());
    // Comes after the usage answer, which needs no guard, and before the context, which carries
    // the guard's cancel().
    const auto interrupts = TRY(InterruptGuard::install());
    const mods::Context context{config::mods::mods_folder(), session, interrupts->cancel()};
    // Without a mods folder no verb is run, since each of them works on that folder.
    auto status = context.mods.empty() ? Result<int>(fail("HomeNotSet"))
                                       : mods::run(context, std::get<mods::Words>(read));
    // A closed terminal or a reader that has gone leaves nobody to tell, so these two errors skip
    // the message below.
    if (status || status.error() == "TerminalHungUp" || status.error() == "OutputReaderGone")
        return interrupts->status_of(std::move(status));
    trace("mods", "the command failed: {}", status.error().name);
    const std::string_view error = status.error().name;
    TRY(write_err(
        fmt::format("{}: {}\n", context.prefix(),
                    error == "HomeNotSet" ? "HOME is not set to an absolute path" : error_notice(error))));
    // The message is out by now, so a plain status 1 takes the place of the error.
    return interrupts->status_of(1);
}

}  // namespace zelk::cli
