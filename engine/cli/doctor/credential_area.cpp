/*
 * Holds the two steps of the `auth` area. check_credential() judges the credential that the run
 * has already loaded, or how a configured connection gets its token. check_models() then asks the
 * provider or the connection's server for its models and compares them with the chosen one. The
 * two share only the read-only DoctorRun and may run at the same time, so check_models() keeps
 * silent where check_credential() has the finding, rather than wait for it.
 */
#include <fmt/format.h>

#include <algorithm>

#include "base/contains.h"
#include "base/error_words.h"
#include "base/files/file_kind.h"
#include "base/files/path.h"
#include "base/process/program_on_path.h"
#include "base/text/counted.h"
#include "base/text/cut.h"
#include "base/text/display.h"
#include "base/text/utf8.h"
#include "engine/cli/accounts/provider_switch.h"
#include "engine/cli/doctor/findings.h"
#include "engine/config/active_settings.h"
#include "engine/config/model_choice.h"
#include "engine/config/mods/installed.h"
#include "engine/config/provider_keys.h"
#include "engine/providers/auth/credential_texts.h"
#include "engine/providers/auth/pasted_key.h"
#include "engine/providers/direct/connection_request.h"
#include "engine/providers/model_catalogue.h"

namespace zelk::cli {
namespace {

// The name for findings on the credential itself. What the provider answers is reported as
// `provider`, and the chosen model as `model`.
constexpr std::string_view kAuth = "auth";

// A connection leaves the switch for the last line, as no single login command covers the ways it
// can be set up. There is no default case, so a compiler can warn when a new kind is missing here.
std::string fix_for(ProviderKind kind) {
    switch (kind) {
        case ProviderKind::gateway: return "zelk login";
        case ProviderKind::codex: return "zelk login codex";
        case ProviderKind::grok: return "zelk login grok";
        case ProviderKind::google: return "set GEMINI_API_KEY";
        case ProviderKind::connection: break;
    }
    return "check the connection's auth in " + config::user_settings_label() + " or its mod";
}

// Where the program is that a connection gets its token from: as it would be started. Empty: nowhere.
std::string find_helper(const std::string& program) {
    // An absolute path is taken as it stands or not at all. Any other name, even one with a slash
    // inside, goes to the search on PATH.
    if (program.starts_with('/')) return is_program(program) ? program : "";
    return program.empty() ? "" : program_on_path(program);
}

// Both steps use this: one to report the missing key, the other to leave the server alone without
// it.
bool misses_saved_key(const config::Connection& connection) {
    return config::asks_for_saved_key(connection) && config::stored_provider_key(connection.id).empty();
}

void check_connection(const DoctorRun& run, const config::Connection& connection, DoctorFindings& findings) {
    // Limits in bytes for names from the settings, so that a long command doesn't flood the
    // report. utf8_prefix() makes the cut.
    constexpr size_t kProgramBytes = 128, kPathBytes = 256;
    using enum config::Connection::Auth;
    const std::string is = fmt::format("connection {} uses auth type ", connection.id);
    const std::string place = providers::connection_place(&connection);
    // The order of the cases counts: each returns, and what is left at the end is a connection
    // that gets its token from a command.
    if (connection.auth == none) return findings.ok(kAuth, is + "none");
    if (connection.auth == bearer) {
        // The finding names the variable and never shows the token.
        if (run.credential.source)
            return findings.ok(kAuth, fmt::format("{}bearer ({})", is, connection.token_variable));
        return findings.fail(kAuth, run.credential.help, "check the connection's auth in " + place);
    }
    // Comes before the look at the command: while the key is missing, that is the one thing to
    // report.
    if (misses_saved_key(connection))
        return findings.fail(kAuth, config::no_key_text(connection.id), "zelk login");
    // Only the first word is looked at, and the program isn't started. An empty command leaves the
    // name empty, which find_helper() reports as not found.
    const std::string program = connection.command.empty() ? "" : connection.command[0];
    const std::string found = find_helper(program);
    // Stays when nothing is found. For `/opt/bin/token` it becomes "executable", and for `token`
    // it becomes "resolved to" and the path found, as there the user can't see which program is
    // meant.
    std::string how = "not found or not executable";
    if (!found.empty())
        how = program.starts_with('/') ? "executable"
                                       : "resolved to " + printable(utf8_prefix(found, kPathBytes));
    std::string text =
        fmt::format("{}command ({}, {})", is, printable(utf8_prefix(program, kProgramBytes)), how);
    if (!found.empty()) return findings.ok(kAuth, std::move(text));
    findings.fail(kAuth, std::move(text),
                  fmt::format("check providers.{}.auth.command in {} or PATH", connection.id, place));
}

void check_model(const DoctorRun& run, const std::string& name,
                 const std::vector<providers::ModelInfo>& models, DoctorFindings& findings) {
    // Needs settings that were loaded, which check_models() makes sure of. With no chosen model or
    // an empty list there is nothing to compare, so no finding is added.
    const auto model = config::choose_model(run.settings->settings, "");
    if (!model || models.empty()) return;
    if (contains(models, *model, &providers::ModelInfo::id))
        findings.ok("model", fmt::format("{} offers model {}", name, *model));
    else
        findings.warn("model", fmt::format("model {} is not among those that {} lists", *model, name),
                      "choose a model that zelk models lists");
}

// Whether its server answers, and what it lists if that is wanted.
void check_server(const DoctorRun& run, config::Connection connection, const Secret& token,
                  DoctorFindings& findings) {
    // `connection` is a copy, as its time limit is changed below for this one request.
    constexpr int64_t kMostMs = 20'000;
    const std::string name = "connection " + connection.id;
    const std::string setting = fmt::format("providers.{}", connection.id);
    const std::string place = providers::connection_place(&connection);
    // Returns before any request, so a connection of this sort gets no `provider` finding.
    if (!connection.fetch_models && connection.auth == config::Connection::Auth::command) return;
    // Lowers the limit but never raises it: 5,000 stays, while 60,000 or no value becomes 20,000.
    // That leaves a silent server time to be reported within the 30 seconds of a run that isn't
    // deep.
    connection.first_response_ms = std::min<int64_t>(connection.first_response_ms.value_or(kMostMs), kMostMs);
    const auto ids = providers::fetch_model_ids(connection, token, run.cancel);
    // Adds no finding of its own: the flag makes the report say that the area was not checked to
    // the end.
    if (!ids && ids.error() == "Cancelled") return void(findings.unfinished = true);
    // These errors need an answer from the server, so they show that it can be reached. A status
    // of 404 counts as an answer, for example.
    const bool answers = ids || ids.error() == "HttpStatus" || ids.error() == "MalformedModelList" ||
                         ids.error() == "BodyTooLarge";
    if (!answers) {
        const auto [what, fix] = providers::unreachable_text(connection, ids.error());
        return findings.fail("provider", what, fix);
    }
    // No list is wanted here, so even an error status is good enough.
    if (!connection.fetch_models) return findings.ok("provider", name + " answers");  // any model's id goes
    if (!ids)
        return findings.warn(
            "provider",
            fmt::format("{} did not list its models: {}", name,
                        ids.error() == "HttpStatus" ? "HTTP status " + ids.error().text
                                                    : "its answer is no list of models"),
            fmt::format("check {0}.auth and {0}.base_url in {1}, or leave out fetch_models", setting, place));
    // Counts only what the server sent. The models from the settings are added afterwards, for the
    // comparison alone: with three ids and one model of the user's own, this says three, and the
    // chosen model is looked for among four.
    findings.ok("provider", fmt::format("{} lists {}", name, counted(ids->size(), "model")));
    std::vector<providers::ModelInfo> models;
    for (const std::string& id : *ids) models.push_back({.id = id});
    for (const config::ModelMetadata& model : connection.models) models.push_back({.id = model.model});
    check_model(run, name, models, findings);
}

}  // namespace

void check_credential(const DoctorRun& run, DoctorFindings& findings) {
    const config::Settings& settings = run.settings_or_default();
    const ProviderRef provider = run.provider();
    // A connection that isn't in the settings falls through to the general case below.
    if (provider.kind == ProviderKind::connection)
        if (const auto* connection = config::find_connection(settings.connections, provider.connection))
            return check_connection(run, *connection, findings);

    const providers::CredentialState& credential = run.credential;
    if (!credential.source) {
        // With a gateway endpoint of the user's own, the fix points to its key file instead of
        // `zelk login`.
        const bool endpoint = provider.kind == ProviderKind::gateway && settings.gateway_endpoint;
        return findings.fail(kAuth, credential.help,
                             endpoint ? fmt::format("check gateway_endpoint in {} and its key file",
                                                    config::user_settings_label())
                                      : fix_for(provider.kind));
    }
    std::string text = fmt::format("{} is configured{}; refreshable={}",
                                   providers::credential_label(*credential.source, settings),
                                   credential.expired ? "; session expired" : "", credential.renewable);
    if (!credential.team.empty()) text += "; team=" + credential.team;
    // An expired session is a warning, not a failure, so by itself it leaves the exit status at 0.
    if (credential.expired)
        findings.warn(kAuth, std::move(text), fix_for(provider.kind));
    else
        findings.ok(kAuth, std::move(text));
}

// Asks the provider what it offers; the same list that people choose from.
void check_models(const DoctorRun& run, DoctorFindings& findings) {
    if (!run.settings || !run.credential.source) return;  // told already
    // From here on the settings are known to be loaded, which check_model() relies on.
    const config::Settings& settings = run.settings->settings;
    const ProviderRef ref = run.provider();
    const std::string name(provider_label(ref));
    // No request is made with an expired sign-in: its refusal would say nothing new about the
    // provider.
    if (run.credential.expired)
        return findings.warn("provider", name + " was not asked for its models: the sign-in has expired",
                             fix_for(ref.kind));

    const auto provider =
        providers::select_provider(ref, std::make_shared<config::ActiveSettings>(*run.settings, ""));
    if (!provider) return;
    const auto credential = providers::resolve_provider_credential(
        ref, settings, settings.credential_source, providers::RefreshPolicy::stored, nullptr, run.cancel);
    // Neither a failed lookup nor an empty result adds a finding here.
    if (!credential || !*credential) return;
    if (ref.kind == ProviderKind::connection) {
        // A missing key is reported by check_connection() in the other step, so asking the server
        // would only add a second complaint about the same cause.
        if (const auto* connection = config::find_connection(settings.connections, ref.connection);
            connection && !misses_saved_key(*connection))
            check_server(run, *connection, (*credential)->token, findings);
        return;
    }
    // last_list_error() must be asked after this call. An error there turns even a list that came
    // back into a failure, or the count and the model check would rest on models that the provider
    // did not send just now.
    auto models = provider->load_models(**credential, run.cancel, run.until);
    // Some offer what is known of them when their list doesn't come.
    if (Error last = providers::last_list_error(**credential); models && !last.name.empty())
        models = std::unexpected(std::move(last));
    if (!models) {
        const Error& error = models.error();
        if (error == "Cancelled") return void(findings.unfinished = true);
        // A refused key needs a new sign-in, while other errors may pass, so for them the advice
        // is to try again.
        return findings.fail(
            "provider", fmt::format("{} did not list its models: {}", name, error_notice(error)),
            providers::is_key_refusal(error) ? fix_for(ref.kind) : "run zelk doctor auth again in a minute");
    }
    findings.ok("provider", fmt::format("{} lists {}", name, counted(models->size(), "model")));
    check_model(run, name, *models, findings);
}

}  // namespace zelk::cli
