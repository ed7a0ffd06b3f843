#include "engine/tools/remote/setup/platform_requests.h"

#include <fmt/format.h>

#include "base/json/writer.h"
#include "base/trace/trace.h"

namespace zelk::tools::remote {
namespace {

using Failed = RequestFailure::Kind;
using std::chrono::milliseconds;

constexpr int64_t kBudget = 10'000, kWindow = 19'500, kLeastLeft = 1000, kPause = 500;
constexpr size_t kMostBytes = 8 << 20;

bool may_pass(int status) { return status == 408 || status == 429 || (status >= 500 && status <= 599); }

bool is_name(std::string_view text) { return !text.empty() && text != "." && text != ".."; }

std::unexpected<RequestFailure> unexpected_reply(std::string_view step) {
    return std::unexpected(RequestFailure{Failed::unexpected, std::string(step), 0});
}

Asked<PlatformTeam> read_team(json::Value team, std::string_view step) {
    if (!team["id"].string() || !team["slug"].string()) return unexpected_reply(step);
    return PlatformTeam{std::string(team["id"].text()), std::string(team["slug"].text()),
                        std::string(team["name"].text())};
}

Asked<PlatformProject> read_project(const Asked<json::Document>& reply, std::string_view step) {
    if (!reply) return std::unexpected(reply.error());
    const std::string_view id = (*reply)["id"].text(), name = (*reply)["name"].text();
    if (id.empty() || name.empty()) return unexpected_reply(step);
    return PlatformProject{std::string(id), std::string(name)};
}

}  // namespace

std::string RequestFailure::text() const {
    switch (kind) {
        case Failed::unauthorized:
        case Failed::not_found:
        case Failed::conflict:
        case Failed::status: return fmt::format("{}: HTTP {}", step, status);
        case Failed::timed_out: return step + ": timed out";
        case Failed::cancelled:
        case Failed::failed: return step + ": the request failed";
        case Failed::too_large: return step + ": the reply was too large";
        case Failed::unexpected: return step + ": unexpected reply";
    }
    return step;
}

Platform::Platform(const Secret& token, Cancel cancel)
    : address_(platform_address()), token_(token_for(address_, token)), cancel_(std::move(cancel)) {}

Asked<json::Document> Platform::ask(std::string_view step, std::string_view method, const std::string& path,
                                    std::string_view body) {
    auto failed = [&](Failed kind, int status = 0) {
        return std::unexpected(RequestFailure{kind, std::string(step), status});
    };
    http::Request request;
    request.method = method;
    const auto url = Url::parse(address_.url + path);
    if (!url) return failed(Failed::failed);
    request.url = *url;
    request.headers = {{"Authorization", "Bearer " + std::string(token_.reveal())},
                       {"Accept", "application/json"}};
    if (!body.empty()) request.headers.push_back({"Content-Type", "application/json"});
    request.body = body;
    request.limits.body_bytes = kMostBytes;

    const int64_t began = monotonic_ms();
    int64_t budget = kBudget;
    for (bool again = false;; again = true) {
        request.limits.total = Deadline::in_ms(budget);
        auto answer = http::Client::shared().send(request, cancel_);
        const std::string_view error = answer ? std::string_view() : answer.error().error.name;
        trace("sandbox", "brantel request: step {}, {}", step,
              answer ? std::to_string(answer->status) : std::string(error));
        const bool passing =
            answer ? may_pass(answer->status) : error != "Cancelled" && error != "BodyTooLarge";
        const int64_t left = kWindow - (monotonic_ms() - began);
        if (passing && method == "GET" && !again && left >= kLeastLeft) {
            if (cancel_.wait(Deadline::in_ms(kPause))) return failed(Failed::cancelled);
            budget = std::min(kBudget, left - kPause);
            continue;
        }
        if (error == "Cancelled") return failed(Failed::cancelled);
        if (error == "BodyTooLarge") return failed(Failed::too_large);
        if (error == "Timeout" || error == "ConnectionSetupTimedOut") return failed(Failed::timed_out);
        if (!answer) return failed(Failed::failed);
        if (answer->status == 401 || answer->status == 403)
            return failed(Failed::unauthorized, answer->status);
        if (answer->status == 404) return failed(Failed::not_found, 404);
        if (answer->status == 409) return failed(Failed::conflict, 409);
        if (!answer->ok()) return failed(Failed::status, answer->status);
        auto document = json::Document::parse(std::move(answer->body));
        if (!document || !document->root().is(json::Kind::object)) return failed(Failed::unexpected);
        return *std::move(document);
    }
}

Asked<PlatformUser> Platform::user() {
    const auto reply = ask("user", "GET", "/v2/user");
    if (!reply && reply.error().kind == Failed::not_found) return unexpected_reply("user");
    if (!reply) return std::unexpected(reply.error());
    const json::Value user = (*reply)["user"], id = user["id"], team = user["defaultTeamId"];
    const bool has_team = team && !team.is(json::Kind::null);
    if (id.text().empty() || id.text().size() > 128 ||
        (has_team && (!team.string() || team.text().size() > 128)))
        return unexpected_reply("user");
    return PlatformUser{std::string(id.text()), std::string(team.text())};
}

Asked<PlatformTeam> Platform::team(std::string_view id_or_slug) {
    if (!is_name(id_or_slug)) return unexpected_reply("team");
    const auto reply = ask("team", "GET", "/v2/teams/" + percent_encode(id_or_slug));
    if (!reply) return std::unexpected(reply.error());
    return read_team(reply->root(), "team");
}

Asked<std::vector<PlatformTeam>> Platform::teams() {
    const auto reply = ask("teams", "GET", "/v2/teams?limit=10");
    if (!reply) return std::unexpected(reply.error());
    if (!(*reply)["teams"].is(json::Kind::array)) return unexpected_reply("teams");
    std::vector<PlatformTeam> teams;
    for (const json::Value one : (*reply)["teams"].items()) {
        auto team = read_team(one, "teams");
        if (!team) return std::unexpected(team.error());
        teams.push_back(*std::move(team));
    }
    return teams;
}

Asked<PlatformProject> Platform::project(std::string_view team_id, std::string_view name) {
    if (!is_name(team_id) || !is_name(name)) return unexpected_reply("project");
    return read_project(
        ask("project", "GET", "/v9/projects/" + percent_encode(name) + "?teamId=" + percent_encode(team_id)),
        "project");
}

Asked<PlatformProject> Platform::create_project(std::string_view team_id, std::string_view name) {
    constexpr std::string_view kStep = "create project";
    if (!is_name(team_id)) return unexpected_reply(kStep);
    const auto reply = ask(kStep, "POST", "/v11/projects?teamId=" + percent_encode(team_id),
                           R"({"name":)" + json::quoted(name) + "}");
    // Somebody was quicker.
    if (!reply && reply.error().kind == Failed::conflict) return project(team_id, name);
    return read_project(reply, kStep);
}

}  // namespace zelk::tools::remote
