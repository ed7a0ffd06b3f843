/*
 * Runs `zelk mcp` and the /mcp of a session. run_mcp has the words read into a command, a usage
 * text or a notice about a removed word, and answers the last two itself. A call goes straight to
 * run_call; the other commands go through run, which sets up the Context they work on. Errors that
 * come back are put into words on standard error with status 1, except for a lost terminal or
 * output reader, which the caller gets as they are.
 */
#include "engine/cli/mcp/command.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/process/environment.h"
#include "base/text/cut.h"
#include "base/text/take_start.h"
#include "base/trace/trace.h"
#include "engine/cli/console.h"
#include "engine/cli/dispatch.h"
#include "engine/cli/mcp/context.h"
#include "engine/cli/usage_error.h"
#include "engine/config/agent_environment.h"
#include "engine/extensions/mcp/config/config_words.h"

namespace zelk::cli {
namespace mcp {

using namespace extensions::mcp;

Result<Context> Context::load(const std::string& workspace, bool in_session) {
    // Read once, so that the entries and the project text kept beside them come from the same
    // state of the files.
    const ConfigTexts texts = ConfigTexts::read(workspace);
    ServerSet set = TRY(load_servers(texts));
    return Context{workspace, in_session, resolve_servers(set.servers, workspace), std::move(set.problems),
                   texts.project ? texts.project->value_or("") : ""};
}

// The pointer leads into `entries`, so it is good only while this Context lives and the list
// doesn't change. It is null when no server has that name.
const ServerEntry* Context::find(std::string_view name) const {
    auto found = std::ranges::find(entries, name, &ServerEntry::name);
    return found == entries.end() ? nullptr : &*found;
}

Servers::Options Context::options() const {
    return {.forms = false, .links = false, .state_folder = state_folder()};
}

namespace {

Result<int> run(const Words& words, bool in_session) {
    if (home_folder().empty()) return fail("HomeNotSet");
    const std::string workspace = TRY(current_folder());
    // These two mend the files: what can't be read there is told as what stands in their way.
    const bool edits = words.verb == Words::Verb::add || words.verb == Words::Verb::remove;
    // For add and remove the entries, problems and project text stay empty, so find() gives null
    // there whatever the files hold.
    const Context context =
        edits ? Context{workspace, in_session, {}, {}, {}} : TRY(Context::load(workspace, in_session));
    switch (words.verb) {
        case Words::Verb::list: return run_list(context, words.json);
        case Words::Verb::show: return run_show(context, words.name, words.json);
        case Words::Verb::add: return run_add(context, words);
        case Words::Verb::remove: return run_remove(context, words);
        case Words::Verb::approve:
        case Words::Verb::reject: return run_approval(context, words);
        case Words::Verb::login: return run_login(context, words.name, words.open_browser);
        case Words::Verb::logout: return run_logout(context, words.name);
        // run_mcp sends a call to run_call directly; the case is here so that the switch covers
        // every verb.
        case Words::Verb::call: break;
    }
    return run_call(words);
}

}  // namespace
}  // namespace mcp

Result<int> run_mcp(const Invocation& invocation) {
    const bool in_session = !environment_variable(mcp::kInSession).empty();
    const std::string_view prefix = in_session ? "/mcp" : "zelk mcp";
    auto read = mcp::read_words(invocation.words, in_session);
    if (auto* gone = std::get_if<mcp::Gone>(&read)) {
        TRY(write_err(gone->text + "\n"));
        return 2;
    }
    if (auto* usage = std::get_if<mcp::Usage>(&read)) {
        const std::string text = mcp::usage_text(usage->verb, in_session);
        // No complaint means that the usage was asked for: it is then the output, with status 0.
        if (usage->complaint.empty()) {
            TRY(write_out(text));
            return 0;
        }
        const bool lists = usage->verb == mcp::Words::Verb::list || usage->verb == mcp::Words::Verb::show;
        // Whoever asked for JSON gets the mistake as JSON too, on standard output. Finding --json
        // also proves that there is a first word to use below.
        if (lists && !in_session && std::ranges::find(invocation.words, "--json") != invocation.words.end()) {
            std::string_view complaint = usage->complaint;
            const std::string start = fmt::format("{} {}: ", prefix, invocation.words[0]);
            // The command's name has its own place in the JSON, so a complaint that starts with
            // "zelk mcp list: " loses that start.
            take_start(complaint, start);
            TRY(write_out(
                json_error_line("mcp_" + invocation.words[0], complaint, "InvalidLocalSurfaceArgs")));
            return 2;
        }
        TRY(write_err(usage->complaint + "\n" + text));
        return 2;
    }
    const auto& words = std::get<mcp::Words>(read);
    // Approving needs a person, so it is refused when an agent runs the command. Rejecting isn't
    // held back here.
    if (words.verb == mcp::Words::Verb::approve && config::runs_for_agent()) {
        TRY(write_err(config::needs_person_text(fmt::format("{} approve", prefix)) + "\n"));
        return 1;
    }
    // That one asks the session, whatever the files say here.
    auto status = words.verb == mcp::Words::Verb::call ? mcp::run_call(words) : mcp::run(words, in_session);
    if (status || status.error() == "TerminalHungUp" || status.error() == "OutputReaderGone") return status;
    trace("mcp", "the command failed: {}", status.error().name);
    TRY(write_err(fmt::format("{}: {}\n", prefix, extensions::mcp::words_for_config_error(status.error()))));
    return 1;
}

}  // namespace zelk::cli
