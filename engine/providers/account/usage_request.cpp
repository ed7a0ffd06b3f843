/*
 * Fetches one usage document from a service over HTTP. request_usage joins the address from
 * origin_of with the caller's path, and ask_for_usage sends it with the headers that headers_for
 * takes from the credential. A 401 from a service with a provider kind leads to one look for a
 * newer credential and one more request. HTTP statuses come back as answers; an error means that
 * the exchange itself failed. usage_clock_ms stands apart and gives the time, which a test can set
 * through a file.
 */
#include "engine/providers/account/usage_request.h"

#include <algorithm>

#include "base/files/file.h"
#include "base/net/http_client.h"
#include "base/net/loopback_url.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/text/enum_words.h"
#include "base/text/number.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/config/settings.h"
#include "engine/providers/auth/account.h"
#include "engine/providers/auth/renewal.h"
#include "engine/providers/gateway/endpoint.h"

namespace zelk::providers {
namespace {

constexpr auto kServices = enum_words<UsageService>({{UsageService::gateway, "gateway"},
                                                     {UsageService::platform, "brantel_api"},
                                                     {UsageService::chatgpt, "chatgpt"},
                                                     {UsageService::grok, "grok"}});

// The gateway's address comes whole from gateway_base_url; the others pair a built-in origin with
// a test one, and the choice between them is made after the switch.
Result<std::string> origin_of(UsageService service, const config::Settings& settings) {
    std::string_view built_in;
    std::string test;
    switch (service) {
        case UsageService::gateway: return gateway_base_url(settings);
        case UsageService::platform:
            built_in = config::kPlatformOrigin;
            test = without_slashes(std::string(test_switch(TestSwitch::sign_in_issuer)));
            // Stricter than the loopback check below: an address with a path, query or fragment is
            // dropped too, and the built-in origin serves.
            if (!is_test_origin(test)) test.clear();
            break;
        case UsageService::chatgpt:
            built_in = config::kChatGptOrigin;
            test = test_switch(TestSwitch::chatgpt_origin);
            break;
        case UsageService::grok:
            built_in = config::kGrokProxy;
            test = test_switch(TestSwitch::grok_origin);
            break;
    }
    // A test address that fails the check is passed over without an error.
    if (check_loopback_url(test)) return without_slashes(std::move(test));
    if (built_in.empty()) return fail("Unavailable");
    return std::string(built_in);
}

http::Headers headers_for(UsageService service, const ResolvedCredential& credential) {
    // Asks for the body uncompressed, since it is handed on as it arrives.
    http::Headers headers{{"Accept-Encoding", "identity"}};
    if (!credential.token.empty())
        headers.push_back({"Authorization", "Bearer " + std::string(credential.token.reveal())});
    // The id wins over the slug where both are set. The header depends on the credential alone,
    // not on the service.
    const std::string& team = credential.team_id.empty() ? credential.team_slug : credential.team_id;
    if (!team.empty()) headers.push_back({"x-brantel-sorvane-team", team});
    // Without an account id the fixed headers below are left out as well, not only the id.
    if (credential.account_id.empty()) return headers;
    if (service == UsageService::grok) {
        headers.push_back({"X-XAI-Token-Auth", "xai-grok-cli"});
        headers.push_back({"x-userid", credential.account_id});
        headers.push_back({"x-grok-client-identifier", "zelk"});
    } else if (service == UsageService::chatgpt) {
        headers.push_back({"chatgpt-account-id", credential.account_id});
        headers.push_back({"originator", "zelk"});
    }
    return headers;
}

Result<UsageAnswer> ask_for_usage(UsageService service, const std::string& url,
                                  const ResolvedCredential& credential, const Cancel& cancel) {
    http::Request request;
    request.url = TRY(Url::parse(url));
    request.headers = headers_for(service, credential);
    // Counted anew for each request, so a call that asks twice can take twice 15 seconds, and the
    // renewal between them besides.
    request.limits.total = Deadline::in_ms(15'000);
    request.limits.body_bytes = 1 << 20;
    auto response = http::Client::shared().send(request, cancel);
    // Any status is an answer here, 401 included; request_usage relies on that to see a refusal.
    if (response) {
        trace("usage", "{}: {}", kServices[service], response->status);
        return UsageAnswer{response->status, std::move(response->body)};
    }
    const Error& error = response.error().error;
    // These two keep their names, so that a caller can tell them from a service's failure. The
    // rest shrink to BadResponse or Unavailable, and the exact name stays only in the trace.
    if (error == "Cancelled" || error == "OutOfMemory") return std::unexpected(error);
    trace("usage", "{}: {}", kServices[service], error.name);
    return fail(is_bad_answer(error) ? "BadResponse" : "Unavailable");
}

// None for the platform: its 401 goes back to the caller without a try at renewal.
std::optional<ProviderKind> provider_of(UsageService service) {
    switch (service) {
        case UsageService::gateway: return ProviderKind::gateway;
        case UsageService::chatgpt: return ProviderKind::codex;
        case UsageService::grok: return ProviderKind::grok;
        case UsageService::platform: break;
    }
    return {};
}

}  // namespace

// The prefixes take in whole families of names: a further error that begins with HttpChunk counts
// without a change here.
bool is_bad_answer(const Error& error) {
    return error == "BodyTooLarge" || error.name.starts_with("HttpHeaders") ||
           error.name.starts_with("HttpChunk") || error.name.starts_with("HttpContent") ||
           error == "HttpBodyCutOff";
}

Result<UsageAnswer> request_usage(UsageService service, std::string_view path,
                                  const ResolvedCredential& credential, const config::Settings& settings,
                                  const Cancel& cancel) {
    // Nothing is put between the two, so `path` has to bring its own leading slash.
    const std::string url = TRY(origin_of(service, settings)) + std::string(path);
    UsageAnswer answer = TRY(ask_for_usage(service, url, credential, cancel));
    const auto provider = provider_of(service);
    if (answer.status != 401 || !provider) return answer;
    const auto newer =
        renew_credential({.kind = *provider}, settings, credential, RefreshPolicy::reload, cancel);
    // Whether the renewal failed or found nothing newer, the caller gets the first 401 and not the
    // renewal's error.
    if (!newer || !*newer) return answer;
    // This answer is final, even if it is another 401, so there is no loop.
    return ask_for_usage(service, url, **newer, cancel);
}

int64_t usage_clock_ms() {
    const std::string_view path = test_switch(TestSwitch::usage_clock_file);
    // Only an absolute path counts. The file is read at every call, so a test can move the clock
    // while the process runs.
    if (!path.starts_with('/')) return wall_ms();
    auto text = read_file(std::string(path), 32);
    auto time = text ? read_number<int64_t>(trim(*text)) : std::nullopt;
    // A missing file or text that is no number falls back to the wall clock.
    return time.value_or(wall_ms());
}

}  // namespace zelk::providers
