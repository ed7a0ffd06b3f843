/*
 * Builds the reports on MCP servers and turns them into JSON. One report_servers reads a
 * workspace's config texts and resolves the servers without starting them; the other takes the
 * states left by starting them. Both pass each entry through describe_server, so the configured
 * facts read the same either way, and only the second fills in connection and authentication.
 * servers_json then writes a finished report without reading files or asking servers.
 */
#include "engine/cli/mcp/status.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/files/file.h"
#include "base/files/home.h"
#include "base/json/members.h"
#include "base/json/writer.h"
#include "base/text/display.h"
#include "base/text/enum_words.h"
#include "engine/extensions/mcp/config/config_words.h"

namespace zelk::cli::mcp {
namespace {

using namespace extensions::mcp;
using Problem = ConfigProblem::Kind;

constexpr auto kSources = enum_words<Source>({{Source::user, "profile"},
                                              {Source::client, "acp"},
                                              {Source::project, "workspace"},
                                              {Source::mod, "mod"}});
constexpr auto kTransports =
    enum_words<Transport>({{Transport::stdio, "stdio"}, {Transport::http, "http"}, {Transport::sse, "sse"}});

// A mod's server has the scope "profile" just like the user's own, so only the source field tells
// the two apart.
std::string_view scope_of(Source source) {
    return source == Source::project ? "workspace" : source == Source::client ? "acp_session" : "profile";
}

// Only workspace servers need approval; the others get an empty view, which servers_json passes to
// write_or_null. A workspace server that is neither waiting nor rejected counts as approved.
std::string_view admission_of(const ServerEntry& entry) {
    if (entry.source != Source::project) return {};
    return entry.held == Held::waiting_for_approval ? "pending"
           : entry.held == Held::rejected           ? "rejected"
                                                    : "approved";
}

ServersReport::Server describe_server(const ServerEntry& entry, const ServerSet& configured) {
    // The entry doesn't supply `required`, so it is looked up by name in the configured set. A
    // name that isn't found there counts as not required.
    const auto config = std::ranges::find(configured.servers, entry.name, &ServerConfig::name);
    return {.name = entry.name,
            .source = kSources[entry.source],
            .scope = scope_of(entry.source),
            .admission = admission_of(entry),
            .transport = kTransports[entry.transport],
            .required = config != configured.servers.end() && config->required};
}

// A key that nobody reads, though servers stand under it.
std::string warning_of(const std::vector<ConfigProblem>& problems) {
    // The order is the priority: a misspelled key is reported only when no alias was ignored, and
    // the two kinds are never mixed in one warning.
    for (const Problem kind : {Problem::ignored_alias, Problem::misspelled_key}) {
        const auto first = std::ranges::find(problems, kind, &ConfigProblem::kind);
        if (first == problems.end()) continue;
        std::string text =
            kind == Problem::ignored_alias ? "ignored_mcp_servers_alias" : "suspicious_server_key";
        if (first->key) text += " key=" + printable(first->key->text);
        // The match already named is taken off the count, so three misspelled keys give
        // additional_matches=2.
        return text + fmt::format(" additional_matches={}",
                                  std::ranges::count(problems, kind, &ConfigProblem::kind) - 1);
    }
    return {};
}

}  // namespace

// A file that can't be read and one that can't be parsed both give an empty string: the error made
// here only stands in for a failed set and is then dropped.
std::string user_config_warning() {
    auto text = read_file(state_path("mcp.json"), kMostConfigBytes);
    const auto set = text ? read_user_servers(*std::move(text)) : fail("FileNotFound");
    return set ? warning_of(set->problems) : std::string();
}

ServersReport report_servers(const std::string& workspace) {
    const auto set = load_servers(ConfigTexts::read(workspace));
    ServersReport report;
    // With no usable set, only `error` is filled; servers, issues and warning stay empty.
    if (!set) {
        report.error = words_for_config_error(set.error());
        return report;
    }
    for (const ServerEntry& entry : resolve_servers(set->servers, workspace))
        report.servers.push_back(describe_server(entry, *set));
    for (const ConfigProblem& problem : set->problems) report.issues.push_back(describe(problem));
    report.warning = warning_of(set->problems);
    return report;
}

ServersReport report_servers(const ServerStates& states, const ServerSet& configured) {
    ServersReport report{.servers = {}, .issues = {}, .error = {}, .warning = {}, .checked = true};
    for (const ServerState& state : states) {
        ServersReport::Server& server = report.servers.emplace_back(describe_server(state.entry, configured));
        // A held server keeps "not_checked" in both fields, although the report as a whole says it
        // was checked.
        if (state.entry.held != Held::no) continue;
        const ServerPhase phase = state.status.phase;
        // Asked before the phase, so a server that wants a login is never called failed or timed
        // out; its connection stays "not_checked".
        if (state.status.needs_sign_in) {
            server.authentication = "needs_login";
        } else if (phase == ServerPhase::ready) {
            server.connection = "ready";
            server.authentication = "ok";
        } else {
            // A server still idle or connecting when the report is made ran out of time; any other
            // phase but ready is a failure. Authentication stays "not_checked" in both cases.
            const bool waits = phase == ServerPhase::idle || phase == ServerPhase::connecting;
            server.connection = waits ? "timed_out" : "failed";
        }
    }
    for (const ConfigProblem& problem : configured.problems) report.issues.push_back(describe(problem));
    return report;
}

// The report's `warning` isn't part of this JSON; a caller that wants it shown must take it from
// the report.
std::string servers_json(const ServersReport& report) {
    std::string text;
    json::Writer out(text);
    out.begin_object().member("connection_check", report.checked ? "checked" : "not_checked");
    out.key("servers").begin_array();
    for (const ServersReport::Server& server : report.servers) {
        out.begin_object().member("name", server.name).member("source", server.source);
        out.member("scope", server.scope);
        write_or_null(out, "admission", server.admission);
        out.member("required", server.required).member("transport", server.transport);
        out.member("connection", server.connection).member("authentication", server.authentication);
        out.end_object();
    }
    out.end_array().key("configuration_issues").begin_array();
    for (const std::string& issue : report.issues) out.value(issue);
    out.end_array();
    write_or_null(out, "inspection_error", report.error);
    out.end_object();
    return text;
}

}  // namespace zelk::cli::mcp
