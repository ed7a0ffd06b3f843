#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/error.h"

namespace zelk {

struct Proxy {
    std::string host;
    uint16_t port = 80;
    std::string authorization;  // the value of Proxy-Authorization, or empty
};

// A proxy's address as the environment gives it: "http://user:password@host:port", all but the host optional.
// Only plain proxies can be used. UnsupportedProxyScheme, InvalidProxyUrl.
Result<Proxy> parse_proxy(std::string_view text);

// Which proxies the environment asks for, and which hosts are to be reached without them.
struct ProxySettings {
    std::optional<Proxy> http, https;
    std::string no_proxy;

    using Environment = std::function<const char*(const char* name)>;
    static ProxySettings read(const Environment& environment);
    static const ProxySettings& of_process();  // read once

    // The proxy on the way to this host, or null: loopback is never proxied.
    const Proxy* route(bool secure, std::string_view host) const;
};

bool bypasses_proxy(std::string_view no_proxy, std::string_view host);

}  // namespace zelk
