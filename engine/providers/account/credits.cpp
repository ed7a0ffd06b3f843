#include "engine/providers/account/credits.h"

#include <algorithm>
#include <cstdlib>

#include "base/json/json.h"
#include "base/net/http_client.h"
#include "base/net/loopback_url.h"
#include "base/test_switches.h"
#include "base/text/ascii.h"
#include "base/text/display.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/config/settings.h"
#include "engine/providers/account/usage_request.h"
#include "engine/providers/auth/kept_team.h"
#include "engine/providers/errors.h"
#include "engine/providers/gateway/endpoint.h"

namespace zelk::providers {
namespace {

constexpr std::string_view kNoAnswer = "failed to fetch credits from gateway";

std::string_view without_credits(CredentialSource source) {
    switch (source) {
        case CredentialSource::chatgpt_subscription:
            return "Sorvane credits are unavailable for a ChatGPT subscription.";
        case CredentialSource::grok_subscription:
            return "Sorvane credits are unavailable for a Grok subscription.";
        case CredentialSource::gemini_api_key: return "Sorvane credits are unavailable for a Gemini API key.";
        case CredentialSource::google_subscription:
            return "Sorvane credits are unavailable for a Google AI Ultra plan.";
        default: return {};
    }
}

Result<std::string> credits_url(const ResolvedCredential& credential, const config::Settings& settings) {
    if (const char* name = test_switch_name(TestSwitch::gateway_credits_url); std::getenv(name)) {
        const std::string_view url = test_switch(TestSwitch::gateway_credits_url);
        if (!check_loopback_url(url)) return fail("InvalidE2EGatewayUrl");
        return std::string(url);
    }
    std::string url = TRY(gateway_base_url(settings)) + "/coding-agent/v1/credits";
    const std::string& team = credential.team_id;
    if (is_team_name(team))
        url += "?teamId=" + team;
    else if (!team.empty())
        trace("credits", "a team id of {} bytes is left out", team.size());
    return url;
}

bool was_cut_off(const Error& error) { return error == "HttpBodyCutOff" || error == "HttpChunkInvalid"; }

Result<http::Response> ask_once(const std::string& url, const Secret& token, const Cancel& cancel) {
    http::Request request;
    request.url = TRY(Url::parse(url));
    if (!token.empty()) request.headers.push_back({"Authorization", "Bearer " + std::string(token.reveal())});
    request.limits.total = Deadline::in_ms(30'000);
    request.limits.body_bytes = 1 << 20;
    auto response = http::Client::shared().send(request, cancel);
    if (!response) return std::unexpected(std::move(response).error().error);
    return std::move(*response);
}

Result<http::Response> ask_for_credits(const ResolvedCredential& credential, const config::Settings& settings,
                                       const Cancel& cancel) {
    const std::string url = TRY(credits_url(credential, settings));
    auto response = ask_once(url, credential.token, cancel);
    if (response || !was_cut_off(response.error())) return response;
    trace("credits", "{}: once more", response.error().name);
    if (cancel.wait(Deadline::in_ms(250))) return fail("Cancelled");
    return ask_once(url, credential.token, cancel);
}

std::optional<std::string> figure(json::Value value) {
    auto text = value.string();
    return text ? std::optional(std::string(*text)) : std::nullopt;
}

// "-12.50"
bool is_amount(std::string_view text) {
    if (text.size() > 32) return false;
    if (text.starts_with('-')) text.remove_prefix(1);
    return std::ranges::any_of(text, is_digit) && std::ranges::count(text, '.') <= 1 &&
           std::ranges::all_of(text, [](char c) { return is_digit(c) || c == '.'; });
}

bool is_moment(std::string_view text) {
    return !text.empty() && text.size() <= 40 && std::ranges::all_of(text, [](char c) {
        return is_digit(c) || std::string_view("+-.:TZ").contains(c);
    });
}

Credits read_credits(std::string body) {
    auto document = json::Document::parse(std::move(body));
    if (!document) return {.message = "invalid JSON response from gateway"};
    if (!document->root().is(json::Kind::object))
        return {.message = "unexpected response format from gateway"};
    const json::Value root = document->root();
    Credits credits{.balance = figure(root["balance"]),
                    .used = figure(root[root["total_used"].string() ? "total_used" : "used"]),
                    .plan = figure(root["plan"])};
    const json::Value quillet = root["quillet"];
    if (quillet.is(json::Kind::null)) credits.quillet = PlanState::absent;
    if (!quillet.is(json::Kind::object)) return credits;
    credits.quillet = PlanState::active;
    if (is_amount(quillet["remaining"].text())) credits.quillet_remaining = figure(quillet["remaining"]);
    if (is_moment(quillet["resets_at"].text())) credits.quillet_resets_at = figure(quillet["resets_at"]);
    return credits;
}

}  // namespace

Credits fetch_credits(const ResolvedCredential& credential, const config::Settings& settings,
                      const Cancel& cancel) {
    if (std::string_view text = without_credits(credential.source); !text.empty())
        return {.message = std::string(text)};
    if (!credential.token.empty() && settings.gateway_endpoint &&
        credential.source != CredentialSource::sorvane_api_key)
        return {.message = "A gateway endpoint in " + config::user_settings_label() +
                           " is in use; this sign-in applies once it is removed."};
    auto response = ask_for_credits(credential, settings, cancel);
    if (!response) {
        trace("credits", "{}", response.error().name);
        return {.message = std::string(is_bad_answer(response.error()) ? "unexpected response from gateway"
                                                                       : kNoAnswer)};
    }
    if (response->status == 200) return read_credits(std::move(response->body));
    return {.message =
                refusal_line(response->status, readable_error_body(response->body, {&credential.token, 1}))};
}

Credits no_credits() { return {.message = "Credits are unavailable for the selected provider."}; }

std::string plan_page() {
    return std::string(config::kDashboard) + "/d?to=" + percent_encode("/[team]/~/sorvane/quillet", "-._");
}

std::string credits_text(const Credits& credits, std::string_view prefix) {
    std::string text;
    auto line = [&](std::string_view name, const std::optional<std::string>& value) {
        if (!value) return;
        if (!text.empty()) text += '\n';
        text.append(prefix).append(name).append("=").append(printable(*value));
    };
    line("balance", credits.balance);
    line("used", credits.used);
    line("plan", credits.plan);
    if (credits.quillet == PlanState::active) {
        line("quillet_remaining", credits.quillet_remaining);
        line("quillet_resets_at", credits.quillet_resets_at);
    } else if (text.empty()) {
        text = std::string(prefix) + "no data returned by gateway";
    }
    return text;
}

}  // namespace zelk::providers
