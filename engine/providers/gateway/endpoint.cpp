/*
 * Works out the gateway's URLs from the environment, the settings and the origin built into the
 * program, in that order. An address from the environment counts only when it passes the loopback
 * check; otherwise the search goes on as if it weren't set. gateway_base_url is the common ground:
 * the chat and models URLs append their paths to it, and unreachable_endpoint_text measures a
 * failed URL against it.
 */
#include "engine/providers/gateway/endpoint.h"

#include "base/net/loopback_url.h"
#include "base/net/url.h"
#include "base/process/environment.h"
#include "base/test_switches.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"
#include "engine/config/service.h"
#include "engine/providers/auth/credential_texts.h"

namespace zelk::providers {
namespace {

constexpr std::string_view kChatPath = "/v4/ai/language-model";

// Addresses from the environment are for gateways on this machine; what else stands there is left alone.
std::string local_url(std::string_view value) {
    // A blank value leaves before the check, so it isn't traced as an ignored address.
    if (trim(value).empty()) return {};
    if (auto good = check_loopback_url(value); !good) {
        trace("gateway", "an address of the environment is ignored: {}", good.error().name);
        return {};
    }
    return std::string(value);
}

}  // namespace

Result<std::string> gateway_base_url(const config::Settings& settings) {
    if (std::string url = local_url(environment_variable("ZELK_GATEWAY_BASE_URL")); !url.empty())
        return without_slashes(url);
    const auto& endpoint = settings.gateway_endpoint;
    if (endpoint && endpoint->error.empty()) return endpoint->base_url;
    if (config::kGatewayOrigin.empty()) return std::unexpected(credential_error("GatewayAddressMissing"));
    return std::string(config::kGatewayOrigin);
}

Result<std::string> gateway_chat_url(const config::Settings& settings) {
    // The test switch comes before the variable. Either is used whole, without kChatPath.
    for (std::string_view chosen :
         {test_switch(TestSwitch::gateway_chat_url), environment_variable("ZELK_GATEWAY_CHAT_URL")})
        if (std::string url = local_url(chosen); !url.empty()) return url;
    // gateway_base_url skips an endpoint that has an error and goes on to the built-in origin, so
    // the error must be returned before it is asked.
    if (const auto& endpoint = settings.gateway_endpoint; endpoint && !endpoint->error.empty())
        return std::unexpected(credential_error(endpoint->error));
    std::string base = TRY(gateway_base_url(settings));
    return base.append(kChatPath);
}

bool knows_gateway(const config::Settings& settings) {
    return gateway_base_url(settings) || gateway_chat_url(settings);
}

Result<std::string> gateway_models_url(const config::Settings& settings) {
    if (std::string url = local_url(test_switch(TestSwitch::gateway_models_url)); !url.empty()) return url;
    std::string base = TRY(gateway_base_url(settings));
    return base.append("/coding-agent/v1/models");
}

std::string unreachable_endpoint_text(std::string_view url, const config::Settings& settings) {
    std::string base = gateway_base_url(settings).value_or("");
    if (!settings.gateway_endpoint || !url.starts_with(base)) return {};
    std::string_view rest = url.substr(base.size());
    if (!rest.empty() && rest.front() != '/') return {};
    size_t end = base.find_first_of("/?#", base.find("://") + 3);
    return "Gateway endpoint at " + base.substr(0, end) + " is not answering";
}

}  // namespace zelk::providers
