/*
 * Decides whether an OAuth endpoint may be contacted, first by the text of its URL and then by the
 * address that a connection really gets. check_endpoint parses the URL, asks for https or a
 * loopback host, and refuses hosts that is_internal recognizes. address_rule makes a predicate for
 * socket addresses, which catches a public name that resolves to an internal address. Both end in
 * the same table of IPv4 networks, held in host byte order.
 */
#include "base/net/oauth_endpoint.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <string>

#include "base/contains.h"
#include "base/net/proxy.h"
#include "base/net/url.h"

namespace zelk::oauth {
namespace {

// bits is the length of the prefix and must be from 1 to 32: with 0 the shift in is_internal would
// be as wide as the type, which is undefined.
struct Network {
    uint32_t address;
    int bits;
};
constexpr Network kInternal[] = {
    {0x00000000, 8},   // 0.0.0.0
    {0x0a000000, 8},   // 10.0.0.0
    {0x64400000, 10},  // 100.64.0.0
    {0x7f000000, 8},   // 127.0.0.0
    {0xa9fe0000, 16},  // 169.254.0.0
    {0xac100000, 12},  // 172.16.0.0
    {0xc0a80000, 16},  // 192.168.0.0
    {0xc6120000, 15},  // 198.18.0.0
    {0xe0000000, 3},   // all from 224.0.0.0 up
};
constexpr std::string_view kMetadataHosts[] = {"metadata", "metadata.google.internal", "metadata.goog",
                                               "metadata.azure.internal", "metadata.azure.com"};

bool is_internal(uint32_t address) {
    return std::ranges::any_of(kInternal, [&](const Network& network) {
        return (address ^ network.address) >> (32 - network.bits) == 0;
    });
}

bool is_internal(const std::string& host) {
    if (host.find(':') != host.npos) {
        in6_addr six;
        // A host with a colon that can't be read as IPv6 counts as internal.
        if (inet_pton(AF_INET6, host.c_str(), &six) != 1) return true;
        const uint8_t* byte = six.s6_addr;
        // An IPv4 address in IPv6 form has to meet the IPv4 table: ::ffff:c0a8:1 ends in the bytes
        // c0 a8 00 01, which is 192.168.0.1.
        if (IN6_IS_ADDR_V4MAPPED(&six))
            return is_internal(uint32_t{byte[12]} << 24 | uint32_t{byte[13]} << 16 | uint32_t{byte[14]} << 8 |
                               byte[15]);
        return IN6_IS_ADDR_UNSPECIFIED(&six) || IN6_IS_ADDR_LOOPBACK(&six) || IN6_IS_ADDR_LINKLOCAL(&six) ||
               (byte[0] & 0xfe) == 0xfc;
    }
    // As a connection would read it: 2130706433 and 0x7f.1 are addresses too.
    if (in_addr four; inet_aton(host.c_str(), &four) != 0) return is_internal(ntohl(four.s_addr));
    return is_loopback_host(host) || contains(kMetadataHosts, host);
}

bool is_internal(const sockaddr& address) {
    char text[INET6_ADDRSTRLEN] = {};
    if (address.sa_family == AF_INET)
        return is_internal(ntohl(reinterpret_cast<const sockaddr_in&>(address).sin_addr.s_addr));
    // Neither IPv4 nor IPv6 means no address that could be judged, so it counts as internal.
    if (address.sa_family != AF_INET6) return true;
    inet_ntop(AF_INET6, &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr, text, sizeof text);
    return is_internal(std::string(text));
}

Result<Url> parse(std::string_view address) {
    Url url = TRY(Url::parse(address));
    if (!url.user_info.empty()) return fail("InvalidUrl");
    while (url.host.ends_with('.')) url.host.pop_back();  // the same host, spelt out
    return url;
}

}  // namespace

Result<void> check_endpoint(std::string_view endpoint, std::string_view server) {
    auto url = parse(endpoint);
    if (!url || (!url->secure() && !is_loopback_host(url->host))) return fail("InsecureEndpoint");
    if (!is_internal(url->host)) return {};
    auto home = parse(server);
    if (home && is_loopback_host(home->host) && is_loopback_host(url->host)) return {};
    return fail("InternalEndpoint");
}

std::function<bool(const sockaddr&)> address_rule(const Url& endpoint, std::string_view server) {
    // An empty function stands for no rule.
    if (ProxySettings::of_process().route(endpoint.secure(), endpoint.host)) return {};
    auto home = parse(server);
    if (!home) return {};
    addrinfo hints{.ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    if (::getaddrinfo(home->host.c_str(), nullptr, &hints, &found) != 0) return {};
    bool internal = false;
    // One internal address among those found is enough to treat the server as internal.
    for (const addrinfo* each = found; each; each = each->ai_next) internal |= is_internal(*each->ai_addr);
    ::freeaddrinfo(found);
    if (internal) return {};
    return [](const sockaddr& address) { return !is_internal(address); };
}

}  // namespace zelk::oauth
