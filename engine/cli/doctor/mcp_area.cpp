#include <fmt/format.h>

#include "base/error_words.h"
#include "base/files/home.h"
#include "base/files/resolve_path.h"
#include "base/text/shell_quote.h"
#include "engine/cli/doctor/findings.h"
#include "engine/extensions/mcp/config/config_words.h"
#include "engine/extensions/mcp/runtime/failure_words.h"
#include "engine/extensions/mcp/runtime/servers.h"
#include "engine/extensions/mcp/runtime/status_words.h"

namespace zelk::cli {
namespace {

using namespace extensions::mcp;
using Status = DoctorFinding::Status;
using Problem = ConfigProblem::Kind;

constexpr int64_t kServersMs = 60'000;

std::string again(std::string_view what) { return fmt::format("{}, then run zelk doctor mcp again", what); }

DoctorFinding finding(const ConfigProblem& problem) {
    const std::string file = config_file_label(problem.source, problem.mod);
    DoctorFinding found{.check = "mcp_config", .status = Status::fail, .detail = describe(problem)};
    if (problem.kind == Problem::misspelled_key || problem.kind == Problem::ignored_alias) {
        found.status = Status::warn;
        found.fix = fmt::format("put each server under \"mcp\" in {}", file);
    } else {
        found.fix =
            again("fix " + (problem.source == Source::mod
                                ? fmt::format("{}/mods/{}/mod.json", state_folder_label(), problem.mod)
                                : file));
    }
    return found;
}

DoctorFinding finding(const ServerState& server) {
    const std::string& name = server.entry.name;
    const ServerStatus& status = server.status;
    const std::string quoted = shell_quote(name);
    if (status.needs_sign_in)
        return {.check = "mcp",
                .status = Status::fail,
                .detail = name + " " + status_phrase(server),
                .fix = "zelk mcp login " + quoted};
    if (status.phase == ServerPhase::ready && status.list_failure.empty())
        return {.check = "mcp", .detail = name + " " + status_phrase(server)};
    const std::string why = describe_unavailable(status);
    return {.check = "mcp",
            .status = Status::fail,
            .detail = fmt::format("{} failed: {}", name, why.empty() ? "no detail" : why),
            .fix = "zelk mcp show " + quoted};
}

}  // namespace

DoctorFindings check_mcp_area() {
    const auto workspace = current_folder();
    if (!workspace) return {{.check = "mcp_config", .status = Status::fail, .detail = "this folder is gone"}};
    const auto set = load_servers(ConfigTexts::read(*workspace));
    if (!set)
        return {{.check = "mcp_config",
                 .status = Status::fail,
                 .detail = fmt::format("failed to load {}: {}", config_file_label(Source::user),
                                       words_for_config_error(set.error().name)),
                 .fix = again("fix or remove " + config_file_label(Source::user))}};
    DoctorFindings findings;
    for (const ConfigProblem& problem : set->problems) findings.push_back(finding(problem));

    auto servers = Servers::start(resolve_servers(set->servers, *workspace),
                                  {.forms = false, .links = false, .state_folder = state_folder()});
    if (!servers) return findings;
    const Deadline end = Deadline::in_ms(kServersMs);
    for (const ServerState& server : (*servers)->states())
        (*servers)->wake(server.entry.name);  // side by side
    for (const ServerState& server : (*servers)->states())
        if (server.entry.held == Held::no) (void)(*servers)->tools(server.entry.name, end, Cancel::never());
    for (const ServerState& server : (*servers)->states())
        if (server.entry.held == Held::no) findings.push_back(finding(server));
    return findings;
}

}  // namespace zelk::cli
