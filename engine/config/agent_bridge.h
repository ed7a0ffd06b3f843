#pragma once
#include <functional>
#include <string_view>

struct sockaddr;

// Other vendors' agent programs answer as models where a window of Zelk is open: it serves them on this
// machine, below an address with a secret in it.
namespace zelk::config {

// "http://127.0.0.1:11437/k/SECRET/claude-code/v1"
constexpr std::string_view kBridgeHost = "http://127.0.0.1:", kBridgePath = "/k/";
bool is_agent_bridge(std::string_view base_url);

// http::Request::allow_address for any request: none but that of such an address. Once the window is closed
// another user of this machine may listen there, who would read the secret with the conversation, and answer
// in the model's name.
std::function<bool(const sockaddr&)> bridge_rule(std::string_view url);

// What each request tells it, since such a program works in the project itself: the folder, percent-encoded,
// and what it may do there, as a permission mode's word.
constexpr std::string_view kBridgeFolderHeader = "x-zelk-folder",
                           kBridgeModeHeader = "x-zelk-permission-mode";

}  // namespace zelk::config
