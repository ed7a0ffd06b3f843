/*
 * Runs `zelk hook`: reads the words, prepares a Context with the workspace, the settings and the
 * hooks, and passes it to the function for the verb. Those functions share the Context's helpers
 * for errors and the table layout here. Errors go out as a JSON line on standard output or as text
 * on standard error, and the result is the exit status.
 */
#include "engine/cli/hooks/command.h"

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/text/display.h"
#include "engine/cli/console.h"
#include "engine/cli/help.h"
#include "engine/cli/hooks/context.h"
#include "engine/cli/usage_error.h"
#include "engine/config/agent_environment.h"
#include "engine/config/settings.h"
#include "engine/extensions/hooks/trust_store.h"
#include "engine/extensions/hooks/waiting.h"

namespace zelk::cli {
namespace hooks {

using Verb = Words::Verb;

Result<int> Context::fail(std::string_view code, const std::string& message, int status) const {
    TRY(json ? write_out(json_error_line(kind, message, code)) : write_err(message + "\n"));
    return status;
}

Result<int> Context::unknown_hook(const std::string& id) const {
    return fail("UnknownHook", "No hook with id \"" + printable(id) + "\" for this workspace.");
}

std::string shown_path(const std::string& path) { return printable(extensions::known_path(path)); }

// Widths are counted in bytes, and rows may differ in their number of cells. Beside "enabled", a
// cell "on" gets 7 - 2 + 2 = 7 blanks. The last cell gets none, so no line ends in padding.
std::string table(const std::vector<Row>& rows) {
    std::vector<size_t> widths;
    for (const Row& row : rows) {
        widths.resize(std::max(widths.size(), row.cells.size()));
        for (size_t i = 0; i < row.cells.size(); ++i) widths[i] = std::max(widths[i], row.cells[i].size());
    }
    std::string text;
    for (const Row& row : rows) {
        for (size_t i = 0; i < row.cells.size(); ++i) {
            text += row.cells[i];
            if (i + 1 < row.cells.size()) text.append(widths[i] - row.cells[i].size() + 2, ' ');
        }
        text += "\n" + row.below;
    }
    return text;
}

namespace {

// Relies on the order of Verb: whatever stands from trust to disable counts as a change.
bool changes_trust(Verb verb) { return verb >= Verb::trust && verb <= Verb::disable; }

Result<int> refused(const Context& context) {
    const std::string path = state_path(extensions::kTrustFile);
    // The reason is the problem recorded for the trust file's own path; without one, the general
    // sentence has to do.
    const auto why = std::ranges::find(context.set.problems, path, &extensions::HookProblem::file);
    return context.fail("TrustFileRefused", why == context.set.problems.end()
                                                ? "The trust file was refused."
                                                : "The trust file was refused: " + printable(why->message));
}

Result<int> run(const Words& words, Context& context) {
    // Comes before anything is loaded, so an agent's attempt ends without a look at the workspace.
    if (context.inside_agent && changes_trust(words.verb))
        return context.fail("TrustNeedsPerson",
                            config::needs_person_text("zelk hook " + std::string(verb_word(words.verb))));
    if (home_folder().empty()) {
        TRY(write_err("zelk hook: HOME is not set to an absolute path\n"));
        return 1;
    }
    context.workspace = TRY(current_folder());
    const auto settings = config::load_settings(context.workspace, {.ignore_provider = true});
    // Settings that can't be loaded count as hooks switched off and don't end the command.
    context.on = settings && settings->settings.hooks;
    // The log needs no hook set, so it also works when the trust file is refused.
    if (words.verb == Verb::log) return run_log(context, words.limit);
    context.set = extensions::load_hook_set(context.workspace);
    if (context.set.trust_refused && changes_trust(words.verb)) return refused(context);
    switch (words.verb) {
        case Verb::list: return run_list(context);
        case Verb::show: return run_show(context, words.subject);
        case Verb::trust: return run_trust(context);
        case Verb::untrust: return run_untrust(context);
        // The last argument says whether to disable, which lets one function serve both verbs.
        case Verb::enable: return run_switch(context, words.subject, false);
        case Verb::disable: return run_switch(context, words.subject, true);
        default: return run_test(context, words);
    }
}

}  // namespace
}  // namespace hooks

Result<int> run_hook(const Invocation& invocation) {
    const auto words = hooks::read_words(invocation.words);
    const std::string_view kind = hooks::kind_of(invocation.words);
    if (!words) {
        const hooks::Mistake& mistake = words.error();
        // The words couldn't be read, so there is no parsed json flag, and "--json" is looked for
        // among the raw ones.
        TRY(contains(invocation.words, "--json")
                ? write_out(json_error_line(kind, mistake.text, mistake.code))
                : write_err("zelk hook: " + mistake.text + "\n" + usage_line(invocation.command)));
        return 2;
    }
    hooks::Context context{.workspace = {},
                           .kind = kind,
                           .json = words->json,
                           .inside_agent = config::runs_for_agent(),
                           .set = {}};
    auto status = hooks::run(*words, context);
    // These two errors go up to the caller untold, since there is nobody left to read a message.
    // Others are told here and give status 1.
    if (status || status.error() == "TerminalHungUp" || status.error() == "OutputReaderGone") return status;
    TRY(write_err("zelk hook: " + error_reason(status.error().name) + "\n"));
    return 1;
}

}  // namespace zelk::cli
