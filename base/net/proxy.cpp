/*
 * Reads the proxy settings from environment variables and decides for each host whether to go
 * through a proxy. ProxySettings::read picks one variable for http and one for https, and
 * parse_proxy turns each into host, port and a ready Authorization value. of_process keeps one
 * such reading for the whole process. route then chooses by scheme and asks bypasses_proxy whether
 * the host is to be reached directly.
 */
#include "base/net/proxy.h"

#include <cstdlib>

#include "base/net/url.h"
#include "base/text/base64.h"
#include "base/text/cut.h"
#include "base/trace/trace.h"

namespace zelk {
namespace {

constexpr size_t kMaxProxyText = 2048, kMaxNoProxy = 4096, kMaxCredential = 255;

// Blank values count as unset. The result points into the environment's own text, and found is set
// only when there is a result.
std::string_view first_set(const ProxySettings::Environment& environment,
                           std::initializer_list<const char*> names, const char** found) {
    for (const char* name : names) {
        const char* value = environment(name);
        std::string_view text = value ? trim(value, " \t") : std::string_view();
        if (!text.empty()) {
            *found = name;
            return text;
        }
    }
    return {};
}

// The first variable that says anything decides, even if it can't be used.
std::optional<Proxy> read_proxy(const ProxySettings::Environment& environment,
                                std::initializer_list<const char*> names) {
    const char* name = nullptr;
    std::string_view text = first_set(environment, names, &name);
    if (text.empty()) return {};
    auto proxy = parse_proxy(text);
    if (proxy) return std::move(*proxy);
    // Names the variable and the error, but not the whole value, which may contain a password.
    trace("proxy", "{} is not used: {} {}", name, proxy.error().name, proxy.error().text);
    return {};
}

}  // namespace

Result<Proxy> parse_proxy(std::string_view text) {
    auto invalid = [] { return fail("InvalidProxyUrl"); };
    if (text.size() > kMaxProxyText) return invalid();
    size_t scheme_end = text.find("://");
    // A bare proxy:3128 is taken as http.
    std::string_view scheme = scheme_end == text.npos ? "http" : text.substr(0, scheme_end);
    if (scheme == "https" || scheme == "wss" || (scheme != "http" && scheme != "ws"))
        return fail("UnsupportedProxyScheme", std::string(scheme));
    if (scheme_end != text.npos) text.remove_prefix(scheme_end + 3);

    auto url = Url::parse("http://" + std::string(text));
    // A colon in the host means an IPv6 address, which is not accepted as a proxy.
    if (!url || url->host.find(':') != url->host.npos) return invalid();
    Proxy proxy{url->host, url->port, {}};
    if (!url->user_info.empty()) {
        // Split before decoding, so an escaped colon stays in its part: me:a%3Ab gives the user me
        // and the password a:b. Without a colon all of it is the user and the password is empty;
        // the second min keeps substr from starting past the end, which would throw.
        size_t colon = std::min(url->user_info.find(':'), url->user_info.size());
        auto user = percent_decode(std::string_view(url->user_info).substr(0, colon));
        auto password = percent_decode(
            std::string_view(url->user_info).substr(std::min(colon + 1, url->user_info.size())));
        if (!user || !password || user->size() > kMaxCredential || password->size() > kMaxCredential)
            return invalid();
        proxy.authorization = "Basic " + base64(*user + ":" + *password);
    }
    return proxy;
}

ProxySettings ProxySettings::read(const Environment& environment) {
    ProxySettings settings;
    settings.http = read_proxy(environment, {"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"});
    settings.https = read_proxy(environment, {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"});
    const char* name = nullptr;
    std::string_view no_proxy = first_set(environment, {"no_proxy", "NO_PROXY"}, &name);
    if (no_proxy.size() > kMaxNoProxy) {  // keep whole entries
        // The extra character lets an entry of exactly the full length count when its comma comes
        // right after it. An entry cut in the middle could match other hosts, so without any comma
        // nothing is kept.
        size_t comma = no_proxy.substr(0, kMaxNoProxy + 1).rfind(',');
        no_proxy = no_proxy.substr(0, comma == no_proxy.npos ? 0 : comma);
        trace("proxy", "{} is too long: its first {} bytes are used", name, no_proxy.size());
    }
    settings.no_proxy = no_proxy;
    return settings;
}

const ProxySettings& ProxySettings::of_process() {
    // Read once, at the first call; later changes to the environment have no effect.
    static const ProxySettings settings = read([](const char* name) { return std::getenv(name); });
    return settings;
}

const Proxy* ProxySettings::route(bool secure, std::string_view host) const {
    const std::optional<Proxy>& proxy = secure ? https : http;
    // The pointer leads into these settings and lasts as long as they do; null means a direct
    // connection.
    return proxy && !bypasses_proxy(no_proxy, host) ? &*proxy : nullptr;
}

bool bypasses_proxy(std::string_view no_proxy, std::string_view host) {
    if (is_loopback_host(host)) return true;
    for (std::string_view entry : split(no_proxy, ',')) {
        entry = trim(entry, " \t");
        if (entry == "*") return true;
        if (entry.find_first_of("/:") != entry.npos) continue;  // ranges and ports are not understood
        // A leading dot makes no difference: .example.com and example.com both match the domain
        // and what is below it. An entry of nothing but dots becomes empty and is skipped.
        entry.remove_prefix(std::min(entry.find_first_not_of('.'), entry.size()));
        if (entry.empty() || host.size() < entry.size()) continue;
        // The match must begin at a label. With the entry example.com, the host a.example.com has
        // a dot before the matching end and bypasses the proxy, while notexample.com has a t there
        // and doesn't.
        std::string_view end = host.substr(host.size() - entry.size());
        if (equal_ignoring_case(end, entry) &&
            (end.size() == host.size() || host[host.size() - entry.size() - 1] == '.'))
            return true;
    }
    return false;
}

}  // namespace zelk
