/*
 * Checks MCP servers in two steps: check_mcp_config judges what the config says, and
 * check_mcp_servers starts the servers and asks them for their tools. Each loads the config by
 * itself, and a load that fails is reported by the first alone. The states after the waits become
 * findings through add_server and also the JSON report.
 */
#include <fmt/format.h>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/text/redaction/secret_mask.h"
#include "base/text/shell_quote.h"
#include "engine/agent/diagnostics/report_line.h"
#include "engine/cli/doctor/findings.h"
#include "engine/cli/mcp/status.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "engine/extensions/mcp/runtime/servers.h"
#include "engine/extensions/mcp/runtime/status_words.h"

namespace zelk::cli {
namespace {

using namespace extensions::mcp;
using Problem = ConfigProblem::Kind;

constexpr std::string_view kMcp = "mcp";

// Misplaced keys and clashes between mods are warnings. A kind without a case of its own is a
// failure with the advice to fix its file.
void add_problem(const ConfigProblem& problem, DoctorFindings& findings) {
    const std::string file = config_file_label(problem.source, problem.mod);
    switch (problem.kind) {
        case Problem::misspelled_key:
        case Problem::ignored_alias:
            return findings.warn("mcp_config", describe(problem),
                                 fmt::format("put each server under \"mcp\" in {}", file));
        case Problem::mod_clash:
            return findings.warn(
                kMcp, describe(problem),
                fmt::format("disable or remove one of those mods, or define the server in {}/mcp.json",
                            state_folder_label()));
        default: return findings.fail("mcp_config", describe(problem), then_again("fix " + file, "mcp"));
    }
}

// The order of the tests decides the advice. A needed sign-in comes first, so that its login
// command is shown whatever else the status says. A ready server still fails if its list_failure
// is set.
void add_server(const ServerState& server, bool stopped, DoctorFindings& findings) {
    const std::string& name = server.entry.name;
    const ServerStatus& status = server.status;
    const std::string quoted = shell_quote(name);
    if (status.needs_sign_in)
        return findings.fail(kMcp, name + " " + status_phrase(server), "zelk mcp login " + quoted);
    if (status.phase == ServerPhase::ready && status.list_failure.empty())
        return findings.ok(kMcp, name + " " + status_phrase(server));
    std::string why = status.list_failure.empty() ? describe_failure(status) : status.list_failure;
    // No reason in the status means that the server was still busy. That is held against it only
    // if doctor itself was not stopped.
    if (why.empty() && stopped)
        return findings.warn(kMcp, name + " was not checked to the end: doctor was stopped",
                             "run zelk doctor mcp again");
    if (why.empty()) why = "it did not answer in time";
    findings.fail(kMcp, fmt::format("{} failed: {}", name, agent::known_secrets().mask(why)),
                  "zelk mcp show " + quoted);
}

}  // namespace

void check_mcp_config(const DoctorRun& run, DoctorFindings& findings) {
    const auto set = load_servers(ConfigTexts::read(run.workspace));
    const std::string file = config_file_label(Source::user);
    if (!set)
        return findings.fail("mcp_config", "no server was loaded: " + words_for_config_error(set.error()),
                             then_again("fix or remove " + file, "mcp"));
    // A set can load and still carry problems; each gets its own finding.
    for (const ConfigProblem& problem : set->problems) add_problem(problem, findings);
}

// Starts what is approved, side by side.
void check_mcp_servers(const DoctorRun& run, DoctorFindings& findings) {
    const auto set = load_servers(ConfigTexts::read(run.workspace));
    if (!set) return;
    auto servers = Servers::start(resolve_servers(set->servers, run.workspace),
                                  {.forms = false, .links = false, .state_folder = state_folder()});
    if (!servers)
        return findings.fail(kMcp, "no server could be started: " + error_notice(servers.error().name));
    // All are woken before the first wait, so they start together. The waits come one after
    // another but share the deadline run.until, so many slow servers take no longer than one. What
    // tools returns is dropped, because the outcome is read from the states.
    for (const ServerState& server : (*servers)->states()) (*servers)->wake(server.entry.name);
    for (const ServerState& server : (*servers)->states())
        if (server.entry.held == Held::no) (void)(*servers)->tools(server.entry.name, run.until, run.cancel);
    // Taken after the waits; an earlier copy would miss how they ended.
    const ServerStates states = (*servers)->states();
    for (const ServerState& server : states)
        if (server.entry.held == Held::no) add_server(server, run.cancel.requested(), findings);
    // The report is given held servers too, though they get no finding above. After the early
    // returns it stays empty.
    findings.mcp_json = mcp::servers_json(mcp::report_servers(states, *set));
}

}  // namespace zelk::cli
