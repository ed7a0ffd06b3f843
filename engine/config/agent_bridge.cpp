/*
 * Recognizes a bridge URL by its host, port digits and path, and gives requests to it a rule that
 * checks the address for this process's effective user.
 */
#include "engine/config/agent_bridge.h"

#include <unistd.h>

#include "base/net/socket.h"
#include "base/text/ascii.h"
#include "base/text/take_start.h"

namespace zelk::config {

bool is_agent_bridge(std::string_view base_url) {
    if (!take_start(base_url, kBridgeHost)) return false;
    while (!base_url.empty() && is_digit(static_cast<unsigned char>(base_url.front())))
        base_url.remove_prefix(1);
    return base_url.starts_with(kBridgePath);
}

std::function<bool(const sockaddr&)> bridge_rule(std::string_view url) {
    // Other URLs get an empty function, which must not be called.
    if (!is_agent_bridge(url)) return {};
    return [](const sockaddr& address) { return listens_there(::geteuid(), address); };
}

}  // namespace zelk::config
